/*
 * Runs the whole application inside the test process, from wWinMain to its exit code, with a tiny
 * game made of host functions instead of translated code. A test describes one run as a Script;
 * Run stores it in a global, clears the list of hooks and calls wWinMain, for which
 * GetTitleAppCreator at the end makes a TestApp. That object records its hooks and passes control
 * to the script's functions, so the script must be in place before the application is constructed,
 * and only one program can run at a time. Runs that leave the process at once happen in death
 * tests, where a quick-exit handler judges them.
 */
#include <compat/thread_control.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <image_builder/xex_file.h>
#include <orvane/app/orvane_app.h>
#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>
#include <orvane/core/log_config.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/platform/clock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>
#include <orvane/ui/key_bindings.h>
#include <orvane/ui/windowed_app_context.h>
#include <windows.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "kernel/xam/testing/guest_calls.h"
#include "system/testing/translated_sample.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"
#include "ui/testing/fake_presenter.h"
#include "user/x11/testing/test_desktop.h"

// An export that needs the UI thread, which may be waiting for the caller's end.
void translated_sample::CalledBySample(PPCContext&, uint8_t*) {
  // The function does nothing in the UI thread; what counts is that this thread blocks until the
  // UI thread has answered.
  orvane::Runtime::GetInstance()->app_context()->CallInUIThreadSynchronous([] {});
  compat::StopPoint(__builtin_return_address(0));
}

