// The upload pool over buffers that stay mapped, so that a request is arithmetic only.
//
//   const auto upload = pool.Request(submission, size, alignment);
//   if (!upload) return false;
//   std::memcpy(upload.data, source, size);
//   list->CopyBufferRegion(destination, 0, upload.buffer, upload.offset, size);
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>
#include <orvane/ui/graphics_upload_buffer_pool.h>

namespace orvane::ui::d3d12 {

class D3D12Provider;

class D3D12UploadBufferPool final : public GraphicsUploadBufferPool {
 public:
  // The caller's until its submission has completed.
  struct Allocation {
    uint8_t* data = nullptr;
    size_t size = 0;                   // a multiple of the alignment
    ID3D12Resource* buffer = nullptr;  // stays the pool's
    size_t offset = 0;
    D3D12_GPU_VIRTUAL_ADDRESS gpu_address = 0;

    explicit operator bool() const { return data != nullptr; }
  };

  // The page size is rounded up to 64 KiB.
  explicit D3D12UploadBufferPool(const D3D12Provider& provider,
                                 size_t page_size = kDefaultPageSize);

  // Empty for more than a page, and when no page can be made; only the latter is logged.
  Allocation Request(uint64_t submission, size_t size, size_t alignment);
  // May give less than was asked: what is left of the page, or one whole page.
  Allocation RequestPartial(uint64_t submission, size_t size, size_t alignment);

 private:
  struct D3D12Page;

  static Allocation ToAllocation(const PageRange& range);
  std::unique_ptr<Page> CreatePageImplementation() override;

  const D3D12Provider& provider_;
};

}  // namespace orvane::ui::d3d12
