/*
 * Writes the file of GPU commands that the game loads: a GpuCommands record at place 0, the
 * commands of one frame, and a slot that calls them. WriteGpuCommands allocates the record first,
 * since the commands load from it by field offset. Frame puts its commands into a stream while it
 * is constructed, and each numbered draw starts with With. State set for one draw stays for the
 * next, which is why some methods end by setting a default again. The relocations come last, when
 * all addresses are known.
 */
#include "gpu/gpu_commands.h"

#include <orvane/graphics/command_processor.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <stdexcept>

#include "gpu/shaders.h"
#include "gpu/shapes.h"

namespace sample {
namespace {

using namespace orvane::graphics;  // NOLINT: the file is about it
using xenos::BlendFactor;
using xenos::CompareFunction;
using xenos::PrimitiveType;

constexpr cmd::Rectangle kWholeFrame = {0, 0, kFrameWidth, kFrameHeight};
constexpr uint32_t kEmblemSize = 128;

// Near things have the greater depth. Each resolve leaves zeros behind for the next frame.
constexpr cmd::DepthStencil kNearestWins = {.depth = CompareFunction::kGreater};

const cmd::Texture kFrontBuffer = {
    .width = kFrameWidth, .height = kFrameHeight, .address = kGpuFrontBufferPlace};
const cmd::Texture kEmblem = {
    .width = kEmblemSize, .height = kEmblemSize, .address = kGpuEmblemPlace};

// Of words that the game's code writes: 0xAARRGGBB.
cmd::Texture PlainTexture(uint32_t width, uint32_t height, uint32_t address) {
  // Linear, so that the game can store pixels row by row. The swizzle exchanges red and blue.
  return {
      .width = width, .height = height, .is_tiled = false, .address = address, .swizzle = "zyxw"};
}

cmd::Texture Filtered(cmd::Texture texture) {
  texture.mag_filter = texture.min_filter = texture.mip_filter = TextureFilter::kLinear;
  texture.clamp.fill(xenos::ClampMode::kClampToEdge);
  return texture;
}

std::array<cmd::Float4, 4> Projection() {
  // The die's place in pixels becomes clip units from -1 to 1, with up positive. As w is z +
  // kDieDistance, the last two terms of the first row make kRight * w, so a point with x = 0 lands
  // on kDieColumn at whatever depth. The depth becomes 1 / w, which is greater for nearer points.
  constexpr float kRight = 2 * kDieColumn / kFrameWidth - 1, kUp = 1 - 2 * kDieRow / kFrameHeight;
  return {{{2 * kDieFocalLength / kFrameWidth, 0, kRight, kRight * kDieDistance},
           {0, 2 * kDieFocalLength / kFrameHeight, kUp, kUp * kDieDistance},
           {0, 0, 0, 1},
           {0, 0, 1, kDieDistance}}};
}

// Writes the commands of a frame.
class Frame {
 public:
  explicit Frame(cmd::Arena& arena) : arena_(arena), stream_(arena) {
    SetConstants();
    DrawEmblem();
    // The emblem has a target of its own and must be resolved before the die samples it.
    stream_.Set(cmd::Target{kFrameWidth, kFrameHeight});
    DrawBackdrop();
    DrawGauge();
    DrawDie();
    DrawRing();
    DrawFireflies();
    stream_.Resolve(kFrontBuffer, {.depth_clear = 0});
    // Three draws for the emblem, one each for backdrop and gauge, two for the die, one each for
    // ring and fireflies: 9. The gauge's second draw does not go through With and is not counted.
    if (draw_count_ != kGpuDrawCount) throw std::logic_error("The game expects other draws");
  }

  const cmd::Stream& stream() const { return stream_; }

 private:
  void SetConstants() {
    std::vector<std::array<uint16_t, 3>> ramp(256);
    for (uint32_t level = 0; level < ramp.size(); ++level) ramp[level].fill(Ramp(level));
    // Eight words fill two registers, from angles and then mark_stream, so these fields must stay
    // neighbours.
    stream_.SetGammaTable(ramp)
        .LoadConstants(cmd::Bank::kFloat, 4 * kAngles, {offsetof(GpuCommands, angles), 8})
        .SetConstants(ShaderType::kVertex, kMarkStep, {{0, 1, 0, 0}})
        .LoadConstants(cmd::Bank::kFloat, 4 * kProjection, {offsetof(GpuCommands, projection), 16});
  }

