// The file of commands for the GPU. The game reads it into the start of a block of physical memory,
// which also holds its ring and its front buffer. Places are counted from the start of that block.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>
#include <vector>

namespace sample {

using orvane::be_u32;

inline constexpr uint32_t kGpuFrameCount = 16;
inline constexpr uint32_t kGpuFrameWidth = 640;
inline constexpr uint32_t kGpuFrameHeight = 360;

// A frame takes twice this in the ring: its own commands, then those of VdSwap.
inline constexpr uint32_t kGpuSlotWords = 64;
inline constexpr uint32_t kGpuRingSizeLog2 = 8;
inline constexpr uint32_t kGpuRingWords = 2 << kGpuRingSizeLog2;

inline constexpr uint32_t kGpuRingPlace = 0xF0000;  // the file ends before it
inline constexpr uint32_t kGpuFrontBufferPlace = 0x100000;
inline constexpr uint32_t kGpuBlockSize = 0x200000;

// What the file begins with.
struct GpuCommands {
  // The places of the words to which the block's physical address must be added.
  be_u32 relocations;
  be_u32 relocation_count;
  // For each frame, the place of a slot of commands: draw it, interrupt, count it in `fence`.
  be_u32 frames[kGpuFrameCount];
  // For VdSwap, once the block's virtual address is added to the second word.
  be_u32 front_buffer[6];
  be_u32 width = kGpuFrameWidth;
  be_u32 height = kGpuFrameHeight;

  // Written by the GPU
  be_u32 read_index;
  be_u32 fence;
  // For the interrupt routine, which counts its calls by their source
  be_u32 blank_count;
  be_u32 interrupt_count;
  be_u32 event;
};

// For the program that makes the game.
std::vector<uint8_t> WriteGpuCommands();

}  // namespace sample
