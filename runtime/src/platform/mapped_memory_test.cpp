/*
 * Tests file mappings on real files in a temporary folder. The fixture writes a file a little
 * longer than one 64 KB granule, so that views can start in its second granule and run up to or
 * past its end. The tests cover where views start, moving them, writing and cutting. The last two
 * cover the chunked writer, which spreads its allocations over numbered files.
 */
#include <gtest/gtest.h>
#include <orvane/platform/mapped_memory.h>
#include <testing/temp_folder.h>

#include <cstring>
#include <string>

namespace orvane::memory {
namespace {

using Mode = MappedMemory::Mode;

class MappedMemoryTest : public ::testing::Test {
 protected:
  MappedMemoryTest() {
    // i * 7 alone repeats every 256 bytes; adding i / 256 makes each such block differ from the
    // one before.
    for (size_t i = 0; i < kSize; ++i) content_.push_back(static_cast<char>(i * 7 + i / 256));
    testing::WriteText(path_, content_);
  }

  // One granule of 0x10000 and 0x2800 bytes of a second.
  static constexpr size_t kSize = 0x12800;
  // Declared before path_, whose initializer uses it.
  testing::TempFolder folder_;
  std::filesystem::path path_ = folder_ / "data.bin";
  std::string content_;
};

TEST_F(MappedMemoryTest, StartsAtTheGranule) {
  struct Case {
    int line;
    uint64_t offset, length;
    uint64_t start, size;  // in the file; a size of 0 when it must fail
  };
  const Case cases[] = {
      {__LINE__, 0, 0, 0, kSize},
      {__LINE__, 0, 4, 0, 4},
      {__LINE__, 0x12345, 0x100, 0x10000, 0x2445},
      {__LINE__, 0x12345, 0, 0x10000, 0x2800},
      {__LINE__, 0x20000, 0, 0, 0},
      {__LINE__, 0, kSize + 1, 0, 0},
      {__LINE__, 0x10000, UINT64_MAX - 5, 0, 0},
  };
  // The failing cases start past the end of the file, ask for one byte more than a read-only file
  // has, and overflow when offset and length are added.
  for (const Case& c : cases) {
    SCOPED_TRACE(c.line);
    const auto memory = MappedMemory::Open(path_, Mode::kRead, c.offset, c.length);
    ASSERT_EQ(memory != nullptr, c.size != 0);
    if (!memory) continue;
    ASSERT_EQ(memory->size(), c.size);
    EXPECT_EQ(std::memcmp(memory->data(), content_.data() + c.start, c.size), 0);
  }
  EXPECT_FALSE(MappedMemory::Open(path_, Mode(2)));
  EXPECT_FALSE(MappedMemory::Open(folder_ / "none", Mode::kRead));
}

TEST_F(MappedMemoryTest, ShowsAnotherPart) {
  // Leaves the last 0x800 bytes of the file outside the mapping.
  const auto memory = MappedMemory::Open(path_, Mode::kRead, 0, 0x12000);
  ASSERT_TRUE(memory);
  // The view starts at 0x10000 and ends at 0x11010, so the requested byte lies 0x1000 into the
  // data.
  EXPECT_TRUE(memory->Remap(0x11000, 0x10));
  EXPECT_EQ(memory->size(), 0x1010u);
  EXPECT_EQ(memory->data()[0x1000], static_cast<uint8_t>(content_[0x11000]));
  EXPECT_TRUE(memory->Remap(0x10000, 0));
  EXPECT_EQ(memory->size(), 0x2000u) << "no more than is mapped, though the file is longer";
  // Would end at 0x13000, beyond the mapping. The previous view is given up all the same.
  EXPECT_FALSE(memory->Remap(0x10000, 0x3000));
  EXPECT_FALSE(memory->data());
}

TEST_F(MappedMemoryTest, WritesAndCuts) {
  auto memory = MappedMemory::Open(path_, Mode::kReadWrite);
  ASSERT_TRUE(memory);
  memory->data()[1] = '!';
  memory->Flush();
  // Needed before the file is opened again: this mode shares it with nobody, and the assignment
  // below would release the old object only after the new Open.
  memory->Close();
  EXPECT_FALSE(memory->data());
  EXPECT_EQ(std::filesystem::file_size(path_), kSize);

  memory = MappedMemory::Open(path_, Mode::kReadWrite);
  // Cuts the file to three bytes, the second of which is the one written through the first
  // mapping.
  memory->Close(3);
  content_[1] = '!';
  EXPECT_EQ(testing::ReadText(path_), content_.substr(0, 3));
}

TEST(ChunkedMappedMemoryWriter, FillsOneFileAfterTheOther) {
  const testing::TempFolder folder;
  // A chunk size of 1 is rounded up to 0x10000, as the file sizes below show, and no file is made
  // before the first allocation.
  const auto writer = ChunkedMappedMemoryWriter::Open(folder / "out.bin", 1);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
  uint8_t* const first = writer->Allocate(0x9000);
  ASSERT_TRUE(first);
  EXPECT_EQ(writer->Allocate(0x7000), first + 0x9000) << "exactly what was left";
  // The first chunk is full after 0x9000 + 0x7000 bytes, so this one byte starts out.1.
  uint8_t* const second = writer->Allocate(1);
  ASSERT_TRUE(second);
  // The first chunk stays writable after the second has been started.
  first[0xFFFF] = 'a';
  *second = 'b';
  writer->FlushNew();
  writer->Flush();
  // One byte more than a chunk holds is refused, although out.2 has been created by then.
  EXPECT_FALSE(writer->Allocate(0x10001));
  const std::string content = testing::ReadText(folder / "out.0");
  ASSERT_EQ(content.size(), 0x10000u);
  EXPECT_EQ(content.back(), 'a');
  EXPECT_EQ(testing::ReadText(folder / "out.1")[0], 'b');
  EXPECT_EQ(std::filesystem::file_size(folder / "out.2"), 0x10000u);
}

TEST(ChunkedMappedMemoryWriter, KeepsToTheLowAddressWhenAsked) {
  const testing::TempFolder folder;
  // The last argument asks for the fixed low address, which only one chunk can occupy; the next
  // allocation would need a second chunk and fails.
  const auto writer = ChunkedMappedMemoryWriter::Open(folder / "out", 0x10000, true);
  EXPECT_EQ(writer->Allocate(0x10000), reinterpret_cast<uint8_t*>(0x10000000));
  EXPECT_FALSE(writer->Allocate(1)) << "the address is taken";
}

}  // namespace
}  // namespace orvane::memory
