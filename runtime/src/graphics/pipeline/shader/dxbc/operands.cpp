/*
 * Turns the operands and results of guest instructions into sources and destinations of DXBC, and
 * wraps predicated instructions in conditionals. LoadOperand yields a source that an instruction
 * can read, StoreResult moves a computed value to where the guest wants it, and both index
 * registers through GetRelativeIndex. UpdateInstructionPredication keeps a conditional open across
 * instructions with the same condition, with its state in conditionals_, until
 * CloseInstructionPredication ends it.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <algorithm>
#include <bit>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Saturate;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::Swizzle;
using dxbc::When;

namespace {

// Shaders get only the constants that they use, one after the other.
uint32_t GetPackedIndex(const ConstantUsage& constants, uint32_t index) {
  // Counts the used constants below this one. If 3, 70 and 72 are used, 72 has one before it in
  // the first 64 and one in its own group, so it is at 2. The constant itself must be a used one,
  // or the result is the place of another.
  uint32_t before = 0;
  for (uint32_t i = 0; i < index / 64; ++i) {
    before += static_cast<uint32_t>(std::popcount(constants.float_bitmap[i]));
  }
  const uint64_t below = (uint64_t{1} << index % 64) - 1;
  return before + static_cast<uint32_t>(std::popcount(constants.float_bitmap[index / 64] & below));
}

}  // namespace

// A static index is a plain number. The others are resolved when the shader runs, with `index` as
// the offset from the register's component.
dxbc::Index DxbcShaderTranslator::GetRelativeIndex(uint32_t index,
                                                   AddressingMode addressing) const {
  if (addressing == AddressingMode::kStatic) return index;
  const Scalar base =
      addressing == AddressingMode::kAddressRegister ? address_register() : loop_index();
  return dxbc::Index::Relative(base.temp, base.component, index);
}

// When `temp_pushed` comes back true, the returned source reads a system temp that is still
// pushed, so it must not be popped before the source has been used.
Src DxbcShaderTranslator::LoadOperand(const OperandRecord& operand, uint32_t needed_components,
                                      bool& temp_pushed) {
  temp_pushed = false;
  if (!needed_components) return Src::L(0.0f);

  // Positions that nobody reads repeat one that somebody does.
  const auto first_needed = static_cast<uint32_t>(std::countr_zero(needed_components));
  uint32_t components = 0;
  Swizzle swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t position = needed_components >> i & 1 ? i : first_needed;
    // An operand with fewer components repeats its last one: with a count of 1, all positions read
    // components[0].
    const uint32_t component = operand.components[std::min(position, operand.component_count - 1)];
    components |= 1u << component;
    swizzle.bits |= component << (2 * i);
  }

  const dxbc::Index index = GetRelativeIndex(operand.index, operand.addressing);
  Src src;
  switch (operand.source) {
    case OperandSource::kRegister:
      // If the shader addresses registers dynamically anywhere, all of them live in the indexable
      // array x0, so even a static index is read from there.
      if (usage().register_dynamic_addressing) {
        const uint32_t temp = PushSystemTemp();
        temp_pushed = true;
        // The mask names the components that are read, not the positions that need them. For an x
        // taken from w only temp.w is loaded, and the swizzle then selects w.
        code_assembler_.OpMov(Dest::R(temp, components), Src::X(0, index));
        src = Src::R(temp, swizzle);
      } else {
        src = Src::R(operand.index, swizzle);
      }
      break;
    case OperandSource::kFloatConstant: {
      const ConstantUsage& constants = usage().constant_usage;
      dxbc::Index vector = index;
      // Packing needs indices known in advance. With dynamic addressing the guest's index is used
      // as it is.
      if (!constants.float_dynamic_addressing) {
        // GetPackedIndex is only right for a constant marked as used, so the others end here and
        // read as 0.
        if (operand.index > 255 || !constants.UsesFloat(operand.index)) return Src::L(0.0f);
        vector = GetPackedIndex(constants, operand.index);
      }
      src = Src::CB(AssignCbuffer(buffers_.cbuffer_index_float_constants), kFloatRegister, vector,
                    swizzle);
      break;
    }
    default:
      return Src::L(0.0f);
  }
  // With both set, the result is the negated absolute value.
  src.abs = operand.is_absolute_value;
  src.negate = operand.is_negated;
  return src;
}

// `value` is the result before the guest's swizzle. Targets that nobody needs return early, before
// any code is emitted for them.
void DxbcShaderTranslator::StoreResult(const ResultRecord& result, const Src& value,
                                       bool can_store_memexport_address) {
  const uint32_t write_mask = result.GetUsedWriteMask();
  if (!write_mask) return;
  dxbc::Assembler& a = code_assembler_;

  Dest dest;
  bool is_clamped = result.is_clamped;
  switch (result.target) {
    case ResultTarget::kRegister:
      dest = GuestRegister(GetRelativeIndex(result.index, result.addressing));
      break;
    case ResultTarget::kInterpolator: {
      // The pixel shader does not read the others.
      const uint32_t mask = vertex_modification().interpolator_mask;
      if (!(mask >> result.index & 1)) return;
      dest = Dest::O(registers_.out_reg_vs_interpolators +
                     GetInterpolatorRegister(mask, result.index));
      break;
    }
    case ResultTarget::kPosition:
      dest = Dest::R(temps_.system_temp_position);
      break;
    case ResultTarget::kPointSizeEdgeFlagKillVertex:
      dest = Dest::R(temps_.system_temp_point_size_edge_flag_kill_vertex);
      break;
    case ResultTarget::kExportAddress:
      // An address is of use only if some export data is written too.
      if (!can_store_memexport_address || !usage().export_data_written) return;
      dest = Dest::R(temps_.system_temp_memexport_address);
      break;
    case ResultTarget::kExportData: {
      // One bit for each data register, set next to the write itself, so an instruction skipped by
      // its predicate leaves no mark.
      const Scalar written(temps_.system_temp_memexport_enabled_and_eM_written, 1);
      a.OpOr(written, written, Src::L(1u << result.index));
      dest = Dest::R(temps_.system_temps_memexport_data[result.index]);
      break;
    }
    case ResultTarget::kColor:
      if (edram_rov_used_) {
        // The written colors have their bits from 8 up: color 2 sets 0x400.
        const Scalar flags(temps_.system_temp_rov_params, 0);
        a.OpOr(flags, flags, Src::L(1u << (result.index + 8)));
      }
      dest = Dest::R(temps_.system_temps_color[result.index]);
      break;
    case ResultTarget::kDepth:
      dest = Dest::R(temps_.system_temp_depth_stencil);
      // Depth is kept within 0 to 1 whether or not the instruction asks for it.
      is_clamped = true;
      break;
    default:
      return;
  }

  // A move reads either a swizzled source or literals, so the components are split. For x, 1, y, 0
  // the first move writes x and z, the second y and w.
  uint32_t constant_mask = 0;
  std::array<float, 4> constants{};
  Swizzle swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    const auto component = static_cast<uint32_t>(result.components[i]);
    if (component <= 3) {
      swizzle.bits |= component << (2 * i);
    } else {
      constant_mask |= 1u << i;
      constants[i] = result.components[i] == ComponentSelect::k1 ? 1.0f : 0.0f;
    }
  }
  if (const uint32_t mask = write_mask & ~constant_mask) {
    a.OpMov(dest(mask), value(swizzle), is_clamped ? Saturate::kYes : Saturate::kNo);
  }
  if (const uint32_t mask = write_mask & constant_mask) {
    a.OpMov(dest(mask), Src::L(constants[0], constants[1], constants[2], constants[3]));
  }

  if (result.target == ResultTarget::kPointSizeEdgeFlagKillVertex && write_mask & 0b0001) {
    // Sizes are not negative, so their bits compare as they do.
    const Scalar size(temps_.system_temp_point_size_edge_flag_kill_vertex, 0);
    // This follows the store because it works on the stored size. A negative float such as -1.0 is
    // also a negative integer, so the maximum replaces it with the lower bound.
    a.OpIMax(size, LoadSystemConstant(SystemConstant::br_point_vertex_diameter_min), size);
    a.OpIMin(size, LoadSystemConstant(SystemConstant::br_point_vertex_diameter_max), size);
  }
}

// Has to run before the code of each instruction. The predicate is tested once, when the
// conditional opens, so sharing it holds only as long as the predicate does not change inside.
void DxbcShaderTranslator::UpdateInstructionPredication(bool is_predicated, bool condition) {
  // Instructions with the same condition share a conditional.
  if (conditionals_.cf_instruction_predicate_if_open) {
    if (is_predicated && conditionals_.cf_instruction_predicate_condition == condition) {
      EmitInstructionDisassembly();
      return;
    }
    // Closed before the disassembly is emitted, so that the text stands with its own instruction,
    // outside the old conditional.
    CloseInstructionPredication();
  }
  EmitInstructionDisassembly();
  if (!is_predicated) return;
  // The one around the whole block may already say the same.
  if (!conditionals_.cf_exec_predicate_written && conditionals_.cf_exec_predicated &&
      conditionals_.cf_exec_predicate_condition == condition) {
    return;
  }
  code_assembler_.OpIf(condition ? When::kNonZero : When::kZero, predicate());
  conditionals_.cf_instruction_predicate_if_open = true;
  conditionals_.cf_instruction_predicate_condition = condition;
}

// Does nothing if no conditional is open, so callers need not check.
void DxbcShaderTranslator::CloseInstructionPredication() {
  if (conditionals_.cf_instruction_predicate_if_open) code_assembler_.OpEndIf();
  conditionals_.cf_instruction_predicate_if_open = false;
}

}  // namespace orvane::graphics
