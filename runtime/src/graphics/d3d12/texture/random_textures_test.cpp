// Textures that share their memory with each other, while the CPU and the GPU write to it.
#include <gtest/gtest.h>

#include <algorithm>
#include <optional>

#include "graphics/d3d12/texture/testing/texture_rig.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using enum TextureDimension;
using enum xenos::TextureFormat;

constexpr uint32_t kStart = GuestTexture::kBase;
// That is 1 MiB, into which every texture and write has to fit, so they often overlap.
constexpr uint32_t kPageSize = 4096, kPageCount = 256, kSize = kPageCount * kPageSize;
// IsScaled allows the higher resolution only for these, and only when tiled. Those in kOthers stay
// at the guest's own size, whatever was resolved under them.
constexpr xenos::TextureFormat kScalable[] = {k_8,           k_8_8,      k_5_6_5,
                                              k_8_8_8_8,     k_10_11_11, k_11_11_10,
                                              k_16_16_16_16, k_24_8,     k_32_32_32_32_FLOAT};
constexpr xenos::TextureFormat kOthers[] = {k_Cr_Y1_Cb_Y0_REP, k_DXT3A, k_CTX1};

// From the start of that memory.
struct Piece {
  uint32_t first_page() const { return start / kPageSize; }
  // 4096 bytes from 6144 end at (10240 + 4095) / 4096 = 3, so they touch pages 1 and 2. An empty
  // piece at 0 ends at 0, and loops over its pages do nothing.
  uint32_t end_page() const { return (start + length + kPageSize - 1) / kPageSize; }
  // Scaled memory has scale_area bytes for each guest byte, so start and length both grow by it.
  // The piece has to consist of whole elements then, as the host pixels of an element are stored
  // together.
  Bytes Of(const Bytes& memory, uint32_t scale_area = 1) const {
    const auto first = memory.begin() + start * scale_area;
    return {first, first + length * scale_area};
  }

  uint32_t start;
  uint32_t length;
};

// What a page of the guest's pixels is at the higher resolution: each is repeated within the row of
// host pixels that its element becomes.
Bytes Upscale(const uint8_t* page, uint32_t pixel_size, uint32_t scale_x, uint32_t scale_y) {
  const uint32_t element_size = pixel_size == 1 ? 8 : 16, pixels = element_size / pixel_size;
  Bytes scaled;
  for (uint32_t element = 0; element < kPageSize; element += element_size) {
    // Host elements go down each column first, so i / scale_y is the column, and the rows in it
    // are alike. With 4-byte pixels at 3x2, i = 2 and 3 both cover host pixels 4 to 7, which
    // repeat guest pixels 1, 1, 2, 2.
    for (uint32_t i = 0; i < scale_x * scale_y; ++i) {
      for (uint32_t x = i / scale_y * pixels; x < (i / scale_y + 1) * pixels; ++x) {
        const uint8_t* const pixel = page + element + x / scale_x * pixel_size;
        scaled.insert(scaled.end(), pixel, pixel + pixel_size);
      }
    }
  }
  return scaled;
}

// And back, from the host pixel in the middle of each, or else the one right and below.
Bytes Downscale(const uint8_t* scaled, uint32_t pixel_size, uint32_t scale_x, uint32_t scale_y) {
  const uint32_t element_size = pixel_size == 1 ? 8 : 16, pixels = element_size / pixel_size;
  Bytes page;
  for (uint32_t element = 0; element < kPageSize; element += element_size) {
    for (uint32_t x = scale_x / 2; x < pixels * scale_x; x += scale_x) {
      // With 4-byte pixels at 3x2, guest pixel 2 comes from x = 1 + 2 * 3 = 7, so from part 7 / 4
      // * 2 + 1 = 3 and pixel 7 % 4 = 3 in it. What Upscale made comes back unchanged.
      const uint32_t part = x / pixels * scale_y + scale_y / 2;
      const uint8_t* const pixel =
          scaled + element * scale_x * scale_y + part * element_size + x % pixels * pixel_size;
      page.insert(page.end(), pixel, pixel + pixel_size);
    }
  }
  return page;
}

