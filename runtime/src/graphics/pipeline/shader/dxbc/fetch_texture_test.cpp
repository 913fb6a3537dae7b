/*
 * Checks the translation of guest texture fetches by running assembled shaders against a host
 * whose texels encode where they were read, so one register shows coordinates, level and
 * signedness together. Vertex shader tests go through Fetch: its constructor assembles the
 * program, the caller fills constants c1 to c3, and Run binds the texture, answers the host's
 * reads and returns the exported register. Pixel shader tests set up their own runner, because
 * gradients need four neighbouring lanes. A model of the console predicts the results of random
 * options, and the last test asks the translator for bindings without running anything.
 */
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/pipeline/shader/testing/test_translator.h"

#include <orvane/core/cvar.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <string_view>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using V = AluVectorOpcode;
using Value = GuestShaderRunner::Vector;
using TextureRead = dxbc::ShaderRunner::TextureRead;

// Not a multiple of 4 or 16, so an indexing mistake shows: its six words start at 126 in the fetch
// constants, and its signs are in bits 8 to 15 of word [1][1].
constexpr uint32_t kFetchConstant = 21;

// What lies between two texels belongs to the second one.
constexpr float e = 3.0f / 2048;

// The values go into two-bit fields as they are, so their order matters and there is no room for a
// fifth.
enum Sign : uint32_t { kUnsigned, kSigned, kBiased, kGamma };

// Width and height differ by default, so that swapping the axes changes the result.
struct GuestTexture {
  uint32_t width = 8;
  uint32_t height = 4;
  uint32_t depth = 1;
  // Chooses both the layout of the size word and the host view that is expected. A k3D fetch with
  // this unset reads a stack of 2D layers.
  bool is_3d = false;
  std::array<Sign, 4> signs{};
  int32_t exponent_bias = 0;
  float lod_bias = 0.0f;
  // Looked at only where the instruction's own volume filter is kUseFetchConst; otherwise the
  // instruction decides.
  bool magnifies_linearly = false;  // Between layers.
  bool minifies_linearly = false;

  // Packs the fields into the six words of a fetch constant. Nothing is checked for range: sizes
  // must be at least 1, layers at most 64, the exponent bias from -32 to 31, and the level bias at
  // least -16 and below 16, or a field wraps or spills into its neighbour.
  std::array<uint32_t, 6> ToConstant(TextureDimension dimension) const {
    // Sizes are stored less one, so 8 by 4 becomes 7 | 3 << 13. A 1D width has the whole word,
    // which is what lets a test use 1 << 20.
    const uint32_t x = width - 1, y = height - 1, z = depth - 1;
    const uint32_t size = dimension == TextureDimension::k1D ? x
                          : is_3d                            ? x | y << 11 | z << 22
                                                             : x | y << 13 | z << 26;
    // Signed fields are cut to two's complement: an exponent bias of -1 is stored as 0x3F, and a
    // level bias of -0.25 is -8 in 32nds, stored as 0x3F8. The float goes through int32_t first
    // because converting a negative float straight to unsigned is undefined. Cubes and 1D textures
    // get the same dimension field as 2D ones.
    return {0,
            0,
            size,
            (static_cast<uint32_t>(exponent_bias) & 0x3F) << 13,
            uint32_t{magnifies_linearly} | uint32_t{minifies_linearly} << 1 |
                (static_cast<uint32_t>(static_cast<int32_t>(lod_bias * 32)) & 0x3FF) << 12,
            (is_3d ? 2u : 1u) << 9};
  }
};

// Registers and texels travel as raw 32-bit words, so this reinterprets the bits and converts no
// number.
Value ToFloats(const std::array<uint32_t, 4>& bits) {
  return std::bit_cast<Value>(bits);
}

// Bindless and bindful translations of one program must give the same values. The bindful form
// also takes the vendor without switch, so that both variations are covered by two runs instead of
// four.
constexpr GuestShaderRunner::Options kForms[] = {
    {.bindless = true}, {.vendor_id = GuestShaderRunner::kVendorWithoutSwitch, .bindless = false}};

// Fills both places that describe a texture: the fetch constant the guest would write and the
// signs in the system constants. Calling it again for another texture replaces both.
void BindTexture(GuestShaderRunner& runner, const GuestTexture& texture,
                 TextureDimension dimension) {
  std::ranges::copy(texture.ToConstant(dimension), runner.fetches.begin() + kFetchConstant * 6);
  uint32_t signs = 0;
  // Component i takes bits 2i and 2i + 1. Signed, unsigned, gamma, biased gives 1 | 0 << 2 | 3 <<
  // 4 | 2 << 6 = 177. The assignment below replaces the word shared by four fetch constants, so
  // the other three are left unsigned.
  for (uint32_t i = 0; i < 4; ++i) signs |= texture.signs[i] << 2 * i;
  runner.system.br_texture_swizzled_signs[kFetchConstant / 16][kFetchConstant / 4 % 4] =
      signs << kFetchConstant % 4 * 8;
}

// Fetches from c0 with the level in c1 and gradients in c2 and c3. Texels are where they were read:
// the coordinates and the level, and the same below zero for what is signed.
class Fetch {
 public:
  // The level and the gradients are set before the fetch because r1 is also its destination.
  // Components the destination masks out with _ therefore come out as c1 had them, which some
  // tests rely on. The export from r1 makes the result visible as interpolator 0.
  Fetch(FetchOpcode opcode, const TextureFetchOptions& options, std::string_view destination,
        GuestShaderRunner::Options form)
      : dimension_(options.dimension),
        shader_(
            ShaderType::kVertex,
            {Exec({Move(R(0), C(0)), Move(R(1), C(1)), Move(R(2), C(2)), Move(R(3), C(3)),
                   SetTextureState(FetchOpcode::kSetLod, R(1, "x")),
                   SetTextureState(FetchOpcode::kSetGradientsHorizontal, R(2, "xyz")),
                   SetTextureState(FetchOpcode::kSetGradientsVertical, R(3, "xyz")),
                   TextureFetch(opcode, R(1, destination), R(0, "xyz"), kFetchConstant, options)}),
             ExecEnd({Move(Interpolator(0), R(1))})}),
        runner_(shader_, {.interpolator_mask = 1, .register_count = 4}, form) {}

