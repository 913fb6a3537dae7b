/*
 * Tests the render target cache by what guest command streams leave in the EDRAM, in guest memory
 * and in the log. The first two tests build caches by hand, to see which path the variable and the
 * device lead to and how a failed creation is reported. The others let an EdramRig run streams
 * that draw, clear or resolve, often over a known snapshot, then compare what they download with
 * the words expected. Those in PathTest run on both paths, with GetParam() marking where the
 * outcomes differ. FindDifference gives the size of its input when nothing differs, which is why
 * sizes are expected from it.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <cmath>
#include <cstring>

#include "graphics/d3d12/render_target/testing/edram_rig.h"
#include "graphics/d3d12/services/testing/test_services.h"
#include "graphics/testing/trace_reader.h"
#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using enum ColorRenderTargetFormat;
using enum DepthRenderTargetFormat;
using Path = RenderTargetCache::Path;
using xenos::TextureFormat;

// The low byte of the index fills all four bytes, then its next byte is mixed into the second one.
// Word 258 (0x102) becomes 0x02020202 ^ 0x0100 = 0x02020302. Each channel thus meets all 256
// values, and two words are alike only if their indices differ by a multiple of 65536, so a
// misplaced tile shows.
std::vector<uint32_t> CountingSnapshot() {
  std::vector<uint32_t> words(EdramLayout().size());
  for (uint32_t i = 0; i < words.size(); ++i)
    words[i] = i % 256 * 0x01010101 ^ (i >> 8 & 0xFF) << 8;
  return words;
}

// The first word that a resolve of the target's corner gives.
uint32_t ResolveCorner(EdramRig& gpu, cmd::Stream& stream, TextureFormat format) {
  // Callers may cast the word straight to a float, so no bytes may be swapped on the way.
  const cmd::Texture dest = gpu.arena().Allocate({8, 8, format, xenos::Endian{}});
  gpu.Run(stream.Resolve(dest));
  uint32_t word;
  std::memcpy(&word, gpu.DownloadResolved(dest.address, 16).bytes.data(), sizeof word);
  return word;
}

// How many bytes of commands a draw's update records, barriers included.
size_t MeasureUpdate(EdramRig& gpu, const cmd::Stream& registers) {
  // Run before recording, so that the size covers the update and not the setting of registers.
  gpu.Run(registers);
  size_t size = 0;
  gpu.Record([&] {
    // Barriers still queued from earlier work would be counted too if they were not submitted
    // before the first reading. The second submission does the opposite: it brings the update's
    // own barriers into the list before the size is read again.
    gpu.backend().SubmitBarriers();
    const size_t before = gpu.backend().GetDeferredCommandList().size_bytes();
    EXPECT_TRUE(gpu.Update(0, 0xF));
    gpu.backend().SubmitBarriers();
    size = gpu.backend().GetDeferredCommandList().size_bytes() - before;
  });
  return size;
}

using SetUpTest = memory::GuestMemoryTest;

// Each row pairs a value of the variable with a device. "ROV" in capitals is not recognized and
// gives the default, and "rov" falls back to the host's path on a device without rasterizer
// ordered views. For vendor 0x8086 the default is the interlock, which "rtv" overrides. On the
// interlock path two samples are expected to be reported as unsupported even if the device has
// them.
TEST_F(SetUpTest, PathAndFlagsFollowTheVariablesAndTheDevice) {
  const struct {
    // Names the row in a failure, since all rows share the same expectations.
    int line;
    const char* asked;
    compat::DeviceFaults faults;
    Path path;
    bool has_stencil_reference, has_two_samples;
  } cases[] = {{__LINE__, "", {}, Path::kHostRenderTargets, true, true},
               {__LINE__, "ROV", {.no_two_samples = true}, Path::kHostRenderTargets, true, false},
               {__LINE__, "rov", {}, Path::kPixelShaderInterlock, true, false},
               {__LINE__,
                "rov",
                {.no_rasterizer_ordered_views = true, .no_stencil_reference = true},
                Path::kHostRenderTargets,
                false,
                true},
               {__LINE__, "", {.vendor_id = 0x8086}, Path::kPixelShaderInterlock, false, false},
               {__LINE__, "rtv", {.vendor_id = 0x8086}, Path::kHostRenderTargets, false, true}};
  const auto registers = std::make_unique<RegisterFile>();
  TraceWriter trace_writer(nullptr);
  for (const auto& c : cases) {
    TestServices services({.faults = c.faults});
    cvar::SetFlagByName("render_target_path_d3d12", c.asked);
    D3D12RenderTargetCache cache(*registers, *memory_, trace_writer, 1, 1, services);
    ASSERT_TRUE(cache.Initialize());
    EXPECT_EQ(cache.GetPath(), c.path) << c.line;
    EXPECT_EQ(cache.settings().use_stencil_reference_output, c.has_stencil_reference) << c.line;
    EXPECT_EQ(cache.msaa_2x_supported(), c.has_two_samples) << c.line;
  }
  // The variable is global, so it must not leak into later tests.
  cvar::ResetFlag("render_target_path_d3d12");
}

// Makes the first creation fail, then the second, and so on with a new cache each time, until
// Initialize gets through without meeting the failure. New creations in Initialize are therefore
// covered without any change here.
TEST_F(SetUpTest, EveryFailureIsSaidOnce) {
  const auto registers = std::make_unique<RegisterFile>();
  TraceWriter trace_writer(nullptr);
  TestServices services;
  for (const char* path : {"rov", "rtv"}) {
    cvar::SetFlagByName("render_target_path_d3d12", path);
    for (int n = 1;; ++n) {
      const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
      D3D12RenderTargetCache cache(*registers, *memory_, trace_writer, 1, 1, services);
      // Armed after the constructor, so that the count begins with what Initialize creates.
      compat::FailDeviceCreation(n);
      const bool is_ready = cache.Initialize();
      // Disarms the failure and tells whether it was met. Exactly one of the two must hold: a
      // cache that is ready despite a failed creation has swallowed it, and one that is not ready
      // without a failure broke for another reason.
      ASSERT_NE(is_ready, compat::FailDeviceCreation(0)) << n;
      if (is_ready) break;
      // ElementsAre with one matcher allows a single error line, so a caller must not log again
      // what its callee has already reported.
      EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Failed to create"))) << n;
    }
  }
  cvar::ResetFlag("render_target_path_d3d12");
}

// On the interlock path, and on the host's.
class PathTest : public ::testing::TestWithParam<bool> {
 protected:
  // Tests pass their options through here, or they would run the same path twice.
  BackendOptions Options(BackendOptions options = {}) const {
    options.interlock = GetParam();
    return options;
  }
};

// With a source alpha of 0 the blend is source * 0 + destination * 1, so the target must keep its
// bytes even though blending may take them out of gamma and back. The box covers 160 * 16 = 2560
// words, in which each channel goes through all 256 values ten times.
TEST_P(PathTest, TransparentDrawKeepsEveryGammaByte) {
  EdramRig gpu(Options());
  const std::vector<uint32_t> snapshot = CountingSnapshot();
  gpu.RestoreSnapshot(snapshot);
  cmd::Stream stream = gpu.NewDrawing();
  SetTarget(stream, {{160}, 0, k_8_8_8_8_GAMMA})
      .Set(cmd::Blend{0, xenos::BlendFactor::kSrcAlpha, xenos::BlendFactor::kOneMinusSrcAlpha})
      .SetConstants(ShaderType::kPixel, 0, {{1, 0.5f, 0.25f, 0}});
  gpu.Run(DrawBox(stream.Set(cmd::Scissor{{0, 0, 160, 16}}), {0, 0, 160, 16}));
  EXPECT_EQ(FindDifference(gpu.DownloadSnapshot(), snapshot), snapshot.size());
}

TEST_P(PathTest, FixedPointTargetsResolveToWhatWasDrawn) {
  for (const bool is_full_range : {true, false}) {
    EdramRig gpu(Options(
        {.settings = {{"snorm16_render_target_full_range", is_full_range ? "true" : "false"}}}));
    // -2 lies outside the -1 to 1 of a plain snorm, so it survives only if the full range is
    // honoured. Without that setting a value within -1 to 1 is used.
    const float value = is_full_range ? -2.0f : 0.5f;
    cmd::Stream stream = gpu.NewDrawing();
    SetTarget(stream, {{80}, 0, k_16_16}).SetConstants(ShaderType::kPixel, 0, {{value}});
    const uint32_t word =
        ResolveCorner(gpu, DrawBox(stream, {0, 0, 8, 8}), TextureFormat::k_32_FLOAT);
    EXPECT_NEAR(std::bit_cast<float>(word), value, 0.001f);
  }
}

// The destination cannot be obtained, yet the clear that belongs to the same resolve must still
// happen. An area of 80 by 16 at base 7 is one tile, words 8960 to 10239, and the rest of the
// snapshot has to remain.
TEST_P(PathTest, FailedCopyStillClearsAndLosesNothing) {
  EdramRig gpu(Options());
  std::vector<uint32_t> expected = CountingSnapshot();
  gpu.RestoreSnapshot(expected);
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  cmd::Stream stream = gpu.NewDrawing();
  SetTarget(stream, {{80}, 7, k_8_8_8_8})
      .Resolve({.width = 80, .height = 16, .address = 0x20000000}, {.color_clear = 9});
  gpu.Run(stream);
  gpu.Settle();
  std::fill_n(expected.begin() + 7 * 1280, 1280, 9);
  EXPECT_EQ(FindDifference(gpu.DownloadSnapshot(), expected), expected.size());
  EXPECT_EQ(gpu.backend().failed_draws, 1u);
  EXPECT_THAT(log.lines(),
              Contains(HasSubstr("Failed to obtain the resolve destination memory region")));
}

// Both offsets overflow 32 bits. Row 8000 of the tall texture starts 8000 * 8192 * 16 bytes after
// its address, which was lowered by just as much, and slice 4 of the deep one starts 4 * 1 GiB
// after its own. Addresses cut to 32 bits would land on the victim, so both resolves must be
// refused.
TEST_P(PathTest, DestinationsDoNotWrapAroundIntoMemory) {
  EdramRig gpu(Options());
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  const uint32_t victim = gpu.arena().Allocate(1 << 20, 4096);
  // What is written to either lies exactly 4 GiB after it.
  constexpr TextureFormat kFormat = TextureFormat::k_32_32_32_32_FLOAT;
  const cmd::Texture tall = {
      .width = 8192, .height = 8192, .format = kFormat, .address = victim - 8000u * 8192 * 16};
  const cmd::Texture deep = {.width = 8192,
                             .height = 8192,
                             .format = kFormat,
                             .dimension = TextureDimension::k3D,
                             .address = victim};
  cmd::Stream stream = gpu.NewDrawing();
  SetTarget(stream, {{80}, 0, k_8_8_8_8});
  stream.Resolve(tall, {.area = cmd::Rectangle{0, 8000, 8, 8008}});
  gpu.Run(stream.Resolve(deep, {.area = cmd::Rectangle{0, 0, 8, 8}, .slice = 4}));
  EXPECT_THAT(
      log.lines(),
      Contains(HasSubstr("Failed to obtain the resolve destination memory region")).Times(2));
}

// Too large for the embedded framebuffer, a picture is drawn several times. The window's offset
// moves one band after the other into the same place, from which it is resolved.
TEST_P(PathTest, APictureInBandsIsTheWholeOne) {
  constexpr int32_t kSize = 128;
  for (int round = 0; round < testing::Rounds(5, 24); ++round) {
    // Every fourth round is scaled, by different factors for x and y so that mixing them up shows.
    // Rounds 4 to 7 of each eight give vertices in pixels instead of clip space.
    const bool is_scaled = round % 4 == 3, is_in_pixels = round / 4 % 2;
    EdramRig gpu(Options({.scale_x = is_scaled ? 2u : 1u, .scale_y = is_scaled ? 3u : 1u}));
    Dice dice(round);
    std::vector<std::array<cmd::Vertex, 3>> triangles(30);
    for (auto& triangle : triangles) {
      const cmd::Float4 color = UnpackColor(k_8_8_8_8, dice.Word());
      const float depth = static_cast<float>(dice.Below(256)) / 256;
      for (cmd::Vertex& vertex : triangle) {
        // Quarters of a pixel, and depths in steps of 1/256, are exact in a float, also after the
        // conversion to clip space. Rounding therefore cannot make a band differ from the whole.
        const float x = static_cast<float>(dice.Below(4 * kSize)) / 4;
        const float y = static_cast<float>(dice.Below(4 * kSize)) / 4;
        vertex = {is_in_pixels ? cmd::Float4{x, y, depth, 1}
                               : cmd::Float4{x * 2 / kSize - 1, 1 - y * 2 / kSize, depth, 1},
                  color};
      }
    }

    // Draws the same triangles once for each band and gives the bytes of the assembled picture.
    // Called with kSize it makes a single band, which serves as the reference.
    const auto draw = [&](int32_t band_height) {
      const cmd::Texture picture = gpu.arena().Allocate({.width = kSize, .height = kSize});
      for (int32_t top = 0; top < kSize; top += band_height) {
        const cmd::Rectangle band = {0, top, kSize, top + band_height};
        cmd::Stream stream = gpu.NewStream();
        stream
            .Set(cmd::Target{.width = kSize,
                             .height = static_cast<uint32_t>(band_height),
                             .samples = xenos::MsaaSamples(round % 3)})
            .Clear(0)
            .Set(cmd::Viewport{.width = kSize, .height = kSize})
            .Set(cmd::WindowOffset{.y = -top})
            .Set(cmd::Rasterizer{.vertex_window_offset = true})
            .Set(cmd::Scissor{band})
            // With a scale, the other way fills the edges of each resolve.
            .Set(cmd::PixelCenter{.is_at_halves = is_scaled || round % 2 == 0})
            .Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kLess})
            .LoadShaders(cmd::PlainVertexShader(), cmd::PlainPixelShader());
        if (is_in_pixels) stream.Set(cmd::PixelCoordinates{});
        for (const auto& triangle : triangles) {
          stream.DrawVertices({triangle.begin(), triangle.end()});
        }
        cmd::Texture part = picture;
        // Moves the destination down to the band's first row. The second band of 32 rows starts 32
        // * 128 * 4 = 16384 bytes into the picture.
        part.address += top * kSize * sizeof(uint32_t);
        gpu.Run(stream.Resolve(part, {.area = band}));
      }
      return gpu.DownloadResolved(picture.address, kSize * kSize * sizeof(uint32_t)).bytes;
    };
    const std::vector<uint8_t> whole = draw(kSize);
    // Guards against an empty comparison: some of the cleared background must show, but less than
    // half of the bytes may be zero.
    EXPECT_GT(std::ranges::count(whole, 0), 0);
    EXPECT_LT(std::ranges::count(whole, 0), std::ssize(whole) / 2);
    for (const int32_t height : {32, 64}) {
      EXPECT_EQ(FindDifference(draw(height), whole), whole.size()) << round << ", " << height;
    }
  }
}

// The 736 rows are 46 rows of tiles, each 48 tiles after the last. In an EDRAM of 2048 tiles, the
// 44th starts at 5 + 43 * 48 = 2069 and so wraps around to tile 21, between tiles 5 and 53 of the
// first round.
TEST_P(PathTest, ResolveThatIsLongerThanTheEdramReadsItAgain) {
  EdramRig gpu(Options());
  EdramModel model(gpu.layout());
  gpu.RestoreSnapshot(model.words() = CountingSnapshot());
  // One column of tiles out of 48. Its second round meets tiles that the first has passed by.
  const ModelTarget source = {{48 * 80}, 5, k_32_FLOAT};
  const cmd::Copy copy = {.area = cmd::Rectangle{0, 0, 32, 736}};
  const cmd::Texture dest = gpu.arena().Allocate({32, 736, TextureFormat::k_32_FLOAT});
  // Starts from what the destination holds now, so that bytes the model leaves alone are compared
  // as well.
  ResolvedMemory expected = gpu.DownloadResolved(dest.address, 32 * 736 * 4);
  model.Resolve(source, copy, dest, expected);
  cmd::Stream stream = gpu.NewDrawing();
  gpu.Run(SetTarget(stream, source).Resolve(dest, copy));
  EXPECT_EQ(FindDifference(gpu.DownloadResolved(dest.address, 32 * 736 * 4).bytes, expected.bytes),
            expected.bytes.size());
}

// Feeds random registers to a draw and a resolve in each round. The draw's depth test never passes
// and the resolve is not to clear, so the EDRAM must come out as it went in, whatever the
// registers say.
TEST_P(PathTest, WildRegistersWithoutWritesChangeNothing) {
  EdramRig gpu(Options());
  const std::vector<uint32_t> snapshot = CountingSnapshot();
  gpu.RestoreSnapshot(snapshot);
  const uint32_t room = gpu.arena().Allocate(64 << 20, 4096);
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  // The fixed seed matters: the messages expected at the end depend on which values come up, so a
  // change in the calls to the dice may call for another seed or more rounds.
  Dice dice(3);
  for (int round = 0; round < testing::Rounds(60, 2000); ++round) {
    cmd::Stream stream = gpu.NewDrawing();
    const uint32_t pitch = dice.OneOf(std::array{0u, 7u, 80u, 333u, 8192u, 8193u, 16383u});
    stream.SetRegister(reg::RB_SURFACE_INFO, dice.Below(4) << 16 | pitch);
    stream.SetRegister(reg::RB_COLOR_INFO, dice.Word())
        .SetRegister(reg::RB_DEPTH_INFO, dice.Word());
    const auto wild = [&] {
      // Zero is listed twice to come up more often than the others.
      return dice.OneOf(std::array{0.0f, 0.0f, 9.0f, 40.0f, -1e30f, 1e4f, NAN, INFINITY});
    };
    stream.Set(cmd::Viewport{wild(), wild(), wild(), wild(), wild(), wild()})
        .Set(cmd::Scissor{{0, 0, 16383, 24}});
    DrawBox(stream.Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kNever}), {0, 0, 1, 1});

    // Six floats make the three corners, x and y each, of the rectangle that the resolve takes its
    // area from.
    stream.Set(gpu.arena().PutVertices(std::vector{wild(), wild(), wild(), wild(), wild(), wild()}),
               0);
    // Sets four registers in a row. The mask on the first lets through only bits 0 to 2, 4 to 6
    // and 20, and bit 21 in about one round of four. Destinations are the allocated room, an
    // unaligned address in it, and two at the end of memory.
    stream.SetRegisters(reg::RB_COPY_CONTROL,
                        {dice.Word() & (dice.Below(4) ? 0x100077 : 0x300077),
                         dice.OneOf(std::array{room, room + 1, 0x1FFFF000u, 0x20000000u}),
                         dice.Word() & 0x003F3FFF, dice.Word()});
    gpu.Run(stream.Set(xenos::EdramMode::kCopy).Draw({xenos::PrimitiveType::kRectangleList, 3}));
  }
  EXPECT_EQ(FindDifference(gpu.DownloadSnapshot(), snapshot), snapshot.size());
  // Shows that the rounds really reached these cases. Without it the test could pass because
  // everything was turned down early.
  for (const char* line :
       {"8x MSAA requested by the guest,", "8x MSAA requested by the guest in a resolve",
        "Surface pitch 16383 larger", "Resolve region is empty", "not a ColorFormat"}) {
    EXPECT_THAT(log.lines(), Contains(HasSubstr(line)));
  }
}

// The scissor leaves one row of tiles, and a pitch of 16383 rounds up to 205 of them (204 * 80 =
// 16320). What the clears do inside these tiles is left open; nothing after them may change.
TEST_P(PathTest, WildClearsStayInTheirTiles) {
  EdramRig gpu(Options());
  const std::vector<uint32_t> snapshot = CountingSnapshot();
  gpu.RestoreSnapshot(snapshot);
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  // Format 9 twice, and a pitch that no host target has. They reach 205 tiles at most.
  for (const auto& [pitch, format] : {std::pair(80u, 9u), {80u, 9u}, {16383u, 0u}}) {
    cmd::Stream stream = gpu.NewDrawing();
    SetTarget(stream, {{pitch}, 0, ColorRenderTargetFormat{format}})
        .Set(cmd::Scissor{{0, 0, 16383, 16}});
    gpu.Run(
        stream.Resolve(kNowhere, {.area = cmd::Rectangle{0, 0, 20000, 20000}, .color_clear = 0}));
  }
  std::vector<uint32_t> found = gpu.DownloadSnapshot();
  // Puts the snapshot back over the tiles that may change, so that only the others are compared.
  std::copy_n(snapshot.begin(), 205 * 1280, found.begin());
  EXPECT_EQ(FindDifference(found, snapshot), snapshot.size());
  if (GetParam()) return;
  // Two clears asked for format 9, so a single line means that the complaint is not repeated.
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Unknown color render target format 9")).Times(1));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Surface pitch in 80-sample groups 205 at 1x MSAA")));
}

TEST_P(PathTest, ScalingRefinesEdgesAndFillsTheFirstPixels) {
  EdramRig gpu(Options({.scale_x = 2, .scale_y = 2}));
  const cmd::Texture frame = gpu.arena().Allocate({32, 32});
  // Clears through a first resolve, draws in white and resolves again. A white pixel has four
  // bytes of 0xFF, hence the division by 4.
  const auto count_drawn = [&](const std::vector<cmd::Vertex>& triangle, bool is_at_halves) {
    cmd::Stream stream = gpu.NewDrawing();
    stream.Set(cmd::PixelCenter{is_at_halves}).SetConstants(ShaderType::kPixel, 0, {{1, 1, 1, 1}});
    stream.Resolve(frame, {.color_clear = 0}).DrawVertices(triangle).Resolve(frame);
    gpu.Run(stream);
    return std::ranges::count(gpu.DownloadResolved(frame.address, 32 * 32 * 4).bytes, 0xFF) / 4;
  };
  // Whole guest pixels would be 4 * 31 * 32 / 2.
  EXPECT_EQ(count_drawn({{{0, 0, 0, 1}}, {{32, 0, 0, 1}}, {{0, 32, 0, 1}}}, true), 63 * 64 / 2);
  // This triangle covers the whole frame. With centres at whole numbers, the half guest pixel of
  // shift is one host pixel, so the first row and column would stay blank if they were not filled.
  EXPECT_EQ(count_drawn({{{0, 0, 0, 1}}, {{99, 0, 0, 1}}, {{0, 99, 0, 1}}}, false), 64 * 64);
  EXPECT_THAT(gpu.DownloadSnapshot(), ::testing::IsEmpty());
}

TEST_P(PathTest, OnlyChangesOfTargetsAreRecorded) {
  // The streams have to share a submission, since a new one forgets the writes that wait for a
  // barrier.
  EdramRig gpu(Options({.settings = {{"d3d12_submit_on_primary_buffer_end", "false"}}}));
  const auto with_pitch = [&](uint32_t pitch) {
    return gpu.NewStream().Set(cmd::Target{pitch, 32});
  };
  gpu.Run(with_pitch(80).Clear(0));
  // A draw waits for a clear, and for a draw with another pitch even right after that.
  EXPECT_GT(MeasureUpdate(gpu, with_pitch(80)), 0u);
  EXPECT_EQ(MeasureUpdate(gpu, with_pitch(80)), 0u);
  gpu.Run(with_pitch(80).Clear(0));
  // Here the paths part. The interlock has to wait for the second clear as well, while the host's
  // path records nothing for a target that has not changed.
  EXPECT_EQ(MeasureUpdate(gpu, with_pitch(80)) > 0, GetParam());
  EXPECT_GT(MeasureUpdate(gpu, with_pitch(160)), 0u);
  EXPECT_EQ(MeasureUpdate(gpu, with_pitch(160)), 0u);
}

// The clear comes before the trace is requested, so the trace can know its result only from a
// snapshot, which must precede the first packet. The first swap starts the trace and the second
// ends it.
TEST_P(PathTest, FrameTraceBeginsWithTheSnapshot) {
  EdramRig gpu(Options());
  const cmd::Texture frame = gpu.arena().Allocate({80, 16});
  const cmd::Stream swap = gpu.NewStream().Swap(frame);
  const testing::TempFolder folder;
  gpu.Run(gpu.NewStream().Set(cmd::Target{80, 16}).Clear(0x12345678, 0x9ABCDEF0));
  gpu.OnGpuThread([&] { gpu.processor().RequestFrameTrace(folder.path()); });
  gpu.Run(swap);
  gpu.Run(swap);

  const std::vector<cmd::TraceRecord> records =
      cmd::ReadTraceFile(std::filesystem::directory_iterator(folder.path())->path());
  const auto first = [&](cmd::TraceRecord::Type type) {
    return std::ranges::find(records, type, &cmd::TraceRecord::type);
  };
  // Also fails when there is no snapshot, as the end iterator is not less than any other. The
  // words below are thus read from a real record.
  ASSERT_TRUE(first(cmd::TraceRecord::kEdram) < first(cmd::TraceRecord::kPacketStart));
  std::vector<uint32_t> expected(EdramLayout().size());
  // The inner call returns the end of the colour tile, where the depth tile begins.
  std::fill_n(std::fill_n(expected.begin(), 1280, 0x12345678), 1280, 0x9ABCDEF0);
  EXPECT_EQ(FindDifference(first(cmd::TraceRecord::kEdram)->words, expected), expected.size());
}

// Bool() gives false first, so names that end in /0 are the host's path and those in /1 the
// interlock.
INSTANTIATE_TEST_SUITE_P(Paths, PathTest, ::testing::Bool());

// Both resolves need the same dumping pipeline, whose creation fails. Its message may appear once,
// but each resolve must still fail and say so, rather than copy an EDRAM buffer that lacks the
// target's contents.
TEST(HostPath, DumpThatFailsFailsTheResolve) {
  EdramRig gpu({.settings = {{"d3d12_submit_on_primary_buffer_end", "false"}}});
  const cmd::Texture dest = gpu.arena().Allocate({8, 8});
  ASSERT_TRUE(gpu.Claim({{80}, 0, k_16_16}, kD24S8, 16));
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  compat::FailDeviceCreation(1);
  gpu.Run(gpu.NewStream().Resolve(dest).Resolve(dest));
  EXPECT_EQ(gpu.backend().failed_draws, 2u);
  EXPECT_THAT(
      log.lines(),
      Contains(HasSubstr("dumping pipeline for 1-sample render targets with format k_16_16"))
          .Times(1));
  EXPECT_THAT(log.lines(),
              Contains(HasSubstr("Failed to dump host render targets for resolve")).Times(2));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
