/*
 * Checks what the atomic operations give back: increment and decrement the new value, exchange and
 * exchange-add the old one, and compare-exchange whether it stored.
 */
#include <gtest/gtest.h>
#include <orvane/core/atomic.h>

namespace orvane {
namespace {

TEST(Atomic, SaysWhatWasThereOrIsThereNow) {
  int32_t word = 5;
  EXPECT_EQ(atomic_increment(&word), 6);
  EXPECT_EQ(atomic_decrement(&word), 5);
  EXPECT_EQ(atomic_exchange(6, &word), 5);
  EXPECT_EQ(atomic_exchange_add(-2, &word), 6);
  EXPECT_FALSE(atomic_compare_exchange(5, 7, &word));
  EXPECT_EQ(word, 4);
  EXPECT_TRUE(atomic_compare_exchange(4, 7, &word));
  EXPECT_EQ(word, 7);
  atomic_store(1, &word);
  EXPECT_EQ(word, 1);

  int64_t wide = INT64_MAX;
  // The sum wraps around to INT64_MIN, which the next line expects to find.
  EXPECT_EQ(atomic_exchange_add(1, &wide), INT64_MAX);
  EXPECT_TRUE(atomic_compare_exchange(INT64_MIN, 1, &wide));
  EXPECT_EQ(atomic_exchange(0, &wide), 1);
}

}  // namespace
}  // namespace orvane
