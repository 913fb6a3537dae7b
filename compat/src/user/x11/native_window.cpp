#include "native_window.h"

#include <errno.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "drop_target.h"
#include "kernel/text.h"

namespace compat::x11 {
namespace {

constexpr uint32_t kEvents = NativeWindow::kPointerEvents | XCB_EVENT_MASK_KEY_PRESS |
                             XCB_EVENT_MASK_KEY_RELEASE | XCB_EVENT_MASK_EXPOSURE |
                             XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_FOCUS_CHANGE |
                             XCB_EVENT_MASK_KEYMAP_STATE | XCB_EVENT_MASK_PROPERTY_CHANGE;

constexpr std::string_view kState = "_NET_WM_STATE";
constexpr std::string_view kFullscreen = "_NET_WM_STATE_FULLSCREEN";
constexpr std::string_view kFullWidth = "_NET_WM_STATE_MAXIMIZED_HORZ";
constexpr std::string_view kFullHeight = "_NET_WM_STATE_MAXIMIZED_VERT";
constexpr std::string_view kAbove = "_NET_WM_STATE_ABOVE";
constexpr uint32_t kFromApplication = 1;  // as the source of a request
constexpr uint32_t kNormalState = 1;
constexpr uint32_t kIconicState = 3;

// The properties WM_NORMAL_HINTS, WM_HINTS and _MOTIF_WM_HINTS.
struct SizeHints {
  static constexpr uint32_t kChosenPlaceAndSize = 0xF, kLimits = 0x30, kGravity = 0x200;
  uint32_t flags;
  POINT corner;
  SIZE size;
  SIZE smallest;
  SIZE largest;
  uint32_t unused[8];
  uint32_t gravity;
};
struct ManagerHints {
  static constexpr uint32_t kInputAndState = 0x3;
  uint32_t flags;
  uint32_t takes_input;
  uint32_t initial_state;
  uint32_t unused[6];
};
struct FrameHints {
  static constexpr uint32_t kDecorations = 0x2;
  uint32_t flags;
  uint32_t functions;
  uint32_t has_decorations;
  uint32_t unused[2];
};

template <typename Record>
auto WordsOf(const Record& record) {
  return std::bit_cast<std::array<uint32_t, sizeof(Record) / 4>>(record);
}

bool ManagesFullscreen(Connection& connection) {
  const std::vector<uint32_t> supported = connection.GetWords(connection.root(), "_NET_SUPPORTED");
  return std::ranges::count(supported, connection.Atom(kFullscreen)) != 0;
}

}  // namespace

NativeWindow::NativeWindow(Connection& connection, const RECT& bounds)
    : connection_(connection),
      id_(connection.MakeWindow(bounds, kEvents)),
      canvas_(std::make_shared<Canvas>(connection, id_)) {
  connection_.SetWords(id_, "WM_PROTOCOLS", "ATOM", {{connection_.Atom("WM_DELETE_WINDOW")}});
  const std::string name = std::string(program_invocation_short_name) + '\0';
  connection_.SetText(id_, "WM_CLASS", "STRING", name + name);
}

NativeWindow::~NativeWindow() {
  xcb_destroy_window(connection_.xcb(), id_);
}

bool NativeWindow::Show(const Appearance& appearance, const std::vector<Monitor>& monitors) {
  if (appearance.title != title_) SetTitle(appearance.title);
  if (std::exchange(accepts_files_, appearance.accepts_files) != appearance.accepts_files) {
    if (accepts_files_) {
      connection_.SetWords(id_, "XdndAware", "ATOM", {{DropTarget::kVersion}});
    } else {
      xcb_delete_property(connection_.xcb(), id_, connection_.Atom("XdndAware"));
    }
  }
  if (appearance.placement_number <= placement_number_) return false;
  placement_number_ = appearance.placement_number;

  const DWORD style = appearance.style;
  const bool is_fullscreen = IsFullscreen(monitors, appearance.bounds, style);
  Placement wanted{
      .bounds = appearance.bounds,
      .is_visible = (style & WS_VISIBLE) != 0,
      .has_frame = HasFrame(style),
      // Tiling window managers leave alone what has one size only.
      .is_resizable = is_fullscreen || style & WS_THICKFRAME,
      .is_minimized = (style & WS_MINIMIZE) != 0,
      .is_maximized = (style & WS_MAXIMIZE) != 0,
      .is_fullscreen = is_fullscreen,
      .is_topmost = (appearance.ex_style & WS_EX_TOPMOST) != 0,
      .is_dialog = (appearance.ex_style & WS_EX_DLGMODALFRAME) != 0,
  };
  if (wanted.is_visible && wanted.has_frame && wanted.is_resizable) {
    MakeFit(wanted, monitors[NearestMonitor(monitors, wanted.bounds)].work_area);
  }
  if (wanted.is_visible) {
    placement_.is_visible ? Change(wanted) : Map(wanted);
  } else if (placement_.is_visible) {
    Withdraw();
  }
  placement_ = wanted;
  return wanted.is_visible;
}

// A framed window that is too large opens maximised, or its title bar would lie above the screen,
// where nobody can reach it. The place that it gets here is the one for after maximising.
void NativeWindow::MakeFit(Placement& wanted, const RECT& area) const {
  constexpr LONG kFrame = 40;  // more than most window managers draw
  const auto fits = [&](LONG frame) {
    return WidthOf(wanted.bounds) <= WidthOf(area) &&
           HeightOf(wanted.bounds) <= HeightOf(area) - frame;
  };
  if (wanted.is_maximized || fits(kFrame)) return;
  wanted.is_maximized = connection_.HasWindowManager();
  const LONG frame = wanted.is_maximized ? kFrame : 0;
  if (fits(frame)) return;
  wanted.is_cut = true;
  wanted.bounds = {area.left + frame, area.top + frame, area.right - frame, area.bottom - frame};
}

void NativeWindow::SetTitle(const std::u16string& title) {
  title_ = title;
  for (const char* const property : {"_NET_WM_NAME", "WM_NAME"}) {
    connection_.SetText(id_, property, "UTF8_STRING", ToUtf8(title));
  }
}

void NativeWindow::SetHints(const Placement& wanted) {
  const SIZE size{WidthOf(wanted.bounds), HeightOf(wanted.bounds)};
  // With static gravity a place is that of the inside, not of the frame.
  const SizeHints size_hints{.flags = SizeHints::kChosenPlaceAndSize | SizeHints::kGravity |
                                      (wanted.is_resizable ? 0 : SizeHints::kLimits),
                             .corner = {wanted.bounds.left, wanted.bounds.top},
                             .size = size,
                             .smallest = size,
                             .largest = size,
                             .gravity = XCB_GRAVITY_STATIC};
  connection_.SetWords(id_, "WM_NORMAL_HINTS", "WM_SIZE_HINTS", WordsOf(size_hints));
  // In fullscreen the frame goes by itself. GNOME's window manager shows a window magnified for
  // good that does without a frame there and asks for it again.
  const bool is_frame_hidden = wanted.is_fullscreen && ManagesFullscreen(connection_);
  const FrameHints frame_hints{.flags = FrameHints::kDecorations,
                               .has_decorations = wanted.has_frame || is_frame_hidden};
  connection_.SetWords(id_, "_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", WordsOf(frame_hints));
}

// A window that is not mapped says in its properties what it wants to be.
void NativeWindow::Map(const Placement& wanted) {
  SetHints(wanted);
  const ManagerHints hints{.flags = ManagerHints::kInputAndState,
                           .takes_input = true,
                           .initial_state = wanted.is_minimized ? kIconicState : kNormalState};
  connection_.SetWords(id_, "WM_HINTS", "WM_HINTS", WordsOf(hints));
  const char* const type =
      wanted.is_dialog ? "_NET_WM_WINDOW_TYPE_DIALOG" : "_NET_WM_WINDOW_TYPE_NORMAL";
  connection_.SetWords(id_, "_NET_WM_WINDOW_TYPE", "ATOM", {{connection_.Atom(type)}});

  std::vector<uint32_t> states;
  for (const auto& [is_on, state] : {std::pair{wanted.is_fullscreen, kFullscreen},
                                     {wanted.is_maximized, kFullWidth},
                                     {wanted.is_maximized, kFullHeight},
                                     {wanted.is_topmost, kAbove},
                                     {wanted.is_dialog, "_NET_WM_STATE_MODAL"}}) {
    if (is_on) states.push_back(connection_.Atom(state));
  }
  connection_.SetWords(id_, kState, "ATOM", states);
  MoveTo(wanted.bounds);
  xcb_map_window(connection_.xcb(), id_);
}

// A minimised window is unmapped already, so the window manager is told in words too.
void NativeWindow::Withdraw() {
  xcb_unmap_window(connection_.xcb(), id_);
  connection_.Send(
      connection_.root(), Connection::kToWindowManager,
      xcb_unmap_notify_event_t{
          .response_type = XCB_UNMAP_NOTIFY, .event = connection_.root(), .window = id_});
}

// States are left before the window is moved and entered after it: they override its own place.
void NativeWindow::Change(const Placement& wanted) {
  const Placement& now = placement_;
  const bool moves = !AreEqual(now.bounds, wanted.bounds);
  const bool leaves_fullscreen = now.is_fullscreen && (!wanted.is_fullscreen || moves);
  if (now.is_minimized && !wanted.is_minimized) xcb_map_window(connection_.xcb(), id_);
  if (leaves_fullscreen) AskForState(false, kFullscreen);
  if (now.is_maximized && !wanted.is_maximized) AskForState(false, kFullWidth, kFullHeight);
  SetHints(wanted);
  // The place that the window manager remembers for after maximising is left alone.
  const bool is_placed_by_manager =
      wanted.is_maximized && !wanted.is_cut && connection_.HasWindowManager();
  if ((moves || now.has_frame != wanted.has_frame) && !is_placed_by_manager) MoveTo(wanted.bounds);
  if (wanted.is_maximized && !now.is_maximized) AskForState(true, kFullWidth, kFullHeight);
  if (wanted.is_fullscreen && (!now.is_fullscreen || moves)) AskForState(true, kFullscreen);
  if (wanted.is_topmost != now.is_topmost) AskForState(wanted.is_topmost, kAbove);
  if (wanted.is_minimized && !now.is_minimized) {
    connection_.AskWindowManager(id_, "WM_CHANGE_STATE", {kIconicState});
  }
}

void NativeWindow::MoveTo(const RECT& bounds) {
  const LONG values[] = {bounds.left, bounds.top, std::max(WidthOf(bounds), 1),
                         std::max(HeightOf(bounds), 1)};
  xcb_configure_window(connection_.xcb(), id_,
                       XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH |
                           XCB_CONFIG_WINDOW_HEIGHT,
                       values);
}

void NativeWindow::AskForState(bool is_on, std::string_view state, std::string_view second_state) {
  const xcb_atom_t second = second_state.empty() ? 0 : connection_.Atom(second_state);
  connection_.AskWindowManager(id_, kState,
                               {is_on, connection_.Atom(state), second, kFromApplication});
}

std::optional<PlacementReport> NativeWindow::ReadPlacement() {
  if (!placement_.is_visible) return std::nullopt;
  // In this order, since window managers change the states first. A window that is just filling the
  // screen would seem to have that size of its own.
  const std::optional<RECT> bounds = connection_.BoundsOf(id_);
  const std::vector<uint32_t> states = connection_.GetWords(id_, kState);
  if (!bounds) return std::nullopt;
  const auto has = [&](std::string_view state) {
    return std::ranges::count(states, connection_.Atom(state)) != 0;
  };
  placement_.is_minimized = has("_NET_WM_STATE_HIDDEN");
  // A fullscreen that the user has got from the window manager is the same to the program: a size
  // that is not the window's own. Without one, the state is still that in which the window opened.
  placement_.is_maximized =
      (has(kFullWidth) && has(kFullHeight)) ||
      (has(kFullscreen) && placement_.has_frame && connection_.HasWindowManager());
  if (!placement_.is_minimized) placement_.bounds = *bounds;
  const DWORD state =
      placement_.is_minimized ? WS_MINIMIZE : (placement_.is_maximized ? WS_MAXIMIZE : 0);
  return PlacementReport{placement_.bounds, state, placement_number_};
}

void NativeWindow::SetIcon(const Icon& icon) {
  std::vector<uint32_t> words;
  for (const auto* const bytes : {&icon.image, &icon.large_image}) {
    const Image image = DecodeIconImage(*bytes);
    if (image.pixels.empty()) continue;
    words.insert(words.end(), {image.width, image.height});
    words.insert(words.end(), image.pixels.begin(), image.pixels.end());
  }
  if (words.empty()) {
    xcb_delete_property(connection_.xcb(), id_, connection_.Atom("_NET_WM_ICON"));
  } else {
    connection_.SetWords(id_, "_NET_WM_ICON", "CARDINAL", words);
  }
}

void NativeWindow::SetCursor(xcb_cursor_t cursor) {
  xcb_change_window_attributes(connection_.xcb(), id_, XCB_CW_CURSOR, &cursor);
}

void NativeWindow::RequestFocus() {
  if (!placement_.is_visible || placement_.is_minimized) return;
  if (connection_.HasWindowManager()) {
    connection_.AskWindowManager(id_, "_NET_ACTIVE_WINDOW", {kFromApplication, XCB_CURRENT_TIME});
  } else {
    xcb_set_input_focus(connection_.xcb(), XCB_INPUT_FOCUS_PARENT, id_, XCB_CURRENT_TIME);
  }
}

}  // namespace compat::x11
