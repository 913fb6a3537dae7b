/*
 * Ties a dialog's life to its drawer: construction registers it, destruction unregisters it and
 * signals the fences of those waiting, and Draw deletes it once a close is pending.
 */
#include <orvane/platform/fence.h>
#include <orvane/ui/imgui_dialog.h>
#include <orvane/ui/imgui_drawer.h>

namespace orvane::ui {

ImGuiDialog::ImGuiDialog(ImGuiDrawer* drawer) : drawer_(drawer) {
  drawer_->AddDialog(this);
}

ImGuiDialog::~ImGuiDialog() {
  drawer_->RemoveDialog(this);
  for (thread::Fence* const fence : close_fences_) fence->Signal();
}

ImGuiIO& ImGuiDialog::GetIO() {
  return drawer_->GetIO();
}

void ImGuiDialog::Draw() {
  OnDraw(GetIO());
  if (!is_close_pending_) return;
  OnClose();
  // The dialog must be on the heap to close this way, and nothing may touch it after this line.
  delete this;
}

}  // namespace orvane::ui
