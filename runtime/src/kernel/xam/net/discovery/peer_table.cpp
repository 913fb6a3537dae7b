/*
 * Keeps lobbies in a list ordered by when they were last heard, with an index of list iterators by
 * session and title. Those iterators survive changes to other entries, so list and index agree as
 * long as both are changed together.
 */
#include "kernel/xam/net/discovery/peer_table.h"

#include <algorithm>

namespace orvane::kernel::xam {

void PeerTable::Remember(SystemLinkLobby lobby, std::chrono::nanoseconds now) {
  const auto [place, is_new] = index_.try_emplace(KeyOf(lobby));
  if (!is_new) entries_.erase(place->second);
  const uint32_t address = lobby.host_address;
  place->second = entries_.insert(entries_.end(), {std::move(lobby), now});

  const auto is_from_there = [&](const SystemLinkPeerEntry& entry) {
    return entry.lobby.host_address == address;
  };
  // A lobby adds at most one entry, so dropping one is enough. This precedes the check of the
  // total, so a host past its 8 loses its own oldest.
  if (std::ranges::count_if(entries_, is_from_there) > std::ptrdiff_t{kMostOfOneAddress}) {
    Forget(std::ranges::find_if(entries_, is_from_there));
  }
  if (entries_.size() > kCapacity) Forget(entries_.begin());
}

void PeerTable::ForgetStale(std::chrono::nanoseconds now) {
  while (!entries_.empty() && now - entries_.front().last_seen > kFreshness) {
    Forget(entries_.begin());
  }
}

void PeerTable::Clear() {
  index_.clear();
  entries_.clear();
}

const SystemLinkLobby* PeerTable::Find(const XnKid& session_id) const {
  // Title 0 sorts first, so this lands on the session's lowest title.
  const auto found = index_.lower_bound({session_id, 0});
  if (found == index_.end() || found->second->lobby.session_id != session_id) return nullptr;
  return &found->second->lobby;
}

std::vector<const SystemLinkLobby*> PeerTable::ListTitle(uint32_t title_id) const {
  std::vector<const SystemLinkLobby*> lobbies;
  for (const auto& [key, entry] : index_) {
    if (entry->lobby.title_id == title_id) lobbies.push_back(&entry->lobby);
  }
  return lobbies;
}

void PeerTable::Forget(Entries::iterator entry) {
  index_.erase(KeyOf(entry->lobby));
  entries_.erase(entry);
}

}  // namespace orvane::kernel::xam
