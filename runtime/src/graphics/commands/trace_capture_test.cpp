/*
 * Tests that trace files hold what the command processor ran, from the right start to the right
 * end. Random or handmade packets are submitted, the file is closed by a swap or by shutting the
 * system down, and its records are read back. For random packets the expected records come from
 * model_, which the fixture keeps beside the real processor; handmade ones have their records
 * spelled out. The rest covers refused requests, files that cannot be made and a shutdown in the
 * middle of work.
 */
#include <orvane/core/cvar.h>
#include <cstring>
#include <fstream>
#include <thread>

#include "graphics/commands/testing/gpu_test.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::cmd {
namespace {

using orvane::testing::CapturedLog;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using Records = std::vector<TraceRecord>;

class TraceCaptureTest : public GpuTest {
 protected:
  // The default name is that of a streaming trace with no title loaded, whose id is 0.
  Records ReadTrace(std::string_view name = "00000000_stream.xtr") {
    return ReadTraceFile(folder_ / name);
  }

  // The model does not know where submissions are cut and where packets lie.
  void ExpectTheModelsTrace(Records records) {
    // Stops here on a short file, before the first two records are looked at and erased.
    ASSERT_GE(records.size(), 2u);
    EXPECT_EQ(records[0].type, TraceRecord::kRegisters);
    EXPECT_EQ(records[1].type, TraceRecord::kGamma);
    records.erase(records.begin(), records.begin() + 2);
    // Relies on the order of the enumeration: the records that begin and end a run have the lowest
    // values.
    std::erase_if(records,
                  [](const TraceRecord& record) { return record.type <= TraceRecord::kRunEnd; });
    ASSERT_EQ(records.size(), model_.trace.size());
    for (size_t i = 0; i < records.size(); ++i) {
      // The model leaves these addresses at 0, so the real ones are wiped before comparing.
      if (records[i].type == TraceRecord::kPacketStart) records[i].address = 0;
      ASSERT_EQ(records[i], model_.trace[i]) << i;
    }
  }

