/*
 * Checks kernel objects through their public calls: how guest records become objects, how waits
 * end, and what events, semaphores, mutants, timers, listeners, completions and enumerators
 * promise. The tests build on KernelTest, which supplies the kernel state and guest memory, and
 * often read an object's state by polling it. Since a poll that succeeds takes the object like any
 * other wait, the order of polls matters within a test. Tables of cases carry __LINE__ so that a
 * failure names its row.
 */
#include <orvane/core/cvar_declare.h>
#include <orvane/core/log.h>
#include <orvane/platform/thread.h>
#include <orvane/system/xenumerator.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xiocompletion.h>
#include <orvane/system/xmutant.h>
#include <orvane/system/xnotify_listener.h>
#include <orvane/system/xsemaphore.h>
#include <orvane/system/xtimer.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "testing/captured_log.h"
#include "testing/kernel_test.h"

ORVANE_CVAR_DECLARE(bool, kernel_wait_trace);

namespace orvane::system {
namespace {

using testing::KernelTest;
using Header = X_DISPATCHER_HEADER;

// Guest times count 100 ns units, and a negative one is a span from now: kMillisecond is 1 ms and
// kLong is 10 s.
constexpr int64_t kPoll = 0;
constexpr int64_t kMillisecond = -10'000;
constexpr int64_t kLong = -100'000'000;

// A success is not just a look: it uses up an auto-reset event or a semaphore count, and takes a
// mutant.
X_STATUS Poll(XObject& object) {
  return object.Wait(0, 0, 0, &kPoll);
}

class XObjectTest : public KernelTest {
 protected:
  static object_ref<XEvent> MakeEvent(bool manual_reset, bool is_set) {
    auto event = make_object<XEvent>(kernel_state());
    event->Initialize(manual_reset, is_set);
    return event;
  }
  static object_ref<XMutant> MakeMutant(bool is_owned = false) {
    auto mutant = make_object<XMutant>(kernel_state());
    mutant->Initialize(is_owned);
    return mutant;
  }
};

TEST_F(XObjectTest, KindsHaveNames) {
  EXPECT_STREQ(XObject::NameOf(XObject::Type::kEnumerator), "Enumerator");
  EXPECT_STREQ(XObject::NameOf(XObject::Type::kSession), "Session");
  EXPECT_STREQ(XObject::NameOf(XObject::Type::kTimer), "Timer");
  EXPECT_STREQ(XObject::NameOf(XObject::Type::kUndefined), "Undefined");
  EXPECT_STREQ(XObject::NameOf(XObject::Type{14}), "Undefined");
}

// Records that guest code initialised

TEST_F(XObjectTest, GuestRecordsGetAnObjectOnFirstUse) {
  struct Case {
    int line;
    uint8_t type;
    int32_t as_type;
    XObject::Type expected;
  };
  using Type = XObject::Type;
  // A record of type 0x55 gets an object only when as_type says what it is; threads are refused,
  // because FromGuestObject has no case for them.
  const Case cases[] = {
      {__LINE__, Header::kNotificationEvent, -1, Type::kEvent},
      {__LINE__, Header::kSynchronizationEvent, -1, Type::kEvent},
      {__LINE__, Header::kMutant, -1, Type::kMutant},
      {__LINE__, Header::kSemaphore, -1, Type::kSemaphore},
      {__LINE__, 0x55, Header::kSynchronizationEvent, Type::kEvent},
      {__LINE__, Header::kThread, -1, Type::kUndefined},
      {__LINE__, 0x55, -1, Type::kUndefined},
  };
  for (const Case& c : cases) {
    X_KSEMAPHORE& record = *AllocateGuest<X_KSEMAPHORE>();
    record = {.header = {.type = c.type, .signal_state = 1}, .limit = 3};
    const X_KSEMAPHORE before = record;
    const auto object = XObject::FromGuestObject(kernel_state(), &record.header, c.as_type);
    if (c.expected == Type::kUndefined) {
      EXPECT_FALSE(object) << "line " << c.line;
      EXPECT_EQ(std::memcmp(&record, &before, sizeof record), 0) << "line " << c.line;
      continue;
    }
    ASSERT_TRUE(object) << "line " << c.line;
    EXPECT_EQ(object->type(), c.expected) << "line " << c.line;
    EXPECT_EQ(std::memcmp(&record.header.wait_list_flink, "ORV\0", 4), 0) << "line " << c.line;
    EXPECT_EQ(record.header.wait_list_blink, object->handle()) << "line " << c.line;
    EXPECT_EQ(record.header.type, c.type) << "line " << c.line;
    EXPECT_EQ(record.header.signal_state, 1) << "line " << c.line;
    // FromGuestObject notes the record in origin_ and leaves guest_object_ at 0, so the destructor
    // will not free the guest's memory.
    EXPECT_EQ(object->guest_object(), 0u) << "line " << c.line;
    // This works without as_type even for 0x55, as the signature is tested before the type.
    EXPECT_EQ(XObject::FromGuestObject(kernel_state(), &record.header), object);
  }
}

TEST_F(XObjectTest, ABoundRecordIsNeverTakenForAnotherKind) {
  X_KEVENT& record = *AllocateGuest<X_KEVENT>();
  const auto event = XObject::FromGuestObject<XEvent>(kernel_state(), &record.header);
  ASSERT_TRUE(event);
  EXPECT_FALSE(XObject::FromGuestObject<XSemaphore>(kernel_state(), &record.header));
  EXPECT_FALSE(XObject::FromGuestObject<XMutant>(kernel_state(), &record.header, Header::kMutant));
  // event still holds a reference, but the lookup goes through the object table, and the object
  // has left it.
  event->ReleaseHandle();
  EXPECT_FALSE(XObject::FromGuestObject(kernel_state(), &record.header));
}

TEST_F(XObjectTest, ThreadsThatMeetOneRecordGetOneObject) {
  for (int round = 0; round < 200; ++round) {
    X_KEVENT& record = *AllocateGuest<X_KEVENT>();
    std::atomic<int> ready{0};
    object_ref<XObject> found[2];
    const auto look = [&](int i) {
      ++ready;
      // Both threads spin until the other has arrived, so that their lookups have a good chance to
      // overlap in each of the 200 rounds.
      while (ready < 2) {
      }
      found[i] = XObject::FromGuestObject(kernel_state(), &record.header);
    };
    std::thread other(look, 0);
    look(1);
    other.join();
    ASSERT_EQ(found[0], found[1]);
  }
}

TEST_F(XObjectTest, GuestObjectsGoWithTheirOwner) {
  memory::BaseHeap* const heap = memory().HeapForAddress(kernel_state()->guest_globals_address());
  const uint32_t free_pages = heap->unreserved_page_count();
  const auto event = MakeEvent(true, false);
  const auto& record = *memory().TranslateVirtual<X_KEVENT>(event->guest_object());
  EXPECT_EQ(record.header.wait_list_flink, kBoundSignature);
  EXPECT_EQ(record.header.wait_list_blink, event->handle());
  EXPECT_EQ(XObject::FromGuestObject(kernel_state(), const_cast<Header*>(&record.header)), event);
  EXPECT_LT(heap->unreserved_page_count(), free_pages);
  // The table holds a reference of its own, so the object goes only when both this handle and
  // event are gone.
  event->ReleaseHandle();
  const_cast<object_ref<XEvent>&>(event).reset();
  EXPECT_EQ(heap->unreserved_page_count(), free_pages);
}

// Waits

TEST_F(XObjectTest, GuestTimeoutsInHostTime) {
  struct Case {
    int line;
    int64_t timeout;
    uint32_t milliseconds;
  };
  // Spans are divided by 10'000 and rounded down: 9'999 units give 0 and 10'000 give 1. Zero and
  // positive times give 0. 42'949'672'960'000 units make 4'294'967'296 ms, one more than 32 bits
  // hold, so the result stops at 0xFFFFFFFF.
  const Case cases[] = {
      {__LINE__, 0, 0},
      {__LINE__, 1, 0},
      {__LINE__, INT64_MAX, 0},
      {__LINE__, -1, 0},
      {__LINE__, -9'999, 0},
      {__LINE__, -10'000, 1},
      {__LINE__, -10'000'000, 1000},
      {__LINE__, -42'949'672'960'000, 0xFFFFFFFF},  // 49.7 days and a bit
      {__LINE__, INT64_MIN, 0xFFFFFFFF},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(HostTimeoutOf(&c.timeout), c.milliseconds) << "line " << c.line;
  }
  EXPECT_EQ(HostTimeoutOf(nullptr), 0xFFFFFFFF);
}

TEST_F(XObjectTest, WaitsTellTheGuestHowTheyEnded) {
  const auto set = MakeEvent(true, true), unset = MakeEvent(true, false);
  // Without Initialize the event has no host object behind it, and waits treat it as signalled.
  const auto nothing_to_wait_for = make_object<XEvent>(kernel_state());
  const auto held = MakeMutant(), abandoned = MakeMutant();
  // The thread ends while it owns the mutant, which is what abandons it; join makes sure that this
  // happened before the cases run.
  std::thread([&] { EXPECT_EQ(Poll(*abandoned), X_STATUS_SUCCESS); }).join();

  constexpr uint32_t kAll = 0, kAny = 1;
  struct Case {
    int line;
    uint32_t wait_type;
    std::vector<XObject*> objects;
    X_STATUS expected;
  };
  XObject* const s = set.get();
  XObject* const u = unset.get();
  XObject* const n = nothing_to_wait_for.get();
  XObject* const a = abandoned.get();
  // Any-waits return the index of the first ready object, so {u, s, s} gives 1. A wait type of 7
  // counts as any. Empty lists and lists of 65 objects fail outright. The order of the last two
  // rows matters: the first of them takes the abandoned mutant.
  const Case cases[] = {
      {__LINE__, kAny, {u, s, s}, 1},
      {__LINE__, kAny, {s, u, s}, 0},
      {__LINE__, kAny, {u, n, s}, 1},
      {__LINE__, 7, {u, s}, 1},
      {__LINE__, kAny, {u}, X_STATUS_TIMEOUT},
      {__LINE__, kAll, {s, u}, X_STATUS_TIMEOUT},
      {__LINE__, kAll, {s, n}, X_STATUS_SUCCESS},
      {__LINE__, kAll, {n}, X_STATUS_SUCCESS},
      {__LINE__, kAny, {}, X_STATUS_UNSUCCESSFUL},
      {__LINE__, kAny, std::vector<XObject*>(65, s), X_STATUS_UNSUCCESSFUL},
      {__LINE__, kAll, std::vector<XObject*>(65, s), X_STATUS_UNSUCCESSFUL},
      {__LINE__, kAny, {u, a}, X_STATUS_ABANDONED_WAIT_0 + 1},
      {__LINE__, kAny, {u, a}, 1},  // told once, and owned since
  };
  for (const Case& c : cases) {
    EXPECT_EQ(XObject::WaitMultiple(c.objects, c.wait_type, 0, 0, 0, &kMillisecond), c.expected)
        << "line " << c.line;
  }
  EXPECT_EQ(Poll(*set), X_STATUS_SUCCESS);
  EXPECT_EQ(Poll(*unset), X_STATUS_TIMEOUT);
  EXPECT_EQ(Poll(*nothing_to_wait_for), X_STATUS_SUCCESS);

  EXPECT_EQ(XObject::SignalAndWait(u, s, 0, 0, 0, nullptr), X_STATUS_SUCCESS);
  EXPECT_EQ(Poll(*unset), X_STATUS_SUCCESS);
  unset->Reset();
  EXPECT_EQ(XObject::SignalAndWait(n, u, 0, 0, 0, &kPoll), X_STATUS_TIMEOUT);
  // A mutant that the caller does not own cannot be signalled: nobody waits then.
  std::thread([&] {
    // The inner thread tries to signal a mutant that this one owns. The set event s would end its
    // wait at once, so the failure can come only from the signal.
    EXPECT_EQ(Poll(*held), X_STATUS_SUCCESS);
    std::thread([&] {
      EXPECT_EQ(XObject::SignalAndWait(held.get(), s, 0, 0, 0, nullptr), X_STATUS_UNSUCCESSFUL);
    }).join();
    held->ReleaseMutant(0, false, false);
  }).join();
}

TEST_F(XObjectTest, TheTraceShowsTheFirstWaitsAndThenSamples) {
  const auto event = MakeEvent(true, true);
  cvars::kernel_wait_trace() = true;
  testing::CapturedLog log(log::sys_category());
  // A poll cannot block and is not traced; the wait with no timeout is, though the event is
  // already set.
  event->Wait(3, 1, 0, &kPoll);
  EXPECT_TRUE(log.lines().empty());
  event->Wait(3, 1, 0, nullptr);
  cvars::kernel_wait_trace() = false;
  ASSERT_EQ(log.lines().size(), 2u);
  EXPECT_EQ(log.lines()[0],
            fmt::format("info: [WAITTRACE] ENTER single seq=1 thid=0 lr=00000000 ctr=00000000 "
                        "r1=00000000 r3=00000000 handle={:08X} type=Event guest={:08X} reason=3 "
                        "mode=1 alertable=0 timeout=FFFFFFFFFFFFFFFF",
                        event->handle(), event->guest_object()));
  EXPECT_EQ(log.lines()[1], "info: [WAITTRACE] EXIT  single seq=1 result=00000000");

  // Number 64 is traced without using up anything. At 65 the second argument 7 gets four traces
  // and is then refused, while 10'000 is traced anyway and 8 has an allowance of its own.
  EXPECT_TRUE(ShouldTraceWait(64, 7));
  for (const bool expected : {true, true, true, true, false, false}) {
    EXPECT_EQ(ShouldTraceWait(65, 7), expected);
  }
  EXPECT_TRUE(ShouldTraceWait(10'000, 7));
  EXPECT_TRUE(ShouldTraceWait(65, 8));
}

// Kinds

TEST_F(XObjectTest, AskingForAnEventsStateTakesNothing) {
  const auto event = MakeEvent(false, true);
  uint32_t type = 7, state = 7;
  // Asked twice, because a query that took the auto-reset event's signal would show 0 the second
  // time.
  for (int i = 0; i < 2; ++i) {
    event->Query(&type, &state);
    EXPECT_EQ(type, 1u);
    EXPECT_EQ(state, 1u);
  }
  EXPECT_EQ(Poll(*event), X_STATUS_SUCCESS);
  event->Query(nullptr, &state);
  EXPECT_EQ(state, 0u);
  MakeEvent(true, false)->Query(&type, nullptr);
  EXPECT_EQ(type, 0u);
  EXPECT_EQ(event->Set(0, false), 1);
  EXPECT_EQ(event->Reset(), 1);
  EXPECT_EQ(Poll(*event), X_STATUS_TIMEOUT);
}

TEST_F(XObjectTest, GuestEventsStartAsTheirRecordsSay) {
  struct Case {
    int line;
    uint8_t type;
    int32_t signal_state;
    X_STATUS first_poll, second_poll;
  };
  // A signal state other than 0, here 5 or -1, starts the event set. Type 0 stays set after a
  // wait, type 1 is used up by the first, and type 3 is no event at all.
  const Case cases[] = {
      {__LINE__, 0, 5, X_STATUS_SUCCESS, X_STATUS_SUCCESS},
      {__LINE__, 0, 0, X_STATUS_TIMEOUT, X_STATUS_TIMEOUT},
      {__LINE__, 1, -1, X_STATUS_SUCCESS, X_STATUS_TIMEOUT},
      {__LINE__, 3, 0, X_STATUS_SUCCESS, X_STATUS_SUCCESS},  // nothing to wait for
  };
  for (const Case& c : cases) {
    const X_KEVENT record = {.header = {.type = c.type, .signal_state = c.signal_state}};
    const auto event = make_object<XEvent>(kernel_state());
    event->InitializeFromGuest(&record);
    EXPECT_EQ(Poll(*event), c.first_poll) << "line " << c.line;
    EXPECT_EQ(Poll(*event), c.second_poll) << "line " << c.line;
    event->Set(0, false);
  }
}

TEST_F(XObjectTest, SemaphoresKeepToTheirLimit) {
  const auto semaphore = make_object<XSemaphore>(kernel_state());
  // Starts at 1 of 2. The first release makes 2, the next would make 3 and is refused whole, so
  // exactly two polls succeed after it.
  ASSERT_TRUE(semaphore->Initialize(1, 2));
  int32_t previous = 7;
  EXPECT_TRUE(semaphore->ReleaseSemaphore(1, &previous));
  EXPECT_EQ(previous, 1);
  EXPECT_FALSE(semaphore->ReleaseSemaphore(1, nullptr));
  EXPECT_EQ(Poll(*semaphore), X_STATUS_SUCCESS);
  EXPECT_EQ(Poll(*semaphore), X_STATUS_SUCCESS);
  EXPECT_EQ(Poll(*semaphore), X_STATUS_TIMEOUT);
  EXPECT_FALSE(make_object<XSemaphore>(kernel_state())->Initialize(3, 2));
}

TEST_F(XObjectTest, AMutantFromTheGuestExcludesOthers) {
  Header& record = *AllocateGuest<Header>();
  record.type = Header::kMutant;
  const auto mutant = XObject::FromGuestObject<XMutant>(kernel_state(), &record);
  ASSERT_TRUE(mutant);
  EXPECT_EQ(mutant->ReleaseMutant(0, false, false), X_STATUS_MUTANT_NOT_OWNED);
  // One thread may take the mutant again; two waits then need two releases, and a third is
  // refused.
  EXPECT_EQ(Poll(*mutant), X_STATUS_SUCCESS);
  EXPECT_EQ(Poll(*mutant), X_STATUS_SUCCESS);
  std::thread([&] {
    EXPECT_EQ(Poll(*mutant), X_STATUS_TIMEOUT);
    EXPECT_EQ(mutant->ReleaseMutant(0, false, false), X_STATUS_MUTANT_NOT_OWNED);
  }).join();
  EXPECT_EQ(mutant->ReleaseMutant(0, false, false), X_STATUS_SUCCESS);
  EXPECT_EQ(mutant->ReleaseMutant(0, false, false), X_STATUS_SUCCESS);
  EXPECT_EQ(mutant->ReleaseMutant(0, false, false), X_STATUS_MUTANT_NOT_OWNED);
}

TEST_F(XObjectTest, TimersSignalWhenTheyAreDue) {
  const auto timer = make_object<XTimer>(kernel_state());
  EXPECT_EQ(timer->SetTimer(kPoll, 0, 0, 0, false), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(timer->Cancel(), X_STATUS_UNSUCCESSFUL);
  timer->Initialize(1);
  EXPECT_EQ(timer->SetTimer(kPoll, 0, 0, 0, true), X_STATUS_TIMER_RESUME_IGNORED);
  EXPECT_EQ(Poll(*timer), X_STATUS_TIMEOUT);

  struct Case {
    int line;
    int64_t due_time;
    uint32_t period;
    X_STATUS expected;
  };
  const Case cases[] = {
      {__LINE__, 1, 0, X_STATUS_SUCCESS},  // long past
      {__LINE__, kMillisecond, 0, X_STATUS_SUCCESS},
      {__LINE__, kMillisecond, 1, X_STATUS_SUCCESS},
      {__LINE__, kLong, 0, X_STATUS_TIMEOUT},
      {__LINE__, INT64_MIN, 0xFFFFFFFF, X_STATUS_TIMEOUT},
      {__LINE__, INT64_MAX, 0, X_STATUS_TIMEOUT},
  };
  constexpr int64_t kPatience = 100 * kMillisecond;
  for (const Case& c : cases) {
    // Setting the timer again replaces what ran before: after the row with the 1 ms period, the 10
    // s row must not see an old signal.
    EXPECT_EQ(timer->SetTimer(c.due_time, c.period, 0, 0, false), X_STATUS_SUCCESS);
    // A signal that should come gets up to 100 ms, and one that should not is waited for only 1
    // ms. The second wait succeeds only with the 1 ms period, because a single signal is used up
    // by the first.
    const int64_t* const timeout = c.expected == X_STATUS_TIMEOUT ? &kMillisecond : &kPatience;
    EXPECT_EQ(timer->Wait(0, 0, 0, timeout), c.expected) << "line " << c.line;
    EXPECT_EQ(timer->Wait(0, 0, 0, timeout), c.period == 1 ? X_STATUS_SUCCESS : X_STATUS_TIMEOUT)
        << "line " << c.line;
  }
  EXPECT_EQ(timer->Cancel(), X_STATUS_SUCCESS);
}

TEST_F(XObjectTest, ListenersKeepWhatTheyAskedFor) {
  const auto listener = make_object<XNotifyListener>(kernel_state());
  // Mask 0x20 lets through area 5, the top seven bits of the 0x0A ids, up to version 1. kTooNew is
  // of version 2 and kElsewhere of area 0, so kA, kB and kA are queued.
  listener->Initialize(0x20, 1);
  constexpr uint32_t kA = 0x0A000001, kB = 0x0A010002, kTooNew = 0x0A020001, kElsewhere = 9;
  for (const uint32_t id : {kA, kTooNew, kElsewhere, kB, kA}) {
    listener->EnqueueNotification(id, id + 1);
  }
  uint32_t id = 7, data = 7;
  EXPECT_FALSE(listener->DequeueNotification(kElsewhere, &data));
  EXPECT_EQ(data, 7u);
  EXPECT_TRUE(listener->DequeueNotification(kB, &data));
  EXPECT_EQ(data, kB + 1);
  // Taking kB from the middle left two kA entries, and the event stays set until the second is
  // gone.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Poll(*listener), X_STATUS_SUCCESS);
    EXPECT_TRUE(listener->DequeueNotification(&id, &data));
    EXPECT_EQ(id, kA);
  }
  EXPECT_EQ(Poll(*listener), X_STATUS_TIMEOUT);
  EXPECT_FALSE(listener->DequeueNotification(&id, &data));
}

TEST_F(XObjectTest, CompletionsComeOutInOrder) {
  const auto port = make_object<XIOCompletion>(kernel_state());
  XIOCompletion::IONotification next{.key = 7};
  EXPECT_FALSE(port->WaitForNotification(kPoll, &next));
  EXPECT_EQ(next.key, 7u);

  constexpr uint32_t kCount = 3000;
  std::thread producer([&] {
    for (uint32_t i = 0; i < kCount; ++i) port->QueueNotification({1, i, X_STATUS_SUCCESS, i * 2});
  });
  producer.join();  // more are pending than anybody takes at once
  for (uint32_t i = 0; i < kCount; ++i) {
    ASSERT_TRUE(port->WaitForNotification(kLong, &next));
    ASSERT_EQ(next.apc_context, i);
    ASSERT_EQ(next.information, i * 2);
  }
  EXPECT_FALSE(port->WaitForNotification(kMillisecond, &next));
}

TEST_F(XObjectTest, EnumeratorsHandOutBatches) {
  XStaticEnumerator<uint32_t>& items =
      *make_object<XStaticEnumerator<uint32_t>>(kernel_state(), 2).release();
  object_ref<XEnumerator> enumerator(&items);
  ASSERT_EQ(enumerator->Initialize(0xFE, 0xFD, 0x2000A, 0x20009, 5), X_STATUS_SUCCESS);
  // The fourth word is Initialize's first argument, the fifth the batch size of 2, and the last
  // its fifth argument; be_u32 turns each from big-endian as it is read.
  const auto* const record = memory().TranslateVirtual<be_u32>(enumerator->guest_object());
  EXPECT_EQ((std::vector<uint32_t>(record, record + 6)),
            (std::vector<uint32_t>{0xFD, 0x2000A, 0x20009, 0xFE, 2, 5}));

  for (uint32_t i = 1; i <= 5; ++i) *items.AppendItem() = i;
  std::vector<std::vector<uint32_t>> batches;
  for (;;) {
    uint32_t buffer[2] = {}, count = 7;
    // Five items in batches of 2 come as 2, 2 and 1. The call after that returns 18 and leaves
    // count at 7.
    const X_RESULT result = enumerator->WriteItems(0, reinterpret_cast<uint8_t*>(buffer), &count);
    if (result != 0) {
      EXPECT_EQ(result, 18u);
      EXPECT_EQ(count, 7u);
      break;
    }
    batches.emplace_back(buffer, buffer + count);
  }
  EXPECT_EQ(batches, (std::vector<std::vector<uint32_t>>{{1, 2}, {3, 4}, {5}}));
}

TEST_F(XObjectTest, OfSeveralReadersOneGetsEachItem) {
  constexpr uint32_t kCount = 100'000;
  const auto items = make_object<XStaticEnumerator<uint32_t>>(kernel_state(), 1);
  for (uint32_t i = 0; i < kCount; ++i) *items->AppendItem() = i;
  std::vector<std::atomic<int>> readers(kCount);
  {
    // The jthreads join at the end of this block, so the counters are final when they are read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        uint32_t item, count;
        while (items->WriteItems(0, reinterpret_cast<uint8_t*>(&item), &count) == 0) {
          ++readers[item];
        }
      });
    }
  }
  EXPECT_EQ(std::ranges::count(readers, 1, [](auto& count) { return count.load(); }), kCount);
}

TEST_F(XObjectTest, ARecordResolvesOnlyToTheObjectThatItMirrors) {
  util::ObjectTable& table = *kernel_state()->object_table();
  const auto event = MakeEvent(true, false);
  auto* const record = memory().TranslateVirtual<Header>(event->guest_object());
  const X_HANDLE first = event->handle();
  X_HANDLE second;
  // The record still names first after that handle is closed, and the next event is given the same
  // number. The lookup must see that this event does not mirror the record, scan the table, and
  // store second instead.
  ASSERT_EQ(table.DuplicateHandle(first, &second), X_STATUS_SUCCESS);
  table.ReleaseHandle(first);
  ASSERT_EQ(MakeEvent(true, false)->handle(), first);
  EXPECT_EQ(XObject::FromGuestObject(kernel_state(), record), event);
  // Now event has no handle left, so the scan finds no match, although the object is alive.
  table.ReleaseHandle(second);
  ASSERT_EQ(MakeEvent(true, false)->handle(), second);
  EXPECT_FALSE(XObject::FromGuestObject(kernel_state(), record));
}

TEST_F(XObjectTest, AListenerHearsNothingOnceItsLastHandleIsClosed) {
  const auto listener = make_object<XNotifyListener>(kernel_state());
  listener->Initialize(0b10, 0);
  // Closing the handle unregisters the listener while the reference keeps it alive. The broadcast
  // is in area 1, which mask 0b10 would let through.
  listener->ReleaseHandle();
  kernel_state()->BroadcastNotification(0x02000001, 0);
  uint32_t id, data;
  EXPECT_FALSE(listener->DequeueNotification(&id, &data));
}

TEST_F(XObjectTest, AnEnumeratorsExtraSizeDoesNotWrap) {
  const auto enumerator = make_object<XStaticUntypedEnumerator>(kernel_state(), 1, 4);
  // These sizes lie 16 and 48 bytes below 2^32, so a 32-bit sum with the record's own size could
  // wrap to a small one. AllocateGuestObject takes 64 bits and refuses more than 0x10000000.
  for (const uint32_t size : {0xFFFFFFF0u, 0xFFFFFFD0u}) {
    EXPECT_EQ(enumerator->Initialize(0, 0, 0, 0, 0, size, nullptr), X_STATUS_NO_MEMORY);
  }
  enumerator->ReleaseHandle();
}

}  // namespace
}  // namespace orvane::system
