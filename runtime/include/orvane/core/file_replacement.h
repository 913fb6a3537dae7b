// A new content for a file, written beside it and then put in its place in one step: whoever
// reads the file, and whatever ends the process, finds the old content or the new one whole. The
// permissions stay.
//
// Any thread may make one. A second replacement of the same file waits until the first is gone.
#pragma once

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>

namespace orvane {

class FileReplacement {
 public:
  // Opens the path with ".tmp" added. A link is followed, and stays a link. A device
  // or a pipe cannot be replaced, nor can a folder, which only Commit says.
  explicit FileReplacement(const std::filesystem::path& path);
  struct Options {
    std::string_view temporary_suffix = ".tmp";
    bool follow_link = true;  // or else take the link's place
    // Or else the folder is searched for the name in another case.
    bool is_spelt_as_on_disk = false;
  };
  FileReplacement(const std::filesystem::path& path, const Options& options);
  ~FileReplacement();  // without a successful Commit the file stays as it was
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  bool is_open() const { return stream_.is_open(); }
  const std::filesystem::path& target() const { return target_; }
  // The first thing that went wrong, for people; empty while nothing has.
  const std::string& error() const { return error_; }

  void Write(std::string_view bytes);
  // False when any of it could not be written. Only for callers who want to know before Commit.
  [[nodiscard]] bool Flush();
  // For an old file that nobody could read, which may still be worth something to its owner. Call
  // it between Write and Commit: moves the file to its name with the suffix added, and a number
  // from 2 on when that is taken. Empty when there is no old file, or when it cannot be kept, in
  // which case Commit fails.
  std::filesystem::path KeepOldFile(std::string_view suffix);
  // False when any of it could not be written. After true it is on the disk.
  [[nodiscard]] bool Commit();

 private:
  bool Fail(std::string text);
  bool CheckStream();

  const bool is_spelt_as_on_disk_;
  std::filesystem::path target_;
  std::filesystem::path temporary_;
  std::ofstream stream_;
  std::string error_;
  bool has_temporary_ = false;
};

// All bytes of a regular file. Otherwise nothing, and the reason if it is asked for.
std::optional<std::string> ReadWholeFile(const std::filesystem::path& path,
                                         std::string* out_error = nullptr);

}  // namespace orvane
