#include <orvane/ui/imgui_names.h>
#include <orvane/ui/overlays/message_box_dialog.h>

#include <utility>

namespace orvane::ui {

MessageBoxDialog* MessageBoxDialog::Show(ImGuiDrawer* drawer, std::string title, std::string body) {
  return new MessageBoxDialog(drawer, std::move(title), std::move(body));
}

// A title may be empty, a window's name may not.
MessageBoxDialog::MessageBoxDialog(ImGuiDrawer* drawer, std::string title, std::string body)
    : ImGuiDialog(drawer),
      popup_name_(std::move(title) + "##message_box"),
      body_(std::move(body)) {}

void MessageBoxDialog::OnDraw(ImGuiIO&) {
  if (!has_opened_) {
    // Opening it would close another popup, perhaps a message that nobody has read yet. The frame
    // that ends that one still has its click, and its window if the titles are equal.
    constexpr ImGuiPopupFlags kAnyPopup =
        ImGuiPopupFlags_AnyPopupId | ImGuiPopupFlags_AnyPopupLevel;
    const bool is_blocked = ImGui::IsPopupOpen("", kAnyPopup);
    if (std::exchange(was_blocked_, is_blocked) || is_blocked) return;
    has_opened_ = true;
    ImGui::OpenPopup(popup_name_.c_str());
  }
  if (!ImGui::BeginPopupModal(popup_name_.c_str(), nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
    Close();
    return;
  }
  // An input box, so that the text can be copied.
  ImGui::InputTextMultiline("##body", body_.data(), body_.size() + 1, {600, 0},
                            ImGuiInputTextFlags_ReadOnly | ImGuiInputTextFlags_AutoSelectAll);
  if (ImGui::Button("OK")) {
    ImGui::CloseCurrentPopup();
    Close();
  }
  ImGui::EndPopup();
}

}  // namespace orvane::ui
