// Pixel shaders that write the embedded framebuffer themselves, against a model of the console.
#include "dxbc/testing/checker.h"
#include "dxbc/testing/runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/pipeline/shader/testing/pixel_output_model.h"
#include "testing/long_tests.h"

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <random>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using dxbc::OperandType;
using dxbc::ShaderRunner;
using ::testing::IsEmpty;
using Format = ColorRenderTargetFormat;
using V = AluVectorOpcode;
using S = AluScalarOpcode;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// What the guest's program does with its interpolators. The first four are colors.
struct GuestProgram {
  uint32_t colors = 0b0001;
  bool writes_depth = false;    // From x of the fifth.
  bool kills = false;           // Where y of the fifth is above 0.
  bool exports_memory = false;  // To nowhere, but the test of depth comes last then.
  bool is_conditional = false;  // Writes its last color only where z of the fifth is above 0.
  bool shows_slopes = false;    // The first color is how twice its x and y change on the screen.
};
constexpr uint32_t kControls = 4;
constexpr uint32_t kInterpolatorCount = 5;

// The order matters: the kill compares with r5 while it still has its initial zero, and the
// predicate and the slopes write r5 afterwards. The fetch replaces r0, so it must come before the
// moves to the colors.
std::vector<uint32_t> Assemble(const GuestProgram& program) {
  std::vector<Instruction> block;
  if (program.kills) {
    block.push_back(Alu(Vector(V::kKillGreater, R(5, "x"), R(kControls, "y"), R(5))));
  }
  block.push_back(Alu(Scalar(S::kPredicateGreater, R(5, "x"), R(kControls, "z"))));
  if (program.shows_slopes) {
    block.push_back(Alu(Vector(V::kAdd, R(5), R(0), R(0))));
    block.push_back(TextureFetch(FetchOpcode::kGetGradients, R(0), R(5, "xy"), 0));
  }
  // Without a condition this is 4, which the loop never reaches. Colors of 0b0110 have a bit width
  // of 3, so their last is 2.
  const uint32_t last = program.is_conditional ? std::bit_width(program.colors) - 1 : 4;
  for (uint32_t i = 0; i < 4; ++i) {
    if (!(program.colors >> i & 1)) continue;
    const Instruction write = Move(Color(i), R(i));
    block.push_back(i == last ? write.IfPredicate(true) : write);
  }
  if (program.writes_depth) block.push_back(Move(Depth(), R(kControls, "x")));
  if (program.exports_memory) block.push_back(Move(ExportData(0), R(0)));
  return Program({Alloc(AllocKind::kInterpolators), ExecEnd(block)});
}

// A pixel shader with the framebuffer that it writes and the model's.
class Interlock {
 public:
  // The position follows the five interpolators, so it is in input register 5. The last color is
  // remembered because AddPixel tells the program through a control whether to write it.
  explicit Interlock(const GuestProgram& program, EdramLayout edram = {},
                     uint32_t tile_count = EdramLayout::kTileCount)
      : Interlock(Translate(program, edram), kInterpolatorCount, edram, tile_count) {
    if (program.colors) last_color_ = std::bit_width(program.colors) - 1;
  }
  // One that has the depth test alone.
  static Interlock DepthOnly(EdramLayout edram = {}) {
    // No interpolators come before the position here, so it is in register 0, and AddPixel takes
    // that as the sign to set none.
    DxbcShaderTranslator translator(0, true, true, false, true, edram.scale_x, edram.scale_y);
    return Interlock(translator.CreateDepthOnlyPixelShader(), 0, edram, EdramLayout::kTileCount);
  }

  struct Pixel : FinishedPixel {
    bool is_killed = false;
    std::array<Rgba, 4> interpolators{};  // What the colors come from, if they are written.
  };

