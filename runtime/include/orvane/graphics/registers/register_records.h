// The registers that hold bit fields, as records of one word each:
//
//   const auto surface = registers.Get<reg::SurfaceInfo>();
//   const auto color = registers.Get<reg::ColorInfo>(reg::ColorInfo::kIndices[target]);
//   if (surface.msaa_samples == xenos::MsaaSamples::k4X) ...
//
// Fields lie from bit 0 upwards, and every bit belongs to one, so reg::ToWord and reg::FromWord
// lose nothing. Fields of a const record can be passed to the log. Registers without a record hold
// one number: registers[index], or registers.Get<float>(index).
#pragma once

#include <orvane/graphics/registers/register_names.h>
#include <orvane/graphics/registers/xenos.h>

#include <bit>
#include <cstdint>

namespace orvane::graphics::reg {

// bit_cast compiles only while the record is trivially copyable and exactly four bytes, so a field
// that pushes the total past 32 bits stops the build. Too few bits would still compile but leave
// padding without a defined value, which is why gaps are named as unused fields.
// RegisterFile::Set(record) stores what this returns.
template <typename Record>
uint32_t ToWord(Record record) {
  return std::bit_cast<uint32_t>(record);
}
// The record type can't be deduced from a plain word, so callers name it, as in
// FromWord<SurfaceInfo>(word). Any word is accepted; nothing checks that an enum field holds a
// value that has an enumerator.
template <typename Record>
Record FromWord(uint32_t word) {
  return std::bit_cast<Record>(word);
}

// Vertices and primitives

struct DrawInitiator {
  // RegisterFile takes kIndex as the default index of Get<Record>() and as the destination of
  // Set(record), so a record that has one needs no index from its caller.
  static constexpr uint32_t kIndex = VGT_DRAW_INITIATOR;

  // Relies on the numeric order of PrimitiveType: kLinePatch and every value above it count as
  // explicit even when major_mode is 0. Renumbering that enum would change the result here.
  bool is_major_mode_explicit() const {
    return major_mode != 0 || primitive_type >= xenos::PrimitiveType::kLinePatch;
  }

  xenos::PrimitiveType primitive_type : 6;
  xenos::SourceSelect source_select : 2;
  uint32_t major_mode : 2;
  uint32_t unused_10 : 1;
  xenos::IndexFormat index_format : 1;
  uint32_t unused_12 : 4;
  // Sixteen bits end at 65535, while the count in DmaSize has 24 bits and reaches 16777215.
  uint32_t index_count : 16;
};

// Of the index buffer at VGT_DMA_BASE.
struct DmaSize {
  static constexpr uint32_t kIndex = VGT_DMA_SIZE;

  // The field is two bits wide, so only the values 0 to 3 can come out. CopyDestInfo keeps the
  // same enum in three bits.
  xenos::Endian endian() const { return xenos::Endian{endian_bits}; }

  uint32_t index_count : 24;
  uint32_t unused_24 : 6;
  uint32_t endian_bits : 2;
};

struct OutputPathControl {
  static constexpr uint32_t kIndex = VGT_OUTPUT_PATH_CNTL;

  xenos::OutputPath path : 2;
  uint32_t unused_2 : 30;
};

struct TessellationControl {
  static constexpr uint32_t kIndex = VGT_HOS_CNTL;

  xenos::TessellationMode mode : 2;
  uint32_t unused_2 : 30;
};

// Shaders

struct ProgramControl {
  static constexpr uint32_t kIndex = SQ_PROGRAM_CNTL;

  uint32_t vertex_registers_m1 : 6;
  uint32_t unused_6 : 2;
  uint32_t pixel_registers_m1 : 6;
  uint32_t unused_14 : 4;
  bool generates_parameters : 1;
  uint32_t unused_19 : 5;
  xenos::VertexExportMode vertex_export_mode : 3;
  uint32_t unused_27 : 5;
};

struct ContextMisc {
  static constexpr uint32_t kIndex = SQ_CONTEXT_MISC;

