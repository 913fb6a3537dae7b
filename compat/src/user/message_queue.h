// The messages of one thread. Made when the thread first needs it; ends with the thread, together
// with the thread's windows.
#pragma once

#include <winuser.h>

#include <deque>
#include <functional>
#include <memory>
#include <optional>

namespace compat {

enum class From { kProgram, kUser };

class MessageQueue {
 public:
  static const std::shared_ptr<MessageQueue>& OfThisThread();

  MessageQueue();
  ~MessageQueue();
  MessageQueue(const MessageQueue&) = delete;

  // False when the thread has left too many unread or has ended.
  bool Post(HWND window, UINT message, WPARAM wparam, LPARAM lparam, From from = From::kProgram);
  // Something that the desktop has done to the window. `apply` runs on the queue's thread, when
  // that has taken all messages before it. `kind` is the message that it will mostly lead to.
  void PostChange(HWND window, UINT kind, std::function<void()> apply);
  void PostQuit(int exit_code);
  // From another thread; returns the answer.
  LRESULT Send(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
  // There is something new to look at.
  void Wake();
  // Moves of the pointer that were not read. It is elsewhere by now.
  void ForgetMoves();
  // With the desktop's lock held: the window is gone, and with it all that was posted to it.
  void Forget(HWND window);

  // The rest is for the thread itself.
  struct Filter {
    HWND window;
    UINT first;
    UINT last;

    bool Takes(HWND of_window, UINT message) const {
      return (!window || window == of_window) &&
             ((first == 0 && last == 0) || (message >= first && message <= last));
    }
  };
  std::optional<MSG> Next(const Filter& filter, bool remove);
  void Wait();
  void OnThreadEnded();

 private:
  struct Posted {
    MSG message;
    From from;
    std::function<void()> change;  // in place of a message
  };
  struct Sent;

  bool Append(Posted posted);
  std::optional<Posted> Find(const Filter& filter, bool remove);
  void AnswerSent();
  // Answers what is sent to this thread meanwhile.
  void AwaitAnswer(const Sent& sent);

  // Guarded by the desktop's lock.
  std::deque<Posted> posted_;
  std::deque<std::shared_ptr<Sent>> sent_;
  std::optional<int> exit_code_;
  bool has_ended_ = false;

  HANDLE news_;  // an event that is set when something arrives
};

// What the user has done, for the window's thread; nothing when the window is gone.
void PostInput(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

// Runs the window's procedure on this thread; 0 when the window is gone.
LRESULT CallProcedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
// Likewise, to let it choose the cursor over its inside.
void AskForCursor(HWND window, UINT mouse_message);

}  // namespace compat
