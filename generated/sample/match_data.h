// The section of the game's image that its match over the network works in: texts, the messages to
// the console's session service, and room for what arrives.
#pragma once

#include <orvane/core/endian.h>

#include <cstddef>
#include <cstdint>

namespace sample {

using orvane::be_u16;
using orvane::be_u32;
using orvane::be_u64;

inline constexpr uint32_t kMatchData = 0x82040000;
#define MATCH(member) (kMatchData + uint32_t{offsetof(MatchData, member)})

struct MatchData {
  static constexpr uint32_t kSession = kMatchData;  // any address serves as its handle
  static constexpr uint16_t kPort = 3074;
  static constexpr uint32_t kPayload = 0x44494345;  // "DICE"

  struct SocketAddress {
    be_u16 family = 2;
    be_u16 port = kPort;
    be_u32 address;
    uint8_t zero[8] = {};
  };
  struct SessionInfo {
    be_u64 id;
    be_u32 address;
    be_u32 online_address;
    be_u16 port;
    uint8_t rest[42] = {};
  };
  struct JoinMessage {
    be_u32 session = kSession;
    be_u32 count = 1;
    be_u32 xuids;  // none for this machine's player
    be_u32 user_indexes;
    be_u32 private_slots;
  };
  // The message that writes a player's statistics, and its one view with one property.
  struct Player {
    be_u32 session = kSession;
    be_u64 xuid;
    be_u32 view_count = 1;
    be_u32 views;

    be_u32 view_id = 3;
    be_u32 property_count = 1;
    be_u32 properties;

    be_u64 property_id = uint64_t{1} << 32;    // battle points
    be_u64 property_type = uint64_t{1} << 56;  // a number of 32 bits
    be_u32 points;
    be_u32 unused;
  };

  char host_path[16] = "game:\\host";
  char join_path[16] = "game:\\join";
  char hosting[80] = "Network: hosting a game of dice on port {}.";
  char found[80] = "Network: the host at {:08X} says {:08X}.";
  char handshake[80] = "Network: the stream began with a packet of {} bytes.";
  char outcome[80] = "Network: the match ended {} to {}.";
  char silence[80] = "Network: nothing comes from the other player any more.";

  struct {
    be_u32 session = kSession;
    be_u32 is_host;
    be_u32 public_slots = 4;
    be_u32 private_slots;
    be_u32 user_index;
    be_u32 info;
    be_u32 nonce;
  } create;
  struct {
    be_u32 procedure;
    be_u32 user_index;
    be_u32 most_results = 1;
    be_u32 filters[3];
    be_u32 results_size = 100;
    be_u32 results;
  } search;
  JoinMessage join_self, join_other;
  be_u32 whole_session[4] = {kSession};  // for starting, ending and deleting it
  Player self, other;

  // What a search gives. The host's own session is described in the same place.
  be_u32 result_count;
  be_u32 first_result;
  SessionInfo info;
  be_u32 rest_of_result[8];

  be_u32 payload = kPayload;
  be_u32 session_id_address;
  be_u32 qos_result;
  SocketAddress own_address, other_address;
  be_u32 address_size = sizeof(SocketAddress);
  be_u32 dice, connection, timer;  // handles: a socket for datagrams, one for a stream
  be_u32 on = 1;
  be_u32 patience = 20'000;  // milliseconds without a word from the other
  be_u32 packet[6];
};

// With the addresses by which its parts refer to each other.
inline MatchData DescribeMatchData() {
  MatchData data;
  data.create.info = data.session_id_address = MATCH(info);
  data.search.results = MATCH(result_count);
  data.join_other.xuids = MATCH(other.xuid);
  data.self.views = MATCH(self.view_id);
  data.self.properties = MATCH(self.property_id);
  data.other.views = MATCH(other.view_id);
  data.other.properties = MATCH(other.property_id);
  return data;
}

}  // namespace sample
