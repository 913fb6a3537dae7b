// The one network adapter of the host that system-link play runs over. It is chosen afresh at every
// call, from any thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace orvane::kernel::xam {

using MacAddress = std::array<uint8_t, 6>;

struct SystemLinkAdapter {
  uint32_t address = 0;            // in network order
  uint32_t broadcast_address = 0;  // likewise
  MacAddress mac_address{};        // made from the address when the adapter has none
  std::string name;

  bool operator==(const SystemLinkAdapter&) const = default;
};

// The adapter that the setting system_link_adapter names, or else the first that is up.
std::optional<SystemLinkAdapter> SelectSystemLinkAdapter();
// The same; an empty record when there is none.
bool QuerySystemLinkAdapter(SystemLinkAdapter* out);

// "10.0.0.5" for an address in network order.
std::string FormatIPv4(uint32_t address);

}  // namespace orvane::kernel::xam
