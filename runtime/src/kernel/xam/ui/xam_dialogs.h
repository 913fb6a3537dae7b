// The system's screens: a message box and a keyboard. They live on the UI thread, own themselves
// and know nothing of the guest. One is shown at a time, the oldest; the others wait for their
// turn. Mouse, keys and every pad answer it; Escape and B cancel it.
#pragma once

#include <orvane/platform/fence.h>
#include <orvane/ui/imgui_dialog.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kernel/xam/ui/on_screen_keys.h"
#include "kernel/xam/ui/pad_navigation.h"

namespace orvane::kernel::xam {

class XamDialog : public ui::ImGuiDialog {
 public:
  ~XamDialog() override;

  // Called when the user has answered or cancelled; not when the dialog is taken away.
  void set_close_callback(std::function<void()> callback) { close_callback_ = std::move(callback); }
  // Signalled when the dialog goes, either way. Neither it nor its waiter need outlive the other.
  std::shared_ptr<thread::Fence> gone() const { return gone_; }

 protected:
  XamDialog(ui::ImGuiDrawer* drawer, const std::string& title);

  // Draws the inside of the popup. Returns whether the user has answered.
  virtual bool DrawContent(bool is_first_frame) = 0;
  bool is_cancelled() const { return is_cancelled_; }
  // One that cannot be answered goes when its popup is closed; the others come back.
  virtual bool CanBeAnswered() const { return true; }

 private:
  void OnDraw(ImGuiIO& io) final;
  void OnClose() final;
  void DrawPopup(ImGuiIO& io, bool is_first_frame);
  void CloseWhenLetGo(float frame_time);

  const std::string popup_name_;
  bool is_next_ = false;  // has been the oldest for a frame
  bool has_opened_ = false;
  bool is_cancelled_ = false;
  std::optional<PadNavigation> pads_;  // since the popup has opened
  std::optional<float> seconds_since_answer_;
  std::function<void()> close_callback_;
  const std::shared_ptr<thread::Fence> gone_ = std::make_shared<thread::Fence>();
};

class MessageBoxDialog final : public XamDialog {
 public:
  struct Question {
    std::string title;
    std::string text;
    std::vector<std::string> buttons;
    uint32_t active_button = 0;
  };
  using Answer = std::optional<uint32_t>;  // the chosen button; nothing when it was cancelled

  MessageBoxDialog(ui::ImGuiDrawer* drawer, const Question& question);
  Answer answer() const { return is_cancelled() ? std::nullopt : Answer(chosen_button_); }

 private:
  bool DrawContent(bool is_first_frame) override;
  bool CanBeAnswered() const override { return !buttons_.empty(); }

  const std::string text_;
  const std::vector<std::string> buttons_;
  uint32_t chosen_button_;
};

class KeyboardInputDialog final : public XamDialog {
 public:
  struct Question {
    std::string title;
    std::string description;
    std::string default_text;
    size_t max_length = 0;  // in UTF-16 units, as the game counts
  };
  // The text, filled up to at least the maximum length with zeros; nothing when it was cancelled.
  using Answer = std::optional<std::string>;

  KeyboardInputDialog(ui::ImGuiDrawer* drawer, const Question& question);
  Answer answer() const;

 private:
  bool DrawContent(bool is_first_frame) override;
  void DrawDescription() const;
  bool DrawTextField();
  void SetText(std::string_view text);
  void Type(char16_t unit);

  const std::string description_;
  const bool is_description_title_;
  const size_t max_length_;
  std::string edit_buffer_;
  OnScreenKeys keys_;
  bool is_field_active_ = false;
  bool is_accepted_ = false;
};

}  // namespace orvane::kernel::xam
