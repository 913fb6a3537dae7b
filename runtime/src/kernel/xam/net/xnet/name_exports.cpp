// Addresses as text, and the addresses of names.
#include <orvane/platform/string.h>
#include <orvane/system/kernel_state.h>
#include <ws2tcpip.h>

#include <algorithm>

#include "kernel/xam/net/net_support.h"

namespace orvane::kernel::xam {
namespace {

// Resolves names for the guest and turns addresses into text and back. XNetDnsLookup waits for the
// host's resolver, copies this record into guest memory, stores its address for the game and then
// signals the event. The game reads status, count and addresses there and gives the memory back
// through XNetDnsRelease.
struct XnDnsResult {
  be_u32 status;
  be_u32 count;
  std::array<be_u32, 8> addresses;
};

// Takes as long as the host's resolver does.
XnDnsResult Resolve(const std::string& name) {
  // Naming one socket type keeps the resolver from listing an address once for each type.
  const addrinfo hints = {.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
  addrinfo* answers = nullptr;
  if (const int error = getaddrinfo(name.c_str(), nullptr, &hints, &answers)) {
    return {.status = static_cast<uint32_t>(error)};
  }
  XnDnsResult result{};
  auto end = result.addresses.begin();
  for (const addrinfo* answer = answers; answer && end != result.addresses.end();
       answer = answer->ai_next) {
    if (answer->ai_family != AF_INET || !answer->ai_addr) continue;
    const uint32_t address =
        ntohl(reinterpret_cast<sockaddr_in*>(answer->ai_addr)->sin_addr.s_addr);
    if (std::find(result.addresses.begin(), end, address) == end) *end++ = address;
  }
  freeaddrinfo(answers);
  result.count = static_cast<uint32_t>(end - result.addresses.begin());
  // The resolver succeeded, yet gave no IPv4 address that could be used.
  if (result.count == 0) result.status = WSAHOST_NOT_FOUND;
  return result;
}

}  // namespace

u32 NetDll_XNetDnsLookup_entry(u32, mapped_string guest_name, u32 event, mapped_u32 out_result) {
  if (!out_result || !guest_name || *guest_name == '\0') return X_ERROR_INVALID_PARAMETER;
  const std::string name = guest_name.get();
  // A failed lookup still makes the export succeed; the game finds the error in the record's
  // status.
  const XnDnsResult result = Resolve(name);
  memory::Memory& memory = *system::kernel_state()->memory();
  const uint32_t address = memory.SystemAlloc(sizeof result, kResultAlignment);
  if (address == 0) return ERROR_NOT_ENOUGH_MEMORY;
  *memory.TranslateVirtual<XnDnsResult>(address) = result;
  *out_result = address;
  // Comes after the record and its address are stored, because a thread that waits for the event
  // may read them at once.
  SignalIfEvent(event);
  log::Info(krnl_category(), "[XEXONLINE][XNET] DNS '{}' status={} count={}", name,
            result.status.get(), result.count.get());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetDnsLookup);

u32 NetDll_XNetDnsRelease_entry(u32, u32 result_address) {
  if (result_address == 0) return X_STATUS_INVALID_PARAMETER;
  system::kernel_state()->memory()->SystemFree(result_address);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetDnsRelease);

void NetDll_XNetInAddrToString_entry(u32, u32 address, mapped_string buffer, u32 size) {
  if (buffer) string::strncpy_s(buffer.get(), size, FormatIPv4(htonl(address)).c_str(), 0);
}
ORVANE_EXPORT(NetDll_XNetInAddrToString);

u32 NetDll_inet_addr_entry(mapped_string text) {
  if (!text) return INADDR_NONE;
  return *text == '\0' ? INADDR_ANY : ntohl(inet_addr(text.get()));
}
ORVANE_EXPORT(NetDll_inet_addr);

}  // namespace orvane::kernel::xam
