// A window's opening and closing, and how its events reach the listeners.
#include <orvane/ui/presenter.h>
#include <orvane/ui/window.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace orvane::ui {
namespace {

// The maps are keyed by order, so finding a listener by its pointer takes a walk through the
// values.
auto FindListener(auto& listeners, const auto* listener) {
  return std::ranges::find(listeners, listener, [](const auto& entry) { return entry.second; });
}

}  // namespace

// One event on its way. While there is any, a closed window stays closed, or the rest of the
// listeners would get an event of the window's former life.
class Window::Dispatch {
 public:
  Dispatch(Window& window, const Receiver& receiver) : window_(window), receiver_(receiver) {
    ++window_.dispatch_depth_;
  }
  ~Dispatch() {
    // A destroyed window takes its counter with it, so window_ must not be touched then.
    if (receiver_.IsWindowDestroyed()) return;
    // Events can nest. The outermost dispatch completes a close that FinishClose had to put off.
    if (--window_.dispatch_depth_ == 0 && window_.phase_ == Phase::kClosedAwaitingDispatch) {
      window_.phase_ = Phase::kClosed;
    }
  }

  // The receiver is asked first, since window_ may no longer exist.
  bool GoesOn() const { return !receiver_.IsWindowDestroyed() && window_.IsOpen(); }

 private:
  Window& window_;
  const Receiver& receiver_;
};

template <typename Event>
void Window::SendEventToListeners(void (WindowListener::*handler)(Event&), Event& event,
                                  Receiver& receiver) {
  const Dispatch dispatch(*this, receiver);
  // Remembers the last serial rather than an iterator, so handlers may add and remove listeners.
  // If 1 of 1, 2, 3 removes 2 and adds another as 4, then 3 and 4 follow. A newcomer thus still
  // gets the current event.
  for (uint64_t served = 0; dispatch.GoesOn();) {
    const auto next = listeners_.upper_bound(served);
    if (next == listeners_.end()) break;
    served = next->first;
    (next->second->*handler)(event);
  }
}

template <typename Event>
void Window::SendEventToInputListeners(void (WindowInputListener::*handler)(Event&), Event& event,
                                       Receiver& receiver) {
  const Dispatch dispatch(*this, receiver);
  // Walks the keys downwards: higher z_order first, and the latest added first within one z_order.
  // Keys (2, 1), (1, 2), (1, 3) are served as (2, 1), (1, 3), (1, 2). A listener added at or above
  // the place already served misses this event.
  for (InputKey served{SIZE_MAX, UINT64_MAX}; dispatch.GoesOn() && !event.handled;) {
    const auto above = input_listeners_.lower_bound(served);
    if (above == input_listeners_.begin()) break;
    const auto next = std::prev(above);
    served = next->first;
    (next->second->*handler)(event);
  }
}

void Window::AddListener(WindowListener* listener) {
  // Adding a listener again keeps its old place.
  if (FindListener(listeners_, listener) == listeners_.end()) listeners_[++last_serial_] = listener;
}

void Window::RemoveListener(WindowListener* listener) {
  const auto entry = FindListener(listeners_, listener);
  if (entry != listeners_.end()) listeners_.erase(entry);
}

// With an unchanged z_order the listener keeps its place. Otherwise it moves and gets a new
// serial, which puts it in front of the others at that z_order.
void Window::AddInputListener(WindowInputListener* listener, size_t z_order) {
  const auto entry = FindListener(input_listeners_, listener);
  if (entry != input_listeners_.end() && entry->first.z_order == z_order) return;
  RemoveInputListener(listener);
  input_listeners_[{z_order, ++last_serial_}] = listener;
}

void Window::RemoveInputListener(WindowInputListener* listener) {
  const auto entry = FindListener(input_listeners_, listener);
  if (entry != input_listeners_.end()) input_listeners_.erase(entry);
}

