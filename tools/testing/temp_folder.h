// A folder of its own for a test, gone with everything in it when the test ends.
#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <string_view>
#include <system_error>

namespace orvane::testing {

class TempFolder {
 public:
  TempFolder() {
    std::random_device random;
    // create_directory returns false for a folder that is already there, so another number is
    // drawn until the folder is new and this test's own.
    do {
      path_ = std::filesystem::temp_directory_path() / ("veyra-test-" + std::to_string(random()));
    } while (!std::filesystem::create_directory(path_));
  }
  ~TempFolder() {
    // With an error code remove_all reports a failure there instead of throwing, since an
    // exception leaving the destructor would end the test program.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  // A copy would delete the folder while the other still uses it.
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  const std::filesystem::path& path() const { return path_; }
  std::filesystem::path operator/(std::string_view name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

inline void WriteText(const std::filesystem::path& path, std::string_view content) {
  std::ofstream(path, std::ios::binary) << content;
}

inline std::string ReadText(const std::filesystem::path& path) {
  std::ifstream stream(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

}  // namespace orvane::testing
