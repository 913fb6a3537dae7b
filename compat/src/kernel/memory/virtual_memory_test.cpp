/*
 * Checks the virtual memory calls in two ways. Small tests pin down errors, rounding and reported
 * protections with fixed requests. Larger ones apply random requests both to real memory and to
 * Model, a plain record of what each page should hold and allow, and compare the two after every
 * step. HostProbe supplies the host's own view of a page, so the reported table and the actual
 * access are checked separately. The last test uses up the host's mappings to see that refused
 * changes leave the two in agreement.
 */
#include <errhandlingapi.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <handleapi.h>
#include <memoryapi.h>
#include <sys/mman.h>
#include <sysinfoapi.h>
#include <unistd.h>
#include <winerror.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <random>
#include <vector>

namespace {

constexpr size_t kPage = 4096;
constexpr size_t kGranule = 65536;

MEMORY_BASIC_INFORMATION Query(const void* address) {
  MEMORY_BASIC_INFORMATION information;
  EXPECT_EQ(VirtualQuery(address, &information, sizeof information), sizeof information);
  return information;
}

// Asks the system itself whether it would read or write a byte there: it fills and reads buffers
// without faulting.
class HostProbe {
 public:
  // The nameless memory file is only a channel: its first byte is overwritten on each use.
  HostProbe() : file_(memfd_create("", MFD_CLOEXEC)) {}
  ~HostProbe() { close(file_); }

  // Nothing when the byte cannot be read.
  std::optional<char> Load(const void* address) const {
    char value;
    // The kernel reads the byte on behalf of pwrite, so a closed page makes the call fail instead
    // of raising a signal. Only then is the byte fetched back from the file.
    if (pwrite(file_, address, 1, 0) != 1 || pread(file_, &value, 1, 0) != 1) return std::nullopt;
    return value;
  }
  // The same path backwards: pread makes the kernel write into the page. A successful probe really
  // changes the byte, so callers that compare contents must keep track of it.
  bool Store(void* address, char value) const {
    return pwrite(file_, &value, 1, 0) == 1 && pread(file_, address, 1, 0) == 1;
  }

 private:
  int file_;
};

TEST(SystemInfo, SaysWhatTheGuestsAddressMapDependsOn) {
  SYSTEM_INFO information;
  GetSystemInfo(&information);
  EXPECT_EQ(information.dwPageSize, 4096u);
  EXPECT_EQ(information.dwAllocationGranularity, 65536u);
  EXPECT_GE(information.dwNumberOfProcessors, 1u);
  // Processor 0 is always in the mask.
  EXPECT_TRUE(information.dwActiveProcessorMask & 1);
}

TEST(VirtualAlloc, ReportsWrongRequests) {
  char* const region =
      static_cast<char*>(VirtualAlloc(nullptr, 4 * kGranule, MEM_RESERVE, PAGE_READWRITE));
  ASSERT_TRUE(region);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(region) % kGranule, 0u);

  struct Case {
    int line;
    void* address;
    size_t size;
    DWORD type, protect;
    DWORD error;
  };
  // 1 << 60 bytes is more than the address space can hold. In the last two rows the first address
  // lies in the live reservation and so cannot be reserved again, and the commit starts in its
  // last granule but runs one granule past its end.
  const Case cases[] = {
      {__LINE__, nullptr, 0, MEM_RESERVE, PAGE_READWRITE, ERROR_INVALID_PARAMETER},
      {__LINE__, nullptr, kPage, 0, PAGE_READWRITE, ERROR_INVALID_PARAMETER},
      {__LINE__, nullptr, kPage, MEM_RELEASE, PAGE_READWRITE, ERROR_INVALID_PARAMETER},
      {__LINE__, nullptr, kPage, MEM_RESERVE, 0, ERROR_INVALID_PARAMETER},
      {__LINE__, nullptr, kPage, MEM_RESERVE, PAGE_READONLY | PAGE_READWRITE,
       ERROR_INVALID_PARAMETER},
      {__LINE__, nullptr, kPage, MEM_COMMIT, PAGE_NOACCESS | PAGE_GUARD, ERROR_INVALID_PARAMETER},
      {__LINE__, nullptr, size_t{1} << 60, MEM_RESERVE, PAGE_READWRITE, ERROR_INVALID_PARAMETER},
      {__LINE__, region + kGranule, kPage, MEM_RESERVE, PAGE_READWRITE, ERROR_INVALID_ADDRESS},
      {__LINE__, region + 3 * kGranule, 2 * kGranule, MEM_COMMIT, PAGE_READWRITE,
       ERROR_INVALID_ADDRESS},
  };
  for (const Case& c : cases) {
    // Each row starts from a cleared error, so that a code left by an earlier one cannot satisfy
    // it.
    SetLastError(0);
    EXPECT_EQ(VirtualAlloc(c.address, c.size, c.type, c.protect), nullptr) << "line " << c.line;
    EXPECT_EQ(GetLastError(), c.error) << "line " << c.line;
  }
  EXPECT_TRUE(VirtualFree(region, 0, MEM_RELEASE));
  EXPECT_FALSE(VirtualAlloc(region, kPage, MEM_COMMIT, PAGE_READWRITE)) << "nothing is reserved";
}

