// Bytes of a host file that the guest reads differently from what the file holds. The file itself
// stays as it is. Any thread may call any of this.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::filesystem {

struct ReadPatchRange {
  uint64_t offset;
  std::vector<uint8_t> expected;
  std::vector<uint8_t> replacement;  // as long
};

struct ReadPatchSet {
  std::string label;
  std::vector<ReadPatchRange> ranges;  // by offset
  std::atomic<bool> is_applied_logged{false};
  std::atomic<bool> is_mismatch_logged{false};
};

// False, with the reason logged, when the ranges make no sense. Takes the place of an earlier set
// for the same file.
bool RegisterReadPatchSet(const std::filesystem::path& path, std::string_view label,
                          std::vector<ReadPatchRange> ranges);

// The name by which the registry knows the file. Looks at the host's file system.
std::string ReadPatchKey(const std::filesystem::path& path);
// Null for a file without patches.
std::shared_ptr<ReadPatchSet> FindReadPatchSet(const std::string& key);

// Changes data that were read from that offset on, where they are what the set expects.
void ApplyReadPatchSet(ReadPatchSet& set, uint64_t file_offset, void* data, size_t length);

}  // namespace orvane::filesystem
