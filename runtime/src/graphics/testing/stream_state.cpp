/*
 * Encodes structs of graphics state into the bit fields of GPU registers and fetch constants, and
 * appends the writes to the stream. Most Set overloads replace whole registers, so a field left at
 * its default overwrites what an earlier call had put there. Optional members usually drive an
 * enable bit as well as the value beside it. Words that hold guest addresses are marked, at
 * positions that depend on whether a bank word precedes them in the payload.
 */
#include <string_view>

#include "graphics/testing/bit_fields.h"
#include "graphics/testing/command_stream.h"

namespace orvane::graphics::cmd {
namespace {

// The fields have 15 bits and hold a sign, so each coordinate can run from -16384 to 16383.
uint32_t SignedPoint(int32_t x, int32_t y) {
  return Bits(x, 0, 15) | Bits(y, 16, 15);
}

// The fields have 14 bits and no sign, for 0 to 16383. A negative coordinate becomes a huge number
// in the cast and doesn't fit.
uint32_t UnsignedPoint(int32_t x, int32_t y) {
  return Bits(static_cast<uint32_t>(x), 0, 14) | Bits(static_cast<uint32_t>(y), 16, 14);
}

// Fixed point with three fractional bits, cut off rather than rounded: 1.3 becomes 10, which is
// 1.25. The pair 1 and 2 gives 0x00100008. Values must be at least 0 and below 8192.
uint32_t Eighths(float low, float high) {
  return Bits(static_cast<uint32_t>(low * 8), 0, 16) |
         Bits(static_cast<uint32_t>(high * 8), 16, 16);
}

// Uses 12 bits, so that the front face's fit at bit 8 of RB_DEPTHCONTROL and the back face's at
// bit 20 without touching.
uint32_t StencilOps(const StencilFace& face) {
  return Bits(face.function, 0, 3) | Bits(face.fail, 3, 3) | Bits(face.pass, 6, 3) |
         Bits(face.depth_fail, 9, 3);
}

uint32_t StencilMasks(const StencilFace& face) {
  return Bits(face.reference, 0, 8) | Bits(face.read_mask, 8, 8) | Bits(face.write_mask, 16, 8);
}

// Uses 13 bits and so fits in either half of a blend register, the low one for colour and the high
// one for alpha.
uint32_t BlendHalf(xenos::BlendFactor source, xenos::BlendOp op, xenos::BlendFactor dest) {
  return Bits(source, 0, 5) | Bits(op, 5, 3) | Bits(dest, 8, 5);
}

// Sizes are stored less one, so each must be at least 1, and the split of the word depends on the
// dimension. A 2D texture of 1280 by 720 gives 1279 | 719 << 13, or 0x59E4FF. Outside 3D the depth
// has only 6 bits, enough for 64 layers.
uint32_t SizeWord(const Texture& texture) {
  const uint32_t width = texture.width - 1, height = texture.height - 1, depth = texture.depth - 1;
  switch (texture.dimension) {
    case TextureDimension::k1D:
      return Bits(width, 0, 24);
    case TextureDimension::k3D:
      return Bits(width, 0, 11) | Bits(height, 11, 11) | Bits(depth, 22, 10);
    default:
      return Bits(width, 0, 13) | Bits(height, 13, 13) | Bits(depth, 26, 6);
  }
}

// The address is ORed into a word whose low bits hold other fields, which works only while its own
// low bits are zero. Address 0 passes, as for a texture without mips.
uint32_t PageField(uint32_t address) {
  if (address % Arena::kPageSize) throw std::logic_error("Textures begin with a page");
  return address;
}

}  // namespace

std::array<uint32_t, 2> VertexBuffer::Words() const {
  // Dividing by 4 and shifting by 2 leaves the address where it was, minus its low two bits, which
  // make room for the type. The size in bytes shares its word with the endianness in the same way.
  return {Bits(type, 0, 2) | Bits(address / 4, 2, 30), Bits(endian, 0, 2) | Bits(size / 4, 2, 24)};
}

std::array<uint32_t, 4> ExportStream::Words() const {
  // Adding a whole number to 2^23 changes only the low bits.
  constexpr uint32_t kMarker = 0x96u << 23;
  const uint32_t layout = Bits(xenos::TextureFormat::k_32_32_32_32_FLOAT, 8, 6) |
                          Bits(xenos::Endian::kSwapBytesIn32, 0, 3);
  // The marker is 2^23 as a float, so a count of 6 gives 0x4B000006, which reads as 8388614.0. The
  // count must stay below 2^23, or it would run into the exponent. The first word holds the
  // address in words: 0x1000 becomes 0x40000400.
  return {1u << 30 | address / 4, kMarker, kMarker | layout, kMarker | element_count};
}

std::array<uint32_t, 6> Texture::Words() const {
  uint32_t sign_bits = 0, selectors = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    sign_bits |= Bits(signs[i], 2 + 2 * i, 2);
    // The position in the string is the selector's number, so x to w are 0 to 3, and the constants
    // 0 and 1 are 4 and 5. The swizzle xyz1 gives 0x1510. It must name four components, since at
    // throws on a shorter one.
    selectors |= Bits(std::string_view("xyzw01").find(swizzle.at(i)), 1 + 3 * i, 3);
  }
  // A 2D texture with depth is a stack of layers and needs a flag of its own; for a 3D texture the
  // dimension already says what the depth means.
  const bool is_stacked = dimension == TextureDimension::k2D && depth > 1;
  // The pitch is stored in units of 32, so 1280 becomes 40. The bias of the level of detail counts
  // in 1/32 and is converted as a signed number, so that -0.5 becomes -16.
  return {Bits(type, 0, 2) | sign_bits | Bits(clamp[0], 10, 3) | Bits(clamp[1], 13, 3) |
              Bits(clamp[2], 16, 3) | Bits(PitchOf(*this) / 32, 22, 9) | Bits(is_tiled, 31),
          Bits(format, 0, 6) | Bits(endian, 6, 2) | Bits(is_stacked, 10) | PageField(address),
          SizeWord(*this),
          selectors | Bits(exponent_bias, 13, 6) | Bits(mag_filter, 19, 2) |
              Bits(min_filter, 21, 2) | Bits(mip_filter, 23, 2) | Bits(aniso_filter, 25, 3),
          Bits(filters_between_layers, 0) | Bits(filters_between_layers, 1) |
              Bits(min_level, 2, 4) | Bits(max_level, 6, 4) |
              Bits(static_cast<int32_t>(lod_bias * 32), 12, 10),
          Bits(border_color, 0, 2) | Bits(dimension, 9, 2) | Bits(has_packed_mips, 11) |
              PageField(mip_address)};
}

