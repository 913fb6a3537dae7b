// A recorded window on a test desktop.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>

#include "ui/win32/testing/recorded_window.h"
#include "user/x11/testing/test_desktop.h"

namespace orvane::ui::testing {

class DesktopWindowTest : public ::testing::Test {
 protected:
  explicit DesktopWindowTest(const compat::TestDesktopOptions& options = {}) : desktop_(options) {}
  ~DesktopWindowTest() override { cvar::ResetAllFlags(); }

  void Open() {
    ASSERT_TRUE(window_->Open());
    id_ = desktop_.AwaitWindow(window_->GetTitle());
    ASSERT_TRUE(compat::Await([&] { return window_->HasFocus(); }));
  }

  ::testing::AssertionResult Hears(std::string_view event) {
    if (compat::Await([&] { return window_.Has(event); })) return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure() << ::testing::PrintToString(window_.Take());
  }

  // All that the user has done so far: a key that is pressed last marks its end.
  Events TakeAll() {
    desktop_.Press("F12");
    EXPECT_TRUE(Hears("up 7B"));
    Events events = window_.Take();
    std::erase(events, "down 7B");
    std::erase(events, "up 7B");
    return events;
  }

  compat::TestDesktop desktop_;
  RecordedWindow window_;
  compat::TestDesktop::WindowId id_ = 0;
};

}  // namespace orvane::ui::testing
