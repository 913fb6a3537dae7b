// What a translation of the game calls at fixed points of its functions; docs/your_game.md says
// where. Each takes its values from the registers and the stack frame as they are at that point,
// and changes neither. Any guest thread may call them.
//
// None may become inline: they hold locks and strings, which translated units must not.
// cmake/CheckHookSites.cmake reads this file for the sites and the hooks that they call.
#pragma once

#include <orvane/ppc/context.h>

namespace veyra::site {

// Hook: LatchOnlineHandshakeConfirm, and PromoteConnectedFlow after it
void FlowStepAfterPoll(PPCContext& ctx, uint8_t* base);
// Hook: CompleteOnlineHandshakeOnReceive
void FlowStepAfterReceive(PPCContext& ctx, uint8_t* base);

// Hook: TraceOnlineTransportPoll
void TransportPollEntry(PPCContext& ctx, uint8_t* base);
void TransportAcceptEntry(PPCContext& ctx, uint8_t* base);
void TransportConnectEntry(PPCContext& ctx, uint8_t* base);
void TransportReceiveEntry(PPCContext& ctx, uint8_t* base);
void TransportCloseEntry(PPCContext& ctx, uint8_t* base);

// Hook: StripSystemLinkCompatibilityHandshake
void PumpBeforeParse(PPCContext& ctx, uint8_t* base);
// Hook: TraceSystemLinkNativePacket
void PumpBeforeDispatch(PPCContext& ctx, uint8_t* base);

// Hook: TraceSystemLinkLobbyState
void LobbyControllerStepEntry(PPCContext& ctx, uint8_t* base);
void LobbyJoinStepEntry(PPCContext& ctx, uint8_t* base);
void LobbyOperationStepEntry(PPCContext& ctx, uint8_t* base);
// Hook: TraceSystemLinkLobbyTeardown
void LobbyTeardownEntry(PPCContext& ctx, uint8_t* base);
// Hook: ShouldSkipDuplicateSystemLinkMember. On true the unit goes on at 0x82295F68.
[[nodiscard]] bool JoinBeforeMemberCopy(PPCContext& ctx, uint8_t* base);

// Hook: ShouldSkipMediaVerificationWait. On true the unit sets state 5 and ends its step.
[[nodiscard]] bool MediaVerificationBeforeWait(PPCContext& ctx, uint8_t* base);

}  // namespace veyra::site
