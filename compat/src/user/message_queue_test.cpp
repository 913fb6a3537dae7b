/*
 * Exercises the message queue through the Win32 functions: the order of messages, filters, limits,
 * and sending between threads that end or throw. TestWindow passes messages to a function, and
 * WindowThread runs such a window with a message loop on another thread. The tests themselves run
 * on one thread and so share its queue, where a message left unread would turn up in the next
 * test. Destroying a window drops what was posted to it.
 */
#include "message_queue.h"

#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <handleapi.h>
#include <processthreadsapi.h>
#include <synchapi.h>
#include <winerror.h>

#include <functional>
#include <future>
#include <thread>
#include <vector>

namespace compat {
namespace {

// A message-only window whose messages go to a function.
class TestWindow {
 public:
  using Procedure = std::function<LRESULT(UINT message, WPARAM wparam)>;

  // The default parent makes a message-only window; a null parent makes a top-level one, which the
  // paint test asks for.
  explicit TestWindow(Procedure procedure, HWND parent = HWND_MESSAGE)
      : procedure_(std::move(procedure)) {
    // Registered once, by the first window, and shared by the later ones. Each window passes
    // `this` along on creation so that Handle can find its object.
    static const ATOM window_class = [] {
      const WNDCLASSEXW description{.cbSize = sizeof description,
                                    .lpfnWndProc = &Handle,
                                    .lpszClassName = u"MessageQueueTest"};
      return RegisterClassExW(&description);
    }();
    handle_ = CreateWindowExW(0, MAKEINTRESOURCEW(window_class), u"", 0, 0, 0, 10, 10, parent,
                              nullptr, nullptr, this);
  }
  ~TestWindow() { DestroyWindow(handle_); }

  HWND handle() const { return handle_; }

 private:
  static LRESULT Handle(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    if (message == WM_NCCREATE) {
      const auto* creation = reinterpret_cast<CREATESTRUCTW*>(lparam);
      SetWindowLongPtrW(window, GWLP_USERDATA,
                        reinterpret_cast<LONG_PTR>(creation->lpCreateParams));
    }
    // Null until WM_NCCREATE has stored it. That does no harm, since it is used just for painting
    // and for messages from WM_USER up, which come after creation.
    const auto* self = reinterpret_cast<TestWindow*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    if (message >= WM_USER || message == WM_PAINT) return self->procedure_(message, wparam);
    return DefWindowProcW(window, message, wparam, lparam);
  }

  Procedure procedure_;
  HWND handle_;
};

// Stops at WM_QUIT, for which GetMessageW returns 0, and at an error, for which it returns -1.
void RunMessages() {
  MSG message;
  while (GetMessageW(&message, nullptr, 0, 0) > 0) DispatchMessageW(&message);
}

// A thread with a window of its own.
class WindowThread {
 public:
  explicit WindowThread(TestWindow::Procedure procedure) {
    std::promise<HWND> made;
    // The window is made and destroyed on the new thread, so its messages go to that thread's
    // queue. The constructor waits for the handle, so window() is valid as soon as the object
    // exists.
    thread_ = std::thread([&made, procedure = std::move(procedure)] {
      TestWindow window(procedure);
      made.set_value(window.handle());
      RunMessages();
    });
    window_ = made.get_future().get();
  }
  // Ends it with a message that it takes for the wish to quit.
  ~WindowThread() {
    // The procedure has to call PostQuitMessage on this message, or the join below would wait
    // forever.
    PostMessageW(window_, kQuit, 0, 0);
    thread_.join();
  }
  static constexpr UINT kQuit = WM_APP;

  HWND window() const { return window_; }

 private:
  std::thread thread_;
  HWND window_;
};

TEST(MessageQueue, GivesPostedMessagesThenQuitThenPaint) {
  std::vector<UINT> seen;
  TestWindow window(
      [&](UINT message, WPARAM) {
        seen.push_back(message);
        return 0;
      },
      nullptr);
  // Asked for first, yet it has to come last, after the posted messages and the quit.
  InvalidateRect(window.handle(), nullptr, FALSE);  // though nobody ever showed it
  PostQuitMessage(3);
  PostMessageW(window.handle(), WM_USER + 1, 0, 0);
  PostMessageW(window.handle(), WM_USER + 2, 0, 0);
  // Sent on the window's own thread, so it runs at once and is the first in `seen`, before the two
  // posted earlier.
  SendMessageW(window.handle(), WM_USER + 3, 0, 0);

  MSG message;
  EXPECT_TRUE(GetMessageW(&message, nullptr, 0, 0));
  DispatchMessageW(&message);
  EXPECT_TRUE(GetMessageW(&message, nullptr, 0, 0));
  DispatchMessageW(&message);
  EXPECT_FALSE(GetMessageW(&message, nullptr, 0, 0));
  EXPECT_EQ(message.message, WM_QUIT);
  EXPECT_EQ(message.wParam, 3u);
  EXPECT_EQ(seen, (std::vector<UINT>{WM_USER + 3, WM_USER + 1, WM_USER + 2}));

  // Taking a paint message does not settle it, so a second one follows until the window is
  // validated.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) << "until it is validated";
    EXPECT_EQ(message.message, WM_PAINT);
  }
  ValidateRect(window.handle(), nullptr);
  EXPECT_FALSE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE));
}

