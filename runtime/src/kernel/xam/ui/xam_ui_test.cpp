// Prompts from the game's threads, answered by key and mouse messages to the window.
#include <orvane/core/cvar.h>
#include <orvane/input/input_system.h>
#include <orvane/input/mnk/mnk_input_driver.h>
#include <orvane/input/xinput/xinput_input_driver.h>
#include <orvane/kernel/kernel_setup.h>
#include <orvane/system/runtime.h>
#include <spdlog/sinks/basic_file_sink.h>

#include <future>
#include <random>
#include <set>
#include <thread>

#include "kernel/xam/records/achievement_toast.h"
#include "kernel/xam/testing/xam_test.h"
#include "kernel/xam/ui/on_screen_keys.h"
#include "kernel/xam/ui/xam_dialogs.h"
#include "testing/virtual_pad.h"
#include "ui/testing/dialog_test.h"

namespace orvane::testing {
namespace {

using namespace std::chrono_literals;
using kernel::xam::active_dialog_count;

// A listener that has taken what the system says at the start.
uint64_t Listen() {
  const uint64_t listener = Call(__imp__XamNotifyCreateListener, 1, 0);
  // What was announced during the setup is thrown away, so that the tests can compare the whole
  // list of notifications.
  TakeNotifications(listener);
  return listener;
}

// The pads are XInput's, as the dialogs' own are.
std::unique_ptr<system::IInputSystem> MakeInputSystem(bool) {
  std::vector<std::unique_ptr<input::InputDriver>> drivers;
  drivers.push_back(std::make_unique<input::xinput::XinputInputDriver>());
  drivers.push_back(std::make_unique<input::mnk::MnkInputDriver>());
  for (const auto& driver : drivers) EXPECT_EQ(driver->Setup(), X_STATUS_SUCCESS);
  return std::make_unique<input::InputSystem>(std::move(drivers));
}

// The test's own thread is the UI thread, while prompts that wait for their answer are called from
// other threads. A test therefore has to pump and draw until the dialog is there, answer it, and
// only then ask the future for its result. Asking earlier would block the thread that the dialog
// needs.
class XamDialogs : public DialogTest {
 protected:
  XamDialogs() {
    EXPECT_EQ(runtime_.Setup({.input_factory = MakeInputSystem,
                              .kernel_setup = DefaultKernelSetup,
                              .tool_mode = true}),
              0u);
    runtime_.set_app_context(&window_->app_context());
    runtime_.set_imgui_drawer(&drawer_);
    runtime_.kernel_state()->StartDispatchWorker();
    // Comes last, so that nothing from the setup is left in the listener's queue.
    listener_ = Listen();
  }
  // Runs before the members are destroyed, so the dialogs go while the runtime, the drawer and the
  // window still exist.
  ~XamDialogs() override { Quit(); }

  void Quit() {
    // Pending functions go first, since they may still add a dialog, which the next line then
    // takes away. After the final run a new prompt is turned down at once. One test calls Quit
    // itself, so it has to bear being called twice.
    window_->app_context().ExecutePendingFunctionsFromUIThread(/*is_final=*/true);
    drawer_.DeleteDialogs();
  }
  void AwaitDialogs(int count) {
    // There is no time limit: a count that is never reached hangs the test. Dialogs are made by
    // functions posted to this thread, so the count would not move without the pumping.
    while (active_dialog_count != count) {
      window_->app_context().ExecutePendingFunctionsFromUIThread(/*is_final=*/false);
      std::this_thread::sleep_for(1ms);
    }
    // The count changes before anything is drawn; a box takes answers only once its popup has
    // shown.
    Settle();
  }
  // Known at once, while `active_dialog_count` waits for the game's thread.
  bool IsAnyDialogLeft() { return drawer_.GetIO().ConfigFlags & ImGuiConfigFlags_NavEnableGamepad; }
  // In the bottom row of the dialog that shows, whose first buttons have that label.
  void ClickButton(int index, const char* label) {
    const ImGuiWindow* const popup = ImGui::GetTopMostPopupModal();
    ASSERT_NE(popup, nullptr);
    const ImGuiStyle& style = ImGui::GetStyle();
    // The distance from one button to the next: the text, its padding on both sides and the gap.
    // Only the buttons before the wanted one need this label, so index 1 with "OK" hits the button
    // right after OK.
    const float pitch =
        ImGui::CalcTextSize(label).x + 2 * style.FramePadding.x + style.ItemSpacing.x;
    // Lands 3 pixels inside the button's left edge, and in height just above the end of the
    // popup's contents.
    Click({popup->DC.CursorStartPos.x + float(index) * pitch + 3,
           popup->DC.CursorMaxPos.y - 2 * style.ItemSpacing.y - 2});
  }

