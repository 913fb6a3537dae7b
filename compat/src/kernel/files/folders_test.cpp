/*
 * Tests listing, making, removing and moving files and folders, with names given in another case
 * than on the host. The tests for removing and moving are chains: a step needs what the ones
 * before it made, renamed or left in place, so steps cannot be reordered freely.
 */
#include <errhandlingapi.h>
#include <fileapi.h>
#include <winbase.h>
#include <winerror.h>

#include <string>
#include <vector>

#include "test_folder.h"

namespace compat {
namespace {

class FoldersTest : public FolderTest {
 protected:
  // A search that finds nothing gives an empty list; any other has to end with ERROR_NO_MORE_FILES
  // and a handle that closes exactly once.
  std::vector<std::u16string> List(const char* pattern) {
    std::vector<std::u16string> names;
    WIN32_FIND_DATAW data;
    const HANDLE search = FindFirstFileW(Path(pattern).c_str(), &data);
    if (search == INVALID_HANDLE_VALUE) return names;
    do {
      names.emplace_back(data.cFileName);
    } while (FindNextFileW(search, &data));
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    EXPECT_TRUE(FindClose(search));
    EXPECT_FALSE(FindClose(search));
    return names;
  }
  // Asks for the last error only after a failure, so 0 means success whatever earlier calls left
  // there.
  DWORD Move(const char* from, const char* to, DWORD flags) {
    return MoveFileExW(Path(from).c_str(), Path(to).c_str(), flags) ? 0 : GetLastError();
  }
};

using Names = std::vector<std::u16string>;

TEST_F(FoldersTest, ListsByNameWithoutCase) {
  // The last name is not UTF-8 and is left out of the lists. The order disregards case, so "A.txt"
  // comes before "b.txt" and "Über" before "ÜBER2".
  for (const char* name : {"b.txt", "A.txt", "!", "c", "Über", "ÜBER2", "\xFF"}) Write(name, "12");
  EXPECT_EQ(List("*"), (Names{u".", u"..", u"!", u"A.txt", u"b.txt", u"c", u"Über", u"ÜBER2"}));
  EXPECT_EQ(List("*.*"), List("*"));
  EXPECT_EQ(List("*.TXT"), (Names{u"A.txt", u"b.txt"}));
  EXPECT_EQ(List("?.t*t"), (Names{u"A.txt", u"b.txt"}));
  EXPECT_EQ(List("über*"), (Names{u"Über", u"ÜBER2"}));
  EXPECT_EQ(List("B.TXT"), (Names{u"b.txt"})) << "as it is written, not as it was asked for";

  WIN32_FIND_DATAW data;
  struct Case {
    int line;
    const char* pattern;
    DWORD error;
  };
  const Case cases[] = {{__LINE__, "*.exe", ERROR_FILE_NOT_FOUND},
                        {__LINE__, "none\\*", ERROR_PATH_NOT_FOUND},
                        {__LINE__, "c\\*", ERROR_PATH_NOT_FOUND},
                        {__LINE__, "", ERROR_FILE_NOT_FOUND}};
  for (const Case& c : cases) {
    EXPECT_EQ(FindFirstFileW(Path(c.pattern).c_str(), &data), INVALID_HANDLE_VALUE) << c.line;
    EXPECT_EQ(GetLastError(), c.error) << "line " << c.line;
  }
}

TEST_F(FoldersTest, PrefersTheExactName) {
  Write("Name", "1");
  Write("name", "22");
  Write("NAME", "333");
  WIN32_FILE_ATTRIBUTE_DATA data;
  // Tells the files apart by their sizes of 1, 2 and 3 bytes; a missing file would give 0.
  const auto size = [&](const char* name) {
    return GetFileAttributesExW(Path(name).c_str(), GetFileExInfoStandard, &data)
               ? data.nFileSizeLow
               : 0;
  };
  EXPECT_EQ(size("name"), 2u);
  EXPECT_EQ(size("NAME"), 3u);
  EXPECT_EQ(size("nAmE"), 3u) << "any of them, but always the same";
}

TEST_F(FoldersTest, MakesAndRemoves) {
  EXPECT_TRUE(CreateDirectoryW(Path("One").c_str(), nullptr));
  // The host could keep "One" and "one" side by side, but here they are the same name.
  EXPECT_FALSE(CreateDirectoryW(Path("one").c_str(), nullptr));
  EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
  EXPECT_TRUE(CreateDirectoryW(Path("one\\Two").c_str(), nullptr));
  EXPECT_TRUE(std::filesystem::is_directory(folder_ / "One" / "Two"));
  EXPECT_FALSE(CreateDirectoryW(Path("none\\two").c_str(), nullptr));
  EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
  // "Two" is still inside.
  EXPECT_FALSE(RemoveDirectoryW(Path("one").c_str()));
  EXPECT_EQ(GetLastError(), ERROR_DIR_NOT_EMPTY);
  // DeleteFileW is for files and must refuse a folder, even an empty one.
  EXPECT_FALSE(DeleteFileW(Path("one\\two").c_str()));
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
  EXPECT_TRUE(RemoveDirectoryW(Path("ONE/TWO").c_str()));

  Write("file", "");
  EXPECT_FALSE(RemoveDirectoryW(Path("file").c_str()));
  EXPECT_EQ(GetLastError(), ERROR_DIRECTORY);
  std::filesystem::permissions(folder_ / "file", std::filesystem::perms::owner_read);
  // The host asks for write permission on the folder, not on the file, when it removes a name, so
  // this refusal does not come by itself.
  EXPECT_FALSE(DeleteFileW(Path("file").c_str())) << "it is read-only";
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
  std::filesystem::permissions(folder_ / "file", std::filesystem::perms::owner_all);
  EXPECT_TRUE(DeleteFileW(Path("FILE").c_str()));
  EXPECT_FALSE(DeleteFileW(Path("file").c_str()));
  EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

TEST_F(FoldersTest, MovesFiles) {
  constexpr DWORD kReplace = MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH;
  Write("new", "new");
  Write("Old", "old");
  std::filesystem::create_directory(folder_ / "folder");
  // "old" meets "Old", and without the flag to replace it nothing may change.
  EXPECT_EQ(Move("new", "old", 0), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(Read("Old"), "old");
  EXPECT_EQ(Move("new", "old", kReplace), 0u);
  EXPECT_EQ(Read("Old"), "new") << "the file that had the name in another case is replaced";
  EXPECT_FALSE(std::filesystem::exists(folder_ / "new"));

  // The name that is already there belongs to the file being moved, so it is no obstacle even
  // without the flag to replace.
  EXPECT_EQ(Move("old", "OLD", 0), 0u) << "a file may change the case of its own name";
  EXPECT_EQ(Read("OLD"), "new");
  EXPECT_EQ(Move("old", "Folder\\moved", MOVEFILE_WRITE_THROUGH), 0u);
  EXPECT_EQ(Read("folder/moved"), "new");
  EXPECT_EQ(Move("none", "old", kReplace), ERROR_FILE_NOT_FOUND);
  // Here the target's folder is missing, while the step before lacked the source; the errors
  // differ.
  EXPECT_EQ(Move("folder\\moved", "none\\old", kReplace), ERROR_PATH_NOT_FOUND);
  // The first "new" was moved away above, so there has to be another.
  Write("new", "new");
  // The flag allows replacing a file, but not a folder.
  EXPECT_EQ(Move("new", "folder", kReplace), ERROR_ACCESS_DENIED);
}

}  // namespace
}  // namespace compat
