// The lobbies heard from the network: the latest word on each session of each title. The discovery
// service owns it, under its lock.
#pragma once

#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <chrono>
#include <list>
#include <map>
#include <utility>

namespace orvane::kernel::xam {

struct SystemLinkPeerEntry {
  SystemLinkLobby lobby;
  std::chrono::nanoseconds last_seen;
};

class PeerTable {
 public:
  static constexpr std::chrono::seconds kFreshness{15};
  // Peers choose their ids, so they could make up ever new ones.
  static constexpr size_t kCapacity = 4096;
  // A host has its sessions and its player's card.
  static constexpr size_t kMostOfOneAddress = 8;

  // Where there are too many, the one heard longest ago gives way.
  void Remember(SystemLinkLobby lobby, std::chrono::nanoseconds now);
  void ForgetStale(std::chrono::nanoseconds now);
  void Clear();

  // Valid until the table changes.
  const SystemLinkLobby* Find(const XnKid& session_id) const;
  // By session id, so that a search lists the same lobbies however their answers arrived.
  std::vector<const SystemLinkLobby*> ListTitle(uint32_t title_id) const;

 private:
  using Key = std::pair<XnKid, uint32_t>;  // session and title

  using Entries = std::list<SystemLinkPeerEntry>;  // the one heard longest ago first

  static Key KeyOf(const SystemLinkLobby& lobby) { return {lobby.session_id, lobby.title_id}; }
  void Forget(Entries::iterator entry);

  Entries entries_;
  std::map<Key, Entries::iterator> index_;
};

}  // namespace orvane::kernel::xam