  // May be called repeatedly with other textures or coordinates; c1 to c3 keep what the caller put
  // there through runner(). The host callback refers to the texture argument, so it is good only
  // during the call and is replaced by the next one.
  Value Run(const GuestTexture& texture, const Value& coordinates) {
    runner_.floats[0] = coordinates;
    BindTexture(runner_, texture, dimension_);
    reads.clear();
    runner_.host().textures = [&](const TextureRead& read) {
      reads.push_back(read);
      // The view is looked up from the read itself, so a shader that used the wrong binding fails
      // here even if its coordinates are right.
      const HostTextureBinding view = runner_.FindView(read);
      EXPECT_EQ(view.fetch_constant, kFetchConstant);
      // The host has no 1D views here: they are expected as 2D, and so is a k3D fetch from a
      // texture that is not 3D.
      EXPECT_EQ(view.dimension, dimension_ == TextureDimension::kCube ? TextureDimension::kCube
                                : texture.is_3d                       ? TextureDimension::k3D
                                                                      : TextureDimension::k2D);
      // The first three components are the coordinates passed to the host and the fourth is the
      // level, so an expected value such as {x, y, 0, 0.75} checks where and at which level the
      // read was made.
      Value texel = ToFloats(read.coordinates);
      texel[3] = std::bit_cast<float>(read.level);
      // Negating tells the signed view from the unsigned one. With mixed signs, each result
      // component thus shows which of the two it came from.
      if (view.is_signed) {
        for (float& component : texel) component = -component;
      }
      return std::bit_cast<std::array<uint32_t, 4>>(texel);
    };
    runner_.Run(1);
    return runner_.Interpolator(0, 0);
  }

  VertexShaderRunner& runner() { return runner_; }
  const AssembledShader& shader() const { return shader_; }

  // The host reads of the latest Run, in the order they were made. Blending layers can add several
  // for one fetch.
  std::vector<TextureRead> reads;

 private:
  // Declared before the shader and the runner, and the shader before the runner, because members
  // are initialized in this order and the runner is built from the finished shader.
  const TextureDimension dimension_;
  AssembledShader shader_;
  VertexShaderRunner runner_;
};

constexpr TextureDimension k1D = TextureDimension::k1D, k2D = TextureDimension::k2D,
                           k3D = TextureDimension::k3D, kCube = TextureDimension::kCube;

