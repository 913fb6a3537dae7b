/*
 * Tells which 32-bit words of a vertex must be fetched for the components in use, with x as bit 0
 * of used_components and the first word as bit 0 of the result.
 */
#include <orvane/graphics/registers/microcode.h>

namespace orvane::graphics::xenos {

uint32_t GetVertexFormatNeededWords(uint32_t format, uint32_t used_components) {
  const bool uses_xy = used_components & 0b0011;
  const bool uses_zw = used_components & 0b1100;
  switch (static_cast<VertexFormat>(format)) {
    case VertexFormat::k_8_8_8_8:
    case VertexFormat::k_2_10_10_10:
      // All components share one word, so using any of them needs it.
      return used_components ? 0b0001 : 0;
    case VertexFormat::k_10_11_11:
    case VertexFormat::k_11_11_10:
      return used_components & 0b0111 ? 0b0001 : 0;
    case VertexFormat::k_16_16:
    case VertexFormat::k_16_16_FLOAT:
      return uses_xy ? 0b0001 : 0;
    case VertexFormat::k_16_16_16_16:
    case VertexFormat::k_16_16_16_16_FLOAT:
      // Two components share a word: z alone, 0b0100, needs only the second, 0b0010.
      return (uses_xy ? 0b0001 : 0) | (uses_zw ? 0b0010 : 0);
    case VertexFormat::k_32:
    case VertexFormat::k_32_FLOAT:
      return used_components & 0b0001;
    case VertexFormat::k_32_32:
    case VertexFormat::k_32_32_FLOAT:
      return used_components & 0b0011;
    case VertexFormat::k_32_32_32_32:
    case VertexFormat::k_32_32_32_32_FLOAT:
      // One word for each component, so the mask is already the answer.
      return used_components;
    case VertexFormat::k_32_32_32_FLOAT:
      return used_components & 0b0111;
    default:
      return 0;
  }
}

}  // namespace orvane::graphics::xenos
