// What only the game's owner has. The build embeds each of these files that lies beside the
// translated code. The bytes last as long as the program; any thread may ask for them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace veyra {

// native_options.bin
std::optional<std::span<const uint8_t>> NativeOptionsBlob();
// save_unlock.txt, without the white space around it. Empty when there is none.
std::string_view SaveUnlockTable();
// title_id.txt, which holds eight hexadecimal digits.
std::optional<uint32_t> TitleId();

}  // namespace veyra
