// Packets that are not as they should be.
#include <algorithm>

#include "graphics/commands/testing/gpu_test.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::cmd {
namespace {

using namespace std::chrono_literals;
using orvane::testing::CapturedLog;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// The first address past physical memory. A range may end here but not reach beyond.
constexpr uint32_t kEnd = 0x20000000;
constexpr char kRingFailed[] = "error: **** PRIMARY RINGBUFFER: Failed to execute packet.";
constexpr char kIndirectFailed[] = "error: **** INDIRECT RINGBUFFER: Failed to execute packet.";

class BadPacketsTest : public GpuTest {
 protected:
  // Damaged packets write anywhere.
  bool RingHolds(const Stream& stream, uint32_t index) {
    // The index counts words and wraps at the ring's size, so a stream that ran over the end is
    // compared on from the ring's first word.
    const TestRing& ring = gpu_.ring();
    return std::ranges::all_of(stream.words(), [&](uint32_t word) {
      return ring.Load(ring.address() + 4 * (index++ % ring.word_count())) == word;
    });
  }

  // Random packets with a few of their words spoilt.
  Words DamagedWords(bool may_wait) {
    Words words = StreamOf(arena(), SomePackets(1 + random_.Below(6))).words();
    for (uint32_t damage = 1 + random_.Below(3); damage > 0; --damage) {
      // Drawn from the current size, since an earlier round may have cut the words short. A cut
      // keeps place + 1 words, so there is at least one left to damage.
      const uint32_t place = random_.Below(words.size());
      uint32_t& word = words[place];
      switch (random_.Below(6)) {
        case 0:
          word ^= 1u << random_.Below(32);
          break;
        case 1:
          word = random_.Word();
          break;
        case 2:
          // An address up to 39 bytes below the end of memory, so that a packet using it may or
          // may not fit.
          word = kEnd - random_.Below(40);
          break;
        case 3:
          // Keeps the packet type and the lower half, and puts 0 to 7 into the count bits 16 to
          // 29, so the packet claims more or fewer words than it has.
          word = (word & 0xC000FFFF) | random_.Below(8) << 16;
          break;
        case 4:
          // A type 3 header with a count field of 0 to 3 and an opcode from 0 to 0x67, whether or
          // not that opcode is implemented.
          word = 0xC0000000 | random_.Below(4) << 16 | random_.Below(0x68) << 8;
          break;
        default:
          words.resize(place + 1);
      }
    }
    // Clears every word that would read as a type 3 header with the wait opcode 0x3C, even where
    // it is meant as data, because a damaged count can turn data into headers. Such a wait might
    // hold up the ring for good.
    if (!may_wait)
      std::ranges::replace_if(
          words, [](uint32_t word) { return (word & 0xC0007F00) == 0xC0003C00; }, 0);
    return words;
  }
};

TEST_F(BadPacketsTest, EndTheirBufferWithAReasonAndDoNothing) {
  const struct {
    int line;
    Stream stream;
    const char* reason;
    bool must_be_last = false;
  } kCases[] = {
      {__LINE__, NewStream().SetRegister(reg::VGT_EVENT_INITIATOR, 1).FalseCount(2),
       "error: ExecutePacketType0 overflow (read count 00000004, packet count 00000008)", true},
      {__LINE__, NewStream().Raw({0x40000000, 1}), "error: ExecutePacketType1 overflow", true},
      {__LINE__, NewStream().Event(1).FalseCount(3),
       "error: ExecutePacketType3 overflow (read count 00000004, packet count 0000000C)", true},
      {__LINE__, NewStream().Packet(Opcode::kEventValue, {1, 0}),
       "PM4_EVENT_WRITE_SHD: Packet reads 3 words, but its buffer has only 2 left", true},
      {__LINE__, NewStream().Packet(Opcode::kWait, {7, 0, 0, 0}), "reads 5 words", true},
      {__LINE__, NewStream().Packet(Opcode::kWriteIf, {7, 0, 0, 0, reg::VGT_EVENT_INITIATOR}),
       "reads 6 words", true},
      {__LINE__, NewStream().Packet(Opcode::kIndirectBuffer, {0}), "reads 2 words", true},
      {__LINE__, NewStream().Packet(Opcode::kLoadImmediateShader, {0, 3, 0, 0}), "reads 3 words",
       true},
      {__LINE__, NewStream().Packet(Opcode{0x11}, {1, 2}),
       "info: Unimplemented GPU OPCODE: 0x11\t\tCOUNT: 2"},
      {__LINE__, NewStream().Packet(Opcode::kDrawWithQueryToken, {0}),
       "error: PM4_DRAW_INDX: Packet too small, can't read VGT_DRAW_INITIATOR"},
      {__LINE__, NewStream().Packet(Opcode::kDraw, {4}),
       "error: PM4_DRAW_INDX_2: Packet too small, can't read VGT_DMA_BASE"},
      {__LINE__, NewStream().Packet(Opcode::kDraw, {4, 0}), "can't read VGT_DMA_SIZE"},
      {__LINE__, NewStream().Packet(Opcode::kSwap, {1, 2, 3}), "error: PM4_SWAP: Packet too small"},
      {__LINE__, NewStream().LoadShader(ShaderType{2}, Buffer{0x1000, 3}),
       "error: PM4_IM_LOAD: Unknown shader type 2"},
      {__LINE__, NewStream().LoadShader(ShaderType{4}, Words{0}), "Unknown shader type 4"},
      {__LINE__, NewStream().Call(Buffer{kEnd - 4, 2}),
       "error: PM4_INDIRECT_BUFFER: 8 bytes at 1FFFFFFC pass the end of physical memory"},
      {__LINE__, NewStream().LoadShader(ShaderType::kPixel, Buffer{0xFFFFFFF8, 3}), "12 bytes"},
      {__LINE__, NewStream().LoadConstants(Bank::kRegisters, 0x1F9, {kEnd - 3, 1}), "4 bytes"},
      {__LINE__, NewStream().EventExtent(1, kEnd - 8), "12 bytes"},
      {__LINE__, NewStream().CountSamples(kEnd - 31), "32 bytes"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.line);
    Stream stream = row.stream;
    // The event would leave its mark in VGT_EVENT_INITIATOR if the buffer went on after the bad
    // packet. Rows with must_be_last go without it, since they need the buffer to end too early
    // and more words would fill the gap.
    if (!row.must_be_last) stream.Event(1);
    const CapturedLog log(log::gpu_category());
    Submit(stream);
    // The same packets now run as an indirect buffer. Its failure ends only that buffer, so the
    // ring goes on to the swap and logs no failure of its own.
    Submit(NewStream().Call(stream).SwapPacket(1, 2, 3));
    EXPECT_THAT(log.lines(), ElementsAre(HasSubstr(row.reason), kRingFailed, HasSubstr(row.reason),
                                         kIndirectFailed));
    EXPECT_EQ(gpu_.registers()[reg::VGT_EVENT_INITIATOR], 0u);
    EXPECT_THAT(gpu_.backend().TakeCalls(), ElementsAre(BackendCall(SwapCall{1, 2, 3})));
  }
  // One good swap for each row; the PM4_SWAP that is too small must not be counted.
  EXPECT_EQ(gpu_.graphics().GetGuestFrameStats().swap_count, std::size(kCases));
}

TEST_F(BadPacketsTest, UninitializedMemoryIsPointedOut) {
  const CapturedLog log(log::gpu_category());
  // The top two bits of CDCDCDCD are set, so it is also a type 3 header, with 0xDCD in its count
  // field. Far fewer words follow, hence the overflow after the warning.
  Submit(NewStream().Raw({0xCDCDCDCD}));
  EXPECT_THAT(log.lines(),
              ElementsAre("warning: GPU packet is CDCDCDCD - probably read uninitialized memory!",
                          HasSubstr("ExecutePacketType3 overflow"), kRingFailed));
}

TEST_F(BadPacketsTest, RangesMayReachTheEndOfMemoryButWriteBacksBeyondItAreDropped) {
  const CapturedLog log(log::gpu_category());
  // The first three ranges end exactly at the end of memory, such as 12 bytes from kEnd - 12. The
  // mask 3 turns on write back for the first two scratch registers. The first lands at kEnd - 4;
  // after the address moves to kEnd - 6, the second would start at kEnd - 2 and cross the end, so
  // it is dropped without an error.
  Submit(NewStream()
             .Call(Buffer{kEnd - 4, 1})
             .EventExtent(0, kEnd - 12)
             .CountSamples(kEnd - 32)
             .SetRegisters(reg::SCRATCH_UMSK, {3, kEnd - 4})
             .SetRegister(reg::SCRATCH_REG0, 0x11223344)
             .SetRegister(reg::SCRATCH_ADDR, kEnd - 6)
             .SetRegister(reg::SCRATCH_REG1, 0xFFFFFFFF));
  EXPECT_THAT(log.lines(), IsEmpty());
  EXPECT_EQ(gpu_.ring().Load(kEnd - 4), 0x11223344u);

  const uint32_t word = arena().Allocate(4);
  // Four bytes from kEnd - 2 cross the end, so WriteBack finds no range and returns. A write would
  // show in the word at kEnd - 4, which it overlaps.
  gpu_.graphics().EnableReadPointerWriteBack(kEnd - 2, 0);
  gpu_.ring().Submit(NewStream().Fence(word, 1));
  gpu_.ring().WaitFor(word, 1);
  // The fence is written while the packets run, but the read pointer is written back only
  // afterwards, in FinishRun. A call queued now gets its turn in the worker's loop after that.
  gpu_.OnGpuThread([] {});
  EXPECT_EQ(gpu_.ring().Load(kEnd - 4), 0x11223344u);
}

TEST_F(BadPacketsTest, IndirectBuffersNestToADepthOf64) {
  for (const uint32_t depth : {64, 65, 64}) {
    Buffer buffer = NewStream().SwapPacket(0, 0, 0).Store();
    for (uint32_t level = 1; level < depth; ++level)
      buffer = NewStream().Call(buffer).SwapPacket(0, 0, 0).Store();
    Submit(NewStream().Call(buffer).SwapPacket(0, 0, 0));
    // With 64 nested buffers each one swaps, and the ring too, which makes 65. With 65 the
    // innermost call is refused, and as each swap stands after its call, only the ring's own is
    // left. The second 64 shows that the depth is counted afresh after a failure.
    EXPECT_EQ(gpu_.backend().TakeCalls().size(), depth == 64 ? 65 : 1);
  }

  // Two calls of three words each, both to this same buffer. If a level went on to its second call
  // after the first had failed, the calls would double with each level; a single pair of log lines
  // shows that all levels end at once.
  const Buffer itself = {arena().Allocate(24), 6};
  arena().Write(itself.address,
                std::as_bytes(std::span(NewStream().Call(itself).Call(itself).words())),
                xenos::Endian::kSwapBytesIn32);
  const CapturedLog log(log::gpu_category());
  Submit(NewStream().Call(itself));
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("nested deeper than 64"), kIndirectFailed));
}

