// The host's side of one of the decoder's streams: FFmpeg's state and the frame in flight. Work
// runs on the decoder's worker, the rest on any thread.
//
// It reaches guest memory only through the physical view, where nothing faults: whoever waits for a
// pass may hold the global critical region.
#pragma once

#include <orvane/audio/xma/xma_context_data.h>
#include <orvane/core/ring_buffer.h>
#include <orvane/system/memory.h>

#include <array>
#include <atomic>
#include <mutex>

#include "audio/conversion.h"
#include "xma_frame_decoder.h"

namespace orvane::audio {

class XmaInput;

class XmaContext {
 public:
  XmaContext(uint32_t id, const memory::Memory& memory, XmaContextRecord& record)
      : id_(id), memory_(memory), record_(record), decoder_(id) {}

  void Allocate() { is_allocated_ = true; }
  void Release();

  // Asks for one pass.
  void Enable();
  void Disable();
  // Whether no pass runs. Unless it only polls, it waits for that.
  bool Block(bool poll);
  // Empties the record's buffers and drops the frame in flight.
  void Clear();

  // One pass, if the context is enabled: decodes until the input ends or the output ring is full.
  void Work();

 private:
  // Decoded, and not written out yet. Counted in blocks of the output ring.
  struct FrameInFlight {
    uint32_t next_block = 0;
    uint32_t block_count = 0;
    uint32_t end_block = 0;  // those from here on are dropped

    bool is_pending() const { return next_block < block_count; }
  };

  // What one pass works on.
  struct Pass {
    XMA_CONTEXT_DATA data;
    RingBuffer output;
    int32_t free_blocks;
    bool has_looped_in_vain = false;  // nothing was written since the last jump back

    uint32_t step() const { return data.step_block_count ? data.step_block_count : 1; }
    bool has_room() const {
      return free_blocks >= static_cast<int32_t>(data.output_block_reserve + step());
    }
  };

  void Run(Pass& pass);
  // One frame at most. False when the pass cannot go on.
  bool Decode(Pass& pass, XmaInput& input);
  void FlushToOutput(Pass& pass);
  void ForgetSound();
  void WriteBackRecord(const XMA_CONTEXT_DATA& data, const XMA_CONTEXT_DATA& snapshot);

  const uint32_t id_;
  const memory::Memory& memory_;
  XmaContextRecord& record_;
  std::atomic<bool> is_allocated_ = false;
  std::atomic<bool> is_enabled_ = false;

  std::mutex mutex_;  // held for a whole pass
  XmaFrameDecoder decoder_;
  std::array<be_i16, 2 * kXmaFrameSampleCount> pcm_;
  FrameInFlight frame_;
  bool is_loop_start_pending_ = false;  // the next frame that gives sound loses its beginning
};

}  // namespace orvane::audio
