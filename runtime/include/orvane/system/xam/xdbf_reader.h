// A title's database: names, achievements and images, as the game's executable carries it. Reads
// from memory that somebody else keeps; any thread. What does not lie inside the database, or
// inside its own entry, is missing, and an invalid reader holds nothing.
#pragma once

#include <orvane/core/byte_reader.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace orvane::kernel::util {

struct XdbfAchievement {
  be_u16 id;
  be_u16 name_id;  // of a string, like the next two
  be_u16 description_id;
  be_u16 locked_text_id;
  be_u32 image_id;
  be_u16 gamerscore;
  be_u16 unknown_0e;
  be_u32 flags;
  uint8_t unknown_14[16];
};
static_assert(sizeof(XdbfAchievement) == 36);

class XdbfReader {
 public:
  static constexpr size_t kHeaderSize = 24;
  enum Section : uint16_t { kMetadata = 1, kImages = 2, kStringTables = 3 };
  static constexpr uint16_t kTitleNameId = 0x8000;
  static constexpr uint32_t kFallbackLanguage = 1;

  XdbfReader() = default;
  XdbfReader(const uint8_t* data, size_t size);

  bool is_valid() const { return blob_.size() != 0; }

  // The data of the first entry with that section and id; null and empty when there is none.
  std::span<const uint8_t> GetEntry(uint16_t section, uint64_t id) const;
  // As it is stored, which should be UTF-8 but need not be. Empty when there is none.
  std::string GetStringTableEntry(uint32_t language, uint16_t string_id) const;
  std::vector<XdbfAchievement> GetAchievements() const;
  // The language if the title has a name in it, otherwise the title's default language.
  uint32_t GetExistingLanguage(uint32_t language) const;

 private:
  ByteReader blob_;
};

}  // namespace orvane::kernel::util
