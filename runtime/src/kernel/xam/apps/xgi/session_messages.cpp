// A session's life: created, joined and left, modified, started and ended, deleted.
#include <orvane/kernel/xam/net/system_link_discovery.h>

#include "guest_records.h"
#include "lobbies.h"
#include "messages.h"

namespace orvane::kernel::xam::apps {
namespace {

// Of join and leave, laid out as the game passes it: big-endian and in this order, so the fields
// cannot be moved.
struct MembersBlock {
  // The address of the XUIDs decides it, even if user indices are given too.
  bool is_remote() const { return xuids != 0; }

  be_u32 handle, count;
  be_u32 xuids, user_indices, private_flags;  // addresses of arrays
};

// Of start, end and delete.
struct PhaseBlock {
  be_u32 handle, flags;
  be_u64 nonce;
};

// A zero nonce, given or kept, counts as a match. The handlers of delete and end ask AcceptsNonce
// once more on the copy that Change returns, because the callback itself cannot refuse a message.
bool CheckNonce(std::string_view event, const PhaseBlock& block, const SystemLinkSession& session) {
  if (session.AcceptsNonce(block.nonce)) return true;
  log::Error(log::krnl_category(),
             "[XEXONLINE][SESSION] {} nonce mismatch session={:08X} expected={:016X} got={:016X}",
             event, block.handle, session.nonce, block.nonce);
  return false;
}

// Call it after the other fields are set, since it logs them. The new sequence also makes copies
// taken earlier unequal, by which ConfirmPublished notices that a lobby just published is out of
// date.
void CountChange(uint32_t handle, SystemLinkSession& session, std::string_view event) {
  ++session.sequence;
  LogSessionLifecycle(handle, session, event);
}

// Needs the nonce and the owner in place. The owner is mixed into the seed of the key, so with a
// nonzero owner the id and the key start from different numbers.
void PrepareHosting(SystemLinkSession& session) {
  UseLocalAdapter(session);
  session.session_id = DeriveSessionId(session.nonce);
  session.key_exchange_key = DeriveKeyExchangeKey(session.nonce ^ session.owner_xuid);
  session.host_xuid = session.owner_xuid;
}

// Takes what the game's record says first, and then lets a lobby known to this machine overrule
// it. Runs before the session enters the table, so no other thread can see it half filled.
void PrepareJoining(XgiState& xgi, SystemLinkSession& session, const SessionInfoRecord& info) {
  const auto address = std::bit_cast<uint32_t>(info.host_address);
  session.session_id = info.session_id;
  // bit_cast leaves the bytes in network order, as the field wants them.
  session.host_address = address != 0 ? address : std::bit_cast<uint32_t>(info.online_address);
  session.game_port = info.game_port;
  session.host_mac = info.host_mac;
  session.key_exchange_key = info.key_exchange_key;

  std::optional<SystemLinkLobby> lobby = xgi.sessions.FindSnapshotLobby(info.session_id);
  // The game may have searched again since it found this one.
  if (!lobby) lobby = SystemLinkDiscoveryService::FindLobby(info.session_id);
  // The record's values then stand, host_xuid remains zero and no player is added.
  if (!lobby || lobby->host_xuid == xgi.local_xuid()) return;
  session.host_xuid = lobby->host_xuid;
  session.host_address = lobby->host_address;
  session.game_port = lobby->game_port;
  session.host_mac = lobby->host_mac;
  session.key_exchange_key = lobby->key_exchange_key;
  // The host takes a public place at once; there is one, as the public count is at least 1. When
  // the game later joins the same XUID, it is found in the list and not counted again.
  const be_u64 host(lobby->host_xuid);
  AddRemotePlayers(session, {&host, 1}, {});
  log::Info(log::krnl_category(),
            "System-link join prepared with discovered host member (host_xuid={:016X}, name='{}', "
            "host={:08X}:{}, public_remote={}, private_remote={})",
            session.host_xuid, ParseAdvertisedName(*lobby), session.host_address, session.game_port,
            session.public_slots.remote, session.private_slots.remote);
}

// Called after Change has returned, hence without the table's lock, which publishing must not
// hold.
X_RESULT AnnounceMembers(XgiState& xgi, const MembersBlock& block, std::string_view verb) {
  xgi.PublishSessionAdvertisement(block.handle);
  log::Info(log::krnl_category(),
            "System-link session {} {} ({:08X}, users={}, xuids={:08X}, indexes={:08X})", verb,
            block.is_remote() ? "remotely" : "locally", block.handle, block.count, block.xuids,
            block.user_indices);
  return X_ERROR_SUCCESS;
}

X_RESULT ConfirmPhase(std::string_view message_name, const PhaseBlock& block) {
  log::Debug(log::krnl_category(), "{}({:08X}, {:08X}, {:016X})", message_name, block.handle,
             block.flags, block.nonce);
  return X_ERROR_SUCCESS;
}

}  // namespace

X_RESULT RejectUnknown(std::string_view message_name, uint32_t handle) {
  log::Error(log::krnl_category(), "{} rejected unknown session ({:08X})", message_name, handle);
  return kInvalidArgument;
}

// Builds the whole session as a local value and puts it into the table in one step. Only then are
// the record and the nonce handed to the game and a hosted session published.
X_RESULT XGISessionCreate(XgiState& xgi, const Message& message) {
  struct Block {
    be_u32 handle, flags, public_slots, private_slots, user_index, session_info, out_nonce;
  };
  const auto block = message.As<Block>();
  xgi.lan_database.EnsureLanPlayer(xgi.local_xuid(), xgi.local_name());
  // A game that asks for no public place gets one.
  SystemLinkSession session = {.flags = block.flags,
                               .public_slots = {.count = std::max(block.public_slots.get(), 1u)},
                               .private_slots = {.count = block.private_slots},
                               .user_index = block.user_index,
                               .owner_xuid = xgi.local_xuid(),
                               .nonce = MakeSessionNonce(block.handle, xgi.local_xuid()),
                               .phase = SessionPhase::kCreated,
                               .sequence = 1};
  if (session.is_host()) {
    PrepareHosting(session);
  } else if (block.session_info != 0) {
    PrepareJoining(xgi, session, message.guest.Read<SessionInfoRecord>(block.session_info));
  }
  // Before publishing, which gets just the handle and so depends on the table.
  xgi.sessions.Insert(block.handle, session);
  // A guest gets its record back with what the lobby told: one that held just an id now holds the
  // address as well.
  message.guest.Write(block.session_info, SessionInfoRecord::Of(session));
  message.guest.Write(block.out_nonce, be_u64(session.nonce));

  if (session.is_host()) xgi.PublishSessionAdvertisement(block.handle);
  LogSessionLifecycle(block.handle, session, session.is_host() ? "create-host" : "create-join");
  log::Info(log::krnl_category(), "System-link session {} ({:08X}, public={}, private={}, user={})",
            session.is_host() ? "host created" : "join prepared", block.handle, block.public_slots,
            block.private_slots, block.user_index);
  return X_ERROR_SUCCESS;
}

X_RESULT XGISessionDelete(XgiState& xgi, const Message& message) {
  const auto block = message.As<PhaseBlock>();
  const auto deleted = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    if (!CheckNonce("delete", block, session)) return;
    // In this phase Change takes the session out of the table and, if it was hosted here,
    // withdraws its lobby; the copy that it returns serves for the rest.
    session.phase = SessionPhase::kDeleting;
    CountChange(block.handle, session, "delete");
  });
  if (!deleted) {
    log::Error(log::krnl_category(), "[XEXONLINE][SESSION] delete rejected unknown session={:08X}",
               block.handle);
  }
  if (!deleted || !deleted->AcceptsNonce(block.nonce)) return kInvalidArgument;
  xgi.FinishLocalMatch(block.handle, *deleted);
  // The card is published under a key of its own, which Change does not withdraw.
  if (deleted->is_host()) SystemLinkDiscoveryService::Unpublish(ProfileCardKey(block.handle));
  return ConfirmPhase("XGISessionDelete", block);
}

