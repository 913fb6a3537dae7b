// The keyboard for one who asks now and then instead of taking messages. From any thread.
#pragma once

#include <bitset>
#include <optional>

namespace compat {

using KeySet = std::bitset<256>;  // by VK_...

// Which of the watched keys are down. Each call reports one change, the oldest, so that no tap is
// lost between two calls. Nothing unless one of our windows has the focus on a real display.
std::optional<KeySet> PollKeys(const KeySet& watched);

}  // namespace compat
