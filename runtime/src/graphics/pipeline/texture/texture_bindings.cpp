// From fetch constants to keys and bindings.
#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>
#include <orvane/platform/bits.h>

#include <algorithm>
#include <utility>

#include "graphics/pipeline/texture/cached_texture.h"

namespace orvane::graphics {

namespace {

using xenos::TextureFetchConstant;
using xenos::TextureFormat;

constexpr uint32_t kMax1DWidth = 8192;

// Formats that differ only in how the guest's GPU filters the same data share their textures.
TextureFormat GetBaseFormat(TextureFormat format) {
  using enum TextureFormat;
  // No base format is itself an alias here, so one lookup is enough. Keep it so when adding pairs,
  // as the result isn't looked up again.
  static constexpr std::pair<TextureFormat, TextureFormat> kAliases[] = {
      {k_16_EXPAND, k_16_FLOAT},
      {k_16_16_EXPAND, k_16_16_FLOAT},
      {k_16_16_16_16_EXPAND, k_16_16_16_16_FLOAT},
      {k_8_8_8_8_AS_16_16_16_16, k_8_8_8_8},
      {k_DXT1_AS_16_16_16_16, k_DXT1},
      {k_DXT2_3_AS_16_16_16_16, k_DXT2_3},
      {k_DXT4_5_AS_16_16_16_16, k_DXT4_5},
      {k_2_10_10_10_AS_16_16_16_16, k_2_10_10_10},
      {k_10_11_11_AS_16_16_16_16, k_10_11_11},
      {k_11_11_10_AS_16_16_16_16, k_11_11_10},
      {k_8_8_8_8_GAMMA_EDRAM, k_8_8_8_8},
  };
  for (const auto& [alias, base] : kAliases) {
    if (format == alias) return base;
  }
  return format;
}

// Constants of type kInvalidTexture pass only if the cvar allows them. Other types that aren't
// textures fail whatever it says.
bool CheckType(const TextureFetchConstant& fetch) {
  using enum xenos::FetchConstantType;
  if (fetch.type == kTexture) return true;
  const TextureFetchConstant::Words words = fetch.words();
  if (fetch.type != kInvalidTexture) {
    log::Warn(log::gpu_category(),
              "Texture fetch constant ({:08X} {:08X} {:08X} {:08X} {:08X} {:08X}) is completely "
              "invalid!",
              words[0], words[1], words[2], words[3], words[4], words[5]);
    return false;
  }
  if (cvars::gpu_allow_invalid_fetch_constants()) return true;
  log::Warn(log::gpu_category(),
            "Texture fetch constant ({:08X} {:08X} {:08X} {:08X} {:08X} {:08X}) has \"invalid\" "
            "type! This is incorrect behavior, but you can try bypassing this by launching Brindle "
            "with --gpu_allow_invalid_fetch_constants=true.",
            words[0], words[1], words[2], words[3], words[4], words[5]);
  return false;
}

// Runs all three tests before it decides, so that a constant with several problems logs each of
// them. A width of 8192 still passes.
bool Check1D(const TextureFetchConstant& fetch, uint32_t width) {
  if (width > kMax1DWidth) {
    log::Error(log::gpu_category(),
               "1D texture is too wide ({}) - ignoring! Report the game to Brindle developers",
               width);
  }
  if (fetch.tiled) {
    log::Error(log::gpu_category(),
               "1D texture has tiling enabled in the fetch constant, but this appears to be "
               "completely wrong - ignoring! Report the game to Brindle developers");
  }
  if (fetch.packed_mips) {
    log::Error(log::gpu_category(),
               "1D texture has packed mips enabled in the fetch constant, but this appears to be "
               "completely wrong - ignoring! Report the game to Brindle developers");
  }
  return width <= kMax1DWidth && !fetch.tiled && !fetch.packed_mips;
}

}  // namespace

// The textures that one draw may have to load, each once.
class TextureCache::LoadQueue {
 public:
  // Passes its argument through, so that callers can queue and assign in one expression. Null is
  // returned but not queued, and a texture that several constants share is queued once.
  Texture* Add(Texture* texture) {
    if (texture && std::ranges::count(textures(), texture) == 0) textures_[count_++] = texture;
    return texture;
  }
  std::span<Texture* const> textures() const { return {textures_.data(), count_}; }

