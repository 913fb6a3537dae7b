// What the Direct3D 12 device on the processor offers besides the usual interfaces: for tests, and
// for people who want to see what it does.
//
// With VEYRA_D3D12_DUMP=folder the device writes there: its messages, a listing of every shader as
// its pipeline is made and, after the first image presented, every texture as an image and every
// buffer that has a name. VEYRA_D3D12_DUMP_FRAME=n takes the n-th image instead.
#pragma once

#include <compat/image.h>
#include <windef.h>

#include <string>

namespace compat {

// What a window showed last; without a window, what any did. Empty when nothing was presented.
Image LastPresentedImage(HWND window = nullptr);

// How many threads work for the devices that are created from now on: 0 for one per processor. The
// results are the same, whatever the number.
void SetDeviceWorkerCount(int count);

// The last reason why something was refused.
std::string LastDeviceMessage();

}  // namespace compat
