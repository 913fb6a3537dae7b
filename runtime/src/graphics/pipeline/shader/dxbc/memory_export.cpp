// Shaders write memory through streams. One is a constant that the shader completes with the index
// of an element: its four words are floats whose exponents, always the same, mark them as sound.
//   x  the address in words, after the bits 01
//   y  the index of the first element
//   z  format (8-13), whether it is signed (16), integers (17), has red and blue exchanged (19);
//      the byte order (0-2)
//   w  how many elements there are
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/registers/format_info.h>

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

constexpr uint32_t kStreamMarker = 0x96;

enum class ExportConversion { kFixedPoint, kHalfFloat, kNone };

struct ExportFormat {
  std::array<uint8_t, 3> formats;  // 0: no further ones.
  ExportConversion conversion = ExportConversion::kNone;
  std::array<uint32_t, 4> widths{};  // From the lowest bit up.
};

constexpr ExportFormat kExportFormats[] = {
    {{2, 8, 9}, ExportConversion::kFixedPoint, {8}},
    {{3}, ExportConversion::kFixedPoint, {5, 5, 5, 1}},
    {{4}, ExportConversion::kFixedPoint, {5, 6, 5}},
    {{5}, ExportConversion::kFixedPoint, {5, 5, 6}},
    {{6, 14, 50}, ExportConversion::kFixedPoint, {8, 8, 8, 8}},
    {{7, 54}, ExportConversion::kFixedPoint, {10, 10, 10, 2}},
    {{10}, ExportConversion::kFixedPoint, {8, 8}},
    {{15}, ExportConversion::kFixedPoint, {4, 4, 4, 4}},
    {{16, 55}, ExportConversion::kFixedPoint, {11, 11, 10}},
    {{17, 56}, ExportConversion::kFixedPoint, {10, 11, 11}},
    {{24}, ExportConversion::kFixedPoint, {16}},
    {{25}, ExportConversion::kFixedPoint, {16, 16}},
    {{26}, ExportConversion::kFixedPoint, {16, 16, 16, 16}},
    {{30}, ExportConversion::kHalfFloat, {16}},
    {{31}, ExportConversion::kHalfFloat, {16, 16}},
    {{32}, ExportConversion::kHalfFloat, {16, 16, 16, 16}},
    {{36}},
    {{37}},
    {{38}},
};

uint32_t GetElementSizeLog2(uint32_t format) {
  return static_cast<uint32_t>(
      std::countr_zero(xenos::FormatInfo::Get(format)->bits_per_pixel / 8));
}

uint32_t GetWiderComponents(const std::array<uint32_t, 4>& widths, uint32_t width) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 4; ++i) mask |= uint32_t{widths[i] > width} << i;
  return mask;
}

// The bounds of integers; 0 for components that are not there.
Src Highest(const std::array<uint32_t, 4>& widths, uint32_t sign_bits) {
  std::array<float, 4> values{};
  for (uint32_t i = 0; i < 4; ++i) {
    if (widths[i]) values[i] = static_cast<float>((1u << (widths[i] - sign_bits)) - 1);
  }
  return Src::L(values[0], values[1], values[2], values[3]);
}

Src Lowest(const std::array<uint32_t, 4>& widths) {
  std::array<float, 4> values{};
  for (uint32_t i = 0; i < 4; ++i) {
    if (widths[i]) values[i] = -static_cast<float>(1u << (widths[i] - 1));
  }
  return Src::L(values[0], values[1], values[2], values[3]);
}

// Puts the components one after the other, into the first word or the first two.
void Pack(dxbc::Assembler& a, std::span<const uint32_t> elements,
          const std::array<uint32_t, 4>& widths) {
  if (widths == std::array<uint32_t, 4>{16, 16, 16, 16}) {
    for (const uint32_t element : elements) {
      a.OpBfi(Dest::R(element, "xy"), Src::L(16), Src::L(16), Src::R(element, "ywww"),
              Src::R(element, "xzzz"));
    }
    return;
  }
  uint32_t offset = widths[0];
  for (uint32_t i = 1; i < 4; offset += widths[i++]) {
    if (!widths[i]) continue;
    for (const uint32_t element : elements) {
      const Scalar packed(element, 0);
      a.OpBfi(packed, Src::L(widths[i]), Src::L(offset), Scalar(element, i), packed);
    }
  }
}