Stream& Stream::Set(const VertexBuffer& buffer, uint32_t slot) {
  const auto words = buffer.Words();
  // A vertex buffer takes two words of the fetch constants and a texture six, and they share the
  // same storage: texture slot 1 covers vertex slots 3 to 5. The bank word comes first in this
  // payload, so the address is at 1.
  return SetConstants(Bank::kFetch, 2 * slot, {words[0], words[1]}).MarkAddress(1);
}

Stream& Stream::Set(const Texture& texture, uint32_t slot) {
  const auto words = texture.Words();
  // Written as plain registers without a bank word, so the positions match those in
  // Texture::Words. Zero addresses stand for none and aren't marked.
  return SetRegisters(reg::SHADER_CONSTANT_FETCH_00_0 + 6 * slot, Words(words.begin(), words.end()))
      .MarkAddress(1, texture.address != 0)
      .MarkAddress(5, texture.mip_address != 0);
}

Stream& Stream::Set(xenos::EdramMode mode) {
  // Remembered so that Resolve can switch to copying and then return to the mode in use.
  mode_ = mode;
  return SetRegister(reg::RB_MODECONTROL, Bits(mode, 0, 3));
}

Stream& Stream::Set(const Surface& surface) {
  return SetRegister(reg::RB_SURFACE_INFO,
                     Bits(surface.pitch, 0, 14) | Bits(surface.samples, 16, 2));
}