  orvane::testing::TempFolder folder_;
};

TEST_F(TraceCaptureTest, AStreamTraceHoldsAllThatRan) {
  // Both flags must be set before the restart for the new system to trace from its first run,
  // preamble included.
  cvar::SetFlagByName("trace_gpu_stream", "true");
  cvar::SetFlagByName("trace_gpu_prefix", folder_.path().string());
  gpu_.Restart();
  gpu_.NewRing(4);
  Submit(random_.Preamble());
  Submit(SomePackets(3000));
  // Closes the file, which has to happen before it is read.
  gpu_.graphics().Shutdown();
  ExpectTheModelsTrace(ReadTrace());
}

TEST_F(TraceCaptureTest, RecordsSayWhereThingsLay) {
  const uint32_t ring = gpu_.NewRing(2).address();
  // Two words for the register and five fillers make 7 words, or 28 bytes, which is where the
  // traced run starts below. The 77 must turn up in the opening registers though it was written
  // before the trace.
  Submit(NewStream().SetRegister(reg::RB_SURFACE_INFO, 77).Filler(5));
  gpu_.processor().BeginTracing(folder_.path());
  // No run has started since the request, so no file is open and EndTracing leaves the request
  // standing.
  gpu_.OnGpuThread([&] { gpu_.processor().EndTracing(); });  // too early to count
  const Buffer filler = NewStream().Filler().Store();
  // The event with the false count is expected to leave no packet record; the run just ends.
  Submit(NewStream().Call(filler).Event(1).FalseCount(9));
  gpu_.graphics().Shutdown();

  const Records records = ReadTrace();
  ASSERT_GE(records.size(), 2u);
  ASSERT_EQ(records[0].words.size(), 0x5003u);
  EXPECT_EQ(records[0].words[reg::RB_SURFACE_INFO], 77u);
  // The gamma record holds the 256 words of the table, then those of the other ramp.
  EXPECT_EQ(records[1].words.at(255), 0x3FFFFFFFu);
  EXPECT_EQ(records[1].words.at(256 + 3), 0x02000200u);
  using enum TraceRecord::Type;
  // The inner filler lies between the start and end of the indirect buffer, and those lie inside
  // the packet that made the call.
  EXPECT_EQ(Records(records.begin() + 2, records.end()),
            (Records{{kRunStart, ring + 28},
                     {kPacketStart, ring + 28, {0xC0013F00, filler.address}},
                     {kIndirectStart, filler.address},
                     {kPacketStart, filler.address, {0x80000000}},
                     {kPacketEnd},
                     {kIndirectEnd},
                     {kPacketEnd},
                     {kRunEnd}}));
}

TEST_F(TraceCaptureTest, AFrameTraceHoldsThePacketsBetweenTwoSwaps) {
  Submit(random_.Preamble());
  Submit(SomePackets(50));
  gpu_.processor().RequestFrameTrace(folder_.path());
  const uint32_t least_number = gpu_.processor().swap_counter();
  // This swap opens the file. What the model has traced up to here is cleared afterwards, as the
  // file does not hold it.
  Submit(NewStream().Filler().SwapPacket(0, 0, 0));
  const uint32_t end_number = gpu_.processor().swap_counter();
  model_.trace.clear();
  Submit(SomePackets(500));

  // The next swap closes the file, so the model's trace is cut just after its first event. The 500
  // packets must contain one.
  const auto swap = std::ranges::find(model_.trace, TraceRecord::kEvent, &TraceRecord::type);
  ASSERT_NE(swap, model_.trace.end());
  model_.trace.erase(swap + 1, model_.trace.end());
  const std::vector<std::filesystem::path> files(
      std::filesystem::directory_iterator(folder_.path()), {});
  // Later swaps among the 500 packets must not start another file, since a request is good for one
  // frame.
  ASSERT_EQ(files.size(), 1u);
  const std::string name = files[0].filename().string();
  EXPECT_THAT(name, ::testing::MatchesRegex("00000000_[0-9]+\\.xtr"));
  // Skips the eight digits and the underscore. The name uses the counter less one, after the swap
  // was counted, so it can equal the number read before but not the one read after.
  EXPECT_GE(std::stoul(name.substr(9)), least_number);
  EXPECT_LT(std::stoul(name.substr(9)), end_number);
  ExpectTheModelsTrace(ReadTrace(name));
}

TEST_F(TraceCaptureTest, OneRequestAtATime) {
  const CapturedLog log(log::gpu_category(), LogLevel::kError);
  // Called once while a frame trace is pending and once while streaming, this brings out each of
  // the four refusals.
  const auto request_both = [&] {
    gpu_.processor().RequestFrameTrace(folder_ / "refused");
    gpu_.processor().BeginTracing(folder_ / "refused");
  };
  gpu_.processor().RequestFrameTrace(folder_.path());
  request_both();
  // The first swap opens the frame trace and the second ends it, which leaves room for the
  // streaming request.
  Submit(NewStream().SwapPacket(0, 0, 0).SwapPacket(0, 0, 0));
  gpu_.processor().BeginTracing(folder_.path());
  request_both();
  gpu_.ring().Finish();
  EXPECT_THAT(log.lines(), ElementsAre("error: Frame trace already pending; ignoring.",
                                       "error: Frame trace pending; ignoring streaming request.",
                                       "error: Streaming trace; cannot also trace frame.",
                                       "error: Streaming already active; ignoring request."));
  // A refused request must not replace the folder of the one that stands.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "refused"));
}

TEST_F(TraceCaptureTest, AFileThatCannotBeMadeIsTriedOnce) {
  // A plain file sits where the folder should be, so nothing can be created below it.
  std::ofstream(folder_ / "file");
  const CapturedLog log(log::gpu_category(), LogLevel::kError);
  gpu_.processor().BeginTracing(folder_ / "file");
  // Three runs but one error, because the first failure turns the state off. That also lets the
  // frame request below be accepted, and it fails once in its turn.
  for (int run = 0; run < 3; ++run) Submit(NewStream().Filler());
  gpu_.processor().RequestFrameTrace(folder_ / "file");
  Submit(NewStream().SwapPacket(0, 0, 0).SwapPacket(0, 0, 0));
  EXPECT_THAT(log.lines(),
              ElementsAre(HasSubstr("Failed to open trace file"), HasSubstr("Failed to open")));
}

TEST_F(TraceCaptureTest, ClosingAtAnyMomentLeavesAWholeFile) {
  // An interrupt routine that reads a register, so that guest code may be at work while the system
  // closes.
  const uint32_t routine =
      gpu_.GuestAddressOf([](PPCContext&, uint8_t*) { ReadWindow(reg::CP_RB_WPTR); });
  const Buffer tree = HugeTree();
  for (int round = 0; round < orvane::testing::Rounds(20, 200); ++round) {
    gpu_.graphics().SetInterruptCallback(routine, 0);
    gpu_.processor().BeginTracing(folder_.path());
    Submit(random_.Preamble());
    Stream stream = StreamOf(arena(), SomePackets(1000));
    // Odd rounds end in a call to a huge tree of buffers, to catch the processor deep inside
    // nested calls.
    gpu_.ring().Submit(round % 2 ? stream.Call(tree) : stream);
    {
      // The game goes on while the system closes.
      const std::jthread game([index = gpu_.ring().write_index()](const std::stop_token& stop) {
        while (!stop.stop_requested()) WriteWindow(reg::CP_RB_WPTR, index);
      });
      // Up to 5 milliseconds, so that the shutdown lands at a different point in each round.
      std::this_thread::sleep_for(std::chrono::microseconds(random_.Below(5000)));
      gpu_.graphics().Shutdown();
    }
    int open_count = 0;
    for (const TraceRecord& record : ReadTrace()) {
      // Among these types the even ones open something and the odd ones close it. A file cut off
      // inside a packet would leave the sum above 0.
      if (record.type <= TraceRecord::kPacketEnd) open_count += record.type % 2 ? -1 : 1;
    }
    ASSERT_EQ(open_count, 0) << round;
    gpu_.Restart();
  }
}

}  // namespace
}  // namespace orvane::graphics::cmd
