/*
 * Runs the memory functions against the real system. The first test tries a range of access values
 * on a page and on a view, then the failures and the guard flag. The second shows what two views
 * of one mapping share: committed pages and their content, but not their protection.
 */
#include <gtest/gtest.h>
#include <orvane/platform/host_memory.h>
#include <windows.h>

namespace orvane::memory {
namespace {

// Also expects the region to be exactly one page, so the pages next to the address must differ in
// state or protection.
PageAccess AccessAt(const void* address) {
  size_t length = 0;
  PageAccess access = {};
  EXPECT_TRUE(QueryProtect(address, &length, &access));
  EXPECT_EQ(length, 4096u);
  return access;
}

TEST(HostMemory, TakesOnlyTheAccessesThatExist) {
  EXPECT_EQ(PageSize(), 4096u);
  EXPECT_EQ(AllocationGranularity(), 65536u);
  void* const page =
      AllocFixed(nullptr, 4096, AllocationType::kReserveCommit, PageAccess::kReadWrite);
  // Created with the widest access, so that a refused view is due to the view's own access value.
  const FileMappingHandle mapping =
      CreateFileMappingHandle(65536, PageAccess::kExecuteReadWrite, true);
  ASSERT_NE(mapping, kInvalidFileMapping);
  for (uint32_t value = 0; value < 10; ++value) {
    SCOPED_TRACE(value);
    const bool exists = value == 1 || value == 3 || value == 5 || value == 7;
    EXPECT_TRUE(Protect(page, 4096, PageAccess(value)));
    // Values without a name still succeed in Protect, but leave the page without access.
    EXPECT_EQ(AccessAt(page), exists ? PageAccess(value) : PageAccess::kNoAccess);
    void* const view = MapFileView(mapping, nullptr, 65536, PageAccess(value), 0);
    EXPECT_EQ(view != nullptr, exists);
    if (view) {
      EXPECT_TRUE(UnmapFileView(mapping, view, 65536));
    }
  }
  CloseFileMappingHandle(mapping);
  // 2 has no row in the table and becomes PAGE_NOACCESS, which a mapping cannot be created with.
  EXPECT_EQ(CreateFileMappingHandle(65536, PageAccess(2), false), kInvalidFileMapping);

  DWORD old;
  PageAccess old_access;
  // Set through Windows directly, because PageAccess cannot express a guard page.
  ASSERT_TRUE(VirtualProtect(page, 4096, PAGE_READWRITE | PAGE_GUARD, &old));
  EXPECT_TRUE(Protect(page, 4096, PageAccess::kReadOnly, &old_access));
  EXPECT_EQ(old_access, PageAccess::kReadWrite) << "the guard is not part of it";

  EXPECT_FALSE(AllocFixed(nullptr, 4096, AllocationType(0), PageAccess::kReadWrite));
  // Must fail without freeing the page, which the release below still needs.
  EXPECT_FALSE(DeallocFixed(page, 4096, DeallocationType(0)));
  EXPECT_TRUE(DeallocFixed(page, 4096, DeallocationType::kRelease)) << "whatever the size";
  EXPECT_FALSE(Protect(page, 4096, PageAccess::kReadOnly, &old_access));
  EXPECT_EQ(old_access, PageAccess::kNoAccess);
}

TEST(HostMemory, CommitsForAllViewsOfAMapping) {
  // Larger than 4 GB, so both halves of the size and of the offsets below matter. The views end at
  // 0x120000000, one byte past this length but within its last page.
  const FileMappingHandle mapping =
      CreateFileMappingHandle(0x11FFFFFFF, PageAccess::kReadWrite, false);
  auto* const low = static_cast<uint8_t*>(
      MapFileView(mapping, nullptr, 0x10000, PageAccess::kReadWrite, 0x11FFF0000));
  auto* const high = static_cast<uint8_t*>(
      MapFileView(mapping, nullptr, 0x10000, PageAccess::kReadWrite, 0x11FFF0000));
  ASSERT_TRUE(low && high);
  // Commits the page for the mapping as a whole, while the protection applies to this view alone;
  // the write through the other view therefore succeeds.
  ASSERT_TRUE(AllocFixed(low + 4096, 4096, AllocationType::kCommit, PageAccess::kNoAccess));
  high[4096] = 5;
  EXPECT_EQ(AccessAt(low + 4096), PageAccess::kNoAccess);
  EXPECT_EQ(AccessAt(high + 4096), PageAccess::kReadWrite);
  // One byte is enough to change the whole page, as protection works in pages.
  ASSERT_TRUE(Protect(low + 4096, 1, PageAccess::kReadOnly));
  EXPECT_EQ(low[4096], 5);
  UnmapFileView(mapping, low, 0x10000);
  UnmapFileView(mapping, high, 0x10000);
  CloseFileMappingHandle(mapping);
}

}  // namespace
}  // namespace orvane::memory
