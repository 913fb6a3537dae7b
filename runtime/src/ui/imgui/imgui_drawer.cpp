/*
 * Runs one ImGui context for a list of dialogs, feeding it window input and drawing a frame when
 * the presenter asks. The first dialog attaches the drawer to window and presenter, and the
 * removal of the last detaches it. Draw begins a frame, lets the dialogs draw, submits the result
 * and requests another paint until they are idle. Dialogs may come and go during that loop, so
 * RemoveDialog corrects next_dialog_ and detaching waits for the loop to end. GetIO also makes the
 * context current, which the ImGui calls after it rely on.
 */
#include <imgui_internal.h>
#include <orvane/platform/clock.h>
#include <orvane/ui/imgui_dialog.h>
#include <orvane/ui/imgui_drawer.h>
#include <orvane/ui/imgui_names.h>
#include <orvane/ui/immediate_drawer.h>
#include <orvane/ui/presenter.h>
#include <orvane/ui/window.h>

#include <algorithm>
#include <cfloat>
#include <utility>

#include "ui/imgui/imgui_draw_data.h"
#include "ui/imgui/imgui_keys.h"
#include "ui/imgui/imgui_look.h"

namespace orvane::ui {
namespace {

constexpr ImVec2 kNowhere(-FLT_MAX, -FLT_MAX);
constexpr float kUsualFrameTime = 1.0f / 60;
constexpr int kLongestBacklog = 48;  // in events

void SetAllButtonsUp(ImGuiIO& io) {
  std::ranges::fill(io.MouseDown, false);
}

// In the other phases BeginFrame uses a scale of 0, so ImGui gets an empty display.
bool HasSize(const Window& window) {
  using enum Window::Phase;
  const Window::Phase phase = window.phase();
  return phase == kOpening || phase == kOpen || phase == kClosing || phase == kClosedTearingDown;
}

}  // namespace

ImGuiDrawer::ImGuiDrawer(Window* window, size_t z_order,
                         const std::function<void(ImFontAtlas*)>& add_fonts)
    : window_(window), z_order_(z_order), context_(ImGui::CreateContext()) {
  Initialize(add_fonts);
}

ImGuiDrawer::~ImGuiDrawer() {
  // This has to come before the context is destroyed: deleting the last dialog detaches the
  // drawer, and that still runs frames to forget the widgets.
  DeleteDialogs();
  ImGui::DestroyContext(context_);
}

void ImGuiDrawer::Initialize(const std::function<void(ImFontAtlas*)>& add_fonts) {
  ImGuiIO& io = GetIO();
  io.IniFilename = nullptr;
  // Tells ImGui that commands may carry vertex offsets, so that 16-bit indices suffice for lists
  // of more than 65,536 vertices.
  io.BackendFlags |= ImGuiBackendFlags_RendererHasVtxOffset;
  AddStandardFonts(*io.Fonts);
  if (add_fonts) add_fonts(io.Fonts);
  ApplyStandardStyle(ImGui::GetStyle());
  last_frame_tick_ = Clock::HostTickCount();
}

ImGuiIO& ImGuiDrawer::GetIO() {
  ImGui::SetCurrentContext(context_);
  return ImGui::GetIO();
}

void ImGuiDrawer::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  if (presenter_ && is_attached_) presenter_->RemoveUIDrawerFromUIThread(this);
  presenter_ = presenter;
  if (presenter_ && is_attached_) presenter_->AddUIDrawerFromUIThread(this, z_order_);
}

void ImGuiDrawer::SetImmediateDrawer(ImmediateDrawer* immediate_drawer) {
  if (immediate_drawer == immediate_drawer_) return;
  ImFontAtlas& fonts = *GetIO().Fonts;
  // The old font texture goes before the drawer that made it is replaced. With a null drawer the
  // atlas is left with a null identifier, and Draw does nothing.
  font_texture_.reset();
  immediate_drawer_ = immediate_drawer;
  if (immediate_drawer_) {
    uint8_t* pixels;
    int width, height;
    fonts.GetTexDataAsRGBA32(&pixels, &width, &height);
    font_texture_ = immediate_drawer_->CreateTexture(width, height, ImmediateTextureFilter::kLinear,
                                                     /*repeat=*/true, pixels);
  }
  fonts.SetTexID(font_texture_.get());
}

// Dialogs.

void ImGuiDrawer::AddDialog(ImGuiDialog* dialog) {
  if (std::ranges::find(dialogs_, dialog) != dialogs_.end()) return;
  Attach();
  // An empty list counts as idle, so this also covers the first dialog. The check must precede
  // push_back, or the new dialog would be asked as well, while its constructor is still running.
  if (IsIdle()) ForgetInput();  // what has been pressed until now was for the game
  dialogs_.push_back(dialog);
  RequestPaint();
}

