/*
 * Keeps the guest's EDRAM on Direct3D 12 in one of two ways, chosen once in Initialize. With the
 * interlock, draws write the EDRAM buffer directly; otherwise host render targets hold the
 * contents and are dumped into the buffer when something has to read it. `host_` exists only on
 * the second path, and testing it is how the methods tell the paths apart. A draw goes through
 * Update, which claims tiles, and a resolve copies out of the buffer and then clears. The parts
 * share one context, which must outlive them.
 */
#include <orvane/graphics/d3d12/render_target/d3d12_render_target_cache.h>

#include "choose_path.h"
#include "edram_clears.h"
#include "edram_snapshots.h"
#include "host/dumps.h"
#include "host/host_clears.h"
#include "host/host_targets.h"
#include "host/transfers.h"
#include "resolve_copies.h"

namespace orvane::graphics::d3d12 {

namespace {

// The EDRAM as a single row of tiles, for dumps that need everything.
constexpr draw_util::TileArea kWholeEdram = {
    .row_length = kEdramTileCount, .rows = 1, .pitch_tiles = kEdramTileCount};

}  // namespace

struct D3D12RenderTargetCache::HostPath {
  // `targets` is declared first because `transfers` and `clears` keep working with it; members are
  // built in the order of their declaration.
  explicit HostPath(RenderTargetContext& context)
      : targets(context), transfers(context, targets), dumps(context), clears(context, targets) {}

  bool Initialize() {
    return targets.Initialize() && transfers.Initialize() && dumps.Initialize() &&
           clears.Initialize();
  }

  // With the claims for that rectangle.
  void PerformTransfersAndResolveClears(const draw_util::ResolveInfo& resolve,
                                        const TransferRectangle& rectangle) {
    // The transfers come first, since contents moved in after the clears would lie on top of the
    // cleared values.
    transfers.Perform(clear_claims, rectangle);
    // The first claim is for depth and the second for color. A claim without a target means that
    // this half is not cleared.
    const auto& [depth, color] = clear_claims;
    if (depth.target) clears.Clear(AsHost(*depth.target), rectangle, resolve.depth_clear);
    if (color.target) {
      // `color_clear_lo` goes into the upper 32 bits and `color_clear` into the lower: 1 and 2
      // give 0x0000000100000002. Widening before the shift is needed, as a 32-bit value cannot be
      // shifted by 32.
      clears.Clear(AsHost(*color.target), rectangle,
                   uint64_t{resolve.color_clear_lo} << 32 | resolve.color_clear);
    }
  }

  HostTargets targets;
  Transfers transfers;
  Dumps dumps;
  HostClears clears;

