// Who is in a session and who hosts it: details, arbitration and migration.
#include <fmt/ranges.h>
#include <orvane/kernel/xam/net/system_link_discovery.h>

#include "guest_records.h"
#include "messages.h"

namespace orvane::kernel::xam::apps {
namespace {

// Stands for a player on another console in the details, and in a migration request says that the
// new host is not on this one.
constexpr uint32_t kNoLocalUser = 0xFFFFFFFF;
constexpr X_RESULT kBufferTooSmall = 0xC0000023;
constexpr uint32_t kStateInGame = 2;

struct SessionMemberRecord {
  be_u64 xuid;
  be_u32 user_index;
  be_u32 has_private_slot;
};

// The member records follow.
struct SessionDetailsRecord {
  be_u32 host_user_index;
  be_u32 game_type, game_mode;
  be_u32 flags;
  be_u32 max_public_slots, max_private_slots;
  be_u32 open_public_slots, open_private_slots;
  be_u32 member_count, returned_member_count;
  be_u32 state;
  be_u32 padding;
  be_u64 nonce;
  SessionInfoRecord session_info;
  XnKid arbitration_id;
  be_u32 members_address;
};
// The big-endian fields have an alignment of 1, so the compiler inserts no gaps. Every gap the
// game expects must be a field, and the member records start exactly 128 bytes in.
static_assert(sizeof(SessionDetailsRecord) == 128);

struct ArbitrationResultRecord {
  be_u64 nonce;
  be_u32 member_count;
  be_u32 is_host;
  uint8_t zeros[3576];
};
// 8 + 4 + 4 + 3576 bytes. XSessionArbitrationRegister compares the game's buffer with this size,
// so it decides which calls count as size queries.
static_assert(sizeof(ArbitrationResultRecord) == 3592);

// The host comes first.
std::vector<SessionMemberRecord> ListMembers(const SystemLinkSession& session,
                                             uint64_t local_xuid) {
  std::vector<SessionMemberRecord> members;
  for (const RemotePlayer& player : session.remote_players) {
    // Only the host goes to the front, and the others keep their order: with A as a remote host,
    // players B, A, C become A, B, C. Remote players have no index on this console.
    members.insert(player.xuid == session.host_xuid ? members.begin() : members.end(),
                   {player.xuid, kNoLocalUser, player.has_private_slot});
  }
  // The local player is not among remote_players and is added last, so as host it moves in front
  // of everyone already listed.
  if (session.has_local_members()) {
    members.insert(session.is_host() ? members.begin() : members.end(),
                   {local_xuid, session.user_index, session.private_slots.local != 0});
  }
  return members;
}

void WriteDetails(const GuestView& guest, uint32_t address, const SystemLinkSession& session,
                  const std::vector<SessionMemberRecord>& members) {
  // Fields not named here, such as game_type and game_mode, become zero. The address of the
  // members is a guest address just past this record: for a record at 0x1000 they start at 0x1080,
  // 16 bytes each.
  const SessionDetailsRecord details = {
      .host_user_index = session.is_host() ? session.user_index : kNoLocalUser,
      .flags = session.flags,
      .max_public_slots = session.public_slots.count,
      .max_private_slots = session.private_slots.count,
      .open_public_slots = session.public_slots.open(),
      .open_private_slots = session.private_slots.open(),
      .member_count = session.members(),
      .returned_member_count = static_cast<uint32_t>(members.size()),
      .state = session.started ? kStateInGame : 0,
      .nonce = session.nonce,
      .session_info = SessionInfoRecord::Of(session),
      .arbitration_id = session.arbitration_id,
      .members_address = address + uint32_t{sizeof details}};
  guest.Write(address, details);
  guest.WriteArray(details.members_address, members);
}

void BecomeHost(SystemLinkSession& session, uint32_t user_index, uint64_t xuid) {
  // Until now it was the old host's. The game may have listened before it knew that it would host.
  const uint16_t own_port = SystemLinkDiscoveryService::game_port();
  // Asked before the lines below make this console the host, as afterwards a port taken over from
  // another host could not be told from its own. While no port of its own is known, the old one
  // stays.
  if (!session.is_host() && own_port != 0) session.game_port = own_port;
  session.flags |= SystemLinkSession::kHostFlag;
  session.user_index = user_index;
  session.owner_xuid = session.host_xuid = xuid;
  UseLocalAdapter(session);
  // An id or key the session already has is kept, since the other members know the session by it.
  // Only an empty one is derived, from the new host's xuid and the nonce, so the nonce must be set
  // by now.
  if (session.session_id == XnKid{}) session.session_id = DeriveSessionId(xuid ^ session.nonce);
  if (session.key_exchange_key == XnKey{}) {
    session.key_exchange_key = DeriveKeyExchangeKey(xuid ^ session.nonce);
  }
}

}  // namespace

X_RESULT XSessionGetDetails(XgiState& xgi, const Message& message) {
  struct Block {
    be_u32 handle, size_address, results, reserved[3];
  };
  const auto block = message.As<Block>();
  // Read before the required size is written to the same address below.
  const uint32_t size = message.guest.Read<be_u32>(block.size_address);
  log::Info(log::krnl_category(), "XSessionGetDetails({:08X}, size={:08X}->{}, {:08X}, {})",
            block.handle, block.size_address, size, block.results, fmt::join(block.reserved, ", "));
  // A copy, so the size, the member list and the counts all describe the same moment even if the
  // session changes meanwhile.
  const std::optional<SystemLinkSession> session = xgi.sessions.CopySession(block.handle);
  if (!session) return RejectUnknown("XSessionGetDetails", block.handle);

  // Two members need 128 + 2 * 16 = 160 bytes.
  const uint64_t required =
      sizeof(SessionDetailsRecord) + sizeof(SessionMemberRecord) * session->members();
  // Written before the buffer is judged, so a game whose buffer is missing or too small learns
  // what to bring to its next call.
  message.guest.WriteWord(block.size_address, static_cast<uint32_t>(required));
  if (block.results == 0) {
    log::Info(log::krnl_category(),
              "XSessionGetDetails size query ({:08X}, required={}, members={})", block.handle,
              required, session->members());
    return X_ERROR_SUCCESS;
  }
  if (size < required) {
    log::Error(log::krnl_category(),
               "XSessionGetDetails buffer too small (size={}, required={}, ptr={:08X}, members={})",
               size, required, block.results, session->members());
    return kBufferTooSmall;
  }

  const auto members = ListMembers(*session, xgi.local_xuid());
  if (members.size() == 2) {
    log::Info(log::krnl_category(),
              "[XEXONLINE][SESSION] ordered details session={:08X} host={} first={:016X} "
              "second={:016X}",
              block.handle, session->is_host(), members[0].xuid, members[1].xuid);
  }
  // Clears the whole buffer and not just the part filled next: with 200 bytes and two members, the
  // last 40 read as zero instead of old data.
  message.guest.Zero(block.results, size);
  WriteDetails(message.guest, block.results, *session, members);
  LogSessionLifecycle(block.handle, *session, "get-details");
  log::Info(log::krnl_category(),
            "System-link session details ({:08X}, members={}, public={}/{}, private={}/{})",
            block.handle, session->members(), session->public_slots.filled(),
            session->public_slots.count, session->private_slots.filled(),
            session->private_slots.count);
  return X_ERROR_SUCCESS;
}

// The session and nonce are checked before the buffer, so even a size query fails with
// kInvalidArgument when either is wrong.
X_RESULT XSessionArbitrationRegister(XgiState& xgi, const Message& message) {
  struct Block {
    be_u32 handle, flags;
    be_u64 nonce;
    be_u32 duration, results_size, results;
  };
  const auto block = message.As<Block>();
  const std::optional<SystemLinkSession> session = xgi.sessions.CopySession(block.handle);
  if (!session) {
    log::Error(log::krnl_category(),
               "[XEXONLINE][ARBITRATION] rejected unknown session={:08X} nonce={:016X}",
               block.handle, block.nonce);
    return kInvalidArgument;
  }
  if (!session->AcceptsNonce(block.nonce)) {
    log::Error(
        log::krnl_category(),
        "[XEXONLINE][ARBITRATION] nonce mismatch session={:08X} expected={:016X} got={:016X}",
        block.handle, session->nonce, block.nonce);
    return kInvalidArgument;
  }
  // Unlike XSessionGetDetails, this answers a size query with an error code, and the block has no
  // address through which to return the size. It appears only in the log.
  if (block.results == 0 || block.results_size < sizeof(ArbitrationResultRecord)) {
    log::Info(log::krnl_category(),
              "[XEXONLINE][ARBITRATION] size query session={:08X} supplied={} required={}",
              block.handle, block.results_size, sizeof(ArbitrationResultRecord));
    return X_ERROR_INSUFFICIENT_BUFFER;
  }
  // The nonce is the session's own rather than an echo of the request. The rest of the record
  // stays zero, so members are counted but not listed.
  message.guest.Write(block.results, ArbitrationResultRecord{.nonce = session->nonce,
                                                             .member_count = session->members(),
                                                             .is_host = session->is_host()});
  log::Info(log::krnl_category(),
            "[XEXONLINE][ARBITRATION] registered session={:08X} nonce={:016X} duration={} "
            "members={} host={} flags={:08X}",
            block.handle, session->nonce, block.duration, session->members(), session->is_host(),
            block.flags);
  return X_ERROR_SUCCESS;
}

X_RESULT XSessionMigrateHost(XgiState& xgi, const Message& message) {
  struct Block {
    be_u32 handle, out_session_info, user_index, reserved[3];
  };
  const auto block = message.As<Block>();
  // Checked before the session is touched, so a call that could not receive the new session info
  // changes nothing.
  if (block.out_session_info == 0) {
    log::Error(log::krnl_category(),
               "XSessionMigrateHost rejected missing session-info output ({:08X})", block.handle);
    return kFailure;
  }
  const auto migrated = xgi.sessions.Change(block.handle, [&](SystemLinkSession& session) {
    // Giving up the role clears just the flag. The host's xuid, address and port stay as they
    // were, and the answer below still carries them.
    if (block.user_index == kNoLocalUser) {
      session.flags &= ~SystemLinkSession::kHostFlag;
    } else {
      BecomeHost(session, block.user_index, xgi.local_xuid());
    }
    // Has to follow BecomeHost, which may have just derived the session id.
    session.arbitration_id = session.session_id;
    session.phase = SessionPhase::kMigrated;
    ++session.sequence;
    LogSessionLifecycle(block.handle, session, "migrate-host");
  });
  if (!migrated) return RejectUnknown("XSessionMigrateHost", block.handle);
  // Built from the session as the change left it, so a new host gets back its own address and
  // port.
  message.guest.Write(block.out_session_info, SessionInfoRecord::Of(*migrated));
  // Only the host announces a session. This waits until Change has returned, so that what is
  // published is the migrated state.
  if (migrated->is_host()) xgi.PublishSessionAdvertisement(block.handle);
  log::Info(log::krnl_category(),
            "XSessionMigrateHost completed ({:08X}, user={}, host={}, address={:08X}:{}, xnkid={}, "
            "reserved={:08X})",
            block.handle, block.user_index, migrated->is_host(), migrated->host_address,
            migrated->game_port, FormatHexBytes(migrated->session_id),
            fmt::join(block.reserved, "/"));
  return X_ERROR_SUCCESS;
}

}  // namespace orvane::kernel::xam::apps
