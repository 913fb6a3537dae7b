/*
 * Lists the files of a CPK archive and reads them one at a time from a seekable stream.
 * ListCpkEntries reads the header chunk for two offsets, ReadToc turns the rows of the contents
 * table into entries, and PlaceEntries moves their offsets from the table's base to the stream's
 * start. ReadCpkEntry relies on those moved offsets, so it needs entries that came through the
 * listing. Failures come back as text beside an empty result. The stream's position is shared, and
 * ReadCpkBytes seeks before it reads.
 */
#include "game_import/cpk_archive.h"

#include <orvane/core/endian.h>

#include <algorithm>
#include <array>
#include <map>
#include <ranges>

#include "game_import/cpk_path.h"
#include "game_import/crilayla.h"
#include "game_import/utf_table.h"

namespace veyra {
namespace {

constexpr uint64_t kSmallestArchive = 32;
// Bounds the buffer that ReadCpkChunk allocates before a single byte of the table has been read.
constexpr uint64_t kLargestTable = 256 << 20;

// Filled straight from the archive's bytes, so the order and sizes of the fields are the format: 4
// + 4 + 8 bytes without padding.
struct ChunkHeader {
  char magic[4];
  uint32_t unused;
  uint64_t table_length;  // little-endian, but for some archives
};

struct Layout {
  uint64_t archive_size;
  uint64_t toc_offset;
  uint64_t content_offset;
};

bool ReadCpkBytes(std::istream& archive, uint64_t offset, void* buffer, uint64_t length) {
  // An offset of 2^63 or more turns negative as a streamoff.
  if (static_cast<std::streamoff>(offset) < 0) return false;
  // An earlier read past the end leaves the stream failed, and every later seek would fail with
  // it.
  archive.clear();
  return archive.seekg(static_cast<std::streamoff>(offset)) &&
         archive.read(static_cast<char*>(buffer), static_cast<std::streamsize>(length));
}

// The table of the chunk with that magic, still encoded.
std::optional<std::vector<uint8_t>> ReadCpkChunk(std::istream& archive, std::string_view magic,
                                                 uint64_t offset, uint64_t archive_size) {
  ChunkHeader header;
  if (!ReadCpkBytes(archive, offset, &header, sizeof header) ||
      std::string_view(header.magic, sizeof header.magic) != magic) {
    return std::nullopt;
  }
  const uint64_t table_offset = offset + sizeof header;
  // Zero when the header ends beyond the archive, where a plain subtraction would wrap to a huge
  // number.
  const uint64_t room = archive_size - std::min(table_offset, archive_size);
  // A length that cannot fit is taken to be in the other byte order. Big-endian 0x200 reads as
  // 0x0002000000000000, which exceeds the room, and swapping gives 0x200 again.
  const uint64_t length =
      header.table_length <= room ? header.table_length : orvane::ByteSwap(header.table_length);
  if (length == 0 || length > std::min(room, kLargestTable)) return std::nullopt;
  std::vector<uint8_t> table(length);
  if (!ReadCpkBytes(archive, table_offset, table.data(), length)) return std::nullopt;
  return table;
}

// Its offset is still the table's. Without a path when it has none that is safe.
CpkEntry EntryOf(const UtfRow& row) {
  // A missing size counts as 0, which makes ReadToc skip the row.
  const uint64_t stored_size = GetUtfUnsigned(row, "FileSize").value_or(0);
  return {.path = MakeEntryPath(GetUtfString(row, "DirName").value_or(""),
                                GetUtfString(row, "FileName").value_or(""))
                      .value_or(u""),
          .offset = GetUtfUnsigned(row, "FileOffset").value_or(0),
          .stored_size = stored_size,
          .extracted_size = GetUtfUnsigned(row, "ExtractSize").value_or(stored_size)};
}

using Span = std::pair<uint64_t, uint64_t>;  // where it begins and ends

Span SpanOf(const CpkEntry& entry) {
  // The sum may wrap for made-up values. The end is then the largest number, so that the span
  // fails the later checks instead of looking short.
  const uint64_t end = entry.offset + entry.stored_size;
  return {entry.offset, end < entry.offset ? UINT64_MAX : end};
}

uint64_t MeasureFile(std::istream& archive, const CpkEntry& entry) {
  // Stays zero where the file is shorter than a header or cannot be read; the result of the read
  // is therefore not needed.
  std::array<uint8_t, kCrilaylaHeaderSize> start{};
  ReadCpkBytes(archive, entry.offset, start.data(), std::min(start.size(), entry.stored_size));
  return ReadCrilaylaSize(start).value_or(entry.stored_size);
}

// Turns the table's offsets into the archive's. The content begins with the first of all rows, also
// of those that are left out. Returns what is wrong with the offsets, or an empty text.
std::u16string PlaceEntries(std::istream& archive, const Layout& layout, uint64_t first,
                            std::vector<CpkEntry>& entries) {
  // Sorted by beginning, with equal spans as one key. Comparing neighbours is thus enough: 0 to 50
  // and 49 to 99 overlap, while 0 to 100 twice is a single key.
  std::map<Span, uint32_t> file_counts;  // equal files may share their bytes
  for (const CpkEntry& entry : entries) ++file_counts[SpanOf(entry)];
  const auto spans = std::views::keys(file_counts);
  const auto overlap = [](const Span& a, const Span& b) { return b.first < a.second; };
  if (std::ranges::adjacent_find(spans, overlap) != spans.end())
    return u"Files in the CPK archive overlap";

  // Archives differ in what their offsets count from.
  const uint64_t size = spans.back().second - first;
  // In these three cases the first file lies at the content offset. With a table at 2048 and
  // content at 4096, a first offset of 0, 4096 or 2048 all mean byte 4096.
  const bool begins_content = first == 0 || first == layout.content_offset ||
                              layout.toc_offset + first == layout.content_offset;
  const std::optional<uint64_t> place =
      begins_content ? layout.content_offset
                     : ResolveCpkDataOffset(first, layout.content_offset, layout.toc_offset,
                                            layout.archive_size, size);
  // The place is compared first, since the subtraction after it would wrap for a content offset
  // beyond the end.
  if (!place || *place > layout.archive_size || size > layout.archive_size - *place)
    return u"The CPK archive is cut off";
  for (CpkEntry& entry : entries) {
    // Looked up before the offset changes, because the map's keys hold the table's offsets.
    // MeasureFile below needs the changed one.
    const bool is_shared = file_counts.at(SpanOf(entry)) > 1;
    entry.offset += *place - first;
    // The table's word is not enough where a small archive could fill the disk.
    if (is_shared) {
      entry.extracted_size = std::max(entry.extracted_size, MeasureFile(archive, entry));
    }
  }
  return {};
}

CpkListing ReadToc(std::istream& archive, const Layout& layout) {
  if (layout.toc_offset == 0 || layout.toc_offset >= layout.archive_size) {
    return {.error = u"This CPK uses an unsupported ID-only table (no TOC filenames)"};
  }
  auto chunk = ReadCpkChunk(archive, "TOC ", layout.toc_offset, layout.archive_size);
  if (!chunk) return {.error = u"The CPK TOC could not be read"};
  const std::optional<UtfTable> toc = DecodeUtfTable(std::move(*chunk));
  if (!toc) return {.error = u"The CPK TOC metadata could not be decoded"};
  std::vector<CpkEntry> entries;
  uint64_t first_offset = UINT64_MAX;
  for (uint32_t row = 0; row < toc->row_count(); ++row) {
    CpkEntry entry = EntryOf({*toc, row});
    // Comes before the minimum, so that the offset of a row without bytes cannot shift the others.
    if (entry.stored_size == 0) continue;
    first_offset = std::min(first_offset, entry.offset);
    if (!entry.path.empty()) entries.push_back(std::move(entry));
  }
  // PlaceEntries takes the last of the spans and so needs at least one entry.
  if (entries.empty()) return {.error = u"The CPK did not contain extractable named files"};
  std::u16string error = PlaceEntries(archive, layout, first_offset, entries);
  if (!error.empty()) return {.error = std::move(error)};
  return {.entries = std::move(entries)};
}

}  // namespace

std::optional<uint64_t> ResolveCpkDataOffset(uint64_t file_offset, uint64_t content_offset,
                                             uint64_t toc_offset, uint64_t archive_size,
                                             uint64_t stored_size) {
  // Each check subtracts from what is left rather than adding, so huge offsets and sizes cannot
  // wrap into range.
  for (const uint64_t base : {content_offset, toc_offset, uint64_t{0}}) {
    if (base <= archive_size && file_offset <= archive_size - base &&
        stored_size <= archive_size - base - file_offset) {
      return base + file_offset;
    }
  }
  return std::nullopt;
}

CpkListing ListCpkEntries(std::istream& archive) {
  // A failed tellg gives -1, which becomes 0 and is reported as too small.
  const uint64_t size = std::max<std::streamoff>(archive.seekg(0, std::ios::end).tellg(), 0);
  if (size < kSmallestArchive) return {.error = u"The CPK archive is too small"};
  auto chunk = ReadCpkChunk(archive, "CPK ", 0, size);
  if (!chunk) return {.error = u"The selected archive does not contain a valid CPK header"};
  const std::optional<UtfTable> header = DecodeUtfTable(std::move(*chunk));
  if (!header || header->row_count() == 0)
    return {.error = u"The CPK metadata table could not be decoded"};
  const UtfRow row{*header, 0};
  return ReadToc(archive, {.archive_size = size,
                           .toc_offset = GetUtfUnsigned(row, "TocOffset").value_or(0),
                           .content_offset = GetUtfUnsigned(row, "ContentOffset").value_or(0)});
}

CpkContent ReadCpkEntry(std::istream& archive, const CpkEntry& entry) {
  // A listed entry lies inside the archive, which bounds this allocation by the archive's size.
  std::vector<uint8_t> stored(entry.stored_size);
  if (!ReadCpkBytes(archive, entry.offset, stored.data(), stored.size())) {
    return {.error = u"Failed reading " + entry.path};
  }
  if (!HasCrilaylaMagic(stored)) return {.bytes = std::move(stored)};
  std::optional<std::vector<uint8_t>> bytes = DecompressCrilayla(stored);
  if (!bytes) return {.error = u"CRILAYLA decompression failed for " + entry.path};
  return {.bytes = std::move(*bytes)};
}

}  // namespace veyra
