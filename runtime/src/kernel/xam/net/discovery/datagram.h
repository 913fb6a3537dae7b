// The one message that discovery sends: a query for a title's lobbies, or the advertisement of one.
// Nothing in it is encrypted, and nothing proves who sent it.
#pragma once

#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace orvane::kernel::xam {

using SystemLinkDatagram = std::array<uint8_t, 918>;

enum class SystemLinkMessageType : uint16_t { kQuery = 1, kAdvertisement = 2 };

struct SystemLinkMessage {
  SystemLinkMessageType type;
  SystemLinkLobby lobby;  // of a query: the title id alone
};

SystemLinkDatagram EncodeSystemLinkDatagram(SystemLinkMessageType type,
                                            const SystemLinkLobby& lobby);
// Nothing for what is to be ignored. The sender's address becomes the lobby's.
std::optional<SystemLinkMessage> DecodeSystemLinkDatagram(std::span<const uint8_t> bytes,
                                                          uint32_t source_address);

}  // namespace orvane::kernel::xam
