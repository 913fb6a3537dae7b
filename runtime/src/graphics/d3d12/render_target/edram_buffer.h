// The buffer that has the EDRAM's own layout, with its views, its state, and what kind of writes to
// it have not yet met a barrier. The render target cache owns it.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/registers/edram_layout.h>
#include <orvane/ui/d3d12/d3d12_api.h>

namespace orvane::graphics::d3d12 {

// In the order of the bindless heap.
enum class EdramView : uint32_t {
  kRawSrv,
  kUint32Srv,
  kUint64Srv,
  kUint128Srv,
  kRawUav,
  kUint32Uav,
  kUint64Uav,
  kUint128Uav,
};
// Elements have 4, 8 or 16 bytes.
constexpr EdramView GetTypedEdramSrv(uint32_t element_size_log2) {
  return EdramView{static_cast<uint32_t>(EdramView::kUint32Srv) + element_size_log2 - 2};
}
constexpr EdramView GetTypedEdramUav(uint32_t element_size_log2) {
  return EdramView{static_cast<uint32_t>(EdramView::kUint32Uav) + element_size_log2 - 2};
}

// The later needs a barrier wherever the earlier does.
enum class EdramWriteState : uint32_t {
  kClean,
  kRovWrites,  // Of draws, which the interlock orders among themselves.
  kComputeWrites,
};

class EdramBuffer {
 public:
  explicit EdramBuffer(D3D12CommandServices& services) : services_(services) {}
  // Logs why it failed.
  bool Initialize(const EdramLayout& layout);

  ID3D12Resource* resource() const { return buffer_.Get(); }
  // Not visible to shaders.
  D3D12_CPU_DESCRIPTOR_HANDLE GetView(EdramView view) const;
  void CopyView(EdramView view, D3D12_CPU_DESCRIPTOR_HANDLE handle) const;

  EdramWriteState write_state() const { return write_state_; }
  // The boundary between submissions orders everything.
  void BeginSubmission() { write_state_ = EdramWriteState::kClean; }

  // These leave their barriers in the queue.
  void TransitionEdramBuffer(D3D12_RESOURCE_STATES state);
  // Readies it for unordered access that must wait for writes of that kind or a later one.
  void CommitEdramBufferUAVWrites(EdramWriteState at_least = EdramWriteState::kRovWrites);
  void MarkEdramBufferModified(EdramWriteState state);

 private:
  D3D12CommandServices& services_;
  ComPtr<ID3D12Resource> buffer_;
  ComPtr<ID3D12DescriptorHeap> views_;
  D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  EdramWriteState write_state_ = EdramWriteState::kClean;
};

}  // namespace orvane::graphics::d3d12
