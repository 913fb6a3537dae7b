// Whether the backend names its work in its command lists, for frame debuggers.
#pragma once

namespace orvane::graphics {

// The first call decides for the whole process: by gpu_debug_markers, or by a debugger's presence.
bool IsGpuDebugMarkersEnabled();

}  // namespace orvane::graphics
