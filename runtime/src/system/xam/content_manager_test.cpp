/*
 * Tests the content manager against real folders and the file system of a running title. The
 * fixture's helpers build records and store packages, and the tests then look at the disk, at
 * guest paths and at result codes. Several tests damage headers, copy folders or plant links
 * behind the manager's back, because what lies on disk need not agree with what the manager wrote.
 * The plain numbers expected are its errors: 2 for not found, 5 for access denied and 183 for
 * already exists.
 */
#include <gmock/gmock.h>
#include <orvane/filesystem/file.h>
#include <orvane/system/xfile.h>

#include <mutex>
#include <random>
#include <shared_mutex>
#include <thread>

#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/running_title.h"

namespace orvane::system::xam {
namespace {

using testing::ReadText;
using testing::WriteText;

// The members are initialized in order: title_ has to come first, since content_ and folder_ are
// taken from it.
class ContentManagerTest : public ::testing::Test {
 protected:
  static constexpr uint64_t kXuid = 0xAB;

  // By default the record leaves both title and owner open, as the running title and xuid 0, so
  // the manager has to fill them in. A name of 42 bytes fills file_name with no terminator.
  static XCONTENT_OWNED_DATA Record(std::string_view name, uint32_t type = kSavedGameContent,
                                    uint64_t owner = 0) {
    XCONTENT_OWNED_DATA record{};
    record.device_id = 1;
    record.content_type = type;
    name.copy(record.file_name, sizeof record.file_name);
    record.xuid = owner;
    record.title_id = kRunningTitle;
    return record;
  }
  // Closed again.
  void Save(XCONTENT_OWNED_DATA record) {
    ASSERT_EQ(content_.CreateContent("new", kXuid, record), 0u);
    // Writes the real ids into its argument; as Save takes a copy, the test's own record keeps the
    // placeholders.
    ASSERT_EQ(content_.WriteContentHeader(kXuid, record), 0u);
    ASSERT_EQ(content_.CloseContent("new"), 0u);
  }
  // Works for files below a root as well as for the root itself.
  bool IsMounted(std::string_view root) { return title_.file_system().ResolvePath(root); }

