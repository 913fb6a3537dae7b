// How PCs on one network find each other's sessions without a server: each advertises its lobbies
// over UDP, answers queries, and remembers what it hears. One for the process, with a thread of its
// own; any thread may call. Publish and Discover start it, and do nothing when it cannot start.
// Once it runs, it follows the chosen adapter to a new address.
//
// Whatever sends or waits may end a guest thread: call with no lock held.
#pragma once

#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace orvane::kernel::xam {

class SystemLinkDiscoveryService {
 public:
  SystemLinkDiscoveryService() = delete;

  // Advertises the lobby, now and every two seconds, in place of the one under that key. An
  // address, hardware address or game port of zero stands for this machine's. Without QoS bytes it
  // keeps those that the same session had. A session that other keys advertise too gets the new
  // properties there as well.
  static void Publish(uint32_t key, const SystemLinkLobby& lobby);
  // Sends nothing, so it may be called under a lock: peers forget what they no longer hear of.
  static void Unpublish(uint32_t key);
  static std::map<uint32_t, SystemLinkLobby> GetPublished();

  // The port that the game has set, or else the first that it has listened on; 0 while unknown.
  // Published lobbies get it and are advertised again. Hosted sessions keep a port of their own,
  // that of the latest listener, and publish it with their next change.
  static uint16_t game_port();
  static void UpdateGamePort(uint16_t port);
  // From a listening socket. The first port stays, and so does one that the game has set.
  static void InferGamePort(uint16_t port);

  // Changes published lobbies and advertises them again.
  static void UpdateQosData(const XnKid& session_id, const std::vector<uint8_t>& data);

  // Asks the network, waits a quarter of a second, and lists the lobbies that others advertised in
  // the last 15 seconds.
  static std::vector<SystemLinkLobby> Discover(uint32_t title_id, uint32_t max_results);
  // Among those heard lately, then among the published. Asks nobody.
  static std::optional<SystemLinkLobby> FindLobby(const XnKid& session_id);

  // False, with the reason logged, when there is no network.
  static bool EnsureStarted();
  // Forgets every lobby, and the game's port.
  static void Stop();
};

}  // namespace orvane::kernel::xam
