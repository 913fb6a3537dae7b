/*
 * Runs whole extractions against real temporary folders and compares the resulting file trees.
 * Random archives must come back equal; cut, overlapping, oversized and randomly damaged ones must
 * fail with the right message and leave nothing outside the output folder. A replaced statvfs lets
 * a test choose the size of the disk through told_space, which has to be reset afterwards, since
 * it holds for the whole process.
 */
#include "game_import/cpk_extraction.h"

#include <gtest/gtest.h>
#include <sys/statvfs.h>

#include <optional>
#include <random>
#include <sstream>

#include "game_import/cpk_archive.h"
#include "game_import/cpk_path.h"
#include "game_import/testing/file_tree.h"
#include "testing/hardships.h"
#include "testing/long_tests.h"

namespace {

// What every disk says of its size and its free space, as long as there is one.
std::optional<uint64_t> told_space;

}  // namespace

// Takes the place of the C library's function of that name, so that the free space asked for by
// the tested code can be made up. It must be visible to other libraries for their calls to arrive
// here.
extern "C" [[gnu::visibility("default")]] int statvfs(const char* path,
                                                      struct statvfs* space) noexcept {
  // The 64-bit variant still gives the real answer; calling statvfs would only call this function
  // again.
  const int result = statvfs64(path, reinterpret_cast<struct statvfs64*>(space));
  // The fields count blocks, hence the division. A told space of 0 also makes the capacity 0.
  if (told_space)
    space->f_blocks = space->f_bfree = space->f_bavail = *told_space / space->f_frsize;
  return result;
}

namespace veyra {
namespace {

namespace fs = std::filesystem;
using namespace orvane::cpk_builder;
using namespace orvane::testing;
using namespace std::literals;

// Noise, and repeats from near and far.
Bytes RandomContent(std::mt19937& random, size_t largest) {
  const size_t size = 1 + random() % largest;
  Bytes bytes;
  while (bytes.size() < size) {
    bytes.push_back(static_cast<uint8_t>(random()));
    // Seven of eight bytes are followed by more noise, and one by a repeat.
    if (random() % 8) continue;
    // Never more than what is already there. A distance shorter than the repeat makes it copy its
    // own output, as 1 gives a run of one byte.
    const size_t distance = 1 + random() % bytes.size();
    // The bound is a power of two from 1 to 1024, which makes short repeats more frequent than
    // long ones. A last repeat may carry the content up to 1023 bytes past the chosen size.
    for (size_t left = random() % (1 << random() % 11); left; --left)
      bytes.push_back(bytes[bytes.size() - distance]);
  }
  return bytes;
}

Archive RandomArchive(std::mt19937& random, size_t largest_file) {
  const auto maybe = [&] { return random() % 2 == 0; };
  Archive archive{.offset_base = OffsetBase(random() % 3),
                  .masked = maybe(),
                  .big_endian_lengths = maybe(),
                  .fold_columns = maybe()};
  // The falling number keeps the names within an archive distinct, so no file replaces another of
  // the same archive.
  for (size_t left = 1 + random() % 4; left; --left) {
    archive.files.push_back({maybe() ? "ui/ä" : "", "file" + std::to_string(left),
                             RandomContent(random, largest_file), maybe()});
  }
  return archive;
}

// The output lies three folders deep in a folder that starts empty, so a file that climbs out by a
// few levels still shows up in a listing of around_.
class CpkExtraction : public testing::Test {
 protected:
  CpkExtractResult Extract(const std::string& archive,
                           const launcher::cpk::ProgressCallback& on_progress = {}) {
    WriteText(input_ / "a.cpk", archive);
    return ExtractCpkArchive(input_ / "a.cpk", output_, on_progress);
  }