// Does the same random writes to the rig and to a plain model of memory, then compares the
// textures that the cache binds with what the model says they must hold.
class RandomTextures {
 public:
  RandomTextures(const TextureRigOptions& options, uint32_t seed) : rig_(options) {
    rig_.random.seed(seed);
    std::ranges::generate(known_, [&] { return RandomTexture(); });
    rig_.memory.Write(kStart, guest_);
    if (area_ > 1) {
      EXPECT_TRUE(rig_.cache->EnsureScaledResolveMemoryCommitted(kStart, kSize));
      // Noise, while no page counts as resolved yet. A texture that takes it for real pixels
      // differs from the model, where Fill overwrites it.
      WriteScaled({0, kSize});
    }
  }

  void Step() {
    // Of the 12 choices, 5 use textures. The first two leave the model alone, because neither may
    // change what a texture holds.
    const uint32_t choice = Below(12);
    if (choice == 0) return rig_.services.ClearCaches();
    if (choice == 1) return rig_.NextFrame();
    if (choice < 5) return WriteByCpu();
    if (choice < 7) return WriteByGpu();
    UseTextures();
  }

 private:
  uint32_t Below(size_t limit) { return static_cast<uint32_t>(rig_.random() % limit); }
  void Randomize(Bytes& memory, Piece piece, uint32_t scale_area = 1) {
    std::generate_n(memory.begin() + piece.start * scale_area, piece.length * scale_area,
                    [&] { return static_cast<uint8_t>(rig_.random()); });
  }
  Piece RandomPiece(uint32_t unit) {
    const uint32_t start = Below(kSize / unit);
    // In units, up to two pages or an eighth of the memory, and cut at its end: with units of 32
    // bytes, a start at unit 32760 of 32768 leaves at most 8.
    const uint32_t most = (Below(2) ? 2 * kPageSize : kSize / 8) / unit;
    return {start * unit, std::min(1 + Below(most), kSize / unit - start) * unit};
  }

  void WriteByCpu() {
    const Piece piece = RandomPiece(1);
    Randomize(guest_, piece);
    rig_.memory.Write(kStart + piece.start, piece.Of(guest_));
    // The model takes over whole pages, not just the piece, so a write of the CPU also drops what
    // the GPU had written or resolved elsewhere in them.
    for (uint32_t page = piece.first_page(); page < piece.end_page(); ++page) {
      std::copy_n(guest_.begin() + page * kPageSize, kPageSize, memory_.begin() + page * kPageSize);
      resolved_[page].reset();
    }
  }

  void WriteByGpu() {
    // 32 bytes are whole elements of either size, 8 or 16, as a piece of scaled memory needs.
    const Piece piece = RandomPiece(32);
    const uint32_t start = kStart + piece.start;
    if (area_ > 1 && Below(3)) return Resolve(piece, Below(5));
    // The piece may cover only a part of its pages, so the rest of them has to be up to date in
    // shared memory before they are marked as written by the GPU.
    ASSERT_TRUE(rig_.shared_memory.RequestRange(start, piece.length));
    Randomize(memory_, piece);
    rig_.WriteSharedMemory(start, piece.Of(memory_));
    rig_.cache->MarkExportedRange(start, piece.length);
    std::fill(&resolved_[piece.first_page()], &resolved_[piece.end_page()], std::nullopt);
  }
  // With a scale, which leaves shared memory as it was.
  void Resolve(Piece piece, uint32_t pixel_size_log2) {
    // The rest of a partly resolved page needs the guest's pixels at the higher resolution before
    // the page is marked. Fill does the same in the model.
    ASSERT_TRUE(
        rig_.cache->FillUnresolvedPages(kStart + piece.start, piece.length, pixel_size_log2));
    Fill(piece, pixel_size_log2, scaled_);
    WriteScaled(piece);
    rig_.cache->MarkResolvedRange(kStart + piece.start, piece.length, pixel_size_log2);
    for (uint32_t page = piece.first_page(); page < piece.end_page(); ++page) {
      resolved_[page] = pixel_size_log2;
      // What a reader of shared memory has to see from now on. guest_ keeps the CPU's own bytes,
      // which return with its next write to the page.
      std::ranges::copy(Downscale(&scaled_[page * kPageSize * area_], 1 << pixel_size_log2,
                                  rig_.options.scale_x, rig_.options.scale_y),
                        memory_.begin() + page * kPageSize);
    }
  }
  void Fill(Piece piece, uint32_t pixel_size_log2, Bytes& scaled) const {
    for (uint32_t page = piece.first_page(); page < piece.end_page(); ++page) {
      // An empty optional equals no number, so pages that were never resolved are upscaled from
      // memory_ too, like those with pixels of another size.
      if (resolved_[page] == pixel_size_log2) continue;
      std::ranges::copy(Upscale(&memory_[page * kPageSize], 1 << pixel_size_log2,
                                rig_.options.scale_x, rig_.options.scale_y),
                        scaled.begin() + page * kPageSize * area_);
    }
  }
  void WriteScaled(Piece piece) {
    Randomize(scaled_, piece, area_);
    ASSERT_TRUE(rig_.cache->SelectScaledResolveWindow(kStart + piece.start, piece.length));
    rig_.WriteScaledRange(piece.Of(scaled_, area_));
  }

