/*
 * Tests wildcard searches and the choice between names that differ only in case. List runs a whole
 * search, from the first name to the closed handle, and gives the names in the order they came.
 */
#include <errhandlingapi.h>
#include <fileapi.h>
#include <winerror.h>

#include <string>
#include <vector>

#include "kernel/testing/test_folder.h"

namespace compat {
namespace {

class FindFileTest : public FolderTest {
 protected:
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
    // The handle is gone after the first FindClose, so a second one must fail.
    EXPECT_FALSE(FindClose(search));
    return names;
  }
};

using Names = std::vector<std::u16string>;

TEST_F(FindFileTest, ListsByNameWithoutCase) {
  // "\xFF" is not valid UTF-8 and must be missing from the lists. "!" and "c" have no dot, yet
  // "*.*" has to find them.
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
  // "c" is a file, so searching inside it is as wrong a path as a missing folder.
  const Case cases[] = {{__LINE__, "*.exe", ERROR_FILE_NOT_FOUND},
                        {__LINE__, "none\\*", ERROR_PATH_NOT_FOUND},
                        {__LINE__, "c\\*", ERROR_PATH_NOT_FOUND},
                        {__LINE__, "", ERROR_FILE_NOT_FOUND}};
  for (const Case& c : cases) {
    EXPECT_EQ(FindFirstFileW(Path(c.pattern).c_str(), &data), INVALID_HANDLE_VALUE) << c.line;
    EXPECT_EQ(GetLastError(), c.error) << "line " << c.line;
  }
}

TEST_F(FindFileTest, PrefersTheExactName) {
  Write("Name", "1");
  Write("name", "22");
  Write("NAME", "333");
  WIN32_FILE_ATTRIBUTE_DATA data;
  // The three files differ in size, so the size tells which was found. "nAmE" fits none exactly,
  // and 3 means that "NAME" was taken.
  const auto size = [&](const char* name) {
    return GetFileAttributesExW(Path(name).c_str(), GetFileExInfoStandard, &data)
               ? data.nFileSizeLow
               : 0;
  };
  EXPECT_EQ(size("name"), 2u);
  EXPECT_EQ(size("NAME"), 3u);
  EXPECT_EQ(size("nAmE"), 3u) << "any of them, but always the same";
}

}  // namespace
}  // namespace compat
