// Says which of three images is being written, which is the newest and which is being read, so that
// the one thread that writes never waits for those that read.
#pragma once

#include <orvane/ui/guest_output.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

namespace orvane::ui {

class GuestOutputMailbox {
 public:
  // For the producer.

  uint32_t writable_slot() const { return writable_slot_; }
  // The writable slot becomes the newest, and another becomes writable.
  void Publish(const GuestOutputInfo& info) {
    infos_[writable_slot_] = info;
    const auto written = static_cast<uint8_t>(writable_slot_);
    Slots slots = slots_.load();
    while (!slots_.compare_exchange_weak(slots, {.acquired = slots.acquired, .ready = written})) {
    }
    constexpr uint32_t kSumOfSlots = 0 + 1 + 2;
    writable_slot_ = kSumOfSlots - slots.acquired - written;
  }

  // For readers, who hold this while they use their slot.
  std::mutex& reader_mutex() { return reader_mutex_; }
  // The newest slot, which is not written to before the next call.
  uint32_t Acquire() {
    Slots slots = slots_.load();
    while (slots.acquired != slots.ready &&
           !slots_.compare_exchange_weak(slots, {.acquired = slots.ready, .ready = slots.ready})) {
    }
    return slots.ready;
  }
  const GuestOutputInfo& info(uint32_t acquired_slot) const { return infos_[acquired_slot]; }

 private:
  struct Slots {
    uint8_t acquired;
    uint8_t ready;
  };

  std::atomic<Slots> slots_{Slots{0, 0}};
  uint32_t writable_slot_ = 1;
  std::array<GuestOutputInfo, kMailboxSlotCount> infos_;
  std::mutex reader_mutex_;
};

}  // namespace orvane::ui
