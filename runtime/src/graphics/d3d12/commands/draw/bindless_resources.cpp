// Shaders index the two heaps; each stage gets a constant buffer with the indices of its bindings.
#include "graphics/d3d12/commands/draw/constant_buffers.h"
#include "graphics/d3d12/commands/draw/resource_bindings.h"
#include "graphics/d3d12/services/bindless_heaps.h"
#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/root_signatures.h"

namespace orvane::graphics::d3d12 {
namespace {

// Samplers of both stages are placed before an index of either is written, because a full sampler
// heap is replaced as a whole and slots found earlier then mean nothing.
class BindlessResources final : public ResourceBindings {
 public:
  BindlessResources(D3D12CommandServices& services, D3D12TextureCache& textures)
      : services_(services), heaps_(services.bindless_heaps()), textures_(textures) {}

  // Clearing the two flags is enough: it makes PlaceSamplers look up each slot again and
  // WriteIndices upload a new buffer.
  void Invalidate() override { vertex_.indices.up_to_date = pixel_.indices.up_to_date = false; }

  bool UpdateAndBind(const DrawShaders& shaders, bool exports_memory) override {
    NoteChanges(vertex_, shaders.vertex);
    NoteChanges(pixel_, shaders.pixel);
    if (!PlaceSamplers(vertex_) || !PlaceSamplers(pixel_)) {
      // Those of one draw are far fewer than an empty heap holds.
      Invalidate();
      // Both stages are placed again, even one that had succeeded, since its slots belonged to the
      // heap that has just been replaced.
      if (!heaps_.ReplaceSamplerHeap() || !PlaceSamplers(vertex_) || !PlaceSamplers(pixel_))
        return false;
    }
    if (!WriteIndices(vertex_) || !WriteIndices(pixel_)) return false;

    using Root = RootParameterBindless;
    CommandListState& list = services_.list_state();
    // A draw that exports memory uses the shared memory as an unordered access view, so its
    // shaders get a null view in place of the readable one.
    const auto memory =
        exports_memory ? SystemBindlessView::kNullRawSrv : SystemBindlessView::kSharedMemoryRawSrv;
    list.SetRootTable(Root::kSharedMemory, services_.GetSystemBindlessViewHandlePair(memory).gpu);
    list.SetRootConstantBuffer(Root::kDescriptorIndicesPixel, pixel_.indices.address);
    list.SetRootConstantBuffer(Root::kDescriptorIndicesVertex, vertex_.indices.address);
    list.SetRootTable(Root::kSamplerHeap, heaps_.samplers().first.gpu);
    list.SetRootTable(Root::kViewHeap, heaps_.views().first.gpu);
    return true;
  }

 private:
  struct Stage {
    const D3D12Shader* shader = nullptr;  // The draw's, if it has any bindings.
    StageResources resources;
    std::vector<uint32_t> sampler_indices;
    ConstantBufferBinding indices;
  };

  // A stage without bindings returns early and keeps its resources and index buffer, so they can
  // still serve when the earlier shader comes back.
  void NoteChanges(Stage& stage, const D3D12Shader* shader) {
    const bool has_bindings = shader && !(shader->host_texture_bindings().empty() &&
                                          shader->host_sampler_bindings().empty());
    stage.shader = has_bindings ? shader : nullptr;
    if (!has_bindings) return;
    // The two updates stay separate statements, because joining them with `||` would skip the
    // samplers whenever a texture has changed.
    if (stage.resources.UpdateTextures(*shader, textures_)) stage.indices.up_to_date = false;
    if (stage.resources.UpdateSamplers(*shader, textures_)) stage.indices.up_to_date = false;
  }

  // False when the heap is full.
  bool PlaceSamplers(Stage& stage) {
    if (stage.indices.up_to_date || !stage.shader) return true;
    stage.sampler_indices.clear();
    for (const D3D12TextureCache::SamplerParameters parameters : stage.resources.samplers()) {
      const auto slot = heaps_.PlaceSampler(parameters.value());
      if (!slot) return false;
      // A slot that was found again keeps its descriptor, so just a new one is written.
      if (slot->is_new) textures_.WriteSampler(parameters, heaps_.samplers()[slot->index].cpu);
      stage.sampler_indices.push_back(slot->index);
    }
    return true;
  }

  bool WriteIndices(Stage& stage) {
    if (stage.indices.up_to_date) return true;
    if (!stage.shader) {
      // The root parameter needs a buffer all the same, and it is good for no shader that reads it.
      stage.resources = {};
      return stage.indices.Renew(services_, sizeof(uint32_t)) != nullptr;
    }
    const std::vector<HostTextureBinding>& textures = stage.shader->host_texture_bindings();
    const std::vector<HostSamplerBinding>& samplers = stage.shader->host_sampler_bindings();
    // One word for each binding: two textures and one sampler take 12 bytes.
    auto* const indices = reinterpret_cast<uint32_t*>(
        stage.indices.Renew(services_, sizeof(uint32_t) * (textures.size() + samplers.size())));
    if (!indices) return false;
    for (const HostTextureBinding& binding : textures) {
      // The index is counted from kNullTexture2DArray, so that view itself would be stored as 0.
      indices[binding.bindless_descriptor_index] =
          textures_.GetTextureBindlessSrvIndex(binding) -
          static_cast<uint32_t>(SystemBindlessView::kNullTexture2DArray);
    }
    for (size_t i = 0; i < samplers.size(); ++i) {
      // This relies on sampler_indices having one entry for each sampler binding of the shader, in
      // the same order.
      indices[samplers[i].bindless_descriptor_index] = stage.sampler_indices[i];
    }
    return true;
  }

  D3D12CommandServices& services_;
  BindlessHeaps& heaps_;
  D3D12TextureCache& textures_;
  Stage vertex_;
  Stage pixel_;
};

}  // namespace

std::unique_ptr<ResourceBindings> ResourceBindings::CreateBindless(D3D12CommandServices& services,
                                                                   Caches& caches) {
  return std::make_unique<BindlessResources>(services, *caches.textures);
}

}  // namespace orvane::graphics::d3d12
