/*
 * Checks memory-backed and file-backed mappings through the Windows calls alone: which requests
 * are refused and with what error, how several views share bytes, and how writes through a view
 * reach the file. MapMemory makes the mappings without a file, while the file tests put their data
 * into a test folder first. Where an error code matters, it is read straight after the refused
 * call, before another call can replace it.
 */
#include <errhandlingapi.h>
#include <fileapi.h>
#include <gtest/gtest.h>
#include <handleapi.h>
#include <memoryapi.h>
#include <winerror.h>

#include <cstring>

#include "kernel/testing/test_folder.h"

namespace compat {
namespace {

constexpr size_t kGranule = 65536;

// INVALID_HANDLE_VALUE asks for a mapping with no file behind it. The size goes in as two halves:
// 0x11FFFFFFF becomes high 1 and low 0x1FFFFFFF.
HANDLE MapMemory(DWORD protect, uint64_t size) {
  return CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, protect, static_cast<DWORD>(size >> 32),
                            static_cast<DWORD>(size), nullptr);
}

TEST(FileMapping, ReportsWrongRequests) {
  EXPECT_FALSE(MapMemory(PAGE_NOACCESS | SEC_COMMIT, kGranule));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
  EXPECT_FALSE(MapMemory(PAGE_READWRITE, 0));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);

  const HANDLE mapping = MapMemory(PAGE_READWRITE, 4 * kGranule);
  const HANDLE read_only = MapMemory(PAGE_READONLY, kGranule);
  // Size 0 maps everything from the offset on, here four granules, so view + kGranule below is an
  // address inside this view.
  char* const view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0));
  ASSERT_TRUE(view);
  struct Case {
    int line;
    HANDLE mapping;
    DWORD access, offset;
    size_t size;
    void* address;
    DWORD error;
  };
  // The second address is aligned but already taken by the view, hence a different error from view
  // + 4096. The two range cases ask for one byte too many and for an offset exactly at the end,
  // where nothing is left to map.
  const Case cases[] = {
      {__LINE__, mapping, 0, 0, 0, nullptr, ERROR_INVALID_PARAMETER},
      {__LINE__, mapping, FILE_MAP_READ, 4096, 0, nullptr, ERROR_MAPPED_ALIGNMENT},
      {__LINE__, mapping, FILE_MAP_READ, 0, kGranule, view + 4096, ERROR_MAPPED_ALIGNMENT},
      {__LINE__, mapping, FILE_MAP_READ, 0, kGranule, view + kGranule, ERROR_INVALID_ADDRESS},
      {__LINE__, mapping, FILE_MAP_READ, 0, 4 * kGranule + 1, nullptr, ERROR_ACCESS_DENIED},
      {__LINE__, mapping, FILE_MAP_READ, 4 * kGranule, 0, nullptr, ERROR_ACCESS_DENIED},
      {__LINE__, mapping, FILE_MAP_READ | FILE_MAP_EXECUTE, 0, 0, nullptr, ERROR_ACCESS_DENIED},
      {__LINE__, read_only, FILE_MAP_WRITE, 0, 0, nullptr, ERROR_ACCESS_DENIED},
      {__LINE__, nullptr, FILE_MAP_READ, 0, 0, nullptr, ERROR_INVALID_HANDLE},
  };
  for (const Case& c : cases) {
    // Without this reset, a call that failed silently could pass on the code left by the row
    // before.
    SetLastError(0);
    EXPECT_FALSE(MapViewOfFileEx(c.mapping, c.access, 0, c.offset, c.size, c.address))
        << "line " << c.line;
    EXPECT_EQ(GetLastError(), c.error) << "line " << c.line;
  }
  EXPECT_FALSE(VirtualFree(view, 0, MEM_RELEASE)) << "views are unmapped";
  // Only the start of a view names it, and only until it is unmapped.
  EXPECT_FALSE(UnmapViewOfFile(view + kGranule));
  EXPECT_TRUE(UnmapViewOfFile(view));
  EXPECT_FALSE(UnmapViewOfFile(view));
  CloseHandle(mapping);
  CloseHandle(read_only);
}

