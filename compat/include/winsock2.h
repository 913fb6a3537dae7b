// Sockets, of IPv4 only. A thread that waits in one of these functions can be paused and ended.
//
// They are in a namespace of their own, since the C library has functions and types of the same
// names; the directive at the end makes them visible as everybody writes them. So no file includes
// both this header and the host's for sockets.
#pragma once

#include <sys/select.h>  // for timeval; its other names make room

#include "minwindef.h"
#include "winerror.h"

#undef FD_SETSIZE
#undef FD_ZERO
#undef FD_SET
#undef FD_CLR
#undef FD_ISSET
#define FD_SETSIZE 64
#define FD_ZERO(set) ((set)->fd_count = 0)
#define FD_SET(socket, set) ::winsock::AddToSet(socket, set)
#define FD_ISSET(socket, set) ::winsock::IsInSet(socket, set)
#define fd_set SocketSet

namespace winsock {

using SOCKET = UINT_PTR;
inline constexpr SOCKET INVALID_SOCKET = ~SOCKET{0};
inline constexpr int SOCKET_ERROR = -1;

inline constexpr int AF_UNSPEC = 0;
inline constexpr int AF_INET = 2;
inline constexpr int SOCK_STREAM = 1;
inline constexpr int SOCK_DGRAM = 2;
inline constexpr int IPPROTO_TCP = 6;
inline constexpr int IPPROTO_UDP = 17;

inline constexpr int SOL_SOCKET = 0xFFFF;
inline constexpr int SO_REUSEADDR = 0x0004;
inline constexpr int SO_KEEPALIVE = 0x0008;
inline constexpr int SO_DONTROUTE = 0x0010;
inline constexpr int SO_BROADCAST = 0x0020;
inline constexpr int SO_LINGER = 0x0080;
inline constexpr int SO_DONTLINGER = ~SO_LINGER;
inline constexpr int SO_EXCLUSIVEADDRUSE = ~SO_REUSEADDR;
inline constexpr int SO_SNDBUF = 0x1001;
inline constexpr int SO_RCVBUF = 0x1002;
inline constexpr int SO_SNDTIMEO = 0x1005;  // milliseconds
inline constexpr int SO_RCVTIMEO = 0x1006;  // likewise
inline constexpr int SO_ERROR = 0x1007;
inline constexpr int TCP_NODELAY = 1;

inline constexpr int MSG_PEEK = 2;
inline constexpr int MSG_DONTROUTE = 4;
inline constexpr int MSG_WAITALL = 8;

inline constexpr int SD_RECEIVE = 0;
inline constexpr int SD_SEND = 1;
inline constexpr int SD_BOTH = 2;

inline constexpr LONG FIONBIO = static_cast<LONG>(0x8004667E);
inline constexpr LONG FIONREAD = 0x4004667F;

inline constexpr ULONG INADDR_ANY = 0;
inline constexpr ULONG INADDR_LOOPBACK = 0x7F000001;  // this one in the host's byte order
inline constexpr ULONG INADDR_BROADCAST = 0xFFFFFFFF;
inline constexpr ULONG INADDR_NONE = 0xFFFFFFFF;

struct in_addr {
  ULONG s_addr;
};
struct sockaddr {
  USHORT sa_family;
  CHAR sa_data[14];
};
struct sockaddr_in {
  SHORT sin_family;
  USHORT sin_port;
  in_addr sin_addr;
  CHAR sin_zero[8];
};

struct linger {
  USHORT l_onoff;
  USHORT l_linger;  // Closing never waits: the system sends what is left by itself.
};

struct fd_set {
  UINT fd_count;
  SOCKET fd_array[FD_SETSIZE];
};
inline bool IsInSet(SOCKET socket, const fd_set* set) {
  for (UINT i = 0; i < set->fd_count; ++i) {
    if (set->fd_array[i] == socket) return true;
  }
  return false;
}
inline void AddToSet(SOCKET socket, fd_set* set) {
  if (set->fd_count < FD_SETSIZE && !IsInSet(socket, set)) set->fd_array[set->fd_count++] = socket;
}

struct WSADATA {
  WORD wVersion;
  WORD wHighVersion;
  USHORT iMaxSockets;
  USHORT iMaxUdpDg;
  CHAR* lpVendorInfo;
  CHAR szDescription[257];
  CHAR szSystemStatus[129];
};

// Sockets work without these as well.
int WSAStartup(WORD version, WSADATA* data);
int WSACleanup();
int WSAGetLastError();
void WSASetLastError(int error);

SOCKET socket(int family, int type, int protocol);
int closesocket(SOCKET socket);
int bind(SOCKET socket, const sockaddr* address, int length);
int listen(SOCKET socket, int backlog);
SOCKET accept(SOCKET socket, sockaddr* address, int* length);
int connect(SOCKET socket, const sockaddr* address, int length);
int shutdown(SOCKET socket, int how);
int recv(SOCKET socket, char* buffer, int length, int flags);
int recvfrom(SOCKET socket, char* buffer, int length, int flags, sockaddr* from, int* from_length);
int send(SOCKET socket, const char* buffer, int length, int flags);
int sendto(SOCKET socket, const char* buffer, int length, int flags, const sockaddr* to,
           int to_length);
int getsockname(SOCKET socket, sockaddr* address, int* length);
int getpeername(SOCKET socket, sockaddr* address, int* length);
int setsockopt(SOCKET socket, int level, int option, const char* value, int length);
int getsockopt(SOCKET socket, int level, int option, char* value, int* length);  // SO_ERROR
int ioctlsocket(SOCKET socket, LONG command, ULONG* argument);

// A connection that could not be made counts as writable too, so that whoever waits for it learns
// of the failure from SO_ERROR.
int select(int, fd_set* readable, fd_set* writable, fd_set* exceptional, const timeval* timeout);

constexpr USHORT htons(USHORT value) {
  return __builtin_bswap16(value);
}
constexpr USHORT ntohs(USHORT value) {
  return __builtin_bswap16(value);
}
constexpr ULONG htonl(ULONG value) {
  return __builtin_bswap32(value);
}
constexpr ULONG ntohl(ULONG value) {
  return __builtin_bswap32(value);
}

ULONG inet_addr(const char* text);

}  // namespace winsock

using namespace winsock;  // NOLINT
