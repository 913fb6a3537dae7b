// What pixel shaders give to the host's render targets.
#include "dxbc/testing/checker.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/pipeline/shader/testing/pixel_output_model.h"

#include <orvane/core/cvar.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <vector>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using dxbc::OperandType;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::Not;

constexpr uint32_t kLaneCount = GuestShaderRunner::kLaneCount;
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Checks the bias, the gamma conversion and that outputs keep the guest's target numbers when
// color 2 is left out.
TEST(PixelOutput, Colors) {
  AssembledShader shader(
      ShaderType::kPixel,
      {ExecEnd({Move(Color(0), R(3)), Move(Color(1), R(1)), Move(Color(3), R(3))})});
  // The second register holds where the pixel is, the third one nothing.
  const PixelShaderModification modification = {
      .interpolator_mask = 0b1001, .param_gen_enable = 1, .param_gen_interpolator = 1};
  for (const bool gamma_as_srgb : {false, true}) {
    PixelShaderRunner runner(shader, modification, {.gamma_as_srgb = gamma_as_srgb});
    // Adds to the flags rather than replacing them, since clearing the bits that let alpha pass
    // would discard the pixel. The flag for gamma is set in both rounds, but the code that obeys
    // it is there only with gamma_as_srgb.
    runner.system.br_flags |= kConvertColor3ToGamma;
    runner.system.br_color_exp_bias = {4.0f, 0.5f, 1.0f, 2.0f};
    // Register 1 receives the position (30, 7), and the bias 0.5 of color 1 turns it into (15,
    // 3.5).
    runner.SetPosition(6, 30, 7, 0.0f);
    const Rgba color = {0.25f, 0.5f, -1.0f, 1.5f};
    // Inputs are packed: with the mask 0b1001, input 1 is what register 3 receives.
    for (uint32_t i = 0; i < 4; ++i) runner.SetInput(6, 1, i, color[i]);
    EXPECT_EQ(runner.Run(), 0u);
    EXPECT_EQ(runner.Output(0, 6), (Rgba{1.0f, 2.0f, -4.0f, 6.0f}));
    EXPECT_EQ(runner.Output(1, 6), (Rgba{15.0f, 3.5f, 0.0f, 0.0f}));
    // The bias 2 comes first and gives (0.5, 1, -2, 3). The conversion then clamps -2 to 0, while
    // alpha stays 3.
    EXPECT_EQ(runner.Output(3, 6), gamma_as_srgb ? (Rgba{xenos::LinearToPWLGamma(0.5f), 1, 0, 3})
                                                 : (Rgba{0.5f, 1.0f, -2.0f, 3.0f}));
    // With alpha to coverage off, the mask must still be written, and full.
    EXPECT_EQ(runner.Coverage(6), 0xFFFFFFFF);
  }
}

// Light that comes from gamma and that the shader leaves alone is the same gamma again.
TEST(PixelOutput, GammaBytesStay) {
  AssembledShader shader(ShaderType::kPixel, {ExecEnd({Move(Color(0), R(0))})});
  PixelShaderRunner runner(shader, {.interpolator_mask = 1}, {.gamma_as_srgb = true});
  runner.system.br_flags |= kConvertColor0ToGamma;
  // Takes the 256 bytes in batches of one per lane. The lane count must divide 256, or the last
  // batch would go past 255.
  for (uint32_t first = 0; first < 256; first += kLaneCount) {
    for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
      const float light = xenos::PWLGammaToLinear(static_cast<float>(first + lane) / 255);
      for (uint32_t i = 0; i < 3; ++i) runner.SetInput(lane, 0, i, light);
    }
    runner.Run();
    for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
      for (uint32_t i = 0; i < 3; ++i) {
        // Rounding to a byte forgives small errors of the floats but not a result that is one byte
        // off.
        EXPECT_EQ(std::lround(runner.Output(0, lane)[i] * 255), first + lane);
      }
    }
  }
}