  testing::RunningTitle title_;
  ContentManager& content_ = *title_.state().content_manager();
  const std::filesystem::path folder_ = title_.user_data() / "00000000000000AB/4F560001";
};

TEST_F(ContentManagerTest, PutsPackagesWhereTheirOwnersLookForThem) {
  // The longest name that a record can hold, with no room for a terminator.
  const std::string full_name(42, 'n');
  const struct {
    XCONTENT_OWNED_DATA record;
    const char* owner_folder;
    uint64_t stored_xuid;
  } kCases[] = {
      {Record(full_name), "00000000000000AB", 0},
      {Record("a", 3, kCallersXuid), "00000000000000AB", kXuid},
      {Record("a", 4, 0xCD), "00000000000000CD", 0xCD},
      {Record("a", kSharedContent, 0xCD), "0000000000000000", 0xCD},
  };
  // Each case has its own content type, so each listing must find exactly one package even though
  // the name "a" recurs.
  for (const auto& [record, owner_folder, stored_xuid] : kCases) {
    SCOPED_TRACE(record.content_type.get());
    Save(record);
    const auto title = title_.user_data() / owner_folder / "4F560001";
    // Seven zeros and one digit make the eight digits of a folder name; this holds only for types
    // below 10.
    const std::string type = "0000000" + std::to_string(record.content_type.get());
    const std::string name(record.file_name_text());
    EXPECT_TRUE(is_directory(title / type / name));
    EXPECT_EQ(file_size(title / "Headers" / type / (name + ".header")), 328u);
    const auto listed = content_.ListContent(std::stoul(owner_folder, 0, 16), record.content_type);
    ASSERT_EQ(listed.size(), 1u);
    // Shows which xuids are rewritten: 0 stays 0, kCallersXuid becomes 0xAB, and shared content
    // keeps 0xCD though it lies under owner 0.
    EXPECT_EQ(listed[0].xuid, stored_xuid);
    EXPECT_EQ(listed[0].title_id, title_.kTitleId);
  }
}

TEST_F(ContentManagerTest, ListsEveryPackageByItsFolderWhateverItsHeader) {
  const std::filesystem::path saves = folder_ / "00000001", headers = folder_ / "Headers/00000001";
  for (const char* name : {"whole", "short", "zeros", "none"}) {
    Save(Record(name));
    WriteText(saves / name / "score", name);
  }
  // One byte less than a record's 328, so reading it fails on length. The header of zeros below
  // has the right length and fails on its content type.
  resize_file(headers / "short.header", 327);
  WriteText(headers / "zeros.header", std::string(328, '\0'));
  remove(headers / "none.header");
  // Copies the folder with its files. The copied header still says "whole", so the listing has to
  // take the name from the folder.
  copy(saves / "whole", saves / "copy");
  copy(headers / "whole.header", headers / "copy.header");
  create_directory(saves / std::string(43, 'n'));  // no game could name it

  std::vector<std::string> names;
  for (const XCONTENT_OWNED_DATA& record : content_.ListContent(kXuid, kSavedGameContent)) {
    names.emplace_back(record.file_name_text());
    EXPECT_EQ(record.device_id, 1u);
    EXPECT_EQ(record.content_type, kSavedGameContent);
    EXPECT_EQ(record.title_id, title_.kTitleId);
    // Without a header, the display name can come only from the folder.
    EXPECT_TRUE(names.back() != "none" || record.display_name_text() == u"none");
    // Deletes all but "whole" by their listed records. If the record of "copy" still said "whole",
    // this would delete the wrong package, and the checks after the loop would notice.
    EXPECT_TRUE(names.back() == "whole" || content_.DeleteContent(kXuid, record) == 0u);
  }
  EXPECT_THAT(names, ::testing::UnorderedElementsAre("whole", "short", "zeros", "none", "copy"));
  EXPECT_EQ(ReadText(saves / "whole/score"), "whole");
  EXPECT_EQ(content_.ListContent(kXuid, kSavedGameContent).size(), 1u);
}

TEST_F(ContentManagerTest, APackageThatWasGivenToAnotherOwnerIsTheirs) {
  // Save turns kCallersXuid into 0xAB in the stored header, so the copy under 0xCD names the wrong
  // owner.
  Save(Record("a", kSavedGameContent, kCallersXuid));
  create_directories(title_.user_data() / "00000000000000CD");
  copy(folder_, title_.user_data() / "00000000000000CD/4F560001",
       std::filesystem::copy_options::recursive);
  // Unless the listing corrected the owner, this record would lead to 0xAB's folder and be left
  // out, or its deletion would hit the package of 0xAB.
  const auto listed = content_.ListContent(0xCD, kSavedGameContent);
  ASSERT_EQ(listed.size(), 1u);
  EXPECT_EQ(content_.DeleteContent(0xCD, listed[0]), 0u);
  EXPECT_TRUE(content_.ContentExists(kXuid, Record("a")));
}

TEST_F(ContentManagerTest, OpensClosesAndDeletesWhateverTheCase) {
  Save(Record("Save1"));
  auto shouted = Record("SAVE1");
  EXPECT_EQ(content_.CreateContent("s", kXuid, shouted), 183u);
  EXPECT_EQ(content_.WriteContentHeader(kXuid, shouted), 0u);
  // Writing under the other spelling must replace the existing header, not put a second one beside
  // it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_ / "Headers/00000001"), {}),
            1);
  EXPECT_EQ(content_.OpenContent("s", kXuid, Record("other")), 2u);
  EXPECT_EQ(content_.OpenContent("s", kXuid, Record("Save1")), 0u);
  // Neither the case of the root name nor the caller's xuid matters when the package is already
  // open there.
  EXPECT_EQ(content_.OpenContent("S", 5, Record("Save1")), 0u);
  EXPECT_EQ(content_.OpenContent("s", kXuid, Record("other")), 183u);
  EXPECT_EQ(content_.CreateContent("s", kXuid, Record("other")), 183u);
  EXPECT_EQ(content_.DeleteContent(kXuid, shouted), 5u);  // which has the real title id by now