  // Everything for the next draw but its state and its vertices.
  cmd::Stream& With(const cmd::Words& vertex_shader, const cmd::Words& pixel_shader) {
    return stream_.LoadShaders(vertex_shader, pixel_shader)
        .SetConstants(ShaderType::kVertex, kMarkNumber, {{static_cast<float>(draw_count_++)}});
  }

  // The texture of the die's sides, with four samples: a star that a stencil keeps inside a disc.
  void DrawEmblem() {
    // Two buffers of the frame's size lie below, in tiles of 80 by 16 samples. A frame of 1280 by
    // 720 would give 2 * 16 * 45 = 1440.
    constexpr uint32_t kFirstFreeTile = 2 * (kFrameWidth / 80) * (kFrameHeight / 16);
    stream_.Set(cmd::Target{.width = kEmblemSize,
                            .height = kEmblemSize,
                            .format = ColorRenderTargetFormat::k_32_FLOAT,
                            .samples = xenos::MsaaSamples::k4X,
                            .color_base = kFirstFreeTile});
    // The ground is drawn as a float, whose bits are then taken as a colour.
    constexpr uint32_t kGroundBits =
        0x3F000000 | (kEmblemGround & 0xFF) << 16 | (kEmblemGround & 0xFF00) | kEmblemGround >> 16;
    Vertices ground = Corners(kWholeFrame);
    ground.pop_back();
    // Red and blue change places and 0x3F goes on top: 0x112233 becomes 0x3F332211. With that top
    // byte the float lies between 0.5 and 2 and is never a NaN.
    for (cmd::Vertex& corner : ground) corner.value[0] = std::bit_cast<float>(kGroundBits);
    With(FlatShader(), cmd::PlainPixelShader()).DrawVertices(ground, PrimitiveType::kRectangleList);

    // The same tiles, now taken as a colour. The disc sets the stencil to 1, and the star is drawn
    // only where it finds that 1.
    With(FlatShader(), cmd::PlainPixelShader())
        .Set(cmd::ColorTarget{.base = kFirstFreeTile})
        .Set(cmd::DepthStencil{
            .stencil = cmd::StencilFace{.pass = xenos::StencilOp::kReplace, .reference = 1}})
        .DrawVertices(Disc(), PrimitiveType::kTriangleFan);
    With(SpinningShader(), cmd::PlainPixelShader())
        .Set(cmd::DepthStencil{
            .depth = kNearestWins.depth,
            .stencil = cmd::StencilFace{.function = CompareFunction::kEqual, .reference = 1}})
        .DrawVertices(Star())
        .Resolve(kEmblem, {.samples = xenos::CopySampleSelect::k0123, .depth_clear = 0});
  }

  void DrawBackdrop() {
    Vertices corners = Corners(kWholeFrame);
    corners.pop_back();
    With(FlatShader(), cmd::TexturePixelShader(kTextureSlot))
        .LoadConstants(cmd::Bank::kFetch, 6 * kTextureSlot, {offsetof(GpuCommands, backdrop), 6})
        .DrawVertices(corners, PrimitiveType::kRectangleList);
  }

  // And once more for a query, which ends when its record has been marked. That draw exports
  // nothing: the host would give up counting to wait for it.
  void DrawGauge() {
    constexpr uint32_t kRecord = offsetof(GpuCommands, sample_counts);
    const cmd::Place passed =
        cmd::InMemory(kRecord + offsetof(GuestSampleCounts, zpass_a), xenos::Endian{});
    // The second draw reuses the corners, texture and pixel shader of the first; only the vertex
    // shader is replaced.
    With(FlatShader(), cmd::TexturePixelShader(kTextureSlot))
        .Set(PlainTexture(kGaugeCellCount, 1, kGpuGaugePlace), kTextureSlot)
        .DrawVertices(Corners({kGaugeLeft, kGaugeTop, kGaugeLeft + kGaugeCellCount * kGaugeCellSize,
                               kGaugeTop + kGaugeCellSize}),
                      PrimitiveType::kQuadList)
        .LoadShader(ShaderType::kVertex, cmd::PlainVertexShader())
        .CountSamples(kRecord)
        .Draw({PrimitiveType::kQuadList, 4})
        .WriteMemory(passed, {GuestSampleCounts::kEndMarker, GuestSampleCounts::kEndMarker})
        .CountSamples(kRecord);
  }

