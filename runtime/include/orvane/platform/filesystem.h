// Files and folders of the host. Failure is a null, false or empty result.
#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::filesystem {

std::string PathToUtf8(const std::filesystem::path& path);
std::filesystem::path PathFromUtf8(std::string_view text);

std::filesystem::path GetExecutablePath();
std::filesystem::path GetExecutableFolder();
// The user's documents.
std::filesystem::path GetUserFolder();

// The functions here ignore case, and those of std::filesystem may not: pass them this. The names
// from the first that does not exist stay as they are.
std::filesystem::path SpellAsOnDisk(const std::filesystem::path& path);
// Whether a link on the path, which begins with the folder's, leads out of the folder, or nowhere.
bool LeadsOutOf(const std::filesystem::path& folder, const std::filesystem::path& path);

// Both fail when anything of that name is there.
bool CreateNewFile(const std::filesystem::path& path);
bool CreateFolder(const std::filesystem::path& path);
// Makes the file, or empties it.
bool CreateEmptyFile(const std::filesystem::path& path);
// Also a folder. Never takes the place of what is there.
bool MoveFileTo(const std::filesystem::path& path, const std::filesystem::path& new_path);

FILE* OpenFile(const std::filesystem::path& path, std::string_view mode);
bool Seek(FILE* stream, int64_t offset, int origin);
int64_t Tell(FILE* stream);
// A position past the new end moves to it.
bool TruncateStdioFile(FILE* stream, uint64_t length);

struct FileInfo {
  enum class Type : uint32_t { kFile, kDirectory };

  Type type = Type::kFile;
  std::filesystem::path name;
  std::filesystem::path path;  // the folder that holds it
  uint64_t total_size = 0;     // 0 for a folder
  // In units of 100 ns since 1601, UTC.
  uint64_t create_timestamp = 0;
  uint64_t access_timestamp = 0;
  uint64_t write_timestamp = 0;
};
bool GetInfo(const std::filesystem::path& path, FileInfo* out_info);
// What the folder holds, not what its folders hold, in the host's order.
std::vector<FileInfo> ListFiles(const std::filesystem::path& path);
// Tells a folder that holds nothing, or is not there, from one that cannot be read at present.
std::optional<std::vector<FileInfo>> TryListFiles(const std::filesystem::path& path);

// An open file, or folder. Several threads may use it: every transfer names its own offset. What
// is asked for beyond 4 GiB less one byte is not moved.
class FileHandle {
 public:
  // The access is a mask as the console's calls take it: the generic rights, and the specific ones
  // to read, write and append data.
  static std::unique_ptr<FileHandle> OpenExisting(const std::filesystem::path& path,
                                                  uint32_t desired_access);

  virtual ~FileHandle() = default;
  FileHandle(const FileHandle&) = delete;
  FileHandle& operator=(const FileHandle&) = delete;

  const std::filesystem::path& path() const { return path_; }

  // Reading fails at the end of the file, and when any part of the buffer may not be written.
  virtual bool Read(uint64_t file_offset, void* buffer, uint64_t length,
                    uint64_t* out_bytes_read) = 0;
  virtual bool Write(uint64_t file_offset, const void* buffer, uint64_t length,
                     uint64_t* out_bytes_written) = 0;
  virtual bool SetLength(uint64_t length) = 0;
  virtual bool Flush() = 0;

 protected:
  explicit FileHandle(std::filesystem::path path) : path_(std::move(path)) {}

 private:
  std::filesystem::path path_;
};

}  // namespace orvane::filesystem
