// The front end of the console's GPU. Its thread, "GPU Commands", executes the packets that the
// game puts into its ring, keeps the registers, and hands shaders, draws and swaps to the backend:
// the class derived from this one. The graphics system owns it.
//
// Public functions are for any thread unless they say otherwise. All that is protected belongs to
// "GPU Commands"; CallInThread takes others there. Addresses are physical ones, as the guest wrote
// them. Packets are outside input: what they name is checked before a backend sees it, but for the
// contents of registers, of index buffers and of a swap.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/core/ring_buffer.h>
#include <orvane/graphics/commands/gamma_ramps.h>
#include <orvane/graphics/registers/register_file.h>
#include <orvane/graphics/registers/xenos.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/platform/event.h>
#include <orvane/system/object_ref.h>

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <queue>
#include <string>
#include <string_view>
#include <unordered_map>

namespace orvane::memory {
class Memory;
}
namespace orvane::system {
class KernelState;
class XHostThread;
}  // namespace orvane::system

namespace orvane::graphics {

class GraphicsSystem;
class Shader;

enum class ReadbackResolveMode : uint32_t { kNone = 0, kFast = 1, kSome = 2, kFull = 3 };

// The index buffer of a draw, as its packet names it. It may pass the end of memory.
struct DrawIndexBuffer {
  bool operator==(const DrawIndexBuffer&) const = default;

  xenos::IndexFormat format;
  xenos::Endian endianness;
  uint32_t count;
  uint32_t guest_base;
  uint64_t length;  // in bytes
};

// What an occlusion query finds at RB_SAMPLE_COUNT_ADDR and leaves there. Little-endian.
struct GuestSampleCounts {
  static constexpr uint32_t kEndMarker = 0xEDFEFFFF;

  // The game marks the record when it ends the query.
  bool is_query_end() const {
    return (zpass_a == kEndMarker && zpass_b == kEndMarker) ||
           (zfail_a == kEndMarker && zfail_b == kEndMarker);
  }

  uint32_t total_a, total_b;
  uint32_t zfail_a, zfail_b;
  uint32_t zpass_a, zpass_b;
  uint32_t stencil_fail_a, stencil_fail_b;
};

class CommandProcessor {
 public:
  enum class SwapPostEffect : uint32_t { kNone = 0, kFxaa = 1, kFxaaExtreme = 2 };

  // As a write pointer: none was posted.
  static constexpr uint32_t kNoWritePointer = 0xBAADF00D;

  virtual ~CommandProcessor();
  CommandProcessor(const CommandProcessor&) = delete;
  CommandProcessor& operator=(const CommandProcessor&) = delete;

  // Starts the thread, and ends it, whatever it is executing or waiting for. Shutdown comes before
  // the destructor.
  virtual bool Initialize();
  virtual void Shutdown();

  // Runs it on the thread between two runs over the ring, and does not wait for that. On the thread
  // itself it runs at once unless others are queued. What is left at the end is destroyed unrun.
  void CallInThread(std::function<void()> call);

  // The ring has 8 << size_log2 bytes. One that does not fit in memory leaves none.
  void InitializeRingBuffer(uint32_t address, uint32_t size_log2);
  // After each run the read index is stored there; 0 for nowhere.
  void EnableReadPointerWriteBack(uint32_t address, uint32_t block_size_log2);
  // In words from the start of the ring.
  void UpdateWritePointer(uint32_t write_index);

  // Swaps and vertical blanks both count.
  uint32_t swap_counter() const { return swap_counter_.load(std::memory_order_relaxed); }
  void IncrementSwapCounter() { swap_counter_.fetch_add(1, std::memory_order_relaxed); }

  // As swap_post_effect spells it; none for an unknown name.
  static SwapPostEffect ParseSwapPostEffect(std::string name);
  void SetDesiredSwapPostEffect(SwapPostEffect effect);
  // The shared settings, merged with the backend's older switches.
  ReadbackResolveMode GetReadbackResolveMode(bool legacy_flag) const;
  bool IsReadbackMemexportEnabled(bool legacy_value) const;

  // Traces go into the folder: the packets between the next two swaps, or all from the next run on.
  virtual void RequestFrameTrace(const std::filesystem::path& folder);
  virtual void BeginTracing(const std::filesystem::path& folder);

  // On the thread only.
  virtual void EndTracing();
  virtual void ClearCaches() {}
  virtual void InvalidateGpuMemory() {}
  virtual void InitializeShaderStorage(const std::filesystem::path& /*cache_root*/,
                                       uint32_t /*title_id*/, bool /*blocking*/) {}
  virtual void IssueSwap(uint32_t front_buffer_address, uint32_t width, uint32_t height) = 0;
  virtual void TracePlaybackWroteMemory(uint32_t address, uint32_t length) = 0;
  virtual void RestoreEdramSnapshot(const void* snapshot) = 0;

  GraphicsSystem& graphics_system() const { return graphics_system_; }
  system::KernelState& kernel_state() const { return kernel_state_; }
  memory::Memory& memory() const { return memory_; }
  RegisterFile& register_file() const { return register_file_; }
  TraceWriter& trace_writer() { return trace_writer_; }