  uint32_t unused_0 : 2;
  xenos::SampleControl sample_control : 2;
  uint32_t unused_4 : 4;
  uint32_t parameter_interpolator : 8;
  uint32_t unused_16 : 16;
};

struct InterpolatorControl {
  static constexpr uint32_t kIndex = SQ_INTERPOLATOR_CNTL;

  uint32_t unused_0 : 16;
  uint32_t sampling_pattern : 16;  // one bit for each interpolator, set for the centre
};

// SQ_VS_CONST and SQ_PS_CONST: the float constants that a kind of shader sees.
struct ConstantRange {
  // Two registers share this layout, so there is no kIndex: Get needs the index passed, and
  // writing goes through Set(index, ToWord(range)).
  uint32_t base : 9;
  uint32_t unused_9 : 3;
  // The last constant itself, not a count: base 256 with last 255 covers 256 constants, 256 to
  // 511. The sum can reach 1022, beyond the 512 constants of the bank, so users have to bound it.
  uint32_t last : 9;  // counted from the base
  uint32_t unused_21 : 11;
};

// Clipping and rasterization

struct ClipControl {
  static constexpr uint32_t kIndex = PA_CL_CLIP_CNTL;

  uint32_t user_planes : 6;
  uint32_t unused_6 : 8;
  uint32_t point_clip_mode : 2;
  bool clip_disable : 1;
  bool user_planes_cull_only : 1;
  uint32_t unused_18 : 1;
  bool direct3d_clip_space : 1;
  uint32_t unused_20 : 1;
  bool vertex_kill_or : 1;
  uint32_t unused_22 : 10;
};

struct ViewportControl {
  static constexpr uint32_t kIndex = PA_CL_VTE_CNTL;

  bool x_scale_enable : 1;
  bool x_offset_enable : 1;
  bool y_scale_enable : 1;
  bool y_offset_enable : 1;
  bool z_scale_enable : 1;
  bool z_offset_enable : 1;
  uint32_t unused_6 : 2;
  bool xy_divided_by_w : 1;
  bool z_divided_by_w : 1;
  bool w_not_reciprocal : 1;
  uint32_t unused_11 : 21;
};

struct RasterizerMode {
  static constexpr uint32_t kIndex = PA_SU_SC_MODE_CNTL;

  // Culling has a bit for each face, so both can be set at once. Which winding they apply to
  // depends on front_is_clockwise, so the three have to be read together.
  bool cull_front : 1;
  bool cull_back : 1;
  bool front_is_clockwise : 1;
  xenos::PolygonMode polygon_mode : 2;
  xenos::PolygonType front_type : 3;
  xenos::PolygonType back_type : 3;
  bool polygon_offset_front : 1;
  bool polygon_offset_back : 1;
  bool polygon_offset_para : 1;  // for points and lines
  uint32_t unused_14 : 2;
  bool vertex_window_offset : 1;
  uint32_t unused_17 : 4;
  bool primitive_reset : 1;
  uint32_t unused_22 : 10;
};

struct VertexControl {
  static constexpr uint32_t kIndex = PA_SU_VTX_CNTL;

  bool pixel_center : 1;  // set: at halves. Clear: at whole numbers
  uint32_t unused_1 : 31;
};

// Diameters in eighths of a pixel, here and in the limits.
struct PointSize {
  static constexpr uint32_t kIndex = PA_SU_POINT_SIZE;

  // Height is in the low half: 0x00100008 is 16 eighths wide and 8 high, or 2 by 1 pixels.
  uint32_t height : 16;
  uint32_t width : 16;
};

struct PointLimits {
  static constexpr uint32_t kIndex = PA_SU_POINT_MINMAX;

  uint32_t min_size : 16;
  uint32_t max_size : 16;
};

struct WindowOffset {
  static constexpr uint32_t kIndex = PA_SC_WINDOW_OFFSET;

