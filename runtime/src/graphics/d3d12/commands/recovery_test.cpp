// A device that runs out of memory, or a game that sets nonsense, may spoil a frame, but not the
// next one; and the device is never asked for what it does not allow.
#include <gmock/gmock.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <future>
#include <random>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/d3d12/texture/testing/scaled_memory.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using xenos::PrimitiveType;

// A frame that needs one of nearly everything that the backend creates on the way.
class BusyFrame {
 public:
  // Records the whole stream once, so that each Run replays the same commands. The path leads from
  // a drawn picture through a resolve into a texture, which the second draw has in slot 1 while
  // its vertex shader exports, and ends in a second resolve and the swap.
  explicit BusyFrame(TestBackend& gpu)
      : gpu_(gpu),
        frame_(gpu.arena().Allocate({.width = 64, .height = 64})),
        exported_(gpu.arena().Allocate(4096, 4096)),
        stream_(gpu.NewStream()) {
    cmd::Arena& arena = gpu.arena();
    const cmd::Texture between = arena.Allocate({.width = 64, .height = 64});
    // The last corner is at (-1, 0) and not (-1, -1), so the fan leaves the lower left of the
    // target uncovered and the picture keeps a slanted edge.
    const std::vector<cmd::Vertex> fan = {{{-1, 1, 0, 1}, {0, 0, 0, 1}},
                                          {{1, 1, 0, 1}, {1, 0, 0, 1}},
                                          {{1, -1, 0, 1}, {1, 1, 0, 1}},
                                          {{-1, 0, 0, 1}, {0, 1, 0, 1}}};
    stream_ = BeginScene(arena, {.samples = xenos::MsaaSamples::k2X});
    stream_.Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kLess})
        .LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(1))
        .Set(
            arena.PutTexture({.width = 2, .height = 2},
                             std::vector<uint32_t>{0xFF2040F0, 0xFF80C010, 0xFFF01080, 0xFF00FFFF}),
            1)
        .DrawIndexed(fan, {0, 1, 2, 3}, PrimitiveType::kTriangleFan)
        .Resolve(between)
        .Set(cmd::Target{})
        .Set(between, 1)
        .LoadShader(ShaderType::kVertex, ExportingVertexShader());
    // Room for 4 elements, though the list indexes corners 0, 2 and 3. The word that Run compares
    // begins at byte 32, in the third element.
    SetExportStream(stream_, 0, exported_, 4)
        .DrawIndexed(fan, {0, 2, 3})
        .Resolve(frame_)
        .Swap(frame_);
  }

  // Compared member by member, so that a frame counts as whole only if the shown picture, the
  // resolved texels in guest memory and the exported word are all as before.
  struct Outcome {
    bool operator==(const Outcome&) const = default;

    std::vector<uint32_t> presented;
    std::vector<uint32_t> resolved;
    uint32_t exported;
  };

  // Guest memory is read after Settle, because the resolve and the export reach it from the GPU,
  // later than the commands are taken.
  Outcome Run() {
    gpu_.Run(stream_);
    gpu_.Settle();
    return {gpu_.Presented().pixels, gpu_.arena().ReadTexels(frame_),
            gpu_.arena().Word(exported_ + 2 * sizeof(cmd::Float4))};
  }

 private:
  TestBackend& gpu_;
  const cmd::Texture frame_;
  const uint32_t exported_;
  cmd::Stream stream_;
};

class Recovery : public ::testing::TestWithParam<BackendOptions> {};

