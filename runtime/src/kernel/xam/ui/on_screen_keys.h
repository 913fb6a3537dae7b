// The keys under the text of the keyboard's dialog, for who has a mouse or a pad only. UI thread.
#pragma once

namespace orvane::kernel::xam {

class OnScreenKeys {
 public:
  static constexpr char16_t kNone = 0, kBackspace = '\b';

  // Gives what the key that has just been pressed types.
  char16_t Draw();
  // Of each row
  static float Width();

 private:
  // Both are for the next character only.
  bool is_shifted_ = false;
  bool has_accents_ = false;
};

}  // namespace orvane::kernel::xam
