#include <gmock/gmock.h>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;

constexpr uint32_t kFake = 1000;
constexpr auto kBoxes = xenos::PrimitiveType::kRectangleList;

// The game marks the record between the two packets.
cmd::Stream& EndQuery(cmd::Stream& stream, uint32_t record,
                      uint32_t marked_offset = offsetof(GuestSampleCounts, zpass_a)) {
  return stream
      .WriteMemory(cmd::InMemory(record + marked_offset, xenos::Endian{}),
                   {GuestSampleCounts::kEndMarker, GuestSampleCounts::kEndMarker})
      .CountSamples(record);
}

uint32_t Count(TestBackend& gpu, uint32_t record) {
  std::array<uint32_t, 8> words;
  std::memcpy(words.data(), gpu.arena().Bytes(record, sizeof words).data(), sizeof words);
  EXPECT_THAT(words, ElementsAre(words[4], 0, 0, 0, words[0], 0, 0, 0));
  return words[0];
}

TEST(OcclusionQueries, CountTheSamplesThatPassAtTheGuestsResolution) {
  for (const BackendOptions& options :
       {BackendOptions{}, BackendOptions{.scale_x = 2, .scale_y = 2}}) {
    TestBackend gpu(options);
    for (const uint32_t samples_log2 : {0u, 2u}) {
      const uint32_t record = gpu.arena().Allocate(32);
      cmd::Stream stream = BeginScene(gpu.arena(), {.samples = xenos::MsaaSamples{samples_log2}});
      stream.Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kLess})
          .DrawVertices(Box({0, 0, 10, 64}, {}, 0.25f), kBoxes)
          .CountSamples(record)
          .DrawVertices(Box({3, 5, 33, 12}, {}, 0.5f), kBoxes);
      gpu.Run(EndQuery(stream, record, offsetof(GuestSampleCounts, zfail_a)));
      EXPECT_EQ(Count(gpu, record), (23u * 7) << samples_log2) << options;
    }
  }
}

TEST(OcclusionQueries, LeaveOutWhatTheBackendDraws) {
  TestBackend gpu;
  const uint32_t record = gpu.arena().Allocate(32);
  cmd::Stream stream = BeginScene(gpu.arena());
  stream.DrawVertices(Box({0, 0, 64, 64}, {}), kBoxes)
      .CountSamples(record)
      .DrawVertices(Box({0, 0, 5, 10}, {}), kBoxes)
      // The bytes of the old target are drawn into the new one.
      .Set(cmd::Target{.format = ColorRenderTargetFormat::k_16_16})
      .DrawVertices(Box({0, 0, 7, 10}, {}), kBoxes);
  gpu.Run(EndQuery(stream, record));
  EXPECT_EQ(Count(gpu, record), 120u);
}

TEST(OcclusionQueries, GoOnWhenTheHeapHasBeenUsedUp) {
  constexpr uint32_t kCount = 8200;
  TestBackend gpu;
  const uint32_t records = gpu.arena().Allocate(kCount * 32);
  cmd::Stream stream = BeginScene(gpu.arena()).Set(gpu.arena().PutVertices(Box({0, 0, 64, 1}, {})));
  for (uint32_t i = 0; i < kCount; ++i) {
    stream.CountSamples(records + i * 32)
        .Set(cmd::Scissor{{0, 0, static_cast<int32_t>(i % 61), 1}})
        .Draw({kBoxes, 3});
    EndQuery(stream, records + i * 32);
  }
  gpu.Run(stream);
  for (uint32_t i = 0; i < kCount; ++i) ASSERT_EQ(Count(gpu, records + i * 32), i % 61) << i;
}

TEST(OcclusionQueries, AreFakedFromTheFirstThatIsNotPaired) {
  const std::function<void(TestBackend&, uint32_t record)> violations[] = {
      [](TestBackend& gpu, uint32_t record) {
        gpu.Run(gpu.NewStream().CountSamples(record).CountSamples(record));
      },
      [](TestBackend& gpu, uint32_t record) {
        gpu.Run(gpu.NewStream().CountSamples(record).CountSamples(record + 32));
      },
      [](TestBackend& gpu, uint32_t record) {
        gpu.Run(EndQuery(gpu.NewStream().CountSamples(record), record + 32));
      },
      [](TestBackend& gpu, uint32_t record) {
        gpu.Run(gpu.NewStream().CountSamples(record));  // The submission ends with the ring's run.
        gpu.Run(EndQuery(gpu.NewStream().Filler(), record));
        EXPECT_EQ(Count(gpu, record), kFake);
      },
      [](TestBackend& gpu, uint32_t) { gpu.Configure("occlusion_query_enable", "false"); }};
  for (const auto& violate : violations) {
    TestBackend gpu;
    const auto query = [&] {
      const uint32_t record = gpu.arena().Allocate(32);
      gpu.Run(EndQuery(gpu.NewStream().CountSamples(record), record));
      return Count(gpu, record);
    };
    gpu.Run(gpu.NewStream().CountSamples(0x1FFFFFF0));  // Fails as a packet, not as a violation.
    EXPECT_EQ(query(), 0u);
    violate(gpu, gpu.arena().Allocate(64));
    EXPECT_EQ(query(), kFake) << &violate - violations;
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
