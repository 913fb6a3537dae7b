/*
 * Tests the exports for messages and overlapped requests by calling them as a game would. An app
 * that answers with the message itself is registered under one id, and a second id is left unknown
 * for the failures. A request puts its outcome into a guest block, which the tests read back
 * through the result export, the cancel export or the words themselves. The last test instead
 * counts the lines that the trace writes to the log.
 */
#include <orvane/core/cvar.h>
#include <orvane/system/xam/app_manager.h>

#include <atomic>

#include "kernel/xam/testing/xam_test.h"

namespace orvane::testing {
namespace {

// The fixture registers only kEcho, so a call to kNobody takes the path for an unknown app.
constexpr uint32_t kEcho = 0x42, kNobody = 0x43;

// Its result is the message.
struct EchoApp final : system::xam::App {
  using App::App;
  X_RESULT DispatchMessageSync(uint32_t message, uint32_t, uint32_t) override { return message; }
};

struct XamMessages : XamTest {
  XamMessages() {
    title_.state().app_manager()->RegisterApp(std::make_unique<EchoApp>(&title_.state(), kEcho));
  }
};

TEST_F(XamMessages, RequestsGiveResultsAndLastErrors) {
  constexpr uint32_t kUnchanged = 55;
  const struct {
    int line;
    uint32_t app, message;
    uint32_t result, last_error, length;
  } kCases[] = {
      {__LINE__, kEcho, 0, 0, 0, 0},
      {__LINE__, kEcho, 5, 5, kUnchanged, 0xFFFFFFFF},
      {__LINE__, kNobody, 0, 0x80070057, 1168, 0xFFFFFFFF},
  };
  OnThread(&title_.state(), [&] {
    for (const auto& c : kCases) {
      SCOPED_TRACE(c.line);
      // A known value shows what the call does to the last error: result 0 clears it, result 5
      // leaves it at 55, and the unknown app sets 1168.
      system::XThread::SetLastError(kUnchanged);
      EXPECT_EQ(Call(__imp__XMsgStartIORequest, c.app, c.message), c.result);
      EXPECT_EQ(system::XThread::GetLastError(), c.last_error);
      const Overlapped block;
      // 997 is ERROR_IO_PENDING. It comes back even for the unknown app, whose failure is found
      // only in the block.
      EXPECT_EQ(Call(__imp__XMsgStartIORequestEx, c.app, c.message, block), 997u);
      EXPECT_EQ(system::XThread::GetLastError(), 0u);
      EXPECT_THAT(block.Await(), ElementsAre(c.result, c.result, c.length));
      EXPECT_EQ(Call(__imp__XMsgCancelIORequest, block, 1), 0u);  // whose event is used up
    }
  });
  // The capture starts after the loop, so only the two calls below can add lines. For an unknown
  // app they expect 0x80070490, not the 0x80070057 of a start request.
  const CapturedLog log(log::krnl_category());
  EXPECT_EQ(Call(__imp__XMsgInProcessCall, kEcho, 9), 9u);
  EXPECT_EQ(Call(__imp__XMsgSystemProcessCall, kNobody, 9), 0x80070490u);
  EXPECT_THAT(log.lines(), ElementsAre("error: XMsgSystemProcessCall: app 00000043 undefined"));
}

TEST_F(XamMessages, ResultsAreReadOrAwaited) {
  const struct {
    int line;
    uint32_t stored, event, result, length;
  } kCases[] = {
      {__LINE__, 1168, 0, 1168, 16},
      {__LINE__, 0x80070057, 0, 0x80070057, 0},
      {__LINE__, 997, 0, 996, 16},
      {__LINE__, 997, 0xBAD0, 6, 16},
  };
  // A finished block gives its stored result. A pending one gives 996 when it has no event to wait
  // on, and 6 when its event is no valid handle, although both calls ask to wait.
  for (const auto& c : kCases) {
    const GuestBlock block{c.stored, 16, 0, c.event}, length;
    EXPECT_EQ(Call(__imp__XamGetOverlappedResult, block, length, 1), c.result) << c.line;
    EXPECT_EQ(length.Word(), c.length) << c.line;
  }
  const Overlapped block;
  title_.state().CompleteOverlappedDeferred([] {}, block, 3);
  // Even with wait 0 the deferred result is expected here, and not 996.
  EXPECT_EQ(Call(__imp__XamGetOverlappedResult, block, 0, /*wait=*/0), 3u);
}

// The event of a block that is used again may still be set.
TEST_F(XamMessages, ARequestIsAwaitedWhateverItsEventWasLeftAs) {
  const Overlapped block;
  title_.state().CompleteOverlappedImmediate(block, 1);
  EXPECT_EQ(Call(__imp__XamGetOverlappedResult, block, 0, 1), 1u);
  // If the event is still set from the first completion, a wait that trusted it alone would return
  // too early and miss the 2.
  title_.state().CompleteOverlappedDeferred([] {}, block, 2);
  EXPECT_EQ(Call(__imp__XamGetOverlappedResult, block, 0, 1), 2u);
  title_.state().CompleteOverlappedDeferred([] {}, block, 3);
  // Cancelling also waits for the completion, so the block already holds 3 when the call returns.
  EXPECT_EQ(Call(__imp__XMsgCancelIORequest, block, 1), 0u);
  EXPECT_EQ(block.Word(), 3u);
}

// The routine of another request may come first.
TEST_F(XamMessages, ProcedureCallsRunWhileARequestIsAwaited) {
  // Static, because a lambda without captures can reach it only then.
  static std::atomic<uint64_t> context;
  const uint32_t routine = title_.state().function_dispatcher()->AllocateThunk(
      [](PPCContext& ctx, uint8_t*) { context = ctx.r3; }, 0);
  OnThread(&title_.state(), [&] {
    const Overlapped block;
    title_.state().CompleteOverlappedDeferred([] {}, block, 3);
    // The call is queued to this same thread, so it can run only while the cancel below waits. Its
    // first argument, 7, arrives in r3, and the wait must still go on until the block holds 3.
    system::XThread::GetCurrentThread()->EnqueueApc(routine, 7, 0, 0);
    EXPECT_EQ(Call(__imp__XMsgCancelIORequest, block, 1), 0u);
    EXPECT_EQ(block.Word(), 3u);
    EXPECT_EQ(context, 7u);
  });
}

TEST_F(XamMessages, TheTraceShowsFewPollsThatBringNoNews) {
  cvar::SetFlagByName("xam_message_trace", "true");
  const GuestBlock block{997};
  const CapturedLog log(log::krnl_category());
  // The block stays at 997, so 1000 polls leave just 11 lines, the last of them for poll 900.
  for (int i = 0; i < 1000; ++i) Call(__imp__XamGetOverlappedResult, block);
  ASSERT_EQ(log.lines().size(), 11u);
  EXPECT_THAT(log.lines().back(), HasSubstr("GET poll=900 "));
  // The completion is news: four lines follow, and poll 1001 is among them though it would
  // otherwise be passed over.
  Call(__imp__XMsgCompleteIORequest, block, 0, 2, 16);
  Call(__imp__XamGetOverlappedResult, block);
  ASSERT_EQ(log.lines().size(), 15u);
  EXPECT_THAT(log.lines()[13], HasSubstr("result=00000000 extended=00000002 length=16 event="));
  EXPECT_THAT(log.lines()[14], HasSubstr("GET poll=1001 "));
}

}  // namespace
}  // namespace orvane::testing
