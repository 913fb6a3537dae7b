// From the factory to a picture in a window, the way programs go.
#include <compat/device.h>
#include <d3d12.h>
#include <dxgi1_5.h>
#include <dxgidebug.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <libloaderapi.h>
#include <synchapi.h>
#include <winuser.h>
#include <wrl/client.h>

#include <chrono>
#include <thread>

#include "testing/strict_device.h"

namespace compat {
namespace {

using Microsoft::WRL::ComPtr;

TEST(Dxgi, ModulesHaveWhatProgramsLookFor) {
  const HMODULE dxgi = LoadLibraryW(u"dxgi.dll");
  const HMODULE d3d12 = LoadLibraryW(u"D3D12.dll");
  ASSERT_TRUE(dxgi && d3d12);
  for (const char* name : {"CreateDXGIFactory1", "CreateDXGIFactory2"}) {
    EXPECT_TRUE(GetProcAddress(dxgi, name)) << name;
  }
  for (const char* name : {"D3D12CreateDevice", "D3D12SerializeRootSignature"}) {
    EXPECT_TRUE(GetProcAddress(d3d12, name)) << name;
  }
  // These are there, and have nothing to give.
  ComPtr<IUnknown> debug;
  using GetDxgi = HRESULT (*)(UINT, REFIID, void**);
  using GetD3d12 = HRESULT (*)(REFIID, void**);
  const auto get_dxgi = reinterpret_cast<GetDxgi>(GetProcAddress(dxgi, "DXGIGetDebugInterface1"));
  const auto get_d3d12 =
      reinterpret_cast<GetD3d12>(GetProcAddress(d3d12, "D3D12GetDebugInterface"));
  ASSERT_TRUE(get_dxgi && get_d3d12);
  EXPECT_EQ(get_dxgi(0, IID_IDXGIInfoQueue, reinterpret_cast<void**>(&debug)), E_NOINTERFACE);
  EXPECT_EQ(get_d3d12(IID_IUnknown, reinterpret_cast<void**>(&debug)), E_NOINTERFACE);
}

TEST(Dxgi, OneAdapterWithTheMonitors) {
  ComPtr<IDXGIFactory2> factory;
  ASSERT_EQ(CreateDXGIFactory2(0, IID_PPV_ARGS(&factory)), S_OK);
  EXPECT_TRUE(factory->IsCurrent());
  ComPtr<IDXGIAdapter1> adapter;
  ComPtr<IDXGIAdapter1> second;
  ASSERT_EQ(factory->EnumAdapters1(0, &adapter), S_OK);
  EXPECT_EQ(factory->EnumAdapters1(1, &second), DXGI_ERROR_NOT_FOUND);
  DXGI_ADAPTER_DESC1 description;
  ASSERT_EQ(adapter->GetDesc1(&description), S_OK);
  EXPECT_FALSE(description.Flags & DXGI_ADAPTER_FLAG_SOFTWARE);
  EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_11_0, IID_ID3D12Device, nullptr),
            S_FALSE);

  ComPtr<IDXGIOutput> output;
  ASSERT_EQ(adapter->EnumOutputs(0, &output), S_OK);
  DXGI_OUTPUT_DESC monitor;
  ASSERT_EQ(output->GetDesc(&monitor), S_OK);
  EXPECT_EQ(monitor.Monitor, MonitorFromWindow(nullptr, MONITOR_DEFAULTTOPRIMARY));
  const auto before = std::chrono::steady_clock::now();
  for (int i = 0; i < 4; ++i) output->WaitForVBlank();
  // Three whole frames at least.
  EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(49));

  ComPtr<IDXGIFactory5> newer;
  ASSERT_EQ(factory.As(&newer), S_OK);
  BOOL allows_tearing = TRUE;
  EXPECT_EQ(newer->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &allows_tearing,
                                       sizeof allows_tearing),
            S_OK);
  EXPECT_FALSE(allows_tearing);
}

class SwapChainTest : public testing::Test {
 protected:
  static constexpr UINT kWidth = 40;
  static constexpr UINT kHeight = 30;

  SwapChainTest() {
    static const ATOM window_class = [] {
      const WNDCLASSEXW description{.cbSize = sizeof description,
                                    .lpfnWndProc = &DefWindowProcW,
                                    .lpszClassName = u"SwapChainTest"};
      return RegisterClassExW(&description);
    }();
    window_ = CreateWindowExW(0, MAKEINTRESOURCEW(window_class), u"", WS_POPUP, 0, 0, kWidth,
                              kHeight, nullptr, nullptr, nullptr, nullptr);
    CreateDXGIFactory2(0, IID_PPV_ARGS(&factory_));
    D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_11_0, IID_PPV_ARGS(&device_));
    const D3D12_COMMAND_QUEUE_DESC queue{};
    device_->CreateCommandQueue(&queue, IID_PPV_ARGS(&queue_));
    device_->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator_));
    device_->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(), nullptr,
                               IID_PPV_ARGS(&list_));
    list_->Close();
  }
  ~SwapChainTest() override { DestroyWindow(window_); }

  ComPtr<IDXGISwapChain3> CreateSwapChain() {
    const DXGI_SWAP_CHAIN_DESC1 description = {.Width = kWidth,
                                               .Height = kHeight,
                                               .Format = DXGI_FORMAT_B8G8R8A8_UNORM,
                                               .SampleDesc = {1, 0},
                                               .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
                                               .BufferCount = 3,
                                               .Scaling = DXGI_SCALING_NONE,
                                               .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
                                               .AlphaMode = DXGI_ALPHA_MODE_IGNORE};
    ComPtr<IDXGISwapChain1> created;
    ComPtr<IDXGISwapChain3> swap_chain;
    EXPECT_EQ(factory_->CreateSwapChainForHwnd(queue_.Get(), window_, &description, nullptr,
                                               nullptr, &created),
              S_OK);
    EXPECT_EQ(created.As(&swap_chain), S_OK);
    return swap_chain;
  }

  void Fill(IDXGISwapChain3& swap_chain, const float (&color)[4], const D3D12_RECT& rect) {
    ComPtr<ID3D12Resource> buffer;
    ASSERT_EQ(swap_chain.GetBuffer(swap_chain.GetCurrentBackBufferIndex(), IID_PPV_ARGS(&buffer)),
              S_OK);
    ComPtr<ID3D12DescriptorHeap> heap;
    const D3D12_DESCRIPTOR_HEAP_DESC description = {D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1};
    device_->CreateDescriptorHeap(&description, IID_PPV_ARGS(&heap));
    const D3D12_CPU_DESCRIPTOR_HANDLE view = heap->GetCPUDescriptorHandleForHeapStart();
    device_->CreateRenderTargetView(buffer.Get(), nullptr, view);
    list_->Reset(allocator_.Get(), nullptr);
    list_->ClearRenderTargetView(view, color, 1, &rect);
    list_->Close();
    ID3D12CommandList* const lists[] = {list_.Get()};
    queue_->ExecuteCommandLists(1, lists);
  }

  HWND window_ = nullptr;
  ComPtr<IDXGIFactory2> factory_;
  ComPtr<ID3D12Device> device_;
  ComPtr<ID3D12CommandQueue> queue_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
};

