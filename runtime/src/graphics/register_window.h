// Leads the guest's accesses to the GPU's registers to the graphics system. Guest memory never
// forgets a device and guest threads may outlast the system, so they reach it only through here.
#pragma once

namespace orvane::graphics {

class GraphicsSystem;

// One system at a time.
bool OpenRegisterWindow(GraphicsSystem& system);
// Returns when no access is inside the system any more. Does nothing unless it has the window.
void CloseRegisterWindow(GraphicsSystem& system);

}  // namespace orvane::graphics