  // For a whole quad; the pixels of several must not lie on each other.
  void AddPixel(const Pixel& pixel) {
    // Lanes fill in the order of the calls and four in a row make a quad: left before right, then
    // the upper row before the lower.
    const auto lane = static_cast<uint32_t>(pixels_.size());
    const auto set = [&](uint32_t input, uint32_t component, float value) {
      runner_.Input(OperandType::kInput, input, component, lane) = std::bit_cast<uint32_t>(value);
    };
    if (position_register_) {
      for (uint32_t i = 0; i < 4; ++i) {
        for (uint32_t j = 0; j < 4; ++j) set(i, j, pixel.interpolators[i][j]);
      }
      set(kControls, 0, pixel.shader_depth.value_or(0.0f));
      set(kControls, 1, pixel.is_killed ? 1.0f : 0.0f);
      set(kControls, 2, pixel.colors[last_color_] ? 1.0f : 0.0f);
    }
    set(position_register_, 0, static_cast<float>(pixel.x) + 0.5f);
    set(position_register_, 1, static_cast<float>(pixel.y) + 0.5f);
    set(position_register_, 2, pixel.depth);
    // The facing is in the register after the position, as a mask of all bits or none.
    runner_.Input(OperandType::kInput, position_register_ + 1, 0, lane) =
        pixel.is_front ? 0xFFFFFFFF : 0;
    runner_.Input(OperandType::kInputCoverageMask, 0, 0, lane) = pixel.host_samples;
    pixels_.push_back(pixel);
  }
  // A single pixel, with others beside it that are not covered.
  void AddQuadOf(Pixel pixel) {
    // The other three share the position and the depth, so the slopes that the shader derives are
    // 0 and its samples do not differ in depth.
    AddPixel(pixel);
    pixel.host_samples = 0;
    for (int i = 0; i < 3; ++i) AddPixel(pixel);
  }

  // Runs all pixels; false if the framebuffers differ afterwards, or something else was seen.
  bool Run(const PixelOutputState& state) {
    const SystemConstants constants = state.MakeConstants();
    std::vector<uint32_t>& words = runner_.constants[0];
    words.resize(sizeof constants / 4);
    std::memcpy(words.data(), &constants, sizeof constants);
    const uint32_t lanes = (1u << pixels_.size()) - 1;
    // Lanes that the runner reports back count as not seen, so its mask is inverted within the
    // lanes in use.
    const uint32_t seen = lanes & ~runner_.Run(lanes);
    uint32_t expected_seen = 0;
    for (uint32_t lane = 0; lane < pixels_.size(); ++lane) {
      const Pixel& pixel = pixels_[lane];
      // A killed pixel does not reach the model, so the expected framebuffer keeps its old words
      // there and the lane must not be seen.
      if (!pixel.is_killed && OutputPixel(state, pixel, expected)) expected_seen |= 1u << lane;
    }
    pixels_.clear();
    EXPECT_EQ(seen, expected_seen);
    const auto [word, model] = std::ranges::mismatch(edram(), expected, IsSameWord);
    if (word == edram().end()) {
      // The words may still differ in the sign of a NaN. Taking over the shader's lets the next
      // run start from the same bits on both sides.
      expected = edram();
      return seen == expected_seen;
    }
    ADD_FAILURE() << std::hex << "Word 0x" << word - edram().begin() << " is 0x" << *word
                  << " instead of 0x" << *model;
    return false;
  }

  std::vector<uint32_t>& edram() { return runner_.views[1].words; }
  // Run compares the framebuffers whole, including words that no pixel touches, so both need the
  // same preparation.
  void Set(uint32_t address, uint32_t word) { edram()[address] = expected[address] = word; }

  std::vector<uint32_t> expected;

 private:
  // Compilers choose which operand comes first, and with it the sign of a NaN.
  static bool IsSameWord(uint32_t a, uint32_t b) {
    // 0xFFC00000 matches 0x7FC00000, but other NaN bits such as 0x7FC00001 must be the same
    // exactly. The format is not known here, so this applies to words of integer formats too.
    constexpr uint32_t kSign = 0x80000000, kQuietNaN = 0x7FC00000;
    return a == b || ((a | kSign) == (kQuietNaN | kSign) && (b | kSign) == (kQuietNaN | kSign));
  }

  // The model's framebuffer is sized first, full of zeros, and then copied to the runner, so both
  // begin equal.
  Interlock(const std::vector<uint8_t>& container, uint32_t position_register, EdramLayout edram,
            uint32_t tile_count)
      : expected(tile_count * edram.tile_size()),
        runner_(container),
        position_register_(position_register) {
    EXPECT_THAT(dxbc::CheckContainer(container), IsEmpty());
    // The parameter hides the method of the same name, hence the explicit object.
    this->edram() = expected;
  }

