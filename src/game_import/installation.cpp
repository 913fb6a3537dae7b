/*
 * Deals with the folders on both sides of the copy, on a disk that may tell case apart, while
 * names that differ only in case count as one. A recursive walk lists the source and stops at the
 * first thing that cannot be imported. Folders and files of the installation are matched to names
 * already on the disk, so a second import goes over the first instead of beside it. Paths are
 * compared element by element with their links resolved, to find circles and an install folder
 * inside the game.
 */
#include "game_import/installation.h"

#include <orvane/core/file_replacement.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/lossy_text.h>
#include <stringapiset.h>

#include <algorithm>
#include <fstream>
#include <set>

namespace veyra {
namespace {

namespace fs = std::filesystem;

constexpr size_t kCopyBlockSize = 1 << 20;

// The system's file calls take only text, and would read a backslash as a way to another folder.
bool IsUsableName(const fs::path& name) {
  const std::string text = name.string();
  // Making the text valid changes it only where it was not, so equality means valid UTF-8.
  return text.find('\\') == text.npos && orvane::string::ToValidUtf8(text) == text;
}

// A locked item, a dangling link or a link to itself is passed over. Other errors, such as a path
// that is too long, fail the walk.
bool IsReasonToSkip(std::error_code error) {
  return error == std::errc::permission_denied || error == std::errc::no_such_file_or_directory ||
         error == std::errc::too_many_symbolic_link_levels;
}

fs::path Resolve(const fs::path& path) {
  std::error_code error;
  // Resolves the part that exists and keeps the rest, so it also works for an install folder that
  // is yet to be created.
  const fs::path resolved = fs::weakly_canonical(path, error);
  return error ? path.lexically_normal() : resolved;
}

int CompareNames(const fs::path& a, const fs::path& b) {
  const auto wide = [](const fs::path& name) {
    return orvane::string::ToUtf16Lossy(name.string());
  };
  return CompareStringOrdinal(wide(a).c_str(), -1, wide(b).c_str(), -1, TRUE);
}

bool IsSameName(const fs::path& a, const fs::path& b) {
  return CompareNames(a, b) == CSTR_EQUAL;
}

// In the order of their bytes.
std::set<fs::path> ListNames(const fs::path& folder, std::error_code& error) {
  // The set makes the order of the walk independent of the disk. After an error it may hold only
  // some of the names, so callers that need them all look at the error.
  std::set<fs::path> names;
  for (fs::directory_iterator at(folder, error); !error && at != end(at); at.increment(error)) {
    names.insert(at->path().filename());
  }
  return names;
}

template <typename Equality = std::equal_to<>>
bool BeginsWith(const fs::path& path, const fs::path& start, Equality is_same = {}) {
  // By whole elements, "/x/Game 2" does not begin with "/x/Game". Both ends are given, so a path
  // shorter than the start is handled too.
  return std::mismatch(start.begin(), start.end(), path.begin(), path.end(), is_same).first ==
         start.end();
}

// A step that returns false has noted where.
class SourceWalk {
 public:
  // The constructor does the whole walk, beginning with the empty path, which stands for the root.
  // Take moves the result out and is for one call.
  explicit SourceWalk(const fs::path& root) : root_(root) { AddContent({}); }
  SourceListing Take() { return std::move(listing_); }

 private:
  bool FailAt(const fs::path& path) {
    // Replaces the listing, so a failed one carries no items.
    listing_ = {.failed_at = path.empty() ? root_ : path};
    return false;
  }

  // Whether the walk would come back from there to a folder that it is in.
  bool LeadsInACircle(const fs::path& resolved) const {
    // While "/g/DATA" is open, a link to "/g" is a circle, since an open folder begins with it. A
    // link to a folder that is not open is followed, even if its files are listed twice under
    // different paths.
    return std::ranges::any_of(open_folders_,
                               [&](const fs::path& open) { return BeginsWith(open, resolved); });
  }

  bool AddContent(const fs::path& folder) {
    const fs::path resolved = Resolve(root_ / folder);
    // Tested before the folder is listed or opened, or the recursion would not end.
    if (LeadsInACircle(resolved)) return FailAt(folder);
    std::error_code error;
    const std::set<fs::path> names = ListNames(root_ / folder, error);
    // Without the root there is nothing to import.
    if (error && (folder.empty() || error != std::errc::permission_denied)) return FailAt(folder);

    open_folders_.push_back(resolved);
    const bool is_whole =
        std::ranges::all_of(names, [&](const fs::path& name) { return Add(folder / name); });
    // Closed again at once, for a link beside this folder may lead to it without making a circle.
    open_folders_.pop_back();
    return is_whole;
  }

