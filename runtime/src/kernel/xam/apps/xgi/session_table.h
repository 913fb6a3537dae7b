// The game's sessions by their handles, and the lobbies that its last search found. Any thread. Of
// other locks only the discovery service's is taken under this one, to withdraw the lobby of a
// session in the very step in which it stops being hosted here, or to ask for the game's port.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "session.h"

namespace orvane::kernel::xam::apps {

class SessionTable {
 public:
  std::optional<SystemLinkSession> CopySession(uint32_t handle);

  // In place of any other session with that handle.
  void Insert(uint32_t handle, const SystemLinkSession& session);
  // Runs the change under the lock and returns the session as it is then; nothing for an unknown
  // handle. A session that it leaves in the phase of deleting is removed.
  std::optional<SystemLinkSession> Change(uint32_t handle,
                                          const std::function<void(SystemLinkSession&)>& change);
  // Runs it for every session hosted here; returns the handles for which it answered true.
  std::vector<uint32_t> ChangeHosted(
      const std::function<bool(uint32_t handle, SystemLinkSession&)>& change);

  // After a lobby was published, which takes place without the lock. False when the session has
  // changed meanwhile and must be published again. When it is no longer hosted, the lobby goes.
  bool ConfirmPublished(uint32_t handle, const SystemLinkSession& published);

  void RememberSearchResults(std::vector<SystemLinkLobby> lobbies);
  std::optional<SystemLinkLobby> FindSnapshotLobby(const XnKid& session_id);

 private:
  std::mutex mutex_;
  std::map<uint32_t, SystemLinkSession> sessions_;
  std::vector<SystemLinkLobby> snapshot_;
};

}  // namespace orvane::kernel::xam::apps
