/*
 * Gathers the stat writes of each session's match under one mutex, from begin until the track is
 * taken out; each call looks at the title's variable before it locks.
 */
#include "match_tracker.h"

#include <orvane/core/cvar.h>

namespace orvane::kernel::xam::apps {
namespace {

bool IsAutosaveOn() {
  constexpr std::string_view kVariable = "veyra_replay_autosave";
  // A title that doesn't define the variable counts as on.
  return !cvar::FindFlag(kVariable) || cvar::GetFlagBool(kVariable);
}

}  // namespace

void MatchTracker::BeginLocalMatchTracking(uint32_t session_handle) {
  if (!IsAutosaveOn()) return;
  const std::lock_guard lock(mutex_);
  tracks_[session_handle] = {};
}

void MatchTracker::RecordSessionStatWrites(uint32_t session_handle, SessionStatWrite write) {
  if (!IsAutosaveOn()) return;
  const std::lock_guard lock(mutex_);
  tracks_[session_handle].stat_writes.push_back(std::move(write));
}

std::optional<LocalMatchTrack> MatchTracker::Take(uint32_t session_handle) {
  if (!IsAutosaveOn()) return std::nullopt;
  const std::lock_guard lock(mutex_);
  // Unlinks the entry, so a second Take for the handle gets nullopt.
  auto track = tracks_.extract(session_handle);
  return track ? std::optional(std::move(track.mapped())) : std::nullopt;
}

}  // namespace orvane::kernel::xam::apps
