// Textures from their creation, through their loads, to their eviction; and the scale.
#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/texture/texture_cache.h>
#include <orvane/platform/bits.h>
#include <orvane/platform/clock.h>
#include <orvane/ppc/global_region.h>

#include <algorithm>
#include <bit>
#include <mutex>
#include <optional>

#include "graphics/pipeline/texture/cached_texture.h"
#include "graphics/pipeline/texture/scaled_resolve_pages.h"

// Added to both limits below for each guest pixel's extra host pixels, so it has no effect without
// scaling.
ORVANE_CVAR(int32_t, texture_cache_memory_limit_render_to_texture, 24, "GPU",
            "Texture cache memory limit for render-to-texture (MB)")
    .range(1, 256)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, texture_cache_memory_limit_soft, 384, "GPU",
            "Soft texture cache memory limit (MB)")
    .range(64, 4096)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, texture_cache_memory_limit_hard, 768, "GPU",
            "Hard texture cache memory limit (MB)")
    .range(128, 8192)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, texture_cache_memory_limit_soft_lifetime, 30, "GPU",
            "Soft texture cache memory limit lifetime (seconds)")
    .range(1, 3600);
ORVANE_CVAR(int32_t, draw_resolution_scale_x, 1, "GPU", "Draw resolution scale X (1 = no scaling)")
    .range(1, 8)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, draw_resolution_scale_y, 1, "GPU", "Draw resolution scale Y (1 = no scaling)")
    .range(1, 8)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(int32_t, resolution_scale, 1, "GPU",
            "Draw resolution scale for both X and Y axes (same as setting draw_resolution_scale_x "
            "and draw_resolution_scale_y)")
    .range(1, 8)
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::graphics {

namespace {

constexpr uint32_t kMemorySize = SharedMemory::kBufferSize;
// Load shaders read whole elements.
constexpr uint32_t kElementSizeLog2 = 4;

// Level 1 as a texture of its own.
std::optional<TextureKey> WithoutBaseLevel(TextureKey key) {
  constexpr uint32_t kPitchUnit = 32, kMaxPitch = 16383, kLinearRowAlignment = 256;
  // Without mips there is no level 1 to fall back on.
  if (key.mip_page == 0 || key.max_mip == 0) return std::nullopt;

  const xenos::FormatInfo& format = key.format_info();
  // The key's pitch belongs to the base level. That of level 1 comes from the width rounded up to
  // a power of two and halved: a width of 100 gives 128, then 64.
  uint32_t pitch = AlignUp(AlignUp(std::bit_ceil(key.width()) / 2, format.block_width), kPitchUnit);
  if (!key.tiled) {
    const uint32_t block_bytes =
        std::max(format.block_width * format.block_height * format.bits_per_pixel / 8, 1u);
    const uint32_t row_bytes = pitch / format.block_width * block_bytes;
    // Linear rows are padded to 256 bytes. With 4 bytes per texel, a width of 33 gives a pitch of
    // 32, so 128 bytes, which grow to 256 and a pitch of 64.
    pitch = AlignUp(row_bytes, kLinearRowAlignment) / block_bytes * format.block_width;
  }
  if (pitch > kMaxPitch) return std::nullopt;

  // A size of 5 becomes 2, stored as 1. A size of 1 stays 1, stored as 0.
  const auto halved_m1 = [](uint32_t size) { return std::max(size / 2, 1u) - 1; };
  TextureKey level = key;
  level.base_page = key.mip_page;
  level.width_m1 = halved_m1(key.width());
  level.height_m1 = halved_m1(key.height());
  // Only volumes shrink in depth from level to level. Layers keep their count.
  if (key.is_3d()) level.depth_m1 = halved_m1(key.depth());
  level.pitch_div32 = std::max(pitch / kPitchUnit, 1u);
  level.packed_mips = false;
  // The result has this one level. The smaller mips are given up, and a second call on the result
  // would return nothing.
  level.mip_page = 0;
  level.max_mip = 0;
  return level;
}

}  // namespace

// What one texture has to load. Regions are visited with the base first, and only those that are
// outdated.
struct TextureCache::TextureLoadRequest {
  template <typename Function>
  void ForEachRegion(Function function) const {
    if (load_base) function(TextureRegion::kBase);
    if (load_mips) function(TextureRegion::kMips);
  }

  Texture* texture;
  bool load_base;
  bool load_mips;
};

TextureCache::TextureCache(const RegisterFile& register_file, SharedMemory& shared_memory,
                           uint32_t scale_x, uint32_t scale_y)
    : register_file_(register_file),
      shared_memory_(shared_memory),
      scale_x_(scale_x),
      scale_y_(scale_y) {
  // Without scaling the pointer stays null, and the range methods below test it for that.
  if (IsDrawResolutionScaled()) {
    scaled_resolve_pages_ = std::make_unique<ScaledResolvePages>(shared_memory);
  }
}

TextureCache::~TextureCache() {
  DestroyTextures(true);
}

void TextureCache::ClearCache() {
  DestroyTextures(false);
}

void TextureCache::DestroyTextures(bool from_destructor) {
  // The bindings hold plain pointers to the textures, so they are emptied before the map is. From
  // the destructor, OnTextureBindingsChanged is not called.
  if (from_destructor) {
    ResetBindings();
  } else {
    InvalidateBindings();
  }
  textures_.clear();
}

void TextureCache::BeginSubmission(uint64_t submission) {
  submission_ = submission;
  submission_time_ms_ = Clock::QueryHostUptimeMillis();
}

// Above the soft limit the textures go that have not been used for their lifetime. Above the hard
// one, all go that the GPU is done with, until the soft limit is reached.
void TextureCache::CompletedSubmissionUpdated(uint64_t completed_submission) {
  const uint64_t now_ms = Clock::QueryHostUptimeMillis();
  const uint64_t lifetime_ms = uint64_t(cvars::texture_cache_memory_limit_soft_lifetime()) * 1000;
  const auto is_above = [&](int32_t limit_mib) {
    // At a scale of 2x2 with the defaults this adds 24 * 3 = 72 MiB, so the soft limit becomes 456
    // MiB and the hard one 840 MiB.
    const uint64_t for_scale_mib =
        uint64_t(cvars::texture_cache_memory_limit_render_to_texture()) * (scale_x_ * scale_y_ - 1);
    return host_memory_usage_ > (uint64_t(limit_mib) + for_scale_mib) << 20;
  };

  // Decided once, before anything is evicted. If it were tested again in the loop, eviction
  // regardless of age would stop at the hard limit instead of the soft one.
  const bool age_matters = !is_above(cvars::texture_cache_memory_limit_hard());
  bool has_evicted = false;
  while (!usage_order_.empty() && is_above(cvars::texture_cache_memory_limit_soft())) {
    const Texture& oldest = *usage_order_.front();
    // The list runs from the least recently used, so once its front is too recent, those behind it
    // are as well.
    if (oldest.last_usage_submission() > completed_submission) break;
    if (age_matters && oldest.last_usage_time_ms() + lifetime_ms > now_ms) break;
    // Done once, before the first texture goes, since bindings may point to it. The loop itself
    // updates neither the usage nor the order, so it relies on the texture's destruction for both.
    if (!std::exchange(has_evicted, true)) InvalidateBindings();
    textures_.erase(oldest.key());
  }
}

// Creation.

TextureCache::Texture* TextureCache::GetOrCreateTexture(TextureKey key) {
  // The scale and the fit are settled before the lookup, so the map is searched with the key that
  // the texture would be created with. A failure isn't stored, so the next call tries again.
  key.scaled = HoldsScaledResolve(key);
  if (!FitToHostLimits(key)) return nullptr;
  if (const auto found = textures_.find(key); found != textures_.end()) return found->second.get();

  std::unique_ptr<Texture> texture = CreateTexture(key);
  if (!texture) {
    key.LogAction("Failed to create");
    return nullptr;
  }
  texture->LogAction("Created");
  return textures_.emplace(key, std::move(texture)).first->second.get();
}

// Resolves only write tiled textures. One resolved page is enough, since the texels that the game
// wrote can be repeated. Blocks of several texels can't, whoever wrote them, and pixels of another
// size can't be read.
bool TextureCache::HoldsScaledResolve(TextureKey key) const {
  if (!IsDrawResolutionScaled() || !key.tiled || key.format_info().block_width > 1 ||
      !IsLoadShaderAvailable(key)) {
    return false;
  }
  const texture_util::GuestTextureLayout layout = key.GetGuestLayout();
  bool has_resolve = false;
  for (const TextureRegion region : kTextureRegions) {
    const auto [start, length] = GetGuestRange(key, layout, region);
    // This check also rules out an empty range and a start beyond memory, so the subtraction below
    // can't wrap.
    if (!RangeHasScaledResolve(start, length)) continue;
    has_resolve = true;
    if (!scaled_resolve_pages_->AreResolvesOfSize({start, std::min(length, kMemorySize - start)},
                                                  key.texel_size_log2())) {
      // One region with pixels of another size rules out the scale for the whole texture, even if
      // the other region would fit.
      return false;
    }
  }
  return has_resolve;
}

// A texture that is too large gives up its scale, and then its base level.
bool TextureCache::FitToHostLimits(TextureKey& key) const {
  const uint32_t max_size = GetMaxHostTextureWidthHeight(key.dimension);
  const uint32_t max_depth = GetMaxHostTextureDepthOrArraySize(key.dimension);
  const auto fits = [&](uint32_t scale_x, uint32_t scale_y) {
    return key.width() * scale_x <= max_size && key.height() * scale_y <= max_size &&
           key.depth_or_array_size() <= max_depth;
  };
  // With a limit of 4096, a width of 3000 at scale 2 would need 6000, so it loses the scale and
  // fits. A width of 8000 without scale falls back to level 1 with 4000.
  if (key.scaled && !fits(scale_x_, scale_y_)) key.scaled = false;
  if (fits(1, 1)) return true;
  const std::optional<TextureKey> smaller = WithoutBaseLevel(key);
  if (smaller) key = *smaller;
  // Only one level can be dropped, so the result must fit by itself. Too many layers can't be
  // cured this way, as their count stays.
  return smaller && fits(1, 1);
}

// Loading.

bool TextureCache::CollectOutdatedRanges(Texture& texture, TextureLoadRequest& request_out) {
  // BeginLoad is called for both regions. Where it returns true, LoadOutdatedLevels must follow,
  // which loads the region or abandons it.
  request_out = {.texture = &texture,
                 .load_base = texture.BeginLoad(TextureRegion::kBase),
                 .load_mips = texture.BeginLoad(TextureRegion::kMips)};
  return request_out.load_base || request_out.load_mips;
}

void TextureCache::LoadTextures(std::span<Texture* const> textures) {
  std::array<TextureLoadRequest, kMaxTexturesPerDraw> requests;
  size_t count = 0;
  // The slot is kept only if something is outdated. Otherwise the count stays, and the next
  // texture overwrites it.
  for (Texture* texture : textures) count += CollectOutdatedRanges(*texture, requests[count]);
  if (count == 0) return;

  // One texture with a bad address must not keep the others from loading.
  const bool all_resident = RequestGuestData({requests.data(), count});
  // If the joint request failed, each texture requests its own ranges again, and only those that
  // fail alone are abandoned.
  for (size_t i = 0; i < count; ++i) LoadOutdatedLevels(requests[i], all_resident);
}

bool TextureCache::EnsureTextureLoaded(Texture& texture) {
  TextureLoadRequest request;
  // A texture with nothing outdated counts as loaded.
  return !CollectOutdatedRanges(texture, request) || LoadOutdatedLevels(request, false);
}

bool TextureCache::RequestGuestData(std::span<const TextureLoadRequest> requests) {
  std::array<SharedMemory::Range, std::size(kTextureRegions) * kMaxTexturesPerDraw> ranges;
  size_t count = 0;
  for (const TextureLoadRequest& request : requests) {
    // Scaled textures are read from scaled resolve memory, so they need nothing from shared
    // memory.
    if (request.texture->key().scaled) continue;
    request.ForEachRegion([&](TextureRegion region) {
      const SharedMemory::Range range = request.texture->guest_range(region);
      // Lengths are rounded up to 16 bytes to cover the last element: 100 becomes 112.
      ranges[count++] = {range.start, AlignUp(range.length, 1u << kElementSizeLog2)};
    });
  }
  return shared_memory_.RequestRanges({ranges.data(), count});
}

bool TextureCache::LoadOutdatedLevels(const TextureLoadRequest& request, bool is_resident) {
  Texture& texture = *request.texture;
  bool has_data = is_resident || RequestGuestData({&request, 1});
  if (texture.key().scaled) {
    request.ForEachRegion([&](TextureRegion region) {
      const SharedMemory::Range range = texture.guest_range(region);
      // Every region must be committed. After one failure the next isn't tried.
      has_data = has_data &&
                 EnsureScaledResolveMemoryCommitted(range.start, range.length, kElementSizeLog2);
    });
  }
  if (!has_data || !LoadTextureData(texture, request.load_base, request.load_mips)) {
    // Abandons each region that was begun, so none is left as if its load were still under way.
    request.ForEachRegion([&](TextureRegion region) { texture.AbandonLoad(region); });
    return false;
  }
  texture.LogAction("Loaded");
  return true;
}

// Draw resolution scaling.

bool TextureCache::GetConfigDrawResolutionScale(uint32_t& x_out, uint32_t& y_out) {
  const bool has_common_scale = cvar::IsFlagModified("resolution_scale");
  const auto configured = [&](std::string_view name, int32_t own_scale) {
    // An axis set by itself wins over the common scale: resolution_scale 3 with
    // draw_resolution_scale_x 2 gives 2x3.
    const bool is_own = !has_common_scale || cvar::IsFlagModified(name);
    return static_cast<uint32_t>(std::max(is_own ? own_scale : cvars::resolution_scale(), 1));
  };
  const uint32_t x = configured("draw_resolution_scale_x", cvars::draw_resolution_scale_x());
  const uint32_t y = configured("draw_resolution_scale_y", cvars::draw_resolution_scale_y());
  x_out = std::min(x, kMaxDrawResolutionScale);
  y_out = std::min(y, kMaxDrawResolutionScale);
  // False means that a scale was cut to the maximum. The outputs can be used either way.
  return x_out == x && y_out == y;
}

bool TextureCache::EnsureScaledResolveMemoryCommitted(uint32_t, uint32_t, uint32_t) {
  // Unless this is overridden, loads of scaled textures fail and are abandoned.
  return false;
}

void TextureCache::MarkResolvedRange(uint32_t start, uint32_t length, uint32_t pixel_size_log2) {
  if (length == 0) return;
  // The address wraps into the buffer, but a range that passes its end is clipped and doesn't go
  // on at the start.
  start &= kMemorySize - 1;
  length = std::min(length, kMemorySize - start);
  if (!scaled_resolve_pages_) return shared_memory_.RangeWrittenByGpu(start, length);
  // Together, so that a write of the CPU comes before both or after.
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  // MarkResolved locks the same mutex again, so this relies on it being recursive.
  scaled_resolve_pages_->MarkResolved({start, length}, pixel_size_log2);
  shared_memory_.RangeWrittenElsewhere(start, length);
}

void TextureCache::MarkExportedRange(uint32_t start, uint32_t length) {
  // The watch ignores writes of the GPU, so the pages have to be forgotten explicitly. An empty
  // range is left out because page runs can't express it.
  if (scaled_resolve_pages_ && length != 0) scaled_resolve_pages_->Forget({start, length});
  shared_memory_.RangeWrittenByGpu(start, length);
}

bool TextureCache::RangeHasScaledResolve(uint32_t start, uint32_t length) const {
  if (!scaled_resolve_pages_ || start >= kMemorySize || length == 0) return false;
  return scaled_resolve_pages_->HasResolve({start, std::min(length, kMemorySize - start)});
}

bool TextureCache::RangeIsAllScaled(uint32_t start, uint32_t length,
                                    uint32_t pixel_size_log2) const {
  if (!scaled_resolve_pages_ || start >= kMemorySize || length == 0) return false;
  // A range past the end of memory fails instead of being clipped, since all of it has to be held.
  // Filled pages count as well as resolved ones.
  return length <= kMemorySize - start &&
         scaled_resolve_pages_->IsHeld({start, length}, pixel_size_log2);
}

}  // namespace orvane::graphics
