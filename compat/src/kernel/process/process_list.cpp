/*
 * Lists the running processes from /proc. Creating a snapshot walks the numbered folders once and
 * stores finished entries in an object behind a handle; the First and Next calls then just copy
 * entries out and move a cursor kept in that object. The list therefore stays as it was at
 * creation, and callers that share a handle share the position too.
 */
#include <errhandlingapi.h>
#include <tlhelp32.h>
#include <winerror.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "kernel/handles.h"
#include "kernel/result.h"
#include "kernel/text.h"

namespace compat {
namespace {

class ProcessSnapshot : public KernelObject {
 public:
  std::vector<PROCESSENTRY32W> entries;
  size_t next = 0;
};

// The fields of /proc/N/stat after the name, which may itself hold blanks and brackets.
struct Status {
  std::string name;
  char state = 0;
  DWORD parent = 0;
  DWORD threads = 0;
};
Status ReadStatus(const std::filesystem::path& folder) {
  std::ifstream file(folder / "stat");
  std::string line;
  std::getline(file, line);
  // The last closing bracket ends the name: in "7 (a) b) S 1" the name is "a) b" and the fields
  // begin at " S 1".
  const size_t open = line.find('('), close = line.rfind(')');
  // A process may end before its file is read. The line is then empty, and the state 0 of an empty
  // Status makes the caller skip it.
  if (open == std::string::npos || close == std::string::npos) return {};
  Status status{.name = line.substr(open + 1, close - open - 1)};
  constexpr int kThreads = 17;  // counted from the state on
  std::istringstream fields(line.substr(close + 1));
  fields >> status.state >> status.parent;
  std::string skipped;
  // State is field 0 and the parent field 1, so this drops the 15 fields from 2 to 16 and leaves
  // the stream at 17.
  for (int field = 2; field < kThreads; ++field) fields >> skipped;
  fields >> status.threads;
  return status;
}

// The full name where we may see it; the system itself keeps only its first 15 bytes.
std::string ProgramName(const std::filesystem::path& folder, const std::string& short_name) {
  constexpr std::string_view kDeleted = " (deleted)";
  std::error_code error;
  std::string name = std::filesystem::read_symlink(folder / "exe", error).filename();
  if (error || name.empty()) return short_name;
  // The kernel adds this suffix to the link when the program's file was removed while it runs.
  if (name.ends_with(kDeleted)) name.resize(name.size() - kDeleted.size());
  return name;
}

PROCESSENTRY32W EntryOf(DWORD id, const std::filesystem::path& folder, const Status& status) {
  PROCESSENTRY32W entry{
      .dwSize = sizeof entry,
      .th32ProcessID = id,
      .cntThreads = status.threads,
      .th32ParentProcessID = status.parent,
  };
  std::u16string name = ToUtf16(ProgramName(folder, status.name));
  if (!name.ends_with(u".exe")) name += u".exe";
  // copy writes no NUL. The entry starts zeroed, and the limit keeps its last unit free to end the
  // text.
  name.copy(entry.szExeFile, MAX_PATH - 1);
  return entry;
}

BOOL Next(ProcessSnapshot& snapshot, PROCESSENTRY32W* entry) {
  // Callers set the size before the first call; the copied entries carry the same size, so a loop
  // need not set it again.
  if (entry->dwSize != sizeof *entry) return compat::Report(ERROR_BAD_LENGTH);
  if (snapshot.next >= snapshot.entries.size()) return compat::Report(ERROR_NO_MORE_FILES);
  *entry = snapshot.entries[snapshot.next++];
  return TRUE;
}

}  // namespace
}  // namespace compat

HANDLE CreateToolhelp32Snapshot(DWORD flags, DWORD) {
  using namespace compat;
  std::error_code error;
  std::filesystem::directory_iterator folders("/proc", error);
  if (flags != TH32CS_SNAPPROCESS || error) {
    SetLastError(error ? ERROR_ACCESS_DENIED : ERROR_INVALID_PARAMETER);
    return INVALID_HANDLE_VALUE;
  }
  auto snapshot = std::make_shared<ProcessSnapshot>();
  for (; folders != end(folders); folders.increment(error)) {
    const std::string name = folders->path().filename();
    DWORD id = 0;
    // Names such as "self" or "1a" stop the parse before their end and are passed over.
    if (std::from_chars(name.data(), name.data() + name.size(), id).ptr !=
        name.data() + name.size()) {
      continue;
    }
    const Status status = ReadStatus(folders->path());
    // Z and X mark processes that have already ended, though /proc may still show them.
    const bool is_running = status.state != 0 && status.state != 'Z' && status.state != 'X';
    if (is_running) snapshot->entries.push_back(EntryOf(id, folders->path(), status));
  }
  return OpenHandle(std::move(snapshot));
}

BOOL Process32FirstW(HANDLE handle, PROCESSENTRY32W* entry) {
  const auto snapshot = compat::FindObject<compat::ProcessSnapshot>(handle);
  if (!snapshot) return FALSE;
  // Rewinding here lets one snapshot be walked several times.
  snapshot->next = 0;
  return Next(*snapshot, entry);
}

BOOL Process32NextW(HANDLE handle, PROCESSENTRY32W* entry) {
  const auto snapshot = compat::FindObject<compat::ProcessSnapshot>(handle);
  return snapshot && Next(*snapshot, entry);
}
