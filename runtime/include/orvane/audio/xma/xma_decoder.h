// The console's XMA hardware: 320 contexts, each described by a record in guest memory, and a
// window of registers by which the game kicks, locks and clears them, a bit for each. The audio
// system owns it; any thread may use it.
//
// A kick returns when the thread "XMA Decoder" has run one pass over each context that it names.
// The registers are little-endian: games write them with stwbrx.
#pragma once

#include <orvane/core/slot_bitmap.h>
#include <orvane/core/x_status.h>
#include <orvane/platform/event.h>
#include <orvane/system/object_ref.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace orvane::memory {
class Memory;
}
namespace orvane::system {
class KernelState;
class XHostThread;
}  // namespace orvane::system

namespace orvane::audio {

class XmaContext;

class XmaDecoder {
 public:
  static constexpr uint32_t kContextCount = 320;
  static constexpr uint32_t kWindowAddress = 0x7FEA0000;

  // The index of the first of ten registers.
  enum class Command : uint32_t { kKick = 0x650, kLock = 0x690, kClear = 0x6A0 };

  explicit XmaDecoder(memory::Memory* memory);
  ~XmaDecoder();

  X_STATUS Setup(system::KernelState* kernel_state);
  // Afterwards the window reads 0 and drops writes. May be called again.
  void Shutdown();

  // Contexts go by the guest addresses of their records; any other address does nothing.
  uint32_t AllocateContext();  // 0 when all are taken
  void ReleaseContext(uint32_t address);
  // False when it only polls, and a pass runs.
  bool BlockOnContext(uint32_t address, bool poll);
  // As if the game wrote the context's bit to the register.
  void SendCommand(Command command, uint32_t address);

  // Values are as a plain load or store of the guest has them.
  uint32_t ReadRegister(uint32_t address);
  void WriteRegister(uint32_t address, uint32_t value);

 private:
  std::optional<uint32_t> GetContextId(uint32_t address) const;
  void WaitForPass();
  void WorkerThreadMain();

  memory::Memory* const memory_;
  std::array<std::atomic<uint32_t>, 0x4000> registers_{};
  std::atomic<uint32_t> context_array_address_ = 0;
  std::vector<std::unique_ptr<XmaContext>> contexts_;
  SlotBitmap<kContextCount> context_bitmap_;

  system::object_ref<system::XHostThread> worker_;
  const std::unique_ptr<thread::Event> work_event_;
  std::mutex kick_mutex_;
  bool is_running_ = false;
  // Set after the next round over all contexts that begins. Null while nobody waits.
  std::shared_ptr<thread::Event> round_done_event_;
};

}  // namespace orvane::audio
