// Passes over contexts against the bare decoding of the same frames.
#include <benchmark/benchmark.h>

#include "audio/testing/xma_runtime.h"

namespace orvane::audio {
namespace {

constexpr uint32_t kContextCount = 64;
constexpr uint32_t kFrameCount = 3;  // for each context and pass

// Encoded on the first call and then shared, so that both benchmarks decode the same frames.
const std::vector<xma_writer::Frame>& Frames() {
  static const auto frames = xma_writer::EncodeFrames(48000, testing::Sines(48000, 2, 8));
  return frames;
}

void BareFrames(benchmark::State& state) {
  std::vector<XmaFrameDecoder> decoders(kContextCount);
  std::vector<testing::Bytes> packets;
  // Frames 2 to 4, the same ones that Passes reaches by starting at frame_offsets[2].
  for (uint32_t i = 0; i < kFrameCount; ++i)
    packets.push_back(testing::OneFramePacket(Frames()[2 + i]));
  for (XmaFrameDecoder& decoder : decoders) decoder.PrepareDecoder(48000, 2);
  for (auto _ : state) {
    for (XmaFrameDecoder& decoder : decoders) {
      for (const testing::Bytes& packet : packets) decoder.DecodePacket(packet);
    }
  }
}
// The CPU time of the whole process is measured because Passes decodes on the decoder's worker.
// Both use the same settings, so their figures can be compared.
BENCHMARK(BareFrames)->MeasureProcessCPUTime()->UseRealTime();

void Passes(benchmark::State& state) {
  testing::XmaRuntime game;
  const xma_writer::Stream stream = xma_writer::Pack(Frames());
  std::ranges::copy(stream.packets, game.Physical(game.kInput[0]));
  // A stereo frame takes 8 blocks, so a ring of 24 is full after three frames that give sound, and
  // this ends the pass.
  XMA_CONTEXT_DATA data = game.Describe(3, true, 8 * kFrameCount);
  data.input_buffer_0_packet_count = stream.packet_count();
  data.input_buffer_0_valid = 1;
  data.input_buffer_read_offset = stream.frame_offsets[2];
  data.step_block_count = 8;
  std::vector<uint32_t> contexts(kContextCount);
  for (uint32_t& context : contexts) context = game.decoder().AllocateContext();
  const auto pass = [&] {
    // Storing the whole record rewinds the input and empties the ring, so that each pass has the
    // same work.
    for (const uint32_t context : contexts) game.Record(context).Store(data);
    // Two writes of 32 set bits kick 64 contexts, so kContextCount can't change without this list.
    for (const uint32_t kick : {0x1940, 0x1944}) game.decoder().WriteRegister(kick, UINT32_MAX);
  };
  pass();  // opens the decoders, which costs as much as dozens of passes
  for (auto _ : state) pass();
}
BENCHMARK(Passes)->MeasureProcessCPUTime()->UseRealTime();

// What a context's first frame costs, and each change of its format.
void Opening(benchmark::State& state) {
  for (auto _ : state) XmaFrameDecoder().PrepareDecoder(48000, 2);
}
BENCHMARK(Opening);

// The record is left as allocated, without a valid output buffer, so the pass ends before any
// decoding and the cost of the command itself remains.
void EmptyKick(benchmark::State& state) {
  testing::XmaRuntime game;
  const uint32_t context = game.decoder().AllocateContext();
  for (auto _ : state) game.Kick(context);
}
BENCHMARK(EmptyKick)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
}  // namespace orvane::audio
