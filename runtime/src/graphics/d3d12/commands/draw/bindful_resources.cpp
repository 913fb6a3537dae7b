// Each stage gets a table of its textures and one of its samplers, written into the frame's pages.
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/commands/draw/resource_bindings.h"
#include "graphics/d3d12/services/bindful_heaps.h"
#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/fail.h"
#include "graphics/d3d12/services/root_signatures.h"

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// A table stays in use over many draws. It is written again only when its stage's contents change
// or when the heaps hand out another page, since a root table can only point into the heap that is
// bound.
class BindfulResources final : public ResourceBindings {
 public:
  BindfulResources(D3D12CommandServices& services, Caches& caches)
      : services_(services), heaps_(services.bindful_heaps()), caches_(caches) {}

  // The next request can't match this value, so it gets treated as a change of page and all tables
  // are written anew.
  void Invalidate() override { view_page_ = sampler_page_ = BindfulHeaps::kNoPage; }

  // The changes must be noted before the writing, as they decide how much space is requested. On
  // failure no root table has been set for this draw.
  bool UpdateAndBind(const DrawShaders& shaders, bool exports_memory) override {
    const BindingCounts counts = BindingCounts::Of(shaders.vertex, shaders.pixel);
    NoteChanges(vertex_, shaders.vertex, counts.textures_vertex, counts.samplers_vertex);
    NoteChanges(pixel_, shaders.pixel, counts.textures_pixel, counts.samplers_pixel);
    if (!WriteViews()) return Fail("Failed to allocate view descriptors");
    if (!WriteSamplers()) return Fail("Failed to allocate sampler descriptors");

    CommandListState& list = services_.list_state();
    list.SetRootTable(RootParameterBindful::kSharedMemoryAndEdram,
                      exports_memory ? memory_for_export_ : memory_for_reading_);
    const RootBindfulExtraParameterIndices extra = GetRootBindfulExtraParameterIndices(counts);
    // An index exists only for a stage that has such bindings, and the writing above has given
    // each of those tables a handle.
    if (extra.textures_pixel) list.SetRootTable(*extra.textures_pixel, *pixel_.textures.written);
    if (extra.samplers_pixel) list.SetRootTable(*extra.samplers_pixel, *pixel_.samplers.written);
    if (extra.textures_vertex) list.SetRootTable(*extra.textures_vertex, *vertex_.textures.written);
    if (extra.samplers_vertex) list.SetRootTable(*extra.samplers_vertex, *vertex_.samplers.written);
    return true;
  }

 private:
  struct Table {
    // A table that is already in the page needs no new space: with 3 textures, this is 3 before
    // the writing and 0 after it.
    uint32_t due_count() const { return written ? 0 : count; }

    uint32_t count = 0;  // In this draw.
    // Where the table begins in the current page; empty while it still has to be written.
    std::optional<D3D12_GPU_DESCRIPTOR_HANDLE> written;
  };
  struct Stage {
    const D3D12Shader* shader = nullptr;
    StageResources resources;
    Table textures;
    Table samplers;
  };

  // With a count of zero, nothing is compared and the shader is not dereferenced, which is what
  // allows the pixel shader to be null.
  void NoteChanges(Stage& stage, const D3D12Shader* shader, uint32_t texture_count,
                   uint32_t sampler_count) {
    stage.shader = shader;
    stage.textures.count = texture_count;
    stage.samplers.count = sampler_count;
    if (texture_count && stage.resources.UpdateTextures(*shader, *caches_.textures))
      stage.textures.written.reset();
    if (sampler_count && stage.resources.UpdateSamplers(*shader, *caches_.textures))
      stage.samplers.written.reset();
  }

