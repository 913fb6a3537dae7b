// Opening files and folders, by xdg-open.
#include <shellapi.h>
#include <sys/wait.h>
#include <winerror.h>

#include <cerrno>
#include <filesystem>
#include <thread>

#include "kernel/files/host_path.h"
#include "kernel/process/child_process.h"

namespace {

constexpr ULONG_PTR kNoAssociation = 31;
constexpr ULONG_PTR kOpened = 42;

ULONG_PTR Open(LPCWSTR file, LPCWSTR working_folder) {
  namespace fs = std::filesystem;
  const std::string folder = working_folder ? compat::HostPath(working_folder) : "";
  // An absolute path is never taken for an option or an address.
  std::error_code error;
  const fs::path path = fs::absolute(fs::path(folder) / compat::HostPath(file), error);
  if (error || !fs::exists(path, error)) return ERROR_FILE_NOT_FOUND;
  const auto child = compat::StartChild({"xdg-open", path}, {.working_folder = folder});
  if (!child) return kNoAssociation;
  // It may stay as long as the file manager does.
  std::thread([child] {
    while (waitpid(*child, nullptr, 0) < 0 && errno == EINTR) {
    }
  }).detach();
  return kOpened;
}

}  // namespace

HINSTANCE ShellExecuteW(HWND, LPCWSTR verb, LPCWSTR file, LPCWSTR parameters,
                        LPCWSTR working_folder, int) {
  const bool opens = (!verb || compat::CompareNames(verb, u"open") == 0) && file && !parameters;
  return reinterpret_cast<HINSTANCE>(opens ? Open(file, working_folder) : kNoAssociation);
}
