/*
 * Checks what a new ThreadState holds, and how binding one to the running host thread and
 * unbinding it work together.
 */
#include <gtest/gtest.h>
#include <orvane/platform/thread.h>
#include <orvane/system/thread_state.h>

#include <memory>
#include <string>

namespace orvane {
namespace {

TEST(ThreadState, StartsWithClearRegistersButStackAndControlRegion) {
  const auto state = std::make_unique<ThreadState>(0x80000007, 0x70020000, 0x30001000, nullptr);
  EXPECT_EQ(state->thread_id(), 0x80000007u);
  EXPECT_EQ(state->context()->r1, 0x70020000u);
  EXPECT_EQ(state->context()->r13, 0x30001000u);
  // The context has to start at a multiple of 64 bytes, on the heap as well.
  EXPECT_EQ(reinterpret_cast<uintptr_t>(state->context()) % 64, 0u);
  // With the two registers that were set now cleared, every byte of the context must be 0.
  state->context()->r1 = state->context()->r13 = 0;
  const std::string bytes(reinterpret_cast<const char*>(state->context()), sizeof(PPCContext));
  EXPECT_EQ(bytes, std::string(sizeof(PPCContext), '\0'));

  const ThreadState of_host(ThreadState::kNoThreadId, 0, 0, nullptr);
  EXPECT_EQ(of_host.thread_id(), thread::GetCurrentSystemThreadId() | 0x80000000);
}

TEST(ThreadState, OnlyTheCurrentOneIsUnbound) {
  EXPECT_EQ(ThreadState::Get(), nullptr);
  EXPECT_EQ(ThreadState::GetThreadId(), 0xFFFFFFFFu);
  ThreadState first(1, 0, 0, nullptr), second(2, 0, 0, nullptr);
  ThreadState::Bind(&first);
  ThreadState::Bind(&second);
  // The second has taken the first one's place, so unbinding the first must leave the second
  // bound.
  ThreadState::Unbind(&first);
  EXPECT_EQ(ThreadState::GetThreadId(), 2u);
  ThreadState::Unbind(&second);
  EXPECT_EQ(ThreadState::Get(), nullptr);
}

}  // namespace
}  // namespace orvane
