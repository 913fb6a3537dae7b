/*
 * Tests decompression by round trips through the builder's encoder, and delta patches with short
 * lists of records written by hand. The patch tests go from plain copying and zeroing, through
 * empty records, to a record that is decompressed against the bytes it replaces.
 */
#include <gtest/gtest.h>
#include <image_builder/byte_writer.h>
#include <image_builder/lzx_encoder.h>
#include <orvane/system/lzx.h>

#include <numeric>
#include <string>

namespace orvane::runtime {
namespace {

using image_builder::Bytes;
using image_builder::ByteWriter;
using image_builder::CompressLzx;

// Lines that differ only in a number, 0, 919, 838 and so on, so the text compresses well without
// being one repeated line. It is the same on each call and cut to the exact length.
Bytes SampleText(size_t length) {
  std::string text;
  for (int i = 0; text.size() < length; ++i) {
    text += "line " + std::to_string(i * 7919 % 1000) + " of the sample\n";
  }
  return Bytes(text.begin(), text.begin() + static_cast<ptrdiff_t>(length));
}

TEST(DecompressLzx, GivesBackWhatWasCompressed) {
  for (uint32_t window_size : {1u << 15, 1u << 17, 1u << 21}) {
    // LZX works in frames of 32768 bytes, so the lengths lie at and just past a frame's end. The
    // longest is larger than the two smaller windows, which therefore have to wrap.
    for (size_t length : {1u, 2u, 100u, 32768u, 32769u, 65536u, 150000u}) {
      const Bytes data = SampleText(length);
      const Bytes compressed = CompressLzx(data, window_size);
      Bytes output(length);
      EXPECT_EQ(DecompressLzx(compressed, output, window_size), 0) << window_size << " " << length;
      EXPECT_TRUE(output == data) << window_size << " " << length;
    }
  }
}

TEST(DecompressLzx, RefusesWindowsThatNoDecoderTakes) {
  const Bytes compressed = CompressLzx(SampleText(100), 1 << 15);
  Bytes output(100);
  // 0 and 3 << 15 are not powers of two; the others are, but lie outside the range from 1 << 15 to
  // 1 << 21.
  for (uint32_t window_size : {0u, 1u, 1u << 14, 3u << 15, 1u << 22, 1u << 31}) {
    EXPECT_EQ(DecompressLzx(compressed, output, window_size), 1) << window_size;
  }
  const Bytes reference((1 << 15) + 1);
  EXPECT_EQ(DecompressLzx(compressed, output, 1 << 15, reference), 1) << "a reference too long";
}

TEST(DecompressLzx, ReportsDataThatEndsEarly) {
  Bytes compressed = CompressLzx(SampleText(1000), 1 << 15);
  compressed.resize(compressed.size() / 2);
  Bytes output(1000);
  // Only failure is expected, not a certain code, as that depends on where the data breaks off.
  EXPECT_NE(DecompressLzx(compressed, output, 1 << 15), 0);
}

struct Record {
  uint32_t old_offset;
  uint32_t new_offset;
  uint16_t length;
  uint16_t kind;  // 0 zeroes, 1 copies
};
// Writes the 12 bytes of each record in big-endian order. It adds no end record, so a list ends
// where its bytes do unless a case gives a record of zeros.
Bytes ListOf(std::initializer_list<Record> records) {
  ByteWriter list;
  for (const Record& record : records) {
    list.Big<uint32_t>(record.old_offset).Big<uint32_t>(record.new_offset);
    list.Big<uint16_t>(record.length).Big<uint16_t>(record.kind);
  }
  return list.Take();
}

TEST(ApplyLzxDeltaPatch, CopiesAndZeroesRanges) {
  const struct {
    int line;
    Bytes records;
    bool succeeds;
    Bytes target;
  } cases[] = {
      {__LINE__, {}, true, {0, 1, 2, 3, 4, 5, 6, 7}},
      {__LINE__, ListOf({{0, 4, 4, 1}}), true, {0, 1, 2, 3, 0, 1, 2, 3}},
      {__LINE__, ListOf({{0, 1, 7, 1}}), true, {0, 0, 1, 2, 3, 4, 5, 6}},  // overlapping upwards
      {__LINE__, ListOf({{1, 0, 7, 1}}), true, {1, 2, 3, 4, 5, 6, 7, 7}},
      {__LINE__, ListOf({{0xFFFFFFFF, 2, 3, 0}}), true, {0, 1, 0, 0, 0, 5, 6, 7}},
      // A record that zeroes nothing does not end the list, one without any offset does.
      {__LINE__, ListOf({{1, 0, 0, 0}, {0, 7, 1, 1}}), true, {0, 1, 2, 3, 4, 5, 6, 0}},
      {__LINE__, ListOf({{0, 0, 0, 0}, {0, 7, 1, 1}}), true, {0, 1, 2, 3, 4, 5, 6, 7}},
      // What leaves the target or the list is refused; the records before it stay applied.
      {__LINE__, ListOf({{0, 7, 1, 1}, {0, 5, 4, 1}}), false, {0, 1, 2, 3, 4, 5, 6, 0}},
      {__LINE__, ListOf({{5, 0, 4, 1}}), false, {0, 1, 2, 3, 4, 5, 6, 7}},
      {__LINE__, ListOf({{0, 0xFFFFFFFF, 2, 0}}), false, {0, 1, 2, 3, 4, 5, 6, 7}},
      {__LINE__, ListOf({{0, 0, 4, 2}}), false, {0, 1, 2, 3, 4, 5, 6, 7}},
      {__LINE__, {0, 0, 0, 1, 0, 0}, false, {0, 1, 2, 3, 4, 5, 6, 7}},
  };
  for (const auto& c : cases) {
    Bytes target(8);
    // Each byte starts as its own offset, so the expected target shows where each byte was copied
    // from.
    std::iota(target.begin(), target.end(), 0);
    EXPECT_EQ(ApplyLzxDeltaPatch(c.records, 1 << 15, target) == 0, c.succeeds) << "line " << c.line;
    EXPECT_EQ(target, c.target) << "line " << c.line;
  }
}

// A patch may have a million of them, and each decoder takes time to make.
TEST(ApplyLzxDeltaPatch, EmptyRecordsNeedNoDecoder) {
  // No decoder can be made for this window, so success proves that none was asked for.
  constexpr uint32_t kWindowOfNoDecoder = 1;
  // Kind 2 stands for two bytes of data, which are added below and have to be skipped although the
  // record is empty.
  Bytes records = ListOf({{0, 0, 0, 2}});
  records.insert(records.end(), 2, 0);
  Bytes target(8);
  EXPECT_EQ(ApplyLzxDeltaPatch(records, kWindowOfNoDecoder, target), 0);
  // Offset 9 lies outside the 8 bytes, which is an error even for a record of length 0.
  EXPECT_NE(ApplyLzxDeltaPatch(ListOf({{0, 9, 0, 1}}), kWindowOfNoDecoder, target), 0);
}

TEST(ApplyLzxDeltaPatch, DecompressesAgainstTheOldBytes) {
  const Bytes old_version = SampleText(30000);
  Bytes new_version = old_version;
  new_version[100] ^= 1;
  // The text has no capital letters, so this is sure to be a change.
  new_version[4000] = 'X';
  const Bytes delta = CompressLzx(new_version, 1 << 15, old_version);
  // So small a result is possible only if the encoder refers to the old text. It also makes the
  // size fit the record's 16-bit field.
  ASSERT_LT(delta.size(), 1000u) << "the old bytes were of no use";

  Bytes records = ListOf({{0, 0, 30000, static_cast<uint16_t>(delta.size())}});
  records.insert(records.end(), delta.begin(), delta.end());
  // Old and new range are the same 30000 bytes, so the output overwrites what it is decompressed
  // against.
  Bytes target = old_version;
  EXPECT_EQ(ApplyLzxDeltaPatch(records, 1 << 15, target), 0);
  EXPECT_TRUE(target == new_version);
}

}  // namespace
}  // namespace orvane::runtime
