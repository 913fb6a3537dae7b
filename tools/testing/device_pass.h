// Holds the device's own form of a shader against the shader itself.
#pragma once

#include <compat/device.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <functional>
#include <vector>

namespace orvane::testing {

// `work` makes the pipeline, runs it and returns what it has left.
inline void ExpectDevicePass(const std::vector<uint8_t>& shader,
                             const std::function<std::vector<uint8_t>()>& work) {
  compat::SetDevicePasses(false);
  const std::vector<uint8_t> expected = work();
  compat::SetDevicePasses(true);
  compat::TakeDevicePassCount();
  EXPECT_TRUE(work() == expected) << "The pass leaves other bits than its shader";
  uint32_t checksum[4];
  std::memcpy(checksum, shader.data() + 4, sizeof checksum);
  EXPECT_EQ(compat::TakeDevicePassCount(), 1)
      << "The device does not know this shader any more, or not with these formats. Its checksum "
      << std::hex << "is {0x" << checksum[0] << ", 0x" << checksum[1] << ", 0x" << checksum[2]
      << ", 0x" << checksum[3] << '}';
}

}  // namespace orvane::testing
