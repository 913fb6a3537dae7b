// Receives files that are dragged onto our windows, by the XDND protocol. For the event thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "connection.h"

namespace compat::x11 {

// The files of this machine in a text/uri-list.
std::vector<std::u16string> LocalFilesOf(std::string_view uri_list);

class DropTarget {
 public:
  static constexpr uint32_t kVersion = 5;  // for a window's XdndAware

  explicit DropTarget(Connection& connection) : connection_(connection) {}

  void OnMessage(const xcb_client_message_event_t& message);
  // The answer to what a drop asked for.
  std::vector<std::u16string> TakeFiles(const xcb_selection_notify_event_t& event);

 private:
  bool OffersFiles(std::span<const uint32_t, 5> enter_words);
  void Finish(xcb_window_t window, bool is_accepted);
  xcb_atom_t ActionIf(bool is_accepted);

  Connection& connection_;
  xcb_window_t source_ = XCB_NONE;
  bool offers_files_ = false;
};

}  // namespace compat::x11
