// A lobby in which no two fields agree. python_peer.py knows the same one.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/kernel/xam/net/system_link_lobby.h>

namespace orvane::kernel::xam {

// Builds one filled-in lobby for tests, so that swapped or dropped fields show. The caller chooses
// only the session number and the host address; any other value changed here has to change in
// python_peer.py too.
inline constexpr uint32_t kSampleTitle = 0x4E4D0801;

// Most significant byte first: 0x0102 becomes six zero bytes, then 01 and 02.
inline XnKid SessionId(uint64_t number) {
  return std::bit_cast<XnKid>(be_u64(number));
}

// The slots add up: 6 open and 2 filled make 8 public, 4 and 3 make 7 private.
inline SystemLinkLobby SampleLobby(uint64_t session, uint32_t host_address = 0) {
  return {.title_id = kSampleTitle,
          .session_id = SessionId(session),
          .key_exchange_key = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16},
          .host_mac = {'m', 'a', 'c', 'M', 'A', 'C'},
          .host_address = host_address,
          .game_port = 3074,
          .flags = 0x421,
          .max_public_slots = 8,
          .max_private_slots = 7,
          .open_public_slots = 6,
          .open_private_slots = 4,
          .filled_public_slots = 2,
          .filled_private_slots = 3,
          .host_xuid = 0xE000'0102'0304'0506,
          .qos_data = {'q', 'o', 's'},
          .contexts = {{0x800A, 1}, {0x800B, 0x01020304}},
          .properties = {{0x10000013, 1, 4, {'A', 'n', 'n', '!'}}}};
}

}  // namespace orvane::kernel::xam
