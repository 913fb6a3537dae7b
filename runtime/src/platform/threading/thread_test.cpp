/*
 * Tests threads and fibers through their public interface: starting suspended, resuming, ending,
 * user callbacks, ids, names, priority, affinity and switching. Routines report back through
 * captured variables, which the test reads after it has waited for the thread to end. Where
 * freeing matters, a shared_ptr token is captured by copy, and its use count tells whether a
 * routine or callback is still held somewhere.
 */
#include <gtest/gtest.h>
#include <orvane/platform/event.h>
#include <orvane/platform/fiber.h>
#include <orvane/platform/thread.h>

#include <memory>

namespace orvane::thread {
namespace {

TEST(Thread, RunsItsRoutineWithAnObjectOfItsOwn) {
  Thread* current = nullptr;
  uint32_t id = 0;
  // Created suspended, so the short wait below has to time out, and the routine cannot write to
  // the captured variables before Resume().
  auto thread = Thread::Create({.stack_size = 4 << 20, .create_suspended = true}, [&] {
    current = Thread::GetCurrentThread();
    id = GetCurrentSystemThreadId();
  });
  ASSERT_NE(thread, nullptr);
  EXPECT_EQ(Wait(thread.get(), false, 5), WaitResult::kTimeout);
  // A value that Resume() has to overwrite: it reports the suspend count from before the call, 1
  // here and 0 for a running thread.
  uint32_t previous = 9;
  EXPECT_TRUE(thread->Resume(&previous));
  EXPECT_EQ(previous, 1u);
  EXPECT_EQ(Wait(thread.get(), false), WaitResult::kSuccess);
  EXPECT_NE(current, nullptr);
  // The object a thread sees for itself is not the one its creator holds, though both stand for
  // the same system thread. The pointer is only compared, as that thread has ended.
  EXPECT_NE(current, thread.get());
  EXPECT_EQ(id, thread->GetSystemId());

  EXPECT_TRUE(Thread::GetCurrentThread()->Resume(&previous));  // not suspended
  EXPECT_EQ(previous, 0u);
  EXPECT_EQ(Thread::GetCurrentThread(), Thread::GetCurrentThread());
}

TEST(Thread, EndsFromInsideAndOutsideWithItsObjectsFreed) {
  const auto token = std::make_shared<int>();
  auto inside = Thread::Create({}, [token] { Thread::Exit(3); });
  auto outside = Thread::Create({}, [token] { Sleep(UINT64_MAX); });
  // Its routine never starts, yet the copy of the token inside it must be freed like the others.
  auto before_its_start = Thread::Create({.create_suspended = true}, [token] {});
  EXPECT_TRUE(outside->Suspend());
  EXPECT_TRUE(outside->Terminate(4));
  EXPECT_TRUE(before_its_start->Terminate(5));
  for (auto* thread : {&inside, &outside, &before_its_start}) {
    // The limit keeps a thread that fails to end from hanging the test. Only after this wait is
    // Suspend() sure to meet an ended thread, which it must refuse.
    EXPECT_EQ(Wait(thread->get(), false, 10'000), WaitResult::kSuccess);
    EXPECT_FALSE((*thread)->Suspend());
    thread->reset();
  }
  // Only the local token is left: a routine that outlived its thread would hold another copy and
  // make this 2 or more.
  EXPECT_EQ(token.use_count(), 1);
}

TEST(Thread, UserCallbacksEndAnAlertableSleep) {
  int runs = 0;
  Thread* const thread = Thread::GetCurrentThread();
  EXPECT_FALSE(AlertableSleep(0));
  // Each callback appends a digit, so the result shows order as well as number: 0 * 10 + 1 = 1,
  // then 1 * 10 + 2 = 12. The reverse order would give 21.
  EXPECT_TRUE(thread->QueueUserCallback([&] { runs = runs * 10 + 1; }));
  EXPECT_TRUE(thread->QueueUserCallback([&] { runs = runs * 10 + 2; }));
  // An empty callback is accepted and must do no harm when its turn comes.
  EXPECT_TRUE(thread->QueueUserCallback({}));
  EXPECT_TRUE(AlertableSleep(10'000'000));
  EXPECT_EQ(runs, 12);
}

TEST(Thread, CallbacksThatNeverRanAreFreed) {
  const auto token = std::make_shared<int>();
  auto thread = Thread::Create({}, [] { Sleep(UINT64_MAX); });
  // The thread sleeps without being alertable, so this stays queued until the thread is
  // terminated.
  EXPECT_TRUE(thread->QueueUserCallback([token] {}));
  thread->Terminate(0);
  EXPECT_EQ(Wait(thread.get(), false, 10'000), WaitResult::kSuccess);
  // Queueing to an ended thread fails, and the refused callback must let go of its token too.
  EXPECT_FALSE(thread->QueueUserCallback([token] {}));
  thread = nullptr;
  EXPECT_EQ(token.use_count(), 1);
}

TEST(Thread, IdsNamesAndMasks) {
  // Runs on a thread of its own, so that the name starts out empty and the changed id, priority
  // and affinity do not stay with the test's thread.
  const auto check = [] {
    const uint32_t id = GetCurrentSystemThreadId();
    EXPECT_EQ(GetCurrentThreadId(), id);
    SetCurrentThreadId(5);
    EXPECT_EQ(GetCurrentThreadId(), 5u);
    SetCurrentThreadId(kNoThreadIdOverride);
    EXPECT_EQ(GetCurrentThreadId(), id);

    Thread* const thread = Thread::GetCurrentThread();
    EXPECT_EQ(thread->name(), "");
    thread->SetName("GPU Commands (F8000004)");
    EXPECT_EQ(thread->name(), "GPU Commands (F8000004)");
    EXPECT_TRUE(thread->SetPriority(1));
    EXPECT_EQ(thread->GetPriority(), 1);

    const uint64_t mask = thread->GetAffinityMask();
    EXPECT_NE(mask, 0u);
    // Returns the mask that was in force before; 0 stands for failure, as with the empty mask
    // below.
    EXPECT_EQ(thread->SetAffinityMask(1), mask);
    EXPECT_EQ(thread->GetAffinityMask(), 1u);
    EXPECT_EQ(thread->SetAffinityMask(0), 0u);
  };
  const auto thread = Thread::Create({}, check);
  EXPECT_EQ(Wait(thread.get(), false), WaitResult::kSuccess);
  EXPECT_GT(LogicalProcessorCount(), 0u);
}

TEST(Fiber, CurrentFiberFollowsSwitches) {
  struct Shared {
    // Turns the test's thread into a fiber as soon as the struct is made, which has to come before
    // any switch.
    std::unique_ptr<Fiber> thread = Fiber::CreateFromThread();
    Fiber* inside = nullptr;
  } shared;
  EXPECT_EQ(Fiber::GetCurrentFiber(), shared.thread.get());
  const auto run = [](void* data) {
    auto& shared = *static_cast<Shared*>(data);
    shared.inside = Fiber::GetCurrentFiber();
    // Goes back to the test, which never resumes this fiber, so the routine does not reach its
    // end.
    shared.thread->SwitchTo();
  };
  const auto fiber = Fiber::Create(0, run, &shared);
  fiber->SwitchTo();
  EXPECT_EQ(shared.inside, fiber.get());
  EXPECT_EQ(Fiber::GetCurrentFiber(), shared.thread.get());
  shared.thread = nullptr;
  EXPECT_EQ(Fiber::GetCurrentFiber(), nullptr);
}

}  // namespace
}  // namespace orvane::thread
