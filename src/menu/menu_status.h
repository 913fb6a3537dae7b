// The line at the bottom of the menu, which tells how the last thing went.
#pragma once

namespace veyra {

struct MenuStatus {
  const char* text = "READY";
  bool is_warning = false;  // a failure, a refusal, or a change that needs a restart
};

}  // namespace veyra
