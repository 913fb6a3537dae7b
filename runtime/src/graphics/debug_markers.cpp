/*
 * Decides on the first call whether GPU debug markers are on: the CVar is asked first, then a
 * connected RenderDoc.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/debug_markers.h>
#include <orvane/graphics/flags.h>
#include <orvane/ui/renderdoc_api.h>

namespace orvane::graphics {

bool IsGpuDebugMarkersEnabled() {
  // The answer is kept, so later changes to the CVar have no effect.
  static const bool is_enabled = [] {
    if (cvars::gpu_debug_markers()) {
      log::Info(log::core_category(), "GPU debug markers enabled via CVar");
      return true;
    }
    if (!ui::RenderDocAPI::CreateIfConnected()) return false;
    log::Info(log::core_category(), "GPU debug markers auto-enabled (RenderDoc detected)");
    return true;
  }();
  return is_enabled;
}

}  // namespace orvane::graphics
