/*
 * Builds and records the backend's own compute work. CreateRootSignature comes first, since
 * CreatePipeline and Dispatch both use the signature it keeps. Dispatch binds the signature,
 * constants, tables and pipeline through the deferred list and the services before it records the
 * dispatch itself.
 */
#include "graphics/d3d12/services/compute_pass.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool ComputePass::CreateRootSignature(uint32_t constant_count, std::initializer_list<View> views,
                                      const D3D12_STATIC_SAMPLER_DESC* sampler) {
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges;
  for (const View& view : views) ranges.push_back({view.type, 1, view.register_index, 0, 0});
  std::vector<D3D12_ROOT_PARAMETER> parameters = {util::RootConstants(0, constant_count)};
  // Each table points into ranges, so ranges must be full before the first address is taken;
  // growing it later could move them.
  for (const D3D12_DESCRIPTOR_RANGE& range : ranges) parameters.push_back(util::RootTable(&range));
  constant_count_ = constant_count;
  root_signature_ = util::CreateRootSignature(
      services_.GetD3D12Provider(), {.NumParameters = static_cast<UINT>(parameters.size()),
                                     .pParameters = parameters.data(),
                                     .NumStaticSamplers = sampler ? 1u : 0u,
                                     .pStaticSamplers = sampler});
  return bool{root_signature_};
}

ComPtr<ID3D12PipelineState> ComputePass::CreatePipeline(std::span<const uint8_t> shader) const {
  return util::CreateComputePipeline(services_.GetD3D12Provider().GetDevice(), shader.data(),
                                     shader.size(), root_signature_.Get());
}

void ComputePass::Dispatch(ID3D12PipelineState* pipeline, const void* constants,
                           std::initializer_list<DescriptorHandles> views, uint32_t groups_x,
                           uint32_t groups_y) const {
  DeferredCommandList& list = services_.GetDeferredCommandList();
  list.SetComputeRootSignature(root_signature_.Get());
  // Reads constant_count_ 32-bit values, so the caller's data must be at least that large.
  list.SetComputeRoot32BitConstants(0, constant_count_, constants, 0);
  // Parameter 0 is the constants, so two views go to 1 and 2.
  UINT parameter = 1;
  for (const DescriptorHandles& view : views)
    list.SetComputeRootDescriptorTable(parameter++, view.gpu);
  services_.SetExternalPipeline(pipeline);
  // The barriers must be in the list ahead of the dispatch that relies on them.
  services_.SubmitBarriers();
  list.Dispatch(groups_x, groups_y, 1);
}

}  // namespace orvane::graphics::d3d12
