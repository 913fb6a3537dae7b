/*
 * Calls the threading exports as a game would, by registered name and through a PPC context, and
 * checks their statuses and what they write to guest memory. The fixture gives its tests two
 * fresh, unset events, the first with manual reset and the second with automatic reset. Two tests
 * add threads: in one, four of them race to set the same event; in the other, a procedure call
 * ends a wait. The last test needs no fixture and checks how statuses turn into error codes.
 */
#include <orvane/kernel/xboxkrnl/xboxkrnl_threading.h>
#include <orvane/system/export_registry.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xsemaphore.h>

#include <algorithm>
#include <barrier>
#include <string>
#include <thread>
#include <vector>

#include "testing/guest_thread_test.h"
#include "testing/long_tests.h"

namespace orvane::kernel::xboxkrnl {
namespace {

using system::XEvent;

class ThreadingExportsTest : public testing::GuestThreadTest {
 protected:
  void SetUp() override {
    for (size_t i = 0; i < std::size(events_); ++i) {
      events_[i] = system::make_object<XEvent>(kernel_state());
      // Only the first event stays set after a wait; the second is reset by the wait that it
      // satisfies.
      events_[i]->Initialize(/*manual_reset=*/i == 0, false);
      handles_[i] = events_[i]->handle();
    }
  }
  void TearDown() override {
    for (auto& event : events_) event->ReleaseHandle();
  }

  // As a game calls it.
  static uint32_t Call(const char* name, std::initializer_list<uint64_t> arguments) {
    PPCContext context{};
    // Integer arguments start in r3 and the result comes back there, as in the PowerPC calling
    // convention.
    int number = 3;
    for (const uint64_t argument : arguments) context.r(number++) = argument;
    FindRegisteredExport(std::string("__imp__") + name)(context, memory().virtual_membase());
    return static_cast<uint32_t>(context.r3);
  }

