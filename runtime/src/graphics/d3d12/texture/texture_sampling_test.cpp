// Textures through the whole GPU: sampled by translated shaders, and written by resolves.
#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/d3d12/texture/testing/texture_rig.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/captured_log.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::Contains;
using ::testing::Each;
using ::testing::HasSubstr;
using enum TextureDimension;
using enum xenos::TextureFormat;
using Pixels = std::vector<uint32_t>;

// Resolves overwrite slot 0.
constexpr uint32_t kSlot = 3;
// Side of the square target that Sample draws. Its result has 64 pixels in rows of 8, so pixel (x,
// y) is at y * kSize + x, even for a narrower texture.
constexpr uint32_t kSize = 8;

// Covers the target, with the depth and the value that the function gives for each corner.
template <typename Function>
cmd::Stream& Cover(cmd::Stream& stream, Function at) {
  std::vector<cmd::Vertex> corners;
  // In strip order, so that the first three corners make one triangle and the last three the
  // other. The rasterizer interpolates between these four points, so the function must be linear
  // in x and y to hold at each pixel.
  for (const auto& [x, y] : {std::pair(0.0f, 0.0f), {1, 0}, {0, 1}, {1, 1}}) {
    const auto [depth, value] = at(x, y);
    corners.push_back({{2 * x - 1, 1 - 2 * y, depth, 1}, value});
  }
  return stream.DrawVertices(corners, xenos::PrimitiveType::kTriangleStrip);
}

// Coordinates at the target's top left corner. With spans of 0 the whole target reads one point,
// so a test may look at pixel 0 alone.
struct Fetch {
  float u = 0, v = 0, w = 0;
  float u_span = 0, v_span = 0;  // Across the target.
  TextureDimension dimension = k2D;
};

// In the open frame.
Pixels Sample(TestBackend& gpu, const cmd::Texture& texture, const Fetch& fetch) {
  const cmd::Texture frame = gpu.arena().Allocate({.width = kSize, .height = kSize});
  cmd::Stream stream = gpu.NewStream();
  // The clear colour is none of the constants that the tests expect, so pixels that the draw
  // misses stand out, even where zeros are expected.
  stream.Set(cmd::Target{kSize, kSize})
      .Clear(0x12345678)
      .LoadShaders(cmd::PlainVertexShader(), cmd::TexturePixelShader(kSlot, fetch.dimension))
      .Set(texture, kSlot);
  Cover(stream, [&](float x, float y) {
    return std::pair(
        0.0f, cmd::Float4{fetch.u + x * fetch.u_span, fetch.v + y * fetch.v_span, fetch.w, 1});
  });
  gpu.Run(stream.Resolve(frame));
  return gpu.arena().ReadTexels(frame);
}

// A pixel for each texel.
Pixels SampleTexels(TestBackend& gpu, const cmd::Texture& texture, uint32_t z = 0) {
  // Pixel i has its centre at (i + 0.5) / 8 of the target, which the span turns into (i + 0.5) /
  // width, the centre of texel i. A width of 6 leaves pixels 6 and 7 outside the texture. In
  // depth, slice 0 of 5 is read at 0.1.
  return Sample(gpu, texture,
                {.w = (float(z) + 0.5f) / float(texture.depth),
                 .u_span = float{kSize} / float(texture.width),
                 .v_span = float{kSize} / float(texture.height),
                 .dimension = texture.dimension});
}

class TextureSampling : public ::testing::TestWithParam<bool> {
 protected:
  static BackendOptions Options(uint32_t scale = 1) {
    return {.bindless = GetParam(), .scale_x = scale, .scale_y = scale, .has_presenter = false};
  }
};
INSTANTIATE_TEST_SUITE_P(Bindless, TextureSampling, ::testing::Bool());

