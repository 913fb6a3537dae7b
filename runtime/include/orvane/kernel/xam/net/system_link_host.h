// What system link asks of the machine: its adapters and the time. Tests put their own in its
// place, and so stay off the network and need not wait. Called from any thread.
#pragma once

#include <orvane/kernel/xam/net/system_link_adapter.h>

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

namespace orvane::kernel::xam {

struct HostAdapter {
  struct Address {
    uint32_t address = 0;  // IPv4, in network order
    uint8_t prefix_length = 0;
  };

  std::u16string name;
  std::u16string description;
  bool is_up = true;
  MacAddress mac_address{};  // zero when it has none
  std::vector<Address> addresses;
};

class SystemLinkHost {
 public:
  static SystemLinkHost& Current();
  // Null for the real one. Only while the discovery service is stopped.
  static void Replace(SystemLinkHost* host);

  virtual std::vector<HostAdapter> ListAdapters();
  virtual std::chrono::nanoseconds Now();  // never goes back
  virtual void Sleep(std::chrono::milliseconds duration);

 protected:
  ~SystemLinkHost() = default;
};

}  // namespace orvane::kernel::xam
