// What the plain application's game asks of its user, as PLAIN_APP_PROMPT names it.
#pragma once

#include <cstdlib>
#include <string_view>

#include "kernel/xam/testing/guest_calls.h"

namespace orvane::testing {

inline void PromptAsTold(const PPCContext& ctx) {
  const char* const variable = std::getenv("PLAIN_APP_PROMPT");
  const std::string_view prompt = variable ? variable : "";
  // As games have them: on the stack, which goes with its thread.
  const GuestPlace answer{static_cast<uint32_t>(ctx.r1 - 0x200)}, overlapped = answer.At(0x100);
  if (prompt == "box") {
    const GuestBlock title(u"Save game"), text(u"There is a save already.\nReplace it?");
    const GuestBlock yes(u"Yes"), no(u"No"), later(u"Ask again later"), labels{yes, no, later};
    Call(__imp__XamShowMessageBoxUI, 0, title, text, 3, labels, 0, 0, answer, 0);
  } else if (prompt == "keyboard") {
    const GuestBlock title(u"Name"), description(u"What is your team called?"), name(u"Équipe");
    Call(__imp__XamShowKeyboardUI, 0, 0, name, title, description, answer, 32, overlapped);
  } else if (prompt == "disc") {
    Call(__imp__XamShowDirtyDiscErrorUI, 0);
  }
}

}  // namespace orvane::testing
