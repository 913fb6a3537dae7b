// Listeners that do anything to their window from inside every kind of event, against a plain
// model.
#include <gtest/gtest.h>
#include <orvane/ui/win32_windowed_app_context.h>
#include <orvane/ui/window.h>

#include <algorithm>
#include <array>
#include <functional>
#include <list>
#include <random>
#include <set>

#include "testing/long_tests.h"
#include "user/input.h"

namespace orvane::ui {
namespace {

constexpr int kListenerCount = 6;

// Passes every event on with a number for its kind.
struct Listener final : WindowListener, WindowInputListener {
  // The numbers from kDpi on index the messages in Real::Happen. Seven input kinds start at
  // kFirstInput = 7, which makes 14 in all.
  enum Kind {
    kOpened,
    kClosing,
    kDpi,
    kSize,
    kFocus,
    kNoFocus,
    kDrop,
    kFirstInput,
    kKindCount = 14
  };

  // Events without a handled flag pass null for it.
  void OnOpened(UISetupEvent&) override { hear(kOpened, nullptr); }
  void OnClosing(UIEvent&) override { hear(kClosing, nullptr); }
  void OnDpiChanged(UISetupEvent&) override { hear(kDpi, nullptr); }
  void OnResize(UISetupEvent&) override { hear(kSize, nullptr); }
  void OnGotFocus(UISetupEvent&) override { hear(kFocus, nullptr); }
  void OnLostFocus(UISetupEvent&) override { hear(kNoFocus, nullptr); }
  void OnFileDrop(FileDropEvent&) override { hear(kDrop, nullptr); }
  void OnKeyDown(KeyEvent& event) override { hear(kFirstInput, &event.handled); }
  void OnKeyUp(KeyEvent& event) override { hear(kFirstInput + 1, &event.handled); }
  void OnKeyChar(KeyEvent& event) override { hear(kFirstInput + 2, &event.handled); }
  void OnMouseMove(MouseEvent& event) override { hear(kFirstInput + 3, &event.handled); }
  void OnMouseDown(MouseEvent& event) override { hear(kFirstInput + 4, &event.handled); }
  void OnMouseUp(MouseEvent& event) override { hear(kFirstInput + 5, &event.handled); }
  void OnMouseWheel(MouseEvent& event) override { hear(kFirstInput + 6, &event.handled); }

  std::function<void(int kind, bool* handled)> hear;
};

struct Call {
  int kind;
  int listener;
  bool operator==(const Call&) const = default;
};

// Does the same random things to a real window or to the model, and writes down who is called.
class Subject {
 public:
  // Both subjects draw from the same seed, so they act alike for as long as they call the same
  // listeners in the same order. One difference in the calls makes the rest drift apart.
  explicit Subject(uint32_t seed) : random_(seed) {}
  virtual ~Subject() = default;

  std::vector<Call> Play() {
    for (int i = 0; i < kListenerCount; ++i) {
      Add(i);
      AddInput(i, random_() % 3);
    }
    // Reopens the window before each event in case it has been closed, and ends early once it is
    // destroyed.
    for (int step = 0; step < 30 && exists_; ++step) {
      Open();
      if (exists_) Cause();
    }
    return calls_;
  }

 protected:
  // Whether the listener has handled it.
  bool Hear(int kind, int listener) {
    calls_.push_back({kind, listener});
    // Bounds the cascade: past 2000 calls listeners do nothing more and draw no more numbers.
    if (calls_.size() > 2000) return true;
    ++depth_;
    while (exists_ && random_() % 2) Act();
    --depth_;
    // One in eight is handled. The number is drawn for other events as well, which keeps the two
    // subjects in step.
    return random_() % 8 == 0;
  }

  virtual void Add(int listener) = 0;
  virtual void Remove(int listener) = 0;
  virtual void AddInput(int listener, size_t z_order) = 0;
  virtual void RemoveInput(int listener) = 0;
  virtual void Open() = 0;
  virtual void Close() = 0;
  virtual void Delete() = 0;
  virtual void Happen(int kind) = 0;  // from kDpi on

  bool exists_ = true;
  int depth_ = 0;

 private:
  void Cause() {
    // Leaves out kOpened and kClosing, which come from Open and Close.
    Happen(Listener::kDpi + int(random_() % (Listener::kKindCount - Listener::kDpi)));
  }