TEST(VirtualAlloc, RoundsToGranulesAndPages) {
  // Finds four free granules whose address the rest of the test can ask for by name.
  char* const hole =
      static_cast<char*>(VirtualAlloc(nullptr, 4 * kGranule, MEM_RESERVE, PAGE_READWRITE));
  ASSERT_TRUE(VirtualFree(hole, 0, MEM_RELEASE));

  // A reservation starts at its granule and ends with the page of its last byte.
  void* const region =
      VirtualAlloc(hole + kPage + 5, kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE);
  ASSERT_EQ(region, hole);
  // The request starts at byte 4101 of the granule and ends before byte 8197, in the third page.
  // As the start moves down to the granule, all three pages are reserved and committed.
  EXPECT_EQ(Query(hole).RegionSize, 3 * kPage);
  EXPECT_EQ(Query(hole).State, MEM_COMMIT);
  EXPECT_EQ(Query(hole + 3 * kPage).State, MEM_FREE);

  // A commit takes every page that the range touches.
  ASSERT_TRUE(VirtualFree(hole, 0, MEM_RELEASE));
  ASSERT_EQ(VirtualAlloc(hole, 4 * kGranule, MEM_RESERVE, PAGE_READONLY), hole);
  // Bytes 8096 to 8295 cross the page boundary at 8192, so pages 1 and 2 are committed and the
  // result is the start of page 1.
  EXPECT_EQ(VirtualAlloc(hole + kPage + 4000, 200, MEM_COMMIT, PAGE_READWRITE), hole + kPage);
  const MEMORY_BASIC_INFORMATION committed = Query(hole + kPage + 1);
  EXPECT_EQ(committed.BaseAddress, hole + kPage);
  EXPECT_EQ(committed.AllocationBase, hole);
  // The protection given with the reservation stays on record, whatever its pages are committed
  // with later.
  EXPECT_EQ(committed.AllocationProtect, PAGE_READONLY);
  EXPECT_EQ(committed.RegionSize, 2 * kPage);
  EXPECT_EQ(committed.Protect, PAGE_READWRITE);
  EXPECT_EQ(committed.Type, MEM_PRIVATE);
  const MEMORY_BASIC_INFORMATION reserved = Query(hole + 3 * kPage);
  EXPECT_EQ(reserved.State, MEM_RESERVE);
  // The run reaches from page 3 to the end of the reservation, 61 of its 64 pages.
  EXPECT_EQ(reserved.RegionSize, 4 * kGranule - 3 * kPage);
  EXPECT_TRUE(VirtualFree(hole, 0, MEM_RELEASE));
}

TEST(VirtualFree, ReportsWrongRequests) {
  char* const region = static_cast<char*>(
      VirtualAlloc(nullptr, 2 * kGranule, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
  // A release cannot be partial: the size must be 0 and the address the start of the reservation.
  // Decommitting and releasing are also separate requests that cannot be combined.
  EXPECT_FALSE(VirtualFree(region, kPage, MEM_RELEASE));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
  EXPECT_FALSE(VirtualFree(region + kGranule, 0, MEM_RELEASE));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_ADDRESS);
  EXPECT_FALSE(VirtualFree(region, 0, MEM_RELEASE | MEM_DECOMMIT));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
  EXPECT_FALSE(VirtualFree(region + kPage, 0, MEM_DECOMMIT)) << "size 0 needs the region's start";
  EXPECT_TRUE(VirtualFree(region, 0, MEM_DECOMMIT));
  // Size 0 at the start decommits everything, and the pages become one reserved run again. The
  // reservation itself remains until it is released.
  EXPECT_EQ(Query(region).RegionSize, 2 * kGranule);
  EXPECT_EQ(Query(region).State, MEM_RESERVE);
  EXPECT_TRUE(VirtualFree(region, 0, MEM_RELEASE));
  EXPECT_FALSE(VirtualFree(region, 0, MEM_RELEASE));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_ADDRESS);
}

