// The 64 KiB of guest addresses at which a device's registers lie. Guest memory cannot give a range
// back, so the window outlives the device: once closed, it reads 0 and drops writes.
//
// The device has ReadRegister(address) and WriteRegister(address, value), which any thread may
// call.
#pragma once

#include <orvane/platform/thread.h>
#include <orvane/system/memory.h>

#include <atomic>
#include <cstdint>

namespace orvane::system {

template <typename Device, uint32_t kBase>
class RegisterWindow {
 public:
  static constexpr uint32_t kSize = 0x10000;

  static constexpr uint32_t IndexOf(uint32_t address) { return address % kSize / sizeof(uint32_t); }

  // False when the addresses are another device's or cannot be mapped.
  static bool Open(memory::Memory& memory, Device& device) {
    const runtime::MMIORange* const earlier = memory.FindMmioRange(kBase);
    const bool is_mapped = earlier ? earlier->read == &Read
                                   : memory.AddVirtualMappedRange(kBase, ~(kSize - 1), kSize - 1,
                                                                  nullptr, &Read, &Write);
    if (is_mapped) device_ = &device;
    return is_mapped;
  }

  // Returns when no access uses the device any more.
  static void Close(Device& device) {
    Device* expected = &device;
    if (!device_.compare_exchange_strong(expected, nullptr)) return;
    while (access_count_ != 0) thread::MaybeYield();
  }

 private:
  // Keeps the device while it lives. Accesses to a closed window are not counted, or guest threads
  // that poll it could keep the count above 0 for ever.
  class Access {
   public:
    Access() : is_counted_(device_ != nullptr) {
      if (is_counted_) ++access_count_;
    }
    ~Access() {
      if (is_counted_) --access_count_;
    }
    Device* device() const { return is_counted_ ? device_.load() : nullptr; }

   private:
    const bool is_counted_;
  };

  static uint32_t Read(void*, void*, uint32_t address) {
    const Access access;
    Device* const device = access.device();
    return device ? device->ReadRegister(address) : 0;
  }

  static void Write(void*, void*, uint32_t address, uint32_t value) {
    const Access access;
    if (Device* const device = access.device()) device->WriteRegister(address, value);
  }

  static inline constinit std::atomic<Device*> device_ = nullptr;
  static inline constinit std::atomic<uint32_t> access_count_ = 0;
};

}  // namespace orvane::system
