// From a pipeline's description and shaders to the device's object. Any thread may call.
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline.h>

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

namespace orvane::graphics::d3d12 {

// The shaders that complete a pipeline beside the guest's. All are written at once, and only read
// afterwards.
class BuiltInShaders {
 public:
  explicit BuiltInShaders(const PipelineHost& host);

  D3D12_SHADER_BYTECODE tessellation_vertex(xenos::TessellationMode mode) const;
  // Empty where there is none.
  D3D12_SHADER_BYTECODE hull(xenos::TessellationMode mode, HostVertexShaderType domain) const;
  // What stands in for a missing pixel shader: the whole depth test on the interlock path, else the
  // conversion to 24-bit floats if that is wanted.
  D3D12_SHADER_BYTECODE depth_pixel() const;

 private:
  const std::vector<uint8_t> indexed_vertex_;
  const std::vector<uint8_t> adaptive_vertex_;
  const std::vector<uint8_t> depth_pixel_;
  std::map<std::pair<xenos::TessellationMode, HostVertexShaderType>, std::vector<uint32_t>> hulls_;
};

// False for what the host cannot draw. The result points into the pipeline's and built-in shaders.
bool DescribePipelineState(const Pipeline& pipeline, const PipelineHost& host,
                           const BuiltInShaders& shaders,
                           D3D12_GRAPHICS_PIPELINE_STATE_DESC& state);

// Null on failure; else the caller holds the reference.
ID3D12PipelineState* CreateD3D12Pipeline(const Pipeline& pipeline, const PipelineHost& host,
                                         const BuiltInShaders& shaders);

}  // namespace orvane::graphics::d3d12
