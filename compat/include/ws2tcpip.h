// Names and texts of IPv4 addresses.
#pragma once

#include "winsock2.h"

namespace winsock {

struct addrinfo {
  int ai_flags;
  int ai_family;
  int ai_socktype;
  int ai_protocol;
  size_t ai_addrlen;
  char* ai_canonname;
  sockaddr* ai_addr;
  addrinfo* ai_next;
};

// Looks names up, without services. Returns 0 or a WSA error code.
int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** results);
void freeaddrinfo(addrinfo* results);

int inet_pton(int family, const char* text, void* address);
const char* inet_ntop(int family, const void* address, char* text, size_t size);

}  // namespace winsock