void ImGuiDrawer::RemoveDialog(ImGuiDialog* dialog) {
  const auto found = std::ranges::find(dialogs_, dialog);
  if (found == dialogs_.end()) return;
  // Removing a dialog that has had its turn shifts the rest down. With next_dialog_ at 3, removing
  // index 0 makes it 2, which is where the next dialog to draw now stands.
  if (next_dialog_ && static_cast<size_t>(found - dialogs_.begin()) < *next_dialog_) {
    --*next_dialog_;
  }
  dialogs_.erase(found);
  RequestPaint();  // over what it has left
  DetachIfLastDialogRemoved();
}

// The destructor of each dialog calls RemoveDialog, which shortens the list and so ends the loop.
void ImGuiDrawer::DeleteDialogs() {
  while (!dialogs_.empty()) delete dialogs_.back();
}

void ImGuiDrawer::Attach() {
  if (std::exchange(is_attached_, true)) return;
  window_->AddInputListener(this, z_order_);
  if (presenter_) presenter_->AddUIDrawerFromUIThread(this, z_order_);
}

void ImGuiDrawer::Detach() {
  if (!std::exchange(is_attached_, false)) return;
  if (presenter_) presenter_->RemoveUIDrawerFromUIThread(this);
  window_->RemoveInputListener(this);
  ForgetInput();  // nothing that is down now will be heard coming up
  wants_mouse_ = false;
  was_idle_ = false;
  ForgetWidgets();
}

bool ImGuiDrawer::IsIdle() const {
  return std::ranges::all_of(dialogs_, &ImGuiDialog::IsIdle);
}

void ImGuiDrawer::ForgetInput() {
  LetGoOfMouse();
  ImGuiIO& io = GetIO();
  io.ClearEventsQueue();
  io.ClearInputKeys();
  io.MousePos = kNowhere;
  held_keys_.reset();
  is_key_from_before_ = false;
  touch_pointer_.reset();
  is_touch_release_pending_ = false;
}

// ImGui learns that something is gone from the frames that lack it. Without any, the next dialog
// would find the last one's half-typed text, or its modal window.
void ImGuiDrawer::ForgetWidgets() {
  constexpr int kFramesToForget = 2;
  // NewFrame needs a built atlas. SetImmediateDrawer builds it by asking for the pixels, and Draw
  // makes no frame before that, so there is nothing to forget yet.
  if (!GetIO().Fonts->IsBuilt()) return;
  for (int i = 0; i < kFramesToForget; ++i) {
    BeginFrame();
    ImGui::EndFrame();
  }
}

// While DrawDialogs runs, next_dialog_ is set and this does nothing, since detaching would begin
// new frames inside the current one. Draw calls it again at its end.
void ImGuiDrawer::DetachIfLastDialogRemoved() {
  if (dialogs_.empty() && !next_dialog_) Detach();
}

// Frames.

void ImGuiDrawer::RequestPaint() {
  if (presenter_) presenter_->RequestUIPaintFromUIThread();
}

void ImGuiDrawer::Draw(UIDrawContext& context) {
  if (!immediate_drawer_ || dialogs_.empty()) return;
  // Without this, the whole time spent idle would reach ImGui as one long frame.
  if (was_idle_ && !IsIdle()) {
    was_idle_ = false;
    last_frame_tick_ = Clock::HostTickCount();  // no animation has begun yet
  }
  BeginFrame();
  DrawDialogs();
  ImGuiIO& io = GetIO();
  ImGui::Render();
  if (const ImDrawData* const data = ImGui::GetDrawData()) {
    SubmitDrawData(*data, *immediate_drawer_, context);
  }
  wants_mouse_ = io.WantCaptureMouse;
  // The finger's last position must last through the frame that shows the release, or the widget
  // under it would miss the click. Only then does the pointer leave.
  if (std::exchange(is_touch_release_pending_, false)) io.MousePos = kNowhere;

  // Also after the first that is idle, since ImGui only measures windows that have just appeared.
  if (!std::exchange(was_idle_, IsIdle())) RequestPaint();
  DetachIfLastDialogRemoved();
}

void ImGuiDrawer::BeginFrame() {
  ImGuiIO& io = GetIO();
  const uint64_t now = Clock::HostTickCount();
  const uint64_t last = std::exchange(last_frame_tick_, now);
  // ImGui wants time to advance, so a second frame on the same tick counts as a sixtieth of a
  // second.
  io.DeltaTime = now > last ? static_cast<float>(static_cast<double>(now - last) /
                                                 static_cast<double>(Clock::HostTickFrequency()))
                            : kUsualFrameTime;
  const float scale = HasSize(*window_) ? GetScale() : 0;
  io.DisplaySize = {static_cast<float>(window_->GetActualPhysicalWidth()) * scale,
                    static_cast<float>(window_->GetActualPhysicalHeight()) * scale};
  // ImGui spreads events that would hide each other over several frames. A player who holds a key
  // and moves the mouse makes them faster than that; only typed text is worth any wait.
  io.ConfigInputTrickleEventQueue =
      io.WantTextInput || context_->InputEventsQueue.Size < kLongestBacklog;
  ImGui::NewFrame();
}

