// What the GPU draws for the sample: a triangle that turns before the evening sky.
#include "gpu_commands.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numbers>

#include "graphics/testing/command_stream.h"

namespace sample {
namespace {

using namespace orvane::graphics;  // NOLINT: the file is about it

std::vector<cmd::Vertex> Sky() {
  constexpr cmd::Float4 kZenith = {0.05f, 0.08f, 0.25f, 1}, kHorizon = {0.85f, 0.45f, 0.25f, 1};
  // The order is that of a strip: upper pair, then lower pair. The colours differ only between the
  // pairs, so they blend from top to bottom.
  return {{{-1, 1, 0, 1}, kZenith},
          {{1, 1, 0, 1}, kZenith},
          {{-1, -1, 0, 1}, kHorizon},
          {{1, -1, 0, 1}, kHorizon}};
}

std::vector<cmd::Vertex> Triangle(uint32_t frame) {
  constexpr float kThird = 2 * std::numbers::pi_v<float> / 3;
  constexpr float kRadius = 0.8f, kAspect = float{kGpuFrameHeight} / kGpuFrameWidth;
  std::vector<cmd::Vertex> corners;
  for (uint32_t corner = 0; corner < 3; ++corner) {
    // Frame 0 is already a sixteenth of a third turn along; the last frame completes the third,
    // where each corner reaches the next one's starting place.
    const float angle =
        kThird * (static_cast<float>(corner) + static_cast<float>(frame + 1) / kGpuFrameCount);
    cmd::Float4 color = {0, 0, 0, 1};
    color[corner] = 1;
    // Only x is scaled by the aspect, 360 / 640 = 0.5625, or the triangle would be stretched
    // sideways as it turns.
    corners.push_back(
        {{kRadius * kAspect * std::sin(angle), kRadius * std::cos(angle), 0, 1}, color});
  }
  return corners;
}

}  // namespace

std::vector<uint8_t> WriteGpuCommands() {
  std::vector<uint8_t> bytes(kGpuRingPlace);
  cmd::Arena arena(0, bytes);
  // This must be the first allocation, since the fence below is addressed by its bare offset in
  // GpuCommands. The reference points into `bytes`, which must not grow while it is used.
  GpuCommands& file = *new (bytes.data() + arena.Allocate(sizeof(GpuCommands))) GpuCommands;
  const cmd::Texture front_buffer = {
      .width = kGpuFrameWidth, .height = kGpuFrameHeight, .address = kGpuFrontBufferPlace};
  std::ranges::copy(front_buffer.Words(), file.front_buffer);

  const cmd::Buffer sky = cmd::Stream(arena)
                              .Set(cmd::Target{kGpuFrameWidth, kGpuFrameHeight})
                              .LoadShaders(cmd::PlainVertexShader(), cmd::PlainPixelShader())
                              .DrawVertices(Sky(), xenos::PrimitiveType::kTriangleStrip)
                              .Store();
  for (uint32_t frame = 0; frame < kGpuFrameCount; ++frame) {
    cmd::Stream slot(arena);
    // The drawing goes into a buffer of its own, so that the slot holds little more than a call.
    // The sky is stored once and shared by the frames.
    slot.Call(cmd::Stream(arena).Call(sky).DrawVertices(Triangle(frame)).Resolve(front_buffer));
    // Fences count from 1, which leaves 0 to mean that no frame is done.
    slot.Interrupt(/*cpu_mask=*/1 << 2).Fence(offsetof(GpuCommands, fence), frame + 1);
    // Pads the slot to its fixed 64 words. The subtraction is unsigned, so the commands before it
    // must not exceed that size.
    slot.Filler(kGpuSlotWords - static_cast<uint32_t>(slot.words().size()));
    file.frames[frame] = slot.Store().address;
  }

  // Comes after the last Store, when the list of words that hold addresses is complete.
  file.relocation_count = static_cast<uint32_t>(arena.address_offsets().size());
  file.relocations = arena.PutWords(arena.address_offsets());
  bytes.resize(arena.used_bytes().size());
  return bytes;
}

}  // namespace sample