// Takes the expected outcome from an undisturbed backend, then lets one creation after the other
// fail, each in a new backend, so that no failure hides behind an earlier one.
TEST_P(Recovery, TheFrameAfterAFailedCreationIsWhole) {
  BusyFrame::Outcome expected;
  {
    TestBackend gpu(GetParam());
    expected = BusyFrame(gpu).Run();
    // Four colors at least, or else a blank picture could pass for a whole one in every comparison
    // below.
    ASSERT_GT(std::set(expected.presented.begin(), expected.presented.end()).size(), 3u);
  }
  // Rounds gives the step here, not a count: with 9, creations 1, 10, 19 and so on fail; with 1,
  // every one does. The loop has no bound of its own and ends at the break.
  for (int failing = 1;; failing += testing::Rounds(9, 1)) {
    TestBackend gpu(GetParam());
    BusyFrame frame(gpu);
    testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
    // Armed after the backend and the frame's memory exist, so that the count starts with what the
    // first Run creates.
    compat::FailDeviceCreation(failing);
    frame.Run();
    // False means that the frame made fewer creations than this number, so no higher number could
    // make one fail either. Passing 0 also disarms the failure before the frame runs again.
    if (!compat::FailDeviceCreation(0)) break;
    const std::string lines = ::testing::PrintToString(log.lines());
    // Pipelines and render targets that have failed are not tried again.
    const bool is_for_good =
        ::testing::Value(lines, ::testing::ContainsRegex("pipeline|target with"));
    // The second run is the one that counts; the outcome of the first is dropped. It stands to the
    // left of the ||, so it takes place even where a different picture is excused, and the device
    // reports below cover it too.
    EXPECT_TRUE(frame.Run() == expected || is_for_good) << failing << lines;
    EXPECT_THAT(compat::TakeDeviceReports(), ::testing::IsEmpty()) << failing << lines;
  }
}

// Draws of any primitive and any pair of shaders, with one register after the other spoilt.
class Nonsense {
 public:
  // Members are initialized before this body runs, with scrap_ as the last of them, so this block
  // is allocated after the scrap.
  explicit Nonsense(TestBackend& gpu) : gpu_(gpu) {
    arena_.Allocate(16 << 20);  // For resolves that have grown wider than the scrap.
  }

  // Prepare goes off in a run of its own, because the loop below reads the registers that it has
  // set while the second stream is still being built.
  void Run() {
    constexpr int kSpoiltRegisters = 6;
    gpu_.Run(Prepare());
    cmd::Stream stream = gpu_.NewStream();
    for (int i = 0; i < kSpoiltRegisters; ++i) {
      // Three times in four a register from the list, otherwise a word of the texture's fetch
      // constant.
      const uint32_t index = Pick(4)
                                 ? kRegisters[Pick(std::size(kRegisters))]
                                 : kTextureRegister + kTextureWords[Pick(std::size(kTextureWords))];
      // Half of the masks are random in all 32 bits; the others flip a single bit, which leaves a
      // value close to one that a game might set.
      const uint32_t flipped = Pick(2) ? static_cast<uint32_t>(random_()) : 1u << Pick(32);
      // Half of the draws take any of 24 primitive numbers, whether or not they have a meaning.
      // The count is 0 to 8, so empty draws occur, and no draw goes beyond the 8 indices of either
      // buffer.
      cmd::DrawCall draw = {Pick(2) ? PrimitiveType::kTriangleList : PrimitiveType{Pick(24)},
                            Pick(9)};
      if (Pick(2)) draw.indices = indices_[Pick(2)];
      // The old value is the one from before this stream, so if a register is picked twice, the
      // second write replaces the first damage instead of adding to it. What is spoilt stays so
      // for the draws that follow.
      stream.SetRegister(index, gpu_.registers()[index] ^ flipped).Draw(draw);
    }
    gpu_.Run(stream);
    gpu_.Settle();
  }

