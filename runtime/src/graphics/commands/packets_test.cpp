// Packets that are as they should be.
#include <orvane/core/cvar.h>
#include "graphics/commands/testing/gpu_test.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"

namespace orvane::graphics::cmd {
namespace {

using namespace std::chrono_literals;
using orvane::testing::CapturedLog;
using ::testing::ElementsAre;
using xenos::CompareFunction;
using xenos::PrimitiveType;

// Runs packets on the recording GPU and holds the outcome against the model, or against values
// written out in the test.
class PacketsTest : public GpuTest {
 protected:
  // Call it when the GPU is idle. Calls are compared and then forgotten, while registers, memory
  // and ramps build up over a whole test. A failed ASSERT leaves only this method, so callers wrap
  // it in ASSERT_NO_FATAL_FAILURE.
  void ExpectTheModelsState() {
    std::vector<BackendCall> calls = gpu_.backend().TakeCalls();
    // Equal sizes are what keep the index into the model's calls in range below.
    ASSERT_EQ(calls.size(), model_.calls.size());
    for (size_t i = 0; i < calls.size(); ++i) {
      auto* const expected = std::get_if<ShaderCall>(&model_.calls[i]);
      const auto* const actual = std::get_if<ShaderCall>(&calls[i]);
      // The model does not know where in the ring a packet will lie and leaves the address of its
      // shader at 0. Taking over the actual one lets type and words still be compared.
      if (expected && actual && expected->address == 0) expected->address = actual->address;
      ASSERT_EQ(calls[i], model_.calls[i]) << i;
    }
    model_.calls.clear();
    model_.trace.clear();

    // Registers that the model never wrote are expected to be 0.
    Words registers(RegisterFile::kRegisterCount);
    for (const auto& [index, value] : model_.registers) {
      // Higher indices belong to the extended registers, which the GPU keeps outside its register
      // file.
      if (index < registers.size()) registers[index] = value;
    }
    // Submitting moves the write pointer, and the model knows nothing of submissions.
    registers[reg::CP_RB_WPTR] = gpu_.ring().write_index();
    for (uint32_t index = 0; index < registers.size(); ++index)
      ASSERT_EQ(gpu_.registers()[index], registers[index]) << index;
    for (uint32_t i = 0; i < model_.memory.size(); ++i)
      ASSERT_EQ(arena().Word(model_.memory_address + 4 * i).get(), model_.memory[i].get()) << i;

    const GammaRamps& ramps = gpu_.backend().gamma_ramps();
    // Red lies in the upper ten bits, blue in the lowest: {1023, 0, 1} packs to 0x3FF00001.
    for (uint32_t i = 0; i < 256; ++i)
      ASSERT_EQ(ramps.table[i],
                model_.colors[i][0] << 20 | model_.colors[i][1] << 10 | model_.colors[i][2])
          << i;
    // The ramp is flat, with three components to a row: element 4 is row 1, component 1.
    for (uint32_t i = 0; i < 384; ++i) ASSERT_EQ(ramps.pwl[i], model_.pieces[i / 3][i % 3]) << i;
    ASSERT_EQ(ramps.component, model_.component);
  }
};

TEST_F(PacketsTest, RandomStreamsDoWhatTheModelDoes) {
  for (int round = 0; round < orvane::testing::Rounds(60, 3000); ++round) {
    SCOPED_TRACE(round);
    // Only the ring is new. The model is not reset, so whatever earlier rounds left in registers
    // and memory must still be there.
    gpu_.NewRing(std::array{3u, 4u, 6u, 13u}[round % 4]);
    Submit(random_.Preamble());
    Submit(SomePackets(300));
    ASSERT_NO_FATAL_FAILURE(ExpectTheModelsState());
  }
}

TEST_F(PacketsTest, EveryKindLiesAcrossTheEndOfTheRingAtEachOfItsWords) {
  TestRing& ring = gpu_.NewRing(3);
  Submit(random_.Preamble());
  for (uint32_t kind = 0; kind < RandomPackets::kKindCount; ++kind) {
    // Some kinds choose between opcodes.
    for (int variant = 0; variant < orvane::testing::Rounds(6, 100); ++variant) {
      const ModelPacket packet = random_.OfKind(kind);
      // The cut moves from after the first word to after the last, where the packet ends exactly
      // with the ring.
      for (uint32_t before_end = 1; before_end <= packet.words.size(); ++before_end) {
        SCOPED_TRACE(::testing::PrintToString(packet.words) + " cut after " +
                     std::to_string(before_end));
        // Fills up to the point where before_end words are left. In a ring of 16 words with the
        // write index at 5, a packet to be cut after 3 needs (0 - 3 - 5) % 16 = 8 words of filler,
        // and starts at 13. The unsigned wrap does no harm, as 16 divides 2^32.
        ring.Submit(NewStream().Filler((0 - before_end - ring.write_index()) % ring.word_count()));
        // This overload runs the packet through the model too. The filler went to the GPU alone,
        // since it changes nothing that is compared.
        Submit(std::span(&packet, 1));
        ASSERT_NO_FATAL_FAILURE(ExpectTheModelsState());
      }
    }
  }
}

TEST_F(PacketsTest, ATriangleIsDrawnResolvedAndSwapped) {
  const Texture frame = arena().Allocate({.width = 64, .height = 48});
  // Setting the target makes no call of its own, so the backend sees just the draw, the copy and
  // the swap, in this order.
  gpu_.Run(NewStream().Set(Target{64, 48}).DrawVertices({{}, {}, {}}).Resolve(frame).Swap(frame));
  EXPECT_EQ(gpu_.backend().TakeCalls(),
            (std::vector<BackendCall>{DrawingCall{PrimitiveType::kTriangleList, 3},
                                      PlainCall::kCopy, SwapCall{frame.address, 64, 48}}));
  EXPECT_EQ(gpu_.graphics().GetGuestFrameStats().swap_count, 1u);
}

// The comparison with the model takes over whatever address the GPU gives, so it is pinned down
// here. Three words precede each shader: the first starts at byte 12, and its packet takes 15
// words. The second shader is then at word 18, which in a ring of 16 words is word 2, or byte 8.
TEST_F(PacketsTest, AShaderInAPacketHasTheAddressOfItsFirstWord) {
  TestRing& ring = gpu_.NewRing(3);
  Submit(NewStream().LoadShader(ShaderType::kPixel, Words(12, 7)));
  Submit(NewStream().LoadShader(ShaderType::kVertex, Words{1, 2}));
  EXPECT_EQ(
      gpu_.backend().TakeCalls(),
      (std::vector<BackendCall>{ShaderCall{ShaderType::kPixel, ring.address() + 12, Words(12, 7)},
                                ShaderCall{ShaderType::kVertex, ring.address() + 8, {1, 2}}}));
}

// The second fence shows that the reader kept its place: had it stepped by a false count, it would
// have looked for the next header at the wrong word.
TEST_F(PacketsTest, OperationsOfAFixedSizeReadItWhateverTheCount) {
  const uint32_t word = arena().Allocate(8);
  Submit(NewStream()
             .Fence(word, 5)
             .FalseCount(1)
             .Packet(Opcode::kInvalidateState, {0})
             .FalseCount(3)
             .Fence(word + 4, 6));
  EXPECT_EQ(arena().Word(word), 5u);
  EXPECT_EQ(arena().Word(word + 4), 6u);
}

// Eight rounds cover vsync on and off, waits with and without an interval, and both memory and a
// register as the source.
TEST_F(PacketsTest, AWaitHoldsUntilTheGuestWrites) {
  const uint32_t flag = arena().Allocate(8), reached = flag + 4;
  uint32_t round = 0;
  for (const char* const vsync : {"true", "false"}) {
    cvar::SetFlagByName("vsync", vsync);
    for (const uint32_t interval : {0, 0x200}) {
      for (const Place place : {InMemory(flag), InRegister(reg::D1GRPH_PRIMARY_SURFACE_ADDRESS)}) {
        ++round;
        gpu_.ring().Submit(
            NewStream()
                .Fence(reached, round)
                .Wait({place, CompareFunction::kGreaterEqual, round, 0xFF}, interval));
        // Once the fence is written the GPU has come as far as the wait. Otherwise a ring that is
        // merely slow to start would pass the next check.
        gpu_.ring().WaitFor(reached, round);
        // Ten milliseconds span several polls even at the interval of 0x200, which is 2
        // milliseconds.
        EXPECT_FALSE(gpu_.ring().BecomesIdle(10ms)) << round;
        if (place.is_memory) {
          // The 0x100 lies outside the mask. In round 3 the word still holds 0x101 from round 1:
          // masked it is 1 and the wait holds, but unmasked it would end at once.
          arena().Word(flag) = 0x100 + round;
        } else {
          WriteWindow(place.word, 0x100 + round);
        }
        gpu_.ring().WaitUntilIdle();
      }
    }
  }
}

TEST_F(PacketsTest, AnEventCanWriteTheSwapCounter) {
  const uint32_t word = arena().Allocate(4);
  Stream stream = NewStream();
  for (int i = 0; i < 1000; ++i) stream.SwapPacket(0, 1, 1);
  Submit(stream.EventValue(0, InMemory(word), std::nullopt));
  // The thousand swaps come before the event in the same stream, so they are all counted by then.
  EXPECT_GE(arena().Word(word), 1000u);  // with the blanks
  // The counter is read after the event and may have gone on since, hence no test for equality.
  EXPECT_LE(arena().Word(word), gpu_.processor().swap_counter());
}

TEST_F(PacketsTest, TheLogSaysWhatHappened) {
  // The fixture's constructor turned this category off, so the test needs a level of its own.
  const CapturedLog log(log::gpu_category(), LogLevel::kTrace);
  // Makes the last draw fail, for the sake of the last line.
  gpu_.backend().on_draw = [](const DrawingCall&) { return false; };
  Submit(NewStream()
             .SetRegister(3, 0xAB)
             .FeedRegister(0x6000, {1, 2})
             .SetRegisters(reg::COHER_SIZE_HOST, {0x100, 0x2000, 0x03000000})
             .Wait({InRegister(reg::COHER_STATUS_HOST), CompareFunction::kEqual, 0, 0x80000000})
             .BeginVisibilityQuery(40)
             .EndVisibilityQuery(40)
             .Packet(Opcode::kWaitForIdle, {0x12})
             .Packet(Opcode::kUpdateContext, {0x34})
             .Draw({.count = 3, .source = xenos::SourceSelect::kImmediate})
             .Set(xenos::EdramMode::kDepthOnly)
             .Set(Tessellation{xenos::TessellationMode::kAdaptive})
             .Draw({.primitive = PrimitiveType::kQuadPatch, .count = 9, .has_query_token = true}));
  // Two values go to register 0x6000, or 24576, but only the first write warns. The coherency
  // registers are written as size, base and status, so the range runs from 0x2000 to 0x2100, and
  // the wait on the status is what logs it. Query 40 shows as hexadecimal 28.
  EXPECT_THAT(
      log.lines(),
      ElementsAre("debug: GPU: Write to unknown register (0003 = 000000AB)",
                  "warning: CommandProcessor::WriteRegister index out of bounds: 24576 (stored as "
                  "extended register)",
                  "trace: Make 00002000 -> 00002100 (256b) coherent, action = VC | TC",
                  "info: Begin viz query ID 28", "info: End viz query ID 28",
                  "info: GPU wait for idle = 00000012", "info: GPU context update = 00000034",
                  "error: PM4_DRAW_INDX_2: Using immediate vertex indices, which are not supported "
                  "yet. Report the game to Brindle developers!",
                  "error: PM4_DRAW_INDX(9, 18, 2): Failed in backend (major_mode=0, "
                  "explicit_major=true, path_select=1, tess_mode=2, edram_mode=5)"));
}

}  // namespace
}  // namespace orvane::graphics::cmd
