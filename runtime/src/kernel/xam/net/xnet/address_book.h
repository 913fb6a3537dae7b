// What stands in for the console's secure network: the keys that the game registered, and the
// session that each address was translated for. A translated address counts as connected. Nothing
// is encrypted. One for the process; any thread may call.
#pragma once

#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <map>
#include <mutex>
#include <optional>

namespace orvane::kernel::xam {

// Addresses are numbers here, as the guest has them: 10.0.0.5 is 0x0A000005.
class AddressBook {
 public:
  static AddressBook& Get();

  // Counts from 1.
  uint64_t TakeKeyNumber();
  // Whether the session had another key.
  bool RegisterKey(const XnKid& session_id, const XnKey& key);
  // Forgets the session's addresses too, and tells how many.
  size_t UnregisterKey(const XnKid& session_id);

  void AddAddress(uint32_t address, const XnKid& session_id);
  void RemoveAddress(uint32_t address);
  std::optional<XnKid> FindSession(uint32_t address);
  bool IsConnected(uint32_t address) { return address != 0 && FindSession(address); }

  void Clear();

 private:
  std::mutex xnet_address_mutex_;
  uint64_t keys_created_ = 0;
  std::map<XnKid, XnKey> keys_;
  std::map<uint32_t, XnKid> addresses_;
};

}  // namespace orvane::kernel::xam
