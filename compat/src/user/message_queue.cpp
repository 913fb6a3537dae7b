/*
 * Carries messages between threads, one queue for each thread that needs one. Other threads add to
 * the posted or the sent messages under the desktop's lock and then set an event. The owning
 * thread answers what was sent first, then takes what was posted, then a wish to quit, and last
 * makes up paint messages for windows that need them. Window procedures and changes run with the
 * lock released, because they may well call back into the queue. The Win32 functions at the end
 * are thin layers over this.
 */
#include "message_queue.h"
#include "kernel/result.h"

#include <errhandlingapi.h>
#include <handleapi.h>
#include <synchapi.h>
#include <sysinfoapi.h>
#include <winerror.h>

#include <algorithm>

#include "desktop.h"

namespace compat {
namespace {

constexpr size_t kMostPosted = 10'000;

// Its destructor runs when the thread exits. The queue itself may live on, since windows and
// senders share it, so the end of the thread is told to it separately.
struct ThreadsQueue {
  ~ThreadsQueue() {
    if (queue) queue->OnThreadEnded();
  }
  std::shared_ptr<MessageQueue> queue;
};

bool IsMouseMessage(UINT message) {
  return message >= WM_MOUSEFIRST && message <= WM_MOUSELAST;
}

// With the lock held. Keys are down or up as of the message that the thread looks at.
void TakeKeyState(const MSG& message) {
  const bool is_down = message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN;
  const bool is_up = message.message == WM_KEYUP || message.message == WM_SYSKEYUP;
  // Other messages leave the table alone; the mask keeps the index below 256.
  if (is_down || is_up) desktop().keys_down[message.wParam & 0xFF] = is_down;
}

}  // namespace

// A message that another thread waits for.
struct MessageQueue::Sent {
  HWND window;
  UINT message;
  WPARAM wparam;
  LPARAM lparam;
  // Keeps the sender's queue alive, so that waking it works even if its thread has ended.
  std::shared_ptr<MessageQueue> sender;
  LRESULT result = 0;
  // Written and read under the desktop's lock. It is also set when the receiving thread ends, and
  // the result then stays 0.
  bool is_answered = false;
};

const std::shared_ptr<MessageQueue>& MessageQueue::OfThisThread() {
  thread_local ThreadsQueue mine;
  if (!mine.queue) mine.queue = std::make_shared<MessageQueue>();
  return mine.queue;
}

// The event resets itself and remembers one signal. Several wake-ups may merge into one, so
// whoever wakes must look at everything again.
MessageQueue::MessageQueue() : news_(CreateEventA(nullptr, FALSE, FALSE, nullptr)) {}

MessageQueue::~MessageQueue() {
  CloseHandle(news_);
}

void MessageQueue::Wake() {
  SetEvent(news_);
}

void MessageQueue::Wait() {
  WaitForSingleObject(news_, INFINITE);
}

bool MessageQueue::Append(Posted posted) {
  {
    std::lock_guard guard(desktop().lock);
    if (has_ended_) return false;
    MSG& message = posted.message;
    message.time = static_cast<DWORD>(GetTickCount64());
    message.pt = desktop().pointer;
    // Of moves that follow each other the last says it all, and a flood of them would leave no room
    // for keys.
    const bool is_move = message.message == WM_MOUSEMOVE || message.message == WM_MOVE;
    // Only a move directly before this one is replaced: move, move, key keeps one move, while
    // move, key, move keeps both.
    if (is_move && posted.from == From::kUser && !posted_.empty()) {
      const Posted& last = posted_.back();
      if (last.from == From::kUser && last.message.message == message.message &&
          last.message.hwnd == message.hwnd) {
        posted_.pop_back();
      }
    }
    // A change gets in even when the queue is full, or the window would miss what the desktop has
    // done to it.
    if (posted_.size() >= kMostPosted && !posted.change) return false;
    posted_.push_back(std::move(posted));
  }
  Wake();
  return true;
}

bool MessageQueue::Post(HWND window, UINT message, WPARAM wparam, LPARAM lparam, From from) {
  return Append({{window, message, wparam, lparam}, from});
}

void MessageQueue::PostChange(HWND window, UINT kind, std::function<void()> apply) {
  Append({{window, kind}, From::kUser, std::move(apply)});
}

// Kept apart from the posted messages, so that those are read first. A second call replaces the
// code. Nothing is woken, so this belongs on the queue's own thread.
void MessageQueue::PostQuit(int exit_code) {
  std::lock_guard guard(desktop().lock);
  exit_code_ = exit_code;
}

void MessageQueue::ForgetMoves() {
  std::lock_guard guard(desktop().lock);
  std::erase_if(posted_, [](const Posted& posted) {
    return posted.from == From::kUser && posted.message.message == WM_MOUSEMOVE;
  });
}

// Messages sent to the window stay queued; CallProcedure answers them with 0 once the window is
// gone.
void MessageQueue::Forget(HWND window) {
  std::erase_if(posted_, [&](const Posted& posted) {
    if (posted.message.hwnd != window) return false;
    if (posted.from == From::kUser) TakeKeyState(posted.message);  // or its keys would stay down
    return true;
  });
}

LRESULT MessageQueue::Send(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
  const auto own = OfThisThread();
  const auto sent = std::make_shared<Sent>(window, message, wparam, lparam, own);
  {
    std::lock_guard guard(desktop().lock);
    // Checked under the same lock as the insertion. A message added after the thread's end would
    // never be answered.
    if (has_ended_) return 0;
    sent_.push_back(sent);
  }
  Wake();

  // The wait may end this thread, and what the message points to mostly lies on its stack. So it
  // takes the message back, or stays until whoever has begun with it is through.
  struct Withdrawal {
    // Runs on the normal way out too. There is then nothing to erase and the answer is already in,
    // so it returns without waiting.
    ~Withdrawal() {
      {
        std::lock_guard guard(desktop().lock);
        if (std::erase(queue.sent_, sent) != 0) return;
      }
      for (bool is_answered = false; !is_answered;) {
        try {
          own.AwaitAnswer(*sent);
          is_answered = true;
        } catch (...) {  // out of one of this thread's procedures; one exception is on its way
        }
      }
    }
    MessageQueue& queue;
    MessageQueue& own;
    const std::shared_ptr<Sent>& sent;
  } withdrawal{*this, *own, sent};

  own->AwaitAnswer(*sent);
  // Needs no lock: the result was written before `is_answered`, which this thread has seen set
  // under the lock.
  return sent->result;
}

void MessageQueue::AwaitAnswer(const Sent& sent) {
  const auto is_answered = [&] {
    std::lock_guard guard(desktop().lock);
    return sent.is_answered;
  };
  // The answer may be there before the first wait. Answering others in between keeps two threads
  // that send to each other from waiting forever.
  while (!is_answered()) {
    Wait();
    AnswerSent();
  }
}

void MessageQueue::AnswerSent() {
  while (true) {
    std::shared_ptr<Sent> sent;
    {
      std::lock_guard guard(desktop().lock);
      if (sent_.empty()) return;
      // Each message leaves the queue before its procedure runs, so a nested call goes on with the
      // next one and does not repeat this one.
      sent = std::move(sent_.front());
      sent_.pop_front();
    }
    // The sender goes on even when an exception leaves the procedure.
    struct Answer {
      ~Answer() {
        {
          std::lock_guard guard(desktop().lock);
          sent.result = result;
          sent.is_answered = true;
        }
        sent.sender->Wake();
      }
      Sent& sent;
      LRESULT result = 0;
    } answer{*sent};
    answer.result = CallProcedure(sent->window, sent->message, sent->wparam, sent->lparam);
  }
}

std::optional<MSG> MessageQueue::Next(const Filter& filter, bool remove) {
  AnswerSent();
  // Changes are run here until a real message or nothing is found. Find removes a change even when
  // `remove` is false, or this loop would not end.
  std::optional<Posted> next;
  while ((next = Find(filter, remove)) && next->change) next->change();
  if (!next) return std::nullopt;
  const MSG& message = next->message;
  // Just once for each mouse message, when it is taken and not when it is peeked at, and not while
  // a window has captured the mouse.
  if (next->from == From::kUser && remove && IsMouseMessage(message.message) && !GetCapture()) {
    AskForCursor(message.hwnd, message.message);
  }
  return message;
}

std::optional<MessageQueue::Posted> MessageQueue::Find(const Filter& filter, bool remove) {
  Desktop& all = desktop();
  std::lock_guard guard(all.lock);
  const auto posted = std::ranges::find_if(posted_, [&](const Posted& candidate) {
    // A change is held back by the window filter only. The range 0 to 0 lets all messages through,
    // so a narrow message range does not delay it.
    if (candidate.change) return Filter{filter.window, 0, 0}.Takes(candidate.message.hwnd, WM_NULL);
    return filter.Takes(candidate.message.hwnd, candidate.message.message);
  });
  if (posted != posted_.end()) {
    const Posted found = *posted;
    if (remove || found.change) {
      posted_.erase(posted);
      if (found.from == From::kUser) TakeKeyState(found.message);
    }
    return found;
  }

  MSG message{.time = static_cast<DWORD>(GetTickCount64()), .pt = all.pointer};
  // Quitting ignores the filter, and the code stays until a call removes it.
  if (exit_code_) {
    message.message = WM_QUIT;
    message.wParam = static_cast<WPARAM>(*exit_code_);
    if (remove) exit_code_.reset();
    return Posted{message, From::kProgram};
  }
  // Paint messages are not stored. One is made up as long as the window needs painting, so
  // removing it does not stop the next.
  for (const auto& [handle, window] : all.windows) {
    if (window->needs_paint && window->queue.get() == this && filter.Takes(handle, WM_PAINT)) {
      message.hwnd = handle;
      message.message = WM_PAINT;
      return Posted{message, From::kProgram};
    }
  }
  return std::nullopt;
}

// The system destroys the thread's windows; their procedures are not asked, having no thread to
// run on.
void MessageQueue::OnThreadEnded() {
  std::vector<HWND> gone;
  std::deque<std::shared_ptr<Sent>> unanswered;
  {
    Desktop& all = desktop();
    std::lock_guard guard(all.lock);
    // From here on Append and Send refuse, as both check this under the lock.
    has_ended_ = true;
    posted_.clear();
    unanswered.swap(sent_);
    for (const auto& sent : unanswered) sent->is_answered = true;
    for (auto next = all.windows.begin(); next != all.windows.end();) {
      // Moves on before Erase takes away the entry that the iterator stood on.
      const auto window = next++;
      if (window->second->queue.get() != this) continue;
      gone.push_back(window->first);
      all.Erase(gone.back());
    }
  }
  for (const auto& sent : unanswered) sent->sender->Wake();
  for (const HWND window : gone) display().Remove(window);
}

void PostInput(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
  if (const auto queue = QueueOf(window)) queue->Post(window, message, wparam, lparam, From::kUser);
}

LRESULT CallProcedure(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  WNDPROC procedure;
  {
    LockedWindow window(handle);
    if (!window) return 0;
    // Only the pointer is copied under the lock. The procedure may then lock the desktop again or
    // destroy its own window.
    procedure = window->procedure;
  }
  return procedure(handle, message, wparam, lparam);
}

void AskForCursor(HWND window, UINT mouse_message) {
  CallProcedure(window, WM_SETCURSOR, reinterpret_cast<WPARAM>(window),
                MAKELPARAM(HTCLIENT, static_cast<LONG>(mouse_message)));
}

}  // namespace compat

