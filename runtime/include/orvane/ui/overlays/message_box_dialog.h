// A text that the user has to confirm. It owns itself, and waits while another popup is open.
#pragma once

#include <orvane/ui/imgui_dialog.h>

#include <string>

namespace orvane::ui {

class MessageBoxDialog final : public ImGuiDialog {
 public:
  // On the UI thread. The dialog is gone once it has been confirmed.
  static MessageBoxDialog* Show(ImGuiDrawer* drawer, std::string title, std::string body);

 private:
  MessageBoxDialog(ImGuiDrawer* drawer, std::string title, std::string body);
  void OnDraw(ImGuiIO& io) override;

  const std::string popup_name_;
  std::string body_;
  bool was_blocked_ = false;
  bool has_opened_ = false;
};

}  // namespace orvane::ui
