// Puts what host render targets hold into the EDRAM buffer, where resolves and traces read it.
#pragma once

#include <array>
#include <span>
#include <unordered_map>

#include "host_targets.h"

namespace orvane::graphics::d3d12 {

class Dumps {
 public:
  using DumpRectangle = RenderTargetCache::DumpRectangle;

  explicit Dumps(RenderTargetContext& context) : context_(context) {}
  bool Initialize();

  // The rectangles of that area, which it sorts. After false, some or all were not dumped.
  bool Dump(const draw_util::TileArea& area, std::span<DumpRectangle> rectangles);

 private:
  // For all targets with this one's samples and format. Null, said once, when it cannot be made.
  ID3D12PipelineState* GetOrCreateDumpPipeline(RenderTargetKey source);
  bool BindSource(const D3D12RenderTarget& source, uint32_t area_pitch);

  RenderTargetContext& context_;
  std::array<ComPtr<ID3D12RootSignature>, 2> root_signatures_;  // For color and for depth.
  std::unordered_map<uint32_t, ComPtr<ID3D12PipelineState>> pipelines_;
};

}  // namespace orvane::graphics::d3d12
