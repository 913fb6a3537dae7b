/*
 * Runs an X server without a screen and, if asked, a window manager as child processes, then plays
 * the user against them. Questions about windows, focus and pixels go over a private xcb
 * connection, as do pasted text and drops, while keys, clicks and close requests go through
 * command line tools that find the server by DISPLAY. The server must come first, since its name
 * is known only once it has started. Waiting is done by polling in Await, which goes on
 * dispatching the calling thread's messages so that windows under test can react meanwhile.
 */
#include "test_desktop.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <winuser.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <stdexcept>
#include <thread>
#include <vector>

#include "user/display.h"
#include "user/x11/connection.h"

namespace compat {
namespace {

using std::to_string;
using namespace std::chrono_literals;

void Require(bool condition, const std::string& what) {
  if (!condition) throw std::runtime_error("Test desktop: " + what);
}

std::string ReadToEnd(FILE* stream) {
  std::string text;
  // An int, so that EOF stays distinct from the byte 0xFF.
  for (int c; (c = std::fgetc(stream)) != EOF;) text += static_cast<char>(c);
  return text;
}

// Events of other types that come first are dropped, since each poll replaces the last result. The
// flush is needed because polling does not send what xcb still has in its buffer, and the awaited
// event may be the answer to just that.
x11::Owned<xcb_generic_event_t> AwaitEvent(x11::Connection& connection, uint8_t type) {
  x11::Owned<xcb_generic_event_t> event;
  connection.Flush();
  Require(Await([&] {
            event.reset(xcb_poll_for_event(connection.xcb()));
            return event && x11::TypeOf(*event) == type;
          }),
          "no event of type " + to_string(type));
  return event;
}

// 0 for the root, and for a window that is gone.
xcb_window_t ParentOf(x11::Connection& x, xcb_window_t window) {
  const auto tree = x.Await(xcb_query_tree_reply, xcb_query_tree(x.xcb(), window));
  return tree ? tree->parent : 0;
}

using SelectionRequest = xcb_selection_request_event_t;

// Takes only what has already arrived and does not wait, so nothing now may still mean a request
// later. Requests to other owners, such as the window of an earlier Paste, are dropped with all
// other events.
std::optional<SelectionRequest> PollSelectionRequest(x11::Connection& x, xcb_window_t owner) {
  while (const x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(x.xcb())}) {
    if (x11::TypeOf(*event) != XCB_SELECTION_REQUEST) continue;
    const auto& request = x11::As<SelectionRequest>(*event);
    if (request.owner == owner) return request;
  }
  return std::nullopt;
}

// False when it asks for another type, which is refused.
bool Answer(x11::Connection& x, const SelectionRequest& request, std::string_view type,
            std::string_view content) {
  const bool is_taken = request.target == x.Atom(type);
  if (is_taken) {
    xcb_change_property(x.xcb(), XCB_PROP_MODE_REPLACE, request.requestor, request.property,
                        request.target, 8, static_cast<uint32_t>(content.size()), content.data());
  }
  // Sent after the property is written, because the requestor reads the property as soon as it is
  // told. A property of None tells it that the request is refused.
  x.Send(
      request.requestor, XCB_EVENT_MASK_NO_EVENT,
      xcb_selection_notify_event_t{.response_type = XCB_SELECTION_NOTIFY,
                                   .time = request.time,
                                   .requestor = request.requestor,
                                   .selection = request.selection,
                                   .target = request.target,
                                   .property = is_taken ? request.property : xcb_atom_t{XCB_NONE}});
  x.Flush();
  return is_taken;
}

}  // namespace

// Each round handles one message at most, then asks the condition. It sleeps only when the queue
// was empty, so a burst of messages is worked off without delay. The condition is asked at least
// once and not again after it has held, so it may have effects of its own, as those in Paste do.
bool Await(const std::function<bool()>& condition) {
  const auto deadline = std::chrono::steady_clock::now() + 3min;
  do {
    // A window may want to paint for ever, so the condition is asked after each message.
    MSG message;
    const bool has_message = PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);
    if (has_message) DispatchMessageW(&message);
    if (condition()) return true;
    if (!has_message) std::this_thread::sleep_for(1ms);
  } while (std::chrono::steady_clock::now() < deadline);
  return false;
}

