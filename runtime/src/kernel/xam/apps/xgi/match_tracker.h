// The matches that are under way, by their sessions' handles. While the title's variable
// veyra_replay_autosave is off, nothing here does anything. Any thread.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>

#include "kernel/xam/records/match_record.h"

namespace orvane::kernel::xam::apps {

class MatchTracker {
 public:
  // Forgets what was written so far.
  void BeginLocalMatchTracking(uint32_t session_handle);
  // Begins a match if there is none.
  void RecordSessionStatWrites(uint32_t session_handle, SessionStatWrite write);
  // Ends the match.
  std::optional<LocalMatchTrack> Take(uint32_t session_handle);

 private:
  std::mutex mutex_;
  std::map<uint32_t, LocalMatchTrack> tracks_;
};

}  // namespace orvane::kernel::xam::apps
