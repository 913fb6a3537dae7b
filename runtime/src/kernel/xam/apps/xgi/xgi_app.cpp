/*
 * Routes each message from the game to the handler listed for its id, and passes along the one
 * XgiState that the handlers share. The socket code enters by a second way, through two notify
 * functions that know no app and find the state through a global pointer. These adjust the game
 * port of the sessions hosted here and then advertise the sessions again. The pointer is set only
 * while an app exists; without one, hosted sessions are left alone.
 */
#include "xgi_app.h"

#include <fmt/ranges.h>
#include <orvane/kernel/xam/apps.h>
#include <orvane/kernel/xam/net/system_link_discovery.h>

#include <atomic>

#include "messages.h"

namespace orvane::kernel::xam::apps {
namespace {

// Searched from the top, so a second row with the same id would never be reached. A new message
// needs a handler and a row here; an id without a row is answered by AnswerUnimplemented.
constexpr std::pair<uint32_t, XgiHandler*> kHandlers[] = {
    {0x000B0006, XGIUserSetContextEx},
    {0x000B0007, XGIUserSetPropertyEx},
    {0x000B0008, XGIUserWriteAchievements},
    {0x000B0010, XGISessionCreate},
    {0x000B0011, XGISessionDelete},
    {0x000B0012, XSessionJoin},
    {0x000B0013, XSessionLeave},
    {0x000B0014, XSessionStart},
    {0x000B0015, XSessionEnd},
    {0x000B0016, XSessionSearch},
    {0x000B0018, XSessionModify},
    {0x000B0019, XSessionGetInvitationData},
    {0x000B001A, XSessionArbitrationRegister},
    {0x000B001B, XSessionSearchByID},
    {0x000B001C, XSessionSearchEx},
    {0x000B001D, XSessionGetDetails},
    {0x000B001E, XSessionMigrateHost},
    {0x000B001F, XSessionModifySkill},
    {0x000B0020, XUserResetStatsView},
    {0x000B0021, XUserReadStats},
    {0x000B0025, XSessionWriteStats},
    {0x000B0026, XSessionFlushStats},
    {0x000B0036, XInvalidateGamerTileCache},
    {0x000B003D, XUserGetANID},
    {0x000B0041, XGIUserGetContext},
    {0x000B0060, XSessionSearchByIds},
    {0x000B0065, XSessionSearchWeighted},
    {0x000B0071, ProbeCapabilities},
};

constexpr uint32_t kMostBytesTraced = 64;

std::atomic<XgiState*> current_state{nullptr};  // for the sockets, which know no app

// Changes the sessions first and publishes afterwards. Publishing goes back to the session table
// and must run with no lock held, so it cannot be done from within the change.
void RepublishHosted(const std::function<bool(uint32_t, SystemLinkSession&)>& change) {
  // Loaded once, so that the test and the use see the same pointer.
  XgiState* const xgi = current_state;
  if (!xgi) return;
  for (const uint32_t handle : xgi->sessions.ChangeHosted(change)) {
    xgi->PublishSessionAdvertisement(handle);
  }
}

}  // namespace

// The pointer is set in the body, when state_ is already fully built.
XgiApp::XgiApp(system::KernelState* kernel_state) : App(kernel_state, kId), state_(*kernel_state) {
  current_state = &state_;
}

// The body runs before the members are destroyed, so the pointer is cleared while state_ still
// exists.
XgiApp::~XgiApp() {
  current_state = nullptr;
}

X_RESULT XgiApp::DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) {
  const Message message{GuestView(memory_), message_id, buffer, length};
  // Reads for the log only, and never past the message: a length of 20 traces 20 bytes, a length
  // of 4096 the first 64.
  const auto head = message.guest.ReadArray<uint8_t>(buffer, std::min(length, kMostBytesTraced));
  log::Info(log::krnl_category(),
            "[XEXONLINE][XGI] dispatch message={:08X} buffer={:08X} length={} data={:02X}",
            message_id, buffer, length, fmt::join(head, ""));
  for (const auto& [id, handler] : kHandlers) {
    if (id == message_id) return handler(state_, message);
  }
  return AnswerUnimplemented("XGI", kId, message);
}

void SystemLinkNotifyGamePort(uint16_t port) {
  if (port == 0) return;
  SystemLinkDiscoveryService::InferGamePort(port);
  RepublishHosted([port](uint32_t handle, SystemLinkSession& session) {
    if (session.game_port != port) {
      log::Info(log::krnl_category(), "System-link XGI game-port sync: session={:08X} {} -> {}",
                handle, session.game_port, port);
    }
    session.game_port = port;
    // True even if the port was the same already.
    return true;
  });
}

// Does not add the peer to the session; it only settles the port and has the session advertised.
void SystemLinkNotifyAcceptedPeer(uint16_t port) {
  RepublishHosted([port](uint32_t handle, SystemLinkSession& session) {
    // Has to precede the test below: a session without a port adopts the peer's and so passes.
    // With port 1000 set, a peer on 2000 is turned down, while a peer port of 0 fits any session.
    if (session.game_port == 0) session.game_port = port;
    if (port != 0 && session.game_port != port) return false;
    log::Info(log::krnl_category(),
              "System-link host accepted transport peer; membership awaits XSessionJoinRemote "
              "(session={:08X}, port={})",
              handle, session.game_port);
    return true;
  });
}

}  // namespace orvane::kernel::xam::apps
