// Who paints, and when.
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <sys/resource.h>

#include <atomic>
#include <chrono>
#include <future>
#include <string>
#include <thread>

#include "ui/presenter/guest_output_mailbox.h"
#include "ui/testing/fake_presenter.h"
#include "ui/testing/paint_loop.h"
#include "ui/win32/testing/recorded_window.h"

namespace orvane::ui {
namespace {

using namespace std::chrono_literals;
using namespace orvane::testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;
using PresentResult = FakePresenter::PresentResult;
using ConnectResult = FakePresenter::ConnectResult;

// Each test starts with an open window, a connected presenter without drawers, so that the
// producer paints, and an empty record of paints.
class PresenterTest : public ::testing::Test {
 protected:
  PresenterTest() {
    window_->Open();
    window_->SetPresenter(&presenter_);
    // Attaching the window asks for a first paint. It is taken out of the record, and its success
    // makes the connection count as having been optimal.
    DispatchAllPaints();
    presenter_.TakePaints();
  }
  ~PresenterTest() override { cvar::ResetAllFlags(); }

  // On a thread of its own. The number is the frame's width.
  bool Produce(uint32_t number, bool succeeds = true) {
    // Set before it is read, because join() waits for the thread. Frames thus never overlap, and a
    // producer's paint is over when this returns.
    bool result;
    std::jthread([&] {
      // The number 0 makes an invalid frame, which is how tests send an empty one.
      result = presenter_.RefreshGuestOutput(number, 1, 16, 9, [=](auto&) { return succeeds; });
    }).join();
    return result;
  }
  // The paints up to the next rest, as "ui 3" or "producer 3", with "+" when drawers drew.
  std::vector<std::string> Paints() {
    DispatchAllPaints();
    std::vector<std::string> paints;
    for (const auto& [thread, info, has_drawers] : presenter_.TakePaints()) {
      paints.push_back(fmt::format("{} {}{}",
                                   thread == std::this_thread::get_id() ? "ui" : "producer",
                                   info.frontbuffer_width, has_drawers ? "+" : ""));
    }
    return paints;
  }
  // Paints that the drawer asks for, without new frames. A new frame comes only to end a paint that
  // waits in vain.
  void PaintAtTheMonitorsPace(int count) {
    std::promise<void> are_done;
    std::atomic<bool> has_hung = false;
    const std::jthread rescue([&, done = are_done.get_future()] {
      if (done.wait_for(30s) == std::future_status::ready) return;
      has_hung = true;
      // A new frame asks for an unpaced paint, which lets the waiting UI thread through, so the
      // test fails instead of hanging.
      presenter_.RefreshGuestOutput(1, 1, 16, 9, [](auto&) { return true; });
    });
    for (int i = 0; i < count && !has_hung; ++i) {
      presenter_.RequestUIPaintFromUIThread();
      EXPECT_TRUE(DispatchOnePaint());
    }
    // Before the end of the scope, where the rescue thread is joined; otherwise that would take
    // the full 30 seconds.
    are_done.set_value();
    EXPECT_FALSE(has_hung) << "The UI thread waits for a tick that does not come";
  }
  // Makes a new connection, which takes up changed answers of the fake and changed flags, and
  // clears an unusable state.
  void Reattach() {
    window_->SetPresenter(nullptr);
    window_->SetPresenter(&presenter_);
  }

