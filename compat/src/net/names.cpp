/*
 * Implements WinSock's address lookup and text conversion over the compat helpers. getaddrinfo
 * returns a linked list of its own records, and freeaddrinfo takes only such lists, because it
 * casts each node back to the record it was allocated as. Lookup errors are returned directly,
 * while inet_pton and inet_ntop report theirs through WSASetLastError.
 */
#include <ws2tcpip.h>

#include <memory>

#include "host_names.h"

namespace winsock {
namespace {

// info must stay first: freeaddrinfo turns a pointer to it into one to the whole record.
struct AddressRecord {
  addrinfo info;
  sockaddr_in address;
};

}  // namespace

int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** results) {
  *results = nullptr;
  if (hints && hints->ai_family != AF_UNSPEC && hints->ai_family != AF_INET) return WSAEAFNOSUPPORT;
  if (service || (hints && hints->ai_flags)) return WSAEINVAL;
  std::vector<uint32_t> addresses;
  if (const int error = name ? compat::LookUp(name, &addresses) : WSAHOST_NOT_FOUND) return error;
  for (const uint32_t address : addresses) {
    auto* const record = new AddressRecord{};
    record->address.sin_family = AF_INET;
    record->address.sin_addr.s_addr = address;
    record->info = {.ai_family = AF_INET,
                    .ai_socktype = hints ? hints->ai_socktype : 0,
                    .ai_protocol = hints ? hints->ai_protocol : 0,
                    .ai_addrlen = sizeof record->address,
                    .ai_addr = reinterpret_cast<sockaddr*>(&record->address)};
    *results = &record->info;
    // The next record goes into this one's link, which keeps the resolver's order.
    results = &record->info.ai_next;
  }
  return 0;
}

void freeaddrinfo(addrinfo* results) {
  while (results) {
    const std::unique_ptr<AddressRecord> record(reinterpret_cast<AddressRecord*>(results));
    // Read before the record is deleted at the end of the turn.
    results = results->ai_next;
  }
}

int inet_pton(int family, const char* text, void* address) {
  if (family == AF_INET) return compat::ParseAddress(text, address);
  WSASetLastError(WSAEAFNOSUPPORT);
  return SOCKET_ERROR;
}

const char* inet_ntop(int family, const void* address, char* text, size_t size) {
  const char* const formatted =
      family == AF_INET ? compat::FormatAddress(address, text, size) : nullptr;
  if (!formatted) WSASetLastError(family == AF_INET ? WSAEINVAL : WSAEAFNOSUPPORT);
  return formatted;
}

ULONG inet_addr(const char* text) {
  return compat::ParseLooseAddress(text);
}

}  // namespace winsock
