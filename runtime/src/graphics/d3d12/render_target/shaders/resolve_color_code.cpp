/*
 * Emits shader code that unpacks EDRAM words into four float channels and packs such channels into
 * texture words. The format is known only when the shader runs, so each conversion is a switch
 * with one body per layout, whose results go to variables that outlive it. The C++ bodies all run
 * while the shader is being built; only the emitted branch is chosen on the GPU. DecodeEdramColor
 * comes first in a copy, and one of the Encode functions follows once the channels are averaged,
 * biased and swapped.
 */
#include "resolve_color_code.h"

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/registers/edram_geometry.h>

#include <initializer_list>
#include <span>

namespace orvane::graphics::d3d12 {

namespace {

using dxbc::Float;
using dxbc::Scalar;
using dxbc::ShaderWriter;
using dxbc::UInt;
using dxbc::Variable;
using xenos::TextureFormat;

// A switch over formats, open while the object lives.
class FormatSwitch {
 public:
  FormatSwitch(ShaderWriter& shader, const UInt& format) : assembler_(shader.assembler()) {
    assembler_.OpSwitch(format.source());
  }
  // Whatever is emitted before this runs lands inside the switch, so the object's scope has to end
  // where the switch should.
  ~FormatSwitch() { assembler_.OpEndSwitch(); }

  template <typename Format, typename Body>
  void Case(std::initializer_list<Format> formats, Body&& body) {
    // Several labels in a row share the one body that follows them.
    for (const Format format : formats) {
      assembler_.OpCase(dxbc::Src::L(static_cast<uint32_t>(format)));
    }
    body();
    assembler_.OpBreak();
  }
  template <typename Body>
  void Default(Body&& body) {
    assembler_.OpDefault();
    body();
    assembler_.OpBreak();
  }

