/*
 * Runs the real wWinMain inside the test process, with an application that the tests control. Each
 * test hands RunProgram a script; TestApp calls its hooks and logs its own life in events, which
 * is then compared along with the exit code. Script and log are globals because the creator that
 * the entry point asks for gets nothing but a context.
 */
#include <gtest/gtest.h>
#include <objbase.h>
#include <orvane/ui/win32_windowed_app_context.h>
#include <orvane/ui/windowed_app.h>
#include <windows.h>

#include <functional>
#include <stdexcept>
#include <vector>

namespace orvane::ui {
namespace {

// What the application of the running test does, and what happened to it.
struct Script {
  std::function<bool(WindowedAppContext&)> on_initialize = [](auto&) { return true; };
  std::function<void(WindowedAppContext&)> on_destroy = [](auto&) {};
};
Script script;
std::vector<std::string> events;

class TestApp final : public WindowedApp {
 public:
  explicit TestApp(WindowedAppContext& context) : WindowedApp(context, "test", "") {
    events.push_back("created");
  }
  ~TestApp() override { events.push_back("deleted"); }
  bool OnInitialize() override {
    events.push_back("initialized");
    return script.on_initialize(app_context());
  }
  void OnDestroy() override {
    events.push_back("destroyed");
    script.on_destroy(app_context());
  }
};

int RunProgram(Script program) {
  script = std::move(program);
  events.clear();
  const int exit_code = wWinMain(GetModuleHandleW(nullptr), nullptr, nullptr, SW_SHOWDEFAULT);
  // Takes what is left in this thread's queue, WM_QUIT included; otherwise it could end the
  // message loop of the next program at once.
  MSG message;
  while (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) {
  }
  return exit_code;
}

const std::vector<std::string> kWholeLife = {"created", "initialized", "destroyed", "deleted"};

TEST(Entry, ReturnsWhatTheEndWasAbout) {
  // A hook that returns false gives 1 only if nothing has quit; after a quit the loop still runs
  // and its code wins.
  const struct {
    int line;
    std::function<bool(WindowedAppContext&)> on_initialize;
    int exit_code;
  } rows[] = {
      {__LINE__, [](auto&) { return false; }, 1},
      {__LINE__,
       [](auto& context) {
         context.QuitFromUIThread();  // before the loop runs
         return true;
       },
       0},
      {__LINE__,
       [](auto& context) {
         context.QuitFromUIThread();  // on purpose, so there is no more to initialize
         return false;
       },
       0},
      {__LINE__,
       [](auto& context) {
         return context.CallInUIThreadDeferred([&context] { context.QuitFromUIThread(); });
       },
       0},
      {__LINE__,
       [](auto& context) {  // a start that fails later
         return context.CallInUIThreadDeferred([&context] { context.QuitFromUIThread(1); });
       },
       1},
      {__LINE__,
       [](auto&) {
         // Goes around the context, and the code still has to come out of the message loop.
         PostQuitMessage(3);
         return true;
       },
       3},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    EXPECT_EQ(RunProgram({.on_initialize = row.on_initialize}), row.exit_code);
    EXPECT_EQ(events, kWholeLife);
  }
}

TEST(Entry, RunsWhatIsStillQueuedBeforeDestroying) {
  const auto on_initialize = [](WindowedAppContext& context) {
    // The loop never starts, as initialization fails, so this depends on the entry point executing
    // pending functions before OnDestroy.
    context.CallInUIThreadDeferred([] { events.push_back("queued"); });
    return false;
  };
  EXPECT_EQ(RunProgram({.on_initialize = on_initialize}), 1);
  EXPECT_EQ(events,
            (std::vector<std::string>{"created", "initialized", "queued", "destroyed", "deleted"}));
}

TEST(Entry, ReportsAnExceptionAndFails) {
  testing::internal::CaptureStderr();
  const auto on_initialize = [](WindowedAppContext&) -> bool {
    throw std::runtime_error("no room for \xFF");
  };
  EXPECT_EQ(RunProgram({.on_initialize = on_initialize}), 1);
  // The byte 0xFF is not valid UTF-8, so the log has to show U+FFFD in its place, which is EF BF
  // BD.
  EXPECT_NE(testing::internal::GetCapturedStderr().find("no room for \xEF\xBF\xBD"),
            std::string::npos);
  // The exception is caught before the application is deleted, so OnDestroy still runs.
  EXPECT_EQ(events, kWholeLife);
}

TEST(Entry, FailsWithoutHooksWhenComIsTaken) {
  // A thread in the multithreaded apartment cannot enter a single-threaded one, so the entry point
  // gives up after creating the application and before calling OnInitialize.
  ASSERT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
  EXPECT_EQ(RunProgram({}), 1);
  EXPECT_EQ(events, (std::vector<std::string>{"created", "deleted"}));
  // S_FALSE means that COM was still initialized on this thread. Had the failed entry called
  // CoUninitialize, this would be S_OK.
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_FALSE) << "it was left alone";
  // Each successful CoInitializeEx needs its own call, the one with S_FALSE included.
  CoUninitialize();
  CoUninitialize();
}

}  // namespace

// The entry point calls this function to get its application, so the test program supplies it in
// place of a title.
AppCreator GetTitleAppCreator() {
  return [](WindowedAppContext& context) -> std::unique_ptr<WindowedApp> {
    return std::make_unique<TestApp>(context);
  };
}

}  // namespace orvane::ui