// False means that OpenImpl failed. True does not promise an open window: a listener may have
// closed or destroyed it, or it may be waiting in kClosedAwaitingDispatch. Callers that go on to
// use the window need a receiver.
bool Window::Open() {
  if (phase_ != Phase::kClosed) return true;
  // Forgets the former life, so that the first size reported counts as a change.
  physical_width_ = physical_height_ = 0;
  has_focus_ = false;
  phase_ = Phase::kOpening;
  Receiver receiver(this);
  if (!OpenImpl()) {
    phase_ = Phase::kClosed;
    return false;
  }
  if (receiver.IsWindowDestroyedOrClosed()) return true;

  phase_ = Phase::kOpen;
  UISetupEvent event{{this}, /*is_initial_setup=*/true};
  for (const auto handler :
       {&WindowListener::OnOpened, &WindowListener::OnDpiChanged, &WindowListener::OnResize}) {
    SendEventToListeners(handler, event, receiver);
    // Handlers may close or destroy the window, so this is asked again before the next event.
    if (receiver.IsWindowDestroyedOrClosed()) return true;
  }
  if (has_focus_) SendEventToListeners(&WindowListener::OnGotFocus, event, receiver);
  // The surface comes last, after the listeners have seen the opening.
  if (!receiver.IsWindowDestroyedOrClosed()) RebuildPresenterSurface(/*create=*/true);
  return true;
}

// Must come before the platform's teardown, and FinishClose after it. A window closed while still
// opening skips the events, as its listeners have not heard OnOpened either.
void Window::OnBeforeClose(Receiver& receiver) {
  if (phase_ == Phase::kOpen) {
    // Set before the events, so that a close requested by a listener ends at the return below.
    phase_ = Phase::kClosing;
    OnFocusUpdate(false, receiver);
    if (receiver.IsWindowDestroyed()) return;
    UIEvent event{this};
    SendEventToListeners(&WindowListener::OnClosing, event, receiver);
    if (receiver.IsWindowDestroyed()) return;
    // The presenter loses its surface after the listeners have heard OnClosing and before the
    // phase moves on to teardown.
    RebuildPresenterSurface(/*create=*/false);
  } else if (phase_ != Phase::kOpening) {
    return;
  }
  phase_ = Phase::kClosedTearingDown;
}

void Window::FinishClose() {
  if (phase_ != Phase::kClosedTearingDown) return;
  // A close from inside OnKeyDown finds a depth of 1 and waits. Until that dispatch ends, Open
  // does nothing.
  phase_ = dispatch_depth_ != 0 ? Phase::kClosedAwaitingDispatch : Phase::kClosed;
}

void Window::OnDpiChanged(UISetupEvent& event, Receiver& receiver) {
  SendEventToListeners(&WindowListener::OnDpiChanged, event, receiver);
}

// Returns whether the size changed, even if a listener has destroyed the window meanwhile, so the
// caller has to ask the receiver.
bool Window::OnActualSizeUpdate(uint32_t width, uint32_t height, Receiver& receiver) {
  if (width == physical_width_ && height == physical_height_) return false;
  physical_width_ = width;
  physical_height_ = height;
  // The presenter is told first; after the listeners there may be no window.
  if (surface_) presenter_->OnSurfaceResizeFromUIThread();
  UISetupEvent event{{this}};
  SendEventToListeners(&WindowListener::OnResize, event, receiver);
  return true;
}

void Window::OnFocusUpdate(bool focused, Receiver& receiver) {
  // The new state is stored before the event goes out, so listeners see it and a repeated report
  // sends nothing.
  if (std::exchange(has_focus_, focused) == focused) return;
  UISetupEvent event{{this}};
  SendEventToListeners(focused ? &WindowListener::OnGotFocus : &WindowListener::OnLostFocus, event,
                       receiver);
}

void Window::OnFileDrop(FileDropEvent& event, Receiver& receiver) {
  SendEventToListeners(&WindowListener::OnFileDrop, event, receiver);
}

// Input events stop at the first listener that sets event.handled, and the flag stays in the event
// for the caller.
void Window::OnKeyDown(KeyEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnKeyDown, event, receiver);
}
void Window::OnKeyUp(KeyEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnKeyUp, event, receiver);
}
void Window::OnKeyChar(KeyEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnKeyChar, event, receiver);
}
void Window::OnMouseDown(MouseEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnMouseDown, event, receiver);
}
void Window::OnMouseMove(MouseEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnMouseMove, event, receiver);
}
void Window::OnMouseUp(MouseEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnMouseUp, event, receiver);
}
void Window::OnMouseWheel(MouseEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnMouseWheel, event, receiver);
}
void Window::OnTouchEvent(TouchEvent& event, Receiver& receiver) {
  SendEventToInputListeners(&WindowInputListener::OnTouchEvent, event, receiver);
}

}  // namespace orvane::ui
