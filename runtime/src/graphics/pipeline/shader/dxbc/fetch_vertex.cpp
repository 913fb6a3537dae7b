/*
 * Emits the host instructions for a guest vertex fetch. Data goes one way: byte address, words
 * from shared memory, byte swap, unpacking and scaling, then the guest's destination. The result
 * temp is worked on in place by one step after another, so the steps can't trade places. The w
 * component of the address temp outlives the instruction: mini fetches start from it again, so a
 * full fetch has to be translated before them, and offsets are never added to it.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <bit>
#include <cmath>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::Swizzle;
using dxbc::When;

namespace {

// How the components of a format lie in its words.
struct VertexLayout {
  uint32_t component_count;
  bool is_float = false;
  // In bits. Formats of whole words keep the defaults. Where fewer than four are listed the rest
  // are 0, so only components within the count may be used.
  std::array<uint32_t, 4> widths = {32, 32, 32, 32};
  std::array<uint32_t, 4> offsets{};
  // The loaded word that each component is cut from: "xxyy" takes the first two from one word and
  // the last two from the next.
  Swizzle words = "xyzw";

  bool is_packed() const { return widths[0] < 32; }
};

VertexLayout GetLayout(uint32_t format) {
  switch (static_cast<VertexFormat>(format)) {
    case VertexFormat::k_8_8_8_8:
      return {4, false, {8, 8, 8, 8}, {0, 8, 16, 24}, "xxxx"};
    case VertexFormat::k_2_10_10_10:
      return {4, false, {10, 10, 10, 2}, {0, 10, 20, 30}, "xxxx"};
    case VertexFormat::k_10_11_11:
      return {3, false, {11, 11, 10}, {0, 11, 22}, "xxxx"};
    case VertexFormat::k_11_11_10:
      return {3, false, {10, 11, 11}, {0, 10, 21}, "xxxx"};
    case VertexFormat::k_16_16:
      return {2, false, {16, 16}, {0, 16}, "xxxx"};
    case VertexFormat::k_16_16_16_16:
      return {4, false, {16, 16, 16, 16}, {0, 16, 0, 16}, "xxyy"};
    case VertexFormat::k_16_16_FLOAT:
      return {2, true, {16, 16}, {0, 16}, "xxxx"};
    case VertexFormat::k_16_16_16_16_FLOAT:
      return {4, true, {16, 16, 16, 16}, {0, 16, 0, 16}, "xxyy"};
    case VertexFormat::k_32:
      return {1};
    case VertexFormat::k_32_32:
      return {2};
    case VertexFormat::k_32_32_32_32:
      return {4};
    case VertexFormat::k_32_FLOAT:
      return {1, true};
    case VertexFormat::k_32_32_FLOAT:
      return {2, true};
    case VertexFormat::k_32_32_32_FLOAT:
      return {3, true};
    case VertexFormat::k_32_32_32_32_FLOAT:
      return {4, true};
  }
  return {0};
}

template <typename T>
Src Immediate(const std::array<T, 4>& values) {
  return Src::L(values[0], values[1], values[2], values[3]);
}

}  // namespace

void DxbcShaderTranslator::ProcessVertexFetchInstruction(const VertexFetchRecord& record) {
  DisassembleInstruction(record);
  UpdateInstructionPredication(record.is_predicated, record.predicate_condition);

  const uint32_t fetch_constant = record.operands[1].index;
  const uint32_t used_components = record.result.GetUsedResultComponents();
  // The instruction can name one constant more than there are.
  const bool has_constant = fetch_constant < kVertexFetchConstantCount;
  // One bit for each word of the element that has to be read. It is 0 too if the destination takes
  // only constants or components that the format lacks.
  const uint32_t needed_words =
      has_constant ? xenos::GetVertexFormatNeededWords(record.format, used_components) : 0;
  // Mini fetches go on from there, whatever this one takes.
  if (has_constant && !record.is_mini_fetch) LoadVertexAddress(record);
  if (!needed_words) {
    StoreResult(record.result, Src::L(0.0f), false);
    return;
  }

  dxbc::Assembler& a = code_assembler_;
  Scalar address(temps_.system_temp_grad_v_vfetch_address, 3);
  // Loads begin at the first needed word, not at the element. For only w of four floats and an
  // offset of -3 words this is 3 - 3 = 0, and no addition is emitted.
  const int32_t first_word = std::countr_zero(needed_words) + record.offset;
  if (first_word) {
    const Scalar moved(temps_.system_temp_result, 3);
    a.OpIAdd(moved, address, Src::L(first_word * 4));
    address = moved;
  }
  // Where shared memory is bound is known only when the shader runs, so both kinds of load are
  // emitted. The test can use x because no word has been loaded yet; w may already hold the moved
  // address.
  BeginIfFlag(kSharedMemoryIsUav, {temps_.system_temp_result, 0}, When::kZero);
  LoadVertexWords(needed_words, address, Src::T(AssignSrv(views_.srv_index_shared_memory), 0));
  a.OpElse();
  LoadVertexWords(needed_words, address, Src::U(AssignUav(views_.uav_index_shared_memory), 0));
  a.OpEndIf();

  const uint32_t scratch = PushSystemTemp();
  const bool has_free_component = needed_words != 0b1111;
  // SwapBytes overwrites just the needed components of its scratch register, so the lowest other
  // one can hold the byte order: y for 0b1101. If all four are needed, it takes a second register,
  // which is popped along with the first.
  const Scalar byte_order =
      has_free_component ? Scalar(scratch, static_cast<uint32_t>(std::countr_one(needed_words)))
                         : Scalar(PushSystemTemp(), 0);
  a.OpAnd(byte_order, LoadFetchConstant(2 * fetch_constant + 1), Src::L(0b11));
  SwapBytes(byte_order, {&temps_.system_temp_result, 1}, needed_words, scratch);
  PopSystemTemp(has_free_component ? 1 : 2);

  UnpackVertex(record, used_components);
  StoreResult(record.result, Src::R(temps_.system_temp_result), false);
}

// Leaves the start plus index times stride, in bytes, in w of the address temp. Strides are in
// words, so index 3 with stride 2 lies 24 bytes after the start.
void DxbcShaderTranslator::LoadVertexAddress(const VertexFetchRecord& record) {
  dxbc::Assembler& a = code_assembler_;
  const Scalar address(temps_.system_temp_grad_v_vfetch_address, 3);
  const Src buffer = LoadFetchConstant(2 * record.operands[1].index);
  constexpr uint32_t kAddressBits = ~0b11u;
  if (!record.stride) {
    a.OpAnd(address, buffer, Src::L(kAddressBits));
    return;
  }

  bool temp_pushed;
  const Src index = LoadOperand(record.operands[0], 0b0001, temp_pushed).x();
  // An index of 2.5 becomes 3 here and 2 below. Both round down before OpFToI, which cuts toward
  // zero and would make 0 of -0.5 instead of -1.
  if (record.is_index_rounded) {
    a.OpAdd(address, index, Src::L(0.5f));
    a.OpRoundNi(address, address);
  } else {
    a.OpRoundNi(address, index);
  }
  if (temp_pushed) PopSystemTemp();
  a.OpFToI(address, address);
  const Scalar start(temps_.system_temp_result, 3);
  a.OpAnd(start, buffer, Src::L(kAddressBits));
  a.OpIMad(address, address, Src::L(record.stride * 4), start);
}

// From the address of the first word that is needed.
void DxbcShaderTranslator::LoadVertexWords(uint32_t needed_words, Src address, const Src& memory) {
  dxbc::Assembler& a = code_assembler_;
  auto current = static_cast<uint32_t>(std::countr_zero(needed_words));
  while (needed_words) {
    const auto first = static_cast<uint32_t>(std::countr_zero(needed_words));
    const auto count = static_cast<uint32_t>(std::countr_one(needed_words >> first));
    const uint32_t words = dxbc::LowComponents(count) << first;
    needed_words &= ~words;
    if (first != current) {
      // Component w can hold the address to the end: a run with word 3 in it is the last one, and
      // its load reads the address before w is replaced.
      const Scalar moved(temps_.system_temp_result, 3);
      a.OpIAdd(moved, address, Src::L((first - current) * 4));
      address = moved;
      current = first;
    }
    // Several words come as the first components.
    if (!first || count == 1) {
      a.OpLdRaw(Dest::R(temps_.system_temp_result, words), address, memory);
    } else {
      const uint32_t temp = PushSystemTemp();
      a.OpLdRaw(Dest::R(temp, dxbc::LowComponents(count)), address, memory);
      // Shifting the identity swizzle by two bits per component moves the first components up:
      // with first = 2, z takes x and w takes y.
      a.OpMov(Dest::R(temps_.system_temp_result, words),
              Src::R(temp, ::dxbc::kIdentitySwizzle << 2 * first & 0xFF));
      PopSystemTemp();
    }
  }
}

void DxbcShaderTranslator::UnpackVertex(const VertexFetchRecord& record, uint32_t used_components) {
  dxbc::Assembler& a = code_assembler_;
  const VertexLayout layout = GetLayout(record.format);
  const uint32_t components = used_components & dxbc::LowComponents(layout.component_count);
  const Dest result = Dest::R(temps_.system_temp_result, components);
  const Src value = Src::R(temps_.system_temp_result);
  const bool is_signed = record.is_signed && !layout.is_float;

  if (layout.is_packed()) {
    const Src widths = Immediate(layout.widths), offsets = Immediate(layout.offsets);
    if (is_signed) {
      a.OpIBfe(result, widths, offsets, value(layout.words));
    } else {
      a.OpUBfe(result, widths, offsets, value(layout.words));
    }
  }
  if (!layout.is_float) {
    if (is_signed) {
      a.OpIToF(result, value);
    } else {
      a.OpUToF(result, value);
    }
  } else if (layout.is_packed()) {
    a.OpF16ToF32(result, value);
  }

  if (!layout.is_float && !record.is_integer) {
    // Either the lowest two numbers are both -1, or no number is 0.
    const bool has_no_zero = is_signed && record.signed_rf_mode;
    std::array<float, 4> scales{}, doubled_scales{};
    uint32_t scaled = 0;
    for (uint32_t i = 0; i < 4; ++i) {
      if (!(components >> i & 1)) continue;
      // Signed 8-bit numbers are divided by 127, unsigned ones by 255. Those without a zero use
      // all 8 bits, thus 255 as well.
      const uint32_t bits = layout.widths[i] - (is_signed && !has_no_zero ? 1 : 0);
      if (bits == 1) continue;
      // In 64 bits because a width can be 32, too far to shift a 32-bit 1.
      scales[i] = 1.0f / static_cast<float>((uint64_t{1} << bits) - 1);
      doubled_scales[i] = 2 * scales[i];
      scaled |= 1u << i;
    }
    if (has_no_zero) {
      // For 8 bits this is (2 * v + 1) / 255: -128 gives -1, 127 gives 1, and 0 gives 1/255.
      a.OpMad(result, value, Immediate(doubled_scales), Immediate(scales));
    } else {
      if (scaled) a.OpMul(result(scaled), value, Immediate(scales));
      // The lowest number goes past the range: -128 / 127 is below -1, and so is the unscaled
      // 2-bit -2. With 32 bits the divisor rounds to 2^31 as a float, so the lowest gives exactly
      // -1.
      if (is_signed && layout.is_packed()) a.OpMax(result, value, Src::L(-1.0f));
    }
  }
  if (record.exp_adjust) a.OpMul(result, value, Src::L(std::ldexp(1.0f, record.exp_adjust)));

  if (const uint32_t missing = used_components & ~components) {
    a.OpMov(result(missing), Src::L(0.0f));
  }
}

// Words are counted through all constants, two to each, with four in a vector: the first word of
// constant 41 is word 82, which is z of vector 20.
Src DxbcShaderTranslator::LoadFetchConstant(uint32_t word) {
  return Src::CB(AssignCbuffer(buffers_.cbuffer_index_fetch_constants), kFetchRegister, word / 4)
      .Select(word % 4);
}

// The mode is a run-time value, so both steps are emitted, each in its own switch. A full reversal
// takes both: 0x11223344 becomes 0x22114433, then 0x44332211. The mode may lie in the scratch
// register, but not in a component that is swapped, as the second switch reads it after the first
// step has written there.
void DxbcShaderTranslator::SwapBytes(const Src& mode, std::span<const uint32_t> temps,
                                     uint32_t components, uint32_t scratch_temp) {
  dxbc::Assembler& a = code_assembler_;
  const auto begin_cases = [&](ByteSwapMode first, ByteSwapMode second) {
    a.OpSwitch(mode);
    a.OpCase(Src::L(first));
    a.OpCase(Src::L(second));
  };
  const auto end_cases = [&] {
    a.OpBreak();
    a.OpEndSwitch();
  };
  const Dest scratch = Dest::R(scratch_temp, components);

  begin_cases(ByteSwapMode::kSwapBytesIn16, ByteSwapMode::kSwapBytesIn32);
  for (const uint32_t temp : temps) {
    const Dest words = Dest::R(temp, components);
    // For 0x11223344 the scratch register gets 0x00220044 and the word itself ends as 0x00110033.
    // The first times 256 plus the second is 0x22114433.
    a.OpAnd(scratch, Src::R(temp), Src::L(0x00FF00FF));
    a.OpUShr(words, Src::R(temp), Src::L(8));
    a.OpAnd(words, Src::R(temp), Src::L(0x00FF00FF));
    a.OpUMad(words, Src::R(scratch_temp), Src::L(256), Src::R(temp));
  }
  end_cases();
  begin_cases(ByteSwapMode::kSwapBytesIn32, ByteSwapMode::kSwapHalvesIn32);
  for (const uint32_t temp : temps) {
    a.OpUShr(scratch, Src::R(temp), Src::L(16));
    a.OpBfi(Dest::R(temp, components), Src::L(16), Src::L(16), Src::R(temp), Src::R(scratch_temp));
  }
  end_cases();
}

}  // namespace orvane::graphics
