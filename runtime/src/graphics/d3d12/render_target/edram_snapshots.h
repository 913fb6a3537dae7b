// Moves the whole EDRAM between the GPU and traces. Only without resolution scaling.
#pragma once

#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <optional>

#include "cache_context.h"

namespace orvane::graphics {
class TraceWriter;
}

namespace orvane::graphics::d3d12 {

class D3D12RenderTarget;

class EdramSnapshots {
 public:
  using Upload = ui::d3d12::D3D12UploadBufferPool::Allocation;

  explicit EdramSnapshots(RenderTargetContext& context) : context_(context) {}

  void CompletedSubmissionUpdated();

  // In this order; the last once the submission has completed.
  bool PrepareDownload();
  void SubmitDownload();
  void CompleteDownload(TraceWriter& trace_writer);

  // Room for one snapshot.
  Upload RequestUpload();
  void RestoreBuffer(const void* snapshot, const Upload& upload);
  // The target has 32 bits in a pixel, and all tiles.
  void RestoreTarget(const void* snapshot, const Upload& upload, D3D12RenderTarget& target);

 private:
  RenderTargetContext& context_;
  ComPtr<ID3D12Resource> download_buffer_;
  std::optional<ui::d3d12::D3D12UploadBufferPool> upload_pool_;
};

}  // namespace orvane::graphics::d3d12
