// What follows from the fields of a texture's fetch constant.
#include <orvane/graphics/util/texture_util.h>
#include <orvane/platform/bits.h>

#include <algorithm>

namespace orvane::graphics::texture_util {
namespace {

// Sizes stay as the constant has them, one less than the real ones, so an axis that the dimension
// lacks is 0. Cubes leave the switch and get their six faces from the last line.
Subresources GetSizes(const xenos::TextureFetchConstant& fetch) {
  constexpr uint32_t kLastCubeFace = 5;
  const auto flat = fetch.size_2d();
  switch (fetch.dimension) {
    case TextureDimension::k1D:
      return {fetch.size_1d().width_m1};
    case TextureDimension::k2D:
      return {flat.width_m1, flat.height_m1, fetch.stacked ? uint32_t{flat.array_size_m1} : 0};
    case TextureDimension::k3D:
      return {fetch.size_3d().width_m1, fetch.size_3d().height_m1, fetch.size_3d().depth_m1};
    case TextureDimension::kCube:
      break;
  }
  return {flat.width_m1, flat.height_m1, kLastCubeFace};
}

}  // namespace

Subresources GetSubresourcesFromFetchConstant(const xenos::TextureFetchConstant& fetch) {
  Subresources used = GetSizes(fetch);
  used.base_page = fetch.base_page;
  if (fetch.mip_page == 0) return used;

  const bool is_3d = fetch.dimension == TextureDimension::k3D;
  // Only the depth of a 3D texture shrinks from level to level, so array layers and faces don't
  // count here. 64 x 16 gives level 6.
  const uint32_t last_level = Log2Floor(1 + std::max({used.width_minus_1, used.height_minus_1,
                                                      is_3d ? used.depth_or_faces_minus_1 : 0}));
  // Limited first, so that the clamp below gets bounds in order: 9 to 2 in a texture whose last
  // level is 6 becomes 6 to 6.
  used.min_level = std::min<uint32_t>(fetch.min_level, last_level);
  used.max_level = std::clamp<uint32_t>(fetch.max_level, used.min_level, last_level);
  if (used.max_level == 0) return used;

  used.mip_page = fetch.mip_page;
  // Level 0 can't be read without a base page. The last level is at least 1 here, so the range
  // stays valid.
  if (used.base_page == 0) used.min_level = std::max(used.min_level, 1u);
  if (used.min_level > 0) used.base_page = 0;
  return used;
}

uint8_t SwizzleSigns(const xenos::TextureFetchConstant& fetch) {
  constexpr uint32_t kAllSigned = 0x55;
  uint32_t signs = 0;
  // Components that select a constant suit either sign, so they don't stop a texture from being
  // all signed: signs 0x05 and constants 0x50 make 0x55.
  uint32_t constants = 0;  // Each as if it were signed.
  for (uint32_t component = 0; component < 4; ++component) {
    const uint32_t source = fetch.selector(component);
    if (source < 4) {
      signs |= static_cast<uint32_t>(fetch.sign(source)) << 2 * component;
    } else {
      constants |= static_cast<uint32_t>(xenos::TextureSign::kSigned) << 2 * component;
    }
  }
  if (constants == kAllSigned) return fetch.signs == kAllSigned ? kAllSigned : 0;
  return static_cast<uint8_t>((signs | constants) == kAllSigned ? kAllSigned : signs);
}

ClampModes GetFetchClampModes(const xenos::TextureFetchConstant& fetch) {
  switch (fetch.dimension) {
    case TextureDimension::k1D:
      return {fetch.clamp_x};
    case TextureDimension::k2D:
      return {fetch.clamp_x, fetch.clamp_y};
    case TextureDimension::k3D:
      return {fetch.clamp_x, fetch.clamp_y, fetch.clamp_z};
    case TextureDimension::kCube:
      break;
  }
  return {};
}

}  // namespace orvane::graphics::texture_util