  bool Add(const fs::path& path) {
    std::error_code error;
    // Follows links, so a linked file or folder counts as what it leads to.
    const fs::file_status status = fs::status(root_ / path, error);
    const bool is_folder = fs::is_directory(status);
    if (!is_folder && !fs::is_regular_file(status)) {
      // A pipe or a socket gives no error and is passed over.
      return !error || IsReasonToSkip(error) || FailAt(path);
    }
    // The set ignores case: after "DATA/BIG", "DATA/big" is refused, because both would become one
    // file in the installation.
    if (!IsUsableName(path.filename()) || !listed_.insert(path).second) return FailAt(path);
    if (is_folder) {
      listing_.items.push_back({.path = path, .is_folder = true});
      return AddContent(path);
    }
    const uint64_t size = fs::file_size(root_ / path, error);
    // On an error file_size returns the largest number there is, which would spoil the total.
    listing_.items.push_back({.path = path, .size = error ? 0 : size});
    listing_.total_size += listing_.items.back().size;
    return true;
  }

  const fs::path& root_;
  std::vector<fs::path> open_folders_;  // with their links resolved
  std::set<fs::path, NameOrder> listed_;
  SourceListing listing_;
};

}  // namespace

SourceListing ListSource(const fs::path& source_folder) {
  return SourceWalk(source_folder).Take();
}

std::optional<fs::path> CreateFolders(const fs::path& folder) {
  std::error_code error;
  if (fs::is_directory(folder, error)) return folder;
  fs::path spelt;
  for (const fs::path& name : folder) {
    // Goes down one element at a time, so that "data/new" becomes "DATA/new" where DATA exists.
    spelt = orvane::filesystem::SpellAsOnDisk(spelt / name);
    fs::create_directory(spelt, error);
    // Creating a folder that exists is no failure, so what counts is whether one is there now. A
    // file in the way is caught here.
    if (!fs::is_directory(spelt, error)) return std::nullopt;
  }
  return spelt;
}

bool NameOrder::operator()(const fs::path& a, const fs::path& b) const {
  return CompareNames(a, b) == CSTR_LESS_THAN;
}

std::optional<fs::path> FilePlaces::Find(const fs::path& file) {
  const std::optional<fs::path> folder = CreateFolders(file.parent_path());
  if (!folder) return std::nullopt;
  std::error_code error;
  const auto [found, is_new] = names_by_folder_.try_emplace(*folder);
  auto& names = found->second;
  // A folder is listed at its first use only. Names given out later are added by the insertion
  // below.
  if (is_new) {
    const std::set<fs::path> listed = ListNames(*folder, error);
    names = {listed.begin(), listed.end()};
  }
  // Among names that differ only in case, the exact one wins.
  const fs::path exact = *folder / file.filename();
  // The link itself is looked at, so a dangling one still counts as a name in use.
  if (fs::exists(fs::symlink_status(exact, error))) return exact;
  // Inserting a name that differs only in case returns the one already there: "default.xex" goes
  // over "DEFAULT.XEX".
  return *folder / *names.insert(file.filename()).first;
}

bool CopyGameFile(const fs::path& source, const fs::path& target, FilePlaces& places) {
  std::ifstream input(source, std::ios::binary);
  const std::optional<fs::path> place = places.Find(target);
  if (!input || !place) return false;
  orvane::FileReplacement output(
      *place, {.temporary_suffix = ".copying", .follow_link = false, .is_spelt_as_on_disk = true});
  const auto block = std::make_unique_for_overwrite<char[]>(kCopyBlockSize);
  while (input && output.error().empty()) {
    // The last read comes up short and ends the loop, but its bytes are still written. An empty
    // file gives one read of nothing.
    input.read(block.get(), kCopyBlockSize);
    output.Write({block.get(), static_cast<size_t>(input.gcount())});
  }
  // Only the end of the file counts as success. A read error stops the loop without it, and
  // nothing is committed.
  return input.eof() && output.Commit();
}

// Case is ignored, so "GAME" counts as "Game" even on a disk that holds both.
bool LiesInside(const fs::path& install_folder, const fs::path& game_folder) {
  const fs::path game = Resolve(game_folder);
  // The folder itself may be a link, into the game's or out of it.
  return BeginsWith(Resolve(install_folder.parent_path()) / install_folder.filename(), game,
                    IsSameName) ||
         BeginsWith(Resolve(install_folder), game, IsSameName);
}

}  // namespace veyra
