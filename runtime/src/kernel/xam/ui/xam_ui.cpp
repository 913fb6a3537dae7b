// The system's screens that games ask for. Two are really shown; the others answer by themselves.
#include <kernel/export_stubs.h>
#include <orvane/core/cvar.h>
#include <orvane/core/fatal_error.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/system/memory.h>

#include <algorithm>

#include "kernel/xam/content/content_devices.h"
#include "kernel/xam/export_support.h"
#include "kernel/xam/ui/prompt_dispatch.h"

// The message box and the keyboard look at this at each call, through AsksTheUser, so a change
// counts from the next prompt on. XamShowDirtyDiscErrorUI does not look at it.
ORVANE_CVAR(bool, headless, false, "Kernel",
            "Don't display any UI, using defaults for prompts as needed");

namespace orvane::kernel::xam {
namespace {

// Limits what the keyboard accepts, not the guest's buffer: a capacity of 0x20000 allows 0xFFFF
// units, while the answer is still written against the whole buffer.
constexpr size_t kMostTextUnits = 0x10000;  // that anybody types

// Both must hold before a dialog is made: the user wants to be asked, and dialogs can be shown at
// all. Otherwise the callers answer with their defaults.
bool AsksTheUser() {
  return !cvars::headless() && CanShowDialogs();
}

// The labels keep the order of the guest's array, since a button's index is the answer the game
// gets. The caller has to check the span first; here the addresses are read straight from guest
// memory.
std::vector<std::string> ReadLabels(std::span<const be_u32> addresses) {
  uint8_t* const base = kernel_state()->memory()->virtual_membase();
  std::vector<std::string> labels;
  for (const u32 address : addresses) {
    labels.push_back(ReadGuestTextAsUtf8(ExportArgument<mapped_wstring>::From(address, base)));
  }
  return labels;
}

X_RESULT AnswerWithDefaultText(mapped_wstring default_text, std::span<be<char16_t>> buffer,
                               u32 overlapped) {
  // Without a default the whole buffer is cleared, not just its first unit.
  if (!default_text) {
    return brXamDispatchHeadless([buffer] { std::ranges::fill(buffer, u'\0'); }, overlapped);
  }
  // The default text is read while the closure is made, not when it runs. WriteGuestText cuts it
  // to the buffer: "0123456789" in a capacity of 8 becomes "0123456" and a zero.
  return brXamDispatchHeadless(
      [buffer, text = ReadGuestText(default_text)] { WriteGuestText(buffer, text); }, overlapped);
}

// A screen that is over as soon as it is there.
X_RESULT Flash() {
  // Listeners hear both changes, in this order, as they would from a real screen that opens and
  // closes.
  BroadcastSystemUi(true);
  BroadcastSystemUi(false);
  return X_ERROR_SUCCESS;
}

// Broadcasts nothing, so to the game no screen was ever there; it learns of the refusal from the
// result alone.
X_RESULT RefuseOnlineScreen(const char* export_name) {
  log::Warn(krnl_category(), "{} requested while Xbox Live UI is unavailable; cancelling safely",
            export_name);
  return X_ERROR_CANCELLED;
}

}  // namespace

u32 XamIsUIActive_entry() {
  return brXamIsUIActive();
}
ORVANE_EXPORT(XamIsUIActive);

u32 XamShowMessageBoxUI_entry(u32 user_index, mapped_wstring title, mapped_wstring text,
                              u32 button_count, mapped_u32 labels, u32 active_button, u32 flags,
                              mapped_u32 out_button, u32 overlapped) {
  log::Debug(krnl_category(),
             "XamShowMessageBoxUI({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, "
             "{:08X})",
             user_index, title.guest_address, text.guest_address, button_count,
             labels.guest_address, active_button, flags, out_button.guest_address, overlapped);
  // Must come before ReadLabels, which walks over button_count addresses. A count of 0x40000001
  // has to fail here, although its size in bytes would wrap to 4 in 32 bits.
  if (!IsGuestBuffer(labels, button_count)) return X_ERROR_INVALID_PARAMETER;
  const MessageBoxDialog::Question question = {.title = ReadGuestTextAsUtf8(title),
                                               .text = ReadGuestTextAsUtf8(text),
                                               .buttons = ReadLabels({labels.get(), button_count}),
                                               .active_button = active_button};
  log::Info(krnl_category(),
            "MessageBoxUI show: title='{}' text='{}' buttons={} active={} overlapped={:08X}",
            question.title, question.text, button_count, active_button, overlapped);

  // The game may pass no place for the answer; the choice is then dropped and only the result
  // tells how it went.
  const auto choose = [out_button](u32 button) {
    if (out_button) *out_button = button;
  };
  if (!AsksTheUser()) return brXamDispatchHeadless([=] { choose(active_button); }, overlapped);
  return brXamDispatchDialog<MessageBoxDialog>(
      question,
      [=, title = question.title](const MessageBoxDialog::Answer& answer) {
        // A cancelled box still reports the active button, together with kCancelled: Escape with
        // button 2 active stores 2 and gives 1223. If the dialog is taken away unanswered, nothing
        // is stored.
        const u32 button = answer.value_or(active_button);
        choose(button);
        log::Info(krnl_category(), "MessageBoxUI close: title='{}' selected={}", title, button);
        return answer ? PromptResult() : kCancelled;
      },
      overlapped);
}
ORVANE_EXPORT(XamShowMessageBoxUI);

u32 XamShowKeyboardUI_entry(u32 user_index, u32 flags, mapped_wstring default_text,
                            mapped_wstring title, mapped_wstring description,
                            mapped_wstring out_text, u32 capacity, u32 overlapped) {
  log::Debug(krnl_category(),
             "XamShowKeyboardUI({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X})",
             user_index, flags, default_text.guest_address, title.guest_address,
             description.guest_address, out_text.guest_address, capacity, overlapped);
  // Unlike the message box, the keyboard cannot do without its output, so null is refused along
  // with a range that does not fit.
  if (!out_text || !IsGuestBuffer(out_text, capacity)) return X_ERROR_INVALID_PARAMETER;
  // A view of guest memory, not a copy. The answer is written through it later, so the game has to
  // leave the buffer in place until then.
  const std::span buffer(out_text.get(), capacity);
  if (!AsksTheUser()) return AnswerWithDefaultText(default_text, buffer, overlapped);
  // One unit is kept for the closing zero: a capacity of 5 allows 4 units. Raising the size to at
  // least 1 first keeps a capacity of 0 from wrapping around to a huge length.
  return brXamDispatchDialog<KeyboardInputDialog>(
      {.title = ReadGuestTextAsUtf8(title),
       .description = ReadGuestTextAsUtf8(description),
       .default_text = ReadGuestTextAsUtf8(default_text),
       .max_length = std::clamp<size_t>(buffer.size(), 1, kMostTextUnits) - 1},
      [buffer](const KeyboardInputDialog::Answer& text) {
        // The result itself stays a success and only the extended error says cancelled, unlike in
        // the message box. The buffer keeps its old contents.
        if (!text) return PromptResult{.extended_error = X_ERROR_CANCELLED};
        WriteGuestText(buffer, string::ToUtf16Lossy(*text));
        return PromptResult();
      },
      overlapped);
}
ORVANE_EXPORT(XamShowKeyboardUI);

u32 XamShowDeviceSelectorUI_entry(u32 user_index, u32 content_type, u32 content_flags,
                                  u64 needed_bytes, mapped_u32 out_device_id, u32 overlapped) {
  log::Debug(krnl_category(),
             "XamShowDeviceSelectorUI({:08X}, {:08X}, {:08X}, {:016X}, {:08X}, {:08X})", user_index,
             content_type, content_flags, needed_bytes, out_device_id.guest_address, overlapped);
  // No dialog is made: the hard disk is the answer whatever content or size is asked for, and the
  // arguments for those are only logged.
  return brXamDispatchHeadless(
      [out_device_id] {
        if (out_device_id) *out_device_id = kHardDiskDevice;
      },
      overlapped);
}
ORVANE_EXPORT(XamShowDeviceSelectorUI);

void XamShowDirtyDiscErrorUI_entry(u32 user_index) {
  log::Error(krnl_category(), "XamShowDirtyDiscErrorUI called! user_index={}", user_index);
  log::Error(krnl_category(),
             "This indicates a disc/file read error - check that all game files exist");
  if (CanShowDialogs()) {
    // With no overlapped block the call waits for the answer, so the program ends only after the
    // user has seen the message.
    brXamDispatchDialog<MessageBoxDialog>(
        {.title = "Disc Read Error",
         .text = "There's been an issue reading content from the game disc.\n"
                 "This is likely caused by bad or unimplemented file IO calls.",
         .buttons = {"OK"}},
        [](const auto&) { return PromptResult(); }, /*overlapped=*/0);
  } else {
    constexpr const char* kRule = "===========================================";
    for (const char* const line : {kRule, "FATAL: Disc Read Error (no UI to display)",
                                   "Check that all game content files are present",
                                   "Missing files or bad mounts cause this error", kRule}) {
      log::Error(krnl_category(), "{}", line);
    }
  }
  // Reached on both paths, so this call never returns to the game. It ends the process without
  // running exit handlers or destructors, while other game threads may still be inside the kernel.
  FlushLogAndExit(1);
}
ORVANE_EXPORT(XamShowDirtyDiscErrorUI);

u32 XamShowPartyUI_entry() {
  return RefuseOnlineScreen("XamShowPartyUI");
}
ORVANE_EXPORT(XamShowPartyUI);

u32 XamShowCommunitySessionsUI_entry() {
  return RefuseOnlineScreen("XamShowCommunitySessionsUI");
}
ORVANE_EXPORT(XamShowCommunitySessionsUI);

u32 XamShowMessageBoxUIEx_entry() {
  // No button is reported as chosen; the game only notices that a screen came and went.
  log::Info(krnl_category(), "[XEXONLINE][UI] XamShowMessageBoxUIEx -> headless acknowledgement");
  return Flash();
}
ORVANE_EXPORT(XamShowMessageBoxUIEx);

u32 XamShowFriendsUI_entry(u32 user_index) {
  log::Info(krnl_category(), "[XEXONLINE][UI] XamShowFriendsUI user={} -> local System Link no-op",
            user_index);
  return Flash();
}
ORVANE_EXPORT(XamShowFriendsUI);

u32 XamShowFriendsUIp_entry(u32 user_index, u32 unknown) {
  log::Info(krnl_category(),
            "[XEXONLINE][UI] XamShowFriendsUIp user={} unknown={:08X} -> local System Link no-op",
            user_index, unknown);
  return Flash();
}
ORVANE_EXPORT(XamShowFriendsUIp);

}  // namespace orvane::kernel::xam

XAM_UI_STUBS;