  object_ref<XEvent> events_[2];
  be_u32 handles_[2];
};

TEST_F(ThreadingExportsTest, SetAndClearEvents) {
  uint32_t address = 0;
  const be_u32& previous = *AllocateGuest<be_u32>(&address);
  EXPECT_EQ(Call("NtSetEvent", {handles_[0], address}), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 0u);
  EXPECT_EQ(Call("NtSetEvent", {handles_[0], address}), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 1u);
  EXPECT_EQ(Call("NtClearEvent", {handles_[0]}), X_STATUS_SUCCESS);
  EXPECT_EQ(Call("NtSetEvent", {handles_[0], 0}), X_STATUS_SUCCESS);

  auto semaphore = system::make_object<system::XSemaphore>(kernel_state());
  // None of these is an event: the handle of a semaphore, null, and a value that names no object.
  for (const X_HANDLE handle : {semaphore->handle(), 0u, 0xF8001000u}) {
    EXPECT_EQ(Call("NtSetEvent", {handle, 0}), X_STATUS_INVALID_HANDLE) << handle;
    EXPECT_EQ(Call("NtClearEvent", {handle}), X_STATUS_INVALID_HANDLE) << handle;
  }
  semaphore->ReleaseHandle();
}

TEST_F(ThreadingExportsTest, OfThreadsThatSetAnEventOneFindsItUnset) {
  constexpr int kThreads = 4;
  uint32_t addresses[kThreads];
  const be_u32* previous[kThreads];
  for (int i = 0; i < kThreads; ++i) previous[i] = AllocateGuest<be_u32>(&addresses[i]);
  int wrong_rounds = 0;
  // The barrier runs this while all four threads are held, so it can read their results without a
  // lock. Exactly one of them may be 0. The event is then cleared, so that the next round starts
  // unset.
  std::barrier round_end(kThreads, [&]() noexcept {
    wrong_rounds += std::ranges::count(previous, 0u, [](auto* state) { return state->get(); }) != 1;
    Call("NtClearEvent", {handles_[0]});
  });
  {
    // Leaving the block joins the threads, so wrong_rounds is final when it is checked.
    std::vector<std::jthread> threads;
    for (const uint32_t address : addresses) {
      threads.emplace_back([&, address] {
        for (int round = 0; round < testing::Rounds(2000, 100'000); ++round) {
          Call("NtSetEvent", {handles_[0], address});
          round_end.arrive_and_wait();
        }
      });
    }
  }
  EXPECT_EQ(wrong_rounds, 0);
}

TEST_F(ThreadingExportsTest, WaitForSeveralObjects) {
  // A negative limit is relative, in units of 100 ns, so -1 lets an unmet wait end almost at once.
  uint32_t handles = 0, limit = 0;
  // Room for 65 handles, one more than a single wait takes.
  be_u32* const array = *AllocateGuest<be_u32[65]>(&handles);
  *AllocateGuest<be_i64>(&limit) = -1;
  constexpr uint32_t kAll = 0, kAny = 1;
  constexpr bool kUnset = false, kSet = true;
  const struct {
    int line;
    uint32_t count;
    uint32_t wait_type;
    bool first, second;
    X_STATUS status;
  } kCases[] = {
      {__LINE__, 2, kAny, kUnset, kUnset, X_STATUS_TIMEOUT},
      {__LINE__, 2, kAny, kUnset, kSet, 1},
      {__LINE__, 2, kAny, kSet, kSet, 0},
      {__LINE__, 2, kAll, kSet, kUnset, X_STATUS_TIMEOUT},
      {__LINE__, 2, kAll, kSet, kSet, X_STATUS_SUCCESS},
      {__LINE__, 3, kAny, kSet, kSet, X_STATUS_INVALID_PARAMETER},  // the third is none
      {__LINE__, 0, kAny, kSet, kSet, X_STATUS_INVALID_PARAMETER},
      {__LINE__, 65, kAny, kSet, kSet, X_STATUS_INVALID_PARAMETER},
  };
  array[0] = handles_[0];
  array[1] = handles_[1];
  for (const auto& c : kCases) {
    const bool states[] = {c.first, c.second};
    // Both states are set anew for each case, because a wait can use up the second event. With
    // kAny the status is the index of the object that ended the wait: 1 when only the second is
    // set, 0 when both are.
    for (int i = 0; i < 2; ++i) states[i] ? events_[i]->Set(0, false) : events_[i]->Reset();
    EXPECT_EQ(Call("NtWaitForMultipleObjectsEx", {c.count, handles, c.wait_type, 1, 0, limit}),
              c.status)
        << "line " << c.line;
  }
}

TEST_F(ThreadingExportsTest, DeliverProcedureCallsThatEndAWait) {
  // Static, because the lambdas below capture nothing; both are assigned anew at the start of the
  // test.
  static be_u32* handles;
  static std::atomic<int> stage;
  handles = handles_;
  stage = 0;
  // With no timeout and both events unset, only the procedure call can end this wait. stage is 1
  // just before the wait and 2 once the call has run. Had the wait returned before that, r3 would
  // become 0 and the exit code would not match.
  auto thread = Start([](PPCContext& context, uint8_t*) {
    stage = 1;
    context.r3 = brNtWaitForMultipleObjectsEx(2, handles, 1, 1, /*alertable=*/1, nullptr);
    if (stage != 2) context.r3 = 0;
  });
  while (stage != 1) thread::MaybeYield();
  thread->EnqueueApc(Guest([](PPCContext&, uint8_t*) { stage = 2; }), 0, 0, 0);
  ASSERT_TRUE(HasEnded(*thread));
  EXPECT_EQ(thread->guest_record()->exit_code, X_STATUS_USER_APC);
  Close(thread);
}

TEST_F(ThreadingExportsTest, QueueDeferredProcedureCalls) {
  uint32_t dpc = 0;
  const auto& record = *AllocateGuest<system::X_KDPC>(&dpc);
  EXPECT_EQ(Call("KeRemoveQueueDpc", {dpc}), 0u);
  EXPECT_EQ(Call("KeInsertQueueDpc", {dpc, 7, 8}), 1u);
  EXPECT_EQ(Call("KeInsertQueueDpc", {dpc, 9, 9}), 0u);
  EXPECT_EQ(record.system_arguments[0], 7u);
  EXPECT_EQ(record.system_arguments[1], 8u);
  // The list holds the address of list_entry, 4 bytes into the record. Once taken out, the same
  // record can be queued again.
  EXPECT_EQ(kernel_state()->dpc_list()->TakeFirst(), dpc + 4);
  EXPECT_EQ(Call("KeInsertQueueDpc", {dpc, 7, 8}), 1u);
  EXPECT_EQ(Call("KeRemoveQueueDpc", {dpc}), 1u);
  EXPECT_FALSE(kernel_state()->dpc_list()->HasEntries());
}

// A status with 0x8007 on top yields its low half, 0x490 = 1168, while 0xC000FFFF, which has no
// counterpart, yields 317.
TEST(StatusCodes, BecomeErrorCodes) {
  const struct {
    int line;
    X_STATUS status;
    uint32_t error;
  } kCases[] = {
      {__LINE__, 0, 0},
      {__LINE__, 0xE0000001, 0xE0000001},  // a game's own
      {__LINE__, 0x80070490, 1168},
      {__LINE__, X_STATUS_INVALID_HANDLE, 6},
      {__LINE__, X_STATUS_INVALID_PARAMETER, 87},
      {__LINE__, X_STATUS_PENDING, 997},
      {__LINE__, X_STATUS_TIMEOUT, 1460},
      {__LINE__, 0xC000FFFF, 317},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(brRtlNtStatusToDosError(c.status), c.error) << "line " << c.line;
  }
}

}  // namespace
}  // namespace orvane::kernel::xboxkrnl
