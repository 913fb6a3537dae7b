// Writes what the device works with into a folder, when VEYRA_D3D12_DUMP names one; see
// compat/device.h. Without it these functions do nothing.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace compat::d3d12 {

class Resource;

void DumpMessage(const std::string& line);
void DumpShader(std::span<const uint8_t> container);

// The resources that may be written.
void TrackForDump(Resource* resource);
void ForgetForDump(Resource* resource);
// An image was presented; nothing else is running.
void DumpAtPresent();

}  // namespace compat::d3d12
