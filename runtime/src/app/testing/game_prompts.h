// What the plain application's game asks of its user, as PLAIN_APP_PROMPT names it.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include <orvane/platform/lossy_text.h>

#include "kernel/xam/testing/guest_calls.h"

namespace orvane::testing {

// One after the other. The answers go to the output: "chosen 1", "text name".
inline void AskTwice() {
  const GuestBlock title(u"Save game"), text(u"There is a save already.\nReplace it?");
  const GuestBlock replace(u"Replace"), keep(u"Keep"), labels{replace, keep}, answer;
  Call(__imp__XamShowMessageBoxUI, 0, title, text, 2, labels, 1, 0, answer, 0);
  std::printf("chosen %u\n", answer.Word());
  std::fflush(stdout);
  const GuestBlock description(u"What is your team called?"), name(u"Équipe");
  Call(__imp__XamShowKeyboardUI, 0, 0, name, title, description, answer, 32, 0);
  std::printf("text %s\n", string::ToUtf8Lossy(answer.WideText()).c_str());
  std::fflush(stdout);
}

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
  } else if (prompt == "both") {
    for (;;) AskTwice();
  } else if (prompt == "disc") {
    Call(__imp__XamShowDirtyDiscErrorUI, 0);
  }
}

}  // namespace orvane::testing
