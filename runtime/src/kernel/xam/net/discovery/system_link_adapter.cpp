/*
 * Chooses the adapter for system link and works out its broadcast and MAC addresses. The first
 * running adapter whose name or description contains the setting wins; failing that, the first
 * running one with a usable address is taken. IPv4 addresses stay in network order throughout.
 */
#include <fmt/core.h>
#include <orvane/core/cvar.h>
#include <orvane/kernel/xam/net/system_link_adapter.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <winsock2.h>

#include <algorithm>
#include <bit>
#include <cwctype>

ORVANE_CVAR(std::string, system_link_adapter, "Radmin", "Network",
            "Preferred IPv4 adapter for system-link traffic");

namespace orvane::kernel::xam {
namespace {

constexpr uint8_t kAddressBits = 32;

std::array<uint8_t, 4> OctetsOf(uint32_t address) {
  return std::bit_cast<std::array<uint8_t, 4>>(address);
}

// Case is ignored, so "radmin" finds "Radmin VPN". An empty preference matches whatever it is
// given, so the first usable adapter wins.
bool Mentions(std::u16string_view text, std::string_view preference) {
  const auto is_same = [](char16_t unit, char byte) {
    return std::towlower(unit) == std::towlower(static_cast<char16_t>(byte));
  };
  return preference.empty() || !std::ranges::search(text, preference, is_same).empty();
}

bool IsUsable(const HostAdapter::Address& unicast) {
  return unicast.address != INADDR_ANY && unicast.address != htonl(INADDR_LOOPBACK);
}

SystemLinkAdapter Describe(const HostAdapter& from, const HostAdapter::Address& unicast) {
  // Ones for the host part: a prefix of 24 gives 0x000000FF, which makes the last octet of the
  // broadcast address 255. Shifting by 32 would be undefined, so that prefix gets 0 and the
  // broadcast address equals the address.
  const uint32_t host_mask =
      unicast.prefix_length < kAddressBits ? UINT32_MAX >> unicast.prefix_length : 0;
  SystemLinkAdapter adapter = {.address = unicast.address,
                               .broadcast_address = unicast.address | htonl(host_mask),
                               .mac_address = from.mac_address,
                               .name = {from.name.begin(), from.name.end()}};
  // Tunnels have none, and the game tells machines apart by it.
  if (adapter.mac_address == MacAddress{}) {
    const auto [a, b, c, d] = OctetsOf(unicast.address);
    // The 0x02 marks a locally administered address. The IPv4 octets make it repeatable, and
    // different for different addresses.
    adapter.mac_address = {0x02, a, b, c, d, 0x01};
  }
  return adapter;
}

}  // namespace

std::optional<SystemLinkAdapter> SelectSystemLinkAdapter() {
  const std::string preference = cvars::system_link_adapter();
  std::optional<SystemLinkAdapter> fallback;
  for (const HostAdapter& adapter : SystemLinkHost::Current().ListAdapters()) {
    const auto unicast = std::ranges::find_if(adapter.addresses, IsUsable);
    if (!adapter.is_up || unicast == adapter.addresses.end()) continue;
    if (Mentions(adapter.name, preference) || Mentions(adapter.description, preference)) {
      return Describe(adapter, *unicast);
    }
    // Only remembered, as a later adapter may still match the preference.
    if (!fallback) fallback = Describe(adapter, *unicast);
  }
  return fallback;
}

bool QuerySystemLinkAdapter(SystemLinkAdapter* out) {
  if (!out) return false;
  const std::optional<SystemLinkAdapter> adapter = SelectSystemLinkAdapter();
  *out = adapter.value_or(SystemLinkAdapter{});
  return adapter.has_value();
}

std::string FormatIPv4(uint32_t address) {
  const auto [a, b, c, d] = OctetsOf(address);
  return fmt::format("{}.{}.{}.{}", a, b, c, d);
}

}  // namespace orvane::kernel::xam
