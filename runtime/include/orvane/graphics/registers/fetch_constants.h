// Where shaders fetch from: the records in the bank of fetch constants, which holds 32 textures or,
// in the same words, 96 vertex buffers. RegisterFile gives them by their number.
#pragma once

#include <orvane/graphics/registers/xenos.h>

#include <array>
#include <bit>
#include <cstdint>

namespace orvane::graphics::xenos {

struct VertexFetchConstant {
  using Words = std::array<uint32_t, 2>;
  static VertexFetchConstant FromWords(const Words& words);
  Words words() const;

  Endian endian() const { return Endian{endian_bits}; }
  uint32_t address_bytes() const { return uint32_t{address_words} * 4; }
  uint32_t size_bytes() const { return uint32_t{size_words} * 4; }

  FetchConstantType type : 2;
  uint32_t address_words : 30;

  uint32_t endian_bits : 2;
  uint32_t size_words : 24;
  uint32_t unused_1_26 : 6;
};

struct TextureFetchConstant {
  using Words = std::array<uint32_t, 6>;
  static TextureFetchConstant FromWords(const Words& words);
  Words words() const;

  // What `size` means depends on the dimension. Cubes are as 2D.
  struct Size1D {
    uint32_t width_m1 : 24;
    uint32_t unused_24 : 8;
  };
  struct Size2D {
    uint32_t width_m1 : 13;
    uint32_t height_m1 : 13;
    uint32_t array_size_m1 : 6;  // when stacked
  };
  struct Size3D {
    uint32_t width_m1 : 11;
    uint32_t height_m1 : 11;
    uint32_t depth_m1 : 10;
  };
  Size1D size_1d() const { return std::bit_cast<Size1D>(size); }
  Size2D size_2d() const { return std::bit_cast<Size2D>(size); }
  Size3D size_3d() const { return std::bit_cast<Size3D>(size); }

  Endian endian() const { return Endian{endian_bits}; }
  // Of a component in memory, x first.
  TextureSign sign(uint32_t component) const {
    return TextureSign{uint32_t{signs} >> 2 * component & 3};
  }
  // For a component of the result: 0 to 3 pick one in memory, 4 to 7 are the constant in bit 0.
  uint32_t selector(uint32_t component) const { return uint32_t{swizzle} >> 3 * component & 7; }

  FetchConstantType type : 2;
  uint32_t signs : 8;
  ClampMode clamp_x : 3;
  ClampMode clamp_y : 3;
  ClampMode clamp_z : 3;
  uint32_t unused_0_19 : 3;
  uint32_t pitch_div32 : 9;
  bool tiled : 1;

  TextureFormat format : 6;
  uint32_t endian_bits : 2;
  uint32_t unused_1_8 : 2;
  bool stacked : 1;
  uint32_t unused_1_11 : 1;
  uint32_t base_page : 17;  // of 4 KiB
  uint32_t unused_1_29 : 3;

  uint32_t size;

  uint32_t unused_3_0 : 1;
  uint32_t swizzle : 12;
  int32_t exponent_bias : 6;
  TextureFilter mag_filter : 2;
  TextureFilter min_filter : 2;
  TextureFilter mip_filter : 2;
  AnisoFilter aniso_filter : 3;
  uint32_t unused_3_28 : 4;

  bool volume_mag_linear : 1;
  bool volume_min_linear : 1;
  uint32_t min_level : 4;
  uint32_t max_level : 4;
  uint32_t unused_4_10 : 2;
  int32_t lod_bias : 10;  // in 32nds
  uint32_t unused_4_22 : 10;

  uint32_t border_color : 2;
  uint32_t unused_5_2 : 7;
  TextureDimension dimension : 2;
  bool packed_mips : 1;
  uint32_t mip_page : 17;  // 0 without mips
  uint32_t unused_5_29 : 3;
};

inline VertexFetchConstant VertexFetchConstant::FromWords(const Words& words) {
  return std::bit_cast<VertexFetchConstant>(words);
}
inline VertexFetchConstant::Words VertexFetchConstant::words() const {
  return std::bit_cast<Words>(*this);
}
inline TextureFetchConstant TextureFetchConstant::FromWords(const Words& words) {
  return std::bit_cast<TextureFetchConstant>(words);
}
inline TextureFetchConstant::Words TextureFetchConstant::words() const {
  return std::bit_cast<Words>(*this);
}

}  // namespace orvane::graphics::xenos
