/*
 * Emits the end of a guest pixel shader. Alpha of color 0 is judged first: its test can end the
 * pixel, and alpha to coverage can drop samples or end it too. What remains goes to the output
 * merger inside the shader when edram_rov_used_ is set, and otherwise to the host's color and
 * depth outputs. The steps share the color temporaries, which the alpha steps must read before the
 * exponent bias is multiplied in. With edram_rov_used_ they also share system_temp_rov_params,
 * with sample bits in its low byte and the flags of written colors above.
 */
#include <orvane/graphics/flags.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <bit>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::OperandType;
using dxbc::Saturate;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

namespace {

// The relations of alpha to the reference that let a pixel pass.
constexpr uint32_t kPassIfLess = 1 << 0;
constexpr uint32_t kPassIfEqual = 1 << 1;
constexpr uint32_t kPassIfGreater = 1 << 2;
constexpr uint32_t kPassAlways = kPassIfLess | kPassIfEqual | kPassIfGreater;
// The three pass flags are read from br_flags as one field that starts here, so they must stay
// adjacent and in the order less, equal, greater.
constexpr auto kAlphaPassOffset =
    static_cast<uint32_t>(std::countr_zero(uint32_t{kAlphaPassIfLess}));

// Against a reference of 0.5, an alpha of 0.4995 counts as equal and 0.4985 does not.
constexpr float kFuzzyAlphaEpsilon = 0.001f;

}  // namespace

void DxbcShaderTranslator::EmitPixelShaderOutputs() {
  dxbc::Assembler& a = code_assembler_;
  if (is_alpha_tested()) {
    if (edram_rov_used_) {
      // Only when the shader has come to write the color.
      const Scalar is_written(PushSystemTemp(), 0);
      a.OpAnd(is_written, Scalar(temps_.system_temp_rov_params, 0), Src::L(0x100));
      a.OpIf(When::kNonZero, is_written);
      PopSystemTemp();
    }
    EmitAlphaTest();
    EmitAlphaToCoverage();
    if (edram_rov_used_) a.OpEndIf();
  }

  if (edram_rov_used_) {
    EmitPsiOutputMerger();
  } else {
    EmitColorTargetWrites();
    EmitDepthOutputWrite();
  }
}

// Tests bit 0 of the mask, so a shader that writes just colors 1 and 3 (0b1010) gets neither an
// alpha test nor a coverage output.
bool DxbcShaderTranslator::is_alpha_tested() const {
  return usage().color_targets_written & 1 && !is_early_depth_stencil_forced();
}

void DxbcShaderTranslator::EndUncoveredPixel(const Src& coverage) {
  // Occlusion queries count every pixel that is not discarded.
  code_assembler_.OpDiscard(When::kZero, coverage);
  // A discard does not leave the shader. The return skips the output merger code that follows;
  // host outputs need no such jump, as the discard drops them.
  if (edram_rov_used_) code_assembler_.OpRetC(When::kZero, coverage);
}

// Starts with the allowed relations as bits in passes and clears those that do not hold; the pixel
// lives if a bit is left. With less or equal (0b011), alpha 0.3 and reference 0.5, less holds,
// equal clears bit 1 and greater clears bit 2, which leaves 0b001. If no relation is allowed,
// passes is zero from the start and the pixel ends.
void DxbcShaderTranslator::EmitAlphaTest() {
  dxbc::Assembler& a = code_assembler_;
  const Scalar alpha(temps_.system_temps_color[0], 3);
  const Src reference = LoadSystemConstant(SystemConstant::br_alpha_test_reference);
  const uint32_t temp = PushSystemTemp();
  const Scalar passes(temp, 0), test(temp, 1), near(temp, 2);
  const bool is_fuzzy = cvars::use_fuzzy_alpha_epsilon();
  const Src epsilon = Src::L(kFuzzyAlphaEpsilon);

  a.OpUBfe(passes, Src::L(3), Src::L(kAlphaPassOffset),
           LoadSystemConstant(SystemConstant::br_flags));
  // With all three bits set the comparisons are skipped, which also lets a NaN alpha through.
  a.OpINe(test, passes, Src::L(kPassAlways));
  a.OpIf(When::kNonZero, test);

  // Not equal is a test of its own: it holds for what is not a number.
  a.OpIEq(test, passes, Src::L(kPassIfLess | kPassIfGreater));
  a.OpIf(When::kNonZero, test);
  if (is_fuzzy) {
    a.OpAdd(near, alpha, -reference);
    // Compares for nearness and then inverts: a comparison with NaN is false, so NaN still passes
    // as not equal.
    a.OpLt(passes, near.Abs(), epsilon);
    a.OpNot(passes, passes);
  } else {
    a.OpNe(passes, alpha, reference);
  }

  a.OpElse();
  // Relies on comparisons giving all ones or zero. All ones leaves passes as it is, zero clears
  // just the bit of this relation. The value in test is lost.
  const auto keep_if_true = [&](uint32_t relation) {
    a.OpOr(test, test, Src::L(~relation));
    a.OpAnd(passes, passes, test);
  };
  // Less and greater reach past the reference by the epsilon: 0.5005 - 0.001 is below 0.5, so
  // 0.5005 still counts as less.
  if (is_fuzzy) a.OpAdd(near, alpha, Src::L(-kFuzzyAlphaEpsilon));
  a.OpLt(test, is_fuzzy ? near : alpha, reference);
  keep_if_true(kPassIfLess);
  if (is_fuzzy) {
    a.OpAdd(near, alpha, -reference);
    a.OpLt(test, near.Abs(), epsilon);
  } else {
    a.OpEq(test, alpha, reference);
  }
  keep_if_true(kPassIfEqual);
  if (is_fuzzy) a.OpAdd(near, alpha, epsilon);
  a.OpLt(test, reference, is_fuzzy ? near : alpha);
  keep_if_true(kPassIfGreater);
  a.OpEndIf();

  EndUncoveredPixel(passes);
  a.OpEndIf();
  PopSystemTemp();
}