// Offsets count in texels even where coordinates are normalized: an offset of 1 on a width of 8
// adds 1/8. The small e is added in texels too, and so shows up as e / 8 in x and e / 4 in y. For
// a width of 1 << 20 it falls below the tolerance.
TEST(TextureFetch, Samples) {
  const GuestTexture plain;
  const GuestTexture volume = {.depth = 8, .is_3d = true};
  const GuestTexture layers = {.depth = 8};
  const TextureFilter linear = TextureFilter::kLinear, point = TextureFilter::kPoint;
  // Layer results are in layers, not in fractions of the depth. 0.6 of 8 layers is 4.8 and reads
  // layer 4; with linear filtering, 0.5 of 8 gives 3.5 + e, the blend of layers 3 and 4 around
  // their centres.
  const struct {
    int line;
    // Level biases of instruction and texture add up: -1.5 + 2.25 = 0.75. The register's level
    // joins them when asked for, 2.5 + 0.5 - 0.25 = 2.75, while kBaseMap drops all three and reads
    // level 0.
    TextureFetchOptions options;
    GuestTexture texture;
    Value coordinates;
    // What the texel encoding becomes after signs and exponent bias. The biased fourth component,
    // for instance, holds the level 0.75 and ends as 2 * 0.75 - 1 = 0.5.
    Value expected;
    // Letters pick a result component, 0 and 1 write constants, and _ leaves the register alone.
    std::string destination = "xyzw";
  } kCases[] = {
      {__LINE__, {}, plain, {0.25f, 0.5f}, {0.25f + e / 8, 0.5f + e / 4}},
      {__LINE__,
       {.offset_x = 1, .offset_y = -0.5f},
       plain,
       {0.25f, 0.5f},
       {0.25f + (1 + e) / 8, 0.5f + (-0.5f + e) / 4}},
      {__LINE__, {.unnormalized_coordinates = true}, plain, {3, 2}, {(3 + e) / 8, (2 + e) / 4}},
      {__LINE__, {.dimension = k1D}, {.width = 1 << 20}, {0.5f}, {0.5f}},
      {__LINE__,
       {.dimension = k1D, .unnormalized_coordinates = true, .offset_x = 2},
       {.width = 16},
       {5},
       {(7 + e) / 16}},

      // Where the third coordinate of a 3D texture leads between two texels, that of layers leads
      // into one, or between two that are blended here.
      {__LINE__,
       {.dimension = k3D},
       volume,
       {0.25f, 0.5f, 0.5f},
       {0.25f + e / 8, 0.5f + e / 4, 0.5f + e / 8}},
      {__LINE__,
       {.dimension = k3D, .unnormalized_coordinates = true, .offset_z = 1.5f},
       volume,
       {0, 0, 4},
       {e / 8, e / 4, (5.5f + e) / 8}},
      {__LINE__, {.dimension = k3D}, layers, {0, 0, 0.6f}, {e / 8, e / 4, 4}},
      {__LINE__,
       {.dimension = k3D, .unnormalized_coordinates = true, .offset_z = 1},
       layers,
       {0, 0, 2.75f},
       {e / 8, e / 4, 3}},
      {__LINE__,
       {.dimension = k3D, .vol_mag_filter = linear, .vol_min_filter = point},
       layers,
       {0, 0, 0.5f},
       {e / 8, e / 4, 3.5f + e}},
      {__LINE__,
       {.dimension = k3D, .unnormalized_coordinates = true},
       {.depth = 8, .magnifies_linearly = true},
       {0, 0, 2.75f},
       {e / 8, e / 4, 2.25f + e}},
      {__LINE__,
       {.dimension = k3D, .vol_mag_filter = point},
       {.depth = 8, .magnifies_linearly = true},
       {0, 0, 0.5f},
       {e / 8, e / 4, 4}},

      // Levels.
      {__LINE__, {.lod_bias = -1.5f}, {.lod_bias = 2.25f}, {}, {e / 8, e / 4, 0, 0.75f}},
      {__LINE__,
       {.use_register_lod = true, .lod_bias = 0.5f},
       {.lod_bias = -0.25f},
       {},
       {e / 8, e / 4, 0, 2.75f}},
      {__LINE__,
       {.mip_filter = TextureFilter::kBaseMap, .use_register_lod = true, .lod_bias = 1},
       {.lod_bias = 1},
       {},
       {e / 8, e / 4}},

      // Values.
      {__LINE__, {}, {.exponent_bias = -1}, {8, 4}, {4 + e / 16, 2 + e / 8}},
      {__LINE__, {}, {.exponent_bias = 2}, {8, 4}, {32 + e / 2, 16 + e}},
      {__LINE__,
       {},
       {.signs = {kSigned, kSigned, kSigned, kSigned}},
       {0.25f, 0.5f},
       {-0.25f - e / 8, -0.5f - e / 4}},
      {__LINE__,
       {.dimension = k3D, .lod_bias = 0.75f},
       {.depth = 8, .is_3d = true, .signs = {kSigned, kUnsigned, kGamma, kBiased}},
       {0.25f, 0.5f, 0.5f},
       {-0.25f - e / 8, 0.5f + e / 4, xenos::PWLGammaToLinear(0.5f + e / 8), 0.5f}},
      {__LINE__,
       {.lod_bias = 2},
       {.signs = {kUnsigned, kSigned, kUnsigned, kUnsigned}},
       {0.25f, 0.5f},
       {2, 1, -0.5f - e / 4, 0},
       "w1y0"},
      {__LINE__, {}, plain, {0.25f, 0.5f}, {0, 1, 1, 0}, "011_"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    for (const GuestShaderRunner::Options& form : kForms) {
      SCOPED_TRACE(form.bindless);
      Fetch fetch(FetchOpcode::kTextureFetch, test.options, test.destination, form);
      // The level that use_register_lod picks up. It is set for the other cases as well, where it
      // must not have any effect.
      fetch.runner().floats[1] = {2.5f, 0, 0, 0};
      EXPECT_THAT(fetch.Run(test.texture, test.coordinates),
                  Pointwise(FloatNear(1e-6f), test.expected));
    }
  }
}

// Cube coordinates arrive as a place on a face, from 1 to 2, with the face number in the third.
// The shader has to turn them into a direction, and the table gives that direction for each of the
// six faces.
TEST(TextureFetch, Cubes) {
  const struct {
    int line;
    // The sum is clamped and cut to a whole face: 1.7 + 1.5 = 3.2 is face 3, 4.7 + 1 = 5.7 is face
    // 5, and 7 is held at 5.
    float face, offset;
    std::function<std::array<float, 3>(float x, float y)> direction;
  } kCases[] = {
      {__LINE__, 0, 0,
       [](float x, float y) {
         return std::array{1.0f, -y, -x};
       }},
      {__LINE__, 1, 0,
       [](float x, float y) {
         return std::array{-1.0f, -y, x};
       }},
      {__LINE__, 2, 0,
       [](float x, float y) {
         return std::array{x, 1.0f, y};
       }},
      {__LINE__, 1.7f, 1.5f,
       [](float x, float y) {
         return std::array{x, -1.0f, -y};
       }},
      {__LINE__, 4, 0,
       [](float x, float y) {
         return std::array{x, -y, 1.0f};
       }},
      {__LINE__, 4.7f, 1,
       [](float x, float y) {
         return std::array{-x, -y, -1.0f};
       }},
      {__LINE__, 7, 0,
       [](float x, float y) {
         return std::array{-x, -y, -1.0f};
       }},
  };
  const GuestTexture texture = {.width = 8, .height = 8};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    for (const GuestShaderRunner::Options& form : kForms) {
      for (const bool is_normalized : {false, true}) {
        Fetch fetch(FetchOpcode::kTextureFetch,
                    {.dimension = kCube,
                     .unnormalized_coordinates = !is_normalized,
                     .offset_z = test.offset},
                    "xyz_", form);
        const float size = is_normalized ? 1.0f : 8.0f;
        // Only the first two coordinates scale with the size; the face number stays as it is. On
        // the face, 1.75 becomes 2 * 1.75 - 3 = 0.5 and 1.125 becomes -0.75, with e / 8 doubled to
        // e / 4 on the way.
        const Value value = fetch.Run(texture, {1.75f * size, 1.125f * size, test.face});
        const auto direction = test.direction(0.5f + e / 4, -0.75f + e / 4);
        EXPECT_THAT((std::array{value[0], value[1], value[2]}),
                    Pointwise(FloatNear(1e-6f), direction));
      }
    }
  }
}