class TestDesktop::Child {
 public:
  // Its standard output goes to `output`, or nowhere.
  Child(const std::string& command, int ending_signal, int output = -1)
      : ending_signal_(ending_signal) {
    // With exec the shell gives way to the command, so id_ is the command itself and signals reach
    // it rather than a shell in between.
    const std::string line = "exec " + command + (output < 0 ? " >/dev/null" : "") + " 2>/dev/null";
    id_ = fork();
    Require(id_ >= 0, "cannot start " + command);
    if (id_ != 0) return;
    // The setting outlasts the exec. The kernel sends the signal when the thread that forked ends,
    // not only the process, so that thread has to live as long as the child is needed.
    prctl(PR_SET_PDEATHSIG, ending_signal);
    // The copy lacks the close-on-exec flag of the pipe's own ends, so it alone stays open in the
    // command.
    if (output >= 0) dup2(output, STDOUT_FILENO);
    execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
    // Reached only when the shell cannot be run. Unlike exit, it does not flush stdio buffers
    // copied from the parent or run its exit handlers.
    _exit(1);
  }
  // Returns only when the process has gone. SIGKILL, which the window manager gets, also ends a
  // process that is paused; SIGTERM would stay pending there until it is resumed.
  ~Child() {
    kill(id_, ending_signal_);
    waitpid(id_, nullptr, 0);
  }

  void Pause() const {
    kill(id_, SIGSTOP);
    // WUNTRACED makes this return on a stop as well as on an end, so the process really stands
    // still afterwards.
    waitpid(id_, nullptr, WUNTRACED);
  }
  void Resume() const { kill(id_, SIGCONT); }

 private:
  int ending_signal_;
  pid_t id_;
};

TestDesktop::TestDesktop(const TestDesktopOptions& options) {
  StartServer(options);
  if (options.has_window_manager) StartWindowManager();
  // Set after both have started: if one of them throws, the destructor does not run and nothing
  // would unset it. The window manager gets the name on its own command line.
  setenv("DISPLAY", name_.c_str(), /*overwrite=*/true);
  ForgetDisplay();
}

// The members go afterwards, in reverse order of declaration: the connection, the window manager
// and last the server they both need.
TestDesktop::~TestDesktop() {
  unsetenv("DISPLAY");
  ForgetDisplay();
}

// The child's standard output is the pipe. The redirections first copy it to descriptor 3, where
// the server writes its number, and then send standard output to /dev/null; the other way round, 3
// would lead there too.
void TestDesktop::StartServer(const TestDesktopOptions& options) {
  int ends[2];
  Require(pipe2(ends, O_CLOEXEC) == 0, "no pipe");
  // It chooses a free number and writes it when it is ready. It is given time to remove its socket.
  server_ = std::make_unique<Child>(
      "Xvfb -displayfd 3 -nolisten tcp -noreset -screen 0 " + to_string(options.size.cx) + 'x' +
          to_string(options.size.cy) + 'x' + to_string(options.depth) +
          (options.has_shared_memory ? "" : " -extension MIT-SHM") + " 3>&1 >/dev/null",
      SIGTERM, ends[1]);
  // Only the child may hold the writing end now. If it dies without a word, read returns 0 and the
  // loop ends instead of hanging. A server that writes "7" and a newline gives the name ":7".
  close(ends[1]);
  name_ = ":";
  for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) name_ += c;
  close(ends[0]);
  connection_ = x11::Connection::Open(name_.c_str());
  Require(connection_ != nullptr, "Xvfb does not start");
  // XFIXES wants the version agreed before its other requests, and IsCursorVisible makes one.
  connection_->Await(xcb_xfixes_query_version_reply,
                     xcb_xfixes_query_version(connection_->xcb(), 4, 0));
}