// Fills the register with copies of its element. Whatever a byte order exchanges then, the element
// is still in front.
void Repeat(dxbc::Assembler& a, uint32_t element, uint32_t size_log2) {
  const Scalar word(element, 0);
  for (uint32_t bits = 8u << size_log2; bits < 32; bits *= 2) {
    a.OpBfi(word, Src::L(bits), Src::L(bits), word, word);
  }
  if (size_log2 <= 2) a.OpMov(Dest::R(element, "yzw"), word);
  if (size_log2 == 3) a.OpMov(Dest::R(element, "zw"), Src::R(element, "xyxy"));
}

// By byte order, four bits each: where in its unit a byte goes, as the bits of its address that
// change.
constexpr uint32_t kByteOrderMoves = 0xF72310;

}  // namespace

void DxbcShaderTranslator::EmitMemoryExport(uint8_t export_data) {
  if (!export_data) return;
  std::array<uint32_t, 5> registers;
  uint32_t count = 0;
  for (uint32_t i = 0; i < registers.size(); ++i) {
    if (export_data >> i & 1) registers[count++] = system_temps_memexport_data_[i];
  }
  const std::span<const uint32_t> elements(registers.data(), count);

  dxbc::Assembler& a = code_assembler_;
  const Src stream = Src::R(system_temp_memexport_address_);
  const Scalar is_enabled(system_temp_memexport_enabled_and_eM_written_, 0);
  const Scalar written = is_enabled.Next();
  a.OpIf(When::kNonZero, is_enabled);
  const uint32_t test = PushSystemTemp();
  const Scalar is_set(test, 0);
  a.OpUShr(Dest::R(test), stream, Src::L(30, 23, 23, 23));
  a.OpIEq(Dest::R(test), Src::R(test), Src::L(0b01u, kStreamMarker, kStreamMarker, kStreamMarker));
  a.OpAnd(Dest::R(test, "xy"), Src::R(test), Src::R(test, "zwww"));
  a.OpAnd(is_set, is_set, is_set.Next());
  a.OpIf(When::kNonZero, is_set);

  a.OpIBfe(is_set, Src::L(1), Src::L(19), stream.z());
  a.OpIf(When::kNonZero, is_set);
  for (const uint32_t element : elements) {
    a.OpMov(Dest::R(element, "xz"), Src::R(element, "zzxx"));
  }
  a.OpEndIf();
  PopSystemTemp();

  const uint32_t state = PushSystemTemp();
  const Scalar size_log2(state, 0), index(state, 1), end(state, 2), start(state, 3);
  a.OpUBfe(Dest::R(state, "xyz"), Src::L(6, 1, 1), Src::L(8, 16, 17), stream.z());
  const Scalar is_signed = index, is_integer = end;
  ConvertMemoryExport(elements, is_signed, is_integer, size_log2);
  a.OpUBfe(index, Src::L(3), Src::L(0), stream.z());
  SwapMemoryExport(elements, index, end);

  a.OpUBfe(Dest::R(state, "yz"), Src::L(23), Src::L(0), stream("yyww"));
  a.OpILt(start, index, end);
  a.OpIf(When::kNonZero, start);
  a.OpIShl(start, stream.x(), Src::L(2));

  // Where each element goes, and whether it does: those that the shader has written and the stream
  // has room for. The first one takes the place of the index and the end.
  const uint32_t others = export_data >> 1;
  uint32_t addresses = 0, tests = 0;
  if (others) {
    addresses = PushSystemTemp();
    tests = PushSystemTemp();
    const uint32_t temp = PushSystemTemp();
    const Dest address = Dest::R(addresses, others);
    const Dest is_stored = Dest::R(tests, others);
    a.OpIAdd(address, index, Src::L(1, 2, 3, 4));
    a.OpILt(is_stored, Src::R(addresses), end);
    a.OpIBfe(Dest::R(temp, others), Src::L(1), Src::L(1, 2, 3, 4), written);
    a.OpAnd(is_stored, Src::R(tests), Src::R(temp));
    a.OpIShl(address, Src::R(addresses), size_log2);
    a.OpIAdd(address, start, Src::R(addresses));
    PopSystemTemp();
  }
  if (export_data & 1) {
    a.OpIShl(index, index, size_log2);
    a.OpIAdd(index, start, index);
    a.OpIBfe(end, Src::L(1), Src::L(0), written);
  }
  // Elements shorter than such a unit move as a whole. The bytes of each are in order already.
  const Scalar moved = start;
  a.OpUBfe(moved, Src::L(3), Src::L(0), stream.z());
  a.OpIShl(moved, moved, Src::L(2));
  a.OpUBfe(moved, Src::L(4), moved, Src::L(kByteOrderMoves));
  a.OpUShr(moved, moved, size_log2);
  a.OpIShl(moved, moved, size_log2);
  if (others) a.OpXor(Dest::R(addresses, others), Src::R(addresses), moved);
  if (export_data & 1) a.OpXor(index, index, moved);

  const auto for_each_stored = [&](auto&& store) {
    for (uint32_t i = 0; i < registers.size(); ++i) {
      if (!(export_data >> i & 1)) continue;
      a.OpIf(When::kNonZero, i ? Scalar(tests, i - 1) : end);
      store(system_temps_memexport_data_[i], i ? Scalar(addresses, i - 1) : index);
      a.OpEndIf();
    }
  };

  const Dest memory = Dest::U(AssignUav(uav_index_shared_memory_), 0);
  a.OpSwitch(size_log2);
  for (uint32_t size = 0; size <= 4; ++size) {
    a.OpCase(Src::L(size));
    if (size < 2) {
      // Other lanes may write the rest of the word.
      const uint32_t temp = PushSystemTemp();
      const Scalar offset(temp, 0), bits(temp, 1);
      const Src width = Src::L(8u << size);
      for_each_stored([&](uint32_t element, Scalar address) {
        a.OpBfi(offset, Src::L(2), Src::L(3), address, Src::L(0));
        a.OpAnd(address, address, Src::L(~0b11u));
        a.OpBfi(bits, width, offset, Src::L(0), Src::L(0xFFFFFFFF));
        a.OpAtomicAnd(memory(0), address, bits);
        a.OpBfi(bits, width, offset, Scalar(element, 0), Src::L(0));
        a.OpAtomicOr(memory(0), address, bits);
      });
      PopSystemTemp();
    } else {
      const uint32_t words = dxbc::LowComponents(1u << (size - 2));
      for_each_stored([&](uint32_t element, Scalar address) {
        a.OpStoreRaw(memory(words), address, Src::R(element));
      });
    }
    a.OpBreak();
  }
  a.OpEndSwitch();

  PopSystemTemp(others ? 3 : 1);
  a.OpEndIf();
  a.OpEndIf();
  a.OpEndIf();
}

