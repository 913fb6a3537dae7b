// What the guest asks for, and the life of submissions and frames, passed on to those concerned.
#include <orvane/core/cvar.h>
#include <orvane/graphics/d3d12/commands/d3d12_command_processor.h>

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/platform/copy_and_swap.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include <algorithm>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/draw/draw_recorder.h"
#include "graphics/d3d12/commands/occlusion_queries.h"
#include "graphics/d3d12/commands/readback/memexport_readback.h"
#include "graphics/d3d12/commands/readback/resolve_readback.h"
#include "graphics/d3d12/commands/swap/swapper.h"
#include "graphics/d3d12/services/fail.h"

ORVANE_CVAR(bool, d3d12_readback_memexport, false, "GPU/D3D12",
            "Read data written by memory export in shaders on the CPU");
ORVANE_CVAR(bool, d3d12_readback_resolve, false, "GPU/D3D12",
            "Read render-to-texture results on the CPU");
ORVANE_CVAR(bool, d3d12_submit_on_primary_buffer_end, true, "GPU/D3D12",
            "Submit command list when PM4 primary buffer ends");

namespace orvane::graphics::d3d12 {
namespace {

// Of recorded commands: some hundred thousand draws, which no sound frame has.
constexpr size_t kLargestSubmission = 8 << 20;

// Writing these has no effect but on the shaders' bindings.
bool IsInOneConstantBank(uint32_t first, uint64_t last) {
  // Both ends of a bank are inclusive. A run that begins in one and ends beyond it is refused,
  // even if just its last register is outside.
  constexpr std::pair<uint32_t, uint32_t> kBanks[] = {
      {reg::SHADER_CONSTANT_000_X, reg::SHADER_CONSTANT_511_W},
      {reg::SHADER_CONSTANT_FETCH_00_0, reg::SHADER_CONSTANT_FETCH_31_5},
      {reg::SHADER_CONSTANT_BOOL_000_031, reg::SHADER_CONSTANT_LOOP_31}};
  // The last index is 64-bit so that a large count can't wrap around and seem to end inside a
  // bank.
  return std::ranges::any_of(kBanks,
                             [&](auto bank) { return first >= bank.first && last <= bank.second; });
}

}  // namespace

// Requests from outside the command stream.

void D3D12CommandProcessor::RequestFrameTrace(const std::filesystem::path& folder) {
  // With PIX attached, a request for a trace becomes a capture, and no trace is written to the
  // folder.
  if (static_cast<ui::d3d12::D3D12Provider*>(graphics_system().provider())->GetGraphicsAnalysis()) {
    RequestCapture();
  } else {
    CommandProcessor::RequestFrameTrace(folder);
  }
}

void D3D12CommandProcessor::ClearCaches() {
  // The qualified name is needed: a plain call would come back to this method.
  D3D12CommandServices::ClearCaches();
}

void D3D12CommandProcessor::InvalidateGpuMemory() {
  caches_->shared_memory->InvalidateAllPages();
  // The draws keep a cache of vertex buffers apart from the page state, so it has to be dropped as
  // well.
  draws_->InvalidateVertexBufferCache();
}

void D3D12CommandProcessor::InitializeShaderStorage(const std::filesystem::path& cache_root,
                                                    uint32_t title_id, bool blocking) {
  caches_->pipelines->InitializeShaderStorage(cache_root, title_id, blocking);
}

void D3D12CommandProcessor::TracePlaybackWroteMemory(uint32_t address, uint32_t length) {
  // Playback writes memory by itself, so the parts that track changes are notified by hand.
  caches_->shared_memory->MemoryInvalidationCallback(address, length, true);
  caches_->primitives->MemoryInvalidationCallback(address, length, true);
}

void D3D12CommandProcessor::RestoreEdramSnapshot(const void* snapshot) {
  // Restoring needs an open submission; if none can be opened, the snapshot is not applied.
  if (BeginSubmission(true)) caches_->render_targets->RestoreEdramSnapshot(snapshot);
}

void D3D12CommandProcessor::InitializeTrace() {
  CommandProcessor::InitializeTrace();
  if (!BeginSubmission(false)) return;
  // Both results are stored before they are tested, so that a download of EDRAM doesn't keep that
  // of memory from being recorded. One wait then covers both.
  const bool downloads_edram = caches_->render_targets->InitializeTraceSubmitDownloads();
  const bool downloads_memory = caches_->shared_memory->InitializeTraceSubmitDownloads();
  // The wait has to lie between the two halves: the completing calls read buffers that the GPU
  // fills in this submission.
  if (!(downloads_edram || downloads_memory) || !AwaitAllQueueOperationsCompletion()) return;
  if (downloads_edram) caches_->render_targets->InitializeTraceCompleteDownloads();
  if (downloads_memory) caches_->shared_memory->InitializeTraceCompleteDownloads();
}

// Packets.

void D3D12CommandProcessor::WriteRegister(uint32_t index, uint32_t value) {
  // The value is stored before the draws hear of it, so that they find the new one if they look.
  CommandProcessor::WriteRegister(index, value);
  draws_->RegistersWritten(index, index);
}

void D3D12CommandProcessor::WriteRegistersFromMem(uint32_t first_index, const be_u32* values,
                                                  uint32_t count) {
  // Without this, count - 1 below would describe a range that ends before it starts.
  if (count == 0) return;
  // The short way skips whatever the base class does for single registers, which is allowed only
  // where a write has no other effect. A run over the border of a bank takes the base class's way.
  if (!IsInOneConstantBank(first_index, uint64_t{first_index} + count - 1)) {
    return CommandProcessor::WriteRegistersFromMem(first_index, values, count);
  }
  // Guest values are big-endian, so they are swapped while copied. The draws are then notified
  // once for the run, with an inclusive last index.
  memory::CopyAndSwap32Unaligned(register_file().constants(first_index, count).data(), values,
                                 count);
  draws_->RegistersWritten(first_index, first_index + count - 1);
}

void D3D12CommandProcessor::OnGammaRampTableWritten() {
  swapper_->RampWritten(GammaRamp::kTable);
}

void D3D12CommandProcessor::OnGammaRampPwlWritten() {
  swapper_->RampWritten(GammaRamp::kPwl);
}

Shader* D3D12CommandProcessor::LoadShader(ShaderType type, uint32_t, const uint32_t* microcode,
                                          uint32_t dword_count) {
  return caches_->pipelines->LoadShader(type, microcode, dword_count);
}

// The arguments are in the registers too.
bool D3D12CommandProcessor::IssueDraw(xenos::PrimitiveType, uint32_t, const DrawIndexBuffer*,
                                      bool) {
  // Indirect buffers can draw for ever without a swap, and only a frame's end gives memory back.
  if (submission_open() && GetDeferredCommandList().size_bytes() > kLargestSubmission) {
    // Checked before the draw is recorded, so a list above 8 MiB is closed together with its frame
    // and this draw goes into a new submission.
    EndSubmission(true);
  }
  // In copy mode a draw packet stands for a resolve, so it must not reach the draw recorder.
  if (register_file().Get<reg::ModeControl>().edram_mode == xenos::EdramMode::kCopy)
    return IssueCopy();
  // The downcasts hold because LoadShader takes its shaders from the D3D12 pipeline cache.
  if (!draws_->Record({static_cast<D3D12Shader*>(active_vertex_shader()),
                       static_cast<D3D12Shader*>(active_pixel_shader())})) {
    return false;
  }
  // Read after Record, as these are the ranges the draw just recorded exports to.
  const MemexportReadback::Ranges exported = draws_->memexport_ranges();
  if (exported.empty() || !IsReadbackMemexportEnabled(cvars::d3d12_readback_memexport()))
    return true;
  if (cvars::readback_memexport_fast()) {
    memexport_readback_->ReadbackMemexportFast(exported);
  } else {
    memexport_readback_->ReadbackMemexport(exported);
  }
  return true;
}

bool D3D12CommandProcessor::IssueCopy() {
  std::optional<draw_util::ResolveInfo> copied;
  // Resolve records commands, so the submission has to be open first. It can succeed and leave
  // copied empty; there is then nothing to read back, and the result is still true.
  if (!BeginSubmission(true) || !caches_->render_targets->Resolve(memory(), *caches_->shared_memory,
                                                                  *caches_->textures, copied)) {
    return false;
  }
  const ReadbackResolveMode mode = GetReadbackResolveMode(cvars::d3d12_readback_resolve());
  if (mode != ReadbackResolveMode::kNone && copied) resolve_readback_->ReadBack(*copied, mode);
  return true;
}

bool D3D12CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(RingBuffer* reader, uint32_t packet,
                                                               uint32_t count) {
  constexpr uint32_t kEventTypeMask = 0x3F;
  // The queries are asked before anything is taken from the reader. If they decline, the base
  // class can still parse the packet from its start.
  if (!queries_->HandleRecord(register_file()[reg::RB_SAMPLE_COUNT_ADDR], sample_counts())) {
    return CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(reader, packet, count);
  }
  // When the queries took the record, the packet's event dword must still be consumed, or the
  // reader would be out of step. Only its low six bits are stored: 0x115 becomes 0x15.
  WriteRegister(reg::VGT_EVENT_INITIATOR, reader->ReadBigEndian<uint32_t>() & kEventTypeMask);
  return true;
}

void D3D12CommandProcessor::PauseOcclusionQuery() {
  queries_->Pause();
}

void D3D12CommandProcessor::ResumeOcclusionQuery() {
  queries_->Resume();
}

void D3D12CommandProcessor::IssueSwap(uint32_t front_buffer_address, uint32_t width,
                                      uint32_t height) {
  if (ui::Presenter* const presenter = graphics_system().presenter()) {
    swapper_->Swap({front_buffer_address, width, height}, swap_post_effect(), *presenter);
  } else {
    Fail("IssueSwap: presenter is null");
  }
}

void D3D12CommandProcessor::OnPrimaryBufferEnd() {
  // Passing false submits the commands but keeps the frame open. If pipelines are still being
  // created, the submission simply goes on and ends later.
  if (cvars::d3d12_submit_on_primary_buffer_end() && CanEndSubmissionImmediately())
    EndSubmission(false);
}

bool D3D12CommandProcessor::CanEndSubmissionImmediately() const {
  // With no submission open there is nothing that could depend on unfinished pipelines.
  return !submission_open() || !caches_->pipelines->IsCreatingPipelines();
}

// Submissions and frames.

void D3D12CommandProcessor::OnSubmissionOpened() {
  // Called for each submission, while OnFrameOpened covers what is set up once per frame. The
  // textures are handed the submission's number; the others get no argument.
  draws_->BeginSubmission();
  caches_->render_targets->BeginSubmission();
  caches_->primitives->BeginSubmission();
  caches_->textures->BeginSubmission(GetCurrentSubmission());
}

void D3D12CommandProcessor::OnFrameOpened() {
  draws_->BeginFrame();
  resolve_readback_->BeginFrame();
  memexport_readback_->BeginFrame();
  caches_->render_targets->BeginFrame();
  caches_->primitives->BeginFrame();
  caches_->textures->BeginFrame();
}

void D3D12CommandProcessor::OnFrameClosing() {
  // The render targets hear of a frame's end twice: CloseFrame here, only with a submission open,
  // and EndFrame in OnFrameClosed.
  if (submission_open()) caches_->render_targets->CloseFrame();
  caches_->textures->EndFrame();
  caches_->primitives->EndFrame();
}

void D3D12CommandProcessor::OnSubmissionClosing() {
  queries_->EndSubmission();
  caches_->pipelines->EndSubmission();
}

void D3D12CommandProcessor::OnFrameClosed() {
  caches_->render_targets->EndFrame();
  // Taken once per closed frame, and only if the setting asks for it.
  if (cvars::clear_memory_page_state()) caches_->shared_memory->UpdateValidPageSnapshot();
}

// Pipelines and root signatures stay.
void D3D12CommandProcessor::OnClearCaches() {
  // Goes through the parts in the reverse of the order in which they are made, so shared memory,
  // which the others draw on, comes last.
  caches_->textures->ClearCache();
  caches_->primitives->ClearCache();
  caches_->render_targets->ClearCache();
  caches_->shared_memory->ClearCache();
}

void D3D12CommandProcessor::OnSubmissionsCompleted() {
  // Shared memory asks for the completed submission itself, so that number must already be up to
  // date when this is called. It uses it to reclaim upload pages.
  caches_->shared_memory->CompletedSubmissionUpdated();
  caches_->render_targets->CompletedSubmissionUpdated();
  caches_->primitives->CompletedSubmissionUpdated();
  caches_->textures->CompletedSubmissionUpdated(GetCompletedSubmission());
}

void D3D12CommandProcessor::OnDeviceRemoved(HRESULT reason) {
  // The argument is false only for DXGI_ERROR_DEVICE_REMOVED and true for other reasons, such as
  // DXGI_ERROR_DEVICE_HUNG.
  graphics_system().ReportHostGpuLoss(reason != DXGI_ERROR_DEVICE_REMOVED);
}

}  // namespace orvane::graphics::d3d12
