/*
 * Checks the list through its own methods and also through the raw links in guest memory, which
 * guest code may read. Entries go in at the front; the last one's next link is kEnd, while the
 * first one's previous link is 0.
 */
#include <orvane/system/guest_list.h>

#include <array>

#include "testing/guest_memory_test.h"

namespace orvane::system {
namespace {

class GuestListTest : public memory::GuestMemoryTest {
 protected:
  void SetUp() override {
    GuestMemoryTest::SetUp();
    for (uint32_t& entry : entries_) entry = memory_->SystemAlloc(16, 16);
  }
  // The links are big-endian words, next at offset 0 and previous at 4.
  uint32_t Next(uint32_t entry) { return *memory_->TranslateVirtual<be_u32>(entry); }
  uint32_t Previous(uint32_t entry) { return *memory_->TranslateVirtual<be_u32>(entry + 4); }

  std::array<uint32_t, 3> entries_;
};

TEST_F(GuestListTest, LinksEntriesInGuestMemory) {
  const auto [a, b, c] = entries_;
  GuestList list(memory_.get());
  EXPECT_FALSE(list.HasEntries());
  EXPECT_FALSE(list.IsQueued(a));

  list.Insert(a);
  EXPECT_TRUE(list.IsQueued(a));
  EXPECT_EQ(Next(a), GuestList::kEnd);
  list.Insert(b);
  EXPECT_EQ(Next(b), a);
  EXPECT_EQ(Previous(a), b);
  EXPECT_EQ(Previous(b), 0u);
  list.Insert(c);

  list.Remove(b);  // between the others
  EXPECT_FALSE(list.IsQueued(b));
  EXPECT_EQ(Next(c), a);
  EXPECT_EQ(Previous(a), c);
  list.Remove(a);  // the last
  EXPECT_EQ(Next(c), GuestList::kEnd);
  list.Remove(c);
  EXPECT_FALSE(list.HasEntries());
}

TEST_F(GuestListTest, TakesTheNewestFirst) {
  GuestList list(memory_.get());
  for (const uint32_t entry : entries_) list.Insert(entry);
  EXPECT_EQ(list.TakeFirst(), entries_[2]);
  // Taking the first entry must also clear the link back to it in the one that moves up.
  EXPECT_EQ(Previous(entries_[1]), 0u);
  EXPECT_EQ(list.TakeFirst(), entries_[1]);
  EXPECT_EQ(list.TakeFirst(), entries_[0]);
  // An empty list gives kEnd, not 0.
  EXPECT_EQ(list.TakeFirst(), GuestList::kEnd);
  EXPECT_FALSE(list.IsQueued(entries_[0]));
}

}  // namespace
}  // namespace orvane::system
