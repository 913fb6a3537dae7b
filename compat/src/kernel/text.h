// Text between the UTF-16 of the interfaces and the UTF-8 of the system below them. What is
// malformed becomes U+FFFD, so these never fail.
#pragma once

#include <string>
#include <string_view>

namespace compat {

std::string ToUtf8(std::u16string_view text);
std::u16string ToUtf16(std::string_view text);

}  // namespace compat
