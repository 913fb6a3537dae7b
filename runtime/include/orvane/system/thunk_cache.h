// The addresses at which others call the host functions that stand for a module's exports.
// Translated code finds quickly only what lies in its own module, so each calling module gets guest
// addresses of its own, one for each function. Any thread may ask.
#pragma once

#include <orvane/system/function_dispatcher.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

namespace orvane::system {

class ThunkCache {
 public:
  struct Thunk {
    uint32_t address;  // 0 when there is no function, or no room for a thunk
    bool is_new;
  };

  // Looks for the function, with find_function(), only when the caller's module has no thunk yet.
  template <typename FindFunction>
  Thunk Get(runtime::FunctionDispatcher& dispatcher, uint16_t ordinal, uint32_t caller_address,
            FindFunction find_function) {
    std::lock_guard guard(mutex_);
    const std::pair key(dispatcher.FindModuleCodeBase(caller_address), ordinal);
    if (const auto known = thunks_.find(key); known != thunks_.end()) {
      return {known->second, false};
    }
    PPCFunc* const function = find_function();
    const uint32_t thunk = function ? dispatcher.AllocateThunk(function, caller_address) : 0;
    if (thunk != 0) thunks_[key] = thunk;
    return {thunk, true};
  }

  // Forgets those in [low, high), which went with the module that they were made for.
  void EvictRange(uint32_t low, uint32_t high) {
    std::lock_guard guard(mutex_);
    std::erase_if(thunks_,
                  [&](const auto& thunk) { return low <= thunk.second && thunk.second < high; });
  }

 private:
  std::mutex mutex_;  // after the global critical region, before the dispatcher's
  std::map<std::pair<uint32_t, uint16_t>, uint32_t> thunks_;  // by code base and ordinal
};

}  // namespace orvane::system
