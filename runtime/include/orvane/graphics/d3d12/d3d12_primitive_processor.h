// The primitive processor's index buffers on Direct3D 12: the built-in one, uploaded with the first
// submission, and converted ones from a pool that follows the frames. The command processor owns it
// and tells it of submissions and frames, on the GPU's own thread.
#pragma once

#include <orvane/graphics/primitives/primitive_processor.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <memory>
#include <optional>
#include <vector>

namespace orvane::ui::d3d12 {
class D3D12UploadBufferPool;
}

namespace orvane::graphics::d3d12 {

class D3D12CommandServices;

class D3D12PrimitiveProcessor final : public PrimitiveProcessor {
 public:
  D3D12PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                          TraceWriter& trace_writer, SharedMemory& shared_memory,
                          D3D12CommandServices& command_processor);
  ~D3D12PrimitiveProcessor() override;

  bool Initialize();
  void Shutdown();
  // Gives back the pool's memory. The GPU is idle, and no frame is open.
  void ClearCache();

  void CompletedSubmissionUpdated();
  void BeginSubmission();
  void BeginFrame();
  void EndFrame();

  // For the handle of a host draw, by its source.
  D3D12_GPU_VIRTUAL_ADDRESS GetBuiltinIndexBufferGpuAddress(size_t handle) const {
    return builtin_gpu_address_ + handle;
  }
  D3D12_GPU_VIRTUAL_ADDRESS GetConvertedIndexBufferGpuAddress(size_t handle) const {
    return frame_converted_addresses_[handle];
  }

 private:
  bool InitializeBuiltinIndexBuffer(size_t size_bytes, std::function<void(void*)> fill) override;
  void* RequestConvertedIndexBuffer(xenos::IndexFormat index_format, uint32_t index_count,
                                    bool coalign_for_simd, uint32_t coalignment_original_address,
                                    size_t& handle_out) override;

  D3D12CommandServices& command_processor_;

  ComPtr<ID3D12Resource> builtin_buffer_;
  D3D12_GPU_VIRTUAL_ADDRESS builtin_gpu_address_ = 0;
  ComPtr<ID3D12Resource> builtin_upload_;  // Until its copy has completed.
  std::optional<uint64_t> builtin_upload_submission_;

  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> converted_pool_;
  std::vector<D3D12_GPU_VIRTUAL_ADDRESS> frame_converted_addresses_;
};

}  // namespace orvane::graphics::d3d12
