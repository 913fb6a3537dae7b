// Writes the files of a CPK archive into a folder. All happens on the calling thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

namespace veyra {
namespace launcher::cpk {

struct Progress {
  uint64_t files_done = 0;
  uint64_t files_total = 0;
  uint64_t bytes_done = 0;
  uint64_t bytes_total = 0;  // as the archive claims; the two may differ at the end
  std::u16string current_file;
};
using ProgressCallback = std::function<void(const Progress&)>;

}  // namespace launcher::cpk

struct CpkExtractResult {
  bool ok = false;
  uint64_t files = 0;  // as far as it got
  uint64_t bytes = 0;
  std::u16string error;
};

// Ends at the first failure. No file is ever there in part. The callback hears of each entry before
// and after it is written.
CpkExtractResult ExtractCpkArchive(const std::filesystem::path& archive_path,
                                   const std::filesystem::path& output_folder,
                                   const launcher::cpk::ProgressCallback& on_progress = {});

}  // namespace veyra
