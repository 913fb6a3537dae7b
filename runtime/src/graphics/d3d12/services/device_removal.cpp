/*
 * Writes what is known about a lost device to the GPU log as error lines. The reason comes first;
 * the extended data is then asked for, and a part that the device does not have is skipped.
 * LogBreadcrumbs takes one command list's record at a time and shows the operations up to the
 * point where it stopped.
 */
#include "graphics/d3d12/services/device_removal.h"

#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <algorithm>

namespace orvane::graphics::d3d12 {
namespace {

const char* DescribeReason(HRESULT reason) {
  switch (reason) {
    case DXGI_ERROR_INVALID_CALL:
      return "INVALID_CALL";
    case DXGI_ERROR_DEVICE_REMOVED:
      return "DEVICE_REMOVED (driver internal error or hot-unplug)";
    case DXGI_ERROR_DEVICE_HUNG:
      return "DEVICE_HUNG (TDR - GPU command took too long)";
    case DXGI_ERROR_DEVICE_RESET:
      return "DEVICE_RESET (bad GPU command)";
    case DXGI_ERROR_DRIVER_INTERNAL_ERROR:
      return "DRIVER_INTERNAL_ERROR";
    default:
      return "Unknown";
  }
}

void LogBreadcrumbs(const D3D12_AUTO_BREADCRUMB_NODE& list) {
  constexpr uint32_t kOperationsBeforeFault = 3;
  // A list with no operation completed is passed over too.
  if (!list.pLastBreadcrumbValue || !list.pCommandHistory || !*list.pLastBreadcrumbValue) return;
  log::Error(log::gpu_category(), "DRED breadcrumb: completed {} of {} ops",
             *list.pLastBreadcrumbValue, list.BreadcrumbCount);
  // With 4 of 6 completed, index 4 is the first not completed, and 1 to 4 are printed. With 6 of
  // 6, the loop prints 3 to 5 and marks none of them.
  const uint32_t fault = std::min(list.BreadcrumbCount, *list.pLastBreadcrumbValue);
  for (uint32_t i = fault - std::min(fault, kOperationsBeforeFault);
       i <= fault && i < list.BreadcrumbCount; ++i) {
    log::Error(log::gpu_category(), "  [{}] op type {}{}", i,
               static_cast<int>(list.pCommandHistory[i]), i == fault ? " <-- FAULT" : "");
  }
}

}  // namespace

void LogDeviceRemovalDiagnostics(ID3D12Device* device, HRESULT reason) {
  log::Error(log::gpu_category(), "D3D12 device removed: HRESULT 0x{:08X} - {}",
             static_cast<uint32_t>(reason), DescribeReason(reason));
  ComPtr<ID3D12DeviceRemovedExtendedData> data;
  // Without this interface, the reason is all there is to log.
  if (FAILED(device->QueryInterface(IID_PPV_ARGS(&data)))) return;

  D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT breadcrumbs{};
  if (SUCCEEDED(data->GetAutoBreadcrumbsOutput(&breadcrumbs))) {
    for (auto* list = breadcrumbs.pHeadAutoBreadcrumbNode; list; list = list->pNext) {
      LogBreadcrumbs(*list);
    }
  }
  D3D12_DRED_PAGE_FAULT_OUTPUT fault{};
  // An address of 0 counts as no page fault.
  if (SUCCEEDED(data->GetPageFaultAllocationOutput(&fault)) && fault.PageFaultVA) {
    log::Error(log::gpu_category(), "DRED page fault at VA 0x{:016X}", fault.PageFaultVA);
  }
}

}  // namespace orvane::graphics::d3d12
