/*
 * Writes decoded instruction records as assembly text into a StringBuffer. Each record's
 * Disassemble appends whole lines, while those of ResultRecord and OperandRecord append a fragment
 * that the fetch and ALU records place between name and attributes. The helpers above them keep
 * predicates, indices and branch targets in one form. Attributes with their usual value are left
 * out, so what is printed is what differs. Nothing is decoded here: names, kinds and counts have
 * to be filled in by the parsers first.
 */
#include <orvane/graphics/registers/microcode.h>

#include "append_format.h"

#include <span>
#include <string_view>

namespace orvane::graphics {

namespace {

// Indexed by component number: 0 to 3 are x to w, and 4 and 5 the constants 0 and 1 that a result
// can take. The order has to match ComponentSelect, whose values are cast to an index.
constexpr std::string_view kComponents = "xyzw01";
constexpr std::string_view kFilters[] = {"point", "linear", "basemap", "keep"};
constexpr std::string_view kAnisoFilters[] = {"disabled", "max1to1",  "max2to1", "max4to1",
                                              "max8to1",  "max16to1", "keep"};

// As wide as what precedes an instruction that is not predicated.
constexpr std::string_view kNotPredicated = "      ";

// The three possible results are six characters long, which keeps the names after them in one
// column.
std::string_view GetPredicatePrefix(bool is_predicated, bool condition) {
  if (!is_predicated) return kNotPredicated;
  return condition ? " (p0) " : "(!p0) ";
}

void AppendIndex(StringBuffer& out, uint32_t index, AddressingMode addressing,
                 bool is_always_bracketed = false) {
  switch (addressing) {
    case AddressingMode::kStatic:
      // A plain number could not be told from the text before it after "_abs", so c_abs[5] has
      // brackets where c5 has none.
      if (is_always_bracketed) {
        AppendFormat(out, "[{}]", index);
      } else {
        AppendFormat(out, "{}", index);
      }
      break;
    case AddressingMode::kAddressRegister:
      AppendFormat(out, "[{}+a0]", index);
      break;
    case AddressingMode::kLoopIndex:
      AppendFormat(out, "[{}+aL]", index);
      break;
  }
}

// Calls and jumps differ in the name alone.
template <typename Record>
void AppendBranch(StringBuffer& out, const Record& branch, std::string_view name) {
  switch (branch.kind) {
    case ExecKind::kUnconditional:
      AppendFormat(out, "{}{} ", kNotPredicated, name);
      break;
    case ExecKind::kConditional:
      // A jump to 9 that is taken when bool constant 5 is false reads "cjmp !b5, L9".
      AppendFormat(out, "{}c{} {}b{}, ", kNotPredicated, name, branch.condition ? "" : "!",
                   branch.bool_constant_index);
      break;
    case ExecKind::kPredicated:
      AppendFormat(out, "{}{} ", GetPredicatePrefix(true, branch.condition), name);
      break;
  }
  AppendFormat(out, "L{}\n", branch.target_address);
}

void AppendFilter(StringBuffer& out, std::string_view name, TextureFilter filter) {
  // The filter comes from the fetch constant, so the instruction has nothing of its own to show.
  if (filter == TextureFilter::kUseFetchConst) return;
  AppendFormat(out, ", {}={}", name, kFilters[static_cast<uint32_t>(filter)]);
}

void AppendOffset(StringBuffer& out, char axis, float offset) {
  if (offset != 0.0f) AppendFormat(out, ", Offset{}={:g}", axis, offset);
}

}  // namespace

void ResultRecord::Disassemble(StringBuffer& out) const {
  switch (target) {
    case ResultTarget::kNone:
      break;
    case ResultTarget::kRegister:
      out.Append('r');
      AppendIndex(out, index, addressing);
      break;
    case ResultTarget::kInterpolator:
      out.Append('o');
      AppendIndex(out, index, addressing);
      break;
    case ResultTarget::kPosition:
      out.Append("oPos");
      break;
    case ResultTarget::kPointSizeEdgeFlagKillVertex:
      out.Append("oPts");
      break;
    case ResultTarget::kExportAddress:
      out.Append("eA");
      break;
    case ResultTarget::kExportData:
      out.Append("eM");
      AppendIndex(out, index, addressing);
      break;
    case ResultTarget::kColor:
      out.Append("oC");
      AppendIndex(out, index, addressing);
      break;
    case ResultTarget::kDepth:
      out.Append("oDepth");
      break;
  }

  // An empty mask is written out, as in "r0._", because a missing suffix means that the whole
  // register is written.
  if (!write_mask) {
    out.Append("._");
    return;
  }
  // Holds no terminating zero, so it is appended by size. With mask 0b0111 and components y, 0, 1
  // it becomes ".y01_".
  char mask[5] = {'.'};
  bool is_whole = write_mask == 0b1111;
  for (uint32_t i = 0; i < 4; ++i) {
    const auto component = static_cast<uint32_t>(components[i]);
    mask[1 + i] = write_mask >> i & 1 ? kComponents[component] : '_';
    // The suffix is dropped only if the mask is full and each component is in its own place. An
    // unwritten component may differ freely, as the mask has already made this false.
    is_whole &= component == i;
  }
  if (!is_whole) out.Append(mask, sizeof(mask));
}

// The parts have a fixed order, as in "-c_abs[9].x". Other sources get no letter here; the fetch
// records print their constants as vf and tf themselves.
void OperandRecord::Disassemble(StringBuffer& out) const {
  if (is_negated) out.Append('-');
  if (source == OperandSource::kRegister) out.Append('r');
  if (source == OperandSource::kFloatConstant) out.Append('c');
  if (is_absolute_value) out.Append("_abs");
  AppendIndex(out, index, addressing, is_absolute_value);

  // The plain order goes without saying for four components alone; a shorter operand shows its
  // swizzle even if it is in order, which also tells how many components it reads.
  if (component_count == 4 && components == std::array<uint32_t, 4>{0, 1, 2, 3}) return;
  out.Append('.');
  for (uint32_t i = 0; i < component_count; ++i) out.Append(kComponents[components[i]]);
}

// Control flow.

void ExecRecord::Disassemble(StringBuffer& out) const {
  switch (kind) {
    case ExecKind::kUnconditional:
      AppendFormat(out, "{}{}", kNotPredicated, opcode_name);
      break;
    case ExecKind::kConditional:
      AppendFormat(out, "{}{} {}b{}", kNotPredicated, opcode_name, condition ? "" : "!",
                   bool_constant_index);
      break;
    case ExecKind::kPredicated:
      AppendFormat(out, "{}{}", GetPredicatePrefix(true, condition), opcode_name);
      break;
  }
  if (is_yield) {
    // A conditional exec ends in an argument, the bool constant, and needs a comma before the next
    // one. The other kinds have just the name before it.
    if (kind == ExecKind::kConditional) out.Append(',');
    out.Append(" Yield=true");
  }
  if (!is_predicate_clean) out.Append("    // PredicateClean=false");
  out.Append('\n');
}

void LoopStartRecord::Disassemble(StringBuffer& out) const {
  AppendFormat(out, "      loop i{}, L{}{}\n", loop_constant_index, loop_skip_address,
               is_repeat ? ", Repeat=true" : "");
}

void LoopEndRecord::Disassemble(StringBuffer& out) const {
  // The prefix belongs to the break, so a loop end without one gets blanks. The label is the start
  // of the body, where the loop goes back to, while loop above names the address to skip to.
  AppendFormat(out, "{}endloop i{}, L{}\n",
               GetPredicatePrefix(is_predicated_break, predicate_condition), loop_constant_index,
               loop_body_address);
}

void CallRecord::Disassemble(StringBuffer& out) const {
  AppendBranch(out, *this, "call");
}

void ReturnRecord::Disassemble(StringBuffer& out) const {
  out.Append("      ret\n");
}

void JumpRecord::Disassemble(StringBuffer& out) const {
  AppendBranch(out, *this, "jmp");
}

void AllocRecord::Disassemble(StringBuffer& out) const {
  out.Append("      alloc ");
  switch (kind) {
    case AllocKind::kNoAlloc:
      break;
    case AllocKind::kPosition:
      out.Append("position");
      break;
    case AllocKind::kInterpolators:
      // One kind of allocation serves both stages: what a vertex shader exports as interpolators,
      // a pixel shader exports as colors.
      out.Append(is_vertex_shader ? "interpolators" : "colors");
      break;
    case AllocKind::kMemExport:
      AppendFormat(out, "export = {}", size);
      break;
  }
  out.Append('\n');
}

// Fetches.

void VertexFetchRecord::Disassemble(StringBuffer& out) const {
  AppendFormat(out, "   {}{} ", GetPredicatePrefix(is_predicated, predicate_condition),
               opcode_name);
  result.Disassemble(out);
  // A mini fetch reuses the address of the last full one. The record carries copies of the source,
  // constant, stride and rounding, but printing them would suggest that the instruction encodes
  // them.
  if (!is_mini_fetch) {
    // Index 94 prints as 95 - 94 = vf1. For 96 the unsigned difference wraps around, and the cast
    // turns it into -1.
    out.Append(", ");
    operands[0].Disassemble(out);
    // Games number vertex fetch constants from the other end. Slot 96, which is none, is vf-1.
    AppendFormat(out, ", vf{}",
                 static_cast<int32_t>(kVertexFetchConstantCount - 1 - operands[1].index));
    if (is_index_rounded) out.Append(", RoundIndex=true");
  }
  if (exp_adjust) AppendFormat(out, ", ExpAdjust={}", exp_adjust);
  if (offset) AppendFormat(out, ", Offset={}", offset);
  if (format) {
    if (const char* const name = GetVertexFormatName(format)) {
      AppendFormat(out, ", DataFormat={}", name);
    } else {
      AppendFormat(out, ", DataFormat=FMT_{}", format);
    }
  }
  if (!is_mini_fetch && stride) AppendFormat(out, ", Stride={}", stride);
  if (is_signed) out.Append(", Signed=true");
  if (is_integer) out.Append(", NumFormat=integer");
  // The field holds one less than the count, so 3 prints as 4, and 0, a single one, is left out.
  if (prefetch_count) AppendFormat(out, ", PrefetchCount={}", prefetch_count + 1);
  out.Append('\n');
}

void TextureFetchRecord::Disassemble(StringBuffer& out) const {
  out.Append("   ");
  out.Append(GetPredicatePrefix(is_predicated, predicate_condition));
  // The parser leaves the name null for an opcode without a meaning, and the operands are unset
  // then too.
  if (!opcode_name) {
    // Nothing else about it is known.
    AppendFormat(out, "fetch_{}\n", static_cast<uint32_t>(opcode));
    return;
  }
  AppendFormat(out, "{} ", opcode_name);
  // Some fetches have no destination; skipping it here avoids a stray "._" and comma.
  if (result.target != ResultTarget::kNone) {
    result.Disassemble(out);
    out.Append(", ");
  }
  operands[0].Disassemble(out);
  if (operand_count == 2) AppendFormat(out, ", tf{}", operands[1].index);

  if (!fetch_valid_only) out.Append(", FetchValidOnly=false");
  if (unnormalized_coordinates) out.Append(", UnnormalizedTextureCoords=true");
  AppendFilter(out, "MagFilter", mag_filter);
  AppendFilter(out, "MinFilter", min_filter);
  AppendFilter(out, "MipFilter", mip_filter);
  if (aniso_filter != AnisoFilter::kUseFetchConst) {
    AppendFormat(out, ", AnisoFilter={}", kAnisoFilters[static_cast<uint32_t>(aniso_filter)]);
  }
  AppendFilter(out, "VolMagFilter", vol_mag_filter);
  AppendFilter(out, "VolMinFilter", vol_min_filter);
  if (!use_computed_lod) out.Append(", UseComputedLOD=false");
  if (use_register_lod) out.Append(", UseRegisterLOD=true");
  if (use_register_gradients) out.Append(", UseRegisterGradients=true");
  if (lod_bias != 0.0f) AppendFormat(out, ", LODBias={:g}", lod_bias);
  AppendOffset(out, 'X', offset_x);
  // Offsets are shown just for the axes that the dimension has, even if the instruction has bits
  // set for the others.
  if (dimension != TextureDimension::k1D) AppendOffset(out, 'Y', offset_y);
  if (dimension == TextureDimension::k3D || dimension == TextureDimension::kCube) {
    AppendOffset(out, 'Z', offset_z);
  }
  out.Append('\n');
}

// Arithmetic.

void AluRecord::Disassemble(StringBuffer& out) const {
  const std::string_view predicate = GetPredicatePrefix(is_predicated, predicate_condition);
  // Writes one line for the vector or scalar half. Both repeat the predicate, which belongs to the
  // whole instruction.
  const auto append_half = [&](std::string_view start, const char* name, const ResultRecord& result,
                               std::span<const OperandRecord> operands) {
    AppendFormat(out, "{}{}{}{} ", start, predicate, name, result.is_clamped ? "_sat" : "");
    result.Disassemble(out);
    for (const OperandRecord& operand : operands) {
      out.Append(", ");
      operand.Disassemble(out);
    }
    out.Append('\n');
  };

  // These test for the exact idle encoding, not for a lack of effect, so a max with r1 that writes
  // nothing is still printed.
  const bool has_vector = !IsVectorOpNop();
  const bool has_scalar = !IsScalarOpNop();
  if (has_vector) {
    // The operand array has a fixed size, and entries past the count do not belong to this
    // instruction.
    append_half("   ", vector_opcode_name, vector_and_constant_result,
                std::span(vector_operands).first(vector_operand_count));
  }
  if (has_scalar) {
    // The plus sign marks a scalar half that runs with the vector half above it; on its own it
    // gets the ordinary indent.
    append_half(has_vector ? "              + " : "   ", scalar_opcode_name, scalar_result,
                std::span(scalar_operands).first(scalar_operand_count));
  }
  // Two idle halves still produce a line, so the instruction keeps its place in the listing.
  if (!has_vector && !has_scalar) AppendFormat(out, "   {}nop\n", predicate);
}

}  // namespace orvane::graphics