void DxbcShaderTranslator::EmitAlphaToCoverage() {
  if (!is_alpha_tested()) return;
  dxbc::Assembler& a = code_assembler_;
  const Dest coverage_output = Dest::Of(OperandType::kOutputCoverageMask);
  const Src alpha_to_mask = LoadSystemConstant(SystemConstant::br_alpha_to_mask);
  const Src sample_count_log2 = LoadSystemConstant(SystemConstant::br_sample_count_log2);

  // The real mask is written inside a run-time condition, so pixels that skip it need a value
  // here, or the output would be undefined.
  if (!edram_rov_used_) a.OpMov(coverage_output, Src::L(0xFFFFFFFF));
  a.OpIf(When::kNonZero, alpha_to_mask);

  // Each of four neighbouring pixels has thresholds of its own.
  const uint32_t temp = PushSystemTemp();
  const Scalar dither(temp, 0), scratch(temp, 1);
  registers_.in_position_used |= 0b0011;
  a.OpFToU(Dest::R(temp, "xy"), Src::V(registers_.in_reg_ps_position));
  a.OpAnd(scratch, scratch, Src::L(1));
  // Makes an index of two bits, x & 1 above y & 1, which then picks a pair of bits from
  // alpha_to_mask. For an odd x and an even y the index is 2, so the offset comes from bits 4 and
  // 5. The insertion takes one bit of x by itself; y is the base and had to be masked before.
  a.OpBfi(dither, Src::L(1), Src::L(1), dither, scratch);
  a.OpIShl(dither, dither, Src::L(1));
  a.OpUBfe(dither, Src::L(2), dither, alpha_to_mask);
  a.OpUToF(dither, dither);

  const Scalar coverage =
      edram_rov_used_ ? Scalar(temps_.system_temp_rov_params, 0) : Scalar(temp, 2);
  const auto test_samples = [&](std::initializer_list<std::pair<uint32_t, float>> samples) {
    // Offsets go from 0 to 3, so they split the distance between two thresholds into quarters.
    // With four samples the step is 0.0625, and offset 3 lowers the threshold 0.25 to 0.0625.
    // Alpha 0 thus covers nothing, and alpha 1 covers every sample tested.
    const float step = 0.25f / static_cast<float>(samples.size());
    for (const auto& [sample, threshold] : samples) {
      // The first in the list need not be sample 0. It is the one that starts the mask, so the
      // mask needs no clearing.
      EmitAlphaToCoverageSample(sample == samples.begin()->first, sample, threshold, dither, step,
                                coverage, scratch);
    }
  };
  // The y component is nonzero for two or four samples, x for four.
  a.OpIf(When::kNonZero, sample_count_log2.y());
  a.OpIf(When::kNonZero, sample_count_log2.x());
  test_samples({{0, 0.75f}, {1, 0.25f}, {2, 0.5f}, {3, 1.0f}});
  a.OpElse();
  // The samples that stand for the guest's two.
  if (edram_rov_used_) {
    test_samples({{0, 0.5f}, {1, 1.0f}});
  } else if (msaa_2x_supported_) {
    // Here the guest's first sample is host sample 1, so the lower threshold goes to bit 1.
    test_samples({{1, 0.5f}, {0, 1.0f}});
  } else {
    test_samples({{0, 0.5f}, {3, 1.0f}});
  }
  a.OpEndIf();
  a.OpElse();
  test_samples({{0, 1.0f}});
  a.OpEndIf();

  if (edram_rov_used_) {
    // The bits above tell which colors are written.
    a.OpAnd(dither, coverage, Src::L(0xFF));
    EndUncoveredPixel(dither);
  } else {
    EndUncoveredPixel(coverage);
    a.OpMov(coverage_output, coverage);
  }
  PopSystemTemp();
  a.OpEndIf();
}

