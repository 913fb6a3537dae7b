/*
 * Keeps a window's DXGI swap chain together with a render target view for each of its buffers.
 * Initialize makes the descriptor heap that every later chain reuses, so it has to succeed before
 * Create. GetBackBuffer and Present then serve each frame and need a chain that exists. The size
 * and the tearing choice are kept from Create on, because resizing, presenting and Fits have to
 * agree with them.
 */
#include "ui/d3d12/swap_chain.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>

// Read when a chain is created, so a change waits for the next Create.
ORVANE_CVAR(bool, d3d12_allow_variable_refresh_rate_and_tearing, true, "UI/D3D12",
            "Allow variable refresh rate and tearing");
// Read at each Present, so a change counts from the next frame.
ORVANE_CVAR(bool, present_vsync, false, "UI/D3D12",
            "Synchronize host presentation to the display refresh rate");

namespace orvane::ui::d3d12 {
namespace {

PixelSize Clamped(PixelSize size) {
  // The longest side that Direct3D 12 allows for a 2D texture.
  constexpr uint32_t kLargestTexture = 16384;
  return {std::min(size.width, kLargestTexture), std::min(size.height, kLargestTexture)};
}

bool IsTearingSupported(IDXGIFactory2* factory) {
  ComPtr<IDXGIFactory5> factory5;
  BOOL answer = FALSE;
  // An older DXGI lacks the interface, which counts as no support and not as an error.
  return SUCCEEDED(factory->QueryInterface(IID_PPV_ARGS(&factory5))) &&
         SUCCEEDED(factory5->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &answer,
                                                 sizeof answer)) &&
         answer;
}

}  // namespace

bool SwapChain::Initialize() {
  is_tearing_supported_ = IsTearingSupported(provider_.GetDXGIFactory());
  views_ = util::CreateDescriptorHeap(provider_.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_RTV,
                                      kBufferCount);
  if (!views_) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to create an RTV descriptor heap with {} descriptors",
               kBufferCount);
    return false;
  }
  return true;
}

bool SwapChain::Create(HWND window, PixelSize size) {
  size_ = Clamped(size);
  allows_tearing_ = is_tearing_supported_ && cvars::d3d12_allow_variable_refresh_rate_and_tearing();
  // The buffers match the window and are shown unscaled, unless the size was clamped: a window
  // 20000 wide gets buffers of 16384 that are stretched over it.
  const DXGI_SWAP_CHAIN_DESC1 description{
      .Width = size_.width,
      .Height = size_.height,
      .Format = D3D12Presenter::kSwapChainFormat,
      .SampleDesc = {.Count = 1},
      .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
      .BufferCount = kBufferCount,
      .Scaling = size_ == size ? DXGI_SCALING_NONE : DXGI_SCALING_STRETCH,
      .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
      .AlphaMode = DXGI_ALPHA_MODE_IGNORE,
      .Flags = GetFlags()};
  IDXGIFactory2* const factory = provider_.GetDXGIFactory();
  ComPtr<IDXGISwapChain1> created;
  // In Direct3D 12 the chain is made for the queue that renders to it, not for the device.
  if (FAILED(factory->CreateSwapChainForHwnd(provider_.GetDirectQueue(), window, &description,
                                             nullptr, nullptr, &created))) {
    log::Error(log::core_category(), "D3D12Presenter: Failed to create a swap chain for the HWND");
    return false;
  }
  // The window has a fullscreen mode of its own.
  factory->MakeWindowAssociation(window, DXGI_MWA_NO_ALT_ENTER);
  // Version 3 has GetCurrentBackBufferIndex, which GetBackBuffer needs.
  if (FAILED(created.As(&swap_chain_))) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to get version 3 of the swap chain interface");
    return false;
  }
  if (const uint32_t missing = TakeBuffers(); missing != kBufferCount) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to get buffer {} of a {}-buffer swap chain", missing,
               kBufferCount);
    // The chain is already stored, so without this exists() would report one whose buffers are
    // incomplete.
    Destroy();
    return false;
  }
  return true;
}

bool SwapChain::Resize(PixelSize size) {
  size_ = Clamped(size);
  // ResizeBuffers fails while references to the old buffers are held, so they go first. A
  // BackBuffer that a caller still keeps counts too.
  buffers_ = {};
  // Zero and DXGI_FORMAT_UNKNOWN keep the count and the format. The flags must allow tearing just
  // as they did at creation.
  if (FAILED(swap_chain_->ResizeBuffers(0, size_.width, size_.height, DXGI_FORMAT_UNKNOWN,
                                        GetFlags())) ||
      TakeBuffers() != kBufferCount) {
    log::Error(log::core_category(), "D3D12Presenter: Failed to resize a swap chain");
    Destroy();
    return false;
  }
  return true;
}

void SwapChain::Destroy() {
  buffers_ = {};
  swap_chain_.Reset();
}

bool SwapChain::Fits(PixelSize size) const {
  // Compares clamped sizes, so a window that grows from 17000 to 18000 needs no resize: both give
  // 16384.
  return exists() && Clamped(size) == size_;
}

SwapChain::BackBuffer SwapChain::GetBackBuffer() const {
  // Asked anew each time, as Present moves on to another buffer.
  const uint32_t index = swap_chain_->GetCurrentBackBufferIndex();
  return {buffers_[index], GetView(index), size_};
}

HRESULT SwapChain::Present() {
  const bool waits = cvars::present_vsync();
  // DXGI rejects the tearing flag together with a sync interval other than 0, so waiting for the
  // display rules it out.
  const UINT tearing = allows_tearing_ && !waits ? DXGI_PRESENT_ALLOW_TEARING : 0;
  // The restart flag drops frames still queued in favour of this one.
  return swap_chain_->Present(waits ? 1 : 0, DXGI_PRESENT_RESTART | tearing);
}

uint32_t SwapChain::TakeBuffers() {
  const D3D12_RENDER_TARGET_VIEW_DESC view{.Format = D3D12Presenter::kSwapChainFormat,
                                           .ViewDimension = D3D12_RTV_DIMENSION_TEXTURE2D};
  for (uint32_t i = 0; i < kBufferCount; ++i) {
    if (FAILED(swap_chain_->GetBuffer(i, IID_PPV_ARGS(&buffers_[i])))) return i;
    // Writes over the descriptor of the buffer that had this index before, so the heap never needs
    // to grow.
    provider_.GetDevice()->CreateRenderTargetView(buffers_[i].Get(), &view, GetView(i));
  }
  return kBufferCount;
}

D3D12_CPU_DESCRIPTOR_HANDLE SwapChain::GetView(uint32_t buffer) const {
  return provider_.OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_RTV,
                                    views_->GetCPUDescriptorHandleForHeapStart(), buffer);
}

}  // namespace orvane::ui::d3d12
