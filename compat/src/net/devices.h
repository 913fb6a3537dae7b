// The host's network devices with their IPv4 addresses.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace compat {

struct DeviceAddress {
  uint32_t address;  // in network order
  uint8_t prefix_length;
};

struct NetworkDevice {
  std::string name;
  bool is_up = false;        // and connected
  bool is_ethernet = false;  // or looks like it, as Wi-Fi does
  std::array<uint8_t, 8> hardware_address{};
  uint8_t hardware_address_length = 0;
  std::vector<DeviceAddress> addresses;
};

// What people call it, such as "Wi-Fi", which the host's names do not tell. The name where there is
// no such word.
std::string KindOf(const NetworkDevice& device,
                   const std::filesystem::path& class_folder = "/sys/class/net");

// In the host's order. Empty when it does not tell.
std::vector<NetworkDevice> NetworkDevices();

}  // namespace compat
