/*
 * Draws are written into registers and guest memory by the base fixture, run through a primitive
 * processor with in-memory index buffers, and judged by the returned HostDraw, the log lines and
 * the number of converted buffers. The processor keeps conversions between calls, so within a test
 * the order of draws, writes and notifications matters: a check often prepares the state for the
 * next one. Flags set by name are global, so the tests that change them set them back at the end.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include <cstring>

#include "graphics/shared_memory/testing/recording_shared_memory.h"
#include "testing/captured_log.h"
#include "testing/draw_test.h"
#include "testing/test_primitive_processor.h"

namespace orvane::graphics {
namespace {

using enum xenos::PrimitiveType;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using HostDraw = PrimitiveProcessor::HostDraw;
using Source = IndexBufferSource;

constexpr PrimitiveProcessor::HostAbilities kUsualHost = {true, false, false, true, true, true};
// An inexact notification is widened to whole blocks of this size, as the expectations in
// DropsWhatANotificationTouches show.
constexpr uint32_t kBucket = 0x40000;

class PrimitiveProcessorTest : public DrawTest {
 protected:
  // A refusal is reported but does not stop the test, so callers then compare a default HostDraw.
  HostDraw Process() {
    HostDraw result;
    EXPECT_TRUE(processor_.Process(result));
    return result;
  }
  // Whether the draw in the registers has to be converted again.
  bool Converts() {
    // The list of converted buffers grows by one for each request that succeeds, so an unchanged
    // size means that a kept conversion was reused or none was needed. Asking has a side effect: a
    // conversion made here may be kept, and then a second call returns false.
    const size_t before = processor_.converted.size();
    Process();
    return processor_.converted.size() != before;
  }

  RecordingSharedMemory shared_{*memory_};
  TestPrimitiveProcessor processor_{registers_, *memory_, trace_, shared_, kUsualHost};
};

TEST_F(PrimitiveProcessorTest, SaysWhyItRefusesADraw) {
  // The two bases near an end check the range arithmetic. 0x1FFFFFFE is rounded down to 0x1FFFFFFC
  // for 4-byte indices, and two of them end at 0x20000004, past the 0x20000000 bytes of memory.
  // 0xFFFFFFFE plus 2 bytes wraps to 0 in 32 bits.
  const struct {
    Draw draw;
    const char* message;
  } cases[] = {
      {{.type = kNone}, "Unsupported primitive type 0."},
      {{.type = kTriangleWithFlags}, "Unsupported primitive type 7."},
      {{.type = kQuadStrip}, "Unsupported primitive type 14."},
      {{.type = kQuadPatch}, "Unsupported primitive type 18."},
      {{.type = kLinePatch, .tessellation_mode = 1}, "tessellation mode 1 for primitive type 16."},
      {{.type = kQuadList, .tessellation_mode = 2}, "tessellation mode 2 for primitive type 13."},
      {{.source = 1}, "Unsupported vertex index source 1."},
      {{.source = 3}, "Unsupported vertex index source 3."},
      {{.type = kQuadPatch, .tessellation_mode = 2}, "but no index buffer is provided"},
      {{.type = kQuadPatch, .indices = {1}, .tessellation_mode = 2}, "but 16-bit index buffer is"},
      {{.indices = {1, 2}, .index_size = 4, .base = 0x1FFFFFFE}, "0x1FFFFFFC, 0x8 bytes required"},
      {{.indices = {1}, .base = 0xFFFFFFFE}, "0xFFFFFFFE, 0x2 bytes required"},
      {{.indices = {1, 2}}, "Failed to request index buffer 0x04000000, 0x4 bytes needed"},
  };
  // The last case needs this to fail. The others must still give their own single message rather
  // than the one about the failed request.
  shared_.is_out_of_memory = true;
  for (const auto& test : cases) {
    const testing::CapturedLog log(log::gpu_category());
    Set(test.draw);
    // A value that no draw here produces shows that a refusal leaves the caller's result
    // untouched.
    HostDraw result{.host_vertex_count = 77};
    EXPECT_FALSE(processor_.Process(result)) << test.message;
    EXPECT_EQ(result.host_vertex_count, 77u);
    EXPECT_THAT(log.lines(), ElementsAre(HasSubstr(test.message)));
  }
}

TEST_F(PrimitiveProcessorTest, WarnsOfOddDrawsAndDrawsThem) {
  const testing::CapturedLog log(log::gpu_category());
  // Nine vertices are asked for but the index buffer holds three, so the draw is cut to three.
  // Swap mode 2 on 2-byte indices earns the second warning.
  Set({.indices = {1, 2, 3}, .endian = 2, .count = 9});
  const HostDraw draw = Process();
  EXPECT_EQ(draw.guest_index_count, 3u);
  EXPECT_EQ(draw.host_vertex_count, 3u);
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("warning: Primitive processor: 9 vertices"),
                                       HasSubstr("32-bit endian swap mode 2")));
}

TEST_F(PrimitiveProcessorTest, BindsTheGuestsIndicesWhenItCan) {
  // What decides is whether the indices contain the guest's reset index or 0xFFFF. With a reset
  // index of 0x1234, a stored 0xFFFF is an ordinary vertex that a 16-bit host buffer would take
  // for a cut, so that case widens to 4 bytes.
  const struct {
    int line;
    Draw draw;
    Source source;
    uint32_t index_size;
  } cases[] = {
      {__LINE__, {.indices = {1, 0xFFFF}}, Source::kGuestMemory, 2},
      {__LINE__, {.indices = {1, 0xFFFF}, .reset_index = 0xFFFF}, Source::kGuestMemory, 2},
      {__LINE__, {.indices = {1, 2}, .reset_index = 0x1234}, Source::kGuestMemory, 2},
      {__LINE__, {.indices = {1, 0x1234}, .reset_index = 0x1234}, Source::kConverted, 2},
      {__LINE__, {.indices = {1, 0xFFFF}, .reset_index = 0x1234}, Source::kConverted, 4},
      {__LINE__, {.indices = {1, 2}, .index_size = 4, .reset_index = 3}, Source::kGuestMemory, 4},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.line);
    Set(test.draw);
    const HostDraw draw = Process();
    EXPECT_EQ(draw.index_buffer_source, test.source);
    EXPECT_EQ(xenos::GetIndexSize(draw.index_format), test.index_size);
    // The bool compares as 1 or 0: indices bound in place must have uploaded one page, converted
    // ones none.
    EXPECT_EQ(shared_.TakeUploadedPages().size(), test.source == Source::kGuestMemory);
  }
}

TEST_F(PrimitiveProcessorTest, TessellatesWithIndicesThatTheHostCanPassOn) {
  using enum HostVertexShaderType;
  // It reads the same registers and memory as processor_ but has default abilities, so the same
  // draw can be seen bound directly by one and converted by the other.
  TestPrimitiveProcessor narrow(registers_, *memory_, trace_, shared_, {});
  for (const auto& [type, kind] : {std::pair(kTriangleList, kTriangleDomainCPIndexed),
                                   {kQuadList, kQuadDomainCPIndexed},
                                   {kTrianglePatch, kTriangleDomainPatchIndexed},
                                   {kQuadPatch, kQuadDomainPatchIndexed}}) {
    SCOPED_TRACE(static_cast<uint32_t>(type));
    Set({.type = type,
         .indices = std::vector(9, 0xAB123456),
         .index_size = 4,
         .endian = 2,
         .tessellation_mode = 1});
    EXPECT_EQ(Process().index_buffer_source, Source::kGuestMemory);
    HostDraw draw;
    ASSERT_TRUE(narrow.Process(draw));
    EXPECT_EQ(draw.host_primitive, type);
    EXPECT_EQ(draw.host_vertex_shader_kind, kind);
    // The conversion has already swapped the bytes and dropped the top eight bits, 0xAB123456
    // becoming 0x123456, so the shader must not swap again.
    EXPECT_EQ(draw.shader_index_endian, xenos::Endian::kNone);
    std::vector<uint32_t> indices(9);
    std::memcpy(indices.data(), narrow.converted.at(draw.index_buffer_handle).data(), 9 * 4);
    EXPECT_THAT(indices, ::testing::Each(0x123456u));
  }
}

TEST_F(PrimitiveProcessorTest, BuildsInOnlyWhatIsNeeded) {
  const auto size_for = [&](const PrimitiveProcessor::HostAbilities& host) {
    // Construction alone fills the built-in buffer, so a temporary processor is enough to measure
    // it.
    return TestPrimitiveProcessor(registers_, *memory_, trace_, shared_, host).builtin.size();
  };
  EXPECT_EQ(size_for({true, true, false, true, true, true}), 0u);
  EXPECT_EQ(size_for({true, true, true, true, true, false}), 436'896u);
  EXPECT_EQ(size_for({true, true, true, true, false, true}), 1'310'696u);
  EXPECT_EQ(size_for(kUsualHost), 393'198u);
  // The flag has to be set before the processor is built. It adds 589,794 - 393,198 = 196,596
  // bytes.
  cvar::SetFlagByName("force_convert_quad_lists_to_triangle_lists", "true");
  EXPECT_EQ(size_for(kUsualHost), 589'794u);
  cvar::SetFlagByName("force_convert_quad_lists_to_triangle_lists", "false");
}

TEST_F(PrimitiveProcessorTest, ConvertsOnceUntilTheIndicesTheResetIndexOrTheFrameChange) {
  Draw fan{.type = kTriangleFan, .indices = {1, 2, 3, 4, 5, 6}, .reset_index = 4};
  Set(fan);
  // The reset index 4 splits the fan into {1, 2, 3} and {5, 6}. The first gives one triangle, the
  // second none, hence 3 vertices.
  EXPECT_EQ(Process().host_vertex_count, 3u);
  EXPECT_FALSE(Converts());
  for (size_t window = 0; window < kWindows.size(); ++window) {
    // Byte 6 is the fourth index, the one that was the cut. Without it six vertices make four
    // triangles, or 12 vertices. Later windows write the same value again, which must still force
    // a conversion.
    Write<uint16_t>(kBlock + 6, 0x0900, window);
    EXPECT_TRUE(Converts());
    EXPECT_EQ(Process().host_vertex_count, 12u);
  }
  fan.reset_index = 1;
  // Only the registers are set, since Set would also rewrite the indices and so hide whether the
  // reset index alone matters. Cutting at 1 leaves five vertices, three triangles and 9 host
  // vertices.
  SetRegisters(fan);
  EXPECT_EQ(Process().host_vertex_count, 9u);
  processor_.EndFrame();
  EXPECT_TRUE(Converts());
}

TEST_F(PrimitiveProcessorTest, DropsWhatANotificationTouches) {
  constexpr uint32_t kBase = kBlock + kBucket - 4;  // Across two buckets.
  // The range returned when no kept conversion is touched.
  constexpr std::pair<uint32_t, uint32_t> kNothing = {0, ~0u};
  const struct {
    uint32_t start, length;
    bool is_exact;
    std::pair<uint32_t, uint32_t> dropped;
  } cases[] = {
      {kBase - 4, 4, true, kNothing},
      {kBase + 8, 4, true, kNothing},
      {kBase, 0, true, kNothing},
      {0x20000000, 4, false, kNothing},
      {kBlock + 2 * kBucket, 1, false, kNothing},
      {kBase, 1, true, {kBase, 1}},
      {kBase + 7, 1, true, {kBase + 7, 1}},
      {kBlock + 1, 1, false, {kBlock, kBucket}},
      {kBlock + 2 * kBucket - 1, 1, false, {kBlock + kBucket, kBucket}},
      {4, ~0u, true, {4, 0x20000000 - 4}},
  };
  Set({.type = kTriangleFan, .indices = {1, 2, 3, 4}, .base = kBase});
  // Gives the first case a kept conversion to drop. Its four 2-byte indices cover the 8 bytes from
  // kBase.
  Process();
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    EXPECT_EQ(processor_.MemoryInvalidationCallback(test.start, test.length, test.is_exact),
              test.dropped);
    // Besides checking, this converts again after a drop, so the next case starts with a kept
    // conversion too.
    EXPECT_EQ(Converts(), test.dropped != kNothing);
  }
}

TEST_F(PrimitiveProcessorTest, KeepsNoConversionThatFailedOrWasOvertaken) {
  const std::function<bool()> disturbances[] = {
      [] { return false; },
      [] { return Write(kBlock), true; },
      [] { return memory_->EndAllWatches(); },
  };
  for (const auto& disturbance : disturbances) {
    SCOPED_TRACE(&disturbance - disturbances);
    // Writing the indices anew drops what the previous round kept. Otherwise no conversion would
    // run and the disturbance would not be reached.
    Set({.type = kTriangleFan, .indices = {1, 2, 3}});
    processor_.on_request = disturbance;
    HostDraw draw;
    // Only the first disturbance makes the request fail. The other two let the draw succeed, but
    // its conversion must not be kept.
    EXPECT_EQ(processor_.Process(draw), &disturbance != disturbances);
    processor_.on_request = [] { return true; };
    EXPECT_TRUE(Converts());
    EXPECT_FALSE(Converts());
  }
}

TEST_F(PrimitiveProcessorTest, KeepsNoConversionBelowTheConfiguredSize) {
  Set({.type = kTriangleFan, .indices = {1, 2, 3}});
  // The draw has three indices, so a minimum of 4 excludes it and 3 just admits it: the limit is
  // inclusive.
  for (const auto& [least, is_kept] : {std::pair("4", false), {"3", true}}) {
    SCOPED_TRACE(least);
    cvar::SetFlagByName("primitive_processor_cache_min_indices", least);
    EXPECT_TRUE(Converts());
    EXPECT_EQ(Converts(), !is_kept);
  }
  cvar::SetFlagByName("primitive_processor_cache_min_indices", "0");
}

}  // namespace
}  // namespace orvane::graphics
