// The textures that stand for the guest's render targets, and which of them the command list has
// bound.
#pragma once

#include <orvane/graphics/pipeline/render_target/render_target_cache.h>
#include <orvane/ui/d3d12/d3d12_cpu_descriptor_pool.h>

#include <array>
#include <memory>
#include <optional>

#include "graphics/d3d12/render_target/cache_context.h"

namespace orvane::graphics::d3d12 {

// Of a side, in pixels.
inline constexpr uint32_t kMaxHostTargetSize = 16384;

class D3D12RenderTarget final : public RenderTargetCache::RenderTarget {
 public:
  D3D12RenderTarget(RenderTargetKey key, D3D12CommandServices& services)
      : RenderTarget(key), services_(services), state_(draw_state()) {}
  // The GPU may still be reading it.
  ~D3D12RenderTarget() override { services_.QueueForDeletion(std::move(resource_)); }

  ID3D12Resource* resource() const { return resource_.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE draw_view() const { return draw_view_.GetHandle(); }
  // Writes the guest's bits as they are, where the format allows it.
  D3D12_CPU_DESCRIPTOR_HANDLE transfer_view() const {
    return transfer_view_ ? transfer_view_.GetHandle() : draw_view();
  }
  // Of color or depth.
  D3D12_CPU_DESCRIPTOR_HANDLE shader_view() const { return shader_view_.GetHandle(); }
  D3D12_CPU_DESCRIPTOR_HANDLE stencil_view() const { return stencil_view_.GetHandle(); }
  // Those of these two that it has.
  void AddShaderViews(ViewBatch& views) const;

  D3D12_RESOURCE_STATES draw_state() const {
    return key().is_depth ? D3D12_RESOURCE_STATE_DEPTH_WRITE : D3D12_RESOURCE_STATE_RENDER_TARGET;
  }
  // Leaves the barrier in the queue.
  void Transition(D3D12CommandServices& services, D3D12_RESOURCE_STATES state);

 private:
  friend class HostTargets;
  using Descriptor = ui::d3d12::D3D12CpuDescriptorPool::Descriptor;

  D3D12CommandServices& services_;
  ComPtr<ID3D12Resource> resource_;
  D3D12_RESOURCE_STATES state_;
  Descriptor draw_view_;
  Descriptor transfer_view_;
  Descriptor shader_view_;
  Descriptor stencil_view_;
};

inline D3D12RenderTarget& AsHost(RenderTargetCache::RenderTarget& target) {
  return static_cast<D3D12RenderTarget&>(target);
}

// In host pixels.
D3D12_RECT ToHostRect(const TransferRectangle& rectangle, const EdramLayout& edram);

class HostTargets {
 public:
  using Slots = std::array<RenderTargetCache::RenderTarget*, RenderTargetCache::kSlotCount>;

  explicit HostTargets(RenderTargetContext& context);
  bool Initialize();

  // The height is in guest pixels. Null on failure.
  std::unique_ptr<D3D12RenderTarget> Create(RenderTargetKey key, uint32_t height);

  // For a guest's draw. Records nothing when they are bound and in their states.
  void BindRenderTargets(const Slots& targets);
  // For the cache's own draws, through the transfer view.
  void BindAlone(D3D12RenderTarget& target);
  void ForgetBinding() { bound_.reset(); }

 private:
  using Pool = std::shared_ptr<ui::d3d12::D3D12CpuDescriptorPool>;
  using Descriptor = D3D12RenderTarget::Descriptor;

  bool CreateTexture(D3D12RenderTarget& target, uint32_t height) const;
  bool CreateColorViews(D3D12RenderTarget& target) const;
  bool CreateDepthViews(D3D12RenderTarget& target) const;
  Descriptor CreateColorView(ID3D12Resource* texture, DXGI_FORMAT format, bool has_samples) const;
  Descriptor CreateShaderView(const D3D12RenderTarget& target, DXGI_FORMAT format,
                              uint32_t plane) const;

  RenderTargetContext& context_;
  const Pool color_views_;
  const Pool depth_views_;
  const Pool shader_views_;
  // For the gaps between bound color targets: without and with samples.
  std::array<Descriptor, 2> null_views_;
  std::optional<Slots> bound_;
};

}  // namespace orvane::graphics::d3d12
