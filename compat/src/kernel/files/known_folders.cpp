/*
 * Finds the user's documents folder and hands it out as a UTF-16 string; other folder ids end in
 * ERROR_FILE_NOT_FOUND. The home folder comes from HOME or else the user database, and the
 * desktop's settings may then place the documents elsewhere. The string belongs to the caller, who
 * frees it with CoTaskMemFree, the counterpart of the malloc behind CoTaskMemAlloc.
 */
#include <pwd.h>
#include <shlobj.h>
#include <unistd.h>
#include <winerror.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>

#include "kernel/text.h"

namespace {

std::string HomeFolder() {
  if (const char* home = std::getenv("HOME"); home && *home) return home;
  const passwd* user = getpwuid(getuid());
  return user && user->pw_dir ? user->pw_dir : "";
}

// The desktop's settings name the folder in a line such as XDG_DOCUMENTS_DIR="$HOME/Documents".
std::string DocumentsFolder() {
  const std::string home = HomeFolder();
  if (home.empty()) return "";
  const char* config_home = std::getenv("XDG_CONFIG_HOME");
  std::ifstream settings((config_home && *config_home ? config_home : home + "/.config") +
                         "/user-dirs.dirs");
  constexpr std::string_view kKey = "XDG_DOCUMENTS_DIR=\"", kHome = "$HOME";
  std::string folder;
  // A later line for the key overrides an earlier one. Values that are neither absolute nor below
  // $HOME are passed over.
  for (std::string line; std::getline(settings, line);) {
    if (!line.starts_with(kKey)) continue;
    // Without a closing quote, rfind meets the one that ends the key; the length then wraps to the
    // largest size_t and substr takes the rest of the line.
    const std::string value = line.substr(kKey.size(), line.rfind('"') - kKey.size());
    const bool in_home = value == kHome || value.starts_with("$HOME/");
    if (in_home) folder = home + value.substr(kHome.size());
    if (value.starts_with('/')) folder = value;
  }
  return folder.empty() ? home + "/Documents" : folder;
}

}  // namespace

HRESULT SHGetKnownFolderPath(REFKNOWNFOLDERID folder, DWORD, HANDLE, LPWSTR* path) {
  *path = nullptr;
  const std::u16string found =
      folder == FOLDERID_Documents ? compat::ToUtf16(DocumentsFolder()) : std::u16string();
  if (found.empty()) return HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);
  // One unit more for the terminating zero, which the copy from c_str() includes.
  const size_t bytes = (found.size() + 1) * sizeof(WCHAR);
  *path = static_cast<LPWSTR>(CoTaskMemAlloc(bytes));
  if (!*path) return E_OUTOFMEMORY;
  std::memcpy(*path, found.c_str(), bytes);
  return S_OK;
}

LPVOID CoTaskMemAlloc(SIZE_T size) {
  return std::malloc(size);
}
void CoTaskMemFree(LPVOID memory) {
  std::free(memory);
}
