/*
 * Records the compute dispatches that move resolved pixels out of the EDRAM buffer. Initialize has
 * to succeed first, as it makes the root signature and the pipelines that Copy binds. Copy then
 * readies the destination memory, gets views of both sides, moves the buffers to their states,
 * dispatches, and reports the written range to the caches. A step that fails ends the copy before
 * its dispatch. The views and the command list belong to the shared context, so each copy starts
 * its batch of views anew.
 */
#include "resolve_copies.h"

#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/platform/bits.h>

#include <algorithm>
#include <vector>

#include "shaders/edram_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {
// The values are positions in the list that Initialize gives to CreateRootSignature, so the two
// have to keep the same order.
enum RootParameter : uint32_t { kConstants, kDest, kSource };
}

// With scaling, the bool counts as 1 and the last word of the constants is left out. The root
// signature and Copy both take the count from here, so they agree.
uint32_t ResolveCopies::constant_count() const {
  return sizeof(draw_util::CopyShaderConstants) / sizeof(uint32_t) - context_.is_scaled();
}

bool ResolveCopies::Initialize() {
  root_signature_ =
      CreateRootSignature(context_.provider(), {{RootBinding::kConstants, 0, constant_count()},
                                                {RootBinding::kUav, 0},
                                                {RootBinding::kSrv, 0}});
  if (!root_signature_) return Fail("Failed to create the resolve copy root signature");
  for (uint32_t i = 0; i < pipelines_.size(); ++i) {
    const draw_util::CopyShaderIndex index{i};
    const char* const name = draw_util::GetCopyShaderInfo(index).name;
    // The position is the shader's index, by which Copy finds the pipeline again.
    pipelines_[i] = CreateComputePipeline(context_.provider(),
                                          BuildResolveCopyShader(index, context_.is_scaled()),
                                          root_signature_.Get(), name);
    if (!pipelines_[i]) return Fail("Failed to create {} resolve copy pipeline", name);
  }
  return true;
}

bool ResolveCopies::RequestDestination(const draw_util::ResolveInfo& resolve,
                                       D3D12SharedMemory& shared_memory,
                                       D3D12TextureCache& texture_cache) const {
  const uint32_t start = resolve.copy_dest_extent_start, length = resolve.copy_dest_extent_length;
  if (!context_.is_scaled()) return shared_memory.RequestRange(start, length);
  // The memory has to be committed before pages in it are filled, and the window is selected last
  // because the later steps work on the current one. It runs from the base, not from the start of
  // the extent: base 0x1000 and an extent of 0x2000 bytes at 0x3000 give 0x4000 bytes.
  return texture_cache.EnsureScaledResolveMemoryCommitted(start, length) &&
         FillRestOfPages(resolve, texture_cache) &&
         texture_cache.SelectScaledResolveWindow(resolve.copy_dest_base,
                                                 start + length - resolve.copy_dest_base);
}

// Adds up the bytes that the resolve will write in each page, then fills the pages that fall
// short, before the copy writes over them.
bool ResolveCopies::FillRestOfPages(const draw_util::ResolveInfo& resolve,
                                    D3D12TextureCache& texture_cache) {
  constexpr uint32_t kPageSize = 1 << TextureKey::kPageSizeLog2;
  const uint32_t start = resolve.copy_dest_extent_start, length = resolve.copy_dest_extent_length;
  const uint32_t pixel_size_log2 = resolve.pixel_size_log2();
  if (texture_cache.RangeIsAllScaled(start, length, pixel_size_log2)) return true;

  const uint32_t first = start & ~(kPageSize - 1);
  // The first page is counted from its start. If pages had 4096 bytes, 0x1000 bytes at 0x1800
  // would touch 0x1000 to 0x2800 and need two entries.
  std::vector<uint32_t> written(DivideRoundingUp(start + length - first, kPageSize));
  resolve.ForEachWrittenPiece([&](uint32_t address, uint32_t size) {
    for (uint32_t offset = address - first, end = offset + size; offset < end;) {
      // Splits a piece at page borders. The sums are right as long as pieces do not overlap, since
      // a byte counted twice could make a partly written page look full.
      const uint32_t in_page = std::min(end - offset, kPageSize - offset % kPageSize);
      written[offset / kPageSize] += in_page;
      offset += in_page;
    }
  });
  for (uint32_t page = 0, end; page < written.size(); page = end) {
    // Neighboring pages that fall short are filled with one call: for full, half, empty, full, a
    // single call covers the middle two. A full page moves on by one.
    end = page + 1;
    if (written[page] == kPageSize) continue;
    while (end < written.size() && written[end] != kPageSize) ++end;
    if (!texture_cache.FillUnresolvedPages(first + page * kPageSize, (end - page) * kPageSize,
                                           pixel_size_log2)) {
      return false;
    }
  }
  return true;
}