  void Act() {
    const int listener = int(random_() % kListenerCount);
    // Odds out of 400: 120 to add, 60 to remove, 120 and 50 for the same with input, 30 for a
    // nested event, 10 to open, 9 to close and 1 to delete.
    const uint32_t choice = random_() % 400;
    if (choice < 120) return Add(listener);
    if (choice < 180) return Remove(listener);
    if (choice < 300) return AddInput(listener, random_() % 3);
    if (choice < 350) return RemoveInput(listener);
    // Events nest at most three deep by this way.
    if (choice < 380) return depth_ < 3 ? Cause() : void();
    if (choice < 390) return Open();
    if (choice < 399) return Close();
    // Cleared first, so that the loops further up the stack stop after a deletion from inside a
    // handler.
    exists_ = false;
    Delete();
  }

  std::mt19937 random_;
  std::vector<Call> calls_;
};

class Real final : public Subject {
 public:
  Real(uint32_t seed, WindowedAppContext& context)
      : Subject(seed), window_(Window::Create(context, "", 100, 100)) {
    for (int i = 0; i < kListenerCount; ++i) {
      listeners_[i].hear = [this, i](int kind, bool* handled) {
        // Hear comes first in the condition because it does the recording and the acting; kinds
        // without a flag need it too.
        if (Hear(kind, i) && handled) *handled = true;
      };
    }
  }

 private:
  void Add(int i) override { window_->AddListener(&listeners_[i]); }
  void Remove(int i) override { window_->RemoveListener(&listeners_[i]); }
  void AddInput(int i, size_t z_order) override {
    window_->AddInputListener(&listeners_[i], z_order);
  }
  void RemoveInput(int i) override { window_->RemoveInputListener(&listeners_[i]); }
  void Open() override { window_->Open(); }
  void Close() override { window_->SendCloseRequest(); }
  void Delete() override { window_.reset(); }

  void Happen(int kind) override {
    constexpr UINT kMessages[] = {WM_DPICHANGED, WM_SIZE,        WM_SETFOCUS,  WM_KILLFOCUS,
                                  WM_DROPFILES,  WM_KEYDOWN,     WM_KEYUP,     WM_CHAR,
                                  WM_MOUSEMOVE,  WM_LBUTTONDOWN, WM_LBUTTONUP, WM_MOUSEWHEEL};
    const auto hwnd = static_cast<HWND>(window_->GetNativeWindowHandle());
    // A closed window has no handle, and nothing happens to it.
    if (!hwnd) return;
    if (kind == Listener::kSize) {
      // The width grows each time, since a size that stays the same would send no event.
      SetWindowPos(hwnd, nullptr, 0, 0, ++width_, 100, SWP_NOMOVE | SWP_NOACTIVATE);
    } else if (MSG drop; kind == Listener::kDrop) {
      compat::ReportDrop(hwnd, {u"/a"});
      // The drop arrives as a posted message. Taking it from the queue at once makes it happen
      // within this step, as the model expects.
      if (PeekMessageW(&drop, hwnd, WM_DROPFILES, WM_DROPFILES, PM_REMOVE)) DispatchMessageW(&drop);
    } else {
      SendMessageW(hwnd, kMessages[kind - Listener::kDpi], 0, 0);
    }
  }

  std::array<Listener, kListenerCount> listeners_;
  // Declared after the listeners and so destroyed before them: they outlive the window that points
  // to them.
  std::unique_ptr<Window> window_;
  int width_ = 100;
};

// Every dispatch has a list of those still to be told, which adding and removing keep up to date.
class Model final : public Subject {
 public:
  using Subject::Subject;

 private:
  struct Entry {
    int listener;
    size_t z_order = 0;
  };
  using Line = std::list<Entry>;  // in the order of telling
  struct Dispatch {
    bool is_input;
    Line waiting;
    size_t z_order = SIZE_MAX;  // of the one being told
  };

