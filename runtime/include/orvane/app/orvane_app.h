// The application that runs a game: from the configuration to the window, the runtime and the
// game's first instruction, and back again. A title derives its own from this and changes what it
// needs through the hooks, all of which are called on the UI thread unless they say otherwise.
//
//   OnInitialize      SetupEnvironment: folders, configuration, log
//                     SetupPresentation: graphics, window, overlays
//                     OnFinalizePaths, which may put off the rest
//                     ConstructRuntime: the runtime with the game loaded into it
//                     LaunchModule, which starts the game from the message loop
//   OnDestroy         tears it all down again
#pragma once

#include <orvane/core/log_capture_sink.h>
#include <orvane/ppc/image_info.h>
#include <orvane/system/object_ref.h>
#include <orvane/system/runtime.h>
#include <orvane/ui/window.h>
#include <orvane/ui/windowed_app.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

struct ImFontAtlas;

namespace orvane {

namespace graphics {
class GraphicsSystem;
}
namespace input {
class InputSystem;
}
namespace ui {
class ImGuiDialog;
class ImGuiDrawer;
class ImmediateDrawer;
}  // namespace ui

struct PathConfig {
  std::filesystem::path game_data_root;
  std::filesystem::path user_data_root;
  std::filesystem::path update_data_root;
  std::filesystem::path cache_root;
  std::filesystem::path config_path;
};
// What the configuration variables say, with defaults: what OnConfigurePaths will be given.
PathConfig PathsFromConfiguration(const std::string& app_name);

class OrvaneApp : public ui::WindowedApp,
                  public ui::WindowListener,
                  public ui::WindowInputListener {
 public:
  // Goes on with a start that was put off. Does nothing once the application ends or the game runs.
  using ResumeCallback = std::function<void(PathConfig paths)>;

  // The name is also that of the configuration file and the log files.
  OrvaneApp(ui::WindowedAppContext& app_context, std::string_view name,
            const PPCImageInfo& image_info, std::string_view usage);
  ~OrvaneApp() override;

  bool OnInitialize() override;
  void OnDestroy() override;

  // Before anything uses the configuration, of which the title may change every part.
  virtual void OnPreSetup(RuntimeConfig&) {}
  virtual void OnConfigureEntrypoint(std::string& /*guest_path*/) {}
  // The game is loaded; none of it has run.
  virtual void OnPostSetup() {}
  virtual void OnCreateDialogs(ui::ImGuiDrawer*) {}
  virtual bool ShouldCreateImGui() { return true; }
  // Everything is still there, but no guest thread runs any more.
  virtual void OnShutdown() {}
  virtual void OnConfigurePaths(PathConfig&) {}
  // Without paths to return, the title calls `resume` later, on the UI thread.
  virtual std::optional<PathConfig> OnFinalizePaths(const PathConfig& paths, ResumeCallback resume);
  virtual void OnConfigureFonts(ImFontAtlas*) {}
  virtual void OnLoggingReady() {}
  virtual void OnModuleLoaded() {}
  virtual void OnPreLaunch() {}
  virtual void OnMainThreadCreated(system::XThread*) {}
  virtual void OnMainThreadExited(system::XThread*) {}  // on a thread of its own
  virtual bool SetupEnvironment();

  void OnClosing(ui::UIEvent& event) override;
  void OnKeyDown(ui::KeyEvent& event) override;

 protected:
  virtual bool ConstructRuntime(const PathConfig& paths);
  virtual bool SetupPresentation();
  virtual void LaunchModule();

  // Tells the user and the log why the game does not start. Always false.
  static bool Refuse(const std::string& reason);

  // What is not there yet, or not any more, is null.
  Runtime* runtime() const { return runtime_.get(); }
  ui::Window* window() const { return window_.get(); }
  ui::ImGuiDrawer* imgui_drawer() const { return imgui_drawer_.get(); }
  graphics::GraphicsSystem* graphics_system() const;
  input::InputSystem* input_system() const;

  const std::filesystem::path& game_data_root() const { return game_data_root_; }
  const std::filesystem::path& user_data_root() const { return user_data_root_; }
  const std::filesystem::path& update_data_root() const { return update_data_root_; }
  const std::filesystem::path& cache_root() const { return cache_root_; }
  const std::filesystem::path& config_path() const { return config_path_; }

  // How long the end waits for the GPU, which may be in the middle of hours of drawing.
  std::chrono::milliseconds teardown_patience_ = std::chrono::seconds(20);

 private:
  ResumeCallback MakeResumeCallback();
  void SetupLogging();
  void CreateDrawers(graphics::GraphicsSystem& graphics);
  void RegisterOverlays();
  bool LoadGame();
  void ConnectInput();
  void Launch();
  void AwaitMainThread(system::object_ref<system::XThread> thread);
  void EndGame();

  PPCImageInfo image_info_;
  PathConfig path_config_;
  RuntimeConfig runtime_config_;
  std::filesystem::path game_data_root_;
  std::filesystem::path user_data_root_;
  std::filesystem::path update_data_root_;
  std::filesystem::path cache_root_;
  std::unique_ptr<Runtime> runtime_;
  std::unique_ptr<ui::Window> window_;
  std::jthread module_waiter_;
  std::atomic<bool> closing_ = false;  // for good
  bool has_stuck_threads_ = false;     // which do not end
  std::unique_ptr<ui::ImmediateDrawer> immediate_drawer_;
  std::unique_ptr<ui::ImGuiDrawer> imgui_drawer_;
  std::shared_ptr<LogCaptureSink> log_capture_sink_;
  // By the name of the binding that toggles each; null while it is closed.
  std::map<std::string, std::unique_ptr<ui::ImGuiDialog>> overlays_;
  std::atomic<bool> is_overlay_open_ = false;  // the input system asks on threads of the game
  std::filesystem::path config_path_;
};

}  // namespace orvane
