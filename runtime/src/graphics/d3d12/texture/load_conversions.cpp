// Conversions that work on whole words, four at a time.
#include "graphics/d3d12/texture/load_conversions.h"

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics::d3d12::load_conversions {

namespace {

using dxbc::Int;
using dxbc::ShaderWriter;
using dxbc::UInt;

template <typename Convert>
HostRows WordForWord(const GuestRun& run, Convert convert) {
  return {{convert(run[0]), convert(run[1])}};
}

// Each guest word becomes two.
template <typename First, typename Second>
HostRows TwoWordsForOne(const GuestRun& run, First first_word, Second second_word) {
  HostRow row;
  for (const UInt& words : run) {
    const UInt first = first_word(words), second = second_word(words);
    row.push_back(Join(first("xy"), second("xy"))("xzyw"));
    row.push_back(Join(first("zw"), second("zw"))("xzyw"));
  }
  return {row};
}

constexpr uint32_t InBothHalves(uint32_t mask) {
  return mask * 0x10001;
}

// Exchanges the bits of the mask with those `distance` above them.
HostRows ExchangeFields(const GuestRun& run, uint32_t mask, uint32_t distance) {
  return WordForWord(run, [=](const UInt& words) {
    return (words & ~(mask | mask << distance)) | ((words & mask) << distance) |
           ((words >> distance) & mask);
  });
}

// Makes a word of the bytes with these numbers.
auto PickBytes(uint32_t b0, uint32_t b1, uint32_t b2, uint32_t b3) {
  return [=](const UInt& words) {
    const UInt low = InsertBits(words >> 8 * b0, words >> 8 * b1, 8, 8);
    return InsertBits(InsertBits(low, words >> 8 * b2, 16, 8), words >> 8 * b3, 24, 8);
  };
}

UInt ExpandUnorm(const UInt& words, uint32_t offset, uint32_t bits) {
  return Widen(ExtractBits(words, offset, bits), bits, 16);
}

// The most negative value stands for -1, like the one above it.
UInt ExpandSnorm(const UInt& words, uint32_t offset, uint32_t bits) {
  const Int value = Max(ExtractBits(AsInt(words), offset, bits), 1 - (1 << (bits - 1)));
  const UInt magnitude = Widen(AsUInt(Max(value, Int(0) - value)), bits - 1, 15);
  return Select(value < 0, UInt(0) - magnitude, magnitude);
}

// Three components in 32 bits, of which green has 11, to four of 16 bits.
HostRows ExpandTo16(const GuestRun& run, uint32_t red_bits, bool is_signed) {
  const auto expand = is_signed ? ExpandSnorm : ExpandUnorm;
  const uint32_t blue_offset = red_bits + 11;
  const uint32_t one = is_signed ? 0x7FFF : 0xFFFF;
  return TwoWordsForOne(
      run,
      [=](const UInt& words) {
        const UInt red = expand(words, 0, red_bits);
        return InsertBits(red, expand(words, red_bits, 11), 16, 16);
      },
      [=](const UInt& words) {
        return InsertBits(expand(words, blue_offset, 32 - blue_offset), one, 16, 16);
      });
}

constexpr uint32_t kStencilBits = 8;

}  // namespace

HostRows Copy8(ShaderWriter&, const GuestRun& run) {
  return {{Join(run[0]("xy"), run[1]("xy"))}};
}

HostRows CopyWords(ShaderWriter&, const GuestRun& run) {
  return {{run[0], run[1]}};
}

// The host's 16-bit formats have blue where the guest's have red.

HostRows Convert1555(ShaderWriter&, const GuestRun& run) {
  return ExchangeFields(run, InBothHalves(0x1F), 10);
}

HostRows Convert565(ShaderWriter&, const GuestRun& run) {
  return ExchangeFields(run, InBothHalves(0x1F), 11);
}

// The six bits go into the host's green; the view's swizzle makes them blue again.
HostRows Convert655(ShaderWriter&, const GuestRun& run) {
  return WordForWord(run, [](const UInt& words) {
    return ((words & InBothHalves(0x1F)) << 11) | ((words >> 5) & InBothHalves(0x7FF));
  });
}

HostRows Convert4444(ShaderWriter&, const GuestRun& run) {
  return ExchangeFields(run, InBothHalves(0xF), 8);
}

HostRows CopyCrY1CbY0(ShaderWriter&, const GuestRun& run) {
  return ExchangeFields(run, 0xFF00, 16);
}

HostRows DecompressCrY1CbY0(ShaderWriter&, const GuestRun& run) {
  return TwoWordsForOne(run, PickBytes(3, 0, 1, 1), PickBytes(3, 2, 1, 1));
}

HostRows CopyY1CrY0Cb(ShaderWriter&, const GuestRun& run) {
  return ExchangeFields(run, 0xFF, 16);
}

HostRows DecompressY1CrY0Cb(ShaderWriter&, const GuestRun& run) {
  return TwoWordsForOne(run, PickBytes(2, 1, 0, 0), PickBytes(2, 3, 0, 0));
}

HostRows Expand111110(ShaderWriter&, const GuestRun& run) {
  return ExpandTo16(run, 10, false);
}

HostRows Expand111110Snorm(ShaderWriter&, const GuestRun& run) {
  return ExpandTo16(run, 10, true);
}

HostRows Expand101111(ShaderWriter&, const GuestRun& run) {
  return ExpandTo16(run, 11, false);
}

HostRows Expand101111Snorm(ShaderWriter&, const GuestRun& run) {
  return ExpandTo16(run, 11, true);
}

// Adding the top bit makes the largest value exactly 1, without a division.
HostRows ConvertDepth24(ShaderWriter&, const GuestRun& run) {
  return WordForWord(run, [](const UInt& words) {
    const UInt depth = words >> kStencilBits;
    return AsUInt(ToFloat(depth + (depth >> 23)) * 0x1p-24f);
  });
}

HostRows ConvertDepth24Float(ShaderWriter& shader, const GuestRun& run) {
  return WordForWord(run, [&](const UInt& words) {
    const UInt depths = Copy(words), scratch = Copy(words.x());
    for (uint32_t i = 0; i < 4; ++i) {
      const dxbc::Scalar depth{depths.temp(), i};
      DxbcShaderTranslator::Depth20e4To32(shader.assembler(), depth, depth, kStencilBits, depth,
                                          {scratch.temp(), 0}, false);
    }
    return depths;
  });
}

}  // namespace orvane::graphics::d3d12::load_conversions
