/*
 * Takes a game from its configured paths to a running guest main thread, and takes everything down
 * again. On the UI thread, OnInitialize sets up environment and presentation, builds the runtime,
 * loads the executable and queues Launch; a title may interrupt this at OnFinalizePaths and go on
 * later through the resume callback. A waiter thread then watches the guest's main thread and asks
 * the UI loop to quit when it ends. Closing the window sets closing_, which holds back late
 * launches and the waiter's own quit, and OnDestroy releases things in a fixed order.
 */
#include <orvane/app/orvane_app.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/core/log_config.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/input/input_system.h>
#include <orvane/kernel/crt/heap.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xthread.h>
#include <orvane/ui/imgui_dialog.h>
#include <orvane/ui/imgui_drawer.h>
#include <orvane/ui/key_bindings.h>
#include <orvane/ui/message_box.h>
#include <orvane/ui/windowed_app_context.h>
#include <spdlog/logger.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <system_error>
#include <utility>

ORVANE_CVAR_DECLARE(uint32_t, orvanecrt_heap_size_mb);

namespace orvane {
namespace {

// Ends the process, unless the thread is destroyed in time.
std::jthread ExitAfter(std::chrono::milliseconds patience, int exit_code) {
  // The predicate is constantly false, so only the timeout or a stop request ends the wait.
  // Destroying the returned jthread requests that stop and joins, which is how the caller calls
  // the exit off.
  return std::jthread([=](const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, stop, patience, [] { return false; });
    if (stop.stop_requested()) return;
    log::Critical(log::core_category(), "The console does not stop; leaving anyway");
    FlushLogAndExit(exit_code);
  });
}

// Where on the host a file of the game lies.
std::filesystem::path HostPathOf(std::string_view guest_path, const std::filesystem::path& root) {
  // At most one device prefix is removed, and its case must match: "game:\data\a.bin" becomes
  // "data/a.bin" under the root. A path with neither prefix is taken whole as relative to the
  // root.
  for (const std::string_view device : {"game:\\", "d:\\"}) {
    if (!guest_path.starts_with(device)) continue;
    guest_path.remove_prefix(device.size());
    break;
  }
  std::string relative(guest_path);
  std::ranges::replace(relative, '\\', '/');
  return root / filesystem::PathFromUtf8(relative);
}

}  // namespace

OrvaneApp::OrvaneApp(ui::WindowedAppContext& app_context, std::string_view name,
                     const PPCImageInfo& image_info, std::string_view usage)
    : WindowedApp(app_context, name, usage), image_info_(image_info) {}

OrvaneApp::~OrvaneApp() {
  // OnDestroy empties the overlays but leaves their entries in the map, so the bind names are
  // still here.
  for (const auto& [bind, overlay] : overlays_) ui::UnregisterBind(bind);
  // There is no sink yet if the application ended before logging was set up.
  if (log_capture_sink_) RemoveSinkFromAllLoggers(log_capture_sink_);
}

graphics::GraphicsSystem* OrvaneApp::graphics_system() const {
  return runtime_ ? dynamic_cast<graphics::GraphicsSystem*>(runtime_->graphics_system()) : nullptr;
}
input::InputSystem* OrvaneApp::input_system() const {
  return runtime_ ? dynamic_cast<input::InputSystem*>(runtime_->input_system()) : nullptr;
}

// Always returns false, so that a failing step can report and return in one statement.
bool OrvaneApp::Refuse(const std::string& reason) {
  log::Error(log::core_category(), "{}", reason);
  ui::ShowSimpleMessageBox(ui::SimpleMessageBoxType::kError, reason);
  return false;
}

bool OrvaneApp::OnInitialize() {
  if (!SetupEnvironment() || !SetupPresentation()) return false;
  const std::optional<PathConfig> paths = OnFinalizePaths(path_config_, MakeResumeCallback());
  // Success without a runtime: the message loop runs, and the resume callback does the rest.
  if (!paths) return true;  // the title will go on
  if (!ConstructRuntime(*paths)) return false;
  LaunchModule();
  return true;
}

std::optional<PathConfig> OrvaneApp::OnFinalizePaths(const PathConfig& paths, ResumeCallback) {
  return paths;
}