namespace orvane {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::Not;
using testing::TempFolder;
using testing::WriteText;

// A game of three threads: one waits again and again, one never does, one calls the UI thread.
constexpr uint32_t kImageBase = 0x82000000;
// The code lies 0x10000 above the image base and is 0x1000 long, so it ends at 0x82011000, well
// inside the image of 0x20000 bytes.
constexpr uint32_t kCodeBase = 0x82010000;
// Guest addresses 0x82010010 and 0x82010020. The tables of functions below must map both, or
// StartWorkers would start threads at addresses without code.
constexpr uint32_t kWorkers[] = {kCodeBase + 0x10, kCodeBase + 0x20};
constexpr uint32_t kTitleId = 0x4F560001;

// Starts both workers as guest threads that share one block of guest memory. Nothing here waits
// for them or stops them, so they still run when the game ends or the window closes, and the
// application has to end them.
void StartWorkers() {
  system::KernelState* const kernel_state = system::kernel_state();
  const uint32_t counters = kernel_state->memory()->SystemAlloc(16, 16);
  for (const uint32_t function : kWorkers) {
    const auto worker = system::make_object<system::XThread>(kernel_state, 0x10000, 0, function,
                                                             counters, 0, /*guest_thread=*/true);
    EXPECT_EQ(worker->Create(), X_STATUS_SUCCESS);
  }
}
// Never returns by itself, so a run with this game needs something else to end it, such as a
// closed window. A negative delay is relative and counts units of 100 ns: -10'000 is one
// millisecond.
void Play(PPCContext&, uint8_t*) {
  StartWorkers();
  for (;;) system::XThread::GetCurrentThread()->Delay(1, 0, -10'000);
}
// Returns from the entry point while the workers still run. The 5 in r3 is the game's own result,
// which the log reports; the program's exit code stays 0.
void End(PPCContext& ctx, uint8_t*) {
  StartWorkers();
  ctx.r3 = 5;
}

// Asks for another executable while the workers run, so the refusal must also cope with threads
// that are still busy.
void ContinueAsAnother(PPCContext&, uint8_t*) {
  StartWorkers();
  testing::Call(__imp__XamLoaderLaunchTitle, testing::GuestBlock("other.xex"), 0);
}

// Written by the game's thread and read by the UI thread, hence atomic. It is not set back, which
// does no harm as long as the stuck game runs only in the child process of a death test.
std::atomic<bool> game_hangs = false;
// Sleeps in the host, where the thread makes no guest call at which it could be stopped. The flag
// goes up first, so the test closes the window only after the game has come this far.
void Hang(PPCContext&, uint8_t*) {
  game_hangs = true;
  std::this_thread::sleep_for(std::chrono::hours(1));
}

// Only a pointer to the table is passed on, without a count: the table must outlive the run and
// finish with an empty entry.
PPCImageInfo ImageOf(FuncMapping* mappings) {
  return {.code_base = kCodeBase,
          .code_size = 0x1000,
          .image_base = kImageBase,
          .image_size = 0x20000,
          .func_mappings = mappings};
}
// The first entry of a table is the entry point, which Executable() sets to kCodeBase as well.
FuncMapping endless_game[] = {{kCodeBase, &Play},
                              {kWorkers[0], &translated_sample::SpinWithoutCalls},
                              {kWorkers[1], &translated_sample::CallHostFunction},
                              {}};
FuncMapping short_game[] = {{kCodeBase, &End},
                            {kWorkers[0], &translated_sample::SpinWithoutCalls},
                            {kWorkers[1], &translated_sample::CallHostFunction},
                            {}};
FuncMapping first_of_two_games[] = {{kCodeBase, &ContinueAsAnother},
                                    {kWorkers[0], &translated_sample::SpinWithoutCalls},
                                    {kWorkers[1], &translated_sample::CallHostFunction},
                                    {}};
FuncMapping stuck_game[] = {{kCodeBase, &Hang}, {}};
// The address is outside the range 0x82010000 to 0x82011000 that ImageOf declares, so registration
// rejects this one entry.
FuncMapping misplaced_function[] = {{0x90000000, &Play}, {}};

// Builds the game's file in memory. Its code section is 0x100 zero bytes, as the functions that
// run come from the table in PPCImageInfo; the section still covers the entry point and both
// workers. With module_flags of 8 the launch fails, which SaysWhyItCannotStart uses.
image_builder::Bytes Executable(uint32_t module_flags = 1) {
  using image_builder::SectionKind;
  return image_builder::BuildXex(
             {.base = kImageBase,
              .module_flags = module_flags,
              .entry_point = kCodeBase,
              .title_id = kTitleId,
              .sections = {{".text", kCodeBase, SectionKind::kCode, image_builder::Bytes(0x100)}}})
      .bytes;
}

// A graphics system that notices who uses its presenter.
class TestPresenter final : public testing::FakePresenter {
 public:
  ~TestPresenter() override { EXPECT_EQ(users, 0) << "somebody would go on using it"; }
  // Rises when a drawer enters the presenter and falls when it leaves. It is back at zero in the
  // destructor only if they have left before the presenter goes.
  int users = 0;
};

// The casts hold because TestProvider creates both objects, and its presenters are always a
// TestPresenter.
class TestImmediateDrawer final : public testing::FakeImmediateDrawer {
  void OnEnterPresenter() override { ++static_cast<TestPresenter*>(presenter())->users; }
  void OnLeavePresenter() override { --static_cast<TestPresenter*>(presenter())->users; }
};

class TestProvider final : public ui::GraphicsProvider {
  std::unique_ptr<ui::Presenter> CreatePresenter(ui::Presenter::DeviceLostCallback) override {
    return std::make_unique<TestPresenter>();
  }
  std::unique_ptr<ui::ImmediateDrawer> CreateImmediateDrawer() override {
    return std::make_unique<TestImmediateDrawer>();
  }
};

// Graphics without a GPU. The two statuses choose the step of the start that fails; the default of
// 0 lets both succeed.
class TestGraphics : public graphics::GraphicsSystem {
 public:
  explicit TestGraphics(X_STATUS presentation_status = 0, X_STATUS gpu_status = 0)
      : presentation_status_(presentation_status), gpu_status_(gpu_status) {}

  X_STATUS SetupPresentation(ui::WindowedAppContext*) override {
    // The presenter is created even if the status to return is a failure, so a start that fails
    // here has one to clean up too.
    provider_ = std::make_unique<TestProvider>();
    presenter_ = provider_->CreatePresenter();
    return presentation_status_;
  }
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher*, system::KernelState*) override {
    return gpu_status_;
  }
  // The id has to arrive from the header of the executable, where Executable() has put kTitleId.
  void InitializeShaderStorage(const std::filesystem::path&, uint32_t title_id, bool) override {
    EXPECT_EQ(title_id, kTitleId);
  }
  std::string GetBackendDescription() const override { return "test"; }

 private:
  // Empty because SetupPresentation has already made the provider.
  void CreateProvider(bool) override {}
  std::unique_ptr<graphics::CommandProcessor> CreateCommandProcessor() override { return nullptr; }

  X_STATUS presentation_status_;
  X_STATUS gpu_status_;
};

class TestApp;

// What the application of the running test does.
struct Script {
  // The default game never ends. A script that keeps it must close the window, quit, throw or fail
  // to start.
  PPCImageInfo image = ImageOf(endless_game);
  // Chooses how OnFinalizePaths answers: at once with the paths, or with nothing and a later call
  // of its resume callback.
  bool is_deferred = false;
  // The functions do nothing by default, so a test names just those it needs. Designated
  // initializers must follow the order of declaration here.
  std::function<void(PathConfig&)> on_paths = [](auto&) {};
  std::function<void(RuntimeConfig&)> on_pre_setup = [](auto&) {};
  std::function<void(std::string&)> on_entry_path = [](auto&) {};
  // Called from OnFinalizePaths, when there is a window but the start has not gone on to the entry
  // point.
  std::function<void(TestApp&)> on_window = [](auto&) {};
  std::function<void(TestApp&)> on_post_setup = [](auto&) {};
  // Runs in the UI thread, in a deferred call made once the main thread of the game exists.
  std::function<void(TestApp&)> on_play = [](auto&) {};
  std::function<void()> on_shutdown = [] {};
};
// A global, because the creator of the application receives nothing but the context and a test has
// no other way to hand over its script.
Script script;
// The hooks of the latest run in the order of their calls; Prepare empties it.
std::vector<std::string> hooks;

class TestApp final : public OrvaneApp {
 public:
  explicit TestApp(ui::WindowedAppContext& context)
      : OrvaneApp(context, "test", script.image, "") {}
  // Lets Run see that the application was destroyed before wWinMain returned, and that no hook
  // came after that.
  ~TestApp() override { hooks.push_back("deleted"); }