  // Of ten in each row, counted from the upper left
  void ClickKey(int row, int column) {
    const ImGuiWindow* const popup = ImGui::GetTopMostPopupModal();
    ASSERT_NE(popup, nullptr);
    const ImVec2 start = popup->DC.CursorStartPos;
    const float pitch = kernel::xam::OnScreenKeys::Width() / 10;
    // Half a column more hits the middle of a key. The 1.4 passes over one line above the keys and
    // then goes 0.4 of a line into the row, so row 0 is the first row of keys.
    Click({start.x + (float(column) + 0.5f) * pitch,
           start.y + (float(row) + 1.4f) * ImGui::GetFrameHeightWithSpacing()});
  }

  static auto AskForText(uint64_t default_text, const GuestBlock& buffer, uint32_t capacity,
                         uint64_t description = 0) {
    // Without an overlapped block the call blocks until the answer, hence the thread. The buffer
    // is held by reference and the texts only by address, so the caller has to keep them all until
    // the future is done.
    return std::async(std::launch::async, [=, &buffer] {
      return Call(__imp__XamShowKeyboardUI, 0, 0, default_text, 0, description, buffer, capacity,
                  0);
    });
  }

  // Of three buttons with the same label. Gives the result and the chosen one.
  static auto ShowBox(const char16_t* label, std::u16string message = u"") {
    return std::async(std::launch::async, [label, message] {
      // These blocks live on the calling thread until the prompt is over. Button 2 is the active
      // one, and 99 is no button at all, so a 99 that comes back means that nothing was written.
      const GuestBlock text(label), labels{text, text, text}, body(message), chosen{99};
      const uint64_t result =
          Call(__imp__XamShowMessageBoxUI, 0, 0, body, 3, labels, 2, 0, chosen, 0);
      return std::vector<uint64_t>{result, chosen.Word()};
    });
  }