 private:
  dxbc::Assembler& assembler_;
};

Float DecodeUnorm(const UInt& words, uint32_t offset, uint32_t bits) {
  // For 8 bits the factor is 1/255, so 0 gives 0 and 255 gives 1. The signed shift limits `bits`
  // to 30.
  return ToFloat(ExtractBits(words, offset, bits)) * (1.0f / static_cast<float>((1 << bits) - 1));
}

Float DecodeFixed16(const UInt& words, uint32_t offset) {
  // The signed extraction extends the sign. 32767 becomes 32, while -32768 would fall slightly
  // below -32 and is clamped.
  return Max(ToFloat(ExtractBits(AsInt(words), offset, 16)) * (32.0f / 32767), -32.0f);
}

Float DecodeHalf(const UInt& words, uint32_t offset) {
  // Bits above the half are not masked off, so FromHalf has to ignore them.
  return FromHalf(offset ? words >> offset : words);
}

void Decode7e3(ShaderWriter& shader, const UInt& words, uint32_t offset,
               const Variable<float>& channel) {
  const Variable<uint32_t> scratch = shader.Var(UInt(0, 0));
  // The translator's helper converts one scalar at a time in raw registers, so the pixels take
  // turns with the same two scratch components.
  for (uint32_t i = 0; i < words.size(); ++i) {
    DxbcShaderTranslator::Float7e3To32(shader.assembler(), Scalar(channel.temp(), i),
                                       Scalar(words.temp(), i), offset, Scalar(scratch.temp(), 0),
                                       Scalar(scratch.temp(), 1));
  }
}

// The channels from `first` on, in one word.
UInt PackUnorm(const ChannelsCode& color, std::span<const uint32_t> widths, size_t first = 0) {
  // Each recursion packs the remaining channels and shifts them above this one. Widths 5, 6, 5 put
  // red at bit 0, green at bit 5 and blue at bit 11. No masking is needed, as EncodeUnorm cannot
  // exceed its width.
  const UInt lowest = EncodeUnorm(color[first], widths[0]);
  if (widths.size() == 1) return lowest;
  return lowest | PackUnorm(color, widths.subspan(1), first + 1) << widths[0];
}

UInt PackHalves(const Float& low, const Float& high) {
  return InsertBits(ToHalf(low), ToHalf(high), 16, 16);
}

// The lists do not own their elements, which live only until the end of the AddUnormCases call
// that spells them out.
struct UnormFormats {
  std::initializer_list<TextureFormat> formats;
  std::initializer_list<uint32_t> widths;
};

void AddUnormCases(FormatSwitch& formats, std::initializer_list<UnormFormats> rows,
                   const ChannelsCode& color, Variable<uint32_t>& packed) {
  for (const UnormFormats& row : rows) {
    formats.Case(row.formats, [&] { packed = PackUnorm(color, row.widths); });
  }
}

}  // namespace

ChannelsCode MakeChannels(ShaderWriter& shader, uint32_t pixel_count, float value) {
  // Any count other than 2 gives four components.
  const Float values = pixel_count == 2 ? Float(value, value) : Float(value, value, value, value);
  return {shader.Var(values), shader.Var(values), shader.Var(values), shader.Var(values)};
}

ChannelsCode DecodeEdramColor(ShaderWriter& shader, const UInt& format, uint32_t pixel_count,
                              const std::function<UInt(uint32_t word)>& load) {
  using enum ColorRenderTargetFormat;
  // Starting from 0 gives the value of channels that a format lacks, and of all channels if no
  // case matches.
  ChannelsCode color = MakeChannels(shader, pixel_count, 0.0f);
  // Loaded ahead of the switch, so that every case can use it. The second word is loaded only
  // inside the cases that have one.
  const UInt words = load(0);
  const auto decode_16_bits = [&](Float (*decode)(const UInt&, uint32_t), uint32_t word_count) {
    for (uint32_t word = 0; word < word_count; ++word) {
      const UInt pairs = word ? load(word) : words;
      // Word 0 holds red and green, word 1 blue and alpha, with the first of each pair in the low
      // half.
      color[2 * word] = decode(pairs, 0);
      color[2 * word + 1] = decode(pairs, 16);
    }
  };

  FormatSwitch formats(shader, format);
  // Gamma is left as it is: the texture that reads the result says whether it is gamma.
  formats.Case({k_8_8_8_8, k_8_8_8_8_GAMMA}, [&] {
    for (uint32_t i = 0; i < 4; ++i) color[i] = DecodeUnorm(words, 8 * i, 8);
  });
  formats.Case({k_2_10_10_10, k_2_10_10_10_AS_10_10_10_10}, [&] {
    for (uint32_t i = 0; i < 4; ++i) color[i] = DecodeUnorm(words, 10 * i, i < 3 ? 10 : 2);
  });
  formats.Case({k_2_10_10_10_FLOAT, k_2_10_10_10_FLOAT_AS_16_16_16_16}, [&] {
    // The three colors are small floats of 10 bits, but the alpha in the top 2 bits is a plain
    // fraction.
    for (uint32_t i = 0; i < 3; ++i) Decode7e3(shader, words, 10 * i, color[i]);
    color[3] = DecodeUnorm(words, 30, 2);
  });
  formats.Case({k_16_16}, [&] { decode_16_bits(DecodeFixed16, 1); });
  formats.Case({k_16_16_16_16}, [&] { decode_16_bits(DecodeFixed16, 2); });
  formats.Case({k_16_16_FLOAT}, [&] { decode_16_bits(DecodeHalf, 1); });
  formats.Case({k_16_16_16_16_FLOAT}, [&] { decode_16_bits(DecodeHalf, 2); });
  formats.Case({k_32_FLOAT}, [&] { color[0] = AsFloat(words); });
  formats.Case({k_32_32_FLOAT}, [&] {
    color[0] = AsFloat(words);
    color[1] = AsFloat(load(1));
  });
  return color;
}

UInt EncodeUnorm(const Float& value, uint32_t bits) {
  // Adding 0.5 before the truncation rounds to the nearest: at 8 bits, 0.5 becomes 127.5 + 0.5 =
  // 128. Clamping first keeps 1 at 255.
  return ToUInt(Mad(Saturated(value), static_cast<float>((1 << bits) - 1), 0.5f));
}

UInt Encode16bpp(ShaderWriter& shader, const UInt& format, const ChannelsCode& color) {
  using enum TextureFormat;
  Variable<uint32_t> packed = shader.Var(UInt(0, 0, 0, 0));
  FormatSwitch formats(shader, format);
  // Widths run from the lowest bits up, while the names give them from the highest down: k_6_5_5
  // has 5 bits of red, 5 of green and 6 of blue on top.
  AddUnormCases(formats,
                {{{k_1_5_5_5}, {5, 5, 5, 1}},
                 {{k_5_6_5}, {5, 6, 5}},
                 {{k_6_5_5}, {5, 5, 6}},
                 {{k_8_8}, {8, 8}},
                 {{k_4_4_4_4}, {4, 4, 4, 4}},
                 {{k_16}, {16}}},
                color, packed);
  // Any other format gets red as a half float.
  formats.Default([&] { packed = ToHalf(color[0]); });
  return packed;
}

UInt Encode32bpp(ShaderWriter& shader, const UInt& format, const ChannelsCode& color) {
  using enum TextureFormat;
  Variable<uint32_t> packed = shader.Var(UInt(0, 0, 0, 0));
  FormatSwitch formats(shader, format);
  AddUnormCases(formats,
                {{{k_8_8_8_8, k_8_8_8_8_A, k_8_8_8_8_AS_16_16_16_16}, {8, 8, 8, 8}},
                 {{k_2_10_10_10, k_2_10_10_10_AS_16_16_16_16}, {10, 10, 10, 2}},
                 {{k_10_11_11, k_10_11_11_AS_16_16_16_16}, {11, 11, 10}},
                 {{k_11_11_10, k_11_11_10_AS_16_16_16_16}, {10, 11, 11}},
                 {{k_16_16}, {16, 16}}},
                color, packed);
  formats.Case({k_16_16_FLOAT}, [&] { packed = PackHalves(color[0], color[1]); });
  // Any other format gets the unchanged bits of red's float.
  formats.Default([&] { packed = AsUInt(color[0]); });
  return packed;
}

std::array<UInt, 2> Encode64bpp(ShaderWriter& shader, const UInt& format,
                                const ChannelsCode& color) {
  using enum TextureFormat;
  // These initial values are the result for two 32-bit floats, which is why the switch has no
  // default. Copy keeps them apart from the channels.
  std::array packed = {shader.Var(Copy(AsUInt(color[0]))), shader.Var(Copy(AsUInt(color[1])))};
  FormatSwitch formats(shader, format);
  formats.Case({k_16_16_16_16}, [&] {
    for (size_t i = 0; i < 2; ++i) packed[i] = PackUnorm(color, std::array{16u, 16u}, 2 * i);
  });
  formats.Case({k_16_16_16_16_FLOAT}, [&] {
    for (size_t i = 0; i < 2; ++i) packed[i] = PackHalves(color[2 * i], color[2 * i + 1]);
  });
  return {packed[0], packed[1]};
}

}  // namespace orvane::graphics::d3d12
