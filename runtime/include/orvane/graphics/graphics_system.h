// The console's GPU as the game meets it: the registers behind their window in guest memory, the
// command processor, and interrupts, of which "GPU VSync" raises one for each vertical blank. With
// them go the host's device and the presenter that brings the picture into a window. A backend
// derives from this and makes the device and the command processor.
//
// The runtime owns it, and sets it up and shuts it down on one thread. Between the two, everything
// else is for any thread.
#pragma once

#include <orvane/graphics/registers/register_file.h>
#include <orvane/system/interfaces.h>
#include <orvane/system/object_ref.h>
#include <orvane/ui/graphics_provider.h>
#include <orvane/ui/guest_frame_meter.h>
#include <orvane/ui/presenter.h>

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>

namespace orvane::memory {
class Memory;
}
namespace orvane::system {
class XHostThread;
}

namespace orvane::graphics {

class CommandProcessor;

// The first argument of the game's interrupt routine.
enum class InterruptSource : uint32_t { kVerticalBlank = 0, kCommandStream = 1 };

class GraphicsSystem : public system::IGraphicsSystem {
 public:
  static constexpr uint32_t kRegisterWindow = 0x7FC80000;
  static constexpr uint32_t kAnyCpu = 0xFFFFFFFF;

  ~GraphicsSystem() override;

  // Presentation comes first, or not at all. Without a context everything is made on the caller's
  // thread.
  X_STATUS SetupPresentation(ui::WindowedAppContext* app_context) override;
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                         system::KernelState* kernel_state) override;
  bool HasPresenter() const override { return presenter_ != nullptr; }
  // Afterwards the register window reads 0 and drops writes.
  void Shutdown() override;

  void InitializeRingBuffer(uint32_t ring_base, uint32_t size_log2) override;
  void EnableReadPointerWriteBack(uint32_t address, uint32_t block_size_log2) override;
  void SetInterruptCallback(uint32_t callback, uint32_t user_data) override;
  void ClearCaches() override;
  void InvalidateGpuMemory() override;

  // Loads what earlier runs of the title have kept; returns when that is done if it is to block.
  virtual void InitializeShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                                       bool blocking);

  // The guest's accesses to the window, by their address. Packets do not come this way.
  uint32_t ReadRegister(uint32_t address) const;
  void WriteRegister(uint32_t address, uint32_t value);

  // Runs the game's routine, in the global critical region. For kernel threads.
  void RaiseGuestInterrupt(InterruptSource source, uint32_t cpu);

  void RecordGuestSwap();
  GuestFrameStats GetGuestFrameStats() const { return frame_meter_.stats(); }

  // The first report ends the process.
  void ReportHostGpuLoss(bool is_responsible);

  // Null before SetupGuestGpu.
  memory::Memory* memory() const { return memory_; }
  runtime::FunctionDispatcher* function_dispatcher() const { return function_dispatcher_; }
  system::KernelState* kernel_state() const { return kernel_state_; }
  CommandProcessor* command_processor() const { return command_processor_.get(); }
  RegisterFile& register_file() { return register_file_; }
  // Null before either set-up.
  ui::GraphicsProvider* provider() const { return provider_.get(); }
  // Null where nothing is shown.
  ui::Presenter* presenter() const { return presenter_.get(); }

 protected:
  GraphicsSystem();

  // Sets provider_, unless it fails.
  virtual void CreateProvider(bool is_for_presentation) = 0;
  virtual std::unique_ptr<CommandProcessor> CreateCommandProcessor() = 0;

  std::unique_ptr<ui::GraphicsProvider> provider_;
  std::unique_ptr<ui::Presenter> presenter_;

 private:
  struct alignas(uint64_t) InterruptCallback {
    uint32_t routine;  // 0 for none
    uint32_t data;
  };

  void StopGuestGpu();
  void RunVerticalBlanks(double refresh_rate);

  memory::Memory* memory_ = nullptr;
  runtime::FunctionDispatcher* function_dispatcher_ = nullptr;
  system::KernelState* kernel_state_ = nullptr;
  ui::WindowedAppContext* app_context_ = nullptr;
  bool is_provider_for_presentation_ = false;

  RegisterFile register_file_;
  std::unique_ptr<CommandProcessor> command_processor_;
  std::atomic<InterruptCallback> interrupt_callback_{};
  std::atomic<bool> is_vsync_running_{false};
  system::object_ref<system::XHostThread> vsync_thread_;
  GuestFrameMeter frame_meter_;
  std::atomic<bool> is_host_gpu_lost_{false};
};

}  // namespace orvane::graphics
