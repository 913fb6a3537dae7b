// One graphics pipeline of the cache, what a draw says to get it, and what the cache has to know of
// the device and the render targets to make it.
#pragma once

#include <d3d12.h>
#include <d3dcompiler.h>
#include <dxcapi.h>
#include <orvane/graphics/d3d12/pipeline/pipeline_description.h>
#include <orvane/graphics/d3d12/services/render_target_settings.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/graphics/registers/register_records.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <span>

namespace orvane::graphics::d3d12 {

// Fixed for the life of a cache. The function is called on the cache's own threads too.
struct PipelineHost {
  ID3D12Device* device = nullptr;
  uint32_t vendor_id = 0;
  bool bindless_resources_used = false;
  bool has_graphics_debugger = false;

  // Of the render-target cache.
  bool uses_interlock = false;
  RenderTargetSettings targets;

  // Of the command processor. Only ever asked about shaders whose bindings are complete.
  std::function<ID3D12RootSignature*(const DxbcShader& vertex_shader,
                                     const DxbcShader* pixel_shader, bool is_tessellated)>
      root_signature;

  // Of the provider, for disassembly; each may be missing.
  pD3DDisassemble disassemble = nullptr;
  DxcCreateInstanceProc create_dxil_converter = nullptr;
  DxcCreateInstanceProc create_dxc_object = nullptr;
};

// What a draw has worked out beyond the registers.
struct PipelineRequest {
  Shader::Translation* vertex = nullptr;
  Shader::Translation* pixel = nullptr;  // may be missing

  // Of the primitive processor's HostDraw.
  xenos::PrimitiveType host_primitive = xenos::PrimitiveType::kTriangleList;
  xenos::TessellationMode tessellation_mode = xenos::TessellationMode::kDiscrete;
  xenos::IndexFormat index_format = xenos::IndexFormat::kInt16;
  bool primitive_restart = false;

  reg::DepthControl depth_control{};  // normalized, like the next
  uint32_t color_mask = 0;            // four bits for each target

  // Of the render-target cache: the depth target first, as bit 0 and element 0, then the colours.
  uint32_t bound_targets = 0;
  std::array<uint32_t, 1 + xenos::kMaxColorRenderTargets> bound_formats{};
};

// Lives as long as its cache. One thread creates it while another may already ask for its state.
struct Pipeline {
  // Null until it has been created, and for good when that failed. Read this first (acquire): the
  // root signature, and the bindings and layout identifiers of both shaders, are complete once it
  // is there. A draw that finds none is dropped.
  std::atomic<ID3D12PipelineState*> state = nullptr;
  ID3D12RootSignature* root_signature = nullptr;

  PipelineDescription description{};
  Shader::Translation* vertex = nullptr;
  Shader::Translation* pixel = nullptr;
  std::span<const uint32_t> geometry_shader;
  uint8_t priority = 0;  // among those that wait to be created

  ~Pipeline() {
    if (ID3D12PipelineState* created = state) created->Release();
  }
};

}  // namespace orvane::graphics::d3d12
