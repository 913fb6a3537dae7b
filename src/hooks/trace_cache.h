// What was logged last about a few objects, so that those the game polls are logged only when they
// change. A new one takes the places in turn, however busy their owners are. For any thread.
#pragma once

#include <array>
#include <cstddef>
#include <mutex>
#include <optional>

namespace veyra {

template <typename Key, typename Value, size_t kSize>
class TraceCache {
 public:
  // Whether the value is news.
  bool Note(const Key& key, const Value& value) {
    const std::lock_guard lock(mutex_);
    for (std::optional<Entry>& entry : entries_) {
      if (!entry || entry->key != key) continue;
      if (entry->value == value) return false;
      entry->value = value;
      return true;
    }
    entries_[replacements_++ % kSize] = Entry{key, value};
    return true;
  }

 private:
  struct Entry {
    Key key;
    Value value;
  };

  std::mutex mutex_;
  std::array<std::optional<Entry>, kSize> entries_{};
  size_t replacements_ = 0;
};

}  // namespace veyra
