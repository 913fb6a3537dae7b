/*
 * Checks that the buffer on the GPU holds what guest memory or the GPU wrote last, on devices with
 * and without tiled resources. The tests write through guest memory or FillByGpu, request ranges,
 * and compare what RequestAndRead downloads with the expected bytes. They also count recorded
 * commands, make device creations fail and parse a written trace. A submission has to be open
 * whenever something is recorded, so the helpers and tests open a new one after those steps that
 * close it.
 */
#include <orvane/graphics/d3d12/d3d12_shared_memory.h>

#include <gmock/gmock.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <snappy.h>

#include <cstring>
#include <deque>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "graphics/d3d12/deferred/testing/recording_list.h"
#include "graphics/d3d12/services/testing/test_services.h"
#include "graphics/shared_memory/testing/physical_block_test.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// The parameter says whether the device has tiled resources.
class D3D12SharedMemoryTest : public PhysicalBlockTest, public ::testing::WithParamInterface<bool> {
 protected:
  D3D12SharedMemoryTest() {
    EXPECT_TRUE(shared_.Initialize());
    // Without this, upload pages would not be reclaimed as submissions complete.
    services_.on_submissions_completed = [&] { shared_.CompletedSubmissionUpdated(); };
    services_.BeginSubmission(true);
  }
  // Done in the destructor's body while shared_ still exists, because the callback above uses it
  // and members are destroyed in reverse order, shared_ first.
  ~D3D12SharedMemoryTest() override { services_.Finish(); }

  void FillByGpu(uint32_t start, uint32_t length, uint8_t value) {
    // The range must have memory behind it before the copy; on the tiled device this request maps
    // the heaps.
    ASSERT_TRUE(shared_.RequestRange(start, length));
    const auto source =
        services_.GetConstantBufferPool().Request(services_.GetCurrentFrame(), length, 4);
    std::memset(source.data, value, length);
    shared_.UseAs(D3D12_RESOURCE_STATE_COPY_DEST);
    services_.SubmitBarriers();
    services_.GetDeferredCommandList().CopyBufferRegion(shared_.GetBuffer(), start, source.buffer,
                                                        source.offset, length);
    // From here the GPU's bytes are the newer ones. Guest memory keeps its old content, so a test
    // has to remember the value itself.
    shared_.RangeWrittenByGpu(start, length);
  }
  std::vector<uint8_t> RequestAndRead(uint32_t start, uint32_t length) {
    EXPECT_TRUE(shared_.RequestRange(start, length));
    // After the request, since an upload leaves the buffer in COPY_DEST.
    shared_.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
    auto bytes = services_.DownloadBuffer(shared_.GetBuffer(), start, length);
    services_.BeginSubmission(true);
    return bytes;
  }
  size_t CountRecorded(std::string_view method) {
    // Queued barriers are not in the list until submitted. Replaying the list doesn't consume it,
    // so counts grow during a submission and callers compare before and after.
    services_.SubmitBarriers();
    RecordingList list;
    services_.GetDeferredCommandList().Execute(&list, nullptr);
    return std::ranges::count_if(list.calls, [&](auto& call) { return call.starts_with(method); });
  }

  // The log comes first to catch messages from setting up the rest; shared_ comes last because it
  // holds references to the members above it.
  testing::CapturedLog log_{log::gpu_category()};
  TestServices services_{{.faults = {.no_tiled_resources = !GetParam()}}};
  TraceWriter trace_{memory_->physical_membase()};
  D3D12SharedMemory shared_{services_, *memory_, trace_};
};
INSTANTIATE_TEST_SUITE_P(, D3D12SharedMemoryTest, ::testing::Bool(),
                         [](const auto& info) { return info.param ? "Tiled" : "Committed"; });

