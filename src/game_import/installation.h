// The files of an import: what the player's copy holds, and how it gets into the installation.
// There names count without regard to case, as they do for the game. Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace veyra {

struct SourceItem {
  std::filesystem::path path;  // relative to the copy's folder
  bool is_folder = false;
  uint64_t size = 0;
};

struct SourceListing {
  std::vector<SourceItem> items;  // by name, a folder before what it holds
  uint64_t total_size = 0;
  std::optional<std::filesystem::path> failed_at;  // then there are no items
};

// Follows links. Leaves out what lies in folders that deny access, and what is neither a file nor a
// folder. Fails at whatever else would be missing from the installation: a name that the game could
// not open or could not tell from another, and a link that leads in a circle.
SourceListing ListSource(const std::filesystem::path& source_folder);

// With its missing parents. Returns it as the disk spells it.
std::optional<std::filesystem::path> CreateFolders(const std::filesystem::path& folder);

// Without regard to case.
struct NameOrder {
  bool operator()(const std::filesystem::path& a, const std::filesystem::path& b) const;
};

// Where the files of an import go. It reads each folder once, and not for each of the thousands of
// files that one may get; so it has to hear of every file that is written there.
class FilePlaces {
 public:
  // The path as the disk spells it, with its folders made. Nothing when one cannot be made.
  std::optional<std::filesystem::path> Find(const std::filesystem::path& file);

 private:
  std::map<std::filesystem::path, std::set<std::filesystem::path, NameOrder>> names_by_folder_;
};

// Takes the place of a file or a link. The copy can be written even when the source cannot.
[[nodiscard]] bool CopyGameFile(const std::filesystem::path& source,
                                const std::filesystem::path& target, FilePlaces& places);

// Or is that folder itself. Neither needs to exist.
bool LiesInside(const std::filesystem::path& install_folder,
                const std::filesystem::path& game_folder);

}  // namespace veyra
