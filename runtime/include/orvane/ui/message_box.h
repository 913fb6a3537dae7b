// A message that the user has to confirm. For errors at start-up, before there is a window.
#pragma once

#include <cstdint>
#include <string_view>

namespace orvane::ui {

enum class SimpleMessageBoxType : uint32_t { kInfo, kWarning, kError };

void ShowSimpleMessageBox(SimpleMessageBoxType type, std::string_view message);

}  // namespace orvane::ui