 private:
  // Not those that say where memory is written, or how large a texture is.
  // clang-format off
  static constexpr uint32_t kRegisters[] = {
      reg::PA_CL_CLIP_CNTL, reg::PA_CL_VTE_CNTL, reg::PA_CL_VPORT_XSCALE, reg::PA_CL_VPORT_YOFFSET,
      reg::PA_CL_VPORT_ZSCALE, reg::PA_CL_VPORT_ZOFFSET, reg::PA_SC_WINDOW_OFFSET,
      reg::PA_SC_WINDOW_SCISSOR_TL, reg::PA_SU_POINT_SIZE, reg::PA_SU_POLY_OFFSET_FRONT_OFFSET,
      reg::PA_SU_POLY_OFFSET_FRONT_SCALE, reg::PA_SU_SC_MODE_CNTL, reg::PA_SU_VTX_CNTL,
      reg::RB_BLENDCONTROL0, reg::RB_BLENDCONTROL1, reg::RB_COLOR_INFO, reg::RB_COLOR1_INFO,
      reg::RB_COLORCONTROL, reg::RB_COLOR_MASK, reg::RB_DEPTHCONTROL, reg::RB_DEPTH_INFO,
      reg::RB_MODECONTROL, reg::RB_SURFACE_INFO, reg::RB_COPY_CONTROL, reg::RB_COPY_DEST_INFO,
      reg::SQ_CONTEXT_MISC, reg::SQ_INTERPOLATOR_CNTL, reg::SQ_PROGRAM_CNTL, reg::VGT_HOS_CNTL,
      reg::VGT_HOS_MAX_TESS_LEVEL, reg::VGT_INDX_OFFSET, reg::VGT_OUTPUT_PATH_CNTL};
  // clang-format on
  static constexpr uint32_t kTextureRegister = reg::SHADER_CONSTANT_FETCH_00_0 + 6;
  // Offsets from the start of fetch constant 1, six registers after constant 0. It is the slot
  // that Prepare fills with texture_. Offset 2 is missing on purpose, as the comment above the
  // registers explains.
  static constexpr uint32_t kTextureWords[] = {0, 1, 3, 4, 5};

  static cmd::Words TwoTargetsPixelShader() {
    using namespace ucode;
    // Writes a second color, which gives the damage to RB_COLOR1_INFO and RB_BLENDCONTROL1
    // something to act on.
    return Program(
        {Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), R(0)), Move(Color(1), R(1))})});
  }

  // Starts each round from a known scene. The resolve comes first so that the copy registers point
  // at the scrap: draws that turn into resolves, through kCopy below or a spoilt RB_MODECONTROL,
  // then write there.
  cmd::Stream Prepare() {
    cmd::Stream stream = BeginScene(arena_).Resolve(scrap_).Set(cmd::ScreenScissor{{0, 0, 64, 64}});
    // The first pick stays among the two vertex shaders, the second among the three pixel shaders
    // at 2 to 4.
    stream.Set(vertices_).Set(texture_, 1).LoadShaders(shaders_[Pick(2)], shaders_[2 + Pick(3)]);
    SetExportStream(stream, 0, exported_, 4);
    // One round in eight puts any of the five into either stage, so that a pixel shader may run as
    // a vertex shader and the reverse.
    if (Pick(8) == 0) {
      stream.LoadShader(Pick(2) ? ShaderType::kVertex : ShaderType::kPixel,
                        shaders_[Pick(std::size(shaders_))]);
    }
    if (Pick(4) == 0) stream.Set(cmd::Tessellation{xenos::TessellationMode{Pick(4)}, 0, 2});
    // Makes the draws of this round run in copy mode, as resolves do.
    if (Pick(8) == 0) stream.Set(xenos::EdramMode::kCopy);
    return stream;
  }

  // From 0 to count - 1, so the count must not be 0. Used as a condition, Pick(4) holds three
  // times in four.
  uint32_t Pick(size_t count) { return static_cast<uint32_t>(random_() % count); }

  TestBackend& gpu_;
  // Declared before the textures and buffers below, whose initializers allocate from it.
  cmd::Arena& arena_ = gpu_.arena();
  std::mt19937 random_{1};
  // Two of the vertex stage, then three of the pixel stage.
  const cmd::Words shaders_[5] = {cmd::PlainVertexShader(), ExportingVertexShader(),
                                  cmd::PlainPixelShader(), cmd::TexturePixelShader(1),
                                  TwoTargetsPixelShader()};
  const cmd::Texture texture_ = arena_.Allocate({.width = 8, .height = 8});
  const uint32_t exported_ = arena_.Allocate(4096, 4096);
  const cmd::VertexBuffer vertices_ = arena_.PutVertices(Box({0, 0, 8, 8}, {1, 1, 1, 1}));
  // The same 8 indices in both widths. The fourth lies far beyond the vertices unless it is taken
  // as a restart of the primitive.
  const cmd::IndexBuffer indices_[2] = {arena_.PutIndices16({0, 1, 2, 0xFFFF, 2, 1, 0, 1}),
                                        arena_.PutIndices32({0, 1, 2, 0xFFFFFF, 2, 1, 0, 1})};
  const cmd::Texture scrap_ = arena_.Allocate({.width = 64, .height = 64});
};