X_RESULT XSessionJoin(XgiState& xgi, const Message& message) {
  const auto block = message.As<MembersBlock>();
  const bool is_remote = block.is_remote();
  const auto private_flags = message.guest.ReadArray<be_u32>(block.private_flags, block.count);
  const auto users = message.guest.ReadArray<be_u32>(block.user_indices, block.count);
  const auto xuids = message.guest.ReadArray<be_u64>(block.xuids, block.count);
  // The callback runs under the table's lock, which is not recursive, so it must not call the
  // table itself.
  const auto joined = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    const uint32_t members_before = session.members();
    // The first user named becomes the session's own, even one who finds no room below.
    if (!is_remote && !users.empty()) session.user_index = users.front();
    if (is_remote) {
      AddRemotePlayers(session, xuids, private_flags);
    } else {
      AddLocalMembers(session, block.count, users, private_flags);
    }
    // Set even when nobody found room or a match is running; NormalizeSessionInvariants turns it
    // back to in-game for a started session.
    session.phase = SessionPhase::kMembersReady;
    CountChange(block.handle, session, is_remote ? "join-remote" : "join-local");
    log::Info(
        log::krnl_category(),
        "System-link XSessionJoin{} applied (session={:08X}, peer_xuid={:016X}, members={}->{})",
        is_remote ? "Remote" : "Local", block.handle, session.peer_xuid(), members_before,
        session.members());
  });
  if (!joined) return RejectUnknown("XSessionJoin", block.handle);
  return AnnounceMembers(xgi, block, "joined");
}