  bool WriteViews() {
    // The shared memory takes a read view and a write view, and the interlock path adds the EDRAM.
    const uint32_t memory_table_size = caches_.uses_interlock() ? 3 : 2;
    // Asks for two sizes: what is due if the current page has room, and everything if a new page
    // is needed. If only the pixel shader's 3 textures changed, beside 1 vertex texture and no
    // interlock, these are 3 and 2 * 2 + 1 + 3 = 8.
    auto views = heaps_.RequestViewBindfulDescriptors(
        {view_page_, vertex_.textures.due_count() + pixel_.textures.due_count(),
         2 * memory_table_size + vertex_.textures.count + pixel_.textures.count});
    if (!views) return false;
    // Stores the new page and compares it with the old one. Handles into the old page are useless
    // now, so every table becomes due, and the memory tables, counted only in the full size, are
    // written first.
    if (std::exchange(view_page_, views->page) != views->page) {
      vertex_.textures.written = pixel_.textures.written = std::nullopt;
      WriteMemoryTables(views->run);
    }
    for (Stage* stage : {&vertex_, &pixel_}) {
      if (stage->textures.due_count() == 0) continue;
      // Must be read before the first Take, which moves the start of the run on.
      stage->textures.written = views->run.first.gpu;
      for (const HostTextureBinding& binding : stage->shader->host_texture_bindings()) {
        caches_.textures->WriteTextureSrvDescriptor(binding, views->run.Take());
      }
    }
    return true;
  }

  // The shared memory is never in the states for both of its views.
  void WriteMemoryTables(DescriptorRun& run) {
    ID3D12Device* const device = services_.GetD3D12Provider().GetDevice();
    const auto write_edram = [&] {
      if (caches_.uses_interlock())
        caches_.render_targets->CopyEdramTypedUavDescriptor(run.Take(), 2);
    };
    // With the interlock, this table takes places 0 to 2 of the run and the one for export takes 3
    // to 5. Without it, they take 0 and 1, then 2 and 3.
    memory_for_reading_ = run.first.gpu;
    caches_.shared_memory->CopyRawSrvDescriptor(run.Take());
    util::CreateBufferRawUAV(device, run.Take(), nullptr, 0);
    write_edram();
    memory_for_export_ = run.first.gpu;
    util::CreateBufferRawSRV(device, run.Take(), nullptr, 0);
    caches_.shared_memory->CopyRawUavDescriptor(run.Take());
    write_edram();
  }

  // Works like WriteViews, but there are no shared tables to put at the start of a new page.
  bool WriteSamplers() {
    const uint32_t count = vertex_.samplers.count + pixel_.samplers.count;
    // A draw without samplers asks for no page and keeps the current one, so tables written
    // earlier can still be used by later draws.
    if (count == 0) return true;
    auto samplers = heaps_.RequestSamplerBindfulDescriptors(
        {sampler_page_, vertex_.samplers.due_count() + pixel_.samplers.due_count(), count});
    if (!samplers) return false;
    // Samplers have pages of their own, so a change here leaves the texture tables as they are.
    if (std::exchange(sampler_page_, samplers->page) != samplers->page) {
      vertex_.samplers.written = pixel_.samplers.written = std::nullopt;
    }
    for (Stage* stage : {&vertex_, &pixel_}) {
      if (stage->samplers.due_count() == 0) continue;
      stage->samplers.written = samplers->run.first.gpu;
      for (const D3D12TextureCache::SamplerParameters parameters : stage->resources.samplers()) {
        caches_.textures->WriteSampler(parameters, samplers->run.Take());
      }
    }
    return true;
  }

  D3D12CommandServices& services_;
  BindfulHeaps& heaps_;
  Caches& caches_;
  uint64_t view_page_ = BindfulHeaps::kNoPage;
  uint64_t sampler_page_ = BindfulHeaps::kNoPage;
  D3D12_GPU_DESCRIPTOR_HANDLE memory_for_reading_{};
  D3D12_GPU_DESCRIPTOR_HANDLE memory_for_export_{};
  Stage vertex_;
  Stage pixel_;
};

}  // namespace

// The services and caches are kept by reference and must outlive the returned object.
std::unique_ptr<ResourceBindings> ResourceBindings::CreateBindful(D3D12CommandServices& services,
                                                                  Caches& caches) {
  return std::make_unique<BindfulResources>(services, caches);
}

}  // namespace orvane::graphics::d3d12