  filesystem::File* file = nullptr;
  filesystem::FileAction action;
  ASSERT_EQ(title_.file_system().OpenFile(nullptr, "s:\\x", filesystem::FileDisposition::kCreate,
                                          0x40000000, false, true, &file, &action),
            X_STATUS_SUCCESS);
  // The handle stays open on purpose: CloseContent must release it, as the lookups before and
  // after show.
  const X_HANDLE handle = make_object<XFile>(&title_.state(), file)->handle();
  EXPECT_TRUE(exists(folder_ / "00000001/Save1/x"));
  EXPECT_TRUE(title_.state().object_table()->LookupObject(handle));
  EXPECT_EQ(content_.CloseContent("S"), 0u);
  EXPECT_FALSE(title_.state().object_table()->LookupObject(handle));
  EXPECT_FALSE(IsMounted("s:\\"));
  EXPECT_EQ(content_.CloseContent("s"), 2u);

  EXPECT_EQ(content_.DeleteContent(kXuid, shouted), 0u);
  // The first deletion took both folder and header, so now there is neither to find.
  EXPECT_EQ(content_.DeleteContent(kXuid, shouted), 2u);
}

TEST_F(ContentManagerTest, GivesABorrowedRootNameBack) {
  // The root name "game" already leads to the running title's files. The package hides them while
  // it is open, and closing it must bring them back.
  ASSERT_EQ(content_.CreateContent("game", kXuid, Record("a")), 0u);
  EXPECT_FALSE(IsMounted("game:\\default.xex"));
  content_.CloseContent("game");
  EXPECT_TRUE(IsMounted("game:\\default.xex"));
}

TEST_F(ContentManagerTest, ReportsWhatItCouldNotDo) {
  std::vector<uint8_t> thumbnail = {1, 2, 3};
  auto record = Record("a");
  EXPECT_EQ(content_.GetContentThumbnail(kXuid, record, thumbnail), 2u);
  // No package exists yet; storing the thumbnail creates its folder.
  EXPECT_EQ(content_.SetContentThumbnail(kXuid, record, thumbnail), 0u);
  // A folder in the place of the temporary file makes the replacement fail. The bytes stored
  // before must survive that.
  create_directory(folder_ / "00000001/a/__thumbnail.png.tmp");
  EXPECT_EQ(content_.SetContentThumbnail(kXuid, record, {}), 2u);
  thumbnail.clear();
  EXPECT_EQ(content_.GetContentThumbnail(kXuid, record, thumbnail), 0u);
  EXPECT_EQ(thumbnail, (std::vector<uint8_t>{1, 2, 3}));

  // A plain file called Headers keeps the header folder from being made.
  WriteText(folder_ / "Headers", "");
  EXPECT_EQ(content_.WriteContentHeader(kXuid, record), 5u);
  // This path exists but is no folder, so the open gets past the existence check and fails at
  // mounting.
  WriteText(folder_ / "00000001/file", "");
  EXPECT_EQ(content_.OpenContent("s", kXuid, Record("file")), 2u);
  // The package's name is fine but its root name cannot be mounted. The folder made for it must be
  // gone again afterwards.
  EXPECT_EQ(content_.CreateContent("\xFF", kXuid, Record("b")), 5u);
  EXPECT_FALSE(content_.ContentExists(kXuid, Record("b")));
}

TEST_F(ContentManagerTest, TouchesNothingForANameThatLeadsElsewhere) {
  Save(Record("kept"));
  std::vector<uint8_t> bytes;
  // None of these is valid as a single folder name, so each must be refused before the disk is
  // touched. Creating a package and writing a header report 5 for that, the other calls 2.
  for (const char* name : {"", ".", "..", "../..", "..\\00000001", "/tmp", "kept/", "\xFF", " "}) {
    SCOPED_TRACE(name);
    auto record = Record(name);
    EXPECT_FALSE(content_.ContentExists(kXuid, record));
    EXPECT_EQ(content_.CreateContent("s", kXuid, record), 5u);
    EXPECT_EQ(content_.WriteContentHeader(kXuid, record), 5u);
    EXPECT_EQ(content_.OpenContent("s", kXuid, record), 2u);
    EXPECT_EQ(content_.SetContentThumbnail(kXuid, record, bytes), 2u);
    EXPECT_EQ(content_.GetContentThumbnail(kXuid, record, bytes), 2u);
    EXPECT_EQ(content_.DeleteContent(kXuid, record), 2u);
  }
  EXPECT_EQ(content_.ListContent(kXuid, kSavedGameContent).size(), 1u);
}

TEST_F(ContentManagerTest, StaysInsideItsRootWhateverAHeaderSays) {
  // Lies beside the root, where names that climb with "../" could reach it.
  const auto marker = title_.user_data().parent_path() / "marker";
  WriteText(marker, "untouched");
  Save(Record("a"));
  const auto header = folder_ / "Headers/00000001/a.header";
  const std::string whole = ReadText(header);
  constexpr std::string_view kPieces[] = {"../", "../../../../", "marker", "\\", "\xC3", ".", "b"};
  // The fixed seed gives the same sequence on each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int round = testing::Rounds(200, 20'000); round != 0; --round) {
    std::string name;
    // Joins none to three pieces. The longest piece has 12 characters, so a name has at most 36
    // and, with its terminator, fits into the 42 bytes of file_name.
    for (int i = round % 4; i != 0; --i) name += kPieces[random() % std::size(kPieces)];
    // The file name starts at byte 264 of the record. As many bytes are replaced as are put in, so
    // the header keeps its length and is still read.
    std::string damaged = std::string(whole).replace(264, name.size() + 1, name + '\0');
    if (round % 3 == 0) damaged[random() % damaged.size()] = char(random());
    // The round before may have deleted the package, and listing goes by folders, so without one
    // the damaged header would never be read.
    create_directories(folder_ / "00000001/a");
    WriteText(header, damaged);
    for (const auto& record : content_.ListContent(kXuid, kSavedGameContent)) {
      content_.OpenContent("s", kXuid, record);
      content_.CloseContent("s");
      content_.DeleteContent(kXuid, record);
    }
  }
  EXPECT_EQ(ReadText(marker), "untouched");
}

