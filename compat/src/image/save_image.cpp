/*
 * Writes an image as a PNG file without a compression library. The pixels become rows of bytes,
 * which are wrapped in a stream of stored blocks with a checksum and then put into a chunk with a
 * length and a CRC. The header chunk must come first and the empty end chunk last. Whether all of
 * it reached the file is only known after the final flush.
 */
#include <compat/image.h>

#include <array>
#include <fstream>
#include <string_view>

namespace compat {
namespace {

using namespace std::string_view_literals;

// Bytes of one row and the next in a long line.
std::string Scanlines(const Image& image) {
  constexpr char kUnfiltered = 0;
  std::string lines;
  // One filter byte and three color bytes per pixel for each row. The size_t keeps the product
  // from wrapping at 32 bits.
  lines.reserve(image.height * (1 + size_t{3} * image.width));
  for (size_t i = 0; i < image.pixels.size(); ++i) {
    if (i % image.width == 0) lines += kUnfiltered;
    // Writes red, green and blue in this order; the top byte of a pixel is dropped.
    for (int shift = 16; shift >= 0; shift -= 8) {
      lines += static_cast<char>(image.pixels[i] >> shift);
    }
  }
  return lines;
}

// Highest byte first, as PNG wants its numbers: 300 becomes 00 00 01 2C.
std::string Big(uint32_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

uint32_t Adler32(std::string_view data) {
  uint32_t sum = 1;
  uint32_t sum_of_sums = 0;
  for (const char byte : data) {
    // Reducing at every byte keeps both sums below 65521, so each fits its half of the result.
    sum = (sum + static_cast<uint8_t>(byte)) % 65521;
    sum_of_sums = (sum_of_sums + sum) % 65521;
  }
  return sum_of_sums << 16 | sum;
}

// In the format of compressed data, but as it is: pictures are written rarely and thrown away soon.
std::string Deflate(std::string_view data) {
  constexpr size_t kLongestBlock = 0xFFFF;
  const uint32_t checksum = Adler32(data);
  std::string stream = "\x78\x01";
  // The body runs once even for empty data, since the stream needs a last block. 180200 bytes make
  // blocks of 65535, 65535 and 49130.
  do {
    const std::string_view block = data.substr(0, kLongestBlock);
    data.remove_prefix(block.size());
    stream += data.empty() ? '\1' : '\0';
    // Each block states its length and then the complement, low byte first; the casts keep just
    // the lower 16 bits.
    for (const size_t length : {block.size(), ~block.size()}) {
      stream += static_cast<char>(length);
      stream += static_cast<char>(length >> 8);
    }
    stream += block;
  } while (!data.empty());
  return stream + Big(checksum);
}

constexpr std::array<uint32_t, 256> MakeCrcTable() {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < table.size(); ++i) {
    table[i] = i;
    // Works out the effect of eight single-bit steps in advance, so that Crc32 can take a whole
    // byte at a time.
    for (int bit = 0; bit < 8; ++bit) table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
  }
  return table;
}

uint32_t Crc32(std::string_view data) {
  static constexpr std::array<uint32_t, 256> kTable = MakeCrcTable();
  uint32_t crc = ~0u;
  for (const char byte : data) crc = crc >> 8 ^ kTable[(crc ^ static_cast<uint8_t>(byte)) & 0xFF];
  return ~crc;
}

std::string Chunk(std::string_view type, std::string_view data) {
  const std::string body = std::string(type).append(data);
  // The length counts the data alone, while the CRC covers the type as well.
  return Big(static_cast<uint32_t>(data.size())) + body + Big(Crc32(body));
}

}  // namespace

bool SaveImage(const Image& image, const std::string& path) {
  // The sv suffix keeps the zeros, at which a plain C string would end.
  constexpr auto kTrueColor = "\x08\x02\0\0\0"sv;  // eight bits for each channel
  std::ofstream file(path, std::ios::binary);
  file << "\x89PNG\r\n\x1A\n"
       << Chunk("IHDR", Big(image.width) + Big(image.height).append(kTrueColor))
       << Chunk("IDAT", Deflate(Scanlines(image))) << Chunk("IEND", "");
  return file.flush().good();
}

}  // namespace compat
