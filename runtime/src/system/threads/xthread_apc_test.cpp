/*
 * Runs small guest functions on real threads and checks how their APCs are queued, delivered,
 * changed and run down. Guest functions write what they were given to the shared list of calls,
 * which a test compares once the thread has ended. Most tests make the thread suspended, queue
 * records while nothing can take them, and then resume it, so the order is fixed. Records come
 * from EnqueueApc, which the runtime frees, or from MakeApc and Insert, which stand for the game's
 * own.
 */
#include <orvane/core/log.h>
#include <orvane/system/guest_apc.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_thread_test.h"

namespace orvane::system {
namespace {

using Calls = std::vector<std::vector<uint32_t>>;
// Has no lock: guest threads write it, and tests read it after HasEnded.
Calls calls;

// A normal routine gets its context and its two system arguments in r3 to r5.
void Note(PPCContext& context, uint8_t*) {
  calls.push_back({uint32_t(context.r3), uint32_t(context.r4), uint32_t(context.r5)});
}

class XThreadApcTest : public testing::GuestThreadTest {
 protected:
  void SetUp() override { calls.clear(); }

  // A record of the game's own.
  static uint32_t MakeApc(XThread& thread, uint32_t kernel_routine, uint32_t rundown_routine,
                          uint32_t normal_routine, uint8_t mode = X_KAPC::kUserMode) {
    // The context 0x11 here and the arguments 0x22 and 0x33 in Insert differ, so a test can tell
    // which word ended up where.
    uint32_t address = 0;
    auto* const apc = AllocateGuest<X_KAPC>(&address);
    brKeInitializeApc(apc, thread.guest_object(), kernel_routine, rundown_routine, normal_routine,
                      mode, 0x11);
    return address;
  }
  // Gives 1 when the record was queued and 0 when it was refused.
  static uint32_t Insert(XThread& thread, uint32_t apc) {
    return brKeInsertQueueApc(memory().TranslateVirtual<X_KAPC>(apc), 0x22, 0x33, 0,
                              thread.thread_state()->context());
  }
};

TEST_F(XThreadApcTest, RunInTheirOrderBeforeTheThreadsFunction) {
  // Compared after Close, to show that the records of EnqueueApc and the thread's own memory were
  // given back.
  const auto used_pages = UsedPages();
  auto thread = MakeSuspended([](PPCContext&, uint8_t*) { calls.push_back({0}); });
  const uint32_t note = Guest(Note);
  thread->EnqueueApc(note, 1, 2, 3);
  thread->EnqueueApc(0x82010004, 0, 0, 0);  // nothing there
  thread->EnqueueApc(note, 4, 5, 6);
  // The missing routine must cost one error line and not keep the third call from running.
  testing::CapturedLog log(log::sys_category(), LogLevel::kError);
  thread->Resume();
  ASSERT_TRUE(HasEnded(*thread));
  EXPECT_EQ(calls, (Calls{{1, 2, 3}, {4, 5, 6}, {0}}));
  EXPECT_EQ(log.lines(),
            std::vector<std::string>{"error: DeliverAPCs: normal_routine 82010004 not found"});
  Close(thread);
  EXPECT_EQ(UsedPages(), used_pages);
}

TEST_F(XThreadApcTest, EndAnAlertableSleep) {
  static std::atomic<bool> sleeps;
  sleeps = false;
  auto thread = Start([](PPCContext& context, uint8_t*) {
    XThread& self = *XThread::GetCurrentThread();
    sleeps = true;
    // A wait so long that just the APC can end it in practice.
    context.r3 = self.Delay(0, true, INT64_MIN);
    // While delivery is disabled, DeliverAPCs must leave the record queued. That is why {0} is
    // noted before {1, 2, 3}, which comes with the second delivery.
    self.EnterCriticalRegion();
    self.DeliverAPCs();
    calls.push_back({0});
    self.LeaveCriticalRegion();
    self.DeliverAPCs();
    context.r3 = X_STATUS_USER_APC;
  });
  while (!sleeps) thread::MaybeYield();
  thread->EnqueueApc(Guest(Note), 1, 2, 3);
  ASSERT_TRUE(HasEnded(*thread));
  EXPECT_EQ(thread->guest_record()->exit_code, X_STATUS_USER_APC);
  EXPECT_EQ(calls, (Calls{{0}, {1, 2, 3}}));
  // The locks taken on the way must have put the level back.
  EXPECT_EQ(memory().TranslateVirtual<X_KPCR>(thread->pcr_address())->current_irql, 0);
  Close(thread);
}

TEST_F(XThreadApcTest, ChangeInTheirKernelRoutine) {
  // r3 holds the record and r4 the address of the routine's word. With zero stored there, Note is
  // not called for this record.
  constexpr PPCFunc* kDrop = [](PPCContext& context, uint8_t* base) {
    calls.push_back({uint32_t(context.r3)});
    StoreBigEndian<uint32_t>(base + uint32_t(context.r4), 0);
  };
  // r5 to r7 are the addresses of the context and the arguments. Note is then called with 0x44,
  // 0x33, 0x22 instead of 0x11, 0x22, 0x33.
  constexpr PPCFunc* kSwapArguments = [](PPCContext& context, uint8_t* base) {
    const auto first = LoadBigEndian<uint32_t>(base + uint32_t(context.r6));
    const auto second = LoadBigEndian<uint32_t>(base + uint32_t(context.r7));
    StoreBigEndian<uint32_t>(base + uint32_t(context.r5), 0x44);
    StoreBigEndian<uint32_t>(base + uint32_t(context.r6), second);
    StoreBigEndian<uint32_t>(base + uint32_t(context.r7), first);
  };
  auto thread = MakeSuspended();
  const uint32_t dropped = MakeApc(*thread, Guest(kDrop), 0, Guest(Note));
  const uint32_t changed = MakeApc(*thread, Guest(kSwapArguments), 0, Guest(Note));
  EXPECT_EQ(Insert(*thread, dropped), 1u);
  EXPECT_EQ(Insert(*thread, changed), 1u);
  EXPECT_EQ(Insert(*thread, changed), 0u) << "it is queued already";
  thread->Resume();
  ASSERT_TRUE(HasEnded(*thread));
  EXPECT_EQ(calls, (Calls{{dropped}, {0x44, 0x33, 0x22}}));
  // Cleared when the record is taken, so the game could queue it again.
  EXPECT_EQ(memory().TranslateVirtual<X_KAPC>(changed)->inserted, 0);
  Close(thread);
}

// The two without a normal routine are made for user mode, yet are expected in the same list as
// the kernel-mode one, ahead of it and in their own order.
TEST_F(XThreadApcTest, QueueWithoutANormalRoutineAheadOfThoseWithOne) {
  auto thread = MakeSuspended();
  const uint32_t with_routine = MakeApc(*thread, 1, 0, 2, X_KAPC::kKernelMode);
  const uint32_t without_routine = MakeApc(*thread, 1, 0, 0);
  const uint32_t second_without = MakeApc(*thread, 1, 0, 0);
  for (const uint32_t apc : {with_routine, without_routine, second_without}) Insert(*thread, apc);
  std::vector<uint32_t> queued;
  // Walks the guest's list by hand: the head lies 0x74 into the thread's record, and each entry 8
  // bytes into its APC.
  const uint32_t head = thread->guest_object() + 0x74;
  const auto next = [](uint32_t entry) {
    return LoadBigEndian<uint32_t>(memory().TranslateVirtual(entry));
  };
  for (uint32_t entry = next(head); entry != head; entry = next(entry)) queued.push_back(entry - 8);
  EXPECT_EQ(queued, (std::vector<uint32_t>{without_routine, second_without, with_routine}));
  // The thread was never resumed, so this takes the path for threads that have not begun.
  thread->Terminate(0);
  Close(thread);
}

TEST_F(XThreadApcTest, AreRunDownWhenTheThreadExits) {
  static uint32_t apcs[2];
  constexpr PPCFunc* kRundown = [](PPCContext& context, uint8_t*) {
    calls.push_back({uint32_t(context.r3)});
  };
  // Queues from within the thread, after the delivery at its start, so the records are still there
  // at Exit.
  auto thread = MakeSuspended([](PPCContext&, uint8_t*) {
    XThread& self = *XThread::GetCurrentThread();
    self.EnqueueApc(Guest(Note), 1, 2, 3);
    for (const uint32_t apc : apcs) Insert(self, apc);
  });
  // Made after the thread, whose guest object they name, and before it runs and queues them.
  apcs[0] = MakeApc(*thread, 1, Guest(kRundown), Guest(Note), X_KAPC::kKernelMode);
  apcs[1] = MakeApc(*thread, 1, Guest(kRundown), Guest(Note));
  thread->Resume();
  ASSERT_TRUE(HasEnded(*thread));
  // User mode is run down before kernel mode, against the order of queueing, and Note is called
  // for none of the three.
  EXPECT_EQ(calls, (Calls{{apcs[1]}, {apcs[0]}}));
  Close(thread);
}

TEST_F(XThreadApcTest, DeliveredAtTheStartEndNoLaterSleep) {
  // Success means that the short sleep ran its time. A wake-up left over from the APC delivered at
  // the start would have ended it early.
  static X_STATUS status;
  auto thread = MakeSuspended(
      [](PPCContext&, uint8_t*) { status = XThread::GetCurrentThread()->Delay(0, true, -1); });
  thread->EnqueueApc(Guest(Note), 1, 2, 3);
  thread->Resume();
  ASSERT_TRUE(HasEnded(*thread));
  EXPECT_EQ(status, X_STATUS_SUCCESS);
  Close(thread);
}

TEST_F(XThreadApcTest, OfTheGameMayBeGoneWhenTheirThreadIsClosed) {
  auto thread = MakeSuspended();
  const uint32_t reused = MakeApc(*thread, 1, 0, 2);
  // Counted with the thread in place, so closing it must bring the number down.
  const auto used_pages = UsedPages();
  Insert(*thread, reused);
  thread->EnqueueApc(Guest(Note), 1, 2, 3);
  thread->Terminate(0);
  ASSERT_TRUE(HasEnded(*thread));
  // Plays a game that has reused its record. Closing the thread must not follow the queue into it,
  // but free just the records that the runtime noted as its own.
  memory().ZeroGuest(reused, sizeof(X_KAPC));
  Close(thread);
  EXPECT_LT(UsedPages(), used_pages);
}

}  // namespace
}  // namespace orvane::system