  using OrvaneApp::config_path;
  using OrvaneApp::teardown_patience_;
  using OrvaneApp::window;

  void OnConfigurePaths(PathConfig& paths) override {
    hooks.push_back("OnConfigurePaths");
    script.on_paths(paths);
  }
  void OnLoggingReady() override { hooks.push_back("OnLoggingReady"); }
  void OnPreSetup(RuntimeConfig& config) override {
    hooks.push_back("OnPreSetup");
    script.on_pre_setup(config);
  }
  void OnConfigureFonts(ImFontAtlas* fonts) override {
    EXPECT_NE(fonts, nullptr);
    hooks.push_back("OnConfigureFonts");
  }
  void OnCreateDialogs(ui::ImGuiDrawer*) override { hooks.push_back("OnCreateDialogs"); }
  // Calls on_window before it answers, so whatever that function defers to the UI thread is queued
  // ahead of the resume call. StartsNothingOnceTheWindowIsClosed depends on this order.
  std::optional<PathConfig> OnFinalizePaths(const PathConfig& paths,
                                            ResumeCallback resume) override {
    hooks.push_back("OnFinalizePaths");
    script.on_window(*this);
    if (!script.is_deferred) return paths;
    // Captures copies of the paths and of the callback, since this call has returned by the time
    // they are used.
    app_context().CallInUIThreadDeferred([=] { resume(paths); });
    return std::nullopt;
  }
  void OnConfigureEntrypoint(std::string& guest_path) override {
    hooks.push_back("OnConfigureEntrypoint");
    script.on_entry_path(guest_path);
  }
  void OnModuleLoaded() override { hooks.push_back("OnModuleLoaded"); }
  void OnPostSetup() override {
    hooks.push_back("OnPostSetup");
    script.on_post_setup(*this);
  }
  void OnPreLaunch() override { hooks.push_back("OnPreLaunch"); }
  void OnMainThreadCreated(system::XThread* thread) override {
    EXPECT_TRUE(thread->main_thread());
    hooks.push_back("OnMainThreadCreated");
    // Deferred so that the script acts from the message loop and not from within this hook, in the
    // middle of the launch.
    app_context().CallInUIThreadDeferred([this] { script.on_play(*this); });
  }
  // Leaves no entry in the list of hooks, so the order compared in CallsTheHooksInOrder does not
  // mention it.
  void OnMainThreadExited(system::XThread* thread) override {
    EXPECT_FALSE(thread->is_running());
    main_thread_exited_ = true;
  }
  void OnShutdown() override {
    hooks.push_back("OnShutdown");
    // By now the workers must have ended as well, including the one that spins without calls and
    // the one that needs the UI thread. This is checked before the script's function, which may
    // throw.
    EXPECT_EQ(system::XThread::CountGuestThreads(), 0u);
    script.on_shutdown();
  }
  bool main_thread_exited() const { return main_thread_exited_; }