OrvaneApp::ResumeCallback OrvaneApp::MakeResumeCallback() {
  return [this](const PathConfig& paths) {
    // Makes a late or repeated call harmless: once a runtime exists, or the application is on its
    // way out, nothing happens. The callback captures this, so it must not be called after the
    // application is gone.
    if (closing_ || app_context().HasQuitFromUIThread() || runtime_) return;
    if (ConstructRuntime(paths)) {
      LaunchModule();
    } else {
      app_context().QuitFromUIThread(1);
    }
  };
}

bool OrvaneApp::ConstructRuntime(const PathConfig& paths) {
  const std::filesystem::path& game = paths.game_data_root;
  if (game.empty()) return Refuse("--game_data_root was not provided.");
  std::error_code error;
  if (!std::filesystem::is_directory(std::filesystem::symlink_status(game, error))) {
    return Refuse("--game_data_root does not exist: " + filesystem::PathToUtf8(game));
  }

  // A refusal from here on leaves runtime_ set; OnDestroy, which follows a failed start too,
  // releases it.
  runtime_ = std::make_unique<Runtime>(game, paths.user_data_root, paths.update_data_root,
                                       paths.cache_root);
  runtime_->set_app_context(&app_context());
  // Context, window and drawer are handed over before Setup, so that they are already there while
  // it runs.
  runtime_->set_window(window_.get());
  runtime_->set_imgui_drawer(imgui_drawer_.get());
  // Setup consumes runtime_config_, so changes to it after this have no effect.
  if (const X_STATUS status = runtime_->Setup(image_info_, std::move(runtime_config_));
      XFailed(status)) {
    return Refuse(fmt::format("Runtime setup failed: {:08X}", status));
  }
  ConnectInput();
  if (image_info_.post_setup_hook) image_info_.post_setup_hook(runtime_->kernel_state());
  if (!LoadGame()) return false;
  OnPostSetup();
  return true;
}

bool OrvaneApp::LoadGame() {
  std::string entry_path = "game:\\default.xex";
  OnConfigureEntrypoint(entry_path);
  const std::filesystem::path host_path = HostPathOf(entry_path, runtime_->game_data_root());
  // Checked on the host first, so that a missing file is reported with its host path and not just
  // as a load status.
  if (filesystem::FileInfo info;
      !filesystem::GetInfo(host_path, &info) || info.type != filesystem::FileInfo::Type::kFile) {
    return Refuse("Entrypoint XEX not found: " + filesystem::PathToUtf8(host_path));
  }
  if (const X_STATUS status = runtime_->LoadXexImage(entry_path); XFailed(status)) {
    return Refuse(fmt::format("Failed to load XEX ({}): {:08X}", entry_path, status));
  }
  OnModuleLoaded();
  if (image_info_.use_crt_heap &&
      !kernel::crt::InitGuestHeap(cvars::orvanecrt_heap_size_mb(), runtime_->memory())) {
    return Refuse("Failed to initialize orvanecrt heap");
  }
  return true;
}

void OrvaneApp::LaunchModule() {
  // Deferred although this is already the UI thread: OnInitialize returns before the game starts,
  // and Launch checks again whether it is still wanted.
  app_context().CallInUIThreadDeferred([this] { Launch(); });
}

void OrvaneApp::Launch() {
  // The window may have been closed while the game was loading. What is queued still runs then.
  if (closing_ || app_context().HasQuitFromUIThread()) return;
  OnPreLaunch();
  system::object_ref<system::XThread> thread = runtime_->PrepareModuleLaunch();
  if (!thread) {
    Refuse("Failed to launch module");
    app_context().QuitFromUIThread(1);
    return;
  }
  graphics::GraphicsSystem* const graphics = graphics_system();
  const uint32_t title_id = runtime_->kernel_state()->title_id();
  if (graphics && !runtime_->cache_root().empty() && title_id != 0) {
    log::Info(log::core_category(), "Initializing shader storage for title {:08X}...", title_id);
    // Blocks until the storage is ready, so the guest thread, resumed below, does not run before
    // that.
    graphics->InitializeShaderStorage(runtime_->cache_root(), title_id, /*blocking=*/true);
  }
  OnMainThreadCreated(thread.get());
  thread->Resume();
  // The waiter takes over this reference to the thread. It also uses the application itself, so
  // OnDestroy joins it before the runtime goes.
  module_waiter_ = std::jthread(&OrvaneApp::AwaitMainThread, this, std::move(thread));
}

