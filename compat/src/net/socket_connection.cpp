/*
 * Takes a socket through listening, accepting and connecting, and answers with WinSock's error
 * numbers. connection_ records how far a stream has come, and Listen, Connect and UpdateConnection
 * change it under connection_lock_. Connect only starts the host's attempt and marks it pending.
 * UpdateConnection later polls the descriptor and turns pending into made or failed, so code that
 * needs the present state calls it instead of reading connection_.
 */
#include "host_address.h"
#include "socket.h"

namespace compat {

int Socket::Listen(int backlog) {
  // Past the connections that linger on the port. A listener keeps other sockets out all the same.
  if (is_stream_) HostOption(SOL_SOCKET, SO_REUSEADDR, 1);
  if (::listen(descriptor_, backlog) != 0) return WinSockError(errno);
  std::lock_guard guard(connection_lock_);
  connection_ = Connection::kListening;
  return 0;
}

int Socket::Accept(std::shared_ptr<Socket>* accepted, Endpoint* peer) {
  sockaddr_in address = {};
  int descriptor = -1;
  const int error = Complete(POLLIN, /*timeout=*/0, [&] {
    socklen_t length = sizeof address;
    return descriptor =
               ::accept4(descriptor_, Generic(address), &length, SOCK_NONBLOCK | SOCK_CLOEXEC);
  });
  if (error) return error;
  accepted->reset(new Socket(descriptor, /*is_stream=*/true));
  Socket& socket = **accepted;
  socket.has_port_ = true;
  socket.connection_ = Connection::kMade;
  // The host's descriptor is non-blocking either way. Whether calls wait is decided by
  // is_blocking_, which the new socket takes from the listener together with the timeouts.
  socket.is_blocking_ = is_blocking_.load();
  socket.receive_timeout_ = receive_timeout_.load();
  socket.send_timeout_ = send_timeout_.load();
  *peer = EndpointOf(address);
  return 0;
}

int Socket::Connect(Endpoint peer) {
  if (peer.address == INADDR_ANY) return WSAEADDRNOTAVAIL;  // to the host, the machine itself
  const sockaddr_in address = HostAddress(peer);
  if (!is_stream_) {
    if (::connect(descriptor_, Generic(address), sizeof address) != 0) return WinSockError(errno);
    // Connecting gave the socket a local port, and Receive refuses datagram sockets without one.
    has_port_ = true;
    return 0;
  }
  const Connection earlier = UpdateConnection();
  if (earlier == Connection::kPending) return WSAEALREADY;
  if (earlier == Connection::kMade) return WSAEISCONN;
  if (earlier == Connection::kListening) return WSAEINVAL;
  {
    std::lock_guard guard(connection_lock_);
    if (::connect(descriptor_, Generic(address), sizeof address) != 0 && errno != EINPROGRESS) {
      return WinSockError(errno);
    }
    // Even an attempt that succeeded at once is marked pending. The next UpdateConnection finds it
    // writable and calls it made.
    connection_ = Connection::kPending;
    connection_error_ = 0;
    has_port_ = true;
  }
  if (!is_blocking_) return WSAEWOULDBLOCK;
  for (;;) {
    const Connection connection = UpdateConnection();
    if (is_closed_) return WSAEINTR;
    if (connection == Connection::kMade) return 0;
    if (connection == Connection::kFailed) return connection_error_;
    const pollfd descriptor = {.fd = descriptor_, .events = POLLOUT, .revents = 0};
    WaitForDescriptors({&descriptor, 1}, kNever);
  }
}

int Socket::NoteLoss(int host_error) {
  // The host reports such an error once, so a stream keeps it in connection_error_ for later
  // calls. ETIMEDOUT becomes WSAECONNRESET on a stream, but stays WSAETIMEDOUT on a datagram
  // socket.
  const bool is_loss = host_error == ECONNRESET || host_error == ETIMEDOUT ||
                       host_error == EHOSTUNREACH || host_error == ENETUNREACH;
  if (!is_stream_ || !is_loss) return WinSockError(host_error);
  return connection_error_ = WSAECONNRESET;
}

// Learns how a pending connection ended.
Socket::Connection Socket::UpdateConnection() {
  std::lock_guard guard(connection_lock_);
  pollfd state = {.fd = descriptor_, .events = POLLOUT, .revents = 0};
  // A timeout of 0 only looks, so the lock is not held while waiting.
  if (connection_ != Connection::kPending || poll(&state, 1, 0) <= 0) return connection_;
  if (!(state.revents & (POLLERR | POLLHUP))) return connection_ = Connection::kMade;

  int error = 0;
  socklen_t length = sizeof error;
  getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &error, &length);
  connection_error_ = error ? WinSockError(error) : WSAECONNREFUSED;
  // Else the host would give the next attempt this one's result.
  const sockaddr nobody = {.sa_family = AF_UNSPEC, .sa_data = {}};
  ::connect(descriptor_, &nobody, sizeof nobody);
  return connection_ = Connection::kFailed;
}

}  // namespace compat
