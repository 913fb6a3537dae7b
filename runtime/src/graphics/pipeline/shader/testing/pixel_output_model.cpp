/*
 * Works out in plain code what a finished pixel leaves in EDRAM, and describes the same state as
 * constants for the shaders. OutputPixel takes the guest's samples in order: coverage comes first,
 * then depth and stencil, then the color targets. A color is scaled, clamped where its format is
 * fixed-point, blended with what UnpackColor reads, and put back by PackColor under the write
 * mask. The EDRAM words are the only state changed, so later targets and pixels see what earlier
 * ones wrote. MakeConstants takes its limits and masks from the same format table as the model.
 */
#include "pixel_output_model.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace orvane::graphics {

namespace {

// As a limit it switches clamping off: Max and Min return the other operand when one is not a
// number.
constexpr float kNone = std::numeric_limits<float>::quiet_NaN();

enum class Encoding { kUnorm, kGamma, kSmallFloat, kFixed, kHalf, kFloat };

// For these the source color, the blend factors and the products are all clamped, not just the
// final sum.
bool IsFixedPoint(Encoding encoding) {
  return encoding == Encoding::kUnorm || encoding == Encoding::kGamma ||
         encoding == Encoding::kFixed;
}

struct Limits {
  float low, high;
};

Limits GetLimits(Encoding encoding) {
  switch (encoding) {
    case Encoding::kSmallFloat:
      return {0.0f, 31.875f};
    case Encoding::kFixed:
      return {-32.0f, 32.0f};
    case Encoding::kHalf:
      return {-65504.0f, 65504.0f};
    case Encoding::kFloat:
      return {kNone, kNone};
    default:
      return {0.0f, 1.0f};
  }
}

// Bits and encoding of the components, the lowest first.
struct Format {
  // A width of 0 ends the list, so components after it have no bits.
  std::array<uint32_t, 4> widths;
  Encoding color;
  Encoding alpha;

