// Direct3D 12 and DXGI, and the pointer by which their objects are held.
#pragma once

#include <d3d12.h>
#include <dxgi1_5.h>
#include <wrl/client.h>

namespace orvane {

using Microsoft::WRL::ComPtr;

}  // namespace orvane
