// The small services of a process: clocks, environment, memory blocks, message texts, resources,
// the process list and privileges.
#include <debugapi.h>
#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <handleapi.h>
#include <libloaderapi.h>
#include <processthreadsapi.h>
#include <profileapi.h>
#include <securitybaseapi.h>
#include <sysinfoapi.h>
#include <tlhelp32.h>
#include <unistd.h>
#include <winbase.h>
#include <winerror.h>
#include <winresource.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "resources.h"

namespace {

TEST(Clock, CountsHundredNanoseconds) {
  LARGE_INTEGER frequency, before, after;
  ASSERT_TRUE(QueryPerformanceFrequency(&frequency));
  EXPECT_EQ(frequency.QuadPart, 10'000'000);
  QueryPerformanceCounter(&before);
  usleep(2000);
  QueryPerformanceCounter(&after);
  // 2000 microseconds are 20'000 units of 100 ns. There is no upper bound, since a sleeper may
  // wake late.
  EXPECT_GE(after.QuadPart - before.QuadPart, 20'000);

  FILETIME time;
  GetSystemTimeAsFileTime(&time);
  const uint64_t units = uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
  // FILETIME counts from 1601 and time() from 1970, so the seconds between the two are taken off.
  // The two clocks are read one after the other, hence a tolerance instead of equality.
  const auto seconds = static_cast<int64_t>(units / 10'000'000 - 11'644'473'600);
  EXPECT_NEAR(static_cast<double>(seconds), static_cast<double>(std::time(nullptr)), 2);
}

TEST(Clock, TellsTheLocalCalendar) {
  SYSTEMTIME time;
  GetLocalTime(&time);
  EXPECT_GE(time.wYear, 2024);
  EXPECT_TRUE(time.wMonth >= 1 && time.wMonth <= 12);
  EXPECT_TRUE(time.wDay >= 1 && time.wDay <= 31);
  EXPECT_LT(time.wMilliseconds, 1000);
}

TEST(Environment, TellsLengthsAsDocumented) {
  setenv("COMPAT_TEST_VALUE", "ab\xC3\xA9", 1);
  setenv("COMPAT_TEST_EMPTY", "", 1);
  WCHAR value[8];
  // The last two bytes are one character in UTF-8 and one unit in UTF-16, so four bytes give a
  // length of 3, without the NUL.
  EXPECT_EQ(GetEnvironmentVariableW(u"COMPAT_TEST_VALUE", value, 8), 3u);
  EXPECT_EQ(std::u16string(value), u"ab\u00E9");
  // Three units and their NUL do not fit into 3, so the result is the room needed, 4. A result
  // that is not below the given size thus means that nothing usable was stored.
  EXPECT_EQ(GetEnvironmentVariableW(u"COMPAT_TEST_VALUE", value, 3), 4u) << "room for the NUL";
  // An empty value and a missing one both give 0; the last error tells them apart.
  EXPECT_EQ(GetEnvironmentVariableW(u"COMPAT_TEST_EMPTY", value, 2), 0u);
  EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
  EXPECT_EQ(GetEnvironmentVariableW(u"COMPAT_TEST_MISSING", value, 2), 0u);
  EXPECT_EQ(GetLastError(), ERROR_ENVVAR_NOT_FOUND);
}

TEST(MemoryBlocks, CountLocksAndKnowTheirSize) {
  HGLOBAL memory = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, 1000);
  ASSERT_TRUE(memory);
  EXPECT_EQ(GlobalSize(memory), 1000u);
  auto* bytes = static_cast<char*>(GlobalLock(memory));
  EXPECT_TRUE(std::all_of(bytes, bytes + 1000, [](char byte) { return byte == 0; }));
  // The second lock gives the same address and brings the count to 2. Of the three unlocks below,
  // the first leaves one lock and is TRUE, the second leaves none and is FALSE without an error,
  // and the third finds nothing to undo and is FALSE with one.
  EXPECT_EQ(GlobalLock(memory), bytes);
  EXPECT_TRUE(GlobalUnlock(memory));
  EXPECT_FALSE(GlobalUnlock(memory));
  EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
  EXPECT_FALSE(GlobalUnlock(memory));
  EXPECT_EQ(GetLastError(), ERROR_NOT_LOCKED);
  EXPECT_EQ(GlobalFree(memory), nullptr);
  // So close to the largest size that adding a few bytes for bookkeeping would wrap round to a
  // small number; the request has to fail instead.
  EXPECT_EQ(GlobalAlloc(0, ~SIZE_T{0} - 4), nullptr);
}

TEST(Atoms, LastAsLongAsSomebodyWantsThem) {
  const ATOM atom = GlobalAddAtomW(u"AtomTest");
  // Atoms made from texts start at 0xC000; the numbers below are left to integer atoms.
  EXPECT_GE(atom, 0xC000);
  // Case does not matter, so this finds the same atom and raises its count to 2. Two deletes then
  // answer 0 for success, and the third gives the atom back because it is gone.
  EXPECT_EQ(GlobalAddAtomW(u"ATOMTEST"), atom);
  EXPECT_NE(GlobalAddAtomW(u"AtomTest2"), atom);
  EXPECT_EQ(GlobalDeleteAtom(atom), 0);
  EXPECT_EQ(GlobalDeleteAtom(atom), 0);
  EXPECT_EQ(GlobalDeleteAtom(atom), atom);
}

TEST(MessageText, ComesInABufferOfItsOwn) {
  char* text = nullptr;
  constexpr DWORD kFlags =
      FORMAT_MESSAGE_ALLOCATE_BUFFER | FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS;
  // With ALLOCATE_BUFFER the function stores a pointer to its own buffer, so the address of the
  // pointer goes where the text would, and the size of 0 is no limit. The caller frees the buffer
  // with LocalFree.
  const DWORD length = FormatMessageA(kFlags, nullptr, ERROR_MOD_NOT_FOUND, 0,
                                      reinterpret_cast<LPSTR>(&text), 0, nullptr);
  ASSERT_TRUE(text);
  EXPECT_EQ(std::strlen(text), length);
  EXPECT_TRUE(std::string_view(text).ends_with(".\r\n"));
  LocalFree(text);
  EXPECT_EQ(FormatMessageA(kFlags, nullptr, 0xDEAD, 0, reinterpret_cast<LPSTR>(&text), 0, nullptr),
            0u);
}

constexpr char kBlob[] = "blob";
const compat::Resource by_number(RT_RCDATA, MAKEINTRESOURCEW(901), kBlob, 4);
// Shares the bytes of the first resource but claims just 2 of them, so that a lookup which finds
// the wrong one shows in the size. Both objects are static and so register before the tests run.
const compat::Resource by_name(RT_RCDATA, u"COMPATTEST", kBlob, 2);

TEST(Resources, AreFoundByNumberOrName) {
  const HRSRC found = FindResourceW(nullptr, MAKEINTRESOURCEW(901), RT_RCDATA);
  ASSERT_TRUE(found);
  EXPECT_EQ(SizeofResource(nullptr, found), 4u);
  EXPECT_EQ(LockResource(LoadResource(nullptr, found)), kBlob);
  // Registered in capitals and asked for in mixed case: names match whatever their case.
  const HRSRC named = FindResourceW(nullptr, u"CompatTest", RT_RCDATA);
  ASSERT_TRUE(named);
  EXPECT_EQ(SizeofResource(nullptr, named), 2u);
  // A number spelled as text has to lead to the very same handle as the number itself.
  EXPECT_EQ(FindResourceW(nullptr, u"#901", RT_RCDATA), found);
  // The name exists here but under another type; both must match.
  EXPECT_FALSE(FindResourceW(nullptr, MAKEINTRESOURCEW(901), RT_GROUP_ICON));
  EXPECT_FALSE(FindResourceW(nullptr, MAKEINTRESOURCEW(902), RT_RCDATA));
  EXPECT_EQ(GetLastError(), ERROR_RESOURCE_NAME_NOT_FOUND);
}

TEST(Resources, FilesAreLinkedIn) {
  const HRSRC found = FindResourceW(nullptr, MAKEINTRESOURCEW(900), RT_RCDATA);
  ASSERT_TRUE(found);
  // The length comes from the resource, as linked bytes need not end in a NUL.
  const std::string_view text(static_cast<char*>(LockResource(LoadResource(nullptr, found))),
                              SizeofResource(nullptr, found));
  EXPECT_TRUE(text.starts_with("// A library for the tests to load."));
}

TEST(ProcessList, HoldsThisProgramUnderItsWindowsName) {
  HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  ASSERT_NE(snapshot, INVALID_HANDLE_VALUE);
  PROCESSENTRY32W entry{};
  // The zeroed entry has a dwSize of 0, which is refused before anything is copied.
  EXPECT_FALSE(Process32FirstW(snapshot, &entry)) << "its size is not set";
  entry.dwSize = sizeof entry;
  bool found = false;
  for (BOOL more = Process32FirstW(snapshot, &entry); more;
       more = Process32NextW(snapshot, &entry)) {
    if (entry.th32ProcessID != static_cast<DWORD>(getpid())) continue;
    found = true;
    EXPECT_EQ(std::u16string(entry.szExeFile), u"compat_kernel_test.exe");
    EXPECT_EQ(entry.th32ParentProcessID, static_cast<DWORD>(getppid()));
  }
  // Shows that the loop stopped at the end of the list and not because of some other failure.
  EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
  EXPECT_TRUE(found);
  EXPECT_TRUE(CloseHandle(snapshot));
  // The handle is closed, so the snapshot can no longer be reached through it.
  EXPECT_FALSE(Process32FirstW(snapshot, &entry));
}

TEST(Privileges, AreNeverGranted) {
  const HANDLE self = INVALID_HANDLE_VALUE;  // the pseudo-handle of this process
  HANDLE token = nullptr;
  ASSERT_TRUE(OpenProcessToken(self, TOKEN_ADJUST_PRIVILEGES, &token));
  TOKEN_PRIVILEGES wanted{.PrivilegeCount = 1};
  EXPECT_FALSE(LookupPrivilegeValueW(nullptr, u"SeNoSuchPrivilege", &wanted.Privileges[0].Luid));
  ASSERT_TRUE(
      LookupPrivilegeValueW(nullptr, SE_INC_BASE_PRIORITY_NAME, &wanted.Privileges[0].Luid));
  wanted.Privileges[0].Attributes = SE_PRIVILEGE_ENABLED;
  EXPECT_TRUE(AdjustTokenPrivileges(token, FALSE, &wanted, 0, nullptr, nullptr));
  // The call above is TRUE although nothing was granted; a program has to look here to notice.
  EXPECT_EQ(GetLastError(), ERROR_NOT_ALL_ASSIGNED);
  EXPECT_TRUE(CloseHandle(token));
  EXPECT_FALSE(AdjustTokenPrivileges(token, FALSE, &wanted, 0, nullptr, nullptr));
}

}  // namespace
