/*
 * Writes log lines that let a reader follow one message call from its entry to the state of its
 * overlapped block. Each MessageTrace draws a number from a shared counter when it is made and
 * puts it on its lines. Polls of a block have no such object; they are counted by the block's
 * address under a lock, and most repetitions are left out.
 */
#include "kernel/xam/message_trace.h"

#include <orvane/core/cvar.h>
#include <orvane/system/thread_state.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>

ORVANE_CVAR(bool, xam_message_trace, false, "Kernel",
            "Trace XAM message dispatch and overlapped state");

namespace orvane::kernel::xam {
namespace {

// Raised before use, so the first number is 1 and 0 stays free to mean that the trace is off.
std::atomic<uint64_t> last_sequence;

// The number of this poll of the block, if it is one that shows.
std::optional<uint64_t> CountPoll(uint32_t block_address, X_RESULT result) {
  struct Polls {
    uint64_t count = 0;
    X_RESULT last_result = 0;
  };
  static std::mutex mutex;
  static std::unordered_map<uint32_t, Polls> polls_by_block;

  const std::lock_guard lock(mutex);
  Polls& polls = polls_by_block[block_address];
  const uint64_t poll = ++polls.count;
  // The stored result starts as 0, so a first poll that returns 0 is no change, but shows as one
  // of the first eight.
  const bool has_changed = std::exchange(polls.last_result, result) != result;
  // With a result that stays the same, polls 1 to 8, 300, 600 and so on show.
  if (has_changed || poll <= 8 || poll % 300 == 0) return poll;
  return std::nullopt;
}

}  // namespace

// The switch is read once, so turning it during a call does not cut that call's lines in half.
MessageTrace::MessageTrace() : sequence_(cvars::xam_message_trace() ? ++last_sequence : 0) {}

// Does not look at the switch itself, so a caller tests the object first, which also spares it
// building the arguments.
void MessageTrace::Enter(const char* kind, u32 app_id, u32 message,
                         const std::string& arguments) const {
  // Stands in on a thread that has no guest state, whose registers then show as 0.
  static const PPCContext kNoRegisters{};
  ThreadState* const thread = ThreadState::Get();
  const PPCContext& ctx = thread ? *thread->context() : kNoRegisters;
  log::Info(krnl_category(),
            "[XMSGTRACE] ENTER {} seq={} thid={} lr={:08X} ctr={:08X} r1={:08X} r3={:08X} "
            "app={:08X} message={:08X} {}",
            kind, sequence_, thread ? thread->thread_id() : 0, static_cast<u32>(ctx.lr),
            static_cast<u32>(ctx.ctr), static_cast<u32>(ctx.r1), static_cast<u32>(ctx.r3), app_id,
            message, arguments);
}

void MessageTrace::TraceOverlappedState(const char* label,
                                        MappedPtr<system::XOVERLAPPED> block) const {
  if (!*this) return;
  if (!block) {
    log::Info(krnl_category(), "[OVERLAPTRACE] {} seq={} ptr=00000000", label, sequence_);
    return;
  }
  log::Info(krnl_category(),
            "[OVERLAPTRACE] {} seq={} ptr={:08X} result={:08X} extended={:08X} length={} "
            "event={:08X} completion={:08X} context={:08X}",
            label, sequence_, block.guest_address, block->result.get(), block->extended_error.get(),
            block->length.get(), block->event.get(), block->completion_routine.get(),
            block->completion_context.get());
}

void TraceOverlappedPoll(MappedPtr<system::XOVERLAPPED> block, X_RESULT result, u32 wait,
                         u32 length_address) {
  // Tested before counting, so polls made while the trace is off take no lock and do not add to
  // the count.
  if (!cvars::xam_message_trace()) return;
  const std::optional<uint64_t> poll = CountPoll(block.guest_address, result);
  if (!poll) return;
  log::Info(krnl_category(),
            "[OVERLAPTRACE] GET poll={} ptr={:08X} return={:08X} stored={:08X} length={} "
            "event={:08X} wait={} length_ptr={:08X}",
            *poll, block.guest_address, result, block->result.get(), block->length.get(),
            block->event.get(), wait, length_address);
}

}  // namespace orvane::kernel::xam