TEST_F(SwapChainTest, ShowsWhatWasDrawn) {
  const ComPtr<IDXGISwapChain3> swap_chain = CreateSwapChain();
  const UINT first = swap_chain->GetCurrentBackBufferIndex();
  Fill(*swap_chain.Get(), {1.0f, 0.5f, 0.0f, 1.0f}, {0, 0, 10, 100});
  ASSERT_EQ(swap_chain->Present(0, DXGI_PRESENT_RESTART), S_OK);
  EXPECT_NE(swap_chain->GetCurrentBackBufferIndex(), first);
  const Image image = LastPresentedImage(window_);
  ASSERT_EQ(image.width, kWidth);
  ASSERT_EQ(image.height, kHeight);
  EXPECT_EQ(image.pixels[9], 0xFFFF8000);
  EXPECT_EQ(image.pixels[10], 0u);
  EXPECT_EQ(image.pixels[kWidth * (kHeight - 1)], 0xFFFF8000);
}

TEST_F(SwapChainTest, Resizes) {
  const ComPtr<IDXGISwapChain3> swap_chain = CreateSwapChain();
  {
    ComPtr<ID3D12Resource> buffer;
    ASSERT_EQ(swap_chain->GetBuffer(2, IID_PPV_ARGS(&buffer)), S_OK);
    EXPECT_EQ(swap_chain->ResizeBuffers(0, 64, 32, DXGI_FORMAT_UNKNOWN, 0),
              DXGI_ERROR_INVALID_CALL);
  }
  EXPECT_EQ(swap_chain->ResizeBuffers(0, 64, 32, DXGI_FORMAT_UNKNOWN, 0), S_OK);
  ComPtr<ID3D12Resource> buffer;
  ASSERT_EQ(swap_chain->GetBuffer(2, IID_PPV_ARGS(&buffer)), S_OK);
  EXPECT_EQ(buffer->GetDesc().Width, 64u);
  EXPECT_EQ(buffer->GetDesc().Height, 32u);
  EXPECT_EQ(swap_chain->GetBuffer(3, IID_PPV_ARGS(&buffer)), DXGI_ERROR_INVALID_CALL);
}

TEST_F(SwapChainTest, FencesSetEvents) {
  ComPtr<ID3D12Fence> fence;
  ASSERT_EQ(device_->CreateFence(5, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&fence)), S_OK);
  EXPECT_EQ(fence->GetCompletedValue(), 5u);
  const HANDLE event = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  ASSERT_EQ(fence->SetEventOnCompletion(5, event), S_OK);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
  ASSERT_EQ(fence->SetEventOnCompletion(7, event), S_OK);
  queue_->Signal(fence.Get(), 6);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
  std::thread signaller([&] { queue_->Signal(fence.Get(), 8); });
  EXPECT_EQ(fence->SetEventOnCompletion(8, nullptr), S_OK);  // Waits.
  signaller.join();
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
  EXPECT_EQ(fence->GetCompletedValue(), 8u);
  EXPECT_EQ(fence->SetEventOnCompletion(9, reinterpret_cast<HANDLE>(uintptr_t{0x1234})),
            E_INVALIDARG);
}

class StrictSwapChainTest : private orvane::testing::StrictDevices, public SwapChainTest {};

TEST_F(StrictSwapChainTest, PresentsWaitInLineUntilSomebodyLooks) {
  const ComPtr<IDXGISwapChain3> swap_chain = CreateSwapChain();
  // It lacks its barriers, which shows when it is carried out.
  Fill(*swap_chain.Get(), {1, 0, 0, 1}, {0, 0, kWidth, kHeight});
  ASSERT_EQ(swap_chain->Present(0, 0), S_OK);
  EXPECT_THAT(TakeDeviceReports(), testing::IsEmpty());
  EXPECT_EQ(LastPresentedImage(window_).pixels.at(0), 0xFFFF0000);
  EXPECT_THAT(TakeDeviceReports(), testing::ElementsAre(testing::HasSubstr("is a render target")));

  RemoveDevices({DXGI_ERROR_DEVICE_HUNG});
  EXPECT_EQ(swap_chain->Present(0, 0), DXGI_ERROR_DEVICE_REMOVED);
}

}  // namespace
}  // namespace compat
