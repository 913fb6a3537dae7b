#include <crt.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/string.h>
#include <shlobj.h>
#include <windows.h>

#include <algorithm>
#include <system_error>

#include "core/wide_path.h"

namespace orvane::filesystem {
namespace {

uint64_t TimestampOf(const FILETIME& time) {
  return uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
}

// Both of the host's records begin with the same fields, under the same names.
template <typename Data>
FileInfo InfoOf(const Data& data) {
  FileInfo info;
  const bool is_folder = data.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
  info.type = is_folder ? FileInfo::Type::kDirectory : FileInfo::Type::kFile;
  info.total_size = is_folder ? 0 : uint64_t{data.nFileSizeHigh} << 32 | data.nFileSizeLow;
  info.create_timestamp = TimestampOf(data.ftCreationTime);
  info.access_timestamp = TimestampOf(data.ftLastAccessTime);
  info.write_timestamp = TimestampOf(data.ftLastWriteTime);
  return info;
}

bool MakeFile(const std::filesystem::path& path, DWORD disposition) {
  const HANDLE file = CreateFileW(WidePath(path).c_str(), 0, 0, nullptr, disposition,
                                  FILE_ATTRIBUTE_NORMAL, nullptr);
  if (file == INVALID_HANDLE_VALUE) return false;
  CloseHandle(file);
  return true;
}

}  // namespace

std::string PathToUtf8(const std::filesystem::path& path) {
  return string::ToUtf8(path.u16string());
}
std::filesystem::path PathFromUtf8(std::string_view text) {
  return std::filesystem::path(string::ToUtf16(text));
}

std::filesystem::path GetExecutablePath() {
  WCHAR* path = nullptr;
  return _get_wpgmptr(&path) == 0 && path ? std::filesystem::path(path) : std::filesystem::path();
}
std::filesystem::path GetExecutableFolder() {
  return GetExecutablePath().parent_path();
}

std::filesystem::path GetUserFolder() {
  WCHAR* path = nullptr;
  std::filesystem::path result;
  if (SUCCEEDED(SHGetKnownFolderPath(FOLDERID_Documents, 0, nullptr, &path))) result = path;
  CoTaskMemFree(path);
  return result;
}

std::filesystem::path SpellAsOnDisk(const std::filesystem::path& path) {
  const auto wide = WidePath(path);
  std::u16string spelt(GetLongPathNameW(wide.c_str(), nullptr, 0), u'\0');
  const DWORD length =
      GetLongPathNameW(wide.c_str(), spelt.data(), static_cast<DWORD>(spelt.size()));
  if (length != 0 && length < spelt.size()) return spelt.substr(0, length);
  return path.has_relative_path() ? SpellAsOnDisk(path.parent_path()) / path.filename() : path;
}

bool LeadsOutOf(const std::filesystem::path& folder, const std::filesystem::path& path) {
  std::error_code error;
  const std::filesystem::path real_folder = std::filesystem::canonical(folder, error);
  if (error) return false;  // then there is no link in it
  std::filesystem::path existing = path;
  while (existing.has_relative_path() &&
         !exists(std::filesystem::symlink_status(existing, error))) {
    existing = existing.parent_path();
  }
  const std::filesystem::path real = std::filesystem::canonical(existing, error);
  return error || std::ranges::mismatch(real_folder, real).in1 != real_folder.end();
}

bool CreateNewFile(const std::filesystem::path& path) {
  return MakeFile(path, CREATE_NEW);
}
bool CreateFolder(const std::filesystem::path& path) {
  return CreateDirectoryW(WidePath(path).c_str(), nullptr);
}
bool CreateEmptyFile(const std::filesystem::path& path) {
  return MakeFile(path, CREATE_ALWAYS);
}

bool MoveFileTo(const std::filesystem::path& path, const std::filesystem::path& new_path) {
  return MoveFileExW(WidePath(path).c_str(), WidePath(new_path).c_str(), 0);
}

FILE* OpenFile(const std::filesystem::path& path, std::string_view mode) {
  const std::u16string wide_mode = string::ToUtf16(mode);
  return _wfopen(WidePath(path).c_str(),
                 std::basic_string<WCHAR>(wide_mode.begin(), wide_mode.end()).c_str());
}

bool Seek(FILE* stream, int64_t offset, int origin) {
  return _fseeki64(stream, offset, origin) == 0;
}
int64_t Tell(FILE* stream) {
  return _ftelli64(stream);
}

bool TruncateStdioFile(FILE* stream, uint64_t length) {
  if (fflush(stream) != 0) return false;
  const int64_t position = Tell(stream);
  if (position < 0) return false;
  if (_chsize_s(_fileno(stream), static_cast<int64_t>(length)) != 0) return false;
  return static_cast<uint64_t>(position) <= length || Seek(stream, 0, SEEK_END);
}

bool GetInfo(const std::filesystem::path& path, FileInfo* out_info) {
  *out_info = {};
  WIN32_FILE_ATTRIBUTE_DATA data;
  if (!GetFileAttributesExW(WidePath(path).c_str(), GetFileExInfoStandard, &data)) return false;
  *out_info = InfoOf(data);
  out_info->path = path.parent_path();
  out_info->name = path.filename();
  return true;
}

std::vector<FileInfo> ListFiles(const std::filesystem::path& path) {
  return TryListFiles(path).value_or(std::vector<FileInfo>());
}

std::optional<std::vector<FileInfo>> TryListFiles(const std::filesystem::path& path) {
  std::vector<FileInfo> files;
  WIN32_FIND_DATAW data;
  const HANDLE search = FindFirstFileW(WidePath(path / "*").c_str(), &data);
  if (search == INVALID_HANDLE_VALUE) {
    const DWORD error = GetLastError();
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return files;
    return std::nullopt;
  }
  do {
    const std::filesystem::path name(data.cFileName);
    if (name == "." || name == "..") continue;
    files.push_back(InfoOf(data));
    files.back().path = path;
    files.back().name = name;
  } while (FindNextFileW(search, &data));
  FindClose(search);
  return files;
}

}  // namespace orvane::filesystem
