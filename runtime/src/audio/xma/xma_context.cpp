/*
 * Decodes a game's XMA packets into its output ring, one pass for each request. Work takes a
 * snapshot of the record and checks the ring; Run then alternates Decode, which leaves one frame
 * in pcm_ and its extent in frame_, with FlushToOutput, which writes it out a step at a time. What
 * doesn't fit stays there for the next pass. WriteBackRecord merges the result into the record,
 * which the game may have changed meanwhile. The mutex is held for the whole pass, so that
 * releasing or clearing a context cannot happen in the middle of one.
 */
#include "xma_context.h"

#include <orvane/core/log.h>

#include <algorithm>
#include <utility>

#include "xma_input.h"

namespace orvane::audio {
namespace {

constexpr uint32_t kSubframeCount = 4;  // each is one block for each channel

uint32_t PastHeader(uint32_t offset) {
  return std::max(offset, XmaPacket::kHeaderBits);
}

}  // namespace

// Waits for a running pass, whose write-back would otherwise land in the emptied record.
void XmaContext::Release() {
  std::lock_guard lock(mutex_);
  is_allocated_ = false;
  record_.Store({});
  ForgetSound();
}

void XmaContext::Enable() {
  std::lock_guard lock(mutex_);
  is_enabled_ = true;
}

void XmaContext::Disable() {
  std::lock_guard lock(mutex_);
  is_enabled_ = false;
}

// The lock is gone again on return, so the answer holds for that moment only. To keep passes away,
// the caller has to disable the context first.
bool XmaContext::Block(bool poll) {
  std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock && !poll) lock.lock();
  return lock.owns_lock();
}

void XmaContext::Clear() {
  std::lock_guard lock(mutex_);
  if (cvars::log_noisy()) log::Debug(log::apu_category(), "XmaContext: reset context {}", id_);
  record_.Update([](XMA_CONTEXT_DATA& data) {
    data.input_buffer_read_offset = XmaPacket::kHeaderBits;
    data.input_buffer_0_valid = data.input_buffer_1_valid = data.output_buffer_valid = 0;
    data.output_buffer_write_offset = data.output_buffer_read_offset = 0;
  });
  ForgetSound();
}

void XmaContext::ForgetSound() {
  frame_ = {};
  is_loop_start_pending_ = false;
  decoder_.Flush();
}

void XmaContext::Work() {
  // Read without the lock, so that the worker needn't wait at contexts with nothing to do. The
  // request is taken below, under the lock, since Disable or Release may have come in between.
  if (!is_enabled_) return;
  std::lock_guard lock(mutex_);
  if (!is_allocated_ || !is_enabled_.exchange(false)) return;
  const XMA_CONTEXT_DATA snapshot = record_.Load();
  if (!snapshot.output_buffer_valid) return;
  const uint32_t capacity = snapshot.output_buffer_block_count * kXmaBlockSize;
  if (capacity == 0) {
    log::Error(log::apu_category(),
               "XmaContext {}: Error - Received 0 for output_buffer_block_count!", id_);
    return;
  }
  if (!IsInPhysicalMemory(snapshot.output_buffer_address, capacity)) {
    log::Error(log::apu_category(),
               "XmaContext {}: Output buffer at {:08X} runs past the end of memory", id_,
               snapshot.output_buffer_address);
    return;
  }

  RingBuffer output(
      memory_.TranslatePhysical(memory::PhysicalAddress{snapshot.output_buffer_address}), capacity);
  output.set_read_offset(snapshot.output_buffer_read_offset * kXmaBlockSize);
  output.set_write_offset(snapshot.output_buffer_write_offset * kXmaBlockSize);
  // Equal offsets count as an empty ring here. With 8 blocks, a read offset of 1 and a write
  // offset of 0, seven are filled and one is free.
  Pass pass = {snapshot, output,
               static_cast<int32_t>((capacity - output.read_count()) / kXmaBlockSize)};
  Run(pass);
  WriteBackRecord(pass.data, snapshot);
}

