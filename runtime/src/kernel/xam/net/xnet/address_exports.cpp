// The console's addresses of machines. Here they hold a real IPv4 address, which translating keeps.
#include <winsock2.h>

#include <atomic>

#include "kernel/xam/net/net_support.h"
#include "kernel/xam/net/xnet/address_book.h"

namespace orvane::kernel::xam {

// Converts between the guest's machine records, plain addresses and sessions, with the shared
// AddressBook as memory. Translating a record with XNetXnAddrToInAddr enters its address there;
// from then on XNetConnect accepts it, XNetGetConnectStatus reports it connected and
// XNetInAddrToXnAddr finds its session. Unregistering the address, or its session's key, ends
// that. This machine's own record and link status come from the selected system link adapter
// instead.
struct XnAddr {
  be_u32 address;
  be_u32 online_address;
  be_u16 online_port;
  MacAddress mac_address;
  std::array<uint8_t, 20> online_id;
};
// 4 + 4 + 2 + 6 + 20 bytes, with no padding between them.
static_assert(sizeof(XnAddr) == 36);

namespace {

constexpr u32 kNoAddress = 0x01;
constexpr u32 kStaticOnlineAddress = 0xE4;  // static, with a gateway and a name server, online
constexpr u32 kFastFullDuplexLink = 0x0B;
constexpr u32 kIdle = 0;
constexpr u32 kConnected = 2;
constexpr uint32_t kTracedTranslations = 32;

}  // namespace

u32 NetDll_XNetGetTitleXnAddr_entry(u32, MappedPtr<XnAddr> out_address) {
  if (!out_address) return X_ERROR_INVALID_PARAMETER;
  SystemLinkAdapter adapter;
  const bool has_adapter = QuerySystemLinkAdapter(&adapter);
  *out_address = {.address = ntohl(adapter.address), .mac_address = adapter.mac_address};
  return has_adapter ? kStaticOnlineAddress : kNoAddress;
}
ORVANE_EXPORT(NetDll_XNetGetTitleXnAddr);

u32 NetDll_XNetGetDebugXnAddr_entry(u32, MappedPtr<XnAddr> out_address) {
  if (out_address) *out_address = {};
  return kNoAddress;
}
ORVANE_EXPORT(NetDll_XNetGetDebugXnAddr);

u32 NetDll_XNetGetEthernetLinkStatus_entry() {
  // Link status follows the adapter choice: without a usable adapter the game sees no link at all.
  return SelectSystemLinkAdapter() ? kFastFullDuplexLink : 0;
}
ORVANE_EXPORT(NetDll_XNetGetEthernetLinkStatus);

u32 NetDll_XNetXnAddrToMachineId_entry(u32, MappedPtr<XnAddr> machine, mapped_u32 out_id) {
  if (!machine || !out_id) return X_ERROR_INVALID_PARAMETER;
  uint32_t hash = machine->address;
  // Multiplies first, then mixes in the byte, wrapping at 32 bits: 5 and byte 0x22 give 165 ^ 34 =
  // 135. The same address with another MAC can therefore get another id. A final 0 is turned into
  // 1, so the id is never zero.
  for (const uint8_t byte : machine->mac_address) hash = hash * 33 ^ byte;
  *out_id = hash != 0 ? hash : 1;
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetXnAddrToMachineId);

u32 NetDll_XNetXnAddrToInAddr_entry(u32, MappedPtr<XnAddr> machine, MappedPtr<XnKid> session_id,
                                    mapped_u32 out_address) {
  if (!machine || !out_address) return X_ERROR_INVALID_PARAMETER;
  const uint32_t address = machine->address;
  *out_address = address;
  // This is what makes the address count as connected. Without a session it is entered under a
  // zero id, and a repeated translation replaces the session of the earlier one.
  AddressBook::Get().AddAddress(address, session_id ? *session_id : XnKid{});
  static std::atomic<uint32_t> calls;
  // Only the first 32 calls in the process are logged, as the old count is compared: 0 to 31 pass.
  if (calls++ < kTracedTranslations) {
    log::Info(krnl_category(), "XNetXnAddrToInAddr: address={} session_id=[{}]",
              FormatIPv4(htonl(address)), session_id ? FormatHexPreview(*session_id) : "none");
  }
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetXnAddrToInAddr);

// A peer's hardware address is not known, so this machine's stands in.
u32 NetDll_XNetInAddrToXnAddr_entry(u32 caller, mapped_u32 guest_address,
                                    MappedPtr<XnAddr> out_machine, MappedPtr<XnKid> out_id) {
  if (!guest_address || !out_machine) return X_ERROR_INVALID_PARAMETER;
  const std::optional<SystemLinkAdapter> adapter = SelectSystemLinkAdapter();
  if (!adapter) {
    *out_machine = {};
    // The caller's session id is left untouched on this path.
    return X_ERROR_FUNCTION_FAILED;
  }
  const uint32_t address = *guest_address;
  *out_machine = {.address = address, .mac_address = adapter->mac_address};
  // An address that was never translated is no error: the record is still filled in and the
  // session id is zero.
  const std::optional<XnKid> found = AddressBook::Get().FindSession(address);
  const XnKid session_id = found.value_or(XnKid{});
  if (out_id) *out_id = session_id;
  log::Info(
      krnl_category(),
      "[XEXONLINE][XNET] XNetInAddrToXnAddr caller={} address={:08X} mapping={} session_id=[{}]",
      caller, address, found.has_value(), FormatHexPreview(session_id));
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetInAddrToXnAddr);

u32 NetDll_XNetConnect_entry(u32 caller, u32 address) {
  if (address == 0) return X_ERROR_INVALID_PARAMETER;
  // No traffic goes out. The call only checks that the address was translated before, so a game
  // has to call XNetXnAddrToInAddr first.
  if (!AddressBook::Get().IsConnected(address)) {
    log::Warn(krnl_category(),
              "[XEXONLINE][XNET] XNetConnect rejected unmapped address caller={} address={:08X}",
              caller, address);
    return X_ERROR_INVALID_PARAMETER;
  }
  log::Info(krnl_category(), "[XEXONLINE][XNET] XNetConnect caller={} address={:08X} mapped=1",
            caller, address);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetConnect);

u32 NetDll_XNetGetConnectStatus_entry(u32 caller, u32 address) {
  if (address == 0) return kIdle;
  const bool is_connected = AddressBook::Get().IsConnected(address);
  // There is no state between the two, so a game that polls after a translation sees the
  // connection at once.
  const u32 status = is_connected ? kConnected : kIdle;
  log::Info(krnl_category(),
            "[XEXONLINE][XNET] XNetGetConnectStatus caller={} address={:08X} translated={} "
            "explicit={} status={}",
            caller, address, is_connected, is_connected, status);
  return status;
}
ORVANE_EXPORT(NetDll_XNetGetConnectStatus);

u32 NetDll_XNetUnregisterInAddr_entry(u32 caller, u32 address) {
  // Succeeds for an unknown address too, and leaves the session's key registered.
  AddressBook::Get().RemoveAddress(address);
  log::Info(krnl_category(), "[XEXONLINE][XNET] XNetUnregisterInAddr caller={} address={:08X}",
            caller, address);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetUnregisterInAddr);

}  // namespace orvane::kernel::xam
