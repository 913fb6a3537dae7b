/*
 * Creates descriptor heaps and gets from handles back to descriptors. WriteDescriptor stores into
 * the slot a handle points to, and ReadTarget copies a target out again, so the heap must outlive
 * its handles. From checks a handle against one heap's range; the other two check only for null.
 */
#include "descriptors.h"

#include "d3d12/report.h"

namespace compat::d3d12 {

// Slots are overwritten and copied freely, so a descriptor must own nothing that needs a
// destructor.
static_assert(std::is_trivially_copyable_v<Descriptor>);

HRESULT DescriptorHeap::Create(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id,
                               void** heap) {
  constexpr UINT kMostDescriptors = 1'000'000;
  // For 0 the subtraction wraps to the largest UINT, so one comparison catches both none and too
  // many.
  if (!description || description->NumDescriptors - 1 >= kMostDescriptors) {
    return Refuse(E_INVALIDARG, "CreateDescriptorHeap: %u descriptors",
                  description ? description->NumDescriptors : 0);
  }
  const bool is_visible = description->Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE;
  // RTV and DSV are the last heap types, after those that shaders can use.
  if (is_visible && description->Type >= D3D12_DESCRIPTOR_HEAP_TYPE_RTV) {
    return Refuse(E_INVALIDARG, "CreateDescriptorHeap: shaders see no render targets");
  }
  return HandOut(new DescriptorHeap(description->NumDescriptors, is_visible), id, heap);
}

std::span<const Descriptor> DescriptorHeap::From(uint64_t handle) const {
  const auto begin = reinterpret_cast<uint64_t>(descriptors_.data());
  const uint64_t index = (handle - begin) / sizeof(Descriptor);
  // A handle below the start has made the index wrap around, so it is checked separately.
  if (handle < begin || index >= descriptors_.size()) return {};
  return std::span(descriptors_).subspan(index);
}

void WriteDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle, const Descriptor& descriptor) {
  if (handle.ptr) {
    *reinterpret_cast<Descriptor*>(handle.ptr) = descriptor;
  } else {
    Report("a view without a place in a descriptor heap");
  }
}

TargetView ReadTarget(D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  const auto* descriptor = reinterpret_cast<const Descriptor*>(handle.ptr);
  const auto* target = descriptor ? std::get_if<TargetView>(descriptor) : nullptr;
  if (target) return *target;
  Report("a render target or depth buffer whose descriptor is none");
  // The empty target has no texture, which makes ClearColor and ClearDepthStencil return at once.
  return {};
}

}  // namespace compat::d3d12
