// Which render targets a draw uses, and how many tiles each of them may reach. Runs for every draw,
// and allocates nothing unless targets are new or tiles change their owner.
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/render_target/render_target_cache.h>
#include <orvane/graphics/util/draw_extent_estimator.h>
#include <orvane/platform/bits.h>

#include <algorithm>

// Takes effect in MeasureDrawTargets, and only for draws with at least two targets.
ORVANE_CVAR(bool, mrt_edram_used_range_clamp_to_min, true, "GPU",
            "Clamp MRT EDRAM used range to minimum");
// Has no effect on the path with host render targets, where the estimator may run the shader
// anyway.
ORVANE_CVAR(bool, execute_unclipped_draw_vs_on_cpu_for_psi_render_backend, true, "GPU",
            "Execute unclipped draw VS on CPU for PSI render backend");

namespace orvane::graphics {

// In the order of their bases, which all differ.
class RenderTargetCache::DrawTargets {
 public:
  // Colour target i has slot 1 + i and depth has kDepthSlot; the slot also picks the entry in
  // last_update_claims_. The length stays 0 until MeasureDrawTargets sets it.
  struct Target {
    uint32_t slot;
    RenderTargetKey key;
    uint32_t length_tiles;
  };

  // Of two at one base, the first stays.
  void Add(uint32_t slot, RenderTargetKey key) {
    Target* const place = std::find_if(
        begin(), end(), [&](const Target& other) { return other.key.base_tile >= key.base_tile; });
    // Colours are added before depth and in order, so a depth target at the base of a colour
    // target is left out, and of two such colours the lower slot stays.
    if (place != end() && place->key.base_tile == key.base_tile) return;
    // The array has one element per slot and CollectDrawTargets adds each slot at most once, so
    // there is room to move the rest up by one.
    std::move_backward(place, end(), end() + 1);
    *place = {slot, key, 0};
    ++size_;
  }

  // The last one may wrap around as far as the first.
  uint32_t TilesBeforeNext(const Target& target) const {
    // The target has to be an element of this list, as its neighbour is found by address. With
    // bases 100 and 700, the first has 600 tiles and the last kEdramTileCount - 600.
    const Target* const next = &target + 1;
    return (next == end() ? begin()->key.base_tile + kEdramTileCount : next->key.base_tile) -
           target.key.base_tile;
  }

  size_t size() const { return size_; }
  Target* begin() { return targets_.data(); }
  Target* end() { return begin() + size_; }
  const Target* begin() const { return targets_.data(); }
  const Target* end() const { return begin() + size_; }

