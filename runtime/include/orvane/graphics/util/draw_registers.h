// What follows from the registers of a draw, for all who walk its vertices.
#pragma once

#include <orvane/graphics/registers/register_file.h>

namespace orvane::graphics {

inline bool IsTessellated(const RegisterFile& registers) {
  return registers.Get<reg::DrawInitiator>().is_major_mode_explicit() &&
         registers.Get<reg::OutputPathControl>().path == xenos::OutputPath::kTessellation;
}

inline uint32_t GetIndexBufferBase(const RegisterFile& registers) {
  const uint32_t size = xenos::GetIndexSize(registers.Get<reg::DrawInitiator>().index_format);
  return registers[reg::VGT_DMA_BASE] & ~(size - 1);
}

// Indices of 16 bits are never swapped with their neighbours.
inline xenos::Endian GetIndexEndian(xenos::IndexFormat format, xenos::Endian asked) {
  if (format == xenos::IndexFormat::kInt32) return asked;
  if (asked == xenos::Endian::kSwapBytesIn32) return xenos::Endian::kSwapBytesIn16;
  return asked == xenos::Endian::kSwapHalvesIn32 ? xenos::Endian::kNone : asked;
}

}  // namespace orvane::graphics
