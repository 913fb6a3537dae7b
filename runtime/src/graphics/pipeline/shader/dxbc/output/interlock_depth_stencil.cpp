/*
 * Emits the shader code that tests depth and stencil for each sample against a framebuffer word
 * with 24 bits of depth above 8 bits of stencil. A covered sample gets its new depth, which is
 * converted and compared; the stencil step then works out the low byte. Both steps clear the
 * sample's bit in a shared coverage register on failure, and the stencil step reads that bit, so
 * depth must come first. Late tests store a changed word at once, while early ones may keep it in
 * a register and mark it in coverage bits 4 to 7.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <array>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Saturate;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

namespace {

// How each side of a primitive tests and changes the stencil: the reference and the masks, then a
// word with the relations that pass and the operations. Bit offsets in that word:
constexpr uint32_t kOnStencilFail = 3;
constexpr uint32_t kOnPass = 6;
constexpr uint32_t kOnDepthFail = 9;

// Zero has no entry: it reaches the default of the switch, which keeps the stored stencil.
enum class StencilOp : uint32_t {
  kZero = 1,
  kReplace = 2,
  kIncrementSaturating = 3,
  kDecrementSaturating = 4,
  kInvert = 5,
  kIncrement = 6,
  kDecrement = 7,
};

}  // namespace

// The result is in the low 24 bits of target. The multiplication does not clamp, so the source
// must already lie from 0 to 1. Ties round to even: 0.5 becomes 8388607.5 and then 0x800000.
void DxbcShaderTranslator::EmitPsiDepthTo24Bit(Scalar target, Scalar source, Scalar temp) {
  dxbc::Assembler& a = code_assembler_;
  BeginIfFlag(kDepthFloat24, temp);
  PreClampedDepthTo20e4(a, target, source, temp, true, false);
  a.OpElse();
  a.OpMul(target, source, Src::L(16777215.0f));
  a.OpRoundNe(target, target);
  a.OpFToU(target, target);
  a.OpEndIf();
}

void DxbcShaderTranslator::EmitPsiDepthStencilTest() {
  dxbc::Assembler& a = code_assembler_;
  const bool is_late = is_psi_depth_test_late();
  const Src flags = LoadSystemConstant(SystemConstant::br_flags);
  const Scalar coverage(temps_.system_temp_rov_params, 0),
      address(temps_.system_temp_rov_params, 1);
  const uint32_t depths = temps_.system_temp_depth_stencil;
  const uint32_t temp = PushSystemTemp(), test = PushSystemTemp();
  const Scalar old_word(test, 0), result(test, 1), relation(test, 2), other_relation(test, 3);

  BeginIfFlag(kRovDepthStencil, {temp, 0});

  // Of the whole pixel: its depth, and how that changes across the screen.
  const Scalar shader_depth(depths, 0);
  // Slopes must survive the writes to word in the loop. Early words fill the depth register, so
  // the slopes go to temp; late words use temp, and the slopes are read from the depth register.
  const uint32_t slopes = is_late ? depths : temp;
  const Scalar slope_x(slopes, 0), slope_y(slopes, 1), center(temp, 2);
  if (usage().writes_depth) {
    EmitPsiDepthTo24Bit(shader_depth, shader_depth, {temp, 0});
  } else {
    registers_.in_position_used |= 0b0100;
    registers_.in_front_face_used = true;
    const Src depth = Src::V(registers_.in_reg_ps_position, "z");
    if (!is_late) {
      a.OpDerivRtxCoarse(slope_x, depth);
      a.OpDerivRtyCoarse(slope_y, depth);
    }
    // The steeper slope is scaled and the constant added: slopes of 0.01 and -0.02 with a scale of
    // 2 and an offset of 0.1 move the depth by 0.14.
    a.OpMax(center, slope_x.Abs(), slope_y.Abs());
    const auto add_offset = [&](SystemConstant constant) {
      const Src offset = LoadSystemConstant(constant);
      a.OpMad(center, center, offset.x(), offset.y());
    };
    a.OpIf(When::kNonZero, Src::V(registers_.in_reg_ps_front_face_sample_index, "x"));
    add_offset(SystemConstant::br_edram_poly_offset_front);
    a.OpElse();
    add_offset(SystemConstant::br_edram_poly_offset_back);
    a.OpEndIf();
    a.OpAdd(center, center, depth);
  }

  ForEachPsiSample([&](uint32_t sample) {
    // This stays outside the coverage check, since later samples count from the address even if
    // this one is skipped.
    if (sample) a.OpIAdd(address, address, Src::L(edram_layout().SampleStep(sample - 1)));
    const Src sample_bit = Src::L(1u << sample);
    const auto fail = [&] { a.OpAnd(coverage, coverage, Src::L(~(1u << sample))); };
    a.OpAnd(Scalar(temp, 3), coverage, sample_bit);
    a.OpIf(When::kNonZero, Scalar(temp, 3));

    // First the new depth, then the new word. Early ones may have to wait for the shader's end.
    const Scalar word = is_late ? Scalar(temp, 3) : Scalar(depths, sample);
    if (usage().writes_depth) {
      a.OpMov(word, shader_depth);
    } else {
      EmitPsiSampleDepth(sample, word, center, slope_x, slope_y);
      // The scratch register is old_word, so the conversion must come before the framebuffer word
      // is loaded there.
      EmitPsiDepthTo24Bit(word, word, old_word);
    }
    LoadEdramWord(old_word, address);

    // The flags have a bit for each relation between the new depth and the old one.
    const Scalar old_depth = result;
    a.OpUShr(old_depth, old_word, Src::L(8));
    // Both depths have 24 bits, so the signed difference cannot overflow: 5 against 9 gives -4,
    // which is less.
    a.OpIAdd(relation, word, -old_depth);
    a.OpILt(other_relation, relation, Src::L(0));
    a.OpMovC(other_relation, other_relation, Src::L(kRovDepthPassIfLess),
             Src::L(kRovDepthPassIfGreater));
    a.OpMovC(relation, relation, other_relation, Src::L(kRovDepthPassIfEqual));
    a.OpAnd(relation, relation, flags);
    a.OpIf(When::kNonZero, relation);
    a.OpAnd(relation, flags, Src::L(kRovDepthWrite));
    a.OpMovC(word, relation, word, old_depth);
    a.OpElse();
    fail();
    a.OpEndIf();
    a.OpBfi(word, Src::L(24), Src::L(8), word, old_word);

    BeginIfFlag(kRovStencilTest, result);
    EmitPsiStencilTest(sample, word, test);
    a.OpEndIf();

    // Where the test fails, only the stencil changes.
    a.OpAnd(result, coverage, sample_bit);
    a.OpIf(When::kZero, result);
    a.OpBfi(word, Src::L(8), Src::L(0), word, old_word);
    a.OpEndIf();

    const Scalar is_changed = old_word;
    // This overwrites old_word, so whatever needs the old depth or stencil must come before it.
    a.OpINe(is_changed, word, old_word);
    if (is_late) {
      a.OpIf(When::kNonZero, is_changed);
      StoreEdramWord(address, word);
      a.OpEndIf();
    } else if (usage().kills_pixels) {
      // The pixel may still be killed, so the word waits in its register and bit 4 + sample marks
      // it as changed.
      a.OpBfi(coverage, Src::L(1), Src::L(4 + sample), is_changed, coverage);
    } else {
      a.OpIf(When::kNonZero, is_changed);
      BeginIfFlag(kRovDepthStencilEarlyWrite, is_changed);
      StoreEdramWord(address, word);
      a.OpElse();
      a.OpOr(coverage, coverage, Src::L(16u << sample));
      a.OpEndIf();
      a.OpEndIf();
    }
    a.OpEndIf();
    // Back to the first.
    if (sample == 3) a.OpIAdd(address, address, Src::L(edram_layout().SampleStep(sample)));
  });

  if (!is_late) {
    // Pixels with nothing left to do may leave, but only all four of a quad together: the shader's
    // derivatives need them.
    const Scalar is_needed(temp, 0), difference(temp, 1);
    a.OpAnd(is_needed, coverage, Src::L(0xFF));
    a.OpMovC(is_needed, is_needed, Src::L(1.0f), Src::L(0.0f));
    // Each row merges its two pixels, then the rows merge. If only the lower right pixel is
    // needed, its row becomes 1 and 1, and the vertical difference then reaches the upper row. A
    // coarse difference here could come from the other row.
    a.OpDerivRtxFine(difference, is_needed);
    a.OpMovC(is_needed, difference, Src::L(1.0f), is_needed);
    a.OpDerivRtyCoarse(difference, is_needed);
    a.OpMovC(is_needed, difference, Src::L(1.0f), is_needed);
    EndUncoveredPixel(is_needed);
  }
  a.OpEndIf();
  PopSystemTemp(2);
}

// Evaluates the depth plane at a sample: slopes of 0.08 and 0.04 around 0.5 give 0.5 - 0.01 -
// 0.015 = 0.475 for the first of several. The result is clamped to 0 to 1, as the conversion to 24
// bits needs.
void DxbcShaderTranslator::EmitPsiSampleDepth(uint32_t sample, Scalar target, Scalar center,
                                              Scalar slope_x, Scalar slope_y) {
  dxbc::Assembler& a = code_assembler_;
  const Src sample_count_log2 = LoadSystemConstant(SystemConstant::br_sample_count_log2);
  // The samples of the host, in pixels from the center.
  const auto move_to = [&](uint32_t host_sample, Saturate saturate = Saturate::kYes) {
    constexpr std::array<std::array<float, 2>, 4> kPositions = {
        {{-0.125f, -0.375f}, {0.375f, -0.125f}, {-0.375f, 0.125f}, {0.125f, 0.375f}}};
    const auto [x, y] = kPositions[host_sample];
    a.OpMad(target, slope_x, Src::L(x), center);
    a.OpMad(target, slope_y, Src::L(y), target, saturate);
  };
  switch (sample) {
    case 0:
      // The only one is in the center.
      move_to(0, Saturate::kNo);
      a.OpMovC(target, sample_count_log2.y(), target, center, Saturate::kYes);
      break;
    case 1:
      // Sample 1 of four is the lower left one, which is number 2 on the host; sample 1 of two is
      // the host's 3.
      a.OpIf(When::kNonZero, sample_count_log2.x());
      move_to(2);
      a.OpElse();
      move_to(3);
      a.OpEndIf();
      break;
    case 2:
      move_to(1);
      break;
    default:
      move_to(3);
      break;
  }
}

// Expects the old word in x of temp, and in word the new depth above the old stencil; y and z of
// temp are overwritten. The sample's coverage bit must still hold the result of the depth test,
// and is cleared if the stencil fails.
void DxbcShaderTranslator::EmitPsiStencilTest(uint32_t sample, Scalar word, uint32_t temp) {
  dxbc::Assembler& a = code_assembler_;
  const Scalar coverage(temps_.system_temp_rov_params, 0);
  const Scalar old_word(temp, 0), result(temp, 1), other(temp, 2);
  registers_.in_front_face_used = true;
  const Src is_front = Src::V(registers_.in_reg_ps_front_face_sample_index, "x");
  const Src front = LoadSystemConstant(SystemConstant::br_edram_stencil, 0);
  const Src back = LoadSystemConstant(SystemConstant::br_edram_stencil, 1);

  // The reference against the stored value, as the bit of their relation.
  const auto load_compared = [&](const Src& side) {
    a.OpAnd(result, side.x(), side.y());
    a.OpAnd(other, old_word, side.y());
  };
  a.OpIf(When::kNonZero, is_front);
  load_compared(front);
  a.OpElse();
  load_compared(back);
  a.OpEndIf();
  // A reference below the stored value gives 1, an equal one 2 and a greater one 4, matching the
  // low three bits of the operations. The read mask must stay within eight bits, or the depth
  // would be compared too.
  a.OpIAdd(result, result, -other);
  a.OpILt(other, result, Src::L(0));
  a.OpMovC(other, other, Src::L(1), Src::L(4));
  a.OpMovC(result, result, other, Src::L(2));

  // The operation depends on both tests.
  const Scalar operations = other;
  a.OpMovC(operations, is_front, front.w(), back.w());
  a.OpAnd(result, result, operations);
  a.OpIf(When::kNonZero, result);
  a.OpAnd(result, coverage, Src::L(1u << sample));
  a.OpMovC(result, result, Src::L(kOnPass), Src::L(kOnDepthFail));
  a.OpUBfe(result, Src::L(3), result, operations);
  a.OpElse();
  a.OpUBfe(result, Src::L(3), Src::L(kOnStencilFail), operations);
  a.OpAnd(coverage, coverage, Src::L(~(1u << sample)));
  a.OpEndIf();

  // What is above the eight bits falls to the write mask.
  const auto begin_case = [&](StencilOp operation) { a.OpCase(Src::L(operation)); };
  a.OpSwitch(result);
  begin_case(StencilOp::kZero);
  a.OpMov(result, Src::L(0));
  a.OpBreak();
  begin_case(StencilOp::kReplace);
  a.OpMovC(result, is_front, front.x(), back.x());
  a.OpBreak();
  begin_case(StencilOp::kIncrementSaturating);
  // The limit needs the stencil alone: 0x107 must become 8, but with its depth bit left in, the
  // minimum would give 0xFF.
  a.OpAnd(result, old_word, Src::L(0xFF));
  a.OpIAdd(result, result, Src::L(1));
  a.OpIMin(result, result, Src::L(0xFF));
  a.OpBreak();
  begin_case(StencilOp::kDecrementSaturating);
  a.OpAnd(result, old_word, Src::L(0xFF));
  a.OpIAdd(result, result, Src::L(-1));
  a.OpIMax(result, result, Src::L(0));
  a.OpBreak();
  begin_case(StencilOp::kInvert);
  a.OpNot(result, old_word);
  a.OpBreak();
  begin_case(StencilOp::kIncrement);
  a.OpIAdd(result, old_word, Src::L(1));
  a.OpBreak();
  begin_case(StencilOp::kDecrement);
  a.OpIAdd(result, old_word, Src::L(-1));
  a.OpBreak();
  a.OpDefault();
  a.OpMov(result, old_word);
  a.OpBreak();
  a.OpEndSwitch();

  const Scalar write_mask = other;
  a.OpMovC(write_mask, is_front, front.z(), back.z());
  a.OpAnd(result, result, write_mask);
  a.OpNot(write_mask, write_mask);
  // Inverting 0x3C under a mask of 0xF0 keeps 0x0C and takes 0xC0, which gives 0xCC. The new depth
  // in word survives as long as the mask stays within eight bits.
  a.OpAnd(word, word, write_mask);
  a.OpOr(word, word, result);
}

}  // namespace orvane::graphics
