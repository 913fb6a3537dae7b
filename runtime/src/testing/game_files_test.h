// A kernel whose guest sees a folder of the test as "game:".
#pragma once

#include <orvane/filesystem/devices/host_path_device.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "testing/guest_thread_test.h"
#include "testing/temp_folder.h"

namespace orvane::testing {

class GameFilesTest : public GuestThreadTest {
 protected:
  static constexpr const char* kDevice = "\\Device\\Harddisk0\\Partition1";

  // Runs for each test, while the kernel serves the whole suite. TearDown therefore unregisters
  // the device, so that the next test can register its own folder under the same path.
  void SetUp() override {
    auto device = std::make_unique<filesystem::HostPathDevice>(kDevice, folder_.path(),
                                                               /*is_read_only=*/false);
    ASSERT_TRUE(device->Initialize());
    kernel_->file_system().RegisterDevice(std::move(device));
    kernel_->file_system().RegisterSymbolicLink("game:", kDevice);
  }
  void TearDown() override { kernel_->file_system().UnregisterDevice(kDevice); }

  // The name may contain folders, which are created first. The text is passed with its length, so
  // zero bytes are written too.
  void WriteFile(std::string_view name, const std::vector<uint8_t>& bytes) {
    std::filesystem::create_directories((folder_ / name).parent_path());
    WriteText(folder_ / name, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  }

  const TempFolder folder_;
};

}  // namespace orvane::testing
