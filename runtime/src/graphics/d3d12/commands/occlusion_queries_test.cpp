/*
 * Runs guest command streams on a test backend and reads the sample counts back from guest memory.
 * Most tests frame a draw with a begin packet and EndQuery, which marks the record as the guest
 * does and sends the closing packet. The first test compares counts across depth, stencil, alpha
 * and shader variants, at each scale, sample count and render path; the others cover draws of the
 * backend itself, reuse of query indices, and the change to fake counts after a broken pair.
 */
#include <gmock/gmock.h>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;

// What a record gets once real queries are off. The queries that are checked against it draw
// nothing, so a real count would be 0 and cannot be mistaken for it.
constexpr uint32_t kFake = 1000;
constexpr auto kBoxes = xenos::PrimitiveType::kRectangleList;

// The game marks the record between the two packets.
cmd::Stream& EndQuery(cmd::Stream& stream, uint32_t record,
                      uint32_t marked_offset = offsetof(GuestSampleCounts, zpass_a)) {
  // The marker fills two words from the given offset on, and must be in memory before the packet
  // that follows, as the backend tells an end from a begin by the record's content.
  return stream
      .WriteMemory(cmd::InMemory(record + marked_offset, xenos::Endian{}),
                   {GuestSampleCounts::kEndMarker, GuestSampleCounts::kEndMarker})
      .CountSamples(record);
}

uint32_t Count(TestBackend& gpu, uint32_t record) {
  std::array<uint32_t, 8> words;
  std::memcpy(words.data(), gpu.arena().Bytes(record, sizeof words).data(), sizeof words);
  // The count has to appear in words 0 and 4 alike, with the other six cleared, whether it is real
  // or fake.
  EXPECT_THAT(words, ElementsAre(words[4], 0, 0, 0, words[0], 0, 0, 0));
  return words[0];
}

struct Seen {
  int line;
  // How many of the box's 30 columns pass; the rows do not matter, as every column is alike.
  uint32_t columns;
  cmd::DepthStencil tests;
  cmd::AlphaTest alpha = {};
  cmd::ColorMask mask = {};
  xenos::EdramMode mode = xenos::EdramMode::kColorDepth;
  // Before the shader writes its color, whose alpha rises from 0 to 1.
  std::vector<ucode::Instruction> program = {};
};

// The box lies at depth 0.5. Its first 7 columns are behind the wall, which has depth 0.25 and
// stencil 1; the other 23 are before the floor, which has depth 1 and stencil 0.
std::vector<Seen> SeenOfThirtyColumns() {
  using namespace ucode;  // NOLINT: the programs read better.
  using enum xenos::CompareFunction;
  constexpr cmd::StencilFace kOnWall = {.function = kEqual, .reference = 1};
  // Kills where alpha is above the 0.5 in C(0), which leaves the first 15 columns.
  const Instruction kill = Alu(Vector(AluVectorOpcode::kKillGreater, R(1, "x"), R(0, "w"), C(0)));
  // Alpha at the centre of column i is (i + 0.5) / 30, so columns 0 to 14 are below 0.5. The wall
  // hides 7 of these, which leaves 8, while the 15 above 0.5 are all visible. Writing no color, or
  // having no color target, does not change the 23. The last program writes the depth that the box
  // has anyway.
  return {{__LINE__, 23, {.depth = kLess}},
          {__LINE__, 7, {.depth = kGreater}},
          {__LINE__, 30, {.depth = kAlways}},
          {__LINE__, 0, {.depth = kNever}},
          {__LINE__, 7, {.depth = kAlways, .stencil = kOnWall}},
          {__LINE__, 0, {.depth = kLess, .stencil = kOnWall}},
          {__LINE__, 8, {.depth = kLess}, {kLess, 0.5f}},
          {__LINE__, 15, {.depth = kLess}, {kGreater, 0.5f}},
          {__LINE__, 23, {.depth = kLess}, {}, {0}},
          {__LINE__, 23, {.depth = kLess}, {}, {}, xenos::EdramMode::kDepthOnly},
          {.line = __LINE__, .columns = 8, .tests = {.depth = kLess}, .program = {kill}},
          {.line = __LINE__,
           .columns = 23,
           .tests = {.depth = kLess},
           .program = {Move(Depth(), C(0, "x"))}}};
}

