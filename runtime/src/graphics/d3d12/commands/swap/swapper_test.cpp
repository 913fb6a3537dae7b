/*
 * Runs whole swaps through a TestBackend and checks what comes out: size, shape, gamma, FXAA,
 * capture files and log lines. The tests put or draw textures in the arena, send a stream with the
 * swap packet through Run, and then look at the presenter's newest frame, the window's pixels or
 * the captured log. Flat or two-coloured pictures let them expect exact values.
 */
#include "graphics/d3d12/commands/swap/swapper.h"

#include <gmock/gmock.h>

#include <numeric>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "testing/captured_log.h"
#include "testing/same_elements.h"
#include "testing/temp_folder.h"
#include "ui/testing/paint_loop.h"
#include "ui/win32/testing/recorded_window.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Eight rows of one texel, put into the arena as they are. No resolve makes this texture, so it
// stays unscaled even where draws are scaled, which the test of the warning relies on.
cmd::Texture PutFlat(TestBackend& gpu, uint32_t width, uint32_t texel,
                     xenos::TextureFormat format = xenos::TextureFormat::k_8_8_8_8) {
  return gpu.arena().PutTexture({.width = width, .height = 8, .format = format},
                                std::vector(width * 8, texel));
}

TEST(Swap, ShowsTheShareThatThePacketNames) {
  // Of {1, 4, 6} the share is 6 * 1 / 4 = 1.5, rounded to 2. {1, 100, 10} would round to 0 and is
  // held at 1. A packet of 2000 counts as the guest's 1280, and where the guest's or host's size
  // is 0 the known ones decide.
  const struct {
    uint32_t packet, guest, host, shown;
  } cases[] = {{0, 1280, 2560, 2560}, {640, 1280, 2560, 1280}, {2000, 1280, 1280, 1280},
               {1, 4, 6, 2},          {1, 100, 10, 1},         {0, 0, 64, 64},
               {100, 0, 64, 64},      {0, 32, 0, 32}};
  for (const auto& row : cases)
    EXPECT_EQ(GetSwapOutputExtent(row.packet, row.guest, row.host), row.shown) << &row - cases;

  // The scales differ so that mixed-up axes show. The host's texture is 128 by 192: 32 of 64
  // columns make 64, and a height of 0 takes all 192 rows.
  TestBackend gpu({.scale_x = 2, .scale_y = 3});
  const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
  gpu.Run(BeginScene(gpu.arena()).Resolve(frame).Set(frame).SwapPacket(frame.address, 32, 0));
  EXPECT_EQ(gpu.Presented().width, 64u);
  EXPECT_EQ(gpu.Presented().height, 192u);

  testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
  const cmd::Texture unscaled = PutFlat(gpu, 16, 0);
  // Two swaps and one line: the first sets the Swapper's flag, which is not cleared again.
  gpu.Run(gpu.NewStream().Swap(unscaled).Swap(unscaled));
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("the swap source is unscaled (16x8)")));
}

TEST(Swap, HasTheShapeOfTheScreenThatTheGameDrawsFor) {
  constexpr uint32_t kSide = 144;
  ui::testing::RecordedWindow window;
  window->Open();
  testing::Resize(window.hwnd(), kSide, kSide);
  TestBackend gpu;
  window->SetPresenter(gpu.graphics().presenter());
  const cmd::Texture white = PutFlat(gpu, 16, 0xFFFFFFFF);
  // The texture's own 16 by 8 must not matter. In a square window of 144 a wide screen gets 144 *
  // 9 / 16 = 81 rows and the other 144 * 3 / 4 = 108.
  const struct {
    const char *width, *height;
    uint32_t shown_height;
  } modes[] = {{"1280", "720", 81},   {"1920", "1080", 81}, {"2560", "1080", 81},
               {"1920", "720", 81},   {"1024", "768", 81},  // told to be wide, too
               {"1280", "1080", 108}, {"720", "1080", 108}};
  // One backend serves all modes, since each swap asks for the video mode anew.
  for (const auto& mode : modes) {
    gpu.Configure("window_width", mode.width);
    gpu.Configure("window_height", mode.height);
    gpu.Run(gpu.NewStream().Swap(white));
    const compat::Image shown = compat::LastPresentedImage(window.hwnd());
    // The picture fills the window's width, and what lies above and below it is not white, so the
    // count gives its height.
    EXPECT_EQ(std::ranges::count(shown.pixels, 0xFFFFFFFF), kSide * mode.shown_height)
        << mode.width << " x " << mode.height;
  }
}

