/*
 * Builds whole drawing steps out of the single state and packet calls: small shaders, a complete
 * setup for a render target, draws, resolves, clears and swaps. Set with a Target comes first,
 * since it resets the state that draws depend on and records the target for Clear. Vertices,
 * indices and the scratch textures of Clear are placed in the stream's arena. Resolve is itself a
 * draw, made in copy mode between two mode changes.
 */
#include <orvane/platform/bits.h>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/testing/bit_fields.h"
#include "graphics/testing/command_stream.h"

namespace orvane::graphics::cmd {
namespace {

uint32_t PitchOf(const Target& target) {
  return AlignUp(target.width, 8);  // resolves go by eight pixels
}

// Counts samples, not pixels, in tiles of 80 by 16. 4X doubles both directions, 2X only the rows,
// and formats of 64 bits take two tiles each. A target of 1280 by 720 takes 16 * 45 = 720 tiles at
// 1X and 32 * 90 = 2880 at 4X.
uint32_t CountColorTiles(const Target& target) {
  const uint32_t columns = PitchOf(target) * (target.samples == xenos::MsaaSamples::k4X ? 2 : 1);
  const uint32_t rows = target.height * (target.samples == xenos::MsaaSamples::k1X ? 1 : 2);
  const bool is_wide = GetEdramRTFormatFlags(target.format) & kEdramRTFormatFlag64bpp;
  return DivideRoundingUp(columns, 80) * DivideRoundingUp(rows, 16) * (is_wide ? 2 : 1);
}

Rectangle AreaOf(uint32_t width, uint32_t height) {
  return {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

}  // namespace

// Strides and offsets count words, so the second fetch begins after the four words of the
// position. Each export needs its Alloc before it. The second value leaves through interpolator 0,
// which is where PlainPixelShader and TexturePixelShader look for it.
Words PlainVertexShader() {
  using namespace ucode;
  constexpr uint32_t kStride = sizeof(Vertex) / 4;
  return Program({
      Exec({VertexFetch(R(1), R(0, "x"), kDefaultVertexSlot, {.stride = kStride}),
            VertexFetch(R(2), R(0, "x"), kDefaultVertexSlot, {.stride = kStride, .offset = 4})}),
      Alloc(AllocKind::kPosition),
      Exec({Move(Position(), R(1))}),
      Alloc(AllocKind::kInterpolators),
      ExecEnd({Move(Interpolator(0), R(2))}),
  });
}

Words PlainPixelShader() {
  using namespace ucode;
  return Program({Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), R(0))})});
}

// Interpolator 0 arrives in R0 as the texture coordinate, and the fetch then overwrites R0 with
// the texel that is exported.
Words TexturePixelShader(uint32_t slot, TextureDimension dimension) {
  using namespace ucode;
  return Program({Exec({TextureFetch(R(0), R(0, "xyz"), slot, {.dimension = dimension})}),
                  Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), R(0))})});
}

Stream& Stream::Set(const Target& target) {
  // Everything below replaces earlier state, so that nothing is left over from the previous
  // target. State that differs from these defaults must therefore be set after the target.
  target_ = target;
  Set(xenos::EdramMode::kColorDepth).Set(Surface{PitchOf(target), target.samples});
  Set(ColorTarget{.base = target.color_base, .format = target.format});
  // Unless told otherwise, depth begins right behind the colour tiles and wraps at 2048: a colour
  // base of 1500 with 720 tiles puts depth at 172.
  Set(DepthTarget{target.depth_base.value_or((target.color_base + CountColorTiles(target)) % 2048),
                  target.depth_format});
  for (uint32_t slot = 0; slot < xenos::kMaxColorRenderTargets; ++slot) Set(Blend{.slot = slot});
  Set(DepthStencil{}).Set(BlendConstant{}).Set(ColorMask{}).Set(AlphaTest{});
  Set(Scissor{AreaOf(target.width, target.height)}).Set(ScreenScissor{}).Set(WindowOffset{});
  Set(Viewport{.width = static_cast<float>(target.width),
               .height = static_cast<float>(target.height)});
  Set(Clipping{}).Set(PixelCenter{}).Set(Rasterizer{}).Set(Points{});
  return Set(IndexRange{}).Set(Tessellation{}).Set(ShaderState{});
}

