// What the Direct3D 12 device on the processor offers besides the usual interfaces: for tests, and
// for people who want to see what it does.
//
// With VEYRA_D3D12_DUMP=folder the device writes there: its messages, a listing of every shader as
// its pipeline is made and, after the first image presented, every texture as an image and every
// buffer that has a name. VEYRA_D3D12_DUMP_FRAME=n takes the n-th image instead.
#pragma once

#include <compat/image.h>
#include <windef.h>

#include <cstdint>
#include <string>
#include <vector>

namespace compat {

// What a window showed last; without a window, what any did. Empty when nothing was presented.
Image LastPresentedImage(HWND window = nullptr);

// How many threads work for the devices that are created from now on: 0 for one per processor. The
// results are the same, whatever the number.
void SetDeviceWorkerCount(int count);

// The device has some of the runtime's shaders in C++ as well, and uses that unless told otherwise
// before it makes the pipeline. The pictures are the same.
void SetDevicePasses(bool are_used);
// How often it did so since the last call.
int TakeDevicePassCount();

// The last reason why something was refused.
std::string LastDeviceMessage();

// Everything that devices have reported or refused since the last call, repetitions included; at
// most the first thousand.
std::vector<std::string> TakeDeviceReports();

// The strict mode, for the devices that are created from now on; VEYRA_D3D12_STRICT=1 turns it on
// for the whole program, and sends the reports to its standard error. Left alone, the device works
// at once, ignores states and zeroes memory, and so forgives what a graphics card does not. A
// strict one differs in this:
//
// - It is as late as it may be. Lists, signals, tile mappings and presents are only queued. A wait
//   for a fence value (SetEventOnCompletion) runs the queue up to that signal and no further,
//   LastPresentedImage runs all of it, GetCompletedValue nothing. Descriptors and upload memory are
//   read only then: early reuse spoils the picture, early release meets the address sanitizer.
// - It reports an allocator that is reset or released while its lists are queued; a transition from
//   a state that the resource is not in; a copy, index or vertex buffer, target, shader view or
//   present in a state that does not allow it; a table outside of the heaps set at the draw; a
//   query that is open at the end of its list. A resource has one state for all its subresources.
//   Barriers between unordered accesses are not judged.
// - Resources of up to 32 MiB that are created "not zeroed" are filled with kUnzeroedByte.
//
// Tests use it through testing/strict_device.h.
void SetStrictDevices(bool is_strict);
inline constexpr uint8_t kUnzeroedByte = 0xCD;

// Other answers than the usual ones. The device also refuses what it denies.
struct DeviceFaults {
  bool binding_tier_1 = false;  // No descriptor ranges without end.
  bool no_tiled_resources = false;
  bool no_unaligned_block_textures = false;
  bool no_rasterizer_ordered_views = false;
  bool no_stencil_reference = false;  // From the pixel shader.
  bool no_two_samples = false;
  uint32_t address_bits_per_resource = 40;
  uint32_t vendor_id = 0;
  bool has_graphics_analysis = false;  // See GraphicsAnalysisCaptures.
};

// For the devices and adapters that are created from now on.
void SetDeviceFaults(const DeviceFaults& faults);

// Of the objects that devices are asked for from now on (queues, allocators, lists, pipelines,
// heaps, signatures, resources, fences), the n-th fails with E_OUTOFMEMORY and without a report.
// The next one is 1; 0 takes the request back. Returns whether the request before had been met.
bool FailDeviceCreation(int n);

// What a lost device says about its loss.
struct DeviceRemoval {
  HRESULT reason = 0;  // DXGI_ERROR_DEVICE_HUNG or another failure.
  // The operations of the list that was running, and how many of them were completed.
  std::vector<uint32_t> breadcrumbs = {};
  uint32_t completed_breadcrumbs = 0;
  uint64_t page_fault_address = 0;
};

// Loses every device that exists. Their work is dropped, their fences have reached every value,
// and presents and creations fail.
void RemoveDevices(const DeviceRemoval& removal);

// Calls to the graphics-analysis interface since the last SetDeviceFaults.
struct CaptureCounts {
  int begun = 0;
  int ended = 0;
};
CaptureCounts GraphicsAnalysisCaptures();

}  // namespace compat
