// The constants that every translated shader can read (b0): one list from which the record that the
// command processor fills, the shaders' operands and their resource definitions follow.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

namespace orvane::graphics {

// Name, type, components, elements (0: no array).
#define ORVANE_SYSTEM_CONSTANTS(X)                           \
  X(br_flags, uint32_t, 1, 0)                                \
  X(br_tessellation_factor_range, float, 2, 0)               \
  X(br_line_loop_closing_index, uint32_t, 1, 0)              \
  X(br_vertex_index_endian, uint32_t, 1, 0)                  \
  X(br_vertex_index_offset, uint32_t, 1, 0)                  \
  X(br_vertex_index_min_max, uint32_t, 2, 0)                 \
  X(br_user_clip_planes, float, 4, 6)                        \
  X(br_ndc_scale, float, 3, 0)                               \
  X(br_point_vertex_diameter_min, float, 1, 0)               \
  X(br_ndc_offset, float, 3, 0)                              \
  X(br_point_vertex_diameter_max, float, 1, 0)               \
  X(br_point_constant_diameter, float, 2, 0)                 \
  X(br_point_screen_diameter_to_ndc_radius, float, 2, 0)     \
  X(br_texture_swizzled_signs, uint32_t, 4, 2)               \
  X(br_textures_resolution_scaled, uint32_t, 1, 0)           \
  X(br_sample_count_log2, uint32_t, 2, 0)                    \
  X(br_alpha_test_reference, float, 1, 0)                    \
  X(br_alpha_to_mask, uint32_t, 1, 0)                        \
  X(br_edram_32bpp_tile_pitch_dwords_scaled, uint32_t, 1, 0) \
  X(br_edram_depth_base_dwords_scaled, uint32_t, 1, 0)       \
  X(br_color_exp_bias, float, 4, 0)                          \
  X(br_edram_poly_offset_front, float, 2, 0)                 \
  X(br_edram_poly_offset_back, float, 2, 0)                  \
  X(br_edram_stencil, uint32_t, 4, 2)                        \
  X(br_edram_rt_base_dwords_scaled, uint32_t, 4, 0)          \
  X(br_edram_rt_format_flags, uint32_t, 4, 0)                \
  X(br_edram_rt_clamp, float, 4, 4)                          \
  X(br_edram_rt_keep_mask, uint32_t, 4, 2)                   \
  X(br_edram_rt_blend_factors_ops, uint32_t, 4, 0)           \
  X(br_edram_blend_constant, float, 4, 0)

// Position in the list; the bit in the translator's mask of constants in use.
enum class SystemConstant : uint32_t {
#define ORVANE_ENTRY(name, type, components, elements) name,
  // Each entry becomes one enumerator, numbered from 0 in list order, so kCount ends up as the
  // number of entries, 30. Moving an entry in the list changes its number, its offset and its row
  // in kSystemConstants together.
  ORVANE_SYSTEM_CONSTANTS(ORVANE_ENTRY)
#undef ORVANE_ENTRY
      kCount
};

// Picks the C++ type of one entry: float, 4, 6 gives six arrays of four floats, 96 bytes; float,
// 2, 0 gives one array of two; uint32_t, 1, 0 stays a plain integer. The arrays in the list have
// four components, so their elements lie 16 bytes apart, as array elements in a constant buffer
// must.
template <typename T, size_t components, size_t elements>
using SystemConstantField =
    std::conditional_t<elements != 0, std::array<std::array<T, components>, elements>,
                       std::conditional_t<components != 1, std::array<T, components>, T>>;

// The record as the shaders see it. No constant crosses the border of a 16-byte vector.
struct SystemConstants {
// Only four-component entries are moved to a 16-byte border; the others follow at the next
// multiple of 4. Entries of two or three components therefore depend on the list order:
// br_ndc_scale takes bytes 128 to 139 and the scalar after it fills 140, which lets br_ndc_offset
// start at 144.
#define ORVANE_ENTRY(name, type, components, elements) \
  alignas(components == 4 ? 16 : 4) SystemConstantField<type, components, elements> name{};
  ORVANE_SYSTEM_CONSTANTS(ORVANE_ENTRY)
#undef ORVANE_ENTRY
};
// 29 vectors of 16 bytes. This checks the total only, so after a reordering look at the offsets of
// the smaller vectors as well.
static_assert(sizeof(SystemConstants) == 464);

struct SystemConstantInfo {
  std::string_view name;
  bool is_float;
  uint32_t components;
  // 0 for an entry that is no array.
  uint32_t elements;
  uint32_t offset;  // Bytes.
  // Bytes of the whole field with all its elements: 96 for br_user_clip_planes, which starts at
  // offset 32.
  uint32_t size;
};

// Built from the same list as the enum, so a constant's number is also its index here.
inline constexpr SystemConstantInfo kSystemConstants[] = {
#define ORVANE_ENTRY(name, type, components, elements) \
  {#name,                                              \
   std::is_same_v<type, float>,                        \
   components,                                         \
   elements,                                           \
   offsetof(SystemConstants, name),                    \
   sizeof(SystemConstantField<type, components, elements>)},
    ORVANE_SYSTEM_CONSTANTS(ORVANE_ENTRY)
#undef ORVANE_ENTRY
};

// kCount is not a constant and would index past the end of the table.
constexpr const SystemConstantInfo& GetSystemConstantInfo(SystemConstant constant) {
  return kSystemConstants[static_cast<size_t>(constant)];
}

// The bits of br_flags.
enum SystemFlag : uint32_t {
  // The enum is unscoped, so flags combine with | straight into the integer.
  kSharedMemoryIsUav = 1u << 0,
  kXYDividedByW = 1u << 1,
  kZDividedByW = 1u << 2,
  kWNotReciprocal = 1u << 3,
  kPrimitivePolygonal = 1u << 4,
  kPrimitiveLine = 1u << 5,
  kDepthFloat24 = 1u << 6,
  // The three alpha bits combine into one comparison: less or equal is 0x80 | 0x100 = 0x180, and
  // none set means that no value passes.
  kAlphaPassIfLess = 1u << 7,
  kAlphaPassIfEqual = 1u << 8,
  kAlphaPassIfGreater = 1u << 9,
  // One bit per colour target, in sequence: target i has kConvertColor0ToGamma << i.
  kConvertColor0ToGamma = 1u << 10,
  kConvertColor1ToGamma = 1u << 11,
  kConvertColor2ToGamma = 1u << 12,
  kConvertColor3ToGamma = 1u << 13,
  kRovDepthStencil = 1u << 14,
  // Combined like the alpha bits: less or equal is 0x18000.
  kRovDepthPassIfLess = 1u << 15,
  kRovDepthPassIfEqual = 1u << 16,
  kRovDepthPassIfGreater = 1u << 17,
  kRovDepthWrite = 1u << 18,
  kRovStencilTest = 1u << 19,
  kRovDepthStencilEarlyWrite = 1u << 20,
};

}  // namespace orvane::graphics
