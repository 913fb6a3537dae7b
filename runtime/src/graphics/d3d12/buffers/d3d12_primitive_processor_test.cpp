/*
 * Tests the D3D12 side of index processing on a device that runs on the processor, so results can
 * be read through their GPU addresses. The fixture ties the services' callbacks to the primitive
 * processor, and thus opening and closing submissions in a test drives the upload, the frames and
 * the release of memory. HandleOf runs one draw and gives the handle of its indices, which the
 * tests turn into an address.
 */
#include <orvane/graphics/d3d12/d3d12_primitive_processor.h>

#include <gmock/gmock.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include "graphics/d3d12/deferred/testing/recording_list.h"
#include "graphics/d3d12/services/testing/test_services.h"
#include "graphics/primitives/testing/draw_test.h"
#include "graphics/shared_memory/testing/recording_shared_memory.h"
#include "testing/captured_log.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using enum xenos::PrimitiveType;

// The device on the processor has its buffers at the addresses that it gives for them.
template <typename Index>
std::vector<Index> IndicesAt(D3D12_GPU_VIRTUAL_ADDRESS address, size_t count) {
  return {reinterpret_cast<const Index*>(address), reinterpret_cast<const Index*>(address) + count};
}

class D3D12PrimitiveProcessorTest : public DrawTest {
 protected:
  D3D12PrimitiveProcessorTest() {
    EXPECT_TRUE(processor_.Initialize());
    services_.on_submission_opened = [&] { processor_.BeginSubmission(); };
    services_.on_frame_opened = [&] { processor_.BeginFrame(); };
    services_.on_frame_closing = [&] { processor_.EndFrame(); };
    services_.on_submissions_completed = [&] { processor_.CompletedSubmissionUpdated(); };
  }
  // Finishes while the processor still exists, as the callbacks set above call into it.
  ~D3D12PrimitiveProcessorTest() override { services_.Finish(); }

  size_t HandleOf(const Draw& draw) {
    services_.BeginSubmission(true);
    Set(draw);
    PrimitiveProcessor::HostDraw result;
    EXPECT_TRUE(processor_.Process(result));
    return result.index_buffer_handle;
  }

  TestServices services_;
  RecordingSharedMemory shared_{*memory_};
  // Declared last because it holds references to the members before it, and so it is destroyed
  // first.
  D3D12PrimitiveProcessor processor_{registers_, *memory_, trace_, shared_, services_};
};

TEST_F(D3D12PrimitiveProcessorTest, TheFirstSubmissionUploadsTheBuiltinBuffer) {
  // Four vertices of a fan make the triangles 1, 2, 0 and 2, 3, 0.
  const auto address =
      processor_.GetBuiltinIndexBufferGpuAddress(HandleOf({.type = kTriangleFan, .count = 4}));
  services_.EndSubmission(false);
  services_.BeginSubmission(true);
  // The copy belongs to the first submission, so the second must not contain another.
  RecordingList second;
  services_.GetDeferredCommandList().Execute(&second, nullptr);
  EXPECT_THAT(second.calls, ::testing::Not(::testing::Contains(HasSubstr("CopyResource"))));
  services_.AwaitAllQueueOperationsCompletion();
  EXPECT_THAT(IndicesAt<uint16_t>(address, 6), ElementsAre(1, 2, 0, 2, 3, 0));
  // The largest fan has 65,535 indices and 65,533 triangles: times 3 indices of 2 bytes that is
  // 393,198 bytes, and the last 6 hold the final triangle.
  EXPECT_THAT(IndicesAt<uint16_t>(address + 393'198 - 6, 3), ElementsAre(65533, 65534, 0));
}

TEST_F(D3D12PrimitiveProcessorTest, ConvertedBuffersAreAlignedLikeTheirSourceAndLastForTheFrame) {
  for (int frame = 0; frame < 2; ++frame) {
    // Index 7 is the reset here and must become 0xFFFF, which 16 bits can hold because no real
    // index has that value.
    EXPECT_EQ(HandleOf({.indices = {1, 7, 2}, .endian = 0, .reset_index = 7, .base = kBlock + 6}),
              0u);
    // Here 0xFFFF is a real index, so the result has to widen to 32 bits with 0xFFFFFFFF as the
    // reset.
    EXPECT_EQ(HandleOf({.indices = {0xFFFF, 7}, .endian = 0, .reset_index = 7, .base = kBlock + 6}),
              1u);
    EXPECT_EQ(HandleOf({.type = kLineLoop, .indices = {1}}), 2u);
    const auto narrow = processor_.GetConvertedIndexBufferGpuAddress(0);
    const auto wide = processor_.GetConvertedIndexBufferGpuAddress(1);
    // The remainder matches the source at kBlock + 6. The wide copy cannot follow it, since its
    // indices need a multiple of 4.
    EXPECT_EQ(narrow % 16, 6u);
    ASSERT_EQ(wide % 4, 0u);
    EXPECT_THAT(IndicesAt<uint16_t>(narrow, 3), ElementsAre(1, 0xFFFF, 2));
    EXPECT_THAT(IndicesAt<uint32_t>(wide, 2), ElementsAre(0xFFFF, 0xFFFFFFFF));
    // Closes the frame, after which the second pass must get handles 0, 1 and 2 once more.
    services_.EndSubmission(true);
  }
}

TEST_F(D3D12PrimitiveProcessorTest, SetUpSaysWhatFailed) {
  // The constructor has already set the processor up, so that is undone first.
  processor_.Shutdown();
  for (const auto& [n, message] :
       {std::pair(1, "GPU resource with 393198 bytes"), {2, "upload resource with 393198 bytes"}}) {
    const testing::CapturedLog log(log::gpu_category());
    // Makes the n-th creation fail: the GPU's buffer comes first and the upload buffer second.
    compat::FailDeviceCreation(n);
    EXPECT_FALSE(processor_.Initialize());
    EXPECT_THAT(log.lines(), ElementsAre(HasSubstr(message)));
  }
  // Failed attempts must leave nothing behind that stops a later one.
  EXPECT_TRUE(processor_.Initialize());
}

}  // namespace
}  // namespace orvane::graphics::d3d12
