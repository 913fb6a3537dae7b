/*
 * Emits the code that finds where the samples of a pixel lie in EDRAM and which of them are
 * covered. The results stay in one register for the depth and color steps: coverage in x, the
 * depth address in y and, if colors are written, their offsets for 32 and 64 bits a sample in z
 * and w. Small helpers repeat code for each sample and move single words.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::OperandType;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

void DxbcShaderTranslator::EmitPsiEdramAddressAndCoverage() {
  dxbc::Assembler& a = code_assembler_;
  const EdramLayout edram = edram_layout();
  const uint32_t half_tile = edram.tile_width() / 2;
  const auto right_half_swap = Src::L(-static_cast<int32_t>(half_tile));
  const auto left_half_swap = Src::L(static_cast<int32_t>(half_tile));
  const uint32_t params = temps_.system_temp_rov_params;
  const Scalar x(params, 0), y(params, 1), z(params, 2), w(params, 3);
  const Src pitch = LoadSystemConstant(SystemConstant::br_edram_32bpp_tile_pitch_dwords_scaled);

  // The first sample.
  registers_.in_position_used |= 0b0011;
  a.OpFToU(Dest::R(params, "xy"), Src::V(registers_.in_reg_ps_position));
  a.OpIShl(Dest::R(params, "xy"), Src::R(params),
           LoadSystemConstant(SystemConstant::br_sample_count_log2));

  if (usage().color_targets_written) {
    // Half a tile at 32 bits a sample is a whole one at 64 bits.
    a.OpUDiv(Dest::R(params, "zw"), Dest::R(params, "xy"), Src::R(params, "xyxy"),
             Src::L(half_tile, edram.tile_height(), half_tile, edram.tile_height()));
    a.OpUMul(Dest::Null(), y, y, Src::L(edram.tile_width()));
    a.OpUMul(Dest::Null(), w, w, pitch);
    const Scalar row(PushSystemTemp(), 0);
    // Two half tiles make a tile at 32 bits. If half a tile were 40 samples, x = 50 would split
    // into half tile 1 and column 10. That is column 50 of tile 0 at 32 bits, words 20 and 21 of a
    // row in tile 1 at 64 bits, and column 10 of tile 0 for depth.
    a.OpUShr(row, z, Src::L(1));
    a.OpUMad(row, row, Src::L(edram.tile_size()), y);
    a.OpIAdd(row, w, row);
    a.OpUMad(y, z, Src::L(edram.tile_size()), y);
    a.OpUMad(w, w, Src::L(2), y);
    a.OpUMad(w, x, Src::L(2), w);  // At 64 bits.
    a.OpAnd(y, z, Src::L(1));
    a.OpUMad(z, y, Src::L(half_tile), x);
    a.OpIAdd(z, row, z);  // At 32 bits.
    PopSystemTemp();
    // Tiles of depth have their halves swapped.
    a.OpMovC(y, y, right_half_swap, left_half_swap);
    a.OpIAdd(y, z, y);
  } else {
    // Only the depth address is needed here, so z and w are mere scratch and hold no color offsets
    // afterwards.
    a.OpUDiv(
        Dest::R(params, "zw"), Dest::R(params, "xy"), Src::R(params, "xyxy"),
        Src::L(edram.tile_width(), edram.tile_height(), edram.tile_width(), edram.tile_height()));
    a.OpUMul(Dest::Null(), y, y, Src::L(edram.tile_width()));
    a.OpUMad(z, z, Src::L(edram.tile_size()), y);
    a.OpUMad(y, w, pitch, z);
    a.OpIAdd(y, y, x);
    a.OpUGe(x, x, Src::L(half_tile));
    a.OpMovC(x, x, right_half_swap, left_half_swap);
    a.OpIAdd(y, y, x);
  }
  a.OpIAdd(y, y, LoadSystemConstant(SystemConstant::br_edram_depth_base_dwords_scaled));
  // The remainder wraps the address around at the end of EDRAM. Color offsets get their base and
  // their wrapping in AddressPsiColor.
  a.OpUDiv(Dest::Null(), y, y, Src::L(edram.size()));

  // The host covers four samples whatever the guest has: with four, the second and the third change
  // places; with two, the last one stands for the second.
  const Src covered = Src::Of(OperandType::kInputCoverageMask, "x");
  a.OpIf(When::kNonZero, LoadSystemConstant(SystemConstant::br_sample_count_log2).x());
  // Reversal takes bits 1 and 2 to 30 and 29, and the shift brings them back down in swapped
  // order: 0b0010 ends as 0b0100.
  a.OpBfRev(x, covered);
  a.OpUShr(x, x, Src::L(29));
  a.OpBfi(x, Src::L(2), Src::L(1), x, covered);
  a.OpElse();
  a.OpUBfe(x, Src::L(1), Src::L(3), covered);
  // Bit 3 goes to bit 1, and the bits above are cleared: 0b1001 ends as 0b0011.
  a.OpBfi(x, Src::L(31), Src::L(1), x, covered);
  a.OpEndIf();
}

// `emit` is called four times during translation, and the code for samples 1 to 3 shares one
// conditional. With two samples the code for 2 and 3 still runs, but finds their coverage bits
// clear.
void DxbcShaderTranslator::ForEachPsiSample(const std::function<void(uint32_t)>& emit) {
  emit(0);
  code_assembler_.OpIf(When::kNonZero,
                       LoadSystemConstant(SystemConstant::br_sample_count_log2).y());
  for (uint32_t sample = 1; sample < 4; ++sample) emit(sample);
  code_assembler_.OpEndIf();
}

void DxbcShaderTranslator::LoadEdramWord(Scalar target, Scalar address) {
  code_assembler_.OpLdUAVTyped(target, address, 1,
                               Src::U(AssignUav(views_.uav_index_edram), 1, "x"));
}

void DxbcShaderTranslator::StoreEdramWord(Scalar address, Scalar value) {
  code_assembler_.OpStoreUAVTyped(Dest::U(AssignUav(views_.uav_index_edram), 1), address, 1, value);
}

}  // namespace orvane::graphics
