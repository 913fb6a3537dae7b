/*
 * Writes traces to a temporary folder and takes them apart again word by word, with the numbers of
 * the format spelled out rather than taken from the writer, so that a change of layout shows.
 * Records covers the nesting of buffers and packets and both encodings of memory, State the large
 * blocks, and UnusableFolder a failing Open. The Reader only moves forward, so the expectations
 * have to follow the order of the writes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/graphics/trace_writer.h>
#include <snappy.h>

#include <cstring>
#include <numeric>
#include <string>
#include <vector>

#include "testing/temp_folder.h"

namespace orvane::graphics {
namespace {

using orvane::testing::ReadText;
using orvane::testing::TempFolder;
using orvane::testing::WriteText;
using ::testing::ElementsAre;

// Takes the file apart from the front.
class Reader {
 public:
  explicit Reader(std::string file) : file_(std::move(file)) {}

  std::vector<uint32_t> Words(size_t count) {
    std::vector<uint32_t> words(count);
    std::memcpy(words.data(), Bytes(4 * count).data(), 4 * count);
    return words;
  }
  // A failed EXPECT_LE does not stop the test, so a short read is filled up with zeros. Words can
  // then copy its full count without leaving the string.
  std::string Bytes(size_t count) {
    EXPECT_LE(position_ + count, file_.size());
    std::string bytes = file_.substr(position_, count);
    bytes.resize(count);
    position_ += count;
    return bytes;
  }
  // The count is the compressed length, as stored in the record.
  std::string Uncompressed(size_t count) {
    std::string data;
    EXPECT_TRUE(snappy::Uncompress(Bytes(count).data(), count, &data));
    return data;
  }
  bool is_at_end() const { return position_ == file_.size(); }

 private:
  std::string file_;
  size_t position_ = 0;
};

class TraceWriterTest : public ::testing::Test {
 protected:
  // The bytes count up and wrap at 256, so memory_[300] is 44. That makes a wrong offset visible,
  // and the repetition lets a block of 1025 bytes shrink.
  TraceWriterTest() : memory_(4096) { std::iota(memory_.begin(), memory_.end(), 0); }

  std::string Memory(size_t start, size_t size) const {
    return {memory_.begin() + start, memory_.begin() + start + size};
  }

  std::vector<uint8_t> memory_;
  TempFolder folder_;
  // Keeps a pointer into memory_, which must therefore be declared first and not be resized.
  TraceWriter writer_{memory_.data()};
};

TEST_F(TraceWriterTest, Records) {
  writer_.WriteEvent(TraceWriter::Event::kSwap);  // Goes nowhere.
  // The folder "new" does not exist yet, so Open has to create it.
  const auto path = folder_ / "new" / "title_stream.xtr";
  ASSERT_TRUE(writer_.Open(path, 0x12345678));
  writer_.WritePrimaryBufferStart(0x100, 40);
  writer_.WriteIndirectBufferStart(0x200, 40);
  writer_.WritePacketStart(8, 3);
  writer_.WritePacketEnd();
  writer_.WriteIndirectBufferEnd();
  writer_.WritePrimaryBufferEnd();
  // The two sizes lie on either side of the limit for raw blocks.
  writer_.WriteMemoryRead(16, 1024);
  writer_.WriteMemoryWrite(16, 1025);
  const std::string host_data = "from the host";
  // The address is far beyond the 4096 bytes of memory_, so the data can only come from the host
  // pointer.
  writer_.WriteMemoryWrite(0x1FFFFFFC, host_data.size(), host_data.data());
  writer_.WriteEvent(TraceWriter::Event::kSwap);
  EXPECT_TRUE(writer_.is_open());
  // Closing brings what is still buffered into the file before it is read.
  writer_.Close();
  EXPECT_FALSE(writer_.is_open());

  Reader file(ReadText(path));
  EXPECT_THAT(file.Words(1), ElementsAre(1));
  EXPECT_EQ(file.Bytes(40), "orvanekit-dev" + std::string(27, '\0'));
  EXPECT_THAT(file.Words(1), ElementsAre(0x12345678));
  EXPECT_THAT(file.Words(3), ElementsAre(0, 0x100, 0));
  EXPECT_THAT(file.Words(3), ElementsAre(2, 0x200, 0));
  EXPECT_THAT(file.Words(3), ElementsAre(4, 8, 3));
  EXPECT_EQ(file.Bytes(12), Memory(8, 12));
  // Three records of one word each: the ends of the packet, the indirect buffer and the primary
  // buffer.
  EXPECT_THAT(file.Words(3), ElementsAre(5, 3, 1));
  EXPECT_THAT(file.Words(5), ElementsAre(6, 16, 0, 1024, 1024));
  EXPECT_EQ(file.Bytes(1024), Memory(16, 1024));
  // The compressed length is up to Snappy, so it is only bounded here and then used to find the
  // end of the data.
  const auto compressed = file.Words(5);
  EXPECT_THAT(compressed, ElementsAre(7, 16, 1, ::testing::Lt(1025u), 1025));
  EXPECT_EQ(file.Uncompressed(compressed[3]), Memory(16, 1025));
  EXPECT_THAT(file.Words(5), ElementsAre(7, 0x1FFFFFFC, 0, 13, 13));
  EXPECT_EQ(file.Bytes(13), host_data);
  EXPECT_THAT(file.Words(2), ElementsAre(9, 0));
  EXPECT_TRUE(file.is_at_end());
}

TEST_F(TraceWriterTest, State) {
  ASSERT_TRUE(writer_.Open(folder_ / "state", 0));
  const std::vector<uint8_t> edram(TraceWriter::kEdramSize, 7);
  // As many words as both gamma tables have together, 256 and 3 * 128. The first five also serve
  // as registers.
  std::vector<uint32_t> words(640);
  std::iota(words.begin(), words.end(), 0);
  writer_.WriteEdramSnapshot(edram.data());
  writer_.WriteRegisters(0x2000, words.data(), 5, true);
  writer_.WriteGammaRamp(words.data(), words.data() + 256, 2);
  writer_.Close();

  Reader file(ReadText(folder_ / "state"));
  file.Bytes(48);
  const auto snapshot = file.Words(3);
  EXPECT_THAT(snapshot, ElementsAre(8, 1, ::testing::_));
  EXPECT_EQ(file.Uncompressed(snapshot[2]), std::string(edram.begin(), edram.end()));
  const auto registers = file.Words(6);
  EXPECT_THAT(registers, ElementsAre(10, 0x2000, 5, 1, 1, ::testing::_));
  // All 640 words as bytes. The registers are the first 20 of them, and the ramp is the whole.
  const std::string_view expected(reinterpret_cast<const char*>(words.data()), 2560);
  EXPECT_EQ(file.Uncompressed(registers[5]), expected.substr(0, 20));
  const auto gamma = file.Words(4);
  EXPECT_THAT(gamma, ElementsAre(11, 2, 1, ::testing::_));
  EXPECT_EQ(file.Uncompressed(gamma[3]), expected);
  EXPECT_TRUE(file.is_at_end());
}

TEST_F(TraceWriterTest, UnusableFolder) {
  // A plain file stands where the trace's parent folder would have to be, so the folder cannot be
  // created.
  WriteText(folder_ / "file", "in the way");
  EXPECT_FALSE(writer_.Open(folder_ / "file" / "trace", 0));
  EXPECT_FALSE(writer_.is_open());
}

}  // namespace
}  // namespace orvane::graphics
