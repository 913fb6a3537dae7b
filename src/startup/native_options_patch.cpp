/*
 * Turns a blob into two read-patch ranges and registers them for the archive that it finds under
 * the game's data. Parsing comes first and must succeed as a whole, so a bad blob is refused
 * before the disk is searched, and half a set is never registered. The position in the blob moves
 * from record to record by the lengths that the records themselves state.
 */
#include "startup/native_options_patch.h"

#include <orvane/core/byte_reader.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/platform/filesystem.h>

#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include "game_data/game_data.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
namespace log = orvane::log;
using orvane::filesystem::ReadPatchRange;
using orvane::filesystem::SpellAsOnDisk;

constexpr uint64_t kBlobHeaderSize = 12;  // a magic and a count, which nobody looks at
constexpr uint64_t kRecordHeaderSize = 12;
constexpr int kRecordCount = 2;

std::optional<ReadPatchRange> ReadRecord(const orvane::ByteReader& blob, uint64_t position) {
  // 64 bits wide, so that doubling cannot wrap: 0x80000000 becomes 0x100000000, where 32 bits
  // would give 0 and an empty slice that fits. A header that is cut off reads as length 0, which
  // is refused below.
  const uint64_t length = blob.Little<uint32_t>(position + sizeof(uint64_t)).value_or(0);
  const auto bytes = blob.Slice(position + kRecordHeaderSize, 2 * length);
  if (length == 0 || !bytes) return std::nullopt;
  const auto middle = bytes->begin() + static_cast<ptrdiff_t>(length);
  // The length behind these eight bytes could be read, so they lie within the blob too.
  return ReadPatchRange{.offset = *blob.Little<uint64_t>(position),
                        .expected = {bytes->begin(), middle},
                        .replacement = {middle, bytes->end()}};
}

std::optional<std::vector<ReadPatchRange>> ReadRanges(const orvane::ByteReader& blob) {
  std::vector<ReadPatchRange> ranges;
  uint64_t position = kBlobHeaderSize;
  for (int index = 0; index < kRecordCount; ++index) {
    std::optional<ReadPatchRange> range = ReadRecord(blob, position);
    if (!range) {
      log::Error(log::core_category(), "Native Options patch range {} is truncated", index);
      return std::nullopt;
    }
    // Both halves have the length of `expected`. With lengths 1 and 2 the position goes 12, 26,
    // 42.
    position += kRecordHeaderSize + 2 * range->expected.size();
    ranges.push_back(std::move(*range));
  }
  // Each slice was within the blob, so a difference here can only be surplus bytes.
  if (position != blob.size()) {
    log::Error(log::core_category(), "Native Options patch has trailing data");
    return std::nullopt;
  }
  return ranges;
}

// That of the region which the blob was made for, else any.
std::optional<fs::path> FindArchive(const fs::path& game_data_root) {
  constexpr std::string_view kName = "data.cpk";
  const fs::path archives = SpellAsOnDisk(game_data_root / "data" / "cpk");
  std::error_code error;
  if (const fs::path usual = SpellAsOnDisk(archives / "EU" / kName);
      fs::is_regular_file(usual, error)) {
    return usual;
  }
  // With an error code, a folder that is missing or cannot be read ends the search instead of
  // throwing.
  for (fs::recursive_directory_iterator
           walk(archives, fs::directory_options::skip_permission_denied, error),
       end;
       !error && walk != end; walk.increment(error)) {
    // Apart from `error`, since a failed look at one entry must not end the walk.
    std::error_code no_file;
    // The name must match in case here, unlike the usual path above, which is spelled as on disk.
    if (walk->path().filename() == kName && walk->is_regular_file(no_file)) return walk->path();
  }
  return std::nullopt;
}

}  // namespace

bool InstallNativeOptionsPatch(const fs::path& game_data_root) {
  if (const auto blob = NativeOptionsBlob())
    return InstallNativeOptionsPatch(game_data_root, *blob);
  log::Warn(log::core_category(),
            "Native Options patch skipped: the program was built without native_options.bin");
  return false;
}

bool InstallNativeOptionsPatch(const fs::path& game_data_root, std::span<const uint8_t> blob) {
  std::optional<std::vector<ReadPatchRange>> ranges = ReadRanges(orvane::ByteReader(blob));
  if (!ranges) return false;
  const std::optional<fs::path> archive = FindArchive(game_data_root);
  if (!archive) {
    log::Warn(log::core_category(), "Native Options patch skipped: data.cpk was not found");
    return false;
  }
  return orvane::filesystem::RegisterReadPatchSet(*archive, "Veyra native Options",
                                                  std::move(*ranges));
}

}  // namespace veyra