  // The mask has all five interpolators, 0b11111, whether the program reads them or not, which
  // matches the fixed position register.
  static std::vector<uint8_t> Translate(const GuestProgram& program, EdramLayout edram) {
    AssembledShader shader(ShaderType::kPixel, Assemble(program));
    DxbcShaderTranslator translator(0, true, true, false, true, edram.scale_x, edram.scale_y);
    Shader::Translation& translation = *shader.GetOrCreateTranslation(
        PixelShaderModification{.interpolator_mask = (1 << kInterpolatorCount) - 1}.bits());
    EXPECT_TRUE(translator.TranslateAnalyzedShader(translation));
    return translation.translated_binary();
  }

  uint32_t last_color_ = 0;
  ShaderRunner runner_;
  uint32_t position_register_;
  std::vector<Pixel> pixels_;
};

// The mask must agree with the program's colors: the interpolators get the color in any case, but
// the model is told only of the colors set here.
Interlock::Pixel MakePixel(uint32_t x, uint32_t y, const Rgba& color, uint32_t colors = 1) {
  Interlock::Pixel pixel;
  pixel.x = x;
  pixel.y = y;
  pixel.interpolators.fill(color);
  for (uint32_t i = 0; i < 4; ++i) {
    if (colors >> i & 1) pixel.colors[i] = color;
  }
  return pixel;
}

TEST(Interlock, Addresses) {
  const struct {
    int line;
    uint32_t x, y, sample_count;
    // The colors count from the base of their target, the depth from the start of the framebuffer.
    uint32_t color, color_64bpp, depth;
  } kCases[] = {
      {__LINE__, 100, 20, 1, 5460, 10600, 13180},
      {__LINE__, 130, 20, 1, 5490, 11860, 13130},
      {__LINE__, 50, 10, 4, 5460, 10600, 13180},
  };
  for (const uint32_t colors : {0b11u, 0u}) {
    Interlock shader({.colors = colors}, {}, 64);
    PixelOutputState state = {.pitch_tiles = 3, .has_depth_stencil = true, .depth_base_tile = 6};
    state.writes_depth = true;
    state.targets[0].base_tile = 20;
    state.targets[1] = {.format = Format::k_32_32_FLOAT, .base_tile = 40};
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.line);
      // Four samples double both coordinates, so pixel (50, 10) begins where (100, 20) does with
      // one sample.
      state.sample_count = test.sample_count;
      auto pixel = MakePixel(test.x, test.y, {1.0f, 1.0f, 1.0f, 1.0f}, colors);
      pixel.depth = 1.0f;
      shader.AddQuadOf(pixel);
      EXPECT_TRUE(shader.Run(state));
      EXPECT_EQ(shader.edram()[test.depth], 0xFFFFFF00);
      if (!colors) continue;
      EXPECT_EQ(shader.edram()[20 * 1280 + test.color], 0xFFFFFFFF);
      EXPECT_EQ(shader.edram()[40 * 1280 + test.color_64bpp], 0x3F800000u);
    }
  }
}

// Surfaces go on at the start when they run past the end.
TEST(Interlock, AddressesWrap) {
  // Pixel (70, 9) starts at sample (140, 18), in the second tile of the second row. That is three
  // tiles past the base at 32 bits, and seven at 64 bits, where a row takes four tiles. From bases
  // 2047, 2045 and 2046 this runs past the end and goes on within the first eight tiles.
  Interlock shader({.colors = 0b11});
  PixelOutputState state = {
      .sample_count = 4, .pitch_tiles = 2, .has_depth_stencil = true, .depth_base_tile = 2047};
  state.writes_depth = true;
  state.targets[0].base_tile = 2045;
  state.targets[1] = {.format = Format::k_16_16_16_16, .base_tile = 2046};
  auto pixel = MakePixel(70, 9, {1.0f, 0.5f, 0.25f, 1.0f}, 0b11);
  pixel.depth = 0.5f;
  pixel.host_samples = 0b1111;
  shader.AddQuadOf(pixel);
  EXPECT_TRUE(shader.Run(state));
  // Two framebuffers without any output would also match, so this makes sure that something was
  // written at the start.
  EXPECT_TRUE(std::ranges::any_of(std::span(shader.edram()).first(1280 * 8),
                                  [](uint32_t word) { return word != 0; }));
}

