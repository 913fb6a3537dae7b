// How many rows of its render targets a draw can touch, which tells how much of the GPU's embedded
// memory it claims. Scissor and viewport usually say so. Unclipped draws, such as clears, have no
// viewport to go by; for them it can run the vertex shader on the processor. The render target
// cache owns it and uses it on the GPU's own thread.
#pragma once

#include <orvane/graphics/registers/register_file.h>
#include <orvane/graphics/shader_interpreter.h>

#include <cstdint>
#include <optional>
#include <span>

namespace orvane::memory {
class Memory;
}

namespace orvane::graphics {

class Shader;
class TraceWriter;

class DrawExtentEstimator {
 public:
  static constexpr uint32_t kAllRows = 8192;

  // The trace writer may be null.
  DrawExtentEstimator(const RegisterFile& register_file, const memory::Memory& memory,
                      TraceWriter* trace_writer);

  // Rows from the top, for the draw in the registers. The shader has been analyzed.
  uint32_t EstimateMaxY(bool try_to_estimate_vertex_max_y, const Shader& vertex_shader);
  // Those that the vertices reach, whatever the scissor; kAllRows when that cannot be found.
  uint32_t EstimateVertexMaxY(const Shader& vertex_shader);

 private:
  class PositionYExportSink;

  // Nothing for a vertex that is not drawn.
  std::optional<float> GetBottomOf(const PositionYExportSink& vertex) const;

  const RegisterFile& registers_;
  const std::span<const uint8_t> physical_memory_;
  TraceWriter* const trace_writer_;
  ShaderInterpreter interpreter_;
};

}  // namespace orvane::graphics