TEST(MessageQueue, FiltersByWindowAndMessage) {
  const auto ignore = [](UINT, WPARAM) { return 0; };
  TestWindow first(ignore), second(ignore);
  PostMessageW(first.handle(), WM_USER + 1, 0, 0);
  PostMessageW(second.handle(), WM_USER + 2, 0, 0);
  PostMessageW(nullptr, WM_USER + 3, 0, 0);
  MSG message;
  // Looks past the two earlier messages and leaves its find in the queue, which is why the last
  // peek below still gets one.
  EXPECT_TRUE(PeekMessageW(&message, nullptr, WM_USER + 3, WM_USER + 9, PM_NOREMOVE));
  EXPECT_EQ(message.message, WM_USER + 3);
  EXPECT_TRUE(PeekMessageW(&message, second.handle(), 0, 0, PM_REMOVE));
  EXPECT_EQ(message.message, WM_USER + 2);
  EXPECT_FALSE(PeekMessageW(&message, second.handle(), 0, 0, PM_REMOVE));
  EXPECT_TRUE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE));
  EXPECT_EQ(message.message, WM_USER + 1);
  EXPECT_TRUE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE));
}

TEST(MessageQueue, ReportsWindowsThatAreGone) {
  HWND gone;
  {
    // Answers 1, so that the 0 expected from SendMessageW below cannot have come from this
    // procedure.
    TestWindow window([](UINT, WPARAM) { return 1; });
    gone = window.handle();
    PostMessageW(gone, WM_USER, 0, 0);
  }
  MSG message;
  EXPECT_FALSE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) << "went with its window";
  // Clears the error, so that the code checked below comes from PostMessageW.
  SetLastError(0);
  EXPECT_FALSE(PostMessageW(gone, WM_USER, 0, 0));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_WINDOW_HANDLE);
  EXPECT_EQ(SendMessageW(gone, WM_USER, 0, 0), 0);
  EXPECT_EQ(GetMessageW(&message, gone, 0, 0), -1);
  EXPECT_EQ(GetMessageW(nullptr, nullptr, 0, 0), -1);
}