// Bytes go through the table, ten-bit texels through the pieces. Only red changes in the second
// frame, so a ramp that is not taken over again after a write shows.
TEST(Swap, EachFrameGoesThroughTheRampOfItsFormat) {
  for (const bool bindless : {true, false}) {
    TestBackend gpu({.bindless = bindless});
    const cmd::Texture bytes = PutFlat(gpu, 8, 0x00030201);
    const cmd::Texture ten_bits =
        PutFlat(gpu, 8, 12 << 20 | 8 << 10 | 4, xenos::TextureFormat::k_2_10_10_10);
    for (uint16_t frame = 0; frame < 2; ++frame) {
      // The texel has red 1, green 2 and blue 3, each an index into the table. Green finds 341 of
      // 1023, a third or 0x55, and blue 682, or 0xAA; red finds 0 and then 1023. The entries of 1
      // come out as 0 and give away a channel that reads another's place.
      const std::array<uint16_t, 3> entries[] = {
          {}, {uint16_t(1023 * frame), 1, 1}, {1, 341, 1}, {1, 1, 682}};
      gpu.Run(gpu.NewStream().SetGammaTable(entries).Swap(bytes));
      EXPECT_TRUE(testing::AllElementsAre(gpu.Presented().pixels, 0xFFAA5500 + 255 * frame));

      const auto third = static_cast<uint16_t>(341 << 6);
      // A base and a rise for each channel, over eight input values. Red 4 is halfway through the
      // first piece: half of 2 * third is 0x55 in the second frame. Green 8 starts the second
      // piece and gets its base, 0x55. Blue 12 is halfway through it: third + third is 0xAA.
      const std::array<cmd::Stream::GammaPiece, 3> pieces[] = {
          {{{0, uint16_t(2 * third * frame)}}},
          {{{}, {third, third}, {third, uint16_t(2 * third)}}}};
      gpu.Run(gpu.NewStream().SetGammaPieces(pieces).Swap(ten_bits));
      EXPECT_TRUE(testing::AllElementsAre(gpu.Presented().pixels, 0xFFAA5500 + 0x55 * frame));
    }
  }
}

TEST(Swap, FxaaSoftensStairsAtEverySize) {
  using Effect = CommandProcessor::SwapPostEffect;
  for (const bool bindless : {true, false}) {
    TestBackend gpu({.bindless = bindless});
    const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
    // At its highest the white shape reaches (1 - 0.9) / 2 * 64 = 3.2 pixels down from the top, so
    // the first pixel is white and the last one black.
    gpu.Run(BeginScene(gpu.arena())
                .DrawVertices({{{-1, 1, 0, 1}}, {{1, 1, 0, 1}}, {{-1, 0.9f, 0, 1}}})
                .Resolve(frame));
    // Both strengths of FXAA have to differ from each other, too. The set is new for each binding
    // model, so the models are not compared.
    std::set<std::vector<uint32_t>> pictures;
    for (const Effect effect : {Effect::kNone, Effect::kFxaa, Effect::kFxaaExtreme}) {
      SCOPED_TRACE(::testing::Message()
                   << "effect " << static_cast<int>(effect) << ", bindless " << bindless);
      gpu.processor().SetDesiredSwapPostEffect(effect);
      gpu.OnGpuThread([] {});
      // The first one's intermediate texture is replaced while the device has yet to use it.
      gpu.Run(gpu.NewStream().Swap(PutFlat(gpu, 24, 0)).Swap(frame));
      const std::vector<uint32_t> pixels = gpu.Presented().pixels;
      // Without an effect there are just white and black; smoothing has to add shades between
      // them.
      EXPECT_EQ(std::set(pixels.begin(), pixels.end()).size() > 2, effect != Effect::kNone);
      EXPECT_EQ(pixels.front(), 0xFFFFFFFF);
      EXPECT_EQ(pixels.back(), 0xFF000000);
      pictures.insert(pixels);
    }
    EXPECT_EQ(pictures.size(), 3u);
  }
}

TEST(Swap, AMinimizedWindowHasTheNewestPictureWithoutFxaa) {
  ui::testing::RecordedWindow window;
  window->Open();
  TestBackend gpu;
  window->SetPresenter(gpu.graphics().presenter());
  const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
  gpu.Run(BeginScene(gpu.arena())
              .DrawVertices({{{-1, 1, 0, 1}}, {{1, 1, 0, 1}}, {{-1, 0.9f, 0, 1}}})
              .Resolve(frame));
  gpu.processor().SetDesiredSwapPostEffect(CommandProcessor::SwapPostEffect::kFxaa);
  // The swap drops the effect in its own copy of the argument, so the desired one outlasts the
  // minimized window and the third picture is smooth again.
  for (const bool is_minimized : {false, true, false}) {
    ShowWindow(window.hwnd(), is_minimized ? SW_MINIMIZE : SW_RESTORE);
    gpu.Run(gpu.NewStream().Swap(PutFlat(gpu, 24, 0)).Swap(frame));
    const std::vector<uint32_t> pixels = gpu.Presented().pixels;
    EXPECT_EQ(pixels.front(), 0xFFFFFFFF);
    EXPECT_EQ(std::set(pixels.begin(), pixels.end()).size() == 2, is_minimized);
  }
}

