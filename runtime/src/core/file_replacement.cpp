#include <orvane/core/file_replacement.h>

#include <system_error>

namespace orvane {

FileReplacement::FileReplacement(const std::filesystem::path& path) : target_(path) {
  std::error_code error;
  if (std::filesystem::is_symlink(path, error)) {
    const std::filesystem::path linked = std::filesystem::canonical(path, error);
    if (!error) target_ = linked;
  }
  temporary_ = target_;
  temporary_ += ".tmp";
  stream_.open(temporary_, std::ios::binary | std::ios::trunc);
}

FileReplacement::~FileReplacement() {
  if (!stream_.is_open()) return;
  stream_.close();
  std::error_code ignored;
  std::filesystem::remove(temporary_, ignored);
}

bool FileReplacement::Commit() {
  if (!stream_.flush()) return false;
  std::error_code error;
  stream_.close();
  if (stream_) std::filesystem::rename(temporary_, target_, error);
  if (stream_ && !error) return true;
  std::filesystem::remove(temporary_, error);
  return false;
}

}  // namespace orvane
