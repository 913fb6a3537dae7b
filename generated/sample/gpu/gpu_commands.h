// The file of commands for the GPU. The game reads it into the start of a block of physical memory,
// which also holds its ring and what it resolves into. Places are counted from the start of that
// block. Every frame has the same commands; what moves, they load from the record below.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>
#include <vector>

#include "gpu/stage.h"

namespace sample {

using orvane::be_f32;
using orvane::be_i64;
using orvane::be_u16;
using orvane::be_u32;

// A frame takes twice this in the ring: its own commands, then those of VdSwap.
inline constexpr uint32_t kGpuSlotWords = 64;
inline constexpr uint32_t kGpuRingSizeLog2 = 8;
inline constexpr uint32_t kGpuRingWords = 2 << kGpuRingSizeLog2;

// The GPU writes some of these, and the game others, so no two share a page.
inline constexpr uint32_t kGpuRingPlace = 0x40000;  // the file ends before it
inline constexpr uint32_t kGpuMarksPlace = 0x50000;
inline constexpr uint32_t kGpuGaugePlace = 0x60000;
inline constexpr uint32_t kGpuEmblemPlace = 0x80000;
inline constexpr uint32_t kGpuFrontBufferPlace = 0x100000;
inline constexpr uint32_t kGpuBlockSize = 0x500000;

// Each draw of a frame exports the angles to a mark of its own, of four floats. A draw whose
// pipeline does not exist yet is left out, and leaves its mark as it was.
inline constexpr uint32_t kGpuDrawCount = 9;

// What the file begins with.
struct GpuCommands {
  // The places of the words to which the block's physical address must be added.
  be_u32 relocations;
  be_u32 relocation_count;
  // The place of a slot of commands: draw a frame, interrupt, write the last word to `fence`.
  be_u32 slot;
  // For VdSwap, once the block's virtual address is added to the second word.
  be_u32 front_buffer[6];
  be_u32 width = kFrameWidth;
  be_u32 height = kFrameHeight;

  // Loaded by the commands
  be_u32 backdrop[6];     // a texture, once the picture's physical address is in the second word
  be_f32 angles[4];       // yaw and pitch
  be_u32 mark_stream[4];  // once a quarter of the block's physical address is added to the first
  be_f32 projection[4][4];
  be_u16 firefly_width = kFireflyEighths;
  be_u16 firefly_height = kFireflyEighths;

  // Written by the GPU
  be_u32 read_index;
  be_u32 fence;
  alignas(32) uint32_t sample_counts[8];  // of the gauge, little-endian

  // The game's own
  be_u32 write_index;
  be_u32 frame_count;
  be_u32 yaw;
  be_u32 pitch = kFirstPitch;
  be_f32 radians_per_step = kRadiansPerStep;
  // For the interrupt routine, which counts its calls by their source
  be_u32 blank_count;
  be_u32 interrupt_count;
  be_u32 event;
  be_i64 patience = -100'000'000;  // ten seconds from now
};

// For the program that makes the game.
std::vector<uint8_t> WriteGpuCommands();

}  // namespace sample