  // Input goes in front of the first entry with the same or a lower z_order: 1 into 2, 1, 0 gives
  // 2, new 1, 1, 0. Other listeners go to the end.
  static void Insert(Line& line, Entry entry, bool is_input) {
    const auto is_behind = [&](const Entry& other) {
      return is_input && other.z_order <= entry.z_order;
    };
    line.insert(std::ranges::find_if(line, is_behind), entry);
  }
  void Enter(Entry entry, bool is_input) {
    for (const Entry& known : lines_[is_input]) {
      // The same listener at the same z_order keeps its place. Plain listeners have z_order 0, so
      // adding one twice changes nothing.
      if (known.listener == entry.listener && known.z_order == entry.z_order) return;
    }
    Leave(entry.listener, is_input);
    Insert(lines_[is_input], entry, is_input);
    for (Dispatch& dispatch : dispatches_) {
      // An input listener at or above the one being told has missed its turn in that dispatch;
      // lower ones and plain listeners still get theirs.
      if (dispatch.is_input != is_input || (is_input && entry.z_order >= dispatch.z_order))
        continue;
      Insert(dispatch.waiting, entry, is_input);
    }
  }
  void Leave(int listener, bool is_input) {
    const auto is_it = [&](const Entry& entry) { return entry.listener == listener; };
    lines_[is_input].remove_if(is_it);
    // A removed listener must not be called by a dispatch already under way, however deep it is
    // nested.
    for (Dispatch& dispatch : dispatches_) {
      if (dispatch.is_input == is_input) dispatch.waiting.remove_if(is_it);
    }
  }

  void Tell(int kind) {
    const bool is_input = kind >= Listener::kFirstInput;
    // The dispatch works on its own copy of the line. The list keeps this reference valid while
    // nested calls add more dispatches.
    Dispatch& dispatch = dispatches_.emplace_back(Dispatch{is_input, lines_[is_input]});
    while (exists_ && is_open_ && !dispatch.waiting.empty()) {
      const Entry entry = dispatch.waiting.front();
      dispatch.waiting.pop_front();
      dispatch.z_order = entry.z_order;
      // Hear has to come first, since it is the call itself; only input events stop when handled.
      if (Hear(kind, entry.listener) && is_input) break;
    }
    dispatches_.pop_back();
  }

  void Add(int i) override { Enter({i}, false); }
  void Remove(int i) override { Leave(i, false); }
  void AddInput(int i, size_t z_order) override { Enter({i, z_order}, true); }
  void RemoveInput(int i) override { Leave(i, true); }
  // Nothing to free: exists_ is already false and ends the loops.
  void Delete() override {}

  void Open() override {
    // Same rule as the real window: closed from inside an event, it can't open again until the
    // last dispatch is over.
    if (is_open_ || !dispatches_.empty()) return;
    is_open_ = has_focus_ = true;
    // If a listener closes the window on the way, Tell finds it closed and the remaining kinds
    // reach nobody.
    for (const int kind : {Listener::kOpened, Listener::kDpi, Listener::kSize}) Tell(kind);
    if (has_focus_) Tell(Listener::kFocus);
  }
  void Close() override {
    // is_closing_ swallows a close requested while closing. The test for an open window comes
    // first, so the mark is not set on a closed one.
    if (!is_open_ || std::exchange(is_closing_, true)) return;
    Happen(Listener::kNoFocus);
    Tell(Listener::kClosing);
    // The window counts as open until here, or Tell would not deliver the two events above.
    is_open_ = is_closing_ = false;
  }
  void Happen(int kind) override {
    const bool is_about_focus = kind == Listener::kFocus || kind == Listener::kNoFocus;
    const bool gains = kind == Listener::kFocus;
    // A focus event is told only if the focus really changes; the exchange also stores the new
    // state.
    if (!is_about_focus || std::exchange(has_focus_, gains) != gains) Tell(kind);
  }

  Line lines_[2];
  std::list<Dispatch> dispatches_;
  bool is_open_ = false;
  bool is_closing_ = false;
  bool has_focus_ = false;
};

TEST(WindowEvents, NoListenerIsSkippedRepeatedOrCalledAfterItsRemoval) {
  Win32WindowedAppContext context(GetModuleHandleW(nullptr), SW_SHOWNORMAL);
  std::set<int> kinds;
  for (int seed = 0; seed < orvane::testing::Rounds(1000, 100'000); ++seed) {
    const std::vector<Call> calls = Real(seed, context).Play();
    // Compares the whole sequence of calls, so a listener that is skipped, repeated, out of order
    // or called after its removal shows up under its seed.
    ASSERT_TRUE(calls == Model(seed).Play()) << "seed " << seed;
    for (const Call& call : calls) kinds.insert(call.kind);
  }
  // Makes sure that the random play has reached all 14 kinds, or a kind that is never sent would
  // pass unnoticed.
  EXPECT_EQ(kinds.size(), size_t{Listener::kKindCount});
}

}  // namespace
}  // namespace orvane::ui