  // Signed, so reading extends bit 14: 0x7FFF comes out as -1, and the range is -16384 to 16383.
  int32_t x : 15;
  uint32_t unused_15 : 1;
  int32_t y : 15;
  uint32_t unused_31 : 1;
};

struct WindowScissorTopLeft {
  static constexpr uint32_t kIndex = PA_SC_WINDOW_SCISSOR_TL;

  uint32_t x : 14;
  uint32_t unused_14 : 2;
  uint32_t y : 14;
  uint32_t unused_30 : 1;
  // The bottom right record has no such bit, so whoever builds the rectangle must take it from
  // this corner.
  bool window_offset_disable : 1;
};

struct WindowScissorBottomRight {
  static constexpr uint32_t kIndex = PA_SC_WINDOW_SCISSOR_BR;

  uint32_t x : 14;
  uint32_t unused_14 : 2;
  uint32_t y : 14;
  uint32_t unused_30 : 2;
};

struct ScreenScissorTopLeft {
  static constexpr uint32_t kIndex = PA_SC_SCREEN_SCISSOR_TL;

  // Signed, unlike the window scissor, so a corner can lie at negative coordinates.
  int32_t x : 15;
  uint32_t unused_15 : 1;
  int32_t y : 15;
  uint32_t unused_31 : 1;
};

struct ScreenScissorBottomRight {
  static constexpr uint32_t kIndex = PA_SC_SCREEN_SCISSOR_BR;

  int32_t x : 15;
  uint32_t unused_15 : 1;
  int32_t y : 15;
  uint32_t unused_31 : 1;
};

struct VisibilityQuery {
  static constexpr uint32_t kIndex = PA_SC_VIZ_QUERY;

  bool enable : 1;
  uint32_t unused_1 : 6;
  bool kill_pixels : 1;
  uint32_t unused_8 : 24;
};

// Render targets

struct ModeControl {
  static constexpr uint32_t kIndex = RB_MODECONTROL;

  xenos::EdramMode edram_mode : 3;
  uint32_t unused_3 : 29;
};

struct SurfaceInfo {
  static constexpr uint32_t kIndex = RB_SURFACE_INFO;

  // The width in tiles also depends on the samples. Unscaled, 1280 pixels of 32 bits span 16 tiles
  // of 80 words with one sample, but 32 with four, as two of those lie side by side.
  uint32_t pitch : 14;  // in pixels
  uint32_t unused_14 : 2;
  xenos::MsaaSamples msaa_samples : 2;
  uint32_t unused_18 : 14;
};

struct ColorInfo {
  // Indexed by render target. Without a kIndex, Get needs one of these passed, and Set(record)
  // does not compile; use Set(kIndices[target], ToWord(record)).
  static constexpr uint32_t kIndices[] = {RB_COLOR_INFO, RB_COLOR1_INFO, RB_COLOR2_INFO,
                                          RB_COLOR3_INFO};

  // Eleven bits reach 2047, the last of EdramLayout's 2048 tiles, so each value names a tile that
  // exists, though a surface starting there may extend past the end. Unscaled, base 10 is word
  // 12800, as a tile has 1280 words.
  uint32_t base : 11;  // in tiles
  uint32_t unused_11 : 5;
  ColorRenderTargetFormat format : 4;
  // Signed, from -32 to 31: the bits 0x3F read as -1.
  int32_t exponent_bias : 6;
  uint32_t unused_26 : 6;
};

struct DepthInfo {
  static constexpr uint32_t kIndex = RB_DEPTH_INFO;

  uint32_t base : 11;  // in tiles
  uint32_t unused_11 : 5;
  DepthRenderTargetFormat format : 1;
  uint32_t unused_17 : 15;
};

struct DepthControl {
  static constexpr uint32_t kIndex = RB_DEPTHCONTROL;

