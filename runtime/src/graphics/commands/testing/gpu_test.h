// A recording GPU for each test, with a model to hold it against.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log_config.h>

#include "graphics/commands/testing/packet_model.h"

namespace orvane::graphics::cmd {

class GpuTest : public ::testing::Test {
 protected:
  // Random packets have much to complain about.
  GpuTest() { SetCategoryLevel(log::gpu_category(), LogLevel::kOff); }
  ~GpuTest() override {
    gpu_.graphics().Shutdown();  // its threads read variables
    cvar::ResetAllFlags();
  }

  Stream NewStream() { return gpu_.NewStream(); }
  Arena& arena() { return gpu_.arena(); }
  // Straight in the ring.
  void Submit(const Stream& stream) {
    gpu_.ring().Submit(stream);
    gpu_.ring().WaitUntilIdle();
  }
  // Through both the GPU and the model, in submissions of random lengths.
  void Submit(std::span<const ModelPacket> packets) {
    for (const ModelPacket& packet : packets) model_.Run(packet);
    while (!packets.empty()) {
      const size_t count = 1 + random_.Below(std::min<size_t>(packets.size(), 12));
      gpu_.ring().Submit(StreamOf(arena(), packets.first(count)));
      packets = packets.subspan(count);
    }
    gpu_.ring().WaitUntilIdle();
  }
  std::vector<ModelPacket> SomePackets(size_t count) {
    std::vector<ModelPacket> packets(count);
    for (ModelPacket& packet : packets) packet = random_.Next();
    return packets;
  }
  // A buffer that would take years: each level calls the next one twice.
  Buffer HugeTree() {
    Buffer buffer = NewStream().Filler().Store();
    for (int level = 0; level < 60; ++level) buffer = NewStream().Call(buffer).Call(buffer).Store();
    return buffer;
  }

  RecordingGpu gpu_;
  PacketModel model_{arena().Allocate(PacketModel::kMemorySize)};
  RandomPackets random_{arena(), model_.memory_address, /*seed=*/1};
};

}  // namespace orvane::graphics::cmd