// Gradients from registers reach the host normalized and scaled by two to the power of the level
// biases. Biases of 1.5 and 0.5 turn {1, 2} into {4, 8}, and unnormalized ones are divided by the
// size, {1 / 8, 2 / 4}.
TEST(TextureFetch, RegisterGradients) {
  const struct {
    int line;
    TextureFetchOptions options;
    GuestTexture texture;
    std::array<float, 3> x_gradient, y_gradient;
    // For layers this tells which filter was chosen: 8 is the nearest layer, 7.5 + e a blend. The
    // steepest third gradient is 30 layers per pixel, so the minification filter applies; biases
    // of -4 and -4 reduce it to 30 / 256, below one, and the magnification filter takes over.
    float layer = 0;
  } kCases[] = {
      {__LINE__, {}, {}, {1, 2}, {10, 20}},
      {__LINE__, {.lod_bias = 1.5f}, {.lod_bias = 0.5f}, {4, 8}, {40, 80}},
      {__LINE__, {.unnormalized_coordinates = true}, {}, {1 / 8.0f, 2 / 4.0f}, {10 / 8.0f, 5}},
      {__LINE__, {.dimension = k1D}, {}, {1}, {10}},
      {__LINE__, {.dimension = kCube}, {}, {1, 2, 3}, {10, 20, 30}},
      {__LINE__,
       {.dimension = k3D, .unnormalized_coordinates = true},
       {.depth = 16, .is_3d = true},
       {1 / 8.0f, 2 / 4.0f, 3 / 16.0f},
       {10 / 8.0f, 5, 30 / 16.0f},
       (8 + e) / 16},
      // More than a layer per pixel is less than the texture has.
      {__LINE__,
       {.dimension = k3D,
        .unnormalized_coordinates = true,
        .vol_mag_filter = TextureFilter::kPoint,
        .vol_min_filter = TextureFilter::kLinear},
       {.depth = 16},
       {1 / 8.0f, 2 / 4.0f},
       {10 / 8.0f, 5},
       7.5f + e},
      {__LINE__,
       {.dimension = k3D,
        .unnormalized_coordinates = true,
        .vol_mag_filter = TextureFilter::kPoint,
        .vol_min_filter = TextureFilter::kLinear,
        .lod_bias = -4},
       {.depth = 16, .lod_bias = -4},
       {1 / 8.0f / 256, 2 / 4.0f / 256},
       {10 / 8.0f / 256, 5 / 256.0f},
       8},
      {__LINE__,
       {.dimension = k3D,
        .unnormalized_coordinates = true,
        .vol_mag_filter = TextureFilter::kLinear},
       {.depth = 16, .minifies_linearly = false},
       {1 / 8.0f, 2 / 4.0f},
       {10 / 8.0f, 5},
       8},
      {__LINE__,
       {.dimension = k3D, .unnormalized_coordinates = true},
       {.depth = 16, .minifies_linearly = true},
       {1 / 8.0f, 2 / 4.0f},
       {10 / 8.0f, 5},
       7.5f + e},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    for (const GuestShaderRunner::Options& form : kForms) {
      TextureFetchOptions options = test.options;
      options.use_register_gradients = true;
      Fetch fetch(FetchOpcode::kTextureFetch, options, "xyzw", form);
      // All three components differ between the two registers, so that mixed up axes or directions
      // cannot pass.
      fetch.runner().floats[2] = {1, 2, 3};
      fetch.runner().floats[3] = {10, 20, 30};
      const Value value = fetch.Run(test.texture, {0, 0, 8});
      if (test.options.dimension == k3D) {
        EXPECT_NEAR(value[2], test.layer, 1e-6f);
      }
      // Without a read the loop below would check nothing and the test would pass.
      ASSERT_FALSE(fetch.reads.empty());
      // A blend of layers reads more than once, and each read needs the same gradients for the
      // level to match.
      for (const TextureRead& read : fetch.reads) {
        EXPECT_EQ(read.kind, TextureRead::Kind::kSampleGradient);
        // 2D textures have no third one.
        const bool has_depth = test.options.dimension == kCube || test.texture.is_3d;
        const Value x = ToFloats(read.x_gradient), y = ToFloats(read.y_gradient);
        EXPECT_THAT((std::array{x[0], x[1], has_depth ? x[2] : 0}),
                    Pointwise(FloatNear(1e-6f), test.x_gradient));
        EXPECT_THAT((std::array{y[0], y[1], has_depth ? y[2] : 0}),
                    Pointwise(FloatNear(1e-6f), test.y_gradient));
      }
    }
  }
}

// What fetches may take from registers.
struct FetchRegisters {
  // Deliberately one that no level bias in the random test equals in meaning: it counts only with
  // use_register_lod.
  float lod = 1.5f;
  // The third component is the larger one in magnitude and negative. Where one layer per pixel is
  // the limit, 1.75 is above it and 0.75 is not, so forgetting the absolute value would pick the
  // other filter.
  Value x_gradient = {0.25f, 0.5f, -1.75f};
  Value y_gradient = {0.5f, 0.125f, 0.75f};
};

