/*
 * Brings the guest system up around one global instance and takes it down again. Setup claims the
 * instance, sets the clock and builds memory, function dispatcher, file system and kernel state,
 * then adds input, audio, the game's folders and graphics. Input and audio are optional and are
 * dropped if they fail, while a failure elsewhere ends the setup. LoadXexImage and
 * PrepareModuleLaunch use the kernel state, so they need a successful Setup first. Shutdown stops
 * the systems with workers before it frees what those workers use.
 */
#include <orvane/core/log.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/processors.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/registration.h>
#include <orvane/system/runtime.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xthread.h>

#include <orvane/filesystem/virtual_file_system.h>

#include <string>
#include <utility>

namespace orvane {
namespace {

constexpr uint64_t kGuestTicksPerSecond = 50'000'000;

}  // namespace

// An empty user_data_root falls back to the game's folder. It is copied from the member, as the
// parameter has been moved from by then, so game_data_root_ has to be declared before
// user_data_root_.
Runtime::Runtime(std::filesystem::path game_data_root, std::filesystem::path user_data_root,
                 std::filesystem::path update_data_root, std::filesystem::path cache_root)
    : game_data_root_(std::move(game_data_root)),
      user_data_root_(user_data_root.empty() ? game_data_root_ : std::move(user_data_root)),
      update_data_root_(std::move(update_data_root)),
      cache_root_(std::move(cache_root)) {}

// Also completes the cleanup that LeaveSetup puts off while there is a presenter.
Runtime::~Runtime() {
  Shutdown();
}

// A second call on the Runtime that holds the instance fails and leaves its graphics system alone.
// A different Runtime fails too, but keeps the graphics system from its config until its own
// Shutdown.
X_STATUS Runtime::Setup(RuntimeConfig config) {
  // Taken over before anything can fail, since it must outlive the drawers on its presenter.
  if (instance_ != this) graphics_system_ = std::move(config.graphics);
  if (instance_) {
    log::Error(log::sys_category(), "Runtime::Setup() called but global instance already exists");
    return X_STATUS_UNSUCCESSFUL;
  }
  // From here on a failure has to go through LeaveSetup, or the instance would stay taken and
  // block later Runtimes.
  instance_ = this;

  Clock::SetGuestTickFrequency(kGuestTicksPerSecond);
  Clock::SynchronizeGuestSystemTime();
  Clock::SetGuestTimeScalar(1.0);
  thread::EnableAllProcessorsAffinity();
  tool_mode_ = config.tool_mode;

  memory_ = std::make_unique<memory::Memory>();
  if (!memory_->Initialize()) return FailSetup("memory init failed");
  export_resolver_ = std::make_unique<runtime::ExportResolver>();
  // Gets plain pointers to the memory and the resolver, so both are made before it and freed after
  // it.
  function_dispatcher_ =
      std::make_unique<runtime::FunctionDispatcher>(memory_.get(), export_resolver_.get());
  log::Info(log::sys_category(), "FunctionDispatcher initialized");
  file_system_ = std::make_unique<filesystem::VirtualFileSystem>();
  kernel_state_ = std::make_unique<system::KernelState>(this);

  SetupInput(config);
  // The hook runs with the kernel state and any input system in place, but before audio, the
  // game's folders and graphics are set up.
  if (config.kernel_setup) config.kernel_setup(this, kernel_state_.get());
  SetupAudio(config);
  if (!SetupVfs()) return FailSetup("VFS setup failed");

  // In tool mode a graphics system from the config is held but not set up.
  if (tool_mode_) {
    log::Info(log::sys_category(), "Runtime initialized in tool mode (no GPU)");
  } else {
    if (const X_STATUS status = SetupGraphics(); XFailed(status)) {
      return FailSetup("GPU setup failed", status);
    }
    log::Info(log::sys_category(), "Runtime initialized successfully");
  }
  is_set_up_ = true;
  return X_STATUS_SUCCESS;
}

X_STATUS Runtime::Setup(const PPCImageInfo& image_info, RuntimeConfig config) {
  const X_STATUS status = Setup(std::move(config));
  if (status != X_STATUS_SUCCESS) return status;
  // Needs the dispatcher that the other Setup creates, so it comes last. A rejected image undoes a
  // setup that had otherwise succeeded.
  if (!runtime::RegisterImage(*function_dispatcher_, image_info)) {
    return LeaveSetup(X_STATUS_UNSUCCESSFUL);
  }
  return X_STATUS_SUCCESS;
}

X_STATUS Runtime::FailSetup(std::string_view reason, X_STATUS status) {
  log::Error(log::sys_category(), "Runtime::Setup failed: {}", reason);
  return LeaveSetup(status);
}

// Passes the status through, so that callers can return it directly. With a presenter, the
// application's drawers may still use the graphics system, so everything stays up, the instance
// included, until Shutdown or the destructor runs.
X_STATUS Runtime::LeaveSetup(X_STATUS status) {
  // Matters when the image is rejected, since Setup has set the flag by then.
  is_set_up_ = false;
  const bool has_drawers = graphics_system_ && graphics_system_->HasPresenter();
  if (!has_drawers) Shutdown();
  return status;
}

// No factory, a factory that returns null and a failing Setup all end the same way, with
// input_system_ null and the start going on.
void Runtime::SetupInput(const RuntimeConfig& config) {
  if (!config.input_factory) return;
  input_system_ = config.input_factory(tool_mode_);
  if (!input_system_) return;
  if (const X_STATUS status = input_system_->Setup(); XFailed(status)) {
    log::Warn(log::sys_category(),
              "Failed to initialize input system (status {:08X}) - input disabled", status);
    input_system_.reset();
  } else {
    log::Info(log::sys_category(), "Input system initialized");
  }
}

void Runtime::SetupAudio(const RuntimeConfig& config) {
  if (!config.audio_factory) return;
  audio_system_ = config.audio_factory(function_dispatcher_.get());
  if (!audio_system_) return;
  if (const X_STATUS status = audio_system_->Setup(kernel_state_.get()); XFailed(status)) {
    log::Warn(log::sys_category(),
              "Failed to initialize audio system (status {:08X}) - audio disabled", status);
    // Deleted without a call to its Shutdown, so an audio system has to clean up after its own
    // failed Setup. The same holds for input.
    audio_system_.reset();
  } else {
    log::Info(log::sys_category(), "Audio system initialized");
  }
}

X_STATUS Runtime::SetupGraphics() {
  // Having no graphics system counts as success, and the game then runs without a guest GPU.
  if (!graphics_system_) {
    log::Info(log::sys_category(),
              "Runtime initialized without graphics system (native rendering mode)");
    return X_STATUS_SUCCESS;
  }
  // Presentation is set up only with an application context and only if there is no presenter yet.
  // The guest GPU follows in either case.
  if (app_context_ && !graphics_system_->HasPresenter()) {
    const X_STATUS status = graphics_system_->SetupPresentation(app_context_);
    if (XFailed(status)) return status;
  }
  const X_STATUS status =
      graphics_system_->SetupGuestGpu(function_dispatcher_.get(), kernel_state_.get());
  if (XFailed(status)) return status;
  log::Info(log::sys_category(), "GPU system initialized (presentation={})",
            app_context_ != nullptr);
  return X_STATUS_SUCCESS;
}

X_STATUS Runtime::LoadXexImage(std::string_view guest_path) {
  log::Info(log::sys_category(), "Loading XEX image: {}", guest_path);
  auto module = system::make_object<system::UserModule>(kernel_state_.get());
  if (const X_STATUS status = module->LoadFromFile(guest_path); XFailed(status)) {
    log::Error(log::sys_category(), "Runtime::LoadXexImage: Failed to load module, status {:08X}",
               status);
    // The handle would keep the module alive after the local reference is gone, and its memory
    // would be in the way of another try.
    module->ReleaseHandle();  // and with it the memory of what was loaded
    return status;
  }
  // PrepareModuleLaunch picks the module up from here.
  kernel_state_->SetExecutableModule(std::move(module));
  log::Debug(log::sys_category(), "  XEX image loaded successfully");
  return X_STATUS_SUCCESS;
}

// An empty reference means failure, with the reason in the log.
system::object_ref<system::XThread> Runtime::PrepareModuleLaunch() {
  auto module = kernel_state_->GetExecutableModule();
  if (!module) {
    log::Error(log::sys_category(), "Runtime::PrepareModuleLaunch: No executable module loaded");
    return {};
  }
  auto thread = kernel_state_->PrepareModuleLaunch(std::move(module));
  if (!thread) {
    log::Error(log::sys_category(), "Runtime::PrepareModuleLaunch: Failed to prepare module");
    return {};
  }
  log::Debug(log::sys_category(), "  Module prepared on thread '{}'", thread->thread_name());
  return thread;
}

// Can be called again, as each step copes with what is already gone. The instance is cleared only
// by the Runtime that holds it, so one whose Setup was refused does not take it from the other.
void Runtime::Shutdown() {
  const auto stop = [](auto& system) {
    if (system) system->Shutdown();
    system.reset();
  };
  stop(graphics_system_);
  stop(audio_system_);
  stop(input_system_);
  // Goes after graphics and audio, which were given a pointer to it, and before the dispatcher and
  // memory.
  kernel_state_.reset();
  // Until here there were workers that could run guest code, which finds its functions through the
  // instance.
  if (instance_ == this) instance_ = nullptr;
  function_dispatcher_.reset();
  export_resolver_.reset();
  file_system_.reset();
  memory_.reset();
  is_set_up_ = false;
}

}  // namespace orvane
