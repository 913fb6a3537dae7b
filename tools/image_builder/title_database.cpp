#include <image_builder/title_database.h>

#include <algorithm>
#include <cstdio>

namespace orvane::image_builder {
namespace {

constexpr uint16_t kMetadataSection = 1;
constexpr uint16_t kStringSection = 3;
constexpr uint64_t kAchievementsId = 0x58414348;
constexpr uint64_t kLanguageSettingsId = 0x58535443;
// Real databases have slots to spare, which readers must step over.
constexpr uint32_t kUnusedEntrySlots = 2;
constexpr uint32_t kFreeSlots = 3;

struct Entry {
  uint16_t section;
  uint64_t id;
  Bytes data;
};

// Magic, version and size; nobody reads them.
ByteWriter BeginTable(std::string_view magic) {
  ByteWriter table;
  table.Text(magic, 4).Big<uint32_t>(1).Zeros(4);
  return table;
}

Bytes StringTable(const std::map<uint16_t, std::string>& strings) {
  ByteWriter table = BeginTable("XSTR");
  table.Big<uint16_t>(static_cast<uint16_t>(strings.size()));
  for (const auto& [id, text] : strings) {
    table.Big<uint16_t>(id).Big<uint16_t>(static_cast<uint16_t>(text.size()));
    table.Text(text, text.size());
  }
  return table.Take();
}

Bytes AchievementTable(const std::vector<Achievement>& achievements) {
  ByteWriter table = BeginTable("XACH");
  table.Big<uint16_t>(static_cast<uint16_t>(achievements.size()));
  for (const Achievement& achievement : achievements) {
    table.Big<uint16_t>(achievement.id).Big<uint16_t>(achievement.name);
    table.Big<uint16_t>(achievement.description).Big<uint16_t>(achievement.locked_text);
    table.Big<uint32_t>(achievement.image_id).Big<uint16_t>(achievement.gamerscore).Zeros(2);
    table.Big<uint32_t>(achievement.flags).Zeros(16);
  }
  return table.Take();
}

}  // namespace

Bytes BuildTitleDatabase(const TitleDatabase& database) {
  std::vector<Entry> entries = {
      {kMetadataSection, kAchievementsId, AchievementTable(database.achievements)}};
  if (database.default_language) {
    entries.push_back({kMetadataSection, kLanguageSettingsId,
                       BeginTable("XSTC").Big<uint32_t>(*database.default_language).Take()});
  }
  for (const auto& [language, strings] : database.strings) {
    entries.push_back({kStringSection, language, StringTable(strings)});
  }

  const auto count = static_cast<uint32_t>(entries.size());
  ByteWriter file;
  file.Text("XDBF", 4).Big<uint32_t>(0x10000);
  file.Big<uint32_t>(count + kUnusedEntrySlots).Big<uint32_t>(count);
  file.Big<uint32_t>(kFreeSlots).Big<uint32_t>(0);
  ByteWriter data;
  for (const Entry& entry : entries) {
    file.Big<uint16_t>(entry.section).Big<uint64_t>(entry.id).Big<uint32_t>(data.size());
    file.Big<uint32_t>(static_cast<uint32_t>(entry.data.size()));
    data.Append(entry.data);
  }
  return file.Zeros(18 * kUnusedEntrySlots + 8 * kFreeSlots).Append(data.Take()).Take();
}

void AddTitleDatabase(Image& image, uint32_t address, const TitleDatabase& database) {
  char name[9];
  std::snprintf(name, sizeof name, "%08X", image.title_id);
  Bytes bytes = BuildTitleDatabase(database);
  image.resources.push_back({name, address, static_cast<uint32_t>(bytes.size())});
  image.sections.insert(std::ranges::upper_bound(image.sections, address, {}, &Section::address),
                        {name, address, SectionKind::kReadOnly, std::move(bytes)});
}

}  // namespace orvane::image_builder