TEST(MessageQueue, RefusesWhenNobodyReads) {
  TestWindow window([](UINT, WPARAM) { return 0; });
  // The loop tries at most 10,001 times, so it ends even if the queue has no limit.
  int posted = 0;
  while (posted <= 10'000 && PostMessageW(window.handle(), WM_USER, 0, 0)) ++posted;
  EXPECT_EQ(posted, 10'000);
  EXPECT_EQ(GetLastError(), ERROR_NOT_ENOUGH_QUOTA);
}

TEST(MessageQueue, SendsAcrossThreadsBothWaysAtOnce) {
  // The other thread asks back before it answers.
  HWND own = nullptr;
  WindowThread other([&own](UINT message, WPARAM wparam) -> LRESULT {
    if (message == WindowThread::kQuit) PostQuitMessage(0);
    return message == WM_USER ? SendMessageW(own, WM_USER, wparam + 1, 0) * 10 : 0;
  });
  TestWindow window([](UINT, WPARAM wparam) { return static_cast<LRESULT>(wparam) + 1; });
  own = window.handle();
  for (int i = 0; i < 1000; ++i) {
    // For i = 5 the other thread sends back 6, this window answers 7, and the result is 70, which
    // is (5 + 2) * 10. This thread has to answer while it waits for its own answer.
    ASSERT_EQ(SendMessageW(other.window(), WM_USER, static_cast<WPARAM>(i), 0), (i + 2) * 10);
  }
}

TEST(MessageQueue, KeepsTheOrderOfEverySender) {
  // Together 8,000 messages, below the limit of 10,000, so no post is refused even if nothing has
  // been read yet.
  constexpr WPARAM kSenders = 4, kEach = 2000;
  std::vector<WPARAM> next(kSenders);
  bool in_order = true;
  TestWindow window([&](UINT, WPARAM wparam) {
    // The number holds both the sender and its count: 9 is message 2 of sender 1, as 9 % 4 = 1 and
    // 9 / 4 = 2. The procedure runs on the reading thread alone, so `next` needs no lock.
    in_order = in_order && next[wparam % kSenders]++ == wparam / kSenders;
    return 0;
  });
  std::vector<std::thread> senders;
  for (WPARAM sender = 0; sender < kSenders; ++sender) {
    senders.emplace_back([&, sender] {
      for (WPARAM i = 0; i < kEach; ++i) {
        PostMessageW(window.handle(), WM_USER, i * kSenders + sender, 0);
      }
    });
  }
  MSG message;
  for (WPARAM i = 0; i < kSenders * kEach; ++i) {
    ASSERT_TRUE(GetMessageW(&message, nullptr, 0, 0));
    DispatchMessageW(&message);
  }
  for (std::thread& sender : senders) sender.join();
  EXPECT_TRUE(in_order);
  EXPECT_EQ(next, std::vector<WPARAM>(kSenders, kEach));
}

TEST(MessageQueue, ReleasesSendersWhenTheThreadEnds) {
  std::promise<HWND> made;
  std::promise<void> may_end;
  std::unique_ptr<TestWindow> window_of_thread;  // outlives it
  std::thread thread([&] {
    window_of_thread = std::make_unique<TestWindow>([](UINT, WPARAM) { return 5; });
    made.set_value(window_of_thread->handle());
    // This thread never reads messages, so a sender that is already waiting can be released only
    // by the thread's end.
    may_end.get_future().wait();
  });
  const HWND window = made.get_future().get();
  // Whether the message arrives before or after the thread ends, the answer is 0 and not the
  // procedure's 5.
  std::thread sender([&] { EXPECT_EQ(SendMessageW(window, WM_USER, 0, 0), 0); });
  may_end.set_value();
  thread.join();
  sender.join();
  EXPECT_FALSE(IsWindow(window));
}

// What a message points to mostly lies on its sender's stack.
TEST(MessageQueue, SendersThatAreEndedLeaveNoMessageBehind) {
  struct Shared {
    HWND window;
    HANDLE begun = CreateEventA(nullptr, FALSE, FALSE, nullptr);
    HANDLE sender = nullptr;
    int handled = 0;
  } shared;
  // Ends the sender in the middle of its own message. It must still be there 10 ms later, because
  // the next step writes to a variable on its stack.
  TestWindow window([&](UINT, WPARAM on_its_stack) {
    ++shared.handled;
    EXPECT_TRUE(TerminateThread(shared.sender, 0));
    EXPECT_EQ(WaitForSingleObject(shared.sender, 10), WAIT_TIMEOUT) << "we are not through";
    ++*reinterpret_cast<int*>(on_its_stack);
    return 0;
  });
  shared.window = window.handle();
  const auto send = [](LPVOID data) -> DWORD {
    const auto& shared = *static_cast<Shared*>(data);
    int value = 0;
    SetEvent(shared.begun);
    SendMessageW(shared.window, WM_USER, reinterpret_cast<WPARAM>(&value), 0);
    return 1;
  };
  MSG message;
  // In the first round the sender ends before its message is looked at and takes it back, so
  // nothing is handled. In the second the message is begun, and the sender stays until it is
  // answered.
  for (const bool is_handled : {false, true}) {
    shared.sender = CreateThread(nullptr, 0, send, &shared, 0, nullptr);
    WaitForSingleObject(shared.begun, INFINITE);
    SuspendThread(shared.sender);  // returns when it waits for the answer
    if (!is_handled) {
      EXPECT_TRUE(TerminateThread(shared.sender, 0));
      EXPECT_EQ(WaitForSingleObject(shared.sender, 10'000), WAIT_OBJECT_0);
    }
    // Finds nothing to return in either round; a sent message is answered inside the call and not
    // handed out.
    EXPECT_FALSE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE));
    EXPECT_EQ(shared.handled, is_handled);
    EXPECT_EQ(WaitForSingleObject(shared.sender, 10'000), WAIT_OBJECT_0);
    CloseHandle(shared.sender);
  }
  CloseHandle(shared.begun);
}

TEST(MessageQueue, AnswersEvenWhenTheProcedureThrows) {
  std::promise<HWND> made;
  std::thread thread([&] {
    TestWindow window([](UINT, WPARAM) -> LRESULT { throw 1; });
    made.set_value(window.handle());
    // The exception comes out of GetMessageW, which runs the procedure for sent messages. The
    // sender has its answer, 0, by then.
    EXPECT_THROW(RunMessages(), int);
  });
  EXPECT_EQ(SendMessageW(made.get_future().get(), WM_USER, 0, 0), 0);
  thread.join();
}

}  // namespace
}  // namespace compat