  Encoding encoding(uint32_t component) const { return component == 3 ? alpha : color; }
  // Those of the components in the mask.
  uint64_t GetBits(uint32_t components) const {
    // With 2_10_10_10 and mask 0b1000 the offset reaches 30 and the result is 0xC0000000.
    // Components that the format lacks add nothing: 16_16 with mask 0b1100 gives 0.
    uint64_t bits = 0;
    for (uint32_t i = 0, offset = 0; i < 4 && widths[i]; offset += widths[i++]) {
      if (components >> i & 1) bits |= ((uint64_t{1} << widths[i]) - 1) << offset;
    }
    return bits;
  }
};

Format GetFormat(ColorRenderTargetFormat format) {
  using enum ColorRenderTargetFormat;
  switch (format) {
    case k_8_8_8_8:
      return {{8, 8, 8, 8}, Encoding::kUnorm, Encoding::kUnorm};
    case k_8_8_8_8_GAMMA:
      return {{8, 8, 8, 8}, Encoding::kGamma, Encoding::kUnorm};
    case k_2_10_10_10:
    case k_2_10_10_10_AS_10_10_10_10:
      return {{10, 10, 10, 2}, Encoding::kUnorm, Encoding::kUnorm};
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return {{10, 10, 10, 2}, Encoding::kSmallFloat, Encoding::kUnorm};
    case k_16_16:
      return {{16, 16}, Encoding::kFixed, Encoding::kFixed};
    case k_16_16_16_16:
      return {{16, 16, 16, 16}, Encoding::kFixed, Encoding::kFixed};
    case k_16_16_FLOAT:
      return {{16, 16}, Encoding::kHalf, Encoding::kHalf};
    case k_16_16_16_16_FLOAT:
      return {{16, 16, 16, 16}, Encoding::kHalf, Encoding::kHalf};
    case k_32_FLOAT:
      return {{32}, Encoding::kFloat, Encoding::kFloat};
    case k_32_32_FLOAT:
      return {{32, 32}, Encoding::kFloat, Encoding::kFloat};
  }
  // All widths are 0 here, so packing yields 0 and no bit counts as written.
  return {};
}

// The nearest of the 1,024 values; between two, the even one.
uint32_t EncodeSmallFloat(float value) {
  // What is smaller than this does not make the smallest numbers round up.
  if (value < 0.25f) value = std::ldexp(std::floor(std::ldexp(value, 25)), -25);
  // Binary search from the highest bit for the greatest code whose value is not above the given
  // one. It relies on values rising with their codes. Negative input and NaN end at 0.
  uint32_t below = 0;
  for (uint32_t bit = 512; bit; bit /= 2) {
    if (xenos::Float7e3To32(below + bit) <= value) below += bit;
  }
  // The last code has no successor; one more would not fit into ten bits.
  if (below == 0x3FF) return below;
  const float middle = (xenos::Float7e3To32(below) + xenos::Float7e3To32(below + 1)) / 2;
  // A tie moves up only from an odd code: halfway between 0x181 and 0x182 becomes 0x182, halfway
  // between 0x180 and 0x181 stays 0x180.
  return below + (value > middle || (value == middle && below % 2));
}

// Values for the fixed-point encodings must already be within GetLimits, as nothing is clamped
// here.
uint32_t Encode(Encoding encoding, uint32_t width, float value) {
  switch (encoding) {
    case Encoding::kGamma:
      value = xenos::LinearToPWLGamma(value + 0.5f / 65535);
      [[fallthrough]];
    case Encoding::kUnorm:
      // Adding a half before the cut rounds to the nearest code: 0.5 in 8 bits is 127.5, then 128.
      return static_cast<uint32_t>(value * static_cast<float>((1u << width) - 1) + 0.5f);
    case Encoding::kSmallFloat:
      return EncodeSmallFloat(value);
    case Encoding::kFixed:
      // The mask drops the sign extension, which would otherwise spill into the components above:
      // -32 becomes -32767, stored as 0x8001.
      return static_cast<uint32_t>(std::lround(value * (32767.0f / 32))) & 0xFFFF;
    case Encoding::kHalf:
      return std::bit_cast<uint16_t>(static_cast<_Float16>(value));
    case Encoding::kFloat:
      return std::bit_cast<uint32_t>(value);
  }
  return 0;
}

float Decode(Encoding encoding, uint32_t width, uint32_t code) {
  switch (encoding) {
    case Encoding::kGamma:
      return xenos::PWLGammaToLinear(static_cast<float>(code) * (1.0f / 255));
    case Encoding::kUnorm:
      return static_cast<float>(code) * (1.0f / static_cast<float>((1u << width) - 1));
    case Encoding::kSmallFloat:
      return xenos::Float7e3To32(code);
    case Encoding::kFixed:
      // The cast to 16 bits brings the sign back. Code 0x8000 comes out slightly below -32,
      // outside the limits that Blend applies to products and sums.
      return static_cast<float>(static_cast<int16_t>(code)) * (32.0f / 32767);
    case Encoding::kHalf:
      return static_cast<float>(std::bit_cast<_Float16>(static_cast<uint16_t>(code)));
    case Encoding::kFloat:
      return std::bit_cast<float>(code);
  }
  return 0.0f;
}

// As the host has them: what is not a number loses, and of the zeros the positive one is greater.
float Max(float a, float b) {
  // Both zeros compare equal, so the sign bit has to choose between them; for other equal values
  // the choice makes no difference.
  if (a == b) return std::signbit(a) ? b : a;
  return std::fmax(a, b);
}
float Min(float a, float b) {
  if (a == b) return std::signbit(a) ? a : b;
  return std::fmin(a, b);
}
float Clamp(float value, Limits limits) {
  // NaN turns into the low limit, because Max drops it first. With a low limit of 0, a negative
  // zero becomes positive.
  return Min(Max(value, limits.low), limits.high);
}
float Saturate(float value) {
  return Clamp(value, {0.0f, 1.0f});
}

float GetBlendFactor(uint32_t code, uint32_t component, const Rgba& source, const Rgba& destination,
                     const Rgba& constant) {
  switch (code) {
    case 1:
      return 1.0f;
    case 4:
      return source[component];
    case 5:
      return 1.0f - source[component];
    case 6:
      return source[3];
    case 7:
      return 1.0f - source[3];
    case 8:
      return destination[component];
    case 9:
      return 1.0f - destination[component];
    case 10:
      return destination[3];
    case 11:
      return 1.0f - destination[3];
    case 12:
      return constant[component];
    case 13:
      return 1.0f - constant[component];
    case 14:
      return constant[3];
    case 15:
      return 1.0f - constant[3];
    case 16:
      // With a source alpha of 0.75 and a destination alpha of 0.5 the color factor is 0.5; alpha
      // itself is left unscaled.
      return component == 3 ? 1.0f : Min(source[3], 1.0f - destination[3]);
    default:
      return 0.0f;
  }
}

Rgba Blend(const PixelOutputState& state, const ColorTarget& target, const Rgba& source,
           const Rgba& destination) {
  const Format format = GetFormat(target.format);
  Rgba result;
  for (uint32_t i = 0; i < 4; ++i) {
    const BlendEquation& equation = i == 3 ? target.alpha : target.color;
    const Encoding encoding = format.encoding(i);
    const Limits limits = GetLimits(encoding);
    // Operation 2 is the minimum and 3 the maximum, and both ignore the factors. Otherwise bit 0
    // negates the destination product and bit 2 the source product: 0 adds, 1 is source minus
    // destination, 4 is destination minus source.
    if (equation.operation & 2) {
      result[i] =
          equation.operation & 1 ? Max(source[i], destination[i]) : Min(source[i], destination[i]);
      // OutputColor does not clamp a source of this encoding, so it can still be negative or above
      // 31.875 here.
      if (encoding == Encoding::kSmallFloat) result[i] = Clamp(result[i], limits);
      continue;
    }
    // Fixed-point formats clamp the factor and then the product, so a constant of 2 acts as 1 in
    // an 8-bit target. Other formats keep the full product until the sum is clamped.
    const auto multiply = [&](float value, uint32_t code) {
      const float factor = GetBlendFactor(code, i, source, destination, state.blend_constant);
      if (!IsFixedPoint(encoding)) return value * factor;
      return Clamp(value * Clamp(factor, limits), limits);
    };
    // Without a factor the color has no part in it, not even with the sign of a zero.
    float sum = equation.source_factor ? multiply(source[i], equation.source_factor) : 0.0f;
    if (equation.source_factor && equation.operation & 4) sum = -sum;
    if (equation.destination_factor) {
      const float product = multiply(destination[i], equation.destination_factor);
      sum = (equation.operation & 1 ? -product : product) + sum;
    }
    // In an 8-bit target 0.75 + 0.5 ends as 1. For 32-bit floats the limits are NaN and the sum
    // passes unchanged.
    result[i] = Clamp(sum, limits);
  }
  return result;
}

void OutputColor(const PixelOutputState& state, const ColorTarget& target, Rgba color,
                 uint32_t address, std::span<uint32_t> edram) {
  const Format format = GetFormat(target.format);
  for (uint32_t i = 0; i < 4; ++i) {
    // The color is a copy, so each sample starts from the unscaled one. Scaling comes before the
    // clamp: 0.75 with a scale of 2 is blended as 1.
    color[i] *= target.scale;
    const Encoding encoding = format.encoding(i);
    if (IsFixedPoint(encoding)) color[i] = Clamp(color[i], GetLimits(encoding));
  }
  const uint64_t written = format.GetBits(target.write_mask);
  const bool is_64bpp = Is64bpp(target.format);
  uint64_t word = edram[address];
  if (is_64bpp) word |= uint64_t{edram[address + 1]} << 32;
  const uint64_t blended =
      PackColor(target.format, Blend(state, target, color, UnpackColor(target.format, word)));
  // Bits outside the write mask come from the word as read, not from the repacked color, so
  // decoding and encoding again cannot alter them.
  word = (word & ~written) | (blended & written);
  edram[address] = static_cast<uint32_t>(word);
  if (is_64bpp) edram[address + 1] = static_cast<uint32_t>(word >> 32);
}

// Bit by bit, as functions have them.
uint32_t GetRelation(float a, float b) {
  // If either is NaN no relation holds and the result is 0, which no mask of relations matches.
  return a < b ? kLess : a == b ? kEqual : a > b ? kGreater : 0;
}

// The place of a guest's sample is that of the host's sample which is covered for it.
uint32_t GetHostSample(uint32_t sample_count, uint32_t sample) {
  // Guest samples go down the left column first, as in GetSampleAddress, so samples 1 and 2 of
  // four trade places: guest sample 1 is lower left, which is host sample 2.
  constexpr uint32_t kFour[] = {0, 2, 1, 3}, kTwo[] = {0, 3};
  return sample_count == 4 ? kFour[sample] : kTwo[sample];
}

uint32_t GetSampleDepth(const PixelOutputState& state, const FinishedPixel& pixel,
                        uint32_t sample) {
  float depth = pixel.shader_depth.value_or(0.0f);
  // A depth from the shader replaces the interpolated one entirely: neither polygon offset nor
  // slopes are added to it.
  if (!pixel.shader_depth) {
    const auto [dx, dy] = pixel.depth_slopes;
    const auto [by_slope, constant] = state.polygon_offsets[pixel.is_front ? 0 : 1];
    depth = Max(std::abs(dx), std::abs(dy)) * by_slope + constant + pixel.depth;
    if (state.sample_count > 1) {
      // Sixteenths of a pixel.
      constexpr float kPositions[4][2] = {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}};
      const auto [x, y] = kPositions[GetHostSample(state.sample_count, sample)];
      // Moves the depth from the center to the sample. Guest sample 1 of four is host sample 2 at
      // (-6, 2), which adds -0.375 dx and 0.125 dy. Regrouping the sums could change the last bit.
      depth = dy * (y / 16) + (dx * (x / 16) + depth);
    }
  }
  depth = Saturate(depth);
  // In the default rounding mode ties go to the even number: 0.5 gives 8388607.5, stored as
  // 8388608.
  return state.is_depth_float ? xenos::Float32To20e4(depth, true)
                              : static_cast<uint32_t>(std::nearbyint(depth * 16777215.0f));
}

