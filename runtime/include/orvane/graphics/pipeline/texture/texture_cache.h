// The host's copies of the guest's textures. The cache turns the 32 texture fetch constants into
// bindings, has the backend create and load the textures behind them, loads them again when their
// memory is written, and evicts the least recently used ones to stay inside its budget. With a draw
// resolution scale it also knows which pages hold resolves that were made at the higher resolution.
//
// The command processor owns it, destroys it before the shared memory, and calls it on the GPU's
// own thread: BeginSubmission and BeginFrame as they begin, RequestTextures before each draw. Only
// the memory watches come from other threads.
#pragma once

#include <orvane/graphics/pipeline/texture/texture_key.h>
#include <orvane/graphics/registers/register_file.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <unordered_map>

namespace orvane::graphics {

class ScaledResolvePages;
class SharedMemory;

class TextureCache {
 public:
  class Texture;

  static constexpr uint32_t kMaxDrawResolutionScale = 7;
  // Swizzles have three bits for each component: 0 to 3 select one, 4 and 5 are 0 and 1.
  static constexpr uint32_t kSwizzleAllZero = 0x924;

  // What a fetch constant stands for. Even a valid one has no texture when none could be made.
  struct FetchBinding {
    bool all_signed() const { return signs == 0x55; }
    bool any_signed() const { return signs & ~(signs >> 1) & 0x55; }
    // Whether its texture has the higher resolution.
    bool is_resolution_scaled() const;

    TextureKey key{};  // Of the fetch constant; that of a texture may be scaled or reduced.
    uint32_t host_swizzle = kSwizzleAllZero;
    uint8_t signs = 0;  // A xenos::TextureSign for each swizzled component; 0 while invalid.
    Texture* unsigned_texture = nullptr;  // Serves signed views too, unless they need a copy.
    Texture* signed_texture = nullptr;
  };

  TextureCache(const TextureCache&) = delete;
  TextureCache& operator=(const TextureCache&) = delete;
  virtual ~TextureCache();

  // Destroys every texture. The GPU must be idle.
  virtual void ClearCache();
  // Evicts what is over the budget.
  virtual void CompletedSubmissionUpdated(uint64_t completed_submission);
  virtual void BeginSubmission(uint64_t submission);
  virtual void BeginFrame();

  // Bindings.

  // Brings the bindings with a bit in the mask, and their textures, up to date.
  virtual void RequestTextures(uint32_t used_mask);
  // To be told of every write to their registers. `last` is included, and below 32.
  void MarkFetchConstantsWritten(uint32_t first, uint32_t last) {
    bindings_in_sync_ &= ~(~0u << first & ~0u >> (31 - last));
  }
  const FetchBinding& binding(uint32_t fetch_constant) const { return bindings_[fetch_constant]; }
  uint32_t bindings_in_sync() const { return bindings_in_sync_; }

  // A constant that cannot be used gives the invalid key and no signs, and says why in the log.
  static void BindingInfoFromFetchConstant(const xenos::TextureFetchConstant& fetch,
                                           TextureKey& key_out, uint8_t* signs_out);
  static uint32_t ComposeHostSwizzle(uint32_t guest_swizzle, uint32_t host_format_swizzle);

  // Draw resolution scaling. Addresses are physical ones.

  // False when the configuration asks for more than kMaxDrawResolutionScale.
  static bool GetConfigDrawResolutionScale(uint32_t& x_out, uint32_t& y_out);
  uint32_t draw_resolution_scale_x() const { return scale_x_; }
  uint32_t draw_resolution_scale_y() const { return scale_y_; }
  bool IsDrawResolutionScaled() const { return scale_x_ * scale_y_ > 1; }

