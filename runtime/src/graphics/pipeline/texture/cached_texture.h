// One texture of the cache, and the knowledge of whether its base level and its mips still equal
// guest memory. The backend derives from it what holds the resource. Used on the GPU's own thread;
// its watches fire on any.
#pragma once

#include <orvane/graphics/pipeline/texture/texture_cache.h>
#include <orvane/graphics/shared_memory/shared_memory.h>
#include <orvane/graphics/util/texture_util.h>

#include <array>
#include <atomic>
#include <list>
#include <optional>
#include <string_view>

namespace orvane::graphics {

// The two stretches of memory that a texture has. They are watched and loaded apart.
enum class TextureRegion : uint32_t { kBase, kMips };
inline constexpr TextureRegion kTextureRegions[] = {TextureRegion::kBase, TextureRegion::kMips};

// Empty for a region that the texture does not use.
SharedMemory::Range GetGuestRange(TextureKey key, const texture_util::GuestTextureLayout& layout,
                                  TextureRegion region);

class TextureCache::Texture {
 public:
  Texture(const Texture&) = delete;
  Texture& operator=(const Texture&) = delete;
  virtual ~Texture();

  TextureKey key() const { return key_; }
  // No other texture of the cache ever has the same. Not 0.
  uint64_t serial() const { return serial_; }
  const texture_util::GuestTextureLayout& guest_layout() const { return guest_layout_; }
  SharedMemory::Range guest_range(TextureRegion region) const {
    return GetGuestRange(key_, guest_layout_, region);
  }

  uint64_t last_usage_submission() const { return last_usage_submission_; }
  uint64_t last_usage_time_ms() const { return last_usage_time_ms_; }
  void MarkUsed();

  // False when the region is up to date, which takes no lock. Otherwise it counts as up to date and
  // is watched from now on: before its data is read, so that no write can slip in between.
  bool BeginLoad(TextureRegion region);
  // The region is outdated again.
  void AbandonLoad(TextureRegion region);

  void LogAction(std::string_view action) const;

 protected:
  // One whose usage is not tracked is never evicted; another texture owns it.
  Texture(TextureCache& cache, TextureKey key, bool track_usage);

  TextureCache& cache() const { return cache_; }
  void SetHostMemoryUsage(uint64_t bytes);

 private:
  // Both change under the global critical region only.
  struct RegionState {
    std::atomic<bool> outdated = false;
    SharedMemory::WatchHandle watch = nullptr;
  };

  static void OnRegionWritten(const SharedMemory::Lock& lock, void* context, void* data,
                              uint64_t region, bool invalidated_by_gpu);
  RegionState& state(TextureRegion region) { return regions_[static_cast<uint32_t>(region)]; }

  TextureCache& cache_;
  const TextureKey key_;
  const uint64_t serial_;
  const texture_util::GuestTextureLayout guest_layout_;
  uint64_t host_memory_usage_ = 0;

  uint64_t last_usage_submission_;
  uint64_t last_usage_time_ms_;
  std::optional<std::list<Texture*>::iterator> usage_position_;

  std::array<RegionState, 2> regions_;
};

}  // namespace orvane::graphics
