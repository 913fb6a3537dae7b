/*
 * Turns the host's poll results into readiness as WinSock defines it. Each round of Select has the
 * sockets choose their events, takes a snapshot with a poll that does not wait, and lets the
 * sockets interpret it; it sleeps in WaitForDescriptors only when none is ready. Connection states
 * are read anew each round, as they may change meanwhile.
 */
#include <vector>

#include "socket.h"

namespace compat {

pollfd Socket::Watch(unsigned asked) {
  const auto events =
      static_cast<short>((asked & kReadable ? POLLIN : 0) | (asked & kWritable ? POLLOUT : 0));
  const Connection connection = is_stream_ ? UpdateConnection() : Connection::kMade;
  // Writability signals the end of an attempt, so it is watched even if only failure was asked
  // for.
  if (connection == Connection::kPending)
    return {.fd = descriptor_, .events = POLLOUT, .revents = 0};
  // The host reports sockets without a connection as ready, and errors that nobody asked for.
  const bool has_news = connection == Connection::kListening || connection == Connection::kMade;
  // poll skips negative descriptors and reports no events for them.
  return {.fd = has_news && events ? descriptor_ : -1, .events = events, .revents = 0};
}

unsigned Socket::ReadinessOf(unsigned asked, short host_events) {
  if (is_stream_ && UpdateConnection() == Connection::kFailed) {
    return asked & (kWritable | kExceptional);
  }
  unsigned ready = 0;
  if (host_events & (POLLIN | POLLERR | POLLHUP)) ready |= kReadable;
  if (host_events & (POLLOUT | POLLERR | POLLHUP)) ready |= kWritable;
  return ready & asked;
}

int Select(std::span<Selection> selections, uint64_t deadline) {
  std::vector<pollfd> watched(selections.size());
  for (;;) {
    for (size_t i = 0; i < watched.size(); ++i) {
      watched[i] = selections[i].socket->Watch(selections[i].asked);
    }
    poll(watched.data(), watched.size(), 0);
    bool is_any_ready = false;
    for (size_t i = 0; i < watched.size(); ++i) {
      Selection& selection = selections[i];
      if (selection.socket->is_closed()) return WSAENOTSOCK;
      selection.ready = selection.socket->ReadinessOf(selection.asked, watched[i].revents);
      is_any_ready |= selection.ready != 0;
    }
    // Comes after the poll, so a deadline already past still gets one look.
    if (is_any_ready || MonotonicNow() >= deadline) return 0;
    WaitForDescriptors(watched, deadline);
  }
}

}  // namespace compat
