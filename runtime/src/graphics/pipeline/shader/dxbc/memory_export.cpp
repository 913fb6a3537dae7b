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

// What is exported now. Its address and the test are by element, four to a register.
struct DxbcShaderTranslator::MemoryExport {
  static Scalar Of(const std::array<uint32_t, 2>& registers, uint32_t element) {
    return {registers[element / 4], element % 4};
  }

  uint32_t elements;  // A bit for each.
  Scalar size_log2;   // Of one, in bytes. No size at all for formats that cannot be exported.
  std::array<uint32_t, 2> addresses{};
  std::array<uint32_t, 2> is_stored{};
};

void DxbcShaderTranslator::EmitMemoryExport(uint8_t export_data) {
  if (!export_data) return;
  dxbc::Assembler& a = code_assembler_;
  const uint32_t temps_before = temps_.system_temp_count_current;
  a.OpIf(When::kNonZero, Scalar(temps_.system_temp_memexport_enabled_and_eM_written, 0));
  const uint32_t marks = PushSystemTemp();
  const Scalar is_sound(marks, 0);
  a.OpUShr(Dest::R(marks), Src::R(temps_.system_temp_memexport_address), Src::L(30, 23, 23, 23));
  a.OpIEq(Dest::R(marks), Src::R(marks),
          Src::L(0b01u, kStreamMarker, kStreamMarker, kStreamMarker));
  a.OpAnd(Dest::R(marks, "xy"), Src::R(marks), Src::R(marks, "zwww"));
  a.OpAnd(is_sound, is_sound, is_sound.Next());
  a.OpIf(When::kNonZero, is_sound);

  MemoryExport exported = {.elements = export_data, .size_log2 = {PushSystemTemp(), 0}};
  for (uint32_t i = 0; i < 2; ++i) {
    if (!(export_data >> 4 * i & 0b1111)) continue;
    exported.addresses[i] = PushSystemTemp();
    exported.is_stored[i] = PushSystemTemp();
  }
  PrepareMemoryExport(exported);
  AddressMemoryExport(exported);
  StoreMemoryExport(exported);

  a.OpEndIf();
  a.OpEndIf();
  PopSystemTemp(temps_.system_temp_count_current - temps_before);
}

// Gives the data the form that it has in memory.
void DxbcShaderTranslator::PrepareMemoryExport(const MemoryExport& exported) {
  std::array<uint32_t, 5> registers;
  uint32_t count = 0;
  for (uint32_t i = 0; i < registers.size(); ++i) {
    if (exported.elements >> i & 1) registers[count++] = temps_.system_temps_memexport_data[i];
  }
  const std::span<const uint32_t> elements(registers.data(), count);

  dxbc::Assembler& a = code_assembler_;
  const Src stream = Src::R(temps_.system_temp_memexport_address);
  const uint32_t description = PushSystemTemp();
  const Scalar format(description, 0), is_signed(description, 1), is_integer(description, 2),
      exchanges_red_and_blue(description, 3);
  a.OpUBfe(Dest::R(description), Src::L(6, 1, 1, 1), Src::L(8, 16, 17, 19), stream.z());
  a.OpIf(When::kNonZero, exchanges_red_and_blue);
  for (const uint32_t element : elements) {
    a.OpMov(Dest::R(element, "xz"), Src::R(element, "zzxx"));
  }
  a.OpEndIf();
  ConvertMemoryExport(elements, format, is_signed, is_integer, exported.size_log2);
  PopSystemTemp();

  const Scalar byte_order(PushSystemTemp(), 0);
  a.OpUBfe(byte_order, Src::L(3), Src::L(0), stream.z());
  SwapMemoryExport(elements, byte_order);
  PopSystemTemp();
}

// Finds where each element goes, and whether it does: those that the shader has written and the
// stream has room for.
void DxbcShaderTranslator::AddressMemoryExport(const MemoryExport& exported) {
  dxbc::Assembler& a = code_assembler_;
  const Src stream = Src::R(temps_.system_temp_memexport_address);
  const Scalar written(temps_.system_temp_memexport_enabled_and_eM_written, 1);
  const uint32_t scalars = PushSystemTemp();
  const Scalar start(scalars, 0), first_index(scalars, 1), end(scalars, 2), moved(scalars, 3);
  a.OpIShl(start, stream.x(), Src::L(2));
  a.OpUBfe(Dest::R(scalars, "yz"), Src::L(23), Src::L(0), stream("yyww"));
  // Elements shorter than the unit of the byte order move as a whole. The bytes of each are in
  // order already.
  a.OpUBfe(moved, Src::L(3), Src::L(0), stream.z());
  a.OpIShl(moved, moved, Src::L(2));
  a.OpUBfe(moved, Src::L(4), moved, Src::L(kByteOrderMoves));
  a.OpUShr(moved, moved, exported.size_log2);
  a.OpIShl(moved, moved, exported.size_log2);

  const uint32_t index = PushSystemTemp(), is_written = PushSystemTemp();
  for (uint32_t i = 0; i < 2; ++i) {
    const uint32_t mask = exported.elements >> 4 * i & 0b1111;
    if (!mask) continue;
    const Src numbers = i ? Src::L(4) : Src::L(0, 1, 2, 3);
    a.OpIAdd(Dest::R(index, mask), first_index, numbers);
    const Dest is_stored = Dest::R(exported.is_stored[i], mask);
    a.OpILt(is_stored, Src::R(index), end);
    a.OpIBfe(Dest::R(is_written, mask), Src::L(1), numbers, written);
    a.OpAnd(is_stored, Src::R(exported.is_stored[i]), Src::R(is_written));
    const Dest address = Dest::R(exported.addresses[i], mask);
    a.OpIShl(address, Src::R(index), exported.size_log2);
    a.OpIAdd(address, start, Src::R(exported.addresses[i]));
    a.OpXor(address, Src::R(exported.addresses[i]), moved);
  }
  PopSystemTemp(3);
}