// Draws 30 by 7 pixels, of which 7 columns lie behind a wall.
TEST(OcclusionQueries, CountTheSamplesThatPassAtTheGuestsResolution) {
  std::vector<cmd::Vertex> box = Box({3, 5, 33, 12}, {}, 0.5f);
  // One corner gets the value 1 while the others stay at 0, which makes alpha rise along the
  // columns.
  box[1].value = {1, 1, 1, 1};
  const auto add_case = [&](cmd::Stream& stream, const Seen& test, uint32_t record) {
    // First the floor over the whole width, then the wall over columns 0 to 9. The box begins at
    // column 3, so 7 of its columns are behind the wall. Both are drawn before the begin packet
    // and are not counted.
    for (const auto& [width, depth, mark] : {std::tuple(64, 1.0f, 0), {10, 0.25f, 1}}) {
      const cmd::StencilFace write = {.pass = xenos::StencilOp::kReplace,
                                      .reference = static_cast<uint8_t>(mark)};
      stream.Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kAlways, .stencil = write})
          .DrawVertices(Box({0, 0, width, 64}, {}, depth), kBoxes);
    }
    std::vector<ucode::Instruction> program = test.program;
    // The color comes last, so that it is written after the kill or the depth of the case.
    program.push_back(ucode::Move(ucode::Color(0), ucode::R(0)));
    stream
        .LoadShader(ShaderType::kPixel, ucode::Program({ucode::Alloc(AllocKind::kInterpolators),
                                                        ucode::ExecEnd(program)}))
        .Set(test.tests)
        .Set(test.alpha)
        .Set(test.mask)
        .Set(test.mode)
        .CountSamples(record)
        .DrawVertices(box, kBoxes);
    // The marker goes to another field here, which has to be recognized as an end just the same.
    EndQuery(stream, record, offsetof(GuestSampleCounts, zfail_a));
    // Only these have left their depth.
    stream.LoadShader(ShaderType::kPixel, cmd::PlainPixelShader())
        .Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kEqual})
        .Set(cmd::AlphaTest{})
        .Set(cmd::ColorMask{})
        .Set(xenos::EdramMode::kColorDepth)
        .CountSamples(record + 32)
        .DrawVertices(box, kBoxes);
    // The second draw counts the samples whose stored depth equals the box's, so it checks the
    // first count against what was really written.
    EndQuery(stream, record + 32);
  };

  const std::vector<Seen> cases = SeenOfThirtyColumns();
  // The scaled runs expect the same numbers as the unscaled ones, as counts are brought back to
  // the guest's resolution.
  for (const BackendOptions& options :
       {BackendOptions{}, BackendOptions{.scale_x = 2, .scale_y = 2},
        BackendOptions{.interlock = true},
        BackendOptions{.interlock = true, .scale_x = 2, .scale_y = 2}}) {
    TestBackend gpu(options);
    for (const uint32_t samples_log2 : {0u, 1u, 2u}) {
      SCOPED_TRACE(::testing::Message() << options << ", samples: " << (1 << samples_log2));
      // Two records of 32 bytes for each case.
      const auto first = gpu.arena().Allocate(static_cast<uint32_t>(cases.size()) * 64);
      cmd::Stream stream = BeginScene(gpu.arena(), {.samples = xenos::MsaaSamples{samples_log2}});
      // Serves both as the threshold of the kill and as the depth that the last program writes.
      stream.SetConstants(ShaderType::kPixel, 0, {{0.5f, 0.5f, 0.5f, 0.5f}});
      uint32_t record = first;
      for (const Seen& test : cases) add_case(stream, test, std::exchange(record, record + 64));
      gpu.Run(stream);
      record = first;
      for (const Seen& test : cases) {
        // 23 columns make 161 pixels, and 161 << 2 = 644 with four samples each.
        const uint32_t expected = (test.columns * 7) << samples_log2;
        ASSERT_EQ(Count(gpu, record), expected) << "line " << test.line;
        ASSERT_EQ(Count(gpu, record + 32), expected) << "line " << test.line;
        record += 64;
      }
    }
  }
}

