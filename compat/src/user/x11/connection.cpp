/*
 * Opens a connection to an X server, picks a screen and a pixel format, and wraps the requests for
 * windows, properties and client messages. Open reads the screen only after it knows that the
 * connection stands. Questions pass through Await, which yields null on an error or a lost
 * connection, and the functions here turn that into an empty or negative answer. Properties and
 * message types are given by name, and Atom translates them, asking the server once for each and
 * sharing the answers between threads under a lock.
 */
#include "connection.h"

#include <signal.h>

#include <algorithm>

#include "user/rectangles.h"

namespace compat::x11 {
namespace {

// In units of 4 bytes, so 4 MiB; a longer property is cut off there.
constexpr uint32_t kMostPropertyWords = 1 << 20;

// XCB writes to its socket without asking to be spared the signal. A handler, unlike ignoring, is
// not passed on to programs that this one starts.
void SurviveBrokenPipes() {
  struct sigaction action {};
  sigaction(SIGPIPE, nullptr, &action);
  // A handler of the program's own, or its choice to ignore the signal, stays in place.
  if (action.sa_handler != SIG_DFL) return;
  action.sa_handler = [](int) {};
  // System calls that the signal interrupts are resumed where possible instead of failing.
  action.sa_flags = SA_RESTART;
  sigaction(SIGPIPE, &action, nullptr);
}

// Screens of 16 or 30 bits have none of 24, but one of 32 for windows that let others shine
// through.
Visual FindVisual(const xcb_screen_t& screen) {
  // Stays at depth 0 when nothing fits, which depth() passes on as a server that cannot show our
  // pixels.
  Visual best;
  for (auto depth = xcb_screen_allowed_depths_iterator(&screen); depth.rem;
       xcb_depth_next(&depth)) {
    const uint8_t bits = depth.data->depth;
    // 24 bits win wherever they come in the list, even over a 32 found before; 32 count only while
    // there is nothing else.
    if (bits != 24 && (bits != 32 || best.id != XCB_NONE)) continue;
    for (const auto& visual : std::span(xcb_depth_visuals(depth.data), depth.data->visuals_len)) {
      // Red in the third byte is what makes a pixel 0xRRGGBB.
      if (visual._class != XCB_VISUAL_CLASS_TRUE_COLOR || visual.red_mask != 0xFF0000) continue;
      best = {visual.visual_id, bits};
      break;
    }
  }
  return best;
}

}  // namespace

std::unique_ptr<Connection> Connection::Open(const char* name) {
  int screen = 0;
  // xcb_connect returns an object even when it fails, and that must be disconnected too. Owned
  // from the start, it is, also on the early return.
  std::unique_ptr<Connection> connection(new Connection(xcb_connect(name, &screen)));
  if (connection->IsLost()) return nullptr;
  connection->ChooseScreen(screen);
  SurviveBrokenPipes();
  return connection;
}

void Connection::ChooseScreen(int number) {
  auto screen = xcb_setup_roots_iterator(xcb_get_setup(xcb_));
  while (number-- > 0) xcb_screen_next(&screen);
  root_ = screen.data->root;
  visual_ = FindVisual(*screen.data);
  if (visual_.depth == 0) return;
  colormap_ = xcb_generate_id(xcb_);
  // Windows whose visual is not the root's cannot inherit its colormap, so they get this one.
  xcb_create_colormap(xcb_, XCB_COLORMAP_ALLOC_NONE, colormap_, root_, visual_.id);
}

xcb_atom_t Connection::Atom(std::string_view name) {
  // Held while waiting for the server, so that two threads do not ask for the same name.
  std::lock_guard guard(atoms_lock_);
  if (const auto known = atoms_.find(name); known != atoms_.end()) return known->second;
  const auto reply = Await(xcb_intern_atom_reply,
                           xcb_intern_atom(xcb_, /*only_if_exists=*/false,
                                           static_cast<uint16_t>(name.size()), name.data()));
  return atoms_[std::string(name)] = reply ? reply->atom : xcb_atom_t{XCB_NONE};
}

// By what it does: the property with which it announces itself outlives it.
bool Connection::HasWindowManager() const {
  const auto reply = Await(xcb_get_window_attributes_reply, xcb_get_window_attributes(xcb_, root_));
  // Only one client at a time may select this event on the root window, and managing windows
  // requires it. The mask joins the selections of all clients.
  return reply && reply->all_event_masks & XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT;
}

xcb_window_t Connection::MakeWindow(const RECT& bounds, uint32_t event_mask) const {
  constexpr uint32_t kBlack = 0xFF000000;
  const xcb_window_t window = xcb_generate_id(xcb_);
  // With that gravity a picture stays while the window is resized.
  const uint32_t values[] = {kBlack, kBlack, XCB_GRAVITY_NORTH_WEST, event_mask, colormap_};
  // The protocol refuses a width or height of 0, so an empty rectangle makes a window of 1 by 1.
  xcb_create_window(xcb_, visual_.depth, window, root_, static_cast<int16_t>(bounds.left),
                    static_cast<int16_t>(bounds.top),
                    static_cast<uint16_t>(std::max(WidthOf(bounds), 1)),
                    static_cast<uint16_t>(std::max(HeightOf(bounds), 1)), /*border_width=*/0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, visual_.id,
                    XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_BIT_GRAVITY |
                        XCB_CW_EVENT_MASK | XCB_CW_COLORMAP,
                    values);
  return window;
}

std::optional<RECT> Connection::BoundsOf(xcb_window_t window) const {
  // The geometry's own corner is that within the window manager's frame.
  const auto corner_cookie = xcb_translate_coordinates(xcb_, window, root_, 0, 0);
  // Both questions are sent before the first wait, so they cost one round trip. Either reply may
  // be null if the window has vanished.
  const auto size = Await(xcb_get_geometry_reply, xcb_get_geometry(xcb_, window));
  const auto corner = Await(xcb_translate_coordinates_reply, corner_cookie);
  if (!size || !corner) return std::nullopt;
  return RectAt({corner->dst_x, corner->dst_y}, {size->width, size->height});
}

Owned<xcb_get_property_reply_t> Connection::GetProperty(xcb_window_t window,
                                                        std::string_view property, uint8_t format) {
  auto reply = Await(xcb_get_property_reply,
                     xcb_get_property(xcb_, /*delete=*/false, window, Atom(property),
                                      XCB_GET_PROPERTY_TYPE_ANY, 0, kMostPropertyWords));
  // A missing property has format 0 and so fails this test as well. The check also keeps GetWords
  // from reading bytes as words.
  return reply && reply->format == format ? std::move(reply) : nullptr;
}

std::vector<uint32_t> Connection::GetWords(xcb_window_t window, std::string_view property) {
  const auto reply = GetProperty(window, property, 32);
  if (!reply) return {};
  const auto* const words = static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
  // The length counts items of the property's format, here words of 32 bits; in GetText it counts
  // bytes.
  return {words, words + reply->value_len};
}

std::string Connection::GetText(xcb_window_t window, std::string_view property) {
  const auto reply = GetProperty(window, property, 8);
  if (!reply) return {};
  // The text need not end in a zero, so its length is passed along.
  return {static_cast<const char*>(xcb_get_property_value(reply.get())), reply->value_len};
}

void Connection::SetWords(xcb_window_t window, std::string_view property, std::string_view type,
                          std::span<const uint32_t> words) {
  // The count is in items, not bytes: two words are 2.
  xcb_change_property(xcb_, XCB_PROP_MODE_REPLACE, window, Atom(property), Atom(type), 32,
                      static_cast<uint32_t>(words.size()), words.data());
}

void Connection::SetText(xcb_window_t window, std::string_view property, std::string_view type,
                         std::string_view text) {
  xcb_change_property(xcb_, XCB_PROP_MODE_REPLACE, window, Atom(property), Atom(type), 8,
                      static_cast<uint32_t>(text.size()), text.data());
}

xcb_client_message_event_t Connection::MakeMessage(xcb_window_t window, std::string_view type,
                                                   const Words& words) {
  xcb_client_message_event_t message{
      .response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = window, .type = Atom(type)};
  std::ranges::copy(words, message.data.data32);
  return message;
}

void Connection::Tell(xcb_window_t window, std::string_view type, const Words& words) {
  // With an empty event mask the server delivers to the client that created the window.
  Send(window, XCB_EVENT_MASK_NO_EVENT, MakeMessage(window, type, words));
}

void Connection::AskWindowManager(xcb_window_t window, std::string_view type, const Words& words) {
  // Goes to the root window, where a window manager listens, while the message itself names the
  // window it is about.
  Send(root_, kToWindowManager, MakeMessage(window, type, words));
}

}  // namespace compat::x11