Stream& Stream::LoadShaders(const Words& vertex_shader, const Words& pixel_shader) {
  return LoadShader(ShaderType::kVertex, vertex_shader)
      .LoadShader(ShaderType::kPixel, pixel_shader);
}

Stream& Stream::DrawVertices(const std::vector<Vertex>& vertices, xenos::PrimitiveType primitive) {
  return Set(arena_->PutVertices(vertices))
      .Draw({primitive, static_cast<uint32_t>(vertices.size())});
}

Stream& Stream::DrawIndexed(const std::vector<Vertex>& vertices,
                            const std::vector<uint16_t>& indices, xenos::PrimitiveType primitive) {
  Set(arena_->PutVertices(vertices));
  return Draw({.primitive = primitive, .indices = arena_->PutIndices16(indices)});
}

Stream& Stream::Resolve(const Texture& destination, const Copy& copy) {
  if (!destination.is_tiled) throw std::logic_error("Resolves write tiled textures");
  const Rectangle area = copy.area.value_or(AreaOf(destination.width, destination.height));
  std::vector<float> corners;
  // Three corners are enough, because a rectangle list works out the fourth. An area of 64 by 32
  // gives (0, 0), (64, 0) and (64, 32).
  for (const int32_t coordinate :
       {area.left, area.top, area.right, area.top, area.right, area.bottom}) {
    corners.push_back(static_cast<float>(coordinate));
  }
  // This takes over vertex slot 0, so a draw that follows must set its own buffer again, as
  // DrawVertices and DrawIndexed do.
  Set(arena_->PutVertices(corners), 0);

  SetRegisters(
      reg::RB_COPY_CONTROL,
      {Bits(copy.source, 0, 3) | Bits(copy.samples, 4, 3) | Bits(copy.color_clear.has_value(), 8) |
           Bits(copy.depth_clear.has_value(), 9) | Bits(copy.command, 20, 2),
       destination.address,
       Bits(cmd::PitchOf(destination), 0, 14) | Bits(destination.height, 16, 14),
       Bits(destination.endian, 0, 3) | Bits(destination.dimension == TextureDimension::k3D, 3) |
           Bits(copy.slice, 4, 3) | Bits(destination.format, 7, 6) |
           Bits(copy.exponent_bias, 16, 6) | Bits(copy.swaps_red_and_blue, 24)})
      .MarkAddress(1);
  // These are written even without a clear; bits 8 and 9 of the control register decide whether
  // they are used.
  SetRegisters(reg::RB_DEPTH_CLEAR,
               {copy.depth_clear.value_or(0), copy.color_clear.value_or(0), copy.color_clear_lo});

  // Read before the next line, as Set with kCopy overwrites mode_. The last Set restores both the
  // register and the member.
  const xenos::EdramMode mode = mode_;
  return Set(xenos::EdramMode::kCopy).Draw({xenos::PrimitiveType::kRectangleList, 3}).Set(mode);
}

// Clearing is a side effect of resolving, so this copies the whole target to a scratch texture and
// uses up arena space on each call. A value left out leaves its clear bit unset.
Stream& Stream::Clear(std::optional<uint32_t> color, std::optional<uint32_t> depth) {
  if (!target_) throw std::logic_error("Clear needs this stream's Target");
  return Resolve(arena_->Allocate({.width = target_->width, .height = target_->height}),
                 {.color_clear = color, .color_clear_lo = color.value_or(0), .depth_clear = depth});
}

Stream& Stream::Swap(const Texture& front_buffer) {
  // The swap packet gives only an address and a size, so the full description goes into texture
  // slot 0 first, replacing the texture that was there.
  return Set(front_buffer, 0)
      .SwapPacket(front_buffer.address, front_buffer.width, front_buffer.height);
}

}  // namespace orvane::graphics::cmd