  // Declared before the runtime, which works inside this folder, and so destroyed after it.
  const TempFolder folder_;
  Runtime runtime_{folder_.path(), folder_ / "user", {}, {}};
  uint64_t listener_;
};

TEST_F(XamDialogs, ThePointerIsFreeWhileTheGameWaitsAndPollsNothing) {
  // The window learns of a changed request through a function posted to the UI thread, so that has
  // to run before the question.
  const auto is_pointer_held = [&] {
    window_->app_context().ExecutePendingFunctionsFromUIThread(/*is_final=*/false);
    return window_->IsMouseCaptureRequested();
  };
  cvars::mnk_mode() = true;
  auto& input = static_cast<input::InputSystem&>(*runtime_.input_system());
  input.AttachWindow(window_.operator->());
  // A single poll makes the input system ask for the pointer. The game never polls again, so the
  // box has to free the pointer by itself.
  input.GetState(0, nullptr);
  ASSERT_TRUE(is_pointer_held());
  auto box = ShowBox(u"Yes");
  AwaitDialogs(1);
  EXPECT_FALSE(is_pointer_held());
  Press(kEnter);
  EXPECT_THAT(box.get(), ElementsAre(0, 2));
}

TEST_F(XamDialogs, TheGameHearsGoUpWhatItHasHeardGoDown) {
  constexpr int kSouth = SDL_GAMEPAD_BUTTON_SOUTH;
  constexpr uint64_t kNone = 4306;
  VirtualPad pad;
  const GuestBlock keystroke;
  const auto get_keystroke = [&] { return Call(__imp__XamInputGetKeystroke, 0, 0, keystroke); };
  // The game hears this press before there is a box, so it is owed the release as well.
  pad.Press(kSouth);
  ASSERT_EQ(get_keystroke(), 0u);
  EXPECT_THAT(keystroke.Words(2), ElementsAre(0x58000000, 0x00010000));
  auto box = ShowBox(u"Yes");
  AwaitDialogs(1);
  // First the game's press is let go, then a new press and its release answer the box.
  for (const bool is_down : {false, true, false}) {
    pad.Press(kSouth, is_down);
    Settle();
  }
  EXPECT_THAT(box.get(), ElementsAre(0, 2));
  // Exactly one keystroke is left, the release of the first press: the second word goes from
  // 0x00010000 to 0x00020000. The press that answered the box must not show up at all.
  ASSERT_EQ(get_keystroke(), 0u);
  EXPECT_THAT(keystroke.Words(2), ElementsAre(0x58000000, 0x00020000));
  EXPECT_EQ(get_keystroke(), kNone);
}

TEST_F(XamDialogs, MotorsRestUntilTheGameHasAllItsAnswers) {
  uint32_t motors = 0;
  // Packs both speeds into one word, the left motor in the upper half, so that one comparison
  // covers both.
  const VirtualPad pad([&](uint16_t left, uint16_t right) { motors = left << 16 | right; });
  const auto run_motors = [](uint32_t speeds) {
    EXPECT_EQ(Call(__imp__XamInputSetState, 0, 0, GuestBlock{speeds}), 0u);
  };
  run_motors(0x1234FFFF);
  EXPECT_EQ(motors, 0x1234FFFFu);
  auto first = ShowBox(u"Yes"), second = ShowBox(u"Yes");
  AwaitDialogs(2);
  EXPECT_EQ(motors, 0u);
  Press(kEnter);
  AwaitDialogs(1);
  // The call succeeds while a box is still open, but the speeds are only remembered.
  run_motors(0x00010002);
  EXPECT_EQ(motors, 0u);
  Press(kEnter);
  for (auto* const box : {&first, &second}) EXPECT_THAT(box->get(), ElementsAre(0, 2));
  // The motors start again through a function posted to this thread. They take the last speeds
  // asked for, 0x00010002, and not those from before the boxes.
  window_->app_context().ExecutePendingFunctionsFromUIThread(/*is_final=*/false);
  EXPECT_EQ(motors, 0x00010002u);

  auto unanswered = ShowBox(u"Yes");
  AwaitDialogs(1);
  drawer_.DeleteDialogs();
  unanswered.get();
  // The prompt is over by now, so the game's last speeds could be running again; quitting has to
  // stop them.
  window_->app_context().QuitFromUIThread();
  EXPECT_EQ(motors, 0u);
}

TEST_F(XamDialogs, AchievementsThatComeTogetherAreShownOneAfterTheOther) {
  const auto toasts_in_a_frame = [&] {
    Frame();
    // BeginCount tells how often the window was begun in this frame, so two toasts drawn together
    // would give 2.
    return WindowWith("achievement_toast").BeginCount;
  };
  const auto start = std::chrono::steady_clock::now();
  for (const char* name : {"first", "second"}) {
    kernel::xam::ShowAchievementToast(&runtime_, {name, 5});
  }
  window_->app_context().ExecutePendingFunctionsFromUIThread(/*is_final=*/false);
  EXPECT_EQ(toasts_in_a_frame(), 1);
  // The wait is measured from before the toasts were asked for, so time spent on the first frame
  // does not lengthen it.
  std::this_thread::sleep_until(start + 5100ms);
  EXPECT_EQ(toasts_in_a_frame(), 1);
}

TEST_F(XamDialogs, EachThreadGetsItsOwnAnswer) {
  auto first = ShowBox(u"Yes");
  // Waiting here settles which box is the older one. The oldest is shown first, so the first click
  // below belongs to it.
  AwaitDialogs(1);
  auto second = ShowBox(u"");
  AwaitDialogs(2);
  EXPECT_EQ(Call(__imp__XamIsUIActive), 1u);
  ClickButton(1, "Yes");
  EXPECT_THAT(first.get(), ElementsAre(0, 1));
  AwaitDialogs(1);
  ClickButton(0, "");
  EXPECT_THAT(second.get(), ElementsAre(0, 0));
  EXPECT_EQ(Call(__imp__XamIsUIActive), 0u);
  // Each prompt announces its own opening and closing, also when the two overlap.
  EXPECT_EQ(TakeNotifications(listener_), "9=1 9=1 9=0 9=0");
}

TEST_F(XamDialogs, TheKeyboardGivesWhatWasTyped) {
  const struct {
    int line;
    const char16_t* default_text;
    // In UTF-16 units, with the closing zero counted: 13 leaves room for the 12 units of "Jürgen
    // Müßig", and 1 leaves room for nothing.
    uint32_t capacity;
    // Null leaves the default text as it is, which shows how the dialog itself cuts it: "abcdefgh"
    // with a capacity of 5 gives "abcd".
    const char16_t* typed;  // over all of it
    const char16_t* answer;
  } kCases[] = {
      {__LINE__, u"éééé", 16, u"xÿ", u"xÿ"},
      {__LINE__, u"éééé", 16, u"xy", u"xy"},
      {__LINE__, u"abcdefgh", 5, nullptr, u"abcd"},
      {__LINE__, u"éééééé", 5, nullptr, u"éééé"},
      {__LINE__, u"a\xD800", 8, nullptr, u"a\uFFFD"},
      {__LINE__, u"", 13, u"Jürgen Müßigmann", u"Jürgen Müßig"},
      {__LINE__, u"", 4, u"世界中国", u"世界中"},
      {__LINE__, u"", 1, u"x", u""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    const GuestBlock text(c.default_text), buffer(std::u16string(20, u'#'));
    auto result = AskForText(text, buffer, c.capacity);
    AwaitDialogs(1);
    if (c.typed) {
      SelectAll();
      Type(c.typed);
    }
    Press(kEnter);
    EXPECT_EQ(result.get(), 0u);
    EXPECT_EQ(buffer.WideText(), c.answer);
    if (c.typed) {
      // Compares the whole capacity, so a "#" or a piece of the longer default text left behind
      // the answer is noticed.
      EXPECT_EQ(buffer.Bytes(2 * c.capacity), GuestBlock(c.answer).Bytes(2 * c.capacity));
    }
    // Of the 20 signs put there at first, those beyond the capacity must be untouched: a capacity
    // of 16 leaves 4.
    EXPECT_EQ(buffer.At(2 * c.capacity).WideText().size(), 20 - c.capacity);
    EXPECT_EQ(TakeNotifications(listener_), "9=1 9=0");
  }
}

TEST_F(XamDialogs, ATextThatIsFullTakesNothingMoreAnywhere) {
  // A capacity of 6 allows 5 units, and the text has just that many, though it takes 9 bytes in
  // UTF-8. Typing at its start must neither push out the last letter nor be measured in bytes.
  const GuestBlock text(u"éé éé"), buffer;
  auto result = AskForText(text, buffer, 6);
  AwaitDialogs(1);
  Press(kHome);
  Type(u"x");
  Press(kEnter);
  EXPECT_EQ(result.get(), 0u);
  EXPECT_EQ(buffer.WideText(), u"éé éé");
}

TEST_F(XamDialogs, AMouseTypesWithTheKeysThatShow) {
  // Written as column, then row, while ClickKey takes the row first.
  constexpr POINT kShift{0, 4}, kAccents{2, 4}, kSpace{5, 4}, kDelete{9, 4};
  const struct {
    int line;
    const char16_t* default_text;
    std::vector<POINT> keys;
    const char16_t* answer;
  } kCases[] = {
      {__LINE__, u"Équipe", {kSpace, {0, 0}, {9, 3}}, u"Équipe 1-"},
      {__LINE__, u"né", {kDelete, kDelete, kDelete, kShift, {0, 1}, {0, 1}}, u"Qq"},
      {__LINE__, u"M", {kAccents, {3, 3}, {8, 2}}, u"Mül"},
      {__LINE__, u"", {kShift, kAccents, {3, 3}, kShift, kShift, {0, 2}}, u"Üa"},
      {__LINE__, u"12345678", {{8, 0}, {9, 0}, kDelete, {0, 0}}, u"123456781"},
  };
  // In the last case the 9 makes the text full at 9 units, the 0 is refused, the deletion takes
  // the 9 away and the 1 fits again. In the second, Shift holds for one letter only, Q and then q,
  // and a deletion in an empty text does nothing.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    const GuestBlock text(c.default_text), buffer;
    auto result = AskForText(text, buffer, 10);
    AwaitDialogs(1);
    for (const POINT& key : c.keys) ClickKey(key.y, key.x);
    ClickButton(0, "OK");
    EXPECT_EQ(result.get(), 0u);
    EXPECT_EQ(buffer.WideText(), c.answer);
  }
}

TEST_F(XamDialogs, APadWalksOverTheKeysAndBackToTheText) {
  constexpr int kUpwards = SDL_GAMEPAD_BUTTON_DPAD_UP, kDownwards = SDL_GAMEPAD_BUTTON_DPAD_DOWN;
  constexpr int kRightwards = SDL_GAMEPAD_BUTTON_DPAD_RIGHT, kSouth = SDL_GAMEPAD_BUTTON_SOUTH;
  VirtualPad pad;
  const GuestBlock text(u"a"), buffer;
  auto result = AskForText(text, buffer, 10);
  AwaitDialogs(1);
  // Two steps down and two to the right lead from the text to E, one step up to 3, and one more
  // back to the text. South types on a key, but accepts the answer when the text has the focus.
  for (const int button :
       {kDownwards, kDownwards, kRightwards, kRightwards, kSouth, kUpwards, kSouth, kUpwards}) {
    pad.Press(button);
    for (int i = 0; i < 3; ++i) Frame();
    // However long the button stays down within a frame, it has to count as one step.
    std::this_thread::sleep_for(250ms);  // as long as a slow frame takes
    pad.Release(button);
    Settle();
  }
  EXPECT_EQ(active_dialog_count, 1);
  pad.Press(kSouth);
  Settle();
  pad.Release(kSouth);
  Settle();
  EXPECT_EQ(result.get(), 0u);
  EXPECT_EQ(buffer.WideText(), u"ae3");
}

TEST_F(XamDialogs, TheKeyboardTypesTheTextAlsoWhenAKeyOnTheScreenHasTheFocus) {
  const GuestBlock text(u"a"), buffer;
  auto result = AskForText(text, buffer, 10);
  AwaitDialogs(1);
  // Moves the focus from the text to a key on the screen; the visible highlight proves it.
  Press(VK_DOWN);
  EXPECT_FALSE(ImGui::GetCurrentContext()->NavDisableHighlight);
  // Space must type a blank here and not press the key that has the focus. The last key takes the
  // D away again, which leaves "aB C".
  for (const WPARAM key :
       {WPARAM{'B'}, WPARAM{VK_SPACE}, WPARAM{'C'}, WPARAM{'D'}, WPARAM{VK_BACK}}) {
    Send(WM_KEYDOWN, key);
    Send(WM_CHAR, key);
    Send(WM_KEYUP, key);
    Settle();
  }
  Press(kEnter);
  EXPECT_EQ(result.get(), 0u);
  EXPECT_EQ(buffer.WideText(), u"aB C");
}

TEST_F(XamDialogs, TheSpaceThatPressesOkIsNoPartOfTheText) {
  const GuestBlock text(u"a"), buffer;
  auto result = AskForText(text, buffer, 10);
  AwaitDialogs(1);
  // Goes from the text to OK. Space presses that button, but its WM_CHAR comes along and must not
  // reach the text.
  Press(VK_TAB);
  Send(WM_KEYDOWN, VK_SPACE);
  Send(WM_CHAR, VK_SPACE);
  Send(WM_KEYUP, VK_SPACE);
  Settle();
  EXPECT_EQ(result.get(), 0u);
  EXPECT_EQ(buffer.WideText(), u"a");
}

TEST_F(XamDialogs, EachKeyOnTheScreenShowsItsSign) {
  // ImGui's log collects the text of what is drawn, so the labels of the keys can be read back
  // from the clipboard.
  const FunctionDialog log(&drawer_, [] { ImGui::LogToClipboard(); });
  const GuestBlock buffer;
  auto result = AskForText(0, buffer, 10);
  AwaitDialogs(1);
  ClickKey(4, 0);  // Shift
  const std::string shown = ImGui::GetClipboardText();
  // ImGui hides a label from "##" on, so "#" is a sign that could easily get lost.
  for (const char sign : std::string_view("!@#$%&*()?")) {
    EXPECT_THAT(shown, HasSubstr(std::string(1, sign)));
  }
  Press(kEnter);
  EXPECT_EQ(result.get(), 0u);
}

TEST_F(XamDialogs, KeysAndPadsAnswerABoxWhoseActiveButtonIsMarked) {
  constexpr int kSouth = SDL_GAMEPAD_BUTTON_SOUTH, kEast = SDL_GAMEPAD_BUTTON_EAST;
  constexpr int kPadLeft = SDL_GAMEPAD_BUTTON_DPAD_LEFT;
  const struct {
    int line;
    std::vector<WPARAM> keys;
    std::vector<int> buttons;
    uint64_t result, chosen;
  } kCases[] = {
      {__LINE__, {kEnter}, {}, 0, 2},        {__LINE__, {VK_SPACE}, {}, 0, 2},
      {__LINE__, {kLeft, kEnter}, {}, 0, 1}, {__LINE__, {VK_TAB, VK_SPACE}, {}, 0, 0},
      {__LINE__, {}, {kSouth}, 0, 2},        {__LINE__, {}, {kPadLeft, kPadLeft, kSouth}, 0, 0},
      {__LINE__, {kEscape}, {}, 1223, 2},    {__LINE__, {}, {kPadLeft, kEast}, 1223, 2},
  };
  // One pad holds a button from before the box, the other answers; so every pad has to be heard,
  // not just the first.
  VirtualPad pad, other;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    // Whatever is held for the game does not count as an answer.
    pad.Press(kSouth);
    auto box = ShowBox(u"Yes");
    AwaitDialogs(1);
    EXPECT_FALSE(ImGui::GetCurrentContext()->NavDisableHighlight);
    // Repeats of a key that the box never saw go down must not press the active button.
    for (int repetition = 0; repetition < 3; ++repetition) SendRepeated(kEnter);
    pad.Release(kSouth);
    Settle();
    // Steps count from the active button 2: two to the left end at 0, and Tab goes on from the
    // last to the first. A cancelled box reports 2 even after a step to the left.
    for (const WPARAM key : c.keys) Press(key);
    for (const int button : c.buttons) {
      other.Press(button);
      Settle();
      EXPECT_TRUE(IsAnyDialogLeft()) << "the game would hear the rest of the press";
      other.Release(button);
      Settle();
    }
    EXPECT_THAT(box.get(), ElementsAre(c.result, c.chosen));
  }
}

TEST_F(XamDialogs, AButtonThatStaysDownAnswersOneBoxOnly) {
  VirtualPad pad;
  auto first = ShowBox(u"Yes");
  AwaitDialogs(1);
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Settle();
  std::this_thread::sleep_for(3100ms);  // longer than the box waits for the release
  Settle();
  // The box has given up waiting and is gone, though the button is still down.
  EXPECT_THAT(first.get(), ElementsAre(0, 2));
  auto second = ShowBox(u"Yes");
  AwaitDialogs(1);
  // Long enough for a held button to be taken for a repeated press, which would answer the second
  // box.
  for (int repetition = 0; repetition < 2; ++repetition) {
    std::this_thread::sleep_for(450ms);
    Settle();
  }
  pad.Release(SDL_GAMEPAD_BUTTON_SOUTH);
  Settle();
  // Only a box that is still open can give 1223; had the held button answered it, the result would
  // be 0.
  Press(kEscape);
  EXPECT_THAT(second.get(), ElementsAre(1223, 2));
}

// Pads are heard there too, and may play another game.
TEST_F(XamDialogs, NoPressAnswersABoxInAMinimizedWindow) {
  VirtualPad pad;
  bool is_answered = false;
  (new kernel::xam::MessageBoxDialog(&drawer_, {.buttons = {"Yes"}}))->set_close_callback([&] {
    is_answered = true;
  });
  // The box has to be on the screen already, so that only the minimized window can keep the press
  // from it.
  Settle();
  const auto tap = [&] {
    pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
    pad.Release(SDL_GAMEPAD_BUTTON_SOUTH);
  };
  ShowWindow(window_.hwnd(), SW_MINIMIZE);
  tap();
  ShowWindow(window_.hwnd(), SW_RESTORE);
  // A press made while the window was minimized must not be made up for later. The same tap then
  // works, which shows that the pad itself was fine.
  Settle();
  EXPECT_FALSE(is_answered);
  tap();
  Settle();
  EXPECT_TRUE(is_answered);
}

// Whoever is in a hurry presses more than once, and a frame may be slow.
TEST_F(XamDialogs, NoPressAnswersABoxThatDidNotShowYet) {
  VirtualPad pad;
  const std::function<void()> presses[] = {[&] {
                                             pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
                                             pad.Release(SDL_GAMEPAD_BUTTON_SOUTH);
                                           },
                                           [&] {
                                             Send(WM_KEYDOWN, kEnter);
                                             Send(WM_KEYUP, kEnter);
                                           }};
  for (const auto& press : presses) {
    SCOPED_TRACE(&press - presses);
    int answers = 0;
    // Boxes own themselves, so nobody deletes them here. The second waits behind the first and is
    // the one that must not be hit.
    for (int i = 0; i < 2; ++i) {
      (new kernel::xam::MessageBoxDialog(&drawer_, {.buttons = {"Yes"}}))->set_close_callback([&] {
        ++answers;
      });
    }
    Settle();
    // No frame is drawn between the presses. The first may answer the visible box; the other four
    // must not pass on to the next one.
    for (int i = 0; i < 5; ++i) press();
    Settle();
    EXPECT_EQ(answers, 1);
    // Takes the second box away before the next round; its callback, which refers to this round's
    // counter, is not called.
    drawer_.DeleteDialogs();
  }
}

// Else the game would hear the rest of a press. Pads press, let go and are lost at any moment.
TEST_F(XamDialogs, ABoxGoesOnceNoPadHoldsAnAnswerToIt) {
  constexpr int kButtons[] = {SDL_GAMEPAD_BUTTON_SOUTH, SDL_GAMEPAD_BUTTON_EAST,
                              SDL_GAMEPAD_BUTTON_DPAD_LEFT};
  struct Player {
    std::optional<VirtualPad> pad;
    std::set<int> held;
  } players[3];
  // The test's own record of what the box has to wait for. A step to the left is held too, but it
  // answers nothing and so is never entered.
  std::set<std::pair<Player*, int>> held_answers;  // pressed since the box is there
  bool is_answered = false, is_gone = false;
  const auto press_or_release = [&](Player& player, int button) {
    if (!player.pad) return;
    // Toggles: a button that was not held is pressed, one that was held is released.
    const bool is_down = player.held.insert(button).second;
    player.pad->Press(button, is_down);
    if (!is_down) {
      player.held.erase(button);
      held_answers.erase({&player, button});
    } else if (button != SDL_GAMEPAD_BUTTON_DPAD_LEFT) {
      held_answers.emplace(&player, button);
      is_answered = true;
    }
  };
  const auto lose_pad = [&](Player& player) {
    // Destroying the pad unplugs it, and all that it held counts as let go.
    player.pad.reset();
    player.held.clear();
    std::erase_if(held_answers, [&](const auto& answer) { return answer.first == &player; });
  };

  // A fixed seed, so that a round that fails can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < Rounds(300, 30'000); ++round) {
    SCOPED_TRACE(round);
    for (Player& player : players) {
      if (!player.pad) player.pad.emplace();
    }
    auto* const box = new kernel::xam::MessageBoxDialog(&drawer_, {.buttons = {"Yes", "No"}});
    box->set_close_callback([&] { is_gone = true; });
    for (int i = 0; i < 2; ++i) Frame();  // it shows in the second
    held_answers.clear();
    is_answered = is_gone = false;
    // Ends with a chance of 1 in 16 before each frame, so many rounds stop halfway and are brought
    // to an end below.
    while (!is_gone && random() % 16 != 0) {
      for (int i = random() % 4; i > 0; --i) {
        Player& player = players[random() % std::size(players)];
        // Only the last player can lose the pad, so the first can always give the answer below.
        random() % 50 ? press_or_release(player, kButtons[random() % 3]) : lose_pad(players[2]);
      }
      Frame();
      // Holds in one direction only: a box that is gone must have been answered with nothing held
      // any more, while one that stays a little longer is no error here.
      ASSERT_TRUE(!is_gone || (is_answered && held_answers.empty()));
    }
    if (is_gone) continue;
    // This is sure to be a press: each round ends with no South or East held, and an unanswered
    // one has seen neither.
    if (!is_answered) press_or_release(players[0], SDL_GAMEPAD_BUTTON_SOUTH);
    while (!held_answers.empty()) {
      // Copied out of the set, because the release erases the entry.
      const auto [player, button] = *held_answers.begin();
      press_or_release(*player, button);
    }
    Settle();
    ASSERT_TRUE(is_gone);
  }
}

