/*
 * Each test makes a temporary folder, works on it through FileReplacement and then looks at what
 * is there: the target, the .tmp file beside it, permissions and links. The target must keep its
 * old content until Commit succeeds. A .tmp file must not stay behind after a commit or a failed
 * one.
 */
#include <gtest/gtest.h>
#include <orvane/core/file_replacement.h>
#include <sys/stat.h>

#include "testing/temp_folder.h"

namespace orvane {
namespace {

using testing::ReadText;
using testing::TempFolder;
using testing::WriteText;

TEST(FileReplacement, TakesEffectAsAWholeOrNotAtAll) {
  const TempFolder folder;
  WriteText(folder / "file", "old");
  {
    FileReplacement abandoned(folder / "file");
    abandoned.Write("half of the n");
  }
  EXPECT_EQ(ReadText(folder / "file"), "old");
  {
    FileReplacement replacement(folder / "file");
    replacement.Write("the ");
    replacement.Write("new");
    EXPECT_EQ(ReadText(folder / "file"), "old");
    EXPECT_TRUE(replacement.Commit());
  }
  EXPECT_EQ(ReadText(folder / "file"), "the new");
  EXPECT_FALSE(exists(folder / "file.tmp"));
}

TEST(FileReplacement, KeepsThePermissions) {
  using std::filesystem::perms;
  const TempFolder folder;
  // Each of these has the owner's write bit, which the constructor adds anyway, so an exact
  // comparison holds.
  for (const perms expected : {perms{0600}, perms{0664}, perms{0750}}) {
    WriteText(folder / "file", "old");
    permissions(folder / "file", expected);
    // Destroyed at the end of each round, which frees the name file.tmp for the next one.
    FileReplacement replacement(folder / "file");
    EXPECT_EQ(status(folder / "file.tmp").permissions(), expected);
    replacement.Write("new");
    EXPECT_TRUE(replacement.Commit());
    EXPECT_EQ(status(folder / "file").permissions(), expected);
  }
}

TEST(FileReplacement, TakesTheLongestName) {
  const TempFolder folder;
  std::string name;
  while (name.size() < 254) name += "ä";
  // 127 characters of two bytes and one of a single byte make 255. To fit .tmp into that, the cut
  // falls within a character and has to move back by one byte.
  name += "a";
  FileReplacement replacement(folder / name);
  replacement.Write("new");
  EXPECT_TRUE(replacement.Commit()) << replacement.error();
  EXPECT_EQ(ReadText(folder / name), "new");
}

TEST(FileReplacement, WritesThroughLinks) {
  const TempFolder folder;
  WriteText(folder / "file", "old");
  create_symlink(folder / "file", folder / "link");
  FileReplacement replacement(folder / "link");
  replacement.Write("new");
  EXPECT_TRUE(replacement.Commit());
  EXPECT_TRUE(is_symlink(folder / "link"));
  EXPECT_EQ(ReadText(folder / "file"), "new");
}

TEST(FileReplacement, ReportsWhatItCannotWrite) {
  const TempFolder folder;
  EXPECT_FALSE(FileReplacement(folder / "missing/file").is_open());
  create_directories(folder / "taken/inside");
  // The temporary file can be opened beside the folder; only the move onto it fails. Commit then
  // removes the file itself, as replacement still exists at the last check.
  FileReplacement replacement(folder / "taken");
  replacement.Write("new");
  EXPECT_FALSE(replacement.Commit());
  EXPECT_FALSE(exists(folder / "taken.tmp"));
}

// As root, a configuration that was a link to /dev/null replaced the device.
TEST(FileReplacement, LeavesWhatIsNoFileInItsPlace) {
  const TempFolder folder;
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  // The link is resolved first, so both names end at the pipe.
  create_symlink(folder / "pipe", folder / "link");
  for (const char* name : {"pipe", "link"}) {
    FileReplacement replacement(folder / name);
    EXPECT_FALSE(replacement.is_open());
    replacement.Write("new");
    EXPECT_FALSE(replacement.Commit());
    EXPECT_EQ(replacement.error(), "Not a regular file");
  }
  EXPECT_TRUE(is_fifo(folder / "pipe"));
}

}  // namespace
}  // namespace orvane
