// A runtime with silent sound, and a game's hand on one XMA context of it.
#pragma once

#include <orvane/audio/nop/nop_audio_system.h>
#include <orvane/audio/xma/xma_context_data.h>
#include <orvane/audio/xma/xma_decoder.h>
#include <orvane/core/cvar.h>
#include <orvane/system/memory.h>
#include <orvane/system/runtime.h>
#include <xma_writer/xma_writer.h>

#include <cmath>
#include <span>
#include <vector>

#include "audio/conversion.h"
#include "audio/xma/xma_frame_decoder.h"

namespace orvane::testing {

using Bytes = std::vector<uint8_t>;

// The angle isn't multiplied by 2π, so 2770 and 9400 are radians per second, or about 441 and 1496
// Hz. The two channels differ so that a test notices when they are swapped or mixed. The sines are
// at half of full scale.
inline std::vector<xma_writer::Samples> Sines(int sample_rate, int channel_count,
                                              size_t frame_count) {
  std::vector<xma_writer::Samples> channels(channel_count);
  for (int channel = 0; channel < channel_count; ++channel) {
    for (size_t i = 0; i < frame_count * xma_writer::kFrameSampleCount; ++i) {
      channels[channel].push_back(0.5f * std::sin((channel ? 9400.0 : 2770.0) * i / sample_rate));
    }
  }
  return channels;
}

// Wraps one frame in the form that DecodePacket takes: an 8-bit header, the 15-bit length, the
// content and a closing zero bit. The header is worked out from the same length, so the two have
// to agree.
inline Bytes OneFramePacket(const xma_writer::Frame& frame) {
  BitWriter packet;
  packet.Write(audio::XmaFrameDecoder::PacketHeader(0, frame.length()), 8);
  packet.Write(frame.length(), 15);
  BitStream content(frame.content.bytes());
  packet.Write(content, frame.content.bit_count());
  packet.Write(0, 1);
  return {packet.bytes().begin(), packet.bytes().end()};
}

// What the frames give when no context has to find them.
inline Bytes DecodeDirectly(std::span<const xma_writer::Frame> frames, int sample_rate,
                            int channel_count) {
  // One decoder takes all the frames in order, since a frame's sound also depends on the one
  // before. The first frame of a fresh decoder gives no samples, so n frames yield n - 1 times
  // 1024 bytes for each channel.
  audio::XmaFrameDecoder decoder;
  decoder.PrepareDecoder(sample_rate, channel_count);
  Bytes pcm;
  for (const xma_writer::Frame& frame : frames) {
    if (!decoder.DecodePacket(OneFramePacket(frame))) continue;
    const size_t start = pcm.size();
    pcm.resize(start + 1024 * channel_count);
    audio::ConvertFrame(decoder.samples(0), channel_count == 2 ? decoder.samples(1) : nullptr,
                        reinterpret_cast<be_i16*>(&pcm[start]));
  }
  return pcm;
}

class XmaRuntime {
 public:
  // Physical addresses that nothing else uses.
  static constexpr uint32_t kInput[] = {0x1000000, 0x2000000};
  // Contexts set up through Describe share these buffers, so only one of them can play a stream of
  // its own at a time.
  static constexpr uint32_t kOutput = 0x3000000;

  XmaRuntime() { runtime_.Setup({.audio_factory = &audio::nop::NopAudioSystem::Create}); }
  ~XmaRuntime() {
    runtime_.Shutdown();  // its threads read variables
    cvar::ResetAllFlags();
  }