// While something else is drawn over the game, the keys for it are heard as well.
TEST_F(XamDialogs, AKeyThatIsHeldForTheGameTypesAndAnswersNothing) {
  const FunctionDialog menu(&drawer_);
  const GuestBlock text(u"old"), buffer;
  // Both keys go down before there is a prompt, so they belong to the game.
  Send(WM_KEYDOWN, 'W');
  Send(WM_KEYDOWN, kEnter);
  Settle();
  auto result = AskForText(text, buffer, 8);
  AwaitDialogs(1);
  for (int repetition = 0; repetition < 3; ++repetition) {
    std::this_thread::sleep_for(300ms);  // in which ImGui repeats what it believes to be held
    SendRepeated('W');
    SendRepeated(kEnter);
  }
  EXPECT_EQ(active_dialog_count, 1);
  // Only after the release does Enter count as a new press. The capacity of 8 had room for more
  // letters, so "old" shows that no W was typed, not that one was refused.
  Send(WM_KEYUP, kEnter);
  Press(kEnter);
  EXPECT_EQ(result.get(), 0u);
  EXPECT_EQ(buffer.WideText(), u"old");
}

TEST_F(XamDialogs, CancelIsAnExtendedError) {
  const GuestBlock buffer(u"old");
  const Overlapped block;
  // With an overlapped block the call returns at once with 997, so it needs no thread of its own.
  EXPECT_EQ(Call(__imp__XamShowKeyboardUI, 0, 0, 0, 0, 0, buffer, 8, block), 997u);
  AwaitDialogs(1);
  ClickButton(1, "OK");
  // The result is 0 and only the extended error says 1223.
  EXPECT_THAT(block.Await(), ElementsAre(0, 1223, 0));
  EXPECT_EQ(buffer.WideText(), u"old");
}

