/*
 * Joins the launcher, the startup steps and the in-game menu to the runtime's application hooks.
 * The launcher decides whether setup goes on at all; the path hooks then settle the folders and
 * the player, and the setup hooks force variables, patch the archive and choose between menu,
 * autopilot and neither. The diagnostic modes steer several of these hooks, and the menu that one
 * of them may create is used by deferred UI calls until shutdown destroys it.
 */
#include "veyra_app.h"

#include <compat/folder_lock.h>
#include <orvane/audio/nop/nop_audio_system.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/input/input_system.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ppc/image_info.h>
#include <orvane/ui/windowed_app_context.h>

#include <chrono>
#include <stdexcept>
#include <string>

#include "game_data/game_data.h"
#include "launcher/launcher.h"
#include "menu/native_game_menu.h"
#include "profile/profile_identity.h"
#include "startup/game_folder.h"
#include "startup/native_options_patch.h"
#include "startup/runtime_settings.h"

// The translated game defines it.
extern FuncMapping func_mappings[];

namespace veyra {
namespace {

namespace log = orvane::log;
using orvane::filesystem::GetExecutableFolder;
using orvane::input::X_INPUT_STATE;

// Where the game's executable lies in guest memory.
PPCImageInfo ImageInfo() {
  // These must describe the same executable as the function table. The code ends at 0x828A7A00,
  // within the image, which ends at 0x82D20000.
  return {.code_base = 0x82180000,
          .code_size = 0x727A00,
          .image_base = 0x82000000,
          .image_size = 0xD20000,
          .func_mappings = func_mappings};
}

bool ActivatePlayer(const std::filesystem::path& save_root, std::string& error) {
  std::error_code ignored;  // storing the profile will tell
  // Comes before the lock, which is taken on this folder.
  std::filesystem::create_directories(save_root, ignored);
  const compat::FolderLock lock(save_root);  // two first starts at once make one player
  // File system errors derive from runtime_error, so they too become the message instead of
  // leaving the function.
  try {
    std::optional<ProfileIdentity> identity = LoadProfileIdentity(save_root);
    // Loading, creating and storing all happen under the lock, so a second start finds the player
    // that the first one stored.
    if (!identity) identity = CreateProfileIdentity(save_root, "");
    return SaveAndActivateProfileIdentity(save_root, *identity, &error);
  } catch (const std::runtime_error& failure) {
    error = failure.what();
    return false;
  }
}

}  // namespace

std::unique_ptr<orvane::ui::WindowedApp> VeyraApp::Create(
    orvane::ui::WindowedAppContext& app_context) {
  return std::make_unique<VeyraApp>(app_context);
}

VeyraApp::VeyraApp(orvane::ui::WindowedAppContext& app_context)
    : OrvaneApp(app_context, "veyra", ImageInfo(), "") {}

VeyraApp::~VeyraApp() = default;

bool VeyraApp::SetupEnvironment() {
  const orvane::PathConfig paths = orvane::PathsFromConfiguration(name());
  const LauncherOutcome outcome =
      RunControllerLauncher({.game_data_root = paths.game_data_root,
                             .cache_root = paths.cache_root,
                             .save_unlock = {TitleId(), SaveUnlockTable()}});
  if (outcome == LauncherOutcome::kQuit) app_context().QuitFromUIThread();  // not a failure
  // The base class sets up its environment only after the choice to play. Any other outcome ends
  // here with false, and only quitting asks the application to close.
  return outcome == LauncherOutcome::kPlay && OrvaneApp::SetupEnvironment();
}

void VeyraApp::OnConfigurePaths(orvane::PathConfig& paths) {
  const std::filesystem::path folder = GetExecutableFolder();
  // A folder that has been configured wins; the search is for an empty one.
  if (paths.game_data_root.empty()) paths.game_data_root = PackageGameDirectory(folder);
  // Replaces whatever was configured, unlike the two others.
  paths.user_data_root = folder / "saves";
  // Must follow the search above, or it could copy a root that is still empty.
  if (paths.update_data_root.empty()) paths.update_data_root = paths.game_data_root;
}

void VeyraApp::OnPreSetup(orvane::RuntimeConfig& config) {
  // This and the next step apply to every run; what follows the check is for hidden ones.
  SetUpModsFolder(GetExecutableFolder());
  ForceRuntimeSettings();
  if (!modes_.hidden) return;
  config.audio_factory = &orvane::audio::nop::NopAudioSystem::Create;
  log::Info(log::core_category(),
            "Hidden diagnostic mode: native window hidden and audio output disabled");
}

std::optional<orvane::PathConfig> VeyraApp::OnFinalizePaths(const orvane::PathConfig& paths,
                                                            ResumeCallback) {
  std::string error;
  // The paths are handed on only once a player is active. Otherwise the reason is shown through
  // Refuse, the application quits with code 1, and no paths are returned.
  if (ActivatePlayer(paths.user_data_root, error)) return paths;
  Refuse("Player profile activation failed: " + error);
  app_context().QuitFromUIThread(1);
  return std::nullopt;
}

void VeyraApp::OnPostSetup() {
  // The result may be dropped: without the patch the game reads its archive unchanged.
  InstallNativeOptionsPatch(game_data_root());
  const bool can_draw = graphics_system() && imgui_drawer();
  // The ordinary run ends inside this branch. Autopilot is installed only here, so a run that
  // opens the menu, or one with the legacy overlay on, gets no taps.
  if (orvane::cvar::GetFlagValue("veyra_legacy_overlay") != "true" && !modes_.open_menu) {
    if (modes_.autopilot && input_system()) InstallAutopilot();
    log::Info(log::core_category(),
              "Dedicated launcher active; legacy in-game settings overlay is disabled");
    // It also draws the frame counter. Without its filters nothing opens it.
    if (can_draw && GetBoolFlag("veyra_show_game_fps")) CreateMenu();
    return;
  }
  if (!can_draw) {
    log::Warn(log::core_category(),
              "ImGui launcher is unavailable because presentation was not initialized");
    return;
  }
  CreateMenu();
  log::Info(log::core_category(),
            "Controller launcher initialized through the OrvaneKit Dear ImGui host overlay");
  if (modes_.open_menu) {
    // A made-up state with both buttons down goes straight through the menu's filter for user 0,
    // which takes the path of a real press without a controller.
    X_INPUT_STATE shortcut{};
    shortcut.gamepad.buttons =
        orvane::input::X_INPUT_GAMEPAD_START | orvane::input::X_INPUT_GAMEPAD_BACK;
    menu_->input()->FilterInputState(0, shortcut);
    log::Info(log::core_category(),
              "Hidden diagnostic run exercised the Start+Back launcher entry");
  }
  // The menu exists by now, as both ways around CreateMenu have returned.
  if (input_system()) InstallMenuFilters(*input_system(), menu_->input());
}

void VeyraApp::CreateMenu() {
  // The menu may be gone by the time that these steps run.
  const auto request_open = [this] {
    // Looks at the menu when the call runs, not when it is queued, hence the check inside.
    app_context().CallInUIThreadDeferred([this] {
      if (menu_) menu_->Open();
    });
  };
  const auto set_fullscreen = [this](bool fullscreen) {
    app_context().CallInUIThreadDeferred([this, fullscreen] {
      if (menu_) menu_->ApplyWindowFullscreen(fullscreen);
    });
  };
  menu_ = std::make_unique<NativeGameMenu>(imgui_drawer(), window(), graphics_system(),
                                           input_system(), config_path(), user_data_root(),
                                           request_open, set_fullscreen);
}

void VeyraApp::InstallAutopilot() {
  using Clock = std::chrono::steady_clock;
  input_system()->SetStateCallback(
      [start = Clock::now()](uint32_t user_index, X_INPUT_STATE& state) {
        PressAutopilotButtons(Clock::now() - start, user_index, state);
      });
  log::Info(log::core_category(), "Hidden diagnostic autopilot enabled for first-save testing");
}

void VeyraApp::OnShutdown() {
  if (orvane::input::InputSystem* const input = input_system()) {
    // Empty callbacks take out the autopilot or the menu's filters first, so that input no longer
    // leads to the menu when it is destroyed below.
    input->SetStateCallback({});
    input->SetKeystrokeCallback({});
  }
  // Closed while the object still exists, then released; calls that are still queued find a null
  // pointer and do nothing.
  if (menu_) menu_->ForceClose();
  menu_.reset();
}

}  // namespace veyra

orvane::ui::AppCreator orvane::ui::GetTitleAppCreator() {
  // Hands over the factory itself; the application is made when the caller invokes it with a
  // context.
  return &veyra::VeyraApp::Create;
}
