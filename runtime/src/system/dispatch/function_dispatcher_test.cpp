/*
 * Exercises the table through which translated code finds the host function for a guest address,
 * and the calls from host code into guest functions. Each test starts from a fixture whose module
 * at kCodeBase is already registered as the entrypoint, so the dispatcher holds one table before
 * the first line of the test runs. Results are checked from two sides: LookupFunction asks the
 * dispatcher, while TargetOf reads the table in guest memory as an indirect call would. The
 * calling tests then run small host lambdas as guest functions and inspect registers, stack and
 * interrupt state, the last of them with eight threads competing against interrupts.
 */
#include <gmock/gmock.h>
#include <orvane/core/log.h>
#include <orvane/ppc/global_region.h>
#include <orvane/ppc/instructions.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>
#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_code_test.h"

namespace orvane::runtime {
namespace {

using testing::CapturedLog;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::GuestThread;
using ::testing::HasSubstr;

void AddOne(PPCContext& ctx, uint8_t*) {
  ctx.r3 += 1;
}
void AddTwo(PPCContext& ctx, uint8_t*) {
  ctx.r3 += 2;
}

class FunctionDispatcherTest : public testing::GuestCodeTest {
 protected:
  // As an indirect call in translated code finds it.
  PPCFunc* TargetOf(uint32_t address) {
    // The table covers the module's code plus 0x10000 bytes of thunk addresses behind it, and
    // starts right behind the image. These values must match the layout that the fixture's
    // InitializeFunctionTable call produces, or TargetOf would read unrelated memory.
    constexpr ppc::FunctionTable kTable = {kCodeBase, kCodeSize + 0x10000, kImageBase + kImageSize};
    PPCContext& ctx = thread_.context();
    ctx.ctr = address;
    // Cleared first, since HitsTable takes a value that is still zero as proof that the table
    // alone answered. A leftover from an earlier lookup would turn a hit into a miss.
    ctx.indirect_target = 0;
    return ppc::CtrTarget(ctx, base(), kTable);
  }
  bool HitsTable(uint32_t address) {
    TargetOf(address);
    return thread_.context().indirect_target == 0;
  }
};

TEST_F(FunctionDispatcherTest, GivesTranslatedCodeItsTargets) {
  EXPECT_TRUE(dispatcher_.SetFunction(kCodeBase + 8, AddOne));
  EXPECT_EQ(dispatcher_.LookupFunction(kCodeBase + 8), AddOne);
  EXPECT_EQ(TargetOf(kCodeBase + 8), AddOne);
  EXPECT_TRUE(HitsTable(kCodeBase + 8));
  EXPECT_TRUE(dispatcher_.SetFunction(kCodeBase + 8, AddTwo));
  EXPECT_EQ(TargetOf(kCodeBase + 8), AddTwo);
  // Offset 10 is 8 with bit 1 set; with the low two bits dropped it lands in the slot of offset 8.
  EXPECT_EQ(TargetOf(kCodeBase + 10), AddTwo) << "the low two bits do not count";

  // A free slot and an address past the table both yield the trap function rather than null, so
  // the caller can jump to the result without checking it.
  EXPECT_EQ(TargetOf(kCodeBase + 12), InvalidFunctionTrap);
  EXPECT_FALSE(HitsTable(kCodeBase + 12));
  // The first address behind the thunks, and so the first one outside the table.
  EXPECT_EQ(TargetOf(kCodeEnd + 0x10000), InvalidFunctionTrap);
}

TEST_F(FunctionDispatcherTest, RefusesFunctionsOutsideItsModules) {
  // The accepted range runs from kCodeBase up to, but not including, kCodeEnd + 0x10000. With four
  // bytes per instruction, the last usable address is therefore kCodeEnd + 0xFFFC. A refused
  // address must leave no trace in either lookup.
  const struct {
    int line;
    uint32_t address;
    bool is_accepted;
  } kCases[] = {
      {__LINE__, kCodeBase - 4, false},      {__LINE__, kCodeBase, true},
      {__LINE__, kCodeEnd - 4, true},        {__LINE__, kCodeEnd + 0xFFFC, true},
      {__LINE__, kCodeEnd + 0x10000, false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(dispatcher_.SetFunction(c.address, AddOne), c.is_accepted) << "line " << c.line;
    EXPECT_EQ(dispatcher_.LookupFunction(c.address), c.is_accepted ? AddOne : nullptr)
        << "line " << c.line;
    EXPECT_EQ(dispatcher_.FindModuleCodeBase(c.address), c.is_accepted ? kCodeBase : 0)
        << "line " << c.line;
  }
}

TEST_F(FunctionDispatcherTest, KeepsModulesApart) {
  // The table spends eight bytes on every four bytes of code, twice the covered range: (kCodeSize
  // + 0x10000) * 2 is kCodeSize * 2 + 0x20000, counted from the end of the image.
  constexpr uint32_t kTableEnd = kImageBase + kImageSize + kCodeSize * 2 + 0x20000;
  constexpr uint32_t kThunkEnd = kCodeEnd + 0x10000;
  // The first case fails because the fixture's module is the entrypoint already. The next two
  // overlap that module by a single byte, one at the end of its thunks and one at the end of its
  // table. The last begins exactly where the thunks end, with its image at the next multiple of
  // 0x10000 behind the table, and must fit.
  const struct {
    int line;
    uint32_t code_base;
    uint32_t image_base;
    bool is_entrypoint;
    const char* message;  // none: accepted
  } kCases[] = {
      {__LINE__, 0x88010000, 0x88000000, true, "entrypoint already registered at 82010000"},
      {__LINE__, kThunkEnd - 1, 0x88000000, false, "Module code range ["},
      {__LINE__, 0x88010000, kTableEnd - 1, false, "Module image range ["},
      {__LINE__, kThunkEnd, (kTableEnd + 0xFFFF) & ~0xFFFFu, false, nullptr},
  };
  for (const auto& c : kCases) {
    CapturedLog log(log::core_category());
    EXPECT_EQ(dispatcher_.InitializeFunctionTable(c.code_base, 0x1000, c.image_base, 0x10000,
                                                  c.is_entrypoint),
              !c.message)
        << "line " << c.line;
    if (c.message) {
      EXPECT_THAT(log.lines(), ElementsAre(HasSubstr(c.message))) << "line " << c.line;
    } else {
      // Just the accepted case leaves a table behind; it is taken down again so that the fixture's
      // module is the one that remains.
      EXPECT_TRUE(memory_->DestroyFunctionTable(c.code_base)) << "line " << c.line;
    }
  }
}

TEST_F(FunctionDispatcherTest, HandsOutThunks) {
  // Address 0 stands for the entrypoint module. Any other address picks the module that contains
  // it, and thunks are handed out upwards in steps of four from the end of the code.
  EXPECT_EQ(dispatcher_.AllocateThunk(AddOne, 0), kCodeEnd);
  EXPECT_EQ(dispatcher_.AllocateThunk(AddTwo, kCodeBase + 0x20), kCodeEnd + 4);
  EXPECT_EQ(TargetOf(kCodeEnd), AddOne);
  EXPECT_EQ(TargetOf(kCodeEnd + 4), AddTwo);
  // No module contains this address, so there is no thunk space to take from, and 0 reports the
  // failure.
  EXPECT_EQ(dispatcher_.AllocateThunk(AddOne, 0x90000000), 0u);

  // The space holds 0x10000 / 4 = 16384 thunks and two are gone, so the loop takes the remaining
  // 16382. It passes kCodeEnd, itself a thunk address, to show that those count as part of the
  // module too.
  for (uint32_t thunk = kCodeEnd + 8; thunk < kCodeEnd + 0x10000; thunk += 4) {
    ASSERT_EQ(dispatcher_.AllocateThunk(AddOne, kCodeEnd), thunk);
  }
  CapturedLog log(log::core_category());
  EXPECT_EQ(dispatcher_.AllocateThunk(AddOne, 0), 0u);
  EXPECT_THAT(log.lines(),
              ElementsAre("error: Thunk address space exhausted for module at 82010000"));
}

TEST_F(FunctionDispatcherTest, HandsOutThunksBehindCodeOfAnyLength) {
  constexpr uint32_t kCode = 0x88010000;
  // None of these sizes is a multiple of four. All three round up to 0x1004, so the first thunk is
  // aligned and does not share a slot with the last bytes of code.
  for (const uint32_t size : {0x1001, 0x1002, 0x1003}) {
    ASSERT_TRUE(dispatcher_.InitializeFunctionTable(kCode, size, 0x88000000, 0x20000, false));
    // Registers nothing, but ties the name to the table, so that UnregisterModule can remove it
    // and the next round can initialize the same range again.
    dispatcher_.RegisterModule("a.dll", kCode, [](IModuleRegistrar*) {});
    EXPECT_EQ(dispatcher_.AllocateThunk(AddOne, kCode), kCode + 0x1004);
    EXPECT_EQ(dispatcher_.LookupFunction(kCode + 0x1004), AddOne);
    dispatcher_.UnregisterModule("a.dll");
    EXPECT_EQ(dispatcher_.LookupFunction(kCode + 0x1004), nullptr);
  }
}

TEST_F(FunctionDispatcherTest, HasNoThunksWithoutAGame) {
  // This dispatcher has had no table initialized, so address 0 finds no entrypoint module.
  FunctionDispatcher empty(memory_.get(), &resolver_);
  EXPECT_EQ(empty.AllocateThunk(AddOne, 0), 0u);
}

TEST_F(FunctionDispatcherTest, RegistersAndForgetsModules) {
  EXPECT_EQ(dispatcher_.UnregisterModule("a.dll"), std::nullopt);
  const auto register_one = [](IModuleRegistrar* registrar) {
    registrar->SetFunction(kCodeBase, AddOne);
    registrar->SetFunction(kCodeBase + 4, AddTwo);
  };
  dispatcher_.RegisterModule("a.dll", kCodeBase, register_one);
  // Thunks belong to the module as its own functions do: the second registration below has to drop
  // this one as well.
  const uint32_t first_thunk = dispatcher_.AllocateThunk(AddOne, kCodeBase);

  // Once more under the same name: the old functions go, the table stays.
  CapturedLog log(log::core_category());
  dispatcher_.RegisterModule("a.dll", kCodeBase, [](IModuleRegistrar* registrar) {
    registrar->SetFunction(kCodeBase + 4, AddOne);
  });
  EXPECT_THAT(log.lines(), Contains("info: Module 'a.dll' registered 1 functions"));
  EXPECT_EQ(dispatcher_.LookupFunction(kCodeBase), nullptr);
  // The slot in guest memory must be emptied too, not just the dispatcher's own record, or
  // translated code would still reach AddOne.
  EXPECT_FALSE(HitsTable(kCodeBase));
  EXPECT_EQ(TargetOf(kCodeBase + 4), AddOne);
  EXPECT_EQ(dispatcher_.LookupFunction(first_thunk), nullptr);

  dispatcher_.AllocateThunk(AddOne, kCodeBase);
  dispatcher_.AllocateThunk(AddOne, kCodeBase);
  // The result is the range of thunk addresses handed out since the table was made. Registering
  // again does not rewind it: one thunk before and two after make 3 * 4 = 12 bytes, so an address
  // once given out is not reused for another function.
  EXPECT_EQ(dispatcher_.UnregisterModule("a.dll"), std::pair(kCodeEnd, kCodeEnd + 12));
  EXPECT_EQ(dispatcher_.LookupFunction(kCodeBase + 4), nullptr);
  EXPECT_EQ(dispatcher_.FindModuleCodeBase(kCodeBase), 0u);
  EXPECT_FALSE(memory_->HasFunctionTables());
  // With the module gone, its range and the role of entrypoint are both free again.
  EXPECT_TRUE(dispatcher_.InitializeFunctionTable(kCodeBase, kCodeSize, kImageBase, kImageSize,
                                                  /*is_entrypoint=*/true));
}

TEST_F(FunctionDispatcherTest, SurvivesARegistrationThatThrows) {
  EXPECT_THROW(dispatcher_.RegisterModule(
                   "a.dll", kCodeBase, [](IModuleRegistrar*) { throw std::runtime_error("no"); }),
               std::runtime_error);
  // The temporary thread is joined at the end of the statement. Had the exception left the lock
  // held, this registration would wait forever and the test would hang.
  std::jthread([&] {  // on another thread, since the lock is recursive
    dispatcher_.RegisterModule("a.dll", kCodeBase, [](IModuleRegistrar*) {});
  });
}

TEST_F(FunctionDispatcherTest, CallsGuestFunctions) {
  // Static, because the lambda has to convert to a plain function pointer and so cannot capture
  // anything.
  static ThreadState* state_inside;
  dispatcher_.SetFunction(kCodeBase, [](PPCContext& ctx, uint8_t*) {
    state_inside = ThreadState::Get();
    ctx.r4 = ctx.r1;
    ctx.r5 = ctx.lr;
  });
  PPCContext& ctx = thread_.context();
  const uint64_t stack = ctx.r1;
  ctx.lr = 0x82345678;
  EXPECT_TRUE(dispatcher_.Execute(thread_.state(), kCodeBase));
  EXPECT_EQ(state_inside, thread_.state());
  // The thread state is bound for the length of the call; this thread had none before and must
  // have none afterwards.
  EXPECT_EQ(ThreadState::Get(), nullptr);
  // The callee runs in a fresh frame of 176 bytes, with a marker in place of a return address.
  // Both r1 and lr must be back at their old values once Execute returns.
  EXPECT_EQ(ctx.r4, stack - 176);
  EXPECT_EQ(ctx.r5, 0xBCBCBCBCu);
  EXPECT_EQ(ctx.r1, stack);
  EXPECT_EQ(ctx.lr, 0x82345678u);
  EXPECT_FALSE(dispatcher_.Execute(thread_.state(), kCodeBase + 4));
}

TEST_F(FunctionDispatcherTest, PassesArguments) {
  dispatcher_.SetFunction(kCodeBase, [](PPCContext& ctx, uint8_t* base) {
    uint64_t sum = 0;
    // Builds one hexadecimal digit per argument, so a swapped or missing one shows up in its
    // place. The first eight arrive in r3 to r10, the ninth and tenth in the caller's stack frame
    // at 0x54 and 0x5C.
    for (int i = 3; i <= 10; ++i) sum = sum * 16 + ctx.r(i);
    sum = sum * 16 + ppc::Load<uint32_t>(base, uint32_t(ctx.r1 + 0x54));
    ctx.r3 = sum * 16 + ppc::Load<uint32_t>(base, uint32_t(ctx.r1 + 0x5C));
  });
  // The ninth argument has bits above the low 32. The callee's 32-bit load must see 9 alone, or
  // the sum would not be 0x123456789A.
  const uint64_t kArguments[] = {1, 2, 3, 4, 5, 6, 7, 8, 0xF'00000009, 10};
  EXPECT_EQ(dispatcher_.ExecuteWithArgs(thread_.state(), kCodeBase, kArguments), 0x123456789Au);
  const auto stack = static_cast<uint32_t>(thread_.context().r1);
  // r1 is restored by now, so the slots lie below it: 0x54 - 176 = -92 and 0x5C - 176 = -84.
  EXPECT_EQ(ppc::Load<uint32_t>(base(), stack - 92), 9u);
  EXPECT_EQ(ppc::Load<uint32_t>(base(), stack - 84), 10u);
  // There is no function at this address; the returned marker is how ExecuteWithArgs reports that.
  EXPECT_EQ(dispatcher_.ExecuteWithArgs(thread_.state(), kCodeBase + 4, kArguments), 0xDEADBABEu);
}

TEST_F(FunctionDispatcherTest, DeliversInterrupts) {
  dispatcher_.SetFunction(kCodeBase, [](PPCContext& ctx, uint8_t* base) {
    EXPECT_TRUE(GetGlobalCriticalMutex().IsHeldByCaller());
    // Adds the first argument, the fifth and the word that r13 points to. The sum is 1 + 5 = 6
    // only if that word, 0x80 outside, reads as zero during the call.
    ctx.r3 += ctx.r7 + ppc::Load<uint32_t>(base, uint32_t(ctx.r13));
  });
  const auto control_region = static_cast<uint32_t>(thread_.context().r13);
  const uint64_t kArguments[] = {1, 2, 3, 4, 5};
  // Offset 4 has no function. The word at r13 and the global lock must be restored on that path as
  // well.
  for (const uint32_t offset : {0, 4}) {
    ppc::Store<uint32_t>(base(), control_region, 0x80);
    EXPECT_EQ(dispatcher_.ExecuteInCriticalRegion(thread_.state(), kCodeBase + offset, kArguments),
              offset == 0 ? 6 : 0xDEADBABE);
    EXPECT_EQ(ppc::Load<uint32_t>(base(), control_region), 0x80u);
    EXPECT_FALSE(GetGlobalCriticalMutex().IsHeldByCaller());
  }
}

// Guest code counts the way its libraries do; interrupt handlers count without reservations, since
// nobody else runs meanwhile.

void CountWithReservation(PPCContext& ctx, uint8_t* base) {
  using namespace ppc;  // NOLINT: as translated units do
  ctx.r8 = mfmsr();
  // Keeps the interrupt's plain load and store from interleaving with the loop. A stwcx landing
  // between those two would be overwritten, and one count would be lost.
  DisableInterrupts(ctx);
  do {
    ctx.r9 = lwarx(ctx, base, uint32_t(ctx.r3)) + 1;
    // Sets cr0.eq when the store went through. If another thread wrote in between, the loop loads
    // the new value and tries again.
    stwcx(ctx, base, ctx.r9, uint32_t(ctx.r3));
  } while (!ctx.cr0.eq);
  RestoreInterrupts(ctx, ctx.r8);
}
void CountInInterrupt(PPCContext& ctx, uint8_t* base) {
  ppc::Store<uint32_t>(base, uint32_t(ctx.r3), ppc::Load<uint32_t>(base, uint32_t(ctx.r3)) + 1);
}

TEST_F(FunctionDispatcherTest, CountsExactlyWhileInterruptsArrive) {
  constexpr uint32_t kThreads = 8, kCalls = 20'000;
  dispatcher_.SetFunction(kCodeBase, CountWithReservation);
  dispatcher_.SetFunction(kCodeBase + 4, CountInInterrupt);
  // The final sum counts from zero, so the test relies on SystemAlloc returning cleared memory.
  const uint32_t counter = memory_->SystemAlloc(4, 4);
  const uint64_t arguments[] = {counter};

  std::atomic<uint32_t> running = kThreads;
  std::vector<std::jthread> threads;
  for (uint32_t i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      // Each host thread needs guest registers and a guest stack of its own; the dispatcher is
      // shared.
      GuestThread thread(memory_.get());
      for (uint32_t call = 0; call < kCalls; ++call) {
        dispatcher_.ExecuteWithArgs(thread.state(), kCodeBase, arguments);
      }
      --running;
    });
  }
  uint32_t interrupts = 0;
  auto next = std::chrono::steady_clock::now();
  while (running > 0) {
    dispatcher_.ExecuteInCriticalRegion(thread_.state(), kCodeBase + 4, arguments);
    ++interrupts;
    // Waiting for a fixed series of times, not for a span after each call, keeps the rate near one
    // interrupt per millisecond even when a call has to wait for the lock.
    std::this_thread::sleep_until(next += std::chrono::milliseconds(1));
  }
  threads.clear();
  // 8 * 20000 = 160000 counts from the threads, plus one for each interrupt.
  EXPECT_EQ(ppc::Load<uint32_t>(base(), counter), kThreads * kCalls + interrupts);
  // This is the bit that enables external interrupts: delivering them must not leave them disabled
  // on this thread.
  EXPECT_EQ(ppc::mfmsr(), 0x8000u);
  memory_->SystemFree(counter);
}

using FunctionDispatcherDeathTest = FunctionDispatcherTest;

TEST_F(FunctionDispatcherDeathTest, EndsTheProcessAtAnUnknownTarget) {
  // Nothing is registered at kCodeBase, so the target is InvalidFunctionTrap, and calling it has
  // to end the process.
  EXPECT_DEATH(TargetOf(kCodeBase)(thread_.context(), base()), "");
}

TEST_F(FunctionDispatcherDeathTest, EndsTheProcessWhenRegistrationsNest) {
  // Lets the inner lambda reach the dispatcher without a capture. The nested call runs in the
  // child process of the death test, so the fixture's dispatcher here stays untouched.
  static FunctionDispatcher* dispatcher;
  dispatcher = &dispatcher_;
  EXPECT_DEATH(dispatcher_.RegisterModule("a.dll", kCodeBase,
                                          [](IModuleRegistrar*) {
                                            dispatcher->RegisterModule("b.dll", kCodeBase,
                                                                       [](IModuleRegistrar*) {});
                                          }),
               "");
}

}  // namespace
}  // namespace orvane::runtime