TEST_P(TextureSampling, FollowsSwizzlesSignsAndClampModes) {
  using enum xenos::ClampMode;
  using enum xenos::TextureSign;
  const Pixels row = {0x40C07F10, 0xFF0000A1, 0xFF0000A2, 0xFF0000A3};
  // At u = 1.375 the texel is 5 in a row of 4: repeated it is 1, mirrored 2, clamped 3. At -0.375
  // it is -2, which a mirror turns into 1. Signed, 0xC0 is negative and comes out as 0, while 0x40
  // is 64 / 127 and gives 0x81. Biased, 0xC0 is 2 * 192 - 255 = 129, also 0x81.
  const struct {
    int line;
    cmd::Texture texture;
    float u;
    uint32_t expected;
  } cases[] = {
      {__LINE__, {}, 0.125f, row[0]},
      {__LINE__, {.swizzle = "zyx1"}, 0.125f, 0xFF107FC0},
      {__LINE__, {.swizzle = "w0xx"}, 0.125f, 0x10100040},
      {__LINE__, {.signs = {kSigned, kSigned, kSigned, kSigned}}, 0.125f, 0x8100FF20},
      {__LINE__, {.signs = {kUnsigned, kSigned, kUnsignedBiased, kUnsigned}}, 0.125f, 0x4081FF10},
      {__LINE__, {.clamp = {kRepeat}}, 1.375f, row[1]},
      {__LINE__, {.clamp = {kMirroredRepeat}}, 1.375f, row[2]},
      {__LINE__, {.clamp = {kClampToEdge}}, 1.375f, row[3]},
      {__LINE__, {.clamp = {kClampToHalfway}}, -0.375f, row[0]},
      {__LINE__, {.clamp = {kMirrorClampToEdge}}, -0.375f, row[1]},
      {__LINE__, {.clamp = {kMirrorClampToHalfway}}, -1.375f, row[3]},
      {__LINE__, {.clamp = {kMirrorClampToBorder}, .border_color = 1}, -1.375f, row[3]},
      {__LINE__, {.clamp = {kClampToBorder}, .border_color = 0}, 1.375f, 0},
      {__LINE__, {.clamp = {kClampToBorder}, .border_color = 1}, 1.375f, 0xFFFFFFFF},
      {__LINE__, {.clamp = {kClampToBorder}, .border_color = 2}, 1.375f, 0x00800080},
      {__LINE__, {.clamp = {kClampToBorder}, .border_color = 3}, 1.375f, 0x00808000},
  };
  TestBackend gpu(Options());
  const uint32_t address = gpu.arena().PutTexture({.width = 4}, row).address;
  for (const auto& c : cases) {
    cmd::Texture texture = c.texture;
    texture.width = 4;
    texture.address = address;
    EXPECT_EQ(Sample(gpu, texture, {c.u, 0.5f})[0], c.expected) << c.line;
  }
}

TEST_P(TextureSampling, ComponentsOfPackedFormatsComeOutInOrder) {
  // Red is full, green is 0, blue and alpha are as near to 2/3 and 1/3 as they get.
  const struct {
    xenos::TextureFormat format;
    // Components start at the lowest bit. In k_1_5_5_5, blue is 21 << 10, and 21 / 31 * 255 rounds
    // to 173, 0xAD, while the one alpha bit is 0. Formats with three components repeat blue in
    // alpha, and k_24_8 gives its upper 24 bits to all four.
    uint32_t texel, expected;
  } cases[] = {
      {k_1_5_5_5, 31 | 21 << 10, 0x00AD00FF},
      {k_5_6_5, 31 | 21 << 11, 0xADAD00FF},
      {k_6_5_5, 31 | 42 << 10, 0xAAAA00FF},
      {k_4_4_4_4, 0x5A0F, 0x55AA00FF},
      {k_2_10_10_10, 1023 | 682 << 20 | 1 << 30, 0x55AA00FF},
      {k_10_11_11, 2047 | 682u << 22, 0xAAAA00FF},
      {k_11_11_10, 1023 | 1365u << 21, 0xAAAA00FF},
      {k_8_8, 0x00FF, 0x000000FF},
      {k_24_8, 0xAAAAAA12, 0xAAAAAAAA},
  };
  TestBackend gpu(Options());
  for (const auto& c : cases) {
    // Endian 0 keeps the bytes in the order in which memcpy puts them. For 16-bit formats the last
    // two of the four bytes are zero padding.
    const cmd::Texture texture =
        gpu.arena().Allocate({.format = c.format, .endian = xenos::Endian{0}});
    std::memcpy(gpu.arena().Bytes(texture.address, 4).data(), &c.texel, 4);
    EXPECT_EQ(Sample(gpu, texture, {0.5f, 0.5f})[0], c.expected)
        << xenos::GetFormatInfo(c.format).name;
  }
}

