#include <compat/thread_control.h>
#include <veyra/hook_sites.h>
#include <veyra/hooks.h>

namespace veyra::site {
namespace {

uint32_t Low(uint64_t guest_register) {
  return static_cast<uint32_t>(guest_register);
}

uint32_t StackWord(const PPCContext& ctx, uint8_t* base, uint32_t offset) {
  return orvane::ppc::Load<uint32_t>(base, Low(ctx.r1) + offset);
}

// Every site ends like this: the game polls these functions, and a thread that is to be paused or
// ended may spend most of its time in a hook. Inlined, it sees the site's own return address.
[[gnu::always_inline]] inline void Leave() {
  compat::StopPoint(__builtin_return_address(0));
}

[[gnu::always_inline]] inline void TraceTransport(const PPCContext& ctx, uint8_t* base) {
  TraceOnlineTransportPoll(base, Low(ctx.r3), Low(ctx.lr));
  Leave();
}

[[gnu::always_inline]] inline void TraceLobby(const PPCContext& ctx, uint8_t* base, uint32_t site) {
  TraceSystemLinkLobbyState(base, Low(ctx.r3), site, Low(ctx.lr));
  Leave();
}

}  // namespace

void FlowStepAfterPoll(PPCContext& ctx, uint8_t* base) {
  LatchOnlineHandshakeConfirm(base, Low(ctx.r31));
  PromoteConnectedFlow(base, Low(ctx.r31));
  Leave();
}

void FlowStepAfterReceive(PPCContext& ctx, uint8_t* base) {
  constexpr uint32_t kLengthPlace = 0x50, kMessagePlace = 0x60;
  CompleteOnlineHandshakeOnReceive(base, Low(ctx.r31), StackWord(ctx, base, kLengthPlace),
                                   StackWord(ctx, base, kMessagePlace));
  Leave();
}

void TransportPollEntry(PPCContext& ctx, uint8_t* base) {
  TraceTransport(ctx, base);
}
void TransportAcceptEntry(PPCContext& ctx, uint8_t* base) {
  TraceTransport(ctx, base);
}
void TransportConnectEntry(PPCContext& ctx, uint8_t* base) {
  TraceTransport(ctx, base);
}
void TransportReceiveEntry(PPCContext& ctx, uint8_t* base) {
  TraceTransport(ctx, base);
}
void TransportCloseEntry(PPCContext& ctx, uint8_t* base) {
  TraceTransport(ctx, base);
}

void PumpBeforeParse(PPCContext& ctx, uint8_t* base) {
  StripSystemLinkCompatibilityHandshake(base, Low(ctx.r30));
  Leave();
}

void PumpBeforeDispatch(PPCContext& ctx, uint8_t* base) {
  TraceSystemLinkNativePacket(base, Low(ctx.r30), Low(ctx.r31), Low(ctx.r29));
  Leave();
}

void LobbyControllerStepEntry(PPCContext& ctx, uint8_t* base) {
  TraceLobby(ctx, base, /*site=*/0x822947D8);
}
void LobbyJoinStepEntry(PPCContext& ctx, uint8_t* base) {
  TraceLobby(ctx, base, /*site=*/0x82295170);
}
void LobbyOperationStepEntry(PPCContext& ctx, uint8_t* base) {
  TraceLobby(ctx, base, /*site=*/0x822965D8);
}

void LobbyTeardownEntry(PPCContext& ctx, uint8_t* base) {
  TraceSystemLinkLobbyTeardown(base, Low(ctx.r3), Low(ctx.lr));
  Leave();
}

bool JoinBeforeMemberCopy(PPCContext& ctx, uint8_t* base) {
  const bool skip =
      ShouldSkipDuplicateSystemLinkMember(base, Low(ctx.r30), Low(ctx.r29), /*site=*/0x82295F04);
  Leave();
  return skip;
}

bool MediaVerificationBeforeWait(PPCContext&, uint8_t*) {
  const bool skip = ShouldSkipMediaVerificationWait();
  Leave();
  return skip;
}

}  // namespace veyra::site
