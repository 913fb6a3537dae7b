// Holds the ImGui context of a window, gives it the window's input and draws its dialogs over the
// game's picture. It listens and draws only while there is a dialog: without one it costs nothing.
// The application owns it. For the UI thread, except WantsMouse.
#pragma once

#include <orvane/ui/ui_drawer.h>
#include <orvane/ui/window_listener.h>

#include <atomic>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

struct ImFontAtlas;
struct ImGuiContext;
struct ImGuiIO;

namespace orvane::ui {

class ImGuiDialog;
class ImmediateDrawer;
class ImmediateTexture;

class ImGuiDrawer final : public WindowInputListener, public UIDrawer {
 public:
  // The z-order is both that of its input and that of its drawing. `add_fonts` may add fonts to
  // those that the drawer brings.
  ImGuiDrawer(Window* window, size_t z_order,
              const std::function<void(ImFontAtlas*)>& add_fonts = {});
  // Dialogs that have an owner must be gone. The others go with the drawer.
  ~ImGuiDrawer() override;
  ImGuiDrawer(const ImGuiDrawer&) = delete;
  ImGuiDrawer& operator=(const ImGuiDrawer&) = delete;

  // Both may be null; nothing is drawn then.
  void SetPresenter(Presenter* presenter);
  void SetImmediateDrawer(ImmediateDrawer* immediate_drawer);

  Window& window() const { return *window_; }

  // For the constructor and the destructor of ImGuiDialog.
  void AddDialog(ImGuiDialog* dialog);
  void RemoveDialog(ImGuiDialog* dialog);
  // Deletes all dialogs without their OnClose, which frees whoever waits for them. None may have an
  // owner.
  void DeleteDialogs();

  // Soon, though the game may have no new picture. Dialogs that are not idle need not ask.
  void RequestPaint();

  // Makes the drawer's context the current one.
  ImGuiIO& GetIO();
  // Whether the mouse was over a dialog, or busy with one, in the last frame. From any thread.
  bool WantsMouse() const { return wants_mouse_.load(std::memory_order_relaxed); }

  // What was pressed until now was for something else, also if it is still held or waits to be
  // heard.
  void ForgetInput();

  // Only characters are kept from the listeners below.
  void OnKeyDown(KeyEvent& event) override;
  void OnKeyUp(KeyEvent& event) override;
  void OnKeyChar(KeyEvent& event) override;
  void OnMouseDown(MouseEvent& event) override { OnMouseButton(event, true); }
  void OnMouseMove(MouseEvent& event) override;
  void OnMouseUp(MouseEvent& event) override { OnMouseButton(event, false); }
  void OnMouseWheel(MouseEvent& event) override;
  void OnTouchEvent(TouchEvent& event) override;

  void Draw(UIDrawContext& context) override;

 private:
  void Initialize(const std::function<void(ImFontAtlas*)>& add_fonts);
  void Attach();
  void Detach();
  void DetachIfLastDialogRemoved();
  bool IsIdle() const;
  void ForgetWidgets();

  // Logical pixels per physical one.
  float GetScale() const;
  void PassOnKey(const KeyEvent& event, bool is_down);
  void OnMouseButton(MouseEvent& event, bool is_down);
  void LetGoOfMouse();

  void BeginFrame();
  void DrawDialogs();

  Window* const window_;
  const size_t z_order_;
  ImGuiContext* const context_;
  Presenter* presenter_ = nullptr;
  ImmediateDrawer* immediate_drawer_ = nullptr;
  std::unique_ptr<ImmediateTexture> font_texture_;

  std::vector<ImGuiDialog*> dialogs_;
  std::optional<size_t> next_dialog_;  // while they are being drawn
  bool is_attached_ = false;
  bool was_idle_ = false;  // after the last frame
  uint64_t last_frame_tick_ = 0;
  std::atomic<bool> wants_mouse_ = false;

  std::bitset<256> held_keys_;       // by virtual-key code, of those that went down here
  bool is_key_from_before_ = false;  // the one whose text comes next

  // ImGui learns of buttons only in its next frame; the window's capture cannot wait for that.
  std::bitset<2> held_buttons_;
  std::optional<int32_t> touch_pointer_;  // the finger that acts as the mouse
  bool is_touch_release_pending_ = false;
};

}  // namespace orvane::ui
