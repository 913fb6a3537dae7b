// The contexts and properties that the game has set for its local users. They describe a user's
// sessions to peers. Any thread.
#pragma once

#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <map>
#include <mutex>

namespace orvane::kernel::xam::apps {

class UserTables {
 public:
  struct User {
    std::map<uint32_t, uint32_t> contexts;  // by id
    std::map<uint32_t, SystemLinkProperty> properties;
  };

  void SetContext(uint32_t user_index, uint32_t id, uint32_t value) {
    const std::lock_guard lock(mutex_);
    users_[user_index].contexts[id] = value;
  }
  void SetProperty(uint32_t user_index, const SystemLinkProperty& property) {
    const std::lock_guard lock(mutex_);
    users_[user_index].properties[property.id] = property;
  }
  User Copy(uint32_t user_index) {
    const std::lock_guard lock(mutex_);
    return users_[user_index];
  }

 private:
  std::mutex mutex_;
  std::map<uint32_t, User> users_;
};

}  // namespace orvane::kernel::xam::apps