  memory::Memory& memory() { return *runtime_.memory(); }
  // The cast to a reference throws if the runtime has another kind of audio system, rather than
  // giving null.
  audio::AudioSystem& audio() {
    return dynamic_cast<audio::AudioSystem&>(*runtime_.audio_system());
  }
  audio::XmaDecoder& decoder() { return *audio().xma_decoder(); }
  system::KernelState* kernel_state() { return runtime_.kernel_state(); }
  uint8_t* Physical(uint32_t address) {
    return memory().TranslatePhysical(memory::PhysicalAddress{address});
  }
  // `context` is the guest address that AllocateContext returned. The reference leads into guest
  // memory itself, so the decoder sees what a test stores through it.
  audio::XmaContextRecord& Record(uint32_t context) {
    return *reinterpret_cast<audio::XmaContextRecord*>(
        Physical(ValueOf(memory().PhysicalAddressOf(context))));
  }
  // Callers read the record and the ring straight afterwards, so they count on the pass being over
  // when this returns.
  void Kick(uint32_t context) { decoder().SendCommand(audio::XmaDecoder::Command::kKick, context); }

  // With a valid output ring and no input.
  static audio::XMA_CONTEXT_DATA Describe(uint32_t rate_code, bool is_stereo,
                                          uint32_t block_count) {
    // Fields not set below stay zero: no valid input, no loop, no reserve, and a step of 0, which
    // a pass takes as 1.
    audio::XMA_CONTEXT_DATA data = {};
    data.input_buffer_0_address = kInput[0];
    data.input_buffer_1_address = kInput[1];
    data.output_buffer_address = kOutput;
    data.output_buffer_block_count = block_count;
    data.output_buffer_valid = 1;
    data.sample_rate_code = rate_code;
    data.stereo = is_stereo;
    return data;
  }

  void Supply(uint32_t context, int buffer, std::span<const uint8_t> packets) {
    // The packets go in before the valid bit, or a pass could read a buffer that isn't filled yet.
    // The read offset stays as it is.
    std::ranges::copy(packets, Physical(kInput[buffer]));
    Record(context).Update([&](audio::XMA_CONTEXT_DATA& data) {
      const auto count = static_cast<uint32_t>(packets.size() / xma_writer::kPacketSize);
      if (buffer == 0) data.input_buffer_0_packet_count = count, data.input_buffer_0_valid = 1;
      if (buffer == 1) data.input_buffer_1_packet_count = count, data.input_buffer_1_valid = 1;
    });
  }

  // Kicks once and takes all that the ring then holds. It must have been empty.
  Bytes KickAndRead(uint32_t context) {
    std::fill_n(Physical(kOutput), 31 * audio::kXmaBlockSize, kUnwritten);
    Kick(context);
    Bytes pcm;
    Record(context).Update([&](audio::XMA_CONTEXT_DATA& data) {
      const uint32_t count = data.output_buffer_block_count, first = data.output_buffer_read_offset;
      const auto block = [&](uint32_t i) {
        return std::span(Physical(kOutput + (first + i) % count * audio::kXmaBlockSize),
                         audio::kXmaBlockSize);
      };
      // With 9 blocks, a read offset of 7 and a write offset of 2, this gives (2 + 9 - 7) % 9 = 4:
      // blocks 7, 8, 0 and 1. Equal offsets give 0 for a full ring too, so the marker bytes in the
      // first block decide between the two.
      uint32_t filled = (data.output_buffer_write_offset + count - first) % count;
      if (filled == 0 && std::ranges::count(block(0), kUnwritten) != audio::kXmaBlockSize)
        filled = count;
      for (uint32_t i = 0; i < filled; ++i) pcm.insert(pcm.end(), block(i).begin(), block(i).end());
      // Hands the ring back empty. A pass that filled it has cleared its valid bit, and unless
      // that is set again the next kick does nothing.
      data.output_buffer_read_offset = data.output_buffer_write_offset;
      data.output_buffer_valid = 1;
      data.decode_status = 0;
    });
    return pcm;
  }

 private:
  // Not zero, because silence that was decoded would then look like a block that nobody wrote.
  static constexpr uint8_t kUnwritten = 0x7E;

  Runtime runtime_{"", "", "", ""};
};

}  // namespace orvane::testing
