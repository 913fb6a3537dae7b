// The way to the one adapter there is, its outputs and its swap chains.
#include <dxgi1_5.h>
#include <winuser.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "com/object.h"
#include "d3d12/command_queue.h"
#include "d3d12/report.h"
#include "kernel/process/modules.h"
#include "kernel/sync/waitable.h"
#include "swap_chain.h"
#include "user/display.h"

namespace compat::d3d12 {
namespace {

// Cuts text that is too long and terminates it: a field of 32 takes 31 characters. The field may
// not be empty, as its size less one would wrap around.
void CopyText(std::u16string_view text, std::span<WCHAR> field) {
  const size_t length = text.copy(field.data(), field.size() - 1);
  field[length] = 0;
}

std::vector<HMONITOR> FindMonitors() {
  std::vector<HMONITOR> monitors;
  EnumDisplayMonitors(
      nullptr, nullptr,
      [](HMONITOR monitor, HDC, RECT*, LPARAM data) -> BOOL {
        reinterpret_cast<std::vector<HMONITOR>*>(data)->push_back(monitor);
        return TRUE;
      },
      reinterpret_cast<LPARAM>(&monitors));
  return monitors;
}

class Output final : public ComObject<IDXGIOutput, IDXGIObject> {
 public:
  explicit Output(HMONITOR monitor) : monitor_(monitor) {}

  HRESULT GetDesc(DXGI_OUTPUT_DESC* description) override {
    MONITORINFO information{.cbSize = sizeof information};
    if (!description) return E_INVALIDARG;
    // The output keeps only a handle, so a monitor that has gone since is noticed here.
    if (!GetMonitorInfoW(monitor_, &information)) return DXGI_ERROR_NOT_FOUND;
    *description = {.DesktopCoordinates = information.rcMonitor,
                    .AttachedToDesktop = TRUE,
                    .Rotation = DXGI_MODE_ROTATION_IDENTITY,
                    .Monitor = monitor_};
    CopyText(u"DISPLAY1", description->DeviceName);
    return S_OK;
  }

  HRESULT WaitForVBlank() override {
    // With the present time as the last one shown, this is the next blank: for a period of 10 at
    // time 25 it is (25 / 10 + 1) * 10 = 30.
    AwaitVerticalBlank(monitor_, MonotonicNow());
    return S_OK;
  }

 private:
  const HMONITOR monitor_;
};

class Adapter final : public ComObject<IDXGIAdapter1, IDXGIAdapter, IDXGIObject> {
 public:
  HRESULT EnumOutputs(UINT index, IDXGIOutput** output) override {
    if (!output) return DXGI_ERROR_INVALID_CALL;
    // Looked up at each call, so an index counts the monitors of this moment; the first one past
    // the end gets DXGI_ERROR_NOT_FOUND, which ends a program's loop.
    const std::vector<HMONITOR> monitors = FindMonitors();
    *output = index < monitors.size() ? new Output(monitors[index]) : nullptr;
    return *output ? S_OK : DXGI_ERROR_NOT_FOUND;
  }

  HRESULT GetDesc(DXGI_ADAPTER_DESC* description) override { return Describe(description); }
  // It does not call itself software: programs would pass it over.
  HRESULT GetDesc1(DXGI_ADAPTER_DESC1* description) override { return Describe(description); }

 private:
  // Both kinds of description have the members set here. The flags that only DXGI_ADAPTER_DESC1
  // has stay 0 from the clearing.
  template <typename Description>
  HRESULT Describe(Description* description) {
    if (!description) return E_INVALIDARG;
    *description = {};
    CopyText(u"Direct3D 12 on the processor", description->Description);
    description->VendorId = vendor_id_;
    // 4 GiB; the shift needs the wider type, as 4 << 30 does not fit an int.
    description->SharedSystemMemory = SIZE_T{4} << 30;
    description->AdapterLuid = {1, 0};
    return S_OK;
  }

  const UINT vendor_id_ = CurrentSettings().faults.vendor_id;
};

class Factory final : public ComObject<IDXGIFactory5, IDXGIFactory4, IDXGIFactory3, IDXGIFactory2,
                                       IDXGIFactory1, IDXGIFactory, IDXGIObject> {
 public:
  HRESULT MakeWindowAssociation(HWND, UINT) override { return S_OK; }

  HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) override {
    if (!adapter) return DXGI_ERROR_INVALID_CALL;
    *adapter = index == 0 ? new Adapter : nullptr;
    return *adapter ? S_OK : DXGI_ERROR_NOT_FOUND;
  }

  // Until monitors come or go.
  BOOL IsCurrent() override { return FindMonitors() == monitors_; }

  HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window,
                                 const DXGI_SWAP_CHAIN_DESC1* description,
                                 const DXGI_SWAP_CHAIN_FULLSCREEN_DESC*, IDXGIOutput*,
                                 IDXGISwapChain1** swap_chain) override {
    ID3D12CommandQueue* found = nullptr;
    // Direct3D 12 takes the queue where older versions took the device. The query checks for the
    // interface before the cast below, and adds a reference that has to be released again.
    if (!queue || FAILED(queue->QueryInterface(IID_PPV_ARGS(&found)))) {
      return Refuse(DXGI_ERROR_INVALID_CALL, "CreateSwapChainForHwnd: no command queue");
    }
    const auto engine = static_cast<CommandQueue*>(found)->engine();
    found->Release();
    return SwapChain::Create(engine, window, description, swap_chain);
  }

  HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* answer, UINT size) override {
    if (feature != DXGI_FEATURE_PRESENT_ALLOW_TEARING || !answer || size != sizeof(BOOL)) {
      return DXGI_ERROR_INVALID_CALL;
    }
    *static_cast<BOOL*>(answer) = FALSE;
    return S_OK;
  }

 private:
  // Taken when the factory is made, for IsCurrent to compare with; a change of order counts as a
  // change too.
  const std::vector<HMONITOR> monitors_ = FindMonitors();
};

const BuiltInModule dxgi_module("dxgi.dll", {
                                                {"CreateDXGIFactory1", &CreateDXGIFactory1},
                                                {"CreateDXGIFactory2", &CreateDXGIFactory2},
                                                {"DXGIGetDebugInterface1", &DXGIGetDebugInterface1},
                                            });

}  // namespace

// The period is in nanoseconds, 16666666 at 60 Hz. For a late picture the deadline is the current
// time, so there is no sleep. SwapChain::Present keeps the result as the `last` of its next call:
// with a period of 10 and a last of 20, a picture ready at 25 gets 30, and one ready at 37 gets
// 37.
uint64_t AwaitVerticalBlank(HMONITOR monitor, uint64_t last, UINT count) {
  const auto period = static_cast<uint64_t>(1e9 / RefreshRateOf(monitor));
  const uint64_t time = TimeToShow(MonotonicNow(), last, period, count);
  Wait({}, {.deadline = time});
  return time;
}

}  // namespace compat::d3d12

HRESULT CreateDXGIFactory1(REFIID id, void** factory) {
  return CreateDXGIFactory2(0, id, factory);
}

// The flags are ignored, so a program that asks for a debug factory gets the usual one.
HRESULT CreateDXGIFactory2(UINT, REFIID id, void** factory) {
  if (!factory) return DXGI_ERROR_INVALID_CALL;
  return compat::HandOut(new compat::d3d12::Factory, id, factory);
}

HRESULT DXGIGetDebugInterface1(UINT, REFIID id, void** debug) {
  return compat::d3d12::GetGraphicsAnalysis(id, debug);
}
