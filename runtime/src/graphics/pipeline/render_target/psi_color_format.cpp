/*
 * Works out, for a color format and a write mask, the range that written values are clamped to and
 * the bits of a sample that must stay as they are. The clamp depends on the storage format alone,
 * the kept bits on the widths of the components and the mask.
 */
#include <orvane/graphics/pipeline/render_target/render_target_cache.h>

#include <limits>

namespace orvane::graphics {

namespace {

// The order is minimum of RGB, minimum of alpha, maximum of RGB, maximum of alpha. NaN means no
// limit.
std::array<float, 4> GetClamp(ColorRenderTargetFormat format) {
  using enum ColorRenderTargetFormat;
  constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
  switch (GetStorageFormat(format)) {
    case k_8_8_8_8:
    case k_8_8_8_8_GAMMA:
    case k_2_10_10_10:
      return {0.0f, 0.0f, 1.0f, 1.0f};
    case k_2_10_10_10_FLOAT:
      return {0.0f, 0.0f, 31.875f, 1.0f};
    case k_16_16:
    case k_16_16_16_16:
      return {-32.0f, -32.0f, 32.0f, 32.0f};
    case k_16_16_FLOAT:
    case k_16_16_16_16_FLOAT:
      return {-65504.0f, -65504.0f, 65504.0f, 65504.0f};
    case k_32_FLOAT:
    case k_32_32_FLOAT:
      return {kNone, kNone, kNone, kNone};
    default:
      return {};
  }
}

}  // namespace

PsiColorFormatInfo RenderTargetCache::GetPsiColorFormatInfo(ColorRenderTargetFormat format,
                                                            uint32_t write_mask) {
  const ComponentWidths widths = GetComponentWidths(format);
  uint64_t written = 0, kept = 0;
  // Components are packed from the lowest bit up. For k_8_8_8_8 with mask 0b0101 the kept bits are
  // 0xFF00FF00.
  for (uint32_t i = 0, offset = 0; i < GetComponentCount(format); offset += widths[i++]) {
    (write_mask >> i & 1 ? written : kept) |= ((uint64_t{1} << widths[i]) - 1) << offset;
  }
  // With nothing written, all 64 bits are kept, even for formats of 32 bits or without components.
  if (!written) kept = ~uint64_t{0};
  return {GetClamp(format), {static_cast<uint32_t>(kept), static_cast<uint32_t>(kept >> 32)}};
}

}  // namespace orvane::graphics
