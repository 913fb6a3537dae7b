#include "kernel/xam/ui/xam_dialogs.h"

#include <orvane/platform/lossy_text.h>
#include <orvane/ui/imgui_names.h>

#include <utility>

namespace orvane::kernel::xam {
namespace {

// Oldest first. Opening a modal popup would close the one that is open.
std::vector<XamDialog*> open_dialogs;

std::string TitleOf(const KeyboardInputDialog::Question& question) {
  if (!question.title.empty()) return question.title;
  return question.description.empty() ? "Keyboard Input" : question.description;
}

}  // namespace

XamDialog::XamDialog(ui::ImGuiDrawer* drawer, const std::string& title)
    : ImGuiDialog(drawer), popup_name_(title + "##system_dialog") {
  open_dialogs.push_back(this);
}

XamDialog::~XamDialog() {
  std::erase(open_dialogs, this);
  gone_->Signal();
}

void XamDialog::OnDraw(ImGuiIO& io) {
  // The frame that ends one dialog has its key or click, and its window if the titles are equal.
  if (open_dialogs.front() != this || !std::exchange(is_next_, true)) return;
  // A window that takes the focus closes the popup. That is no answer.
  const bool is_first_frame = !ImGui::IsPopupOpen(popup_name_.c_str());
  if (is_first_frame) {
    if (std::exchange(has_opened_, true) && !CanBeAnswered()) return Close();
    ImGui::OpenPopup(popup_name_.c_str());
  }
  // In every frame, since wrapped text takes a few to find its height.
  ImGui::SetNextWindowPos({io.DisplaySize.x / 2, io.DisplaySize.y / 2}, ImGuiCond_Always,
                          {0.5f, 0.5f});
  if (!ImGui::BeginPopupModal(popup_name_.c_str(), nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
    return;
  }
  if (DrawContent(is_first_frame)) {
    ImGui::CloseCurrentPopup();
    Close();
  }
  ImGui::EndPopup();
}

void XamDialog::OnClose() {
  if (close_callback_) close_callback_();
}

MessageBoxDialog::MessageBoxDialog(ui::ImGuiDrawer* drawer, const Question& question)
    : XamDialog(drawer, question.title.empty() ? "Message Box" : question.title),
      text_(question.text),
      buttons_(question.buttons),
      chosen_button_(question.active_button) {}

bool MessageBoxDialog::DrawContent(bool is_first_frame) {
  // A popup is no wider than the screen, and longer lines would be cut off.
  ImGui::PushTextWrapPos(0.9f * ImGui::GetIO().DisplaySize.x);
  if (!text_.empty()) ImGui::TextUnformatted(text_.c_str());
  ImGui::PopTextWrapPos();
  if (is_first_frame) ImGui::SetKeyboardFocusHere();
  bool is_answered = false;
  for (uint32_t i = 0; i < buttons_.size(); ++i) {
    ImGui::PushID(static_cast<int>(i));  // labels may be empty, or equal
    if (ImGui::Button(buttons_[i].c_str())) {
      chosen_button_ = i;
      is_answered = true;
    }
    ImGui::PopID();
    ImGui::SameLine();
  }
  ImGui::Spacing();
  ImGui::Spacing();
  return is_answered;
}

KeyboardInputDialog::KeyboardInputDialog(ui::ImGuiDrawer* drawer, const Question& question)
    : XamDialog(drawer, TitleOf(question)),
      description_(question.title.empty() ? "" : question.description),
      edit_buffer_(string::CutUtf8(question.default_text, question.max_length - 1)) {
  edit_buffer_.resize(question.max_length);
}

KeyboardInputDialog::Answer KeyboardInputDialog::answer() const {
  if (!is_accepted_) return std::nullopt;
  std::string text = edit_buffer_.c_str();  // ImGui leaves the end of a longer text behind it
  text.resize(edit_buffer_.size());
  return text;
}

bool KeyboardInputDialog::DrawContent(bool is_first_frame) {
  if (!description_.empty()) ImGui::TextWrapped("%s", description_.c_str());
  if (is_first_frame) ImGui::SetKeyboardFocusHere();
  is_accepted_ = ImGui::InputText("##body", edit_buffer_.data(), edit_buffer_.size(),
                                  ImGuiInputTextFlags_EnterReturnsTrue);
  if (ImGui::Button("OK")) is_accepted_ = true;
  ImGui::SameLine();
  const bool is_cancelled = ImGui::Button("Cancel");
  if (is_cancelled) is_accepted_ = false;
  ImGui::Spacing();
  return is_accepted_ || is_cancelled;
}

}  // namespace orvane::kernel::xam
