#include "kernel/xam/net/discovery/peer_table.h"

namespace orvane::kernel::xam {

void PeerTable::Remember(SystemLinkLobby lobby, std::chrono::nanoseconds now) {
  const auto [place, is_new] = index_.try_emplace(KeyOf(lobby));
  if (!is_new) entries_.erase(place->second);
  place->second = entries_.insert(entries_.end(), {std::move(lobby), now});
  if (entries_.size() > kCapacity) ForgetOldest();
}

void PeerTable::ForgetStale(std::chrono::nanoseconds now) {
  while (!entries_.empty() && now - entries_.front().last_seen > kFreshness) ForgetOldest();
}

void PeerTable::Clear() {
  index_.clear();
  entries_.clear();
}

const SystemLinkLobby* PeerTable::Find(const XnKid& session_id) const {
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

void PeerTable::ForgetOldest() {
  index_.erase(KeyOf(entries_.front().lobby));
  entries_.pop_front();
}

}  // namespace orvane::kernel::xam
