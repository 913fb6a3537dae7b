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

#include "d3d12/dxgi/swap_chain.h"
#include "d3d12/dxgi/testing/presenting_window.h"
#include "kernel/sync/futex.h"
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
  // Without a place for the device the call only tells whether one could be made, and S_FALSE is
  // its success.
  EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_11_0, IID_ID3D12Device, nullptr),
            S_FALSE);

  ComPtr<IDXGIOutput> output;
  ASSERT_EQ(adapter->EnumOutputs(0, &output), S_OK);
  DXGI_OUTPUT_DESC monitor;
  ASSERT_EQ(output->GetDesc(&monitor), S_OK);
  // Without a window this is the primary monitor, which has to be the first output.
  EXPECT_EQ(monitor.Monitor, MonitorFromWindow(nullptr, MONITOR_DEFAULTTOPRIMARY));
  const auto before = std::chrono::steady_clock::now();
  // The first wait ends at the next blank, which may be near; the other three last a whole period
  // each, at 60 Hz 3 * 16.67 = 50 ms.
  for (int i = 0; i < 4; ++i) output->WaitForVBlank();
  // Three whole frames at least.
  EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(49));

  ComPtr<IDXGIFactory5> newer;
  ASSERT_EQ(factory.As(&newer), S_OK);
  // Starts as TRUE, so that FALSE has to come from the call.
  BOOL allows_tearing = TRUE;
  EXPECT_EQ(newer->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &allows_tearing,
                                       sizeof allows_tearing),
            S_OK);
  EXPECT_FALSE(allows_tearing);
}

// Plays ten seconds through TimeToShow without sleeping: each picture's time to show is also when
// work on the next begins. With 20 ms of work and an interval of 1 the blank at 16.7 ms is missed,
// so the picture goes at 20 ms and there are 50 a second, not 30. With an interval of 2 it waits
// for the blank at 33.3 ms, which makes 30.
TEST(Dxgi, APictureWaitsForItsTurnAndALateOneForNothing) {
  constexpr uint64_t kMillisecond = 1'000'000, kSecond = 1000 * kMillisecond;
  const struct {
    int line;
    uint64_t milliseconds_of_work;
    UINT sync_interval;
    int pictures_per_second;
  } rows[] = {
      {__LINE__, 1, 1, 60},  {__LINE__, 16, 1, 60}, {__LINE__, 20, 1, 50}, {__LINE__, 25, 1, 40},
      {__LINE__, 50, 1, 20}, {__LINE__, 20, 2, 30}, {__LINE__, 40, 2, 25}, {__LINE__, 20, 3, 20},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    int count = 0;
    for (uint64_t time = 0; time < 10 * kSecond; ++count) {
      time = d3d12::TimeToShow(time + row.milliseconds_of_work * kMillisecond, time, kSecond / 60,
                               row.sync_interval);
    }
    EXPECT_NEAR(count, 10 * row.pictures_per_second, 1);
  }
}

class SwapChainTest : public ::testing::Test, protected testing::Presentation {
 protected:
  static constexpr UINT kWidth = 40;
  static constexpr UINT kHeight = 30;

  void SetUp() override { ASSERT_TRUE(Connect(window_, {kWidth, kHeight})); }
  void TearDown() override { DestroyWindow(window_); }

  const HWND window_ = testing::OpenWindow(u"", {kWidth, kHeight}, WS_POPUP);
};

TEST_F(SwapChainTest, ShowsWhatWasDrawn) {
  const UINT first = swap_chain_->GetCurrentBackBufferIndex();
  // The rectangle ends below the picture and is cut off there: columns 0 to 9 get the colour in
  // all 30 rows.
  Fill({0, 0, 10, 100}, 0xFF8000);
  ASSERT_EQ(swap_chain_->Present(0, DXGI_PRESENT_RESTART), S_OK);
  EXPECT_NE(swap_chain_->GetCurrentBackBufferIndex(), first);
  const Image image = LastPresentedImage(window_);
  ASSERT_EQ(image.width, kWidth);
  ASSERT_EQ(image.height, kHeight);
  // Pixel 9 is the last one inside, 10 the first outside, and 40 * 29 = 1160 the first of the
  // bottom row.
  EXPECT_EQ(image.pixels[9], 0xFFFF8000);
  EXPECT_EQ(image.pixels[10], 0u);
  EXPECT_EQ(image.pixels[kWidth * (kHeight - 1)], 0xFFFF8000);
}