// Keeps one backend for all rounds, so that damage from any earlier draw can add up. The frame
// sets what it needs by itself, and whatever leaks into it from the nonsense shows as a
// difference.
TEST_P(Recovery, TheFrameAfterNonsenseIsWhole) {
  TestBackend gpu(GetParam());
  BusyFrame frame(gpu);
  const BusyFrame::Outcome expected = frame.Run();
  Nonsense nonsense(gpu);
  for (int round = 0; round < testing::Rounds(15, 150); ++round) {
    for (int i = 0; i < 10; ++i) nonsense.Run();
    EXPECT_TRUE(frame.Run() == expected) << round;
    EXPECT_THAT(compat::TakeDeviceReports(), ::testing::IsEmpty()) << round;
  }
}

// Swaps textures of random layout, most of which no game would show, and asks only that the good
// frame still comes out right at the end.
TEST_P(Recovery, TheFrameAfterOddFrontBuffersIsWhole) {
  TestBackend gpu(GetParam());
  BusyFrame frame(gpu);
  const BusyFrame::Outcome expected = frame.Run();
  // Base levels begin at its start and mips, where there are any, 4 MB further on.
  const uint32_t memory = gpu.arena().Allocate(8 << 20, 4096);
  std::mt19937 random(1);
  const auto pick = [&](uint32_t count) { return static_cast<uint32_t>(random() % count); };
  // The format is i % 64, so even the short run of 128 goes through all 64 values twice.
  for (int i = 0; i < testing::Rounds(128, 6400); ++i) {
    // Nothing keeps the fields consistent: the lowest level is 1 once in eight while the highest
    // may be 0, and a 2D texture may have a depth of up to 4. One address in sixteen lies 4096
    // bytes below 512 MB, so that a larger picture runs past that mark.
    cmd::Texture front = {.width = 1 + pick(70),
                          .height = 1 + pick(70),
                          .format = static_cast<xenos::TextureFormat>(i % 64),
                          .is_tiled = pick(2) == 0,
                          .dimension = pick(4) ? TextureDimension::k2D : TextureDimension{pick(4)},
                          .depth = pick(4) ? 1 : 1 + pick(4),
                          .address = pick(16) ? memory : 0x1FFFF000,
                          .mip_address = pick(2) * (memory + (4 << 20)),
                          .min_level = pick(8) / 7,
                          .max_level = pick(8),
                          .has_packed_mips = pick(2) == 0};
    front.signs.fill(xenos::TextureSign{pick(4)});
    // The packet's own two numbers are picked apart from the texture's width and height, so they
    // rarely agree. Either can be 0, and the second is UINT32_MAX once in eight.
    gpu.Run(gpu.NewStream().Set(front).SwapPacket(front.address, pick(3) * pick(50),
                                                  pick(8) ? pick(80) : UINT32_MAX));
  }
  EXPECT_TRUE(frame.Run() == expected);
}

TEST_P(Recovery, TheFrameAfterDamagedShadersIsWhole) {
  TestBackend gpu(GetParam());
  BusyFrame frame(gpu);
  const BusyFrame::Outcome expected = frame.Run();
  const testing::CapturedLog quiet(log::gpu_category(), LogLevel::kOff);
  const cmd::Texture scrap = gpu.arena().Allocate({.width = 64, .height = 64});
  std::mt19937 random(1);
  for (int round = 0; round < testing::Rounds(30, 1000); ++round) {
    // Made anew in each round, so that damage does not pile up until nothing translates any more.
    cmd::Words shaders[] = {cmd::PlainVertexShader(), cmd::TexturePixelShader(1)};
    for (uint32_t damage = 1 + random() % 3; damage > 0; --damage) {
      cmd::Words& words = shaders[random() % 2];
      // Three times in four a single bit, which often leaves an instruction that still decodes;
      // otherwise a random mask over the whole word.
      const auto flipped = static_cast<uint32_t>(random() % 4 ? 1u << random() % 32 : random());
      words[random() % words.size()] ^= flipped;
    }
    cmd::Stream stream = BeginScene(gpu.arena());
    stream.Set(scrap, 1).LoadShaders(shaders[0], shaders[1]);
    gpu.Run(stream.DrawVertices(Box({0, 0, 8, 8}, {1, 1, 1, 1})));
    gpu.Settle();
    // Each also accepts an empty list. The one report allowed is that of a shader which loops, as
    // a flipped bit can make it do; anything else means that the device was asked for something it
    // forbids.
    EXPECT_THAT(compat::TakeDeviceReports(), Each(HasSubstr("does not end"))) << round;
  }
  EXPECT_TRUE(frame.Run() == expected);
}

