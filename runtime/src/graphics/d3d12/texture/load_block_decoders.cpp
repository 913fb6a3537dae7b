// Decoders for blocks of 4x4 texels. Each component of a value here belongs to another block, so
// that one instruction works on all of a thread's blocks. Divisions round down.
#include "graphics/d3d12/texture/load_conversions.h"

#include <functional>

namespace orvane::graphics::d3d12::load_conversions {

namespace {

using dxbc::Bool;
using dxbc::ShaderWriter;
using dxbc::UInt;

// Eight bytes of every block.
struct Half {
  UInt low;
  UInt high;
};

// Two blocks of eight bytes lie in each element, so xz are the first words of both and yw the
// second. Component n of either result belongs to the thread's block n, the order that ToRows
// relies on.
Half FourShortBlocks(const GuestRun& run) {
  return {Join(run[0]("xz"), run[1]("xz")), Join(run[0]("yw"), run[1]("yw"))};
}
// A block of sixteen bytes fills an element, so the results have two components, one for each
// block.
Half FirstOfTwoLongBlocks(const GuestRun& run) {
  return {Join(run[0].x(), run[1].x()), Join(run[0].y(), run[1].y())};
}
Half SecondOfTwoLongBlocks(const GuestRun& run) {
  return {Join(run[0].z(), run[1].z()), Join(run[0].w(), run[1].w())};
}

// Gives a texel by its number, row by row from 0 to 15.
using Texels = std::function<UInt(uint32_t texel)>;

// The fields of `high` above those of `low`.
Texels Combine(Texels low, Texels high, uint32_t high_offset, uint32_t high_bits) {
  // Both functions are captured by value, as the result outlives this call and runs only when the
  // rows are packed.
  return [=](uint32_t texel) {
    const UInt base = low(texel);
    return InsertBits(base, high(texel), high_offset, high_bits);
  };
}

// The number must be below the component count of the value: 4 for short blocks, 2 for long ones.
UInt OfBlock(const UInt& value, uint32_t block) {
  return block == 0 ? value.x() : block == 1 ? value.y() : block == 2 ? value.z() : value.w();
}

// The first texel goes into the lowest bits, and each later one is inserted above those before it.
UInt PackTexels(const Texels& texels, uint32_t first, uint32_t count, uint32_t texel_bits) {
  if (count == 1) return texels(first);
  const UInt lower = PackTexels(texels, first, count - 1, texel_bits);
  return InsertBits(lower, texels(first + count - 1), (count - 1) * texel_bits, texel_bits);
}

// Lays the blocks side by side.
HostRows ToRows(const Texels& texels, uint32_t texel_bytes) {
  // A block's row has as many words as a texel has bytes: with 2 bytes, 4 texels make 2 words.
  const uint32_t texels_per_word = 4 / texel_bytes;
  HostRows rows(4);
  for (uint32_t y = 0; y < 4; ++y) {
    std::vector<UInt> words;
    for (uint32_t x = 0; x < 4; x += texels_per_word) {
      words.push_back(PackTexels(texels, 4 * y + x, texels_per_word, 8 * texel_bytes));
    }
    // Word i of the whole row is word i % texel_bytes of block i / texel_bytes. With 4 bytes and 4
    // blocks, word 5 is texel 1 of block 1. The total must be a multiple of four, as the loop
    // below joins whole elements.
    const auto word = [&](uint32_t i) { return OfBlock(words[i % texel_bytes], i / texel_bytes); };
    for (uint32_t i = 0; i < texel_bytes * words[0].size(); i += 4) {
      rows[y].push_back(Join(word(i), word(i + 1), word(i + 2), word(i + 3)));
    }
  }
  return rows;
}

// Two bits for each texel choose among four values.
Texels FromPalette(const UInt& indices, const std::array<UInt, 4>& palette) {
  return [=](uint32_t texel) {
    // The index bits are tested in place. Texel 5 has bits 10 and 11; if just bit 11 is set, the
    // result is palette[2].
    const Bool odd = (indices & (1u << 2 * texel)) != 0;
    const Bool upper = (indices & (2u << 2 * texel)) != 0;
    const UInt lower_value = Select(odd, palette[1], palette[0]);
    return Select(upper, Select(odd, palette[3], palette[2]), lower_value);
  };
}

// (weight * a + b) / (weight + 1) in each of the lowest bytes.
UInt BlendBytes(const UInt& a, const UInt& b, uint32_t weight, uint32_t byte_count) {
  // The recursion goes from the top byte down and leaves the bytes above byte_count zero. With
  // weight 2, the bytes 255 and 0 give 510 / 3 = 170; with weight 1 they give 127.
  const uint32_t offset = 8 * (byte_count - 1);
  const UInt from_a = ExtractBits(a, offset, 8);
  const UInt top = Mad(from_a, weight, ExtractBits(b, offset, 8)) / (weight + 1);
  if (byte_count == 1) return top;
  return InsertBits(BlendBytes(a, b, weight, byte_count - 1), top, offset, 8);
}

// Red goes into the lowest byte, and the top byte stays zero for the alpha. The color must have
// nothing above bit 15, as the red is not masked. A red of 16 becomes 128 | 4 = 132, and 31
// becomes 255.
UInt Rgb8From565(const UInt& color) {
  const UInt red = Widen(color >> 11, 5, 8);
  const UInt red_green = red | (Widen(ExtractBits(color, 5, 6), 6, 8) << 8);
  return red_green | (Widen(color & 31, 5, 8) << 16);
}

enum class ColorAlpha { kSeparate, kOneBit };

Texels Colors(const Half& block, ColorAlpha alpha) {
  const UInt first_565 = block.low & 0xFFFF, second_565 = block.low >> 16;
  const UInt first = Rgb8From565(first_565), second = Rgb8From565(second_565);
  const UInt near_first = BlendBytes(first, second, 2, 3);
  const UInt near_second = BlendBytes(second, first, 2, 3);
  // With the alpha stored apart, there are four colors whatever the order of the endpoints.
  if (alpha == ColorAlpha::kSeparate) {
    return FromPalette(block.high, {first, second, near_first, near_second});
  }
  constexpr uint32_t kOpaque = 0xFF000000;
  // The packed values are compared, not the widened ones, and equal endpoints count as three
  // colors. 0xF800 and 0x001F give red 170 and blue 85 for index 2. In the other order, index 2 is
  // the mean, 127 of each, and index 3 is zero in all channels, alpha included.
  const Bool four_colors = first_565 > second_565;
  return FromPalette(block.high,
                     {first | kOpaque, second | kOpaque,
                      Select(four_colors, near_first, BlendBytes(first, second, 1, 3)) | kOpaque,
                      Select(four_colors, near_second | kOpaque, UInt(0))});
}

Texels Nibbles(const Half& block) {
  return [=](uint32_t texel) {
    return ExtractBits(texel < 8 ? block.low : block.high, 4 * (texel % 8), 4);
  };
}

// Multiplying by 17 repeats the nibble: 8 becomes 0x88 and 15 becomes 255.
Texels ExplicitBytes(const Half& block) {
  return [nibbles = Nibbles(block)](uint32_t texel) { return nibbles(texel) * 17; };
}

// Two endpoints and three bits for each texel: eight steps, or six with 0 and 255.
Texels InterpolatedBytes(const Half& block) {
  const UInt first = block.low & 0xFF, second = ExtractBits(block.low, 8, 8);
  const UInt steps = Select(first > second, UInt(7), UInt(5));
  // The 48 index bits begin at bit 16 of the low word. Two words of 24 bits, for eight texels
  // each, keep an index from straddling words.
  const std::array<UInt, 2> indices = {InsertBits(block.low >> 16, block.high, 16, 8),
                                       block.high >> 8};
  return [=](uint32_t texel) {
    const UInt index = ExtractBits(indices[texel / 8], 3 * (texel % 8), 3);
    const Bool is_second = index == 1;
    // This is the share of the second endpoint: 0 for index 0, all steps for index 1, and index -
    // 1 from there on. For 200 and 60, index 3 has weight 2 of 7: (200 * 5 + 60 * 2) / 7 = 160.
    const UInt weight = Select(is_second, steps, Max(index, 1) - 1);
    // With five steps, index 7 has weight 6 and the subtraction wraps. The last Select drops that
    // result.
    const UInt from_first = first * (steps - weight);
    const UInt blended = Mad(second, weight, from_first) / steps;
    // Used just for indices 6 and 7 with five steps, which give 0 and 255.
    const UInt extreme = (index & 1) * 255;
    return Select(index > steps, extreme, blended);
  };
}

}  // namespace

HostRows DecompressDxt1(ShaderWriter&, const GuestRun& run) {
  return ToRows(Colors(FourShortBlocks(run), ColorAlpha::kOneBit), 4);
}

HostRows DecompressDxt23(ShaderWriter&, const GuestRun& run) {
  const Texels colors = Colors(SecondOfTwoLongBlocks(run), ColorAlpha::kSeparate);
  return ToRows(Combine(colors, ExplicitBytes(FirstOfTwoLongBlocks(run)), 24, 8), 4);
}

HostRows DecompressDxt45(ShaderWriter&, const GuestRun& run) {
  const Texels colors = Colors(SecondOfTwoLongBlocks(run), ColorAlpha::kSeparate);
  return ToRows(Combine(colors, InterpolatedBytes(FirstOfTwoLongBlocks(run)), 24, 8), 4);
}

HostRows DecompressDxn(ShaderWriter&, const GuestRun& run) {
  const Texels red = InterpolatedBytes(FirstOfTwoLongBlocks(run));
  return ToRows(Combine(red, InterpolatedBytes(SecondOfTwoLongBlocks(run)), 8, 8), 2);
}

HostRows DecompressDxt5a(ShaderWriter&, const GuestRun& run) {
  return ToRows(InterpolatedBytes(FourShortBlocks(run)), 1);
}

HostRows DecodeDxt3a(ShaderWriter&, const GuestRun& run) {
  return ToRows(ExplicitBytes(FourShortBlocks(run)), 1);
}

HostRows DecodeDxt3aAs1111(ShaderWriter&, const GuestRun& run) {
  const Texels nibbles = Nibbles(FourShortBlocks(run));
  const auto bgra = [&](uint32_t texel) {
    // From the top, the bits are red, green, blue and alpha. Each goes to the foot of its channel.
    const UInt bits = nibbles(texel);
    const UInt blue = (bits & 2) >> 1, green = (bits & 4) << 2;
    const UInt red = (bits & 8) << 5, alpha = (bits & 1) << 12;
    // Multiplying by 15 fills each channel from its lowest bit without carries. The nibble 9 gives
    // 0x1100 * 15 = 0xFF00, full red and alpha.
    return (blue | green | red | alpha) * 15;
  };
  return ToRows(bgra, 2);
}

HostRows DecodeCtx1(ShaderWriter&, const GuestRun& run) {
  const Half block = FourShortBlocks(run);
  // The endpoints are pairs of whole bytes, so nothing is widened, and their order does not change
  // the palette.
  const UInt first = block.low & 0xFFFF, second = block.low >> 16;
  return ToRows(FromPalette(block.high, {first, second, BlendBytes(first, second, 2, 2),
                                         BlendBytes(second, first, 2, 2)}),
                2);
}

}  // namespace orvane::graphics::d3d12::load_conversions
