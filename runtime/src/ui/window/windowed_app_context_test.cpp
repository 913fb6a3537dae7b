/*
 * Drives a Win32WindowedAppContext from the UI thread, which is the test's own, and from other
 * threads that queue functions. The tests cover order, refusal after quitting, and synchronous
 * callers while the context quits, when their function throws or when they are ended by
 * TerminateThread. A caller left waiting would hang its join, so some of these tests would fail by
 * not returning.
 */
#include <gtest/gtest.h>
#include <orvane/ui/win32_windowed_app_context.h>
#include <orvane/ui/windowed_app.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

namespace orvane::ui {
namespace {

class WindowedAppContextTest : public testing::Test {
 protected:
  void SetUp() override {
    // The thread's message queue outlives a context, and a WM_QUIT left there could end the next
    // test's loop at once.
    MSG message;
    while (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) {  // left by the context before
    }
    ASSERT_TRUE(context_.Initialize());
  }

  Win32WindowedAppContext context_{GetModuleHandleW(nullptr), SW_SHOWDEFAULT};
};

TEST_F(WindowedAppContextTest, RunsQueuedFunctionsInOrderOnTheUiThread) {
  std::vector<int> ran;
  std::thread other([&] {
    for (int i = 0; i < 3; ++i) {
      EXPECT_TRUE(context_.CallInUIThread([&, i] {
        EXPECT_TRUE(context_.IsInUIThread());
        ran.push_back(i);
      }));
    }
    EXPECT_TRUE(context_.CallInUIThreadSynchronous([&] { ran.push_back(3); }));
    EXPECT_EQ(ran.size(), 4u) << "it has run when the call returns";
    // Deferred from the UI thread, the inner function does not run inline but waits its turn, so 4
    // comes before 5. The quit belongs in the last one, as it closes the queue.
    context_.CallInUIThreadDeferred([&] {
      context_.CallInUIThreadDeferred([&] {
        ran.push_back(5);
        context_.QuitFromUIThread();
      });
      ran.push_back(4);
    });
  });
  EXPECT_EQ(context_.RunMainMessageLoop(), 0);
  other.join();
  EXPECT_EQ(ran, (std::vector<int>{0, 1, 2, 3, 4, 5}));
}

TEST_F(WindowedAppContextTest, AcceptsNothingAfterQuitting) {
  bool ran_before = false, ran_after = false;
  context_.CallInUIThreadDeferred([&] { ran_before = true; });
  // Quitting first runs what is queued, so ran_before is set although no loop has run.
  context_.QuitFromUIThread(2);
  EXPECT_TRUE(ran_before);
  EXPECT_FALSE(context_.CallInUIThreadDeferred([&] { ran_after = true; }));
  std::thread([&] {
    EXPECT_FALSE(context_.CallInUIThread([&] { ran_after = true; }));
    EXPECT_FALSE(context_.CallInUIThreadSynchronous([&] { ran_after = true; }));
  }).join();
  EXPECT_FALSE(ran_after);
  EXPECT_TRUE(context_.CallInUIThreadSynchronous([&] { ran_after = true; })) << "inline still runs";
  EXPECT_TRUE(ran_after);

  // The second quit neither changes the code from 2 to 7 nor posts again, so a single WM_QUIT with
  // 2 is found.
  context_.QuitFromUIThread(7);
  EXPECT_EQ(context_.RunMainMessageLoop(), 2);
  MSG message;
  EXPECT_TRUE(PeekMessageW(&message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE));
  EXPECT_EQ(message.wParam, 2u);
  EXPECT_FALSE(PeekMessageW(&message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE)) << "asked once";
}

TEST_F(WindowedAppContextTest, LosesNoSynchronousCallerWhileItQuits) {
  std::atomic<int> ran = 0, refused = 0;
  std::vector<std::thread> callers;
  for (int i = 0; i < 4; ++i) {
    callers.emplace_back([&] {
      // Each caller goes on until it is refused; a call that was accepted but not run would leave
      // it waiting and its join below stuck.
      while (context_.CallInUIThreadSynchronous([&] { ++ran; })) {
      }
      ++refused;
    });
  }
  while (ran < 200) context_.ExecutePendingFunctionsFromUIThread(false);
  context_.QuitFromUIThread();
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(refused, 4);
}

TEST_F(WindowedAppContextTest, ReleasesTheCallerOfAFunctionThatThrows) {
  std::thread caller([&] { EXPECT_TRUE(context_.CallInUIThreadSynchronous([] { throw 1; })); });
  // The function may not be queued yet in the first rounds, so this drains until the exception
  // ends the loop.
  const auto run_until_thrown = [&] {
    while (true) context_.ExecutePendingFunctionsFromUIThread(false);
  };
  EXPECT_THROW(run_until_thrown(), int);
  caller.join();
}

TEST_F(WindowedAppContextTest, DropsTheFunctionOfACallerThatWasEnded) {
  struct Shared {
    WindowedAppContext* context;
    std::atomic<bool> ran = false;
  } shared{&context_};
  const auto call = [](LPVOID argument) -> DWORD {
    auto* const shared = static_cast<Shared*>(argument);
    int on_its_stack = 1;
    // Were this run after the caller's end, it would write to a stack that is gone.
    shared->context->CallInUIThreadSynchronous([&] { shared->ran = ++on_its_stack != 0; });
    return 0;
  };
  const HANDLE caller = CreateThread(nullptr, 0, call, &shared, 0, nullptr);
  MSG message;
  // The message is taken but not dispatched until the caller has ended, so the function cannot
  // begin before that.
  ASSERT_GT(GetMessageW(&message, nullptr, 0, 0), 0);  // the call wakes the loop
  ASSERT_TRUE(TerminateThread(caller, 0));
  EXPECT_EQ(WaitForSingleObject(caller, INFINITE), WAIT_OBJECT_0) << "though it waits for us";
  CloseHandle(caller);
  DispatchMessageW(&message);
  EXPECT_FALSE(shared.ran);
}

TEST_F(WindowedAppContextTest, KeepsACallerThatIsEndedWhileItsFunctionRuns) {
  struct Shared {
    WindowedAppContext* context;
    HANDLE caller = nullptr;
    int result = 0;
  } shared{&context_};
  const auto call = [](LPVOID argument) -> DWORD {
    auto* const shared = static_cast<Shared*>(argument);
    int on_its_stack = 1;
    shared->context->CallInUIThreadSynchronous([&] {
      EXPECT_TRUE(TerminateThread(shared->caller, 0));
      // The caller is ended but must stay while its function uses on_its_stack, so the wait times
      // out and the variable still goes from 1 to 2.
      EXPECT_EQ(WaitForSingleObject(shared->caller, 10), WAIT_TIMEOUT);
      shared->result = ++on_its_stack;
    });
    return 0;
  };
  shared.caller = CreateThread(nullptr, 0, call, &shared, CREATE_SUSPENDED, nullptr);
  ResumeThread(shared.caller);
  MSG message;
  ASSERT_GT(GetMessageW(&message, nullptr, 0, 0), 0);
  DispatchMessageW(&message);
  EXPECT_EQ(WaitForSingleObject(shared.caller, 10'000), WAIT_OBJECT_0);
  EXPECT_EQ(shared.result, 2);
  CloseHandle(shared.caller);
}

// The fixture's context_ is already initialized, so two contexts live side by side here.
TEST_F(WindowedAppContextTest, KeepsItsWindowAndStopsWakingWithoutIt) {
  Win32WindowedAppContext second(GetModuleHandleW(nullptr), SW_SHOWDEFAULT);
  second.WakeUILoop();  // there is no window yet, and no end of tries either
  EXPECT_TRUE(second.Initialize()) << "the class is there already";
  EXPECT_TRUE(second.per_monitor_dpi_windows_available());
  EXPECT_TRUE(second.per_monitor_dpi_query_available());
}

TEST(WindowedApp, PairsPositionalArgumentsWithTheirNames) {
  class App final : public WindowedApp {
   public:
    explicit App(WindowedAppContext& context) : WindowedApp(context, "app", "") {
      AddPositionalOption("game");
      AddPositionalOption("save");
    }
    bool OnInitialize() override { return true; }
  };
  using Values = std::map<std::string, std::string>;
  Win32WindowedAppContext context(nullptr, 0);
  App app(context);
  app.SetPositionalArguments({"a", "b", "c"});
  EXPECT_EQ(app.positional_values(), (Values{{"game", "a"}, {"save", "b"}}));
  // One argument after three: save disappears instead of keeping b.
  app.SetPositionalArguments({"a"});
  EXPECT_EQ(app.positional_values(), (Values{{"game", "a"}}));
}

}  // namespace
}  // namespace orvane::ui
