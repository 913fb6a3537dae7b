/*
 * Translates the host's errno values into WinSock's error numbers with a single switch that keeps
 * no state. Some host errors share a number, so code that must tell them apart has to look at the
 * host's number first, as NoteLoss does.
 */
#include "socket_error.h"

#include <winerror.h>

#include <cerrno>

namespace compat {

int WinSockError(int host_error) {
  switch (host_error) {
    case 0:
      return 0;
    case EINTR:
      return WSAEINTR;
    case EACCES:
    case EPERM:
      return WSAEACCES;
    case EFAULT:
      return WSAEFAULT;
    case EINVAL:
      return WSAEINVAL;
    case EMFILE:
    case ENFILE:
      return WSAEMFILE;
    // EWOULDBLOCK is the same number on Linux, so this case covers both.
    case EAGAIN:
      return WSAEWOULDBLOCK;
    case EINPROGRESS:
      return WSAEINPROGRESS;
    case EALREADY:
      return WSAEALREADY;
    case EBADF:
    case ENOTSOCK:
      return WSAENOTSOCK;
    case EMSGSIZE:
      return WSAEMSGSIZE;
    case EPROTOTYPE:
      return WSAEPROTOTYPE;
    case ENOPROTOOPT:
      return WSAENOPROTOOPT;
    case EPROTONOSUPPORT:
      return WSAEPROTONOSUPPORT;
    case ESOCKTNOSUPPORT:
      return WSAESOCKTNOSUPPORT;
    case EOPNOTSUPP:
      return WSAEOPNOTSUPP;
    case EAFNOSUPPORT:
      return WSAEAFNOSUPPORT;
    case EADDRINUSE:
      return WSAEADDRINUSE;
    case EADDRNOTAVAIL:
      return WSAEADDRNOTAVAIL;
    // Send takes WSAENETDOWN on a bound socket as the sign to call FollowDevice and try again.
    case ENETDOWN:
    case ENODEV:  // the socket's device is gone
      return WSAENETDOWN;
    case ENETUNREACH:
      return WSAENETUNREACH;
    case ENETRESET:
      return WSAENETRESET;
    case ECONNABORTED:
      return WSAECONNABORTED;
    case ECONNRESET:
      return WSAECONNRESET;
    case ENOBUFS:
    case ENOMEM:
      return WSAENOBUFS;
    case EISCONN:
      return WSAEISCONN;
    case ENOTCONN:
    case EDESTADDRREQ:  // sending without an address
      return WSAENOTCONN;
    // Send relies on this pair: WSAESHUTDOWN on a socket that was not shut for sending means a
    // lost or missing connection.
    case EPIPE:
    case ESHUTDOWN:
      return WSAESHUTDOWN;
    case ETIMEDOUT:
      return WSAETIMEDOUT;
    case ECONNREFUSED:
      return WSAECONNREFUSED;
    case EHOSTDOWN:
      return WSAEHOSTDOWN;
    case EHOSTUNREACH:
      return WSAEHOSTUNREACH;
    // Anything else still counts as a failure and never turns into 0.
    default:
      return WSASYSCALLFAILURE;
  }
}

}  // namespace compat
