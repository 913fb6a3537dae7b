#include "kernel/xam/ui/xam_dialogs.h"

#include <orvane/platform/lossy_text.h>
#include <orvane/ui/imgui_drawer.h>
#include <orvane/ui/imgui_names.h>

#include <algorithm>
#include <utility>

namespace orvane::kernel::xam {
namespace {

// Oldest first. Opening a modal popup would close the one that is open.
std::vector<XamDialog*> open_dialogs;

std::string TitleOf(const KeyboardInputDialog::Question& question) {
  if (!question.title.empty()) return question.title;
  return question.description.empty() ? "Keyboard Input" : question.description;
}

constexpr ImGuiKey kAnswerKeys[] = {ImGuiKey_Enter, ImGuiKey_Space, ImGuiKey_GamepadFaceDown};
constexpr ImGuiKey kCancelKeys[] = {ImGuiKey_Escape, ImGuiKey_GamepadFaceRight};

bool IsHeld(ImGuiKey key) {
  return ImGui::IsKeyDown(key);
}
bool IsNewlyPressed(ImGuiKey key) {
  return ImGui::IsKeyPressed(key, /*repeat=*/false);
}

// The game has room for this many UTF-16 units.
std::ptrdiff_t UnitsBeyond(size_t room, std::string_view text) {
  return std::ssize(string::ToUtf16Lossy(text)) - static_cast<std::ptrdiff_t>(room);
}

// Takes characters off the end until these units are gone.
std::string_view WithoutLast(std::ptrdiff_t units, std::string_view text) {
  while (units > 0 && !text.empty()) {
    const std::string_view rest = string::CutUtf8(text, text.size() - 1);
    units -= std::ssize(string::ToUtf16Lossy(text.substr(rest.size())));
    text = rest;
  }
  return text;
}

// What was typed or pasted last is before the cursor.
int TakeBackSurplus(ImGuiInputTextCallbackData* data) {
  const size_t room = *static_cast<const size_t*>(data->UserData);
  const std::string_view text(data->Buf, static_cast<size_t>(data->BufTextLen));
  const auto cursor = static_cast<size_t>(data->CursorPos);
  const size_t kept = WithoutLast(UnitsBeyond(room, text), text.substr(0, cursor)).size();
  if (kept < cursor) data->DeleteChars(static_cast<int>(kept), static_cast<int>(cursor - kept));
  return 0;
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
  if (seconds_since_answer_) return CloseWhenLetGo(io.DeltaTime);
  // A window that takes the focus closes the popup. That is no answer.
  const bool is_first_frame = !ImGui::IsPopupOpen(popup_name_.c_str());
  if (!is_first_frame) {
    pads_->Update(/*heeds_presses=*/true);
  } else {
    // What was pressed before the user could read the question is no answer.
    pads_.emplace(io, imgui_drawer()->window());
    imgui_drawer()->ForgetInput();
    if (std::exchange(has_opened_, true) && !CanBeAnswered()) return Close();
    ImGui::OpenPopup(popup_name_.c_str());
  }
  DrawPopup(io, is_first_frame);
}

void XamDialog::DrawPopup(ImGuiIO& io, bool is_first_frame) {
  // In every frame, since wrapped text takes a few to find its height.
  ImGui::SetNextWindowPos({io.DisplaySize.x / 2, io.DisplaySize.y / 2}, ImGuiCond_Always,
                          {0.5f, 0.5f});
  if (!ImGui::BeginPopupModal(popup_name_.c_str(), nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
    return;
  }
  const bool is_answered = DrawContent(is_first_frame);
  is_cancelled_ = !is_answered && std::ranges::any_of(kCancelKeys, IsNewlyPressed);
  if (is_answered || is_cancelled_) {
    ImGui::CloseCurrentPopup();
    seconds_since_answer_ = 0;
  }
  ImGui::EndPopup();
}

// The game would take the press for its own. A release that is never heard keeps nobody waiting.
void XamDialog::CloseWhenLetGo(float frame_time) {
  constexpr float kPatience = 3;
  *seconds_since_answer_ += frame_time;
  pads_->Update(/*heeds_presses=*/false);
  const bool is_held = pads_->IsAnswerHeld() || std::ranges::any_of(kAnswerKeys, IsHeld) ||
                       std::ranges::any_of(kCancelKeys, IsHeld);
  if (!is_held || *seconds_since_answer_ > kPatience) Close();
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
  const size_t marked_button = std::min<size_t>(chosen_button_, buttons_.size() - 1);
  bool is_answered = false;
  for (uint32_t i = 0; i < buttons_.size(); ++i) {
    ImGui::PushID(static_cast<int>(i));  // labels may be empty, or equal
    if (is_first_frame && i == marked_button) {
      ImGui::SetKeyboardFocusHere();
      ImGui::SetNavCursorVisible(true);
    }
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
      description_(question.description),
      is_description_title_(question.title.empty()),
      max_length_(question.max_length) {
  SetText(question.default_text);
}

void KeyboardInputDialog::SetText(std::string_view text) {
  constexpr size_t kMostBytesPerUnit = 3;
  edit_buffer_ = WithoutLast(UnitsBeyond(max_length_, text), text);
  edit_buffer_.resize(kMostBytesPerUnit * max_length_ + 1);
}

// At the end, since only the active field has a cursor.
void KeyboardInputDialog::Type(char16_t unit) {
  const std::string text = edit_buffer_.c_str();
  if (unit == OnScreenKeys::kBackspace) {
    SetText(WithoutLast(1, text));
  } else if (unit >= ' ' && unit != 0x7F) {
    SetText(text + string::ToUtf8Lossy({&unit, 1}));
  }
}

KeyboardInputDialog::Answer KeyboardInputDialog::answer() const {
  if (!is_accepted_) return std::nullopt;
  std::string text = edit_buffer_.c_str();  // ImGui leaves the end of a longer text after it
  text.resize(edit_buffer_.size());
  return text;
}

void KeyboardInputDialog::DrawDescription() const {
  const float width = OnScreenKeys::Width();
  const bool is_in_title =
      is_description_title_ && ImGui::CalcTextSize(description_.c_str()).x <= width;
  if (description_.empty() || is_in_title) return;
  ImGui::PushTextWrapPos(ImGui::GetCursorPosX() + width);
  ImGui::TextUnformatted(description_.c_str());
  ImGui::PopTextWrapPos();
}

// Gives whether the text is accepted.
bool KeyboardInputDialog::DrawTextField() {
  const float width = OnScreenKeys::Width();
  const ImVec2 start = ImGui::GetCursorScreenPos();
  // An inactive field would always show the start of its text.
  const float hidden_width = is_field_active_
                                 ? 0
                                 : std::max(0.0f, ImGui::CalcTextSize(edit_buffer_.c_str()).x +
                                                      2 * ImGui::GetStyle().FramePadding.x - width);
  ImGui::PushClipRect(start, {start.x + width, start.y + ImGui::GetFrameHeight()},
                      /*intersect_with_current_clip_rect=*/true);
  ImGui::SetCursorScreenPos({start.x - hidden_width, start.y});
  ImGui::SetNextItemWidth(width + hidden_width);
  const bool is_accepted =
      ImGui::InputText("##body", edit_buffer_.data(), edit_buffer_.size(),
                       ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackEdit,
                       &TakeBackSurplus, const_cast<size_t*>(&max_length_));
  ImGui::PopClipRect();
  is_field_active_ = ImGui::IsItemActive();
  return is_accepted || (ImGui::IsItemFocused() && IsNewlyPressed(ImGuiKey_GamepadFaceDown));
}

bool KeyboardInputDialog::DrawContent(bool is_first_frame) {
  DrawDescription();
  if (is_first_frame) ImGui::SetKeyboardFocusHere();
  is_accepted_ = DrawTextField();
  Type(keys_.Draw());
  if (ImGui::Button("OK")) is_accepted_ = true;
  ImGui::SameLine();
  const bool is_cancelled = ImGui::Button("Cancel");
  ImGui::Spacing();
  // Whatever has the focus, the keyboard types the text. Only the key that presses OK doesn't.
  if (!is_field_active_ && !is_first_frame && !is_accepted_) {
    for (const ImWchar unit : ImGui::GetIO().InputQueueCharacters) Type(unit);
    if (IsNewlyPressed(ImGuiKey_Enter)) is_accepted_ = true;
  }
  if (is_cancelled) is_accepted_ = false;
  return is_accepted_ || is_cancelled;
}

}  // namespace orvane::kernel::xam
