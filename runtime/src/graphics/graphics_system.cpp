/*
 * Builds, runs and takes down the emulated GPU: the host provider and presenter, the command
 * processor, the register window and the thread that makes vertical blanks. SetupPresentation must
 * come before SetupGuestGpu if there is to be a presenter, because both share one provider. Cache
 * and storage requests are queued to the command processor's thread, while interrupts run the
 * game's routine on the thread that raises them. StopGuestGpu ends the guest side alone, so it can
 * be set up again with the same provider.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/graphics/video_mode.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/fence.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/ui/windowed_app_context.h>

#include <algorithm>

#include "gpu_thread.h"
#include "register_window.h"

ORVANE_CVAR(std::string, trace_gpu_prefix, "", "GPU", "GPU trace file prefix");
ORVANE_CVAR(bool, trace_gpu_stream, false, "GPU", "Enable GPU trace streaming");
// SetupGuestGpu parses this once and hands it to the command processor, so a later change is not
// picked up by a running GPU.
ORVANE_CVAR(std::string, swap_post_effect, "none", "GPU",
            "Swap post effect: none, fxaa, fxaa_extreme")
    .allowed({"none", "fxaa", "fxaa_extreme"})
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::graphics {
namespace {

// Vertical blanks, and interrupts raised for kAnyCpu, are run as this processor.
constexpr uint32_t kInterruptCpu = 2;

X_STATUS Fail(std::string_view reason) {
  log::Error(log::gpu_category(), "{}", reason);
  return X_STATUS_UNSUCCESSFUL;
}

}  // namespace

GraphicsSystem::GraphicsSystem() = default;

// The blank thread works on this object, so it has to be joined before the members go.
GraphicsSystem::~GraphicsSystem() {
  StopGuestGpu();
}

// A second call succeeds without doing anything once there is a presenter. If just the presenter
// failed, the provider stays and a later call tries again with it.
X_STATUS GraphicsSystem::SetupPresentation(ui::WindowedAppContext* app_context) {
  if (presenter_) return X_STATUS_SUCCESS;
  if (!provider_) {
    CreateProvider(/*is_for_presentation=*/true);
    if (!provider_) return Fail("Unable to create graphics provider");
    is_provider_for_presentation_ = true;
  } else if (!is_provider_for_presentation_) {
    return Fail("SetupPresentation called after headless SetupGuestGpu; call order is reversed");
  }

  app_context_ = app_context;
  const auto create = [this] {
    presenter_ = provider_->CreatePresenter(
        [this](bool is_responsible, bool) { ReportHostGpuLoss(is_responsible); });
  };
  if (app_context_) {
    app_context_->CallInUIThreadSynchronous(create);
  } else {
    create();
  }
  // The presenter itself is checked, which also catches a UI thread that did not run the call.
  return presenter_ ? X_STATUS_SUCCESS : Fail("Unable to create presenter");
}

// Starts by stopping what an earlier call set up, so it also serves as a restart. A failure
// returns at once and leaves the parts made so far to StopGuestGpu, which copes with missing ones.
X_STATUS GraphicsSystem::SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                                       system::KernelState* kernel_state) {
  StopGuestGpu();
  memory_ = function_dispatcher->memory();
  function_dispatcher_ = function_dispatcher;
  kernel_state_ = kernel_state;
  if (!provider_) {
    CreateProvider(/*is_for_presentation=*/false);
    is_provider_for_presentation_ = false;
  }

  command_processor_ = CreateCommandProcessor();
  if (!command_processor_ || !command_processor_->Initialize())
    return Fail("Unable to initialize command processor");
  command_processor_->SetDesiredSwapPostEffect(
      CommandProcessor::ParseSwapPostEffect(cvars::swap_post_effect()));
  if (!RegisterWindow::Open(*memory(), *this)) return Fail("Unable to map the GPU's registers");

  // Set before the thread starts, which would otherwise find it false and end at once. The thread
  // comes after the command processor because it uses that without a null check.
  is_vsync_running_ = true;
  const double refresh_rate = QueryVideoMode().refresh_rate;
  vsync_thread_ =
      StartGpuThread(*kernel_state_, "GPU VSync", [=, this] { RunVerticalBlanks(refresh_rate); });
  if (!vsync_thread_) return Fail("Unable to create the vertical blank thread");

  if (cvars::trace_gpu_stream())
    command_processor_->BeginTracing(filesystem::PathFromUtf8(cvars::trace_gpu_prefix()));
  return X_STATUS_SUCCESS;
}

// Whoever uses the command processor goes before it.
void GraphicsSystem::StopGuestGpu() {
  // The blank loop ends when it sees this, so it must be cleared before the join, which would
  // otherwise wait for ever.
  is_vsync_running_ = false;
  if (vsync_thread_) JoinGpuThread(*vsync_thread_);
  vsync_thread_.reset();
  if (command_processor_) command_processor_->Shutdown();
  RegisterWindow::Close(*this);
  command_processor_.reset();
}