 private:
  std::atomic<bool> main_thread_exited_ = false;
};

// When the application leaves the process at once, which most tests do not expect.
struct QuickExit {
  std::filesystem::path folder;  // nobody else will remove it
  // The host uptime in milliseconds until which a quick exit is accepted. At 0 each quick exit is
  // too late, so a test that expects one must set this first.
  uint64_t latest_time = 0;
} quick_exit;

class OrvaneAppTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    InitLogging(nullptr, LogLevel::kInfo);  // the application would write a log file
    // Runs on a quick exit but not on an ordinary one. Destructors are skipped then, so it removes
    // the test's folder itself. If the deadline has passed it replaces the exit code with 2, which
    // fails a test that expects 0.
    std::at_quick_exit([] {
      std::filesystem::remove_all(quick_exit.folder);
      if (Clock::QueryHostUptimeMillis() > quick_exit.latest_time) std::_Exit(2);
    });
  }
  void SetUp() override {
    std::filesystem::create_directory(folder_ / "game");
    PutExecutable(Executable());
    AddSinkToAllLoggers(log_);
    // Also puts the deadline back to 0, so an unexpected quick exit in the next test is noticed.
    quick_exit = {.folder = folder_.path()};
  }
  void TearDown() override {
    RemoveSinkFromAllLoggers(log_);
    // Settings are shared by the whole process and would otherwise carry over into the next test.
    cvar::ResetToInitialState();
  }

  // Replaces the game's file. The length is passed along because the bytes contain zeros, at which
  // a plain C string would end.
  void PutExecutable(const image_builder::Bytes& bytes) {
    WriteText(folder_ / "game" / "default.xex",
              {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  }

  // The whole program.
  static int RunProgram() {
    // Death tests call this directly after Prepare, since the process ends inside it and the
    // checks in Run would not be reached.
    return wWinMain(GetModuleHandleW(nullptr), nullptr, nullptr, SW_SHOWDEFAULT);
  }
  // The same for that script. What it said is in the log and the boxes afterwards.
  int Run(Script program) {
    // Standard error is captured only after this, and each run overwrites boxes_, so a test must
    // look at the boxes before its next run.
    Prepare(std::move(program));
    ::testing::internal::CaptureStderr();
    const int exit_code = RunProgram();
    boxes_ = ::testing::internal::GetCapturedStderr();
    EXPECT_EQ(hooks.back(), "deleted");
    EXPECT_EQ(Runtime::GetInstance(), nullptr);
    // A WM_QUIT or WM_CLOSE left in this thread's queue would otherwise reach the message loop of
    // the next run.
    MSG message;
    while (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) {  // for the next program
    }
    return exit_code;
  }

  // Puts all paths into the test's folder and then applies the script's own change, which
  // therefore needs to name only what differs. The old function is captured by value; a wrapper
  // that looked it up in the global would call itself.
  void Prepare(Script program) {
    script = std::move(program);
    script.on_paths = [this, change = script.on_paths](PathConfig& paths) {
      paths = {.game_data_root = folder_ / "game",
               .user_data_root = folder_ / "user",
               .cache_root = folder_ / "cache",
               .config_path = folder_ / "test.toml"};
      change(paths);
    };
    hooks.clear();
  }

  // Returns the lines of all runs in this test, as the sink is not emptied between them.
  std::vector<std::string> LogLines() const {
    std::vector<LogCaptureSink::Entry> entries;
    log_->Snapshot(entries);
    std::vector<std::string> lines;
    for (const auto& entry : entries) lines.push_back(entry.text);
    return lines;
  }

  TempFolder folder_;
  std::shared_ptr<LogCaptureSink> log_ = MakeSink();
  std::string boxes_;

 private:
  static std::shared_ptr<LogCaptureSink> MakeSink() {
    auto sink = std::make_shared<LogCaptureSink>();
    // Keeps the message alone, without time or level, so tests can compare whole lines.
    sink->set_pattern("%v");
    return sink;
  }
};

// Posts the message and returns at once; the window is closed later by the message loop, after the
// calling hook is done.
void CloseWindow(TestApp& app) {
  PostMessageW(static_cast<HWND>(app.window()->GetNativeWindowHandle()), WM_CLOSE, 0, 0);
}
void UseTestGraphics(RuntimeConfig& config) {
  config.graphics = std::make_unique<TestGraphics>();
}

// Both ways of answering OnFinalizePaths must lead to the same sequence, without any message box.
TEST_F(OrvaneAppTest, CallsTheHooksInOrder) {
  for (const bool is_deferred : {false, true}) {
    EXPECT_EQ(
        Run({.is_deferred = is_deferred, .on_pre_setup = UseTestGraphics, .on_play = CloseWindow}),
        0);
    EXPECT_THAT(hooks, ElementsAre("OnConfigurePaths", "OnLoggingReady", "OnPreSetup",
                                   "OnConfigureFonts", "OnCreateDialogs", "OnFinalizePaths",
                                   "OnConfigureEntrypoint", "OnModuleLoaded", "OnPostSetup",
                                   "OnPreLaunch", "OnMainThreadCreated", "OnShutdown", "deleted"));
    EXPECT_THAT(boxes_, IsEmpty());
  }
  EXPECT_THAT(LogLines(), Contains("Initializing shader storage for title 4F560001..."));
  EXPECT_THAT(LogLines(), Contains("Window closing, shutting down..."));
}

// The 5 is what End leaves in r3. It appears in the log, while the program itself reports success.
TEST_F(OrvaneAppTest, EndsWithTheGame) {
  EXPECT_EQ(Run({.image = ImageOf(short_game)}), 0);
  EXPECT_THAT(LogLines(), IsSupersetOf({"The game ended with code 5", "Execution complete"}));
}

TEST_F(OrvaneAppTest, SaysThatItStartsNoOtherExecutable) {
  EXPECT_EQ(Run({.image = ImageOf(first_of_two_games)}), 1);
  EXPECT_THAT(boxes_, HasSubstr("other.xex', which cannot be started here"));
}

// The game still starts its two workers here, so they have to be ended without the kernel setup
// too.
TEST_F(OrvaneAppTest, EndsWithAGameThatHasNoSystemLibrary) {
  EXPECT_EQ(Run({.image = ImageOf(short_game),
                 .on_pre_setup = [](RuntimeConfig& config) { config.kernel_setup = nullptr; }}),
            0);
}

// The entry path stays in lower case while the file becomes Default.XEX, so on a case-sensitive
// file system a plain lookup would miss it.
TEST_F(OrvaneAppTest, FindsTheExecutableInAnyCase) {
  rename(folder_ / "game/default.xex", folder_ / "game/Default.XEX");
  EXPECT_EQ(Run({.image = ImageOf(short_game)}), 0);
}

TEST_F(OrvaneAppTest, EndsTheGameHoweverTheProgramEnds) {
  // The value given to PostQuitMessage comes back as the exit code, though the game is still
  // running.
  EXPECT_EQ(Run({.on_play = [](auto&) { PostQuitMessage(3); }}), 3);
  // Takes any number of arguments, so it serves both as on_play, which gets the application, and
  // as on_shutdown, which gets nothing.
  const auto fail = [](auto&...) { throw std::runtime_error("no luck"); };
  EXPECT_EQ(Run({.on_play = fail}), 1);
  EXPECT_THAT(boxes_, HasSubstr("no luck"));
  EXPECT_EQ(Run({.on_play = CloseWindow, .on_shutdown = fail}), 1);
  EXPECT_THAT(boxes_, HasSubstr("no luck"));
}

TEST_F(OrvaneAppTest, LeavesThreadsBehindThatHangInTheHost) {
  // This style starts the test binary anew for the child, which then runs the test from its
  // beginning instead of inheriting a forked copy of a process with threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  Prepare({.image = ImageOf(stuck_game), .on_play = [](TestApp& app) {
             while (!game_hangs) std::this_thread::yield();
             // The thread sleeps for an hour, so waiting for it would miss this deadline of 15
             // seconds and the handler would turn the exit code into 2.
             quick_exit.latest_time = Clock::QueryHostUptimeMillis() + 15'000;
             CloseWindow(app);
           }});
  EXPECT_EXIT(RunProgram(), ::testing::ExitedWithCode(0), "");
}

