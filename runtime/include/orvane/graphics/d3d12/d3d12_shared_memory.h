// The shared memory's buffer on Direct3D 12, through which every shader sees guest memory. It is a
// tiled resource that gets its memory in pieces of 4 MiB as they are requested or, where that is
// not possible, a committed one. The command processor owns it; used on the GPU's own thread.
// Requests and downloads record commands, so a submission is open for them.
#pragma once

#include <orvane/graphics/shared_memory/shared_memory.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <memory>
#include <vector>

namespace orvane::ui::d3d12 {
class D3D12UploadBufferPool;
}
namespace orvane::graphics {
class TraceWriter;
}

namespace orvane::graphics::d3d12 {

class D3D12CommandServices;

class D3D12SharedMemory final : public SharedMemory {
 public:
  D3D12SharedMemory(D3D12CommandServices& command_processor, memory::Memory& memory,
                    TraceWriter& trace_writer);
  ~D3D12SharedMemory() override;

  bool Initialize();
  void Shutdown();
  void ClearCache() override;
  void CompletedSubmissionUpdated();

  ID3D12Resource* GetBuffer() const { return buffer_.Get(); }
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUAddress() const { return buffer_gpu_address_; }

  // Queues the barrier that the next work needs; the caller submits it. Requests may change the
  // state, so this comes after them.
  void UseAs(D3D12_RESOURCE_STATES state);
  // After recording shaders that write the buffer: the next use for writing waits for them.
  void MarkUAVWritesCommitNeeded();

  // Views of the whole buffer. Typed ones have elements of 4, 8 or 16 bytes of unsigned words.
  void CopyRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void CopyRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void CopyTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                              uint32_t element_size_bytes_log2) const;
  void CopyTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                              uint32_t element_size_bytes_log2) const;

  // Puts GPU-written memory into the trace. When the first returns true, the caller waits for the
  // submission and calls the second.
  bool InitializeTraceSubmitDownloads();
  void InitializeTraceCompleteDownloads();
  void ResetTraceDownload();

 private:
  bool AllocateSparseHostGpuMemoryRange(uint32_t offset_allocations,
                                        uint32_t length_allocations) override;
  bool UploadRanges(std::span<const BitRun> upload_page_ranges) override;

  bool CreateBuffer();
  bool CreateViews();
  D3D12_CPU_DESCRIPTOR_HANDLE GetView(uint32_t slot) const;
  void CopyView(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t slot) const;
  bool Upload(Range range);

  D3D12CommandServices& command_processor_;
  TraceWriter& trace_writer_;

  std::vector<ComPtr<ID3D12Heap>> tile_heaps_;
  ComPtr<ID3D12Resource> buffer_;
  D3D12_GPU_VIRTUAL_ADDRESS buffer_gpu_address_ = 0;
  D3D12_RESOURCE_STATES buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  bool uav_writes_commit_needed_ = false;

  ComPtr<ID3D12DescriptorHeap> view_heap_;
  D3D12_CPU_DESCRIPTOR_HANDLE view_heap_start_{};
  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> upload_buffer_pool_;
  ComPtr<ID3D12Resource> trace_download_buffer_;
};

}  // namespace orvane::graphics::d3d12
