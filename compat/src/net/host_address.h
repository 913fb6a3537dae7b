// Endpoints as the host's calls take them.
#pragma once

#include <netinet/in.h>

#include "socket.h"

namespace compat {

inline sockaddr_in HostAddress(const Endpoint& endpoint) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = endpoint.port;
  address.sin_addr.s_addr = endpoint.address;
  return address;
}

inline Endpoint EndpointOf(const sockaddr_in& address) {
  return {address.sin_addr.s_addr, address.sin_port};
}

// Whether the address, in network order, is one of the loopback device's.
inline bool IsLoopback(uint32_t address) {
  return ntohl(address) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET;
}

template <typename Address>
auto* Generic(Address& address) {
  if constexpr (std::is_const_v<Address>) {
    return reinterpret_cast<const sockaddr*>(&address);
  } else {
    return reinterpret_cast<sockaddr*>(&address);
  }
}

}  // namespace compat
