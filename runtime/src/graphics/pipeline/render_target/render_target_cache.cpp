// The render targets themselves, and who owns which tiles.
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/render_target/render_target_cache.h>
#include <orvane/graphics/util/draw_extent_estimator.h>
#include <orvane/platform/bits.h>

#include <algorithm>

ORVANE_CVAR(bool, snorm16_render_target_full_range, true, "GPU",
            "Use full range for SNORM16 render targets");
ORVANE_CVAR(bool, direct_host_resolve, true, "GPU",
            "Resolve from host render targets directly to shared memory when possible");

namespace orvane::graphics {

namespace {

TileRange FromBaseOf(RenderTargetKey key, TileRange range) {
  return {key.base_tile + range.start, range.length};
}

bool IsOwnedByAnother(const OwnershipSpan& span, RenderTargetKey key) {
  return !span.owners.owner.empty() && span.owners.owner != key;
}

// Joins a transfer to the last one if it continues it from the same sources. Spans may differ in
// owners that do not matter here, so neighbours can turn out equal. Across the wrap they stay
// apart, since an end of 2048 is not a start of 0.
void AppendTransfer(const RenderTargetCache::Transfer& transfer,
                    std::vector<RenderTargetCache::Transfer>& transfers) {
  if (!transfers.empty()) {
    RenderTargetCache::Transfer& last = transfers.back();
    if (last.end_tile == transfer.start_tile && last.source == transfer.source &&
        last.host_depth_source == transfer.host_depth_source) {
      last.end_tile = transfer.end_tile;
      return;
    }
  }
  transfers.push_back(transfer);
}

}  // namespace

RenderTargetCache::RenderTargetCache(const RegisterFile& register_file, memory::Memory& memory,
                                     TraceWriter* trace_writer, uint32_t draw_resolution_scale_x,
                                     uint32_t draw_resolution_scale_y)
    : register_file_(register_file),
      edram_layout_{draw_resolution_scale_x, draw_resolution_scale_y},
      draw_extent_estimator_(
          std::make_unique<DrawExtentEstimator>(register_file, memory, trace_writer)) {}

RenderTargetCache::~RenderTargetCache() = default;

// The claims of the last update point at render targets, so they are forgotten before the targets
// are destroyed.
void RenderTargetCache::Shutdown() {
  ownership_.Reset();
  ForgetLastUpdate();
  render_targets_.clear();
}

// A target stays if a span names it as owner or as either host depth owner, since later transfers
// may read it. Null entries go, which lets a failed creation be tried again.
void RenderTargetCache::ClearCache() {
  ForgetLastUpdate();
  std::erase_if(render_targets_, [&](const auto& entry) {
    if (!entry.second) return true;
    const RenderTargetKey key = entry.second->key();
    return std::ranges::none_of(ownership_.spans(), [&](const OwnershipSpan& span) {
      return span.owners.owner == key || span.owners.host_depth_owner_unorm24 == key ||
             span.owners.host_depth_owner_float24 == key;
    });
  });
}

// A target last used in frame 10 is kept through frame 18 and is old from frame 19.
bool RenderTargetCache::IsOld(const RenderTarget& target) const {
  constexpr uint64_t kKeptFrames = 8;
  return target.last_used_frame_ + kKeptFrames < frame_;
}

// Moves the tiles of targets long unused into one target over the whole EDRAM, so that EndFrame
// finds the old ones without tiles and can drop them. The claim stays empty when there are few
// targets or the host cannot make one that large.
void RenderTargetCache::GatherOldTiles(Claim& claim) {
  claim.Reset();
  if (!HasManyRenderTargets()) return;
  // Fetching it also marks it as used in this frame, so it is not old itself.
  claim.target = GetFullEdramRenderTarget(ColorRenderTargetFormat::k_32_FLOAT);
  if (!claim.target) return;
  // The ranges are collected first because taking ownership changes the spans being walked.
  std::vector<TileRange> old_tiles;
  for (const OwnershipSpan& span : ownership_.spans()) {
    const RenderTarget* const owner = FindRenderTarget(span.owners.owner);
    if (owner && IsOld(*owner)) {
      old_tiles.push_back({span.start_tile, span.end_tile - span.start_tile});
    }
  }
  for (const TileRange range : old_tiles) {
    TakeEdramOwnership(claim.target->key(), range, &claim.transfers);
  }
}

// An owner of host depth may go too: its tiles keep the guest's own precision.
void RenderTargetCache::EndFrame() {
  ++frame_;
  if (!HasManyRenderTargets()) return;
  ForgetLastUpdate();
  std::erase_if(render_targets_, [&](const auto& entry) {
    // Null entries stay here, so a creation that failed is not repeated frame after frame; only
    // ClearCache and Shutdown forget it.
    return entry.second && IsOld(*entry.second) &&
           std::ranges::find(ownership_.spans(), entry.second->key(),
                             [](const OwnershipSpan& span) { return span.owners.owner; }) ==
               ownership_.spans().end();
  });
}

// Enough tile rows to reach all 2048 tiles, within the limits of guest and host. The limit is
// divided by the scale first and then cut to whole tile rows. A pitch of 16 at 1X gives 128 rows
// of 16 pixels, or 2048.
uint32_t RenderTargetCache::ComputeRenderTargetHeight(uint32_t pitch_tiles,
                                                      xenos::MsaaSamples msaa) const {
  if (!pitch_tiles) return 0;
  const uint32_t max_height =
      std::min(GetMaxRenderTargetHeight() / edram_layout_.scale_y, kMaxSurfaceSize);
  const uint32_t rows =
      std::min(DivideRoundingUp(kEdramTileCount, pitch_tiles), max_height / GetTileHeight(msaa));
  return rows * GetTileHeight(msaa);
}

// Formats that can share a host target are reduced to one number here, so every color key must get
// its format through this method, or the same surface would end up under two keys.
uint32_t RenderTargetCache::GetColorResourceFormat(ColorRenderTargetFormat format) const {
  using enum ColorRenderTargetFormat;
  if (GetPath() == Path::kPixelShaderInterlock) {
    // Only the size of a sample decides where it lies.
    format = Is64bpp(format) ? k_16_16_16_16 : k_8_8_8_8;
  } else if (format == k_8_8_8_8_GAMMA && !IsGammaRenderTargetAsUnorm16()) {
    format = k_8_8_8_8;
  }
  return static_cast<uint32_t>(GetStorageFormat(format));
}

// Null means either that the key was never asked for or that its creation failed.
RenderTargetCache::RenderTarget* RenderTargetCache::FindRenderTarget(RenderTargetKey key) const {
  const auto found = render_targets_.find(key.word());
  return found == render_targets_.end() ? nullptr : found->second.get();
}

RenderTargetCache::RenderTarget* RenderTargetCache::GetOrCreateRenderTarget(
    const RenderTargetKey key) {
  // The entry is made before the target, so a failure leaves a null behind. Later calls return
  // that null without another attempt or another line in the log.
  const auto [entry, is_new] = render_targets_.try_emplace(key.word());
  if (!is_new) {
    if (entry->second) entry->second->last_used_frame_ = frame_;
    return entry->second.get();
  }

  entry->second = CreateRenderTarget(key);
  const uint32_t height = ComputeRenderTargetHeight(key.pitch_tiles, key.msaa);
  const char* const kind = key.is_depth ? "depth" : "color";
  if (entry->second) {
    entry->second->last_used_frame_ = frame_;
    log::Debug(log::gpu_category(),
               "Created a {}x{} {}xMSAA {} render target with guest format {} at EDRAM base {}",
               key.width(), height, GetSampleCount(key.msaa), kind, key.resource_format,
               key.base_tile);
  } else {
    log::Error(
        log::gpu_category(),
        "Failed to create a {}x{} {}xMSAA {} render target with guest format {} at EDRAM base {}",
        key.width(), height, GetSampleCount(key.msaa), kind, key.resource_format, key.base_tile);
  }
  return entry->second.get();
}

// Tells whether a claim would have anything to bring over, without changing ownership. Tiles
// without an owner, or held by the same key, need nothing.
bool RenderTargetCache::OwnershipChangeNeedsTransfers(RenderTargetKey key, TileRange range) const {
  bool needs = false;
  ownership_.ForEachSpan(FromBaseOf(key, range), [&](const OwnershipSpan& span, uint32_t) {
    needs |= IsOwnedByAnother(span, key);
  });
  return needs;
}

// Makes key the owner of the range, which is counted from the base of the key. With a list given,
// it also adds what must be copied from the previous owners, leaving out spans that lie wholly in
// the cutout. Without one, ownership changes and nothing is copied.
void RenderTargetCache::TakeEdramOwnership(RenderTargetKey key, TileRange range,
                                           std::vector<Transfer>* transfers,
                                           const TransferRectangle& cutout) {
  // Host depth is followed apart only where host targets are used and the host stores this format
  // differently from the guest.
  const bool has_host_depth = key.is_depth && GetPath() == Path::kHostRenderTargets &&
                              IsHostDepthEncodingDifferent(key.depth_format());
  const auto add_transfer = [&](const OwnershipSpan& span, uint32_t) {
    if (!IsOwnedByAnother(span, key) ||
        GetTransferRectangles(span.start_tile, span.end_tile, key, cutout).empty()) {
      return;
    }
    RenderTarget* const source = FindRenderTarget(span.owners.owner);
    // The owner's target may be gone or may have failed to be created; then there is nothing to
    // copy from.
    if (!source) return;
    RenderTarget* const host_depth =
        has_host_depth ? FindRenderTarget(span.owners.host_depth_owner(key.depth_format()))
                       : nullptr;
    // If the source holds the host depth itself, it is not named a second time.
    AppendTransfer(
        {span.start_tile, span.end_tile, source, host_depth == source ? nullptr : host_depth},
        *transfers);
  };
  // The transfers are gathered before the claim, which overwrites the owners they are read from.
  if (transfers) ownership_.ForEachSpan(FromBaseOf(key, range), add_transfer);
  ownership_.Claim(FromBaseOf(key, range), key, has_host_depth);
}

// Splits the area into runs of tiles with the same owner and turns each run into rows of that
// owner's target. Positions are counted from the start of the area, so a run goes on unbroken over
// the end of the EDRAM.
void RenderTargetCache::GetDumpRectangles(const draw_util::TileArea& area,
                                          std::vector<DumpRectangle>& rectangles) const {
  rectangles.clear();
  // A row longer than the pitch would overlap the next one and dump tiles twice.
  const uint32_t row_length = std::min(area.row_length, area.pitch_tiles);
  if (!row_length || !area.rows) return;

  // Spans that differ only in their host depth make one run.
  RenderTargetKey owner{};
  uint32_t start = 0, end = 0;
  const auto finish_run = [&] {
    RenderTarget* const target = FindRenderTarget(owner);
    const TileRows tiles = GetTileRows(start, end, area.pitch_tiles, row_length);
    // Runs without a target are left out, as are those that yield no rows, such as the empty one
    // at the start.
    if (target && tiles.rows) rectangles.push_back({target, tiles});
  };
  const TileRange range = {area.base_tile, area.length()};
  ownership_.ForEachSpan(range, [&](const OwnershipSpan& span, uint32_t distance) {
    if (span.owners.owner != owner) {
      finish_run();
      owner = span.owners.owner;
      start = distance;
    }
    end = distance + span.end_tile - span.start_tile;
  });
  // No change of owner follows the last run, so it is finished here.
  finish_run();
}

// 16 tiles by 128 rows are exactly the 2048 tiles, or 1280 by 2048 pixels before scaling. Returns
// null if the host cannot make a target of that size. The key otherwise keeps its zero values, so
// it starts at tile 0.
RenderTargetCache::RenderTarget* RenderTargetCache::GetFullEdramRenderTarget(
    ColorRenderTargetFormat format) {
  constexpr uint32_t kPitchTiles = 16;
  if (GetMaxRenderTargetWidth() < kPitchTiles * edram_layout_.tile_width() ||
      GetMaxRenderTargetHeight() < kEdramTileCount / kPitchTiles * edram_layout_.tile_height()) {
    return nullptr;
  }
  RenderTargetKey key{};
  key.pitch_tiles = kPitchTiles;
  key.resource_format = GetColorResourceFormat(format);
  return GetOrCreateRenderTarget(key);
}

RenderTargetCache::RenderTarget* RenderTargetCache::GetFullEdramSnapshotRenderTarget(
    ColorRenderTargetFormat format) {
  RenderTarget* const target = GetFullEdramRenderTarget(format);
  // All tiles pass to the snapshot target without transfers, so nothing of what the earlier owners
  // held is carried over. If there is no target, ownership stays as it was.
  if (target) ownership_.Reset(target->key());
  return target;
}

}  // namespace orvane::graphics