// Formats that cannot be exported get a size that no element has.
void DxbcShaderTranslator::ConvertMemoryExport(std::span<const uint32_t> elements,
                                               const Src& is_signed, const Src& is_integer,
                                               Scalar format_then_size) {
  dxbc::Assembler& a = code_assembler_;
  a.OpSwitch(format_then_size);
  for (const ExportFormat& format : kExportFormats) {
    for (const uint32_t number : format.formats) {
      if (number) a.OpCase(Src::L(number));
    }
    if (format.conversion == ExportConversion::kFixedPoint) {
      PackMemoryExportFixedPoint(elements, format.widths, is_signed, is_integer);
    } else if (format.conversion == ExportConversion::kHalfFloat) {
      for (const uint32_t element : elements) {
        a.OpF32ToF16(Dest::R(element, GetWiderComponents(format.widths, 0)), Src::R(element));
      }
      Pack(a, elements, format.widths);
    }
    const uint32_t size_log2 = GetElementSizeLog2(format.formats[0]);
    for (const uint32_t element : elements) Repeat(a, element, size_log2);
    a.OpMov(format_then_size, Src::L(size_log2));
    a.OpBreak();
  }
  a.OpDefault();
  a.OpMov(format_then_size, Src::L(-1));
  a.OpBreak();
  a.OpEndSwitch();
}

