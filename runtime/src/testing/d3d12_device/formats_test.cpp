// Every texture format of the console's textures: uploaded, seen by a shader, and copied back.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

// A multiple of the block sides 1, 2 and 4 used below, so the texture consists of whole blocks.
constexpr uint32_t kSize = 32;

using Color = std::array<double, 4>;

// Reads a field of bits, counted from the lowest bit of the first byte, also across bytes. The
// green of a 5-6-5 texel is Bits(texel, 5, 6): bits 5 to 7 of byte 0 give its low half, bits 0 to
// 2 of byte 1 its high half. The caller has to stay inside the data.
uint64_t Bits(const uint8_t* bytes, int first, int count) {
  uint64_t value = 0;
  for (int i = 0; i < count; ++i) {
    value |= static_cast<uint64_t>(bytes[(first + i) / 8] >> ((first + i) % 8) & 1) << i;
  }
  return value;
}

double Unorm(uint64_t value, int bits) {
  return static_cast<double>(value) / static_cast<double>((uint64_t{1} << bits) - 1);
}
double Snorm(uint64_t value, int bits) {
  // Moves the sign bit of the field to the top and shifts back arithmetically, which fills the
  // upper bits with the sign.
  const auto sign = static_cast<int64_t>(value << (64 - bits)) >> (64 - bits);
  // There is one more negative number than positive ones. With 8 bits, 0x81 is -127 / 127 = -1,
  // and 0x80 would be -128 / 127, so it is raised to -1.
  return std::max(static_cast<double>(sign) / static_cast<double>((1 << (bits - 1)) - 1), -1.0);
}
// The unused second parameter gives the converters one signature, so that Plain can take any of
// them. Exponent 0 means a number without the implied 1; for example, 0x3C00 has exponent 15 and
// mantissa 0 and gives 1. Infinities are not handled, so the test data must not contain them.
double Half(uint64_t value, int) {
  const int exponent = static_cast<int>(value >> 10 & 31);
  const auto mantissa = static_cast<double>(value & 1023);
  const double size =
      exponent ? std::ldexp(1 + mantissa / 1024, exponent - 15) : std::ldexp(mantissa, -24);
  return value & 0x8000 ? -size : size;
}
double Single(uint64_t value, int) {
  return std::bit_cast<float>(static_cast<uint32_t>(value));
}

// What lies in a block of 4 x 4 texels or a pair, at one of them.
using BlockModel = std::function<Color(const uint8_t* block, int x, int y)>;

// Two colors of 5-6-5 bits are followed by 2 bits per texel, row by row from bit 32. The texel at
// x = 1, y = 2 has its choice at bit 32 + 2 * 9 = 50.
Color PackedColor(const uint8_t* block, int x, int y, bool may_be_transparent) {
  const uint64_t colors[2] = {Bits(block, 0, 16), Bits(block, 16, 16)};
  const uint64_t choice = Bits(block, 32 + 2 * (4 * y + x), 2);
  // The order of the two colors, compared as plain numbers, selects the mode. Equal colors also
  // give the mode with three colors. BC2 and BC3 hold alpha elsewhere and pass false, so they get
  // four colors in either order.
  const bool has_four = !may_be_transparent || colors[0] > colors[1];
  if (!has_four && choice == 3) return {0, 0, 0, 0};
  // The weight of the second color. Choices 0 and 1 are the colors themselves. With four colors, 2
  // and 3 give 1/3 and 2/3; with three, 2 is the middle.
  const double second = choice < 2  ? static_cast<double>(choice)
                        : !has_four ? 0.5
                                    : static_cast<double>(choice - 1) / 3;
  const auto component = [&](int shift, int bits) {
    const uint64_t mask = (1u << bits) - 1;
    return Unorm(colors[0] >> shift & mask, bits) * (1 - second) +
           Unorm(colors[1] >> shift & mask, bits) * second;
  };
  return {component(11, 5), component(5, 6), component(0, 5), 1};
}

// Two end values of a byte each, then 3 bits per texel from bit 16. The last texel uses bits 61 to
// 63, which fills the 8 bytes.
double PackedValue(const uint8_t* block, int x, int y) {
  const double first = block[0] / 255.0;
  const double second = block[1] / 255.0;
  const uint64_t choice = Bits(block, 16 + 3 * (4 * y + x), 3);
  if (choice < 2) return choice ? second : first;
  const auto way = static_cast<double>(choice - 1);
  // If the first value is greater, choices 2 to 7 are six steps between the ends, from 1/7 to 6/7
  // of the way. Otherwise 2 to 5 are four steps, from 1/5 to 4/5, and 6 and 7 stand for exactly 0
  // and 1.
  if (block[0] > block[1]) return first + (second - first) * way / 7;
  if (choice >= 6) return choice == 6 ? 0 : 1;
  return first + (second - first) * way / 5;
}