TEST_F(BadPacketsTest, ShutdownEndsWhatWouldNotEnd) {
  const Condition never = {InRegister(0), xenos::CompareFunction::kNever};
  const uint32_t word = arena().Allocate(4);
  uint32_t round = 0;
  for (const Stream& endless : {NewStream().Wait(never), NewStream().Wait(never, 0xFFFFFFFF),
                                NewStream().Call(HugeTree())}) {
    // The fence tells that the GPU has begun the run, so the restart meets it at work. With the
    // endless part called twice, it is not enough to leave the first one and carry on.
    gpu_.ring().Submit(NewStream().Fence(word, ++round).Call(endless).Call(endless));
    gpu_.ring().WaitFor(word, round);
    EXPECT_FALSE(gpu_.ring().BecomesIdle(10ms)) << round;
    const auto start = std::chrono::steady_clock::now();
    gpu_.Restart();
    RecordProperty("milliseconds_" + std::to_string(round),
                   static_cast<int>((std::chrono::steady_clock::now() - start) / 1ms));
  }
}

TEST_F(BadPacketsTest, ShutdownEndsARunOverTheRingToo) {
  const uint32_t word = arena().Allocate(4);
  int draw_count = 0;
  gpu_.backend().on_draw = [&](const DrawingCall&) { return ++draw_count != 0; };
  // The draw stands in the ring itself, behind the tree, so it is reached only if the ring goes on
  // after shutdown has ended the tree.
  gpu_.ring().Submit(NewStream().Fence(word, 1).Call(HugeTree()).Draw({}));
  gpu_.ring().WaitFor(word, 1);
  gpu_.graphics().Shutdown();
  EXPECT_EQ(draw_count, 0);
}

