// Something drawn with ImGui over the game's picture. It is shown from its construction to its
// destruction, both of which, like everything else here, happen on the UI thread.
//
// A dialog either has an owner, who destroys it before the drawer, or it is made with `new` and
// ends by calling Close, upon which it deletes itself.
#pragma once

#include <vector>

struct ImGuiIO;

namespace orvane::thread {
class Fence;
}

namespace orvane::ui {

class ImGuiDrawer;

class ImGuiDialog {
 public:
  virtual ~ImGuiDialog();
  ImGuiDialog(const ImGuiDialog&) = delete;
  ImGuiDialog& operator=(const ImGuiDialog&) = delete;

  // The fence is signalled when the dialog is destroyed, and must live until then.
  void AddCloseFence(thread::Fence* fence) { close_fences_.push_back(fence); }
  // After the OnDraw that is running or comes next: OnClose, then the dialog is deleted.
  void Close() { is_close_pending_ = true; }

  // For the drawer, once per frame. The dialog may be gone afterwards.
  void Draw();
  // Whether it takes no input, and changes only with the game's picture. Whoever ends that asks the
  // drawer for a paint.
  virtual bool IsIdle() const { return false; }

 protected:
  explicit ImGuiDialog(ImGuiDrawer* drawer);

  ImGuiDrawer* imgui_drawer() const { return drawer_; }
  ImGuiIO& GetIO();

  // Not called when an owner destroys the dialog.
  virtual void OnClose() {}
  // Sizes and positions are in logical pixels, of which 96 make an inch.
  virtual void OnDraw(ImGuiIO& /*io*/) {}

 private:
  ImGuiDrawer* const drawer_;
  bool is_close_pending_ = false;
  std::vector<thread::Fence*> close_fences_;
};

}  // namespace orvane::ui