void DxbcShaderTranslator::PackMemoryExportFixedPoint(std::span<const uint32_t> elements,
                                                      const std::array<uint32_t, 4>& widths,
                                                      const Src& is_signed, const Src& is_integer) {
  dxbc::Assembler& a = code_assembler_;
  const uint32_t components = GetWiderComponents(widths, 0);
  const auto clamp = [&](const Src& lowest, const Src& highest) {
    for (const uint32_t element : elements) {
      a.OpMax(Dest::R(element, components), lowest, Src::R(element));
      a.OpMin(Dest::R(element, components), highest, Src::R(element));
    }
  };
  const auto scale = [&](uint32_t sign_bits) {
    const uint32_t scaled = GetWiderComponents(widths, sign_bits + 1);
    if (!scaled) return;
    for (const uint32_t element : elements) {
      a.OpMul(Dest::R(element, scaled), Src::R(element), Highest(widths, sign_bits));
    }
  };

  ZeroMemoryExportNaNs(elements, components);
  a.OpIf(When::kNonZero, is_signed);
  a.OpIf(When::kNonZero, is_integer);
  clamp(Lowest(widths), Highest(widths, 1));
  a.OpElse();
  clamp(Src::L(-1.0f), Src::L(1.0f));
  scale(1);
  a.OpEndIf();
  // Halves are rounded away from 0.
  const uint32_t half = PushSystemTemp();
  for (const uint32_t element : elements) {
    const Dest value = Dest::R(element, components);
    a.OpBfi(Dest::R(half, components), Src::L(31), Src::L(0), Src::L(0.5f), Src::R(element));
    a.OpAdd(value, Src::R(element), Src::R(half));
    a.OpFToI(value, Src::R(element));
  }
  PopSystemTemp();

  a.OpElse();
  a.OpIf(When::kNonZero, is_integer);
  clamp(Src::L(0.0f), Highest(widths, 0));
  a.OpElse();
  for (const uint32_t element : elements) {
    a.OpMov(Dest::R(element, components), Src::R(element), Saturate::kYes);
  }
  scale(0);
  a.OpEndIf();
  for (const uint32_t element : elements) {
    const Dest value = Dest::R(element, components);
    a.OpAdd(value, Src::R(element), Src::L(0.5f));
    a.OpFToU(value, Src::R(element));
  }
  a.OpEndIf();
  Pack(a, elements, widths);
}

void DxbcShaderTranslator::ZeroMemoryExportNaNs(std::span<const uint32_t> elements,
                                                uint32_t component_mask) {
  dxbc::Assembler& a = code_assembler_;
  const uint32_t is_nan = PushSystemTemp();
  for (const uint32_t element : elements) {
    a.OpNe(Dest::R(is_nan, component_mask), Src::R(element), Src::R(element));
    a.OpMovC(Dest::R(element, component_mask), Src::R(is_nan), Src::L(0.0f), Src::R(element));
  }
  PopSystemTemp();
}

void DxbcShaderTranslator::SwapMemoryExport(std::span<const uint32_t> elements, Scalar mode,
                                            Scalar scratch) {
  dxbc::Assembler& a = code_assembler_;
  // Bytes change their order in longer units by whole words first, then in each word.
  const auto swap_words = [&](ByteSwapMode longer, Swizzle words) {
    a.OpIEq(scratch, mode, Src::L(longer));
    for (const uint32_t element : elements) {
      a.OpMovC(Dest::R(element), scratch, Src::R(element, words), Src::R(element));
    }
    a.OpMovC(mode, scratch, Src::L(ByteSwapMode::kSwapBytesIn32), mode);
  };
  swap_words(ByteSwapMode::kSwapBytesIn64, "yxwz");
  swap_words(ByteSwapMode::kSwapBytesIn128, "wzyx");
  SwapBytes(mode, elements, 0b1111, PushSystemTemp());
  PopSystemTemp();
}

void DxbcShaderTranslator::KillPixel(When when, const Src& condition, uint8_t exported) {
  // Vertices have nothing to kill; the value of the operation is all that it leaves.
  if (!is_pixel_shader()) return;
  dxbc::Assembler& a = code_assembler_;
  a.OpIf(when, condition);
  // A discarded pixel writes nothing any more.
  EmitMemoryExport(exported);
  a.OpDiscard(When::kNonZero, Src::L(0xFFFFFFFF));
  // Its samples are covered no longer.
  if (edram_rov_used_) a.OpMov(Scalar(system_temp_rov_params_, 0), Src::L(0));
  a.OpEndIf();
}

}  // namespace orvane::graphics