void TestDesktop::StartWindowManager() {
  const char* const other = std::getenv("VEYRA_WINDOW_MANAGER");
  // With the system's settings, not those of whoever runs the test.
  window_manager_ = std::make_unique<Child>(
      "env DISPLAY=" + name_ + " XDG_CONFIG_HOME=/dev/null XDG_CACHE_HOME=/dev/null " +
          (other ? other : "openbox"),
      SIGKILL);
  x11::Connection& x = *connection_;
  // A window manager that follows the EWMH convention puts this property on the root window.
  Require(Await([&] { return !x.GetWords(x.root(), "_NET_SUPPORTING_WM_CHECK").empty(); }),
          "openbox does not start");
  AwaitWindowManager();  // it says so a while before it listens
}

// The window manager answers by setting a property on the window that asked. Each call makes a new
// window, since the property left on an old one would end the wait at once.
void TestDesktop::AwaitWindowManager() const {
  x11::Connection& x = *connection_;
  // Asked again and again, since one that has just started may overlook it.
  const xcb_window_t window = x.MakeWindow({0, 0, 1, 1}, XCB_EVENT_MASK_NO_EVENT);
  Require(Await([&] {
            x.AskWindowManager(window, "_NET_REQUEST_FRAME_EXTENTS", {});
            return !x.GetWords(window, "_NET_FRAME_EXTENTS").empty();
          }),
          "openbox does not answer");
}

void TestDesktop::EndServer() {
  server_.reset();
}

void TestDesktop::PauseWindowManager() const {
  // Not at a moment when it has grabbed the server, which would then answer nobody.
  for (;;) {
    window_manager_->Pause();
    // xset is a client of its own and gets no answer during a grab, so timeout stops it and
    // reports 124. The closing echo succeeds either way, which keeps Run from throwing.
    if (Run("timeout 3 xset q >/dev/null; echo $?") != "124\n") return;
    window_manager_->Resume();
    FocusedWindow();  // is answered when the grab is over
  }
}

void TestDesktop::ResumeWindowManager() const {
  window_manager_->Resume();
}

void TestDesktop::EndWindowManager() {
  window_manager_.reset();
}

// The status is that of the last command in the line, and any but 0 throws. The output is read to
// its end before pclose, so a command that writes much is not cut off.
std::string TestDesktop::Run(const std::string& command) const {
  FILE* const stream = popen(("export LC_ALL=C.UTF-8; " + command).c_str(), "re");
  Require(stream, "cannot start " + command);
  const std::string output = ReadToEnd(stream);
  Require(pclose(stream) == 0, "this failed: " + command);
  return output;
}

// Searches depth first, a window's own name before those below it, since a window manager may put
// ours inside a frame. A window that does not show is skipped with its whole branch, and so is one
// that goes away between the questions. Among several matches under one parent the lowest in the
// stack wins, as the server lists children from bottom to top.
TestDesktop::WindowId TestDesktop::FindWindowBelow(WindowId parent, std::string_view title) const {
  x11::Connection& x = *connection_;
  const auto tree = x.Await(xcb_query_tree_reply, xcb_query_tree(x.xcb(), parent));
  if (!tree) return 0;
  for (const WindowId child : std::span(xcb_query_tree_children(tree.get()), tree->children_len)) {
    const auto attributes =
        x.Await(xcb_get_window_attributes_reply, xcb_get_window_attributes(x.xcb(), child));
    if (!attributes || attributes->map_state != XCB_MAP_STATE_VIEWABLE) continue;
    const std::string name = x.GetText(child, "_NET_WM_NAME");
    if (!name.empty() && name.starts_with(title)) return child;
    if (const WindowId found = FindWindowBelow(child, title)) return found;
  }
  return 0;
}

TestDesktop::WindowId TestDesktop::FindWindow(std::string_view title) const {
  return FindWindowBelow(connection_->root(), title);
}