TEST_F(XamDialogs, AllOfALongMessageIsSeen) {
  std::u16string message;
  while (message.size() < 500) message += u"Your game could not be saved. ";
  auto box = ShowBox(u"Yes", message);
  AwaitDialogs(1);
  const ImGuiWindow* const popup = ImGui::GetTopMostPopupModal();
  ASSERT_NE(popup, nullptr);
  // Nothing to scroll in either direction means that the whole text fits into the popup.
  EXPECT_EQ(popup->ScrollMax.x, 0);
  EXPECT_EQ(popup->ScrollMax.y, 0);
  ClickButton(0, "Yes");
  EXPECT_THAT(box.get(), ElementsAre(0, 0));
}

TEST_F(XamDialogs, ADescriptionThatIsTooLongForATitleIsSeenBelowIt) {
  const GuestBlock buffer;
  std::vector<float> heights;
  // Ten letters fit into the title; 500 go below it. They have no blanks, so the lines must break
  // inside the word.
  for (const size_t length : {10, 500}) {
    const GuestBlock description(std::u16string(length, u'x'));
    auto result = AskForText(0, buffer, 10, description);
    AwaitDialogs(1);
    const ImGuiWindow* const popup = ImGui::GetTopMostPopupModal();
    ASSERT_NE(popup, nullptr);
    EXPECT_EQ(popup->ScrollMax.y, 0);
    heights.push_back(popup->Size.y);
    Press(kEnter);
    EXPECT_EQ(result.get(), 0u);
  }
  EXPECT_GT(heights[1], heights[0] + 10 * ImGui::GetFontSize());
}

