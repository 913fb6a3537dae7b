// The views that a run of draws or dispatches binds. Asking for descriptors may change the bound
// heap, so all views are added first and made visible to shaders at once, each only once. The
// render target cache owns one batch, whose lists keep their memory.
#pragma once

#include <vector>

#include "edram_buffer.h"

namespace orvane::graphics::d3d12 {

class ViewBatch {
 public:
  ViewBatch(D3D12CommandServices& services, const EdramBuffer& edram)
      : services_(services), edram_(edram) {}

  void Clear() { sources_.clear(); }
  void Add(D3D12_CPU_DESCRIPTOR_HANDLE view);
  void Add(EdramView view);
  // With one more descriptor, if asked, for the caller to write. False when there are not enough.
  bool MakeVisible(bool with_spare = false);

  // Of views that were added.
  D3D12_GPU_DESCRIPTOR_HANDLE operator[](D3D12_CPU_DESCRIPTOR_HANDLE view) const;
  D3D12_GPU_DESCRIPTOR_HANDLE operator[](EdramView view) const;
  DescriptorHandles spare() const { return visible_.back(); }

 private:
  size_t Find(D3D12_CPU_DESCRIPTOR_HANDLE view) const;

  D3D12CommandServices& services_;
  const EdramBuffer& edram_;
  std::vector<D3D12_CPU_DESCRIPTOR_HANDLE> sources_;
  std::vector<DescriptorHandles> visible_;
};

}  // namespace orvane::graphics::d3d12
