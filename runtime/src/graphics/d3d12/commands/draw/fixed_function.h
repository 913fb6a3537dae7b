// The state of a draw that is not part of its pipeline: viewport, scissor, topology and, with host
// render targets, blend factor and stencil reference. For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/d3d12/render_target/d3d12_render_target_cache.h>
#include <orvane/graphics/primitives/primitive_processor.h>
#include <orvane/graphics/util/draw_util.h>

#include <array>
#include <optional>

namespace orvane::graphics::d3d12 {

class CommandListState;

class FixedFunction {
 public:
  FixedFunction(CommandListState& list, const RegisterFile& registers,
                const D3D12RenderTargetCache& render_targets);

  void InvalidateViewport() { viewport_key_.reset(); }
  // Worked out again only when something that it depends on has changed.
  const draw_util::HostViewport& GetViewport(reg::DepthControl normalized_depth_control,
                                             bool shader_writes_depth);

  void UpdateFixedFunctionState(const draw_util::HostViewport& viewport, bool is_polygonal,
                                reg::DepthControl normalized_depth_control);
  // False, with an error line, for primitives that the host cannot draw.
  bool SetTopology(const PrimitiveProcessor::HostDraw& draw);

 private:
  struct ViewportInfoCacheKey {
    bool operator==(const ViewportInfoCacheKey&) const = default;

    std::array<uint32_t, 11> registers;
    DepthRenderTargetFormat depth_format;
    draw_util::HostViewportOptions options;
  };

  CommandListState& list_;
  const RegisterFile& registers_;
  const RenderTargetSettings settings_;
  const bool uses_host_targets_;
  std::optional<ViewportInfoCacheKey> viewport_key_;
  draw_util::HostViewport viewport_;
};

}  // namespace orvane::graphics::d3d12