// Between them these cover the FXAA pass at the swap, a doubled resolution and the interlock, the
// last two without bindless resources.
INSTANTIATE_TEST_SUITE_P(
    , Recovery,
    ::testing::Values(BackendOptions{.settings = {{"swap_post_effect", "fxaa"}}},
                      BackendOptions{.bindless = false, .scale_x = 2, .scale_y = 2},
                      BackendOptions{.bindless = false, .interlock = true}));

// The first swap leaves one texture in the cache. The second needs another, whose creation fails,
// and the recovery then empties the cache, even of the texture that had nothing to do with it.
TEST(OutOfMemory, ASwapWithoutItsTextureEndsTheFrameWhichRecovers) {
  TestBackend gpu;
  const cmd::Texture drawn = gpu.arena().Allocate({.width = 64, .height = 64});
  const cmd::Texture other = gpu.arena().Allocate(drawn);
  gpu.Run(BeginScene(gpu.arena()).Resolve(drawn).Swap(drawn).Set(cmd::Target{}).Clear(0));
  const D3D12TextureCache& textures = *gpu.backend().caches().textures;
  EXPECT_EQ(textures.texture_count(), 1u);

  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  compat::FailDeviceCreation(1);
  gpu.Run(gpu.NewStream().Swap(other));
  // A failure that took place must have left an error in the log.
  EXPECT_FALSE(compat::FailDeviceCreation(0) && log.lines().empty());
  EXPECT_THAT(log.lines(),
              ::testing::Contains(HasSubstr("requesting synchronized cache recovery")));
  EXPECT_EQ(textures.texture_count(), 0u);
  // The cache is empty by now, so the texture has to be created again. The check is that there is
  // a picture, not what it shows.
  gpu.Run(gpu.NewStream().Swap(drawn));
  EXPECT_FALSE(gpu.Presented().pixels.empty());
}