Stream& Stream::Set(const ColorTarget& target) {
  // The register of slot 0 stands apart from the others, which follow each other from slot 1: slot
  // 2 is RB_COLOR1_INFO + 1.
  return SetRegister(
      target.slot == 0 ? reg::RB_COLOR_INFO : reg::RB_COLOR1_INFO + target.slot - 1,
      Bits(target.base, 0, 12) | Bits(target.format, 16, 4) | Bits(target.exponent_bias, 20, 6));
}

Stream& Stream::Set(const DepthTarget& target) {
  return SetRegister(reg::RB_DEPTH_INFO, Bits(target.base, 0, 12) | Bits(target.format, 16));
}

Stream& Stream::Set(const DepthStencil& tests) {
  const StencilFace front = tests.stencil.value_or(StencilFace{});
  const StencilFace back = tests.back_stencil.value_or(StencilFace{});
  // Either stencil face turns the stencil test on, and a missing one gets the defaults of
  // StencilFace. Without a depth test the write bit stays clear even if depth_write is set.
  return SetRegister(reg::RB_DEPTHCONTROL,
                     Bits(tests.stencil || tests.back_stencil, 0) |
                         Bits(tests.depth.has_value(), 1) |
                         Bits(tests.depth && tests.depth_write, 2) |
                         Bits(tests.depth.value_or(xenos::CompareFunction::kAlways), 4, 3) |
                         Bits(tests.back_stencil.has_value(), 7) | StencilOps(front) << 8 |
                         StencilOps(back) << 20)
      .SetRegister(reg::RB_STENCILREFMASK, StencilMasks(front))
      .SetRegister(reg::RB_STENCILREFMASK_BF, StencilMasks(back));
}

Stream& Stream::Set(const Blend& blend) {
  // Alpha takes over the colour's setting for each part left out, so giving only alpha_dest keeps
  // the source and operation the same for both.
  const uint32_t alpha =
      BlendHalf(blend.alpha_source.value_or(blend.source), blend.alpha_op.value_or(blend.op),
                blend.alpha_dest.value_or(blend.dest));
  return SetRegister(
      blend.slot == 0 ? reg::RB_BLENDCONTROL0 : reg::RB_BLENDCONTROL1 + blend.slot - 1,
      BlendHalf(blend.source, blend.op, blend.dest) | alpha << 16);
}

Stream& Stream::Set(const BlendConstant& constant) {
  return SetFloats(reg::RB_BLEND_RED, {constant.color.begin(), constant.color.end()});
}

Stream& Stream::Set(const ColorMask& mask) {
  return SetRegister(reg::RB_COLOR_MASK, Bits(mask.components, 0, 16));
}

Stream& Stream::Set(const AlphaTest& test) {
  return SetRegister(reg::RB_COLORCONTROL,
                     Bits(test.function.value_or(xenos::CompareFunction::kAlways), 0, 3) |
                         Bits(test.function.has_value(), 3) | Bits(test.alpha_to_mask, 4) |
                         Bits(test.alpha_to_mask_offsets, 24, 8))
      .SetFloats(reg::RB_ALPHA_REF, {test.reference});
}

Stream& Stream::Set(const Scissor& scissor) {
  const Rectangle& area = scissor.area;
  return SetRegisters(reg::PA_SC_WINDOW_SCISSOR_TL,
                      {UnsignedPoint(area.left, area.top) | Bits(scissor.ignores_window_offset, 31),
                       UnsignedPoint(area.right, area.bottom)});
}

Stream& Stream::Set(const ScreenScissor& scissor) {
  const Rectangle& area = scissor.area;
  return SetRegisters(reg::PA_SC_SCREEN_SCISSOR_TL,
                      {SignedPoint(area.left, area.top), SignedPoint(area.right, area.bottom)});
}