// What the console finds where texels are as in Fetch; nothing where rounding decides on the layer.
std::optional<Value> FetchFromModel(const TextureFetchOptions& options, const GuestTexture& texture,
                                    const Value& coordinates, const FetchRegisters& registers) {
  const bool is_normalized = !options.unnormalized_coordinates;
  const bool is_layered = options.dimension == k3D && !texture.is_3d;
  const std::array<uint32_t, 3> sizes = {texture.width, texture.height, texture.depth};
  const std::array<float, 3> offsets = {options.offset_x, options.offset_y, options.offset_z};
  // A cube has two axes here because its third coordinate is a face number, which is neither
  // scaled nor divided.
  const uint32_t axis_count = options.dimension == k1D ? 1 : options.dimension == k3D ? 3 : 2;
  Value found{};
  for (uint32_t i = 0; i < axis_count; ++i) {
    const auto size = static_cast<float>(sizes[i]);
    // The offset is added after scaling to texels and before dividing by the size. Layers skip
    // that division because the host selects them by index.
    const float texels = coordinates[i] * (is_normalized ? size : 1.0f) + offsets[i] + e;
    found[i] = is_layered && i == 2 ? texels : texels / size;
  }
  if (options.dimension == kCube) {
    // Maps 1 to 2 on the face to -1 to 1, then picks the direction by face. This replaces the
    // whole vector, including the fourth component, so the level can only be filled in further
    // down.
    const float x = 2 * found[0] - 3, y = 2 * found[1] - 3;
    const Value kFaces[] = {{1, -y, -x}, {-1, -y, x}, {x, 1, y},
                            {x, -1, -y}, {x, -y, 1},  {-x, -y, -1}};
    // The clamp comes before the cast: a negative face becomes 0 and one above 5 becomes 5, and no
    // value out of range for an unsigned integer is converted.
    found = kFaces[static_cast<uint32_t>(std::clamp(coordinates[2] + offsets[2], 0.0f, 5.0f))];
  }

  const bool has_lod = options.mip_filter != TextureFilter::kBaseMap;
  // Register gradients count only if the level is computed too and the mip filter is not kBaseMap.
  // Otherwise the level is explicit.
  const bool has_gradients = has_lod && options.use_computed_lod && options.use_register_gradients;
  const float lod =
      texture.lod_bias + options.lod_bias + (options.use_register_lod ? registers.lod : 0.0f);
  // With gradients the biases are part of the gradients and the host sees no level, so the fourth
  // component stays 0.
  if (has_lod && !has_gradients) found[3] = lod;

  if (is_layered) {
    // The biases widen or narrow the footprint as they do for levels, and normalized gradients
    // need the depth to count in layers. With a depth of 8, no bias and 1.75 from the register,
    // this is 14 layers per pixel.
    const float layers_per_pixel =
        std::max(std::abs(registers.x_gradient[2]), std::abs(registers.y_gradient[2])) *
        std::exp2(lod) * (is_normalized ? static_cast<float>(texture.depth) : 1.0f);
    // Without gradients there is no footprint to measure, so the magnification filter is used.
    // Exactly one layer per pixel is still magnification.
    const bool is_minified = has_gradients && layers_per_pixel > 1;
    const TextureFilter filter = is_minified ? options.vol_min_filter : options.vol_mag_filter;
    const bool is_linear = filter == TextureFilter::kLinear ||
                           (filter == TextureFilter::kUseFetchConst &&
                            (is_minified ? texture.minifies_linearly : texture.magnifies_linearly));
    // Texels hold their layer, so a blend of two is the place between them.
    const float layer = found[2] - (is_linear ? 0.5f : 0.0f);
    // Near a whole number, rounding in the shader may fall on either side and pick another layer.
    // The margin is smaller than e, about 0.00146, so a coordinate exactly on a layer boundary is
    // still compared.
    if (std::abs(layer - std::round(layer)) < 1e-3f) return std::nullopt;
    // A linear 2.75 becomes 2.25: layers 2 and 3 at weights 0.75 and 0.25 add up to just that. A
    // point filter at 2.75 gives 2.
    found[2] = is_linear ? layer : std::floor(layer);
  }

  // Conversions come before the exponent bias, and the order matters: a biased 0.75 with an
  // exponent of 1 is (2 * 0.75 - 1) * 2 = 1, not 2 * 1.5 - 1 = 2. The level in the fourth
  // component is converted like any colour.
  for (uint32_t i = 0; i < 4; ++i) {
    if (texture.signs[i] == kSigned) found[i] = -found[i];
    if (texture.signs[i] == kBiased) found[i] = 2 * found[i] - 1;
    if (texture.signs[i] == kGamma) found[i] = xenos::PWLGammaToLinear(found[i]);
    found[i] = std::ldexp(found[i], texture.exponent_bias);
  }
  return found;
}

// Whatever the instruction asks for, it gets, with either kind of bindings.
TEST(TextureFetch, RandomOptions) {
  // A fixed seed makes a failing round come back with the same options.
  std::mt19937 random(1);
  const auto below = [&](uint32_t end) { return static_cast<uint32_t>(random()) % end; };
  const auto one_in_two = [&] { return below(2) != 0; };
  const auto filter = [&] { return static_cast<TextureFilter>(below(4)); };
  // Halves from -8 to 7.5. They are exact in binary and fit the level bias field of the fetch
  // constant, so packing loses nothing.
  const auto offset = [&] { return static_cast<float>(below(32)) / 2 - 8; };
  const auto sign = [&] { return static_cast<Sign>(below(4)); };
  const FetchRegisters registers;
  for (int round = 0; round < 500; ++round) {
    SCOPED_TRACE(round);
    const TextureFetchOptions options = {.dimension = static_cast<TextureDimension>(below(4)),
                                         .unnormalized_coordinates = one_in_two(),
                                         .mag_filter = filter(),
                                         .min_filter = filter(),
                                         .mip_filter = filter(),
                                         .aniso_filter = static_cast<AnisoFilter>(below(8)),
                                         .vol_mag_filter = filter(),
                                         .vol_min_filter = filter(),
                                         .use_computed_lod = one_in_two(),
                                         .use_register_lod = one_in_two(),
                                         .use_register_gradients = one_in_two(),
                                         .lod_bias = offset() / 8,
                                         .offset_x = offset(),
                                         .offset_y = offset(),
                                         .offset_z = offset()};
    // The ranges follow the fields in ToConstant: up to 64 layers and exponents from -32 to 31
    // just fit in six bits.
    const GuestTexture texture = {.width = 1 + below(1024),
                                  .height = 1 + below(1024),
                                  .depth = 1 + below(64),
                                  .is_3d = options.dimension == k3D && one_in_two(),
                                  .signs = {sign(), sign(), sign(), sign()},
                                  .exponent_bias = static_cast<int32_t>(below(64)) - 32,
                                  .lod_bias = offset(),
                                  .magnifies_linearly = one_in_two(),
                                  .minifies_linearly = one_in_two()};
    std::string destination;
    // Letters are in the string twice, so 8 of 11 picks show a component of the texel and the rest
    // are constants or untouched.
    for (uint32_t i = 0; i < 4; ++i) destination += "xyzwxyzw01_"[below(11)];
    const Value coordinates = {offset(), offset() / 7, offset() / 3};

    std::vector<Value> values;
    for (const GuestShaderRunner::Options& form : kForms) {
      // Every eighth round asks for weights instead. The model does not cover those, so they are
      // compared only between the two forms.
      Fetch fetch(round % 8 ? FetchOpcode::kTextureFetch : FetchOpcode::kGetWeights, options,
                  destination, form);
      fetch.runner().floats[1] = {registers.lod, 0, 0, 0};
      fetch.runner().floats[2] = registers.x_gradient;
      fetch.runner().floats[3] = registers.y_gradient;
      values.push_back(fetch.Run(texture, coordinates));
    }
    // Exact on purpose: the forms differ in how they reach the texture, not in the arithmetic.
    EXPECT_EQ(values[0], values[1]);

    const auto found = FetchFromModel(options, texture, coordinates, registers);
    if (round % 8 == 0 || !found) continue;
    for (uint32_t i = 0; i < 4; ++i) {
      // Constants and masked components are not found in "xyzw" and have no counterpart in the
      // model.
      const size_t component = std::string_view("xyzw").find(destination[i]);
      if (component == std::string_view::npos) continue;
      const float expected = (*found)[component];
      // The tolerance is relative but never tighter than one unit of the exponent allows, since a
      // result near zero may be the difference of larger numbers.
      const float unit = std::ldexp(1.0f, texture.exponent_bias);
      EXPECT_NEAR(values[0][i], expected, 1e-3f * std::max(std::abs(expected), unit)) << i;
    }
  }
}

