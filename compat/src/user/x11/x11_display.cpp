/*
 * Opens the connection to the X server and carries out what the program asks of its windows,
 * focus, pointer and cursor. Each window handle leads to a NativeWindow in windows_, which the
 * first Show makes and Remove drops. Calls such as Show, Remove and Capture begin with a Turn and
 * then work on shared state: who has the focus, who wants the pointer and who has grabbed it. A
 * detached thread runs ServeEvents on the same object for as long as the process lives.
 */
#include "x11_display.h"

#include <pthread.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "open_display.h"
#include "user/message_queue.h"

namespace compat::x11 {
namespace {

// The one bitmap is both shape and mask, and a mask of zeros shows nothing. A new graphics context
// draws with 0, so the single point clears the single pixel. The server lets both helpers be freed
// once the cursor exists.
xcb_cursor_t MakeBlankCursor(const Connection& connection) {
  xcb_connection_t* const xcb = connection.xcb();
  const xcb_pixmap_t nothing = xcb_generate_id(xcb);
  xcb_create_pixmap(xcb, /*depth=*/1, nothing, connection.root(), 1, 1);
  // A new pixmap holds whatever the memory did.
  const xcb_gcontext_t eraser = xcb_generate_id(xcb);
  const xcb_point_t pixel{0, 0};
  xcb_create_gc(xcb, eraser, nothing, 0, nullptr);
  xcb_poly_point(xcb, XCB_COORD_MODE_ORIGIN, nothing, eraser, 1, &pixel);
  const xcb_cursor_t cursor = xcb_generate_id(xcb);
  xcb_create_cursor(xcb, cursor, nothing, nothing, 0, 0, 0, 0, 0, 0, 0, 0);
  xcb_free_gc(xcb, eraser);
  xcb_free_pixmap(xcb, nothing);
  return cursor;
}

}  // namespace

std::unique_ptr<Display> OpenDisplay() {
  auto connection = Connection::Open();
  if (!connection) return nullptr;
  if (connection->depth() == 0) {
    std::fputs("The X server shows no true colours of 24 or 32 bits, so no window can open\n",
               stderr);
    // Ends the process without running static destructors or atexit handlers. A missing server is
    // milder: it gives null and leaves the choice to the caller.
    std::quick_exit(1);
  }
  auto display = std::make_unique<X11Display>(std::move(connection));
  std::thread events(&X11Display::ServeEvents, display.get());
  // Comes before detach, after which the thread object no longer has a handle to give.
  pthread_setname_np(events.native_handle(), "X11 events");
  events.detach();
  return display;
}

// The other members are built from *connection_, so the class must declare it ahead of them. Their
// requests may still wait in xcb's buffer, hence the flush.
X11Display::X11Display(std::unique_ptr<Connection> connection)
    : connection_(std::move(connection)),
      monitors_(*connection_),
      blank_cursor_(MakeBlankCursor(*connection_)),
      probe_window_(connection_->MakeWindow({0, 0, 1, 1}, XCB_EVENT_MASK_STRUCTURE_NOTIFY)),
      keyboard_(*connection_),
      drop_target_(*connection_) {
  connection_->Flush();
}

// The pointer is good only until Remove erases the entry, so it must not be kept beyond the lock.
NativeWindow* X11Display::Find(HWND handle) {
  const auto found = windows_.find(handle);
  return found != windows_.end() ? &found->second : nullptr;
}

HWND X11Display::HandleOf(xcb_window_t id) const {
  for (const auto& [handle, window] : windows_) {
    if (window.id() == id) return handle;
  }
  return nullptr;
}

// Without a window manager the server answers it itself.
void X11Display::SendProbe() {
  constexpr uint16_t kWidest = 4096;
  // The width has to change each time, because the server reports no configuration that stays the
  // same. It runs from 1 to 4096 and starts over: 4095 gives 4096, and 4096 gives 1.
  probe_width_ = probe_width_ % kWidest + 1;
  is_probing_ = true;
  const uint32_t width = probe_width_;
  xcb_configure_window(connection_->xcb(), probe_window_, XCB_CONFIG_WINDOW_WIDTH, &width);
}

void X11Display::Show(HWND handle, const Appearance& appearance) {
  const Turn turn(*this);
  if (!IsWindow(handle)) return;  // another thread has destroyed it meanwhile
  const auto [entry, is_new] = windows_.try_emplace(handle, *connection_, appearance.bounds);
  // ShowCursor reaches only the windows that exist when it is called, so a new one catches up
  // here.
  if (is_new && !shows_cursor_) entry->second.SetCursor(blank_cursor_);
  if (is_new && connection_->IsLost()) ReportCloseRequest(handle);
  // The probe follows the window's own requests on the same connection, so the server comes to it
  // after them.
  if (entry->second.Show(appearance, monitors_.Get())) SendProbe();
}

void X11Display::SetIcon(HWND handle, const Icon& icon) {
  const Turn turn(*this);
  if (NativeWindow* const window = Find(handle)) window->SetIcon(icon);
}

void X11Display::Remove(HWND handle) {
  const Turn turn(*this);
  if (focus_ == handle) keyboard_.OnKeyboardLost();
  // No role may go on naming a handle that is gone. No ungrab is sent, since the server itself
  // ends a grab whose window no longer shows.
  for (HWND* const role : {&focus_, &capture_, &grab_}) {
    if (*role == handle) *role = nullptr;
  }
  windows_.erase(handle);
}

// The lock covers only the search. The shared pointer keeps the canvas alive if Remove runs
// meanwhile, and a long drawing holds up nobody else.
void X11Display::ShowPicture(HWND handle, std::span<const uint32_t> pixels, uint32_t width) {
  std::shared_ptr<Canvas> canvas;
  {
    std::lock_guard guard(lock_);
    if (const NativeWindow* const window = Find(handle)) canvas = window->canvas();
  }
  if (canvas) canvas->Show(pixels, width);
}

void X11Display::RequestFocus(HWND handle) {
  const Turn turn(*this);
  if (NativeWindow* const window = Find(handle)) window->RequestFocus();
  // The program may have given up a focus that the desktop never took away.
  if (focus_ == handle) ReportFocus(handle);
}

void X11Display::Capture(HWND handle) {
  const Turn turn(*this);
  capture_ = handle;
  UpdateGrab();
}

// Only while the window has the keyboard, so that a program that hangs cannot keep the user's
// pointer. A grab fails while the window manager has one; it is tried again at the next movement.
void X11Display::UpdateGrab() {
  const HWND wanted = capture_ == focus_ && !is_keyboard_away_ ? capture_ : nullptr;
  // After a failed grab grab_ is null while wanted is not, so the next call gets past this line
  // and tries again. If the focus goes from the capturing window to another, wanted is null and
  // the old grab is released.
  if (wanted == grab_) return;
  xcb_connection_t* const xcb = connection_->xcb();
  if (grab_) xcb_ungrab_pointer(xcb, XCB_CURRENT_TIME);
  grab_ = nullptr;
  const NativeWindow* const window = Find(wanted);
  if (!window) return;
  const auto reply = connection_->Await(
      xcb_grab_pointer_reply,
      xcb_grab_pointer(xcb, /*owner_events=*/false, window->id(), NativeWindow::kPointerEvents,
                       XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC, /*confine_to=*/XCB_NONE,
                       /*cursor=*/XCB_NONE, XCB_CURRENT_TIME));
  if (reply && reply->status == XCB_GRAB_STATUS_SUCCESS) grab_ = wanted;
}

void X11Display::ShowCursor(bool show) {
  const Turn turn(*this);
  shows_cursor_ = show;
  // Without one of its own a window has the desktop's arrow.
  const xcb_cursor_t cursor = show ? xcb_cursor_t{XCB_NONE} : blank_cursor_;
  for (auto& [handle, window] : windows_) window.SetCursor(cursor);
}

std::optional<POINT> X11Display::FindPointer() {
  const auto reply = connection_->Await(xcb_query_pointer_reply,
                                        xcb_query_pointer(connection_->xcb(), connection_->root()));
  if (!reply) return std::nullopt;
  return POINT{reply->root_x, reply->root_y};
}

void X11Display::MovePointer(POINT position) {
  const Turn turn(*this);
  const xcb_void_cookie_t request =
      xcb_warp_pointer(connection_->xcb(), XCB_NONE, connection_->root(), 0, 0, 0, 0,
                       static_cast<int16_t>(position.x), static_cast<int16_t>(position.y));
  // X events carry the number of the last request the server had handled, so this one marks off
  // what happened before the move.
  pointer_request_ = request.sequence;
  MessageQueue::OfThisThread()->ForgetMoves();
}

void X11Display::Beep() {
  // 0 rings at the base volume, not silently.
  xcb_bell(connection_->xcb(), 0);
  connection_->Flush();
}

}  // namespace compat::x11