void DxbcShaderTranslator::EmitAlphaToCoverageSample(bool is_first_sample, uint32_t sample,
                                                     float threshold, const Src& dither_offset,
                                                     float dither_step, Scalar coverage,
                                                     Scalar temp) {
  dxbc::Assembler& a = code_assembler_;
  a.OpMad(temp, dither_offset, Src::L(-dither_step), Src::L(threshold));
  a.OpGe(temp, Scalar(temps_.system_temps_color[0], 3), temp);
  if (edram_rov_used_) {
    // A dropped sample must not write its pending depth either.
    a.OpOr(temp, temp, Src::L(~(0x11u << sample)));
    // For sample 1 the mask is ~0x22: a failed test clears bits 1 and 5 and leaves the color flags
    // above alone. A passed test changes nothing, so samples that were uncovered before stay so.
    a.OpAnd(coverage, coverage, temp);
  } else if (is_first_sample) {
    a.OpAnd(coverage, temp, Src::L(1u << sample));
  } else {
    a.OpAnd(temp, temp, Src::L(1u << sample));
    a.OpOr(coverage, coverage, temp);
  }
}

void DxbcShaderTranslator::EmitColorTargetWrites() {
  if (!usage().color_targets_written) return;
  dxbc::Assembler& a = code_assembler_;
  const uint32_t temp = PushSystemTemp();
  for (uint32_t i = 0; i < 4; ++i) {
    if (!(usage().color_targets_written >> i & 1)) continue;
    const uint32_t color = temps_.system_temps_color[i];
    a.OpMul(Dest::R(color), Src::R(color),
            LoadSystemConstant(SystemConstant::br_color_exp_bias).Select(i));
    if (gamma_render_target_as_srgb_) {
      // The flags of the four targets must be adjacent, in the order of the targets.
      BeginIfFlag(kConvertColor0ToGamma << i, {temp, 0});
      // Only red, green and blue are clamped to 0..1 and converted; alpha keeps its biased value,
      // even above 1.
      a.OpAdd(Dest::R(color, "xyz"), Src::R(color), Src::L(xenos::kLinearToGammaMargin),
              Saturate::kYes);
      for (uint32_t j = 0; j < 3; ++j) {
        LinearToPWLGamma(a, {color, j}, {color, j}, {temp, 0}, {temp, 1});
      }
      a.OpEndIf();
    }
    a.OpMov(Dest::O(i), Src::R(color));
  }
  PopSystemTemp();
}

void DxbcShaderTranslator::EmitDepthOutputWrite() {
  dxbc::Assembler& a = code_assembler_;
  const DepthStencilMode mode = pixel_modification().depth_mode();
  const bool writes_depth = usage().writes_depth;
  // With nothing to write or convert, no depth output appears in the shader and the rasterized
  // depth stands.
  if (!writes_depth && !IsFloat24(mode)) return;

  // The host's depth has half the range of the guest's floats.
  const uint32_t temp = writes_depth ? temps_.system_temp_depth_stencil : PushSystemTemp();
  const Scalar depth(temp, 0), scratch(temp, 1);
  const Dest output = Dest::Of(OperandType::kOutputDepth);
  if (IsFloat24(mode) && !writes_depth) {
    registers_.in_position_used |= 0b0100;
    a.OpMul(depth, Src::V(registers_.in_reg_ps_position, "z"), Src::L(2.0f), Saturate::kYes);
  }

  switch (mode) {
    case DepthStencilMode::kFloat24Truncating: {
      // Truncating never raises the rasterized depth, so the output can promise less or equal,
      // which lets the host still reject pixels early. A depth from the guest's program has no
      // such bound.
      const Dest truncated = writes_depth ? output : Dest::Of(OperandType::kOutputDepthLessEqual);
      // The smallest value is 2^-34. From there up, clear what the guest's mantissa lacks: three
      // bits, and one more for each power of two below 2^-14.
      a.OpUGe(scratch, depth, Src::L(0x1p-34f));
      // The comparison was on integers, which order like the floats as long as these are not
      // negative.
      a.OpIf(When::kNonZero, scratch);
      a.OpUBfe(scratch, Src::L(8), Src::L(23), depth);
      // The exponent field of 2^-14 is 113, giving 3 bits to clear; 2^-15 gives 4, and 2^-34, with
      // 93, gives 23, the whole mantissa. For 1.0 the result is -11, hence the signed maximum with
      // 3.
      a.OpIAdd(scratch, Src::L(116), -scratch);
      a.OpIMax(scratch, scratch, Src::L(3));
      a.OpBfi(depth, scratch, Src::L(0), Src::L(0), depth);
      a.OpMul(truncated, depth, Src::L(0.5f));
      a.OpElse();
      a.OpMov(truncated, Src::L(0.0f));
      a.OpEndIf();
      break;
    }
    // Rounding may raise the depth, so this cannot use the output that promises less or equal.
    case DepthStencilMode::kFloat24Rounding:
      PreClampedDepthTo20e4(a, depth, depth, scratch, true, false);
      Depth20e4To32(a, output, depth, 0, depth, scratch, true);
      break;
    default:
      // The format is not part of this mode, so the shader asks a flag when it runs; integer depth
      // keeps its full range.
      BeginIfFlag(kDepthFloat24, scratch);
      a.OpMul(depth, depth, Src::L(0.5f));
      a.OpEndIf();
      a.OpMov(output, depth);
      break;
  }
  // Gives back just what was pushed here; a depth temporary of the prologue is not this method's
  // to pop.
  if (!writes_depth) PopSystemTemp();
}

}  // namespace orvane::graphics
