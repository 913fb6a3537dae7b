// For tests: 16 MiB of physical memory that the guest may write, through each of its windows.
#pragma once

#include <array>

#include "testing/guest_memory_test.h"

namespace orvane::graphics {

class PhysicalBlockTest : public memory::GuestMemoryTest {
 protected:
  static constexpr uint32_t kPage = 0x1000;
  static constexpr uint32_t kBlock = 0x4000000;
  static constexpr uint32_t kBlockSize = 0x1000000;
  // Where they show physical address 0.
  static constexpr std::array<uint32_t, 3> kWindows = {0xA0000000, 0xC0000000, 0xE0000000 - kPage};

  PhysicalBlockTest() {
    EXPECT_TRUE(Heap().AllocFixed(kWindows[0] + kBlock, kBlockSize, 0,
                                  memory::MemoryAllocation::kReserveCommit,
                                  memory::MemoryProtect::kReadWrite));
  }
  ~PhysicalBlockTest() override { Heap().Release(kWindows[0] + kBlock); }

  // As the guest does it.
  template <typename T = uint8_t>
  static void Write(uint32_t physical_address, T value = 1, size_t window = 0) {
    *memory_->TranslateVirtual<volatile T>(kWindows[window] + physical_address) = value;
  }
  // Unseen by watches.
  static uint8_t* Physical(uint32_t address) {
    return memory_->TranslatePhysical(memory::PhysicalAddress{address});
  }

 private:
  static memory::BaseHeap& Heap() { return *memory_->HeapForAddress(kWindows[0]); }
};

}  // namespace orvane::graphics
