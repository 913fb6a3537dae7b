/*
 * Advertises this machine's lobbies on the local network and collects those of others. A worker
 * thread stores advertisements in the peer table, answers queries for published titles, and about
 * every 2 seconds follows a changed adapter, repeats the published lobbies and drops stale peers.
 * Callers on other threads change the shared Service under its mutex, copy what is to be sent, and
 * send after letting go. A search sends a query, sleeps while the worker fills the table, and then
 * reads it. Stop joins the worker before clearing the state, and a later Publish or Discover
 * starts afresh.
 */
#include <compat/thread_control.h>
#include <orvane/core/log.h>
#include <orvane/kernel/xam/net/system_link_discovery.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <orvane/platform/thread.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "kernel/xam/net/discovery/discovery_socket.h"
#include "kernel/xam/net/discovery/peer_table.h"

namespace orvane::kernel::xam {
namespace {

using namespace std::chrono_literals;
using enum SystemLinkMessageType;

constexpr auto kWorkerWait = 100ms;
constexpr auto kAdvertisementPeriod = 2s;
constexpr auto kSearchTime = 250ms;
constexpr auto kSearchStep = 25ms;

struct Service {
  // One start or stop at a time. Taken before `mutex`, and never by the worker.
  std::mutex lifecycle_mutex;
  std::thread worker;
  std::atomic<bool> running{false};

