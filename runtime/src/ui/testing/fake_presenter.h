// A presenter and an immediate drawer without a device, which write down what they are asked to do.
#pragma once

#include <orvane/ui/immediate_drawer.h>
#include <orvane/ui/presenter.h>
#include <orvane/ui/surface.h>

#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace orvane::testing {

// The decisions of Presenter run unchanged; only the calls meant for a graphics backend are
// answered, from the public fields.
class FakePresenter : public ui::Presenter {
 public:
  using Presenter::ConnectResult;
  using Presenter::PresentResult;

  struct Paint {
    std::thread::id thread;
    ui::GuestOutputInfo info;
    bool has_drawers;
  };

  explicit FakePresenter(DeviceLostCallback on_device_lost = {})
      : Presenter(std::move(on_device_lost)) {
    // The base constructor does not start the pacer, so a subclass has to do it before a window is
    // attached.
    InitializeCommonSurfaceIndependent();
  }

  std::vector<Paint> TakePaints() {
    // Paints are recorded on the producer's thread as well.
    const std::lock_guard lock(mutex_);
    return std::exchange(paints_, {});
  }
  uint32_t GetSupportedSurfaceTypes() const override {
    return ui::Surface::TypeFlag(ui::Surface::kWin32HwndTypeIndex);
  }
  bool CaptureGuestOutput(ui::CapturedImage& image) override {
    image = captured;
    return !image.data.empty();
  }

  // What it answers.
  ConnectResult connect_result = ConnectResult::kConnectedContentsLost;
  // Holds for one paint and then returns to kPresented, whereas connect_result stays until it is
  // changed.
  PresentResult next_present_result = PresentResult::kPresented;
  bool is_vsync_implicit = false;
  ui::CapturedImage captured;

  // Counts failed attempts too.
  int connect_count = 0;

 private:
  ConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(ui::Surface&, uint32_t width,
                                                                uint32_t height, bool,
                                                                bool& is_implicit) override {
    ++connect_count;
    // Kept for the draw context, which needs the size at each paint.
    width_ = width;
    height_ = height;
    is_implicit = is_vsync_implicit;
    return connect_result;
  }
  void DisconnectPaintingFromSurfaceFromUIThreadImpl() override {}
  bool RefreshGuestOutputImpl(uint32_t, uint32_t, uint32_t, const Refresher& refresher,
                              bool& is_8bpc) override {
    struct Context : GuestOutputRefreshContext {
      explicit Context(bool& flag) : GuestOutputRefreshContext(flag) {}
    } context(is_8bpc);
    // A refresher that returns false makes RefreshGuestOutput() publish nothing.
    return refresher(context);
  }
  PresentResult PaintAndPresentImpl(bool execute_ui_drawers) override {
    {
      // Released before the drawers run, so that a drawer may call TakePaints() without locking
      // the mutex twice.
      const std::lock_guard lock(mutex_);
      // The acquired output is a temporary, so its reader lock ends with this statement.
      paints_.push_back(
          {std::this_thread::get_id(), AcquireGuestOutput().info, execute_ui_drawers});
    }
    ui::UIDrawContext context(*this, width_, height_);
    if (execute_ui_drawers) DrawUIDrawers(context);
    // Taken after the drawers, so a drawer can still set the result of its own paint.
    return std::exchange(next_present_result, PresentResult::kPresented);
  }

  std::mutex mutex_;
  std::vector<Paint> paints_;
  uint32_t width_ = 0;
  uint32_t height_ = 0;
};

class FakeImmediateDrawer : public ui::ImmediateDrawer {
 public:
  // What one BeginDrawBatch() received, with the draws that followed it.
  struct Batch {
    std::vector<ui::ImmediateVertex> vertices;
    std::vector<uint16_t> indices;
    std::vector<ui::ImmediateDraw> draws;
  };

  std::unique_ptr<ui::ImmediateTexture> CreateTexture(uint32_t width, uint32_t height,
                                                      ui::ImmediateTextureFilter, bool,
                                                      const uint8_t*) override {
    struct Texture : ui::ImmediateTexture {
      Texture(uint32_t x, uint32_t y) : ImmediateTexture(x, y) {}
    };
    // Keeps only the size; the pixels are ignored.
    return std::make_unique<Texture>(width, height);
  }
  void Begin(ui::UIDrawContext& context, float width, float height) override {
    ImmediateDrawer::Begin(context, width, height);
    // Leaves only the latest frame for a test to look at.
    batches.clear();
  }
  void BeginDrawBatch(const ui::ImmediateDrawBatch& batch) override {
    // Copied, so that they can be read after the caller has reused its buffers. The draws start
    // empty.
    batches.push_back({{batch.vertices.begin(), batch.vertices.end()},
                       {batch.indices.begin(), batch.indices.end()}});
  }
  // Needs a batch begun before it, as back() of an empty vector is undefined.
  void Draw(const ui::ImmediateDraw& draw) override { batches.back().draws.push_back(draw); }
  void EndDrawBatch() override {}
  using ImmediateDrawer::ScissorToRenderTarget;

  std::vector<Batch> batches;  // since the last Begin
};

}  // namespace orvane::testing
