/*
 * Tests the pools that hand out upload memory and descriptors, and the tracker that tells which
 * submissions the GPU has finished. Some tests give the pools fixed submission numbers to pin down
 * exact offsets and refusals. The long random test takes the numbers from the tracker, reclaims
 * what has completed and checks that nothing still in use is handed out again.
 */
#include <gmock/gmock.h>
#include <orvane/ui/d3d12/d3d12_cpu_descriptor_pool.h>
#include <orvane/ui/d3d12/d3d12_descriptor_heap_pool.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_submission_tracker.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <map>
#include <random>
#include <set>

#include "testing/strict_device.h"

namespace orvane::ui::d3d12 {
namespace {

// The fixture asks for pages of one byte, yet the cases count on this size: the pool rounds a page
// up to 64 KiB.
constexpr size_t kPage = 65536;
constexpr auto kViews = D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV;
constexpr uint64_t kInvalid = D3D12DescriptorHeapPool::kHeapIndexInvalid;

class Pools : public ::testing::Test {
 protected:
  Pools() { tracker_.Initialize(provider_->GetDevice(), provider_->GetDirectQueue()); }

  // Declared first, so that it is in place before the provider is created and outlives everything
  // made from it.
  orvane::testing::StrictDevices strict_;
  const std::unique_ptr<D3D12Provider> provider_ = D3D12Provider::Create();
  D3D12UploadBufferPool uploads_{*provider_, 1};
  D3D12DescriptorHeapPool views_{provider_->GetDevice(), kViews, 16};
  D3D12SubmissionTracker tracker_;
};

TEST_F(Pools, UploadsFillAPageAndThenTakeAnother) {
  // Each row takes the used bytes from an empty page and then makes the request under test. After
  // 3 bytes, 5 at alignment 256 start at 256 and are granted 256, since the size is rounded up
  // too. After kPage - 100, a partial request at alignment 16 starts at kPage - 96 and gets the 96
  // bytes left. After kPage - 15, rounding up leaves nothing, so it moves to a new page.
  const struct {
    int line;
    size_t used;
    bool is_partial;
    size_t size, alignment;
    bool is_same_page;
    size_t offset, granted;
  } cases[] = {
      {__LINE__, 3, false, 5, 0, true, 3, 5},
      {__LINE__, 3, false, 5, 256, true, 256, 256},
      {__LINE__, kPage / 2, false, kPage, 4, false, 0, kPage},
      {__LINE__, 3, false, kPage + 1, 1, false, 0, 0},
      {__LINE__, 3, false, SIZE_MAX, 16, false, 0, 0},
      {__LINE__, kPage - 100, true, 1000, 16, true, kPage - 96, 96},
      {__LINE__, kPage - 15, true, 1000, 16, false, 0, 1008},
      {__LINE__, kPage, true, 3 * kPage, 16, false, 0, kPage},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    // Without this a row would start in whatever page the row before had left.
    uploads_.ClearCache();
    const auto first = uploads_.Request(1, c.used, 1);
    const auto next = c.is_partial ? uploads_.RequestPartial(1, c.size, c.alignment)
                                   : uploads_.Request(1, c.size, c.alignment);
    EXPECT_EQ(next.buffer == first.buffer, c.is_same_page);
    EXPECT_EQ(next.offset, c.offset);
    EXPECT_EQ(next.size, c.granted);
    // A refused request tests as false and must carry a zero address.
    EXPECT_EQ(next.gpu_address, next ? next.buffer->GetGPUVirtualAddress() + c.offset : 0);
  }
}

TEST_F(Pools, DescriptorRunsAreWholeInAnotherHeap) {
  uint32_t base = 99;
  const auto request = [&](uint64_t previous, uint32_t partial, uint32_t full) {
    // A statement of its own, so that the pair is built after the pool has written the base.
    const uint64_t heap = views_.Request(1, previous, partial, full, base);
    return std::pair(heap, base);
  };
  using ::testing::Pair;
  // With no previous heap the full 10 are taken, not the 2, so the next base is 10.
  EXPECT_THAT(request(kInvalid, 2, 10), Pair(0, 0));
  EXPECT_THAT(request(0, 0, 10), Pair(0, 10));
  // These 6 fill the heap to its 16. The next request needs only 1 more, but has to move to heap 1
  // and there takes its full 10.
  EXPECT_THAT(request(0, 6, 10), Pair(0, 10));
  EXPECT_THAT(request(0, 1, 10), Pair(1, 0));
  EXPECT_THAT(request(1, 1, 10), Pair(1, 10));
  // A partial run longer than the full one is refused, and so is a full run longer than a heap.
  EXPECT_EQ(request(1, 2, 1).first, kInvalid);
  EXPECT_EQ(request(1, 1, 17).first, kInvalid);
  // Heap numbers go on after clearing, so the caller's heap 1 is no longer current and a whole run
  // is taken from heap 2.
  views_.ClearCache();
  EXPECT_THAT(request(1, 1, 10), Pair(2, 0));
  EXPECT_THAT(request(2, 1, 10), Pair(2, 10));
}

TEST_F(Pools, TryAgainAfterAFailureAndForgetAnOldTimeline) {
  uint32_t base;
  // Uses up a whole page, so that the next request, even for one byte, has to create another.
  const auto first = uploads_.Request(1000, kPage, 1);
  compat::FailDeviceCreation(1);
  EXPECT_FALSE(uploads_.Request(1000, 1, 1));
  compat::FailDeviceCreation(1);
  EXPECT_EQ(views_.Request(1, kInvalid, 1, 1, base), kInvalid);
  // The same request that has just failed succeeds, so a failure leaves nothing behind that blocks
  // the pool.
  EXPECT_NE(views_.Request(1, kInvalid, 1, 1, base), kInvalid);
  uploads_.ChangeSubmissionTimeline();
  // The page was last used by submission 1000, which would look unfinished to a new timeline at 1.
  // Getting the same address shows that it was freed.
  EXPECT_EQ(uploads_.Request(1, kPage, 1).data, first.data);
}

TEST_F(Pools, NothingIsHandedOutWhileTheDeviceLagsAndPagesStayLevel) {
  constexpr uint64_t kLag = 3;
  std::mt19937 random(2);
  std::map<uint64_t, uint64_t> last_users;  // by the address of a block or a descriptor
  uint64_t heap = kInvalid;
  size_t most_pages = 0;
  for (uint64_t frame = 1; frame <= 10000; ++frame) {
    ASSERT_EQ(tracker_.GetCurrentSubmission(), frame);
    // In frame 10 this waits for 7 and leaves 8 and 9 unfinished.
    if (frame > kLag) tracker_.AwaitSubmissionCompletion(frame - kLag);
    const uint64_t completed = tracker_.GetCompletedSubmission();
    ASSERT_EQ(completed, frame > kLag ? frame - kLag : 0);
    uploads_.Reclaim(completed);
    views_.Reclaim(completed);

    const auto take = [&](uint64_t address) {
      // A new address yields 0, which passes. An address used in an unfinished frame, or twice in
      // this one, yields a number above the completed one and fails.
      ASSERT_LE(std::exchange(last_users[address], frame), completed);
    };
    for (int i = 0; i < 4; ++i) {
      constexpr size_t kBlock = 4096;
      // The alignment rounds the size to whole blocks: 30000 bytes become 8 blocks, or 32768
      // bytes, half a page.
      const auto upload = uploads_.Request(frame, 1 + random() % 30000, kBlock);
      for (size_t at = 0; at < upload.size; at += kBlock) take(uintptr_t(upload.data + at));
      const uint32_t count = 1 + random() % 7;
      uint32_t base;
      heap = views_.Request(frame, heap, count, count, base);
      for (uint32_t j = 0; j < count; ++j) {
        take(provider_->OffsetViewDescriptor(views_.GetCurrentHeapCPUStart(), base + j).ptr);
      }
    }
    ASSERT_TRUE(tracker_.NextSubmission());
    // Three frames of four requests can be unfinished. At two requests a page or more they fill
    // six pages, and one more allows for a run that starts in the middle of a page: seven.
    most_pages = std::max({most_pages, uploads_.page_count(), views_.page_count()});
  }
  // Any two requests fit into a page.
  EXPECT_LE(most_pages, 2 * kLag + 1);
}

TEST_F(Pools, TrackerWaitsOnlyForWhatHasEnded) {
  EXPECT_TRUE(tracker_.AwaitAllSubmissionsCompletion());
  tracker_.NextSubmission();
  tracker_.NextSubmission();
  EXPECT_EQ(tracker_.GetCompletedSubmission(), 0u);
  // Submission 3 is still open, so the wait fails, but it does wait for the two that have ended.
  EXPECT_FALSE(tracker_.AwaitSubmissionCompletion(3));
  EXPECT_EQ(tracker_.GetCompletedSubmission(), 2u);

  tracker_.NextSubmission();
  tracker_.Shutdown();
  EXPECT_FALSE(tracker_.NextSubmission());
  ASSERT_TRUE(tracker_.Initialize(provider_->GetDevice(), provider_->GetDirectQueue()));
  // The numbers go on after a restart instead of returning to 1, so those that callers still hold
  // keep their order.
  EXPECT_EQ(tracker_.GetCompletedSubmission(), 4u);
  EXPECT_EQ(tracker_.GetCurrentSubmission(), 5u);
}

TEST_F(Pools, SingleDescriptorsComeBackAndKeepTheirPool) {
  auto pool = std::make_shared<D3D12CpuDescriptorPool>(*provider_, kViews, 1);
  std::vector<D3D12CpuDescriptorPool::Descriptor> descriptors;
  std::set<size_t> handles;
  for (int i = 0; i < 5; ++i) {
    handles.insert(descriptors.emplace_back(pool->AllocateDescriptor()).GetHandle().ptr);
  }
  EXPECT_EQ(handles.size(), 5u);
  const size_t freed = descriptors[2].GetHandle().ptr;
  // The assignment frees the descriptor that element 2 had and leaves element 3 empty. Resetting
  // element 3 must then free nothing, so just one descriptor is there to be reused.
  descriptors[2] = std::move(descriptors[3]);
  descriptors[3].Reset();  // empty by now
  EXPECT_EQ(descriptors.emplace_back(pool->AllocateDescriptor()).GetHandle().ptr, freed);
  EXPECT_FALSE(handles.contains(pool->AllocateDescriptor().GetHandle().ptr));

  // The descriptors now hold the only references to the pool, which has to live until the last of
  // them is gone.
  const std::weak_ptr watched = std::exchange(pool, nullptr);
  EXPECT_FALSE(watched.expired());
  descriptors.clear();
  EXPECT_TRUE(watched.expired());
}

}  // namespace
}  // namespace orvane::ui::d3d12