 protected:
  // The name is that of the backend's own older variable for reading memory exports back.
  CommandProcessor(GraphicsSystem* graphics_system, system::KernelState* kernel_state,
                   const char* legacy_readback_memexport_name = nullptr);

  // The thread's first and last acts; overrides call these bodies. Failure ends the process.
  virtual bool SetupContext() = 0;
  virtual void ShutdownContext() = 0;

  // The microcode is big-endian, and is there only during the call.
  virtual Shader* LoadShader(ShaderType type, uint32_t guest_address, const uint32_t* microcode,
                             uint32_t dword_count) = 0;
  virtual bool IssueDraw(xenos::PrimitiveType primitive_type, uint32_t index_count,
                         const DrawIndexBuffer* index_buffer, bool major_mode_explicit) = 0;
  // A resolve. The backend calls it from its IssueDraw in the copy mode.
  virtual bool IssueCopy() = 0;

  // Any index may come, also one beyond the register file.
  virtual void WriteRegister(uint32_t index, uint32_t value);
  virtual void WriteRegistersFromMem(uint32_t first_index, const be_u32* values, uint32_t count);
  virtual void WriteRegisterRangeFromRing(RingBuffer* reader, uint32_t first_index, uint32_t count);
  virtual void OnGammaRampTableWritten() {}
  virtual void OnGammaRampPwlWritten() {}
  virtual void MakeCoherent();

  // Before and after every wait of the thread, and after every run over the ring.
  virtual void FlushTrace();
  virtual void OnWaitEnded() {}
  virtual void OnPrimaryBufferEnd() {}

  // Begins or ends an occlusion query. Reads one word, reader->ReadBigEndian<uint32_t>(), which is
  // there, and sample_counts() is not null. This body reports a fixed count.
  virtual bool ExecutePacketType3_EVENT_WRITE_ZPD(RingBuffer* reader, uint32_t packet,
                                                  uint32_t count);
  // The bytes of the GuestSampleCounts at RB_SAMPLE_COUNT_ADDR, at any alignment. Null when they
  // would pass the end of memory.
  uint8_t* sample_counts() const;

  // The state that a trace begins with.
  virtual void InitializeTrace();

  // What the last packets loaded; null before.
  Shader* active_vertex_shader() const { return active_vertex_shader_; }
  Shader* active_pixel_shader() const { return active_pixel_shader_; }
  const GammaRamps& gamma_ramps() const { return gamma_ramps_; }
  SwapPostEffect swap_post_effect() const { return swap_post_effect_; }

 private:
  class PacketExecutor;

  enum class TraceState : uint32_t { kOff = 0, kStreaming = 1, kSingleFrame = 2 };

  struct Ring {
    uint32_t base = 0;
    uint32_t size = 0;  // in bytes; 0 without a ring
    uint32_t read_index = 0;
    uint32_t generation = 0;  // tells a run that its ring was replaced meanwhile
  };
  struct Run {
    Ring ring;
    uint32_t write_index;
  };

  void WorkerThreadMain();
  void RunPendingCalls();
  bool HasPendingCalls();
  std::optional<Run> NextRun();
  void WaitForWork();
  void ExecutePrimaryBuffer(const Run& run);
  void FinishRun(const Run& run);

  // Null when the bytes would pass the end of memory.
  uint8_t* PhysicalRange(uint32_t address, uint64_t length) const;
  void WriteBack(uint32_t address, uint32_t value);

  uint32_t ReadRegister(uint32_t index) const;
  void WriteExtendedRegister(uint32_t index, uint32_t value);
  void WriteGammaComponent(uint32_t index, uint32_t value);
  void WriteGammaColor(uint32_t value);
  void AdvanceGammaIndex(uint32_t entry_count);

  uint32_t title_id() const;
  void OpenTrace(std::string_view file_suffix);
  void TraceRunStart();
  void TraceSwap();

  GraphicsSystem& graphics_system_;
  system::KernelState& kernel_state_;
  memory::Memory& memory_;
  RegisterFile& register_file_;
  const char* const legacy_readback_memexport_name_;

  // Shared between threads.
  std::atomic<bool> worker_running_{true};
  const std::unique_ptr<thread::Event> wake_event_;
  const std::unique_ptr<thread::Event> stop_event_;
  std::atomic<uint32_t> write_index_{0};
  std::atomic<uint32_t> write_back_address_{0};
  std::atomic<uint32_t> swap_counter_{0};
  std::mutex ring_mutex_;
  Ring ring_;
  std::mutex calls_mutex_;
  std::queue<std::function<void()>> pending_calls_;
  system::object_ref<system::XHostThread> worker_thread_;  // changed with the calls locked
  std::atomic<SwapPostEffect> desired_swap_post_effect_{SwapPostEffect::kNone};
  std::mutex trace_request_mutex_;
  std::filesystem::path trace_folder_;
  std::atomic<TraceState> trace_state_{TraceState::kOff};

  // The thread's own.
  TraceWriter trace_writer_;
  const std::unique_ptr<PacketExecutor> packets_;
  std::unordered_map<uint32_t, uint32_t> extended_registers_;
  GammaRamps gamma_ramps_;
  Shader* active_vertex_shader_ = nullptr;
  Shader* active_pixel_shader_ = nullptr;
  SwapPostEffect swap_post_effect_ = SwapPostEffect::kNone;
};

}  // namespace orvane::graphics
