/*
 * Derives from a texture's key a hash for lookup, the layout of its levels in guest memory and a
 * text for the log. It uses nothing but the key's own fields, so equal keys are described and laid
 * out alike.
 */
#include <fmt/core.h>
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/texture/texture_key.h>
#include <orvane/graphics/util/texture_util.h>
#include <xxhash.h>

namespace orvane::graphics {

// Hashes the raw bytes, so spare bits must have the same value in all keys, or equal keys could
// get different hashes.
size_t TextureKey::Hasher::operator()(const TextureKey& key) const {
  return XXH3_64bits(&key, sizeof(key));
}

// A base page of 0 stands for a missing base level.
texture_util::GuestTextureLayout TextureKey::GetGuestLayout() const {
  return texture_util::GetGuestTextureLayout({.dimension = dimension,
                                              .base_pitch_texels_div_32 = pitch_div32,
                                              .width_texels = width(),
                                              .height_texels = height(),
                                              .depth_or_array_size = depth_or_array_size(),
                                              .is_tiled = tiled,
                                              .format = format,
                                              .has_packed_levels = packed_mips,
                                              .has_base = base_page != 0,
                                              .max_level = max_mip});
}

std::string TextureKey::Describe() const {
  // Indexed by the value of the dimension, so the names have to stay in the order of the
  // enumeration.
  static constexpr const char* kDimensionNames[] = {"1D", "2D", "3D", "cube"};
  return fmt::format("{} {}{}x{}x{} {} {} texture with {} {}packed mip level{}",
                     tiled ? "tiled" : "linear", scaled ? "scaled " : "", width(), height(),
                     depth_or_array_size(), kDimensionNames[static_cast<uint32_t>(dimension)],
                     format_info().name, level_count(), packed_mips ? "" : "un",
                     max_mip ? "s" : "");
}

void TextureKey::LogAction(std::string_view action) const {
  log::Trace(log::gpu_category(), "{} {}, base at 0x{:08X} (pitch {}), mips at 0x{:08X}", action,
             Describe(), base_address(), pitch_div32 * 32, mip_address());
}

}  // namespace orvane::graphics
