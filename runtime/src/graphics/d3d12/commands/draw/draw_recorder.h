// Turns the guest's draw, as the registers describe it, into commands of the host. The command
// processor owns it and tells it of everything that makes a cached binding stale. For the
// "GPU Commands" thread.
#pragma once

#include "graphics/d3d12/commands/draw/constant_buffers.h"
#include "graphics/d3d12/commands/draw/fixed_function.h"
#include "graphics/d3d12/commands/draw/resource_bindings.h"
#include "graphics/d3d12/commands/draw/vertex_buffers.h"

namespace orvane::graphics::d3d12 {

class DrawRecorder {
 public:
  DrawRecorder(D3D12CommandServices& services, Caches& caches, const RegisterFile& registers);

  void BeginSubmission() { fixed_function_.InvalidateViewport(); }
  void BeginFrame();
  void InvalidateVertexBufferCache() { vertex_buffers_.InvalidateVertexBufferCache(); }
  // For tests: the next draw relies on nothing that earlier ones have left.
  void ForgetEverythingForTesting();
  // Registers `first` to `last`, of one bank of shader constants or none.
  void RegistersWritten(uint32_t first, uint32_t last);

  // The shaders are those that the guest has loaded. True also when the draw has no effect, or its
  // pipeline is not there yet.
  bool Record(DrawShaders loaded);
  // What the last one that succeeded has written by memory export, as far as that is known.
  std::span<const draw_util::MemExportRange> memexport_ranges() const { return memexport_ranges_; }

 private:
  struct Draw {
    DrawShaders shaders;
    bool is_polygonal;
    bool is_rasterized;
    bool exports_memory;
    PrimitiveProcessor::HostDraw host;
    reg::DepthControl depth_control;  // Normalized, like the next.
    uint32_t color_mask;
  };

  Draw Describe(DrawShaders loaded);
  const Pipeline* ConfigurePipeline(const Draw& draw);
  bool UpdateBindings(const Draw& draw, const Pipeline& pipeline);
  bool RequestMemexportRanges(const DrawShaders& shaders);
  bool RecordDrawCall(const Draw& draw);
  ID3D12Resource* CopyIndicesToScratch(uint32_t address, uint32_t size);
  void ReportExportedMemory();

  D3D12CommandServices& services_;
  Caches& caches_;
  const RegisterFile& registers_;
  FixedFunction fixed_function_;
  SystemConstants system_constants_;
  ConstantBuffers constant_buffers_;
  const std::unique_ptr<ResourceBindings> resources_;
  VertexBuffers vertex_buffers_;
  std::vector<draw_util::MemExportRange> memexport_ranges_;
};

}  // namespace orvane::graphics::d3d12
