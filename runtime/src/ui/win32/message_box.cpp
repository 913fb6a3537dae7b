#include <orvane/platform/string.h>
#include <orvane/ui/message_box.h>
#include <utf8.h>
#include <windows.h>

namespace orvane::ui {
namespace {

UINT IconOf(SimpleMessageBoxType type) {
  switch (type) {
    case SimpleMessageBoxType::kInfo:
      return MB_ICONINFORMATION;
    case SimpleMessageBoxType::kWarning:
      return MB_ICONWARNING;
    case SimpleMessageBoxType::kError:
      return MB_ICONERROR;
  }
  return 0;
}

}  // namespace

void ShowSimpleMessageBox(SimpleMessageBoxType type, std::string_view message) {
  // The text may come from anywhere, and this is no place to fail.
  const std::string valid = utf8::replace_invalid(std::string(message));
  MessageBoxW(nullptr, string::ToUtf16(valid).c_str(), u"OrvaneKit",
              MB_OK | MB_TOPMOST | MB_SETFOREGROUND | IconOf(type));
}

}  // namespace orvane::ui
