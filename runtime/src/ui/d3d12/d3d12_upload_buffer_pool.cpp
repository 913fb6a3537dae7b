/*
 * Backs the generic upload page pool with D3D12 buffers that the CPU writes and the GPU reads. A
 * request goes to the base class, which finds room in a page or calls CreatePageImplementation for
 * a new one. ToAllocation then turns the range into a CPU pointer and a GPU address, both moved by
 * the same offset.
 */
#include <orvane/core/log.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::ui::d3d12 {

struct D3D12UploadBufferPool::D3D12Page final : Page {
  ComPtr<ID3D12Resource> buffer;
  uint8_t* mapping = nullptr;
  D3D12_GPU_VIRTUAL_ADDRESS gpu_address = 0;
};

// Buffers take up memory in steps of 64 KB, so the page size is rounded up to use the whole of it:
// 100000 bytes become 131072.
D3D12UploadBufferPool::D3D12UploadBufferPool(const D3D12Provider& provider, size_t page_size)
    : GraphicsUploadBufferPool(AlignUp(page_size, D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT)),
      provider_(provider) {}

D3D12UploadBufferPool::Allocation D3D12UploadBufferPool::Request(uint64_t submission, size_t size,
                                                                 size_t alignment) {
  return ToAllocation(RequestPage(submission, size, alignment));
}

D3D12UploadBufferPool::Allocation D3D12UploadBufferPool::RequestPartial(uint64_t submission,
                                                                        size_t size,
                                                                        size_t alignment) {
  return ToAllocation(RequestPartialPage(submission, size, alignment));
}

D3D12UploadBufferPool::Allocation D3D12UploadBufferPool::ToAllocation(const PageRange& range) {
  // There is no page if the request was too big or a new page could not be made.
  if (!range.page) return {};
  const auto& page = static_cast<const D3D12Page&>(*range.page);
  return {.data = page.mapping + range.offset,
          .size = range.size,
          .buffer = page.buffer.Get(),
          .offset = range.offset,
          .gpu_address = page.gpu_address + range.offset};
}

std::unique_ptr<GraphicsUploadBufferPool::Page> D3D12UploadBufferPool::CreatePageImplementation() {
  auto page = std::make_unique<D3D12Page>();
  // D3D12 requires resources on an upload heap to be created in the GENERIC_READ state and to stay
  // in it.
  page->buffer =
      util::CreateResource(provider_, util::kUploadHeapProperties,
                           util::DescribeBuffer(page_size()), D3D12_RESOURCE_STATE_GENERIC_READ);
  if (!page->buffer) {
    log::Error(log::core_category(), "Failed to create a D3D upload buffer with {} bytes",
               page_size());
    return nullptr;
  }
  // The buffer stays mapped for as long as the page lives, which D3D12 allows, so a request needs
  // no Map call.
  page->mapping = util::MapForWriting(page->buffer.Get());
  if (!page->mapping) {
    log::Error(log::core_category(), "Failed to map a D3D upload buffer with {} bytes",
               page_size());
    return nullptr;
  }
  page->gpu_address = page->buffer->GetGPUVirtualAddress();
  return page;
}

}  // namespace orvane::ui::d3d12
