/*
 * Gets version 1.0.0 of the RenderDoc interface from its library. Any step that fails returns
 * null, and the half-made object goes with it, so callers only test the pointer.
 */
#include <orvane/core/log.h>
#include <orvane/ui/renderdoc_api.h>

namespace orvane::ui {

std::unique_ptr<RenderDocAPI> RenderDocAPI::CreateIfConnected() {
  constexpr int kVersion1_0_0 = 10000;
  std::unique_ptr<RenderDocAPI> renderdoc(new RenderDocAPI);
  if (!renderdoc->library_.Load(u"renderdoc.dll")) return nullptr;
  const auto get_api = renderdoc->library_.GetSymbol<int (*)(int, void**)>("RENDERDOC_GetAPI");
  if (!get_api || !get_api(kVersion1_0_0, &renderdoc->api_) || !renderdoc->api_) return nullptr;
  log::Info(log::core_category(), "RenderDoc API initialized");
  return renderdoc;
}

}  // namespace orvane::ui
