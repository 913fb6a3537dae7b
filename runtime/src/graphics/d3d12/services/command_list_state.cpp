/*
 * Stands between the users of the deferred command list and the list, and records a state only
 * when it differs from the last one recorded. A change of descriptor heaps or of the root
 * signature also drops the known root parameters, so those two have to be set before constant
 * buffers and tables.
 */
#include "graphics/d3d12/services/command_list_state.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <bit>
#include <utility>

namespace orvane::graphics::d3d12 {
namespace {

bool AreEqual(const D3D12_VIEWPORT& a, const D3D12_VIEWPORT& b) {
  return a.TopLeftX == b.TopLeftX && a.TopLeftY == b.TopLeftY && a.Width == b.Width &&
         a.Height == b.Height && a.MinDepth == b.MinDepth && a.MaxDepth == b.MaxDepth;
}

bool AreEqual(const D3D12_RECT& a, const D3D12_RECT& b) {
  return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

template <typename Known, typename Value>
bool Change(Known& known, const Value& value) {
  // The exchange stores the new value and gives back the old one to compare. An empty optional is
  // unequal to any value, so the first one after Forget is recorded.
  return std::exchange(known, value) != value;
}

}  // namespace

void CommandListState::SetViewport(const D3D12_VIEWPORT& viewport) {
  if (known_.viewport && AreEqual(*known_.viewport, viewport)) return;
  known_.viewport = viewport;
  list_.RSSetViewports(viewport);
}

void CommandListState::SetScissorRect(const D3D12_RECT& rect) {
  if (known_.scissor && AreEqual(*known_.scissor, rect)) return;
  known_.scissor = rect;
  list_.RSSetScissorRects(rect);
}

void CommandListState::SetBlendFactor(const std::array<float, 4>& factor) {
  // Comparing bits lets a NaN equal itself, where as a float it would be recorded every time. 0.0
  // and -0.0 count as different.
  if (Change(known_.blend_factor_bits, std::bit_cast<std::array<uint32_t, 4>>(factor))) {
    list_.OMSetBlendFactor(factor.data());
  }
}

void CommandListState::SetStencilReference(uint32_t reference) {
  if (Change(known_.stencil_reference, reference)) list_.OMSetStencilRef(reference);
}

void CommandListState::SetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  if (Change(known_.topology, topology)) list_.IASetPrimitiveTopology(topology);
}

void CommandListState::SetPipeline(ID3D12PipelineState* pipeline) {
  if (Change(known_.pipeline, pipeline)) list_.SetPipelineState(pipeline);
}

void CommandListState::SetPendingPipeline(const std::atomic<ID3D12PipelineState*>* place) {
  // What is compared is the address of the place, not the pipeline in it, so it doesn't matter
  // here whether the pipeline exists yet.
  if (Change(known_.pipeline, place)) list_.SetPendingPipelineState(place);
}

void CommandListState::SetDescriptorHeaps(ID3D12DescriptorHeap* views,
                                          ID3D12DescriptorHeap* samplers) {
  // Both heaps are recorded even if only one differs, because the call replaces the whole set.
  if (views == known_.view_heap && samplers == known_.sampler_heap) return;
  known_.view_heap = views;
  known_.sampler_heap = samplers;
  list_.SetDescriptorHeaps(views, samplers);
  // Tables are undefined after any change of heaps.
  ForgetRootParameters();
}

void CommandListState::SetGraphicsRootSignature(ID3D12RootSignature* signature) {
  // Setting the same signature keeps the root arguments, so what is known of them stays valid.
  if (!Change(known_.root_signature, signature)) return;
  list_.SetGraphicsRootSignature(signature);
  ForgetRootParameters();
}

void CommandListState::RecordConstantBuffer(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
  // Constant buffers and tables share this array, by parameter index, which must be below
  // kMaxRootParameters.
  known_.root_parameters[parameter] = address;
  list_.SetGraphicsRootConstantBufferView(parameter, address);
}

void CommandListState::RecordTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
  known_.root_parameters[parameter] = table.ptr;
  list_.SetGraphicsRootDescriptorTable(parameter, table);
}

}  // namespace orvane::graphics::d3d12
