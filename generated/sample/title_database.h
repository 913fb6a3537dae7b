// The game's names and achievements, in English and German. The program that writes the image puts
// them into it.
#pragma once

#include <image_builder/title_database.h>

namespace sample {

// Achievements name their texts by number: the second takes 4, 5 and 6 as name, description and
// locked text. A new text therefore needs the same number in both languages, or one of them has
// nothing to show for it.
inline orvane::image_builder::TitleDatabase DescribeTitle() {
  using orvane::image_builder::kTitleName;
  // These numbers are not places in the list: German is 3 although its texts come second.
  constexpr uint32_t kEnglish = 1, kGerman = 3;
  return {
      .strings = {{kEnglish,
                   {{kTitleName, "Veyra Sample"},
                    {1, "Tourist"},
                    {2, "You have taken the tour."},
                    {3, "Take the tour."},
                    {4, "Regular"},
                    {5, "You have never left."},
                    {6, "Never leave."}}},
                  {kGerman,
                   {{kTitleName, "Veyra-Beispiel"},
                    {1, "Ausflügler"},
                    {2, "Du hast den Rundgang gemacht."},
                    {3, "Mach den Rundgang."},
                    {4, "Stammgast"},
                    {5, "Du bist nie gegangen."},
                    {6, "Geh nie."}}}},
      .achievements = {{.id = 1, .name = 1, .description = 2, .locked_text = 3, .gamerscore = 10},
                       {.id = 2, .name = 4, .description = 5, .locked_text = 6, .gamerscore = 90}},
      .default_language = kEnglish};
}

}  // namespace sample
