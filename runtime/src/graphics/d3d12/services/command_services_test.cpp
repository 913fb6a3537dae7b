/*
 * Drives the services through submissions and frames on a device whose faults can be staged, and
 * checks what is completed, recycled, logged or recorded. TestServices supplies the services and
 * their hooks, while the compat functions make creation fail, remove the device or count captures.
 * Work completes here only when something waits for it, so submission and frame numbers can be
 * compared exactly. The last tests cover the layout and caching of root signatures.
 */
#include <gmock/gmock.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <cmath>

#include "graphics/d3d12/services/bindless_heaps.h"
#include "graphics/d3d12/services/root_signatures.h"
#include "graphics/d3d12/services/testing/test_services.h"
#include "testing/captured_log.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;

constexpr auto kCopyDest = D3D12_RESOURCE_STATE_COPY_DEST;
constexpr auto kCopySource = D3D12_RESOURCE_STATE_COPY_SOURCE;

// Whether the action adds a command. What the list held before is lost.
bool Records(TestServices& services, const std::function<void()>& action) {
  services.GetDeferredCommandList().Reset();
  action();
  const bool recorded = !services.GetDeferredCommandList().empty();
  // The action's commands never reach the GPU, but the state it set still counts as set, so a
  // second call with the same action shows whether repeats are filtered.
  services.GetDeferredCommandList().Reset();
  return recorded;
}

// Each frame makes two submissions, so frame 4 opens once frame 1 is done, with submission 2 the
// last completed. Exact equality also shows that the wait goes no further than it must.
TEST(CommandServices, AFrameWaitsOnlyForTheOneThreeBack) {
  TestServices services;
  for (uint64_t frame = 1; frame <= 6; ++frame) {
    ASSERT_TRUE(services.BeginSubmission(true));
    const uint64_t completed = frame > 3 ? frame - 3 : 0;
    EXPECT_EQ(services.GetCurrentFrame(), frame);
    EXPECT_EQ(services.GetCompletedFrame(), completed);
    EXPECT_EQ(services.GetCompletedSubmission(), completed * 2);
    ASSERT_TRUE(services.EndSubmission(false) && services.BeginSubmission(true) &&
                services.EndSubmission(true));
  }
  // This submission belongs to no frame, so the swap ends it without closing one.
  ASSERT_TRUE(services.BeginSubmission(false) && services.EndSubmission(true));
  EXPECT_EQ(services.GetCurrentFrame(), 7u) << "no frame was open";
  ASSERT_TRUE(services.AwaitAllQueueOperationsCompletion() && services.BeginSubmission(true));
  // Opening frame 7 waits for frame 4 alone, but all work is done by now, so the count moves on
  // over 5 and 6.
  EXPECT_EQ(services.GetCompletedFrame(), 6u);
}

// Submission 1 is still in flight, so submission 2 needs a new allocator, whose creation is made
// to fail. The first wait completes submission 1 and leaves 2 open; the second ends 2 and
// completes it.
TEST(CommandServices, ASubmissionThatCannotEndIsNotReportedComplete) {
  TestServices services;
  testing::CapturedLog log(log::gpu_category());
  ASSERT_TRUE(services.BeginSubmission(true) && services.EndSubmission(false) &&
              services.BeginSubmission(true));
  compat::FailDeviceCreation(1);
  EXPECT_FALSE(services.AwaitAllQueueOperationsCompletion());
  EXPECT_THAT(log.lines(), ElementsAre("error: Failed to create a command allocator"));
  EXPECT_TRUE(services.AwaitAllQueueOperationsCompletion());
  EXPECT_EQ(services.GetCompletedSubmission(), 2u);
}

// Both requests come before a frame is open and are met once. Frame 1 spans submissions 1 and 2,
// so the clear at its end sees 2 completed; frame 2 clears and captures nothing.
TEST(CommandServices, CachesAreClearedAndFramesCapturedOnce) {
  TestServices services({.faults = {.has_graphics_analysis = true}});
  std::vector<uint64_t> completed_at_clear;
  services.on_clear_caches = [&] {
    completed_at_clear.push_back(services.GetCompletedSubmission());
  };
  services.ClearCaches();
  services.RequestCapture();
  ASSERT_TRUE(services.BeginSubmission(true) && services.EndSubmission(false));
  EXPECT_EQ(compat::GraphicsAnalysisCaptures().ended, 0);
  for (int i = 0; i < 2; ++i)
    ASSERT_TRUE(services.BeginSubmission(true) && services.EndSubmission(true));
  EXPECT_THAT(completed_at_clear, ElementsAre(2));
  EXPECT_EQ(compat::GraphicsAnalysisCaptures().begun, 1);
  EXPECT_EQ(compat::GraphicsAnalysisCaptures().ended, 1);
}

