// Slots for values that every guest thread has for itself.
#include <orvane/core/log.h>
#include <orvane/system/xthread.h>

#include <string>
#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_thread_test.h"

namespace orvane::system {
namespace {

// Checks from guest threads which slots are given out, which are refused, and what becomes of the
// values in a freed one. SetUp gives the title's process a small layout, so a test can use up all
// slots quickly. Allocate and Free take the context of the thread they run on and belong inside
// OnThread.
class TlsSlotsTest : public testing::GuestThreadTest {
 protected:
  static constexpr uint32_t kSlots = 12;  // 10 asked for

  void SetUp() override {
    X_KPROCESS& process = kernel_state()->guest_globals()->title_process;
    KernelState::SetProcessTlsLayout(&process, 10, 0);
  }

  static uint32_t Allocate() { return kernel_state()->AllocateTLS(ThreadState::Get()->context()); }
  static void Free(uint32_t slot) { kernel_state()->FreeTLS(ThreadState::Get()->context(), slot); }
};

TEST_F(TlsSlotsTest, TheLowestFreeSlotComesFirst) {
  testing::OnThread(kernel_state(), [] {
    for (uint32_t slot = 0; slot < kSlots; ++slot) EXPECT_EQ(Allocate(), slot);
    EXPECT_EQ(Allocate(), KernelState::kNoTlsSlot);
    // Freed in falling order, so getting 5 before 7 shows that the number decides, not the order
    // of freeing.
    Free(7);
    Free(5);
    EXPECT_EQ(Allocate(), 5u);
    EXPECT_EQ(Allocate(), 7u);
    EXPECT_EQ(Allocate(), KernelState::kNoTlsSlot);

    // What the process never had stays out of reach.
    testing::CapturedLog log(log::sys_category());
    // Slot 12 is the first one past the process's area; the other two lie far beyond it.
    for (const uint32_t slot : {kSlots, 200u, 256u}) Free(slot);
    Free(3);
    Free(3);
    EXPECT_EQ(log.lines(), (std::vector<std::string>{"warning: FreeTLS: invalid TLS slot 12",
                                                     "warning: FreeTLS: invalid TLS slot 200",
                                                     "warning: FreeTLS: invalid TLS slot 256",
                                                     "warning: FreeTLS: slot 3 already free"}));
    // The second Free(3) must not make the slot available twice: it is given out once, then
    // nothing is left.
    EXPECT_EQ(Allocate(), 3u);
    EXPECT_EQ(Allocate(), KernelState::kNoTlsSlot);
  });
  // The lock was released on every path, including those that refuse a slot.
  EXPECT_EQ(kernel_state()->guest_globals()->tls_lock.owner, 0u);
}

TEST_F(TlsSlotsTest, AFreedSlotIsClearedInEveryThreadOfTheProcess) {
  constexpr uint32_t kSlot = 0, kValue = 5;
  const auto other = MakeSuspended();
  // Belongs to the system process. Both threads stay suspended, so their values change only
  // through the calls below.
  const auto elsewhere = MakeThread({.start_address = Guest([](PPCContext&, uint8_t*) {}),
                                     .creation_flags = CreationParams::kCreateSuspended,
                                     .guest_process = kernel_state()->system_process_address()});
  testing::OnThread(kernel_state(), [&] {
    EXPECT_EQ(Allocate(), kSlot);
    EXPECT_TRUE(other->SetTlsValue(kSlot, kValue));
    EXPECT_TRUE(elsewhere->SetTlsValue(kSlot, kValue));
    Free(kSlot);
  });
  // Neither 0 nor 5, so a read that writes nothing can't pass for a right answer.
  uint32_t value = 7;
  EXPECT_TRUE(other->GetTlsValue(kSlot, &value));
  EXPECT_EQ(value, 0u);
  EXPECT_TRUE(elsewhere->GetTlsValue(kSlot, &value));
  EXPECT_EQ(value, kValue);
  // Ends the two suspended threads, which would not end by themselves.
  kernel_state()->TerminateTitle();
}

TEST_F(TlsSlotsTest, CallersWithoutGuestThreadGetNothing) {
  PPCContext context{};
  // With a context given, the call gets as far as looking for the current thread and stops there.
  // The null context is turned down before that.
  EXPECT_EQ(kernel_state()->AllocateTLS(&context), KernelState::kNoTlsSlot);
  EXPECT_EQ(kernel_state()->AllocateTLS(nullptr), KernelState::kNoTlsSlot);
  kernel_state()->FreeTLS(&context, 0);
  kernel_state()->FreeTLS(nullptr, 0);
}

}  // namespace
}  // namespace orvane::system
