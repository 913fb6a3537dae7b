/*
 * Does the work of an import on its own thread: copies the game's folder, extracts the archives
 * from the copy and has the place recorded. The steps run in this order and the first failure ends
 * them, with its reason left as the stage. Copying collects the archives that the second step
 * works through. The outcome is put into the flags at the end, and clearing `importing` then hands
 * the state back to the launcher's thread.
 */
#include <fmt/core.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/platform/string.h>

#include <vector>

#include "game_import/cpk_extraction.h"
#include "game_import/game_import.h"
#include "game_import/installation.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::string::ToUtf16Lossy;

constexpr uint64_t kMebibyte = 1 << 20;

std::u16string TextOf(const fs::path& path) {
  return ToUtf16Lossy(path.string());
}

bool IsArchive(const fs::path& path) {
  return orvane::string::EqualsCaseInsensitive(path.extension().string(), ".cpk");
}

// data/cpk/movie.cpk goes to extracted/data/cpk/movie.
fs::path ExtractionFolderOf(const fs::path& archive) {
  // The stem of "...cpk" is "..", which would lead to the folder above.
  const bool has_name = archive.stem() != "." && archive.stem() != "..";
  return "extracted" / archive.parent_path() / (has_name ? archive.stem() : archive.filename());
}

// For the entry "c", with one of two done, the text is "Extracting DATA/CPK/Movie.CPK" and below
// it "c (1/2)". Without a total the counts are left out.
std::u16string DescribeExtraction(const fs::path& archive,
                                  const launcher::cpk::Progress& progress) {
  std::u16string text = u"Extracting " + TextOf(archive);
  if (!progress.current_file.empty()) text += u'\n' + progress.current_file;
  if (progress.files_total != 0) {
    text += ToUtf16Lossy(fmt::format(" ({}/{})", progress.files_done, progress.files_total));
  }
  return text;
}

// A step that returns false has left the reason as the stage.
class Importer {
 public:
  explicit Importer(const ImportJob& job) : job_(job), state_(*job.state) {}

  bool Run() { return Copy() && ExtractArchives() && Record(); }

 private:
  bool Fail(std::u16string reason) {
    SetImportStage(state_, std::move(reason));
    return false;
  }
  bool FailCopying(const fs::path& path) { return Fail(u"Copy failed: " + TextOf(path)); }

  bool Copy() {
    // The source is listed whole before anything is created, so an unusable name or a circle of
    // links leaves no half copy.
    const SourceListing source = ListSource(job_.source_folder);
    if (source.failed_at) return FailCopying(*source.failed_at);
    const std::optional<fs::path> installation = CreateFolders(job_.install_folder);
    if (!installation) return Fail(u"Could not create the selected installation folder");
    // May be spelt otherwise than the job's path, after folders that exist already. All later
    // steps use this spelling, and it is the one recorded.
    installation_ = *installation;

    FilePlaces places;
    uint64_t copied = 0;
    // A folder comes before its content, and empty ones are created too.
    for (const SourceItem& item : source.items) {
      if (item.is_folder) {
        CreateFolders(installation_ / item.path);  // a failure shows at the first file in it
        continue;
      }
      SetImportStage(state_, u"Copying " + TextOf(item.path));
      if (!CopyGameFile(job_.source_folder / item.path, installation_ / item.path, places))
        return FailCopying(item.path);
      copied += item.size;
      // With 3 of 4 MiB copied this is 0.75. A source of nothing but empty files has a total of
      // zero and counts as done.
      state_.import_progress =
          source.total_size ? static_cast<float>(copied) / static_cast<float>(source.total_size)
                            : 1;
      if (IsArchive(item.path)) archives_.push_back(item.path);
    }
    return true;
  }

  bool ExtractArchives() {
    for (const fs::path& archive : archives_) {
      SetImportStage(state_, u"Reading CPK table: " + TextOf(archive));
      // The copy may have gone over an older file whose name differs in case, so the archive is
      // looked up as the disk spells it.
      const CpkExtractResult result =
          ExtractCpkArchive(orvane::filesystem::SpellAsOnDisk(installation_ / archive),
                            installation_ / ExtractionFolderOf(archive), [&](const auto& progress) {
                              SetImportStage(state_, DescribeExtraction(archive, progress));
                            });
      if (!result.ok)
        return Fail(u"CPK extraction failed: " + TextOf(archive) + u'\n' + result.error);
      extracted_files_ += result.files;
      extracted_bytes_ += result.bytes;
    }
    return true;
  }

  bool Record() {
    // Comes last, so that the path of an unfinished installation is not kept for the next starts.
    if (!job_.record(installation_)) {
      return Fail(u"Files extracted, but the installation path could not be saved");
    }
    state_.import_progress = 1;
    SetImportStage(state_,
                   ToUtf16Lossy(fmt::format("Game import completed: {} files extracted ({} MiB)",
                                            extracted_files_, extracted_bytes_ / kMebibyte)));
    return true;
  }

  // The job must outlive the importer, which RunGameImport sees to.
  const ImportJob& job_;
  ImportState& state_;
  fs::path installation_;
  std::vector<fs::path> archives_;  // relative to it
  uint64_t extracted_files_ = 0;
  uint64_t extracted_bytes_ = 0;
};

}  // namespace

void SetImportStage(ImportState& state, std::u16string stage) {
  const std::lock_guard lock(state.import_mutex);
  state.import_stage = std::move(stage);
}

void RunGameImport(const ImportJob& job) {
  ImportState& state = *job.state;
  bool is_complete = false;
  try {
    is_complete = Importer(job).Run();
  } catch (const std::bad_alloc&) {
    // Entries are read and decompressed whole.
    SetImportStage(state, u"Not enough memory to import the game");
  }
  // Both outcomes are stored before `importing` is cleared. The other way round, the launcher
  // could find no worker and no outcome, and report nothing.
  state.import_failed = !is_complete;
  if (is_complete) state.import_completed = true;
  state.importing = false;
}

std::thread LaunchImportThread(ImportJob job) {
  // The thread keeps the job in its own storage, so the reference stays valid while it runs. The
  // state is only pointed to, and its owner has to join the thread before it goes.
  return std::thread(RunGameImport, std::move(job));
}

}  // namespace veyra