Stream& Stream::Set(const WindowOffset& offset) {
  return SetRegister(reg::PA_SC_WINDOW_OFFSET, SignedPoint(offset.x, offset.y));
}

Stream& Stream::Set(const Viewport& viewport) {
  // Clip space runs from -1 to 1, hence half the size as scale and the middle as offset. The y
  // scale is negative because clip space points up and rows count down: with a height of 720 at y
  // 0, clip y 1 lands at 1 * -360 + 360 = 0, the top row.
  const float x_scale = viewport.width / 2, y_scale = viewport.height / 2;
  // All scales and offsets apply, and w is what the shader says.
  return SetRegister(reg::PA_CL_VTE_CNTL, Bits(0x3Fu, 0, 6) | Bits(true, 10))
      .SetFloats(reg::PA_CL_VPORT_XSCALE,
                 {x_scale, viewport.x + x_scale, -y_scale, viewport.y + y_scale,
                  viewport.max_depth - viewport.min_depth, viewport.min_depth});
}

Stream& Stream::Set(const PixelCoordinates&) {
  // None applies, and nothing is divided by w.
  return SetRegister(reg::PA_CL_VTE_CNTL, Bits(7u, 8, 3)).Set(Clipping{.is_disabled = true});
}

Stream& Stream::Set(const Clipping& clipping) {
  return SetRegister(reg::PA_CL_CLIP_CNTL,
                     Bits(clipping.user_planes, 0, 6) | Bits(clipping.point_mode, 14, 2) |
                         Bits(clipping.is_disabled, 16) | Bits(clipping.user_planes_cull_only, 17) |
                         Bits(clipping.is_direct3d, 19) | Bits(clipping.vertex_kill_or, 21));
}

// Only writes the plane's four floats. Which planes apply is up to Clipping::user_planes.
Stream& Stream::SetClipPlane(uint32_t number, const Float4& plane) {
  return SetFloats(reg::PA_CL_UCP_0_X + 4 * number, {plane.begin(), plane.end()});
}

Stream& Stream::Set(const PixelCenter& center) {
  return SetRegister(reg::PA_SU_VTX_CNTL, Bits(center.is_at_halves, 0));
}

Stream& Stream::Set(const Rasterizer& rasterizer) {
  // The mode field at bit 3 is zero only when both faces are filled. If just one is drawn as lines
  // or points, the field is 1 and the types of both faces count.
  const bool is_filled = rasterizer.front_type == xenos::PolygonType::kTriangles &&
                         rasterizer.back_type == xenos::PolygonType::kTriangles;
  const PolygonOffset front = rasterizer.front_offset.value_or(PolygonOffset{});
  const PolygonOffset back = rasterizer.back_offset.value_or(PolygonOffset{});
  return SetRegister(reg::PA_SU_SC_MODE_CNTL,
                     Bits(rasterizer.cull_front, 0) | Bits(rasterizer.cull_back, 1) |
                         Bits(rasterizer.front_is_clockwise, 2) | Bits(!is_filled, 3, 2) |
                         Bits(rasterizer.front_type, 5, 3) | Bits(rasterizer.back_type, 8, 3) |
                         Bits(rasterizer.front_offset.has_value(), 11) |
                         Bits(rasterizer.back_offset.has_value(), 12) |
                         Bits(rasterizer.offsets_points_and_lines, 13) |
                         Bits(rasterizer.vertex_window_offset, 16) |
                         Bits(rasterizer.reset_index.has_value(), 21))
      .SetRegister(reg::VGT_MULTI_PRIM_IB_RESET_INDX, rasterizer.reset_index.value_or(0))
      .SetFloats(reg::PA_SU_POLY_OFFSET_FRONT_SCALE,
                 {front.scale, front.offset, back.scale, back.offset});
}

Stream& Stream::Set(const Points& points) {
  return SetRegisters(reg::PA_SU_POINT_SIZE, {Eighths(points.height, points.width),
                                              Eighths(points.min_size, points.max_size)});
}

