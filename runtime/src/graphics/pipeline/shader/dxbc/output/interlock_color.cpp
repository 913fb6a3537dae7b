/*
 * Emits the end of a pixel shader that does its own depth and color output on EDRAM.
 * EmitPsiOutputMerger settles depth first and then writes the color targets in order, each through
 * the same steps: prepare the color, find the address, and for every covered sample merge with the
 * old color and store. The steps share a PsiColorTarget, whose `test` register each of them
 * overwrites. They rely on the coverage and offsets that EmitPsiEdramAddressAndCoverage left in
 * system_temp_rov_params.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/registers/value_conversions.h>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::Swizzle;
using dxbc::When;

namespace {

// How a target blends: 16 bits for color, 16 for alpha, each with the factor of the source, the
// operation and the factor of the destination.
constexpr uint32_t kFactorBits = 5;
// Within each 16 bits the source factor takes bits 0 to 4, the operation bits 5 to 7 and the
// destination factor bits 8 to 12. Adding source and destination, both times one, is 0x0101.
constexpr uint32_t kDestinationFactorOffset = 8;
constexpr uint32_t kIsMinMax = 1 << 6;
constexpr uint32_t kIsMax = 1 << 5;  // With the above.
// The same bit as kIsMax, so it means this only after kIsMinMax has been found clear.
constexpr uint32_t kNegateDestination = 1 << 5;
constexpr uint32_t kNegateSource = 1 << 7;
// Source times one plus destination times zero.
constexpr uint32_t kBlendingOff = 0x00010001;

// Each of these is followed by its difference from one.
enum BlendFactor : uint32_t {
  // Zero, code 0, has no name here: the switches reach it through their default, along with codes
  // that they do not list.
  kFactorOne = 1,
  kFactorSourceColor = 4,
  kFactorSourceAlpha = 6,
  kFactorDestinationColor = 8,
  kFactorDestinationAlpha = 10,
  kFactorConstantColor = 12,
  kFactorConstantAlpha = 14,
  // Has no complement. For alpha this factor is simply one.
  kFactorSourceAlphaSaturate = 16,
};

}  // namespace

// Besides the samples in bits 0 to 3, the coverage by now carries flags: bits 4 to 7 for depth
// that an early test left to write, and bits 8 to 11 for the targets that the shader has written.
void DxbcShaderTranslator::EmitPsiOutputMerger() {
  dxbc::Assembler& a = code_assembler_;
  const Scalar coverage(temps_.system_temp_rov_params, 0),
      address(temps_.system_temp_rov_params, 1);
  const Scalar test(PushSystemTemp(), 0);

  if (is_psi_depth_test_late()) {
    EmitPsiDepthStencilTest();
  } else {
    // What the early test left to write, if the pixel lived.
    ForEachPsiSample([&](uint32_t sample) {
      // Each step starts from the sample before, so it stands outside the test of coverage: a
      // sample that is skipped must still move the address on.
      if (sample) a.OpIAdd(address, address, Src::L(edram_layout().SampleStep(sample - 1)));
      a.OpAnd(test, coverage, Src::L(16u << sample));
      a.OpIf(When::kNonZero, test);
      StoreEdramWord(address, Scalar(temps_.system_temp_depth_stencil, sample));
      a.OpEndIf();
    });
  }

  // Taken after the depth test, which may have removed samples, and without the flags above bit 3,
  // which say nothing about samples being left.
  a.OpAnd(test, coverage, Src::L(0b1111));
  EndUncoveredPixel(test);
  PopSystemTemp();
  for (uint32_t i = 0; i < 4; ++i) {
    if (usage().color_targets_written >> i & 1) EmitPsiColorTargetWrite(i);
  }
}

// What the steps of writing one target share.
struct DxbcShaderTranslator::PsiColorTarget {
  uint32_t index;
  Src format;
  Src blending;
  Src keep_mask;   // The bits of both words that stay as they are, twice.
  uint32_t color;  // As the shader has made it.
  Scalar packed;   // As it is stored: two words, the second for formats of 64 bits.
  Scalar address;  // Of the current sample.
  // The word after `address`. It is set only for formats of 64 bits, and anew for each sample.
  Scalar second_address;
  Scalar test;  // Of the next conditional.
};

void DxbcShaderTranslator::EmitPsiColorTargetWrite(uint32_t rt_index) {
  dxbc::Assembler& a = code_assembler_;
  const Scalar coverage(temps_.system_temp_rov_params, 0);
  const uint32_t packed = PushSystemTemp(), scalars = PushSystemTemp();
  const PsiColorTarget target = {
      .index = rt_index,
      .format = LoadSystemConstant(SystemConstant::br_edram_rt_format_flags).Select(rt_index),
      .blending =
          LoadSystemConstant(SystemConstant::br_edram_rt_blend_factors_ops).Select(rt_index),
      .keep_mask = LoadSystemConstant(SystemConstant::br_edram_rt_keep_mask, rt_index / 2)(
          rt_index % 2 ? Swizzle("zwzw") : Swizzle("xyxy")),
      .color = temps_.system_temps_color[rt_index],
      .packed = {packed, 0},
      .address = {scalars, 0},
      .second_address = {scalars, 1},
      .test = {scalars, 2}};

  // Only when the shader has come to write the color, and something of it counts.
  a.OpAnd(target.test, target.keep_mask.x(), target.keep_mask.y());
  // The inverse is zero only if all bits of both words are kept. The coverage is then replaced
  // with zero, so the flag tested next is clear and the target is skipped.
  a.OpNot(target.test, target.test);
  a.OpMovC(target.test, target.test, coverage, Src::L(0));
  // The flag of the target: 0x400 for target 2.
  a.OpAnd(target.test, target.test, Src::L(0x100u << rt_index));
  a.OpIf(When::kNonZero, target.test);
  PreparePsiColor(target);
  AddressPsiColor(target);
  ForEachPsiSample([&](uint32_t sample) {
    // Moves on whether or not the last sample was covered, since each address is built from the
    // one before.
    if (sample) AddressNextPsiColor(target, sample - 1);
    a.OpAnd(target.test, coverage, Src::L(1u << sample));
    a.OpIf(When::kNonZero, target.test);
    MergePsiColor(target);
    StorePsiColor(target);
    a.OpEndIf();
  });
  a.OpEndIf();
  PopSystemTemp(2);
}

// Brings the color into the range that the target holds. Without blending all samples get the same,
// so that it can be packed here.
void DxbcShaderTranslator::PreparePsiColor(const PsiColorTarget& target) {
  dxbc::Assembler& a = code_assembler_;
  const uint32_t color = target.color;
  const Src limits = LoadSystemConstant(SystemConstant::br_edram_rt_clamp, target.index);
  // Changes the color register itself, so this must run once for a target and not for each sample.
  a.OpMul(Dest::R(color), Src::R(color),
          LoadSystemConstant(SystemConstant::br_color_exp_bias).Select(target.index));

  a.OpIEq(target.test, target.blending, Src::L(kBlendingOff));
  a.OpIf(When::kNonZero, target.test);
  // The lower limits are in x for color and y for alpha, the upper ones in z and w. As max returns
  // the operand that is a number, NaN turns into the lower limit.
  a.OpMax(Dest::R(color), Src::R(color), limits("xxxy"));
  a.OpMin(Dest::R(color), Src::R(color), limits("zzzw"));
  const uint32_t scratch = PushSystemTemp();
  // The packed words stay in place for all samples. With blending on, MergePsiColor packs each
  // sample itself.
  EmitPsiPackColor(target.index, color, target.packed, {scratch, 0}, {scratch, 1});
  PopSystemTemp();

  a.OpElse();
  // Blending wants fixed-point sources in range beforehand, while floating-point ones keep their
  // full value until the result is clamped. Color and alpha are tested apart because small floats
  // have fixed-point alpha.
  const auto clamp_fixed_point = [&](uint32_t flag, const Dest& dest, const Src& low,
                                     const Src& high) {
    a.OpAnd(target.test, target.format, Src::L(flag));
    a.OpIf(When::kNonZero, target.test);
    a.OpMax(dest, Src::R(color), low);
    a.OpMin(dest, Src::R(color), high);
    a.OpEndIf();
  };
  clamp_fixed_point(kEdramRTFormatFlagColorFixed, Dest::R(color, "xyz"), limits.x(), limits.z());
  clamp_fixed_point(kEdramRTFormatFlagAlphaFixed, Dest::R(color, "w"), limits.y(), limits.w());
  a.OpEndIf();
}

// Leaves the conditional open: the caller has to emit its end, and may add an else.
void DxbcShaderTranslator::BeginIf64BitPsiColor(const PsiColorTarget& target) {
  code_assembler_.OpAnd(target.test, target.format, Src::L(kEdramRTFormatFlag64bpp));
  code_assembler_.OpIf(When::kNonZero, target.test);
}

void DxbcShaderTranslator::AddressPsiColor(const PsiColorTarget& target) {
  dxbc::Assembler& a = code_assembler_;
  const Scalar offset_32bpp(temps_.system_temp_rov_params, 2),
      offset_64bpp(temps_.system_temp_rov_params, 3);
  a.OpAnd(target.test, target.format, Src::L(kEdramRTFormatFlag64bpp));
  // Both offsets were worked out before the format was known, and the format in the constants
  // picks one at run time.
  a.OpMovC(target.address, target.test, offset_64bpp, offset_32bpp);
  a.OpIAdd(target.address, target.address,
           LoadSystemConstant(SystemConstant::br_edram_rt_base_dwords_scaled).Select(target.index));
  // The base can push the address past the end of EDRAM, so the remainder wraps it around.
  a.OpUDiv(Dest::Null(), target.address, target.address, Src::L(edram_layout().size()));
}

void DxbcShaderTranslator::AddressNextPsiColor(const PsiColorTarget& target, uint32_t sample) {
  dxbc::Assembler& a = code_assembler_;
  const EdramLayout edram = edram_layout();
  // `sample` is the one being left. Only the step from 1 to 2 depends on the size of a color; the
  // other two are the same at 32 and 64 bits.
  if (sample != 1) {
    a.OpIAdd(target.address, target.address, Src::L(edram.SampleStep(sample)));
    return;
  }
  // To the next column, which is as wide as a color.
  const Scalar step(PushSystemTemp(), 0);
  a.OpAnd(target.test, target.format, Src::L(kEdramRTFormatFlag64bpp));
  a.OpMovC(step, target.test, Src::L(edram.SampleStep(sample, 2)),
           Src::L(edram.SampleStep(sample)));
  a.OpIAdd(target.address, target.address, step);
  PopSystemTemp();
}

// Puts together what the sample gets. Its old color is read only when something of it is needed.
void DxbcShaderTranslator::MergePsiColor(const PsiColorTarget& target) {
  dxbc::Assembler& a = code_assembler_;
  a.OpOr(target.test, target.keep_mask.x(), target.keep_mask.y());
  // Folds two conditions into one comparison. If any bit is kept, `test` becomes 0, which differs
  // from kBlendingOff; otherwise it is the blending itself. So the branch is taken when bits are
  // kept or blending is on.
  a.OpMovC(target.test, target.test, Src::L(0), target.blending);
  a.OpINe(target.test, target.test, Src::L(kBlendingOff));
  a.OpIf(When::kNonZero, target.test);
  const uint32_t old_words = PushSystemTemp();
  const Scalar old_packed(old_words, 0);
  LoadEdramWord(old_packed, target.address);
  BeginIf64BitPsiColor(target);
  a.OpIAdd(target.second_address, target.address, Src::L(1));
  LoadEdramWord(old_packed.Next(), target.second_address);
  a.OpElse();
  // The masking below works on both words whatever the format, so the second one needs a defined
  // value.
  a.OpMov(old_packed.Next(), Src::L(0));
  a.OpEndIf();

  // With blending off, target.packed still holds what PreparePsiColor packed, and only the masking
  // remains to be done.
  a.OpINe(target.test, target.blending, Src::L(kBlendingOff));
  a.OpIf(When::kNonZero, target.test);
  const uint32_t blended = PushSystemTemp(), scratch = PushSystemTemp();
  EmitPsiUnpackColor(target.index, old_packed, blended, {scratch, 0}, {scratch, 1});
  // Color goes first: its factors may read the old alpha of the destination, which the alpha pass
  // overwrites.
  EmitPsiBlend(target.index, Channels::kColor, blended, target.test);
  EmitPsiBlend(target.index, Channels::kAlpha, blended, target.test);
  EmitPsiPackColor(target.index, blended, target.packed, {scratch, 0}, {scratch, 1});
  PopSystemTemp(2);
  a.OpEndIf();

  const uint32_t write_mask = PushSystemTemp();
  const Dest packed = Dest::R(target.packed.temp, "xy");
  a.OpNot(Dest::R(write_mask, "xy"), target.keep_mask);
  // Clearing the kept bits first also removes what the previous sample had put there, so the
  // packed words can be used again. With a keep mask of 0xFF000000 the low 24 bits are new and the
  // top 8 come from this sample's old word.
  a.OpAnd(packed, Src::R(target.packed.temp), Src::R(write_mask));
  a.OpAnd(Dest::R(old_words, "xy"), Src::R(old_words), target.keep_mask);
  a.OpOr(packed, Src::R(target.packed.temp), Src::R(old_words));
  PopSystemTemp(2);
  a.OpEndIf();
}

void DxbcShaderTranslator::StorePsiColor(const PsiColorTarget& target) {
  dxbc::Assembler& a = code_assembler_;
  StoreEdramWord(target.address, target.packed);
  BeginIf64BitPsiColor(target);
  // Worked out again, because MergePsiColor sets it only when it reads the old color.
  a.OpIAdd(target.second_address, target.address, Src::L(1));
  StoreEdramWord(target.second_address, target.packed.Next());
  a.OpEndIf();
}

void DxbcShaderTranslator::EmitPsiBlend(uint32_t rt_index, Channels channels, uint32_t destination,
                                        Scalar test) {
  dxbc::Assembler& a = code_assembler_;
  const bool is_alpha = channels == Channels::kAlpha;
  const uint32_t mask = is_alpha ? 0b1000 : 0b0111;
  const uint32_t first_bit = is_alpha ? 16 : 0;
  const Src format = LoadSystemConstant(SystemConstant::br_edram_rt_format_flags).Select(rt_index);
  const Src blending =
      LoadSystemConstant(SystemConstant::br_edram_rt_blend_factors_ops).Select(rt_index);
  const Src limits = LoadSystemConstant(SystemConstant::br_edram_rt_clamp, rt_index);
  const uint32_t source = temps_.system_temps_color[rt_index];

  // Moves the bit to the half of the word for color or alpha. The conditional stays open for the
  // caller to close.
  const auto if_blending = [&](When when, uint32_t bit) {
    a.OpAnd(test, blending, Src::L(bit << first_bit));
    a.OpIf(when, test);
  };
  const auto clamp = [&](uint32_t temp) {
    a.OpMax(Dest::R(temp, mask), Src::R(temp), limits.Select(is_alpha ? 1 : 0));
    a.OpMin(Dest::R(temp, mask), Src::R(temp), limits.Select(is_alpha ? 3 : 2));
  };
  // Multiplies by the factor of the number in `test`. Fixed-point numbers stay in their range at
  // every step.
  const auto multiply = [&](uint32_t result, uint32_t value, uint32_t factor) {
    // `test` has to hold the number of the factor on entry. After the switch it is reused for the
    // fixed-point flag, which both conditionals below read, so nothing in between may change it.
    a.OpSwitch(test);
    if (is_alpha) {
      EmitPsiAlphaBlendFactorCases(source, destination, {factor, 3});
    } else {
      EmitPsiColorBlendFactorCases(source, destination, factor);
    }
    a.OpEndSwitch();
    a.OpAnd(test, format,
            Src::L(is_alpha ? kEdramRTFormatFlagAlphaFixed : kEdramRTFormatFlagColorFixed));
    a.OpIf(When::kNonZero, test);
    clamp(factor);
    a.OpEndIf();
    // Comes after the factor is complete, so `result` may be the same register as `value` or
    // `factor`.
    a.OpMul(Dest::R(result, mask), Src::R(value), Src::R(factor));
    a.OpIf(When::kNonZero, test);
    clamp(result);
    a.OpEndIf();
  };

  if_blending(When::kZero, kIsMinMax);
  const uint32_t sum = PushSystemTemp();
  a.OpUBfe(test, Src::L(kFactorBits), Src::L(first_bit), blending);
  a.OpIf(When::kNonZero, test);
  // The sum's own register holds the factor until the product replaces it.
  multiply(sum, source, sum);
  a.OpAnd(test, blending, Src::L(kNegateSource << first_bit));
  a.OpMovC(Dest::R(sum, mask), test, -Src::R(sum), Src::R(sum));
  a.OpElse();
  // A factor of zero skips the multiplication, so an infinite source gives 0 and not NaN.
  a.OpMov(Dest::R(sum, mask), Src::L(0.0f));
  a.OpEndIf();

  a.OpUBfe(test, Src::L(kFactorBits), Src::L(first_bit + kDestinationFactorOffset), blending);
  a.OpIf(When::kNonZero, test);
  // Needs a register of its own, because the sum now holds the source's share.
  const uint32_t factor = PushSystemTemp();
  multiply(destination, destination, factor);
  PopSystemTemp();
  a.OpAnd(test, blending, Src::L(kNegateDestination << first_bit));
  a.OpMovC(test, test, Src::L(-1.0f), Src::L(1.0f));
  // Scales by 1 or -1 and adds the source's share. With a source of 0.75, a destination of 0.5 and
  // both factors one, this is 1.25, or 0.25 if the destination is negated.
  a.OpMad(Dest::R(destination, mask), Src::R(destination), test, Src::R(sum));
  a.OpElse();
  a.OpMov(Dest::R(destination, mask), Src::R(sum));
  a.OpEndIf();
  PopSystemTemp();
  // Applies to every format, so floating-point results are brought into range here as well.
  clamp(destination);

  a.OpElse();
  // Minimum and maximum take the bare values; the factors are not looked at.
  if_blending(When::kNonZero, kIsMax);
  a.OpMax(Dest::R(destination, mask), Src::R(source), Src::R(destination));
  a.OpElse();
  a.OpMin(Dest::R(destination, mask), Src::R(source), Src::R(destination));
  a.OpEndIf();
  if (!is_alpha) {
    // Small floats, which have fixed-point alpha: a source beyond what they hold would come out as
    // another color.
    a.OpAnd(test, format, Src::L(kEdramRTFormatFlagColorFixed | kEdramRTFormatFlagAlphaFixed));
    // Equal only if alpha is fixed-point and color is not. Where color is fixed-point too,
    // PreparePsiColor has already clamped the source.
    a.OpIEq(test, test, Src::L(kEdramRTFormatFlagAlphaFixed));
    a.OpIf(When::kNonZero, test);
    clamp(destination);
    a.OpEndIf();
  }
  a.OpEndIf();
}

// Emits only the cases: the caller opens the switch on the factor's number and closes it. Writes
// x, y and z and leaves w alone.
void DxbcShaderTranslator::EmitPsiColorBlendFactorCases(uint32_t source_temp,
                                                        uint32_t destination_temp,
                                                        uint32_t factor_temp) {
  dxbc::Assembler& a = code_assembler_;
  const Dest factor = Dest::R(factor_temp, "xyz");
  const Src constant = LoadSystemConstant(SystemConstant::br_edram_blend_constant);
  const auto value_and_complement = [&](BlendFactor code, const Src& value) {
    a.OpCase(Src::L(code));
    // No move is needed where the value already is in the register of the factor.
    if (value != Src::R(factor_temp)) a.OpMov(factor, value);
    a.OpBreak();
    a.OpCase(Src::L(code + 1));
    a.OpAdd(factor, Src::L(1.0f), -value);
    a.OpBreak();
  };
  a.OpCase(Src::L(kFactorOne));
  a.OpMov(factor, Src::L(1.0f));
  a.OpBreak();
  value_and_complement(kFactorSourceColor, Src::R(source_temp));
  value_and_complement(kFactorSourceAlpha, Src::R(source_temp, "w"));
  value_and_complement(kFactorDestinationColor, Src::R(destination_temp));
  value_and_complement(kFactorDestinationAlpha, Src::R(destination_temp, "w"));
  value_and_complement(kFactorConstantColor, constant);
  value_and_complement(kFactorConstantAlpha, constant.w());
  a.OpCase(Src::L(kFactorSourceAlphaSaturate));
  // x serves as scratch for the destination's part before all three components are written. A
  // source alpha of 0.75 and a destination alpha of 0.5 give 0.5.
  a.OpAdd(factor("x"), Src::L(1.0f), -Src::R(destination_temp, "w"));
  a.OpMin(factor, Src::R(source_temp, "w"), Src::R(factor_temp, "x"));
  a.OpBreak();
  a.OpDefault();
  a.OpMov(factor, Src::L(0.0f));
  a.OpBreak();
}

// Like the color cases, these belong inside a switch that the caller opens and closes.
void DxbcShaderTranslator::EmitPsiAlphaBlendFactorCases(uint32_t source_temp,
                                                        uint32_t destination_temp, Scalar factor) {
  dxbc::Assembler& a = code_assembler_;
  // Color and alpha mean the same here.
  const auto value_and_complement = [&](BlendFactor color, BlendFactor alpha, const Src& value) {
    // Two labels share one body: codes 4 and 6 both give the source alpha, and 5 and 7 both give
    // one minus it.
    a.OpCase(Src::L(color));
    a.OpCase(Src::L(alpha));
    if (value != factor) a.OpMov(factor, value);
    a.OpBreak();
    a.OpCase(Src::L(color + 1));
    a.OpCase(Src::L(alpha + 1));
    a.OpAdd(factor, Src::L(1.0f), -value);
    a.OpBreak();
  };
  a.OpCase(Src::L(kFactorOne));
  a.OpCase(Src::L(kFactorSourceAlphaSaturate));
  a.OpMov(factor, Src::L(1.0f));
  a.OpBreak();
  value_and_complement(kFactorSourceColor, kFactorSourceAlpha, Scalar(source_temp, 3));
  value_and_complement(kFactorDestinationColor, kFactorDestinationAlpha,
                       Scalar(destination_temp, 3));
  value_and_complement(kFactorConstantColor, kFactorConstantAlpha,
                       LoadSystemConstant(SystemConstant::br_edram_blend_constant).w());
  a.OpDefault();
  a.OpMov(factor, Src::L(0.0f));
  a.OpBreak();
}

}  // namespace orvane::graphics
