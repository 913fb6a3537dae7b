/*
 * Runs the launcher's side of an import: two file dialogs, the checks of their answers, the start
 * of the worker and the reports on it. The answers are checked before the shared state is touched,
 * so a cancelled or refused start changes nothing in it. From then on the worker writes that
 * state, and the launcher's thread reads it once a tick until `importing` is cleared.
 */
#include "game_import/game_import.h"

#include <orvane/platform/filesystem.h>
#include <orvane/platform/string.h>
#include <shobjidl.h>
#include <winuser.h>
#include <wrl/client.h>

#include "game_import/installation.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using Microsoft::WRL::ComPtr;

constexpr char kInstallFolderName[] = "Tavric Veyra Recomp Game";
constexpr char16_t kCancelled[] = u"GAME IMPORT CANCELLED";

void AskForExecutable(IFileOpenDialog& dialog) {
  constexpr COMDLG_FILTERSPEC kTypes[] = {{u"Xbox 360 executable", u"*.xex"},
                                          {u"All files", u"*.*"}};
  dialog.SetFileTypes(std::size(kTypes), kTypes);
  dialog.SetTitle(u"Select the legally owned default.xex");
  dialog.SetFileName(u"default.xex");
}

void AskForDestination(IFileOpenDialog& dialog) {
  FILEOPENDIALOGOPTIONS options = 0;
  // The dialog's own options are kept and the others added. FOS_FORCEFILESYSTEM limits the choice
  // to items that have a path, which ShowDialog asks for afterwards.
  dialog.GetOptions(&options);
  dialog.SetOptions(options | FOS_PICKFOLDERS | FOS_FORCEFILESYSTEM | FOS_PATHMUSTEXIST);
  dialog.SetTitle(u"Choose where the extracted game will be installed");
}

// Returns nothing for a cancelled dialog and for a failed one alike, since Show reports a cancel
// as a failure too.
std::optional<fs::path> ShowDialog(HWND owner, void (*prepare)(IFileOpenDialog&)) {
  ComPtr<IFileOpenDialog> dialog;
  if (FAILED(CoCreateInstance(CLSID_FileOpenDialog, nullptr, CLSCTX_INPROC_SERVER,
                              IID_PPV_ARGS(dialog.GetAddressOf())))) {
    return std::nullopt;
  }
  prepare(*dialog.Get());
  ComPtr<IShellItem> item;
  LPWSTR text = nullptr;
  if (FAILED(dialog->Show(owner)) || FAILED(dialog->GetResult(item.GetAddressOf())) ||
      FAILED(item->GetDisplayName(SIGDN_FILESYSPATH, &text))) {
    return std::nullopt;
  }
  // The path takes a copy, for the text belongs to the caller and is freed next.
  fs::path path(text);
  CoTaskMemFree(text);
  return path;
}

// What speaks against the file being the executable of a copy of the game.
const char16_t* FindFaultOfCopy(const fs::path& executable) {
  if (!orvane::string::EqualsCaseInsensitive(executable.filename().string(), "default.xex")) {
    return u"SELECT DEFAULT.XEX FROM THE ORIGINAL GAME";
  }
  std::error_code ignored;
  // The game's folders may be spelt DATA/CPK on a disk that tells case apart. An error counts as a
  // missing folder.
  if (!fs::is_directory(
          orvane::filesystem::SpellAsOnDisk(executable.parent_path() / "data" / "cpk"), ignored)) {
    return u"THE SELECTED FOLDER DOES NOT CONTAIN DATA\\CPK";
  }
  return nullptr;
}

}  // namespace

std::optional<std::u16string> GameImport::Start(HWND owner) {
  if (state_.importing) return std::nullopt;
  const std::optional<fs::path> executable = ShowDialog(owner, AskForExecutable);
  if (!executable) return kCancelled;
  if (const char16_t* fault = FindFaultOfCopy(*executable)) {
    MessageBeep(MB_ICONERROR);
    return fault;
  }
  const std::optional<fs::path> destination = ShowDialog(owner, AskForDestination);
  if (!destination) return kCancelled;
  ImportJob job{.state = &state_,
                .record = record_,
                .source_folder = executable->parent_path(),
                .install_folder = *destination / kInstallFolderName};
  // Tested with the fixed folder name added, because that folder may already exist as a link into
  // the game.
  if (LiesInside(job.install_folder, job.source_folder)) {
    return u"DESTINATION CANNOT BE INSIDE THE ORIGINAL GAME FOLDER";
  }

  // A worker that is through still has to be joined: assigning to a joinable std::thread ends the
  // program.
  Wait();
  // Set before the launch. Set afterwards, it could overwrite the clearing by a worker that failed
  // at once, and the import would seem to run for ever.
  state_.importing = true;
  state_.import_progress = 0;
  SetImportStage(state_, u"Scanning original game files");
  import_thread_ = LaunchImportThread(std::move(job));
  return u"IMPORTING GAME FILES...";
}

ImportReport GameImport::TakeReport() {
  using Kind = ImportReport::Kind;
  // The outcome is taken only from a worker that is through, so that no report of its running
  // follows and covers it.
  const Kind kind = state_.importing                          ? Kind::kRunning
                    : state_.import_completed.exchange(false) ? Kind::kCompleted
                    : state_.import_failed.exchange(false)    ? Kind::kFailed
                                                              : Kind::kIdle;
  if (kind == Kind::kIdle) return {};
  // The stage is a string that the worker replaces at any moment, so it is copied under the lock.
  const std::lock_guard lock(state_.import_mutex);
  return {.kind = kind, .progress = state_.import_progress, .stage = state_.import_stage};
}

void GameImport::Wait() {
  // Not joinable before the first start or after an earlier join, so repeated calls do no harm.
  // The destructor relies on this to keep the state alive for the worker.
  if (import_thread_.joinable()) import_thread_.join();
}

}  // namespace veyra
