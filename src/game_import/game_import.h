// Turns the player's copy of the game into an installation: copies its folder, extracts its
// archives and has the place recorded. The launcher owns one and calls it from its
// thread; the work is done by a thread of the import's own, and cannot be cancelled.
#pragma once

#include <windef.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>

namespace veyra {

// What the worker tells the launcher's thread. Clearing `importing` is the last thing it does.
struct ImportState {
  std::atomic<bool> importing = false;
  std::atomic<bool> import_failed = false;
  std::atomic<bool> import_completed = false;
  std::atomic<float> import_progress = 0;  // of the copying, 0 to 1
  std::mutex import_mutex;
  std::u16string import_stage;  // under the mutex; after a failure, the reason
};
void SetImportStage(ImportState& state, std::u16string stage);

// Keeps the place of a new installation for the next starts. Called by the worker; false when it
// cannot.
using RecordInstallation = std::function<bool(const std::filesystem::path& installation)>;

struct ImportJob {
  ImportState* state;
  RecordInstallation record;
  std::filesystem::path source_folder;
  std::filesystem::path install_folder;
};
// The worker's body.
void RunGameImport(const ImportJob& job);
std::thread LaunchImportThread(ImportJob job);

struct ImportReport {
  enum class Kind { kIdle, kRunning, kCompleted, kFailed };

  Kind kind = Kind::kIdle;
  float progress = 0;
  std::u16string stage;
};

class GameImport {
 public:
  explicit GameImport(RecordInstallation record) : record_(std::move(record)) {}
  ~GameImport() { Wait(); }

  // Asks for the game's default.xex and for where to install, checks the answers (with the error
  // beep where one is due) and starts the worker. Returns the text for the status line, or nothing
  // when an import is running already. The thread must have entered COM.
  std::optional<std::u16string> Start(HWND owner);
  // For every tick. A completion or a failure is reported once.
  ImportReport TakeReport();
  // Until the worker has ended.
  void Wait();

 private:
  const RecordInstallation record_;
  ImportState state_;
  std::thread import_thread_;
};

}  // namespace veyra
