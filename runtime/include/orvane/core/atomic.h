// Atomic operations on words that lie in somebody else's memory, guest memory above all: each is
// one locked instruction and a full barrier. The words are taken as they lie; callers who work on
// big-endian ones swap their operands.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <type_traits>

namespace orvane {

template <typename T>
concept AtomicWord = std::same_as<T, int32_t> || std::same_as<T, int64_t>;

// The new value.
inline int32_t atomic_increment(int32_t* value) {
  return ++std::atomic_ref(*value);
}
inline int32_t atomic_decrement(int32_t* value) {
  return --std::atomic_ref(*value);
}

// The previous value.
template <AtomicWord T>
T atomic_exchange(std::type_identity_t<T> new_value, T* value) {
  return std::atomic_ref(*value).exchange(new_value);
}
template <AtomicWord T>
T atomic_exchange_add(std::type_identity_t<T> amount, T* value) {
  return std::atomic_ref(*value).fetch_add(amount);
}

// Whether the word was as expected, and thus changed.
template <AtomicWord T>
bool atomic_compare_exchange(std::type_identity_t<T> expected, std::type_identity_t<T> desired,
                             T* value) {
  return std::atomic_ref(*value).compare_exchange_strong(expected, desired);
}

inline void atomic_store(int32_t new_value, int32_t* value) {
  atomic_exchange(new_value, value);
}

}  // namespace orvane