TEST(Interlock, Blending) {
  // Source factor, operation and destination factor. In the first case an alpha of 0.5 halves the
  // incoming red and the stored blue, and 127.5 rounds to 0x80. Alpha itself has the default
  // equation and takes the source's 0.5.
  const BlendEquation kSourceAlpha = {6, 0, 7}, kMin = {1, 2, 1}, kMax = {1, 3, 1};
  const struct {
    int line;
    Format format;
    BlendEquation color;
    Rgba source;
    // Red is in the lowest bits. With {1, 4, 1} the source is taken from the stored 0x99: 0.6 -
    // 0.2 = 0.4, or 0x66. With {1, 1, 1} the stored 0x33 is taken from the source's 0.6, with the
    // same result.
    uint32_t before, after;
  } kCases[] = {
      // Half of red over blue.
      {__LINE__, Format::k_8_8_8_8, kSourceAlpha, {1, 0, 0, 0.5f}, 0xFFFF0000, 0x80800080},
      {__LINE__, Format::k_8_8_8_8, {0, 0, 0}, {1, 1, 1, 1}, 0xFFFFFFFF, 0xFF000000},
      {__LINE__, Format::k_8_8_8_8, {1, 1, 1}, {0.6f, 0, 0, 1}, 0xFF000033, 0xFF000066},
      {__LINE__, Format::k_8_8_8_8, {1, 4, 1}, {0.2f, 0, 0, 1}, 0xFF000099, 0xFF000066},
      // What these can hold goes up to 31.875 and not below 0.
      {__LINE__, Format::k_2_10_10_10_FLOAT, kMax, {100, 1, -1, 1}, 0, 0xC00603FF},
      {__LINE__, Format::k_2_10_10_10_FLOAT, kMin, {-5, -0.0f, 100, 1}, 0xFFFFFFFF, 0xFFF00000},
      {__LINE__,
       Format::k_2_10_10_10_FLOAT_AS_16_16_16_16,
       kMin,
       {-5, 1, 1, 1},
       0xFFFFFFFF,
       0xD8060000},
  };
  Interlock shader({}, {}, 1);
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    PixelOutputState state;
    state.targets[0] = {.format = test.format, .color = test.color};
    shader.Set(0, test.before);
    shader.AddQuadOf(MakePixel(0, 0, test.source));
    EXPECT_TRUE(shader.Run(state));
    EXPECT_EQ(shader.edram()[0], test.after) << std::hex << shader.edram()[0];
  }
}

