// The buffers that a window shows in turn, and their views. The presenter owns it; it is used by
// the thread that paints. The GPU must be through with the buffers before they are resized or
// destroyed.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>

#include <array>
#include <cstdint>

#include "ui/presenter/paint_flow.h"

namespace orvane::ui::d3d12 {

class D3D12Provider;

class SwapChain {
 public:
  struct BackBuffer {
    ComPtr<ID3D12Resource> texture;  // rests in the present state
    D3D12_CPU_DESCRIPTOR_HANDLE view;
    PixelSize size;
  };

  explicit SwapChain(const D3D12Provider& provider) : provider_(provider) {}
  bool Initialize();

  // Sizes are the window's; the buffers are as large as they can be. After a failure, which is
  // logged, there is no swap chain.
  bool Create(HWND window, PixelSize size);
  bool Resize(PixelSize size);
  void Destroy();

  bool exists() const { return static_cast<bool>(swap_chain_); }
  bool Fits(PixelSize size) const;

  BackBuffer GetBackBuffer() const;
  HRESULT Present();

 private:
  static constexpr uint32_t kBufferCount = 3;

  // The index of the first that cannot be had; the count if all can.
  uint32_t TakeBuffers();
  D3D12_CPU_DESCRIPTOR_HANDLE GetView(uint32_t buffer) const;
  UINT GetFlags() const { return allows_tearing_ ? DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING : 0; }

  const D3D12Provider& provider_;
  bool is_tearing_supported_ = false;
  ComPtr<ID3D12DescriptorHeap> views_;

  ComPtr<IDXGISwapChain3> swap_chain_;
  std::array<ComPtr<ID3D12Resource>, kBufferCount> buffers_;
  PixelSize size_{};
  bool allows_tearing_ = false;
};

}  // namespace orvane::ui::d3d12