// The first box is drawn before the begin, to give the old target content that must be carried
// over. Only the 5 by 10 and the 7 by 10 box count, 50 + 70 = 120; the transfer between them falls
// between Pause and Resume.
TEST(OcclusionQueries, LeaveOutWhatTheBackendDraws) {
  TestBackend gpu;
  const uint32_t record = gpu.arena().Allocate(32);
  cmd::Stream stream = BeginScene(gpu.arena());
  stream.DrawVertices(Box({0, 0, 64, 64}, {}), kBoxes)
      .CountSamples(record)
      .DrawVertices(Box({0, 0, 5, 10}, {}), kBoxes)
      // The bytes of the old target are drawn into the new one.
      .Set(cmd::Target{.format = ColorRenderTargetFormat::k_16_16})
      .DrawVertices(Box({0, 0, 7, 10}, {}), kBoxes);
  gpu.Run(EndQuery(stream, record));
  EXPECT_EQ(Count(gpu, record), 120u);
}

TEST(OcclusionQueries, GoOnWhenTheHeapHasBeenUsedUp) {
  // Eight more than the heap holds, so the last eight take indices 0 to 7 again.
  constexpr uint32_t kCount = 8200;
  TestBackend gpu;
  const uint32_t records = gpu.arena().Allocate(kCount * 32);
  cmd::Stream stream = BeginScene(gpu.arena()).Set(gpu.arena().PutVertices(Box({0, 0, 64, 1}, {})));
  for (uint32_t i = 0; i < kCount; ++i) {
    // The scissor gives each query its own width. Query 8192 shares index 0 with the first, but
    // expects 8192 % 61 = 18 where the first expects 0, so an old result would show.
    stream.CountSamples(records + i * 32)
        .Set(cmd::Scissor{{0, 0, static_cast<int32_t>(i % 61), 1}})
        .Draw({kBoxes, 3});
    EndQuery(stream, records + i * 32);
  }
  gpu.Run(stream);
  for (uint32_t i = 0; i < kCount; ++i) ASSERT_EQ(Count(gpu, records + i * 32), i % 61) << i;
}

// Each violation gets a backend of its own, which counts properly before it and must fake the next
// well-formed query after it.
TEST(OcclusionQueries, AreFakedFromTheFirstThatIsNotPaired) {
  const std::function<void(TestBackend&, uint32_t record)> violations[] = {
      [](TestBackend& gpu, uint32_t record) {
        // Without a marker the second packet is another begin, here for the record that is already
        // active.
        gpu.Run(gpu.NewStream().CountSamples(record).CountSamples(record));
      },
      [](TestBackend& gpu, uint32_t record) {
        gpu.Run(gpu.NewStream().CountSamples(record).CountSamples(record + 32));
      },
      [](TestBackend& gpu, uint32_t record) {
        gpu.Run(EndQuery(gpu.NewStream().CountSamples(record), record + 32));
      },
      [](TestBackend& gpu, uint32_t record) {
        // The end of the submission drops the query, so the end packet in the next run finds none
        // active.
        gpu.Run(gpu.NewStream().CountSamples(record));  // The submission ends with the ring's run.
        gpu.Run(EndQuery(gpu.NewStream().Filler(), record));
        EXPECT_EQ(Count(gpu, record), kFake);
      },
      [](TestBackend& gpu, uint32_t) { gpu.Configure("occlusion_query_enable", "false"); }};
  for (const auto& violate : violations) {
    TestBackend gpu;
    const auto query = [&] {
      const uint32_t record = gpu.arena().Allocate(32);
      gpu.Run(EndQuery(gpu.NewStream().CountSamples(record), record));
      return Count(gpu, record);
    };
    // 32 bytes from here would run past 0x20000000.
    gpu.Run(gpu.NewStream().CountSamples(0x1FFFFFF0));  // Fails as a packet, not as a violation.
    EXPECT_EQ(query(), 0u);
    // Room for two records, as some violations touch the one at +32.
    violate(gpu, gpu.arena().Allocate(64));
    EXPECT_EQ(query(), kFake) << &violate - violations;
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