// Describes a format by the size of its blocks, in texels and in bytes, and by a model that works
// out from the raw bytes what a shader should see. Plain formats are blocks of one texel.
struct FormatCase {
  int line;
  DXGI_FORMAT format;
  int block_width;
  int block_height;
  int block_size;
  BlockModel model;
  // Absolute for values up to 1 and relative above. 0.51 / 255 is a little more than half a step
  // of 8 bits, so a decoder may round to the nearest step but not miss it.
  double tolerance;
};

// Components of the same kind from the lowest bit up; `order` says which is which.
FormatCase Plain(int line, DXGI_FORMAT format, double (*convert)(uint64_t, int),
                 std::vector<int> bits, const char* order = "rgba") {
  int total = 0;
  for (const int count : bits) total += count;
  return {line,
          format,
          1,
          1,
          total / 8,
          [=](const uint8_t* texel, int, int) {
            // Components that a format lacks read as 0, except for alpha, which reads as 1.
            Color color = {0, 0, 0, 1};
            int first = 0;
            // The step adds the width of the component just read and then moves on to the next, so
            // `first` is the sum of the widths before it.
            for (size_t i = 0; i < bits.size(); first += bits[i++]) {
              // Turns the letter into an index of the color. With "bgr" the lowest 5 bits go to
              // index 2, which is blue. There have to be at least as many letters as widths.
              const auto index = std::string_view("rgba").find(order[i]);
              color[index] = convert(Bits(texel, first, bits[i]), bits[i]);
            }
            return color;
          },
          1e-7};
}

std::vector<FormatCase> Cases() {
  // Two texels share red and blue.
  const auto pair = [](int red, int green, int blue, int second_green) {
    // The arguments are byte positions in a block of 4 bytes. Only green depends on x: the left
    // texel takes `green`, the right one `second_green`.
    return [=](const uint8_t* block, int x, int) {
      return Color{block[red] / 255.0, block[x ? second_green : green] / 255.0, block[blue] / 255.0,
                   1};
    };
  };
  return {
      Plain(__LINE__, DXGI_FORMAT_R8_UNORM, Unorm, {8}),
      Plain(__LINE__, DXGI_FORMAT_R8_SNORM, Snorm, {8}),
      Plain(__LINE__, DXGI_FORMAT_R8G8_UNORM, Unorm, {8, 8}),
      Plain(__LINE__, DXGI_FORMAT_R8G8_SNORM, Snorm, {8, 8}),
      Plain(__LINE__, DXGI_FORMAT_R8G8B8A8_UNORM, Unorm, {8, 8, 8, 8}),
      Plain(__LINE__, DXGI_FORMAT_R8G8B8A8_SNORM, Snorm, {8, 8, 8, 8}),
      Plain(__LINE__, DXGI_FORMAT_B8G8R8A8_UNORM, Unorm, {8, 8, 8, 8}, "bgra"),
      Plain(__LINE__, DXGI_FORMAT_R16_UNORM, Unorm, {16}),
      Plain(__LINE__, DXGI_FORMAT_R16_SNORM, Snorm, {16}),
      Plain(__LINE__, DXGI_FORMAT_R16_FLOAT, Half, {16}),
      Plain(__LINE__, DXGI_FORMAT_R16G16_UNORM, Unorm, {16, 16}),
      Plain(__LINE__, DXGI_FORMAT_R16G16_SNORM, Snorm, {16, 16}),
      Plain(__LINE__, DXGI_FORMAT_R16G16_FLOAT, Half, {16, 16}),
      Plain(__LINE__, DXGI_FORMAT_R16G16B16A16_UNORM, Unorm, {16, 16, 16, 16}),
      Plain(__LINE__, DXGI_FORMAT_R16G16B16A16_SNORM, Snorm, {16, 16, 16, 16}),
      Plain(__LINE__, DXGI_FORMAT_R16G16B16A16_FLOAT, Half, {16, 16, 16, 16}),
      Plain(__LINE__, DXGI_FORMAT_R32_FLOAT, Single, {32}),
      Plain(__LINE__, DXGI_FORMAT_R32G32_FLOAT, Single, {32, 32}),
      Plain(__LINE__, DXGI_FORMAT_R32G32B32A32_FLOAT, Single, {32, 32, 32, 32}),
      Plain(__LINE__, DXGI_FORMAT_R10G10B10A2_UNORM, Unorm, {10, 10, 10, 2}),
      Plain(__LINE__, DXGI_FORMAT_B5G6R5_UNORM, Unorm, {5, 6, 5}, "bgr"),
      Plain(__LINE__, DXGI_FORMAT_B5G5R5A1_UNORM, Unorm, {5, 5, 5, 1}, "bgra"),
      Plain(__LINE__, DXGI_FORMAT_B4G4R4A4_UNORM, Unorm, {4, 4, 4, 4}, "bgra"),
      {__LINE__, DXGI_FORMAT_R8G8_B8G8_UNORM, 2, 1, 4, pair(0, 1, 2, 3), 1e-7},
      {__LINE__, DXGI_FORMAT_G8R8_G8B8_UNORM, 2, 1, 4, pair(1, 0, 3, 2), 1e-7},
      {__LINE__, DXGI_FORMAT_BC1_UNORM, 4, 4, 8,
       [](const uint8_t* block, int x, int y) { return PackedColor(block, x, y, true); },
       0.51 / 255},
      {__LINE__, DXGI_FORMAT_BC2_UNORM, 4, 4, 16,
       [](const uint8_t* block, int x, int y) {
         // The color block follows 8 bytes of alpha, which hold 4 bits for each of the 16 texels.
         Color color = PackedColor(block + 8, x, y, false);
         color[3] = Unorm(Bits(block, 4 * (4 * y + x), 4), 4);
         return color;
       },
       0.51 / 255},
      {__LINE__, DXGI_FORMAT_BC3_UNORM, 4, 4, 16,
       [](const uint8_t* block, int x, int y) {
         // Laid out like BC2, but the first 8 bytes hold alpha as two end values and choices
         // between them.
         Color color = PackedColor(block + 8, x, y, false);
         color[3] = PackedValue(block, x, y);
         return color;
       },
       0.51 / 255},
      {__LINE__, DXGI_FORMAT_BC4_UNORM, 4, 4, 8,
       [](const uint8_t* block, int x, int y) {
         return Color{PackedValue(block, x, y), 0, 0, 1};
       },
       0.51 / 65535},
      {__LINE__, DXGI_FORMAT_BC5_UNORM, 4, 4, 16,
       [](const uint8_t* block, int x, int y) {
         // Two independent blocks of 8 bytes, red first and then green.
         return Color{PackedValue(block, x, y), PackedValue(block + 8, x, y), 0, 1};
       },
       0.51 / 65535},
  };
}

