/*
 * Feeds the decoder streams spelt out bit by bit, and one made by the test library's compressor.
 * The helpers wrap a stream in a header and 256 plain bytes, so a decoded result must begin with
 * those. Rows without an expected text must be refused.
 */
#include "game_import/crilayla.h"

#include <gtest/gtest.h>

#include <string>

#include "cpk_builder/cpk_builder.h"

namespace veyra {
namespace {

using orvane::cpk_builder::Bytes;

const std::string kPlain(256, 'p');

Bytes Stored(uint32_t coded_size, const Bytes& stream) {
  orvane::image_builder::ByteWriter out;
  out.Text("CRILAYLA", 8).Little<uint32_t>(coded_size).Little<uint32_t>(stream.size());
  return out.Append(stream).Text(kPlain, 256).Take();
}

// From the bits in the order in which they are taken.
Bytes Stream(std::string bits) {
  std::erase(bits, ' ');
  Bytes bytes((bits.size() + 7) / 8);
  // The first bit becomes the lowest of the last byte. "0 01000001" thus gives 0x01, 0x04, the
  // first row's stream.
  for (size_t i = 0; i < bits.size(); ++i) bytes.rbegin()[i / 8] |= (bits[i] - '0') << i % 8;
  return bytes;
}

TEST(Crilayla, DecodesStreamsWrittenByHand) {
  // A zero and eight bits are a plain byte. The output grows from its end, so C, B, A reads as
  // ABC.
  const std::string cb = "0 01000011 0 01000010 ", cba = cb + "0 01000001 ";
  const std::string repeat = "1 0000000000000 ";
  // Three plain bytes and one repeat of 813, which is 3 + 3 + 7 + 31 + 3 * 255 + 4.
  std::string many;
  while (many.size() < 3 + 813) many += "ABC";
  const struct {
    int line;
    uint32_t size;
    Bytes stream;
    std::optional<std::string> expected;
  } cases[] = {
      {__LINE__, 1, {0x01, 0x04}, "A"},
      {__LINE__, 1, {0xFF, 0xFF, 0x04}, "A"},
      {__LINE__, 0, {}, ""},
      {__LINE__, 9, Stream(cba + repeat + "11 000"), "ABCABCABC"},
      {__LINE__, 7, Stream(cba + "0 01011000 1 0000000000001 00"), "ABCXABC"},
      {__LINE__, 816, Stream(cba + repeat + "11 111 11111 11111111 11111111 11111111 00000100"),
       many},
      {__LINE__, 1, {0x04}},                           // runs out
      {__LINE__, 5, Stream(cb + repeat + "00")},       // reads past the end
      {__LINE__, 8, Stream(cba + repeat + "11 000")},  // writes into the plain part
      {__LINE__, 0x7FFFFF00, {}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.line);
    const std::optional<Bytes> output = DecompressCrilayla(Stored(row.size, row.stream));
    ASSERT_EQ(output.has_value(), row.expected.has_value());
    if (!output) continue;
    EXPECT_EQ(std::string(output->begin(), output->end()), kPlain + *row.expected);
  }
  // Header and plain part take 16 + 256 = 272 bytes even when nothing is coded, so 271 are too
  // few.
  EXPECT_FALSE(DecompressCrilayla(std::span<const uint8_t>(Stored(0, {})).first(271)));
}

TEST(Crilayla, TheDensestStreamIsNotTakenForALie) {
  // Equal bytes compress to nearly the 255 to 1 that the decoder accepts at most.
  const Bytes zeros(4 << 20);
  const Bytes stored = orvane::cpk_builder::CompressCrilayla(zeros);
  EXPECT_LT(stored.size(), zeros.size() / 250);
  EXPECT_TRUE(DecompressCrilayla(stored) == zeros);
}

}  // namespace
}  // namespace veyra