TEST_P(TextureSampling, TheBaseMapFilterKeepsToTheLowestLevel) {
  TestBackend gpu(Options());
  cmd::Texture texture = gpu.arena().PutTexture({.width = 32, .height = 32}, Pixels(32 * 32, 1));
  // Level 1 takes the first page and level 2 the next. A different byte fills each, so the result
  // tells which level it came from.
  texture.mip_address = gpu.arena().Allocate(2 * 4096, 4096);
  std::ranges::fill(gpu.arena().Bytes(texture.mip_address, 4096), 0x11);
  std::ranges::fill(gpu.arena().Bytes(texture.mip_address + 4096, 4096), 0x22);
  texture.max_level = 2;
  // Four repeats over 8 pixels are 16 base texels per pixel, which asks for level 4. That is past
  // max_level, so level 2 answers unless the filter holds the sampler back.
  const Fetch from_afar{.u_span = 4, .v_span = 4};
  EXPECT_THAT(Sample(gpu, texture, from_afar), Each(0x22222222));
  texture.mip_filter = TextureFilter::kBaseMap;
  EXPECT_THAT(Sample(gpu, texture, from_afar), Each(1));
  // The lowest level is now 1 rather than the base, so WriteSampler puts both ends of the range at
  // or just above 1.
  texture.min_level = 1;
  EXPECT_THAT(Sample(gpu, texture, from_afar), Each(0x11111111));
}

TEST_P(TextureSampling, AFlatFetchOfAVolumeSeesItsFirstSliceAsItIsNow) {
  TestBackend gpu(Options());
  const cmd::Texture volume = gpu.arena().Allocate({.dimension = k3D, .depth = 2});
  // The second round changes the same volume in place, so a flat copy kept from the first would
  // still show 1.
  for (const Pixels& slices : {Pixels{1, 2}, Pixels{3, 4}}) {
    gpu.arena().WriteTexels(volume, std::as_bytes(std::span(slices)));
    EXPECT_THAT(Sample(gpu, volume, {.w = 0.75f}), Each(slices[0]));
    EXPECT_THAT(Sample(gpu, volume, {.w = 0.75f, .dimension = k3D}), Each(slices[1]));
  }
}

TEST_P(TextureSampling, EveryDimensionFindsItsTexels) {
  TestBackend gpu(Options());
  Pixels texels(6 * 4 * 4);
  std::iota(texels.begin(), texels.end(), 1);
  const std::span layers(texels);
  const cmd::Texture stack =
      gpu.arena().PutTexture({.width = 4, .height = 4, .depth = 3}, Pixels(48, 0));
  const cmd::Texture cube =
      gpu.arena().PutTexture({.width = 4, .height = 4, .dimension = kCube}, texels);
  gpu.arena().WriteTexels(stack, std::as_bytes(layers.first(48)));
  for (uint32_t layer = 0; layer < 6; ++layer) {
    // Sixteen texels to a layer and four to a row, numbered from 1: layer 2 gives 32 + 8 + 1 + 1 =
    // 42.
    const uint32_t expected = layer * 16 + 2 * 4 + 1 + 1;  // At (1, 2).
    // Texture coordinates of cubes begin at 1.
    EXPECT_EQ(Sample(gpu, cube, {1.375f, 1.625f, float(layer), 0, 0, kCube})[0], expected);
    if (layer >= 3) continue;
    const float z = (float(layer) + 0.5f) / 3;
    EXPECT_EQ(Sample(gpu, stack, {0.375f, 0.625f, z, 0, 0, k3D})[0], expected);
  }
  EXPECT_EQ(Sample(gpu, stack, {0.375f, 0.625f})[0], 10u);
  const cmd::Texture line =
      gpu.arena().PutTexture({.width = 96, .is_tiled = false, .dimension = k1D}, texels);
  EXPECT_EQ(Sample(gpu, line, {.u = 70.5f / 96, .dimension = k1D})[0], 71u);
}

TEST_P(TextureSampling, WhatCannotBeBoundReadsAsZeros) {
  const testing::CapturedLog log(log::gpu_category());
  BackendOptions options = Options();
  options.has_presenter = true;
  TestBackend gpu(options);
  const cmd::Texture white = gpu.arena().PutTexture({.dimension = kCube}, Pixels(6, ~0u));
  // These fail for different reasons: a cube doesn't fit a flat fetch, the second constant has an
  // invalid type, and the log below has the host refuse k_32.
  for (cmd::Texture texture : {cmd::Texture{.dimension = kCube},
                               {.type = xenos::FetchConstantType::kInvalidTexture},
                               {.format = k_32}}) {
    // A good fetch of the same memory comes first, so the zeros after it can come neither from the
    // memory nor from a view left in the slot.
    EXPECT_THAT(Sample(gpu, {.address = white.address}, {}), Each(~0u));
    texture.address = white.address;
    EXPECT_THAT(Sample(gpu, texture, {}), Each(0));
  }
  gpu.Run(gpu.NewStream().Swap({.address = white.address}));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("has \"invalid\" type!")));
  EXPECT_THAT(log.lines(), Contains("error: * k_32 resource"));
}