void ImGuiDrawer::DrawDialogs() {
  // The index moves on before the dialog draws, because the dialog may delete itself there. The
  // size is read anew each time, so a dialog added by another is drawn in the same frame.
  for (next_dialog_ = 0; *next_dialog_ < dialogs_.size();) dialogs_[(*next_dialog_)++]->Draw();
  next_dialog_.reset();
}

// Turns physical pixels into ImGui's units: with a reference of 96 and a DPI of 144, 1920 pixels
// become 1280. Input positions must use the same factor as the display size. An unknown DPI of 0
// gives 1.
float ImGuiDrawer::GetScale() const {
  const uint32_t dpi = window_->GetCurrentDpi();
  return dpi ? static_cast<float>(window_->GetReferenceDpi()) / static_cast<float>(dpi) : 1;
}

// Input. It is queued, so that a press and its release between two frames are still a click.

void ImGuiDrawer::PassOnKey(const KeyEvent& event, bool is_down) {
  ImGuiIO& io = GetIO();
  // A Shift key yields both ImGuiMod_Shift and ImGuiKey_LeftShift, since ImGui tracks the two
  // separately.
  for (const ImGuiKey key : {ImGuiModifierOf(event.key_code), ImGuiKeyOf(event.key_code)}) {
    if (key != ImGuiKey_None) io.AddKeyEvent(key, is_down);
  }
}

// A key that is still held for the game repeats itself. That answers no dialog, and types nothing.
void ImGuiDrawer::OnKeyDown(KeyEvent& event) {
  const size_t key = event.key_code % held_keys_.size();
  // A repeat of a key that was not seen going down here began before the dialogs listened. The
  // flag is a member because the text arrives later, in OnKeyChar.
  is_key_from_before_ = event.prev_state && !held_keys_[key];
  if (is_key_from_before_) return;
  held_keys_.set(key);
  PassOnKey(event, true);
}

void ImGuiDrawer::OnKeyUp(KeyEvent& event) {
  held_keys_.reset(event.key_code % held_keys_.size());
  PassOnKey(event, false);
}

void ImGuiDrawer::OnKeyChar(KeyEvent& event) {
  if (event.key_code == 0) return;
  // Text is marked as handled even when it is dropped, so a key held for the game types nothing
  // elsewhere either while a dialog is up.
  event.handled = true;
  if (!is_key_from_before_) GetIO().AddInputCharacterUTF16(event.key_code);
}

void ImGuiDrawer::OnMouseMove(MouseEvent& event) {
  ImGuiIO& io = GetIO();
  // Real mouse input ends a touch. Touch sets the button state directly, so it is cleared directly
  // too.
  if (std::exchange(touch_pointer_, std::nullopt)) SetAllButtonsUp(io);
  is_touch_release_pending_ = false;
  const float scale = GetScale();
  io.AddMousePosEvent(static_cast<float>(event.x) * scale, static_cast<float>(event.y) * scale);
}

void ImGuiDrawer::OnMouseButton(MouseEvent& event, bool is_down) {
  OnMouseMove(event);
  using enum MouseEvent::Button;
  if (event.button != kLeft && event.button != kRight) return;
  const ImGuiMouseButton button =
      event.button == kLeft ? ImGuiMouseButton_Left : ImGuiMouseButton_Right;
  if (held_buttons_[button] == is_down) return;
  GetIO().AddMouseButtonEvent(button, is_down);
  // The capture lasts from the first button down to the last one up. With left and then right
  // pressed, releasing left keeps it and releasing right ends it.
  const bool was_any_held = held_buttons_.any();
  held_buttons_[button] = is_down;
  if (!was_any_held) {
    window_->CaptureMouse();
  } else if (held_buttons_.none()) {
    window_->ReleaseMouse();
  }
}

void ImGuiDrawer::OnMouseWheel(MouseEvent& event) {
  OnMouseMove(event);
  GetIO().AddMouseWheelEvent(0, static_cast<float>(event.scroll_y) / MouseEvent::kScrollPerNotch);
}

void ImGuiDrawer::OnTouchEvent(TouchEvent& event) {
  using enum TouchEvent::Action;
  if (event.action == kDown) {
    // A first finger takes over from the mouse, whose buttons are let go. A further finger that
    // comes down replaces the one being followed, and events of others are ignored.
    if (!touch_pointer_) LetGoOfMouse();
    touch_pointer_ = event.pointer_id;
  }
  if (touch_pointer_ != event.pointer_id) return;
  ImGuiIO& io = GetIO();
  io.MousePos = {event.x * GetScale(), event.y * GetScale()};
  is_touch_release_pending_ = event.action == kUp || event.action == kCancel;
  io.MouseDown[ImGuiMouseButton_Left] = !is_touch_release_pending_;
  if (is_touch_release_pending_) touch_pointer_.reset();
}

void ImGuiDrawer::LetGoOfMouse() {
  SetAllButtonsUp(GetIO());
  if (std::exchange(held_buttons_, {}).any()) window_->ReleaseMouse();
}

}  // namespace orvane::ui