std::optional<DescriptorHandles> ResolveCopies::RequestViews(uint32_t dest_element_size_log2,
                                                             D3D12SharedMemory& shared_memory,
                                                             D3D12TextureCache& texture_cache) {
  // The shared memory has a lasting view for each element size here, so none has to be written.
  if (context_.services.bindless_resources_used() && !context_.is_scaled()) {
    return context_.services.GetSharedMemoryUintUavHandlePair(dest_element_size_log2);
  }
  if (!context_.views.MakeVisible(true)) return std::nullopt;
  const DescriptorHandles dest = context_.views.spare();
  if (context_.is_scaled()) {
    // Describes the window that RequestDestination has just selected, so that has to happen first.
    texture_cache.WriteScaledResolveWindowUav(dest.cpu, dest_element_size_log2);
  } else {
    shared_memory.CopyTypedUavDescriptor(dest.cpu, dest_element_size_log2);
  }
  return dest;
}

bool ResolveCopies::Copy(const draw_util::ResolveInfo& resolve,
                         const draw_util::CopyDispatch& dispatch, D3D12SharedMemory& shared_memory,
                         D3D12TextureCache& texture_cache) {
  if (!RequestDestination(resolve, shared_memory, texture_cache)) {
    return Fail("Failed to obtain the resolve destination memory region");
  }
  const draw_util::CopyShaderInfo& shader = draw_util::GetCopyShaderInfo(dispatch.shader);
  // The shader decides whether it reads the source as raw bytes or as typed elements of its own
  // size.
  const EdramView source =
      shader.is_source_raw ? EdramView::kRawSrv : GetTypedEdramSrv(shader.source_element_size_log2);
  context_.views.Clear();
  context_.views.Add(source);
  const std::optional<DescriptorHandles> dest =
      RequestViews(shader.dest_element_size_log2, shared_memory, texture_cache);
  if (!dest) return false;

  if (context_.is_scaled()) {
    texture_cache.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  } else {
    shared_memory.UseAs(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  }
  context_.edram.TransitionEdramBuffer(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  DeferredCommandList& list = context_.list();
  // Has to come before the tables and constants, because a change of root signature makes earlier
  // root arguments invalid.
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRootDescriptorTable(kSource, context_.views[source]);
  list.SetComputeRootDescriptorTable(kDest, dest->gpu);
  list.SetComputeRoot32BitConstants(kConstants, constant_count(), &dispatch.constants, 0);
  context_.services.SetExternalPipeline(pipelines_[static_cast<size_t>(dispatch.shader)].Get());
  context_.Dispatch(dispatch.groups.x, dispatch.groups.y);

  // Two dispatches that write in the same state need a UAV barrier between them, as no transition
  // separates them, so the writes are noted for later users.
  if (context_.is_scaled()) {
    texture_cache.MarkScaledResolveWindowWritten();
  } else {
    shared_memory.MarkUAVWritesCommitNeeded();
  }
  // Uses the same range and pixel size that FillRestOfPages asks about, so a later resolve to this
  // range can find it scaled already.
  texture_cache.MarkResolvedRange(resolve.copy_dest_extent_start, resolve.copy_dest_extent_length,
                                  resolve.pixel_size_log2());
  return true;
}

}  // namespace orvane::graphics::d3d12
