// A match as the game reported it, and the file that is left of it: not a replay, only who played
// and every statistic that the game wrote.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

namespace orvane::system {
class KernelState;
}

namespace orvane::kernel::xam {

struct SessionStatProperty {
  uint32_t property_id = 0;
  uint8_t type_code = 0;
  std::string value;  // as text
};
struct SessionStatView {
  uint32_t view_id = 0;
  std::vector<SessionStatProperty> properties;
};
struct SessionStatWrite {
  uint64_t xuid = 0;
  std::vector<SessionStatView> views;
};

struct LocalMatchTrack {
  std::chrono::system_clock::time_point started_at = std::chrono::system_clock::now();
  std::vector<SessionStatWrite> stat_writes;  // as they came
};

struct FinishedMatch {
  LocalMatchTrack track;
  std::chrono::system_clock::time_point ended_at;
  // Of its session.
  uint32_t session_handle = 0;
  std::array<uint8_t, 8> session_id{};
  uint64_t owner_xuid = 0;
  uint64_t host_xuid = 0;
  std::vector<uint64_t> remote_xuids;
  bool is_host = false;
  uint32_t public_slots = 0;
  uint32_t private_slots = 0;
  uint32_t member_count = 0;
};

// Into a new file of "replays/local" beside the user data root. Any thread; failures are logged.
void CommitLocalMatchRecord(const system::KernelState& kernel_state, const FinishedMatch& match);

}  // namespace orvane::kernel::xam
