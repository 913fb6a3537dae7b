// The record in guest memory that describes one stream of the XMA decoder: two input buffers of
// packets that are used in turn, a ring of 16-bit samples, a loop, and how far each has come. Game
// and decoder both write it, without a lock, each its own fields.
#pragma once

#include <orvane/core/endian.h>

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>

namespace orvane::audio {

inline constexpr uint32_t kXmaBlockSize = 256;  // the unit of the output ring, in bytes
inline constexpr uint32_t kXmaEndlessLoop = 255;
inline constexpr uint32_t kXmaStalled = 4;  // a decode_status: a frame needs the next buffer
inline constexpr int kXmaSampleRates[] = {24000, 32000, 44100, 48000};

// A copy in host order. Addresses are physical; offsets into input count bits, headers included.
struct XMA_CONTEXT_DATA {
  uint32_t input_buffer_0_packet_count : 12;
  uint32_t loop_count : 8;
  uint32_t input_buffer_0_valid : 1;
  uint32_t input_buffer_1_valid : 1;
  uint32_t output_buffer_block_count : 5;
  uint32_t output_buffer_write_offset : 5;

  uint32_t input_buffer_1_packet_count : 12;
  uint32_t reserved_1_12 : 2;
  // The frame after a jump back is played from one of its four subframes to another.
  uint32_t loop_end_subframe : 3;
  uint32_t loop_start_skip : 3;
  uint32_t step_block_count : 4;      // written at a time; 0 counts as 1
  uint32_t output_block_reserve : 3;  // counted as used after each frame
  uint32_t sample_rate_code : 2;
  uint32_t stereo : 1;
  uint32_t reserved_1_30 : 1;
  uint32_t output_buffer_valid : 1;

  uint32_t input_buffer_read_offset : 26;
  uint32_t decode_status : 5;
  uint32_t reserved_2_31 : 1;

  uint32_t loop_start_offset : 26;
  uint32_t reserved_3_26 : 6;

  uint32_t loop_end_offset : 26;
  uint32_t packet_metadata : 5;
  uint32_t current_input_buffer : 1;

  uint32_t input_buffer_0_address;
  uint32_t input_buffer_1_address;
  uint32_t output_buffer_address;
  uint32_t in_use;

  uint32_t output_buffer_read_offset : 5;
  uint32_t reserved_9_5 : 27;
  uint32_t reserved[6];

  bool has_input() const { return input_buffer_0_valid || input_buffer_1_valid; }
};

// The record itself: the same sixteen words, big-endian.
class XmaContextRecord {
 public:
  XMA_CONTEXT_DATA Load() const {
    Words words;
    for (size_t i = 0; i < words.size(); ++i)
      words[i] = ByteSwap(words_[i].load(std::memory_order_acquire));
    return std::bit_cast<XMA_CONTEXT_DATA>(words);
  }

  // Stores just the bits that the function changes, so what the other side writes meanwhile stays.
  template <typename Change>
  void Update(Change change) {
    XMA_CONTEXT_DATA data = Load();
    const auto before = std::bit_cast<Words>(data);
    change(data);
    const auto after = std::bit_cast<Words>(data);
    for (size_t i = 0; i < after.size(); ++i) {
      const uint32_t changed = ByteSwap(before[i] ^ after[i]), bits = ByteSwap(after[i]) & changed;
      if (!changed) continue;
      uint32_t word = words_[i].load(std::memory_order_relaxed);
      while (!words_[i].compare_exchange_weak(word, (word & ~changed) | bits)) {
      }
    }
  }
  void Store(const XMA_CONTEXT_DATA& data) {
    Update([&](XMA_CONTEXT_DATA& record) { record = data; });
  }

 private:
  using Words = std::array<uint32_t, 16>;

  std::array<std::atomic<uint32_t>, 16> words_;
};
static_assert(sizeof(XmaContextRecord) == 64);

struct XMA_LOOP_DATA {
  be_u32 loop_start_offset;
  be_u32 loop_end_offset;
  uint8_t loop_count;
  uint8_t loop_end_subframe;
  uint8_t loop_start_skip;
};

// What a game has a record made from. Its addresses are virtual.
struct XMA_CONTEXT_INIT {
  be_u32 input_buffer_0_address;
  be_u32 input_buffer_0_packet_count;
  be_u32 input_buffer_1_address;
  be_u32 input_buffer_1_packet_count;
  be_u32 input_buffer_read_offset;
  be_u32 output_buffer_address;
  be_u32 output_buffer_block_count;
  be_u32 reserved;
  be_u32 step_block_count;
  be_u32 stereo;
  be_u32 sample_rate_code;
  XMA_LOOP_DATA loop;
};

}  // namespace orvane::audio