// Both sides write 2 MiB across the border of two heaps. The GPU's pages are its own for a round,
// but lie between those of the CPU.
TEST_P(D3D12SharedMemoryTest, FollowsThreadsThatWriteThroughAllWindows) {
  // With 4 KiB pages this is 3 to 5 MiB into the block. If the block starts on a 4 MiB boundary,
  // the heaps meet at page 256.
  constexpr uint32_t kPages = 512, kStart = kBlock + (3 << 20), kSize = kPages * kPage;
  std::mt19937 random(1);
  // Carried over from round to round: a page leaves only when the CPU writes to it.
  std::map<uint32_t, uint8_t> newer_on_gpu;  // By page.
  struct Watch {
    uint32_t page;
    int fired = 0;
    SharedMemory::WatchHandle handle = nullptr;
  };
  // Makes the pages valid, so that writes in the first round already have something to invalidate.
  RequestAndRead(kStart, kSize);

  for (int round = 0; round < testing::Rounds(25, 1000); ++round) {
    std::deque<Watch> watches(40);
    for (Watch& watch : watches) {
      watch.page = random() % kPages;
      watch.handle = shared_.WatchMemoryRange(
          kStart + watch.page * kPage, 1,
          [](const auto&, void*, void* data, uint64_t, bool) {
            ++static_cast<Watch*>(data)->fired;
          },
          nullptr, &watch, 0);
    }
    // Chosen before the writers start and not changed while they run, so the threads can read it
    // without a lock.
    std::set<uint32_t> gpu_pages;
    while (gpu_pages.size() < 20) gpu_pages.insert(random() % kPages);

    // One set per writer, for the same reason.
    std::array<std::set<uint32_t>, kWindows.size()> cpu_pages;
    std::atomic<int> writers_left = kWindows.size();
    std::vector<std::jthread> writers;
    for (size_t window = 0; window < kWindows.size(); ++window) {
      writers.emplace_back([&, window, own = std::mt19937(random())]() mutable {
        for (int i = 0; i < 60; ++i) {
          // The window number picks the byte within a word: word 1025 in window 2 is offset 4102,
          // on page 1. With up to four windows, threads meet on the same pages but not on the same
          // byte.
          const uint32_t offset = own() % (kSize / 4) * 4 + window;
          if (gpu_pages.contains(offset / kPage)) continue;
          Write<uint8_t>(kStart + offset, own(), window);
          cpu_pages[window].insert(offset / kPage);
        }
        --writers_left;
      });
    }
    const auto disturb = [&] {
      const uint32_t offset = random() % kSize;
      // The offset is below kSize, so the divisor is at least 1 and the range ends inside the
      // tested area. A length of 0 is possible and must succeed too.
      EXPECT_TRUE(
          shared_.RequestRange(kStart + offset, random() % std::min(kSize - offset, 100 * kPage)));
      if (random() % 8 == 0) shared_.UpdateValidPageSnapshot();
    };
    for (const uint32_t page : gpu_pages) {
      FillByGpu(kStart + page * kPage, kPage, newer_on_gpu[page] = random());
      disturb();
    }
    for (int i = 0; i < 300 && writers_left; ++i) disturb();
    // Joins the threads. Only after this can their page sets be read.
    writers.clear();

    std::set<uint32_t> written = gpu_pages;
    for (const auto& pages : cpu_pages) {
      // A CPU write takes the whole page back: the next upload replaces all its bytes by those of
      // guest memory, including what the GPU wrote in earlier rounds.
      for (const uint32_t page : pages) newer_on_gpu.erase(page), written.insert(page);
    }
    for (const Watch& watch : watches) {
      EXPECT_LE(watch.fired, 1);
      // A watch must fire if its page was written. It may also fire without that, but not twice.
      EXPECT_GE(watch.fired, written.contains(watch.page)) << "round " << round;
      // Those that did not fire still point into the deque and have to go before it does.
      if (!watch.fired) shared_.UnwatchMemoryRange(watch.handle);
    }
    // Guest memory is the base, overlaid with the pages where the GPU is ahead.
    std::vector<uint8_t> expected(Physical(kStart), Physical(kStart) + kSize);
    for (const auto& [page, value] : newer_on_gpu)
      std::memset(&expected[page * kPage], value, kPage);
    ASSERT_TRUE(RequestAndRead(kStart, kSize) == expected) << "round " << round;
    services_.EndSubmission(true);
    services_.BeginSubmission(true);
  }
}

TEST_P(D3D12SharedMemoryTest, UploadsInPiecesUpToTheEndOfMemory) {
  constexpr uint32_t kSize = 1000 * kPage, kStart = SharedMemory::kBufferSize - kSize;
  std::generate_n(Physical(kStart), kSize, std::minstd_rand(GetParam() + 1));
  ASSERT_TRUE(shared_.RequestRange(kStart, kSize));
  // 1000 pages are 4,096,000 bytes, more than one upload page of 2 MiB but less than two. Counted
  // before the download, which closes the submission.
  EXPECT_EQ(CountRecorded("CopyBufferRegion"), 2u);
  EXPECT_EQ(std::memcmp(RequestAndRead(kStart, kSize).data(), Physical(kStart), kSize), 0);
  EXPECT_EQ(::testing::Value(log_.lines(), Contains(HasSubstr("a full 512 MB buffer"))),
            !GetParam());
}

