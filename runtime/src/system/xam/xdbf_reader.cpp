/*
 * Finds texts and achievements in an XDBF database that lies in memory. GetEntry searches the
 * table of entries by section and id and returns the bytes of one entry, in which the other
 * methods read their own tables. Reads are checked against the size of the blob or entry, so
 * damaged data gives empty or shorter results. Data that the constructor does not accept leaves
 * the blob empty, and lookups then find nothing.
 */
#include <orvane/system/xam/xdbf_reader.h>

#include <algorithm>
#include <cstring>

namespace orvane::kernel::util {
namespace {

struct Header {
  char magic[4];
  be_u32 version;
  be_u32 entry_slots;
  be_u32 entry_count;
  be_u32 free_slots;
  be_u32 free_count;
};
static_assert(sizeof(Header) == XdbfReader::kHeaderSize);

struct Entry {
  be_u16 section;
  be_u64 id;
  be_u32 offset;  // from the start of the data area
  be_u32 size;
};
// The fields must lie without padding, 2 + 8 + 4 + 4 bytes, as entries are read straight from the
// data.
static_assert(sizeof(Entry) == 18);

// The text follows.
struct StringRecord {
  be_u16 id;
  be_u16 length;
};

constexpr uint64_t kFreeSlotSize = 8;
constexpr uint64_t kAchievementsId = 0x58414348;      // "XACH"
constexpr uint64_t kLanguageSettingsId = 0x58535443;  // "XSTC"
// In the tables of strings and of achievements.
constexpr uint64_t kCountOffset = 12;
// Right after the two bytes of the count.
constexpr uint64_t kRecordsOffset = 14;
constexpr uint64_t kDefaultLanguageOffset = 12;

}  // namespace

XdbfReader::XdbfReader(const uint8_t* data, size_t size) {
  // A header alone, 24 bytes, is not enough.
  if (data && size > kHeaderSize && std::memcmp(data, "XDBF", 4) == 0) {
    blob_ = ByteReader(data, size);
  }
}

std::span<const uint8_t> XdbfReader::GetEntry(uint16_t section, uint64_t id) const {
  const auto header = blob_.Read<Header>(0);
  if (!header) return {};
  // Both tables take room for all their slots, used or not. With 2 entry slots and 3 free ones the
  // data starts at 24 + 36 + 24 = 84.
  const uint64_t data_area =
      sizeof(Header) + sizeof(Entry) * header->entry_slots + kFreeSlotSize * header->free_slots;
  // A count above the slots would have the free table read as entries.
  const uint32_t count = std::min<uint32_t>(header->entry_count, header->entry_slots);
  for (uint32_t i = 0; i < count; ++i) {
    const auto entry = blob_.Read<Entry>(sizeof(Header) + sizeof(Entry) * i);
    if (!entry) break;
    if (entry->section != section || entry->id != id) continue;
    // The first match decides, even if its range lies outside the data and the result is empty.
    return blob_.Slice(data_area + entry->offset, entry->size).value_or(std::span<uint8_t>());
  }
  return {};
}

std::string XdbfReader::GetStringTableEntry(uint32_t language, uint16_t string_id) const {
  const ByteReader table(GetEntry(kStringTables, language));
  uint64_t offset = kRecordsOffset;
  for (int left = table.Big<uint16_t>(kCountOffset).value_or(0); left != 0; --left) {
    const auto record = table.Read<StringRecord>(offset);
    const auto text = record ? table.Slice(offset + sizeof *record, record->length) : std::nullopt;
    // Records differ in length, so behind a broken one the next cannot be found.
    if (!text) break;
    if (record->id == string_id) return {text->begin(), text->end()};
    // A text of 4 bytes moves this on by 8.
    offset += sizeof *record + text->size();
  }
  return {};
}

std::vector<XdbfAchievement> XdbfReader::GetAchievements() const {
  const ByteReader table(GetEntry(kMetadata, kAchievementsId));
  const size_t count = table.Big<uint16_t>(kCountOffset).value_or(0);
  std::vector<XdbfAchievement> achievements;
  for (size_t i = 0; i < count; ++i) {
    const auto record = table.Read<XdbfAchievement>(kRecordsOffset + sizeof(XdbfAchievement) * i);
    // A table that is cut off still gives the records before the cut.
    if (!record) break;
    achievements.push_back(*record);
  }
  return achievements;
}

uint32_t XdbfReader::GetExistingLanguage(uint32_t language) const {
  // A language counts as existing if it has the title's name; other texts do not suffice.
  if (!GetStringTableEntry(language, kTitleNameId).empty()) return language;
  const ByteReader settings(GetEntry(kMetadata, kLanguageSettingsId));
  return settings.Big<uint32_t>(kDefaultLanguageOffset).value_or(kFallbackLanguage);
}

}  // namespace orvane::kernel::util
