/*
 * Offers WinSock's functions on top of compat::Socket. Most calls go through On, which finds the
 * object behind the handle, runs a function that checks the arguments and calls a Socket method,
 * and hands the resulting error code to Report. Report stores the code as the thread's last error
 * and returns SOCKET_ERROR. Read and Write convert between sockaddr and Endpoint without swapping
 * bytes, so endpoints stay in network order. select deals with many sockets and does its own
 * lookup.
 */
#include <errhandlingapi.h>
#include <handleapi.h>
#include <winsock2.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "socket.h"

namespace winsock {
namespace {

using compat::Endpoint;
using compat::Socket;

// The major version is in the low byte and the minor one in the high byte.
constexpr WORD kNewestVersion = 0x0202;

HANDLE HandleOf(SOCKET socket) {
  return reinterpret_cast<HANDLE>(socket);
}
SOCKET Open(std::shared_ptr<Socket> socket) {
  return reinterpret_cast<SOCKET>(compat::OpenHandle(std::move(socket)));
}
// The cast gives null for handles of other objects, such as events, and callers turn that into
// WSAENOTSOCK.
std::shared_ptr<Socket> Find(SOCKET socket) {
  return std::dynamic_pointer_cast<Socket>(compat::FindObject(HandleOf(socket)));
}

// Success leaves the thread's last error as it was.
int Report(int error) {
  if (error == 0) return 0;
  WSASetLastError(error);
  return SOCKET_ERROR;
}

// Calls the function with the socket and reports its error code.
template <typename Function>
int On(SOCKET socket, Function function) {
  // This reference keeps the object alive until the function returns, even when another thread
  // closes the handle meanwhile.
  const std::shared_ptr<Socket> found = Find(socket);
  return Report(found ? function(*found) : WSAENOTSOCK);
}

int Read(const sockaddr* address, int length, Endpoint* endpoint) {
  // The length is checked before anything is read through the pointer. Longer addresses are
  // accepted, and the excess is ignored.
  if (!address || length < int{sizeof(sockaddr_in)}) return WSAEFAULT;
  if (address->sa_family != AF_INET) return WSAEAFNOSUPPORT;
  const auto& internet = *reinterpret_cast<const sockaddr_in*>(address);
  *endpoint = {internet.sin_addr.s_addr, internet.sin_port};
  return 0;
}

// Callers that want no address give none.
bool HasRoom(const sockaddr* address, const int* length) {
  return !address || (length && *length >= int{sizeof(sockaddr_in)});
}
// Callers check HasRoom first, as the length is written without another look at it.
void Write(const Endpoint& endpoint, sockaddr* address, int* length) {
  if (!address) return;
  auto& internet = *reinterpret_cast<sockaddr_in*>(address);
  internet = {};
  internet.sin_family = AF_INET;
  internet.sin_port = endpoint.port;
  internet.sin_addr.s_addr = endpoint.address;
  *length = sizeof internet;
}

int GetName(SOCKET socket, int (Socket::*get)(Endpoint*), sockaddr* address, int* length) {
  return On(socket, [&](Socket& found) {
    // Here the address is required, while HasRoom alone would accept a null one.
    if (!address || !HasRoom(address, length)) return WSAEFAULT;
    Endpoint endpoint;
    const int error = (found.*get)(&endpoint);
    if (!error) Write(endpoint, address, length);
    return error;
  });
}

}  // namespace

int WSAStartup(WORD version, WSADATA* data) {
  // Swaps the bytes so that the major version counts first. 0x0102 is version 2.1 and becomes
  // 0x0201, which is below 0x0202, so the caller gets what it asked for. 0x0003 is version 3.0 and
  // becomes 0x0300, so the caller gets 0x0202.
  const auto comparable = [](WORD number) { return (number & 0xFF) << 8 | number >> 8; };
  if (!data) return WSAEFAULT;
  *data = {};
  data->wHighVersion = kNewestVersion;
  data->wVersion = comparable(version) < comparable(kNewestVersion) ? version : kNewestVersion;
  std::strcpy(data->szDescription, "WinSock 2.0");
  std::strcpy(data->szSystemStatus, "Running");
  if ((version & 0xFF) == 1) {  // later versions have no such limits
    data->iMaxSockets = 32767;
    data->iMaxUdpDg = 65467;
  }
  // Major version 0 is refused, but the data has been filled in by then.
  return (version & 0xFF) == 0 ? WSAVERNOTSUPPORTED : 0;
}
int WSACleanup() {
  // WSAStartup keeps no state, so there is nothing to undo or count.
  return 0;
}

int WSAGetLastError() {
  // This is the same value that GetLastError gives, so any other call that sets it in between
  // replaces the socket's error.
  return static_cast<int>(GetLastError());
}
void WSASetLastError(int error) {
  SetLastError(static_cast<DWORD>(error));
}

SOCKET socket(int family, int type, int protocol) {
  std::shared_ptr<Socket> created;
  const int error = Socket::Create(family, type, protocol, &created);
  return Report(error) == 0 ? Open(std::move(created)) : INVALID_SOCKET;
}

int closesocket(SOCKET socket) {
  // Looking the socket up first keeps CloseHandle away from handles that belong to something else,
  // such as an event.
  return On(socket, [&](Socket&) { return CloseHandle(HandleOf(socket)) ? 0 : WSAENOTSOCK; });
}

int bind(SOCKET socket, const sockaddr* address, int length) {
  return On(socket, [&](Socket& found) {
    Endpoint local;
    const int error = Read(address, length, &local);
    return error ? error : found.Bind(local);
  });
}

int listen(SOCKET socket, int backlog) {
  return On(socket, [&](Socket& found) { return found.Listen(backlog); });
}

SOCKET accept(SOCKET socket, sockaddr* address, int* length) {
  std::shared_ptr<Socket> accepted;
  const int result = On(socket, [&](Socket& found) {
    // Checked before accepting. Afterwards a connection would already have been taken from the
    // queue when the call fails.
    if (!HasRoom(address, length)) return WSAEFAULT;
    Endpoint peer;
    const int error = found.Accept(&accepted, &peer);
    if (!error) Write(peer, address, length);
    return error;
  });
  return result == 0 ? Open(std::move(accepted)) : INVALID_SOCKET;
}

int connect(SOCKET socket, const sockaddr* address, int length) {
  return On(socket, [&](Socket& found) {
    Endpoint peer;
    const int error = Read(address, length, &peer);
    return error ? error : found.Connect(peer);
  });
}

int shutdown(SOCKET socket, int how) {
  return On(socket, [&](Socket& found) { return found.Shutdown(how); });
}

int recv(SOCKET socket, char* buffer, int length, int flags) {
  return recvfrom(socket, buffer, length, flags, nullptr, nullptr);
}

int recvfrom(SOCKET socket, char* buffer, int length, int flags, sockaddr* from, int* from_length) {
  size_t received = 0;
  const int result = On(socket, [&](Socket& found) {
    // A null buffer is fine as long as the length is 0.
    if (length < 0 || (!buffer && length > 0) || !HasRoom(from, from_length)) return WSAEFAULT;
    const std::span bytes(reinterpret_cast<std::byte*>(buffer), static_cast<size_t>(length));
    Endpoint peer;
    const int error = found.Receive(bytes, flags, &received, &peer);
    // A datagram that was cut off has a sender too, so the address is written although the call
    // fails with WSAEMSGSIZE.
    if (!error || error == WSAEMSGSIZE) Write(peer, from, from_length);
    return error;
  });
  // On gives either 0 or SOCKET_ERROR. The count is used only after success.
  return result == 0 ? static_cast<int>(received) : result;
}

int send(SOCKET socket, const char* buffer, int length, int flags) {
  return sendto(socket, buffer, length, flags, nullptr, 0);
}

int sendto(SOCKET socket, const char* buffer, int length, int flags, const sockaddr* to,
           int to_length) {
  size_t sent = 0;
  const int result = On(socket, [&](Socket& found) {
    if (length < 0 || (!buffer && length > 0)) return WSAEFAULT;
    Endpoint peer;
    // Without an address, Send gets a null endpoint and relies on the socket's connection.
    if (const int error = to ? Read(to, to_length, &peer) : 0) return error;
    const std::span bytes(reinterpret_cast<const std::byte*>(buffer), static_cast<size_t>(length));
    return found.Send(bytes, flags, &sent, to ? &peer : nullptr);
  });
  return result == 0 ? static_cast<int>(sent) : result;
}

int getsockname(SOCKET socket, sockaddr* address, int* length) {
  return GetName(socket, &Socket::GetLocal, address, length);
}
int getpeername(SOCKET socket, sockaddr* address, int* length) {
  return GetName(socket, &Socket::GetPeer, address, length);
}

int setsockopt(SOCKET socket, int level, int option, const char* value, int length) {
  return On(socket, [&](Socket& found) {
    if (!value || length < 0) return WSAEFAULT;
    return found.SetOption(
        level, option, {reinterpret_cast<const std::byte*>(value), static_cast<size_t>(length)});
  });
}

int getsockopt(SOCKET socket, int level, int option, char* value, int* length) {
  return On(socket, [&](Socket& found) {
    // SO_ERROR is the only option that can be read.
    if (level != SOL_SOCKET || option != SO_ERROR) return WSAENOPROTOOPT;
    if (!value || !length || *length < int{sizeof(int)}) return WSAEFAULT;
    int state = 0;
    const int error = found.GetError(&state);
    std::memcpy(value, &state, sizeof state);
    *length = sizeof state;
    return error;
  });
}

int ioctlsocket(SOCKET socket, LONG command, ULONG* argument) {
  return On(socket, [&](Socket& found) {
    if (!argument) return WSAEFAULT;
    switch (command) {
      case FIONBIO:
        // A nonzero argument asks for non-blocking, so the meaning is turned round.
        found.SetBlocking(*argument == 0);
        return 0;
      case FIONREAD:
        return found.CountPending(argument);
      default:
        return WSAEOPNOTSUPP;
    }
  });
}

// Gathers the sockets of all three sets into one list, waits for them together, then cuts each set
// down to its ready sockets. The first argument is ignored. On an error the sets stay as the
// caller filled them.
int select(int, fd_set* readable, fd_set* writable, fd_set* exceptional, const timeval* timeout) {
  struct Asked {
    fd_set* set;
    unsigned readiness;
  };
  const std::array<Asked, 3> all_asked = {{{readable, Socket::kReadable},
                                           {writable, Socket::kWritable},
                                           {exceptional, Socket::kExceptional}}};

  // Each socket once, whatever is asked of it.
  std::vector<SOCKET> sockets;
  // Runs parallel to sockets: the same index means the same socket.
  std::vector<compat::Selection> selections;
  // Only for sockets that are in the list already. For others the index would lie past the end.
  const auto selection_of = [&](SOCKET socket) -> compat::Selection& {
    const auto found = std::ranges::find(sockets, socket);
    return selections[static_cast<size_t>(found - sockets.begin())];
  };
  for (const auto& [set, readiness] : all_asked) {
    if (!set) continue;
    // The count is the caller's, and a larger one would lead past the end of fd_array.
    if (set->fd_count > FD_SETSIZE) return Report(WSAEINVAL);
    for (const SOCKET socket : std::span(set->fd_array, set->fd_count)) {
      if (std::ranges::find(sockets, socket) == sockets.end()) {
        std::shared_ptr<Socket> found = Find(socket);
        // One bad handle fails the whole call, before any waiting.
        if (!found) return Report(WSAENOTSOCK);
        sockets.push_back(socket);
        selections.push_back({.socket = std::move(found)});
      }
      selection_of(socket).asked |= readiness;
    }
  }
  // With nothing to wait for the call fails at once, so it cannot serve as a sleep.
  if (sockets.empty()) return Report(WSAEINVAL);

  // A null timeout keeps this and waits without end. Otherwise the deadline is in nanoseconds: 1
  // second and 500,000 microseconds end 1,500,000,000 after now. A timeout of zero is due
  // immediately.
  uint64_t deadline = compat::kNever;
  if (timeout) {
    if (timeout->tv_sec < 0 || timeout->tv_usec < 0) return Report(WSAEINVAL);
    // Seconds beyond 32 bits do not exist there.
    deadline = compat::MonotonicNow() +
               uint64_t{static_cast<uint32_t>(timeout->tv_sec)} * 1'000'000'000 +
               static_cast<uint64_t>(timeout->tv_usec) * 1000;
  }
  if (const int error = compat::Select(selections, deadline)) return Report(error);

  int ready_count = 0;
  for (const auto& [set, readiness] : all_asked) {
    if (!set) continue;
    const auto is_idle = [&, readiness = readiness](SOCKET socket) {
      return !(selection_of(socket).ready & readiness);
    };
    // Moves the ready sockets to the front in their old order. What lies behind the new count is
    // left over and means nothing.
    SOCKET* const end = std::remove_if(set->fd_array, set->fd_array + set->fd_count, is_idle);
    set->fd_count = static_cast<UINT>(end - set->fd_array);
    // A socket that is ready in two sets counts twice.
    ready_count += static_cast<int>(set->fd_count);
  }
  return ready_count;
}

}  // namespace winsock
