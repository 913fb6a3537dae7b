// A title's database of names and achievements, which its executable carries as a resource:
//
//   AddTitleDatabase(image, 0x82008000,
//                    {.strings = {{1, {{kTitleName, "Chess"}, {7, "First win"}}}},
//                     .achievements = {{.id = 1, .name = 7, .gamerscore = 10}}});
#pragma once

#include <image_builder/image.h>

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace orvane::image_builder {

inline constexpr uint16_t kTitleName = 0x8000;  // a string's id

struct Achievement {
  uint16_t id = 0;
  uint16_t name = 0;  // a string's id, like the next two
  uint16_t description = 0;
  uint16_t locked_text = 0;
  uint32_t image_id = 0;
  uint16_t gamerscore = 0;
  uint32_t flags = 0;
};

struct TitleDatabase {
  std::map<uint32_t, std::map<uint16_t, std::string>> strings = {};  // by language and id
  std::vector<Achievement> achievements = {};
  std::optional<uint32_t> default_language = {};
};

Bytes BuildTitleDatabase(const TitleDatabase& database);
// As a read-only section of its own at that address, and the resource that names it.
void AddTitleDatabase(Image& image, uint32_t address, const TitleDatabase& database);

}  // namespace orvane::image_builder