// With 4 operations completed, index 4 is the one at fault and the three before it are listed, so
// 0 and 5 are left out. The second call fails without logging.
TEST(CommandServices, ARemovedDeviceIsDescribedOnce) {
  TestServices services;
  testing::CapturedLog log(log::gpu_category());
  compat::RemoveDevices({.reason = DXGI_ERROR_DEVICE_HUNG,
                         .breadcrumbs = {10, 11, 12, 13, 14, 15},
                         .completed_breadcrumbs = 4,
                         .page_fault_address = 0xABC000});
  EXPECT_FALSE(services.BeginSubmission(true));
  EXPECT_FALSE(services.BeginSubmission(false));
  EXPECT_THAT(log.lines(),
              ElementsAre("error: D3D12 device removed: HRESULT 0x887A0006 - DEVICE_HUNG (TDR - "
                          "GPU command took too long)",
                          "error: DRED breadcrumb: completed 4 of 6 ops", "error:   [1] op type 11",
                          "error:   [2] op type 12", "error:   [3] op type 13",
                          "error:   [4] op type 14 <-- FAULT",
                          "error: DRED page fault at VA 0x0000000000ABC000"));
}

// The one-use pair takes 23 and 24, and the loop takes the rest of the heap.
TEST(CommandServices, BindlessViewsRunOutAndComeBack) {
  TestServices services;
  ASSERT_TRUE(services.BeginSubmission(true));
  DescriptorHandles handles[3];
  ASSERT_TRUE(services.RequestOneUseViewDescriptors(2, handles));
  EXPECT_EQ(handles[0].gpu.ptr, services.GetBindlessViewHandlePair(23).gpu.ptr);
  for (uint32_t i = 25; i < BindlessHeaps::kViewHeapSize; ++i)
    ASSERT_EQ(services.AllocateBindlessViewDescriptor(), i);
  EXPECT_EQ(services.AllocateBindlessViewDescriptor(), TestServices::kNoDescriptor);

  services.ReleaseBindlessViewDescriptor(100);
  services.ReleaseBindlessViewDescriptor(50);
  EXPECT_FALSE(services.RequestOneUseViewDescriptors(3, handles));
  EXPECT_EQ(services.AllocateBindlessViewDescriptor(), 50u);
  ASSERT_TRUE(services.EndSubmission(false) && services.BeginSubmission(true));
  // 23 and 24 belong to the submission just ended and 100 is free. The three are to be had only
  // once that submission is completed, and they need not be neighbours.
  EXPECT_FALSE(services.RequestOneUseViewDescriptors(3, handles)) << "the GPU has not run yet";
  ASSERT_TRUE(services.AwaitAllQueueOperationsCompletion());
  EXPECT_TRUE(services.RequestOneUseViewDescriptors(3, handles));
}

// The first request of a submission records the heap binding and the next finds it in place. The
// second round shows that a new submission binds again.
TEST(CommandServices, BindfulHeapsAreBoundInEverySubmission) {
  TestServices services({.bindless = false});
  DescriptorHandles handle;
  const auto request = [&] { EXPECT_TRUE(services.RequestOneUseViewDescriptors(1, &handle)); };
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(services.BeginSubmission(true));
    EXPECT_TRUE(Records(services, request));
    EXPECT_FALSE(Records(services, request));
    ASSERT_TRUE(services.EndSubmission(false));
  }
}

