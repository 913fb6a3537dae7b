/*
 * Tests files, attributes, C streams and the documents folder through the Windows interfaces, then
 * looks at the outcome in the host's file system. FolderTest supplies the folder and the helpers
 * that write and read files in it. Names are often asked for in another case than they were
 * written in, since lookups have to find them all the same. Most tests are one chain of steps on
 * the same file, so a step relies on the position, size and contents that earlier ones left.
 */
#include <crt.h>
#include <errhandlingapi.h>
#include <fileapi.h>
#include <handleapi.h>
#include <memoryapi.h>
#include <shlobj.h>
#include <sysinfoapi.h>
#include <winerror.h>

#include <cstring>
#include <string>

#include "kernel/testing/test_folder.h"

namespace compat {
namespace {

constexpr size_t kPage = 4096;

class FilesTest : public FolderTest {
 protected:
  HANDLE Open(const char* name, DWORD access, DWORD disposition = OPEN_EXISTING, DWORD flags = 0) {
    return CreateFileW(Path(name).c_str(), access, FILE_SHARE_READ, nullptr, disposition, flags,
                       nullptr);
  }
};

// Runs each combination of access, disposition and flags against the same start: "old" holds
// "text", "new" is missing and "folder" is a folder.
TEST_F(FilesTest, OpensAsTheDispositionSays) {
  constexpr DWORD kBoth = GENERIC_READ | GENERIC_WRITE;
  struct Case {
    int line;
    const char* name;
    DWORD access, disposition, flags;
    DWORD error;          // after success as well
    const char* content;  // afterwards, or null when there is no file
  };
  // Access 0 with CREATE_ALWAYS still empties the file, and 9 is no disposition at all. In
  // "old/new" a file stands where a folder should, which counts as a wrong path rather than a
  // missing file.
  const Case cases[] = {
      {__LINE__, "old", GENERIC_READ, OPEN_EXISTING, 0, 0, "text"},
      {__LINE__, "OLD", GENERIC_READ, OPEN_EXISTING, 0, 0, "text"},
      {__LINE__, "new", GENERIC_READ, OPEN_EXISTING, 0, ERROR_FILE_NOT_FOUND, nullptr},
      {__LINE__, "no/new", GENERIC_READ, OPEN_EXISTING, 0, ERROR_PATH_NOT_FOUND, nullptr},
      {__LINE__, "old/new", GENERIC_READ, OPEN_EXISTING, 0, ERROR_PATH_NOT_FOUND, nullptr},
      {__LINE__, "old", kBoth, CREATE_NEW, 0, ERROR_FILE_EXISTS, "text"},
      {__LINE__, "new", kBoth, CREATE_NEW, 0, 0, ""},
      {__LINE__, "old", kBoth, OPEN_ALWAYS, 0, ERROR_ALREADY_EXISTS, "text"},
      {__LINE__, "new", kBoth, OPEN_ALWAYS, 0, 0, ""},
      {__LINE__, "old", 0, CREATE_ALWAYS, 0, ERROR_ALREADY_EXISTS, ""},
      {__LINE__, "new", 0, CREATE_ALWAYS, 0, 0, ""},
      {__LINE__, "old", kBoth, TRUNCATE_EXISTING, 0, 0, ""},
      {__LINE__, "old", GENERIC_READ, TRUNCATE_EXISTING, 0, ERROR_INVALID_PARAMETER, "text"},
      {__LINE__, "new", kBoth, TRUNCATE_EXISTING, 0, ERROR_FILE_NOT_FOUND, nullptr},
      {__LINE__, "old", kBoth, 9, 0, ERROR_INVALID_PARAMETER, "text"},
      {__LINE__, "folder", GENERIC_READ, OPEN_EXISTING, 0, ERROR_ACCESS_DENIED, nullptr},
      {__LINE__, "folder", GENERIC_READ, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, 0, nullptr},
      {__LINE__, "folder", kBoth, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, 0, nullptr},
      {__LINE__, "folder", kBoth, CREATE_ALWAYS, 0, ERROR_ACCESS_DENIED, nullptr},
  };
  std::filesystem::create_directory(folder_ / "folder");
  for (const Case& c : cases) {
    SCOPED_TRACE(c.line);
    // Cases make "new" and empty "old", so both are reset before each one. The folder stays as it
    // is and is made once.
    std::filesystem::remove(folder_ / "new");
    Write("old", "text");
    // A number that no case expects, so that a success which leaves the last error alone is
    // noticed.
    SetLastError(12345);
    const HANDLE file = Open(c.name, c.access, c.disposition, c.flags);
    EXPECT_EQ(GetLastError(), c.error);
    const bool opens = c.error == 0 || c.error == ERROR_ALREADY_EXISTS;
    EXPECT_EQ(file != INVALID_HANDLE_VALUE, opens);
    if (opens) {
      EXPECT_TRUE(CloseHandle(file));
    }
    // The file keeps the spelling it was made with, so a host that tells cases apart has to be
    // asked for "old".
    const char* const name = std::strcmp(c.name, "OLD") == 0 ? "old" : c.name;
    // A folder is not a regular file, which is why the folder cases have null content as well.
    EXPECT_EQ(std::filesystem::is_regular_file(folder_ / name), c.content != nullptr);
    if (c.content) {
      EXPECT_EQ(Read(name), c.content);
    }
  }
}

TEST_F(FilesTest, TellsTheEndOfAFileInTwoWays) {
  Write("data", "0123456789");
  const HANDLE file = Open("data", GENERIC_READ);
  char buffer[16];
  DWORD count = 99;
  // With an offset the position is not used, and reading at the end fails.
  OVERLAPPED at = {.Offset = 8};
  EXPECT_TRUE(ReadFile(file, buffer, 4, &count, &at));
  EXPECT_EQ(std::string(buffer, count), "89");
  at.Offset = 10;
  EXPECT_FALSE(ReadFile(file, buffer, 4, &count, &at));
  EXPECT_EQ(GetLastError(), ERROR_HANDLE_EOF);
  EXPECT_EQ(count, 0u);
  EXPECT_TRUE(ReadFile(file, buffer, 0, &count, &at)) << "nothing was asked for";
  // The high half puts the offset at 2 to the power of 63, one more than a signed 64-bit offset
  // can hold.
  at = {.Offset = 0, .OffsetHigh = 0x80000000};
  EXPECT_FALSE(ReadFile(file, buffer, 4, &count, &at));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
  // Without one it succeeds with nothing.
  EXPECT_TRUE(ReadFile(file, buffer, 16, &count, nullptr));
  // All ten bytes arrive, so the reads with an offset have left the position at 0. The next read
  // starts at 10 and gets none.
  EXPECT_EQ(count, 10u);
  EXPECT_TRUE(ReadFile(file, buffer, 16, &count, nullptr));
  EXPECT_EQ(count, 0u);

  // The handle was opened for reading only.
  EXPECT_FALSE(WriteFile(file, buffer, 1, &count, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
  // With neither a count nor an OVERLAPPED there is nowhere to tell how much was read.
  EXPECT_FALSE(ReadFile(file, buffer, 1, nullptr, nullptr));
  EXPECT_TRUE(CloseHandle(file));
  EXPECT_FALSE(ReadFile(file, buffer, 1, &count, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
}

// The middle one of three pages is read-only. A buffer that touches it must make the read fail as
// a whole, instead of filling what comes before it.
TEST_F(FilesTest, NeverCallsHalfAReadASuccess) {
  char* const pages = static_cast<char*>(
      VirtualAlloc(nullptr, 3 * kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
  DWORD old, count;
  ASSERT_TRUE(VirtualProtect(pages + kPage, kPage, PAGE_READONLY, &old));
  Write("long", std::string(3 * kPage, 'x'));
  Write("short", "only this");
  for (const char* name : {"long", "short"}) {
    SCOPED_TRACE(name);
    const HANDLE file = Open(name, GENERIC_READ | GENERIC_WRITE);
    // The reads ask for 2 * 4096 - 200 = 7992 bytes. From the three starts they run into the
    // middle page, begin with it, or begin inside it, and the last ends at 4196 + 7992 = 12188,
    // within the 12288 bytes of the pages.
    for (char* buffer : {pages, pages + kPage, pages + kPage + 100}) {
      // "short" has nine bytes, which would fit in front of the read-only page, but it is the
      // length asked for that counts.
      EXPECT_FALSE(ReadFile(file, buffer, 2 * kPage - 200, &count, nullptr));
      EXPECT_EQ(GetLastError(), ERROR_NOACCESS);
    }
    EXPECT_TRUE(ReadFile(file, pages, kPage, &count, nullptr));
    EXPECT_TRUE(WriteFile(file, pages, 3 * kPage, &count, nullptr)) << "only reads from there";
    ASSERT_TRUE(VirtualProtect(pages + kPage, kPage, PAGE_NOACCESS, &old));
    EXPECT_FALSE(WriteFile(file, pages, 2 * kPage, &count, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_NOACCESS);
    // The reads for the next name need the middle page read-only again, not closed altogether.
    ASSERT_TRUE(VirtualProtect(pages + kPage, kPage, PAGE_READONLY, &old));
    CloseHandle(file);
  }
  VirtualFree(pages, 0, MEM_RELEASE);
}

TEST_F(FilesTest, MovesItsPositionAndItsEnd) {
  const HANDLE file = Open("data", GENERIC_READ | GENERIC_WRITE, CREATE_NEW);
  DWORD count;
  EXPECT_TRUE(WriteFile(file, "0123456789", 10, &count, nullptr));
  OVERLAPPED end = {.Offset = 0xFFFFFFFF, .OffsetHigh = 0xFFFFFFFF};
  // Writes at 10, the size so far, and does not move the position.
  EXPECT_TRUE(WriteFile(file, "ab", 2, &count, &end)) << "this offset means the end";
  EXPECT_EQ(Read("data"), "0123456789ab");

  LARGE_INTEGER distance = {.QuadPart = -4}, position;
  // The file is 12 bytes long, so 12 - 4 = 8, and SetEndOfFile cuts it there.
  EXPECT_TRUE(SetFilePointerEx(file, distance, &position, FILE_END));
  EXPECT_EQ(position.QuadPart, 8);
  EXPECT_TRUE(SetEndOfFile(file));
  EXPECT_TRUE(FlushFileBuffers(file));
  EXPECT_EQ(Read("data"), "01234567");
  LARGE_INTEGER size;
  EXPECT_TRUE(GetFileSizeEx(file, &size));
  EXPECT_EQ(size.QuadPart, 8);
  // From position 8 this would lead to -1.
  distance.QuadPart = -9;
  EXPECT_FALSE(SetFilePointerEx(file, distance, nullptr, FILE_CURRENT));
  EXPECT_EQ(GetLastError(), ERROR_NEGATIVE_SEEK);
  CloseHandle(file);

  // With FILE_APPEND_DATA alone the byte lands at the end, although the OVERLAPPED says offset 0.
  const HANDLE appending = Open("data", FILE_APPEND_DATA);
  OVERLAPPED start = {};
  EXPECT_TRUE(WriteFile(appending, "!", 1, &count, &start));
  CloseHandle(appending);
  EXPECT_EQ(Read("data"), "01234567!");
}

TEST_F(FilesTest, TellsAttributesWithoutOpening) {
  FILETIME now_time;
  GetSystemTimeAsFileTime(&now_time);
  Write("data", "0123456789");
  Write("locked", "");
  // Without any write permission the file shows up as read-only.
  std::filesystem::permissions(folder_ / "locked", std::filesystem::perms::owner_read);
  std::filesystem::create_directory(folder_ / "Folder");
  WIN32_FILE_ATTRIBUTE_DATA data;
  ASSERT_TRUE(GetFileAttributesExW(Path("DATA").c_str(), GetFileExInfoStandard, &data));
  EXPECT_EQ(data.dwFileAttributes, FILE_ATTRIBUTE_NORMAL);
  EXPECT_EQ(data.nFileSizeLow, 10u);
  // Signed, so that the difference of two times may be negative.
  const auto units = [](FILETIME time) {
    return static_cast<int64_t>(uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime);
  };
  // A FILETIME counts steps of 100 nanoseconds, ten million a second, so 60 seconds are
  // 600,000,000.
  constexpr int64_t kMinute = 600'000'000;
  for (FILETIME time : {data.ftCreationTime, data.ftLastAccessTime, data.ftLastWriteTime}) {
    EXPECT_LT(std::abs(units(time) - units(now_time)), kMinute);
  }
  ASSERT_TRUE(GetFileAttributesExW(Path("folder").c_str(), GetFileExInfoStandard, &data));
  EXPECT_EQ(data.dwFileAttributes, FILE_ATTRIBUTE_DIRECTORY);
  // Folders report 0, whatever size the host gives them.
  EXPECT_EQ(data.nFileSizeLow, 0u);
  ASSERT_TRUE(GetFileAttributesExW(Path("locked").c_str(), GetFileExInfoStandard, &data));
  EXPECT_EQ(data.dwFileAttributes, FILE_ATTRIBUTE_READONLY);
  EXPECT_FALSE(GetFileAttributesExW(Path("none").c_str(), GetFileExInfoStandard, &data));
  EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
  // Here the folder is missing and not just the file, and the error has to tell the two apart.
  EXPECT_FALSE(GetFileAttributesExW(Path("none\\none").c_str(), GetFileExInfoStandard, &data));
  EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

TEST_F(FilesTest, OpensStreams) {
  std::filesystem::create_directory(folder_ / "Folder");
  FILE* stream = _wfopen(Path("folder\\Straße").c_str(), u"w+b");
  ASSERT_TRUE(stream);
  fputs("0123456789", stream);
  // _chsize_s works on the descriptor beneath the stream. Bytes still in the stream's buffer would
  // be written after the cut and undo it.
  fflush(stream);
  EXPECT_EQ(_chsize_s(_fileno(stream), 4), 0);
  EXPECT_EQ(_fseeki64(stream, 0, SEEK_END), 0);
  EXPECT_EQ(_ftelli64(stream), 4);
  // A negative size has to be refused.
  EXPECT_NE(_chsize_s(_fileno(stream), -1), 0);
  fclose(stream);
  EXPECT_EQ(Read("Folder/Straße"), "0123");
  EXPECT_FALSE(_wfopen(Path("none").c_str(), u"rb"));
  EXPECT_FALSE(_wfopen(Path("Folder").c_str(), u"rb"));
}

TEST_F(FilesTest, AppendsWithoutAStream) {
  Write("log", "a line\n");
  // There is no flag to create the file, so the same call on "none" below has to fail.
  const int file = _open((folder_ / "log").c_str(), _O_WRONLY | _O_APPEND);
  EXPECT_EQ(_write(file, "more", 4), 4);
  EXPECT_EQ(_close(file), 0);
  EXPECT_EQ(Read("log"), "a line\nmore");
  EXPECT_EQ(_open((folder_ / "none").c_str(), _O_WRONLY | _O_APPEND), -1);
}

// Points HOME to a made-up folder and the desktop's settings to the test folder, so that the
// results do not depend on who runs the test. The old HOME is saved in the initializer, before the
// body overwrites it, and put back at the end.
class DocumentsTest : public FolderTest {
 protected:
  DocumentsTest() : home_(getenv("HOME") ? getenv("HOME") : "") {
    setenv("HOME", "/home/somebody", 1);
    setenv("XDG_CONFIG_HOME", folder_.path().c_str(), 1);
  }
  ~DocumentsTest() override {
    setenv("HOME", home_.c_str(), 1);
    unsetenv("XDG_CONFIG_HOME");
  }
  std::string home_;
};

TEST_F(DocumentsTest, AreWhereTheDesktopSays) {
  struct Case {
    int line;
    const char* settings;
    std::u16string folder;
  };
  // Without an entry the answer is Documents in the home folder. $HOME is replaced, an absolute
  // path is taken as it is, and a commented or relative entry counts as none.
  const Case cases[] = {
      {__LINE__, "", u"/home/somebody/Documents"},
      {__LINE__, "XDG_MUSIC_DIR=\"/m\"\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n",
       u"/home/somebody/Dokumente"},
      {__LINE__, "XDG_DOCUMENTS_DIR=\"/srv/texts\"\n", u"/srv/texts"},
      {__LINE__, "# XDG_DOCUMENTS_DIR=\"/srv\"\nXDG_DOCUMENTS_DIR=\"relative\"\n",
       u"/home/somebody/Documents"},
  };
  for (const Case& c : cases) {
    Write("user-dirs.dirs", c.settings);
    LPWSTR path = nullptr;
    EXPECT_EQ(SHGetKnownFolderPath(FOLDERID_Documents, 0, nullptr, &path), S_OK);
    EXPECT_TRUE(path && path == c.folder) << "line " << c.line;
    // The path belongs to the caller, who has to free it each time.
    CoTaskMemFree(path);
  }
  LPWSTR path = nullptr;
  EXPECT_TRUE(FAILED(SHGetKnownFolderPath(KNOWNFOLDERID{}, 0, nullptr, &path)));
  // A failed call must leave nothing behind that the caller would have to free.
  EXPECT_FALSE(path);
}

}  // namespace
}  // namespace compat
