/*
 * Turns the guest's registers, along with what is already known about the draw, into the system
 * constants its shaders read. The flags are assigned first, as the EDRAM step adds more to them,
 * and the pixel values come before the EDRAM ones, which use the sample count stored there. Values
 * are updated in place, and those that a draw has no use for, such as point sizes when it draws no
 * points, keep what was there before. The texture constants come from the texture cache through a
 * call of their own.
 */
#include "graphics/d3d12/commands/draw/system_constant_values.h"

#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/render_target/render_target_cache.h>
#include <orvane/graphics/pipeline/texture/texture_cache.h>
#include <orvane/platform/bits.h>

#include <algorithm>

namespace orvane::graphics::d3d12 {
namespace {

using Inputs = SystemConstantInputs;
using xenos::CompareFunction;
using xenos::PrimitiveType;

constexpr uint32_t FlagIf(bool condition, uint32_t flag) {
  return condition ? flag : 0;
}

// A function's bits for less, equal and greater become three flags in a row.
constexpr uint32_t PassFlags(CompareFunction function, SystemFlag pass_if_less) {
  // Multiplying by a single-bit flag shifts the function's bits up to that flag. With function 3,
  // less or equal, and a flag of 0x100, the result is 0x300. The flags for equal and greater must
  // directly follow the one for less.
  return static_cast<uint32_t>(function) * pass_if_less;
}

template <size_t count>
std::array<float, count> GetFloats(const RegisterFile& registers, uint32_t first) {
  std::array<float, count> values;
  for (uint32_t i = 0; i < count; ++i) values[i] = registers.Get<float>(first + i);
  return values;
}

reg::ColorInfo GetColorInfo(const RegisterFile& registers, uint32_t target) {
  return registers.Get<reg::ColorInfo>(reg::ColorInfo::kIndices[target]);
}

bool IsLine(const RegisterFile& registers) {
  switch (registers.Get<reg::DrawInitiator>().primitive_type) {
    case PrimitiveType::kLineList:
    case PrimitiveType::kLineStrip:
    case PrimitiveType::kLineLoop:
    case PrimitiveType::k2DLineStrip:
      return true;
    case PrimitiveType::kLinePatch:
      return registers.Get<reg::OutputPathControl>().path == xenos::OutputPath::kTessellation;
    default:
      return false;
  }
}

// A disabled test becomes kAlways, which sets all three pass flags, so the shader needs no
// separate flag to know that the test is off.
CompareFunction GetAlphaFunction(reg::ColorControl control) {
  return control.alpha_test_enable ? control.alpha_function : CompareFunction::kAlways;
}

uint32_t GetFlags(const RegisterFile& registers, const Inputs& inputs) {
  const auto viewport = registers.Get<reg::ViewportControl>();
  uint32_t flags =
      FlagIf(inputs.exports_memory, kSharedMemoryIsUav) |
      FlagIf(viewport.xy_divided_by_w, kXYDividedByW) |
      FlagIf(viewport.z_divided_by_w, kZDividedByW) |
      FlagIf(viewport.w_not_reciprocal, kWNotReciprocal) |
      FlagIf(inputs.is_polygonal, kPrimitivePolygonal) | FlagIf(IsLine(registers), kPrimitiveLine) |
      FlagIf(registers.Get<reg::DepthInfo>().format == DepthRenderTargetFormat::kD24FS8,
             kDepthFloat24) |
      PassFlags(GetAlphaFunction(registers.Get<reg::ColorControl>()), kAlphaPassIfLess);
  for (uint32_t target = 0; target < xenos::kMaxColorRenderTargets; ++target) {
    const bool is_gamma =
        GetColorInfo(registers, target).format == ColorRenderTargetFormat::k_8_8_8_8_GAMMA;
    // The four conversion flags must be consecutive bits, in the order of the targets. With
    // gamma_as_unorm16 set, none of them is raised.
    flags |= FlagIf(is_gamma && !inputs.gamma_as_unorm16, kConvertColor0ToGamma << target);
  }
  return flags;
}

void UpdateVertexValues(SystemConstants& constants, const RegisterFile& registers,
                        const Inputs& inputs) {
  // The registers hold the factor less one, so 0 stands for a factor of 1 and 3 for a factor of 4.
  constants.br_tessellation_factor_range = {
      registers.Get<float>(reg::VGT_HOS_MIN_TESS_LEVEL) + 1.0f,
      registers.Get<float>(reg::VGT_HOS_MAX_TESS_LEVEL) + 1.0f};
  constants.br_line_loop_closing_index = inputs.line_loop_closing_index;
  constants.br_vertex_index_endian = static_cast<uint32_t>(inputs.index_endian);
  constants.br_vertex_index_offset = registers[reg::VGT_INDX_OFFSET] & xenos::kVertexIndexMask;
  constants.br_vertex_index_min_max = {registers[reg::VGT_MIN_VTX_INDX] & xenos::kVertexIndexMask,
                                       registers[reg::VGT_MAX_VTX_INDX] & xenos::kVertexIndexMask};
  constants.br_ndc_scale = inputs.viewport.ndc_scale;
  constants.br_ndc_offset = inputs.viewport.ndc_offset;

  const auto clip = registers.Get<reg::ClipControl>();
  uint32_t slot = 0;
  // Enabled planes are packed into the first slots, and `planes & (planes - 1)` drops the lowest
  // set bit each time. With user_planes 0b10100, planes 2 and 4 go to slots 0 and 1, read from 8
  // and 16 registers past the first. Slots after the last enabled plane are not cleared.
  for (uint32_t planes = clip.clip_disable ? 0u : clip.user_planes; planes; planes &= planes - 1) {
    constants.br_user_clip_planes[slot++] =
        GetFloats<4>(registers, reg::PA_CL_UCP_0_X + 4 * tzcnt(planes));
  }
}

void UpdatePointValues(SystemConstants& constants, const RegisterFile& registers,
                       const Inputs& inputs) {
  // Sizes are in eighths of a pixel, so 12 gives 1.5.
  const auto pixels = [](uint32_t eighths) { return static_cast<float>(eighths) / 8; };
  // NDC is 2 units wide, so the radius of a point d pixels across is d / 2 * 2 / extent, or d /
  // extent. The scale takes guest pixels to host pixels: at scale 2 and extent 1280, a diameter of
  // 8 gives 16 / 1280 = 0.0125. An empty viewport counts as one pixel, to avoid dividing by zero.
  const auto to_radius = [](uint32_t scale, uint32_t extent) {
    return static_cast<float>(scale) / static_cast<float>(std::max(extent, 1u));
  };
  const auto limits = registers.Get<reg::PointLimits>();
  const auto size = registers.Get<reg::PointSize>();
  constants.br_point_vertex_diameter_min = pixels(limits.min_size);
  constants.br_point_vertex_diameter_max = pixels(limits.max_size);
  constants.br_point_constant_diameter = {pixels(size.width), pixels(size.height)};
  constants.br_point_screen_diameter_to_ndc_radius = {
      to_radius(inputs.edram.scale_x, inputs.viewport.width),
      to_radius(inputs.edram.scale_y, inputs.viewport.height)};
}

float GetExponentBias(reg::ColorInfo color, const Inputs& inputs) {
  // The host's 16-bit targets end at 1, the guest's at 32.
  const bool is_compressed = !inputs.uses_interlock && cvars::snorm16_render_target_full_range() &&
                             (color.format == ColorRenderTargetFormat::k_16_16 ||
                              color.format == ColorRenderTargetFormat::k_16_16_16_16);
  // Going from a range of 32 to a range of 1 divides by 2 to the power of 5.
  const int32_t exponent = color.exponent_bias - (is_compressed ? 5 : 0);
  // Builds 2 to the power of the exponent directly as float bits: 127 is the exponent's bias and
  // 23 the width of the mantissa. A bias of 2 on a compressed target gives -3, hence 0.125. This
  // holds while 127 + exponent is within 1 to 254.
  return std::bit_cast<float>((127 + exponent) << 23);
}

void UpdatePixelValues(SystemConstants& constants, const RegisterFile& registers,
                       const Inputs& inputs) {
  // Enabling has a bit of its own, so that offsets of 0 with alpha to mask on, 0x100, differ from
  // alpha to mask off, 0.
  constexpr uint32_t kAlphaToMaskEnabled = 0x100;
  const xenos::MsaaSamples samples = registers.Get<reg::SurfaceInfo>().msaa_samples;
  const auto control = registers.Get<reg::ColorControl>();
  // The logarithms are for width, then height: {0, 0} for one sample, {0, 1} for two and {1, 1}
  // for four. The comparisons depend on the order of the enumerators.
  constants.br_sample_count_log2 = {samples >= xenos::MsaaSamples::k4X,
                                    samples >= xenos::MsaaSamples::k2X};
  constants.br_alpha_test_reference = registers.Get<float>(reg::RB_ALPHA_REF);
  constants.br_alpha_to_mask =
      FlagIf(control.alpha_to_mask_enable, control.alpha_to_mask_offsets | kAlphaToMaskEnabled);
  for (uint32_t target = 0; target < xenos::kMaxColorRenderTargets; ++target) {
    constants.br_color_exp_bias[target] = GetExponentBias(GetColorInfo(registers, target), inputs);
  }
}

// Returns whether a target that is written begins where the depth does.
bool UpdateEdramColorValues(SystemConstants& constants, const RegisterFile& registers,
                            const Inputs& inputs) {
  constexpr uint32_t kBlendFields = 0x1FFF1FFF;
  bool overlaps_depth = false;
  for (uint32_t target = 0; target < xenos::kMaxColorRenderTargets; ++target) {
    const reg::ColorInfo color = GetColorInfo(registers, target);
    // The colour mask has four bits for each target. From 0x00F0, target 0 gets 0 and target 1
    // gets 0b1111.
    const PsiColorFormatInfo format = RenderTargetCache::GetPsiColorFormatInfo(
        color.format, inputs.color_mask >> 4 * target & 0b1111);
    // Each row holds two targets of two words each, so target 3 goes to row 1, elements 2 and 3.
    // The mask is stored even for a target that is not written, since it is what tells the shader
    // to keep the old contents.
    std::ranges::copy(format.keep_mask,
                      &constants.br_edram_rt_keep_mask[target / 2][target % 2 * 2]);
    // Only when both words are all ones is nothing written. Such a target's other constants are
    // left as they were, and it cannot count as overlapping the depth.
    if ((format.keep_mask[0] & format.keep_mask[1]) == UINT32_MAX) continue;
    overlaps_depth |= color.base == registers.Get<reg::DepthInfo>().base;
    constants.br_edram_rt_base_dwords_scaled[target] = color.base * inputs.edram.tile_size();
    constants.br_edram_rt_format_flags[target] = GetEdramRTFormatFlags(color.format);
    constants.br_edram_rt_clamp[target] = format.clamp;
    constants.br_edram_rt_blend_factors_ops[target] =
        registers[reg::BlendControl::kIndices[target]] & kBlendFields;
  }
  constants.br_edram_blend_constant = GetFloats<4>(registers, reg::RB_BLEND_RED);
  return overlaps_depth;
}

void UpdateEdramPolygonOffsets(SystemConstants& constants, const RegisterFile& registers,
                               const Inputs& inputs) {
  // The guest's slope is per sixteenth of its pixel.
  const float slope_unit =
      static_cast<float>(std::max(inputs.edram.scale_x, inputs.edram.scale_y)) / 16;
  // The scale and the offset are in two consecutive registers, and only the first depends on
  // resolution. At a scale of 2 the unit is 2 / 16, so a guest slope of 8 becomes 1. A disabled
  // offset gives zeros, which must be stored to replace those of an earlier draw.
  const auto offset = [&](bool is_enabled, uint32_t scale_register) {
    const auto values =
        is_enabled ? GetFloats<2>(registers, scale_register) : std::array<float, 2>{};
    return std::array{values[0] * slope_unit, values[1]};
  };
  const auto mode = registers.Get<reg::RasterizerMode>();
  // Points and lines have their own enable bit but use the front registers. Their back values
  // repeat the front ones, so it makes no difference which face the shader picks.
  constants.br_edram_poly_offset_front =
      offset(inputs.is_polygonal ? mode.polygon_offset_front : mode.polygon_offset_para,
             reg::PA_SU_POLY_OFFSET_FRONT_SCALE);
  constants.br_edram_poly_offset_back =
      inputs.is_polygonal ? offset(mode.polygon_offset_back, reg::PA_SU_POLY_OFFSET_BACK_SCALE)
                          : constants.br_edram_poly_offset_front;
}

void UpdateEdramStencil(SystemConstants& constants, const RegisterFile& registers,
                        const Inputs& inputs) {
  // A function and three operations for each face.
  constexpr uint32_t kFrontShift = 8, kBackShift = 20, kFaceMask = 0xFFF;
  // A function and three operations of 3 bits each make 12 bits: bits 8 to 19 for the front face
  // and 20 to 31 for the back.
  const auto face = [&](uint32_t reference_register, uint32_t shift) {
    const auto stencil = registers.Get<reg::StencilRefMask>(reference_register);
    return std::array<uint32_t, 4>{stencil.reference, stencil.read_mask, stencil.write_mask,
                                   reg::ToWord(inputs.depth_control) >> shift & kFaceMask};
  };
  const auto front = face(reg::RB_STENCILREFMASK, kFrontShift);
  // Without separate back face state, or for points and lines, the front values are stored for
  // both faces.
  const bool has_back = inputs.is_polygonal && inputs.depth_control.back_face_enable;
  constants.br_edram_stencil = {front,
                                has_back ? face(reg::RB_STENCILREFMASK_BF, kBackShift) : front};
}

uint32_t GetEdramDepthStencilFlags(reg::DepthControl depth, reg::ColorControl color) {
  // Alpha test and alpha to mask can still drop samples after the shader has run. Depth or stencil
  // written early would then remain for samples that were never drawn, so early writing is allowed
  // only when both are out of play.
  const bool alpha_keeps_all =
      GetAlphaFunction(color) == CompareFunction::kAlways && !color.alpha_to_mask_enable;
  // With depth testing off the function becomes kAlways and the write flag is withheld, so that a
  // draw with stencil alone passes the depth test and leaves the depth unchanged.
  return kRovDepthStencil |
         PassFlags(depth.depth_enable ? depth.depth_function : CompareFunction::kAlways,
                   kRovDepthPassIfLess) |
         FlagIf(depth.depth_enable && depth.depth_write, kRovDepthWrite) |
         FlagIf(depth.stencil_enable, kRovStencilTest) |
         FlagIf(alpha_keeps_all, kRovDepthStencilEarlyWrite);
}

void UpdateEdramValues(SystemConstants& constants, const RegisterFile& registers,
                       const Inputs& inputs) {
  // Takes the pitch from pixels to samples, and so needs UpdatePixelValues to have run. With four
  // samples, 1280 pixels become 2560 samples.
  const uint32_t pitch_samples = uint32_t{registers.Get<reg::SurfaceInfo>().pitch}
                                 << constants.br_sample_count_log2[0];
  // The guest's pitch is divided by the width of an unscaled tile, a partial tile counting as a
  // whole one. The resolution scale comes in only through tile_size().
  constants.br_edram_32bpp_tile_pitch_dwords_scaled =
      DivideRoundingUp(pitch_samples, EdramLayout{}.tile_width()) * inputs.edram.tile_size();
  constants.br_edram_depth_base_dwords_scaled =
      registers.Get<reg::DepthInfo>().base * inputs.edram.tile_size();
  UpdateEdramPolygonOffsets(constants, registers, inputs);

  const bool color_overlaps_depth = UpdateEdramColorValues(constants, registers, inputs);
  const reg::DepthControl depth = inputs.depth_control;
  // If a written colour target begins where the depth does, depth and stencil are given up and the
  // colour is kept. No flag needs clearing, because br_flags was assigned afresh for this draw and
  // the depth and stencil flags are added only below.
  if (color_overlaps_depth || !(depth.depth_enable || depth.stencil_enable)) return;
  constants.br_flags |= GetEdramDepthStencilFlags(depth, registers.Get<reg::ColorControl>());
  if (depth.stencil_enable) UpdateEdramStencil(constants, registers, inputs);
}

}  // namespace

void UpdateSystemConstantValues(SystemConstants& constants, const RegisterFile& registers,
                                const Inputs& inputs) {
  constants.br_flags = GetFlags(registers, inputs);
  UpdateVertexValues(constants, registers, inputs);
  if (registers.Get<reg::DrawInitiator>().primitive_type == PrimitiveType::kPointList) {
    UpdatePointValues(constants, registers, inputs);
  }
  UpdatePixelValues(constants, registers, inputs);
  if (inputs.uses_interlock) UpdateEdramValues(constants, registers, inputs);
}

void UpdateTextureConstantValues(SystemConstants& constants, const TextureCache& textures,
                                 uint32_t used_texture_mask) {
  // Each texture has one byte, addressed across the constant's words. On a little-endian host,
  // texture 5 takes bits 8 to 15 of the second word. Bytes of unused textures keep their old
  // values, whereas the resolution mask is rebuilt from zero.
  auto* const signs = reinterpret_cast<uint8_t*>(&constants.br_texture_swizzled_signs);
  constants.br_textures_resolution_scaled = 0;
  // Visits only the set bits, lowest first: 0b10010 gives textures 1 and 4. An empty mask leaves
  // just the cleared resolution mask.
  for (; used_texture_mask; used_texture_mask &= used_texture_mask - 1) {
    const uint32_t index = tzcnt(used_texture_mask);
    const TextureCache::FetchBinding& binding = textures.binding(index);
    signs[index] = binding.signs;
    constants.br_textures_resolution_scaled |= FlagIf(binding.is_resolution_scaled(), 1u << index);
  }
}

}  // namespace orvane::graphics::d3d12