  void DrawDie() {
    stream_.Set(kNearestWins).Set(cmd::Rasterizer{.cull_back = true, .front_is_clockwise = true});
    With(DieShader(), ShadedTextureShader())
        .Set(Filtered(kEmblem), kTextureSlot)
        .DrawIndexed(Die(), FaceIndices(0, 4));
    With(DieShader(), ShadedTextureShader())
        .Set(Filtered(PutChequers(arena_)), kTextureSlot)
        .DrawIndexed(Die(), FaceIndices(4, 2))
        .Set(cmd::Rasterizer{});
  }

  void DrawRing() {
    constexpr uint32_t kPatchCount = 4;
    constexpr float kPatchAngle = 2 * std::numbers::pi_v<float> / kPatchCount;
    const cmd::Float4 inner = ColorOf(kRingInner);
    cmd::Float4 change = ColorOf(kRingOuter);
    // Outer minus inner, as the shader adds this times the way across: 0 gives the inner colour, 1
    // the outer.
    std::ranges::transform(change, inner, change.begin(), std::minus());
    With(RingShader(), cmd::PlainPixelShader())
        .SetConstants(ShaderType::kVertex, kRingShape,
                      {{kPatchAngle, kRingOuterRadius - kRingInnerRadius, kRingInnerRadius, 0},
                       inner,
                       change})
        .Set(cmd::Tessellation{xenos::TessellationMode::kDiscrete, 0, 11})
        .Draw({PrimitiveType::kQuadPatch, kPatchCount})
        .Set(cmd::Tessellation{});
  }

  void DrawFireflies() {
    // Tested against the depth but not written to it, and added to what is there, so the fireflies
    // need no sorting. The one word loaded from firefly_width takes firefly_height along.
    With(DieShader(), FireflyShader())
        .SetConstants(ShaderType::kPixel, kFireflyShape, {{-0.5f, -4, 1, 0}})
        .Set(cmd::ShaderState{.parameter_interpolator = 1})
        .Set(cmd::DepthStencil{.depth = kNearestWins.depth, .depth_write = false})
        .Set(cmd::Blend{.dest = BlendFactor::kOne})
        .LoadConstants(cmd::Bank::kRegisters, reg::PA_SU_POINT_SIZE - reg::RB_SURFACE_INFO,
                       {offsetof(GpuCommands, firefly_width), 1})
        .DrawVertices(Fireflies(), PrimitiveType::kPointList);
  }

  cmd::Arena& arena_;
  cmd::Stream stream_;
  uint32_t draw_count_ = 0;
};

}  // namespace

std::vector<uint8_t> WriteGpuCommands() {
  std::vector<uint8_t> bytes(kGpuRingPlace);
  cmd::Arena arena(0, bytes);
  const uint32_t record = arena.Allocate(cmd::Arena::kPageSize);
  GpuCommands& file = *new (bytes.data() + record) GpuCommands();
  for (size_t row = 0; row < 4; ++row) std::ranges::copy(Projection()[row], file.projection[row]);
  std::ranges::copy(kFrontBuffer.Words(), file.front_buffer);
  std::ranges::copy(PlainTexture(kPictureWidth, kPictureHeight, 0).Words(), file.backdrop);
  std::ranges::copy(cmd::ExportStream{kGpuMarksPlace, kGpuDrawCount}.Words(), file.mark_stream);

  // The capture builds the frame once, so both calls of write_slot refer to the same commands.
  const auto write_slot = [&, frame = Frame(arena).stream().Store()](size_t filler_count) {
    cmd::Stream slot(arena);
    slot.Filler(static_cast<uint32_t>(filler_count)).Call(frame).Interrupt(/*cpu_mask=*/1 << 2);
    return slot.Fence(offsetof(GpuCommands, fence), 0);
  };
  // The first call measures the slot without filler, and the second pads it to kGpuSlotWords. If
  // the commands took 14 words, 50 of filler would go before them.
  file.slot = write_slot(kGpuSlotWords - write_slot(0).words().size()).Store().address;

  // Taken after the last Store, so that the slot's own addresses are listed too.
  file.relocation_count = static_cast<uint32_t>(arena.address_offsets().size());
  file.relocations = arena.PutWords(arena.address_offsets());
  bytes.resize(arena.used_bytes().size());
  return bytes;
}

}  // namespace sample