// Runs on the waiter thread, and so does the title's OnMainThreadExited: anything meant for the UI
// has to be passed on from there.
void OrvaneApp::AwaitMainThread(system::object_ref<system::XThread> thread) {
  thread->Wait(0, 0, 0, nullptr);
  OnMainThreadExited(thread.get());
  log::Info(log::core_category(), "The game ended with code {}",
            thread->guest_record()->exit_code.get());
  log::Info(log::core_category(), "Execution complete");
  // A game that wants to continue as another executable has not come to its end.
  auto* const library = kernel::xam::XamModule::Current();
  const int exit_code = library && !library->launch_info().path.empty() ? 1 : 0;
  // When the application is closing, the quit comes from there with its own exit code; the first
  // quit decides, so this one must not get ahead of it.
  if (!closing_) {
    app_context().CallInUIThread([this, exit_code] { app_context().QuitFromUIThread(exit_code); });
  }
}

void OrvaneApp::OnClosing(ui::UIEvent&) {
  log::Info(log::core_category(), "Window closing, shutting down...");
  EndGame();
  app_context().QuitFromUIThread();
}

// Called by OnClosing and again by OnDestroy. Threads that outlasted the first attempt are not
// given a second wait.
void OrvaneApp::EndGame() {
  constexpr uint32_t kPatienceMilliseconds = 1000;  // whoever closes a program wants it gone
  // Set before the title is terminated, because that ends the main thread and wakes the waiter,
  // which looks at this flag.
  closing_ = true;
  if (has_stuck_threads_ || !runtime_ || !runtime_->kernel_state()) return;
  runtime_->kernel_state()->TerminateTitle(kPatienceMilliseconds);
  has_stuck_threads_ = system::XThread::CountGuestThreads() != 0;
}

void OrvaneApp::OnDestroy() {
  // However the message loop ended, guest threads may still use what goes now.
  EndGame();
  // A Launch still in the queue runs here but returns at once, since EndGame has set closing_.
  // Afterwards the context accepts no more functions.
  app_context().ExecutePendingFunctionsFromUIThread(/*is_final=*/true);
  OnShutdown();
  // Without a quit the loop never ended normally, as after a failed start, and that counts as exit
  // code 1.
  const int exit_code = app_context().HasQuitFromUIThread() ? app_context().exit_code() : 1;
  // Counted afresh, since a stuck thread may have ended meanwhile. If one is left, the process
  // exits without the teardown below, which would free what that thread still uses.
  if (system::XThread::CountGuestThreads() != 0) {
    log::Critical(log::core_category(), "Some of the game's threads do not end; leaving them");
    FlushLogAndExit(exit_code);
  }
  // Guards everything down to the end of the function, where its destruction cancels the exit.
  const std::jthread deadline = ExitAfter(teardown_patience_, exit_code);

  if (input::InputSystem* const input = input_system()) {
    input->SetActiveCallback({});
    input->DetachWindow();
  }
  for (auto& [bind, overlay] : overlays_) overlay.reset();
  if (imgui_drawer_) {
    imgui_drawer_->SetPresenter(nullptr);
    imgui_drawer_->SetImmediateDrawer(nullptr);
    imgui_drawer_.reset();
  }
  if (immediate_drawer_) {
    immediate_drawer_->SetPresenter(nullptr);
    immediate_drawer_.reset();
  }
  if (runtime_) {
    // The runtime outlives both the window and the drawer, so it must not keep pointers to them.
    runtime_->set_window(nullptr);
    runtime_->set_imgui_drawer(nullptr);
  }
  if (window_) window_->SetPresenter(nullptr);
  // No guest thread is left at this point, so the waiter's Wait can return. It still uses the
  // runtime's objects, hence the join before the reset.
  if (module_waiter_.joinable()) module_waiter_.join();
  if (window_) {
    window_->RemoveInputListener(this);
    window_->RemoveListener(this);
    window_.reset();
  }
  runtime_.reset();
}

}  // namespace orvane