TEST_F(XamDialogs, OnlyTheUserAnswers) {
  auto box = ShowBox(u"Yes");
  AwaitDialogs(1);
  {
    // Lives only for this block: it takes the focus from the box and goes again, which must not
    // count as closing the box.
    const FunctionDialog console(&drawer_, [] {
      ImGui::Begin("Takes the focus");
      if (ImGui::IsWindowAppearing()) ImGui::SetWindowFocus();
      ImGui::End();
    });
    Settle();
  }
  ClickButton(1, "Yes");
  EXPECT_THAT(box.get(), ElementsAre(0, 1));
}

TEST_F(XamDialogs, QuittingAnswersNothing) {
  const GuestBlock buffer(u"old");
  const Overlapped block;
  auto open = ShowBox(u"Yes");
  Call(__imp__XamShowKeyboardUI, 0, 0, 0, 0, 0, buffer, 8, block);
  AwaitDialogs(2);
  Quit();
  // The 99 is still there: a box that is taken away writes no button, unlike one that is
  // cancelled.
  EXPECT_THAT(open.get(), ElementsAre(1223, 99));
  EXPECT_THAT(block.Await(), ElementsAre(1223, 1223, 0));
  EXPECT_EQ(buffer.WideText(), u"old");
  // Needs no waiting for a dialog, since none is made any more.
  EXPECT_THAT(ShowBox(u"Too late").get(), ElementsAre(1223, 99));
}

