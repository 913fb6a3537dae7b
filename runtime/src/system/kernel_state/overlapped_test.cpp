// Asynchronous calls of the system library, as games see them finish.
#include <orvane/system/xevent.h>
#include <orvane/system/xthread.h>

#include <chrono>
#include <future>
#include <string>
#include <vector>

#include "testing/kernel_test.h"

namespace orvane::system {
namespace {

// Checks how calls that report through an XOVERLAPPED record in guest memory come to their end, at
// once or deferred to a worker thread. Deferred calls are mostly queued before
// StartDispatchWorker, which lets a test look at the pending state or end a thread first. Events
// tell the test when the worker has got far enough. The later tests are about lifetimes: of the
// calling thread, its stack and handle, the kernel and the worker itself.
class OverlappedTest : public testing::KernelTest {
 protected:
  // As a game leaves it behind, with whatever was there before.
  static XOVERLAPPED* MakeRecord(uint32_t* out_address, X_HANDLE event = 0) {
    // The sevens are marks: a field that still reads 7 afterwards was not written by the call.
    XOVERLAPPED* const record = AllocateGuest<XOVERLAPPED>(out_address);
    *record = {.result = 7, .length = 7, .context = 7, .event = event, .extended_error = 7};
    return record;
  }
};

TEST_F(OverlappedTest, FinishingTellsResultLengthAndError) {
  // The line number goes into each failure message, since all cases share the same four checks.
  struct Case {
    int line;
    void (*complete)(KernelState*, uint32_t address);
    uint32_t result, length, extended_error, context;
  };
  constexpr uint32_t kCancelled = 1223, kNoLength = 0xFFFFFFFF;
  // Arguments 1, 2 and 3 end up as result, extended error and length, and as they differ, a mix-up
  // would show. The plain forms use the result as the extended error too. Only the immediate forms
  // reset the context to 0; the others leave the 7.
  const Case cases[] = {
      {__LINE__, [](KernelState* k, uint32_t a) { k->CompleteOverlapped(a, 5); }, 5, 0, 5, 7},
      {__LINE__, [](KernelState* k, uint32_t a) { k->CompleteOverlappedEx(a, 1, 2, 3); }, 1, 3, 2,
       7},
      {__LINE__, [](KernelState* k, uint32_t a) { k->CompleteOverlappedImmediate(a, 0); }, 0, 0, 0,
       0},
      {__LINE__, [](KernelState* k, uint32_t a) { k->CompleteOverlappedImmediate(a, kCancelled); },
       kCancelled, kNoLength, kCancelled, 0},
      {__LINE__, [](KernelState* k, uint32_t a) { k->CompleteOverlappedImmediateEx(a, 1, 2, 3); },
       1, 3, 2, 0},
  };
  for (const Case& c : cases) {
    uint32_t address = 0;
    // Each case gets a new record, so nothing written by an earlier one can make it pass.
    const XOVERLAPPED* const record = MakeRecord(&address);
    c.complete(kernel_state(), address);
    EXPECT_EQ(record->result, c.result) << "line " << c.line;
    EXPECT_EQ(record->length, c.length) << "line " << c.line;
    EXPECT_EQ(record->extended_error, c.extended_error) << "line " << c.line;
    EXPECT_EQ(record->context, c.context) << "line " << c.line;
  }
}

TEST_F(OverlappedTest, FinishingSetsTheEventIfItIsOne) {
  const auto event = make_object<XEvent>(kernel_state());
  event->Initialize(true, false);
  // A valid handle, but of an object that can't be set like an event.
  const auto other = make_object<XObject>(kernel_state(), XObject::Type::kSession);
  uint32_t address = 0, is_set = 0;
  // The event comes last. Each turn first checks that the handles before it left the event unset,
  // and only the check after the loop expects it to be set.
  for (const X_HANDLE handle : {other->handle(), X_HANDLE{0x1234}, event->handle()}) {
    event->Query(nullptr, &is_set);
    EXPECT_EQ(is_set, 0u);
    MakeRecord(&address, handle);
    kernel_state()->CompleteOverlapped(address, 0);
  }
  event->Query(nullptr, &is_set);
  EXPECT_EQ(is_set, 1u);
}

using Steps = std::vector<std::string>;

TEST_F(OverlappedTest, DeferredCallsFinishOneAfterTheOtherAndLate) {
  using Clock = std::chrono::steady_clock;
  constexpr uint32_t kPending = 997;
  // The least time that each deferred call is expected to take, so two in a row need at least 200
  // ms.
  constexpr auto kPause = std::chrono::milliseconds(100);
  Steps steps;  // of the one thread that runs them
  // Makes a callback that notes its name in steps when it is run.
  const auto step = [&steps](const char* name) {
    return [&steps, name] { steps.push_back(name); };
  };
  const auto done = make_object<XEvent>(kernel_state());
  done->Initialize(true, false);

  uint32_t first_address = 0, second_address = 0;
  const XOVERLAPPED* const first = MakeRecord(&first_address);
  // Only the second record has an event. As the calls run in order, waiting for it covers the
  // first call too.
  const XOVERLAPPED* const second = MakeRecord(&second_address, done->handle());
  const auto start = Clock::now();
  kernel_state()->CompleteOverlappedDeferred(step("work 1"), first_address, 5, step("before 1"),
                                             step("after 1"));
  kernel_state()->CompleteOverlappedDeferredEx(
      [&](uint32_t& extended_error, uint32_t& length) {
        // If the second call's work began before the first call was finished, the first result
        // would still be 997 and the step would read "too early".
        steps.push_back(first->result == 5 ? "work 2" : "too early");
        extended_error = 2;
        length = 3;
        // The returned value becomes the result, while the two references supply the extended
        // error and the length.
        return 1;
      },
      second_address, step("before 2"));
  // The worker has not been started, so both records must still be pending, whatever the timing.
  EXPECT_EQ(first->result, kPending);
  EXPECT_EQ(second->result, kPending);
  kernel_state()->StartDispatchWorker();
  EXPECT_EQ(done->Wait(0, 0, 0, nullptr), X_STATUS_SUCCESS);

  EXPECT_GE(Clock::now() - start, 2 * kPause);
  // The event is set after the last of these steps, so the list can be read without a lock.
  EXPECT_EQ(steps, (Steps{"before 1", "work 1", "after 1", "before 2", "work 2"}));
  EXPECT_EQ(first->extended_error, 5u);
  EXPECT_EQ(first->length, 0u);
  EXPECT_EQ(second->result, 1u);
  EXPECT_EQ(second->extended_error, 2u);
  EXPECT_EQ(second->length, 3u);
}

TEST_F(OverlappedTest, TheRoutineRunsOnTheThreadThatCalled) {
  // Static because the routine is used as a plain function and can't capture anything.
  static std::vector<uint64_t> arguments;
  const auto routine = [](PPCContext& ctx, uint8_t*) { arguments = {ctx.r3, ctx.r4, ctx.r5}; };
  constexpr uint32_t kRoutine = testing::SmallGame::kCodeBase;
  // Puts a host function at a guest address, so that the record can name it as its completion
  // routine.
  ASSERT_TRUE(kernel_->dispatcher().SetFunction(kRoutine, routine));
  kernel_state()->StartDispatchWorker();

  uint32_t address = 0;
  XOVERLAPPED* const record = MakeRecord(&address);
  record->completion_routine = kRoutine;
  testing::OnThread(kernel_state(), [&] {
    XThread* const thread = XThread::GetCurrentThread();
    kernel_state()->CompleteOverlappedDeferredEx([] {}, address, 1, 2, 3);
    // The record remembers the calling thread by its handle, in place of the 7 from MakeRecord.
    EXPECT_EQ(record->context, thread->handle());
    constexpr int64_t kForever = -1'000'000'000;
    // The finished call interrupts the alertable delay but doesn't run the routine yet. That takes
    // DeliverAPCs, hence the check for empty arguments in between.
    EXPECT_EQ(thread->Delay(0, /*alertable=*/true, kForever), X_STATUS_USER_APC);
    EXPECT_TRUE(arguments.empty());
    thread->DeliverAPCs();
  });
  // The routine receives the result 1, the length 3 and the record's address. The extended error 2
  // is not passed.
  EXPECT_EQ(arguments, (std::vector<uint64_t>{1, 3, address}));
}

// A thread may end before its call does. The next thread must neither find the results on its stack
// nor run the completion routine.
TEST_F(OverlappedTest, ACallOfAnEndedThreadHarmsNoOther) {
  const auto done = make_object<XEvent>(kernel_state());
  done->Initialize(true, false);
  uint32_t address = 0;
  // With a routine set, finishing the call would have a reason to queue something for a thread.
  MakeRecord(&address)->completion_routine = testing::SmallGame::kCodeBase;
  const auto first_word = [](const XThread& thread) {
    return memory().TranslateVirtual<be_u32>(thread.guest_record()->stack_limit);
  };
  testing::OnThread(kernel_state(), [&] {
    be_u32* const buffer = first_word(*XThread::GetCurrentThread());
    // The work writes to the stack of the thread that made the call. The worker starts only later,
    // when that thread has ended.
    kernel_state()->CompleteOverlappedDeferred([buffer] { *buffer = 5; }, address, 0, {},
                                               [&done] { done->Set(0, false); });
  });
  // Created while the call is still queued, so it would be the one to get the old stack if that
  // were free already. Being suspended, it writes nothing there itself.
  const auto next = make_object<XThread>(kernel_state(), 0x10000, 0, 0, 0,
                                         XThread::CreationParams::kCreateSuspended);
  ASSERT_EQ(next->Create(), X_STATUS_SUCCESS);
  const uint32_t before = *first_word(*next);
  kernel_state()->StartDispatchWorker();
  EXPECT_EQ(done->Wait(0, 0, 0, nullptr), X_STATUS_SUCCESS);
  EXPECT_EQ(*first_word(*next), before);
  // The address of the second list head in the thread's record. An empty list points to itself, so
  // flink equal to this address means that no call was queued.
  const uint32_t calls =
      next->guest_object() + uint32_t{offsetof(X_KTHREAD, apc_lists) + sizeof(X_LIST_ENTRY)};
  EXPECT_EQ(memory().TranslateVirtual<X_LIST_ENTRY>(calls)->flink, calls);
  next->Terminate(0);
  next->ReleaseHandle();
}

// Games close handles once too often. The next object that gets the handle keeps it all the same.
TEST_F(OverlappedTest, ACallLetsGoOfNothingButItsThread) {
  const auto is_closed = make_object<XEvent>(kernel_state());
  const auto done = make_object<XEvent>(kernel_state());
  is_closed->Initialize(true, false);
  done->Initialize(true, false);
  uint32_t address = 0;
  MakeRecord(&address);
  X_HANDLE handle = 0;
  testing::OnThread(kernel_state(), [&] {
    kernel_state()->CompleteOverlappedDeferred([] {}, address, 0,
                                               [&is_closed] { is_closed->Wait(0, 0, 0, nullptr); });
    handle = XThread::GetCurrentThreadHandle();
    // Closes the running thread's handle early, which frees the number while the queued call still
    // refers to the thread.
    table().ReleaseHandle(handle);
  });
  std::vector<object_ref<XEvent>> others;
  // Keeping all the events alive makes each new one take another handle, until the thread's old
  // number comes round again.
  do {
    others.push_back(make_object<XEvent>(kernel_state()));
  } while (others.back()->handle() != handle);
  is_closed->Set(0, false);
  // Calls run in order, so once this one sets done, the first has finished and let go of its
  // thread.
  kernel_state()->CompleteOverlappedDeferred([] {}, address, 0, [&done] { done->Set(0, false); });
  kernel_state()->StartDispatchWorker();
  EXPECT_EQ(done->Wait(0, 0, 0, nullptr), X_STATUS_SUCCESS);
  EXPECT_EQ(others.back()->handle(), handle);
}

TEST(OverlappedEndTest, WhatIsStillQueuedNeverRuns) {
  bool has_run = false;
  {
    // The inner scope destroys the kernel while the second call is still queued. The flag lives
    // outside, to be read after that.
    testing::TestKernel kernel;
    const uint32_t address = kernel.memory().SystemAlloc(sizeof(XOVERLAPPED), 32);
    const auto begun = make_object<XEvent>(&kernel.state());
    begun->Initialize(true, false);
    // The event is set before the first call's work, so the scope is left as soon as the worker is
    // busy with that call.
    kernel.state().CompleteOverlappedDeferred([] {}, address, 0, [&] { begun->Set(0, false); });
    kernel.state().CompleteOverlappedDeferred([&] { has_run = true; }, address, 0);
    kernel.state().StartDispatchWorker();
    begun->Wait(0, 0, 0, nullptr);
  }
  EXPECT_FALSE(has_run);
}

TEST(OverlappedEndTest, AnItemMayEndTheWorker) {
  testing::TestKernel kernel;
  const uint32_t address = kernel.memory().SystemAlloc(sizeof(XOVERLAPPED), 32);
  // Carries a reference out of the worker, which keeps the thread object usable after the thread
  // has ended.
  std::promise<object_ref<XThread>> worker;
  kernel.state().CompleteOverlappedDeferred(
      [&] {
        worker.set_value(retain_object(XThread::GetCurrentThread()));
        // Ends the worker from within an item. The 7 must show up as its exit code.
        XThread::GetCurrentThread()->Exit(7);
      },
      address, 0);
  kernel.state().StartDispatchWorker();
  const object_ref<XThread> thread = worker.get_future().get();
  thread->Wait(0, 0, 0, nullptr);
  EXPECT_EQ(thread->guest_record()->exit_code, 7u);
}

}  // namespace
}  // namespace orvane::system
