// The images that a window shows in turn.
#pragma once

#include <dxgi1_4.h>
#include <wrl/client.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "com/object.h"
#include "d3d12/command_queue.h"
#include "d3d12/resources/resource.h"

namespace compat::d3d12 {

// When a picture shows that is ready `now`, on a monitor that takes one at each multiple of
// `period`: so many of these after the one that has shown since `last`. One that is late goes at
// once, since waiting for a further blank would halve the frame rate.
constexpr uint64_t TimeToShow(uint64_t now, uint64_t last, uint64_t period, UINT count) {
  return std::max(now, (last / period + count) * period);
}

// Sleeps until then, and returns that time.
uint64_t AwaitVerticalBlank(HMONITOR monitor, uint64_t last, UINT count = 1);

class SwapChain final : public ComObject<IDXGISwapChain3, IDXGISwapChain2, IDXGISwapChain1,
                                         IDXGISwapChain, IDXGIObject> {
 public:
  static HRESULT Create(std::shared_ptr<Engine> engine, HWND window,
                        const DXGI_SWAP_CHAIN_DESC1* description, IDXGISwapChain1** swap_chain);

  HRESULT Present(UINT sync_interval, UINT flags) override;
  HRESULT GetBuffer(UINT index, REFIID id, void** surface) override;
  HRESULT ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format,
                        UINT flags) override;
  UINT GetCurrentBackBufferIndex() override { return current_; }

 private:
  using Buffers = std::vector<Microsoft::WRL::ComPtr<ID3D12Resource>>;

  SwapChain(std::shared_ptr<Engine> engine, HWND window)
      : engine_(std::move(engine)), window_(window) {}
  ~SwapChain() override { engine_->RunThrough(last_present_); }

  // Sizes of 0 are the window's.
  HRESULT MakeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format);

  const std::shared_ptr<Engine> engine_;
  const HWND window_;
  Buffers buffers_;
  UINT current_ = 0;
  uint64_t last_shown_ = 0;
  uint64_t last_present_ = 0;  // Its place in the line; the buffers have to last until then.
};

}  // namespace compat::d3d12
