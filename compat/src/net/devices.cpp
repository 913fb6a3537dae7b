/*
 * Folds the host's interface list into one NetworkDevice for each name. getifaddrs gives separate
 * entries for an interface's link and its addresses, so a device is completed over several turns
 * of the loop: link entries bring the hardware address and type, IPv4 entries append an address,
 * and others only refresh whether it is up. KindOf then picks a word from the name or, failing
 * that, from sysfs.
 */
#include "devices.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

namespace compat {
namespace {

// The reference holds until the next call, which may move the elements.
NetworkDevice& FindOrAdd(std::vector<NetworkDevice>& devices, std::string_view name) {
  name = name.substr(0, name.find(':'));  // further addresses have labels like eth0:1
  const auto found = std::ranges::find(devices, name, &NetworkDevice::name);
  return found != devices.end() ? *found : devices.emplace_back(std::string(name));
}

}  // namespace

std::string KindOf(const NetworkDevice& device, const std::filesystem::path& class_folder) {
  if (device.name.starts_with("zt")) return "ZeroTier";
  if (device.name.starts_with("ham")) return "Hamachi";
  const auto has = [&](const char* feature) {
    std::error_code unreachable;
    return std::filesystem::exists(class_folder / device.name / feature, unreachable);
  };
  // Wi-Fi devices report the Ethernet type too, so this must be asked before the type.
  if (has("wireless")) return "Wi-Fi";
  // Containers and virtual machines hang on bridges, which lead to no other player.
  return device.is_ethernet && !has("bridge") ? "Ethernet" : device.name;
}

std::vector<NetworkDevice> NetworkDevices() {
  std::vector<NetworkDevice> devices;
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return devices;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    NetworkDevice& device = FindOrAdd(devices, entry->ifa_name);
    device.is_up = (entry->ifa_flags & IFF_UP) && (entry->ifa_flags & IFF_RUNNING);
    if (!entry->ifa_addr) continue;
    if (entry->ifa_addr->sa_family == AF_PACKET) {
      const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
      // The length may exceed the eight bytes of sll_addr, as with InfiniBand's 20; the rest is
      // cut off.
      const size_t length = std::min<size_t>(link.sll_halen, sizeof link.sll_addr);
      std::memcpy(device.hardware_address.data(), link.sll_addr, length);
      device.hardware_address_length = static_cast<uint8_t>(length);
      device.is_ethernet = link.sll_hatype == ARPHRD_ETHER;
    } else if (entry->ifa_addr->sa_family == AF_INET) {
      const auto address_of = [](const sockaddr* address) {
        return address ? reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr : 0;
      };
      device.addresses.push_back(
          {address_of(entry->ifa_addr),
           static_cast<uint8_t>(std::popcount(address_of(entry->ifa_netmask)))});
    }
  }
  freeifaddrs(list);
  return devices;
}

}  // namespace compat
