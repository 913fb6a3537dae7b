// The guest tessellates before its vertex shader, which the host therefore runs as a domain shader.
// These are the two stages before it: they only hand indices and factors on. Stateless.
#pragma once

#include <orvane/graphics/pipeline/shader/shader_modification.h>
#include <orvane/graphics/registers/xenos.h>

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

// Discrete and continuous tessellation: the index of a control point or patch, as a float.
std::vector<uint8_t> WriteIndexedTessellationVertexShader();
// Adaptive tessellation: the index buffer holds a factor for each edge.
std::vector<uint8_t> WriteAdaptiveTessellationVertexShader();

// Empty for what is not tessellated here: lines, and adaptive patches of indexed control points.
std::vector<uint32_t> WriteHullShader(xenos::TessellationMode mode, HostVertexShaderType domain);

}  // namespace orvane::graphics::d3d12
