/*
 * Keeps track of whether a texture's base level and mips still match guest memory, and of its
 * place in the cache's order of use. BeginLoad marks a region current and sets a watch; a write
 * fires OnRegionWritten, which marks it outdated until the next load. Both sides meet under the
 * global critical region.
 */
#include "graphics/pipeline/texture/cached_texture.h"

#include <orvane/core/log.h>
#include <orvane/ppc/global_region.h>

#include <mutex>
#include <utility>

namespace orvane::graphics {

SharedMemory::Range GetGuestRange(TextureKey key, const texture_util::GuestTextureLayout& layout,
                                  TextureRegion region) {
  if (region == TextureRegion::kMips) return {key.mip_address(), layout.mips_used_bytes};
  return {key.base_address(), layout.base_level.level_used_bytes};
}

TextureCache::Texture::Texture(TextureCache& cache, TextureKey key, bool track_usage)
    : cache_(cache),
      key_(key),
      serial_(++cache.last_serial_),
      guest_layout_(key.GetGuestLayout()),
      last_usage_submission_(cache.submission_),
      last_usage_time_ms_(cache.submission_time_ms_) {
  if (track_usage) usage_position_ = cache_.usage_order_.insert(cache_.usage_order_.end(), this);
  for (const TextureRegion region : kTextureRegions) {
    // A region without data starts as current, so there is nothing to load for it.
    state(region).outdated = guest_range(region).length != 0;
  }
}

TextureCache::Texture::~Texture() {
  // Watches carry a pointer to this texture, so they must go before it does.
  for (const TextureRegion region : kTextureRegions) AbandonLoad(region);
  if (usage_position_) cache_.usage_order_.erase(*usage_position_);
  SetHostMemoryUsage(0);
}

void TextureCache::Texture::SetHostMemoryUsage(uint64_t bytes) {
  // The unsigned difference may wrap, yet the sum comes out right: going from 100 to 40 lowers the
  // total by 60.
  cache_.host_memory_usage_ += bytes - std::exchange(host_memory_usage_, bytes);
}

void TextureCache::Texture::MarkUsed() {
  // Moves at most once per submission.
  if (!usage_position_ || last_usage_submission_ >= cache_.submission_) return;
  last_usage_submission_ = cache_.submission_;
  last_usage_time_ms_ = cache_.submission_time_ms_;
  std::list<Texture*>& order = cache_.usage_order_;
  // Splicing keeps the iterator valid, so the stored position still holds; the least recently used
  // stay in front.
  order.splice(order.end(), order, *usage_position_);
}

bool TextureCache::Texture::BeginLoad(TextureRegion region) {
  if (!state(region).outdated) return false;
  const SharedMemory::Range range = guest_range(region);
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  // Clearing the flag and setting the watch share one lock, so a write's callback cannot run
  // between them and have its mark erased.
  state(region).outdated = false;
  state(region).watch = cache_.shared_memory_.WatchMemoryRange(
      range.start, range.length, OnRegionWritten, &cache_, this, static_cast<uint64_t>(region));
  return true;
}

void TextureCache::Texture::AbandonLoad(TextureRegion region) {
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  state(region).outdated = true;
  // Null means that no watch is set or that it has already fired.
  if (const SharedMemory::WatchHandle watch = std::exchange(state(region).watch, nullptr)) {
    cache_.shared_memory_.UnwatchMemoryRange(watch);
  }
}

void TextureCache::Texture::OnRegionWritten(const SharedMemory::Lock&, void* context, void* data,
                                            uint64_t region, bool) {
  RegionState& state = static_cast<Texture*>(data)->regions_[region];
  // The watch is spent once it fires; clearing the handle keeps AbandonLoad from removing it
  // again.
  state.watch = nullptr;
  state.outdated = true;
  static_cast<TextureCache*>(context)->texture_became_outdated_ = true;
}

void TextureCache::Texture::LogAction(std::string_view action) const {
  const SharedMemory::Range base = guest_range(TextureRegion::kBase);
  const SharedMemory::Range mips = guest_range(TextureRegion::kMips);
  log::Trace(log::gpu_category(),
             "{} {}, base at 0x{:08X} (pitch {}, size 0x{:08X}), mips at 0x{:08X} (size 0x{:08X})",
             action, key_.Describe(), base.start, key_.pitch_div32 * 32, base.length, mips.start,
             mips.length);
}

}  // namespace orvane::graphics
