/*
 * Emits the code that converts between the host's floats and the packed colors and depth of the
 * framebuffer. One decoder and one encoder serve both small float formats, each described by a
 * SmallFloat, and the public conversions only choose the format and the rounding.
 * EmitPsiUnpackColor and EmitPsiPackColor mirror each other: both switch on the format flags of
 * the render target while the shader runs, with a color in one or two words. The encoders take
 * values already in range, except for UnclampedFloat32To7e3, which clamps first.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <bit>
#include <initializer_list>

namespace orvane::graphics {

namespace {

using dxbc::Assembler;
using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

// The floats of the framebuffer: no sign, and numbers without a leading one below the smallest
// exponent, like the host's.
struct SmallFloat {
  uint32_t exponent_bits;
  uint32_t mantissa_bits;
  // The highest exponent is an ordinary one, with no infinity or NaN. For 7e3 that makes the
  // largest number 2^(7 - 3) * (1 + 127 / 128) = 31.875.
  uint32_t bias;

  // 16 for 7e3 and 3 for 20e4.
  uint32_t dropped_bits() const { return 23 - mantissa_bits; }
  // From the host's exponent to this one.
  uint32_t rebias() const { return 127 - bias; }
};
constexpr SmallFloat k7e3 = {3, 7, 3};
constexpr SmallFloat k20e4 = {4, 20, 15};

// Half the value has an exponent of one less.
void DecodeSmallFloat(Assembler& a, const SmallFloat& format, bool halve, const Dest& result,
                      Scalar source, uint32_t bit_offset, Scalar exponent, Scalar mantissa) {
  // In 7e3, 1.0 is 0x180, exponent 3 and mantissa 0. Adding 124 gives the host's 127; when
  // halving, 123 gives 126, which is 0.5.
  const uint32_t rebias = format.rebias() - (halve ? 1 : 0);
  const auto extract_exponent = [&] {
    a.OpUBfe(exponent, Src::L(format.exponent_bits), Src::L(bit_offset + format.mantissa_bits),
             source);
  };
  // `source` may be the same register as `exponent` or `mantissa`. The field that overwrites it
  // has to be extracted last.
  if (exponent != source) extract_exponent();
  a.OpUBfe(mantissa, Src::L(format.mantissa_bits), Src::L(bit_offset), source);
  if (exponent == source) extract_exponent();

  a.OpIf(When::kZero, exponent);
  a.OpIf(When::kNonZero, mantissa);
  // Move the highest bit to where the leading one would be; each step costs one of the exponent.
  a.OpFirstBitHi(exponent, mantissa);
  // The instruction counts from the top bit. For a 7e3 mantissa of 1 it gives 31, less 24 is a
  // shift by 7, which makes 0x80. The exponent becomes 1 - 7 = -6, and with the 124 added below
  // 118, or 2^-9.
  a.OpIAdd(exponent, exponent, Src::L(-static_cast<int32_t>(31 - format.mantissa_bits)));
  a.OpIShl(mantissa, mantissa, exponent);
  a.OpIAdd(exponent, Src::L(1), -exponent);
  a.OpElse();
  // Zero: the exponent that becomes 0 below.
  a.OpMov(exponent, Src::L(-static_cast<int32_t>(rebias)));
  a.OpEndIf();
  a.OpEndIf();

  // Multiplying works for negative exponents as well. For zero, -rebias and rebias cancel out and
  // leave all bits clear.
  a.OpIMad(exponent, exponent, Src::L(1u << 23), Src::L(rebias << 23));
  // Only the bits of the mantissa are inserted, so a leading one made by the shift above falls
  // away.
  a.OpBfi(result, Src::L(format.mantissa_bits), Src::L(format.dropped_bits()), mantissa, exponent);
}

// The source is a float of the host that the format can hold, or half of one.
void EncodeSmallFloat(Assembler& a, const SmallFloat& format, bool is_halved,
                      bool round_to_nearest_even, Scalar target, Scalar source, Scalar temp) {
  // `target` may be the same register as `source`, because each branch writes it only after the
  // last read of `source`. `temp` must be another one.
  const uint32_t rebias = format.rebias() - (is_halved ? 1 : 0);
  // Compared with its sign, so that -0 counts as small and becomes 0.
  a.OpILt(temp, source, Src::L((rebias + 1) << 23));
  a.OpIf(When::kNonZero, temp);
  // Too small for a leading one: shift it down with the rest of the mantissa.
  a.OpUShr(temp, source, Src::L(23));
  // 2^-9 has the host exponent 118, so for 7e3 the shift is 125 - 118 = 7. That moves the leading
  // one from bit 23 to bit 16, the lowest that is kept.
  a.OpIAdd(temp, Src::L(rebias + 1), -temp);
  // Shifts use only the low five bits of their count, so a larger one would wrap. 24 already
  // clears everything. The count for -0 is negative, huge when unsigned, and ends up here as well.
  a.OpUMin(temp, temp, Src::L(24));
  // Puts a 1 in place of the sign and exponent, which is the leading one of the mantissa.
  a.OpBfi(target, Src::L(9), Src::L(23), Src::L(1), source);
  a.OpUShr(target, target, temp);
  a.OpElse();
  // For 1.0 in 7e3, 127 - 124 leaves 3 in the exponent, and without the low 16 bits that is 0x180.
  a.OpIAdd(target, source, Src::L(0u - (rebias << 23)));
  a.OpEndIf();

  const uint32_t dropped_bits = format.dropped_bits();
  if (round_to_nearest_even) {
    // The lowest bit that stays decides a tie. In 7e3, a remainder of 0x8000 plus 0x7FFF does not
    // carry; the extra 1 of an odd number makes it carry. A carry out of the mantissa correctly
    // raises the exponent. Without rounding the extraction below truncates.
    a.OpUBfe(temp, Src::L(1), Src::L(dropped_bits), target);
    a.OpIAdd(target, target, Src::L((1u << (dropped_bits - 1)) - 1));
    a.OpIAdd(target, target, temp);
  }
  a.OpUBfe(target, Src::L(format.exponent_bits + format.mantissa_bits), Src::L(dropped_bits),
           target);
}

// Labels in a row share the code that follows them.
void Case(Assembler& a, std::initializer_list<ColorRenderTargetFormat> formats) {
  for (const ColorRenderTargetFormat format : formats) {
    a.OpCase(Src::L(GetEdramRTFormatFlags(format)));
  }
}

}  // namespace

void DxbcShaderTranslator::Float7e3To32(dxbc::Assembler& assembler, const Dest& result,
                                        Scalar source, uint32_t source_bit_offset, Scalar temp1,
                                        Scalar temp2) {
  DecodeSmallFloat(assembler, k7e3, false, result, source, source_bit_offset, temp1, temp2);
}

void DxbcShaderTranslator::Depth20e4To32(dxbc::Assembler& assembler, const Dest& result,
                                         Scalar source, uint32_t source_bit_offset, Scalar temp1,
                                         Scalar temp2, bool remap_to_0_to_0_5) {
  // With the remapping, a stored 1.0 is returned as 0.5.
  DecodeSmallFloat(assembler, k20e4, remap_to_0_to_0_5, result, source, source_bit_offset, temp1,
                   temp2);
}

void DxbcShaderTranslator::PreClampedFloat32To7e3(dxbc::Assembler& assembler, Scalar target,
                                                  Scalar source, Scalar temp) {
  EncodeSmallFloat(assembler, k7e3, false, true, target, source, temp);
}

void DxbcShaderTranslator::UnclampedFloat32To7e3(dxbc::Assembler& assembler, Scalar target,
                                                 Scalar source, Scalar temp) {
  assembler.OpMax(target, source, Src::L(0.0f));  // NaN becomes 0.
  // The largest 7e3 number. Anything above would overflow the three bits of the exponent or round
  // up into them.
  assembler.OpMin(target, target, Src::L(31.875f));
  PreClampedFloat32To7e3(assembler, target, target, temp);
}

void DxbcShaderTranslator::PreClampedDepthTo20e4(dxbc::Assembler& assembler, Scalar target,
                                                 Scalar source, Scalar temp,
                                                 bool round_to_nearest_even,
                                                 bool remap_from_0_to_0_5) {
  // With the remapping the source is half the depth: 0.5 has the exponent 126, less 111 is 15, so
  // it is stored as 0xF00000, the same as a whole 1.0.
  EncodeSmallFloat(assembler, k20e4, remap_from_0_to_0_5, round_to_nearest_even, target, source,
                   temp);
}

// `packed` is the first word and the component after it the second. If they are in the target
// itself, they have to be in x and y: z and w are overwritten at once, and the float format reads
// the first word until red is written.
void DxbcShaderTranslator::EmitPsiUnpackColor(uint32_t rt_index, Scalar packed,
                                              uint32_t target_temp, Scalar temp1, Scalar temp2) {
  using enum ColorRenderTargetFormat;
  Assembler& a = code_assembler_;
  const Dest target = Dest::R(target_temp);
  const Src value = Src::R(target_temp);
  const uint32_t first = packed.component, second = packed.component + 1;
  const Src both = Src::R(packed.temp, dxbc::Swizzle::Of(first, first, second, second));

  // What the format lacks.
  a.OpMov(target("zw"), Src::L(0.0f, 0.0f, 0.0f, 1.0f));
  a.OpSwitch(LoadSystemConstant(SystemConstant::br_edram_rt_format_flags).Select(rt_index));

  for (const ColorRenderTargetFormat format : {k_8_8_8_8, k_8_8_8_8_GAMMA}) {
    Case(a, {format});
    // All four fields come from one instruction, so the target may overwrite the packed word.
    a.OpUBfe(target, Src::L(8), Src::L(0, 8, 16, 24), packed);
    a.OpUToF(target, value);
    a.OpMul(target, value, Src::L(1.0f / 255));
    if (format == k_8_8_8_8_GAMMA) {
      // Alpha has no gamma and stays as it is.
      for (uint32_t i = 0; i < 3; ++i) {
        const Scalar component(target_temp, i);
        PWLGammaToLinear(a, component, component, true, temp1, temp2);
      }
    }
    a.OpBreak();
  }

  Case(a, {k_2_10_10_10, k_2_10_10_10_AS_10_10_10_10});
  a.OpUBfe(target, Src::L(10, 10, 10, 2), Src::L(0, 10, 20, 30), packed);
  a.OpUToF(target, value);
  a.OpMul(target, value, Src::L(1.0f / 1023, 1.0f / 1023, 1.0f / 1023, 1.0f / 3));
  a.OpBreak();

  Case(a, {k_2_10_10_10_FLOAT, k_2_10_10_10_FLOAT_AS_16_16_16_16});
  a.OpUBfe(target("w"), Src::L(2), Src::L(30), packed);
  a.OpUToF(target("w"), value);
  a.OpMul(target("w"), value, Src::L(1.0f / 3));
  // Red last: it may take the place of the packed color.
  for (uint32_t i = 3; i--;) {
    // The component also serves as the decoder's exponent. For red that can be the packed word
    // itself, the case in which the decoder extracts the exponent last.
    const Scalar component(target_temp, i);
    Float7e3To32(a, component, packed, 10 * i, component, temp1);
  }
  a.OpBreak();

  Case(a, {k_16_16});
  a.OpIBfe(target("xy"), Src::L(16), Src::L(0, 16), packed);
  a.OpIToF(target("xy"), value);
  // The range is -32 to 32, so 32767 stands for 32. Blue and alpha keep the 0 and 1 from above.
  a.OpMul(target("xy"), value, Src::L(32.0f / 32767));
  a.OpBreak();

  Case(a, {k_16_16_16_16});
  // Red and green are the halves of the first word, blue and alpha those of the second.
  a.OpIBfe(target, Src::L(16), Src::L(0, 16, 0, 16), both);
  a.OpIToF(target, value);
  a.OpMul(target, value, Src::L(32.0f / 32767));
  a.OpBreak();

  Case(a, {k_16_16_FLOAT});
  a.OpUBfe(target("xy"), Src::L(16), Src::L(0, 16), packed);
  a.OpF16ToF32(target("xy"), value);
  a.OpBreak();

  Case(a, {k_16_16_16_16_FLOAT});
  a.OpUBfe(target, Src::L(16), Src::L(0, 16, 0, 16), both);
  a.OpF16ToF32(target, value);
  a.OpBreak();

  // Formats of 32 bits a component need no conversion.
  if (target_temp != packed.temp) {
    a.OpDefault();
    a.OpMov(target("xy"), Src::R(packed.temp, dxbc::Swizzle::Of(first, second, second, second)));
    a.OpBreak();
  }
  a.OpEndSwitch();
}

// The color must already be clamped to what the format can hold, as the conversions here do not do
// it in general.
void DxbcShaderTranslator::EmitPsiPackColor(uint32_t rt_index, uint32_t color_temp, Scalar packed,
                                            Scalar temp1, Scalar temp2) {
  using enum ColorRenderTargetFormat;
  Assembler& a = code_assembler_;
  const auto color = [&](uint32_t component) { return Scalar(color_temp, component); };

  // Adds a component to the packed color as a number of that many bits that stands for 0..1.
  const auto pack_unorm = [&](Scalar value, uint32_t bits, uint32_t offset) {
    // The conversion to an integer truncates, so adding a half rounds to nearest: 0.5 in eight
    // bits is 127.5 + 0.5 = 128. The value may be in temp1, which is read before it is written.
    a.OpMad(temp1, value, Src::L(static_cast<float>((1u << bits) - 1)), Src::L(0.5f));
    // The field at offset 0 replaces the whole word and clears what was there, so it has to be
    // packed before the others.
    if (!offset) {
      a.OpFToU(packed, temp1);
      return;
    }
    a.OpFToU(temp1, temp1);
    a.OpBfi(packed, Src::L(bits), Src::L(offset), temp1, packed);
  };
  // Calls `pack(destination, value)` for each component; two make one word.
  const auto pack_halves = [&](uint32_t count, const auto& pack) {
    for (uint32_t i = 0; i < count; ++i) {
      const Scalar word = i < 2 ? packed : packed.Next();
      if (i % 2 == 0) {
        // The lower half goes first, since it writes the whole word. The sign bits of a negative
        // number fill the upper half until the other component is inserted over them.
        pack(word, color(i));
      } else {
        pack(temp1, color(i));
        a.OpBfi(word, Src::L(16), Src::L(16), temp1, word);
      }
    }
  };
  // To the nearest integer, halves away from zero.
  const auto pack_snorm = [&](Scalar dest, Scalar value) {
    // The half takes the sign of the value because the conversion truncates toward zero: -32
    // becomes -32767.5, then -32767.
    a.OpGe(temp2, value, Src::L(0.0f));
    a.OpMovC(temp2, temp2, Src::L(0.5f), Src::L(-0.5f));
    a.OpMad(temp1, value, Src::L(32767.0f / 32), temp2);
    a.OpFToI(dest, temp1);
  };
  const auto pack_float = [&](Scalar dest, Scalar value) { a.OpF32ToF16(dest, value); };

  // Formats of one word leave the second at 0.
  a.OpMov(packed.Next(), Src::L(0));
  a.OpSwitch(LoadSystemConstant(SystemConstant::br_edram_rt_format_flags).Select(rt_index));

  for (const ColorRenderTargetFormat format : {k_8_8_8_8, k_8_8_8_8_GAMMA}) {
    Case(a, {format});
    for (uint32_t i = 0; i < 4; ++i) {
      if (format == k_8_8_8_8_GAMMA && i < 3) {
        const Scalar raised = packed.Next();  // The format has no second word.
        // The second word is only borrowed for the raised value and is cleared again after the
        // loop. Saturation keeps the sum from passing 1.
        a.OpAdd(raised, color(i), Src::L(xenos::kLinearToGammaMargin), dxbc::Saturate::kYes);
        LinearToPWLGamma(a, temp1, raised, temp1, temp2);
        pack_unorm(temp1, 8, 8 * i);
      } else {
        pack_unorm(color(i), 8, 8 * i);
      }
    }
    if (format == k_8_8_8_8_GAMMA) a.OpMov(packed.Next(), Src::L(0));
    a.OpBreak();
  }

  Case(a, {k_2_10_10_10, k_2_10_10_10_AS_10_10_10_10});
  for (uint32_t i = 0; i < 3; ++i) pack_unorm(color(i), 10, 10 * i);
  pack_unorm(color(3), 2, 30);
  a.OpBreak();

  Case(a, {k_2_10_10_10_FLOAT, k_2_10_10_10_FLOAT_AS_16_16_16_16});
  // Red gives a word with nothing above its ten bits, into which the others are inserted. temp1
  // holds the converted component from here on, so temp2 is the encoder's scratch register.
  PreClampedFloat32To7e3(a, packed, color(0), temp1);
  for (uint32_t i = 1; i < 3; ++i) {
    PreClampedFloat32To7e3(a, temp1, color(i), temp2);
    a.OpBfi(packed, Src::L(10), Src::L(10 * i), temp1, packed);
  }
  pack_unorm(color(3), 2, 30);
  a.OpBreak();

  Case(a, {k_16_16});
  pack_halves(2, pack_snorm);
  a.OpBreak();

  Case(a, {k_16_16_16_16});
  pack_halves(4, pack_snorm);
  a.OpBreak();

  Case(a, {k_16_16_FLOAT});
  pack_halves(2, pack_float);
  a.OpBreak();

  Case(a, {k_16_16_16_16_FLOAT});
  pack_halves(4, pack_float);
  a.OpBreak();

  // Formats of 32 bits a component need no conversion.
  if (packed.temp != color_temp) {
    // Red into the first word, green into the second.
    const uint32_t green = 1u << (2 * (packed.component + 1));
    a.OpDefault();
    a.OpMov(Dest::R(packed.temp, 0b11u << packed.component), Src::R(color_temp, green));
    a.OpBreak();
  }
  a.OpEndSwitch();
}

}  // namespace orvane::graphics