 private:
  std::array<Target, kSlotCount> targets_{};
  size_t size_ = 0;
};

// Returns false if the surface is not valid or a host render target cannot be had. A draw without
// targets still goes through the claims below, which clears those of the draw before.
bool RenderTargetCache::Update(bool is_rasterization_done, uint32_t normalized_depth_control,
                               uint32_t normalized_color_mask, const Shader& vertex_shader) {
  const auto info = register_file_.Get<reg::SurfaceInfo>();
  if (!CheckSurface(info)) return false;
  // What the keys of one draw have in common.
  RenderTargetKey surface{};
  surface.pitch_tiles = GetPitchTiles(info.pitch, info.msaa_samples);
  surface.msaa = info.msaa_samples;

  DrawTargets targets;
  if (is_rasterization_done && info.pitch) {
    CollectDrawTargets(surface, normalized_depth_control, normalized_color_mask, targets);
  }
  if (targets.size()) MeasureDrawTargets(surface, vertex_shader, targets);

  // This path keeps no host render targets, so there is nothing to bind or accumulate.
  if (GetPath() == Path::kPixelShaderInterlock) {
    ClaimInterlockRanges(targets);
    return true;
  }
  if (!ClaimHostRenderTargets(targets)) return false;
  AccumulateRenderTargets(surface);
  return true;
}

bool RenderTargetCache::CheckSurface(const reg::SurfaceInfo surface) const {
  // Has to be checked first, as the width below is computed from the sample count.
  const xenos::MsaaSamples msaa = surface.msaa_samples;
  if (msaa > xenos::MsaaSamples::k4X) {
    log::Error(log::gpu_category(), "{}x MSAA requested by the guest, Xenos only supports up to 4x",
               GetSampleCount(msaa));
    return false;
  }
  if (surface.pitch > kMaxSurfaceSize) {
    log::Error(log::gpu_category(),
               "Surface pitch {} larger than the maximum texture width {} specified by the guest",
               surface.pitch, kMaxSurfaceSize);
    return false;
  }
  // Whole tiles and the resolution scale can make this wider than the pitch that passed the check
  // above.
  const uint32_t width =
      GetPitchTiles(surface.pitch, msaa) * GetTileWidth(msaa) * edram_layout_.scale_x;
  if (GetPath() == Path::kHostRenderTargets && width > GetMaxRenderTargetWidth()) {
    log::Error(log::gpu_category(),
               "Surface pitch aligned to EDRAM tiles and resolution-scaled {} larger than the "
               "maximum host render target width {}",
               width, GetMaxRenderTargetWidth());
    return false;
  }
  return true;
}

void RenderTargetCache::CollectDrawTargets(RenderTargetKey surface,
                                           uint32_t normalized_depth_control,
                                           uint32_t normalized_color_mask,
                                           DrawTargets& targets) const {
  for (uint32_t i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    // Each colour target has four mask bits: a mask of 0x00F0 adds only target 1, in slot 2.
    if (!(normalized_color_mask >> (4 * i) & 0b1111)) continue;
    const auto color = register_file_.Get<reg::ColorInfo>(reg::ColorInfo::kIndices[i]);
    targets.Add(1 + i, surface.At(color.base, false, GetColorResourceFormat(color.format)));
  }
  const auto control = reg::FromWord<reg::DepthControl>(normalized_depth_control);
  if (control.depth_enable || control.stencil_enable) {
    const auto depth = register_file_.Get<reg::DepthInfo>();
    // Without host render targets the key leaves out the depth format, so a change of format alone
    // does not change the owner.
    const bool has_format = GetPath() == Path::kHostRenderTargets;
    targets.Add(kDepthSlot,
                surface.At(depth.base, true, has_format ? static_cast<uint32_t>(depth.format) : 0));
  }
}

void RenderTargetCache::MeasureDrawTargets(RenderTargetKey surface, const Shader& vertex_shader,
                                           DrawTargets& targets) {
  const bool may_run_shader = GetPath() == Path::kHostRenderTargets ||
                              cvars::execute_unclipped_draw_vs_on_cpu_for_psi_render_backend();
  // The estimate is cut to the height that a target of this pitch and sample count can have.
  const uint32_t height =
      std::min(draw_extent_estimator_->EstimateMaxY(may_run_shader, vertex_shader),
               ComputeRenderTargetHeight(surface.pitch_tiles, surface.msaa));
  // A row of tiles that is only partly reached counts in full.
  const uint32_t rows = DivideRoundingUp(height, GetTileHeight(surface.msaa));

  // The estimate is often too high. But the targets of a draw have the same pixels, so none has
  // more than the one with the least room. Counted in the tiles that they would fill at 64 bits.
  const auto shift = [](const DrawTargets::Target& target) { return !target.key.is_64bpp(); };
  // The most that a target can have in this unit, a 32-bit one with all of the EDRAM, so it limits
  // nothing by itself.
  uint32_t room = 2 * kEdramTileCount;
  if (targets.size() > 1 && cvars::mrt_edram_used_range_clamp_to_min()) {
    for (const DrawTargets::Target& target : targets) {
      // A 32-bit target with 300 tiles before the next counts as 600, a 64-bit one with 500 as
      // 500. The room is then 500, and the lengths are at most 250 and 500 tiles.
      room = std::min(room, targets.TilesBeforeNext(target) << shift(target));
    }
  }
  for (DrawTargets::Target& target : targets) {
    target.length_tiles = std::min(
        {targets.TilesBeforeNext(target), room >> shift(target), rows * target.key.stride_tiles()});
  }
}

void RenderTargetCache::ClaimInterlockRanges(const DrawTargets& targets) {
  // The interlock orders the draws of one pixel, and through another key a word is another pixel's.
  if (std::ranges::any_of(targets, [&](const DrawTargets::Target& target) {
        // All targets are checked before the first is claimed, since claiming changes the owners
        // that this looks at; one flush then serves them all.
        return OwnershipChangeNeedsTransfers(target.key, {0, target.length_tiles});
      })) {
    FlushEdramBufferWrites();
  }
  for (const DrawTargets::Target& target : targets) {
    TakeEdramOwnership(target.key, {0, target.length_tiles}, nullptr);
  }
}

bool RenderTargetCache::ClaimHostRenderTargets(const DrawTargets& targets) {
  // Slots that this draw does not use have to end up without a target, as AccumulateRenderTargets
  // tells them apart by that.
  for (Claim& claim : last_update_claims_) claim.Reset();
  // Nothing changes its owner unless all targets exist.
  for (const DrawTargets::Target& target : targets) {
    RenderTarget* const render_target = GetOrCreateRenderTarget(target.key);
    if (!render_target) return false;
    last_update_claims_[target.slot].target = render_target;
  }
  for (const DrawTargets::Target& target : targets) {
    // The transfers that a change of owner calls for are gathered in the slot of the target that
    // takes the tiles.
    TakeEdramOwnership(target.key, {0, target.length_tiles},
                       &last_update_claims_[target.slot].transfers);
  }
  return true;
}

// Keeps the bound set as long as the draw fits into it. With A and B bound, a draw that uses only
// A changes nothing, while one with C in the slot of B makes the set A and C.
void RenderTargetCache::AccumulateRenderTargets(RenderTargetKey surface) {
  // The bound ones were all used by one draw, so no two of them are the same.
  bool fits = true;
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    const RenderTarget* const bound = accumulated_[slot];
    if (const RenderTarget* const used = last_update_claims_[slot].target) {
      // An empty slot that the draw uses counts as a difference too.
      fits &= bound == used;
    } else if (bound) {
      // A target that the draw does not use may stay bound only if its pitch and sample count
      // match this surface.
      fits &= bound->key().pitch_tiles == surface.pitch_tiles && bound->key().msaa == surface.msaa;
    }
  }
  // Replaces every slot, so targets that only earlier draws used are dropped.
  if (!fits) std::ranges::transform(last_update_claims_, accumulated_.begin(), &Claim::target);
}

void RenderTargetCache::BeginFrame() {
  ForgetLastUpdate();
}

// Clears the accumulated set as well as the claims, so the next draw with targets starts a new
// set.
void RenderTargetCache::ForgetLastUpdate() {
  for (Claim& claim : last_update_claims_) claim.Reset();
  accumulated_ = {};
}

// A format is filled in only for slots whose bit is set in the mask.
RenderTargetCache::BoundRenderTargets RenderTargetCache::GetLastUpdateBoundRenderTargets() const {
  BoundRenderTargets bound;
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    if (!accumulated_[slot]) continue;
    bound.mask |= 1u << slot;
    bound.formats[slot] = accumulated_[slot]->key().resource_format;
  }
  return bound;
}

}  // namespace orvane::graphics
