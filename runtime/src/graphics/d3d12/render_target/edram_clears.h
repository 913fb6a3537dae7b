// The clearing half of resolves with pixel shader interlock: compute work on the EDRAM buffer.
#pragma once

#include <orvane/graphics/util/resolve_info.h>

#include <array>

#include "cache_context.h"

namespace orvane::graphics::d3d12 {

class EdramClears {
 public:
  explicit EdramClears(RenderTargetContext& context) : context_(context) {}
  bool Initialize();

  // The resolve clears depth, color or both.
  bool Clear(const draw_util::ResolveInfo& resolve);

 private:
  RenderTargetContext& context_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, 2> pipelines_;  // For 32 and for 64 bits.
};

}  // namespace orvane::graphics::d3d12
