// Everything that the game interface knows, as its message handlers get it. The app owns it. Each
// part has a lock of its own, and none calls another while holding it.
#pragma once

#include <orvane/kernel/xam/retired_results.h>

#include <cstdint>

#include "kernel/xam/records/lan_database.h"
#include "match_tracker.h"
#include "session_table.h"
#include "user_tables.h"

namespace orvane::kernel::xam::apps {

struct XgiState {
  explicit XgiState(system::KernelState& kernel_state);

  uint32_t title_id() const;
  uint64_t local_xuid() const;
  const std::string& local_name() const;

  // All of these advertise on the network: call them with no lock held.
  // The session's lobby if it is hosted here, and the local player's card in any case.
  void PublishSessionAdvertisement(uint32_t handle);
  void PublishLanBoardAdvertisement(uint32_t handle, const SystemLinkSession& session);
  // Counts the session's match, if one is tracked, and leaves a record of it.
  void FinishLocalMatch(uint32_t handle, const SystemLinkSession& session);

  system::KernelState& kernel;
  UserTables users;
  SessionTable sessions;
  LanDatabase lan_database;
  MatchTracker matches;
  RetiredResults result_arrays;
};

}  // namespace orvane::kernel::xam::apps