  std::mutex mutex;                         // guards the rest; nobody sends under it
  std::shared_ptr<DiscoverySocket> socket;  // null while stopped
  uint16_t system_link_game_port = 0;
  // By the caller's key. Several keys may hold the same session.
  std::map<uint32_t, SystemLinkLobby> published;
  PeerTable peers;
};

// Never destroyed, since guest threads may still call while the process exits.
Service& service() {
  static Service& instance = *new Service;
  return instance;
}

std::chrono::nanoseconds Now() {
  return SystemLinkHost::Current().Now();
}

// Copies of the published lobbies that `select` accepts, which may change them first. Each session
// once: a player's card is published with every session they join, and peers know all as one.
std::vector<SystemLinkLobby> SelectPublished(const auto& select) {
  std::lock_guard guard(service().mutex);
  std::vector<SystemLinkLobby> lobbies;
  for (auto& [key, lobby] : service().published) {
    // Runs before duplicates are left out, so a change reaches the lobby under each of its keys
    // though one copy is returned. As the mutex is held here, `select` must not lock it.
    if (!select(lobby)) continue;
    const auto same = std::ranges::find(lobbies, lobby.session_id, &SystemLinkLobby::session_id);
    if (same == lobbies.end()) lobbies.push_back(lobby);
  }
  return lobbies;
}

// The caller holds the mutex.
const SystemLinkLobby* FindPublished(const XnKid& session_id) {
  for (const auto& [key, lobby] : service().published) {
    if (lobby.session_id == session_id) return &lobby;
  }
  return nullptr;
}

std::shared_ptr<DiscoverySocket> CurrentSocket() {
  std::lock_guard guard(service().mutex);
  return service().socket;
}

// Whether there was any.
bool AdvertisePublished(const auto& select) {
  const std::vector<SystemLinkLobby> lobbies = SelectPublished(select);
  // The shared pointer keeps the socket open for the loop even if Stop or FollowAdapter lets go of
  // it meanwhile.
  if (const auto socket = CurrentSocket()) {
    for (const SystemLinkLobby& lobby : lobbies) socket->SendToAll(kAdvertisement, lobby);
  }
  return !lobbies.empty();
}

// Answers go straight to whoever asked, and a title that is not published here gets silence.
// Advertisements are stored whoever sent them, this machine included; Discover leaves its own
// sessions out later.
void Handle(const DiscoverySocket& socket, SystemLinkMessage message, const sockaddr_in& sender) {
  if (message.type == kAdvertisement) {
    std::lock_guard guard(service().mutex);
    service().peers.Remember(std::move(message.lobby), Now());
    return;
  }
  const auto is_asked_for = [&](const SystemLinkLobby& lobby) {
    return lobby.title_id == message.lobby.title_id;
  };
  for (const SystemLinkLobby& lobby : SelectPublished(is_asked_for)) {
    socket.Send(EncodeSystemLinkDatagram(kAdvertisement, lobby), sender);
  }
}

// The socket to go on with. After a new lease, or when a VPN has come up, the adapter is another,
// and nobody hears the old address any more.
std::shared_ptr<DiscoverySocket> FollowAdapter(const std::shared_ptr<DiscoverySocket>& socket) {
  const std::optional<SystemLinkAdapter> adapter = SelectSystemLinkAdapter();
  // With no adapter, or when opening the next socket fails, the old one stays in use and the next
  // period tries again.
  if (!adapter || *adapter == socket->adapter()) return socket;
  const std::shared_ptr<DiscoverySocket> next = DiscoverySocket::Open();
  if (!next) return socket;
  std::lock_guard guard(service().mutex);
  // The old socket closes when its last holder lets go. A swap made during Stop does not outlast
  // it, since Stop joins this thread before it clears the pointer.
  return service().socket = next;
}

// Looks at the time after every datagram, so that no flood keeps it from advertising.
void Run(std::shared_ptr<DiscoverySocket> socket, std::chrono::nanoseconds start) {
  thread::SetCurrentThreadName("System link");
  // Publish sends at once by itself, so the first repeat can wait a full period from the start.
  std::chrono::nanoseconds last_advertisement = start;
  while (service().running) {
    if (std::optional<DiscoverySocket::Arrival> arrival = socket->Receive()) {
      if (arrival->message) Handle(*socket, std::move(*arrival->message), arrival->sender);
    } else {
      // On a quiet network this wait decides how late the end of a period is noticed: by up to
      // about 100 ms.
      socket->AwaitArrival(kWorkerWait);
    }
    if (const auto now = Now(); now - last_advertisement >= kAdvertisementPeriod) {
      last_advertisement = now;
      // The adapter comes first, so that this round of advertisements already leaves from the new
      // address.
      socket = FollowAdapter(socket);
      AdvertisePublished([](const SystemLinkLobby&) { return true; });
      std::lock_guard guard(service().mutex);
      service().peers.ForgetStale(now);
    }
  }
}

// The lobby as it is published. Nothing when the service has been stopped meanwhile.
std::optional<SystemLinkLobby> Store(uint32_t key, SystemLinkLobby lobby) {
  std::lock_guard guard(service().mutex);
  if (!service().socket) return std::nullopt;
  const SystemLinkAdapter& adapter = service().socket->adapter();
  if (lobby.host_address == 0) lobby.host_address = adapter.address;
  if (lobby.host_mac == MacAddress{}) lobby.host_mac = adapter.mac_address;
  if (lobby.game_port == 0) lobby.game_port = service().system_link_game_port;
  // Makes an empty lobby if the key is new. When the same session is published again without QoS
  // bytes, the earlier ones carry over; another session under the same key does not inherit them.
  SystemLinkLobby& stored = service().published[key];
  if (lobby.qos_data.empty() && lobby.session_id == stored.session_id) {
    lobby.qos_data = std::move(stored.qos_data);
  }
  // Peers know the two as one, and would go by whichever they heard last.
  for (auto& [other_key, other] : service().published) {
    if (other.session_id == lobby.session_id) other.properties = lobby.properties;
  }
  // The result is a copy, so the caller can send it without the lock.
  return stored = std::move(lobby);
}

// Whichever port is the latest, if another has come in between.
void AdvertiseGamePort() {
  // Callers must have released the mutex, since SelectPublished locks it. The port is read under
  // that lock and not passed in, so of two updates at once neither can send an outdated port after
  // the newer one was stored.
  uint16_t port = 0;
  const auto update = [&](SystemLinkLobby& lobby) {
    port = lobby.game_port = service().system_link_game_port;
    return true;
  };
  if (!AdvertisePublished(update)) return;
  log::Info(log::krnl_category(), "System-link lobby advertisement updated for game port {}", port);
}

void AwaitAnswers() {
  // Ten steps of 25 ms instead of one long sleep let Stop end the wait early. The mutex is free
  // meanwhile, so the worker can store the answers.
  const auto deadline = Now() + kSearchTime;
  while (service().running && Now() < deadline) SystemLinkHost::Current().Sleep(kSearchStep);
}

}  // namespace

bool SystemLinkDiscoveryService::EnsureStarted() {
  const compat::StopDeferral deferral;
  std::lock_guard lifecycle(service().lifecycle_mutex);
  if (service().running) return true;
  const std::shared_ptr<DiscoverySocket> socket = DiscoverySocket::Open();
  // Nothing has been changed yet, so the next call can try again.
  if (!socket) return false;
  // Registered this late, it runs before anything that the worker uses is destroyed.
  [[maybe_unused]] static const int stops_at_exit = std::atexit(Stop);

  std::lock_guard guard(service().mutex);
  service().socket = socket;
  // Set before the thread exists, or its loop could end at once.
  service().running = true;
  service().worker = std::thread(Run, socket, Now());
  return true;
}

void SystemLinkDiscoveryService::Publish(uint32_t key, const SystemLinkLobby& lobby) {
  if (!EnsureStarted()) return;
  const std::optional<SystemLinkLobby> stored = Store(key, lobby);
  if (!stored) return;
  if (const auto socket = CurrentSocket()) socket->SendToAll(kAdvertisement, *stored);
  log::Info(log::krnl_category(),
            "System-link lobby published: title={:08X}, public={}/{}, private={}/{}",
            lobby.title_id, lobby.filled_public_slots, lobby.max_public_slots,
            lobby.filled_private_slots, lobby.max_private_slots);
}

void SystemLinkDiscoveryService::Unpublish(uint32_t key) {
  // No farewell is sent. Peers drop the lobby after more than 15 seconds of silence.
  std::lock_guard guard(service().mutex);
  service().published.erase(key);
}

std::map<uint32_t, SystemLinkLobby> SystemLinkDiscoveryService::GetPublished() {
  std::lock_guard guard(service().mutex);
  return service().published;
}

uint16_t SystemLinkDiscoveryService::game_port() {
  std::lock_guard guard(service().mutex);
  return service().system_link_game_port;
}

void SystemLinkDiscoveryService::UpdateGamePort(uint16_t port) {
  {
    // This block ends before AdvertiseGamePort, which locks the same mutex. The new port also
    // replaces one that a published lobby brought along itself.
    std::lock_guard guard(service().mutex);
    service().system_link_game_port = port;
  }
  AdvertiseGamePort();
}

void SystemLinkDiscoveryService::InferGamePort(uint16_t port) {
  {
    std::lock_guard guard(service().mutex);
    // Test and change happen under one lock, so a port that UpdateGamePort sets is not overwritten
    // by an inferred one.
    if (service().system_link_game_port != 0) return;
    service().system_link_game_port = port;
  }
  AdvertiseGamePort();
  log::Info(log::krnl_category(), "System link game port inferred from listening socket: {}", port);
}

void SystemLinkDiscoveryService::UpdateQosData(const XnKid& session_id,
                                               const std::vector<uint8_t>& data) {
  // Bytes for a session that is not published here are dropped. Otherwise they are stored whole,
  // and the encoder cuts them to what a datagram holds.
  const auto update = [&](SystemLinkLobby& lobby) {
    if (lobby.session_id != session_id) return false;
    lobby.qos_data = data;
    return true;
  };
  if (!AdvertisePublished(update)) return;
  log::Info(log::krnl_category(), "System-link lobby advertisement updated with {} QoS bytes",
            data.size());
}

std::vector<SystemLinkLobby> SystemLinkDiscoveryService::Discover(uint32_t title_id,
                                                                  uint32_t max_results) {
  // A search for no results returns before it would start the service.
  if (max_results == 0 || !EnsureStarted()) return {};
  if (const auto socket = CurrentSocket()) socket->SendToAll(kQuery, {.title_id = title_id});
  AwaitAnswers();

  std::vector<SystemLinkLobby> found;
  // Held to the end, because ListTitle returns pointers into a table that the worker changes.
  std::lock_guard guard(service().mutex);
  service().peers.ForgetStale(Now());
  for (const SystemLinkLobby* lobby : service().peers.ListTitle(title_id)) {
    // This machine hears its own broadcasts.
    if (!FindPublished(lobby->session_id)) found.push_back(*lobby);
    // The list is in order of session id, so the limit keeps the lowest ids.
    if (found.size() == max_results) break;
  }
  log::Info(log::krnl_category(), "System-link discovery found {} compatible peer {}", found.size(),
            found.size() == 1 ? "lobby" : "lobbies");
  return found;
}

// Neither starts the service nor sends a query, so it knows just what has been heard or published
// so far. What was heard goes before the published copy.
std::optional<SystemLinkLobby> SystemLinkDiscoveryService::FindLobby(const XnKid& session_id) {
  std::lock_guard guard(service().mutex);
  service().peers.ForgetStale(Now());
  if (const SystemLinkLobby* lobby = service().peers.Find(session_id)) return *lobby;
  if (const SystemLinkLobby* lobby = FindPublished(session_id)) return *lobby;
  return std::nullopt;
}

void SystemLinkDiscoveryService::Stop() {
  const compat::StopDeferral deferral;
  std::lock_guard lifecycle(service().lifecycle_mutex);
  // Cleared before the wake-up, so that the woken worker sees it. If FollowAdapter has just
  // swapped the socket, the wake-up may reach the old one, and the worker then notices after its
  // wait of 100 ms. CurrentSocket is not null here, as Stop alone clears it, under
  // lifecycle_mutex.
  if (service().running.exchange(false)) {
    CurrentSocket()->Wake();
    // Joined without holding the mutex, which the worker may need to finish its round.
    service().worker.join();
  }
  // After the join the worker can no longer refill what is cleared here.
  std::lock_guard guard(service().mutex);
  service().socket = nullptr;
  service().system_link_game_port = 0;
  service().published.clear();
  service().peers.Clear();
}

}  // namespace orvane::kernel::xam