  // Of the resolve at hand; here so that they keep their memory.
  std::vector<DumpRectangle> dump_rectangles;
  std::array<Claim, 2> clear_claims;
  Claim gathering_claim;
};

D3D12RenderTargetCache::D3D12RenderTargetCache(const RegisterFile& register_file,
                                               memory::Memory& memory, TraceWriter& trace_writer,
                                               uint32_t draw_resolution_scale_x,
                                               uint32_t draw_resolution_scale_y,
                                               D3D12CommandServices& command_processor)
    : RenderTargetCache(register_file, memory, &trace_writer, draw_resolution_scale_x,
                        draw_resolution_scale_y),
      command_processor_(command_processor),
      trace_writer_(trace_writer) {}

D3D12RenderTargetCache::~D3D12RenderTargetCache() {
  // Shutdown may have run already, by hand or after a failed Initialize; resetting empty pointers
  // again does nothing.
  Shutdown();
}

bool D3D12RenderTargetCache::Initialize() {
  const ui::d3d12::D3D12Provider& provider = command_processor_.GetD3D12Provider();
  // The path decides the settings, and the parts are built on both, so this order is fixed.
  path_ = ChoosePath(provider);
  settings_ = ChooseSettings(provider, path_, edram_layout());
  if (!CreateParts()) {
    // CreateParts can stop halfway; Shutdown drops whatever exists by then.
    Shutdown();
    return false;
  }
  InitializeEdramOwnership();
  return true;
}

bool D3D12RenderTargetCache::CreateParts() {
  // Made first, as the other parts refer to it. It refers to settings_ in turn, which must not
  // change its address.
  context_ = std::make_unique<RenderTargetContext>(command_processor_, settings_);
  resolve_copies_ = std::make_unique<ResolveCopies>(*context_);
  snapshots_ = std::make_unique<EdramSnapshots>(*context_);
  if (!context_->edram.Initialize(edram_layout()) || !resolve_copies_->Initialize()) return false;
  // Exactly one of edram_clears_ and host_ is made, which is why a null host_ can stand for the
  // interlock path elsewhere.
  if (path_ == Path::kPixelShaderInterlock) {
    edram_clears_ = std::make_unique<EdramClears>(*context_);
    return edram_clears_->Initialize();
  }
  host_ = std::make_unique<HostPath>(*context_);
  return host_->Initialize();
}

void D3D12RenderTargetCache::Shutdown() {
  // The base class owns the render targets that CreateRenderTarget returned, so it lets go of them
  // while the parts behind them still exist. The parts then go in reverse order, with the context
  // last.
  RenderTargetCache::Shutdown();
  host_.reset();
  edram_clears_.reset();
  snapshots_.reset();
  resolve_copies_.reset();
  context_.reset();
}

void D3D12RenderTargetCache::BeginSubmission() {
  context_->edram.BeginSubmission();
  // A new command list starts without bound render targets, so a remembered binding would wrongly
  // suppress the next one.
  if (host_) host_->targets.ForgetBinding();
}

void D3D12RenderTargetCache::CompletedSubmissionUpdated() {
  snapshots_->CompletedSubmissionUpdated();
  if (host_) host_->transfers.CompletedSubmissionUpdated();
}

// Draws.

uint32_t D3D12RenderTargetCache::GetMaxRenderTargetWidth() const {
  return kMaxHostTargetSize;
}

uint32_t D3D12RenderTargetCache::GetMaxRenderTargetHeight() const {
  return kMaxHostTargetSize;
}

bool D3D12RenderTargetCache::IsHostDepthEncodingDifferent(DepthRenderTargetFormat format) const {
  // Converted in the pixel shader, the host's depth already has the guest's precision. The
  // interlock path sets that always, so it answers false there.
  return format == DepthRenderTargetFormat::kD24FS8 &&
         !settings_.depth_float24_convert_in_pixel_shader;
}

std::unique_ptr<RenderTargetCache::RenderTarget> D3D12RenderTargetCache::CreateRenderTarget(
    RenderTargetKey key) {
  // Uses host_ unchecked, so it may be reached on the host path only.
  return host_->targets.Create(key, ComputeRenderTargetHeight(key.pitch_tiles, key.msaa));
}

void D3D12RenderTargetCache::FlushEdramBufferWrites() {
  context_->edram.CommitEdramBufferUAVWrites();
  ResetOwnershipAfterEdramBarrier();
}

bool D3D12RenderTargetCache::Update(bool is_rasterization_done, uint32_t normalized_depth_control,
                                    uint32_t normalized_color_mask, const Shader& vertex_shader) {
  EdramBuffer& edram = context_->edram;
  if (!host_) {
    // Before this draw claims its tiles, or the claim would be forgotten with the older ones.
    edram.CommitEdramBufferUAVWrites(EdramWriteState::kComputeWrites);
    // If writes are still pending, the buffer is not clean and the claims are kept, because they
    // are what later overlaps are judged by.
    if (edram.write_state() == EdramWriteState::kClean) ResetOwnershipAfterEdramBarrier();
  }
  if (!RenderTargetCache::Update(is_rasterization_done, normalized_depth_control,
                                 normalized_color_mask, vertex_shader)) {
    return false;
  }
  if (host_) {
    // Transfers draw into targets themselves and so disturb the binding. The targets of the draw
    // are therefore bound last.
    host_->transfers.Perform(last_update_claims());
    host_->targets.BindRenderTargets(accumulated_render_targets());
  } else {
    // Lets a later commit know that the draw leaves writes behind which need a barrier.
    edram.MarkEdramBufferModified(EdramWriteState::kRovWrites);
  }
  return true;
}

void D3D12RenderTargetCache::CloseFrame() {
  if (!host_) return;
  // Fills the claim that is kept in HostPath, which is then passed on as a span of one.
  GatherOldTiles(host_->gathering_claim);
  host_->transfers.Perform({&host_->gathering_claim, 1});
}

uint32_t D3D12RenderTargetCache::drawn_transfer_modes() const {
  return host_ ? host_->transfers.drawn_modes() : 0;
}

// Resolves.

bool D3D12RenderTargetCache::Resolve(const memory::Memory& memory, D3D12SharedMemory& shared_memory,
                                     D3D12TextureCache& texture_cache,
                                     std::optional<draw_util::ResolveInfo>& copied) {
  // Emptied first, so that every early return leaves it empty. It is set only after a copy that
  // succeeded.
  copied.reset();
  // SNORM host formats hold only -1 to 1. The interlock path writes the buffer without such a
  // format, so nothing is truncated there.
  const bool is_truncated = host_ && !cvars::snorm16_render_target_full_range();
  const std::optional<draw_util::ResolveInfo> resolve = draw_util::GetResolveInfo(
      register_file(), memory, trace_writer_,
      {draw_resolution_scale_x(), draw_resolution_scale_y(), is_truncated, is_truncated});
  if (!resolve) return false;

  bool is_copied = true;
  // A resolve with no extent only clears, and counts as copied for the result.
  if (resolve->copy_dest_extent_length) {
    const draw_util::CopyDispatch dispatch = resolve->GetCopyShader();
    const bool has_shader = dispatch.shader != draw_util::CopyShaderIndex::kNone;
    // The copy shaders read only the buffer, so `direct_host_resolve` saves no dump.
    if (has_shader && !DumpRenderTargets(draw_util::ComputeResolveTileSpan(
                          resolve->copy_source(), resolve->coordinates, resolve->height_div_8))) {
      // Returns before the clear, so the contents are not wiped when they could not be dumped.
      return Fail("Failed to dump host render targets for resolve");
    }
    is_copied =
        has_shader && resolve_copies_->Copy(*resolve, dispatch, shared_memory, texture_cache);
    if (is_copied) copied = resolve;
  }
  // The clear stands first so that it runs even if there was no shader or the copy failed; the
  // result is still false then.
  return ClearResolved(*resolve) && is_copied;
}

bool D3D12RenderTargetCache::DumpRenderTargets(const draw_util::TileArea& area) {
  // On the interlock path the buffer is already up to date.
  if (!host_) return true;
  // An area that goes round the EDRAM comes back to tiles that lay between its first rows.
  const bool goes_round = area.length() > kEdramTileCount;
  const draw_util::TileArea& dumped = goes_round ? kWholeEdram : area;
  GetDumpRectangles(dumped, host_->dump_rectangles);
  return host_->dumps.Dump(dumped, host_->dump_rectangles);
}

bool D3D12RenderTargetCache::ClearResolved(const draw_util::ResolveInfo& resolve) {
  if (!resolve.IsClearingDepth() && !resolve.IsClearingColor()) return true;
  // The contents are in the buffer itself here, so there are no claims or transfers to deal with.
  if (!host_) return edram_clears_->Clear(resolve);

  // References into HostPath: the call below fills the claims, and
  // PerformTransfersAndResolveClears reads them from there.
  auto& [depth, color] = host_->clear_claims;
  const std::optional<TransferRectangle> rectangle =
      PrepareHostRenderTargetsResolveClear(resolve, depth, color);
  // No rectangle means that nothing is left to clear, which is a success too.
  if (rectangle) host_->PerformTransfersAndResolveClears(resolve, *rectangle);
  return true;
}

// Views.

void D3D12RenderTargetCache::CopyEdramRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  context_->edram.CopyView(EdramView::kRawSrv, handle);
}

