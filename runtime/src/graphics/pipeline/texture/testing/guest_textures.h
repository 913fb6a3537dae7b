// For tests and benchmarks: textures as a game would describe them, and guest memory to hold them.
#pragma once

#include <orvane/graphics/pipeline/texture/texture_cache.h>
#include <orvane/system/memory.h>

#include <cstdint>
#include <cstring>
#include <span>

namespace orvane::graphics {

// The defaults describe a tiled 2D texture of 32x32 texels without mips. Change the fields that
// matter, then take fetch() or key().
struct GuestTexture {
  static constexpr uint32_t kBase = 0x01000000, kMips = 0x02000000;
  static constexpr uint32_t kAllSigned = 0x55;
  // Four selectors of 3 bits, lowest first: 0, 1, 2 and 3, so each component reads itself.
  static constexpr uint32_t kSwizzleXyzw = 0x688;

  xenos::TextureFetchConstant fetch() const {
    xenos::TextureFetchConstant fetch{};
    fetch.type = xenos::FetchConstantType::kTexture;
    fetch.signs = signs;
    // Rounded up to units of 32 texels: a width of 33 without a pitch gives 2, so 64 texels.
    fetch.pitch_div32 = ((pitch ? pitch : width) + 31) / 32;
    fetch.tiled = tiled;
    fetch.format = format;
    fetch.endian_bits = endian;
    fetch.stacked = dimension == TextureDimension::k2D && depth > 1;
    // The low 12 bits are dropped, so addresses must be multiples of 4096.
    fetch.base_page = base >> 12;
    // Sizes are stored minus one. The height starts at bit 11 for 3D and bit 13 otherwise, the
    // depth or layers at bit 22 or 26.
    fetch.size = dimension == TextureDimension::k3D
                     ? (width - 1) | (height - 1) << 11 | (depth - 1) << 22
                     : (width - 1) | (height - 1) << 13 | (depth - 1) << 26;
    fetch.swizzle = swizzle;
    fetch.max_level = max_level;
    fetch.dimension = dimension;
    fetch.packed_mips = packed;
    // Zero without mips, since a nonzero page would count as mip data in the key.
    fetch.mip_page = max_level ? mips >> 12 : 0;
    return fetch;
  }
  TextureKey key() const {
    TextureKey key;
    // Uses the cache's own conversion, so a constant that it rejects gives a key that is not
    // valid.
    TextureCache::BindingInfoFromFetchConstant(fetch(), key, nullptr);
    return key;
  }

  xenos::TextureFormat format = xenos::TextureFormat::k_8_8_8_8;
  TextureDimension dimension = TextureDimension::k2D;
  uint32_t width = 32;
  uint32_t height = 32;
  uint32_t depth = 1;  // Or layers.
  uint32_t pitch = 0;  // 0 for the width.
  bool tiled = true;
  bool packed = false;
  uint32_t endian = 0;
  uint32_t max_level = 0;
  uint32_t base = kBase;
  uint32_t mips = kMips;
  uint32_t signs = 0;
  uint32_t swizzle = kSwizzleXyzw;
};

// What the command processor does when the guest writes a fetch constant.
inline void SetTextureFetch(RegisterFile& registers, TextureCache& cache, uint32_t index,
                            const xenos::TextureFetchConstant& fetch) {
  // Each constant takes six registers, so index 2 starts 12 after the first. The cache is told
  // only once all words are in place.
  uint32_t register_index = reg::SHADER_CONSTANT_FETCH_00_0 + 6 * index;
  for (const uint32_t word : fetch.words()) registers.Set(register_index++, word);
  cache.MarkFetchConstantsWritten(index, index);
}

// Guest memory in which the game has allocated 48 MiB from GuestTexture::kBase on.
class TextureMemory : public memory::Memory {
 public:
  TextureMemory() {
    using memory::MemoryAllocation, memory::MemoryProtect;
    Initialize();
    HeapForAddress(kView)->AllocFixed(kView + GuestTexture::kBase, 48 << 20, 64 << 10,
                                      MemoryAllocation::kReserve | MemoryAllocation::kCommit,
                                      MemoryProtect::kRead | MemoryProtect::kWrite);
  }

  // As the game's code does it, so that watches fire.
  void Write(uint32_t physical_address, std::span<const uint8_t> bytes) {
    // Addresses are physical and not checked: only 0x01000000 to 0x03FFFFFF is allocated.
    std::memcpy(TranslateVirtual(kView + physical_address), bytes.data(), bytes.size());
  }
  void Fill(uint32_t physical_address, uint32_t length, uint8_t value) {
    std::memset(TranslateVirtual(kView + physical_address), value, length);
  }

 private:
  static constexpr uint32_t kView = 0xA0000000;
};

}  // namespace orvane::graphics