// Results may exceed eight bits: operation 6 turns 255 into 256 and 7 turns 0 into all ones. The
// caller's write mask cuts them off, which makes these two wrap around, while 3 and 4 stop at 255
// and 0.
uint32_t ApplyStencil(uint32_t operation, uint32_t stencil, uint32_t reference) {
  switch (operation) {
    case 1:
      return 0;
    case 2:
      return reference;
    case 3:
      return std::min(stencil + 1, 255u);
    case 4:
      return stencil ? stencil - 1 : 0;
    case 5:
      return ~stencil;
    case 6:
      return stencil + 1;
    case 7:
      return stencil - 1;
    default:
      return stencil;
  }
}

// Whether the sample passes.
bool TestDepthStencil(const PixelOutputState& state, const FinishedPixel& pixel, uint32_t sample,
                      uint32_t& word) {
  const uint32_t depth = GetSampleDepth(state, pixel, sample);
  const uint32_t old_depth = word >> 8;
  const uint32_t relation = depth < old_depth ? kLess : depth == old_depth ? kEqual : kGreater;
  const bool passes_depth = (state.depth_function & relation) != 0;
  bool passes_stencil = true;
  uint32_t stencil = word & 0xFF;
  if (state.has_stencil) {
    const StencilSide& side = state.stencil[pixel.is_front ? 0 : 1];
    const uint32_t reference = side.reference & side.read_mask, old = stencil & side.read_mask;
    // The reference stands on the left: with reference 1 and stored value 3 the relation is less.
    passes_stencil = side.function & (reference < old    ? kLess
                                      : reference == old ? kEqual
                                                         : kGreater);
    // A stencil failure takes precedence, whatever the depth test says.
    const uint32_t operation = !passes_stencil ? side.on_stencil_fail
                               : passes_depth  ? side.on_pass
                                               : side.on_depth_fail;
    // The operation gets the stored value and the reference without the read mask; only the write
    // mask limits what changes.
    stencil = (stencil & ~side.write_mask) |
              (ApplyStencil(operation, stencil, side.reference) & side.write_mask);
  }
  const bool passes = passes_depth && passes_stencil;
  word = (passes && state.writes_depth ? depth : old_depth) << 8 | stencil;
  return passes;
}

}  // namespace

