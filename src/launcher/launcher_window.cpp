/*
 * Builds the launcher's state from the files in the program folder and offers the small changes to
 * it that navigation, actions and import reports share.
 */
#include "launcher/launcher_window.h"

#include <sysinfoapi.h>
#include <winuser.h>

#include <functional>
#include <utility>

namespace veyra {

LauncherWindow::LauncherWindow(const std::filesystem::path& program_folder, LauncherSetup setup)
    : program_folder(program_folder),
      social_folder(program_folder / "social"),
      setup(std::move(setup)),
      settings(ReadLauncherSettings(program_folder)),
      game_import(std::bind_front(RecordImportedGamePath, program_folder)),
      particles(CreateParticles(static_cast<uint32_t>(GetTickCount64()))) {
  // The order matters at the first start: the sample friends are written into the folder before
  // the list is read from it.
  EnsureSocialFolders(social_folder);
  SeedSampleFriends(social_folder);
  friends = LoadFriends(social_folder);
}

// `page` and `selection` stay as they are until AdvanceTransition has counted the time up.
void LauncherWindow::StartTransition(LauncherPage to, int32_t direction) {
  target_page = to;
  transition_direction = direction;
  transition_elapsed = 0;
  transition_active = true;
}

void LauncherWindow::StartGameImport() {
  if (auto status = game_import.Start(hwnd)) status_text = std::move(*status);
}

void LauncherWindow::ReportFailure(std::u16string_view text) {
  status_text = text;
  MessageBeep(MB_ICONERROR);
  // continue_to_game stays false, which tells this end from a started game.
  if (is_unseen) is_done = true;
}

void ShowLauncherToast(LauncherWindow& launcher, std::u16string caption, std::u16string message) {
  launcher.toasts.Show({std::move(caption), std::move(message)});
}

}  // namespace veyra
