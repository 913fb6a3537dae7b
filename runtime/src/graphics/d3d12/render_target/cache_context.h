// What the parts of the render target cache work with. The cache owns it, and it outlives them.
#pragma once

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/d3d12/services/render_target_settings.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include <vector>

#include "edram_buffer.h"
#include "fixed_objects.h"
#include "view_batch.h"

namespace orvane::graphics::d3d12 {

struct RenderTargetContext {
  RenderTargetContext(D3D12CommandServices& command_services,
                      const RenderTargetSettings& cache_settings)
      : services(command_services), settings(cache_settings) {}

  const ui::d3d12::D3D12Provider& provider() const { return services.GetD3D12Provider(); }
  DeferredCommandList& list() const { return services.GetDeferredCommandList(); }
  bool is_scaled() const { return settings.edram.scale_x * settings.edram.scale_y > 1; }

  void Dispatch(uint32_t x, uint32_t y) const {
    services.SubmitBarriers();
    list().Dispatch(x, y, 1);
  }

  D3D12CommandServices& services;
  const RenderTargetSettings& settings;
  EdramBuffer edram{services};
  ViewBatch views{services, edram};
  // For the shader that is being written.
  std::vector<uint32_t> shader_words;
};

}  // namespace orvane::graphics::d3d12
