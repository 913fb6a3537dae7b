// The records that several messages of the game interface exchange with the game.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/kernel/xam/net/system_link_lobby.h>
#include <orvane/system/xam/user_data.h>

namespace orvane::kernel::xam::apps {

using system::xam::UserDataType;

struct UserContextRecord {
  be_u32 id;
  be_u32 value;
};

struct UserPropertyRecord {
  be_u32 id;
  uint8_t padding[4];
  system::xam::X_USER_DATA data;
};
static_assert(sizeof(UserPropertyRecord) == 24);

// What a game needs to join a session.
struct SessionInfoRecord {
  using Address = std::array<uint8_t, 4>;

  // Of a session or a lobby.
  template <typename Host>
  static SessionInfoRecord Of(const Host& host) {
    return {.session_id = host.session_id,
            .host_address = std::bit_cast<Address>(host.host_address),
            .online_address = std::bit_cast<Address>(host.host_address),
            .game_port = host.game_port,
            .host_mac = host.host_mac,
            .online_session_id = host.session_id,
            .online_xuid = std::bit_cast<std::array<uint8_t, 8>>(host.host_xuid),
            .key_exchange_key = host.key_exchange_key};
  }

  XnKid session_id;
  Address host_address;
  Address online_address;
  be_u16 game_port;
  MacAddress host_mac;
  XnKid online_session_id;
  std::array<uint8_t, 8> online_xuid;  // little-endian
  uint8_t online_rest[4];
  XnKey key_exchange_key;
};
static_assert(sizeof(SessionInfoRecord) == 60);

}  // namespace orvane::kernel::xam::apps
