// The sample's shaders, in the console's microcode.
#pragma once

#include "graphics/testing/command_stream.h"

namespace sample {

namespace cmd = orvane::graphics::cmd;

// Of the vertex shaders. The first two lie in GpuCommands.
enum VertexConstant : uint32_t {
  kAngles,
  kMarkStream,
  kMarkNumber,
  kMarkStep,  // (0, 1, 0, 0)
  kProjection,
  kRingShape = kProjection + 4,  // the angle of a patch, the width, the inner radius, 0
  kRingInnerColor,
  kRingColorChange,
};
// Of the pixel shaders.
enum PixelConstant : uint32_t {
  kFireflyShape,  // (-1/2, -4, 1, 0)
};

inline constexpr uint32_t kTextureSlot = 1;

// Vertex shaders. Each leaves its mark, and passes on the value of a cmd::Vertex.
cmd::Words FlatShader();
cmd::Words SpinningShader();  // flat too, but turned by the yaw
cmd::Words DieShader();
cmd::Words RingShader();  // for four patches, and without vertices

// Pixel shaders
cmd::Words ShadedTextureShader();  // the texture at x and y, times z
cmd::Words FireflyShader();        // for points, with their coordinates in register 1

}  // namespace sample
