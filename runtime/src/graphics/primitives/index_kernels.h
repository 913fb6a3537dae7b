// Searching and rewriting indices, sixteen bytes at a time. Values are in the byte order of the
// guest's buffer. Outputs have room for as many indices as the source has.
#pragma once

#include <orvane/graphics/registers/xenos.h>

#include <cstdint>
#include <span>

namespace orvane::graphics::index_kernels {

struct Occurrences {
  bool reset_index = false;
  bool all_ones = false;
};
Occurrences Scan(std::span<const uint16_t> indices, uint16_t reset_index);
bool Contains(std::span<const uint32_t> indices, uint32_t mask, uint32_t reset_index);

// The reset index becomes all ones.
void ReplaceReset(uint16_t* output, std::span<const uint16_t> indices, uint16_t reset_index);
void ReplaceReset(uint32_t* output, std::span<const uint16_t> indices, uint16_t reset_index);
// Every index is masked before it is compared, and swapped after.
void ReplaceReset(uint32_t* output, std::span<const uint32_t> indices, uint32_t mask,
                  uint32_t reset_index, xenos::Endian swap);

void MaskAndSwap(uint32_t* output, std::span<const uint32_t> indices, uint32_t mask,
                 xenos::Endian swap);

}  // namespace orvane::graphics::index_kernels