TestDesktop::WindowId TestDesktop::AwaitWindow(std::string_view title) const {
  WindowId window = 0;
  Require(Await([&] {
            // Some programs pass the focus on to a window without a name inside their own.
            for (window = FocusedWindow(); window; window = ParentOf(*connection_, window)) {
              if (connection_->GetText(window, "_NET_WM_NAME").starts_with(title)) return true;
            }
            return false;
          }),
          "no window with the focus is called " + std::string(title));
  return window;
}

// Also serves as a barrier: the server handles one client's requests in order, so this answer
// comes after all earlier ones are done.
TestDesktop::WindowId TestDesktop::FocusedWindow() const {
  const auto reply =
      connection_->Await(xcb_get_input_focus_reply, xcb_get_input_focus(connection_->xcb()));
  return reply ? reply->focus : 0;
}

RECT TestDesktop::BoundsOf(WindowId window) const {
  return connection_->BoundsOf(window).value_or(RECT{});
}

bool TestDesktop::HasState(WindowId window, std::string_view state) const {
  const std::vector<uint32_t> states = connection_->GetWords(window, "_NET_WM_STATE");
  return std::ranges::count(states, connection_->Atom(state)) != 0;
}

void TestDesktop::Press(const std::string& keys) const {
  Run("xdotool key " + keys);
}

// Becomes the clipboard's owner through a new window, then waits to be asked for the text. A
// program may first ask for a type such as TARGETS; that is refused and the wait goes on until it
// asks for UTF8_STRING.
void TestDesktop::Paste(std::string_view text, const std::string& keys) const {
  x11::Connection& x = *connection_;
  // Any answer says that the server is through with what came before, and so with it before the
  // keys, which take another connection.
  const auto await_server = [this] { FocusedWindow(); };
  const xcb_window_t owner = x.MakeWindow({0, 0, 1, 1}, XCB_EVENT_MASK_NO_EVENT);
  xcb_set_selection_owner(x.xcb(), owner, x.Atom("CLIPBOARD"), XCB_CURRENT_TIME);
  await_server();

  std::chrono::steady_clock::time_point next_attempt;
  Require(Await([&] {
            // Looked at before the keys are pressed again, so a late request caused by the last
            // press is answered without another one. The first press comes at once, since
            // next_attempt starts at the clock's zero; later ones follow a second after the last
            // has finished.
            if (const auto request = PollSelectionRequest(x, owner)) {
              return Answer(x, *request, "UTF8_STRING", text);
            }
            if (std::chrono::steady_clock::now() >= next_attempt) {
              Press(keys);
              next_attempt = std::chrono::steady_clock::now() + 1s;
            }
            return false;
          }),
          "nobody takes the clipboard's text");
  await_server();
}

void TestDesktop::MovePointer(WindowId window, POINT position) const {
  const RECT bounds = BoundsOf(window);
  Run("xdotool mousemove " + to_string(bounds.left + position.x) + ' ' +
      to_string(bounds.top + position.y));
}

void TestDesktop::Click(WindowId window, POINT position, int button) const {
  MovePointer(window, position);
  Run("xdotool click --delay 0 " + to_string(button));
}

// The request goes to the window manager, so one must be running. With -i wmctrl takes a number
// instead of a title.
void TestDesktop::Close(WindowId window) const {
  Run("wmctrl -i -c " + to_string(window));
}

