// What the title does inside the game's own functions: it carries the game's network code over the
// places where our connections differ from the console's, and logs what that code is at.
//
// `base` is the host address of guest address 0; objects are given by their guest addresses, and
// with 0 for one a hook does nothing. Any guest thread may call them. Translated units usually go
// through hook_sites.h, which fetches the arguments.
#pragma once

#include <cstdint>

namespace veyra {

// The online title flow. Its own handshake is passed over as soon as the transport has a socket.
void LatchOnlineHandshakeConfirm(uint8_t* base, uint32_t flow);
void PromoteConnectedFlow(uint8_t* base, uint32_t flow);
void CompleteOnlineHandshakeOnReceive(uint8_t* base, uint32_t flow, uint32_t received_length,
                                      uint32_t first_word);
void TraceOnlineTransportPoll(uint8_t* base, uint32_t transport, uint32_t caller);

// Takes what our accept sends first out of the receive buffer. Whether it was there.
bool StripSystemLinkCompatibilityHandshake(uint8_t* base, uint32_t connection);
// Also notes whose heartbeat came last.
void TraceSystemLinkNativePacket(uint8_t* base, uint32_t connection, uint32_t packet,
                                 uint32_t packet_size);

// Also keeps the member alive whose heartbeat came last.
void TraceSystemLinkLobbyState(uint8_t* base, uint32_t lobby, uint32_t site,
                               uint32_t return_address);
void TraceSystemLinkLobbyTeardown(uint8_t* base, uint32_t lobby, uint32_t return_address);
// True for a member who has a slot already.
bool ShouldSkipDuplicateSystemLinkMember(uint8_t* base, uint32_t lobby, uint32_t member_record,
                                         uint32_t site);

// One state of the game's media check only waits for two seconds.
bool ShouldSkipMediaVerificationWait();

}  // namespace veyra
