// The function table of a small game, for tests that call guest code. Guest memory must be there.
#pragma once

#include <gtest/gtest.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/memory.h>

namespace orvane::testing {

class SmallGame {
 public:
  static constexpr uint32_t kImageBase = 0x82000000;
  static constexpr uint32_t kImageSize = 0x20000;
  static constexpr uint32_t kCodeBase = 0x82010000;
  static constexpr uint32_t kCodeSize = 0x1000;
  static constexpr uint32_t kCodeEnd = kCodeBase + kCodeSize;

  explicit SmallGame(memory::Memory* memory)
      : dispatcher_(memory, &resolver_), guest_memory_(memory) {
    EXPECT_TRUE(
        dispatcher_.InitializeFunctionTable(kCodeBase, kCodeSize, kImageBase, kImageSize, true));
  }
  ~SmallGame() { guest_memory_->DestroyFunctionTable(kCodeBase); }
  SmallGame(const SmallGame&) = delete;
  SmallGame& operator=(const SmallGame&) = delete;

  runtime::ExportResolver resolver_;
  runtime::FunctionDispatcher dispatcher_;

 private:
  memory::Memory* guest_memory_;
};

}  // namespace orvane::testing
