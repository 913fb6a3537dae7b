// A window and a swap chain for it, with a device of its own.
#pragma once

#include <d3d12.h>
#include <dxgi1_4.h>
#include <winuser.h>
#include <wrl/client.h>

#include <cstdint>

namespace compat::testing {

// The size is that of the whole window, frame and title bar included, so with the default style
// the client area is smaller.
inline HWND OpenWindow(LPCWSTR title, SIZE size, DWORD style = WS_OVERLAPPEDWINDOW | WS_VISIBLE) {
  // A class name can be registered only once in a process, so the first call does it and later
  // ones reuse the atom.
  static const ATOM window_class = [] {
    const WNDCLASSEXW description{.cbSize = sizeof description,
                                  .lpfnWndProc = &DefWindowProcW,
                                  .lpszClassName = u"PresentingWindow"};
    return RegisterClassExW(&description);
  }();
  return CreateWindowExW(0, MAKEINTRESOURCEW(window_class), title, style, 100, 100, size.cx,
                         size.cy, nullptr, nullptr, nullptr, nullptr);
}

// For one thread at a time.
class Presentation {
 public:
  template <typename T>
  using ComPtr = Microsoft::WRL::ComPtr<T>;

  Presentation() {
    CreateDXGIFactory2(0, IID_PPV_ARGS(&factory_));
    D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_11_0, IID_PPV_ARGS(&device_));
    // All zero means a direct queue of normal priority, which matches the type of the allocator
    // and the list.
    const D3D12_COMMAND_QUEUE_DESC queue{};
    device_->CreateCommandQueue(&queue, IID_PPV_ARGS(&queue_));
    device_->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator_));
    device_->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(), nullptr,
                               IID_PPV_ARGS(&list_));
    // A new list is open for recording, but Fill() begins with Reset(), which needs a closed one.
    list_->Close();
    // One view is enough: Fill() writes it anew each time, and recording a clear reads the
    // descriptor at once.
    const D3D12_DESCRIPTOR_HEAP_DESC views = {D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1};
    device_->CreateDescriptorHeap(&views, IID_PPV_ARGS(&views_));
  }

  // A new swap chain. False when the window is gone.
  bool Connect(HWND window, SIZE size) {
    // The flip model takes no multisampling and needs at least two buffers. Without scaling, the
    // picture is not stretched to the window.
    const DXGI_SWAP_CHAIN_DESC1 description = {.Width = static_cast<UINT>(size.cx),
                                               .Height = static_cast<UINT>(size.cy),
                                               .Format = DXGI_FORMAT_B8G8R8A8_UNORM,
                                               .SampleDesc = {1, 0},
                                               .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
                                               .BufferCount = 3,
                                               .Scaling = DXGI_SCALING_NONE,
                                               .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
                                               .AlphaMode = DXGI_ALPHA_MODE_IGNORE};
    ComPtr<IDXGISwapChain1> created;
    // In Direct3D 12 a swap chain is made for a queue, not for a device. If creation fails,
    // swap_chain_ stays as it was.
    return SUCCEEDED(factory_->CreateSwapChainForHwnd(queue_.Get(), window, &description, nullptr,
                                                      nullptr, &created)) &&
           SUCCEEDED(created.As(&swap_chain_));
  }

  // Part of the next frame, in 0xRRGGBB.
  void Fill(const D3D12_RECT& area, uint32_t rgb) {
    ComPtr<ID3D12Resource> buffer;
    // Needs a successful Connect() before. The index moves on with Present(), so several fills
    // before it land in the same buffer.
    swap_chain_->GetBuffer(swap_chain_->GetCurrentBackBufferIndex(), IID_PPV_ARGS(&buffer));
    const D3D12_CPU_DESCRIPTOR_HANDLE view = views_->GetCPUDescriptorHandleForHeapStart();
    device_->CreateRenderTargetView(buffer.Get(), nullptr, view);
    // The shift comes before the mask: 0xFF8000 gives 255, 128 and 0, so 1, about 0.502 and 0.
    const auto channel = [&](int shift) { return static_cast<float>(rgb >> shift & 0xFF) / 255; };
    const float color[] = {channel(16), channel(8), channel(0), 1};
    allocator_->Reset();
    list_->Reset(allocator_.Get(), nullptr);
    list_->ClearRenderTargetView(view, color, 1, &area);
    list_->Close();
    ID3D12CommandList* const lists[] = {list_.Get()};
    queue_->ExecuteCommandLists(1, lists);
  }

  HRESULT Present() { return swap_chain_->Present(0, 0); }

 protected:
  // Members go in reverse order, so the swap chain is released first and the factory last.
  ComPtr<IDXGIFactory2> factory_;
  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> queue_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  ComPtr<ID3D12DescriptorHeap> views_;
  ComPtr<IDXGISwapChain3> swap_chain_;
};

}  // namespace compat::testing