TEST_P(TextureSampling, ADrawSeesTheResolveBeforeItAndThenTheCpusWrite) {
  TestBackend gpu(Options(2));
  const cmd::Texture texture = gpu.arena().Allocate({.width = kSize, .height = kSize});
  // The values run 1, 2, 3, 4: the CPU writes the odd ones and a resolve the even ones, so a stale
  // copy of either shows.
  for (uint32_t value = 1; value < 5; value += 2) {
    const Pixels written(kSize * kSize, value);
    gpu.arena().WriteTexels(texture, std::as_bytes(std::span(written)));
    EXPECT_EQ(SampleTexels(gpu, texture), written);
    // Not read back, so that only scaled memory has it.
    gpu.Configure("readback_resolve", "none");
    gpu.Run(gpu.NewStream().Set(cmd::Target{kSize, kSize}).Clear(value + 1).Resolve(texture));
    // Sample reads its own frame from guest memory, so readback has to be on again before it.
    gpu.Configure("readback_resolve", "full");
    EXPECT_THAT(SampleTexels(gpu, texture), Each(value + 1));
  }
}

TEST(CompressedTextures, AreSampledAsTheOutsideDecoderHasThem) {
  TestBackend gpu({.has_presenter = false});
  std::mt19937 random;
  for (const xenos::TextureFormat format : {k_DXT1, k_DXT2_3, k_DXT4_5, k_DXT5A, k_DXN}) {
    // Six isn't a multiple of the 4 texels across a block, so the last blocks of a row and of a
    // column are used in part.
    const GuestTexture guest{
        .format = format, .dimension = k3D, .width = 6, .height = 6, .depth = 5, .endian = 1};
    const TextureModel model(guest.key(), {.unaligned_block_textures = false}, random);
    const cmd::Texture texture{.width = 6,
                               .height = 6,
                               .format = format,
                               .endian = xenos::Endian{1},
                               .dimension = k3D,
                               .depth = 5,
                               .address = gpu.arena().Allocate(model.base().size(), 4096),
                               .pitch = 32};
    std::ranges::copy(model.base(),
                      gpu.arena().Bytes(texture.address, model.base().size()).begin());
    const LevelImage expected = model.Level(0, 0);
    for (uint32_t z = 0; z < 5; ++z) {
      const Pixels pixels = SampleTexels(gpu, texture, z);
      // i counts channels: 50 is channel 2 of texel 12, at x = 0, y = 2. The frame's rows are 8
      // wide, not 6, hence kSize below.
      for (uint32_t i = 0; i < 6 * 6 * 4; ++i) {
        const uint32_t channel = i % 4, x = i / 4 % 6, y = i / 24;
        // Decoders may round differently, so a difference of 1 is allowed. Where fewer than four
        // bytes are decoded, the higher channels repeat the last one.
        ASSERT_NEAR(pixels[y * kSize + x] >> 8 * channel & 0xFF,
                    expected.unit(x, y, z)[std::min(channel, expected.unit_bytes - 1)], 1)
            << guest.key().Describe() << " at " << x << ", " << y << ", " << z;
      }
    }
  }
}

TEST(CompressedTextures, PairsLookTheSameAtEvenAndOddWidths) {
  TestBackend gpu({.has_presenter = false});
  Pixels blocks(kSize / 2 * kSize);
  std::ranges::generate(blocks, std::mt19937());
  for (const xenos::TextureFormat format : {k_Cr_Y1_Cb_Y0_REP, k_Y1_Cr_Y0_Cb_REP}) {
    cmd::Texture texture =
        gpu.arena().PutTexture({.width = kSize, .height = kSize, .format = format}, blocks);
    const Pixels even = SampleTexels(gpu, texture);
    // The pixels of a pair must differ, or an exchange of the two would go unseen.
    EXPECT_NE(even[0], even[1]);
    // At width 7 the fourth block of a row is half used. The span grows to 8 / 7, so the first
    // seven pixels still hit the same texels, and column 7 is left out of the comparison.
    --texture.width;
    const Pixels odd = SampleTexels(gpu, texture);
    for (uint32_t i = 0; i < even.size(); ++i) {
      ASSERT_TRUE(i % kSize == texture.width || odd[i] == even[i]) << i;
    }
  }
}

