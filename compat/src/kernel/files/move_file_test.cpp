/*
 * Runs MoveFileExW on real files in a temporary folder and checks both the error codes and what
 * the files hold afterwards. The fsync defined here stands in for the library's, so that a test
 * can make folders refuse to sync while files still reach the kernel.
 */
#include <errhandlingapi.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <winbase.h>
#include <winerror.h>

#include <cerrno>

#include "kernel/testing/test_folder.h"

// In place of the system's: some file systems refuse to sync folders.
static bool folders_can_sync = true;
extern "C" int fsync(int descriptor) {
  struct stat status;
  if (!folders_can_sync && fstat(descriptor, &status) == 0 && S_ISDIR(status.st_mode)) {
    errno = EINVAL;
    return -1;
  }
  // Straight to the kernel: a call to fsync would come back to this function.
  return static_cast<int>(syscall(SYS_fsync, descriptor));
}

namespace compat {
namespace {

class MoveFileTest : public FolderTest {
 protected:
  DWORD Move(const char* from, const char* to, DWORD flags) {
    return MoveFileExW(Path(from).c_str(), Path(to).c_str(), flags) ? 0 : GetLastError();
  }
};

TEST_F(MoveFileTest, ReplacesOnlyWhenAsked) {
  constexpr DWORD kReplace = MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH;
  Write("new", "new");
  Write("Old", "old");
  std::filesystem::create_directory(folder_ / "folder");
  // The lookup without regard to case resolves "old" to the existing "Old", so the move is
  // refused.
  EXPECT_EQ(Move("new", "old", 0), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(Read("Old"), "old");
  EXPECT_EQ(Move("new", "old", kReplace), 0u);
  EXPECT_EQ(Read("Old"), "new") << "the file that had the name in another case is replaced";
  EXPECT_FALSE(std::filesystem::exists(folder_ / "new"));

  // Both paths resolve to the same file, so this succeeds even without the flag to replace.
  EXPECT_EQ(Move("old", "OLD", 0), 0u) << "a file may change the case of its own name";
  EXPECT_EQ(Read("OLD"), "new");
  EXPECT_EQ(Move("old", "Folder\\moved", MOVEFILE_WRITE_THROUGH), 0u);
  EXPECT_EQ(Read("folder/moved"), "new");
  EXPECT_EQ(Move("none", "old", kReplace), ERROR_FILE_NOT_FOUND);
  // Here the target's folder is missing, not just a name in an existing folder as in the line
  // before.
  EXPECT_EQ(Move("folder\\moved", "none\\old", kReplace), ERROR_PATH_NOT_FOUND);
  Write("new", "new");
  EXPECT_EQ(Move("new", "folder", kReplace), ERROR_ACCESS_DENIED);

  Write("OLD", "old");
  const std::u16string verbatim = u"\\\\?\\" + Path("old");
  EXPECT_TRUE(MoveFileExW(Path("new").c_str(), verbatim.c_str(), kReplace));
  // "OLD" kept its content and a second file "old" received that of "new", hence the two joined.
  EXPECT_EQ(Read("OLD") + Read("old"), "oldnew") << "such a path names nothing in another case";
}

TEST_F(MoveFileTest, SucceedsWhereFoldersCannotSync) {
  Write("new", "new");
  folders_can_sync = false;
  EXPECT_EQ(Move("new", "old", MOVEFILE_WRITE_THROUGH), 0u);
  // The flag is shared by all tests of the process, so it is restored before anything else is
  // checked.
  folders_can_sync = true;
  EXPECT_EQ(Read("old"), "new");
}

}  // namespace
}  // namespace compat