TEST_P(D3D12SharedMemoryTest, WritersWaitForEachOtherOnlyAfterWrites) {
  const auto barriers_for = [&](D3D12_RESOURCE_STATES state) {
    const size_t before = CountRecorded("ResourceBarrier");
    shared_.UseAs(state);
    return CountRecorded("ResourceBarrier") - before;
  };
  // A new buffer is in COPY_DEST, so this mark has no effect and the next line expects no barrier.
  shared_.MarkUAVWritesCommitNeeded();
  EXPECT_EQ(barriers_for(D3D12_RESOURCE_STATE_COPY_DEST), 0u);
  EXPECT_EQ(barriers_for(D3D12_RESOURCE_STATE_UNORDERED_ACCESS), 1u);
  EXPECT_EQ(barriers_for(D3D12_RESOURCE_STATE_UNORDERED_ACCESS), 0u);
  shared_.MarkUAVWritesCommitNeeded();
  // The state stays the same, so this one is a UAV barrier; it also clears the mark, hence the 0
  // after it.
  EXPECT_EQ(barriers_for(D3D12_RESOURCE_STATE_UNORDERED_ACCESS), 1u);
  EXPECT_EQ(barriers_for(D3D12_RESOURCE_STATE_UNORDERED_ACCESS), 0u);
}

TEST_P(D3D12SharedMemoryTest, RecoversFromFailedCreations) {
  const char* const kOfRequest[] = {"Failed to create a tile heap",
                                    "Failed to get an upload buffer"};
  Write<uint8_t>(kBlock, 42);
  // A tiled request creates a heap and then an upload buffer, a committed one just the latter. So
  // n = 1 and 2 give messages 0 and 1 when tiled, and n = 1 gives message 1 otherwise.
  for (int n = 1; n <= 1 + GetParam(); ++n) {
    compat::FailDeviceCreation(n);
    EXPECT_FALSE(shared_.RequestRange(kBlock, 1));
    EXPECT_THAT(log_.lines().back(), HasSubstr(kOfRequest[n - GetParam()]));
  }
  // Shows that the failed requests didn't leave the page marked as valid.
  EXPECT_THAT(RequestAndRead(kBlock, 1), ElementsAre(42));

  services_.AwaitAllQueueOperationsCompletion();
  shared_.Shutdown();
  const char* const kOfSetUp[] = {GetParam() ? "512 MB tiled buffer" : "create the 512 MB buffer",
                                  "descriptor heap"};
  // The first creation is the buffer, the second the descriptor heap. Each failed attempt must
  // clean up well enough for the next.
  for (int n = 1; n <= 2; ++n) {
    compat::FailDeviceCreation(n);
    EXPECT_FALSE(shared_.Initialize());
    EXPECT_THAT(log_.lines().back(), HasSubstr(kOfSetUp[n - 1]));
  }
  ASSERT_TRUE(shared_.Initialize());
  services_.BeginSubmission(true);
  EXPECT_THAT(RequestAndRead(kBlock, 1), ElementsAre(42));
}

TEST_P(D3D12SharedMemoryTest, ATraceGetsWhatOnlyTheGpuHasAndThenTheUploads) {
  EXPECT_FALSE(shared_.InitializeTraceSubmitDownloads());
  FillByGpu(kBlock, 2 * kPage, 'a');
  FillByGpu(kBlock + 9 * kPage, kPage, 'b');
  // Written by the CPU and uploaded before the trace is open, so the trace can get it only from a
  // later upload.
  std::memset(Physical(kBlock + 2 * kPage), 'c', kPage);
  ASSERT_TRUE(shared_.RequestRange(kBlock, 3 * kPage));

  const testing::TempFolder folder;
  ASSERT_TRUE(trace_.Open(folder / "trace", 0));
  ASSERT_TRUE(shared_.InitializeTraceSubmitDownloads());
  // The readback buffer may be mapped only after the GPU has filled it.
  ASSERT_TRUE(services_.AwaitAllQueueOperationsCompletion());
  shared_.InitializeTraceCompleteDownloads();
  services_.BeginSubmission(true);
  RequestAndRead(kBlock, 3 * kPage);
  trace_.Close();

  const std::string file = testing::ReadText(folder / "trace");
  std::vector<std::pair<uint32_t, std::string>> reads;
  for (size_t at = 48; at < file.size();) {
    struct {
      // Five 32-bit words, 20 bytes, precede the Snappy data of a record; encoded_size leads to
      // the next one.
      uint32_t type, address, encoding, encoded_size, size;
    } record;
    at += file.copy(reinterpret_cast<char*>(&record), sizeof record, at);
    ASSERT_TRUE(snappy::Uncompress(&file[at], record.encoded_size,
                                   &reads.emplace_back(record.address, "").second));
    at += record.encoded_size;
  }
  // Downloads come first, in order of address, and then the upload, although 'c' lies below 'b' in
  // memory.
  EXPECT_TRUE((reads == decltype(reads){{kBlock, std::string(2 * kPage, 'a')},
                                        {kBlock + 9 * kPage, std::string(kPage, 'b')},
                                        {kBlock + 2 * kPage, std::string(kPage, 'c')}}));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
