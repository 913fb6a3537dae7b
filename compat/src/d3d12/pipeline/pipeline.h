// Pipelines: everything about a draw or dispatch that is known beforehand.
#pragma once

#include <compat/device.h>
#include <wrl/client.h>

#include <memory>

#include "d3d12/device_object.h"
#include "d3d12/resources/formats.h"
#include "linkage.h"
#include "root_signature.h"
#include "shader_stage.h"
#include "tessellation.h"

namespace compat::d3d12 {

struct PassKind;
struct RectanglePassKind;

inline constexpr uint32_t kVertexBufferCount = 16;

// An input of the vertex shader that comes from a vertex buffer.
struct VertexElement {
  uint32_t slot = 0;
  uint32_t offset = 0;
  uint32_t instance_step = 0;  // 0 for a value per vertex.
  const Format* format = nullptr;
  shader::Place places[4]{};  // 0 for components that are not read.
};

struct GraphicsPipeline {
  ShaderStage vertex;
  std::optional<Tessellation> tessellation;
  ShaderStage geometry;  // May be missing, like the next.
  ShaderStage pixel;

  std::vector<VertexElement> vertex_elements;
  shader::Place vertex_id = 0;
  shader::Place instance_id = 0;
  // What the geometry shader gets from the stage before it; without one that stage's records are
  // the rasteriser's.
  RecordLayout geometry_record;
  VertexLinks geometry_links;
  RasterRecord raster_record;
  PixelInputs pixel_inputs;
  shader::Place color_outputs[D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT]{};
  shader::Place depth_output = 0;
  shader::Place stencil_output = 0;
  shader::Place coverage_output = 0;

  D3D12_PRIMITIVE_TOPOLOGY_TYPE topology_type{};
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE strip_cut{};
  D3D12_RASTERIZER_DESC raster{};
  D3D12_BLEND_DESC blend{};
  D3D12_DEPTH_STENCIL_DESC depth_stencil{};
  uint32_t target_count = 0;
  uint32_t sample_mask = ~0u;
  // Those that the rasteriser looks at, and those that the render targets have.
  uint32_t raster_samples = 1;
  uint32_t target_samples = 1;

  // The pixel shader runs for each sample.
  bool runs_per_sample = false;
  // Depth and stencil may be tested before it runs.
  bool tests_early = false;
  // It changes memory, so primitives on the same pixel have to follow each other.
  bool writes_memory = false;
  // A shader before it does, so they run even when nothing is seen.
  bool vertex_writes_memory = false;
  // Null for pipelines whose shaders are only interpreted.
  const RectanglePassKind* pass = nullptr;
};

class PipelineState final : public DeviceObject<ID3D12PipelineState, ID3D12Pageable> {
 public:
  static HRESULT Create(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description,
                        const DeviceFaults& faults, REFIID id, void** state);
  static HRESULT Create(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description, REFIID id,
                        void** state);

  const RootSignature& signature() const { return *signature_.Get(); }
  // One of these is there.
  const GraphicsPipeline* graphics() const { return graphics_.get(); }
  const ShaderStage* compute() const { return compute_.program ? &compute_ : nullptr; }
  // Null for compute shaders that are only interpreted.
  const PassKind* pass() const { return pass_; }

 private:
  explicit PipelineState(RootSignature* signature) : signature_(signature) {}

  const Microsoft::WRL::ComPtr<RootSignature> signature_;
  std::unique_ptr<const GraphicsPipeline> graphics_;
  ShaderStage compute_;
  const PassKind* pass_ = nullptr;
};

}  // namespace compat::d3d12