 private:
  // Not initialized: only the first count_ entries mean anything, and textures() exposes just
  // those.
  std::array<Texture*, kMaxTexturesPerDraw> textures_;
  size_t count_ = 0;
};

bool TextureCache::FetchBinding::is_resolution_scaled() const {
  const Texture* texture = unsigned_texture ? unsigned_texture : signed_texture;
  return texture && texture->key().scaled;
}

void TextureCache::BindingInfoFromFetchConstant(const TextureFetchConstant& fetch,
                                                TextureKey& key_out, uint8_t* signs_out) {
  // Cleared before the checks, so that every early return leaves a key that is not valid and no
  // signs.
  key_out = {};
  if (signs_out) *signs_out = 0;
  if (!CheckType(fetch)) return;
  const texture_util::Subresources used = texture_util::GetSubresourcesFromFetchConstant(fetch);
  // One of the two pages is enough: a texture may have only its mips in memory.
  if (used.base_page == 0 && used.mip_page == 0) return;
  if (fetch.dimension == TextureDimension::k1D && !Check1D(fetch, used.width_minus_1 + 1)) return;

  // The signed copy and the scale are not decided here. UpdateBinding sets the first, and
  // GetOrCreateTexture the second.
  key_out = TextureKey{.base_page = used.base_page,
                       .dimension = fetch.dimension,
                       .width_m1 = used.width_minus_1,
                       .height_m1 = used.height_minus_1,
                       .tiled = fetch.tiled,
                       .packed_mips = fetch.packed_mips,
                       .mip_page = used.mip_page,
                       .depth_m1 = used.depth_or_faces_minus_1,
                       .pitch_div32 = fetch.pitch_div32,
                       .max_mip = used.max_level,
                       .format = GetBaseFormat(fetch.format),
                       .endian = fetch.endian_bits,
                       .valid = true};
  if (signs_out) *signs_out = texture_util::SwizzleSigns(fetch);
}

uint32_t TextureCache::ComposeHostSwizzle(uint32_t guest_swizzle, uint32_t host_format_swizzle) {
  uint32_t swizzle = 0;
  for (uint32_t shift = 0; shift < 12; shift += 3) {
    // Selectors 0 to 3 name a component and are looked up in the format's swizzle. Those from 4 on
    // are constants, where the mask with 5 folds 6 to 4 and 7 to 5. Guest 0x688 (0, 1, 2, 3) with
    // a format swizzle of 0x60A (2, 1, 0, 3) gives 0x60A.
    const uint32_t selector = guest_swizzle >> shift & 7;
    const bool is_constant = selector & 4;
    swizzle |= (is_constant ? selector & 5 : host_format_swizzle >> 3 * selector & 7) << shift;
  }
  return swizzle;
}

void TextureCache::BeginFrame() {
  InvalidateBindings();
}

// Empties the bindings with a valid key and returns their bits: with 0 and 3 valid, the result is
// 0b1001. Bindings without a valid key keep their sync bit, as they have no texture that could
// change.
uint32_t TextureCache::ResetBindings() {
  uint32_t reset = 0;
  for (uint32_t i = 0; i < bindings_.size(); ++i) {
    if (!bindings_[i].key.valid) continue;
    bindings_[i] = {};
    reset |= 1u << i;
  }
  bindings_in_sync_ &= ~reset;
  return reset;
}

void TextureCache::InvalidateBindings() {
  if (const uint32_t changed = ResetBindings()) OnTextureBindingsChanged(changed);
}

void TextureCache::RequestTextures(uint32_t used_mask) {
  // The written texture may also have become a scaled one, or ceased to be one.
  if (texture_became_outdated_ && texture_became_outdated_.exchange(false)) InvalidateBindings();

  // Constants that are used but not in sync: with 0b0110 used and 0b0010 in sync, only 0b0100 is
  // updated.
  const uint32_t stale = used_mask & ~bindings_in_sync_;
  if (!stale) return;
  LoadQueue queue;
  uint32_t changed = 0;
  ForEachSetBit(stale, [&](uint32_t index) { changed |= UpdateBinding(index, queue); });
  // Set even for constants that gave no texture, so that later draws don't retry them while the
  // bit lasts.
  bindings_in_sync_ |= stale;
  // Loading waits until all bindings are updated, so that the guest data of the whole draw can be
  // requested at once.
  LoadTextures(queue.textures());
  if (changed) OnTextureBindingsChanged(changed);
}

uint32_t TextureCache::UpdateBinding(uint32_t index, LoadQueue& queue) {
  const TextureFetchConstant fetch = register_file_.GetTextureFetch(index);
  FetchBinding& binding = bindings_[index];
  // The binding is emptied first, so whatever isn't filled in below doesn't survive from the old
  // one.
  const FetchBinding old = std::exchange(binding, {});
  BindingInfoFromFetchConstant(fetch, binding.key, &binding.signs);
  // Going from one unusable constant to another changes nothing. Only the loss of a valid key is
  // reported.
  if (!binding.key.valid) return uint32_t{old.key.valid} << index;
  binding.host_swizzle = ComposeHostSwizzle(fetch.swizzle, GetHostFormatSwizzle(binding.key));

  const bool same_key = binding.key == old.key;
  const auto keep_or_request = [&](Texture* old_texture, bool was_wanted, bool signed_copy) {
    // A kept texture isn't queued for loading. When textures become outdated, RequestTextures
    // first resets the bindings, so the keys no longer match and the textures are requested again.
    // A null from an earlier failure is kept too.
    if (same_key && was_wanted) return old_texture;
    TextureKey key = binding.key;
    key.signed_copy = signed_copy;
    return queue.Add(GetOrCreateTexture(key));
  };
  if (!IsSignedVersionSeparateForFormat(binding.key)) {
    binding.unsigned_texture = keep_or_request(old.unsigned_texture, true, false);
  } else {
    // Components of mixed signs need both copies, so both branches can run. The old pointer is
    // kept only if the old signs had wanted that copy.
    if (!binding.all_signed()) {
      binding.unsigned_texture = keep_or_request(old.unsigned_texture, !old.all_signed(), false);
    }
    if (binding.any_signed()) {
      binding.signed_texture = keep_or_request(old.signed_texture, old.any_signed(), true);
    }
  }

  // Signs count only by which copies they need: going from one signed component to two, out of
  // four, is no change here.
  const bool same_views = same_key && binding.host_swizzle == old.host_swizzle &&
                          binding.any_signed() == old.any_signed() &&
                          binding.all_signed() == old.all_signed();
  return uint32_t{!same_views} << index;
}

}  // namespace orvane::graphics
