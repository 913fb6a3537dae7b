// A kernel of one test's own, with a title loaded and an empty folder for the player's data. Needs
// the area image_builder.
#pragma once

#include <image_builder/title_database.h>
#include <image_builder/xex_file.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xam/content_manager.h>

#include "testing/kernel_test.h"

namespace orvane::testing {

class RunningTitle : public TestKernel {
 public:
  static constexpr uint32_t kTitleId = 0x4F560001;

  explicit RunningTitle(const image_builder::TitleDatabase& database = {}) {
    image_builder::Image image = {.entry_point = SmallGame::kCodeBase,
                                  .sections = {{".text",
                                                SmallGame::kCodeBase,
                                                image_builder::SectionKind::kCode,
                                                {0x4E, 0x80, 0, 0x20}}}};
    AddTitleDatabase(image, SmallGame::kImageBase + 0x800, database);
    const image_builder::Bytes file = BuildXex(image).bytes;
    WriteText(game_ / "default.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
    auto device = std::make_unique<filesystem::HostPathDevice>(kDevice, game_.path(), true);
    EXPECT_TRUE(device->Initialize());
    file_system().RegisterDevice(std::move(device));
    file_system().RegisterSymbolicLink("game:", kDevice);

    const auto module = system::make_object<system::UserModule>(&state());
    EXPECT_EQ(module->LoadFromFile("game:\\default.xex"), X_STATUS_SUCCESS);
    module->ReleaseHandle();
    state().SetExecutableModule(module);
  }

  // Does not exist until something is saved. Its parent is the test's too.
  const std::filesystem::path& user_data() { return state().content_manager()->root_path(); }

 private:
  static constexpr const char* kDevice = "\\Device\\Harddisk0\\Partition1";

  TempFolder game_;
};

}  // namespace orvane::testing
