// A new content for a file, written beside it and then put in its place in one step: whoever
// reads the file, and whatever ends the process, finds the old content or the new one whole.
#pragma once

#include <filesystem>
#include <fstream>
#include <string_view>

namespace orvane {

class FileReplacement {
 public:
  // Opens the path with ".tmp" added. A link is followed, and stays a link.
  explicit FileReplacement(const std::filesystem::path& path);
  ~FileReplacement();  // without a successful Commit the file stays as it was
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  bool is_open() const { return stream_.is_open(); }
  const std::filesystem::path& target() const { return target_; }
  void Write(std::string_view bytes) {
    stream_.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  }
  // False when any of it could not be written.
  [[nodiscard]] bool Commit();

 private:
  std::filesystem::path target_;
  std::filesystem::path temporary_;
  std::ofstream stream_;
};

}  // namespace orvane
