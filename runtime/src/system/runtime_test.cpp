/*
 * Checks how a Runtime starts, fails and stops, with fakes for graphics, audio and input. The
 * fakes add a word to the global list events at each step, and the tests compare that list with
 * the order they expect, while captured log lines show what was reported. One Runtime at a time
 * can hold the instance, so each test has to let go of it by its end, which the fixture checks.
 * The later tests use real files in temporary folders to see what the game can open and load.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <image_builder/xex_file.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/ppc/image_info.h>
#include <orvane/system/memory.h>
#include <orvane/system/runtime.h>
#include <orvane/system/xthread.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "testing/captured_log.h"
#include "testing/temp_folder.h"

namespace orvane {
namespace {

using testing::CapturedLog;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::TempFolder;
using testing::WriteText;

// What happened, in order.
std::vector<std::string> events;

// Returns the statuses it was given, which lets a test pick the step of SetupGraphics that fails.
// HasPresenter gives a fixed answer that SetupPresentation does not change, so a failure of the
// GPU after presentation still counts as one without a presenter.
class FakeGraphics final : public system::IGraphicsSystem {
 public:
  explicit FakeGraphics(X_STATUS presentation_status = X_STATUS_SUCCESS,
                        X_STATUS gpu_status = X_STATUS_SUCCESS, bool has_presenter = false)
      : presentation_status_(presentation_status),
        gpu_status_(gpu_status),
        has_presenter_(has_presenter) {}
  // Recorded apart from the stop, so that tests can tell a graphics system that is merely stopped
  // from one that is gone.
  ~FakeGraphics() override { events.push_back("graphics deleted"); }

  X_STATUS SetupPresentation(ui::WindowedAppContext*) override {
    events.push_back("presentation");
    return presentation_status_;
  }
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* dispatcher,
                         system::KernelState* kernel_state) override {
    EXPECT_TRUE(dispatcher && kernel_state);
    events.push_back("gpu");
    return gpu_status_;
  }
  bool HasPresenter() const override { return has_presenter_; }
  std::string GetBackendDescription() const override { return "fake"; }
  void InitializeRingBuffer(uint32_t, uint32_t) override {}
  void EnableReadPointerWriteBack(uint32_t, uint32_t) override {}
  void SetInterruptCallback(uint32_t, uint32_t) override {}
  void ClearCaches() override {}
  void InvalidateGpuMemory() override {}
  void Shutdown() override {
    EXPECT_NE(Runtime::GetInstance(), nullptr) << "its threads may still call guest functions";
    events.push_back("graphics stopped");
  }

 private:
  X_STATUS presentation_status_;
  X_STATUS gpu_status_;
  bool has_presenter_;
};

// Its deletion leaves no event, so after a failed Setup the list has "audio" but no "audio
// stopped".
class FakeAudio final : public system::IAudioSystem {
 public:
  explicit FakeAudio(X_STATUS status) : status_(status) {}
  X_STATUS Setup(system::KernelState* kernel_state) override {
    EXPECT_NE(kernel_state, nullptr);
    events.push_back("audio");
    return status_;
  }
  void Shutdown() override { events.push_back("audio stopped"); }

 private:
  X_STATUS status_;
};

class FakeInput final : public system::IInputSystem {
 public:
  explicit FakeInput(X_STATUS status) : status_(status) {}
  X_STATUS Setup() override {
    events.push_back("input");
    return status_;
  }
  void Shutdown() override { events.push_back("input stopped"); }

 private:
  X_STATUS status_;
};

// A config with all systems present, in which audio or input can be made to fail. The factories
// capture the statuses by value, since Setup calls them after this function has returned.
RuntimeConfig FullConfig(X_STATUS audio = X_STATUS_SUCCESS, X_STATUS input = X_STATUS_SUCCESS) {
  return {.graphics = std::make_unique<FakeGraphics>(),
          .audio_factory = [=](auto*) { return std::make_unique<FakeAudio>(audio); },
          .input_factory =
              [=](bool tool_mode) {
                // Shows that Setup hands the flag on to the factory. It comes before "input",
                // because the system is made before it is set up.
                if (tool_mode) events.push_back("tool mode");
                return std::make_unique<FakeInput>(input);
              },
          .kernel_setup =
              [](Runtime* runtime, system::KernelState* kernel_state) {
                // Holds only if the Runtime has stored its kernel state before it calls the hook.
                EXPECT_EQ(runtime->kernel_state(), kernel_state);
                events.push_back("kernel");
              }};
}

class RuntimeTest : public ::testing::Test {
 protected:
  void SetUp() override { events.clear(); }
  // The Runtimes are locals of the test body and destroyed by now, so an instance that is left
  // here was not released by its Shutdown.
  void TearDown() override { EXPECT_EQ(Runtime::GetInstance(), nullptr); }

  TempFolder folder_;
  // Has to be non-null and nothing more: SetupGraphics tests the pointer and hands it to the fake,
  // which ignores it. It points at a TempFolder and must not be dereferenced.
  ui::WindowedAppContext* const some_context_ = reinterpret_cast<ui::WindowedAppContext*>(&folder_);
};

TEST_F(RuntimeTest, ComesUpAndGoesDownInOrder) {
  Runtime runtime(folder_.path(), "", "", "cache");
  EXPECT_EQ(runtime.user_data_root(), folder_.path()) << "which stands in for it";
  EXPECT_EQ(Runtime::GetInstance(), nullptr);
  // Has to come before Setup, which would otherwise skip the presentation step.
  runtime.set_app_context(some_context_);

  ASSERT_EQ(runtime.Setup(FullConfig()), X_STATUS_SUCCESS);
  EXPECT_EQ(Runtime::GetInstance(), &runtime);
  EXPECT_THAT(events, ElementsAre("input", "kernel", "audio", "presentation", "gpu"));
  EXPECT_TRUE(runtime.graphics_system() && runtime.audio_system() && runtime.input_system());

  // Leaves only the events of the shutdown to compare. Graphics is deleted before audio is even
  // stopped, as each system is finished with before the next.
  events.clear();
  runtime.Shutdown();
  EXPECT_EQ(Runtime::GetInstance(), nullptr);
  EXPECT_THAT(events, ElementsAre("graphics stopped", "graphics deleted", "audio stopped",
                                  "input stopped"));
  EXPECT_EQ(runtime.memory(), nullptr);
  // The destructor will call it a third time.
  runtime.Shutdown();
  EXPECT_EQ(events.size(), 4u) << "nothing is left to do";
}

TEST_F(RuntimeTest, RunsWithoutTheSystemsThatFail) {
  const CapturedLog log(log::sys_category());
  Runtime runtime(folder_.path(), "", "", "");
  // The statuses differ in kind: C0000017 has its top bit set and 40000000 has not, yet both must
  // count as failures and switch their system off.
  ASSERT_EQ(runtime.Setup(FullConfig(X_STATUS_NO_MEMORY, 0x40000000)), X_STATUS_SUCCESS);
  EXPECT_EQ(runtime.audio_system(), nullptr);
  EXPECT_EQ(runtime.input_system(), nullptr);
  EXPECT_THAT(log.lines(), Contains("warning: Failed to initialize audio system (status C0000017) "
                                    "- audio disabled"));
  EXPECT_THAT(log.lines(), Contains("warning: Failed to initialize input system (status 40000000) "
                                    "- input disabled"));
}

TEST_F(RuntimeTest, HasNoGraphicsInToolMode) {
  const CapturedLog log(log::sys_category());
  Runtime runtime(folder_.path(), "", "", "");
  RuntimeConfig config = FullConfig();
  config.tool_mode = true;
  ASSERT_EQ(runtime.Setup(std::move(config)), X_STATUS_SUCCESS);
  EXPECT_TRUE(runtime.tool_mode());
  EXPECT_EQ(runtime.graphics_system(), nullptr);
  // Neither "presentation" nor "gpu" appears, although the config brings a graphics system.
  EXPECT_THAT(events, ElementsAre("tool mode", "input", "kernel", "audio"));
  EXPECT_THAT(log.lines(), Contains("info: Runtime initialized in tool mode (no GPU)"));
  EXPECT_THAT(log.lines(), Not(Contains("info: Runtime initialized successfully")));
}

// Each row breaks one step, in the order in which Setup reaches them, and runs without and with a
// presenter. Without one, everything must be gone when Setup returns. With one, the graphics
// system has to last until the Runtime is destroyed.
TEST_F(RuntimeTest, SaysWhatFailedAndLeavesNothingBehind) {
  // The address lies outside the image's code, which runs from 0x82010000 up to 0x82011000, so the
  // entry is rejected. The empty entry ends the table.
  static FuncMapping outside[] = {{0x90000000, [](PPCContext&, uint8_t*) {}}, {}};
  const PPCImageInfo good_image = {.code_base = 0x82010000,
                                   .code_size = 0x1000,
                                   .image_base = 0x82000000,
                                   .image_size = 0x20000};
  // Differs from the good image in its mappings alone, so nothing else can be the cause of the
  // failure.
  PPCImageInfo bad_image = good_image;
  bad_image.func_mappings = outside;

  const struct {
    int line;
    const char* message;
    X_STATUS status;
    std::filesystem::path game;
    X_STATUS presentation_status = X_STATUS_SUCCESS;
    X_STATUS gpu_status = X_STATUS_SUCCESS;
    const PPCImageInfo& image;
    bool is_memory_taken = false;
  } rows[] = {
      {.line = __LINE__,
       .message = "error: Runtime::Setup failed: memory init failed",
       .status = X_STATUS_UNSUCCESSFUL,
       .game = folder_.path(),
       .image = good_image,
       .is_memory_taken = true},
      {.line = __LINE__,
       .message = "error: Runtime::Setup failed: VFS setup failed",
       .status = X_STATUS_UNSUCCESSFUL,
       .game = folder_ / "missing",
       .image = good_image},
      {.line = __LINE__,
       .message = "error: Runtime::Setup failed: GPU setup failed",
       .status = 0x40000001,
       .game = folder_.path(),
       .presentation_status = 0x40000001,
       .image = good_image},
      {.line = __LINE__,
       .message = "error: Runtime::Setup failed: GPU setup failed",
       .status = X_STATUS_NO_MEMORY,
       .game = folder_.path(),
       .gpu_status = X_STATUS_NO_MEMORY,
       .image = good_image},
      {.line = __LINE__,
       .message = "error: PPCImageInfo registration: 1 func_mappings entries rejected",
       .status = X_STATUS_UNSUCCESSFUL,
       .game = folder_.path(),
       .image = bad_image},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    for (const bool has_presenter : {false, true}) {
      // Events are global and would otherwise carry "graphics deleted" over from the round before,
      // which would satisfy the checks below.
      events.clear();
      const CapturedLog log(log::sys_category());
      // Once initialized, it holds the guest's address range, so the Runtime's own memory cannot
      // get it. Only the first row does this, because for the others the condition is true before
      // Initialize is reached. It is freed at the end of the round.
      memory::Memory other;
      ASSERT_TRUE(!row.is_memory_taken || other.Initialize());
      {
        // Lives in a block of its own, so that the check after the block sees what the destructor
        // did.
        Runtime runtime(row.game, "", "", "");
        // With a presenter, presentation is set up already.
        if (!has_presenter) runtime.set_app_context(some_context_);
        // With a presenter SetupPresentation is not called, so a row that fails there would
        // succeed. Its status moves to the GPU step instead: the third row then returns 0x40000001
        // from SetupGuestGpu, and the expected message and status stay the same.
        const X_STATUS gpu_status =
            has_presenter && XFailed(row.presentation_status) ? row.status : row.gpu_status;
        const X_STATUS status =
            runtime.Setup(row.image, {.graphics = std::make_unique<FakeGraphics>(
                                          row.presentation_status, gpu_status, has_presenter)});
        EXPECT_EQ(status, row.status);
        EXPECT_THAT(log.lines(), Contains(row.message));
        // With a presenter the instance is still taken at this point, so it is only checked in the
        // other branch.
        if (has_presenter) {
          EXPECT_THAT(events, Not(Contains("graphics stopped"))) << "drawers may still use it";
        } else {
          EXPECT_EQ(Runtime::GetInstance(), nullptr);
          EXPECT_THAT(events, Contains("graphics deleted"));
        }
      }
      EXPECT_THAT(events, Contains("graphics deleted"));
    }
  }

  // A normal start shows that the failures left neither the instance nor the guest's memory taken.
  Runtime runtime(folder_.path(), "", "", "");
  EXPECT_EQ(runtime.Setup(good_image, {}), X_STATUS_SUCCESS) << "after all these";
}

TEST_F(RuntimeTest, IsTheOnlyOne) {
  Runtime first(folder_.path(), "", "", "");
  ASSERT_EQ(first.Setup(RuntimeConfig{}), X_STATUS_SUCCESS);
  const CapturedLog log(log::sys_category());
  {
    // Its destructor runs Shutdown at the end of the block, and the check after the block makes
    // sure that this did not clear the first one's instance.
    Runtime second(folder_.path(), "", "", "");
    EXPECT_EQ(second.Setup(FullConfig()), X_STATUS_UNSUCCESSFUL);
    EXPECT_THAT(log.lines(),
                ElementsAre("error: Runtime::Setup() called but global instance already exists"));
    EXPECT_THAT(events, IsEmpty()) << "the application may still draw with the graphics system";
  }
  EXPECT_EQ(Runtime::GetInstance(), &first);
  // Here the Runtime itself holds the instance, so Setup must not take over the new graphics
  // system. The first Setup had none, and the pointer has to stay null.
  EXPECT_EQ(first.Setup(FullConfig()), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(first.graphics_system(), nullptr);
  EXPECT_NE(first.file_system()->ResolvePath("game:\\"), nullptr) << "it is as it was";
}

TEST_F(RuntimeTest, ShowsTheUsersFoldersToTheGame) {
  // Each file contains the name of its folder, so its size tells where it came from: 4 bytes for
  // game and mods, 6 for update.
  for (const char* const name : {"game", "update", "mods"}) {
    std::filesystem::create_directory(folder_ / name);
    WriteText(folder_ / name / "both.txt", name);
    WriteText(folder_ / name / (std::string(name) + ".txt"), name);
  }
  // The flag is global and outlives the Runtimes, so it is reset at the end of the test.
  ASSERT_TRUE(cvar::SetFlagByName("game_mods_root", (folder_ / "mods").string()));
  // Files of the mods folder show up among the game's own, here through D:, but not under update:.
  // The last row asks for the update's file when the Runtime was given a folder that does not
  // exist, which must not make Setup fail.
  const struct {
    int line;
    const char* path;
    bool with_update;
    uint64_t size;  // 0: it is not there
  } rows[] = {
      {__LINE__, "game:\\game.txt", false, 4},
      {__LINE__, "D:\\mods.txt", false, 4},
      {__LINE__, "\\Device\\Harddisk0\\Partition1\\game.txt", false, 4},
      {__LINE__, "update:\\update.txt", true, 6},
      {__LINE__, "update:\\mods.txt", true, 0},
      {__LINE__, "update:\\update.txt", false, 0},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    // Made anew for each row, because the update folder is fixed by the constructor.
    Runtime runtime(folder_ / "game", "", folder_ / (row.with_update ? "update" : "missing"), "");
    ASSERT_EQ(runtime.Setup(RuntimeConfig{}), X_STATUS_SUCCESS);
    filesystem::VirtualFileSystem& files = *runtime.file_system();
    filesystem::Entry* const entry = files.ResolvePath(row.path);
    EXPECT_EQ(entry ? entry->size() : 0, row.size);
    // These devices have to be there in each row, with or without an update.
    for (const char* const name : {"Partition0", "Cache0", "Cache1"}) {
      EXPECT_NE(files.ResolvePath(std::string("\\Device\\Harddisk0\\") + name), nullptr) << name;
    }

    filesystem::File* file = nullptr;
    filesystem::FileAction action;
    constexpr uint32_t kWrite = 0x40000000;
    // The game's folder is read-only to the guest. The host's disk is checked as well, since an
    // error alone would not prove that no file was made.
    EXPECT_TRUE(
        XFailed(files.OpenFile(nullptr, "game:\\new.txt", filesystem::FileDisposition::kCreate,
                               kWrite, false, true, &file, &action)));
    EXPECT_FALSE(std::filesystem::exists(folder_ / "game" / "new.txt"));
  }
  cvar::ResetFlag("game_mods_root");
}

TEST_F(RuntimeTest, NeedsNoGameToComeUp) {
  const CapturedLog log(log::sys_category());
  // With no game folder, mounting is skipped with a warning and does not count as a failure.
  Runtime runtime("", "", "", "");
  ASSERT_EQ(runtime.Setup(RuntimeConfig{}), X_STATUS_SUCCESS);
  EXPECT_THAT(log.lines(), Contains("warning: Runtime::SetupVfs: No game_data_root specified, "
                                    "skipping VFS setup"));
  EXPECT_THAT(log.lines(), Contains("info: Runtime initialized without graphics system (native "
                                    "rendering mode)"));
  // The kernel state exists after Setup, so the call gets as far as finding that there is no
  // module.
  EXPECT_FALSE(runtime.PrepareModuleLaunch()) << "nothing is loaded";
  EXPECT_THAT(log.lines(),
              Contains("error: Runtime::PrepareModuleLaunch: No executable module loaded"));
}

TEST_F(RuntimeTest, AnImageThatFailedToLoadMakesRoomForTheNextTry) {
  const TempFolder game;
  // The smallest useful image: one code section of 0x1000 bytes, with the entry point at its
  // start.
  const image_builder::Image image = {
      .entry_point = 0x82010000,
      .sections = {{".text", 0x82010000, image_builder::SectionKind::kCode, {}, 0x1000}}};
  const std::vector<uint8_t> bytes = image_builder::BuildXex(image).bytes;
  WriteText(game / "default.xex", std::string(bytes.begin(), bytes.end()));
  // Four bytes are too few for a patch, so loading fails as long as patches are applied.
  WriteText(game / "default.xexp", "XEX2");
  Runtime runtime(game.path(), "", "", "");
  ASSERT_EQ(runtime.Setup(RuntimeConfig{}), X_STATUS_SUCCESS);
  cvar::SetFlagByName("xex_apply_patches", "true");
  EXPECT_EQ(runtime.LoadXexImage("game:\\default.xex"), X_STATUS_UNSUCCESSFUL);
  cvar::SetFlagByName("xex_apply_patches", "false");
  // The same image needs the same addresses again, so this succeeds only if the failed try has
  // given them back.
  EXPECT_EQ(runtime.LoadXexImage("game:\\default.xex"), X_STATUS_SUCCESS);
}

}  // namespace
}  // namespace orvane
