/*
 * Builds in memory an archive with the stored options, and a blob that lists ranges of that
 * archive with their old and new bytes. The archive comes first, because the blob's offsets count
 * from its start.
 */
#include "options.h"

#include <cpk_builder/cpk_builder.h>

#include <algorithm>
#include <iterator>

namespace sample {
namespace {

void Append(std::vector<uint8_t>& bytes, std::string_view text) {
  std::ranges::copy(text, std::back_inserter(bytes));
}

template <typename T>
void AppendLittle(std::vector<uint8_t>& bytes, T number) {
  for (size_t i = 0; i < sizeof number; ++i) bytes.push_back(static_cast<uint8_t>(number >> 8 * i));
}

}  // namespace

OptionsFiles WriteOptionsFiles() {
  OptionsFiles files;
  files.archive = orvane::cpk_builder::BuildCpk(
      {.files = {{.folder = "settings",
                  .name = "options.txt",
                  .content = {kStoredOptions.begin(), kStoredOptions.end()}}}});
  // The search needs the text to lie in the archive byte for byte, not compressed.
  files.place = static_cast<uint32_t>(std::ranges::search(files.archive, kStoredOptions).begin() -
                                      files.archive.begin());
  Append(files.blob, "KTOPT001");
  AppendLittle<uint32_t>(files.blob, std::size(kPatchedRanges));
  for (const OptionsRange& range : kPatchedRanges) {
    // The range {9, 3} gives place + 9, the size 3, then "2.0" and "5.1".
    AppendLittle<uint64_t>(files.blob, files.place + range.start);
    AppendLittle<uint32_t>(files.blob, range.size);
    Append(files.blob, kStoredOptions.substr(range.start, range.size));
    Append(files.blob, kPatchedOptions.substr(range.start, range.size));
  }
  return files;
}

}  // namespace sample