  bool stencil_enable : 1;
  bool depth_enable : 1;
  bool depth_write : 1;
  uint32_t unused_3 : 1;
  xenos::CompareFunction depth_function : 3;
  // When clear, back faces use the front stencil settings and the back_ fields below have no
  // effect.
  bool back_face_enable : 1;
  xenos::CompareFunction stencil_function : 3;
  xenos::StencilOp stencil_fail : 3;
  xenos::StencilOp stencil_pass : 3;
  xenos::StencilOp stencil_depth_fail : 3;
  xenos::CompareFunction back_stencil_function : 3;
  xenos::StencilOp back_stencil_fail : 3;
  xenos::StencilOp back_stencil_pass : 3;
  xenos::StencilOp back_stencil_depth_fail : 3;
};

// RB_STENCILREFMASK_BF is the same for back faces.
struct StencilRefMask {
  // This is the front register, so Get without an index reads the front values and Set(record)
  // writes only those. For back faces, pass RB_STENCILREFMASK_BF explicitly.
  static constexpr uint32_t kIndex = RB_STENCILREFMASK;

  uint32_t reference : 8;
  uint32_t read_mask : 8;
  uint32_t write_mask : 8;
  uint32_t unused_24 : 8;
};

struct ColorControl {
  static constexpr uint32_t kIndex = RB_COLORCONTROL;

  xenos::CompareFunction alpha_function : 3;
  bool alpha_test_enable : 1;
  bool alpha_to_mask_enable : 1;
  uint32_t unused_5 : 19;
  uint32_t alpha_to_mask_offsets : 8;
};

struct BlendControl {
  static constexpr uint32_t kIndices[] = {RB_BLENDCONTROL0, RB_BLENDCONTROL1, RB_BLENDCONTROL2,
                                          RB_BLENDCONTROL3};

  // Colour fills the low half and alpha the high half in the same layout, 16 bits apart:
  // 0x00010001 puts factor 1 in both sources and 0 in the other fields.
  xenos::BlendFactor color_source : 5;
  xenos::BlendOp color_op : 3;
  xenos::BlendFactor color_dest : 5;
  uint32_t unused_13 : 3;
  xenos::BlendFactor alpha_source : 5;
  xenos::BlendOp alpha_op : 3;
  xenos::BlendFactor alpha_dest : 5;
  uint32_t unused_29 : 3;
};

// Resolves

struct CopyControl {
  static constexpr uint32_t kIndex = RB_COPY_CONTROL;

  // Values 0 to 3 index ColorInfo::kIndices. Test for 4 and above first, since that array has only
  // four entries.
  uint32_t source : 3;  // a colour target, or from 4 on the depth
  uint32_t unused_3 : 1;
  xenos::CopySampleSelect sample_select : 3;
  uint32_t unused_7 : 1;
  // The clear bits are independent of source and of each other, so one word can name a colour
  // source and ask for a depth clear too.
  bool color_clear : 1;
  bool depth_clear : 1;
  uint32_t unused_10 : 10;
  xenos::CopyCommand command : 2;
  uint32_t unused_22 : 10;
};

// In pixels.
struct CopyDestPitch {
  static constexpr uint32_t kIndex = RB_COPY_DEST_PITCH;

  uint32_t pitch : 14;
  uint32_t unused_14 : 2;
  uint32_t height : 14;
  uint32_t unused_30 : 2;
};

struct CopyDestInfo {
  static constexpr uint32_t kIndex = RB_COPY_DEST_INFO;

  xenos::Endian endian : 3;
  bool is_3d : 1;
  uint32_t slice : 3;
  xenos::TextureFormat format : 6;
  uint32_t unused_13 : 3;
  int32_t exponent_bias : 6;
  uint32_t unused_22 : 2;
  bool swap_red_blue : 1;
  uint32_t unused_25 : 7;
};

// What the guest wants made coherent.
struct CoherencyStatus {
  static constexpr uint32_t kIndex = COHER_STATUS_HOST;

  uint32_t unused_0 : 24;
  bool vertex_cache : 1;
  bool texture_cache : 1;
  uint32_t unused_26 : 5;
  // Changing this bit through Get and Set is a load and a separate store of the whole word, not
  // one atomic step. A write from another thread in between would be overwritten, including its
  // cache bits.
  bool is_pending : 1;
};

}  // namespace orvane::graphics::reg
