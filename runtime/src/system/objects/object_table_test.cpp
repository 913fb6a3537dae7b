/*
 * Checks how the object table gives out handles, counts them and resolves names, and then lets
 * eight threads do the same work at once. The fixture builds a fresh kernel for a test, so handle
 * values can be predicted from kFirst upward. Objects come from MakeEvent or MakeNamed, and Find
 * turns a name into a handle without leaving a count behind. The last test keeps its own list of
 * open handles per object and compares the table's answers with that list.
 */
#include <orvane/system/xevent.h>
#include <orvane/system/xsemaphore.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "testing/kernel_test.h"
#include "testing/long_tests.h"

namespace orvane::system::util {
namespace {

// Slot 1 of the table. Handles rise by 4, so slot n has the handle 0xF8000000 + 4 * n, and slot 0
// is not given out.
constexpr X_HANDLE kFirst = 0xF8000004;

// A new table for each test.
class ObjectTableTest : public testing::KernelTest {
 protected:
  void SetUp() override { kernel_ = std::make_unique<testing::TestKernel>(); }
  void TearDown() override { kernel_.reset(); }
  static void SetUpTestSuite() {}
  static void TearDownTestSuite() {}

  static object_ref<XEvent> MakeEvent() { return make_object<XEvent>(kernel_state()); }
  static object_ref<XEvent> MakeNamed(std::string_view name) {
    auto event = MakeEvent();
    Name(*event, name);
    return event;
  }
  // Opens it by name and closes it again.
  static X_HANDLE Find(std::string_view name) {
    // The lookup adds a count to the handle, which has to be given back or the object would stay
    // open. A failed lookup writes 0xFFFFFFFF, turned into 0 here to have one value for nothing
    // found.
    X_HANDLE handle = 0;
    if (XFailed(table().GetObjectByName(name, &handle))) {
      EXPECT_EQ(handle, 0xFFFFFFFF);
      return 0;
    }
    table().ReleaseHandle(handle);
    return handle;
  }
};

TEST_F(ObjectTableTest, HandlesCountUpAndAreUsedAgain) {
  const auto a = MakeEvent(), b = MakeEvent(), c = MakeEvent();
  EXPECT_EQ(a->handle(), kFirst);
  EXPECT_EQ(b->handle(), kFirst + 4);
  EXPECT_EQ(c->handle(), kFirst + 8);
  EXPECT_TRUE(b->ReleaseHandle());
  EXPECT_EQ(b->handle(), 0u);
  EXPECT_FALSE(b->ReleaseHandle());
  // The temporary reference dies with the statement, but the table keeps the object. That is why
  // the next event gets kFirst + 12 and not kFirst + 4 once more.
  EXPECT_EQ(MakeEvent()->handle(), kFirst + 4);
  EXPECT_EQ(MakeEvent()->handle(), kFirst + 12);

  // The two low bits of a handle don't count: kFirst + 3 still finds a.
  for (uint32_t low_bits = 0; low_bits < 4; ++low_bits) {
    EXPECT_EQ(table().LookupObject(a->handle() + low_bits), a);
  }
}

TEST_F(ObjectTableTest, GrowsWhenEverySlotIsTaken) {
  const auto event = MakeEvent();
  // Adds one more handle to the same event and returns its slot. The sum wraps at 32 bits:
  // 0xF8000004 + 0x08000000 is 4, and 4 >> 2 is slot 1.
  const auto next_slot = [&] {
    X_HANDLE handle = 0;
    EXPECT_EQ(table().AddHandle(event.get(), &handle), X_STATUS_SUCCESS);
    return (handle + 0x08000000) >> 2;
  };
  // The event has slot 1 already. At 16384 the table is full and grows, and the search goes on one
  // slot past the old end, so 16384 stays free for now.
  for (uint32_t slot = 2; slot < 16384; ++slot) ASSERT_EQ(next_slot(), slot);
  for (uint32_t slot = 16385; slot < 32768; ++slot) ASSERT_EQ(next_slot(), slot);
  // The search has come around to the one that was left out.
  EXPECT_EQ(next_slot(), 16384u);
  EXPECT_EQ(next_slot(), 32769u);
  // From where it begins, a free slot further on comes before an earlier one.
  table().ReleaseHandle(kFirst + 4 * 10);
  EXPECT_EQ(next_slot(), 32770u);
}

TEST_F(ObjectTableTest, WhatNamesNothing) {
  const auto event = MakeEvent();
  const X_HANDLE closed = [] {
    const auto other = MakeEvent();
    const X_HANDLE handle = other->handle();
    other->ReleaseHandle();
    return handle;
  }();
  struct Case {
    int line;
    X_HANDLE handle;
    X_STATUS retain, release, remove;
  };
  constexpr X_STATUS kBad = X_STATUS_INVALID_HANDLE;
  const Case cases[] = {
      {__LINE__, 0, kBad, kBad, kBad},          {__LINE__, 0xFFFFFFFF, kBad, kBad, kBad},
      {__LINE__, 0xFFFFFFFE, kBad, kBad, kBad},  // no guest thread here
      {__LINE__, 0xF8100000, kBad, kBad, kBad}, {__LINE__, 0x12345678, kBad, kBad, kBad},
      {__LINE__, 0xF8000000, 0, kBad, 0},       {__LINE__, closed, 0, kBad, 0},
  };
  for (const Case& c : cases) {
    X_HANDLE copy = 0;
    EXPECT_FALSE(table().LookupObject(c.handle)) << "line " << c.line;
    EXPECT_EQ(table().DuplicateHandle(c.handle, &copy), kBad) << "line " << c.line;
    // Retaining an empty slot within the table reports success but must not leave a count: the
    // release right after it has to fail.
    EXPECT_EQ(table().RetainHandle(c.handle), c.retain) << "line " << c.line;
    EXPECT_EQ(table().ReleaseHandle(c.handle), c.release) << "line " << c.line;
    EXPECT_EQ(table().RemoveHandle(c.handle), c.remove) << "line " << c.line;
  }
  EXPECT_EQ(table().LookupObject<XEvent>(event->handle()), event);
  EXPECT_FALSE(table().LookupObject<XSemaphore>(event->handle()));
}

TEST_F(ObjectTableTest, AHandleClosesWithItsLastCount) {
  const auto event = MakeNamed("x");
  const X_HANDLE handle = event->handle();
  // Two counts now. The first release leaves one, Find adds and removes one of its own, and the
  // second release closes the handle and drops the name.
  EXPECT_EQ(event->RetainHandle(), X_STATUS_SUCCESS);
  EXPECT_EQ(table().ReleaseHandle(handle), X_STATUS_SUCCESS);
  EXPECT_TRUE(table().LookupObject(handle));
  EXPECT_EQ(Find("x"), handle);
  EXPECT_EQ(table().ReleaseHandle(handle), X_STATUS_SUCCESS);
  EXPECT_FALSE(table().LookupObject(handle));
  EXPECT_EQ(Find("x"), 0u);

  const auto removed = MakeEvent();
  removed->RetainHandle();
  // Removal doesn't go by counts: two are open here and the handle is gone after one call.
  EXPECT_EQ(removed->RemoveFromTable(), X_STATUS_SUCCESS);
  EXPECT_EQ(removed->handle(), 0u);
}

TEST_F(ObjectTableTest, ListsObjectsOnceAndKindsByHandle) {
  const auto a = MakeEvent(), b = MakeEvent();
  const auto semaphore = make_object<XSemaphore>(kernel_state());
  X_HANDLE copy = 0;
  // Now a has slots 1 and 4, b has 2 and the semaphore 3. The list of all objects names a once,
  // while the list by type goes through handles and gives a, b, a.
  table().DuplicateHandle(a->handle(), &copy);
  EXPECT_EQ(table().GetAllObjects(), (std::vector<object_ref<XObject>>{a, b, semaphore}));
  EXPECT_EQ(table().GetObjectsByType<XEvent>(), (std::vector{a, b, a}));

  b->set_host_object(true);
  table().ReleaseGuestObjects();
  EXPECT_EQ(table().GetAllObjects(), (std::vector<object_ref<XObject>>{b}));
}

TEST_F(ObjectTableTest, NobodyFindsAnObjectThatIsStillBeingMade) {
  // The constructor already takes a handle, before a derived class would have run its own
  // constructor. Until set_ready the lookups must pass over it.
  XObject* const half_made = new XObject(kernel_state(), XObject::Type::kEvent);
  const X_HANDLE handle = half_made->handle();
  EXPECT_FALSE(table().LookupObject(handle));
  EXPECT_TRUE(table().GetAllObjects().empty());
  EXPECT_TRUE(table().GetObjectsByType(XObject::Type::kEvent).empty());
  half_made->set_ready();
  EXPECT_TRUE(table().LookupObject(handle));
  // No object_ref owns this one, so the creator's reference is given back by hand.
  half_made->Release();
}

TEST_F(ObjectTableTest, NamesIgnoreTheCaseOfAsciiLettersOnly) {
  const auto event = MakeNamed("Save \xC3\x84 \xFF");  // the guest need not write proper text
  EXPECT_EQ(Find("sAVE \xC3\x84 \xFF"), event->handle());
  EXPECT_EQ(Find("save \xC3\xA4 \xFF"), 0u);
  EXPECT_EQ(table().AddNameMapping("SAVE \xC3\x84 \xFF", 5), X_STATUS_OBJECT_NAME_COLLISION);
  EXPECT_EQ(table().AddNameMapping("SAVE \xC3\xA4 \xFF", 5), X_STATUS_SUCCESS);
}

TEST_F(ObjectTableTest, ANameBelongsToTheOlderObject) {
  // Both objects keep their own spelling, but the table maps the shared name to the first. Closing
  // the younger one must not take that mapping away.
  const auto older = MakeNamed("lock"), younger = MakeNamed("LOCK");
  EXPECT_EQ(younger->name(), "LOCK");
  EXPECT_EQ(Find("lock"), older->handle());
  younger->ReleaseHandle();
  EXPECT_EQ(Find("lock"), older->handle());
  older->ReleaseHandle();
  EXPECT_EQ(Find("lock"), 0u);
}

TEST_F(ObjectTableTest, ANameLastsAsLongAsAnyHandle) {
  const auto event = MakeNamed("lock");
  const X_HANDLE first = event->handle();
  X_HANDLE second = 0;
  ASSERT_EQ(table().DuplicateHandle(first, &second), X_STATUS_SUCCESS);
  EXPECT_NE(first, second);
  EXPECT_EQ(table().ReleaseHandle(first), X_STATUS_SUCCESS);
  // The object's own handle moves on to one that is still open, and the name goes with it.
  EXPECT_EQ(event->handle(), second);
  EXPECT_EQ(Find("lock"), second);
  EXPECT_EQ(table().ReleaseHandle(second), X_STATUS_SUCCESS);
  EXPECT_EQ(Find("lock"), 0u);
}

TEST_F(ObjectTableTest, ANameNeverFindsTheNextOwnerOfAHandle) {
  const X_HANDLE handle = MakeNamed("lock")->handle();
  table().ReleaseGuestObjects();
  // Find ignores what ReleaseHandle returns, which matters here: the mapping is still there but
  // the handle has no object.
  EXPECT_EQ(Find("lock"), handle);  // which names nothing any more
  EXPECT_FALSE(table().LookupObject(handle));
  EXPECT_EQ(MakeEvent()->handle(), handle);
  EXPECT_EQ(Find("lock"), 0u);
}

// Eight threads do to objects what games do, all at once. Each object knows what must be true of
// it.
class Tracked final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSession;
  Tracked(KernelState* kernel_state, std::atomic<int>* alive)
      : XObject(kernel_state, kObjectType), alive_(alive) {
    alive_->fetch_add(1);
  }
  ~Tracked() override { alive_->fetch_sub(1); }

