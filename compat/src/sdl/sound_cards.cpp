#include <compat/sound_cards.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <system_error>

namespace compat {

int PlayedChannelCount(const std::filesystem::path& cards) {
  int most = 0;
  std::error_code error;  // of a card that goes meanwhile
  for (std::filesystem::recursive_directory_iterator entry(cards, error), end;
       !error && entry != end; entry.increment(error)) {
    const std::filesystem::path& path = entry->path();
    if (path.filename() != "hw_params") continue;
    // Such as pcm0p, or pcm0c for what is recorded.
    if (!path.parent_path().parent_path().string().ends_with('p')) continue;
    std::ifstream stream(path);
    for (std::string key; stream >> key;) {
      if (int count; key == "channels:" && stream >> count) most = std::max(most, count);
    }
  }
  return most;
}

}  // namespace compat
