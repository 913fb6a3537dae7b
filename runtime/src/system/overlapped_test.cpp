// Asynchronous calls of the system library, as games see them finish.
#include <orvane/system/xevent.h>

#include "testing/kernel_test.h"

namespace orvane::system {
namespace {

class OverlappedTest : public testing::KernelTest {
 protected:
  // As a game leaves it behind, with whatever was there before.
  static XOVERLAPPED* MakeRecord(uint32_t* out_address, X_HANDLE event = 0) {
    // The sevens show which fields a completion writes: one that still reads 7 afterwards was left
    // alone.
    XOVERLAPPED* const record = AllocateGuest<XOVERLAPPED>(out_address);
    *record = {.result = 7, .length = 7, .context = 7, .event = event, .extended_error = 7};
    return record;
  }
};

TEST_F(OverlappedTest, FinishingTellsResultLengthAndError) {
  struct Case {
    int line;
    void (*complete)(KernelState*, uint32_t address);
    uint32_t result, length, extended_error, context;
  };
  constexpr uint32_t kCancelled = 1223, kNoLength = 0xFFFFFFFF;
  // The calls differ in what they do to the context: the two plain ones leave the 7, the Immediate
  // ones clear it. Where the arguments are 1, 2, 3, they are result, extended error and length in
  // that order, so the expected length is 3 and the extended error 2. Cancelling through
  // CompleteOverlappedImmediate gives the length 0xFFFFFFFF in place of 0.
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
    const XOVERLAPPED* const record = MakeRecord(&address);
    c.complete(kernel_state(), address);
    // The table's own line is printed on failure, as this line is the same for each case.
    EXPECT_EQ(record->result, c.result) << "line " << c.line;
    EXPECT_EQ(record->length, c.length) << "line " << c.line;
    EXPECT_EQ(record->extended_error, c.extended_error) << "line " << c.line;
    EXPECT_EQ(record->context, c.context) << "line " << c.line;
  }
}

TEST_F(OverlappedTest, FinishingSetsTheEventIfItIsOne) {
  const auto event = make_object<XEvent>(kernel_state());
  event->Initialize(true, false);
  // A handle that is valid but belongs to an object of another type, which completion has to pass
  // over just like 0x1234.
  const auto other = make_object<XObject>(kernel_state(), XObject::Type::kSession);
  uint32_t address = 0, is_set = 0;
  // The real event comes last, so the check at the start of each round shows that the handles
  // before it did not set it. Only the query after the loop may see 1.
  for (const X_HANDLE handle : {other->handle(), X_HANDLE{0x1234}, event->handle()}) {
    event->Query(nullptr, &is_set);
    EXPECT_EQ(is_set, 0u);
    MakeRecord(&address, handle);
    kernel_state()->CompleteOverlapped(address, 0);
  }
  event->Query(nullptr, &is_set);
  EXPECT_EQ(is_set, 1u);
}

}  // namespace
}  // namespace orvane::system