TEST_F(SwapChainTest, ALatePictureIsPresentedBetweenTwoBlanks) {
  constexpr uint64_t kPeriod = 1'000'000'000 / 60;
  // A busy machine may take until the next one, but not each time.
  bool is_between = false;
  for (int i = 0; i < 300 && !is_between; ++i) {
    // Two periods without a present make the next picture late. It has to go at once, so the
    // number of the blank is the same before and after; if Present waited for a blank, the number
    // would rise at each try.
    std::this_thread::sleep_for(std::chrono::nanoseconds(2 * kPeriod));
    const uint64_t blanks = MonotonicNow() / kPeriod;
    ASSERT_EQ(swap_chain_->Present(1, 0), S_OK);
    is_between = MonotonicNow() / kPeriod == blanks;
  }
  EXPECT_TRUE(is_between);
}

TEST_F(SwapChainTest, Resizes) {
  {
    // A reference of the program's own makes the resize fail; the end of this block drops it, and
    // the same call then succeeds.
    ComPtr<ID3D12Resource> buffer;
    ASSERT_EQ(swap_chain_->GetBuffer(2, IID_PPV_ARGS(&buffer)), S_OK);
    // A count of 0 and an unknown format keep what there was, so index 2 is still there afterwards
    // and 3 is not.
    EXPECT_EQ(swap_chain_->ResizeBuffers(0, 64, 32, DXGI_FORMAT_UNKNOWN, 0),
              DXGI_ERROR_INVALID_CALL);
  }
  EXPECT_EQ(swap_chain_->ResizeBuffers(0, 64, 32, DXGI_FORMAT_UNKNOWN, 0), S_OK);
  ComPtr<ID3D12Resource> buffer;
  ASSERT_EQ(swap_chain_->GetBuffer(2, IID_PPV_ARGS(&buffer)), S_OK);
  EXPECT_EQ(buffer->GetDesc().Width, 64u);
  EXPECT_EQ(buffer->GetDesc().Height, 32u);
  EXPECT_EQ(swap_chain_->GetBuffer(3, IID_PPV_ARGS(&buffer)), DXGI_ERROR_INVALID_CALL);
}

TEST_F(SwapChainTest, FencesSetEvents) {
  ComPtr<ID3D12Fence> fence;
  ASSERT_EQ(device_->CreateFence(5, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&fence)), S_OK);
  EXPECT_EQ(fence->GetCompletedValue(), 5u);
  // Resets itself: each wait that succeeds clears it for the next check.
  const HANDLE event = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  ASSERT_EQ(fence->SetEventOnCompletion(5, event), S_OK);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
  ASSERT_EQ(fence->SetEventOnCompletion(7, event), S_OK);
  // 6 does not reach 7, so the event stays unset; the 8 below passes 7 and sets it.
  queue_->Signal(fence.Get(), 6);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
  // Without an event the call below blocks, so the signal has to come from another thread.
  std::thread signaller([&] { queue_->Signal(fence.Get(), 8); });
  EXPECT_EQ(fence->SetEventOnCompletion(8, nullptr), S_OK);  // Waits.
  signaller.join();
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
  EXPECT_EQ(fence->GetCompletedValue(), 8u);
  EXPECT_EQ(fence->SetEventOnCompletion(9, reinterpret_cast<HANDLE>(uintptr_t{0x1234})),
            E_INVALIDARG);
}

// As the first base, StrictDevices is constructed before the fixture's window and device and
// destroyed after them.
class StrictSwapChainTest : private orvane::testing::StrictDevices, public SwapChainTest {};

TEST_F(StrictSwapChainTest, PresentsWaitInLineUntilSomebodyLooks) {
  // It lacks its barriers, which shows when it is carried out.
  Fill({0, 0, kWidth, kHeight}, 0xFF0000);
  ASSERT_EQ(swap_chain_->Present(0, 0), S_OK);
  EXPECT_THAT(TakeDeviceReports(), ::testing::IsEmpty());
  // Carries out the waiting present: the missing barrier is reported, yet the picture is still
  // copied.
  EXPECT_EQ(LastPresentedImage(window_).pixels.at(0), 0xFFFF0000);
  EXPECT_THAT(TakeDeviceReports(),
              ::testing::ElementsAre(::testing::HasSubstr("is a render target")));

  // Only DXGI_ERROR_DEVICE_RESET would come through Present unchanged.
  RemoveDevices({DXGI_ERROR_DEVICE_HUNG});
  EXPECT_EQ(swap_chain_->Present(0, 0), DXGI_ERROR_DEVICE_REMOVED);
}

}  // namespace
}  // namespace compat