void D3D12RenderTargetCache::CopyEdramRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  context_->edram.CopyView(EdramView::kRawUav, handle);
}

void D3D12RenderTargetCache::CopyEdramTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                         uint32_t element_size_log2) const {
  // Only elements of 4, 8 and 16 bytes have typed views, for the logarithms 2 to 4. For others
  // nothing is written to `handle`.
  if (element_size_log2 < 2 || element_size_log2 > 4) return;
  context_->edram.CopyView(GetTypedEdramSrv(element_size_log2), handle);
}

void D3D12RenderTargetCache::CopyEdramTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                         uint32_t element_size_log2) const {
  if (element_size_log2 < 2 || element_size_log2 > 4) return;
  context_->edram.CopyView(GetTypedEdramUav(element_size_log2), handle);
}

// Snapshots.

bool D3D12RenderTargetCache::InitializeTraceSubmitDownloads() {
  // The download is prepared before the dump, so a failure there costs no dump. Scaled contents
  // are not captured.
  if (IsDrawResolutionScaled() || !snapshots_->PrepareDownload()) return false;
  if (!DumpRenderTargets(kWholeEdram)) {
    return Fail("Failed to dump host render targets for trace");
  }
  snapshots_->SubmitDownload();
  return true;
}

void D3D12RenderTargetCache::InitializeTraceCompleteDownloads() {
  // Ends what InitializeTraceSubmitDownloads began, so it belongs after a call of that which
  // returned true.
  snapshots_->CompleteDownload(trace_writer_);
}

void D3D12RenderTargetCache::RestoreEdramSnapshot(const void* snapshot) {
  if (IsDrawResolutionScaled()) return;
  const EdramSnapshots::Upload upload = snapshots_->RequestUpload();
  if (!upload) return;
  // The interlock path takes the snapshot straight into the buffer. The host path puts it into one
  // 32-bit render target that spans the EDRAM, from which later claims can transfer it. If that
  // target cannot be had, nothing is restored.
  if (!host_) {
    snapshots_->RestoreBuffer(snapshot, upload);
  } else if (RenderTarget* target =
                 GetFullEdramSnapshotRenderTarget(ColorRenderTargetFormat::k_32_FLOAT)) {
    snapshots_->RestoreTarget(snapshot, upload, AsHost(*target));
  }
}

}  // namespace orvane::graphics::d3d12