  GuestTexture RandomTexture() {
    // Draws again until the key is valid and both regions end within the memory. Base and mips are
    // placed independently, so they may overlap.
    for (;;) {
      const bool is_flat = Below(4);
      GuestTexture texture{
          .format = Below(4) ? kScalable[Below(std::size(kScalable))] : kOthers[Below(3)],
          .dimension = TextureDimension{Below(4)},
          .width = 1 + Below(90),
          .height = 1 + Below(70),
          .depth = is_flat ? 1 : 1 + Below(5),
          .tiled = Below(3) != 0,
          .packed = Below(2) != 0,
          .endian = Below(4),
          .max_level = Below(2) ? Below(8) : 0,
          .base = kStart + Below(kPageCount) * kPageSize,
          .mips = kStart + Below(kPageCount) * kPageSize,
          .signs = std::array<uint32_t, 4>{0, 0, 1, GuestTexture::kAllSigned}[Below(4)]};
      if (texture.dimension == k1D) {
        texture.height = 1;
        texture.tiled = texture.packed = false;
      }
      if (texture.dimension == kCube) texture.height = texture.width;
      if (texture.max_level && !Below(5)) texture.base = 0;
      const TextureKey key = texture.key();
      if (key.valid && std::ranges::all_of(kTextureRegions, [&](TextureRegion region) {
            const Piece piece = PieceOf(key, region);
            return piece.start + piece.length <= kSize;
          })) {
        return texture;
      }
    }
  }

  // In the whole elements that are loaded.
  static Piece PieceOf(TextureKey key, TextureRegion region) {
    const SharedMemory::Range range = GetGuestRange(key, key.GetGuestLayout(), region);
    // 20 bytes become 32, for example. A region without data becomes an empty piece at 0, whatever
    // its start.
    return range.length ? Piece{range.start - kStart, (range.length + 15) / 16 * 16} : Piece{};
  }

  Bytes Read(TextureKey key, TextureRegion region) const {
    const Piece piece = PieceOf(key, region);
    if (!key.scaled) return piece.Of(memory_);
    // Filled in a copy, because resolved_ has to go on telling resolved pages from those that were
    // only filled for a texture.
    Bytes scaled = scaled_;
    Fill(piece, key.texel_size_log2(), scaled);
    return piece.Of(scaled, area_);
  }

  // One resolved page is enough, unless another has other pixels.
  bool IsScaled(TextureKey key) const {
    if (area_ == 1 || !key.tiled || !std::ranges::count(kScalable, key.format)) return false;
    bool has_resolve = false, has_other = false;
    for (const TextureRegion region : kTextureRegions) {
      const Piece piece = PieceOf(key, region);
      for (uint32_t page = piece.first_page(); page < piece.end_page(); ++page) {
        has_resolve |= resolved_[page].has_value();
        // A page that was not resolved counts as having the key's own size. For 4-byte texels,
        // pages with {2, none} give a scaled texture, and {2, 3} do not.
        has_other |= resolved_[page].value_or(key.texel_size_log2()) != key.texel_size_log2();
      }
    }
    return has_resolve && !has_other;
  }