Stream& Stream::Set(const IndexRange& range) {
  // The order is that of the registers, with the maximum first.
  return SetRegisters(reg::VGT_MAX_VTX_INDX, {range.max, range.min, range.offset});
}

Stream& Stream::Set(const Tessellation& tessellation) {
  // The first register only says whether there is a mode and the second says which one, so the
  // fallback to kDiscrete has no say while the first is 0.
  return SetRegisters(reg::VGT_OUTPUT_PATH_CNTL,
                      {Bits(tessellation.mode.has_value(), 0, 2),
                       Bits(tessellation.mode.value_or(xenos::TessellationMode::kDiscrete), 0, 2)})
      .SetFloats(reg::VGT_HOS_MAX_TESS_LEVEL, {tessellation.max_level, tessellation.min_level});
}

Stream& Stream::Set(const ShaderState& state) {
  const auto constants = [](uint32_t base) { return Bits(base, 0, 9) | Bits(255u, 12, 9); };
  // Register counts are stored less one, so both must be at least 1. The interpolator's number
  // goes into the second word, and its bit in the first tells number 0 from none.
  return SetRegisters(
             reg::SQ_PROGRAM_CNTL,
             {Bits(state.vertex_registers - 1, 0, 6) | Bits(state.pixel_registers - 1, 8, 6) |
                  Bits(state.parameter_interpolator.has_value(), 18) |
                  Bits(state.export_mode, 24, 3),
              Bits(state.sample_control, 2, 2) |
                  Bits(state.parameter_interpolator.value_or(0), 8, 8),
              Bits(state.sampling_pattern, 16, 16)})
      .SetRegisters(reg::SQ_VS_CONST,
                    {constants(state.vertex_constant_base), constants(state.pixel_constant_base)});
}

Stream& Stream::Set(const LoopConstant& loop) {
  return SetConstants(Bank::kLoop, loop.slot,
                      {Bits(loop.count, 0, 8) | Bits(loop.start, 8, 8) | Bits(loop.step, 16, 8)});
}

Stream& Stream::SetConstants(ShaderType type, uint32_t first, const std::vector<Float4>& values) {
  Words words;
  for (const Float4& value : values) {
    for (const float component : value) words.push_back(std::bit_cast<uint32_t>(component));
  }
  // Pixel constants are placed at the default base of ShaderState, not at one set on this stream,
  // so a test that moves the base must allow for the difference in first. Four words make a
  // constant: vertex constant 2 begins at word 8.
  const uint32_t base = type == ShaderType::kPixel ? ShaderState{}.pixel_constant_base : 0;
  return SetConstants(Bank::kFloat, 4 * (base + first), words);
}

Stream& Stream::SetGammaTable(std::span<const std::array<uint16_t, 3>> entries) {
  Words words;
  for (const auto& [red, green, blue] : entries)
    words.push_back(Bits(red, 20, 10) | Bits(green, 10, 10) | Bits(blue, 0, 10));
  // The index must be 0 before the data is fed, as the entries name no position of their own and
  // would otherwise go on from wherever the last write stopped. There must be at least one entry,
  // since a packet can't count zero words.
  return SetRegister(reg::DC_LUT_WRITE_EN_MASK, 7)
      .SetRegister(reg::DC_LUT_RW_INDEX, 0)
      .FeedRegister(reg::DC_LUT_30_COLOR, words);
}

Stream& Stream::SetGammaPieces(std::span<const std::array<GammaPiece, 3>> rows) {
  Words words;
  // Flattened row by row, three words to a row, each with the base in its low half and the delta
  // in its high half.
  for (const auto& row : rows) {
    for (const GammaPiece& piece : row)
      words.push_back(Bits(piece.base, 0, 16) | Bits(piece.delta, 16, 16));
  }
  return SetRegister(reg::DC_LUT_WRITE_EN_MASK, 7)
      .SetRegister(reg::DC_LUT_RW_INDEX, 0)
      .FeedRegister(reg::DC_LUT_PWL_DATA, words);
}

}  // namespace orvane::graphics::cmd
