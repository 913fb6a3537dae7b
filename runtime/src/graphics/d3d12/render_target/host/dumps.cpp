/*
 * Writes the contents of host render targets into the EDRAM buffer with compute shaders, one
 * dispatch for each rectangle of tiles. Dump moves all sources to a readable state, gathers their
 * views in the shared batch, sorts the rectangles, and then binds each source once for its run of
 * rectangles. Pipelines are made on first use and kept by sample count and format. Initialize must
 * have made the root signatures before that.
 */
#include "dumps.h"

#include <algorithm>
#include <tuple>

#include "graphics/d3d12/render_target/shaders/target_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {

// The offsets are the first root parameter; then come the source's views, the pitches, the buffer.
constexpr uint32_t kOffsetsParameter = 0;

// Samples take bits 0 and 1, the format bits 2 to 5 and the depth flag bit 6, so the format must
// stay below 16. A depth source with format 1 and sample value 2 gives 2 + 4 + 64 = 70.
uint32_t GetPipelineKey(RenderTargetKey source) {
  return static_cast<uint32_t>(source.msaa) | source.resource_format << 2 | source.is_depth << 6;
}

EdramView GetDestView(RenderTargetKey source) {
  return source.is_64bpp() ? EdramView::kUint64Uav : EdramView::kUint32Uav;
}

}  // namespace

bool Dumps::Initialize() {
  for (const bool is_depth : {false, true}) {
    std::vector<RootBinding> bindings = {{RootBinding::kConstants, 0}, {RootBinding::kSrv, 0}};
    // The stencil view shifts the later parameters by one for depth, which is why BindSource
    // counts its way through them.
    if (is_depth) bindings.push_back({RootBinding::kSrv, 1});
    bindings.push_back({RootBinding::kConstants, 1});
    bindings.push_back({RootBinding::kUav, 0});
    root_signatures_[is_depth] = CreateRootSignature(context_.provider(), bindings);
    if (!root_signatures_[is_depth]) {
      return Fail("Failed to create the {} render target dumping root signature",
                  is_depth ? "depth" : "color");
    }
  }
  return true;
}

ID3D12PipelineState* Dumps::GetOrCreateDumpPipeline(RenderTargetKey source) {
  // The entry goes in as null before the pipeline is made. After a failure it stays null, so later
  // calls return null without another attempt or message.
  const auto [entry, is_new] = pipelines_.try_emplace(GetPipelineKey(source));
  if (is_new) {
    const uint32_t samples = GetSampleCount(source.msaa);
    // The words are scratch space of the context, overwritten by each build, and must be used
    // before the next one.
    BuildDumpShader(source, context_.settings, context_.shader_words);
    entry->second =
        CreateComputePipeline(context_.provider(), AsBytes(context_.shader_words),
                              root_signatures_[source.is_depth].Get(),
                              fmt::format("RT Dump {} {}xMSAA", source.format_name(), samples));
    if (!entry->second) {
      Fail(
          "Failed to create a render target dumping pipeline for {}-sample render targets with "
          "format {}",
          samples, source.format_name());
    }
  }
  return entry->second.Get();
}

bool Dumps::BindSource(const D3D12RenderTarget& source, uint32_t area_pitch) {
  const RenderTargetKey key = source.key();
  ID3D12PipelineState* const pipeline = GetOrCreateDumpPipeline(key);
  // This leaves before the list is touched, so the previous source's bindings remain intact.
  if (!pipeline) return false;
  context_.services.SetExternalPipeline(pipeline);

  DeferredCommandList& list = context_.list();
  list.SetComputeRootSignature(root_signatures_[key.is_depth].Get());
  uint32_t parameter = kOffsetsParameter + 1;
  list.SetComputeRootDescriptorTable(parameter++, context_.views[source.shader_view()]);
  if (key.is_depth) {
    list.SetComputeRootDescriptorTable(parameter++, context_.views[source.stencil_view()]);
  }
  // The one row of a snapshot is longer than the field, and needs no pitch.
  const DumpPitches pitches = {.dest_pitch = area_pitch % 1024, .source_pitch = key.stride_tiles()};
  // Both pitches are packed into one 32-bit constant. A destination pitch of 2048 becomes 0 in it.
  list.SetComputeRoot32BitConstants(parameter++, 1, &pitches, 0);
  list.SetComputeRootDescriptorTable(parameter, context_.views[GetDestView(key)]);
  return true;
}

bool Dumps::Dump(const draw_util::TileArea& area, std::span<DumpRectangle> rectangles) {
  if (rectangles.empty()) return true;
  context_.edram.CommitEdramBufferUAVWrites();
  context_.views.Clear();
  // This has to finish for all rectangles first, because the views are made visible as one batch.
  for (const DumpRectangle& rectangle : rectangles) {
    D3D12RenderTarget& source = AsHost(*rectangle.render_target);
    source.Transition(context_.services, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
    source.AddShaderViews(context_.views);
    context_.views.Add(GetDestView(source.key()));
  }
  if (!context_.views.MakeVisible()) return false;
  // Sorting puts rectangles of one pipeline, and within it of one target, next to each other, so
  // the loop below changes bindings as rarely as it can.
  std::ranges::sort(rectangles, {}, [](const DumpRectangle& rectangle) {
    const RenderTargetKey key = rectangle.render_target->key();
    return std::tuple(GetPipelineKey(key), key.word(), rectangle.tiles.row_first,
                      rectangle.tiles.row_first_start);
  });

  const EdramLayout& edram = context_.settings.edram;
  const RenderTargetCache::RenderTarget* bound = nullptr;
  bool is_complete = true;
  for (const auto& [source, rows] : rectangles) {
    // A source that cannot be bound is skipped and the others are still dumped; the result then
    // says that the dump is incomplete.
    if (source != bound && !BindSource(AsHost(*source), area.pitch_tiles)) {
      is_complete = false;
      continue;
    }
    bound = source;
    const RenderTargetKey key = source->key();
    for (const TransferRectangle& tiles :
         SplitTileRows(rows, std::min(area.row_length, area.pitch_tiles))) {
      // Tiles past the end wrap to the start. With 2048 tiles, base 2000, pitch 10, y 5 and x 3,
      // tile 2053 becomes 5.
      const DumpOffsets offsets = {
          .first_tile = (area.base_tile + tiles.y * area.pitch_tiles + tiles.x) % kEdramTileCount,
          .source_base = key.base_tile};
      context_.list().SetComputeRoot32BitConstants(kOffsetsParameter, 1, &offsets, 0);
      // A 64-bit pixel takes the room of two 32-bit ones, so a tile has half the width: 80 becomes
      // 40. The divisions round down, so the group size has to divide the tile size.
      context_.Dispatch(tiles.width * (edram.tile_width() >> key.is_64bpp()) / kDumpGroupWidth,
                        tiles.height * edram.tile_height() / kDumpGroupHeight);
    }
    context_.edram.MarkEdramBufferModified(EdramWriteState::kComputeWrites);
  }
  return is_complete;
}

}  // namespace orvane::graphics::d3d12
