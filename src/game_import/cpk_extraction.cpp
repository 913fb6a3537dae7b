/*
 * Extracts a whole archive: lists it, makes the output folder, compares the claimed size with the
 * free space, then reads and writes the entries one by one. An archive that the listing refuses
 * leaves no trace, because the folder is made only afterwards. The first error ends the loop, and
 * the counts say how far it got.
 */
#include "game_import/cpk_extraction.h"

#include <orvane/core/file_replacement.h>

#include <algorithm>
#include <fstream>

#include "game_import/cpk_archive.h"
#include "game_import/cpk_path.h"
#include "game_import/installation.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;

// What went wrong, or an empty text.
std::u16string WriteEntry(const fs::path& output_folder, const std::u16string& entry_path,
                          const std::vector<uint8_t>& bytes, FilePlaces& places) {
  const std::optional<fs::path> place = places.Find(output_folder / ToHostPath(entry_path));
  if (!place) return u"Could not create a folder for " + entry_path;
  // Bytes go to a file with the suffix first and take the final name at Commit, so a failure
  // before that leaves an older file as it was.
  orvane::FileReplacement file(
      *place,
      {.temporary_suffix = ".extracting", .follow_link = false, .is_spelt_as_on_disk = true});
  if (!file.is_open()) return u"Could not create " + entry_path;
  file.Write({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  if (!file.Flush()) return u"Failed writing " + entry_path;
  if (!file.Commit()) return u"Could not finalize " + entry_path;
  return {};
}

// What lies in the folder already counts as free, since its files are replaced.
bool HasRoomFor(uint64_t size, const fs::path& folder) {
  std::error_code ignored;
  // On an error the library sets every number to its largest value, so a failed query counts as
  // enough room.
  const fs::space_info disk = fs::space(folder, ignored);
  if (disk.capacity == 0) return true;  // some network disks tell nothing
  // With 100 bytes available and 130 needed, the folder must already hold 30. The first comparison
  // keeps the subtraction from wrapping.
  return size <= disk.available || size - disk.available <= ListSource(folder).total_size;
}

}  // namespace

CpkExtractResult ExtractCpkArchive(const fs::path& archive_path, const fs::path& output_folder,
                                   const launcher::cpk::ProgressCallback& on_progress) {
  std::ifstream archive(archive_path, std::ios::binary);
  if (!archive) return {.error = u"Could not open the CPK archive"};
  const CpkListing listing = ListCpkEntries(archive);
  if (!listing.error.empty()) return {.error = listing.error};
  const std::optional<fs::path> folder = CreateFolders(output_folder);
  if (!folder) return {.error = u"Could not create the extraction folder"};

  launcher::cpk::Progress progress{.files_total = listing.entries.size()};
  for (const CpkEntry& entry : listing.entries) {
    // The sum stops at the largest number; two entries that claim 2^63 each would otherwise add up
    // to 0 and pass the space check.
    progress.bytes_total += std::min(entry.extracted_size, UINT64_MAX - progress.bytes_total);
  }
  if (!HasRoomFor(progress.bytes_total, *folder))
    return {.error = u"Not enough free space to extract the CPK archive"};
  FilePlaces places;
  std::u16string error;
  for (const CpkEntry& entry : listing.entries) {
    progress.current_file = entry.path;
    if (on_progress) on_progress(progress);
    const CpkContent content = ReadCpkEntry(archive, entry);
    error = content.error.empty() ? WriteEntry(*folder, entry.path, content.bytes, places)
                                  : content.error;
    if (!error.empty()) break;
    ++progress.files_done;
    // Counts what was really written, not the size that the table claims.
    progress.bytes_done += content.bytes.size();
    if (on_progress) on_progress(progress);
  }
  return {.ok = error.empty(),
          .files = progress.files_done,
          .bytes = progress.bytes_done,
          .error = error};
}

}  // namespace veyra