TEST_F(XamDialogs, HeadlessPromptsTakeTheDefaults) {
  cvar::SetFlagByName("headless", "true");
  EXPECT_THAT(ShowBox(u"Yes").get(), ElementsAre(0, 2));
  const GuestBlock text(u"0123456789"), buffer(u"#########");
  EXPECT_EQ(Call(__imp__XamShowKeyboardUI, 0, 0, text, 0, 0, buffer, 8), 0u);
  EXPECT_EQ(buffer.WideText(), u"0123456");
  Call(__imp__XamShowKeyboardUI, 0, 0, 0, 0, 0, buffer, 8);
  // The capacity of 8 units fills four words with zeros; the fifth still has the ninth "#".
  EXPECT_THAT(buffer.Words(5), ElementsAre(0, 0, 0, 0, 0x00230000));
  Call(__imp__XamShowFriendsUI);
  // One pair each for the box, the two keyboards and the friends, although nothing was drawn.
  EXPECT_EQ(TakeNotifications(listener_), "9=1 9=0 9=1 9=0 9=1 9=0 9=1 9=0");

  EXPECT_EQ(Call(__imp__XamShowKeyboardUI, 0, 0, 0, 0, 0, buffer, 0xFFFFFFFF), 87u);
  // Four times this count is 4 in 32 bits, so a check that wraps would let it pass.
  EXPECT_EQ(Call(__imp__XamShowMessageBoxUI, 0, 0, 0, 0x40000001, buffer, 0, 0, 0, 0), 87u);
  EXPECT_EQ(Call(__imp__XamShowPartyUI), 1223u);
  // Calls that are refused must not announce a screen.
  EXPECT_EQ(TakeNotifications(listener_), "");

  const Overlapped block;
  EXPECT_EQ(Call(__imp__XamShowDeviceSelectorUI, 0, 0, 0, 0, buffer, block), 997u);
  EXPECT_THAT(block.Await(), ElementsAre(0, 0, 0));
  EXPECT_EQ(buffer.Word(), 1u);
}

