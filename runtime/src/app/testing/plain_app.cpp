// A program that is OrvaneApp and nothing more, for tests of what a title gets without asking. Its
// game only sleeps, perhaps after a prompt; in its place a thread swaps a blue picture of 4:3. With
// PLAIN_APP_CRASHES set the game crashes. All files are beside it.
#include <image_builder/xex_file.h>
#include <orvane/app/orvane_app.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/kernel/xam/xam_input.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/xthread.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "app/testing/game_prompts.h"
#include "testing/temp_folder.h"
#include "ui/d3d12/testing/frame_source.h"

namespace orvane {
namespace {

// The constructor's image description and the XEX built in OnConfigurePaths both use these
// addresses, so they must agree. The code starts 0x10000 above the base, inside the image size of
// 0x20000.
constexpr uint32_t kImageBase = 0x82000000;
constexpr uint32_t kCodeBase = 0x82010000;

// The game's entry point. The store to guest address 0x10 comes before any prompt, so a crashing
// run never asks anything.
void Doze(PPCContext& ctx, uint8_t* base) {
  if (std::getenv("PLAIN_APP_CRASHES")) StoreBigEndian<uint32_t>(base + 0x10, 0);
  testing::PromptAsTold(ctx);
  // A negative delay is relative and counts units of 100 ns, so each turn sleeps one second.
  for (;;) system::XThread::GetCurrentThread()->Delay(1, 0, -10'000'000);
}
// The entry point's address leads to Doze, so the bytes of the built code section need not be real
// instructions. The empty entry closes the table.
FuncMapping functions[] = {{kCodeBase, &Doze}, {}};

// Says so when the game hears a button.
void Poll() {
  // The state is handed over by host pointer with guest address 0, since it lies on the host's
  // stack. Poll runs on the swapping thread, not on the game's.
  input::X_INPUT_STATE state;
  if (kernel::xam::XamInputGetState(0, 0, {&state, 0}) != X_ERROR_SUCCESS) return;
  if (state.gamepad.buttons == 0) return;
  std::printf("heard %04X\n", uint16_t{state.gamepad.buttons});
  std::fflush(stdout);
}

// Needs a D3D12 provider and a presenter. Each picture stays for ten polls of 10 ms, about 100 ms,
// and a stop request is noticed only after them.
void Swap(std::stop_token stop, graphics::GraphicsSystem* graphics) {
  testing::FrameSource source(static_cast<ui::d3d12::D3D12Provider&>(*graphics->provider()));
  while (!stop.stop_requested()) {
    // 4 by 3 texels make the 12 elements of the vector, all of one colour.
    source.Publish(*graphics->presenter(), {4, 3, std::vector(12, testing::TexelOf(0x000080))});
    graphics->RecordGuestSwap();
    for (int i = 0; i < 10; ++i) {
      Poll();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }
}

class PlainApp final : public OrvaneApp {
 public:
  explicit PlainApp(ui::WindowedAppContext& context)
      : OrvaneApp(context, "plain",
                  {.code_base = kCodeBase,
                   .code_size = 0x1000,
                   .image_base = kImageBase,
                   .image_size = 0x20000,
                   .func_mappings = functions},
                  "") {}

  void OnConfigurePaths(PathConfig& paths) override {
    using namespace image_builder;
    const std::filesystem::path folder = filesystem::GetExecutableFolder();
    paths = {.game_data_root = folder,
             .user_data_root = folder / "user",
             .cache_root = folder / "cache",
             .config_path = folder / "plain.toml"};
    // The file is written at each start, so that the game data folder holds a default.xex that
    // matches the constants above.
    const Bytes game = BuildXex({.base = kImageBase,
                                 .entry_point = kCodeBase,
                                 .sections = {{".text", kCodeBase, SectionKind::kCode, Bytes(16)}}})
                           .bytes;
    testing::WriteText(folder / "default.xex", std::string(game.begin(), game.end()));
  }
  // The thread uses the graphics system from its first step, so it starts only after setup.
  void OnPostSetup() override { swapper_ = std::jthread(Swap, graphics_system()); }
  // Assigning an empty jthread requests a stop and joins, so Swap no longer touches the graphics
  // system once this returns.
  void OnShutdown() override { swapper_ = {}; }

 private:
  std::jthread swapper_;
};

}  // namespace

ui::AppCreator ui::GetTitleAppCreator() {
  return [](WindowedAppContext& context) -> std::unique_ptr<WindowedApp> {
    return std::make_unique<PlainApp>(context);
  };
}

}  // namespace orvane