TEST(CommandServices, TheScratchBufferGrowsAndKeepsItsState) {
  TestServices services;
  EXPECT_EQ(services.RequestScratchGPUBuffer(1, kCopyDest), nullptr);
  ASSERT_TRUE(services.BeginSubmission(true));
  const ComPtr<ID3D12Resource> small = services.RequestScratchGPUBuffer(1, kCopyDest);
  EXPECT_EQ(small->GetDesc().Width, 16u << 20);
  EXPECT_EQ(services.RequestScratchGPUBuffer(1, kCopyDest), nullptr);
  services.ReleaseScratchGPUBuffer(small.Get(), kCopyDest);
  // The 16 MB buffer is large enough for 4 bytes, so it is lent again in the new state.
  EXPECT_EQ(services.RequestScratchGPUBuffer(4, kCopySource), small.Get());
  services.DownloadBuffer(small.Get(), 0, 4);  // The device judges the state.
  services.ReleaseScratchGPUBuffer(small.Get(), kCopySource);

  ASSERT_TRUE(services.BeginSubmission(true));
  EXPECT_EQ(services.RequestScratchGPUBuffer(20 << 20, kCopyDest)->GetDesc().Width, 32u << 20);
  // Reset on the copy returns the count without it: small itself and, until the GPU is done, the
  // queue for deletion.
  const auto references = [&] { return ComPtr<ID3D12Resource>(small).Reset(); };
  EXPECT_EQ(references(), 2u);
  ASSERT_TRUE(services.AwaitAllQueueOperationsCompletion());
  EXPECT_EQ(references(), 1u);
}

// Zero for the scissor and the stencil must be recorded the first time too, not taken as already
// set. The second submission shows that what the first one set is forgotten.
TEST(CommandServices, StateIsRecordedOncePerSubmission) {
  TestServices services;
  const std::function<void()> setters[] = {
      [&] {
        services.SetViewport({0, 0, 8, 8, 0, 1});
      },
      [&] {
        services.SetScissorRect({0, 0, 0, 0});
      },
      [&] { services.SetStencilReference(0); },
      [&] { services.SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_LINELIST); },
      [&] {
        services.SetExternalGraphicsRootSignature(
            services.GetRootSignature(nullptr, nullptr, false));
      }};
  for (int submission = 0; submission < 2; ++submission) {
    ASSERT_TRUE(services.BeginSubmission(true));
    for (const auto& set : setters) {
      EXPECT_TRUE(Records(services, set)) << &set - setters;
      EXPECT_FALSE(Records(services, set)) << &set - setters;
    }
    ASSERT_TRUE(services.EndSubmission(false));
  }
  // NaN equals nothing, itself included, so this viewport never matches the one before and is
  // recorded each time.
  for (int i = 0; i < 2; ++i)
    EXPECT_TRUE(Records(services, [&] { services.SetViewport({NAN, 0, 8, 8, 0, 1}); }));

  const auto mark = [&] { services.SetDebugMarker("{:300}", 1); };
  EXPECT_FALSE(Records(services, mark));
  services.SetDebugMarkersEnabled(true);
  EXPECT_TRUE(Records(services, mark));
}

// The first six parameters are fixed. The pixel samplers have a count of 0 and take no place, so
// the vertex textures get 7.
TEST(RootSignatures, TablesTakeTheNextFreeParameters) {
  const auto indices = GetRootBindfulExtraParameterIndices(
      {.textures_pixel = 3, .samplers_pixel = 0, .textures_vertex = 1, .samplers_vertex = 2});
  EXPECT_EQ(indices.textures_pixel, 6u);
  EXPECT_EQ(indices.samplers_pixel, std::nullopt);
  EXPECT_EQ(indices.textures_vertex, 7u);
  EXPECT_EQ(indices.samplers_vertex, 8u);
  EXPECT_EQ(indices.parameter_count, 9u);
}

// A failed entry stays null and is made anew on the next call. Tessellation is part of the key, so
// it gives a second signature and leaves the first in place.
TEST(RootSignatures, AFailureIsTriedAgainAndASuccessKept) {
  TestServices services({.bindless = false, .faults = {.binding_tier_1 = true}});
  testing::CapturedLog log(log::gpu_category());
  compat::FailDeviceCreation(1);
  EXPECT_EQ(services.GetRootSignature(nullptr, nullptr, false), nullptr);
  EXPECT_EQ(log.lines().size(), 1u);
  ID3D12RootSignature* const plain = services.GetRootSignature(nullptr, nullptr, false);
  EXPECT_NE(plain, nullptr);
  EXPECT_NE(services.GetRootSignature(nullptr, nullptr, true), plain);
  EXPECT_EQ(services.GetRootSignature(nullptr, nullptr, false), plain);
}

}  // namespace
}  // namespace orvane::graphics::d3d12