TEST_F(OrvaneAppTest, LeavesAGpuBehindThatDoesNotFinish) {
  struct BusyGraphics final : TestGraphics {
    // Far longer than the patience set below, so the teardown gives up before this returns.
    void Shutdown() override { std::this_thread::sleep_for(std::chrono::minutes(2)); }
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  Prepare({.on_pre_setup = [](auto& config) { config.graphics = std::make_unique<BusyGraphics>(); },
           .on_play =
               [](TestApp& app) {
                 app.teardown_patience_ = std::chrono::milliseconds(100);
                 // No uptime is greater, so the handler accepts the quick exit whenever it comes.
                 quick_exit.latest_time = UINT64_MAX;
                 CloseWindow(app);
               }});
  EXPECT_EXIT(RunProgram(), ::testing::ExitedWithCode(0), "");
}

// Each row is a start that must fail with exit code 1, a line in the log and a message box, before
// the game gets a main thread. A row runs twice, with the paths answered at once and deferred.
TEST_F(OrvaneAppTest, SaysWhyItCannotStart) {
  const auto graphics = [](X_STATUS presentation_status, X_STATUS gpu_status) {
    return [=](RuntimeConfig& config) {
      config.graphics = std::make_unique<TestGraphics>(presentation_status, gpu_status);
    };
  };
  const auto game = [](std::filesystem::path path) {
    return [=](PathConfig& paths) { paths.game_data_root = path; };
  };
  const std::string folder = folder_.path().string();
  WriteText(folder_ / "file", "no folder");
  std::unique_ptr<memory::Memory> other_memory;

  const struct {
    int line;
    std::string message;
    // Unless a row gives its own text, the box must contain the same text as the log. Some rows
    // name just the beginning of a status, whose leading C marks an error.
    std::string box = message;
    Script script;
    std::function<void()> prepare = [] {};
    std::function<void()> clean_up = [] {};
  } rows[] = {
      {.line = __LINE__,
       .message = "Graphics presentation setup failed: C0000001",
       .script = {.on_pre_setup = graphics(X_STATUS_UNSUCCESSFUL, 0)}},
      {.line = __LINE__,
       .message = "--game_data_root was not provided.",
       .script = {.on_paths = game("")}},
      {.line = __LINE__,
       .message = "--game_data_root does not exist: " + folder + "/missing",
       .script = {.on_paths = game(folder_ / "missing")}},
      {.line = __LINE__,
       .message = "--game_data_root does not exist: " + folder + "/file",
       .script = {.on_paths = game(folder_ / "file"), .on_pre_setup = UseTestGraphics}},
      {.line = __LINE__,
       .message = "Runtime::Setup failed: memory init failed",
       .box = "Runtime setup failed: C",
       .script = {.on_pre_setup = UseTestGraphics},
       .prepare =
           [&] {
             // While this second memory exists, the application cannot initialize its own. It is
             // released after each run, so the next row starts without it.
             other_memory = std::make_unique<memory::Memory>();
             ASSERT_TRUE(other_memory->Initialize());
           },
       .clean_up = [&] { other_memory.reset(); }},
      {.line = __LINE__,
       .message = "Runtime setup failed: C0000017",
       .script = {.on_pre_setup = graphics(0, X_STATUS_NO_MEMORY)}},
      {.line = __LINE__,
       .message = "PPCImageInfo registration: 1 func_mappings entries rejected",
       .box = "Runtime setup failed: C",
       .script = {.image = ImageOf(misplaced_function), .on_pre_setup = UseTestGraphics}},
      {.line = __LINE__,
       .message = "Entrypoint XEX not found: " + folder + "/game/bin/other.xex",
       .script = {.on_pre_setup = UseTestGraphics,
                  .on_entry_path = [](std::string& path) { path = "d:\\bin\\other.xex"; }}},
      {.line = __LINE__,
       .message = "Failed to load XEX (game:\\default.xex): C",
       .script = {.on_pre_setup = UseTestGraphics},
       .prepare =
           [&] {
             // The right four letters at the start, but only six bytes in all, so the file is
             // found and then fails to load.
             PutExecutable({'X', 'E', 'X', '2', 0, 0});
           },
       .clean_up = [&] { PutExecutable(Executable()); }},
      {.line = __LINE__,
       .message = "Failed to launch module",
       .script = {.on_pre_setup = UseTestGraphics},
       .prepare = [&] { PutExecutable(Executable(/*module_flags=*/8)); },
       .clean_up = [&] { PutExecutable(Executable()); }},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    for (const bool is_deferred : {false, true}) {
      // The log grows over all rows. Lines from before this run are cut off below, or a message of
      // an earlier run could satisfy the check.
      const size_t lines_before = LogLines().size();
      row.prepare();
      // A copy, since the rows are constant and Prepare wraps on_paths of the script it receives.
      Script script = row.script;
      script.is_deferred = is_deferred;
      EXPECT_EQ(Run(script), 1);
      row.clean_up();
      std::vector<std::string> lines = LogLines();
      lines.erase(lines.begin(), lines.begin() + static_cast<ptrdiff_t>(lines_before));
      EXPECT_THAT(lines, Contains(HasSubstr(row.message)));
      EXPECT_THAT(boxes_, HasSubstr(row.box));
      EXPECT_THAT(hooks, Not(Contains("OnMainThreadCreated")));
    }
  }
}

// Uses a process of its own because the crash ends it. It runs in a temporary folder, where its
// log appears, without a display and for at most 200 seconds.
TEST(PlainApp, LeavesACrashInItsLog) {
  const TempFolder folder;
  std::filesystem::copy(PLAIN_APP, folder / "plain_app");
  const std::string command =
      "cd '" + folder.path().string() +
      "' && PLAIN_APP_CRASHES=1 env -u DISPLAY timeout 200 ./plain_app >output 2>&1";
  EXPECT_NE(std::system(command.c_str()), 0);
  // A timeout would give a nonzero exit code too, so the log has to prove the crash. Its last two
  // lines must be these: no part of the pattern crosses a line break unseen, and the final $
  // allows nothing after them.
  EXPECT_THAT(testing::ReadText(folder / "logs/plain_001.log"),
              ::testing::ContainsRegex("The program has crashed: a write to address 0x[^\n]*\n"
                                       "[^\n]*The game was at [^\n]*\n$"));
}

// Both drive names lead to the game's folder: "d:\bin\a.xex" and "game:\bin\a.xex" each mean
// game/bin/a.xex on the host.
TEST_F(OrvaneAppTest, FindsTheGameOnBothDrives) {
  std::filesystem::create_directory(folder_ / "game" / "bin");
  std::filesystem::copy(folder_ / "game" / "default.xex", folder_ / "game" / "bin" / "a.xex");
  for (const char* const path : {"d:\\bin\\a.xex", "game:\\bin\\a.xex"}) {
    const auto set_path = [=](std::string& entry_path) { entry_path = path; };
    EXPECT_EQ(Run({.on_entry_path = set_path, .on_play = CloseWindow}), 0) << path;
  }
}

TEST_F(OrvaneAppTest, StartsNothingOnceTheWindowIsClosed) {
  EXPECT_EQ(Run({.on_post_setup = [](TestApp& app) { app.window()->SendCloseRequest(); }}), 0);
  EXPECT_THAT(hooks, Not(Contains("OnPreLaunch")));
  EXPECT_EQ(Run({.is_deferred = true,
                 .on_window =
                     [](TestApp& app) {
                       // Queued before the resume call of OnFinalizePaths, so the window is
                       // already closed when the start would go on.
                       app.app_context().CallInUIThreadDeferred(
                           [&app] { app.window()->SendCloseRequest(); });
                     }}),
            0);
  EXPECT_THAT(hooks, Not(Contains("OnConfigureEntrypoint"))) << "there is no runtime either";
}

TEST_F(OrvaneAppTest, EndsSoonWheneverTheWindowIsClosed) {
  // The fixed seed repeats the same delays in each test run. They reach up to 60 ms, so the window
  // may close during the start as well as during play.
  std::mt19937 random(1);
  uint64_t longest = 0;
  for (int round = 0; round < testing::Rounds(12, 300); ++round) {
    const std::chrono::microseconds delay(std::uniform_int_distribution(0, 60'000)(random));
    SCOPED_TRACE("closed after " + std::to_string(delay.count()) + " us");
    std::thread user;
    std::atomic<uint64_t> closed_at = 0;
    const int exit_code =
        Run({.is_deferred = round % 2 == 1,
             .on_pre_setup = UseTestGraphics,
             .on_window = [&](TestApp& app) {
               // The handle is fetched here, in the UI thread, and copied into the new thread,
               // which then does not touch the application at all.
               user = std::thread(
                   [&, window = static_cast<HWND>(app.window()->GetNativeWindowHandle())] {
                     std::this_thread::sleep_for(delay);
                     closed_at = Clock::QueryHostUptimeMillis();
                     PostMessageW(window, WM_CLOSE, 0, 0);
                   });
             }});
    const uint64_t ended_at = Clock::QueryHostUptimeMillis();
    // Must come before the assertion: leaving the function with a thread that is still joinable
    // would terminate the process.
    user.join();
    ASSERT_EQ(exit_code, 0);
    // The smaller value keeps the unsigned difference from wrapping. If the program ended at 1000
    // and the close came at 1003, this gives 0 instead of a huge number.
    longest = std::max(longest, ended_at - std::min<uint64_t>(ended_at, closed_at));
  }
  RecordProperty("longest_milliseconds", static_cast<int>(longest));
  EXPECT_LT(longest, 10'000u) << "who waits in vain for a thread or the GPU takes 20 s";
}

TEST_F(OrvaneAppTest, KeepsSettingsOverRestarts) {
  // Settings that the test does not change, one of them in a table of its own; they must still be
  // in the file after each save.
  constexpr char kForeign[] = "[log.levels]\nfs = \"trace\"\n\n[other]\nkey = 5\n";
  WriteText(folder_ / "test.toml", kForeign);
  // Returns the value the run found at its start, read before the change, and so shows what the
  // previous run had saved.
  const auto run_and_save = [&](std::function<void()> change) {
    std::string found;
    EXPECT_EQ(Run({.on_post_setup =
                       [&](TestApp& app) {
                         found = cvar::GetFlagValue("log_noisy");
                         change();
                         EXPECT_TRUE(cvar::SaveConfig(app.config_path()));
                       },
                   .on_play = CloseWindow}),
              0);
    cvar::ResetToInitialState();  // as in a new process
    const std::string file = testing::ReadText(folder_ / "test.toml");
    EXPECT_THAT(file, HasSubstr("fs = "));
    EXPECT_THAT(file, HasSubstr("key = 5"));
    return found;
  };
  // The first run finds the default and saves "true", the second finds "true" and resets it, and
  // the third finds "false" again. A reset must therefore also undo the value in the file.
  EXPECT_EQ(run_and_save([] { cvar::SetFlagByName("log_noisy", "true"); }), "false");
  EXPECT_EQ(run_and_save([] { cvar::ResetFlag("log_noisy"); }), "true");
  EXPECT_EQ(run_and_save([] {}), "false");
}

TEST_F(OrvaneAppTest, KeepsTheFirstSettingsOfAnotherCopy) {
  EXPECT_EQ(Run({.on_post_setup =
                     [&](TestApp& app) {
                       // There was no file when this run started, so the line stands for one
                       // written meanwhile by another process. The save has to merge with it
                       // instead of replacing the file.
                       WriteText(app.config_path(), "log_max_files = 7\n");
                       cvar::SetFlagByName("log_noisy", "true");
                       EXPECT_TRUE(cvar::SaveConfig(app.config_path()));
                     },
                 .on_play = CloseWindow}),
            0);
  EXPECT_THAT(testing::ReadText(folder_ / "test.toml"),
              AllOf(HasSubstr("log_max_files = 7"), HasSubstr("log_noisy = true")));
}

TEST_F(OrvaneAppTest, KeysOfTheDesktopReachTheBindings) {
  const compat::TestDesktop desktop;
  const auto press_twice = [&](TestApp& app) {
    int count = 0;
    ui::RegisterBind("bind_counting", "F5", "Counts", [&] { ++count; });
    desktop.AwaitWindow("test");
    desktop.Press("F5 F6 F5");
    EXPECT_TRUE(compat::Await([&] { return count == 2; }));
    // The binding refers to the local count, so it must go before this function returns.
    ui::UnregisterBind("bind_counting");
    CloseWindow(app);
  };
  EXPECT_EQ(Run({.on_play = press_twice}), 0);
}

TEST_F(OrvaneAppTest, ClosesOverlaysThatAreStillOpen) {
  constexpr WPARAM kF3 = 0x72, kF4 = 0x73, kBacktick = 0xC0;
  EXPECT_EQ(Run({.on_pre_setup = UseTestGraphics,
                 .on_play =
                     [](TestApp& app) {
                       // Leaves all three overlays open: F3 comes three times, so it opens, closes
                       // and opens again, while the others come once. The keys are sent, not
                       // posted, so each is handled before the window is asked to close.
                       for (const WPARAM key : {kF3, kF4, kF3, kBacktick, kF3}) {
                         SendMessageW(static_cast<HWND>(app.window()->GetNativeWindowHandle()),
                                      WM_KEYDOWN, key, 0);
                       }
                       CloseWindow(app);
                     }}),
            0);
}

}  // namespace

namespace ui {
// Must stay outside the unnamed namespace, because the program's entry code finds it by linking.
// The TestApp made here reads the global script in its constructor.
AppCreator GetTitleAppCreator() {
  return [](WindowedAppContext& context) -> std::unique_ptr<WindowedApp> {
    return std::make_unique<TestApp>(context);
  };
}
}  // namespace ui

}  // namespace orvane