TEST(Interlock, DepthAndStencil) {
  const struct {
    int line;
    float depth;
    uint32_t depth_function;
    StencilSide stencil;
    // The low byte is the stencil. A saturating increment turns 0x1FF into 0xFF, as the new depth
    // is 0 and the stencil stays at its limit. In the last case 0x15 and 0x05 are equal under 0x0F
    // and so not less; the whole reference then replaces the stencil, while the depth stays 1.
    uint32_t before, after;
    bool is_drawn;
  } kCases[] = {
      {__LINE__, 0.5f, kAlways, {}, 0, 0x80000000, true},
      {__LINE__, 1.0f, kLess, {}, 0xFFFFFF07, 0xFFFFFF07, false},
      {__LINE__, 1.0f, kLess | kEqual, {}, 0xFFFFFE07, 0xFFFFFE07, false},
      // The stencil changes where the depth fails.
      {__LINE__, 1.0f, kLess, {.on_depth_fail = 3}, 0x00000007, 0x00000008, false},
      {__LINE__, 0.0f, kAlways, {.on_pass = 3}, 0x000001FF, 0x000000FF, true},
      {__LINE__, 0.0f, kAlways, {.on_pass = 6}, 0x000000FF, 0x00000000, true},
      {__LINE__, 0.0f, kAlways, {.on_pass = 4}, 0x00000000, 0x00000000, true},
      {__LINE__, 0.0f, kAlways, {.on_pass = 7}, 0x00000000, 0x000000FF, true},
      {__LINE__, 0.0f, kAlways, {.write_mask = 0xF0, .on_pass = 5}, 0x3C, 0xCC, true},
      {__LINE__,
       1.0f,
       kAlways,
       {.reference = 0x15, .read_mask = 0x0F, .function = kLess, .on_stencil_fail = 2},
       0x00000105,
       0x00000115,
       false},
  };
  // An early test stores its word at once only if the program cannot kill, so the two programs
  // cover different paths. No pixel here is really killed.
  for (const bool kills : {false, true}) {
    Interlock shader({.kills = kills}, {}, 2);
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.line);
      PixelOutputState state = {.has_depth_stencil = true, .depth_base_tile = 1};
      state.depth_function = test.depth_function;
      state.writes_depth = true;
      state.has_stencil = true;
      // Only the back side gets the values of the case and the pixel faces back, so reading the
      // front's would show.
      state.stencil[1] = test.stencil;
      // Depth is in the second tile, where the swapped halves put the first column at word 40.
      constexpr uint32_t kAddress = 1280 + 40;
      shader.Set(0, 0);
      shader.Set(kAddress, test.before);
      auto pixel = MakePixel(0, 0, {1, 1, 1, 1});
      pixel.is_front = false;
      pixel.depth = test.depth;
      shader.AddQuadOf(pixel);
      EXPECT_TRUE(shader.Run(state));
      EXPECT_EQ(shader.edram()[kAddress], test.after) << std::hex << shader.edram()[kAddress];
      EXPECT_EQ(shader.edram()[0] != 0, test.is_drawn);
    }
  }
}

// Two of them are hidden, and what the others compute with them must still be there.
TEST(Interlock, HiddenPixelsStayForTheirQuad) {
  Interlock shader({.shows_slopes = true}, {}, 2);
  const PixelOutputState state = {
      .has_depth_stencil = true, .depth_base_tile = 1, .depth_function = kLess};
  for (const bool hides_row : {false, true}) {
    SCOPED_TRACE(hides_row);
    for (uint32_t i = 0; i < 4; ++i) {
      const uint32_t x = i % 2, y = i / 2;
      auto pixel = MakePixel(x, y, {0.25f, 0.5f, 0, 0});
      // Doubled, these differ by 0.25 to the right and by 0.5 downwards, which is the color given
      // to the model. The values are exact in binary, so the words can be compared directly.
      pixel.interpolators[0] = {0.125f * static_cast<float>(x) + 0.25f * static_cast<float>(y)};
      pixel.depth = 0.5f;
      const bool is_hidden = (hides_row ? y : x) == 0;
      // A stored depth of 0 hides 0.5, and the largest one lets it pass. Hiding the left column
      // makes the horizontal differences depend on hidden pixels, and hiding the upper row the
      // vertical ones.
      shader.Set(GetSampleAddress(state, 1, x, y, 0, 1, true), is_hidden ? 0 : 0xFFFFFF00);
      shader.AddPixel(pixel);
    }
    EXPECT_TRUE(shader.Run(state));
  }
}

// The seed is fixed, so a failing round can be repeated. ChooseState must come before AddPixels,
// which fills the framebuffer by the formats, bases and sample count of the state, and Run must
// get that same state.
class RandomOutput {
 public:
  explicit RandomOutput(EdramLayout edram) { state.edram = edram; }

  uint32_t Below(uint32_t end) { return static_cast<uint32_t>(random_() % end); }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  float Unit() { return static_cast<float>(Below(4097)) / 4096; }
  float Component() {
    // A quarter of the components come from here: values at and beyond the limits of the formats,
    // both zeros, infinities and NaN.
    static constexpr float kSpecial[] = {0.0f,  -0.0f,  1.0f,      -1.0f,      31.875f,
                                         32.0f, 100.0f, -33.0f,    70000.0f,   1e30f,
                                         0.25f, 0.001f, kInfinity, -kInfinity, kNaN};
    return OneIn(4) ? kSpecial[Below(std::size(kSpecial))] : Unit() * (OneIn(3) ? 40.0f : 1.0f);
  }
  Rgba AnyColor() { return {Component(), Component(), Component(), Component()}; }