uint64_t PackColor(ColorRenderTargetFormat format, const Rgba& color) {
  const Format info = GetFormat(format);
  uint64_t packed = 0;
  for (uint32_t i = 0, offset = 0; i < 4 && info.widths[i]; offset += info.widths[i++]) {
    // Widened before the shift, as offsets reach 32 and 48 in the 64-bit formats.
    packed |= uint64_t{Encode(info.encoding(i), info.widths[i], color[i])} << offset;
  }
  return packed;
}

Rgba UnpackColor(ColorRenderTargetFormat format, uint64_t packed) {
  const Format info = GetFormat(format);
  // Missing components read as 0 and missing alpha as 1, so blending by destination alpha treats
  // such a target as opaque.
  Rgba color = {0.0f, 0.0f, 0.0f, 1.0f};
  for (uint32_t i = 0, offset = 0; i < 4 && info.widths[i]; offset += info.widths[i++]) {
    const uint64_t mask = (uint64_t{1} << info.widths[i]) - 1;
    color[i] =
        Decode(info.encoding(i), info.widths[i], static_cast<uint32_t>(packed >> offset & mask));
  }
  return color;
}

uint32_t GetSampleAddress(const PixelOutputState& state, uint32_t base_tile, uint32_t x, uint32_t y,
                          uint32_t sample, uint32_t words_per_sample, bool is_depth) {
  const EdramLayout& edram = state.edram;
  // Samples are laid out as a larger picture: four double both axes, two only the height. Sample 3
  // of four in pixel (3, 5) lies at (7, 11).
  x = x * (state.sample_count == 4 ? 2 : 1) + sample / 2;
  y = y * (state.sample_count >= 2 ? 2 : 1) + sample % 2;
  // From here columns count samples, not words: with two words each, half as many fit into a tile
  // and a row takes twice the tiles.
  const uint32_t tile_width = edram.tile_width() / words_per_sample;
  const uint32_t tile =
      y / edram.tile_height() * state.pitch_tiles * words_per_sample + x / tile_width + base_tile;
  uint32_t column = x % tile_width;
  // Depth has the left and right halves of each tile exchanged: in a tile 80 samples wide, column
  // 10 goes to 50 and column 50 to 10.
  if (is_depth) column = (column + tile_width / 2) % tile_width;
  // Tile numbers past the end wrap around to the start of EDRAM. For two words per sample this is
  // the address of the first.
  return (tile % EdramLayout::kTileCount * edram.tile_size() +
          y % edram.tile_height() * edram.tile_width() + column * words_per_sample);
}