TEST(PixelOutput, AlphaTest) {
  AssembledShader shader(ShaderType::kPixel, {ExecEnd({Move(Color(0), R(0))})});
  // The values lie 0.0005 and 0.0015 to each side of the reference 0.5, so the epsilon of 0.001
  // falls between them. NaN comes last.
  const float kAlphas[] = {0.0f, 0.4985f, 0.4995f, 0.5f, 0.5005f, 0.5015f, 1.0f, kNaN};
  PixelShaderRunner exact(shader, {.interpolator_mask = 1});
  // The translator reads this flag while it emits code, so it is on just while the fuzzy runner is
  // built, and is reset before anything else can see it.
  cvar::SetFlagByName("use_fuzzy_alpha_epsilon", "true");
  PixelShaderRunner fuzzy(shader, {.interpolator_mask = 1});
  cvar::ResetFlag("use_fuzzy_alpha_epsilon");

  // The first pixel is on the left.
  const struct {
    uint32_t function;
    // One character for each alpha: # for a pixel that passes, a dot for one that is discarded. Of
    // the functions that test something, only less or greater lets NaN pass.
    const char* exact;
    // Within the epsilon an alpha is less, equal and greater at once, so here less gives the same
    // as less or equal.
    const char* fuzzy;
  } kCases[] = {
      {0, "........", "........"},
      {kLess, "###.....", "#####..."},
      {kEqual, "...#....", "..###..."},
      {kLess | kEqual, "####....", "#####..."},
      {kGreater, "....###.", "..#####."},
      {kLess | kGreater, "###.####", "##...###"},
      {kGreater | kEqual, "...####.", "..#####."},
      {kAlways, "########", "########"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.function);
    const auto run = [&](PixelShaderRunner& runner) {
      // The multiplication shifts the three relation bits to their place in the flags; the
      // assignment clears the other flags.
      runner.system.br_flags = test.function * kAlphaPassIfLess;
      runner.system.br_alpha_test_reference = 0.5f;
      for (uint32_t i = 0; i < std::size(kAlphas); ++i) runner.SetInput(i, 0, 3, kAlphas[i]);
      const uint32_t discarded = runner.Run((1 << std::size(kAlphas)) - 1);
      std::string passed;
      for (uint32_t i = 0; i < std::size(kAlphas); ++i) passed += discarded >> i & 1 ? '.' : '#';
      return passed;
    };
    EXPECT_EQ(run(exact), test.exact);
    EXPECT_EQ(run(fuzzy), test.fuzzy);
  }
}

// Compares the shader's mask with what GetAlphaCoverage computes for the same pixel, after moving
// the guest's samples to those of the host.
TEST(PixelOutput, AlphaToCoverage) {
  AssembledShader shader(ShaderType::kPixel, {ExecEnd({Move(Color(0), R(0))})});
  const struct {
    int line;
    uint32_t sample_count;
    bool msaa_2x;
    // Indexed by the guest's sample. With {1, 0}, guest coverage 0b01 is expected as 0b10 on the
    // host.
    std::vector<uint32_t> host_samples;
  } kCases[] = {
      {__LINE__, 1, true, {0}},
      {__LINE__, 2, true, {1, 0}},
      {__LINE__, 2, false, {0, 3}},
      {__LINE__, 4, true, {0, 1, 2, 3}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    PixelShaderRunner runner(shader, {.interpolator_mask = 1}, {.msaa_2x = test.msaa_2x});
    // The pairs of bits in the mask are 3, 1, 2 and 0 from the lowest up, so the four pixels get
    // four different offsets.
    const PixelOutputState state = {.sample_count = test.sample_count, .alpha_to_mask = 0b00100111};
    const SystemConstants constants = state.MakeConstants();
    runner.system.br_sample_count_log2 = constants.br_sample_count_log2;
    runner.system.br_alpha_to_mask = constants.br_alpha_to_mask;
    // Steps of 1/64 are exact in floats and hit each threshold, which are multiples of 1/16 or
    // coarser, as well as values just below and above.
    for (uint32_t alpha = 0; alpha <= 64; ++alpha) {
      std::vector<FinishedPixel> pixels;
      for (uint32_t lane = 0; lane < 4; ++lane) {
        FinishedPixel& pixel = pixels.emplace_back();
        // The lanes form a quad that begins at even coordinates, so each has its own pair of low
        // position bits. Lane 1 at (11, 20) takes the third pair, which is 2.
        pixel.x = 10 + lane % 2;
        pixel.y = 20 + lane / 2;
        pixel.colors[0] = {0.0f, 0.0f, 0.0f, static_cast<float>(alpha) / 64};
        runner.SetPosition(lane, pixel.x, pixel.y, 0.0f);
        runner.SetInput(lane, 0, 3, (*pixel.colors[0])[3]);
      }
      const uint32_t discarded = runner.Run(0b1111);
      for (uint32_t lane = 0; lane < 4; ++lane) {
        SCOPED_TRACE(lane);
        const uint32_t covered = GetAlphaCoverage(state, pixels[lane]);
        uint32_t host_covered = 0;
        for (uint32_t i = 0; i < test.sample_count; ++i) {
          host_covered |= (covered >> i & 1) << test.host_samples[i];
        }
        ASSERT_EQ(discarded >> lane & 1, covered == 0) << alpha;
        // For a discarded pixel the mask is not compared, as nothing of it is kept.
        ASSERT_EQ(covered ? runner.Coverage(lane) : 0, host_covered) << alpha;
      }
    }
  }
}

// With the depth test forced to come first there is nothing left for alpha to decide.
TEST(PixelOutput, EarlyDepthTest) {
  const auto mode = static_cast<uint64_t>(DepthStencilMode::kEarlyHint);
  const Instruction write = Move(Color(0), R(0));
  AssembledShader plain(ShaderType::kPixel, {ExecEnd({write})});
  PixelShaderRunner early(plain, {.interpolator_mask = 1, .depth_stencil_mode = mode});
  // No relation passes with these flags, so if an alpha test were emitted, it would discard every
  // pixel.
  early.system.br_flags = 0;
  EXPECT_EQ(early.Run(), 0u);
  EXPECT_THAT(early.code(), Not(Contains(HasSubstr("oMask"))));

  // A shader that can kill pixels cannot have the test forced early, so the hint yields and the
  // alpha code is back.
  AssembledShader killing(
      ShaderType::kPixel,
      {ExecEnd({write, Alu(Vector(AluVectorOpcode::kKillGreater, R(1, "x"), R(0), -R(0)))})});
  PixelShaderRunner late(killing, {.interpolator_mask = 1, .depth_stencil_mode = mode});
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    // Lanes 0, 3, 6, 9, 12 and 15 get 1, and 1 > -1 kills them. In the others 0 is not greater
    // than -0.
    late.SetInput(lane, 0, 0, lane % 3 ? 0.0f : 1.0f);
  }
  EXPECT_EQ(late.Run(), 0b1001001001001001u);
  EXPECT_THAT(late.code(), Contains(HasSubstr("oMask")));
}

