/*
 * Holds the sessions and the lobbies of the last search behind one mutex. Callers get copies, or
 * work on an entry inside a callback, so that no reference has to outlive the lock. A lobby whose
 * session stops being hosted is withdrawn before the lock is released, so a publisher that
 * finishes later finds out through ConfirmPublished.
 */
#include "session_table.h"

#include <orvane/kernel/xam/net/system_link_discovery.h>

namespace orvane::kernel::xam::apps {

std::optional<SystemLinkSession> SessionTable::CopySession(uint32_t handle) {
  return Change(handle, [](SystemLinkSession&) {});
}

void SessionTable::Insert(uint32_t handle, const SystemLinkSession& session) {
  const std::lock_guard lock(mutex_);
  SystemLinkSession& entry = sessions_[handle];
  // An entry just made has no host flag, so nothing is withdrawn for a new handle.
  if (entry.is_host() && !session.is_host()) SystemLinkDiscoveryService::Unpublish(handle);
  entry = session;
}

std::optional<SystemLinkSession> SessionTable::Change(
    uint32_t handle, const std::function<void(SystemLinkSession&)>& change) {
  const std::lock_guard lock(mutex_);
  const auto entry = sessions_.find(handle);
  if (entry == sessions_.end()) return std::nullopt;
  // Read before the change, which may clear the flag.
  const bool was_host = entry->second.is_host();
  change(entry->second);
  // Copied now, as the erase below destroys the entry.
  const SystemLinkSession session = entry->second;
  const bool is_deleted = session.phase == SessionPhase::kDeleting;
  if (is_deleted) sessions_.erase(entry);
  if (was_host && (is_deleted || !session.is_host())) SystemLinkDiscoveryService::Unpublish(handle);
  return session;
}

std::vector<uint32_t> SessionTable::ChangeHosted(
    const std::function<bool(uint32_t, SystemLinkSession&)>& change) {
  const std::lock_guard lock(mutex_);
  std::vector<uint32_t> handles;
  for (auto& [handle, session] : sessions_) {
    if (session.is_host() && change(handle, session)) handles.push_back(handle);
  }
  return handles;
}

bool SessionTable::ConfirmPublished(uint32_t handle, const SystemLinkSession& published) {
  const std::lock_guard lock(mutex_);
  const auto entry = sessions_.find(handle);
  // Equality covers the sequence too, so a counted change asks for another publication even if it
  // altered nothing else.
  if (entry != sessions_.end() && entry->second.is_host()) return entry->second == published;
  SystemLinkDiscoveryService::Unpublish(handle);
  // True, as there is nothing left to publish.
  return true;
}

void SessionTable::RememberSearchResults(std::vector<SystemLinkLobby> lobbies) {
  const std::lock_guard lock(mutex_);
  snapshot_ = std::move(lobbies);
}

std::optional<SystemLinkLobby> SessionTable::FindSnapshotLobby(const XnKid& session_id) {
  const std::lock_guard lock(mutex_);
  const auto lobby = std::ranges::find(snapshot_, session_id, &SystemLinkLobby::session_id);
  return lobby == snapshot_.end() ? std::nullopt : std::optional(*lobby);
}

}  // namespace orvane::kernel::xam::apps