uint32_t GetAlphaCoverage(const PixelOutputState& state, const FinishedPixel& pixel) {
  // Without a first color there is no alpha, so neither the test nor the mask removes anything.
  if (!pixel.colors[0]) return 0b1111;
  const float alpha = (*pixel.colors[0])[3];
  // Not equal is compared directly because NaN must pass it, and GetRelation would return 0.
  // Always lets NaN through as well.
  const bool passes = state.alpha_function == (kLess | kGreater)
                          ? alpha != state.alpha_reference
                          : state.alpha_function == kAlways ||
                                state.alpha_function & GetRelation(alpha, state.alpha_reference);
  if (!passes) return 0;
  if (!state.alpha_to_mask) return 0b1111;

  constexpr float kThresholds[3][4] = {{1.0f}, {0.5f, 1.0f}, {0.75f, 0.25f, 0.5f, 1.0f}};
  // Index within a square of 2 by 2 pixels, with x as the higher bit; it selects two bits of the
  // offsets.
  const uint32_t place = 2 * (pixel.x % 2) + pixel.y % 2;
  const auto offset = static_cast<float>(*state.alpha_to_mask >> (2 * place) & 3);
  const float step = 0.25f / static_cast<float>(state.sample_count);
  uint32_t covered = 0;
  for (uint32_t i = 0; i < state.sample_count; ++i) {
    // A larger offset lowers the thresholds by quarters of their spacing. With four samples and
    // offset 2 they are 0.625, 0.125, 0.375 and 0.875, so an alpha of 0.5 covers samples 1 and 2,
    // or 0b0110.
    const float threshold = kThresholds[std::countr_zero(state.sample_count)][i] - offset * step;
    covered |= uint32_t{alpha >= threshold} << i;
  }
  return covered;
}

bool OutputPixel(const PixelOutputState& state, const FinishedPixel& pixel,
                 std::span<uint32_t> edram) {
  bool is_seen = false;
  const uint32_t alpha_coverage = GetAlphaCoverage(state, pixel);
  for (uint32_t sample = 0; sample < state.sample_count; ++sample) {
    const uint32_t host_sample = GetHostSample(state.sample_count, sample);
    // Alpha coverage is numbered by guest samples and the rasterizer's by host samples, hence the
    // two shifts. A sample missing from either touches neither depth nor stencil.
    if (!(alpha_coverage >> sample & pixel.host_samples >> host_sample & 1)) continue;
    const auto address = [&](uint32_t base_tile, uint32_t words, bool is_depth) {
      return GetSampleAddress(state, base_tile, pixel.x, pixel.y, sample, words, is_depth);
    };
    if (state.has_depth_stencil &&
        !TestDepthStencil(state, pixel, sample, edram[address(state.depth_base_tile, 1, true)])) {
      continue;
    }
    // Counts as seen even if no color is written.
    is_seen = true;
    for (uint32_t i = 0; i < 4; ++i) {
      if (!pixel.colors[i]) continue;
      const ColorTarget& target = state.targets[i];
      OutputColor(state, target, *pixel.colors[i],
                  address(target.base_tile, Is64bpp(target.format) ? 2 : 1, false), edram);
    }
  }
  return is_seen;
}

