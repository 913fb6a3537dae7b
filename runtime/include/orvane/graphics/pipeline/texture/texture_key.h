// What makes two guest textures the same one: where the data lies and how it is to be read. A plain
// value; TextureKey{} is the invalid key.
#pragma once

#include <orvane/graphics/registers/xenos.h>
#include <orvane/platform/bits.h>

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace orvane::graphics {

namespace texture_util {
struct GuestTextureLayout;
}

struct TextureKey {
  static constexpr uint32_t kPageSizeLog2 = 12;

  struct Hasher {
    size_t operator()(const TextureKey& key) const;
  };
  bool operator==(const TextureKey& other) const {
    using Words = std::array<uint64_t, 2>;
    return std::bit_cast<Words>(*this) == std::bit_cast<Words>(other);
  }

  uint32_t width() const { return width_m1 + 1u; }
  uint32_t height() const { return height_m1 + 1u; }
  uint32_t depth_or_array_size() const { return depth_m1 + 1u; }
  bool is_3d() const { return dimension == TextureDimension::k3D; }
  uint32_t depth() const { return is_3d() ? depth_or_array_size() : 1; }
  uint32_t array_size() const { return is_3d() ? 1 : depth_or_array_size(); }
  uint32_t level_count() const { return max_mip + 1u; }
  uint32_t base_address() const { return uint32_t{base_page} << kPageSizeLog2; }
  uint32_t mip_address() const { return uint32_t{mip_page} << kPageSizeLog2; }
  const xenos::FormatInfo& format_info() const { return xenos::GetFormatInfo(format); }
  // In bytes, where blocks have one texel.
  uint32_t texel_size_log2() const { return tzcnt(format_info().bits_per_pixel / 8); }

  texture_util::GuestTextureLayout GetGuestLayout() const;

  // Format, size and levels in words, for the log.
  std::string Describe() const;
  void LogAction(std::string_view action) const;

  uint32_t base_page : 17;  // 0 when only the mips are used.
  TextureDimension dimension : 2;
  uint32_t width_m1 : 13;

  uint32_t height_m1 : 13;
  bool tiled : 1;
  bool packed_mips : 1;
  uint32_t mip_page : 17;  // 0 without mips.

  uint32_t depth_m1 : 10;  // Slices of a 3D texture, layers of a stack, faces of a cube.
  uint32_t pitch_div32 : 9;
  uint32_t max_mip : 4;
  xenos::TextureFormat format : 6;
  uint32_t endian : 2;
  bool signed_copy : 1;  // Of a format whose signed values need other host data.

  bool scaled : 1;  // Loaded from scaled resolve memory, at the higher resolution.
  bool valid : 1;
  uint32_t unused : 30;
};
static_assert(sizeof(TextureKey) == 16);

}  // namespace orvane::graphics
