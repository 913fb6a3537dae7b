// A session as its host advertises it to the other PCs. A plain value.
#pragma once

#include <orvane/kernel/xam/net/system_link_adapter.h>

#include <array>
#include <cstdint>
#include <vector>

namespace orvane::kernel::xam {

using XnKid = std::array<uint8_t, 8>;   // a session's id; all zero for none
using XnKey = std::array<uint8_t, 16>;  // its key-exchange key

struct SystemLinkContext {
  uint32_t id = 0;
  uint32_t value = 0;

  bool operator==(const SystemLinkContext&) const = default;
};

struct SystemLinkProperty {
  uint32_t id = 0;
  uint8_t type = 0;
  uint8_t size = 0;               // of data, whose other bytes are zero
  std::array<uint8_t, 8> data{};  // as the title stored it

  bool operator==(const SystemLinkProperty&) const = default;
};

struct SystemLinkLobby {
  // What lies beyond these does not reach the peers.
  static constexpr size_t kMaxQosBytes = 256;
  static constexpr size_t kMaxContexts = 8;
  static constexpr size_t kMaxProperties = 32;

  uint32_t title_id = 0;
  XnKid session_id{};
  XnKey key_exchange_key{};
  MacAddress host_mac{};
  uint32_t host_address = 0;  // in network order
  uint16_t game_port = 0;     // in the host's; peers ignore a lobby without one
  uint32_t flags = 0;
  uint32_t max_public_slots = 0;
  uint32_t max_private_slots = 0;
  uint32_t open_public_slots = 0;
  uint32_t open_private_slots = 0;
  uint32_t filled_public_slots = 0;
  uint32_t filled_private_slots = 0;
  uint64_t host_xuid = 0;
  std::vector<uint8_t> qos_data;
  std::vector<SystemLinkContext> contexts;
  std::vector<SystemLinkProperty> properties;

  bool operator==(const SystemLinkLobby&) const = default;
};

}  // namespace orvane::kernel::xam