SystemConstants PixelOutputState::MakeConstants() const {
  SystemConstants constants;
  const auto flag = [&](bool is_set, uint32_t bit) { constants.br_flags |= is_set ? bit : 0; };
  flag(is_depth_float, kDepthFloat24);
  // Multiplying by the flag for less shifts all three relation bits into place. This needs the
  // flags for equal and greater to follow directly above it, here and for depth.
  constants.br_flags |= alpha_function * kAlphaPassIfLess;
  flag(has_depth_stencil, kRovDepthStencil);
  constants.br_flags |= depth_function * kRovDepthPassIfLess;
  flag(writes_depth, kRovDepthWrite);
  flag(has_stencil, kRovStencilTest);
  // Depth may be written early only if alpha cannot remove a sample afterwards.
  flag(alpha_function == kAlways && !alpha_to_mask, kRovDepthStencilEarlyWrite);
  constants.br_alpha_test_reference = alpha_reference;
  // Some bit above the offsets tells that they count.
  constants.br_alpha_to_mask = alpha_to_mask ? *alpha_to_mask | 1 << 8 : 0;
  // Horizontal, then vertical: {0, 0} for one sample, {0, 1} for two, {1, 1} for four.
  constants.br_sample_count_log2 = {sample_count == 4, sample_count >= 2};

  constants.br_edram_32bpp_tile_pitch_dwords_scaled = pitch_tiles * edram.tile_size();
  constants.br_edram_depth_base_dwords_scaled = depth_base_tile * edram.tile_size();
  constants.br_edram_poly_offset_front = polygon_offsets[0];
  constants.br_edram_poly_offset_back = polygon_offsets[1];
  for (uint32_t i = 0; i < 2; ++i) {
    const StencilSide& side = stencil[i];
    // Three bits each, the function lowest: always, with operation 2 on pass, is 7 | 2 << 6 = 135.
    constants.br_edram_stencil[i] = {
        side.reference, side.read_mask, side.write_mask,
        side.function | side.on_stencil_fail << 3 | side.on_pass << 6 | side.on_depth_fail << 9};
  }

  constants.br_edram_blend_constant = blend_constant;
  for (uint32_t i = 0; i < 4; ++i) {
    const ColorTarget& target = targets[i];
    const Format format = GetFormat(target.format);
    constants.br_color_exp_bias[i] = target.scale;
    constants.br_edram_rt_base_dwords_scaled[i] = target.base_tile * edram.tile_size();
    constants.br_edram_rt_format_flags[i] = GetEdramRTFormatFlags(target.format);
    const Limits color = GetLimits(format.color), alpha = GetLimits(format.alpha);
    constants.br_edram_rt_clamp[i] = {color.low, alpha.low, color.high, alpha.high};
    const auto equation = [](const BlendEquation& blend) {
      // The factor takes bits 0 to 4, the operation 5 to 7, the other factor starts at 8. Alpha's
      // equation goes 16 bits higher, so the defaults give 0x00010001.
      return blend.source_factor | blend.operation << 5 | blend.destination_factor << 8;
    };
    constants.br_edram_rt_blend_factors_ops[i] = equation(target.color) | equation(target.alpha)
                                                                              << 16;

    // A target without anything to write keeps more than it has.
    const uint64_t written = format.GetBits(target.write_mask);
    const uint64_t keep = written ? format.GetBits(0b1111) & ~written : ~uint64_t{0};
    // Two targets share a vector, low word first: target 3 uses elements 2 and 3 of the second.
    constants.br_edram_rt_keep_mask[i / 2][i % 2 * 2] = static_cast<uint32_t>(keep);
    constants.br_edram_rt_keep_mask[i / 2][i % 2 * 2 + 1] = static_cast<uint32_t>(keep >> 32);
  }
  return constants;
}

}  // namespace orvane::graphics
