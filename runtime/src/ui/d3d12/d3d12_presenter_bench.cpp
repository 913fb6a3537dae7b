// What showing a frame costs beyond drawing it, and how game and overlay share the device.
#include <benchmark/benchmark.h>
#include <compat/device.h>
#include <orvane/ui/imgui_drawer.h>
#include <orvane/ui/overlays/debug_overlay_dialog.h>

#include <atomic>
#include <ctime>
#include <random>
#include <thread>

#include "ui/d3d12/guest_output_painter.h"
#include "ui/d3d12/testing/frame_source.h"
#include "ui/testing/paint_loop.h"
#include "ui/win32/testing/recorded_window.h"

namespace orvane::ui::d3d12 {
namespace {

using orvane::testing::Frame;
using orvane::testing::FrameSource;

// A window that shows a frame of 1280 x 720.
struct Stage {
  explicit Stage(PixelSize size) : window("Bench", size.width, size.height) {
    // The generator has its default seed, so the noise is the same in each run and results can be
    // compared.
    std::ranges::generate(frame.texels, std::mt19937());
    window->Open();
    orvane::testing::Resize(window.hwnd(), size.width, size.height);
    window->SetPresenter(presenter.get());
    source.Publish(*presenter, frame);
  }

  // Members are destroyed in reverse order, so the presenter and the frame source go before the
  // provider that they were made from.
  testing::RecordedWindow window;
  const std::unique_ptr<D3D12Provider> provider = D3D12Provider::Create();
  const std::unique_ptr<Presenter> presenter = provider->CreatePresenter();
  FrameSource source{*provider};
  Frame frame{1280, 720, std::vector<uint32_t>(1280 * 720)};
};

// The presenter's draw, recorded once, into a target of its own.
class BareDraw {
 public:
  // The recorded list refers to a texture that it does not keep alive, so the stage has to outlive
  // this object.
  BareDraw(Stage& stage, PixelSize size)
      : provider_(*stage.provider), painter_(provider_, submissions_), target_(provider_) {
    ID3D12Device* const device = provider_.GetDevice();
    ID3D12Resource* texture = nullptr;
    // The mailbox's other images are filled too; a refresher that fails leaves them as they are.
    for (int i = 0; i < 3; ++i) stage.source.Publish(*stage.presenter, stage.frame);
    // The refresher notes the texture's address and returns false, so the noise published above
    // stays in the texture as the picture to draw.
    stage.presenter->RefreshGuestOutput(1280, 720, 16, 9, [&](auto& context) {
      texture = static_cast<D3D12Presenter::D3D12GuestOutputRefreshContext&>(context).texture();
      return false;
    });
    submissions_.Initialize(device, provider_.GetDirectQueue());
    painter_.Initialize();
    target_.Initialize();
    target_.Create(stage.window.hwnd(), size);
    device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&allocator_));
    device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(), nullptr,
                              IID_PPV_ARGS(&list_));
    const SwapChain::BackBuffer buffer = target_.GetBackBuffer();
    list_->OMSetRenderTargets(1, &buffer.view, TRUE, nullptr);
    painter_.Paint(list_.Get(), PlanGuestOutputPaint({1280, 720, 16, 9}, size, size, {}), texture,
                   buffer);
    list_->Close();
  }
  // A closed list can be executed repeatedly, so the measured time has no recording in it.
  void Run() { util::Execute(provider_.GetDirectQueue(), list_.Get()); }

 private:
  const D3D12Provider& provider_;
  D3D12SubmissionTracker submissions_;
  GuestOutputPainter painter_;
  SwapChain target_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
};

// Of all threads, in milliseconds.
double ProcessorTimeOf(const auto& work) {
  // The clock counts processor time of the whole process: work on the device's own threads is
  // included, waiting is not. With 1000000 clocks per second, a difference of 2500 gives 2.5 ms.
  const std::clock_t start = std::clock();
  work();
  return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// In turns, so that both meet the same load.
void PaintAgainstBareDraw(benchmark::State& state) {
  const auto height = static_cast<uint32_t>(state.range(0));
  // Multiplying first keeps the whole-number division exact: 720 * 16 / 9 is 1280, and 1080 gives
  // 1920.
  const PixelSize size{height * 16 / 9, height};
  Stage stage(size);
  BareDraw bare_draw(stage, size);
  double paint_time = 0, draw_time = 0;
  for (auto _ : state) {
    // Nothing new is published inside the loop, so the paint has to be forced.
    paint_time += ProcessorTimeOf([&] { stage.presenter->PaintFromUIThread(true); });
    draw_time += ProcessorTimeOf([&] { bare_draw.Run(); });
  }
  state.counters["paint_ms"] = {paint_time, benchmark::Counter::kAvgIterations};
  state.counters["draw_ms"] = {draw_time, benchmark::Counter::kAvgIterations};
  // A ratio of the two sums, not a mean of ratios, so one odd iteration weighs little.
  state.counters["ratio"] = paint_time / draw_time;
}
BENCHMARK(PaintAgainstBareDraw)->Arg(720)->Arg(1080)->Iterations(100);

// The game's frames cost the device as much as a paint does. The argument is its number of workers.
void GameUnderDebugOverlay(benchmark::State& state) {
  // The count is set just before the stage creates its device and goes back to 0 right after, so
  // that it does not carry over into later benchmarks.
  compat::SetDeviceWorkerCount(static_cast<int>(state.range(0)));
  Stage stage({1280, 720});
  compat::SetDeviceWorkerCount(0);
  BareDraw game_draw(stage, {1280, 720});
  const std::unique_ptr<ImmediateDrawer> immediate = stage.provider->CreateImmediateDrawer();
  immediate->SetPresenter(stage.presenter.get());
  ImGuiDrawer imgui(stage.window.operator->(), 1);
  imgui.SetPresenter(stage.presenter.get());
  imgui.SetImmediateDrawer(immediate.get());

  std::atomic<uint64_t> frame_count = 0;
  const DebugOverlayDialog overlay(
      &imgui, [&] { return graphics::GuestFrameStats{.swap_count = frame_count}; });
  // The thread is declared last, so it is destroyed first: it is asked to stop and joined while
  // the overlay, the counter, the draw and the stage that it uses still exist.
  const std::jthread game([&](std::stop_token stop) {
    for (; !stop.stop_requested(); ++frame_count) {
      game_draw.Run();
      stage.source.Publish(*stage.presenter, stage.frame);
    }
  });
  for (auto _ : state) orvane::testing::DispatchOnePaint();
  // A rate is the count divided by the elapsed time, which UseRealTime makes wall time: 200 paints
  // in 2 seconds give 100.
  state.counters["game"] = {static_cast<double>(frame_count), benchmark::Counter::kIsRate};
  state.counters["overlay"] = {static_cast<double>(state.iterations()),
                               benchmark::Counter::kIsRate};
}
BENCHMARK(GameUnderDebugOverlay)->Arg(0)->Arg(2)->Iterations(200)->UseRealTime();

}  // namespace
}  // namespace orvane::ui::d3d12
