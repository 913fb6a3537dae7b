// The game's music: the file tune.xma, and the memory in which it is played.
#pragma once

#include <orvane/audio/audio_driver.h>
#include <orvane/core/endian.h>

#include <cstdint>
#include <vector>

namespace sample {

struct TuneFile {
  static constexpr uint32_t kMostPackets = 200;

  uint8_t packets[kMostPackets][2048];
  orvane::be_u32 packet_count;
  orvane::be_u32 loop_end_offset;  // from there it goes back to the start
};

// In physical memory.
struct Jukebox {
  TuneFile tune;
  alignas(256) orvane::be_i16 ring[orvane::audio::AudioFrame::kSampleCount];
  orvane::audio::AudioFrame frame;
  orvane::be_u32 context;  // the address of its record
  orvane::be_u32 kick_register;
  orvane::be_u32 kick_bit;
  orvane::be_u32 driver;
  orvane::be_u32 frame_count;
  orvane::be_u32 first_frames_event;
};

// One channel, 48,000 samples a second. It ends in silence.
std::vector<float> ComposeTune();
TuneFile WriteTune();

}  // namespace sample