  void ChooseState() {
    static constexpr Format kFormats[] = {Format::k_8_8_8_8,
                                          Format::k_8_8_8_8_GAMMA,
                                          Format::k_2_10_10_10,
                                          Format::k_2_10_10_10_FLOAT,
                                          Format::k_16_16,
                                          Format::k_16_16_16_16,
                                          Format::k_16_16_FLOAT,
                                          Format::k_16_16_16_16_FLOAT,
                                          Format::k_2_10_10_10_AS_10_10_10_10,
                                          Format::k_2_10_10_10_FLOAT_AS_16_16_16_16,
                                          Format::k_32_FLOAT,
                                          Format::k_32_32_FLOAT};
    // The assignment below resets every field, including those that are set only now and then, so
    // the layout has to be saved.
    const EdramLayout edram = state.edram;
    state = {.sample_count = 1u << Below(3), .edram = edram, .pitch_tiles = 2};
    if (OneIn(3)) state.alpha_function = Below(8);
    state.alpha_reference = Unit();
    if (OneIn(4)) state.alpha_to_mask = Below(256);

    state.has_depth_stencil = !OneIn(4);
    state.is_depth_float = OneIn(2);
    state.depth_function = OneIn(2) ? kAlways : Below(8);
    state.writes_depth = !OneIn(3);
    state.polygon_offsets = {{{Unit(), Unit() / 64}, {-Unit(), -Unit() / 64}}};
    state.has_stencil = OneIn(2);
    for (StencilSide& side : state.stencil) {
      side = {.reference = Below(256),
              .read_mask = OneIn(2) ? 0xFF : Below(256),
              .write_mask = OneIn(2) ? 0xFF : Below(256),
              .function = OneIn(2) ? kAlways : Below(8),
              .on_stencil_fail = Below(8),
              .on_pass = Below(8),
              .on_depth_fail = Below(8)};
    }

    state.blend_constant = {Unit(), Unit(), Unit(), Unit()};
    const auto equation = [&]() -> BlendEquation {
      if (OneIn(3)) return {};
      return {Below(18), Below(8), Below(18)};
    };
    for (uint32_t i = 0; i < 4; ++i) {
      state.targets[i] = {.format = kFormats[Below(std::size(kFormats))],
                          .base_tile = kSurfaceTiles * (i + 1),
                          .write_mask = OneIn(2) ? 0b1111 : Below(16),
                          .scale = OneIn(4) ? 0.25f : 1.0f,
                          .color = equation(),
                          .alpha = equation()};
    }
  }

  // Sixteen pixels in four quads, each in rows of its own, over words that mean something.
  void AddPixels(Interlock& shader, const GuestProgram& program) {
    for (uint32_t quad = 0; quad < 4; ++quad) {
      Interlock::Pixel pixel;
      // Even and a multiple of the scale, so a quad is not split. As the rows differ, quads cannot
      // overlap whatever x is.
      const uint32_t x = Below(35) * 2 * state.edram.scale_x;
      const uint32_t y = quad * 2;
      const bool is_front = OneIn(2);
      // Steps that leave no doubt about their differences.
      const float depth = static_cast<float>(Below(1024)) / 1024;
      // From -1/32 to 1/32 in steps of 1/1024, like the depth, so sums and differences are exact.
      // The sums can leave the range of 0 to 1 slightly, which brings in the clamps.
      const std::array<float, 2> slopes = {static_cast<float>(Below(65)) / 1024 - 1.0f / 32,
                                           static_cast<float>(Below(65)) / 1024 - 1.0f / 32};
      for (uint32_t i = 0; i < 4; ++i) {
        pixel.x = x + i % 2;
        pixel.y = y + i / 2;
        pixel.is_front = is_front;
        pixel.depth_slopes = slopes;
        pixel.depth =
            depth + static_cast<float>(i % 2) * slopes[0] + static_cast<float>(i / 2) * slopes[1];
        pixel.host_samples = OneIn(3) ? 0b1111 : Below(16);
        if (state.sample_count == 1) pixel.host_samples &= 1;
        pixel.is_killed = program.kills && OneIn(4);
        // From -0.125 to 1.125, so past both ends of the range.
        if (program.writes_depth) pixel.shader_depth = Unit() * 1.25f - 0.125f;
        const uint32_t last = std::bit_width(program.colors);
        for (uint32_t j = 0; j < 4; ++j) {
          pixel.interpolators[j] = AnyColor();
          pixel.colors[j].reset();
          if (!(program.colors >> j & 1)) continue;
          // The bit width is one past the last color, hence j + 1. For a color left unset,
          // AddPixel turns the condition off, so the program and the model both skip it.
          if (program.is_conditional && j + 1 == last && OneIn(3)) continue;
          pixel.colors[j] = pixel.interpolators[j];
        }
        FillBelow(shader, pixel);
        shader.AddPixel(pixel);
      }
    }
  }

