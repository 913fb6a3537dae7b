// What the log can be told about a device that is gone.
#pragma once

#include <d3d12.h>

namespace orvane::graphics::d3d12 {

// The reason and, where the device kept them, the last operations and the faulting address.
void LogDeviceRemovalDiagnostics(ID3D12Device* device, HRESULT reason);

}  // namespace orvane::graphics::d3d12