TEST(ScaledTextures, HoldEveryHostPixelOfTheirResolve) {
  constexpr uint32_t kWidth = 40, kHeight = 16;
  // The first component of a texel, from 0 to 1.
  const auto unorm8 = [](const uint8_t* texel) { return texel[0] / 255.0f; };
  const auto unorm16 = [](const uint8_t* texel) { return (texel[0] | texel[1] << 8) / 65535.0f; };
  const auto as_float = [](const uint8_t* texel) { return *reinterpret_cast<const float*>(texel); };
  const std::pair<xenos::TextureFormat, float (*)(const uint8_t*)> formats[] = {
      {k_8, unorm8},
      {k_8_8, unorm8},
      {k_8_8_8_8, unorm8},
      {k_16_16_16_16, unorm16},
      {k_32_32_32_32_FLOAT, as_float},
      {k_24_8, as_float}};
  using namespace ucode;
  // Writes the fraction of the interpolated colour, so the count starts over when it reaches 1,
  // after 255 pixels.
  const cmd::Words sawtooth =
      Program({Alloc(AllocKind::kInterpolators),
               ExecEnd({Alu(Vector(AluVectorOpcode::kFraction, Color(0), R(0)))})});

  for (const auto& [scale_x, scale_y, interlock] :
       {std::tuple(2u, 2u, false), {3, 2, false}, {1, 3, false}, {2, 2, true}, {3, 2, true}}) {
    TestBackend gpu({.interlock = interlock,
                     .scale_x = scale_x,
                     .scale_y = scale_y,
                     .has_presenter = false,
                     .settings = {{"readback_resolve", "none"}}});
    const uint32_t width = kWidth * scale_x, height = kHeight * scale_y;
    // The depth counts the host's pixels; the colour does, modulo 255.
    const auto counting = [&](float x, float y) {
      // At the centre of host pixel (i, j), the first term is i and the second j * width. At 2x2
      // the width is 80, so pixel (3, 2) has number 163.
      const float number = x * float(width) - 0.5f + (y * float(height) - 0.5f) * float(width);
      // The corners lie half a pixel outside the centres, so the number is negative there: -40.5
      // at a width of 80. Starting at 0.25 keeps the depth above 0 and the quad unclipped, and the
      // highest number, 3839 at 3x2, stays below 0.49. The 0.1 keeps multiples of 255 from landing
      // just under a whole number, where the fraction would be near 1 instead of 0.
      return std::pair(0.25f + number / 16384, cmd::Float4{(number + 0.1f) / 255, 0, 0, 0});
    };
    for (const auto& [format, first_component] : formats) {
      const bool is_depth = format == k_24_8;
      const cmd::Texture texture = gpu.arena().Allocate(
          {.width = kWidth, .height = kHeight, .format = format, .endian = xenos::Endian{0}});
      cmd::Stream stream = gpu.NewStream();
      stream.Set(cmd::Target{kWidth, kHeight})
          .Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kAlways})
          .LoadShaders(cmd::PlainVertexShader(), sawtooth);
      Cover(stream, counting).Resolve(texture, {.source = is_depth ? cmd::Copy::kDepth : 0});
      gpu.Run(stream.Set(texture, kSlot));

      LevelImage image;
      // The cache is used on the GPU thread, and the download needs an open submission.
      // RequestTextures comes first, because it brings the texture of slot 3 up to date. Reading
      // the host's texture itself shows the scaled pixels one by one, which sampling into an
      // unscaled frame would not.
      gpu.OnGpuThread([&] {
        D3D12TextureCache& cache = *gpu.backend().caches().textures;
        gpu.backend().BeginSubmission(true);
        cache.RequestTextures(1 << kSlot);
        image = DownloadTexture(gpu.backend(), cache.binding(kSlot).unsigned_texture).at(0);
      });
      ASSERT_EQ(std::pair(image.width, image.height), std::pair(width, height));
      for (uint32_t i = 0; i < width * height; ++i) {
        const float value = first_component(&image.bytes[i * image.unit_bytes]);
        // Undoes the two encodings, and rounding drops the 0.1: pixel 300 is 45 as a colour and
        // 300 as a depth.
        ASSERT_EQ(std::lround(is_depth ? (value - 0.25f) * 16384 : value * 255),
                  is_depth ? i : i % 255)
            << xenos::GetFormatInfo(format).name << " at " << scale_x << "x" << scale_y;
      }
    }
  }
}

TEST(ScaledTextures, ADeviceThatCannotHaveTheScaleSaysSo) {
  const std::pair<compat::DeviceFaults, const char*> cases[] = {
      {{.no_tiled_resources = true}, "1x1"}, {{.address_bits_per_resource = 31}, "2x2"}};
  for (const auto& [faults, scale] : cases) {
    // Capturing starts before the backend exists, since its construction alone has to give the
    // warning.
    const testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
    const TestBackend gpu({.scale_x = 3, .scale_y = 3, .has_presenter = false, .faults = faults});
    EXPECT_THAT(log.lines(),
                Contains("warning: The requested draw resolution scale is not supported by the "
                         "device or the emulator, reducing to " +
                         std::string(scale)));
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