  // Some with new fetch constants, and some as they were bound before.
  void UseTextures() {
    // A random part of the slots bound earlier. They get no new fetch constant, so the cache
    // itself has to notice what was written since.
    uint32_t used = Below(8) & bound_;
    for (uint32_t slot = 0; slot < textures_.size(); ++slot) {
      if (Below(2)) continue;
      GuestTexture& texture = known_[Below(known_.size())];
      if (!Below(8)) texture = RandomTexture();
      textures_[slot] = texture;
      SetTextureFetch(rig_.registers, *rig_.cache, slot, texture.fetch());
      used |= 1 << slot;
    }
    bound_ |= used;
    rig_.cache->RequestTextures(used);
    // Checked only after the whole request, so that a load for one slot which spoils another's
    // texture shows.
    for (uint32_t slot = 0; slot < textures_.size(); ++slot) {
      if (used >> slot & 1) Check(slot);
    }
  }

  void Check(uint32_t slot) {
    const GuestTexture& guest = textures_[slot];
    const TextureCache::FetchBinding binding = rig_.cache->binding(slot);
    const bool has_copy = guest.format == k_10_11_11 || guest.format == k_11_11_10;
    // With all signs set, the two formats that have a copy use the signed texture alone, with some
    // of them both, and with none the unsigned one. Other formats use the unsigned one whatever
    // the signs.
    ASSERT_EQ(binding.unsigned_texture != nullptr, !has_copy || !binding.all_signed());
    ASSERT_EQ(binding.signed_texture != nullptr, has_copy && binding.any_signed());
    for (TextureCache::Texture* texture : {binding.unsigned_texture, binding.signed_texture}) {
      if (!texture) continue;
      TextureKey key = guest.key();
      key.signed_copy = texture == binding.signed_texture;
      key.scaled = IsScaled(key);
      ASSERT_TRUE(texture->key() == key)
          << texture->key().Describe() << " instead of " << key.Describe();
      const TextureModel model(key,
                               {.scale_x = key.scaled ? rig_.options.scale_x : 1,
                                .scale_y = key.scaled ? rig_.options.scale_y : 1},
                               Read(key, TextureRegion::kBase), Read(key, TextureRegion::kMips));
      ASSERT_EQ(model.FindDifference(rig_.Download(texture)), "")
          << key.Describe() << ", endian " << key.endian << ", slot " << slot;
    }
  }

  TextureRig rig_;
  // Members are initialized in the order of their declaration: this one needs rig_, and scaled_
  // needs this one.
  const uint32_t area_ = rig_.options.scale_x * rig_.options.scale_y;

  // What the model knows: the game's memory, that and what the GPU wrote to it, and what is there
  // at the higher resolution, for pages that were last resolved with pixels of some size.
  Bytes guest_ = Bytes(kSize), memory_ = guest_, scaled_ = Bytes(kSize * area_);
  std::array<std::optional<uint32_t>, kPageCount> resolved_{};

  std::array<GuestTexture, 12> known_;
  std::array<GuestTexture, 3> textures_;  // By fetch constant.
  // A bit for each slot that has ever had a fetch constant; none is cleared.
  uint32_t bound_ = 0;
};

TEST(RandomTextures, HoldWhatWasWrittenLast) {
  for (const auto& [x, y] : {std::pair(1u, 1u), {2, 1}, {3, 2}, {4, 4}}) {
    for (int seed = 0; seed < testing::Rounds(1, 40); ++seed) {
      RandomTextures textures({.bindless = seed % 2 == 0, .scale_x = x, .scale_y = y}, seed);
      for (int step = 0; step < 120; ++step) {
        SCOPED_TRACE(fmt::format("{}x{}, seed {}, step {}", x, y, seed, step));
        textures.Step();
        // A failed ASSERT leaves only the function it is in, so the loop has to stop by itself.
        // After that the model and the rig may no longer agree.
        if (::testing::Test::HasFailure()) return;
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