void GraphicsSystem::Shutdown() {
  StopGuestGpu();
  // The presenter was made in the UI thread, so it is destroyed there, and before the provider
  // that created it.
  if (presenter_ && app_context_)
    app_context_->CallInUIThreadSynchronous([this] { presenter_.reset(); });
  presenter_.reset();  // also when the UI thread takes no more calls
  provider_.reset();
}

void GraphicsSystem::InitializeRingBuffer(uint32_t ring_base, uint32_t size_log2) {
  if (command_processor_) command_processor_->InitializeRingBuffer(ring_base, size_log2);
}

void GraphicsSystem::EnableReadPointerWriteBack(uint32_t address, uint32_t block_size_log2) {
  if (command_processor_) command_processor_->EnableReadPointerWriteBack(address, block_size_log2);
}

void GraphicsSystem::ClearCaches() {
  if (CommandProcessor* const processor = command_processor()) {
    processor->CallInThread([processor] { processor->ClearCaches(); });
  }
}

void GraphicsSystem::InvalidateGpuMemory() {
  if (CommandProcessor* const processor = command_processor()) {
    processor->CallInThread([processor] { processor->InvalidateGpuMemory(); });
  }
}

void GraphicsSystem::InitializeShaderStorage(const std::filesystem::path& cache_root,
                                             uint32_t title_id, bool blocking) {
  CommandProcessor* const processor = command_processor();
  if (!processor || !cvars::store_shaders()) return;
  // Signalled when the call is destroyed, so also when the thread ends without running it.
  const auto done = std::make_shared<thread::Fence>();
  // A shared_ptr runs its deleter even for a null pointer. The reference is moved into the queued
  // call because one kept here would outlive the Wait below, and the fence would never be
  // signalled.
  std::shared_ptr<void> signal(nullptr, [done](void*) { done->Signal(); });
  processor->CallInThread([=, signal = std::move(signal)] {
    processor->InitializeShaderStorage(cache_root, title_id, blocking);
  });
  if (blocking) done->Wait();
}

void GraphicsSystem::SetInterruptCallback(uint32_t callback, uint32_t user_data) {
  interrupt_callback_ = {callback, user_data};
  log::Info(log::gpu_category(), "SetInterruptCallback({:08X}, {:08X})", callback, user_data);
}

void GraphicsSystem::RaiseGuestInterrupt(InterruptSource source, uint32_t cpu) {
  // The test for zero and the call below use one copy. Reading the member again could pair a
  // routine with the data of another.
  const InterruptCallback callback = interrupt_callback_;
  if (callback.routine == 0) return;
  system::XThread* const thread = system::XThread::GetCurrentThread();
  // The calling thread must be a kernel thread, since its guest state runs the routine.
  thread->SetActiveCpu(static_cast<uint8_t>(cpu == kAnyCpu ? kInterruptCpu : cpu));
  const uint64_t arguments[] = {static_cast<uint32_t>(source), callback.data};
  function_dispatcher_->ExecuteInCriticalRegion(thread->thread_state(), callback.routine,
                                                arguments);
}

void GraphicsSystem::RunVerticalBlanks(double refresh_rate) {
  constexpr uint64_t kPollMicroseconds = 1000;
  // Guest ticks per blank: 50,000,000 ticks a second at 60 Hz give 833,333. The minimum of 1
  // matters because a period of 0 would keep the inner loop from ending.
  const auto period = std::max<uint64_t>(
      static_cast<uint64_t>(static_cast<double>(Clock::GuestTickFrequency()) / refresh_rate), 1);
  // This moves on by whole periods and not to the current time, so fractions are kept: after 2.5
  // periods two blanks are raised and half a period stays due.
  uint64_t last = Clock::GuestTickCount();
  while (is_vsync_running_) {
    // Games count blanks to tell the time, so those that were missed are made up for.
    for (const uint64_t now = Clock::GuestTickCount(); now - last >= period && is_vsync_running_;
         last += period) {
      // The counter goes up before the routine runs, so a new count does not yet mean that its
      // interrupt is over.
      command_processor_->IncrementSwapCounter();
      RaiseGuestInterrupt(InterruptSource::kVerticalBlank, kInterruptCpu);
    }
    thread::Sleep(kPollMicroseconds);
  }
}

void GraphicsSystem::RecordGuestSwap() {
  frame_meter_.RecordSwap(Clock::HostTickCount(), Clock::HostTickFrequency());
}

void GraphicsSystem::ReportHostGpuLoss(bool /*is_responsible*/) {
  // The exchange lets just the first report through, even if several threads report the loss
  // together.
  if (!is_host_gpu_lost_.exchange(true))
    FatalError("Graphics device lost (probably due to an internal error)");
}

}  // namespace orvane::graphics
