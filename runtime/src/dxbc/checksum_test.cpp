#include <orvane/dxbc/checksum.h>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

namespace orvane::graphics::dxbc {
namespace {

std::string Hex(const void* data, size_t size) {
  std::string text;
  for (size_t i = 0; i < size; ++i) {
    text += fmt::format("{:02x}", static_cast<const uint8_t*>(data)[i]);
  }
  return text;
}

// With the padding of MD5 itself, one block is the digest of a short message.
TEST(Checksum, OneBlockIsMd5) {
  uint8_t block[64] = {};
  std::memset(block, 'a', 55);
  block[55] = 0x80;
  block[56] = 55 * 8 & 0xFF;
  block[57] = 55 * 8 >> 8;
  ChecksumContext context;
  context.TransformBlock(block);
  EXPECT_EQ(Hex(context.state().data(), 16), "ef1772b6dff9a122358552954ad0df65");
}

TEST(Checksum, OfContainers) {
  const struct {
    int line;
    uint32_t size;
    const char* checksum;
  } kCases[] = {
      {__LINE__, 20, "140d60f6b775e2ba4e4abed401b2e9a1"},  // Nothing hashed.
      {__LINE__, 75, "dd57711e3e12fe7e84c2f47ede426641"},  // The longest tail in one block.
      {__LINE__, 76, "d571cc66536cb7b29e8780ffbe41a319"},  // The shortest one that takes two.
      {__LINE__, 84, "c1f54b1b564c9ad315e16f47b5ffcb18"},  // Whole blocks, no tail.
      {__LINE__, 256, "87803e08b8878c57d9b050cdaefb8edd"},
      {__LINE__, 1000, "8ff1e6051a4d463b8bf2a32e60c41c56"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    std::vector<uint8_t> container(test.size);
    for (uint32_t i = 0; i < test.size; ++i) container[i] = static_cast<uint8_t>(i * 7 + 3);
    uint8_t checksum[16];
    ComputeContainerChecksum(container.data(), test.size, checksum);
    EXPECT_EQ(Hex(checksum, 16), test.checksum);

    // What the checksum field holds makes no difference.
    ComputeContainerChecksum(container.data(), test.size, container.data() + 4);
    EXPECT_EQ(Hex(container.data() + 4, 16), test.checksum);
  }
}

TEST(Checksum, UpdateTakesAnyPieces) {
  std::vector<uint8_t> data(300);
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<uint8_t>(i);
  ChecksumContext whole, pieces;
  whole.Update(data.data(), 256);
  for (uint32_t at = 0, size = 1; at < 256; at += size, size = std::min(size + 7, 256 - at)) {
    pieces.Update(data.data() + at, size);
  }
  EXPECT_EQ(whole.state(), pieces.state());
}

}  // namespace
}  // namespace orvane::graphics::dxbc
