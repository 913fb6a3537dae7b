/*
 * Takes a snapshot of the system's processes and looks in it for a second copy of the game. The
 * decision itself works on a plain list and an id, so it can be tested without real processes. A
 * failed snapshot gives an empty list, which reads as not running.
 */
#include "launcher/data/running_game.h"

#include <handleapi.h>
#include <processthreadsapi.h>
#include <stringapiset.h>
#include <tlhelp32.h>

#include <algorithm>
#include <vector>

namespace veyra {
namespace {

constexpr char16_t kUsualName[] = u"TavricPyralVeyra.exe";

std::vector<RunningProcess> ListProcesses() {
  const HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  if (snapshot == INVALID_HANDLE_VALUE) return {};
  std::vector<RunningProcess> processes;
  // Process32FirstW fails unless the structure's size is filled in beforehand.
  PROCESSENTRY32W entry{.dwSize = sizeof entry};
  for (BOOL more = Process32FirstW(snapshot, &entry); more;
       more = Process32NextW(snapshot, &entry)) {
    processes.push_back({entry.th32ProcessID, entry.szExeFile});
  }
  CloseHandle(snapshot);
  return processes;
}

bool IsCalled(const RunningProcess& process, const char16_t* name) {
  return CompareStringOrdinal(process.program_name.c_str(), -1, name, -1, TRUE) == CSTR_EQUAL;
}

}  // namespace

bool IsGameAmong(std::span<const RunningProcess> processes, uint32_t own_id) {
  const auto own = std::ranges::find(processes, own_id, &RunningProcess::id);
  const char16_t* const own_name = own == processes.end() ? kUsualName : own->program_name.c_str();
  return std::ranges::any_of(processes, [&](const RunningProcess& process) {
    // Our own process has to be left out by id, since it matches own_name by definition.
    return process.id != own_id && (IsCalled(process, kUsualName) || IsCalled(process, own_name));
  });
}

bool IsGameRunningElsewhere() {
  return IsGameAmong(ListProcesses(), GetCurrentProcessId());
}

}  // namespace veyra
