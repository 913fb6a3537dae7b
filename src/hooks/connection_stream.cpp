// The hooks in the pump that turns a connection's bytes into the game's packets.
#include <orvane/core/log.h>
#include <orvane/kernel/xam/net/system_link_handshake.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <veyra/hooks.h>

#include "hooks/guest_records.h"
#include "hooks/last_heartbeat.h"

namespace veyra {
namespace {

namespace log = orvane::log;
using orvane::kernel::xam::kSystemLinkHandshake;

constexpr uint32_t kHandshakeSize = kSystemLinkHandshake.size();

bool BeginsWithHandshake(const GuestRecord& connection) {
  for (uint32_t i = 0; i < kHandshakeSize; ++i) {
    if (connection[GuestConnection::buffer(i)] != kSystemLinkHandshake[i]) return false;
  }
  return true;
}

// 0 for a field that the packet is too short for.
template <typename T>
T HeaderField(const GuestRecord& packet, uint32_t packet_size, GuestField<T> field) {
  return field.offset + sizeof(T) <= packet_size ? packet[field] : 0;
}

}  // namespace

bool StripSystemLinkCompatibilityHandshake(uint8_t* base, uint32_t connection) {
  const GuestRecord record(base, connection);
  if (!record) return false;
  const uint32_t buffered = record[GuestConnection::buffered];
  if (buffered < kHandshakeSize || buffered > GuestConnection::kBufferSize ||
      !BeginsWithHandshake(record)) {
    return false;
  }
  const uint32_t rest = buffered - kHandshakeSize;
  for (uint32_t i = 0; i < buffered; ++i) {
    record.Set(GuestConnection::buffer(i),
               i < rest ? record[GuestConnection::buffer(i + kHandshakeSize)] : 0);
  }
  record.Set(GuestConnection::buffered, static_cast<uint16_t>(rest));
  log::Info(log::core_category(),
            "System Link parser stripped compatibility preamble (connection={:08X}, socket={:08X}, "
            "buffered={}->{})",
            connection, record[GuestConnection::socket], buffered, rest);
  return true;
}

void TraceSystemLinkNativePacket(uint8_t* base, uint32_t connection, uint32_t packet,
                                 uint32_t packet_size) {
  constexpr uint32_t kHeartbeatType = 6, kHeartbeatSize = 96;
  if (connection == 0 || packet == 0 || packet_size < sizeof packet_size) return;
  const GuestRecord header(base, packet);
  const uint32_t raw = HeaderField(header, packet_size, GuestPacketHeader::raw);
  const uint32_t channel = raw >> 16, type = raw & 0xFFFF;
  const uint64_t identity = HeaderField(header, packet_size, GuestPacketHeader::identity);
  log::Info(log::core_category(),
            "System Link native packet dispatch (connection={:08X}, socket={:08X}, size={}, "
            "channel={}, type={}, raw={:08X}, word2={:08X}, word3={:08X}, identity={:016X})",
            connection, GuestRecord(base, connection)[GuestConnection::socket], packet_size,
            channel, type, raw, HeaderField(header, packet_size, GuestPacketHeader::word2),
            HeaderField(header, packet_size, GuestPacketHeader::word3), identity);
  if (type == kHeartbeatType && packet_size == kHeartbeatSize && identity != 0) {
    last_heartbeat.Note(identity, orvane::kernel::xam::SystemLinkHost::Current().Now());
  }
}

}  // namespace veyra