  // Depth, then a target after the other.
  static constexpr uint32_t kSurfaceTiles = 4;

  PixelOutputState state;

 private:
  void FillBelow(Interlock& shader, const FinishedPixel& pixel) {
    for (uint32_t sample = 0; sample < state.sample_count; ++sample) {
      const auto address = [&](uint32_t base_tile, uint32_t words, bool is_depth) {
        return GetSampleAddress(state, base_tile, pixel.x, pixel.y, sample, words, is_depth);
      };
      shader.Set(address(0, 1, true), Below(1 << 24) << 8 | Below(256));
      for (const ColorTarget& target : state.targets) {
        Rgba color = AnyColor();
        const SystemConstants constants = state.MakeConstants();
        // Lower limits for color and alpha, then the upper ones. A NaN becomes the lower limit,
        // since fmax returns its other operand, so packing starts from a number within the
        // target's range.
        const auto& limits = constants.br_edram_rt_clamp[&target - state.targets.data()];
        for (uint32_t i = 0; i < 4; ++i) {
          const bool is_alpha = i == 3;
          color[i] = std::fmin(std::fmax(color[i], limits[is_alpha]), limits[2 + is_alpha]);
        }
        const uint64_t packed = PackColor(target.format, color);
        const uint32_t first = address(target.base_tile, Is64bpp(target.format) ? 2 : 1, false);
        shader.Set(first, static_cast<uint32_t>(packed));
        // The low half goes into the first word and the high half into the next.
        if (Is64bpp(target.format)) shader.Set(first + 1, static_cast<uint32_t>(packed >> 32));
      }
    }
  }

  std::mt19937 random_{1};
};

TEST(Interlock, RandomPixels) {
  const GuestProgram kPrograms[] = {
      {},
      {.colors = 0b1111},
      {.colors = 0b0110, .is_conditional = true},
      {.colors = 0b0001, .kills = true, .is_conditional = true},
      {.colors = 0b1001, .writes_depth = true},
      {.colors = 0b0010, .writes_depth = true, .kills = true},
      {.colors = 0b0001, .kills = true, .exports_memory = true},
      {.colors = 0},
  };
  const int rounds = testing::Rounds(100, 20000);
  for (const EdramLayout edram : {EdramLayout{}, EdramLayout{2, 3}}) {
    RandomOutput random(edram);
    for (const GuestProgram& program : kPrograms) {
      SCOPED_TRACE(&program - kPrograms);
      // Five surfaces of four tiles each: depth and four colors. The framebuffer lives on from
      // round to round, and only the words under new pixels are filled again.
      Interlock shader(program, edram, 5 * RandomOutput::kSurfaceTiles);
      for (int round = 0; round < rounds; ++round) {
        SCOPED_TRACE(round);
        random.ChooseState();
        random.AddPixels(shader, program);
        // The framebuffers no longer agree after a failure, so going on would only report it
        // again.
        ASSERT_TRUE(shader.Run(random.state));
      }
    }
  }
}

TEST(Interlock, DepthOnly) {
  RandomOutput random({});
  Interlock shader = Interlock::DepthOnly();
  for (int round = 0; round < 100; ++round) {
    SCOPED_TRACE(round);
    random.ChooseState();
    // The colors below the pixels are filled all the same, so Run also notices if this shader
    // changes one of them.
    random.AddPixels(shader, {.colors = 0});
    ASSERT_TRUE(shader.Run(random.state));
  }
}

}  // namespace
}  // namespace orvane::graphics