TEST(OutOfMemory, EverNewPlacesTakeNoMoreMemory) {
  // Together 96 MB, gone through in turn, so that frame 24 is back at the place of frame 0.
  constexpr uint32_t kPlaceCount = 24, kPlaceSize = 4 << 20;  // What one heap holds at this scale.
  TestBackend gpu({.scale_x = 2, .scale_y = 2, .settings = {{"readback_resolve", "none"}}});
  const uint32_t memory = gpu.arena().Allocate(kPlaceCount * kPlaceSize, 4096);
  cmd::Texture texture = {.width = 64, .height = 64};
  // The commands of one frame after the other.
  constexpr uint32_t kCommandsSize = 1 << 20;
  const uint32_t commands_address = gpu.arena().Allocate(kCommandsSize, 4096);
  // A window onto guest memory that is reset for each frame. Commands taken from the main arena
  // would use it up over thousands of frames.
  cmd::Arena commands(commands_address, gpu.arena().Bytes(commands_address, kCommandsSize));
  const Caches& caches = gpu.backend().caches();
  size_t most_targets = 0, most_heaps = 0;
  for (int frame = 0; frame < testing::Rounds(120, 10'000); ++frame) {
    // The game uses the memory of the last picture for something else.
    for (uint32_t page = 0; texture.address && page < 4; ++page) {
      // One word in each of the 4 pages that 64 x 64 texels of 4 bytes take. In the first frame
      // the address is still 0 and nothing is written.
      gpu.arena().Word(texture.address + page * 4096) = page;
    }
    const auto number = static_cast<uint32_t>(frame);
    texture.address = memory + number % kPlaceCount * kPlaceSize;
    commands.Reset();
    // Widths go from 64 to 320 in steps of 16. As 13 and 2000 share no factor, the base repeats
    // only after 2000 frames, so no two frames of the short run ask for the same target.
    const cmd::Target target = {.width = 64 + number % 17 * 16,
                                .format = number % 2 ? ColorRenderTargetFormat::k_16_16_16_16_FLOAT
                                                     : ColorRenderTargetFormat::k_8_8_8_8,
                                .samples = xenos::MsaaSamples{number % 3},
                                .color_base = number * 13 % 2000};
    gpu.Run(BeginScene(commands, target).Resolve(texture).Swap(texture));
    most_targets = std::max(most_targets, caches.render_targets->render_target_count());
    most_heaps = std::max<size_t>(most_heaps, ScaledMemoryOf(*caches.textures).heap_count());
  }
  // The highest numbers seen after any frame. A target kept for each frame would make 120 even in
  // the short run, and a heap kept for each place 24.
  EXPECT_LE(most_targets, 24u);
  EXPECT_LE(most_heaps, 18u);
}

TEST(Runaways, AShaderThatNeverEndsIsGivenUpWithItsDraw) {
  using namespace ucode;
  // The jump goes back to the label without a condition, so the end is never reached.
  const cmd::Words endless = Program({Alloc(AllocKind::kInterpolators), Label("again"),
                                      Exec({Move(Color(0), R(0))}), Jump("again"), ExecEnd()});
  TestBackend gpu;
  BusyFrame frame(gpu);
  const BusyFrame::Outcome expected = frame.Run();
  // An hour, if every block of pixels got all the time that a shader may take.
  cmd::Stream stream = gpu.NewStream();
  stream.Set(cmd::Target{1280, 720}).LoadShaders(cmd::PlainVertexShader(), endless);
  std::vector<cmd::Vertex> layers;
  // Sixteen rectangles of 64 x 64 on top of each other, three vertices each: 65536 pixels to
  // shade.
  for (int i = 0; i < 16; ++i) std::ranges::copy(Box({0, 0, 64, 64}, {}), back_inserter(layers));
  gpu.Run(stream.DrawVertices(layers, PrimitiveType::kRectangleList)
              .Resolve(gpu.arena().Allocate({8, 8})));
  gpu.Settle();
  // One report for sixteen layers: the draw is given up as a whole, not rectangle by rectangle.
  EXPECT_THAT(compat::TakeDeviceReports(), ElementsAre(HasSubstr("does not end")));
  EXPECT_TRUE(frame.Run() == expected);
}

TEST(Runaways, DrawsWithoutEndGoOffInFramesOfTheirOwn) {
  TestBackend gpu({.is_strict = false});
  gpu.Run(BeginScene(gpu.arena()).Set(gpu.arena().PutVertices(Box({0, 0, 0, 0}, {}))));
  // Each draw takes room for its commands and for its constants, and there are 2^60 of them.
  cmd::Buffer tree = gpu.NewStream().SetBools(0, 1).Draw({.count = 3}).Store();
  // Each level calls the one below twice, which doubles the draws 60 times while adding just one
  // small buffer of commands.
  for (int level = 0; level < 60; ++level) tree = gpu.NewStream().Call(tree).Call(tree).Store();

  std::promise<size_t> most_recorded;
  // Runs after each draw and keeps its own maximum between calls, hence the mutable lambda.
  gpu.backend().after_draw = [&, &backend = gpu.backend(), most = size_t{0},
                              has_told = false]() mutable {
    most = std::max(most, backend.GetDeferredCommandList().size_bytes());
    // Tells the test once the third frame is passed, or at 32 MB if frames are not split at all,
    // so that the test fails below instead of waiting forever. The exchange guards the promise,
    // which throws if it is set twice.
    if ((backend.GetCurrentFrame() > 2 || most > 32 << 20) && !std::exchange(has_told, true))
      most_recorded.set_value(most);
  };
  gpu.ring().Submit(gpu.NewStream().Call(tree));
  EXPECT_LT(most_recorded.get_future().get(), 16u << 20);
  // The draws would go on practically without end, so the graphics system is stopped in the middle
  // of them.
  gpu.graphics().Shutdown();
}

}  // namespace
}  // namespace orvane::graphics::d3d12
