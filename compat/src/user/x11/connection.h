// A connection to an X server, and the chores of its protocol. Any thread may use it.
//
// Once it is lost, requests do nothing and replies are null. Errors of requests without a reply
// arrive among the events and mean nothing there: windows may vanish at any time.
#pragma once

#include <windef.h>
#include <xcb/xcb.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace compat::x11 {

struct Free {
  void operator()(void* block) const { std::free(block); }
};
// A reply or an event.
template <typename T>
using Owned = std::unique_ptr<T, Free>;

inline uint8_t TypeOf(const xcb_generic_event_t& event) {
  constexpr uint8_t kSentByClient = 0x80;
  return event.response_type & ~kSentByClient;
}
template <typename Event>
const Event& As(const xcb_generic_event_t& event) {
  return reinterpret_cast<const Event&>(event);
}

struct Visual {
  xcb_visualid_t id = XCB_NONE;
  uint8_t depth = 0;
};

class Connection {
 public:
  // Null for DISPLAY. Null when there is no such server.
  static std::unique_ptr<Connection> Open(const char* name = nullptr);
  ~Connection() { xcb_disconnect(xcb_); }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  // Of our windows, whose pixels are 0xRRGGBB; 0 when the server cannot show these. With 32 bits
  // the highest eight are the opacity.
  uint8_t depth() const { return visual_.depth; }
  xcb_connection_t* xcb() const { return xcb_; }
  xcb_window_t root() const { return root_; }
  bool IsLost() const { return xcb_connection_has_error(xcb_) != 0; }
  void Flush() const { xcb_flush(xcb_); }

  // Waits for a reply: connection.Await(xcb_get_geometry_reply, xcb_get_geometry(...))
  template <typename Reply, typename Cookie>
  Owned<Reply> Await(Reply* (*receive)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                     Cookie cookie) const {
    xcb_generic_error_t* error = nullptr;
    Owned<Reply> reply(receive(xcb_, cookie, &error));
    std::free(error);
    return reply;
  }

  xcb_atom_t Atom(std::string_view name);
  bool HasWindowManager() const;

  // A black one at the top level, not mapped.
  xcb_window_t MakeWindow(const RECT& bounds, uint32_t event_mask) const;
  std::optional<RECT> BoundsOf(xcb_window_t window) const;  // of its inside, on the screen

  // Properties. A missing one is empty.
  std::vector<uint32_t> GetWords(xcb_window_t window, std::string_view property);
  std::string GetText(xcb_window_t window, std::string_view property);
  void SetWords(xcb_window_t window, std::string_view property, std::string_view type,
                std::span<const uint32_t> words);
  void SetText(xcb_window_t window, std::string_view property, std::string_view type,
               std::string_view text);

  // Client messages: to the maker of a window, and to the window manager about a window.
  using Words = std::array<uint32_t, 5>;
  void Tell(xcb_window_t window, std::string_view type, const Words& words);
  void AskWindowManager(xcb_window_t window, std::string_view type, const Words& words);

  template <typename Event>
  void Send(xcb_window_t destination, uint32_t event_mask, const Event& event) const {
    char padded[32] = {};  // all events have this size on the wire
    static_assert(sizeof event <= sizeof padded);
    std::memcpy(padded, &event, sizeof event);
    xcb_send_event(xcb_, /*propagate=*/false, destination, event_mask, padded);
  }
  static constexpr uint32_t kToWindowManager =
      XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;

 private:
  explicit Connection(xcb_connection_t* xcb) : xcb_(xcb) {}
  void ChooseScreen(int number);
  Owned<xcb_get_property_reply_t> GetProperty(xcb_window_t window, std::string_view property,
                                              uint8_t format);
  xcb_client_message_event_t MakeMessage(xcb_window_t window, std::string_view type,
                                         const Words& words);

  xcb_connection_t* const xcb_;
  xcb_window_t root_ = XCB_NONE;
  Visual visual_;
  xcb_colormap_t colormap_ = XCB_NONE;

  std::mutex atoms_lock_;
  std::map<std::string, xcb_atom_t, std::less<>> atoms_;
};

}  // namespace compat::x11
