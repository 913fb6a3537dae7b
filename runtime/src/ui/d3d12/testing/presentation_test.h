// A window with a presenter on a strict device, which does nothing before somebody waits for it.
#pragma once

#include <compat/device.h>
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include "testing/strict_device.h"
#include "ui/d3d12/testing/frame_source.h"
#include "ui/testing/paint_loop.h"
#include "ui/win32/testing/recorded_window.h"

namespace orvane::testing {

class PresentationTest : public ::testing::Test {
 protected:
  explicit PresentationTest(bool is_strict = true) : strict_({}, is_strict) {
    window_->Open();
    MakePresenter();
  }
  ~PresentationTest() override { cvar::ResetAllFlags(); }

  // It reads some variables only when it is made.
  void MakePresenter() {
    presenter_ = provider_->CreatePresenter([this](bool a, bool b) { losses_.emplace_back(a, b); });
    window_->SetPresenter(presenter_.get());
  }
  compat::Image Shown() {
    DispatchAllPaints();
    return compat::LastPresentedImage(window_.hwnd());
  }

  StrictDevices strict_;
  ui::testing::RecordedWindow window_{"Picture", 64, 48};
  const std::unique_ptr<ui::d3d12::D3D12Provider> provider_ = ui::d3d12::D3D12Provider::Create();
  FrameSource source_{*provider_};
  std::vector<std::pair<bool, bool>> losses_;
  std::unique_ptr<ui::Presenter> presenter_;
};

}  // namespace orvane::testing