TEST(FileMapping, ShowsTheSameBytesInViewsSideBySide) {
  // A size that is not whole pages is rounded up to them, so the last view may reach the page's
  // end.
  const HANDLE mapping = MapMemory(PAGE_READWRITE | SEC_RESERVE, 0x11FFFFFFF);
  // Reserving and releasing four granules yields a free stretch of addresses where the views can
  // be put next to each other.
  char* const base =
      static_cast<char*>(VirtualAlloc(nullptr, 4 * kGranule, MEM_RESERVE, PAGE_NOACCESS));
  ASSERT_TRUE(VirtualFree(base, 0, MEM_RELEASE));
  const auto map = [&](size_t granule, uint64_t offset) {
    return MapViewOfFileEx(mapping, FILE_MAP_ALL_ACCESS, static_cast<DWORD>(offset >> 32),
                           static_cast<DWORD>(offset), kGranule, base + granule * kGranule);
  };
  // The size rounds up to 0x120000000, and its last granule starts 65536 bytes lower, at
  // 0x11FFF0000. The offset needs more than 32 bits, so its high half is exercised too.
  ASSERT_EQ(map(0, 0x11FFF0000), base);
  ASSERT_EQ(map(1, 0x11FFF0000), base + kGranule);
  ASSERT_EQ(map(2, 0), base + 2 * kGranule);

  ASSERT_TRUE(VirtualAlloc(base, 4096, MEM_COMMIT, PAGE_READONLY));
  // The page was committed through the first view as read-only, yet the second can write to it:
  // views share committed pages but each has its own protection.
  base[kGranule + 17] = 'x';
  EXPECT_EQ(base[17], 'x');
  // Committing again keeps the bytes.
  ASSERT_TRUE(VirtualAlloc(base, 4096, MEM_COMMIT, PAGE_READWRITE));
  EXPECT_EQ(base[17], 'x');

  // Views outlive the handle.
  EXPECT_TRUE(CloseHandle(mapping));
  base[18] = 'y';
  EXPECT_EQ(base[kGranule + 18], 'y');
  for (size_t granule = 0; granule < 3; ++granule) {
    EXPECT_TRUE(UnmapViewOfFile(base + granule * kGranule));
  }
}

class MappedFileTest : public FolderTest {
 protected:
  // Share mode 0 keeps the file from being opened again until this handle is closed.
  HANDLE Open(const char* name, DWORD access) {
    return CreateFileW(Path(name).c_str(), access, 0, nullptr, OPEN_EXISTING, 0, nullptr);
  }
};

TEST_F(MappedFileTest, WritesThroughToTheFileAndMakesItLonger) {
  Write("data", "0123456789");
  const HANDLE file = Open("data", GENERIC_READ | GENERIC_WRITE);
  // 5000 bytes is more than the ten in the file, so making the mapping lengthens it.
  const HANDLE mapping = CreateFileMappingA(file, nullptr, PAGE_READWRITE, 0, 5000, nullptr);
  ASSERT_TRUE(mapping);
  char* const view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_WRITE, 0, 0, 0));
  ASSERT_TRUE(view);
  // The eleventh byte compared is the first one added, which has to be zero.
  EXPECT_EQ(std::memcmp(view, "0123456789\0", 11), 0);
  view[4999] = '!';
  EXPECT_TRUE(FlushViewOfFile(view, 0));
  EXPECT_FALSE(VirtualAlloc(view, 4096, MEM_COMMIT, PAGE_READWRITE));
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED) << "a file's pages are always there";
  EXPECT_TRUE(UnmapViewOfFile(view));
  EXPECT_FALSE(FlushViewOfFile(view, 0));
  CloseHandle(mapping);
  CloseHandle(file);
  // The size is the 5000 asked for, not the 8192 of the two pages that the view covers.
  const std::string content = Read("data");
  ASSERT_EQ(content.size(), 5000u);
  EXPECT_EQ(content.back(), '!');
}

TEST_F(MappedFileTest, ReportsWhatTheFileDoesNotAllow) {
  Write("data", "0123456789");
  Write("empty", "");
  const HANDLE file = Open("data", GENERIC_READ);
  const HANDLE empty = Open("empty", GENERIC_READ);
  EXPECT_FALSE(CreateFileMappingW(file, nullptr, PAGE_READWRITE, 0, 0, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
  // One byte more than the file has: a read-only mapping cannot lengthen it.
  EXPECT_FALSE(CreateFileMappingW(file, nullptr, PAGE_READONLY, 0, 11, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_NOT_ENOUGH_MEMORY);
  // Size 0 stands for the file's own size, and an empty file leaves nothing to map.
  EXPECT_FALSE(CreateFileMappingW(empty, nullptr, PAGE_READONLY, 0, 0, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_FILE_INVALID);
  CloseHandle(file);
  CloseHandle(empty);
}

}  // namespace
}  // namespace compat
