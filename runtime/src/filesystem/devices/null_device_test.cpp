/*
 * Registers a null device with a file system and checks that its names resolve and that a file
 * takes writes yet stays empty.
 */
#include <gtest/gtest.h>
#include <orvane/filesystem/devices/null_device.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>

namespace orvane::filesystem {
namespace {

TEST(NullDevice, FilesStayEmpty) {
  VirtualFileSystem file_system;
  // One name has a leading separator and one has none; both must resolve alike.
  auto device = std::make_unique<NullDevice>("\\Device\\Harddisk0",
                                             std::vector<std::string>{"\\Partition0", "Cache0"});
  ASSERT_TRUE(device->Initialize());
  file_system.RegisterDevice(std::move(device));

  EXPECT_TRUE(file_system.ResolvePath("\\Device\\Harddisk0")->is_directory());
  EXPECT_TRUE(file_system.ResolvePath("\\Device\\Harddisk0\\Cache0"));
  EXPECT_FALSE(file_system.ResolvePath("\\Device\\Harddisk0\\Partition1"));
  // Lower case resolves too, while the path keeps the spelling that the device was given.
  Entry* const entry = file_system.ResolvePath("\\device\\harddisk0\\partition0");
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->absolute_path(), "\\Device\\Harddisk0\\Partition0");

  File* file;
  ASSERT_EQ(entry->Open(kAccessGenericRead | kAccessGenericWrite, &file), X_STATUS_SUCCESS);
  char data[4] = {1, 2, 3, 4};
  size_t count;
  EXPECT_EQ(file->WriteSync(data, 4, 0, &count), X_STATUS_SUCCESS);
  // All four bytes count as written, though the read that follows finds none.
  EXPECT_EQ(count, 4);
  EXPECT_EQ(file->ReadSync(data, 4, 0, &count), X_STATUS_END_OF_FILE);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(entry->size(), 0);
  file->Destroy();
}

}  // namespace
}  // namespace orvane::filesystem
