/*
 * Brings up the command services on a strict device for tests, and copies GPU buffers back to
 * memory for them to check.
 */
#include "graphics/d3d12/services/testing/test_services.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

TestServices::TestServices(const TestServicesOptions& options) : strict_(options.faults) {
  EXPECT_TRUE(test_provider_.Initialize() && SetupSubmissions(test_provider_, options.bindless) &&
              SetupBindings(options.pixel_shader_interlock));
}

TestServices::~TestServices() {
  // Set before the wait, unlike in Finish: what the callbacks refer to may have been destroyed
  // ahead of the services.
  is_finished_ = true;
  AwaitAllQueueOperationsCompletion();
  ShutdownServices();
}

void TestServices::Finish() {
  EXPECT_TRUE(AwaitAllQueueOperationsCompletion());
  is_finished_ = true;
}

std::vector<uint8_t> DownloadBuffer(D3D12CommandServices& services, ID3D12Resource* buffer,
                                    uint64_t offset, uint64_t size) {
  const auto readback =
      util::CreateResource(services.GetD3D12Provider(), util::kReadbackHeapProperties,
                           util::DescribeBuffer(size), D3D12_RESOURCE_STATE_COPY_DEST);
  EXPECT_TRUE(services.BeginSubmission(false));
  // Queued barriers have to be recorded ahead of the copy, or the buffer wouldn't be a copy source
  // yet.
  services.SubmitBarriers();
  services.GetDeferredCommandList().CopyBufferRegion(readback.Get(), 0, buffer, offset, size);
  EXPECT_TRUE(services.AwaitAllQueueOperationsCompletion());
  void* bytes = nullptr;
  EXPECT_EQ(readback->Map(0, nullptr, &bytes), S_OK);
  // The vector gets its own copy, since the mapping ends with the readback buffer on return.
  return {static_cast<uint8_t*>(bytes), static_cast<uint8_t*>(bytes) + size};
}

}  // namespace orvane::graphics::d3d12
