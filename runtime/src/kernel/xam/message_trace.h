// The log of the game's messages to the system's apps and of its overlapped blocks, written while
// xam_message_trace is on. Any thread.
#pragma once

#include <orvane/system/guest_records.h>

#include <cstdint>
#include <string>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {

// The lines of one call, which carry the same number.
class MessageTrace {
 public:
  MessageTrace();

  explicit operator bool() const { return sequence_ != 0; }
  uint64_t sequence() const { return sequence_; }

  // The kind is "sync", "system" or "io".
  void Enter(const char* kind, u32 app_id, u32 message, const std::string& arguments) const;
  void TraceOverlappedState(const char* label, MappedPtr<system::XOVERLAPPED> block) const;

 private:
  const uint64_t sequence_;  // 0 while the trace is off
};

// Of a block that is polled and stays as it is, only the first polls and a few later ones show.
void TraceOverlappedPoll(MappedPtr<system::XOVERLAPPED> block, X_RESULT result, u32 wait,
                         u32 length_address);

}  // namespace orvane::kernel::xam