TEST_F(ContentManagerTest, ChangesNothingToWhichALinkInItsRootLeads) {
  const std::filesystem::path elsewhere = title_.user_data().parent_path() / "elsewhere";
  create_directories(elsewhere / "folder");
  WriteText(elsewhere / "file", "untouched");
  Save(Record("a"));
  const std::filesystem::path save = folder_ / "00000001/a";
  create_symlink(elsewhere / "file", save / "file");
  // Leads to a file that does not exist, so writing through it would create one outside.
  create_symlink(elsewhere / "new", save / "new");
  create_symlink(elsewhere / "folder", save / "folder");
  create_symlink(elsewhere / "file", save / "__thumbnail.png");
  // Here the package folder itself is the link; the others lie inside a package or in place of its
  // header.
  create_symlink(elsewhere / "folder", folder_ / "00000001/b");
  remove(folder_ / "Headers/00000001/a.header");
  create_symlink(elsewhere / "file", folder_ / "Headers/00000001/a.header");
  WriteText(save / "own", "");
  // Leads to a file in the same package. Links that stay within the root must go on working.
  create_symlink("own", save / "inner");

  ASSERT_EQ(content_.OpenContent("s", kXuid, Record("a")), 0u);
  const auto open = [&](const std::string& path, filesystem::FileDisposition disposition) {
    filesystem::File* file = nullptr;
    filesystem::FileAction action;
    const X_STATUS status = title_.file_system().OpenFile(nullptr, "s:\\" + path, disposition,
                                                          0x40000000, false, true, &file, &action);
    if (file) file->Destroy();
    return status;
  };
  // Each path must be refused both for opening and for overwriting, since overwriting could change
  // or create the target.
  for (const char* path : {"file", "new", "folder\\x", "folder"}) {
    SCOPED_TRACE(path);
    EXPECT_FALSE(IsMounted(std::string("s:\\") + path));
    EXPECT_NE(open(path, filesystem::FileDisposition::kOpen), X_STATUS_SUCCESS);
    EXPECT_NE(open(path, filesystem::FileDisposition::kOverwriteIf), X_STATUS_SUCCESS);
  }
  EXPECT_EQ(open("inner", filesystem::FileDisposition::kOpen), X_STATUS_SUCCESS);
  content_.CloseContent("s");

  auto record = Record("a");
  EXPECT_NE(content_.SetContentThumbnail(kXuid, record, std::vector<uint8_t>{1}), 0u);
  EXPECT_NE(content_.WriteContentHeader(kXuid, record), 0u);
  EXPECT_FALSE(content_.ContentExists(kXuid, Record("b")));
  EXPECT_NE(content_.CreateContent("s", kXuid, Record("b")), 0u);
  // Only "a" remains: "b" leads out, while "a" is listed by its folder although its header cannot
  // be used.
  EXPECT_EQ(content_.ListContent(kXuid, kSavedGameContent).size(), 1u);
  EXPECT_EQ(ReadText(elsewhere / "file"), "untouched");
  EXPECT_TRUE(is_empty(elsewhere / "folder"));
  EXPECT_FALSE(exists(elsewhere / "new"));
}

