// Ending a title whatever its threads are doing. VEYRA_LONG_TESTS=1 does it 200 times.
#include <compat/thread_control.h>
#include <orvane/core/log.h>
#include <orvane/core/log_config.h>
#include <orvane/platform/clock.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xthread.h>

#include <cstdlib>
#include <fstream>
#include <vector>

#include "system/testing/translated_sample.h"
#include "testing/guest_thread_test.h"
#include "testing/long_tests.h"
#include "testing/temp_folder.h"

namespace orvane::system {
namespace {

// Runs guest threads that are busy in different ways, calls TerminateTitle and checks that all
// have ended and left nothing locked. Each thread starts in translated sample code with the
// address of a record that names its activity, and some call back into the host through
// CalledBySample. The objects the host activities need are globals, as those functions take no
// arguments, and SetUp must fill them before a thread starts.
std::filesystem::path file_to_read;
object_ref<XEvent> never;
X_KSPINLOCK* abandoned_lock;

// Uses the host heap, the guest heap and the log in turn, so a thread may be asked to end around
// any of them.
void Allocate() {
  const std::vector<char> host_block(100'000);
  const uint32_t guest_block = kernel_state()->memory()->SystemAlloc(1000, 32);
  log::Trace(log::sys_category(), "{} bytes at {:08X}", host_block.size(), guest_block);
  kernel_state()->memory()->SystemFree(guest_block);
}
void WaitForEver() {
  never->Wait(0, 0, 0, nullptr);
}
void ReadAFile() {
  std::vector<char> bytes(1 << 20);
  std::ifstream file(file_to_read, std::ios::binary);
  file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
}
void StartAnotherThread() {
  auto thread = make_object<XThread>(kernel_state());
  thread->Create();  // it finds no function and ends
  thread->ReleaseHandle();
}
void SuspendItself() {
  XThread::GetCurrentThread()->Suspend();
}
// Spins for a lock that nobody will release.
void TakeAnAbandonedLock() {
  brKeKfAcquireSpinLock(ThreadState::Get()->context(), abandoned_lock);
}

// Guest threads have their activity's index in the guest word after their counter.
struct Activity {
  const char* name;
  PPCFunc* function;
  // Called by CalledBySample, and so needed only where function is CallHostFunction.
  void (*host_function)() = nullptr;
  // False for activities that block in their first round. Waiting for their counter would never
  // end.
  bool makes_progress = true;
};
constexpr Activity kActivities[] = {
    {"spin without calls", translated_sample::SpinWithoutCalls},
    {"call own functions", translated_sample::CallOwnFunctions},
    {"take logarithms", translated_sample::TakeLogarithms},
    {"disable interrupts", translated_sample::DisableInterruptsAgainAndAgain},
    {"allocate", translated_sample::CallHostFunction, Allocate},
    {"read a file", translated_sample::CallHostFunction, ReadAFile},
    {"start threads", translated_sample::CallHostFunction, StartAnotherThread},
    {"wait for ever", translated_sample::CallHostFunction, WaitForEver, false},
    {"suspend itself", translated_sample::CallHostFunction, SuspendItself, false},
    {"take a lock", translated_sample::CallHostFunction, TakeAnAbandonedLock, false},
};
constexpr uint32_t kActivityCount = std::size(kActivities);

// Laid out for guest code: the counter at offset 0 and the index at offset 4, both big-endian.
struct Record {
  be_u32 rounds;
  be_u32 activity;
};

class TerminateTitleTest : public testing::GuestThreadTest {
 protected:
  void SetUp() override {
    testing::WriteText(folder_ / "data", std::string(1 << 20, 'x'));
    file_to_read = folder_ / "data";
    never = make_object<XEvent>(kernel_state());
    never->Initialize(true, false);
    abandoned_lock = AllocateGuest<X_KSPINLOCK>();
    // An owner other than zero marks the lock as held, though no thread holds it.
    abandoned_lock->owner = 1;
    records_ = AllocateGuest<Record[kActivityCount]>(&records_address_);
    for (uint32_t i = 0; i < kActivityCount; ++i) functions_[i] = Guest(kActivities[i].function);
  }
  void TearDown() override {
    never->ReleaseHandle();
    never.reset();
  }

  // One thread for each activity, all of them at work.
  std::vector<object_ref<XThread>> StartThreads() {
    std::vector<object_ref<XThread>> threads;
    for (uint32_t i = 0; i < kActivityCount; ++i) {
      (*records_)[i] = {0, i};
      // Each thread gets its own record, 8 bytes after the one before: activity 3 starts with
      // records_address_ + 24.
      threads.push_back(
          MakeThread({.start_address = functions_[i],
                      .start_context = records_address_ + i * uint32_t{sizeof(Record)}}));
    }
    for (uint32_t i = 0; i < kActivityCount; ++i) {
      const volatile Record& record = (*records_)[i];
      // Waits for one full round of every activity that can finish one. The blocking ones are not
      // waited for and may still be on their way.
      while (kActivities[i].makes_progress && const_cast<const Record&>(record).rounds == 0) {
        thread::Sleep(1000);
      }
    }
    return threads;
  }

  testing::TempFolder folder_;
  Record (*records_)[kActivityCount];
  uint32_t records_address_ = 0;
  uint32_t functions_[kActivityCount];
};

TEST_F(TerminateTitleTest, EndsThreadsWhateverTheyDo) {
  SetCategoryLevel(log::sys_category(), LogLevel::kCritical);
  const int rounds = testing::Rounds(12, 200);
  std::pair<uint32_t, uint32_t> used_pages;
  uint64_t longest = 0;
  for (int round = 0; round < rounds; ++round) {
    // Counted after the first round, because that one may allocate things that stay. Later rounds
    // must bring the number back to the same value.
    if (round == 1) used_pages = UsedPages();
    auto threads = StartThreads();
    // Adds a thread that has not run at all, which must end too.
    threads.push_back(MakeSuspended());
    const uint64_t start = Clock::QueryHostUptimeMillis();
    kernel_state()->TerminateTitle();
    longest = std::max(longest, Clock::QueryHostUptimeMillis() - start);
    // The test's own thread is no guest thread, so none may be left.
    ASSERT_EQ(XThread::CountGuestThreads(), 0u);
    for (auto& thread : threads) {
      EXPECT_EQ(thread->guest_record()->header.signal_state, 1);
      // The test still holds references here, so the ids are gone because the threads were taken
      // from the table, not because they were destroyed.
      EXPECT_FALSE(kernel_state()->GetThreadById(thread->thread_id()));
      Close(thread);
    }
    // One thread switches interrupts off again and again. Ending it halfway must not leave them
    // disabled for the next round.
    ASSERT_EQ(runtime::interrupt_disable_depth, 0);
    // Trying makes the test fail instead of hang if a thread ended with the global mutex held.
    std::unique_lock region(runtime::GetGlobalCriticalMutex(), std::try_to_lock);
    ASSERT_TRUE(region);
  }
  EXPECT_LT(longest, 10'000u) << "it gave up";
  RecordProperty("longest_milliseconds", static_cast<int>(longest));
  EXPECT_EQ(UsedPages(), used_pages);
}

TEST_F(TerminateTitleTest, EndsItsCallerLast) {
  static std::atomic<bool> has_returned;
  // Statics outlive a test, so the flag is reset in case the test is repeated in the same process.
  has_returned = false;
  auto threads = StartThreads();
  auto caller = Start([](PPCContext&, uint8_t*) {
    system::kernel_state()->TerminateTitle();
    // Must not be reached: TerminateTitle ends a guest caller instead of returning to it.
    has_returned = true;
  });
  ASSERT_TRUE(HasEnded(*caller));
  EXPECT_FALSE(has_returned);
  for (auto& thread : threads) {
    // With no time to wait, this passes only if the others had ended by the time the caller did.
    EXPECT_TRUE(HasEnded(*thread, 0));
    Close(thread);
  }
  Close(caller);
}

}  // namespace
}  // namespace orvane::system

// The way from the translated sample back to the host. r3 holds the guest address of the thread's
// Record, cut to 32 bits before it is added to base, and the word at offset 4 picks the host
// function.
void translated_sample::CalledBySample(PPCContext& context, uint8_t* base) {
  const auto activity = orvane::LoadBigEndian<uint32_t>(base + uint32_t(context.r3) + 4);
  orvane::system::kActivities[activity].host_function();
  compat::StopPoint(__builtin_return_address(0));
}
