// A kernel for the tests of one suite, over guest memory and a small game. There can be only one at
// a time.
#pragma once

#include <gtest/gtest.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <cstddef>
#include <functional>
#include <memory>
#include <string_view>

#include "testing/small_game.h"
#include "testing/temp_folder.h"

namespace orvane::testing {

class TestKernel {
 public:
  TestKernel() { EXPECT_TRUE(has_memory_); }

  memory::Memory& memory() { return memory_; }
  runtime::ExportResolver& export_resolver() { return game_.resolver_; }
  runtime::FunctionDispatcher& dispatcher() { return game_.dispatcher_; }
  filesystem::VirtualFileSystem& file_system() { return file_system_; }
  system::KernelState& state() { return state_; }

 private:
  TempFolder folder_;  // holds the content root, and what lies beside that
  memory::Memory memory_;
  const bool has_memory_ = memory_.Initialize();
  SmallGame game_{&memory_};
  filesystem::VirtualFileSystem file_system_;
  system::KernelState state_{&game_.dispatcher_, &file_system_, folder_ / "user"};
};

// Runs it on a thread that the guest's kernel knows, and waits for its end.
inline void OnThread(system::KernelState* kernel_state, std::function<void()> function) {
  const auto thread =
      system::make_object<system::XHostThread>(kernel_state, 0x10000, 0, [&function] {
        function();
        return 0;
      });
  ASSERT_EQ(thread->Create(), X_STATUS_SUCCESS);
  EXPECT_EQ(thread->Wait(0, 0, 0, nullptr), X_STATUS_SUCCESS);
  thread->ReleaseHandle();
}

class KernelTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() { kernel_ = std::make_unique<TestKernel>(); }
  static void TearDownTestSuite() { kernel_.reset(); }

  static system::KernelState* kernel_state() { return &kernel_->state(); }
  static system::util::ObjectTable& table() { return *kernel_state()->object_table(); }
  static memory::Memory& memory() { return kernel_->memory(); }

  // Zeroed guest memory, given back with the kernel.
  template <typename T>
  static T* AllocateGuest(uint32_t* out_address = nullptr) {
    const uint32_t address = memory().SystemAlloc(sizeof(T), 32);
    if (out_address) *out_address = address;
    return memory().TranslateVirtual<T>(address);
  }

  // Names the object as guest code does when it creates one.
  static void Name(system::XObject& object, std::string_view name) {
    struct Block {
      system::X_OBJECT_ATTRIBUTES attributes;
      system::X_ANSI_STRING name;
      char characters[64];
    };
    uint32_t address = 0;
    Block& block = *AllocateGuest<Block>(&address);
    block.attributes.name = address + static_cast<uint32_t>(offsetof(Block, name));
    block.name.length = static_cast<uint16_t>(name.copy(block.characters, sizeof block.characters));
    block.name.characters = address + static_cast<uint32_t>(offsetof(Block, characters));
    object.ApplyObjectAttributes(address);
    memory().SystemFree(address);
  }

  static inline std::unique_ptr<TestKernel> kernel_;
};

}  // namespace orvane::testing