TEST(PixelOutput, Depth) {
  AssembledShader plain(ShaderType::kPixel, {ExecEnd({Move(Color(0), R(0))})});
  AssembledShader writing(ShaderType::kPixel, {ExecEnd({Move(ucode::Depth(), R(0, "x"))})});
  // Among these are the points where the format changes: 2^-14, below which the guest's mantissa
  // gets shorter, 2^-34, its smallest value, and 0x1.fffp-35 just under that, which truncates to
  // zero.
  const float kDepths[] = {0.0f,       1.0f,     0.5f,       0.3f,         0.999999f,      0x1p-14f,
                           0x1.8p-15f, 0x1p-34f, 0x1.8p-34f, 0x1.fffp-35f, 0x1.23456p-20f, 0.7f};
  for (const DepthStencilMode mode :
       {DepthStencilMode::kDefault, DepthStencilMode::kFloat24Truncating,
        DepthStencilMode::kFloat24Rounding}) {
    const bool is_truncating = mode == DepthStencilMode::kFloat24Truncating;
    for (const bool writes_depth : {false, true}) {
      SCOPED_TRACE(static_cast<int>(mode) * 10 + writes_depth);
      PixelShaderRunner runner(
          writes_depth ? writing : plain,
          {.interpolator_mask = 1, .depth_stencil_mode = static_cast<uint64_t>(mode)});
      runner.system.br_flags |= kDepthFloat24;
      for (uint32_t i = 0; i < std::size(kDepths); ++i) {
        // The host rasterizes half of the guest's depth.
        runner.SetPosition(i, i, 0, kDepths[i] / 2);
        // Both sources carry the same guest depth, one halved and one whole, so the expected
        // result does not depend on which one the shader reads.
        runner.SetInput(i, 0, 0, kDepths[i]);
      }
      runner.Run();
      if (mode == DepthStencilMode::kDefault && !writes_depth) {
        EXPECT_THAT(runner.code(), Not(Contains(HasSubstr("oDepth"))));
        continue;
      }
      const OperandType output = is_truncating && !writes_depth ? OperandType::kOutputDepthLessEqual
                                                                : OperandType::kOutputDepth;
      for (uint32_t i = 0; i < std::size(kDepths); ++i) {
        // Converting to the guest's format and back gives the depth that a float buffer would
        // hold. In the default mode nothing is quantized.
        const float depth =
            mode == DepthStencilMode::kDefault
                ? kDepths[i]
                : xenos::Float20e4To32(xenos::Float32To20e4(kDepths[i], !is_truncating));
        // Halving these floats is exact, so the comparison needs no tolerance.
        EXPECT_EQ(runner.Depth(i, output), depth / 2) << kDepths[i];
      }
    }
  }

  // A depth buffer of integers has the whole range.
  PixelShaderRunner runner(writing, {.interpolator_mask = 1});
  runner.SetInput(0, 0, 0, 0.75f);
  // Above the range: 1 is expected, not 1.75 and not half of it.
  runner.SetInput(1, 0, 0, 1.75f);
  runner.Run();
  EXPECT_EQ(runner.Depth(0), 0.75f);
  EXPECT_EQ(runner.Depth(1), 1.0f);
}

}  // namespace
}  // namespace orvane::graphics