  // Declared before the presenter and so destroyed after it, since the presenter's destructor
  // still calls its window.
  testing::RecordedWindow window_;
  // First whether the device was reset rather than removed, then whether the UI thread noticed.
  std::vector<std::pair<bool, bool>> losses_;
  FakePresenter presenter_{[this](bool a, bool b) { losses_.emplace_back(a, b); }};
  FunctionDrawer drawer_;
};

TEST(GuestOutputMailbox, NeverWritesWhatIsHeldOrNewest) {
  GuestOutputMailbox mailbox;
  // Before the first frame a reader gets a slot all the same, but one without a valid frame.
  EXPECT_FALSE(mailbox.info(mailbox.Acquire()).IsValid());
  std::vector<uint32_t> written;
  for (uint32_t frame = 1; frame <= 5; ++frame) {
    written.push_back(mailbox.writable_slot());
    mailbox.Publish({frame});
    if (frame == 1) {
      EXPECT_EQ(mailbox.Acquire(), 1u);
    }
  }
  // Slot 1 is held from frame 1 on and not written again. The newest frame alternates between the
  // other two, so frame 4 goes to 2 while 0 holds frame 3.
  EXPECT_THAT(written, ElementsAre(1, 2, 0, 2, 0));
  // The reader skips frames 2 to 4 and gets the newest.
  EXPECT_EQ(mailbox.info(mailbox.Acquire()).frontbuffer_width, 5u);
}

TEST_F(PresenterTest, DrawersTakePaintingToTheUIThread) {
  Produce(1);
  Produce(2);
  EXPECT_THAT(Paints(), ElementsAre("producer 1", "producer 2"));
  // Without drawers, a request or force, the UI thread leaves the producer's picture alone.
  presenter_.PaintFromUIThread();
  EXPECT_THAT(Paints(), IsEmpty());
  presenter_.PaintFromUIThread(/*force_paint=*/true);
  EXPECT_THAT(Paints(), ElementsAre("ui 2"));

  presenter_.AddUIDrawerFromUIThread(&drawer_, 1);
  EXPECT_THAT(Paints(), ElementsAre("ui 2+"));
  // The same drawer at the same height is no change, so nothing is requested.
  presenter_.AddUIDrawerFromUIThread(&drawer_, 1);
  EXPECT_THAT(Paints(), IsEmpty());
  Produce(3);
  Produce(4);
  // Both frames come before the window is painted, so one paint shows only the later.
  EXPECT_THAT(Paints(), ElementsAre("ui 4+"));

  // It has drawn in the paint in which it leaves, so one more takes that away.
  drawer_.draw = [&](auto&) { presenter_.RemoveUIDrawerFromUIThread(&drawer_); };
  presenter_.RequestUIPaintFromUIThread();
  // The first still has its "+", because whether there are drawers is determined before they draw.
  EXPECT_THAT(Paints(), ElementsAre("ui 4+", "ui 4"));
  Produce(5);
  // With the last drawer gone, painting has returned to the producer.
  EXPECT_THAT(Paints(), ElementsAre("producer 5"));
}

TEST_F(PresenterTest, ProducerDoesNotPaintWhereItMustNot) {
  presenter_.is_vsync_implicit = true;
  // The painter is chosen again with the new connection.
  Reattach();
  Produce(1);
  EXPECT_THAT(Paints(), ElementsAre("ui 1"));
  presenter_.is_vsync_implicit = false;
  cvar::SetFlagByName("host_present_from_non_ui_thread", "false");
  Reattach();
  Produce(2);
  EXPECT_THAT(Paints(), ElementsAre("ui 2"));
}

TEST_F(PresenterTest, FailedAndEmptyFrames) {
  EXPECT_FALSE(Produce(0));
  EXPECT_TRUE(Produce(1));
  EXPECT_FALSE(Produce(2, /*succeeds=*/false));
  presenter_.PaintFromUIThread(/*force_paint=*/true);
  EXPECT_FALSE(Produce(0));
  EXPECT_FALSE(Produce(0));
  // The first 0 has nothing to clear, the failed 2 leaves 1 in place, the next 0 clears it, and
  // the last has nothing left to clear.
  EXPECT_THAT(Paints(), ElementsAre("producer 1", "ui 1", "producer 0"));
}

TEST_F(PresenterTest, OutdatedConnectionIsMadeAgainOnTheUIThread) {
  for (const auto result :
       {PresentResult::kConnectionOutdated, PresentResult::kPresentedSuboptimal}) {
    presenter_.connect_count = 0;
    presenter_.next_present_result = result;
    Produce(1);
    Produce(2);
    // Frame 1 finds the connection outdated and frame 2 only asks for a repaint. The UI thread
    // then connects once and paints the newer frame. The suboptimal result counts as outdated only
    // because the connection has presented optimally before.
    EXPECT_THAT(Paints(), ElementsAre("producer 1", "ui 2"));
    EXPECT_EQ(presenter_.connect_count, 1);
  }
}

TEST_F(PresenterTest, OnlyAUsableSurfaceIsTriedAgain) {
  for (const auto failure :
       {ConnectResult::kFailedRetryLater, ConnectResult::kFailedSurfaceUnusable}) {
    presenter_.connect_result = failure;
    Reattach();
    Produce(1);
    EXPECT_THAT(Paints(), IsEmpty());
    presenter_.connect_result = ConnectResult::kConnected;
    presenter_.OnSurfaceResizeFromUIThread();
    // After a failure that allows another try, the resize connects and paints once. An unusable
    // surface is not even asked.
    EXPECT_EQ(Paints().size(), failure == ConnectResult::kFailedRetryLater ? 1u : 0u);
  }
}

TEST_F(PresenterTest, NothingIsPaintedOffTheMonitors) {
  const auto move_to = [&](int place) {
    SetWindowPos(window_.hwnd(), nullptr, place, place, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
  };
  presenter_.AddUIDrawerFromUIThread(&drawer_, 1);
  PaintAtTheMonitorsPace(5);
  presenter_.TakePaints();
  // Far enough to touch no monitor, while the surface stays connected.
  move_to(9000);
  Produce(1);
  EXPECT_THAT(Paints(), IsEmpty());
  std::this_thread::sleep_for(100ms);  // until the thread that counts the ticks has gone to sleep
  move_to(0);
  // The dropped frame is still the newest in the mailbox, and the return to a monitor asks for its
  // paint.
  EXPECT_THAT(Paints(), ElementsAre("ui 1+"));
  // Paced paints work again only if the sleeping tick thread has been woken.
  PaintAtTheMonitorsPace(5);
}

TEST_F(PresenterTest, KnowsWhetherTheWindowIsMinimized) {
  const auto minimize = [&] { ShowWindow(window_.hwnd(), SW_MINIMIZE); };
  const auto restore = [&] { ShowWindow(window_.hwnd(), SW_RESTORE); };
  const struct {
    int line;
    std::function<void()> step;
    bool is_minimized;
    std::vector<std::string> paints;  // with those of the frame that comes after the step
  } steps[] = {
      {__LINE__, minimize, true, {}},
      {__LINE__, [&] { presenter_.PaintFromUIThread(/*force_paint=*/true); }, true, {}},
      {__LINE__, restore, false, {"ui 2", "producer 3"}},
      {__LINE__, [&] { Resize(window_.hwnd(), 100, 0); }, true, {}},
      {__LINE__, [&] { Resize(window_.hwnd(), 100, 100); }, false, {"ui 4", "producer 5"}},
      // While it is painted
      {__LINE__,
       [&] {
         drawer_.draw = [&](auto&) { minimize(); };
         presenter_.AddUIDrawerFromUIThread(&drawer_, 1);
       },
       true,
       {"ui 5+"}},
      {__LINE__, [&] { presenter_.RemoveUIDrawerFromUIThread(&drawer_); }, true, {}},
      {__LINE__, restore, false, {"ui 7", "producer 8"}},
      {__LINE__, minimize, true, {}},
      {__LINE__, [&] { Reattach(); }, true, {}},
      {__LINE__, [&] { window_->SendCloseRequest(); }, false, {}},
  };
  // Step n is followed by frame n. The restore in step 3 therefore shows "ui 2", the newest frame
  // so far, and then frame 3 comes as "producer 3".
  for (uint32_t frame = 0; const auto& step : steps) {
    SCOPED_TRACE(step.line);
    step.step();
    std::vector<std::string> paints = Paints();
    // Checked before the frame, so that the step alone accounts for the answer.
    EXPECT_EQ(presenter_.IsWindowMinimized(), step.is_minimized);
    Produce(++frame);
    std::ranges::move(Paints(), std::back_inserter(paints));
    EXPECT_EQ(paints, step.paints);
  }
}

TEST_F(PresenterTest, LostDeviceTellsWhoseFaultAndWhere) {
  for (const auto result : {PresentResult::kDeviceRemoved, PresentResult::kDeviceReset}) {
    presenter_.next_present_result = result;
    Produce(1);
    // Set again, because the fake gives this answer for one paint only.
    presenter_.next_present_result = result;
    presenter_.PaintFromUIThread(/*force_paint=*/true);
  }
  EXPECT_THAT(losses_, ElementsAre(Pair(false, false), Pair(false, true), Pair(true, false),
                                   Pair(true, true)));
}

TEST_F(PresenterTest, DrawersChangeTheSetWhileTheyDraw) {
  std::string order;
  const auto named = [&](char name) { return FunctionDrawer([&, name](auto&) { order += name; }); };
  FunctionDrawer below = named('b'), equal = named('e'), above = named('a'), gone = named('g');
  drawer_.draw = [&](auto&) {
    order += 'D';
    presenter_.AddUIDrawerFromUIThread(&above, 9);
    presenter_.AddUIDrawerFromUIThread(&equal, 5);
    presenter_.AddUIDrawerFromUIThread(&below, 1);
    presenter_.RemoveUIDrawerFromUIThread(&gone);
    // Leaves and returns at another height within its own call, and must still be drawn once.
    if (order == "D") presenter_.RemoveUIDrawerFromUIThread(&drawer_);
    presenter_.AddUIDrawerFromUIThread(&drawer_, 7);  // not twice in one pass for that
  };
  presenter_.AddUIDrawerFromUIThread(&gone, 6);
  presenter_.AddUIDrawerFromUIThread(&drawer_, 5);
  DispatchAllPaints();
  // First pass: D draws at 5, then e at 5 with a later serial, D at 7 is skipped, and a draws at
  // 9; b at 1 lies below the place already reached. The second pass finds all in place: b, e, D,
  // a.
  EXPECT_EQ(order,
            "Dea"
            "beDa");
}

TEST_F(PresenterTest, RepaintsKeepToTheMonitorAndTheTickThreadRestsWithoutThem) {
  constexpr int kPaints = 12;
  drawer_.draw = [&](auto&) { presenter_.RequestUIPaintFromUIThread(); };
  presenter_.AddUIDrawerFromUIThread(&drawer_, 1);
  const auto start = std::chrono::steady_clock::now();
  // Each paint asks for the next. Of 12 paints, 9 wait a full tick, which makes at least 144 ms.
  for (int i = 0; i < kPaints; ++i) ASSERT_TRUE(DispatchOnePaint());
  // The first two do not wait, and the third for only part of a tick.
  EXPECT_GE(std::chrono::steady_clock::now() - start, (kPaints - 3) * 16ms);

  presenter_.RemoveUIDrawerFromUIThread(&drawer_);
  // Counts how often threads of the process gave up the processor of their own accord, as a
  // waiting thread does.
  const auto sleeps = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_nvcsw;
  };
  const long before = sleeps();
  std::this_thread::sleep_for(20 * 16ms);
  // The pause lasts 20 ticks, so a thread that woke at each would add about 20.
  EXPECT_LT(sleeps() - before, 12) << "a thread wakes at every tick";
}

TEST_F(PresenterTest, LeavesOneWindowForAnother) {
  testing::RecordedWindow other;
  other->Open();
  other->SetPresenter(&presenter_);
  DispatchAllPaints();
  presenter_.TakePaints();
  // The first window no longer has the presenter, so closing it must not disconnect the other.
  window_->SendCloseRequest();
  Produce(1);
  EXPECT_THAT(Paints(), ElementsAre("producer 1"));
}

}  // namespace
}  // namespace orvane::ui
