// Draws the dialogs over the game's picture. This is the least of one, until the real drawer is
// there: it has the ImGui context that dialogs are written for, and draws nothing.
#pragma once

#include <orvane/ui/presenter.h>

#include <cstddef>
#include <functional>

struct ImFontAtlas;
struct ImGuiContext;
struct ImGuiIO;

namespace orvane::ui {

class ImmediateDrawer;
class Window;

class ImGuiDrawer final : public UIDrawer {
 public:
  // `add_fonts` may add fonts to those that the drawer brings.
  ImGuiDrawer(Window* window, size_t z_order, std::function<void(ImFontAtlas*)> add_fonts);
  ~ImGuiDrawer();
  ImGuiDrawer(const ImGuiDrawer&) = delete;
  ImGuiDrawer& operator=(const ImGuiDrawer&) = delete;

  void SetPresenter(Presenter* presenter);
  void SetImmediateDrawer(ImmediateDrawer*) {}
  // Makes the drawer's context the current one.
  ImGuiIO& GetIO();

 private:
  size_t z_order_;
  ImGuiContext* context_;
  Presenter* presenter_ = nullptr;
};

}  // namespace orvane::ui
