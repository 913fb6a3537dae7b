/*
 * Records the GPU work that turns guest texture data into host subresources. Load takes a scratch
 * buffer, has Convert dispatch a compute shader for each stored level and layer, then has
 * CopyToTexture copy the results into the texture. The source is shared memory or, for scaled
 * keys, the scaled memory, bound anew for each region. Barriers are queued along the way and must
 * be submitted before the dispatch or copy that depends on them. Initialize has to succeed first,
 * since it makes the root signature and the pipelines used here.
 */
#include "graphics/d3d12/texture/texture_loader.h"

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <limits>

#include "graphics/d3d12/texture/scaled_resolve_memory.h"

namespace orvane::graphics::d3d12 {

namespace {

namespace util = ui::d3d12::util;

// These are indices into the parameter array in CreateRootSignature and must keep its order.
enum RootParameter : UINT { kRootConstants, kRootSource, kRootDestination };
constexpr UINT kConstantWords = sizeof(LoadConstants) / sizeof(uint32_t);

}  // namespace

bool TextureLoader::Initialize() {
  if (!CreateRootSignature()) {
    log::Error(log::gpu_category(),
               "D3D12TextureCache: Failed to create the texture loading root signature");
    return false;
  }
  for (uint32_t i = 0; i < kLoadShaderCount; ++i) {
    if (!CreatePipeline(LoadShader{i}, false)) {
      log::Error(log::gpu_category(),
                 "D3D12TextureCache: Failed to create the texture loading pipeline for shader {}",
                 i);
      return false;
    }
    // Without scaled memory no scaled pipeline is made, and GetPipeline returns null for them.
    if (scaled_memory_ && !CreatePipeline(LoadShader{i}, true)) {
      log::Error(log::gpu_category(),
                 "D3D12TextureCache: Failed to create the resolution-scaled texture loading "
                 "pipeline for shader {}",
                 i);
      return false;
    }
  }
  return true;
}

bool TextureLoader::CreateRootSignature() {
  const D3D12_DESCRIPTOR_RANGE source{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE destination{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {util::RootConstants(0, kConstantWords),
                                             util::RootTable(&source),
                                             util::RootTable(&destination)};
  root_signature_ = util::CreateRootSignature(
      command_processor_.GetD3D12Provider(),
      {.NumParameters = std::size(parameters), .pParameters = parameters});
  return root_signature_.Get();
}

bool TextureLoader::CreatePipeline(LoadShader shader, bool scaled) {
  // Not every shader exists in both kinds. A missing one is no failure; its place in the table
  // stays null.
  if (!HasLoadShader(shader, scaled)) return true;
  const std::vector<uint8_t> code = CreateLoadShader(shader, scaled);
  ComPtr<ID3D12PipelineState>& pipeline = pipelines_[scaled][static_cast<uint32_t>(shader)];
  pipeline = util::CreateComputePipeline(command_processor_.GetD3D12Provider().GetDevice(),
                                         code.data(), code.size(), root_signature_.Get());
  return pipeline.Get();
}

ID3D12PipelineState* TextureLoader::GetPipeline(LoadShader shader, bool scaled) const {
  // This value is not an index into the table, so it has to be caught before the lookup.
  if (shader == LoadShader::kUnknown) return nullptr;
  return pipelines_[scaled][static_cast<uint32_t>(shader)].Get();
}

// What can fail comes first and writes at most to the scratch buffer. The texture itself is
// touched only in CopyToTexture, which has no way to fail, and that is how a refused load leaves
// it unchanged.
bool TextureLoader::Load(D3D12Texture& texture, const LoadPlan& plan) {
  // Rows that overlap in guest memory can make a small texture huge here.
  if (plan.buffer_size > std::numeric_limits<uint32_t>::max()) return false;
  // Follows the buffer's actual state, because the release needs it: still unordered access if the
  // conversion fails, copy source otherwise.
  D3D12_RESOURCE_STATES state = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  ID3D12Resource* buffer =
      command_processor_.RequestScratchGPUBuffer(static_cast<uint32_t>(plan.buffer_size), state);
  if (!buffer) return false;

  const bool converted = Convert(texture, plan, buffer);
  if (converted) {
    // Also makes the copies wait for the shader's writes. It is only queued here; CopyToTexture
    // submits it.
    command_processor_.PushTransitionBarrier(buffer, state, D3D12_RESOURCE_STATE_COPY_SOURCE);
    state = D3D12_RESOURCE_STATE_COPY_SOURCE;
    CopyToTexture(texture, plan, buffer);
  }
  command_processor_.ReleaseScratchGPUBuffer(buffer, state);
  return converted;
}

bool TextureLoader::Convert(const D3D12Texture& texture, const LoadPlan& plan,
                            ID3D12Resource* buffer) {
  const TextureKey key = texture.key();
  const LoadShader shader = texture.host_format().GetLoadShaderIndex();
  const LoadShaderParams& params = GetLoadShaderParams(shader);

  // The destination, then the sources. Scaled memory has a view for each region.
  std::array<DescriptorHandles, 3> descriptors{};
  // Comparing the two ends is enough only while the levels of a region lie together. The loop
  // below needs that too, as it takes another descriptor whenever the region changes. There must
  // be at least one stored level.
  const bool has_two_regions =
      plan.stored_levels.front().region != plan.stored_levels.back().region;
  // With the destination this makes 3 descriptors for scaled base and mips, 2 for a single scaled
  // region or for shared memory without bindless, and 1 with bindless, where the source view
  // already exists. The array above has room for the largest case.
  const uint32_t source_count = key.scaled ? 1 + has_two_regions : !bindless_;
  if (!command_processor_.RequestOneUseViewDescriptors(1 + source_count, descriptors.data())) {
    return false;
  }

  DeferredCommandList& list = command_processor_.GetDeferredCommandList();
  command_processor_.SetExternalPipeline(GetPipeline(shader, key.scaled));
  list.SetComputeRootSignature(root_signature_.Get());
  // The view counts elements, not bytes: 1 MiB in elements of 16 bytes is 65536 of them.
  util::CreateBufferTypedUAV(
      command_processor_.GetD3D12Provider().GetDevice(), descriptors[0].cpu, buffer,
      GetUintElementFormat(params.dest_element_size_log2),
      static_cast<uint32_t>(plan.buffer_size >> params.dest_element_size_log2));
  list.SetComputeRootDescriptorTable(kRootDestination, descriptors[0].gpu);
  // Bound once for all levels. With bindless, the second descriptor was never requested, and
  // BindSharedMemory doesn't use it.
  if (!key.scaled) BindSharedMemory(params.source_element_size_log2, descriptors[1]);

  std::optional<TextureRegion> bound_region;
  const DescriptorHandles* next_descriptor = &descriptors[1];
  for (const LoadPlan::StoredLevel& level : plan.stored_levels) {
    const SharedMemory::Range range = texture.guest_range(level.region);
    // The exchange yields the region bound before, which is empty at first, so the first level
    // always binds and later ones only on a change. The descriptor advances only when a bind is
    // really tried.
    if (key.scaled && std::exchange(bound_region, level.region) != level.region &&
        !BindScaledMemory(range, params.source_element_size_log2, *next_descriptor++)) {
      return false;
    }
    // Level offsets count from the start of their region. Shared memory is bound as a whole, so
    // the region's address is added; the scaled view is made for the selected range and needs
    // nothing more.
    Dispatch(level, key.scaled ? 0 : range.start, key.array_size(), params);
  }
  return true;
}

void TextureLoader::BindSharedMemory(uint32_t element_size_log2,
                                     const DescriptorHandles& descriptor) {
  // The state that the draw will want too.
  shared_memory_.UseAs(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE |
                       D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE |
                       D3D12_RESOURCE_STATE_INDEX_BUFFER);
  // A one-use descriptor has no content yet, so the typed view is copied into it before the table
  // is set.
  if (!bindless_) shared_memory_.CopyTypedSrvDescriptor(descriptor.cpu, element_size_log2);
  command_processor_.GetDeferredCommandList().SetComputeRootDescriptorTable(
      kRootSource, bindless_
                       ? command_processor_.GetSharedMemoryUintSrvHandlePair(element_size_log2).gpu
                       : descriptor.gpu);
}

bool TextureLoader::BindScaledMemory(SharedMemory::Range range, uint32_t element_size_log2,
                                     const DescriptorHandles& descriptor) {
  // The transition and the view below take no range and apply to the one selected here, so this
  // must come first.
  if (!scaled_memory_->Select(range.start, range.length, element_size_log2)) return false;
  scaled_memory_->Transition(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  scaled_memory_->WriteSrv(descriptor.cpu, element_size_log2);
  command_processor_.GetDeferredCommandList().SetComputeRootDescriptorTable(kRootSource,
                                                                            descriptor.gpu);
  return true;
}

void TextureLoader::Dispatch(const LoadPlan::StoredLevel& level, uint32_t source_offset,
                             uint32_t layer_count, const LoadShaderParams& params) {
  DeferredCommandList& list = command_processor_.GetDeferredCommandList();
  // Binding a source only queues its transition, which has to precede the first dispatch that
  // reads it.
  command_processor_.SubmitBarriers();
  // A copy, since the offsets move on with each layer while the plan stays as it is.
  LoadConstants constants = level.constants;
  constants.guest_offset += source_offset;
  const auto [width, height, depth] = constants.size_blocks;
  // Each thread handles a power of two of blocks in a row: with a log2 of 2 a group spans four
  // times its thread count. Rounding up below keeps the last, partly filled group, and depth takes
  // one group per slice.
  const uint32_t blocks_per_group_x = kLoadThreadsPerGroupX << params.guest_blocks_per_thread_log2;
  for (uint32_t layer = 0; layer < layer_count; ++layer) {
    list.SetComputeRoot32BitConstants(kRootConstants, kConstantWords, &constants, 0);
    list.Dispatch(DivideRoundingUp(width, blocks_per_group_x),
                  DivideRoundingUp(height, kLoadThreadsPerGroupY), depth);
    constants.guest_offset += level.guest_layer_stride;
    // The cast loses nothing, as Load has refused buffers whose size doesn't fit 32 bits.
    constants.host_offset += static_cast<uint32_t>(level.host_layer_stride);
  }
}

void TextureLoader::CopyToTexture(D3D12Texture& texture, const LoadPlan& plan,
                                  ID3D12Resource* buffer) {
  texture.MarkUsed();
  texture.Transition(D3D12_RESOURCE_STATE_COPY_DEST);
  // Submits both the texture's transition and that of the buffer, which Load queued.
  command_processor_.SubmitBarriers();

  const TextureKey key = texture.key();
  for (const LoadPlan::LevelCopy& copy : plan.copies) {
    const LoadPlan::StoredLevel& stored = plan.stored_levels[copy.stored_level];
    // Made anew for each copy, because the layer loop moves its offset. Copies may share a stored
    // level, each taking its own box from it.
    D3D12_TEXTURE_COPY_LOCATION source = util::InBuffer(buffer, stored.footprint);
    for (uint32_t layer = 0; layer < key.array_size(); ++layer) {
      const D3D12_TEXTURE_COPY_LOCATION destination =
          util::InTexture(texture.resource(), layer * key.level_count() + copy.level);
      command_processor_.GetDeferredCommandList().CopyTextureRegion(&destination, copy.x, copy.y, 0,
                                                                    &source, &copy.box);
      source.PlacedFootprint.Offset += stored.host_layer_stride;
    }
  }
}

}  // namespace orvane::graphics::d3d12
