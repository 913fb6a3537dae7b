/*
 * Models draws, clears and resolves on a plain array of words, one pixel at a time, to give tests
 * a reference. Locate turns a pixel and sample into a word address, with the pitch that StateOf
 * derives from the surface; Load and Clear build on it. Resolve walks the host pixels of an area,
 * has ResolvePixel copy or convert each one, and stores the texel in the guest's tiled layout and
 * byte order, from which ReadTexel can fetch it again. Draws and clears change the shared words,
 * while resolves only read them.
 */
#include "edram_model.h"

#include <orvane/graphics/util/texture_util.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>

#include "graphics/testing/arena.h"

namespace orvane::graphics {

namespace {

using Source = ColorRenderTargetFormat;
using xenos::TextureFormat;
using Texel = std::array<uint64_t, 2>;

// Shaders compute without denormals.
float Flush(float value) {
  // The zero keeps its sign: -1e-40 becomes -0, which has other bits than +0 in a float format.
  return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value;
}

Rgba Decode(Source format, uint64_t bits) {
  // Gamma is not undone here: such a target is decoded like plain 8_8_8_8.
  Rgba color = UnpackColor(format == Source::k_8_8_8_8_GAMMA ? Source::k_8_8_8_8 : format, bits);
  if (GetComponentCount(format) < 4) color[3] = 0.0f;
  for (float& channel : color) {
    const bool is_fixed = format == Source::k_16_16 || format == Source::k_16_16_16_16;
    // The lowest 16-bit integer, -32768, lies one step beyond the negative of the highest, 32767,
    // so without the limit it could fall just below -32.
    channel = is_fixed ? std::max(channel, -32.0f) : Flush(channel);
  }
  return color;
}

Texel Encode(TextureFormat format, const Rgba& color) {
  using enum TextureFormat;
  static const std::map<TextureFormat, std::vector<uint32_t>> kUnorms = {
      {k_8, {8}},
      {k_8_A, {8}},
      {k_8_B, {8}},
      {k_1_5_5_5, {5, 5, 5, 1}},
      {k_5_6_5, {5, 6, 5}},
      {k_6_5_5, {5, 5, 6}},
      {k_8_8, {8, 8}},
      {k_4_4_4_4, {4, 4, 4, 4}},
      {k_16, {16}},
      {k_8_8_8_8, {8, 8, 8, 8}},
      {k_8_8_8_8_A, {8, 8, 8, 8}},
      {k_8_8_8_8_AS_16_16_16_16, {8, 8, 8, 8}},
      {k_2_10_10_10, {10, 10, 10, 2}},
      {k_2_10_10_10_AS_16_16_16_16, {10, 10, 10, 2}},
      {k_10_11_11, {11, 11, 10}},
      {k_10_11_11_AS_16_16_16_16, {11, 11, 10}},
      {k_11_11_10, {10, 11, 11}},
      {k_11_11_10_AS_16_16_16_16, {10, 11, 11}},
      {k_16_16, {16, 16}},
      {k_16_16_16_16, {16, 16, 16, 16}}};
  if (const auto unorm = kUnorms.find(format); unorm != kUnorms.end()) {
    uint64_t bits = 0;
    // Starts at the last component, so that the first ends up in the lowest bits. For k_5_6_5, the
    // color 1, 0.5, 0 gives 31, 32 and 0, thus 32 << 5 | 31 = 0x41F.
    for (size_t i = unorm->second.size(); i--;) {
      const uint32_t width = unorm->second[i];
      const float scaled = std::clamp(color[i], 0.0f, 1.0f) * static_cast<float>((1 << width) - 1);
      bits = bits << width | static_cast<uint32_t>(scaled + 0.5f);
    }
    return {bits};
  }
  // Resolve stores only as many bytes as a texel has, so four halves also serve formats with one
  // or two. The 32-bit floats at the end work the same way.
  if (format == k_16_16_FLOAT || format == k_16_16_16_16_FLOAT ||
      xenos::GetFormatInfo(format).bits_per_pixel == 16) {
    return {PackColor(Source::k_16_16_16_16_FLOAT, color)};
  }
  return std::bit_cast<Texel>(color);
}

uint64_t SwapRedAndBlue(Source format, uint64_t bits) {
  if (GetComponentCount(format) < 4) return bits;
  const uint32_t width = GetComponentWidths(format)[0];
  // Exchanges two fields by their difference: in 0x44332211 it is 0x11 ^ 0x33 = 0x22, and applying
  // it to both gives 0x44112233. Blue starts at twice the width, so the first three components
  // must be equally wide.
  const uint64_t difference = (bits ^ bits >> 2 * width) & ((uint64_t{1} << width) - 1);
  return bits ^ difference ^ difference << 2 * width;
}

// What a byte order does to the address of a byte.
uint32_t GetByteFlip(xenos::Endian endian, uint32_t texel_size) {
  // The address is XORed with the flip: 1 exchanges the bytes of each pair, 3 reverses four bytes
  // and 2 exchanges the halves of a word.
  constexpr uint32_t kFlips[8] = {0, 1, 3, 2, 7, 15};
  const uint32_t flip = kFlips[static_cast<uint32_t>(endian)];
  // Orders wider than the texel are ignored, but units of 4 bytes count even for texels of 2. So 7
  // has no effect on 4 bytes, while 3 applies to 2 bytes and reaches into the neighbour.
  return texel_size > 1 && flip < std::max(texel_size, 4u) ? flip : 0;
}

// Of a host pixel, from the start of the memory.
size_t LocateTexel(const cmd::Texture& dest, uint32_t slice, uint32_t texel_size,
                   const ResolvedMemory& memory, uint32_t x, uint32_t y) {
  const uint32_t scale_x = memory.scale.scale_x, scale_y = memory.scale.scale_y;
  // Scaled memory keeps runs of 16 bytes together, or of 8 for texels of one byte. Each run of the
  // guest becomes scale_x * scale_y runs of host pixels.
  const uint32_t element_size = texel_size == 1 ? 8 : 16, texels = element_size / texel_size;
  const auto guest_x = static_cast<int32_t>(x / texels / scale_x * texels);
  const auto guest_y = static_cast<int32_t>(y / scale_y);
  const auto size_log2 = static_cast<uint32_t>(std::countr_zero(texel_size));
  const uint32_t pitch = cmd::PitchOf(dest);
  const uint32_t offset =
      dest.dimension == TextureDimension::k3D
          ? texture_util::GetTiledOffset3D(guest_x, guest_y, static_cast<int32_t>(slice), pitch,
                                           dest.height, size_log2)
          : texture_util::GetTiledOffset2D(guest_x, guest_y, pitch, size_log2);
  // The runs of one guest run go down each column first. At a scale of 2 by 2 with 4-byte texels,
  // x = 13 and y = 3 belong to guest texel 4, 1; they are in run 1 * 2 + 1 = 3, at its second
  // texel, thus 3 * 16 + 4 = 52 bytes in.
  return size_t{dest.address + offset - memory.address} * scale_x * scale_y +
         (x / texels % scale_x * scale_y + y % scale_y) * element_size + x % texels * texel_size;
}

// Takes the area in guest pixels and visits host pixels, row by row. Edges must not be negative,
// as the products are unsigned; an empty area visits nothing.
template <typename Visit>
void ForEachPixel(const cmd::Rectangle& area, const EdramLayout& scale, Visit&& visit) {
  for (uint32_t y = area.top * scale.scale_y; y < area.bottom * scale.scale_y; ++y) {
    for (uint32_t x = area.left * scale.scale_x; x < area.right * scale.scale_x; ++x) visit(x, y);
  }
}

bool HasTwoWords(const ModelTarget& target) {
  return target.color && Is64bpp(*target.color);
}

}  // namespace

uint32_t ReadTexel(const cmd::Texture& texture, const ResolvedMemory& memory, uint32_t x,
                   uint32_t y) {
  const size_t address = LocateTexel(texture, 0, 4, memory, x, y);
  const uint32_t flip = GetByteFlip(texture.endian, 4);
  uint32_t texel = 0;
  // The flip is at most 3 for this size and the address a multiple of 4, so the bytes stay within
  // the texel.
  for (uint32_t i = 0; i < 4; ++i) texel |= memory.bytes.at((address + i) ^ flip) << 8 * i;
  return texel;
}

std::vector<TextureFormat> GetEqualFormats(Source format) {
  using enum TextureFormat;
  switch (format) {
    case Source::k_8_8_8_8:
    case Source::k_8_8_8_8_GAMMA:
      return {k_8_8_8_8, k_8_8_8_8_A, k_8_8_8_8_AS_16_16_16_16};
    case Source::k_2_10_10_10:
    case Source::k_2_10_10_10_AS_10_10_10_10:
      return {k_2_10_10_10, k_2_10_10_10_AS_16_16_16_16};
    case Source::k_16_16_FLOAT:
      return {k_16_16_FLOAT};
    case Source::k_16_16_16_16_FLOAT:
      return {k_16_16_16_16_FLOAT};
    case Source::k_32_FLOAT:
      return {k_32_FLOAT};
    case Source::k_32_32_FLOAT:
      return {k_32_32_FLOAT};
    // No equal format means that ResolvePixel always converts.
    default:
      return {};
  }
}

std::vector<TextureFormat> GetResolvableFormats() {
  std::vector<TextureFormat> formats;
  for (uint32_t i = 0; i < 64; ++i) {
    // ResolvePixel ends in Encode, so a format found here that has neither an entry in its table
    // nor halves is stored as 32-bit floats.
    if (xenos::FormatInfo::Get(i)->type == xenos::FormatType::kResolvable) {
      formats.push_back(TextureFormat{i});
    }
  }
  return formats;
}

PixelOutputState EdramModel::StateOf(const cmd::Surface& surface) const {
  const uint32_t samples = 1u << static_cast<uint32_t>(surface.samples);
  // Only 4X has two columns of samples in a pixel. The division by 80 rounds up: a pitch of 100
  // takes 2 tiles, or 3 with 4X.
  return {.sample_count = samples,
          .edram = layout_,
          .pitch_tiles = (surface.pitch * (samples == 4 ? 2 : 1) + 79) / 80};
}

void EdramModel::Draw(const PixelOutputState& state, const cmd::Rectangle& area,
                      FinishedPixel pixel, const std::function<void(FinishedPixel&)>& finish) {
  pixel.host_samples = 0b1111;
  ForEachPixel(area, layout_, [&](uint32_t x, uint32_t y) {
    pixel.x = x;
    pixel.y = y;
    // The same pixel object serves the whole area, so what `finish` changes besides the position
    // is still there at the next pixel.
    if (finish) finish(pixel);
    OutputPixel(state, pixel, words_);
  });
}

uint32_t EdramModel::Locate(const ModelTarget& target, uint32_t x, uint32_t y,
                            uint32_t sample) const {
  return GetSampleAddress(StateOf(target.surface), target.base, x, y, sample,
                          HasTwoWords(target) ? 2 : 1, !target.color);
}

uint64_t EdramModel::Load(const ModelTarget& target, uint32_t x, uint32_t y,
                          uint32_t sample) const {
  const uint32_t address = Locate(target, x, y, sample);
  // The lower word comes first. Depth has a single word, which leaves the upper half 0.
  return words_[address] | (HasTwoWords(target) ? uint64_t{words_[address + 1]} << 32 : 0);
}

void EdramModel::Clear(const ModelTarget& target, const cmd::Rectangle& area, uint64_t bits) {
  const uint32_t samples = StateOf(target.surface).sample_count;
  ForEachPixel(area, layout_, [&](uint32_t x, uint32_t y) {
    for (uint32_t sample = 0; sample < samples; ++sample) {
      const uint32_t address = Locate(target, x, y, sample);
      words_[address] = static_cast<uint32_t>(bits);
      if (HasTwoWords(target)) words_[address + 1] = static_cast<uint32_t>(bits >> 32);
    }
  });
}

Texel EdramModel::ResolvePixel(const ModelTarget& source, const cmd::Copy& copy,
                               TextureFormat format, uint32_t x, uint32_t y) const {
  static const std::vector<uint32_t> kSamples[] = {{0},    {1},    {2},         {3},
                                                   {0, 1}, {2, 3}, {0, 1, 2, 3}};
  // Selects 0 to 3 name one sample and 4 to 6 an average.
  const std::vector<uint32_t>& samples = kSamples[static_cast<uint32_t>(copy.samples)];
  const uint64_t first = Load(source, x, y, samples[0]);
  // Depth is never averaged or converted: the word of the first selected sample is stored,
  // whatever the texture's format.
  if (!source.color) return {first};
  // Copying the bits keeps values that decoding would change, such as denormals.
  if (samples.size() == 1 && !copy.exponent_bias &&
      std::ranges::count(GetEqualFormats(*source.color), format)) {
    return {copy.swaps_red_and_blue ? SwapRedAndBlue(*source.color, first) : first};
  }

  Rgba color = Decode(*source.color, first);
  for (size_t i = 1; i < samples.size(); ++i) {
    const Rgba other = Decode(*source.color, Load(source, x, y, samples[i]));
    for (size_t j = 0; j < 4; ++j) color[j] = Flush(color[j] + other[j]);
  }
  // Bias and average are one factor, applied after the sum: a bias of 1 over four samples gives 2
  // / 4 = 0.5.
  const float factor = std::ldexp(1.0f, copy.exponent_bias) / static_cast<float>(samples.size());
  for (float& channel : color) channel = Flush(channel * factor);
  // A texel of 8 bits gets only color[0]. The swap would put blue there, which a source with fewer
  // than four components does not have.
  const bool keeps_red =
      xenos::GetFormatInfo(format).bits_per_pixel == 8 && GetComponentCount(*source.color) < 4;
  if (copy.swaps_red_and_blue && !keeps_red) std::swap(color[0], color[2]);
  return Encode(format, color);
}

void EdramModel::Resolve(const ModelTarget& source, const cmd::Copy& copy, const cmd::Texture& dest,
                         ResolvedMemory& memory, bool fills_first_pixels) const {
  const uint32_t size = source.color ? xenos::GetFormatInfo(dest.format).bits_per_pixel / 8 : 4;
  // Small pixels change places as the guest's: each with all of its host pixels.
  const uint32_t flip = GetByteFlip(dest.endian, size);
  // With 2-byte texels a flip of 3 splits into 1 for the bytes and 1 for the pixels, so neighbours
  // also change places.
  const uint32_t byte_flip = flip & (size - 1), pixel_flip = flip / size;
  const uint32_t scale_x = memory.scale.scale_x, scale_y = memory.scale.scale_y;
  // The first columns and rows of the area then repeat the pixel half a guest pixel further in. At
  // a scale of 3, column 0 takes column 1; at 1 nothing changes.
  const uint32_t first_x = copy.area->left * scale_x + (fills_first_pixels ? scale_x / 2 : 0);
  const uint32_t first_y = copy.area->top * scale_y + (fills_first_pixels ? scale_y / 2 : 0);
  ForEachPixel(*copy.area, memory.scale, [&](uint32_t x, uint32_t y) {
    // Converts between the scales of the memory and of the model: with memory at 2 and the model
    // at 1, pixels 4 and 5 both read pixel 2.
    const auto texel = std::bit_cast<std::array<uint8_t, 16>>(
        ResolvePixel(source, copy, dest.format, std::max(x, first_x) * layout_.scale_x / scale_x,
                     std::max(y, first_y) * layout_.scale_y / scale_y));
    // Moves the guest pixel but keeps the place inside it: at a scale of 2 and a flip of 1, x = 5
    // becomes (2 ^ 1) * 2 + 1 = 7.
    const uint32_t dest_x = (x / scale_x ^ pixel_flip) * scale_x + x % scale_x;
    const size_t address = LocateTexel(dest, copy.slice, size, memory, dest_x, y);
    for (uint32_t i = 0; i < size; ++i) memory.bytes.at((address + i) ^ byte_flip) = texel[i];
  });
}

}  // namespace orvane::graphics