BOOL PeekMessageW(MSG* message, HWND window, UINT first, UINT last, UINT remove) {
  const auto next =
      compat::MessageQueue::OfThisThread()->Next({window, first, last}, remove & PM_REMOVE);
  if (next) *message = *next;
  return next.has_value();
}

BOOL GetMessageW(MSG* message, HWND window, UINT first, UINT last) {
  if (!message || (window && !IsWindow(window))) {
    SetLastError(message ? ERROR_INVALID_WINDOW_HANDLE : ERROR_NOACCESS);
    return -1;
  }
  // Looks before it waits, since an earlier wait may have used up the event's signal for a message
  // that is still unread.
  while (!PeekMessageW(message, window, first, last, PM_REMOVE)) {
    compat::MessageQueue::OfThisThread()->Wait();
  }
  return message->message != WM_QUIT;
}

BOOL TranslateMessage(const MSG*) {
  return FALSE;
}

LRESULT DispatchMessageW(const MSG* message) {
  // A message posted to the thread and not to a window has no procedure to go to.
  if (!message->hwnd) return 0;
  return compat::CallProcedure(message->hwnd, message->message, message->wParam, message->lParam);
}

void PostQuitMessage(int exit_code) {
  compat::MessageQueue::OfThisThread()->PostQuit(exit_code);
}

BOOL PostMessageW(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  // Without a window the message goes to the calling thread's own queue.
  const auto queue = handle ? compat::QueueOf(handle) : compat::MessageQueue::OfThisThread();
  if (!queue) return FALSE;
  if (queue->Post(handle, message, wparam, lparam)) return TRUE;
  return compat::Report(ERROR_NOT_ENOUGH_QUOTA);
}

LRESULT SendMessageW(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  const auto queue = compat::QueueOf(handle);
  if (!queue) return 0;
  // On the window's own thread the procedure is called directly, ahead of all that is queued.
  if (queue == compat::MessageQueue::OfThisThread()) {
    return compat::CallProcedure(handle, message, wparam, lparam);
  }
  return queue->Send(handle, message, wparam, lparam);
}