void XmaContext::Run(Pass& pass) {
  XMA_CONTEXT_DATA& data = pass.data;
  const bool has_packets = data.input_buffer_0_packet_count || data.input_buffer_1_packet_count;
  if (!pass.has_room() || (!has_packets && !frame_.is_pending())) return;
  if (has_packets) {
    XmaInput input(id_, memory_, data);
    // A frame left from an earlier pass goes out before anything new is decoded, since both use
    // pcm_.
    while (frame_.is_pending() || Decode(pass, input)) {
      FlushToOutput(pass);
      if (!input.has_buffer() || !pass.has_room()) break;
    }
    input.StorePosition(data);
  } else {
    FlushToOutput(pass);
  }
  data.output_buffer_write_offset = pass.output.write_offset() / kXmaBlockSize;
  // Equal offsets cannot tell a full ring from an empty one; this asks the game to look.
  if (pass.output.empty()) data.output_buffer_valid = 0;
}

bool XmaContext::Decode(Pass& pass, XmaInput& input) {
  XMA_CONTEXT_DATA& data = pass.data;
  if (!input.FindValidBuffer()) return false;
  // Remembered past the jump: the frame decoded next, at the loop's start, also loses its end.
  const bool is_at_loop_end =
      data.loop_count != 0 && input.read_offset() == PastHeader(data.loop_end_offset);
  if (is_at_loop_end) {
    if (data.loop_count != kXmaEndlessLoop) {
      --data.loop_count;
    } else if (std::exchange(pass.has_looped_in_vain, true)) {
      return false;
    }
    input.set_read_offset(PastHeader(data.loop_start_offset));
    is_loop_start_pending_ = true;
  }
  if (!input.CheckReadOffset()) return false;

  const auto [result, packet] = input.TakeFrame();
  if (result == XmaInput::Result::kStalled) {
    data.decode_status = kXmaStalled;
    return false;
  }
  if (result != XmaInput::Result::kFrame) return true;
  decoder_.PrepareDecoder(kXmaSampleRates[data.sample_rate_code], data.stereo + 1);
  // A frame without samples is passed over before the pending loop start is used up, so the cut
  // waits for one that has sound.
  if (!decoder_.DecodePacket(packet)) return true;
  ConvertFrame(decoder_.samples(0), data.stereo ? decoder_.samples(1) : nullptr, pcm_.data());

  const uint32_t end = is_at_loop_end ? data.loop_end_subframe + 1 : kSubframeCount;
  const uint32_t skip = std::exchange(is_loop_start_pending_, false) ? data.loop_start_skip : 0;
  // In stereo, a skip of 1 and a loop_end_subframe of 2 give next_block 2, end_block 6 and
  // block_count 8: blocks 2 to 5 are written, 6 and 7 dropped. A skip of 4 or more counts as none.
  frame_ = {.next_block = (skip < kSubframeCount ? skip : 0) << data.stereo,
            .block_count = kSubframeCount << data.stereo,
            .end_block = std::min(end, kSubframeCount) << data.stereo};
  return true;
}

void XmaContext::FlushToOutput(Pass& pass) {
  if (!frame_.is_pending()) return;
  if (frame_.next_block < frame_.end_block) {
    const uint32_t count = std::min(frame_.end_block - frame_.next_block, pass.step());
    const auto* const bytes = reinterpret_cast<const uint8_t*>(pcm_.data());
    pass.output.Write(bytes + frame_.next_block * kXmaBlockSize, count * kXmaBlockSize);
    pass.free_blocks -= static_cast<int32_t>(count);
    pass.has_looped_in_vain = false;
    frame_.next_block += count;
  } else {
    // The dropped tail takes a call of its own, which writes nothing.
    frame_ = {};
  }
  if (!frame_.is_pending()) pass.free_blocks -= pass.data.output_block_reserve;
}

// The game may have written its own fields since the snapshot.
void XmaContext::WriteBackRecord(const XMA_CONTEXT_DATA& data, const XMA_CONTEXT_DATA& snapshot) {
  record_.Update([&](XMA_CONTEXT_DATA& fresh) {
    fresh.loop_count = data.loop_count;
    fresh.output_buffer_write_offset = data.output_buffer_write_offset;
    fresh.input_buffer_read_offset = data.input_buffer_read_offset;
    fresh.decode_status = data.decode_status;
    fresh.current_input_buffer = data.current_input_buffer;
    // Only a buffer that this pass used up is cleared. One that was invalid in the snapshot may
    // have been supplied since, and stays valid.
    if (snapshot.input_buffer_0_valid && !data.input_buffer_0_valid) fresh.input_buffer_0_valid = 0;
    if (snapshot.input_buffer_1_valid && !data.input_buffer_1_valid) fresh.input_buffer_1_valid = 0;
    if (!data.output_buffer_valid) fresh.output_buffer_valid = 0;
  });
}

}  // namespace orvane::audio
