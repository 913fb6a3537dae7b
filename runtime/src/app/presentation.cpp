// The window, what draws into it, and the overlays that the user can open there.
#include <fmt/format.h>
#include <orvane/app/orvane_app.h>
#include <orvane/audio/sdl/sdl_audio_system.h>
#include <orvane/graphics/d3d12/d3d12_graphics_system.h>
#include <orvane/input/input_system.h>
#include <orvane/kernel/kernel_setup.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/ui/imgui_drawer.h>
#include <orvane/ui/key_bindings.h>
#include <orvane/ui/overlays/console_dialog.h>
#include <orvane/ui/overlays/debug_overlay_dialog.h>
#include <orvane/ui/overlays/settings_dialog.h>
#include <orvane/ui/windowed_app_context.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace orvane {
namespace {

// The two sizes are what ui::Window::Create is given, and fullscreen is applied on top of them.
constexpr uint32_t kDefaultWidth = 1280;
constexpr uint32_t kDefaultHeight = 720;
constexpr char kBuild[] = "[orvanekit-v0.8.0.0-dev.unknown-Release]";
constexpr size_t kOverlayZOrder = 64;  // the application itself is at 0

}  // namespace

// The order matters: the hook sees the defaults, graphics is set up before there is a window, and
// the drawers come last because they need both the window and the presenter.
bool OrvaneApp::SetupPresentation() {
  runtime_config_.graphics = std::make_unique<graphics::d3d12::D3D12GraphicsSystem>();
  runtime_config_.audio_factory = &audio::sdl::SDLAudioSystem::Create;
  runtime_config_.input_factory = &input::InputSystem::Create;
  runtime_config_.kernel_setup = &DefaultKernelSetup;
  // The hook runs after the defaults are in and before anything reads them, so what it replaces
  // takes effect below. It may also leave graphics null, hence the test of the pointer.
  OnPreSetup(runtime_config_);

  if (system::IGraphicsSystem* const graphics = runtime_config_.graphics.get()) {
    if (const X_STATUS status = graphics->SetupPresentation(&app_context()); XFailed(status)) {
      return Refuse(fmt::format("Graphics presentation setup failed: {:08X}", status));
    }
  }

  window_ = ui::Window::Create(app_context(), name(), kDefaultWidth, kDefaultHeight);
  if (window_) {
    window_->SetTitle(name() + ' ' + kBuild);
    window_->AddListener(this);
    window_->AddInputListener(this, 0);
    if (cvars::fullscreen()) window_->SetFullscreen(true);
  }
  // A window that was not created and one that does not open end in the same refusal.
  if (!window_ || !window_->Open()) return Refuse("Failed to create window");

  // The configuration holds only the interface, while presenter and provider belong to
  // GraphicsSystem. With a system of another type, or none, the window stays open without drawers
  // and setup still succeeds.
  auto* const graphics = dynamic_cast<graphics::GraphicsSystem*>(runtime_config_.graphics.get());
  if (graphics && graphics->presenter()) {
    CreateDrawers(*graphics);
    window_->SetPresenter(graphics->presenter());
  }
  return true;
}

// Each stage needs the one before it: no provider means no immediate drawer, and without that
// there is no ImGui drawer and no overlay. ConnectInput later takes a null imgui_drawer_ as the
// sign of this.
void OrvaneApp::CreateDrawers(graphics::GraphicsSystem& graphics) {
  if (graphics.provider()) immediate_drawer_ = graphics.provider()->CreateImmediateDrawer();
  if (!immediate_drawer_) return;
  immediate_drawer_->SetPresenter(graphics.presenter());
  if (!ShouldCreateImGui()) return;
  imgui_drawer_ = std::make_unique<ui::ImGuiDrawer>(
      window_.get(), kOverlayZOrder, [this](ImFontAtlas* fonts) { OnConfigureFonts(fonts); });
  imgui_drawer_->SetPresenter(graphics.presenter());
  imgui_drawer_->SetImmediateDrawer(immediate_drawer_.get());
  RegisterOverlays();
  OnCreateDialogs(imgui_drawer_.get());
}

void OrvaneApp::RegisterOverlays() {
  // Its key opens the dialog and, the next time, closes it.
  const auto add = [this](const char* bind, const char* key, const char* description, auto make) {
    // The callback keeps this reference for as long as the bind exists, so entries of overlays_
    // must be neither moved nor erased.
    std::unique_ptr<ui::ImGuiDialog>& overlay = overlays_[bind];
    ui::RegisterBind(bind, key, description, [this, &overlay, make] {
      // A dialog is made anew at each opening and destroyed at closing, so it keeps no state of
      // its own in between.
      overlay = overlay ? nullptr : make();
      // Counted over all the overlays, because with console and settings both open, closing one
      // must leave the flag true.
      is_overlay_open_ =
          std::ranges::any_of(overlays_, [](const auto& entry) { return entry.second != nullptr; });
    });
  };
  add("bind_debug_overlay", "F3", "Toggle debug overlay", [this] {
    // The graphics system is looked up at each request for statistics, so the dialog holds no
    // pointer to it and shows default values when there is none.
    return std::make_unique<ui::DebugOverlayDialog>(imgui_drawer_.get(), [this] {
      const graphics::GraphicsSystem* const graphics = graphics_system();
      return graphics ? graphics->GetGuestFrameStats() : graphics::GuestFrameStats();
    });
  });
  add("bind_console", "Backtick", "Toggle console overlay", [this] {
    return std::make_unique<ui::ConsoleDialog>(imgui_drawer_.get(), log_capture_sink_);
  });
  add("bind_settings", "F4", "Toggle settings overlay",
      [this] { return std::make_unique<ui::SettingsDialog>(imgui_drawer_.get(), config_path_); });
}

// Call it after SetupPresentation, which makes the window and the drawer used here.
void OrvaneApp::ConnectInput() {
  input::InputSystem* const input = input_system();
  if (!input) return;
  input->AttachWindow(window_.get());
  if (!imgui_drawer_) return;
  // The game hears its input while no system UI is active and an open overlay does not want the
  // mouse. With the console open but WantsMouse() false, input still reaches the game.
  input->SetActiveCallback([this] {
    return !kernel::xam::brXamIsUIActive() && (!is_overlay_open_ || !imgui_drawer_->WantsMouse());
  });
}

void OrvaneApp::OnKeyDown(ui::KeyEvent& event) {
  ui::HandleKeyBinds(event);
}

}  // namespace orvane
