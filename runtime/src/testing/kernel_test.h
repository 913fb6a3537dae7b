// A kernel for the tests of one suite, over guest memory and a dispatcher with the function table
// of a small game. There can be only one at a time.
#pragma once

#include <gtest/gtest.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <cstddef>
#include <functional>
#include <memory>
#include <string_view>

#include "testing/temp_folder.h"

namespace orvane::testing {

class TestKernel {
 public:
  static constexpr uint32_t kImageBase = 0x82000000;
  static constexpr uint32_t kImageSize = 0x20000;
  static constexpr uint32_t kCodeBase = 0x82010000;
  static constexpr uint32_t kCodeSize = 0x1000;

  TestKernel() {
    EXPECT_TRUE(memory_.Initialize());
    EXPECT_TRUE(
        dispatcher_.InitializeFunctionTable(kCodeBase, kCodeSize, kImageBase, kImageSize, true));
    state_ = std::make_unique<system::KernelState>(&dispatcher_, &file_system_, folder_ / "user");
  }
  ~TestKernel() {
    state_.reset();
    memory_.DestroyFunctionTable(kCodeBase);
  }

  memory::Memory& memory() { return memory_; }
  runtime::ExportResolver& export_resolver() { return resolver_; }
  runtime::FunctionDispatcher& dispatcher() { return dispatcher_; }
  filesystem::VirtualFileSystem& file_system() { return file_system_; }
  system::KernelState& state() { return *state_; }

 private:
  TempFolder folder_;  // holds the content root, and what lies beside that
  memory::Memory memory_;
  runtime::ExportResolver resolver_;
  runtime::FunctionDispatcher dispatcher_{&memory_, &resolver_};
  filesystem::VirtualFileSystem file_system_;
  std::unique_ptr<system::KernelState> state_;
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
