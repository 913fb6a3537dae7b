// How a game's prompt is carried out. The game hears XN_SYS_UI before and after it. Without an
// overlapped block the calling thread waits for the answer; with one the "Kernel Dispatch" thread
// does, and whatever else is queued for it waits too.
//
// Answers reach guest memory on the thread that waits. A dialog whose waiter has been ended
// therefore touches nothing.
#pragma once

#include <orvane/core/x_status.h>

#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "kernel/xam/ui/xam_dialogs.h"

namespace orvane::kernel::xam {

// What an overlapped block gets. A call without one only has the result.
struct PromptResult {
  X_RESULT result = X_ERROR_SUCCESS;
  X_RESULT extended_error = X_ERROR_SUCCESS;
};
inline constexpr PromptResult kCancelled{X_ERROR_CANCELLED, X_ERROR_CANCELLED};

void BroadcastSystemUi(bool is_open);
bool CanShowDialogs();

// The function gives the game an answer in the user's place.
X_RESULT brXamDispatchHeadless(std::function<void()> answer, uint32_t overlapped);

// For brXamDispatchDialog. `create` runs on the UI thread, unless that takes no more calls;
// `conclude` runs in any case, after the dialog has gone.
X_RESULT DispatchDialog(std::function<XamDialog*(ui::ImGuiDrawer*)> create,
                        std::function<PromptResult()> conclude, uint32_t overlapped);

// A dialog that cannot be shown, or is taken away unanswered, gives X_ERROR_CANCELLED.
template <typename Dialog>
X_RESULT brXamDispatchDialog(
    typename Dialog::Question question,
    std::function<PromptResult(const typename Dialog::Answer&)> take_answer, uint32_t overlapped) {
  const auto answer = std::make_shared<std::optional<typename Dialog::Answer>>();
  return DispatchDialog(
      [answer, question = std::move(question)](ui::ImGuiDrawer* drawer) {
        auto* const dialog = new Dialog(drawer, question);
        dialog->set_close_callback([answer, dialog] { answer->emplace(dialog->answer()); });
        return dialog;
      },
      [answer, take_answer = std::move(take_answer)] {
        return *answer ? take_answer(**answer) : kCancelled;
      },
      overlapped);
}

}  // namespace orvane::kernel::xam