// Stays in 0 to 1 for negative values too: -0.25 gives 0.75.
float Fraction(float value) {
  return value - std::floor(value);
}

// Weights are the fractions between texel centres, hence the half subtracted: 2.25 - 0.5 leaves
// 0.75, and 3.5 - 0.5 leaves 0, each plus e. In the second fetch the y offset of 0.5 cancels that
// half, and the destination swaps x and z.
TEST(TextureFetch, Weights) {
  for (const GuestShaderRunner::Options& form : kForms) {
    Fetch texels(FetchOpcode::kGetWeights, {.unnormalized_coordinates = true}, "xyzw", form);
    EXPECT_THAT(texels.Run({}, {2.25f, 3.5f}),
                Pointwise(FloatNear(1e-6f), Value{0.75f + e, e, 0, 0}));
    Fetch normalized(FetchOpcode::kGetWeights, {.dimension = k3D, .offset_y = 0.5f}, "zyxw", form);
    EXPECT_THAT(normalized.Run({.depth = 8}, {0.3f, 0.5f, 0.9f}),
                Pointwise(FloatNear(1e-5f), Value{Fraction(0.9f * 8 - 0.5f + e), e,
                                                  Fraction(0.3f * 8 - 0.5f + e), 0}));
  }
}

// The host's texels are half as large, in each direction, if the texture is one that was drawn.
TEST(TextureFetch, ScaledResolution) {
  const struct {
    int line;
    FetchOpcode opcode;
    bool is_normalized;
    // The offset of 1 moves by one host texel when scaled, which is half a guest texel: 2 + 1
    // becomes 2.5. Weights are taken between host texels: 0.3 * 8 + 1 - 0.5 = 2.9 gives 0.9, while
    // 0.3 * 16 + 1 - 0.5 = 5.3 gives 0.3.
    Value coordinates, plain, scaled;
  } kCases[] = {
      {__LINE__,
       FetchOpcode::kTextureFetch,
       true,
       {0.25f, 0.5f},
       {0.25f + (1 + e) / 8, 0.5f + e / 4},
       {0.25f + (1 + e) / 16, 0.5f + e / 8}},
      {__LINE__,
       FetchOpcode::kTextureFetch,
       false,
       {2, 3},
       {(3 + e) / 8, (3 + e) / 4},
       {(2.5f + e / 2) / 8, (3 + e / 2) / 4}},
      {__LINE__,
       FetchOpcode::kGetWeights,
       true,
       {0.3f, 0.6f},
       {0.9f + e, 0.9f + e},
       {0.3f + e, 0.3f + e}},
      {__LINE__,
       FetchOpcode::kGetWeights,
       false,
       {2.4f, 2.4f},
       {0.9f + e, 0.9f + e},
       {0.3f + e, 0.3f + e}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const TextureFetchOptions options = {.unnormalized_coordinates = !test.is_normalized,
                                         .offset_x = 1};
    GuestShaderRunner::Options form = {.scale = 2};
    Fetch fetch(test.opcode, options, "xyzw", form);
    EXPECT_THAT(fetch.Run({}, test.coordinates), Pointwise(FloatNear(1e-5f), test.plain));
    // One bit for each fetch constant. The draw scale alone changes nothing, as the run before
    // this one shows.
    fetch.runner().system.br_textures_resolution_scaled = 1 << kFetchConstant;
    EXPECT_THAT(fetch.Run({}, test.coordinates), Pointwise(FloatNear(1e-5f), test.scaled));

    // The flag takes effect while the shader is translated, so it has to be off only around the
    // constructor. The result then matches the plain one although the texture is marked as scaled.
    cvar::SetFlagByName("draw_resolution_scaled_texture_offsets", "false");
    Fetch unscaled(test.opcode, options, "xyzw", form);
    cvar::ResetFlag("draw_resolution_scaled_texture_offsets");
    unscaled.runner().system.br_textures_resolution_scaled = 1 << kFetchConstant;
    EXPECT_THAT(unscaled.Run({}, test.coordinates), Pointwise(FloatNear(1e-5f), test.plain));
  }
}

// What a vertex shader cannot do gives 0, and does not keep the draw from happening.
TEST(TextureFetch, Errors) {
  const struct {
    int line;
    FetchOpcode opcode;
    std::string message;
  } kCases[] = {
      {__LINE__, FetchOpcode::kGetBorderColorFraction, "getBCF is unimplemented"},
      {__LINE__, FetchOpcode::kGetComputedLod,
       "getCompTexLOD used with explicit LOD or gradients - contradicts MSDN"},
      {__LINE__, FetchOpcode::kGetGradients, "getGradients used outside of a pixel shader"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // The mask separates three outcomes: x receives the failed result, 0, the constant 1 is still
    // written, and the last two keep the 7 from c1.
    Fetch fetch(test.opcode, {}, "x1__", {});
    fetch.runner().floats[1] = {7, 7, 7, 7};
    EXPECT_THAT(fetch.Run({}, {1, 1}), ElementsAre(0, 1, 7, 7));
    const Shader::Translation& translation = *fetch.shader().translations().begin()->second;
    // Stops here if the count is wrong, because the lines below read the first error.
    ASSERT_EQ(translation.errors().size(), 1u);
    EXPECT_FALSE(translation.errors()[0].is_fatal);
    EXPECT_EQ(translation.errors()[0].message, test.message);
  }
}

// Only pixels have neighbours, and so gradients and a level of their own.
TEST(TextureFetch, PixelShaders) {
  // The level bias of 1 doubles the gradients of a fetch, but the results of getGradients and
  // getCompTexLOD are expected without it.
  const GuestTexture texture = {.lod_bias = 1.0f};
  const GuestTexture signed_texture = {.signs = {kSigned, kSigned, kSigned, kSigned}};
  const struct {
    int line;
    FetchOpcode opcode;
    TextureFetchOptions options;
    GuestTexture texture;
    Value expected;
    std::string destination = "xyzw";
  } kCases[] = {
      {__LINE__, FetchOpcode::kGetGradients, {}, texture, {0.25f, 0.5f, 1, 2}},
      {__LINE__, FetchOpcode::kGetGradients, {}, texture, {2, 1, 0, 0}, "wz0_"},
      {__LINE__, FetchOpcode::kGetComputedLod, {}, texture, {5, 0, 0, 0}, "x0__"},
      {__LINE__, FetchOpcode::kGetComputedLod, {.dimension = k3D}, texture, {5, 0, 0, 0}, "x___"},
      {__LINE__, FetchOpcode::kGetComputedLod, {}, signed_texture, {-5, 0, 0, 0}, "x___"},
      // The horizontal gradient and the end of the vertical one, doubled.
      {__LINE__, FetchOpcode::kTextureFetch, {}, texture, {0.5f, 2, 1, 4}},
      {__LINE__,
       FetchOpcode::kTextureFetch,
       {.unnormalized_coordinates = true},
       texture,
       {0.5f / 8, 2 / 4.0f, 1 / 8.0f, 4 / 4.0f}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    for (const GuestShaderRunner::Options& form : kForms) {
      AssembledShader shader(ShaderType::kPixel,
                             {ExecEnd({TextureFetch(test.opcode, R(1, test.destination),
                                                    R(0, "xyz"), kFetchConstant, test.options),
                                       Move(Color(1), R(1))})});
      PixelShaderRunner runner(shader, {.interpolator_mask = 1}, form);
      BindTexture(runner, test.texture, test.options.dimension);
      for (uint32_t lane = 0; lane < 4; ++lane) {
        const float x = static_cast<float>(lane % 2), y = static_cast<float>(lane / 2);
        // Linear across the four pixels, so the gradients are the same in each: {0.25, 1}
        // horizontally and {0.5, 2} vertically. getGradients returns them by coordinate, {0.25,
        // 0.5, 1, 2}.
        const float coordinates[] = {0.25f * x + 0.5f * y, x + 2 * y};
        for (uint32_t i = 0; i < 2; ++i) {
          runner.SetInput(lane, 0, i, coordinates[i]);
        }
      }
      runner.host().textures = [&](const TextureRead& read) {
        // The host answers a level query with the clamped level first and the unclamped one
        // second. They differ here, so the expected 5 shows that the second is taken, and -5 that
        // the signed view was asked.
        Value texel = {4, runner.FindView(read).is_signed ? -5.0f : 5.0f};
        if (test.opcode == FetchOpcode::kTextureFetch) {
          EXPECT_EQ(read.kind, TextureRead::Kind::kSampleGradient);
          const Value x = ToFloats(read.x_gradient), y = ToFloats(read.y_gradient);
          // Returns the gradients as the texel, so the fetched colour itself shows what the shader
          // passed to the host.
          texel = {x[0], x[1], y[0], y[1]};
        } else {
          EXPECT_EQ(read.kind, TextureRead::Kind::kQueryLevel);
        }
        return std::bit_cast<std::array<uint32_t, 4>>(texel);
      };
      runner.Run(0b1111);
      for (uint32_t lane = 0; lane < 4; ++lane) {
        EXPECT_THAT(runner.Output(1, lane), Pointwise(FloatNear(1e-5f), test.expected)) << lane;
      }
    }
  }
}

// Layers are blended where there is less than one for each pixel, in either direction.
TEST(TextureFetch, LayersOfPixels) {
  // With no third gradient in a register, the shader has to measure it between pixels. Going up or
  // down through the layers must count the same, so both signs are tried.
  constexpr uint32_t kLayerCount = 16;
  const struct {
    int line;
    float layers_per_pixel;
    float layer;
  } kCases[] = {
      {__LINE__, 0.25f, 7.5f + e},
      {__LINE__, -0.25f, 7.5f + e},
      {__LINE__, 1.5f, 8},
      {__LINE__, -1.5f, 8},
  };
  for (const bool is_normalized : {true, false}) {
    const float size = is_normalized ? kLayerCount : 1.0f;
    AssembledShader shader(ShaderType::kPixel,
                           {ExecEnd({TextureFetch(R(1), R(0, "xyz"), kFetchConstant,
                                                  {.dimension = k3D,
                                                   .unnormalized_coordinates = !is_normalized,
                                                   .vol_mag_filter = TextureFilter::kLinear,
                                                   .vol_min_filter = TextureFilter::kPoint}),
                                     Move(Color(1), R(1))})});
    PixelShaderRunner runner(shader, {.interpolator_mask = 1});
    BindTexture(runner, {.depth = kLayerCount}, k3D);
    // The texel is the bits of its own coordinates, so a blend of two layers comes out as the
    // place between them.
    runner.host().textures = [](const TextureRead& read) { return read.coordinates; };
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.line);
      for (uint32_t lane = 0; lane < 4; ++lane) {
        // Only the horizontal neighbour moves, and pixel 0 is at layer 8 in all the cases. It is
        // the one compared, since the others may be at another layer.
        const float layer = 8 + static_cast<float>(lane % 2) * test.layers_per_pixel;
        runner.SetInput(lane, 0, 2, layer / size);
      }
      runner.Run(0b1111);
      EXPECT_NEAR(runner.Output(1, 0)[2], test.layer, 1e-5f);
    }
  }
}

TEST(TextureFetch, Bindings) {
  const TextureFilter linear = TextureFilter::kLinear, point = TextureFilter::kPoint,
                      constant = TextureFilter::kUseFetchConst;
  AnalyzedShader shader(ShaderType::kPixel, {});
  TestTranslator bindful;
  // A view is found again by fetch constant, host dimension and signedness. 1D and 2D therefore
  // share one, while the signed and unsigned views of the same constant are separate.
  bindful.Write(shader, 0, [&](TestTranslator& t) {
    EXPECT_EQ(t.FindOrAddTextureSrvBinding(5, kCube, false), 0u);
    EXPECT_EQ(t.FindOrAddTextureSrvBinding(5, k1D, true), 1u);
    EXPECT_EQ(t.FindOrAddTextureSrvBinding(5, k2D, true), 1u);
    EXPECT_EQ(t.FindOrAddTextureSrvBinding(5, k2D, false), 2u);
    EXPECT_EQ(t.FindOrAddTextureSrvBinding(6, k3D, false), 3u);
    EXPECT_EQ(t.views_.srv_count, 4u);
    const auto names = [](const auto& bindings) {
      std::vector<std::string> result;
      for (const auto& binding : bindings) result.push_back(binding.name);
      return result;
    };
    EXPECT_THAT(names(t.views_.texture_srv_bindings),
                ElementsAre("br_texture5_cube_u", "br_texture5_2d_s", "br_texture5_2d_u",
                            "br_texture6_3d_u"));
    // With anisotropy the three filters no longer matter, so the two requests at 8 share a sampler
    // and its name omits them. The value 6 gets the name of 16. Filters or anisotropy left to the
    // fetch constant are kept as such instead of being resolved here.
    EXPECT_EQ(t.FindOrAddSamplerBinding(3, linear, linear, point, AnisoFilter::kDisabled), 0u);
    EXPECT_EQ(t.FindOrAddSamplerBinding(0, point, point, point, AnisoFilter::kMax8To1), 1u);
    EXPECT_EQ(t.FindOrAddSamplerBinding(0, linear, point, point, AnisoFilter::kMax8To1), 1u);
    EXPECT_EQ(t.FindOrAddSamplerBinding(0, point, point, point, static_cast<AnisoFilter>(6)), 2u);
    EXPECT_EQ(t.FindOrAddSamplerBinding(1, constant, TextureFilter::kBaseMap, constant,
                                        AnisoFilter::kUseFetchConst),
              3u);
    EXPECT_THAT(
        names(t.views_.sampler_bindings),
        ElementsAre("br_sampler3_llp_a0", "br_sampler0_a8", "br_sampler0_a16", "br_sampler1_fbf"));
  });

  // Views and samplers are counted together.
  TestTranslator bindless({.bindless = true});
  // One counter serves both kinds, so the sampler added between two views takes index 1 and the
  // second view gets 2. Counting them apart would make descriptors overlap.
  bindless.Write(shader, 1, [&](TestTranslator& t) {
    t.FindOrAddTextureSrvBinding(1, k2D, false);
    t.FindOrAddSamplerBinding(1, point, point, point, AnisoFilter::kDisabled);
    t.FindOrAddTextureSrvBinding(2, k2D, false);
    EXPECT_EQ(t.views_.texture_srv_bindings[0].bindless_descriptor_index, 0u);
    EXPECT_EQ(t.views_.sampler_bindings[0].bindless_descriptor_index, 1u);
    EXPECT_EQ(t.views_.texture_srv_bindings[1].bindless_descriptor_index, 2u);
  });

  // When there are too many, the others use the last one.
  TestTranslator full;
  full.Write(shader, 2, [&](TestTranslator& t) {
    // Two bits for each of three filters make 64 combinations, and the seventh bit picks the
    // constant, so no two of the 128 requests are alike. The first 127 get their own index; the
    // last has no room and returns 126.
    for (uint32_t i = 0; i < 128; ++i) {
      const auto filter = [&](uint32_t shift) {
        return static_cast<TextureFilter>(i >> shift & 3);
      };
      EXPECT_EQ(t.FindOrAddSamplerBinding(i >> 6, filter(0), filter(2), filter(4),
                                          AnisoFilter::kDisabled),
                std::min(i, 126u));
    }
  });
  // One request too many leaves one error, and it is not fatal, so the shader can still be used
  // with the shared sampler.
  ASSERT_EQ(shader.GetTranslation(2)->errors().size(), 1u);
  EXPECT_FALSE(shader.GetTranslation(2)->errors()[0].is_fatal);
}

}  // namespace
}  // namespace orvane::graphics
