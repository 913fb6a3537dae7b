// The network library as a whole: its start and end, its options, and the exports that only log.
// The sockets are in sockets/, the console's addresses, keys and QoS in xnet/.
#include <kernel/export_stubs.h>
#include <orvane/kernel/xam/net/system_link_discovery.h>
#include <orvane/system/xthread.h>
#include <winsock2.h>

#include <algorithm>
#include <mutex>

#include "kernel/xam/net/net_support.h"
#include "kernel/xam/net/xnet/address_book.h"

// Answers the calls by which a game starts, configures and ends networking. The startup parameters
// are the state held here: XNetStartup and XNetSetOpt store them, XNetGetOpt reads them back, and
// XNetCleanup zeroes them, besides stopping discovery and emptying the address book. The Ex
// variants log their extra argument and hand over to the plain ones. The host's Winsock is started
// when the game asks, but not ended when it asks.
XAM_NET_STUBS;

namespace orvane::kernel::xam {

// Kept for the game to read back. Nothing in it matters here.
using NetStartupParams = std::array<uint8_t, 13>;

// The guest's layout, with big-endian numbers and the texts ahead of the limits. 64-bit Windows
// orders WSADATA otherwise, so it has to be copied field by field. The texts end at byte 390,
// three 16-bit fields lead to 396, and the last word makes 400.
struct GuestWsaData {
  be_u16 version;
  be_u16 highest_version;
  char description[257];
  char system_status[129];
  be_u16 max_sockets;
  be_u16 max_datagram_size;
  be_u16 padding;
  be_u32 vendor_information;
};
static_assert(sizeof(GuestWsaData) == 400);

namespace {

constexpr u32 kTitleCaller = 1;
constexpr u32 kStartupParamsOption = 1;

// Guards the 13 bytes, which are copied in and out whole, so no caller sees half of another
// thread's update.
constinit std::mutex startup_params_mutex;
constinit NetStartupParams startup_params{};

NetStartupParams GetStartupParams() {
  std::lock_guard guard(startup_params_mutex);
  return startup_params;
}

void SetStartupParams(NetStartupParams params) {
  std::lock_guard guard(startup_params_mutex);
  startup_params = params;
}

}  // namespace

u32 NetDll_XNetStartup_entry(u32, MappedPtr<NetStartupParams> params) {
  // The game may pass none; those of an earlier start or option call then stay.
  if (params) SetStartupParams(*params);
  if (const std::optional<SystemLinkAdapter> adapter = SelectSystemLinkAdapter()) {
    log::Info(krnl_category(), "System link adapter '{}' is active at {}", adapter->name,
              FormatIPv4(adapter->address));
  } else {
    log::Warn(krnl_category(), "No active IPv4 adapter is available for system link");
  }
  // Success even without an adapter. The game can still learn of that from the link status or the
  // title address.
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetStartup);

u32 NetDll_XNetStartupEx_entry(u32 caller, MappedPtr<NetStartupParams> params, u32 configuration) {
  log::Info(krnl_category(), "NetDll_XNetStartupEx caller={} params={:08X} config={:08X}", caller,
            params.guest_address, configuration);
  return NetDll_XNetStartup_entry(caller, params);
}
ORVANE_EXPORT(NetDll_XNetStartupEx);

u32 NetDll_XNetCleanup_entry(u32 caller) {
  SystemLinkDiscoveryService::Stop();
  // Also sets the key count back, so the next key created is number 1 again.
  AddressBook::Get().Clear();
  SetStartupParams({});
  log::Info(krnl_category(), "[XEXONLINE][XNET] cleanup caller={} complete", caller);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetCleanup);

u32 NetDll_XNetGetOpt_entry(u32 caller, u32 option, MappedPtr<NetStartupParams> out_value,
                            mapped_u32 in_out_size) {
  if (caller != kTitleCaller || !in_out_size) return WSAEINVAL;
  if (option != kStartupParamsOption) {
    log::Warn(krnl_category(), "NetDll_XNetGetOpt: unsupported option {}", option);
    return WSAEINVAL;
  }
  // The size is read before it is overwritten with 13, which happens on success and when the room
  // is too small. A game that passes size 0 and no buffer thus gets WSAEMSGSIZE and the size to
  // allocate; one that passes 64 and no buffer gets WSAEINVAL, its size unchanged.
  const bool has_room = *in_out_size >= sizeof(NetStartupParams);
  if (has_room && !out_value) return WSAEINVAL;
  *in_out_size = sizeof(NetStartupParams);
  if (!has_room) return WSAEMSGSIZE;
  *out_value = GetStartupParams();
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetGetOpt);

u32 NetDll_XNetSetOpt_entry(u32 caller, u32 option, MappedPtr<NetStartupParams> value, u32 size) {
  // Other options are accepted but not stored, and XNetGetOpt refuses to read them.
  if (option != kStartupParamsOption) {
    log::Info(krnl_category(), "[XEXONLINE][XNET] XNetSetOpt caller={} option={} size={} accepted",
              caller, option, size);
    return X_ERROR_SUCCESS;
  }
  // A missing value gets the same error as a short one. Of a longer value only the first 13 bytes
  // are taken.
  if (!value || size < sizeof(NetStartupParams)) return WSAEMSGSIZE;
  SetStartupParams(*value);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetSetOpt);

u32 NetDll_XNetSetSystemLinkPort_entry(u32, u32 port) {
  // The port arrives as 32 bits: 65535 passes, 65536 is refused rather than cut down to 0.
  if (port > UINT16_MAX) return X_ERROR_INVALID_PARAMETER;
  SystemLinkDiscoveryService::UpdateGamePort(port);
  log::Info(krnl_category(), "System link port set to {}", port);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetSetSystemLinkPort);

u32 NetDll_XNetGetSystemLinkPort_entry() {
  return SystemLinkDiscoveryService::game_port();
}
ORVANE_EXPORT(NetDll_XNetGetSystemLinkPort);

u32 NetDll_WSAStartup_entry(u32, uint16_t version, MappedPtr<GuestWsaData> out_data) {
  WSADATA data{};
  const int result = WSAStartup(version, &data);
  // The game may do without the data. It is filled in whatever the result was, from a structure
  // that started zeroed; the padding and the vendor word keep what the guest had there.
  if (out_data) {
    out_data->version = data.wVersion;
    out_data->highest_version = data.wHighVersion;
    std::copy_n(data.szDescription, sizeof data.szDescription - 1, out_data->description);
    std::copy_n(data.szSystemStatus, sizeof data.szSystemStatus - 1, out_data->system_status);
    out_data->max_sockets = data.iMaxSockets;
    out_data->max_datagram_size = data.iMaxUdpDg;
  }
  return result;
}
ORVANE_EXPORT(NetDll_WSAStartup);

u32 NetDll_WSAStartupEx_entry(u32 caller, uint16_t version, MappedPtr<GuestWsaData> out_data,
                              u32 extended) {
  log::Info(krnl_category(), "NetDll_WSAStartupEx(caller={}, version={:04X}, extended={})", caller,
            version, extended);
  return NetDll_WSAStartup_entry(caller, version, out_data);
}
ORVANE_EXPORT(NetDll_WSAStartupEx);

// The host's library stays started: discovery may be using it.
u32 NetDll_WSACleanup_entry() {
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_WSACleanup);

// Reads what XThread holds, not the host's WSAGetLastError, so a host failure shows here only once
// it has been recorded there.
u32 NetDll_WSAGetLastError_entry() {
  return system::XThread::GetLastError();
}
ORVANE_EXPORT(NetDll_WSAGetLastError);

void NetDll_WSASetLastError_entry(u32 error) {
  SetGuestError(error);
}
ORVANE_EXPORT(NetDll_WSASetLastError);

}  // namespace orvane::kernel::xam
