// The one object that owns every part of the console. The application creates it, sets it up, loads
// the game into it and deletes it at the end. At most one is set up at a time. All of it is for the
// UI thread, except that any thread may read.
#pragma once

#include <orvane/core/x_status.h>
#include <orvane/system/interfaces.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <string_view>

struct PPCImageInfo;

namespace orvane {

class Runtime;

namespace filesystem {
class VirtualFileSystem;
}
namespace memory {
class Memory;
}
namespace runtime {
class ExportResolver;
class FunctionDispatcher;
}  // namespace runtime
namespace system {
class XThread;
template <typename T>
class object_ref;
}  // namespace system
namespace ui {
class ImGuiDrawer;
class Window;
class WindowedAppContext;
}  // namespace ui

struct RuntimeConfig {
  std::unique_ptr<system::IGraphicsSystem> graphics;
  std::function<std::unique_ptr<system::IAudioSystem>(runtime::FunctionDispatcher*)> audio_factory;
  std::function<std::unique_ptr<system::IInputSystem>(bool tool_mode)> input_factory;
  std::function<void(Runtime*, system::KernelState*)> kernel_setup;
  bool tool_mode = false;
};

class Runtime {
 public:
  Runtime(std::filesystem::path game_data_root, std::filesystem::path user_data_root,
          std::filesystem::path update_data_root, std::filesystem::path cache_root);
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  // The runtime that is set up, or null.
  static Runtime* GetInstance() { return instance_; }

  // The second also makes the game's translated functions known. When setting up fails while the
  // graphics system has a presenter, which the application's drawers may hang on, everything stays
  // until Shutdown; otherwise it is gone already.
  X_STATUS Setup(RuntimeConfig config);
  X_STATUS Setup(const PPCImageInfo& image_info, RuntimeConfig config);
  X_STATUS LoadXexImage(std::string_view guest_path);
  // The game's main thread, suspended; null when the game cannot start.
  system::object_ref<system::XThread> PrepareModuleLaunch();
  // No guest thread may run any more. Does nothing the second time.
  void Shutdown();

  const std::filesystem::path& game_data_root() const { return game_data_root_; }
  const std::filesystem::path& user_data_root() const { return user_data_root_; }
  const std::filesystem::path& update_data_root() const { return update_data_root_; }
  const std::filesystem::path& cache_root() const { return cache_root_; }
  bool tool_mode() const { return tool_mode_; }

  memory::Memory* memory() const { return memory_.get(); }
  runtime::ExportResolver* export_resolver() const { return export_resolver_.get(); }
  runtime::FunctionDispatcher* function_dispatcher() const { return function_dispatcher_.get(); }
  filesystem::VirtualFileSystem* file_system() const { return file_system_.get(); }
  system::KernelState* kernel_state() const { return kernel_state_.get(); }
  // Null in tool mode.
  system::IGraphicsSystem* graphics_system() const {
    return tool_mode_ ? nullptr : graphics_system_.get();
  }
  system::IAudioSystem* audio_system() const { return audio_system_.get(); }
  system::IInputSystem* input_system() const { return input_system_.get(); }

  ui::WindowedAppContext* app_context() const { return app_context_; }
  void set_app_context(ui::WindowedAppContext* app_context) { app_context_ = app_context; }
  ui::Window* window() const { return window_; }
  void set_window(ui::Window* window) { window_ = window; }
  ui::ImGuiDrawer* imgui_drawer() const { return imgui_drawer_; }
  void set_imgui_drawer(ui::ImGuiDrawer* imgui_drawer) { imgui_drawer_ = imgui_drawer; }

 private:
  static inline constinit Runtime* instance_ = nullptr;

  X_STATUS FailSetup(std::string_view reason, X_STATUS status = X_STATUS_UNSUCCESSFUL);
  X_STATUS LeaveSetup(X_STATUS status);
  void SetupInput(const RuntimeConfig& config);
  void SetupAudio(const RuntimeConfig& config);
  X_STATUS SetupGraphics();
  bool SetupVfs();
  bool MountGame(const std::filesystem::path& root);
  void MountUpdate();

  std::filesystem::path game_data_root_;
  std::filesystem::path user_data_root_;
  std::filesystem::path update_data_root_;
  std::filesystem::path cache_root_;
  ui::WindowedAppContext* app_context_ = nullptr;
  ui::Window* window_ = nullptr;
  ui::ImGuiDrawer* imgui_drawer_ = nullptr;
  bool tool_mode_ = false;
  bool is_set_up_ = false;

  std::unique_ptr<memory::Memory> memory_;
  std::unique_ptr<runtime::FunctionDispatcher> function_dispatcher_;
  std::unique_ptr<filesystem::VirtualFileSystem> file_system_;
  std::unique_ptr<system::KernelState> kernel_state_;
  std::unique_ptr<system::IGraphicsSystem> graphics_system_;
  std::unique_ptr<system::IAudioSystem> audio_system_;
  std::unique_ptr<system::IInputSystem> input_system_;
  std::unique_ptr<runtime::ExportResolver> export_resolver_;
};

}  // namespace orvane
