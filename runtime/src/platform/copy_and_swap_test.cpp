#include <gtest/gtest.h>
#include <orvane/platform/copy_and_swap.h>

#include <algorithm>
#include <array>
#include <numeric>

namespace orvane::memory {
namespace {

using Bytes = std::array<uint8_t, 160>;

TEST(CopyAndSwap, ExchangesBytesInEveryElement) {
  using Copy = void(void*, const void*, size_t);
  const struct {
    int line;
    Copy* copy;
    size_t element;
    size_t order;  // byte i of the result is byte i ^ order of the source
    size_t alignment;
  } rows[] = {
      {__LINE__, CopyAndSwap16Aligned, 2, 1, 16},
      {__LINE__, CopyAndSwap16Unaligned, 2, 1, 1},
      {__LINE__, CopyAndSwap32Aligned, 4, 3, 16},
      {__LINE__, CopyAndSwap32Unaligned, 4, 3, 1},
      {__LINE__, CopyAndSwap64Aligned, 8, 7, 16},
      {__LINE__, CopyAndSwap64Unaligned, 8, 7, 1},
      {__LINE__, CopyAndSwap16In32Aligned, 4, 2, 16},
      {__LINE__, CopyAndSwap16In32Unaligned, 4, 2, 1},
      {__LINE__, Copy128, 16, 0, 1},
  };
  alignas(16) Bytes source, copied, in_place;
  std::iota(source.begin(), source.end(), 0);
  for (const auto& row : rows) {
    for (const size_t count : {0u, 1u, 3u, 7u, 9u}) {
      SCOPED_TRACE(testing::Message() << row.line << ", " << count << " elements");
      const size_t start = row.alignment == 1 ? 3 : 16;
      Bytes expected{};
      for (size_t i = 0; i < count * row.element; ++i) {
        expected[start + i] = source[start + (i ^ row.order)];
      }
      copied = {};
      row.copy(&copied[start], &source[start], count);
      EXPECT_EQ(copied, expected);
      in_place = source;
      row.copy(&in_place[start], &in_place[start], count);
      EXPECT_TRUE(
          std::equal(&in_place[start], &in_place[start + count * row.element], &expected[start]));
    }
  }
}

}  // namespace
}  // namespace orvane::memory
