/*
 * Replaces known bytes in data read from host files and leaves the files themselves alone. A set
 * of ranges is registered under a key made from the file's path, found by that key and applied to
 * buffers that were read. A mutex guards the map, and sets are handed out as shared pointers, so a
 * reader can keep using a set after a newer one has taken its place.
 */
#include <orvane/core/log.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/platform/filesystem.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <system_error>
#include <unordered_map>

#include "platform/name_case.h"

namespace orvane::filesystem {
namespace {

struct Registry {
  std::mutex mutex;
  std::unordered_map<std::string, std::shared_ptr<ReadPatchSet>> sets;
};

Registry& registry() {
  static Registry registry;
  return registry;
}

// For ranges by offset.
bool AreRangesSound(const std::vector<ReadPatchRange>& ranges) {
  uint64_t end = 0;
  for (const ReadPatchRange& range : ranges) {
    const size_t length = range.expected.size();
    if (length == 0 || length != range.replacement.size()) return false;
    // Compared by subtraction because the sum could wrap: at offset UINT64_MAX - 1 only 1 byte of
    // room is left, so a length of 2 is refused. The sorted order makes a check against the
    // previous end enough to find overlaps.
    if (range.offset < end || length > UINT64_MAX - range.offset) return false;
    end = range.offset + length;
  }
  return true;
}

}  // namespace

bool RegisterReadPatchSet(const std::filesystem::path& path, std::string_view label,
                          std::vector<ReadPatchRange> ranges) {
  if (path.empty() || label.empty() || ranges.empty()) {
    log::Error(log::fs_category(),
               "Read patch registration requires a path, label, and at least one range");
    return false;
  }
  std::ranges::sort(ranges, {}, &ReadPatchRange::offset);
  if (!AreRangesSound(ranges)) {
    log::Error(log::fs_category(), "Read patch '{}' has invalid or overlapping ranges", label);
    return false;
  }
  auto set = std::make_shared<ReadPatchSet>();
  set->label = label;
  set->ranges = std::move(ranges);
  const std::string key = ReadPatchKey(path);
  {
    std::lock_guard lock(registry().mutex);
    // A second registration for the same file replaces the first; the two are not merged.
    registry().sets[key] = std::move(set);
  }
  log::Info(log::fs_category(), "Registered runtime read patch for '{}'", key);
  return true;
}

std::string ReadPatchKey(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::path normalised = std::filesystem::canonical(SpellAsOnDisk(path), error);
  // canonical() fails for a file that does not exist, so the key then comes from the absolute
  // path, tidied as text.
  if (error) normalised = std::filesystem::absolute(path, error).lexically_normal();
  const std::u8string text = normalised.u8string();
  return system::FoldName({reinterpret_cast<const char*>(text.data()), text.size()});
}

std::shared_ptr<ReadPatchSet> FindReadPatchSet(const std::string& key) {
  std::lock_guard lock(registry().mutex);
  const auto found = registry().sets.find(key);
  return found == registry().sets.end() ? nullptr : found->second;
}

void ApplyReadPatchSet(ReadPatchSet& set, uint64_t file_offset, void* data, size_t length) {
  for (const ReadPatchRange& range : set.ranges) {
    const uint64_t begin = std::max(range.offset, file_offset);
    const uint64_t end = std::min(range.offset + range.expected.size(), file_offset + length);
    if (begin >= end) continue;
    uint8_t* const target = static_cast<uint8_t*>(data) + (begin - file_offset);
    // A read may cut a range. For 5 bytes at offset 4 and a read of 2 bytes at 6, begin is 6 and
    // end is 8, so bytes 2 and 3 of the range are compared at the start of the buffer.
    const uint64_t in_range = begin - range.offset;
    if (std::memcmp(target, &range.expected[in_range], end - begin) == 0) {
      std::memcpy(target, &range.replacement[in_range], end - begin);
      // The exchange lets one thread see false, so each set logs this once however many reads it
      // patches.
      if (!set.is_applied_logged.exchange(true)) {
        log::Info(log::fs_category(), "Applied runtime read patch '{}'", set.label);
      }
    } else if (!set.is_mismatch_logged.exchange(true)) {
      log::Warn(log::fs_category(),
                "Runtime read patch '{}' did not match its expected source bytes; skipping it",
                set.label);
    }
  }
}

}  // namespace orvane::filesystem
