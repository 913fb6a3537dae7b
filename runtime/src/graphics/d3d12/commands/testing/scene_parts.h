// Shapes and shaders that several tests of the backend draw with.
#pragma once

#include "graphics/testing/command_stream.h"

namespace orvane::graphics::d3d12 {

// The corners of a rectangle list's rectangle, in pixels of a target that is `size` square.
std::vector<cmd::Vertex> Box(const cmd::Rectangle& area, const cmd::Float4& value, float depth = 0,
                             uint32_t size = 64);

// A new stream that has set and cleared a target of 64 by 64, and loaded the plain shaders.
cmd::Stream BeginScene(cmd::Arena& arena, const cmd::Target& target = {});

// As the plain one, and exports the value of vertex i as element i of each of that many streams,
// which are the constants from kFirstExportStream on.
inline constexpr uint32_t kFirstExportStream = 10;
cmd::Words ExportingVertexShader(uint32_t stream_count = 1);
// Room for four big-endian floats per element.
cmd::Stream& SetExportStream(cmd::Stream& stream, uint32_t number, uint32_t address,
                             uint32_t element_count);

}  // namespace orvane::graphics::d3d12