// Plays the source's side of the XDND protocol: enter, position, the target's consent, drop,
// handing over the data, and the target's report. False when the window does not take drops or
// declines at either answer; an answer that never comes throws.
bool TestDesktop::Drop(WindowId window, std::string_view uri_list) const {
  x11::Connection& x = *connection_;
  if (x.GetWords(window, "XdndAware").empty()) return false;
  const xcb_window_t source = x.MakeWindow({0, 0, 1, 1}, XCB_EVENT_MASK_NO_EVENT);
  // Both answers, to the position and to the drop, carry consent in bit 0 of their second word, so
  // this reads either one.
  const auto await_acceptance = [&] {
    const auto answer = AwaitEvent(x, XCB_CLIENT_MESSAGE);
    return x11::As<xcb_client_message_event_t>(*answer).data.data32[1] & 1;
  };
  // The version stands in the top byte, here 0x05000000. Bit 0 stays clear, which says that the
  // types all fit in the message itself.
  constexpr uint32_t kVersion = 5 << 24;
  xcb_set_selection_owner(x.xcb(), source, x.Atom("XdndSelection"), XCB_CURRENT_TIME);
  x.Tell(window, "XdndEnter", {source, kVersion, x.Atom("text/plain"), x.Atom("text/uri-list")});
  x.Tell(window, "XdndPosition", {source, 0, 0, XCB_CURRENT_TIME, x.Atom("XdndActionCopy")});
  if (!await_acceptance()) return false;

  x.Tell(window, "XdndDrop", {source, 0, XCB_CURRENT_TIME});
  const auto event = AwaitEvent(x, XCB_SELECTION_REQUEST);
  Require(Answer(x, x11::As<SelectionRequest>(*event), "text/uri-list", uri_list),
          "the window asks for another type");
  return await_acceptance();
}

Image TestDesktop::ReadPixels(WindowId window, const RECT& area) const {
  Image image{static_cast<uint32_t>(WidthOf(area)), static_cast<uint32_t>(HeightOf(area))};
  const auto reply = connection_->Await(
      xcb_get_image_reply,
      xcb_get_image(connection_->xcb(), XCB_IMAGE_FORMAT_Z_PIXMAP,
                    window ? window : connection_->root(), static_cast<int16_t>(area.left),
                    static_cast<int16_t>(area.top), static_cast<uint16_t>(image.width),
                    static_cast<uint16_t>(image.height), /*plane_mask=*/~0u));
  Require(reply != nullptr, "the window is not wholly on the screen");
  // Takes four bytes for each pixel and no padding between rows, as the server lays them out at a
  // depth of 24 or 32.
  const auto* const pixels = reinterpret_cast<const uint32_t*>(xcb_get_image_data(reply.get()));
  image.pixels.assign(pixels, pixels + size_t{image.width} * image.height);
  // At a depth of 24 the top byte means nothing, so it is made opaque: 0x00336699 becomes
  // 0xFF336699.
  for (uint32_t& pixel : image.pixels) pixel |= 0xFF000000;
  return image;
}

Image TestDesktop::Screenshot(WindowId window) const {
  const RECT bounds = BoundsOf(window ? window : connection_->root());
  // Bounds are on the screen but ReadPixels counts from the window's corner, so only the size is
  // used: {100, 50, 500, 350} reads {0, 0, 400, 300}.
  return ReadPixels(window, {0, 0, WidthOf(bounds), HeightOf(bounds)});
}

void TestDesktop::SaveScreenshot(WindowId window, const std::string& png_path) const {
  Require(SaveImage(Screenshot(window), png_path), "cannot write " + png_path);
}

uint32_t TestDesktop::PixelAt(WindowId window, POINT position) const {
  return ReadPixels(window, RectAt(position, {1, 1})).pixels.front() & 0xFFFFFF;
}

bool TestDesktop::IsCursorVisible() const {
  const auto cursor = connection_->Await(xcb_xfixes_get_cursor_image_reply,
                                         xcb_xfixes_get_cursor_image(connection_->xcb()));
  Require(cursor != nullptr, "no image of the cursor");
  const std::span pixels(xcb_xfixes_get_cursor_image_cursor_image(cursor.get()),
                         size_t{cursor->width} * cursor->height);
  // A hidden cursor still has an image, so its alpha in the top byte decides: one pixel that is
  // not fully transparent is enough.
  return std::ranges::any_of(pixels, [](uint32_t pixel) { return pixel >> 24 != 0; });
}

}  // namespace compat
