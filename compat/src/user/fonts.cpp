/*
 * Maps a Windows font's file name to a substitute on this machine. The table is walked in order,
 * and the first matching row whose path this process can read gives the result.
 */
#include <compat/fonts.h>
#include <unistd.h>

namespace compat {
namespace {

// The first that is installed counts; distributions disagree about the place.
constexpr struct {
  std::string_view file_name;
  const char* substitute;
} kSubstitutes[] = {
    {"lucon.ttf", "/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf"},
    {"lucon.ttf", "/usr/share/fonts/dejavu-sans-mono-fonts/DejaVuSansMono.ttf"},
    {"lucon.ttf", "/usr/share/fonts/TTF/DejaVuSansMono.ttf"},
    {"msgothic.ttc", "/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf"},
    {"msgothic.ttc", "/usr/share/fonts/ipa-gothic-fonts/ipag.ttf"},
    {"msgothic.ttc", "/usr/share/fonts/OTF/ipag.ttf"},
};

}  // namespace

std::string FindSystemFont(std::string_view file_name) {
  for (const auto& font : kSubstitutes) {
    if (font.file_name == file_name && access(font.substitute, R_OK) == 0) return font.substitute;
  }
  // An unknown name ends here, and so does a known one with no readable substitute.
  return {};
}

}  // namespace compat