TEST(Swap, WithTooFewDescriptorsThePictureBeforeStays) {
  TestBackend gpu({.settings = {{"swap_post_effect", "fxaa"}}});
  const cmd::Texture red = PutFlat(gpu, 8, 0xFF0000FF), green = PutFlat(gpu, 8, 0xFF00FF00);
  gpu.Run(gpu.NewStream().Swap(green).Swap(red));  // Both are loaded.
  // No earlier frame may still be under way when the descriptors are counted.
  gpu.Settle();
  std::vector<uint32_t> taken;
  for (uint32_t index;
       (index = gpu.backend().AllocateBindlessViewDescriptor()) != gpu.backend().kNoDescriptor;) {
    taken.push_back(index);
  }
  // From two on they would do for the gamma pass alone.
  for (uint32_t free_count = 0; free_count <= 5; ++free_count) {
    // Each turn releases one descriptor at its end, so this one runs with free_count of them. Four
    // are too few for FXAA and gamma together, five are enough. A failed swap has to give back
    // what it took, or the last turn would fall short as well.
    gpu.Run(gpu.NewStream().Swap(green));
    EXPECT_TRUE(
        testing::AllElementsAre(gpu.Presented().pixels, free_count < 5 ? 0xFF0000FF : 0xFF00FF00));
    // When the passes cannot be recorded, the refresh returns before it ends the submission, and
    // the call after it has to.
    EXPECT_FALSE(gpu.backend().frame_open());
    gpu.backend().ReleaseBindlessViewDescriptor(taken[free_count]);
  }
}

TEST(Swap, WithoutAFrontBufferOrPresenterTheFrameStaysOpen) {
  for (const bool has_presenter : {true, false}) {
    TestBackend gpu({.has_presenter = has_presenter});
    testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
    gpu.Run(BeginScene(gpu.arena())
                .SetRegisters(reg::SHADER_CONSTANT_FETCH_00_0, {3, 1, 2, 3, 4, 5})
                .SwapPacket(0, 8, 8));
    // Swapper::Swap takes the presenter by reference, so null is caught before it. The single line
    // shows that no source was requested then.
    EXPECT_THAT(log.lines(),
                ElementsAre(has_presenter ? "error: IssueSwap: RequestSwapTexture failed - fetch0: "
                                            "00000003 00000001 00000002 00000003 00000004 00000005"
                                          : "error: IssueSwap: presenter is null"));
    EXPECT_TRUE(gpu.backend().frame_open());
  }
}

TEST(Swap, IsCapturedAndTracedAtTheConfiguredTimes) {
  // Comes before the backend so that it outlives it: captures are written there.
  testing::TempFolder folder;
  TestBackend gpu(
      {.settings = {{"d3d12_debug_swap_capture_path", (folder / "new/frame.bmp").string()},
                    {"d3d12_debug_swap_capture_after", "2"},
                    {"d3d12_debug_swap_capture_interval", "3"},
                    {"d3d12_debug_swap_capture_limit", "2"},
                    {"d3d12_debug_swap_trace_interval", "5"}}});
  testing::CapturedLog log(log::gpu_category(), LogLevel::kInfo);
  gpu.Run(gpu.NewStream().Swap(
      PutFlat(gpu, 8, 0, xenos::TextureFormat::k_2_10_10_10)));  // Cannot be captured.
  for (uint32_t swap = 1; swap <= 9; ++swap) {
    std::vector<uint32_t> texels(3 * 2);
    // Texel i has red i, green the swap's number, blue 0x20 and alpha 0x40, so a file tells which
    // swap it shows and in what order its pixels lie.
    std::iota(texels.begin(), texels.end(), 0x40200000 | swap << 8);
    gpu.Run(gpu.NewStream().Swap(gpu.arena().PutTexture({.width = 3, .height = 2}, texels)));
  }
  // The captures are three swaps apart. The next would be due at swap 8, before the loop ends, so
  // it is the limit that keeps frame_3.bmp away.
  for (const auto& [name, swap] : {std::pair{"new/frame_1.bmp", 2}, {"new/frame_2.bmp", 5}}) {
    std::string pixels;
    // The file has the bottom row first, each pixel as blue, green, red and an alpha of 0xFF in
    // place of the texture's.
    for (const int red : {3, 4, 5, 0, 1, 2})
      pixels += {'\x20', static_cast<char>(swap), static_cast<char>(red), '\xFF'};
    EXPECT_THAT(testing::ReadText(folder / name), ::testing::EndsWith(pixels)) << name;
  }
  EXPECT_FALSE(std::filesystem::exists(folder / "new/frame_3.bmp"));
  // The ten-bit swap is #1, so swap 2 is #3 and swap 5 is #6. The first three are traced whatever
  // the interval, then #5 and #10. A trace precedes its own swap's capture, which is finished
  // last.
  EXPECT_THAT(log.lines(),
              ElementsAre(HasSubstr("#1: "), HasSubstr("#2: packet=3x2 "), HasSubstr("#3: "),
                          HasSubstr("Wrote 3x2 "), HasSubstr("#5: "), HasSubstr("frame_2.bmp"),
                          HasSubstr("#10: ")));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