void FailToReadTheDisc() {
  const TestKernel kernel;
  // A sink that keeps what it is given until it is flushed.
  const auto sink = std::make_shared<spdlog::sinks::basic_file_sink_mt>("/dev/stderr");
  for (const LogCategoryId id : {log::core_category(), log::krnl_category()})
    AddSinkToCategory(id, sink);
  // An ordinary exit would run this and abort, so the exit code 1 proves that no exit handlers
  // ran.
  std::atexit(std::abort);
  for (int i = 0; i < 3; ++i) {
    // These threads keep using the kernel and the settings to the very end, so destroying either
    // would pull them away from under a running call.
    std::thread([] {
      for (;;) Call(__imp__XamUserGetSigninState, cvar::GetFlagBool("headless"));
    }).detach();
  }
  // Done by hand beforehand, because the kernel's destructor never gets to clean up its folder.
  std::filesystem::remove_all(system::kernel_state()->content_manager()->root_path().parent_path());
  Call(__imp__XamShowDirtyDiscErrorUI, 2);
}

TEST(XamDiscErrorDeathTest, EndsTheProgramWithoutItsDestructors) {
  for (int round = 0; round < Rounds(2, 100); ++round) {
    // The text reaches the error output only if the log is flushed before the exit, since the sink
    // holds it back until then.
    EXPECT_EXIT(FailToReadTheDisc(), ::testing::ExitedWithCode(1),
                "user_index=2.*FATAL: Disc Read Error.*bad mounts cause this error");
  }
}

}  // namespace
}  // namespace orvane::testing
