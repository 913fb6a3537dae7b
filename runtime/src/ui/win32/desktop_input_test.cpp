// Keys, the mouse and drops in a real window, made by the X server's own tools.
#include "ui/win32/testing/desktop_window_test.h"

namespace orvane::ui::testing {
namespace {

using compat::Await;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

using DesktopInput = DesktopWindowTest;

// Each case becomes one xdotool command, and the whole record is compared, so a missing, extra or
// misplaced event fails it. The expected numbers are hexadecimal: "down" and "up" carry the
// virtual key and "text" the character, as in "down 5A" with "text 7A" for the German z.
TEST_F(DesktopInput, KeysInThreeLayouts) {
  // Keys are named by their place: the server's key codes. "+" presses and "-" releases.
  const struct {
    int line;
    std::string layout;
    std::vector<std::string> strokes;
    // An empty list is a check too: those strokes must leave no event at all.
    Events expected;
  } cases[] = {
      {__LINE__,
       "us",
       {"+50", "38", "-50"},
       {"down 10 shift", "down 41 shift", "text 41", "up 41", "up 10"}},
      {__LINE__,
       "us",
       {"+50", "+62", "-50", "38", "-62"},
       {"down 10 shift", "again 10 shift", "down 41 shift", "text 41", "up 41", "up 10"}},
      {__LINE__,
       "us",
       {"+105", "54", "-105"},
       {"down 11 ctrl", "down 43 ctrl", "text 03", "up 43", "up 11"}},
      {__LINE__, "us", {"49"}, {"down C0", "text 60", "up C0"}},
      {__LINE__, "us", {"119", "36"}, {"down 2E", "up 2E", "down 0D", "text 0D", "up 0D"}},
      {__LINE__, "us", {"76", "+108", "53", "-108"}, {}},  // F10, Alt+X
      {__LINE__,
       "us",
       {"87", "77", "87", "77"},  // the keypad's 1, and Num Lock
       {"down 23", "up 23", "down 90", "up 90", "down 61", "text 31", "up 61", "down 90", "up 90"}},
      {__LINE__,
       "de",
       {"29", "47"},
       {"down 5A", "text 7A", "up 5A", "down BA", "text F6", "up BA"}},
      {__LINE__, "de", {"21", "26"}, {"down BB", "up BB", "down 45", "text E9", "up 45"}},
      {__LINE__, "de", {"49", "26"}, {"down C0", "up C0", "down 45", "text EA", "up 45"}},
      {__LINE__, "de", {"+108", "24", "-108"}, {"down 51", "text 40", "up 51"}},
      {__LINE__, "fr", {"10"}, {"down 31", "text 26", "up 31"}},
      {__LINE__,
       "ru",
       {"25", "49"},
       {"down 57", "text 446", "up 57", "down C0", "text 451", "up C0"}},
  };
  Open();
  // Drops what the opening recorded, so that the first case starts with an empty list.
  TakeAll();
  // A key that repeats would make this depend on the machine's speed.
  desktop_.Run("xset r off");
  // Must be the layout that the server starts with, since the first cases run without a call of
  // setxkbmap.
  std::string layout = "us";
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    // The exchange gives the old name for the comparison and has stored the new one before the
    // command is built. Neighbouring cases with the same layout thus switch nothing.
    if (std::exchange(layout, c.layout) != c.layout) desktop_.Run("setxkbmap " + layout);
    std::string command = "xdotool";
    for (const std::string& stroke : c.strokes) {
      // A stroke without a sign is a full press and release.
      const char* const verb = stroke[0] == '+' ? "keydown" : stroke[0] == '-' ? "keyup" : "key";
      // stoi reads "+50" as 50 and "-50" as -50, and abs drops the sign. The first case gives
      // "xdotool keydown --delay 0 50 key --delay 0 38 keyup --delay 0 50".
      command += fmt::format(" {} --delay 0 {}", verb, std::abs(std::stoi(stroke)));
    }
    desktop_.Run(command);
    EXPECT_EQ(TakeAll(), c.expected);
  }
}

// X reports a held key as pairs of release and press, but a listener must hear repeated presses
// alone until the key really goes up.
TEST_F(DesktopInput, HeldKeyRepeatsWithoutReleases) {
  Open();
  // Repeats begin after 20 ms and come 50 times a second, so the wait is short.
  desktop_.Run("xset r rate 20 50; xdotool keydown w");
  ASSERT_TRUE(Hears("again 57"));
  // Take also empties the record, so the "up 57" awaited below can only come from the real
  // release.
  EXPECT_THAT(window_.Take(), Not(Contains("up 57")));
  desktop_.Run("xdotool keyup w");
  EXPECT_TRUE(Hears("up 57"));
}

// Goes from this window to the other and back by Alt+Tab with W held. Each window must hear its
// release though the real key is still down, and Alt must not stick after the return.
TEST_F(DesktopInput, NoKeyStaysDownAfterAltTab) {
  RecordedWindow other("Other");
  other->Open();
  desktop_.AwaitWindow("Other");
  Open();
  desktop_.Run("xset r off; xdotool keydown w");
  // At the first key of all, it lets go of Alt + Tab for a moment and takes it again.
  desktop_.AwaitWindowManager();
  for (const bool comes_back : {false, true}) {
    desktop_.Run("xdotool keydown alt key Tab");
    // On the way out this window must report W as released; on the way back the other one must, as
    // it had the focus when W was pressed again.
    ASSERT_TRUE(
        Await([&] { return comes_back ? !other.Take("up").empty() : window_.Has("up 57"); }));
    // While Alt is held the focus has not moved yet: this window still has it in the first round
    // and still lacks it in the second.
    EXPECT_NE(window_->HasFocus(), comes_back) << "a grab is no loss";
    desktop_.AwaitWindowManager();  // it must have acted on Tab before Alt goes
    desktop_.Run("xdotool keyup alt keyup w");
    ASSERT_TRUE(Await([&] { return comes_back ? window_->HasFocus() : other->HasFocus(); }));
    desktop_.AwaitWindowManager();  // it may give the focus before it lets go of the keys
    // Holds W down in the other window for the second round.
    if (!comes_back) desktop_.Run("xdotool keydown w");
  }
  TakeAll();
  // Key 70 is F4, virtual key 73. If Alt still counted as held, this would be Alt+F4, so both the
  // plain "down 73" and the open phase are checked.
  desktop_.Press("70");
  EXPECT_THAT(TakeAll(), ElementsAre("down 73", "up 73"));
  EXPECT_EQ(window_->phase(), Window::Phase::kOpen);
}

// X numbers the middle button 2 and the right one 3, while the recorded numbers are the other way
// round. X's buttons 4 and 5 are wheel steps, and 8 and 9 arrive as 4 and 5.
TEST_F(DesktopInput, ButtonsAndWheelComeWithClientCoordinates) {
  Open();
  desktop_.MovePointer(id_, {30, 40});
  ASSERT_TRUE(Hears("move 30,40"));
  for (const auto& [button, expected] :
       {std::pair<int, Events>{1, {"press 1 at 30,40", "release 1 at 30,40"}},
        {2, {"press 3 at 30,40", "release 3 at 30,40"}},
        {3, {"press 2 at 30,40", "release 2 at 30,40"}},
        {4, {"wheel 120 at 30,40"}},
        {5, {"wheel -120 at 30,40"}},
        {8, {"press 4 at 30,40", "release 4 at 30,40"}},
        {9, {"press 5 at 30,40", "release 5 at 30,40"}}}) {
    window_.Take();
    desktop_.Click(id_, {30, 40}, button);
    ASSERT_TRUE(Hears(expected.back()));
    Events events = window_.Take();
    // The click may bring another move to the same place, which is not part of the check.
    std::erase(events, "move 30,40");
    EXPECT_EQ(events, expected);
  }
}

TEST_F(DesktopInput, CaptureReachesOutsideAndEndsWithTheFocus) {
  Open();
  window_->CaptureMouse();
  // Left of the client area and below its 480 rows, so the move can arrive only through the
  // capture.
  desktop_.MovePointer(id_, {-50, 500});
  EXPECT_TRUE(Hears("move -50,500"));
  // The relative move starts from -50,500, hence the release at -45,505.
  desktop_.Run("xdotool mousedown 1 mousemove_relative 5 5 mouseup 1");
  EXPECT_TRUE(Hears("release 1 at -45,505"));

  RecordedWindow other("Other", 200, 200);
  other->Open();
  const auto other_id = desktop_.AwaitWindow("Other");
  ASSERT_TRUE(Await([&] { return other->HasFocus(); }));
  // The new window took the focus, and the capture must have gone with it.
  EXPECT_EQ(GetCapture(), nullptr);
  desktop_.MovePointer(other_id, {7, 8});
  EXPECT_TRUE(Await([&] { return other.Has("move 7,8"); }));
}

TEST_F(DesktopInput, NoButtonStaysDownWhenTheFocusGoes) {
  Open();
  desktop_.MovePointer(id_, {30, 40});
  desktop_.Run("xdotool mousedown 1");
  ASSERT_TRUE(Hears("press 1 at 30,40"));
  window_->CaptureMouse();
  RecordedWindow other("Other", 200, 200);
  other->Open();
  desktop_.AwaitWindow("Other");
  // The real button is still held, so this release has to be made up for the listener.
  EXPECT_TRUE(Hears("release 1 at 30,40"));
}

// Shift goes down before the window exists, so no press of it is ever delivered. Its state has to
// be learnt when the focus comes.
TEST_F(DesktopInput, ModifierThatIsHeldWhenTheFocusComesCounts) {
  desktop_.Run("xset r off; xdotool keydown 50");
  Open();
  desktop_.Run("xdotool key 38 keyup 50");
  EXPECT_THAT(TakeAll(), Contains("down 41 shift"));
}

TEST_F(DesktopInput, ProgramMovesTheRealPointer) {
  Open();
  const RECT bounds = desktop_.BoundsOf(id_);
  SetCursorPos(bounds.left + 11, bounds.top + 12);
  ASSERT_TRUE(Hears("move 11,12"));
  // The space after y keeps 12 from matching 120.
  EXPECT_THAT(desktop_.Run("xdotool getmouselocation"),
              HasSubstr(fmt::format("x:{} y:{} ", bounds.left + 11, bounds.top + 12)));
  desktop_.Run("xdotool mousemove 3 4");
  POINT outside;
  // No event is awaited first, so the answer has to be the server's present position.
  GetCursorPos(&outside);
  EXPECT_EQ(outside.y, 4);
}

TEST_F(DesktopInput, CursorHidesByItselfAndComesBack) {
  const auto becomes = [&](bool is_visible) {
    return Await([&] { return desktop_.IsCursorVisible() == is_visible; });
  };
  // Set before there is a native window; opening has to apply it.
  window_->SetCursorVisibility(Window::CursorVisibility::kHidden);
  Open();  // under the resting pointer
  EXPECT_TRUE(becomes(false));
  window_->SetCursorVisibility(Window::CursorVisibility::kVisible);
  EXPECT_TRUE(becomes(true));
  window_->SetCursorVisibility(Window::CursorVisibility::kAutoHide);
  // Hiding by itself starts hidden, without waiting for the delay.
  EXPECT_TRUE(becomes(false));
  desktop_.Run("xdotool mousemove_relative 1 0");
  EXPECT_TRUE(becomes(true));
  // Comes after 3333 ms of rest, so Await must be willing to wait longer than that.
  EXPECT_TRUE(becomes(false));
  // A click without a move must show the cursor as well.
  desktop_.Run("xdotool click 3");
  EXPECT_TRUE(becomes(true));
}

TEST_F(DesktopInput, FirstDroppedFileIsReported) {
  Open();
  // A file on another host is no local path, so the drop must be refused.
  EXPECT_FALSE(desktop_.Drop(id_, "file://another-host/a\r\n"));
  EXPECT_TRUE(
      desktop_.Drop(id_, "file:///games/caf%C3%A9%20one.iso\r\nfile:///b\r\nfile:///c\r\n"));
  desktop_.Press("F12");
  ASSERT_TRUE(Hears("up 7B"));
  // The escapes %C3%A9 and %20 become é and a space. One entry in the list shows that the second
  // and third files were left out.
  EXPECT_THAT(window_.Take("drop"), ElementsAre("drop /games/café one.iso"));
}

}  // namespace
}  // namespace orvane::ui::testing