// The texel under each pixel, by its number or through a sampler.
Shader TexelShader(bool samples) {
  ShaderWriter shader(ProgramType::kPixel);
  const Texture<float> texture = shader.Texture2D<float>("texture", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  if (samples) {
    // Positions lie at pixel centers, so pixel 0 samples at 0.5 / 32, the center of texel 0. There
    // even a linear filter gives that one texel, and both shaders can be held to the same model.
    color = texture.Sample(shader.Sampler("sampler", 0), position("xy") / float{kSize});
  } else {
    // The conversion drops the half, so 0.5 becomes texel 0.
    color = texture.Load(ToUInt(position("xy")));
  }
  return shader.Finish();
}

// Random bytes go into a texture of each format. Two shaders draw it to a canvas of floats, the
// pixels are compared with the model of the format, and finally the texture is downloaded and
// compared with the bytes.
TEST(Formats, UploadedSeenAndCopiedBack) {
  TestDevice device;
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shaders[] = {TexelShader(false), TexelShader(true)};
  // The long side runs from (64, 0) to (0, 64) and meets the canvas only in its corner (32, 32),
  // so one triangle covers all pixels.
  const Resource vertices = CreateVertices(device, {{0, 0}, {2 * kSize, 0}, {0, 2 * kSize}});
  device.SetConstants(Floats({kSize, kSize}));
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP));
  // One sequence serves all formats, so adding or moving a case changes the bytes of those after
  // it.
  std::mt19937 random(2);
  for (const FormatCase& test : Cases()) {
    SCOPED_TRACE(test.line);
    // Blocks in a row, not texels: 8 for blocks of 4 x 4, 16 for pairs. BC1 thus takes 8 * 8 * 8 =
    // 512 bytes, without padding between rows.
    const uint32_t columns = kSize / test.block_width;
    std::vector<uint8_t> bytes(columns * (kSize / test.block_height) * test.block_size);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
    // Numbers that floating-point formats can hold, not infinities.
    if (test.format == DXGI_FORMAT_R32_FLOAT || test.format == DXGI_FORMAT_R32G32_FLOAT ||
        test.format == DXGI_FORMAT_R32G32B32A32_FLOAT) {
      // Keeps the sign and fixes most of the exponent in the top byte of each float, which leaves
      // sizes from 1/8 to below 1/2.
      for (size_t i = 3; i < bytes.size(); i += 4) bytes[i] = (bytes[i] & 0x80) | 0x3E;
    }
    // Clears the highest exponent bit of half floats, whose exponent then is at most 15 and cannot
    // mean infinity or NaN. The other formats lose that bit too, which does no harm because the
    // model reads the same bytes.
    for (size_t i = 1; i < bytes.size(); i += 2) bytes[i] &= 0xBF;

    const Resource texture = device.Create(TextureDescription(kSize, kSize, test.format));
    device.Upload(texture.Get(), 0, bytes);
    device.SetTexture(0, texture.Get());
    for (const Shader& pixel_shader : pixel_shaders) {
      // 32-bit floats keep the target from rounding or clamping what the shader saw.
      Canvas canvas(device, kSize, kSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
      canvas.Draw({.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3});
      const std::vector<uint32_t> pixels = canvas.Pixels();
      int wrong = 0;
      for (uint32_t i = 0; i < kSize * kSize; ++i) {
        const int x = static_cast<int>(i % kSize);
        const int y = static_cast<int>(i / kSize);
        // The number of the block that holds the pixel. For blocks of 4 x 4, pixel (9, 5) lies in
        // block 1 * 8 + 2 = 10, at (1, 1) inside it.
        const size_t block =
            static_cast<size_t>(y / test.block_height) * columns + x / test.block_width;
        const Color expected = test.model(&bytes[block * test.block_size], x % test.block_width,
                                          y % test.block_height);
        for (int j = 0; j < 4; ++j) {
          const double value = std::bit_cast<float>(pixels[i * 4 + j]);
          // A NaN fails this comparison and so counts as wrong.
          if (std::abs(value - expected[j]) <= test.tolerance * std::max(1.0, std::abs(value))) {
            continue;
          }
          // Only the first two wrong components of each drawing are reported, so that a broken
          // format does not flood the log.
          if (++wrong < 3) {
            ADD_FAILURE() << x << ", " << y << " component " << j << ": " << value << " instead of "
                          << expected[j];
          }
        }
      }
    }
    // The copy has to return exactly the uploaded bytes. No tolerance applies, since copying
    // converts nothing.
    EXPECT_EQ(device.Download(texture.Get()), bytes);
  }
}

