/*
 * Drives a drawer with window messages and checks what its dialogs, the window and the presenter
 * get to see. The tests cover when the drawer is attached, how often it paints, which keys, clicks
 * and touches reach a dialog, and how dialogs may appear and vanish during a frame. Others look at
 * the fonts, the batches of long lists, message boxes and the key tables. Many depend on the exact
 * order of messages and frames, since input is queued until a frame takes it up.
 */
#include <orvane/platform/fence.h>
#include <orvane/ui/overlays/message_box_dialog.h>

#include <memory>
#include <optional>

#include "ui/imgui/imgui_keys.h"
#include "ui/testing/dialog_test.h"

namespace orvane::ui {
namespace {

using namespace orvane::testing;
using ::testing::ElementsAre;

using ImGuiDrawerTest = DialogTest;

// Only text is kept from the window's log while a dialog is up; the key going down is logged
// either way.
TEST_F(ImGuiDrawerTest, IsAttachedOnlyWhileThereIsADialog) {
  window_->SetPresenter(&presenter_);
  drawer_.SetPresenter(&presenter_);
  const auto text_and_key = [&] {
    window_.Take();
    Send(WM_KEYDOWN, 'A');
    Send(WM_CHAR, 'a');
    return window_.Take();
  };
  const auto paints_with_drawers = [&] {
    return DispatchOnePaint() && presenter_.TakePaints().back().has_drawers;
  };
  EXPECT_THAT(text_and_key(), ElementsAre("down 41", "text 61"));
  EXPECT_FALSE(paints_with_drawers());
  {
    FunctionDialog dialog(&drawer_);
    EXPECT_THAT(text_and_key(), ElementsAre("down 41"));
    // A dialog that is not idle keeps requesting paints, so several follow one another without any
    // other cause.
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(paints_with_drawers());
  }
  EXPECT_THAT(text_and_key(), ElementsAre("down 41", "text 61"));
  EXPECT_FALSE(paints_with_drawers());
}

// Draw requests another paint unless the frame before was idle too. When the last busy dialog
// turns idle, the first idle frame still finds was_idle_ false and asks once more, hence 2. After
// that a new picture costs 1.
TEST_F(ImGuiDrawerTest, IdleDialogsAreDrawnWithTheGamesPictureAlone) {
  constexpr size_t kMany = 6;
  window_->SetPresenter(&presenter_);
  drawer_.SetPresenter(&presenter_);
  FunctionDialog menu(&drawer_), counter(&drawer_);
  std::optional<FunctionDialog> question;
  const auto show_picture = [&] {
    presenter_.RefreshGuestOutput(1, 1, 16, 9, [](auto&) { return true; });
  };
  const struct {
    int line;
    std::function<void()> step;
    size_t paints;
  } steps[] = {
      {__LINE__, [&] { menu.is_idle = true; }, kMany},
      // What has just changed takes two frames.
      {__LINE__, [&] { counter.is_idle = true; }, 2},
      {__LINE__, show_picture, 1},
      {__LINE__, [&] { question.emplace(&drawer_); }, kMany},
      {__LINE__, [&] { question.reset(); }, 2},
      {__LINE__, [&] { question.emplace(&drawer_).is_idle = true; }, 1},
      {__LINE__, [&] { question.reset(); }, 1},
      {__LINE__,
       [&] {
         // The drawer reads is_idle only when it acts, so waking a dialog from outside needs a
         // request for a paint.
         menu.is_idle = false;
         drawer_.RequestPaint();
       },
       kMany},
      {__LINE__, [&] { menu.draw = [&] { menu.is_idle = true; }; }, 2},
      {__LINE__, [&] { ShowWindow(window_.hwnd(), SW_MINIMIZE); }, 0},
      {__LINE__, [&] { ShowWindow(window_.hwnd(), SW_RESTORE); }, 1},
  };
  // Each step starts from the state that the one before has left, so their order matters.
  for (const auto& [line, step, paints] : steps) {
    step();
    EXPECT_EQ(CountPaints(kMany), paints) << "line " << line;
  }
}

TEST_F(ImGuiDrawerTest, WhatWasPressedForTheGameAnswersNoDialog) {
  FunctionDialog menu(&drawer_);
  // The idle menu keeps the drawer attached, so it hears Escape and the mouse button itself.
  // Adding the question to dialogs that are all idle makes it forget both.
  menu.is_idle = true;
  Settle();
  Send(WM_KEYDOWN, kEscape);
  Send(WM_LBUTTONDOWN);
  bool is_answered = false, is_heard = false;
  FunctionDialog question(&drawer_, [&] {
    is_answered |= ImGui::IsKeyPressed(ImGuiKey_Escape) || ImGui::IsMouseClicked(0);
    is_heard |= ImGui::IsKeyPressed(ImGuiKey_F5);
  });
  Press(kF5);  // before its first frame, which may be late
  EXPECT_TRUE(is_heard);
  // These repeats count as held from before, because held_keys_ was cleared. Only the release and
  // new press below answer the question.
  SendRepeated(kEscape);
  EXPECT_FALSE(is_answered);
  Send(WM_KEYUP, kEscape);
  Press(kEscape);
  EXPECT_TRUE(is_answered);
}

// The order comes about so: a draws, b draws and closes, then c deletes a and d, adds e and
// closes. By then e stands first in the list and next_dialog_ is back at 0, so e still draws in
// the same frame. A dialog that is deleted without closing adds no dash.
TEST_F(ImGuiDrawerTest, DialogsComeAndGoWithinAFrame) {
  std::string order;
  const auto make = [&](char name) {
    auto* const dialog = new FunctionDialog(&drawer_, [&, name] { order += name; });
    dialog->close = [&] { order += '-'; };
    return dialog;
  };
  thread::Fence closed;
  FunctionDialog *const a = make('a'), *const b = make('b'), *const c = make('c');
  FunctionDialog* const d = make('d');
  b->AddCloseFence(&closed);
  b->Close();
  c->draw = [&] {
    order += 'c';
    delete a;
    delete d;
    make('e')->Close();
    c->Close();
  };
  Frame();
  Frame();
  EXPECT_EQ(order, "ab-c-e-");
  // This returns only because the destructor of b has signalled the fence; otherwise the test
  // would hang here.
  closed.Wait();
}

TEST_F(ImGuiDrawerTest, ClickBetweenTwoFramesCounts) {
  int clicks = 0;
  FunctionDialog dialog(&drawer_, [&] {
    // With ImGui's usual padding of 8 the button covers 108 to 158 both ways, so 130 hits it and
    // 30 misses even the window.
    ImGui::SetNextWindowPos({100, 100});
    ImGui::Begin("window", nullptr, ImGuiWindowFlags_NoDecoration);
    clicks += ImGui::Button("button", {50, 50});
    ImGui::End();
  });
  Settle();
  Click({130, 130});
  EXPECT_EQ(clicks, 1);
  EXPECT_TRUE(drawer_.WantsMouse());
  Click({30, 30});
  EXPECT_EQ(clicks, 1);
  EXPECT_FALSE(drawer_.WantsMouse());
}

// The rows build on one another. A release without a press, the middle button and a second press
// of the same button change nothing, and the capture ends only when both left and right are up.
TEST_F(ImGuiDrawerTest, HoldsTheMouseWhileAButtonIsDown) {
  std::optional<FunctionDialog> dialog(&drawer_);
  for (const auto& [message, is_captured] : {std::pair(WM_RBUTTONUP, false),
                                             {WM_MBUTTONDOWN, false},
                                             {WM_LBUTTONDOWN, true},
                                             {WM_LBUTTONDOWN, true},
                                             {WM_RBUTTONDOWN, true},
                                             {WM_LBUTTONUP, true},
                                             {WM_RBUTTONUP, false},
                                             {WM_LBUTTONDOWN, true}}) {
    Send(message);
    EXPECT_EQ(window_->IsMouseCaptureRequested(), is_captured) << message;
  }
  // The left button is still down here, so it is the detaching that must release the mouse.
  dialog.reset();
  EXPECT_FALSE(window_->IsMouseCaptureRequested());
}

TEST_F(ImGuiDrawerTest, KeyThatClosedADialogIsNotDownInTheNext) {
  {
    FunctionDialog first(&drawer_);
    Send(WM_KEYDOWN, VK_SHIFT);
    Settle();
    EXPECT_TRUE(drawer_.GetIO().KeyShift);
    // Neither key is ever released. Shift has already reached ImGui in a frame while F5 still
    // waits in the queue, so both the state and the queue have to be cleared.
    Send(WM_KEYDOWN, kF5);
  }
  FunctionDialog second(&drawer_);
  Settle();
  EXPECT_FALSE(ImGui::IsKeyDown(ImGuiKey_F5));
  EXPECT_FALSE(drawer_.GetIO().KeyShift);
}

TEST_F(ImGuiDrawerTest, AKeyHeldFromBeforeIsNeitherPressedNorTyped) {
  // No dialog exists yet, so the drawer does not hear this press. The later repeats of W are
  // dropped until the key has been released and pressed again; the text then holds that press and
  // its repeat.
  Send(WM_KEYDOWN, 'W');
  char text[8] = "";
  FunctionDialog dialog(&drawer_, [&] {
    ImGui::SetKeyboardFocusHere();
    ImGui::InputText("text", text, sizeof text);
  });
  Settle();
  SendRepeated('W');
  EXPECT_FALSE(ImGui::IsKeyDown(ImGuiKey_W));
  Send(WM_KEYUP, 'W');
  Send(WM_KEYDOWN, 'W');
  Send(WM_CHAR, 'w');
  SendRepeated('W');
  EXPECT_STREQ(text, "wW");
}

TEST_F(ImGuiDrawerTest, HasLettersForTheTextsOfItsUsers) {
  // FindGlyphNoFallback gives null for a missing letter, where the plain lookup would return the
  // replacement glyph and hide the gap.
  for (const ImWchar letter : std::u16string_view(u"Zażółć Ελλάδα “Привет” – … € 世界")) {
    EXPECT_TRUE(drawer_.GetIO().Fonts->Fonts[0]->FindGlyphNoFallback(letter)) << letter;
  }
}

TEST_F(ImGuiDrawerTest, KeepsUpWithAPlayerWhenFramesAreFew) {
  FunctionDialog dialog(&drawer_);
  float x = 0;
  for (int frame = 0; frame < 100; ++frame) {
    // Text and moves alternate, which ImGui would spread over several frames while each frame here
    // adds six more events. The last move goes to 300, so the pointer may lag by less than 40 but
    // not fall ever further behind.
    for (int repeat = 0; repeat < 3; ++repeat) {
      Send(WM_CHAR, 'w');
      Send(WM_MOUSEMOVE, 0, {++x, 0});
    }
    Frame();
  }
  EXPECT_GT(ImGui::GetMousePos().x, x - 40);
}

TEST_F(ImGuiDrawerTest, DialogThatIsTakenAwayLeavesNothingBehind) {
  MessageBoxDialog* const box = MessageBoxDialog::Show(&drawer_, "Modal", "");
  Settle();
  // Deleting the box skips its closing, so ImGui still has the modal window open. The frames drawn
  // on detaching must make it forget that, or it would go on claiming the mouse.
  delete static_cast<ImGuiDialog*>(box);
  FunctionDialog next(&drawer_);
  Frame();
  EXPECT_FALSE(drawer_.WantsMouse());
}

TEST_F(ImGuiDrawerTest, DialogsWithoutAnOwnerGoWithTheDrawer) {
  const auto witness = std::make_shared<int>();
  {
    ImGuiDrawer drawer(window_.operator->(), 1);
    // Each dialog's function holds a copy of the witness, so a count of 1 at the end shows that
    // both were destroyed.
    for (int i = 0; i < 2; ++i) new FunctionDialog(&drawer, [witness] {});
  }
  EXPECT_EQ(witness.use_count(), 1);
}

TEST_F(ImGuiDrawerTest, TypedTextIsValidUtf8) {
  char text[64] = "old";
  FunctionDialog dialog(&drawer_, [&] {
    if (ImGui::GetFrameCount() == 1) ImGui::SetKeyboardFocusHere();
    ImGui::InputText("text", text, sizeof text);
  });
  Settle();
  Type(u"x");
  SelectAll();
  Type(u"éあ\U0001F600!");
  EXPECT_STREQ(text, "éあ\uFFFD!");  // ImGui keeps 16 bits of a character
}

TEST_F(ImGuiDrawerTest, FingerActsAsTheMouse) {
  ImVec2 position;
  bool is_down;
  FunctionDialog dialog(&drawer_, [&] {
    position = ImGui::GetMousePos();
    is_down = ImGui::IsMouseDown(ImGuiMouseButton_Left);
  });
  const auto touch = [&](int32_t finger, TouchEvent::Action action, float x) {
    TouchEvent event{{}, finger, action, x, 1};
    drawer_.OnTouchEvent(event);
    Frame();
    return std::pair(position.x, is_down);
  };
  using enum TouchEvent::Action;
  // The cancel of finger 2 is ignored because finger 1 is being followed. The release at 30 is
  // seen for one frame, then the pointer is nowhere, and a later move of finger 1 no longer
  // counts.
  EXPECT_EQ(touch(1, kDown, 10), std::pair(10.0f, true));
  EXPECT_EQ(touch(2, kCancel, 20), std::pair(10.0f, true));
  EXPECT_EQ(touch(1, TouchEvent::Action::kUp, 30), std::pair(30.0f, false));
  EXPECT_EQ(touch(1, kMove, 40), std::pair(-FLT_MAX, false));
}

TEST_F(ImGuiDrawerTest, LongListIsCutIntoBatchesThatFitAPage) {
  // At 4 vertices each these make 160,000, far more than 16-bit indices can reach from one offset.
  constexpr uint32_t kRectangles = 40000;
  FunctionDialog dialog(&drawer_, [] {
    for (uint32_t i = 0; i < kRectangles; ++i) {
      ImGui::GetForegroundDrawList()->AddRectFilled({0, 0}, {1, 1}, IM_COL32_BLACK + i);
    }
  });
  Frame();
  uint32_t index_count = 0;
  for (const auto& batch : immediate_drawer_.batches) {
    EXPECT_LE(batch.vertices.size(), 65536u);
    for (const ImmediateDraw& draw : batch.draws) {
      for (uint32_t i = 0; i < draw.count; ++i) {
        const uint16_t index = batch.indices.at(draw.index_offset + i);
        // A rectangle has 6 indices and its number is added to its colour, so dividing the running
        // count by 6 tells which colour is due. This shows that no batch lost, repeated or
        // misplaced a rectangle.
        ASSERT_EQ(batch.vertices.at(index + draw.base_vertex).color,
                  IM_COL32_BLACK + index_count++ / 6);
      }
    }
  }
  EXPECT_EQ(index_count, kRectangles * 6);
}

TEST_F(ImGuiDrawerTest, MessageBoxWithoutATitleGoesWhenConfirmed) {
  MessageBoxDialog::Show(&drawer_, "", "Something\nhas happened.");
  Settle();
  const ImRect box = WindowWith("##message_box").Rect();
  // A click outside the box must not close it: a modal window claims the mouse everywhere.
  Click({5, 5});
  EXPECT_TRUE(drawer_.WantsMouse());
  Click({box.Min.x + 15, box.Max.y - 15});
  EXPECT_FALSE(drawer_.WantsMouse());
  // The text reaches the window again, which shows that the drawer has been detached.
  Send(WM_CHAR, 'a');
  EXPECT_TRUE(window_.Has("text 61"));
}

TEST_F(ImGuiDrawerTest, MessageBoxesAreShownOneAfterTheOther) {
  // Two boxes share a title on purpose: the second must still get its own turn.
  constexpr const char* kTitles[] = {"Twice", "Twice", "Once"};
  for (const char* const title : kTitles) MessageBoxDialog::Show(&drawer_, title, "Text");
  for (const char* const title : kTitles) {
    Settle();
    const ImGuiWindow& box = WindowWith(title);
    EXPECT_TRUE(box.Active);
    Click({box.Rect().Min.x + 15, box.Rect().Max.y - 15});
  }
  EXPECT_FALSE(drawer_.WantsMouse());
}

TEST(ImGuiKeys, EveryKeyFindsItsCodeAgain) {
  int count = 0;
  for (uint16_t code = 0; code < 256; ++code) {
    if (ImGuiKeyOf(code) == ImGuiKey_None) continue;
    EXPECT_EQ(VirtualKeyOf(ImGuiKeyOf(code)), code);
    ++count;
  }
  // The length of all runs in kKeys together; adding a key there means changing this number.
  EXPECT_EQ(count, 97);
  EXPECT_EQ(VirtualKeyOf(ImGuiKey_F24), 0x87);
}

}  // namespace
}  // namespace orvane::ui