TEST_F(BadPacketsTest, TheGpuOutlivesDamagedStreams) {
  constexpr uint32_t kStreamsInARound = 100;
  const orvane::testing::TempFolder folder;
  int endless_count = 0;
  const int round_count = orvane::testing::Rounds(100, 10'000);
  for (int round = 0; round < round_count; ++round) {
    arena().Reset();
    // Differs in each round, so that swaps left from an earlier round are not taken for this
    // one's.
    const auto mark = 0x600D0000 + static_cast<uint32_t>(round);
    if (round % 20 == 0) gpu_.processor().BeginTracing(folder.path());
    // Most as indirect buffers, each with a good packet after it; the last one in the ring itself.
    Stream stream = NewStream();
    for (uint32_t i = 1; i < kStreamsInARound; ++i)
      stream.Call(NewStream().Raw(DamagedWords(false))).SwapPacket(mark, i, 0);
    const uint32_t start = gpu_.ring().write_index();
    gpu_.ring().Submit(stream.Raw(DamagedWords(true)));
    // A damaged wait or call may run on without end. That is allowed here as long as a restart
    // gets the GPU going again.
    if (!gpu_.ring().BecomesIdle(300ms)) {
      ++endless_count;
      gpu_.Restart();
      continue;
    }
    // Damaged packets may have overwritten ring words before they were read, and then good swaps
    // can be missing without any fault in the processor.
    const bool has_spoilt_ring = !RingHolds(stream, start);
    // Submitted by itself after the damaged words: a failed run is given up as far as its write
    // index, so this one starts at a good header.
    Submit(NewStream().SwapPacket(mark, kStreamsInARound, 0));
    const std::vector<BackendCall> calls = gpu_.backend().TakeCalls();
    ASSERT_EQ(calls.back(), BackendCall(SwapCall{mark, kStreamsInARound, 0})) << round;
    // There may be more of them, since a damaged call can lead into the ring.
    uint32_t next = 1;
    // Moves on only at the swap that is due, so the numbers must come in order while other calls
    // between them are passed over. Swaps 1, 2, 2, 3 leave next at 4, and a full round leaves it
    // at 101.
    for (const BackendCall& call : calls) next += call == BackendCall(SwapCall{mark, next, 0});
    ASSERT_TRUE(next == kStreamsInARound + 1 || has_spoilt_ring) << round;
    if (round % 20 == 0) gpu_.OnGpuThread([&] { gpu_.processor().EndTracing(); });
  }
  RecordProperty("endless", endless_count);
  // At least one round must have got as far as its checks.
  EXPECT_LT(endless_count, round_count);
}

}  // namespace
}  // namespace orvane::graphics::cmd