TEST(VirtualProtect, ReportsTheFirstPagesProtectionAndWrongRequests) {
  char* const region =
      static_cast<char*>(VirtualAlloc(nullptr, kGranule, MEM_RESERVE, PAGE_READWRITE));
  ASSERT_TRUE(VirtualAlloc(region, 2 * kPage, MEM_COMMIT, PAGE_READWRITE));
  ASSERT_TRUE(VirtualAlloc(region + 2 * kPage, kPage, MEM_COMMIT, PAGE_READONLY));
  DWORD old = 0;
  // Bytes 4105 to 8200 touch pages 1 and 2. The old protection comes from page 1 alone, although
  // page 2 was already read-only.
  EXPECT_TRUE(VirtualProtect(region + kPage + 9, kPage, PAGE_READONLY, &old));
  EXPECT_EQ(old, PAGE_READWRITE);
  EXPECT_EQ(Query(region + kPage).RegionSize, 2 * kPage) << "both pages it touches changed";

  // The guard is kept in another form in the page table, so reading it back checks the translation
  // in both directions.
  EXPECT_TRUE(VirtualProtect(region, 1, PAGE_READWRITE | PAGE_GUARD, &old));
  EXPECT_TRUE(VirtualProtect(region, 1, PAGE_READWRITE, &old));
  EXPECT_EQ(old, PAGE_READWRITE | PAGE_GUARD);

  // Pages 0 to 2 are committed and page 3 is not. The check of the whole range has to come before
  // any change, or page 0 would be read-only by now.
  EXPECT_FALSE(VirtualProtect(region, 4 * kPage, PAGE_READONLY, &old)) << "one is not committed";
  EXPECT_EQ(GetLastError(), ERROR_INVALID_ADDRESS);
  EXPECT_EQ(Query(region).Protect, PAGE_READWRITE) << "a refused change changes nothing";
  EXPECT_FALSE(VirtualProtect(region, kPage, PAGE_READONLY, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_NOACCESS);
  EXPECT_TRUE(VirtualFree(region, 0, MEM_RELEASE));
}

TEST(VirtualQuery, ReportsWrongRequests) {
  MEMORY_BASIC_INFORMATION information;
  // One byte short of the structure is refused, and the result is 0 rather than a partial answer.
  EXPECT_EQ(VirtualQuery(nullptr, &information, sizeof information - 1), 0u);
  EXPECT_EQ(GetLastError(), ERROR_BAD_LENGTH);
  EXPECT_EQ(VirtualQuery(reinterpret_cast<void*>(~uintptr_t{0}), &information, sizeof information),
            0u);
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
}

// Pages of one mapping, or of private memory, seen through some views: what each page holds and
// what each view lets one do with it.
class Model {
 public:
  // first is the page of the mapping at which the view starts, so page i of the view is page first
  // + i of the mapping. Protection belongs to the view; whether a page is committed, and what it
  // holds, belongs to the mapping.
  struct View {
    char* address;
    size_t first, count;
    DWORD access;
    std::vector<DWORD> protect;  // 0 while the page is not committed
  };

  explicit Model(size_t pages) : committed_(pages), value_(pages) {}

  // A new view gets its full access on pages already committed, even where other views have
  // narrowed theirs.
  void AddView(char* address, size_t first, size_t count, DWORD access) {
    View view{address, first, count, access, std::vector<DWORD>(count)};
    for (size_t page = 0; page < count; ++page) {
      if (committed_[first + page]) view.protect[page] = access;
    }
    views.push_back(std::move(view));
  }

  // A read-only view accepts anything except PAGE_READWRITE. This suffices for the three
  // protections the tests draw from, none of which allows execution.
  static bool Allows(DWORD access, DWORD protect) {
    return access == PAGE_READWRITE || protect != PAGE_READWRITE;
  }

  // A page committed for the first time opens in every view that shows it, with that view's own
  // access; the requested protection then applies only to the view used. With the first three
  // views of the mapping test, committing page 40 through the first as PAGE_NOACCESS makes page 24
  // of the second read-only and page 8 of the third writable, while the first stays closed.
  bool Commit(size_t through, size_t first, size_t count, DWORD protect) {
    if (!Allows(views[through].access, protect)) return false;
    for (size_t page = 0; page < count; ++page) {
      const size_t shared = views[through].first + first + page;
      // Committing a page again must not reset the protection that other views have set for it
      // since.
      if (!committed_[shared]) {
        for (View& view : views) {
          if (shared >= view.first && shared < view.first + view.count) {
            view.protect[shared - view.first] = view.access;
          }
        }
      }
      committed_[shared] = true;
      // Comes after the loop over the views, which has just given this one its full access as
      // well.
      views[through].protect[first + page] = protect;
    }
    return true;
  }
  bool Protect(size_t through, size_t first, size_t count, DWORD protect) {
    View& view = views[through];
    const auto begin = view.protect.begin() + static_cast<ptrdiff_t>(first);
    const auto end = begin + static_cast<ptrdiff_t>(count);
    // Both refusals come before the fill, so a range with a single uncommitted page leaves the
    // others as they were.
    if (!Allows(view.access, protect) || std::find(begin, end, 0u) != end) return false;
    std::fill(begin, end, protect);
    return true;
  }
  // Private memory only.
  void Decommit(size_t first, size_t count) {
    // A decommitted page loses its contents and reads as zero when committed again. Private memory
    // has just one view, so views[0] is all there is to close.
    for (size_t page = first; page < first + count; ++page) {
      committed_[page] = false;
      value_[page] = 0;
      views[0].protect[page] = 0;
    }
  }

  // Loads, stores and queries each page through each view. The stores are part of the test: a byte
  // written through one view updates the shared value, and views checked later must load exactly
  // that byte.
  void Check(const HostProbe& probe, std::minstd_rand& random) {
    for (const View& view : views) {
      for (size_t page = 0; page < view.count; ++page) {
        char* const address = view.address + page * kPage;
        const DWORD protect = view.protect[page];
        char& value = value_[view.first + page];
        const auto loaded = probe.Load(address);
        // Uncommitted pages and PAGE_NOACCESS look the same to the probe; the query below tells
        // them apart by State.
        ASSERT_EQ(loaded.has_value(), protect == PAGE_READONLY || protect == PAGE_READWRITE);
        if (loaded) {
          ASSERT_EQ(*loaded, value);
        }
        const char next = static_cast<char>(random());
        // A store is tried even where it must fail, since a page left writable by mistake would
        // not show up in a load.
        ASSERT_EQ(probe.Store(address, next), protect == PAGE_READWRITE);
        if (protect == PAGE_READWRITE) value = next;

        const MEMORY_BASIC_INFORMATION information = Query(address);
        ASSERT_EQ(information.Protect, protect);
        ASSERT_EQ(information.State, protect ? MEM_COMMIT : MEM_RESERVE);
        const auto rest = view.protect.begin() + static_cast<ptrdiff_t>(page);
        // The expected region runs from this page to the first with another protection or to the
        // view's end. Three equal pages in a row must therefore report three, two and one pages.
        const auto run =
            std::find_if(rest, view.protect.end(), [&](DWORD other) { return other != protect; });
        ASSERT_EQ(information.RegionSize, static_cast<size_t>(run - rest) * kPage);
      }
    }
  }

  std::vector<View> views;

 private:
  // Both are indexed by page of the mapping, not of a view. One byte stands for a page's contents,
  // as the probe touches only the first.
  std::vector<bool> committed_;
  std::vector<char> value_;
};

constexpr DWORD kProtections[] = {PAGE_NOACCESS, PAGE_READONLY, PAGE_READWRITE};

// first must stay declared before count, because members are initialized in that order and count
// depends on it. The range is never empty and never leaves the pages: with 40 pages and first 39,
// count can only be 1.
struct RandomRange {
  RandomRange(std::minstd_rand& random, size_t pages)
      : first(random() % pages), count(1 + random() % (pages - first)) {}
  size_t first, count;
};

TEST(VirtualMemory, BehavesAsTheModelThroughSeveralViews) {
  constexpr size_t kPages = 5 * kGranule / kPage;
  // SEC_RESERVE leaves the pages uncommitted, so the steps below can commit them bit by bit.
  const HANDLE mapping = CreateFileMappingW(
      INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE | SEC_RESERVE, 0, kPages * kPage, nullptr);
  ASSERT_TRUE(mapping);
  Model model(kPages);
  const auto add_view = [&](size_t first_granule, size_t granules, DWORD access) {
    void* const view =
        MapViewOfFile(mapping, access == PAGE_READWRITE ? FILE_MAP_ALL_ACCESS : FILE_MAP_READ, 0,
                      static_cast<DWORD>(first_granule * kGranule), granules * kGranule);
    ASSERT_TRUE(view);
    constexpr size_t kPagesPerGranule = kGranule / kPage;
    model.AddView(static_cast<char*>(view), first_granule * kPagesPerGranule,
                  granules * kPagesPerGranule, access);
  };
  // The views show pages 0 to 79, 16 to 63 and 32 to 79 of the mapping, so pages 32 to 63 are seen
  // through all three.
  add_view(0, 5, PAGE_READWRITE);
  add_view(1, 3, PAGE_READONLY);
  add_view(2, 3, PAGE_READWRITE);

  const HostProbe probe;
  // A fixed seed makes each run take the same steps, so the step number in a failure is enough to
  // find it again.
  std::minstd_rand random(1);
  for (int step = 0; step < 300; ++step) {
    SCOPED_TRACE(step);
    // Has to happen before a reference to a view is taken below, as adding one may move the whole
    // vector.
    if (step == 100) add_view(0, 4, PAGE_READWRITE);  // finds some pages committed
    const size_t through = random() % model.views.size();
    const Model::View& view = model.views[through];
    const RandomRange range(random, view.count);
    char* const address = view.address + range.first * kPage;
    const DWORD protect = kProtections[random() % 3];
    DWORD old;
    switch (random() % 4) {
      case 0:
        // Pages of a mapping are never decommitted, so commits add up. At most six at a time leave
        // uncommitted pages around for more of the steps.
        ASSERT_EQ(VirtualAlloc(address, std::min(range.count, size_t{6}) * kPage, MEM_COMMIT,
                               protect) != nullptr,
                  model.Commit(through, range.first, std::min(range.count, size_t{6}), protect));
        break;
      case 1:
        // The model is not told about this request, so the check after it also shows that the
        // refusal changed nothing.
        ASSERT_FALSE(VirtualFree(address, range.count * kPage, MEM_DECOMMIT));
        ASSERT_EQ(GetLastError(), ERROR_INVALID_PARAMETER) << "a mapping keeps its pages";
        break;
      default:
        ASSERT_EQ(VirtualProtect(address, range.count * kPage, protect, &old) != 0,
                  model.Protect(through, range.first, range.count, protect));
    }
    // A fatal failure inside Check only leaves Check. This ends the test at the first step that
    // differs, before later steps build on a wrong state.
    ASSERT_NO_FATAL_FAILURE(model.Check(probe, random));
  }
  for (const Model::View& view : model.views) EXPECT_TRUE(UnmapViewOfFile(view.address));
  EXPECT_TRUE(CloseHandle(mapping));
}

TEST(VirtualMemory, BehavesAsTheModelInPrivateMemory) {
  constexpr size_t kPages = 40;
  Model model(kPages);
  model.AddView(
      static_cast<char*>(VirtualAlloc(nullptr, kPages * kPage, MEM_RESERVE, PAGE_READWRITE)), 0,
      kPages, PAGE_READWRITE);
  const HostProbe probe;
  std::minstd_rand random(2);
  for (int step = 0; step < 300; ++step) {
    SCOPED_TRACE(step);
    const RandomRange range(random, kPages);
    char* const address = model.views[0].address + range.first * kPage;
    const DWORD protect = kProtections[random() % 3];
    DWORD old;
    switch (random() % 3) {
      case 0:
        // The only view is writable and the range lies inside the reservation, so a commit has no
        // reason to be refused, whether or not pages were committed before.
        ASSERT_TRUE(VirtualAlloc(address, range.count * kPage, MEM_COMMIT, protect));
        model.Commit(0, range.first, range.count, protect);
        break;
      case 1:
        // Uncommitted pages in the range are no error: decommitting them again succeeds too.
        ASSERT_TRUE(VirtualFree(address, range.count * kPage, MEM_DECOMMIT));
        model.Decommit(range.first, range.count);
        break;
      default:
        // Fails exactly when the range includes an uncommitted page, which the model decides from
        // its own record.
        ASSERT_EQ(VirtualProtect(address, range.count * kPage, protect, &old) != 0,
                  model.Protect(0, range.first, range.count, protect));
    }
    ASSERT_NO_FATAL_FAILURE(model.Check(probe, random));
  }
  EXPECT_TRUE(VirtualFree(model.views[0].address, 0, MEM_RELEASE));
}

#ifndef __SANITIZE_ADDRESS__  // which needs mappings of its own all the time
TEST(VirtualMemory, StaysExactWhenTheSystemHasNoMappingsLeft) {
  // Linux limits the mappings of a process, by default to 65530. Each read-only page between
  // writable ones adds two, so changing every other one of 80,000 pages would need about 80,000.
  constexpr size_t kPages = 80'000;
  char* const region = static_cast<char*>(
      VirtualAlloc(nullptr, kPages * kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
  ASSERT_TRUE(region);
  const HANDLE mapping = CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr,
                                            PAGE_READWRITE | SEC_RESERVE, 0, kGranule, nullptr);
  char* const views[] = {
      static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0)),
      static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0)),
  };
  ASSERT_TRUE(views[0] && views[1]);
  DWORD old;
  // Starting at 1 and going on by 2 keeps a writable page on both sides of each changed one, so
  // neighbours cannot merge into one mapping.
  size_t page = 1;
  while (page < kPages && VirtualProtect(region + page * kPage, kPage, PAGE_READONLY, &old)) {
    page += 2;
  }
  // Taken at once, before the calls below can replace it. After the loop, page is the one that was
  // refused and page - 2 the last one changed.
  const DWORD error = GetLastError();
  const HostProbe probe;
  // Results are only collected while mappings are scarce. The assertions wait until the region is
  // released, because reporting a failure may allocate.
  const bool refused_is_open = probe.Store(region + page * kPage, 1);
  const bool last_is_watched = !probe.Store(region + (page - 2) * kPage, 1);
  const DWORD queried = Query(region + page * kPage).Protect;

  // A commit opens the page in all views or in none.
  bool committed = false, left_closed = true;
  for (char* view : views) {
    // The |= does not short-circuit, so the commit is tried through the second view whatever the
    // first one gave.
    committed |= VirtualAlloc(view + 3 * kPage, kPage, MEM_COMMIT, PAGE_READWRITE) != nullptr;
  }
  for (char* view : views) {
    left_closed &= !probe.Load(view + 3 * kPage) && Query(view + 3 * kPage).State == MEM_RESERVE;
  }

  // However far the system gets with a range of both kinds, the table says the same as it does.
  char* const last_watched = region + (page - 2) * kPage;
  // The range starts with the last read-only page and goes on with writable ones, so the host may
  // change a part of it before it runs out of mappings. Whether the call succeeds is left open;
  // only the agreement afterwards counts.
  VirtualProtect(last_watched, 10 * kPage, PAGE_NOACCESS, &old);
  size_t agreeing = 0;
  // Twelve pages are two more than the range has, so its far edge is looked at as well. A page
  // counts when loading and storing both match the reported protection.
  for (size_t i = 0; i < 12; ++i) {
    char* const address = last_watched + i * kPage;
    const DWORD protect = Query(address).Protect;
    agreeing += probe.Load(address).has_value() == (protect != PAGE_NOACCESS) &&
                probe.Store(address, 1) == (protect == PAGE_READWRITE);
  }
  // Whole runs need none.
  const bool opened = VirtualProtect(region, page * kPage, PAGE_READWRITE, &old);
  const bool is_open = probe.Store(last_watched, 1);
  ASSERT_TRUE(VirtualFree(region, 0, MEM_RELEASE));  // before anything here allocates

  // A larger page would mean that the loop ran to the end without a refusal, and then the results
  // below would say nothing about the limit.
  ASSERT_LT(page, kPages) << "the system has no such limit";
  EXPECT_EQ(error, ERROR_NOT_ENOUGH_MEMORY);
  EXPECT_TRUE(refused_is_open);
  EXPECT_TRUE(last_is_watched);
  EXPECT_EQ(queried, PAGE_READWRITE);
  EXPECT_FALSE(committed);
  EXPECT_TRUE(left_closed);
  EXPECT_EQ(agreeing, 12u);
  EXPECT_TRUE(opened);
  EXPECT_TRUE(is_open);
  for (char* view : views) UnmapViewOfFile(view);
  CloseHandle(mapping);
}
#endif

}  // namespace
