/*
 * Turns lobbies into fixed-size datagrams and back. The wire structs lay the fields out in
 * big-endian form, and a whole WireMessage is copied to or from the byte array, so a query takes
 * as many bytes as an advertisement. Encoding cuts lists down to the slots there are. Decoding
 * refuses a wrong size, magic or version before it looks at the type, and bounds the counts that
 * the sender gave.
 */
#include "kernel/xam/net/discovery/datagram.h"

#include <orvane/core/endian.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace orvane::kernel::xam {
namespace {

constexpr std::array<char, 4> kMagic = {'O', 'K', 'L', 'S'};
constexpr uint16_t kVersion = 3;

struct WireContext {
  be_u32 id;
  be_u32 value;
};

struct WireProperty {
  be_u32 id;
  uint8_t type;
  uint8_t size;
  be_u16 reserved;
  std::array<uint8_t, 8> data;
};

// The order and width of these fields are the protocol. A change here needs another kVersion, or
// peers built with the old layout would misread it.
struct WireMessage {
  std::array<char, 4> magic;
  be_u16 version;
  be<SystemLinkMessageType> type;
  be_u32 title_id;
  XnKid session_id;
  XnKey key_exchange_key;
  MacAddress host_mac;
  be_u16 game_port;
  be_u32 flags;
  be_u32 max_public_slots;
  be_u32 max_private_slots;
  be_u32 open_public_slots;
  be_u32 open_private_slots;
  be_u32 filled_public_slots;
  be_u32 filled_private_slots;
  be_u64 host_xuid;
  be_u16 qos_size;
  std::array<uint8_t, SystemLinkLobby::kMaxQosBytes> qos_data;
  be_u16 context_count;
  be_u16 property_count;
  std::array<WireContext, SystemLinkLobby::kMaxContexts> contexts;
  std::array<WireProperty, SystemLinkLobby::kMaxProperties> properties;
};
// Padding would change the size and fail this. As 918 is not a multiple of 4, a single member
// aligned to 4 bytes would be enough for that.
static_assert(sizeof(WireMessage) == sizeof(SystemLinkDatagram));

// Both forms name their fields alike, so one function copies in either direction.
void CopyFixedFields(const auto& from, auto& to) {
  to.title_id = from.title_id;
  to.session_id = from.session_id;
  to.key_exchange_key = from.key_exchange_key;
  to.host_mac = from.host_mac;
  to.game_port = from.game_port;
  to.flags = from.flags;
  to.max_public_slots = from.max_public_slots;
  to.max_private_slots = from.max_private_slots;
  to.open_public_slots = from.open_public_slots;
  to.open_private_slots = from.open_private_slots;
  to.filled_public_slots = from.filled_public_slots;
  to.filled_private_slots = from.filled_private_slots;
  to.host_xuid = from.host_xuid;
}

// Cuts the size to what the target holds: a lobby's property that claims 200 bytes goes out with
// 8. Bytes past the size stay as they were in the target.
void CopyProperty(const auto& from, auto& to) {
  to.id = from.id;
  to.type = from.type;
  to.size = static_cast<uint8_t>(std::min<size_t>(from.size, to.data.size()));
  std::copy_n(from.data.begin(), to.size, to.data.begin());
}

// How many of that number the slots hold.
uint16_t Fit(size_t count, const auto& slots) {
  return static_cast<uint16_t>(std::min(count, slots.size()));
}

SystemLinkLobby ReadLobby(const WireMessage& wire, uint32_t source_address) {
  SystemLinkLobby lobby;
  CopyFixedFields(wire, lobby);
  // The datagram has no field for this; the address is the one it came from.
  lobby.host_address = source_address;
  // A sent count of 65535 still reads no further than the array, since Fit takes the smaller of
  // the two.
  lobby.qos_data.assign(wire.qos_data.begin(),
                        wire.qos_data.begin() + Fit(wire.qos_size, wire.qos_data));
  for (size_t i = 0; i < Fit(wire.context_count, wire.contexts); ++i) {
    lobby.contexts.push_back({wire.contexts[i].id, wire.contexts[i].value});
  }
  for (size_t i = 0; i < Fit(wire.property_count, wire.properties); ++i) {
    CopyProperty(wire.properties[i], lobby.properties.emplace_back());
  }
  return lobby;
}

}  // namespace

SystemLinkDatagram EncodeSystemLinkDatagram(SystemLinkMessageType type,
                                            const SystemLinkLobby& lobby) {
  // Zeroed, so that the reserved fields and the slots beyond the counts go out as zeros.
  WireMessage wire{};
  wire.magic = kMagic;
  wire.version = kVersion;
  wire.type = type;
  CopyFixedFields(lobby, wire);
  wire.qos_size = Fit(lobby.qos_data.size(), wire.qos_data);
  std::copy_n(lobby.qos_data.begin(), wire.qos_size.get(), wire.qos_data.begin());
  wire.context_count = Fit(lobby.contexts.size(), wire.contexts);
  for (size_t i = 0; i < wire.context_count; ++i) {
    wire.contexts[i] = {lobby.contexts[i].id, lobby.contexts[i].value};
  }
  wire.property_count = Fit(lobby.properties.size(), wire.properties);
  for (size_t i = 0; i < wire.property_count; ++i) {
    CopyProperty(lobby.properties[i], wire.properties[i]);
  }
  return std::bit_cast<SystemLinkDatagram>(wire);
}

std::optional<SystemLinkMessage> DecodeSystemLinkDatagram(std::span<const uint8_t> bytes,
                                                          uint32_t source_address) {
  WireMessage wire;
  // Sizes of 917 and 919 are refused alike, and so is the single byte that DiscoverySocket::Wake
  // sends.
  if (bytes.size() != sizeof wire) return std::nullopt;
  std::memcpy(&wire, bytes.data(), sizeof wire);
  if (wire.magic != kMagic || wire.version != kVersion) return std::nullopt;

  switch (wire.type.get()) {
    case SystemLinkMessageType::kQuery:
      return SystemLinkMessage{wire.type, {.title_id = wire.title_id}};
    case SystemLinkMessageType::kAdvertisement:
      // A lobby advertised while its game port is still unknown carries 0 here, so peers pass over
      // it until an advertisement brings the port.
      if (wire.title_id == 0 || wire.game_port == 0 || wire.session_id == XnKid{}) break;
      return SystemLinkMessage{wire.type, ReadLobby(wire, source_address)};
  }
  return std::nullopt;
}

}  // namespace orvane::kernel::xam
