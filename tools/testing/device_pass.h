// Holds the device's own form of some shaders against the shaders themselves.
#pragma once

#include <compat/device.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <ios>
#include <vector>

namespace orvane::testing {

// `work` makes the pipeline with these shaders, runs it and returns what it has left.
template <typename Work>
void ExpectDevicePass(const std::vector<std::vector<uint8_t>>& shaders, const Work& work) {
  compat::SetDevicePasses(false);
  const auto expected = work();
  compat::SetDevicePasses(true);
  compat::TakeDevicePassCount();
  EXPECT_TRUE(work() == expected) << "The pass leaves other bits than its shaders";
  if (compat::TakeDevicePassCount()) return;
  ::testing::Message checksums;
  checksums << std::hex;
  for (const std::vector<uint8_t>& shader : shaders) {
    uint32_t words[4];
    std::memcpy(words, shader.data() + 4, sizeof words);
    checksums << "\n{0x" << words[0] << ", 0x" << words[1] << ", 0x" << words[2] << ", 0x"
              << words[3] << '}';
  }
  ADD_FAILURE() << "The device does not know these shaders, or not with such formats. They have:"
                << checksums;
}

}  // namespace orvane::testing