// One texture without a fixed type is read through views that differ in format and mapping, or
// through views without a texture.
TEST(Formats, ViewsOfTypelessTextures) {
  TestDevice device;
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = TexelShader(false);
  const Resource vertices = CreateVertices(device, {{0, 0}, {2 * kSize, 0}, {0, 2 * kSize}});
  device.SetConstants(Floats({kSize, kSize}));
  const Resource texture =
      device.Create(TextureDescription(kSize, kSize, DXGI_FORMAT_R8G8B8A8_TYPELESS));
  std::vector<uint8_t> bytes;
  // As UNORM these bytes are 129/255, 127/255, 0 and 1. As SNORM 0x81 is -127 and gives -1, 0x7F
  // gives 1, and 0xFF is -1 and gives -1/127.
  for (uint32_t i = 0; i < kSize * kSize; ++i) bytes.insert(bytes.end(), {0x81, 0x7F, 0, 0xFF});
  device.Upload(texture.Get(), 0, bytes);
  const struct {
    int line;
    bool has_texture;
    DXGI_FORMAT format;
    // For each output component, 0 to 3 pick a component of the texel, 4 gives 0 and 5 gives 1.
    // The mapping (3, 5, 0, 4) therefore yields alpha, 1, red and 0.
    UINT mapping;
    std::array<float, 4> color;
  } kCases[] = {
      {__LINE__,
       true,
       DXGI_FORMAT_R8G8B8A8_UNORM,
       D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
       {129 / 255.0f, 127 / 255.0f, 0, 1}},
      {__LINE__,
       true,
       DXGI_FORMAT_R8G8B8A8_SNORM,
       D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
       {-1, 1, 0, -1 / 127.0f}},
      {__LINE__,
       true,
       DXGI_FORMAT_R8G8B8A8_UNORM,
       D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(3, 5, 0, 4),
       {1, 1, 129 / 255.0f, 0}},
      // Views of nothing give 0, or what their mapping says.
      {__LINE__, false, DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING, {}},
      {__LINE__,
       false,
       DXGI_FORMAT_R8G8B8A8_UNORM,
       D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(5, 5, 5, 5),
       {1, 1, 1, 1}},
      // Formats of another size are refused.
      {__LINE__, true, DXGI_FORMAT_R16G16_UNORM, D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING, {}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    D3D12_SHADER_RESOURCE_VIEW_DESC view{};
    view.Format = test.format;
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    view.Shader4ComponentMapping = test.mapping;
    view.Texture2D.MipLevels = 1;
    // A null resource is allowed because the description still says what kind of view it is.
    device->CreateShaderResourceView(test.has_texture ? texture.Get() : nullptr, &view,
                                     device.ShaderView(0));
    Canvas canvas(device, kSize, kSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
    canvas.Draw({.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3});
    const std::vector<uint32_t> pixels = canvas.Pixels();
    // Four words are the first pixel. That is enough, as all texels hold the same bytes.
    for (int i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(std::bit_cast<float>(pixels[i]), test.color[i]);
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
