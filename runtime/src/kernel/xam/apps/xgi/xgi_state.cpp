/*
 * Joins the separate tables into what peers see and what is kept of a match. An advertisement
 * combines the session, its user's contexts and properties, and the profile's name. A finished
 * match goes from the tracker through the database into a record, and then out again as an updated
 * player card. The methods work on copies of a session, so that no table lock is held while they
 * publish.
 */
#include "xgi_state.h"

#include <orvane/core/log.h>
#include <orvane/kernel/xam/net/system_link_discovery.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/user_profile.h>

#include "lobbies.h"

namespace orvane::kernel::xam::apps {

XgiState::XgiState(system::KernelState& kernel_state)
    : kernel(kernel_state), lan_database(kernel_state), result_arrays(kernel_state.memory()) {}

uint32_t XgiState::title_id() const {
  return kernel.title_id();
}
uint64_t XgiState::local_xuid() const {
  return kernel.user_profile()->xuid();
}
const std::string& XgiState::local_name() const {
  return kernel.user_profile()->name();
}

// The session may change while its advertisement is being sent, as no lock is held then. Each
// round therefore takes a fresh copy, sends it and asks ConfirmPublished whether that copy will
// do; if not, the next round sends the newer state.
void XgiState::PublishSessionAdvertisement(uint32_t handle) {
  std::optional<SystemLinkSession> session;
  do {
    session = sessions.Change(
        handle, [handle](SystemLinkSession& entry) { NormalizeSessionInvariants(handle, entry); });
    // The session is gone, perhaps since the last round, so not even the card is sent.
    if (!session) return;
    // Leaves the loop, not the method: a session hosted elsewhere has no lobby to advertise here,
    // but the card below is still sent.
    if (!session->is_host()) break;
    log::Info(log::krnl_category(), "System-link advertised profile name '{}'", local_name());
    SystemLinkDiscoveryService::Publish(
        handle,
        MakeAdvertisement(title_id(), *session, users.Copy(session->user_index), local_name()));
  } while (!sessions.ConfirmPublished(handle, *session));
  PublishLanBoardAdvertisement(handle, *session);
}

void XgiState::PublishLanBoardAdvertisement(uint32_t handle, const SystemLinkSession& session) {
  const LanPlayerRecord player = lan_database.EnsureLanPlayer(local_xuid(), local_name());
  // The card has a key of its own, apart from the handle under which the lobby is published.
  SystemLinkDiscoveryService::Publish(ProfileCardKey(handle),
                                      MakeProfileCard(title_id(), session, player));
}

void XgiState::FinishLocalMatch(uint32_t handle, const SystemLinkSession& session) {
  // Without a track there is no match to count, and the card is not sent again either.
  std::optional<LocalMatchTrack> track = matches.Take(handle);
  if (!track) return;
  std::vector<uint64_t> opponents;
  for (const RemotePlayer& player : session.remote_players) opponents.push_back(player.xuid);
  // Gathers all that the database and the record need, so that neither has to look up the session,
  // which may have changed by then.
  const FinishedMatch match = {.track = std::move(*track),
                               .ended_at = std::chrono::system_clock::now(),
                               .session_handle = handle,
                               .session_id = session.session_id,
                               .owner_xuid = session.owner_xuid,
                               .host_xuid = session.host_xuid,
                               .remote_xuids = std::move(opponents),
                               .is_host = session.is_host(),
                               .public_slots = session.public_slots.count,
                               .private_slots = session.private_slots.count,
                               .member_count = session.players()};
  // The database comes before the card, because the card is built from the player's entry there
  // and should include this match.
  lan_database.ApplyMatchToLanDatabase(match);
  CommitLocalMatchRecord(kernel, match);
  PublishLanBoardAdvertisement(handle, session);
}

}  // namespace orvane::kernel::xam::apps
