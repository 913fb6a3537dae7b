// Reads a CPK archive, the format in which the game keeps its data: a header chunk, a chunk with
// the table of contents, and the files' bytes. Nothing in it is trusted. One thread for each
// stream.
#pragma once

#include <cstdint>
#include <istream>
#include <optional>
#include <string>
#include <vector>

namespace veyra {

struct CpkEntry {
  std::u16string path;  // safe and relative, with backslashes
  uint64_t offset = 0;
  uint64_t stored_size = 0;
  // As the table claims. At least what it really is for files that share their bytes.
  uint64_t extracted_size = 0;
};

struct CpkListing {
  std::vector<CpkEntry> entries;
  std::u16string error;  // why there are none
};
// Leaves out rows without a name or without bytes, or with an unsafe path. Files that overlap in
// part or do not all lie inside are an error.
CpkListing ListCpkEntries(std::istream& archive);

struct CpkContent {
  std::vector<uint8_t> bytes;  // decompressed
  std::u16string error;
};
CpkContent ReadCpkEntry(std::istream& archive, const CpkEntry& entry);

// Archives differ in what an offset counts from. The first of the content, the table of contents
// and the start is taken with which that many bytes from there fit.
std::optional<uint64_t> ResolveCpkDataOffset(uint64_t file_offset, uint64_t content_offset,
                                             uint64_t toc_offset, uint64_t archive_size,
                                             uint64_t stored_size);

}  // namespace veyra
