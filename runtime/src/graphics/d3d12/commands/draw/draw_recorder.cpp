/*
 * Records one guest draw at a time as host commands, or finds that it has no effect. Record first
 * describes the draw from the registers and shaders, then updates the render targets, picks a
 * pipeline, makes the memory it reads resident, sets the bindings and records the draw call. Each
 * step uses results of those before it, so their order is fixed. RegistersWritten and BeginFrame
 * mark cached bindings as stale between draws, and the next Record renews what it needs. Memory
 * export runs through several steps: its ranges are requested before the draw and reported after
 * it.
 */
#include "graphics/d3d12/commands/draw/draw_recorder.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>

#include "graphics/d3d12/commands/draw/system_constant_values.h"
#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/fail.h"

namespace orvane::graphics::d3d12 {
namespace {

// Read states may be combined in D3D12, so one transition serves index fetches and shader reads
// alike.
constexpr D3D12_RESOURCE_STATES kReadByDraws = D3D12_RESOURCE_STATE_INDEX_BUFFER |
                                               D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE |
                                               D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;

}  // namespace

// The references are kept, so services, caches and registers must outlive the recorder. The choice
// between bindless and bindful is made here once.
DrawRecorder::DrawRecorder(D3D12CommandServices& services, Caches& caches,
                           const RegisterFile& registers)
    : services_(services),
      caches_(caches),
      registers_(registers),
      fixed_function_(services.list_state(), registers, *caches.render_targets),
      constant_buffers_(services, registers),
      resources_(services.bindless_resources_used()
                     ? ResourceBindings::CreateBindless(services, caches)
                     : ResourceBindings::CreateBindful(services, caches)),
      vertex_buffers_(registers, *caches.shared_memory) {}

// Constant uploads are requested for the current frame, so none is carried into the next. The
// index buffers of bindless resources come from the same pool.
void DrawRecorder::BeginFrame() {
  constant_buffers_.Invalidate();
  resources_->Invalidate();
  vertex_buffers_.InvalidateVertexBufferCache();
}

void DrawRecorder::ForgetEverythingForTesting() {
  BeginSubmission();
  BeginFrame();
  // Reporting all fetch constants as written also makes the texture cache and the vertex buffer
  // slots look at theirs again.
  RegistersWritten(reg::SHADER_CONSTANT_FETCH_00_0, reg::SHADER_CONSTANT_FETCH_31_5);
  CommandListState& list = services_.list_state();
  // The heaps are read before Forget and set again after it, because an open submission goes on
  // using them.
  ID3D12DescriptorHeap* const views = list.view_heap();
  ID3D12DescriptorHeap* const samplers = list.sampler_heap();
  list.Forget();
  if (services_.submission_open()) list.SetDescriptorHeaps(views, samplers);
}

// The branches rely on the order of the banks: floats, then fetch constants, then bools and loops.
// A range that began among the floats and ended among the fetch constants would make `first` wrap
// around in the subtraction.
void DrawRecorder::RegistersWritten(uint32_t first, uint32_t last) {
  if (first < reg::SHADER_CONSTANT_000_X) return;
  if (last <= reg::SHADER_CONSTANT_511_W) {
    // Four registers make a constant, and one that is partly written counts: registers 5 to 9 of
    // the bank are constants 1 and 2.
    constant_buffers_.FloatsWritten((first - reg::SHADER_CONSTANT_000_X) / 4,
                                    (last - reg::SHADER_CONSTANT_000_X) / 4);
  } else if (last <= reg::SHADER_CONSTANT_FETCH_31_5) {
    first -= reg::SHADER_CONSTANT_FETCH_00_0;
    last -= reg::SHADER_CONSTANT_FETCH_00_0;
    constexpr uint32_t kTextureWords = sizeof(xenos::TextureFetchConstant) / 4;
    constexpr uint32_t kVertexWords = sizeof(xenos::VertexFetchConstant) / 4;
    // The same registers hold texture and vertex constants of different sizes, so a write is
    // counted in both units. With 6 and 2 words to a constant, words 6 and 7 are texture constant
    // 1 and vertex constant 3.
    constant_buffers_.FetchConstantsWritten();
    caches_.textures->MarkFetchConstantsWritten(first / kTextureWords, last / kTextureWords);
    vertex_buffers_.InvalidateVertexBufferSlots(first / kVertexWords, last / kVertexWords);
  } else if (first >= reg::SHADER_CONSTANT_BOOL_000_031 && last <= reg::SHADER_CONSTANT_LOOP_31) {
    constant_buffers_.BoolsOrLoopsWritten();
  }
}

bool DrawRecorder::Record(DrawShaders loaded) {
  // Cleared before anything can return, so that a draw without effect does not leave the ranges of
  // an earlier one behind.
  memexport_ranges_.clear();
  if (!loaded.vertex) return false;
  Draw draw = Describe(loaded);
  // A draw that gives neither pixels nor exported memory is done, and counts as a success.
  if (!draw.is_rasterized && !draw.exports_memory) return true;
  if (!services_.BeginSubmission(true) || !caches_.primitives->Process(draw.host)) return false;
  if (draw.host.host_vertex_count == 0) return true;
  // This has to come before ConfigurePipeline, which asks the cache for the targets of the last
  // update.
  if (!caches_.render_targets->Update(draw.is_rasterized, reg::ToWord(draw.depth_control),
                                      draw.color_mask, *draw.shaders.vertex)) {
    return false;
  }

  const Pipeline* const pipeline = ConfigurePipeline(draw);
  // No pipeline at all is a failure, while one whose state is still null makes the draw a skipped
  // success. The acquire load ensures that what was written before the state was published is
  // visible too.
  if (!pipeline) return false;
  // Before that, its root signature and the shaders' bindings are not final either.
  if (!pipeline->state.load(std::memory_order_acquire)) return true;

  // Requests may dispatch, which changes the pipeline, so the bindings come after them.
  if (!vertex_buffers_.Request(*draw.shaders.vertex) ||
      (draw.shaders.pixel && !vertex_buffers_.Request(*draw.shaders.pixel)) ||
      (draw.exports_memory && !RequestMemexportRanges(draw.shaders)) ||
      !UpdateBindings(draw, *pipeline) || !fixed_function_.SetTopology(draw.host) ||
      !RecordDrawCall(draw)) {
    return false;
  }
  // Reported just for a draw that was recorded, as the failures above leave nothing that could
  // have written memory.
  if (draw.exports_memory) ReportExportedMemory();
  return true;
}

// Shaders are analyzed before their usage is read. The pixel shader is kept only if the draw needs
// it; otherwise it stays null and the color mask stays 0.
DrawRecorder::Draw DrawRecorder::Describe(DrawShaders loaded) {
  Draw draw = {.shaders = {loaded.vertex, nullptr},
               .is_polygonal = draw_util::IsPrimitivePolygonal(registers_)};
  caches_.pipelines->AnalyzeShader(*loaded.vertex);
  draw.is_rasterized = draw_util::IsRasterizationPotentiallyDone(registers_, draw.is_polygonal);
  if (draw.is_rasterized && loaded.pixel &&
      registers_.Get<reg::ModeControl>().edram_mode == xenos::EdramMode::kColorDepth) {
    caches_.pipelines->AnalyzeShader(*loaded.pixel);
    if (draw_util::IsPixelShaderNeededWithRasterization(*loaded.pixel, registers_)) {
      draw.shaders.pixel = loaded.pixel;
      draw.color_mask = draw_util::GetNormalizedColorMask(
          registers_, loaded.pixel->usage().color_targets_written);
    }
  }
  // This looks at the shaders that were kept, so exports of a pixel shader that was dropped do not
  // count.
  draw.exports_memory = ExportsMemory(draw.shaders.vertex) || ExportsMemory(draw.shaders.pixel);
  draw.depth_control =
      reg::FromWord<reg::DepthControl>(draw_util::GetNormalizedDepthControl(registers_));
  return draw;
}

// Both translations are chosen with one interpolator mask, so that the outputs of the vertex stage
// match the inputs of the pixel stage. The pixel shader comes first because the mask depends on
// it.
const Pipeline* DrawRecorder::ConfigurePipeline(const Draw& draw) {
  PipelineCache& pipelines = *caches_.pipelines;
  const auto [vertex, pixel] = draw.shaders;
  const RenderTargetCache::BoundRenderTargets targets =
      caches_.render_targets->GetLastUpdateBoundRenderTargets();
  PipelineRequest request = {.host_primitive = draw.host.host_primitive,
                             .tessellation_mode = draw.host.tessellation_mode,
                             .index_format = draw.host.index_format,
                             .primitive_restart = draw.host.primitive_restart,
                             .depth_control = draw.depth_control,
                             .color_mask = draw.color_mask,
                             .bound_targets = targets.mask,
                             .bound_formats = targets.formats};
  uint32_t interpolators = 0;
  if (pixel) {
    uint32_t parameters = UINT32_MAX;
    // Just those count that one stage writes and the other reads: 0111 written and 0101 read give
    // 0101. Without a pixel shader the mask stays 0.
    interpolators = vertex->usage().interpolators_written &
                    pixel->GetInterpolatorInputMask(registers_[reg::SQ_PROGRAM_CNTL],
                                                    registers_[reg::SQ_CONTEXT_MISC], parameters);
    request.pixel = pixel->GetOrCreateTranslation(pipelines.GetCurrentPixelShaderModification(
        *pixel, interpolators, parameters, draw.depth_control));
  }
  request.vertex = vertex->GetOrCreateTranslation(pipelines.GetCurrentVertexShaderModification(
      *vertex, draw.host.host_vertex_shader_kind, interpolators));
  return pipelines.ConfigurePipeline(request);
}

// Brings the bindings in line with the pipeline. On failure some may already be changed, but no
// draw call follows.
bool DrawRecorder::UpdateBindings(const Draw& draw, const Pipeline& pipeline) {
  const auto [vertex, pixel] = draw.shaders;
  // Loading them changes the pipeline, so it comes first.
  const uint32_t used_textures =
      vertex->used_texture_mask() | (pixel ? pixel->used_texture_mask() : 0);
  caches_.textures->RequestTextures(used_textures);
  services_.list_state().SetPendingPipeline(&pipeline.state);
  // The root signature is set before the root parameters, since D3D12 drops the root arguments
  // when another signature is set.
  services_.list_state().SetGraphicsRootSignature(pipeline.root_signature);

  // The same viewport goes to the fixed-function state and to the system constants, so that the
  // two agree.
  const draw_util::HostViewport& viewport =
      fixed_function_.GetViewport(draw.depth_control, pixel && pixel->usage().writes_depth);
  fixed_function_.UpdateFixedFunctionState(viewport, draw.is_polygonal, draw.depth_control);
  UpdateSystemConstantValues(
      system_constants_, registers_,
      {.edram = caches_.render_targets->edram_layout(),
       .uses_interlock = caches_.uses_interlock(),
       .gamma_as_unorm16 = caches_.render_targets->IsGammaRenderTargetAsUnorm16(),
       .exports_memory = draw.exports_memory,
       .is_polygonal = draw.is_polygonal,
       .line_loop_closing_index = draw.host.loop_closing_vertex,
       .index_endian = draw.host.shader_index_endian,
       .viewport = viewport,
       .depth_control = draw.depth_control,
       .color_mask = draw.color_mask});
  // The system constants must be complete here, because Update below compares them as a whole with
  // those uploaded last.
  UpdateTextureConstantValues(system_constants_, *caches_.textures, used_textures);

  if (!constant_buffers_.Update(draw.shaders, system_constants_) ||
      !resources_->UpdateAndBind(draw.shaders, draw.exports_memory)) {
    return false;
  }
  constant_buffers_.Bind();
  return true;
}

// Collects the ranges of both stages in one list. If none can be told from the registers, the
// whole shared memory is requested, since the destination is unknown.
bool DrawRecorder::RequestMemexportRanges(const DrawShaders& shaders) {
  for (const Shader* shader : {shaders.vertex, shaders.pixel}) {
    if (ExportsMemory(shader))
      draw_util::AddMemExportRanges(registers_, *shader, memexport_ranges_);
  }
  if (memexport_ranges_.empty()) {
    return caches_.shared_memory->RequestRange(0, SharedMemory::kBufferSize) ||
           Fail(
               "Failed to request full shared memory residency for unresolved memexport "
               "destinations");
  }
  // Addresses count 32-bit words and sizes count bytes: address 0x400 means byte 0x1000.
  for (const auto [address_dwords, size] : memexport_ranges_) {
    if (caches_.shared_memory->RequestRange(address_dwords * 4, size)) continue;
    log::Error(log::gpu_category(),
               "Failed to request memexport stream at 0x{:08X} (size {}) in the shared memory",
               address_dwords * 4, size);
    return false;
  }
  return true;
}

bool DrawRecorder::RecordDrawCall(const Draw& draw) {
  const PrimitiveProcessor::HostDraw& host = draw.host;
  // For 300 indices of 16 bits the size is 600 bytes. The view is not used when the draw has no
  // index buffer.
  D3D12_INDEX_BUFFER_VIEW indices = {
      .SizeInBytes = host.host_vertex_count * xenos::GetIndexSize(host.index_format),
      .Format = host.index_format == xenos::IndexFormat::kInt16 ? DXGI_FORMAT_R16_UINT
                                                                : DXGI_FORMAT_R32_UINT};
  ID3D12Resource* scratch = nullptr;
  switch (host.index_buffer_source) {
    case IndexBufferSource::kNone:
      break;
    case IndexBufferSource::kGuestMemory:
      // The shared memory mirrors guest addresses, so the guest's address serves as the offset
      // into the buffer.
      indices.BufferLocation = caches_.shared_memory->GetGPUAddress() + host.guest_index_address;
      // A buffer that shaders write cannot hold the indices too.
      if (!draw.exports_memory) break;
      scratch = CopyIndicesToScratch(host.guest_index_address, indices.SizeInBytes);
      if (!scratch) return false;
      indices.BufferLocation = scratch->GetGPUVirtualAddress();
      break;
    case IndexBufferSource::kConverted:
      indices.BufferLocation =
          caches_.primitives->GetConvertedIndexBufferGpuAddress(host.index_buffer_handle);
      break;
    case IndexBufferSource::kBuiltinForAutoIndexed:
    case IndexBufferSource::kBuiltinForGuestIndexed:
      indices.BufferLocation =
          caches_.primitives->GetBuiltinIndexBufferGpuAddress(host.index_buffer_handle);
      break;
  }

  // This follows the index copy, which needs the shared memory as a copy source first.
  caches_.shared_memory->UseAs(draw.exports_memory ? D3D12_RESOURCE_STATE_UNORDERED_ACCESS
                                                   : kReadByDraws);
  // Also submits the transition of the scratch buffer that CopyIndicesToScratch has only queued,
  // so it must come before the draw.
  services_.SubmitBarriers();
  DeferredCommandList& list = services_.GetDeferredCommandList();
  if (host.index_buffer_source == IndexBufferSource::kNone) {
    list.DrawInstanced(host.host_vertex_count, 1, 0, 0);
    return true;
  }
  list.IASetIndexBuffer(&indices);
  list.DrawIndexedInstanced(host.host_vertex_count, 1, 0, 0, 0);
  // Released once the draw that reads it is recorded, along with the state in which it is left.
  if (scratch) services_.ReleaseScratchGPUBuffer(scratch, D3D12_RESOURCE_STATE_INDEX_BUFFER);
  return true;
}

// Returns null when there is no scratch buffer. The caller must submit the last barrier and
// release the buffer after its draw.
ID3D12Resource* DrawRecorder::CopyIndicesToScratch(uint32_t address, uint32_t size) {
  ID3D12Resource* const scratch =
      services_.RequestScratchGPUBuffer(size, D3D12_RESOURCE_STATE_COPY_DEST);
  if (!scratch) return nullptr;
  caches_.shared_memory->UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
  services_.SubmitBarriers();
  services_.GetDeferredCommandList().CopyBufferRegion(
      scratch, 0, caches_.shared_memory->GetBuffer(), address, size);
  services_.PushTransitionBarrier(scratch, D3D12_RESOURCE_STATE_COPY_DEST,
                                  D3D12_RESOURCE_STATE_INDEX_BUFFER);
  return scratch;
}

void DrawRecorder::ReportExportedMemory() {
  // Later uses of the shared memory have to wait for what the shaders of this draw write.
  caches_.shared_memory->MarkUAVWritesCommitNeeded();
  // Without a valid stream shaders write nothing, so that what was resolved is as new as before.
  if (memexport_ranges_.empty()) {
    caches_.shared_memory->RangeWrittenByGpu(0, SharedMemory::kBufferSize);
  }
  // With known ranges the textures are told of each one in bytes. With none the loop does nothing,
  // as the branch above has reported all of memory.
  for (const auto [address_dwords, size] : memexport_ranges_)
    caches_.textures->MarkExportedRange(address_dwords * 4, size);
}

}  // namespace orvane::graphics::d3d12