TEST_F(ContentManagerTest, ThePlayerIsToldOnceOfALinkThatHidesSaves) {
  Save(Record("a"));
  const std::filesystem::path owner = folder_.parent_path();
  const std::filesystem::path disk = title_.user_data().parent_path() / "disk";
  rename(owner, disk);
  // The link leads first to a real folder and then to nothing; the player must be told either way.
  for (const bool is_disk_there : {true, false}) {
    SCOPED_TRACE(is_disk_there);
    create_symlink(is_disk_there ? disk : "/nowhere", owner);
    // The links already told are remembered by each manager, so every case needs a new one.
    ContentManager content(&title_.state(), title_.user_data());
    const testing::CapturedLog log(log::core_category());
    ::testing::internal::CaptureStderr();
    // Four lookups meet the same link, yet one message is expected. It names the owner's folder,
    // which is the link, not the deeper path that was asked for.
    for (int times = 0; times < 2; ++times) {
      EXPECT_TRUE(content.ListContent(kXuid, kSavedGameContent).empty());
      EXPECT_FALSE(content.ContentExists(kXuid, Record("a")));
    }
    const std::string told = ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(told, ::testing::StartsWith(owner.string() + " is a link"));
    EXPECT_THAT(log.lines(), ::testing::ElementsAre("warning: " + told.substr(0, told.size() - 1)));
    remove(owner);
  }
}

TEST_F(ContentManagerTest, ItsRootMayBeALink) {
  const std::filesystem::path disk = title_.user_data().parent_path() / "disk";
  create_directory(disk);
  // Whether a path leads out is judged from where the root itself leads, so a link as the root
  // hides nothing.
  create_symlink(disk, title_.user_data());
  Save(Record("a"));
  EXPECT_TRUE(is_directory(disk / "00000000000000AB/4F560001/00000001/a"));
  EXPECT_EQ(content_.ListContent(kXuid, kSavedGameContent).size(), 1u);
}

// Openers race with each other; a closer waits only for those who still use what they were given.
TEST_F(ContentManagerTest, NeverLosesALinkThatItReportedOpen) {
  Save(Record("a"));
  // Openers share this lock, so that they race in OpenContent. Closing takes it alone, so no root
  // can vanish between an open and its check.
  std::shared_mutex in_use;
  // Declared after the mutex, so the threads are joined before it is destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int round = testing::Rounds(100, 5000); round != 0; --round) {
        {
          const std::shared_lock lock(in_use);
          ASSERT_EQ(content_.OpenContent("s", kXuid, Record("a")), 0u);
          ASSERT_TRUE(IsMounted("s:\\"));
        }
        // The shared lock must have ended by now, or the thread would wait for itself. Another
        // thread may have closed the root already, so the result is not checked.
        const std::lock_guard lock(in_use);
        content_.CloseContent("s");
      }
    });
  }
}

}  // namespace
}  // namespace orvane::system::xam