X_RESULT XSessionLeave(XgiState& xgi, const Message& message) {
  const auto block = message.As<MembersBlock>();
  const auto private_flags = message.guest.ReadArray<be_u32>(block.private_flags, block.count);
  const auto xuids = message.guest.ReadArray<be_u64>(block.xuids, block.count);
  const auto users = message.guest.ReadArray<be_u32>(block.user_indices, block.count);
  const auto left = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    if (block.is_remote()) {
      RemoveRemotePlayers(session, xuids);
    } else {
      RemoveLocalMembers(session, block.count, users, private_flags);
    }
    CountChange(block.handle, session, block.is_remote() ? "leave-remote" : "leave-local");
  });
  if (!left) return RejectUnknown("XSessionLeave", block.handle);
  return AnnounceMembers(xgi, block, "left");
}

X_RESULT XSessionStart(XgiState& xgi, const Message& message) {
  const auto block = message.As<PhaseBlock>();
  // Carries the verdict out of the callback, which returns nothing. It is still success for an
  // unknown handle, so that case has to be tested first.
  X_RESULT result = X_ERROR_SUCCESS;
  const auto started = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    // The nonce comes first: a wrong one with a single member gives kInvalidArgument, not
    // kFailure.
    if (!CheckNonce("start", block, session)) {
      result = kInvalidArgument;
    } else if (session.members() < 2) {
      log::Warn(log::krnl_category(),
                "[XEXONLINE][SESSION] start rejected before remote membership session={:08X} "
                "members={}",
                block.handle, session.members());
      result = kFailure;
    } else {
      session.started = true;
      session.phase = SessionPhase::kInGame;
      CountChange(block.handle, session, "start");
    }
  });
  if (!started) return RejectUnknown("XSessionStart", block.handle);
  if (result != X_ERROR_SUCCESS) return result;
  xgi.matches.BeginLocalMatchTracking(block.handle);
  xgi.PublishSessionAdvertisement(block.handle);
  return ConfirmPhase("XSessionStart", block);
}

X_RESULT XSessionEnd(XgiState& xgi, const Message& message) {
  const auto block = message.As<PhaseBlock>();
  const auto ended = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    if (!CheckNonce("end", block, session)) return;
    if (!session.started) {
      // Only logged: the session still becomes ended and the message succeeds.
      log::Warn(log::krnl_category(), "[XEXONLINE][SESSION] duplicate end session={:08X}",
                block.handle);
    }
    session.started = false;
    session.phase = SessionPhase::kEnded;
    CountChange(block.handle, session, "end");
  });
  if (!ended) return RejectUnknown("XSessionEnd", block.handle);
  if (!ended->AcceptsNonce(block.nonce)) return kInvalidArgument;
  xgi.PublishSessionAdvertisement(block.handle);
  // The session remains in the table, so the same handle can start another match.
  xgi.FinishLocalMatch(block.handle, *ended);
  return ConfirmPhase("XSessionEnd", block);
}

X_RESULT XSessionModify(XgiState& xgi, const Message& message) {
  struct Block {
    be_u32 handle, flags, public_slots, private_slots;
  };
  const auto block = message.As<Block>();
  const auto modified = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    constexpr uint32_t kFixed = SystemLinkSession::kHostFlag;
    // The game cannot switch hosting on or off here: a guest's request for 5 gives 4, a host's
    // request for 4 gives 5.
    session.flags = (block.flags & ~kFixed) | (session.flags & kFixed);
    // Never below the places in use: with 3 filled a request for 2 gives 3, and with none filled a
    // request for 0 gives 1.
    session.public_slots.count =
        std::max({block.public_slots.get(), 1u, session.public_slots.filled()});
    // Here 0 is allowed while no private place is filled.
    session.private_slots.count =
        std::max(block.private_slots.get(), session.private_slots.filled());
    CountChange(block.handle, session, "modify");
  });
  if (!modified) return RejectUnknown("XSessionModify", block.handle);
  xgi.PublishSessionAdvertisement(block.handle);
  log::Info(log::krnl_category(),
            "XSessionModify({:08X}) requested_flags={:08X} effective_flags={:08X} host={} "
            "public={} private={}",
            block.handle, block.flags, modified->flags, modified->is_host(), block.public_slots,
            block.private_slots);
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::kernel::xam::apps