  const TempFolder input_;
  const TempFolder around_;
  const fs::path output_ = around_ / "x/y/out";
};

TEST_F(CpkExtraction, RandomArchivesComeBackEqual) {
  std::mt19937 random(1);
  FileTree expected;  // each archive goes over the files of those before
  // The output is not cleared between rounds, so equal names must be replaced and the other files
  // must stay.
  for (int round = Rounds(30, 500); round; --round) {
    const Archive archive = RandomArchive(random, 40'000);
    uint64_t bytes = 0;
    for (const File& file : archive.files) {
      expected[fs::path(file.folder) / file.name] = TextOf(file.content);
      bytes += file.content.size();
    }
    const CpkExtractResult result = Extract(TextOf(BuildCpk(archive)));
    ASSERT_TRUE(result.ok && result.files == archive.files.size() && result.bytes == bytes);
    ASSERT_TRUE(ReadTree(output_) == expected) << round;
  }
}

// "CRILAYL" is one byte short of the magic and is written as it is. "CRILAYLA" has the magic but
// nothing to decompress, so it fails after its first call, and "e" is never announced. The total
// of 16 is 7 + 8 + 1.
TEST_F(CpkExtraction, TellsOfEachEntryTwiceAndEndsAtADamagedOne) {
  std::vector<std::tuple<std::u16string, int, int>> calls;
  const CpkExtractResult result = Extract(
      Pack({{"a/b", "CRILAYL"}, {"c/d", "CRILAYLA"}, {"e", "1"}}), [&](const auto& progress) {
        EXPECT_TRUE(progress.files_total == 3 && progress.bytes_total == 16);
        calls.emplace_back(progress.current_file, progress.files_done, progress.bytes_done);
      });
  EXPECT_EQ(calls, (decltype(calls){{u"a\\b", 0, 0}, {u"a\\b", 1, 7}, {u"c\\d", 1, 7}}));
  EXPECT_TRUE(!result.ok && result.files == 1 && result.bytes == 7);
  EXPECT_EQ(result.error, u"CRILAYLA decompression failed for c\\d");
}

TEST_F(CpkExtraction, AnArchiveThatIsCutOffIsRefusedWhole) {
  for (const OffsetBase base : {OffsetBase::kContent, OffsetBase::kToc, OffsetBase::kStart}) {
    Archive archive{.offset_base = base};
    // 100 files of 160 bytes make 16,000 bytes of content, enough for several cuts that leave both
    // tables whole.
    for (int i = 0; i < 100; ++i) archive.files.push_back({"", std::to_string(i), Bytes(160, i)});
    std::string bytes = TextOf(BuildCpk(archive));
    EXPECT_EQ(Extract(bytes).files, 100u);
    // The good extraction made the folder; it has to go for the check below to show that a refused
    // archive makes none.
    fs::remove_all(output_);
    while (bytes.size() > 8192) {
      bytes.resize(bytes.size() - 1000);
      const CpkExtractResult result = Extract(bytes);
      EXPECT_EQ(result.error, u"The CPK archive is cut off") << bytes.size();
      EXPECT_FALSE(fs::exists(output_)) << bytes.size();
    }
  }
}

// So that a small archive does not fill the disk.
TEST_F(CpkExtraction, FilesDoNotOverlapAndHaveRoomOnTheDisk) {
  Bytes content(100, 'x');
  // The content is captured by reference, so the change to it further down reaches the last
  // archive. Size and claimed size are the same for both files.
  const auto extract = [&](const Value& offset, uint64_t size, uint64_t extracted_size) {
    fs::remove_all(output_);
    return Extract(TextOf(BuildCpk(
                       {"",
                        2,
                        {{"FileName", Type::kText, Storage::kPerRow, {"a", "b"}},
                         {"FileOffset", Type::kU64, Storage::kPerRow, {uint64_t{0}, offset}},
                         {"FileSize", Type::kU64, Storage::kConstant, {size}},
                         {"ExtractSize", Type::kU64, Storage::kConstant, {extracted_size}}}},
                       content)))
        .error;
  };
  const std::u16string no_room = u"Not enough free space to extract the CPK archive";
  // One ends at 50 where the other begins, which is no overlap; an offset of 49 is.
  EXPECT_EQ(extract(uint64_t{50}, 50, 50), u"");
  EXPECT_EQ(extract(uint64_t{0}, 100, 100), u"") << "equal files are stored once";
  EXPECT_EQ(ReadTree(output_), (FileTree{{"a", TextOf(content)}, {"b", TextOf(content)}}));
  EXPECT_EQ(extract(uint64_t{49}, 50, 50), u"Files in the CPK archive overlap");

  told_space = 0;
  EXPECT_EQ(extract(uint64_t{50}, 50, 50), u"") << "some disks tell nothing";
  // 3 GiB, below what each of the following archives needs.
  told_space = 3ull << 30;
  EXPECT_EQ(extract(uint64_t{50}, 50, 1ull << 60), no_room);
  // Twice 2^63 would wrap to 0 and seem to fit.
  EXPECT_EQ(extract(uint64_t{50}, 50, 1ull << 63), no_room);
  // The four bytes after the magic read as 0x7FFFFF00, just under 2 GiB. Either file alone would
  // fit on the disk, but both share these bytes and count twice, although the table claims one
  // byte each.
  std::ranges::copy("CRILAYLA\0\xFF\xFF\x7F"sv, content.begin());  // 2 GiB
  EXPECT_EQ(extract(uint64_t{0}, 100, 1), no_room) << "whatever the table says";
  told_space.reset();
  EXPECT_EQ(ReadTree(around_.path()), FileTree());
}

// The first file tells what offsets count from, wanted or not.
TEST_F(CpkExtraction, FilesAfterOneThatIsLeftOutKeepTheirContent) {
  for (const OffsetBase base : {OffsetBase::kContent, OffsetBase::kToc, OffsetBase::kStart}) {
    // If "a" were ignored, the offset of "b" would pass for the start of the content, and "b"
    // would receive bytes of "a".
    const Archive archive{
        .files = {{"..", "a", Bytes(100, 'a')}, {"", "b", {'b'}}, {"..", "c", Bytes(8192, 'c')}},
        .offset_base = base};
    EXPECT_TRUE(Extract(TextOf(BuildCpk(archive))).ok);
    EXPECT_EQ(ReadTree(output_), (FileTree{{"b", "b"}}));
    fs::remove_all(output_);
  }
}

TEST_F(CpkExtraction, NothingAppearsOutsideAndNoLinkIsFollowed) {
  WriteTree(around_.path(), {{"victim", "mine"}});
  fs::create_directories(output_);
  fs::create_symlink(around_ / "victim", output_ / "link");
  // A link under the temporary name as well: writing through either of them would change the
  // victim.
  fs::create_symlink(around_ / "victim", output_ / "link.extracting");
  FileTree files = {{"link", "1"}, {"Dir/a", "2"}, {"dir\\b", "3"}};
  // Rows that climb out, name a drive or are rooted are left out without an error, so only the
  // three good files are counted.
  for (const char* name : {"..\\..\\x", "a/../../x", "C:\\x", "\\\\h\\x", "/x"})
    files[name] = "bad";
  files[around_ / "absolute"] = "bad";
  EXPECT_EQ(Extract(Pack(files)).files, 3u);
  // "dir" goes into the "Dir" made before it, and the links are replaced by plain files.
  EXPECT_EQ(ReadTree(around_.path()), (FileTree{{"victim", "mine"},
                                                {"x/y/out/link", "1"},
                                                {"x/y/out/Dir/a", "2"},
                                                {"x/y/out/Dir/b", "3"}}));
}

// An exact spelling wins, as "both" does beside "BOTH". Otherwise the spelling on disk stays:
// "oLD" goes into "Old", and "new" over the "NEW" written just before.
TEST_F(CpkExtraction, ANameInAnotherCaseIsTheSameFile) {
  WriteTree(output_, {{"Old", "old"}, {"both", "old"}, {"BOTH", "old"}});
  EXPECT_TRUE(Extract(Pack({{"NEW", "1"}, {"both", "2"}, {"new", "3"}, {"oLD", "4"}})).ok);
  EXPECT_EQ(ReadTree(output_),
            (FileTree{{"BOTH", "old"}, {"NEW", "3"}, {"Old", "4"}, {"both", "2"}}));
}

TEST_F(CpkExtraction, SaysWhichStepFailedAndLeavesNoPartOfAFile) {
  // Each obstacle is a file that is written beforehand, together with its parent folders. A file
  // blocks where a folder is needed, and a folder blocks the temporary or the final name. The last
  // case is an ordinary older file that has to survive a failed write.
  const struct {
    const char* obstacle;
    std::u16string error;
  } cases[] = {
      {"x/y/out", u"Could not create the extraction folder"},
      {"x/y/out/a", u"Could not create a folder for a\\b"},
      {"x/y/out/a/b.extracting/c", u"Could not create a\\b"},
      {"x/y/out/a/b/c", u"Could not finalize a\\b"},
      {"x/y/out/a/b", u"Failed writing a\\b"},
  };
  WriteText(input_ / "a.cpk", Pack({{"a/b", "some content"}}));
  for (const auto& row : cases) {
    SCOPED_TRACE(row.obstacle);
    const FileTree before = {{row.obstacle, "old"}};
    WriteTree(around_.path(), before);
    std::optional<FullDisk> disk;
    if (row.error.starts_with(u"Failed writing")) disk.emplace(5);
    const CpkExtractResult result = ExtractCpkArchive(input_ / "a.cpk", output_);
    // Ended before the tree is compared and before the next case writes its obstacle.
    disk.reset();
    EXPECT_EQ(result.error, row.error);
    EXPECT_EQ(ReadTree(around_.path()), before);
    fs::remove_all(around_ / "x");
  }
  EXPECT_EQ(ExtractCpkArchive(input_ / "none", output_).error, u"Could not open the CPK archive");
}

// Does one to four random damages. Twelve of sixteen times it changes a single byte, by one bit or
// at random; the other cases cut, overwrite with extreme values, or plant a climb to the parent
// folder.
void Mutate(std::string& bytes, std::mt19937& random) {
  for (int left = 1 + random() % 4; left; --left) {
    // The two tables and the content each begin a sector.
    const size_t at = (random() % 3 * 2048 + random() % (random() % 4 ? 260 : 2048)) % bytes.size();
    switch (random() % 16) {
      case 0:
        // Keeps at least one byte, so that the remainder by the size stays defined in the next
        // turn.
        bytes.resize(at + 1);
        break;
      case 1:
        // Close to the end fewer than four bytes are replaced by four, and the archive grows a
        // little.
        bytes.replace(at, 4, 4, '\xFF');
        break;
      case 2:
        bytes.replace(at, 4, 4, '\0');
        break;
      case 3:
        bytes.replace(at, 3, random() % 2 ? "..\\" : "../");
        break;
      default:
        bytes[at] ^= static_cast<char>(random() % 2 ? 1 << random() % 8 : random());
    }
  }
}

TEST_F(CpkExtraction, DamagedArchivesFailInAnOrderlyWay) {
  std::mt19937 random(2);
  std::string original;
  std::map<std::u16string, int> outcomes;
  for (int round = 0; round < Rounds(10'000, 1'000'000); ++round) {
    // One archive serves a hundred rounds, each of which damages a fresh copy.
    if (round % 100 == 0) original = TextOf(BuildCpk(RandomArchive(random, 1000)));
    std::string damaged = original;
    Mutate(damaged, random);
    std::istringstream stream(damaged);
    const CpkListing listing = ListCpkEntries(stream);
    // A listing has either entries or an error, never both and never neither.
    ASSERT_NE(listing.entries.empty(), listing.error.empty());
    ++outcomes[listing.error];
    for (const CpkEntry& entry : listing.entries) {
      // Joined and normalised, each path must still lie below the output folder.
      ASSERT_TRUE((output_ / ToHostPath(entry.path))
                      .lexically_normal()
                      .string()
                      .starts_with(output_.string() + '/'));
      const CpkContent content = ReadCpkEntry(stream, entry);
      // The path at the end is cut off, so that messages of one kind are counted together.
      if (!content.error.empty())
        ++outcomes[content.error.substr(0, content.error.size() - entry.path.size())];
    }
    if (round % 500 == 0) Extract(damaged);  // the disk is too slow for all
  }
  // Success, the listing's nine failures, and a failed decompression.
  EXPECT_EQ(outcomes.size(), 11u) << testing::PrintToString(outcomes);
  for (const auto& [name, content] : ReadTree(around_.path()))
    EXPECT_TRUE(name.starts_with("x/y/out/"));
}

}  // namespace
}  // namespace veyra