  // Makes the memory exist that holds the range at the higher resolution.
  virtual bool EnsureScaledResolveMemoryCommitted(uint32_t start, uint32_t length,
                                                  uint32_t alignment_log2 = 0);
  // After every resolve, scaled or not, and every export. They tell the shared memory too.
  void MarkResolvedRange(uint32_t start, uint32_t length, uint32_t pixel_size_log2);
  void MarkExportedRange(uint32_t start, uint32_t length);
  bool RangeHasScaledResolve(uint32_t start, uint32_t length) const;
  // Whether all of it is there at the higher resolution, in pixels of that size.
  bool RangeIsAllScaled(uint32_t start, uint32_t length, uint32_t pixel_size_log2) const;

  size_t texture_count() const { return textures_.size(); }
  uint64_t host_memory_usage() const { return host_memory_usage_; }

 protected:
  TextureCache(const RegisterFile& register_file, SharedMemory& shared_memory, uint32_t scale_x,
               uint32_t scale_y);

  virtual bool IsSignedVersionSeparateForFormat(TextureKey) const { return false; }
  // Whether the format can be loaded from scaled resolve memory.
  virtual bool IsLoadShaderAvailable(TextureKey) const { return false; }
  // Where the host's format has each of the guest's components.
  virtual uint32_t GetHostFormatSwizzle(TextureKey key) const = 0;
  virtual uint32_t GetMaxHostTextureWidthHeight(TextureDimension dimension) const = 0;
  virtual uint32_t GetMaxHostTextureDepthOrArraySize(TextureDimension dimension) const = 0;
  virtual std::unique_ptr<Texture> CreateTexture(TextureKey key) = 0;
  // The guest's data is resident by now, unless the texture is scaled.
  virtual bool LoadTextureData(Texture& texture, bool load_base, bool load_mips) = 0;
  virtual void OnTextureBindingsChanged(uint32_t /*changed_mask*/) {}

  // Null when the host cannot have it. A new texture is not loaded yet.
  Texture* GetOrCreateTexture(TextureKey key);
  bool EnsureTextureLoaded(Texture& texture);
  void InvalidateBindings();
  // A backend whose textures refer to it calls this first when it is destroyed.
  void DestroyTextures(bool from_destructor);

  const RegisterFile& register_file() const { return register_file_; }
  // Null without a scale.
  ScaledResolvePages* scaled_resolve_pages() const { return scaled_resolve_pages_.get(); }

 private:
  struct TextureLoadRequest;
  class LoadQueue;

  static constexpr uint32_t kMaxTexturesPerDraw = 2 * xenos::kTextureFetchConstantCount;

  // Each returns a mask of the bindings that it has changed.
  uint32_t ResetBindings();
  uint32_t UpdateBinding(uint32_t index, LoadQueue& queue);

  bool HoldsScaledResolve(TextureKey key) const;
  bool FitToHostLimits(TextureKey& key) const;

  void LoadTextures(std::span<Texture* const> textures);
  // From here on the levels count as up to date, unless LoadOutdatedLevels fails.
  static bool CollectOutdatedRanges(Texture& texture, TextureLoadRequest& request_out);
  bool RequestGuestData(std::span<const TextureLoadRequest> requests);
  bool LoadOutdatedLevels(const TextureLoadRequest& request, bool is_resident);

  const RegisterFile& register_file_;
  SharedMemory& shared_memory_;
  const uint32_t scale_x_;
  const uint32_t scale_y_;
  std::unique_ptr<ScaledResolvePages> scaled_resolve_pages_;  // Only with a scale.

  uint64_t submission_ = 0;
  uint64_t submission_time_ms_ = 0;

  std::unordered_map<TextureKey, std::unique_ptr<Texture>, TextureKey::Hasher> textures_;
  std::list<Texture*> usage_order_;  // The least recently used first.
  uint64_t host_memory_usage_ = 0;
  uint64_t last_serial_ = 0;

  std::atomic<bool> texture_became_outdated_ = false;
  std::array<FetchBinding, xenos::kTextureFetchConstantCount> bindings_;
  uint32_t bindings_in_sync_ = 0;
};

}  // namespace orvane::graphics