 private:
  std::atomic<int>* const alive_;
};

TEST_F(ObjectTableTest, EveryObjectDiesOnceAndKeepsItsNameUntilThen) {
  const auto object_count = static_cast<size_t>(testing::Rounds(2'000, 40'000));
  constexpr int kThreads = 8;
  constexpr int kRoundsPerObject = 20;

  struct Record {
    // Held from a call on the table to its check, so that what the test expects can't change in
    // between.
    std::mutex mutex;
    std::string name;
    std::vector<X_HANDLE> open;  // once for each count
    // Atomic because the last reference may go in a thread that holds no lock, after an unlocked
    // lookup.
    std::atomic<int> alive{0};
  };
  // Sized once: a Record has a mutex and can't be moved.
  std::vector<Record> records(object_count);
  for (size_t i = 0; i < object_count; ++i) records[i].name = "Object " + std::to_string(i);
  std::atomic<size_t> failures{0};
  const auto check = [&](bool condition) { failures += !condition; };

  const auto close = [&](Record& record, size_t which) {
    std::swap(record.open[which], record.open.back());
    check(table().ReleaseHandle(record.open.back()) == X_STATUS_SUCCESS);
    record.open.pop_back();
  };
  const auto play = [&](uint32_t seed) {
    std::minstd_rand random(seed);
    // With 2,000 objects a thread plays 2,000 * 20 / 8 = 5,000 rounds.
    for (size_t round = 0; round < object_count * kRoundsPerObject / kThreads; ++round) {
      // Anybody may ask for any handle at any time.
      if (const auto any = table().LookupObject<Tracked>(kFirst + random() % object_count * 4)) {
        check(any->type() == Tracked::kObjectType);
      }
      Record& record = records[random() % object_count];
      std::lock_guard guard(record.mutex);
      if (record.open.empty()) {
        const auto object = make_object<Tracked>(kernel_state(), &record.alive);
        Name(*object, record.name);
        record.open.push_back(object->handle());
        continue;
      }
      const size_t which = random() % record.open.size();
      X_HANDLE handle = record.open[which];
      // Three cases of eight open a count and four close one, so lists tend to run empty and
      // objects die and are made again.
      switch (random() % 8) {
        case 0:
        case 1:
          check(table().DuplicateHandle(handle, &handle) == X_STATUS_SUCCESS);
          record.open.push_back(handle);
          break;
        case 2:
          check(table().GetObjectByName(record.name, &handle) == X_STATUS_SUCCESS);
          check(std::ranges::count(record.open, handle) > 0);
          record.open.push_back(handle);
          break;
        case 3: {
          const auto object = table().LookupObject<Tracked>(handle);
          check(object && object->name() == record.name);
          break;
        }
        default:
          close(record, which);
      }
      check(record.open.empty() == (Find(record.name) == 0));
    }
  };
  std::vector<std::thread> threads;
  // minstd_rand treats a seed of 0 as 1, so counting from 0 would have two threads play alike.
  for (int i = 0; i < kThreads; ++i) threads.emplace_back(play, i + 1);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failures, 0u);

  for (Record& record : records) {
    // Checked after the threads are done: during play a stray reference may keep an object alive a
    // little longer than its handles.
    EXPECT_EQ(record.alive, record.open.empty() ? 0 : 1);
    while (!record.open.empty()) close(record, 0);
    EXPECT_EQ(record.alive, 0);
  }
  EXPECT_TRUE(table().GetAllObjects().empty());
}

}  // namespace
}  // namespace orvane::system::util
