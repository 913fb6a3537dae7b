#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "graphics/testing/recording_gpu.h"

namespace orvane::graphics::cmd {
TEST(PacketsTest, ATriangleIsDrawnResolvedAndSwapped) {
  RecordingGpu gpu;
  const Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
  gpu.Run(gpu.NewStream().Set(Target{}).DrawVertices({{}, {}, {}}).Resolve(frame).Swap(frame));
  gpu.ring().Finish();
  EXPECT_THAT(gpu.backend().TakeCalls(),
              ::testing::ElementsAre(
                  BackendCall(DrawingCall{xenos::PrimitiveType::kTriangleList, 3}),
                  BackendCall(PlainCall::kCopy), BackendCall(SwapCall{frame.address, 64, 64})));
}
}  // namespace orvane::graphics::cmd