void DxbcShaderTranslator::StoreMemoryExport(const MemoryExport& exported) {
  dxbc::Assembler& a = code_assembler_;
  const Dest memory = Dest::U(AssignUav(views_.uav_index_shared_memory), 0);
  // Calls `store(data, address)`.
  const auto for_each_stored = [&](auto&& store) {
    for (uint32_t i = 0; i < temps_.system_temps_memexport_data.size(); ++i) {
      if (!(exported.elements >> i & 1)) continue;
      a.OpIf(When::kNonZero, MemoryExport::Of(exported.is_stored, i));
      store(temps_.system_temps_memexport_data[i], MemoryExport::Of(exported.addresses, i));
      a.OpEndIf();
    }
  };

  const uint32_t scalars = PushSystemTemp();
  const Scalar word_address(scalars, 0), bit_offset(scalars, 1), bits(scalars, 2);
  a.OpSwitch(exported.size_log2);
  for (uint32_t size = 0; size <= 4; ++size) {
    a.OpCase(Src::L(size));
    if (size < 2) {
      // Other lanes may write the rest of the word.
      const Src width = Src::L(8u << size);
      for_each_stored([&](uint32_t data, Scalar address) {
        a.OpAnd(word_address, address, Src::L(~0b11u));
        a.OpBfi(bit_offset, Src::L(2), Src::L(3), address, Src::L(0));
        a.OpBfi(bits, width, bit_offset, Src::L(0), Src::L(0xFFFFFFFF));
        a.OpAtomicAnd(memory(0), word_address, bits);
        a.OpBfi(bits, width, bit_offset, Scalar(data, 0), Src::L(0));
        a.OpAtomicOr(memory(0), word_address, bits);
      });
    } else {
      const uint32_t words = dxbc::LowComponents(1u << (size - 2));
      for_each_stored([&](uint32_t data, Scalar address) {
        a.OpStoreRaw(memory(words), address, Src::R(data));
      });
    }
    a.OpBreak();
  }
  a.OpEndSwitch();
  PopSystemTemp();
}

void DxbcShaderTranslator::ConvertMemoryExport(std::span<const uint32_t> elements,
                                               const Src& format, const Src& is_signed,
                                               const Src& is_integer, Scalar size_log2) {
  dxbc::Assembler& a = code_assembler_;
  a.OpSwitch(format);
  for (const ExportFormat& exported : kExportFormats) {
    for (const uint32_t number : exported.formats) {
      if (number) a.OpCase(Src::L(number));
    }
    if (exported.conversion == ExportConversion::kFixedPoint) {
      PackMemoryExportFixedPoint(elements, exported.widths, is_signed, is_integer);
    } else if (exported.conversion == ExportConversion::kHalfFloat) {
      for (const uint32_t element : elements) {
        a.OpF32ToF16(Dest::R(element, GetWiderComponents(exported.widths, 0)), Src::R(element));
      }
      Pack(a, elements, exported.widths);
    }
    const uint32_t size = GetElementSizeLog2(exported.formats[0]);
    for (const uint32_t element : elements) Repeat(a, element, size);
    a.OpMov(size_log2, Src::L(size));
    a.OpBreak();
  }
  a.OpDefault();
  a.OpMov(size_log2, Src::L(-1));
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

void DxbcShaderTranslator::SwapMemoryExport(std::span<const uint32_t> elements, Scalar byte_order) {
  dxbc::Assembler& a = code_assembler_;
  // Bytes change their order in longer units by whole words first, then in each word.
  const Scalar is_longer(PushSystemTemp(), 0);
  const auto swap_words = [&](ByteSwapMode longer, Swizzle words) {
    a.OpIEq(is_longer, byte_order, Src::L(longer));
    for (const uint32_t element : elements) {
      a.OpMovC(Dest::R(element), is_longer, Src::R(element, words), Src::R(element));
    }
    a.OpMovC(byte_order, is_longer, Src::L(ByteSwapMode::kSwapBytesIn32), byte_order);
  };
  swap_words(ByteSwapMode::kSwapBytesIn64, "yxwz");
  swap_words(ByteSwapMode::kSwapBytesIn128, "wzyx");
  SwapBytes(byte_order, elements, 0b1111, PushSystemTemp());
  PopSystemTemp(2);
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
  if (edram_rov_used_) a.OpMov(Scalar(temps_.system_temp_rov_params, 0), Src::L(0));
  a.OpEndIf();
}

}  // namespace orvane::graphics
