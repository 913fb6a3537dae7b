// Guest memory for the tests of one suite. There can be only one at a time.
#pragma once

#include <gtest/gtest.h>
#include <orvane/system/memory.h>

#include <memory>

namespace orvane::memory {

class GuestMemoryTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    memory_ = std::make_unique<Memory>();
    ASSERT_TRUE(memory_->Initialize());
  }
  static void TearDownTestSuite() { memory_.reset(); }

  static inline std::unique_ptr<Memory> memory_;
};

}  // namespace orvane::memory
