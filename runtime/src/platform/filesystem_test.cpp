#include <gtest/gtest.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/host_memory.h>
#include <testing/temp_folder.h>

#include <string>
#include <vector>

namespace orvane::filesystem {
namespace {

class FilesystemTest : public ::testing::Test {
 protected:
  void Write(const char* name, const std::string& content) {
    testing::WriteText(folder_ / name, content);
  }
  testing::TempFolder folder_;
};

TEST_F(FilesystemTest, ConvertsPaths) {
  EXPECT_EQ(PathToUtf8(PathFromUtf8("Spiele/Ü")), "Spiele/Ü");
  EXPECT_TRUE(std::filesystem::exists(GetExecutablePath()));
  EXPECT_EQ(GetExecutableFolder(), GetExecutablePath().parent_path());
  EXPECT_FALSE(GetUserFolder().empty());
}

TEST_F(FilesystemTest, DescribesFilesAndFolders) {
  Write("data", "12345");
  std::filesystem::create_directory(folder_ / "folder");
  std::filesystem::create_directory(folder_ / "folder" / "inner");
  FileInfo info;
  ASSERT_TRUE(GetInfo(folder_ / "data", &info));
  EXPECT_EQ(info.type, FileInfo::Type::kFile);
  EXPECT_EQ(info.total_size, 5u);
  EXPECT_EQ(info.name, "data");
  EXPECT_EQ(info.path, folder_.path());
  EXPECT_GT(info.write_timestamp, 130'000'000'000'000'000u) << "counts from 1601";
  ASSERT_TRUE(GetInfo(folder_ / "folder", &info));
  EXPECT_EQ(info.type, FileInfo::Type::kDirectory);
  EXPECT_EQ(info.total_size, 0u);
  EXPECT_FALSE(GetInfo(folder_ / "none", &info));
  EXPECT_EQ(info.type, FileInfo::Type::kFile);
  EXPECT_TRUE(info.name.empty() && info.path.empty());
  EXPECT_EQ(info.write_timestamp, 0u);

  const std::vector<FileInfo> files = ListFiles(folder_.path());
  ASSERT_EQ(files.size(), 2u);
  EXPECT_EQ(files[0].name, "data");
  EXPECT_EQ(files[0].total_size, 5u);
  EXPECT_EQ(files[1].name, "folder");
  EXPECT_EQ(files[1].path, folder_.path());
  EXPECT_EQ(files[1].type, FileInfo::Type::kDirectory);
  EXPECT_TRUE(ListFiles(folder_ / "folder" / "inner").empty());
  EXPECT_TRUE(ListFiles(folder_ / "none").empty());
}

TEST_F(FilesystemTest, MovesFilesOnlyWhereNothingIs) {
  Write("new", "new");
  Write("old", "old");
  EXPECT_FALSE(MoveFileTo(folder_ / "new", folder_ / "old"));
  EXPECT_FALSE(MoveFileTo(folder_ / "none", folder_ / "free"));
  EXPECT_EQ(testing::ReadText(folder_ / "old"), "old");
  EXPECT_TRUE(MoveFileTo(folder_ / "new", folder_ / "free"));
  EXPECT_EQ(testing::ReadText(folder_ / "free"), "new");
  EXPECT_FALSE(std::filesystem::exists(folder_ / "new"));
}

TEST_F(FilesystemTest, CutsStreams) {
  struct Case {
    int line;
    int64_t position;
    uint64_t length;
    int64_t position_after;
  };
  const Case cases[] = {{__LINE__, 50, 10, 10}, {__LINE__, 5, 10, 5}, {__LINE__, 10, 10, 10}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.line);
    ASSERT_TRUE(CreateEmptyFile(folder_ / "data"));
    EXPECT_EQ(std::filesystem::file_size(folder_ / "data"), 0u);
    FILE* const stream = OpenFile(folder_ / "data", "r+b");
    ASSERT_TRUE(stream);
    fputs(std::string(60, 'x').c_str(), stream);
    EXPECT_TRUE(Seek(stream, c.position, SEEK_SET));
    EXPECT_TRUE(TruncateStdioFile(stream, c.length));
    EXPECT_EQ(Tell(stream), c.position_after);
    fclose(stream);
    EXPECT_EQ(std::filesystem::file_size(folder_ / "data"), c.length);
  }
  EXPECT_FALSE(OpenFile(folder_ / "none", "rb"));
}

constexpr uint32_t kGenericAll = 0x10000000, kGenericRead = 0x80000000, kReadData = 1;

TEST_F(FilesystemTest, MovesDataAtOffsets) {
  Write("data", "0123456789");
  const auto file = FileHandle::OpenExisting(folder_ / "data", kGenericAll);
  ASSERT_TRUE(file);
  EXPECT_EQ(file->path(), folder_ / "data");
  uint64_t count = 0;
  char buffer[8];
  EXPECT_TRUE(file->Write(8, "abcd", 4, &count));
  EXPECT_EQ(count, 4u);
  EXPECT_TRUE(file->Read(9, buffer, 8, &count));
  EXPECT_EQ(std::string(buffer, count), "bcd");
  EXPECT_FALSE(file->Read(12, buffer, 8, &count)) << "the end";
  EXPECT_EQ(count, 0u);
  EXPECT_TRUE(file->SetLength(3));
  EXPECT_TRUE(file->Flush());
  EXPECT_EQ(testing::ReadText(folder_ / "data"), "012");

  const auto reader = FileHandle::OpenExisting(folder_ / "data", kReadData | 0x120088);
  ASSERT_TRUE(reader);
  EXPECT_TRUE(reader->Read(0, buffer, 8, &count));
  EXPECT_FALSE(reader->Write(0, "x", 1, &count));
  EXPECT_TRUE(FileHandle::OpenExisting(folder_.path(), kGenericRead)) << "folders open, too";
  EXPECT_FALSE(FileHandle::OpenExisting(folder_ / "none", kGenericRead));
}

TEST_F(FilesystemTest, FailsToReadIntoAHalfProtectedBuffer) {
  Write("data", std::string(8192, 'x'));
  const auto file = FileHandle::OpenExisting(folder_ / "data", kGenericRead);
  auto* const buffer = static_cast<char*>(memory::AllocFixed(
      nullptr, 8192, memory::AllocationType::kReserveCommit, memory::PageAccess::kReadWrite));
  ASSERT_TRUE(memory::Protect(buffer + 4096, 4096, memory::PageAccess::kReadOnly));
  uint64_t count = 1;
  EXPECT_FALSE(file->Read(0, buffer, 8192, &count));
  EXPECT_EQ(count, 0u);
  EXPECT_FALSE(file->Read(4096, buffer, 8192, &count)) << "even when the file ends before";
  EXPECT_TRUE(file->Read(0, buffer, 4096, &count));
  memory::DeallocFixed(buffer, 0, memory::DeallocationType::kRelease);
}

}  // namespace
}  // namespace orvane::filesystem
