/*
 * Plays XMA streams through a context as a game would and compares the sound, byte for byte, with
 * what the same frames give when decoded directly. The fixture is itself the runtime: Begin gives
 * a case a decoder without a past, Supply fills the input buffers, and KickAndRead or Play empties
 * the ring. Some tests draw ring sizes, steps, packet layouts and damage from generators with
 * fixed seeds, so that a failure can be repeated. The last two leave the context out and use the
 * frame decoder alone.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/log.h>
#include <spdlog/sinks/base_sink.h>

#include <cstring>
#include <numeric>
#include <random>

#include "audio/testing/xma_runtime.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/same_elements.h"

namespace orvane::audio {
namespace {

using testing::Bytes;
using testing::DecodeDirectly;
using ::testing::HasSubstr;
using testing::Sines;
using xma_writer::EncodeFrames;
using xma_writer::Frame;
using xma_writer::kPacketSize;
using xma_writer::Pack;

void Append(Bytes& all, std::span<const uint8_t> more) {
  all.insert(all.end(), more.begin(), more.end());
}

// In decibels.
double SignalToNoise(const std::vector<xma_writer::Samples>& source, const Bytes& pcm) {
  double signal = 0, noise = 0;
  for (size_t i = 0; i < pcm.size() / 2; ++i) {
    // The samples are interleaved, so in stereo number 5 is sample 2 of channel 1. Nothing is
    // shifted: the decoded sound has to start where the source does.
    const double wanted = source[i % source.size()][i / source.size()];
    signal += wanted * wanted;
    noise += std::pow(wanted - LoadBigEndian<int16_t>(&pcm[2 * i]) / 32767.0, 2);
  }
  return 10 * std::log10(signal / noise);
}

class XmaContextTest : public ::testing::Test, protected testing::XmaRuntime {
 protected:
  // With a decoder that has seen nothing, which only another format brings about.
  void Begin(const XMA_CONTEXT_DATA& data) {
    // Plays the mono stream with the other channel count, so that the decoder is opened for a
    // format the case doesn't use and has to be opened anew for the real one. Mono packets read as
    // stereo may log errors, hence the quiet log.
    Record(context_).Store(Describe(data.sample_rate_code, !data.stereo, 8));
    Supply(context_, 0, mono_stream_.packets);
    const testing::CapturedLog quiet(log::apu_category(), LogLevel::kCritical);
    Kick(context_);
    // Drops the frame that the kick left in flight, which would otherwise come out at the start of
    // the case. The clearing also changes the record, so the case's own is stored after it.
    decoder().SendCommand(XmaDecoder::Command::kClear, context_);
    Record(context_).Store(data);
  }
  XMA_CONTEXT_DATA Data() { return Record(context_).Load(); }

  // Refills whichever buffer is used up, until nothing more comes.
  Bytes Play(std::span<const uint8_t> packets, size_t packets_per_buffer) {
    Bytes pcm;
    // One kick without sound doesn't mean the end, since a pass may use up its input on a frame
    // that gives none. Only three in a row stop the loop.
    for (int buffer = 0, idle = 0; idle < 3;) {
      // The buffers are filled in turn, starting with 0, and both at once when both are free. With
      // no packets this only drains what the context still holds.
      while (!packets.empty() &&
             !(buffer ? Data().input_buffer_1_valid : Data().input_buffer_0_valid)) {
        const size_t size = std::min(packets.size(), packets_per_buffer * kPacketSize);
        Supply(context_, std::exchange(buffer, !buffer), packets.first(size));
        packets = packets.subspan(size);
      }
      const Bytes more = KickAndRead(context_);
      idle = more.empty() ? idle + 1 : 0;
      Append(pcm, more);
    }
    return pcm;
  }

  // Members are set up in this order: the stream is packed from the frames above it, and the
  // context comes from the runtime, which as a base class is already there.
  const uint32_t context_ = decoder().AllocateContext();
  const std::vector<Frame> mono_frames_ = EncodeFrames(48000, Sines(48000, 1, 40));
  const xma_writer::Stream mono_stream_ = Pack(mono_frames_);
};

TEST_F(XmaContextTest, StreamsComeOutAsTheirFramesDecode) {
  std::mt19937 random(1);
  // The low part of the number picks the sample rate and the high part the channels: 0 to 3 are
  // mono, 4 to 7 stereo.
  for (uint32_t format = 0; format < 8; ++format) {
    const int rate = kXmaSampleRates[format % 4], channel_count = 1 + format / 4;
    const auto source = Sines(rate, channel_count, 160);
    const std::vector<Frame> frames =
        EncodeFrames(rate, source, {.has_trim_fields = format % 3 == 1});
    const Bytes expected = DecodeDirectly(frames, rate, channel_count);
    ASSERT_EQ(expected.size(), (frames.size() - 1) * 1024 * channel_count);
    // Checks the reference itself against the sines, or the comparisons below could pass with both
    // sides equally wrong.
    EXPECT_GT(SignalToNoise(source, expected), 55) << format;

    for (int round = 0; round < testing::Rounds(10, 1000); ++round) {
      SCOPED_TRACE(::testing::Message() << format << ", " << round);
      XMA_CONTEXT_DATA data = Describe(format % 4, format / 4, 4 + random() % 28);
      data.step_block_count = random() % 5;
      // Keeps the reserve and the step together within the ring, or no pass would ever have room.
      // The step is at most 4, so a ring of 4 blocks gets no reserve, one of 5 at most 1, and
      // larger ones up to 3.
      data.output_block_reserve = random() % 4 % (data.output_buffer_block_count - 3);
      Begin(data);
      const xma_writer::PackOptions options = {uint32_t(random() % 16320), uint32_t(random() % 3)};
      const size_t own_packets_per_buffer = 3 + random() % 4;  // more than a ring takes
      // A buffer's size is multiplied by 1 + skip_count, to make up for the packets between those
      // of this stream.
      ASSERT_EQ(
          Play(Pack(frames, options).packets, own_packets_per_buffer * (1 + options.skip_count)),
          expected);
    }
  }
}

// The stream comes round and round in buffers of any size, and the game reads what it likes.
TEST_F(XmaContextTest, AGameThatRefillsBetweenKicksLosesAndRepeatsNoBlock) {
  // Neither the step of 3 nor a frame's 4 blocks divides 13, so frames and steps get to lie across
  // the ring's end in changing places.
  constexpr uint32_t kRingBlocks = 13;
  // The stream's first frame sounds different after its last frame than at the very start, so the
  // expected sound needs a second round.
  std::vector<Frame> twice = mono_frames_;
  twice.insert(twice.end(), mono_frames_.begin(), mono_frames_.end());
  const Bytes expected = DecodeDirectly(twice, 48000, 1);
  const size_t period = mono_frames_.size() * 1024;
  XMA_CONTEXT_DATA start = Describe(3, false, kRingBlocks);
  start.step_block_count = 3;
  Begin(start);

  std::mt19937 random(3);
  size_t next_packet = 0, position = 0, block_total = 0;
  int buffer = 0;
  const int kick_count = testing::Rounds(1000, 100'000);
  for (int kick = 0; kick < kick_count; ++kick) {
    while (!(buffer ? Data().input_buffer_1_valid : Data().input_buffer_0_valid)) {
      Bytes packets;
      for (int count = 2 + random() % 4; count > 0; --count) {
        const size_t offset = next_packet++ % mono_stream_.packet_count() * kPacketSize;
        Append(packets, std::span(mono_stream_.packets).subspan(offset, kPacketSize));
      }
      Supply(context_, std::exchange(buffer, !buffer), packets);
    }
    Kick(context_);
    const XMA_CONTEXT_DATA data = Data();
    uint32_t block = data.output_buffer_read_offset;
    // A cleared valid bit stands for a full ring here, as the offsets are then equal. Otherwise
    // their distance counts: a write offset of 2 and a read offset of 11 give 4 blocks.
    const uint32_t filled =
        data.output_buffer_valid
            ? (data.output_buffer_write_offset + kRingBlocks - block) % kRingBlocks
            : kRingBlocks;
    ASSERT_GT(filled, 0u);
    for (uint32_t count = 1 + random() % filled; count > 0; --count, ++block_total) {
      ASSERT_EQ(std::memcmp(Physical(kOutput + block * kXmaBlockSize), &expected[position],
                            kXmaBlockSize),
                0)
          << "kick " << kick << ", block " << block_total;
      block = (block + 1) % kRingBlocks;
      // The expected sound has 79 frames, 80896 bytes. At its end the position goes back by 40
      // frames to 39936, where the second round begins, so the silent first frame isn't met again.
      if ((position += kXmaBlockSize) == expected.size()) position -= period;
    }
    // At least one block has been read by now, so a full ring no longer has equal offsets when it
    // becomes valid again. A pass would take it for empty and write over unread blocks.
    Record(context_).Update([&](XMA_CONTEXT_DATA& record) {
      record.output_buffer_read_offset = block;
      record.output_buffer_valid = 1;
    });
  }
}

TEST_F(XmaContextTest, AFrameMayBeSplitAtAnyBit) {
  const std::span frames = std::span(mono_frames_).first(4);
  const Bytes expected = DecodeDirectly(frames, 48000, 1);
  // Steps bit by bit up to 40, which takes in each split within the 15-bit length and the first
  // ones after it. Beyond that, short runs go in steps of 37.
  for (uint32_t kept = 1; kept <= frames[1].length();
       kept += kept < 40 ? 1 : testing::Rounds(37, 1)) {
    // A packet has 2048 * 8 - 32 = 16352 bits after its header. Leaving out all but the first
    // frame and `kept` bits makes the second frame cross into the next packet at just that bit.
    const auto stream = Pack({frames.begin(), frames.end()}, {16352 - frames[0].length() - kept});
    // With one packet in a buffer the frame's rest comes from the other buffer, with two from the
    // same one.
    for (const size_t packets_per_buffer : {1, 2}) {
      Begin(Describe(3, false, 31));
      ASSERT_EQ(Play(stream.packets, packets_per_buffer), expected) << kept;
    }
  }
}

// Only a header that counts its frames reveals one whose length is split.
TEST_F(XmaContextTest, AnUncountedFrameAtAPacketsEndIsItsLastOrPassedOver) {
  std::vector frames(mono_frames_.begin(), mono_frames_.begin() + 6);
  // Leaves 5 bits of the third frame in the first packet, so that even its 15-bit length is split.
  auto stream = Pack(frames, {16352 - frames[0].length() - frames[1].length() - 5});
  stream.packets[2] &= ~7;  // the metadata

  XMA_CONTEXT_DATA data = Describe(3, false, 31);
  // When the read offset points at the split frame, it is found and plays as the packet's last
  // one.
  data.input_buffer_read_offset = stream.frame_offsets[2];
  Begin(data);
  EXPECT_TRUE(testing::SameElements(Play(stream.packets, 100),
                                    DecodeDirectly(std::span(frames).subspan(2), 48000, 1)));

  Begin(Describe(3, false, 31));
  // Coming from the packet's start, the context cannot know of the split frame and passes it over,
  // so the expected sound leaves it out.
  frames.erase(frames.begin() + 2);
  EXPECT_TRUE(testing::SameElements(Play(stream.packets, 100), DecodeDirectly(frames, 48000, 1)));
}

TEST_F(XmaContextTest, StallsOnAFrameWhoseRestHasNotCome) {
  const std::vector frames(mono_frames_.begin(), mono_frames_.begin() + 3);
  const auto stream = Pack(frames, {16352 - frames[0].length() - 100});
  Begin(Describe(3, false, 31));
  Supply(context_, 0, std::span(stream.packets).first(kPacketSize));
  Kick(context_);
  EXPECT_EQ(Data().decode_status, 4u);
  // The offset stays on the split frame, which can then be taken again once its rest is there.
  EXPECT_EQ(Data().input_buffer_read_offset, stream.frame_offsets[1]);
  // The first frame gives no sound, so nothing was written, the ring's offsets are equal, and the
  // pass clears the bit.
  EXPECT_FALSE(Data().output_buffer_valid);
  Supply(context_, 1, std::span(stream.packets).subspan(kPacketSize));
  // This kick decodes nothing, as the output isn't valid. It is called for what it does to the
  // record: the ring becomes valid again and the status is reset, so that Play can go on.
  KickAndRead(context_);
  EXPECT_TRUE(testing::SameElements(Play({}, 1), DecodeDirectly(frames, 48000, 1)));
}

TEST_F(XmaContextTest, LoopsPlayTheirFirstFrameCutAtBothEnds) {
  const std::vector<Frame> frames = EncodeFrames(48000, Sines(48000, 2, 6));
  const auto stream = Pack(frames);
  for (const uint32_t loop_count : {2, 255}) {
    std::vector<Frame> played(frames.begin(), frames.begin() + 4);
    // For an endless loop 30 jumps are more than 25 kicks can play: at most 25 * 9 = 225 blocks
    // come out, and the jumps alone make 360. The expected sound is cut to what came.
    const int jumps = loop_count == 255 ? 30 : 2;
    for (int i = 0; i < jumps; ++i) played.insert(played.end(), {frames[2], frames[3]});
    played.insert(played.end(), {frames[4], frames[5]});
    Bytes expected = DecodeDirectly(played, 48000, 2);
    // Goes from the back, so that erasing doesn't move the frames still to be cut. The first frame
    // after jump i is number 4 + 2 * i of those played, and one less in the sound, because the
    // very first gives none.
    for (int i = jumps - 1; i >= 0; --i) {  // of eight blocks, 2 to 5 stay
      const auto frame = expected.begin() + (3 + 2 * i) * 2048;
      expected.erase(frame + 6 * 256, frame + 8 * 256);
      expected.erase(frame, frame + 2 * 256);
    }

    XMA_CONTEXT_DATA data = Describe(3, true, 9);
    data.step_block_count = 3;
    data.loop_count = loop_count;
    data.loop_start_offset = stream.frame_offsets[2];
    data.loop_end_offset = stream.frame_offsets[4];
    data.loop_start_skip = 1;
    data.loop_end_subframe = 2;
    Begin(data);
    Supply(context_, 0, stream.packets);
    Bytes pcm;
    for (int kick = 0; kick < 25; ++kick) Append(pcm, KickAndRead(context_));
    if (loop_count == 255) expected.resize(pcm.size());
    EXPECT_TRUE(testing::SameElements(pcm, expected));
    EXPECT_EQ(Data().loop_count, loop_count == 255 ? 255u : 0u);
  }
}

TEST_F(XmaContextTest, OddRecordsEndTheirPass) {
  const uint32_t second_frame = mono_stream_.frame_offsets[1],
                 third = mono_stream_.frame_offsets[2];
  using Data = XMA_CONTEXT_DATA&;
  // The block counts follow from the ring of 31. With a reserve of 7 and a step of 15 a pass needs
  // 22 free blocks; the first frame with sound takes 4 and its reserve 7, which leaves 20, so it
  // ends with 4 blocks. Cases that give 31 fill the whole ring in spite of their change.
  const struct {
    int line;
    std::function<void(Data)> change;
    size_t block_count;
    std::string error = "";
  } kCases[] = {
      {__LINE__, [](Data) {}, 31},
      {__LINE__, [](Data data) { data.input_buffer_read_offset = 10; }, 31},
      {__LINE__, [](Data data) { data.output_buffer_valid = 0; }, 0},
      {__LINE__, [](Data data) { data.output_block_reserve = 7, data.step_block_count = 15; }, 4},
      {__LINE__, [](Data data) { data.current_input_buffer = 1; }, 31},
      {__LINE__, [](Data data) { data.decode_status = kXmaStalled; }, 31},  // long ago
      {__LINE__,
       [](Data data) { data.input_buffer_read_offset = data.input_buffer_0_packet_count << 14; }, 0,
       "Invalid packet index"},
      {__LINE__, [](Data data) { data.input_buffer_0_address = 0x1FFFF800; }, 0,
       "Input buffer 0 at 1FFFF800"},
      {__LINE__, [](Data data) { data.output_buffer_address = 0x3FFFFF00; }, 0, "Output buffer at"},
      // An endless loop over one frame, of which nothing is kept.
      {__LINE__,
       [&](Data data) {
         // loop_end_subframe is 0, so the looped frame would end after subframe 0 but starts at
         // subframe 2, and nothing of it is written. The 4 blocks come from the first time
         // through; the second jump without output ends the pass.
         data.loop_count = 255, data.loop_start_skip = 2;
         data.loop_start_offset = second_frame, data.loop_end_offset = third;
       },
       4},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    Begin(Describe(3, false, 31));
    Supply(context_, 0, mono_stream_.packets);
    Record(context_).Update(c.change);
    const testing::CapturedLog log(log::apu_category(), LogLevel::kError);
    EXPECT_EQ(KickAndRead(context_).size(), c.block_count * 256);
    ASSERT_EQ(log.lines().size(), c.error.empty() ? 0u : 1u);
    if (!c.error.empty()) {
      EXPECT_THAT(log.lines()[0], HasSubstr(c.error));
    }
  }
}

TEST_F(XmaContextTest, PacketsWithoutFramesForUsArePassedOver) {
  for (const uint32_t header : {0x040001FFu, 0x03FFF900u}) {
    Bytes foreign(kPacketSize, 0x55);
    StoreBigEndian<uint32_t>(foreign.data(), header);
    Bytes packets = foreign;
    Append(packets, mono_stream_.packets);
    Begin(Describe(3, false, 31));
    EXPECT_TRUE(testing::SameElements(Play(packets, 100), DecodeDirectly(mono_frames_, 48000, 1)));

    // At the start of the next buffer.
    packets = mono_stream_.packets;
    Append(packets, foreign);
    Append(packets, mono_stream_.packets);
    // A buffer holds as many packets as the stream has, so the foreign one comes first in the
    // second buffer. The sound has to go on over it without a seam, as if the frames had simply
    // been played twice.
    std::vector<Frame> twice = mono_frames_;
    twice.insert(twice.end(), mono_frames_.begin(), mono_frames_.end());
    Begin(Describe(3, false, 31));
    EXPECT_TRUE(testing::SameElements(Play(packets, mono_stream_.packet_count()),
                                      DecodeDirectly(twice, 48000, 1)));
  }
}

TEST_F(XmaContextTest, AFrameInFlightKeepsItsSizeAndWaitsForRoom) {
  const auto frames = EncodeFrames(48000, Sines(48000, 2, 3));
  XMA_CONTEXT_DATA data = Describe(3, true, 2);
  Begin(data);
  Supply(context_, 0, Pack(frames).packets);
  // The ring takes 2 of the second frame's 8 blocks. The other 6 stay in flight.
  Bytes pcm = KickAndRead(context_);

  // The new record says mono and has no input. The rest of the frame has to come out as the stereo
  // it was decoded as, in steps of 4 and 2 blocks.
  data = Describe(3, false, 8);
  data.step_block_count = 4;
  data.output_buffer_read_offset = 1;
  Record(context_).Store(data);
  Kick(context_);
  EXPECT_EQ(Data().output_buffer_write_offset, 0u) << "one block is free";
  Record(context_).Update([](XMA_CONTEXT_DATA& record) { record.output_buffer_read_offset = 0; });
  Append(pcm, Play({}, 1));
  EXPECT_TRUE(testing::SameElements(pcm, DecodeDirectly(std::span(frames).first(2), 48000, 2)));
}

// Set before the runtime starts, since its threads read the variable.
struct NoisyLog {
  NoisyLog() { cvars::log_noisy() = true; }
};
// Base classes are built in the order listed, so NoisyLog has to stay first.
class NoisyXmaContextTest : NoisyLog, public XmaContextTest {};

TEST_F(NoisyXmaContextTest, WhatTheGameWritesDuringAPassStays) {
  struct Interference : spdlog::sinks::base_sink<std::mutex> {
    // Runs inside the pass, whenever something is logged, and writes to the record as a game on
    // another thread might: after the snapshot and before the write-back.
    void sink_it_(const spdlog::details::log_msg& line) override {
      const std::string_view text(line.payload.data(), line.payload.size());
      if (text.starts_with("AudioWorker")) return;  // it idles beside the pass
      record->Update([](XMA_CONTEXT_DATA& data) {
        data.output_buffer_read_offset = 3;
        data.input_buffer_1_valid = 1;
      });
    }
    void flush_() override {}
    XmaContextRecord* record;
  };
  Record(context_).Store(Describe(3, false, 31));
  Supply(context_, 0, Pack({mono_frames_[0], mono_frames_[1]}).packets);
  // The pass says that it opens its decoder.
  const auto sink = std::make_shared<Interference>();
  // The pointer has no value until now, so it is set before the sink can receive a line.
  sink->record = &Record(context_);
  const testing::CapturedLog log(log::apu_category());
  AddSinkToCategory(log::apu_category(), sink);
  Kick(context_);
  RemoveSinkFromCategory(log::apu_category(), sink);
  const XMA_CONTEXT_DATA data = Data();
  // The first frame gives no sound. The second gets one step of one block out before the used-up
  // input ends the pass.
  EXPECT_EQ(data.output_buffer_write_offset, 1u);
  EXPECT_EQ(data.output_buffer_read_offset, 3u);
  EXPECT_FALSE(data.input_buffer_0_valid);
  EXPECT_TRUE(data.input_buffer_1_valid);
}

TEST_F(XmaContextTest, RandomRecordsAndDamagedPacketsHarmNothingElse) {
  constexpr uint32_t kGuard = 0x2000;
  const testing::CapturedLog quiet(log::apu_category(), LogLevel::kCritical);
  std::mt19937 random(2);
  const uint32_t neighbour = decoder().AllocateContext();
  for (int round = 0; round < testing::Rounds(2000, 100'000); ++round) {
    std::array<uint32_t, 16> words;
    std::ranges::generate(words, std::ref(random));
    auto data = std::bit_cast<XMA_CONTEXT_DATA>(words);
    data.input_buffer_0_address = random() % 16 ? kInput[0] : 0xFFFFF800;
    data.input_buffer_1_address =
        random() % 16 ? kInput[0] + kPacketSize : random() % 2 * 0x1FFFFFFF;
    data.output_buffer_address = kOutput;
    data.input_buffer_0_packet_count %= 5;
    data.input_buffer_1_packet_count %= 5;
    const auto offset = [&] {
      // Three out of four are real frame offsets, which get further into the decoding. The others
      // may lie past the 65536 bits of the four packets a buffer has at most.
      return random() % 4 ? mono_stream_.frame_offsets[random() % 40] : random() % 70000;
    };
    data.input_buffer_read_offset = offset();
    data.loop_start_offset = offset();
    data.loop_end_offset = offset();
    if (random() % 2) data.loop_count = 255;
    if (random() % 8) data.sample_rate_code = 3, data.stereo = 0, data.output_buffer_valid = 1;
    Record(context_).Store(data);
    uint8_t* const packets = Physical(kInput[0]);
    std::ranges::copy(mono_stream_.packets, packets);
    for (int i = random() % 20; i > 0; --i) {
      // Each fourth hit falls into a packet's first 6 bytes, where its header is.
      packets[random() % 6 * kPacketSize + random() % (i % 4 ? kPacketSize : 6)] = random();
    }
    // The ring lies between two guards. One guard is as long as 32 blocks, so the middle part has
    // room for the ring.
    const std::span around(Physical(kOutput - kGuard), 3 * kGuard);
    std::ranges::fill(around, 0);
    Kick(context_);
    // Wipes what the pass was allowed to write. A sum other than zero then means that it wrote
    // outside its ring.
    std::ranges::fill(around.subspan(kGuard, data.output_buffer_block_count * 256), 0);
    ASSERT_EQ(std::accumulate(around.begin(), around.end(), 0), 0) << round;
  }
  EXPECT_EQ((std::bit_cast<std::array<uint32_t, 16>>(Record(neighbour).Load())),
            (std::array<uint32_t, 16>{}));
  // After all the damage the same context has to play a whole stream correctly.
  Begin(Describe(3, false, 31));
  EXPECT_TRUE(
      testing::SameElements(Play(mono_stream_.packets, 4), DecodeDirectly(mono_frames_, 48000, 1)));
}

// After its cuts a frame may ask for samples to be dropped, which the console plays.
TEST(XmaFrameDecoder, TheChannelsMayBeCutAtDifferentPlaces) {
  for (const int left : {512, 256, 128}) {
    for (const int right : {0, 512, 256, 128}) {
      SCOPED_TRACE(::testing::Message() << left << ", " << right);
      // A right length of 0 stands for mono.
      const int channel_count = right ? 2 : 1;
      const auto source = Sines(48000, channel_count, 10);
      const auto frames =
          EncodeFrames(48000, source, {.has_trim_fields = true, .subframe_lengths = {left, right}});
      const Bytes pcm = DecodeDirectly(frames, 48000, channel_count);
      EXPECT_EQ(pcm.size(), 9 * 1024u * channel_count);
      EXPECT_GT(SignalToNoise(source, pcm), 50);
    }
  }
}

TEST(XmaFrameDecoder, RefusesPacketsOfTheWrongSize) {
  // No runtime is started here, so the test itself directs FFmpeg's messages to the log, where the
  // reasons are looked for.
  InstallFFmpegLog();
  XmaFrameDecoder decoder;
  decoder.PrepareDecoder(48000, 1);
  const testing::CapturedLog log(log::apu_category(), LogLevel::kError);
  Bytes packet(126);
  packet[0] = 0x74;
  // The shift puts the 15-bit length behind 3 bits of padding: 32 - 3 - 15 = 14. The packet has
  // 126 * 8 = 1008 bits, but its header and length ask for 8 + 3 + 1000 + 5 = 1016.
  StoreBigEndian<uint32_t>(&packet[1], 1000 << 14);
  EXPECT_FALSE(decoder.DecodePacket(std::span(packet).first(2)));
  EXPECT_FALSE(decoder.DecodePacket(packet));
  EXPECT_THAT(log.lines(), ::testing::ElementsAre(HasSubstr("XMA Frame is to small, 2 bytes"),
                                                  HasSubstr("Error sending packet"),
                                                  HasSubstr("=> 1008 != 8 + (3 + 1000 + 5)"),
                                                  HasSubstr("Error sending packet")));

  // A damaged sound may be played without end.
  for (int i = 0; i < 100; ++i) EXPECT_FALSE(decoder.DecodePacket(packet));
  // The four lines from above are among them: ten refusals with two lines each, and one line more.
  // The rest of the 102 refusals add nothing to the log.
  EXPECT_EQ(log.lines().size(), 21u) << "ten with their reasons, and the last reason";
}

}  // namespace
}  // namespace orvane::audio
