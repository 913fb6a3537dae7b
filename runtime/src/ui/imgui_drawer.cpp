// The drawer that stands in for the real one; see its header.
#include <imgui.h>
#include <orvane/ui/imgui_drawer.h>

namespace orvane::ui {

ImGuiDrawer::ImGuiDrawer(Window*, size_t z_order, std::function<void(ImFontAtlas*)> add_fonts)
    : z_order_(z_order), context_(ImGui::CreateContext()) {
  GetIO().IniFilename = nullptr;
  if (add_fonts) add_fonts(GetIO().Fonts);
}

ImGuiDrawer::~ImGuiDrawer() {
  // Unregisters from the presenter before the context goes, so that it keeps no pointer to this
  // drawer.
  SetPresenter(nullptr);
  ImGui::DestroyContext(context_);
}

// The drawer belongs to at most one presenter, leaving the old before joining the new; null only
// leaves.
void ImGuiDrawer::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  if (presenter_) presenter_->RemoveUIDrawerFromUIThread(this);
  presenter_ = presenter;
  if (presenter_) presenter_->AddUIDrawerFromUIThread(this, z_order_);
}

ImGuiIO& ImGuiDrawer::GetIO() {
  ImGui::SetCurrentContext(context_);
  return ImGui::GetIO();
}

}  // namespace orvane::ui
