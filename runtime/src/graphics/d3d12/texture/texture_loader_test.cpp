// Loads on the device, against the model.
#include <gmock/gmock.h>

#include <set>

#include "dxbc/testing/checker.h"
#include "graphics/d3d12/texture/testing/texture_rig.h"
#include "graphics/d3d12/texture/texture_loader.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using enum TextureDimension;
using enum xenos::TextureFormat;
using xenos::TextureFormat;

// All that keys can name and the host has.
constexpr TextureFormat kFormats[] = {k_8,
                                      k_1_5_5_5,
                                      k_5_6_5,
                                      k_6_5_5,
                                      k_8_8_8_8,
                                      k_2_10_10_10,
                                      k_8_A,
                                      k_8_8,
                                      k_Cr_Y1_Cb_Y0_REP,
                                      k_Y1_Cr_Y0_Cb_REP,
                                      k_4_4_4_4,
                                      k_10_11_11,
                                      k_11_11_10,
                                      k_DXT1,
                                      k_DXT2_3,
                                      k_DXT4_5,
                                      k_24_8,
                                      k_24_8_FLOAT,
                                      k_16,
                                      k_16_16,
                                      k_16_16_16_16,
                                      k_16_FLOAT,
                                      k_16_16_FLOAT,
                                      k_16_16_16_16_FLOAT,
                                      k_32_FLOAT,
                                      k_32_32_FLOAT,
                                      k_32_32_32_32_FLOAT,
                                      k_DXN,
                                      k_DXT3A,
                                      k_DXT5A,
                                      k_CTX1,
                                      k_DXT3A_AS_1_1_1_1};

// Several sizes are no multiple of 4, so that blocks are cut at the edges. The pitch of 160 leaves
// unused texels after each row of 67, and the long, flat and deep shapes make width, height and
// depth run out at different levels.
constexpr GuestTexture kShapes[] = {
    {.dimension = k1D, .width = 301, .height = 1},
    {.width = 6, .height = 6},
    {.width = 67, .height = 35, .pitch = 160},
    {.width = 136, .height = 12},
    {.width = 20, .height = 140},
    {.width = 37, .height = 21, .depth = 3},
    {.dimension = kCube, .width = 20, .height = 20},
    {.dimension = k3D, .width = 34, .height = 19, .depth = 6},
    {.dimension = k3D, .width = 8, .height = 4, .depth = 33},
};

// Asks the same function by which the loader decides what to create, so the set follows the
// shaders that exist. Tests compare it with those that really ran.
std::set<LoadShader> AllShaders(bool scaled) {
  std::set<LoadShader> shaders;
  for (uint32_t i = 0; i < kLoadShaderCount; ++i) {
    if (HasLoadShader(LoadShader{i}, scaled)) shaders.insert(LoadShader{i});
  }
  return shaders;
}

// From the lowest bits of its number up: the endian mode, tiling, packing, the levels.
constexpr uint32_t kVariantCount = 48;
// Variant 29 is 16 + 8 + 4 + 1: base only, packed, tiled, endian mode 1. 1D textures are never
// tiled or packed, so some of their variants are alike. A maximum level of 15 is beyond what these
// shapes can have, so that it doesn't limit them.
GuestTexture MakeVariant(GuestTexture texture, TextureFormat format, uint32_t variant) {
  enum Levels { kAll, kBaseOnly, kMipsOnly };
  const auto levels = static_cast<Levels>(variant / 16);
  texture.format = format;
  texture.endian = variant % 4;
  texture.tiled = variant & 4 && texture.dimension != k1D;
  texture.packed = variant & 8 && texture.dimension != k1D;
  texture.max_level = levels == kBaseOnly ? 0 : 15;
  if (levels == kMipsOnly) texture.base = 0;
  return texture;
}

// Runs its checks on a single rig, so that textures meet a cache with earlier work behind it, and
// remembers which load shaders the cache chose. A test can then tell whether its formats and
// shapes reached all of them.
class LoadChecker {
 public:
  explicit LoadChecker(const TextureRigOptions& options) : rig_(options) {}

  // Each format in each shape; all variants in the long run, else some that move on each time.
  void CheckAll(std::span<const TextureFormat> formats, bool scaled) {
    uint32_t variant = 0;
    for (const TextureFormat format : formats) {
      for (const GuestTexture& shape : kShapes) {
        for (int i = 0; i < testing::Rounds(scaled ? 2 : 3, kVariantCount); ++i) {
          // 13 and 48 have no common factor, so the steps 13, 26, 39, 4 and so on visit all 48
          // variants before one repeats. The number carries over to the next shape and format,
          // which lets a short run spread over the variants.
          variant = (variant + 13) % kVariantCount;
          GuestTexture texture = MakeVariant(shape, format, variant);
          // Scaled textures are all made tiled on the next line, which 1D ones never are. The
          // variant has already moved on, so skipping doesn't hold up the sequence.
          if (scaled && shape.dimension == k1D) continue;
          texture.tiled |= scaled;
          Check(texture, scaled, false);
          // These two formats are loaded again with signed components, which is a host texture
          // with a key of its own.
          if (format == k_10_11_11 || format == k_11_11_10) Check(texture, scaled, true);
          // An assertion in Check returns only from Check, so the loops have to look for failures
          // themselves. Stopping at the first keeps one broken shader from flooding the log.
          if (::testing::Test::HasFailure()) return;
        }
      }
      // Drops this format's textures before the next one, so that they don't pile up over the run.
      rig_.services.ClearCaches();
      rig_.NextFrame();
    }
  }
  const std::set<LoadShader>& shaders_run() const { return shaders_run_; }

 private:
  void Check(GuestTexture texture, bool scaled, bool is_signed) {
    texture.signs = is_signed ? GuestTexture::kAllSigned : 0;
    // The fetch constant gives most of the key; whether the data is scaled and which copy is meant
    // are set by hand. The data must be stored before the bind, which is what loads it.
    TextureKey key = texture.key();
    key.scaled = scaled;
    key.signed_copy = is_signed;
    const TextureModel model = rig_.Store(key);
    const TextureCache::FetchBinding& binding = rig_.Bind(texture);
    auto* loaded = static_cast<D3D12TextureCache::D3D12Texture*>(
        is_signed ? binding.signed_texture : binding.unsigned_texture);
    // Equal keys show that the cache took the path under test. If it had missed the scaled data,
    // for example, the comparison with the model would mean nothing.
    ASSERT_TRUE(loaded && loaded->key() == key) << key.Describe();
    shaders_run_.insert(loaded->host_format().GetLoadShaderIndex());
    EXPECT_EQ(model.FindDifference(rig_.Download(loaded)), "")
        << key.Describe() << ", endian " << key.endian;
  }

  TextureRig rig_;
  std::set<LoadShader> shaders_run_;
};

TEST(LoadShaders, AreSoundContainers) {
  // The counts are fixed on purpose: adding or removing a shader has to be repeated here. They
  // also keep the loops below, and the comparisons with the shaders run, from passing on an empty
  // set.
  EXPECT_EQ(AllShaders(false).size(), 27);
  EXPECT_EQ(AllShaders(true).size(), 15);
  for (const bool scaled : {false, true}) {
    for (const LoadShader shader : AllShaders(scaled)) {
      EXPECT_THAT(dxbc::CheckContainer(CreateLoadShader(shader, scaled)), ::testing::IsEmpty())
          << static_cast<int>(shader) << (scaled ? ", scaled" : "");
    }
  }
}

TEST(TextureLoader, LoadsEveryFormatWithEveryShader) {
  // With this fault the device won't take block textures of unaligned sizes, so that the
  // decompressing shaders get to run as well. Otherwise the comparison of the sets at the end
  // could not hold.
  LoadChecker checker({.faults = {.no_unaligned_block_textures = true}});
  checker.CheckAll(kFormats, false);
  if (HasFailure()) return;  // which has also kept the other shaders from running
  EXPECT_EQ(checker.shaders_run(), AllShaders(false));
}

TEST(TextureLoader, KeepsBlocksOfOddSizesWhereTheDeviceCanAndLoadsWithoutBindless) {
  constexpr TextureFormat kSome[] = {k_8, k_DXT1, k_DXT4_5, k_Y1_Cr_Y0_Cb_REP};
  // Here the fault is absent, so DXT1 textures of odd sizes stay in blocks, which the last check
  // confirms by the shader that did not run. Without bindless, loads also write their own source
  // descriptors.
  LoadChecker checker({.bindless = false});
  checker.CheckAll(kSome, false);
  EXPECT_FALSE(checker.shaders_run().contains(LoadShader::kDecompressDxt1));
}

TEST(TextureLoader, LoadsFromScaledMemoryWithEveryScaledShader) {
  constexpr TextureFormat kScalable[] = {
      k_8,        k_8_8,   k_8_8_8_8,   k_16_16_16_16, k_32_32_32_32_FLOAT,
      k_1_5_5_5,  k_5_6_5, k_6_5_5,     k_4_4_4_4,     k_10_11_11,
      k_11_11_10, k_24_8,  k_24_8_FLOAT};
  for (const auto& [x, y] : {std::pair(2u, 2u), {3, 2}, {1, 3}}) {
    SCOPED_TRACE(fmt::format("{}x{}", x, y));
    // Unequal scales would expose a mix-up of x and y. The 3x2 rig is the one without bindless, so
    // scaled loads are tried in both modes. Each scale has its own checker and must reach every
    // scaled shader by itself.
    LoadChecker checker({.bindless = x != 3, .scale_x = x, .scale_y = y});
    checker.CheckAll(kScalable, true);
    if (HasFailure()) return;
    EXPECT_EQ(checker.shaders_run(), AllShaders(true));
  }
}

TEST(TextureLoader, RefusesACopyBufferOfMoreThan4GiB) {
  // The rows overlap, so that this is only 48 MiB for the guest. The device gives the host's 12 GiB
  // memory only where they are touched. Cut to 32 bits, the size would be one that can be had.
  const GuestTexture texture{
      .width = 8192, .height = 6145, .depth = 64, .pitch = 32, .tiled = false};
  // A host row is 8192 texels of 4 bytes, or 32 KiB, and 6145 rows in 64 slices come to 12 GiB and
  // 2 MiB. The one row beyond 6144 matters: cut to 32 bits the size is 2 MiB, where without that
  // row it would be 0.
  TextureRig rig;
  TextureCache::Texture* const refused = rig.Bind(texture).unsigned_texture;
  ASSERT_TRUE(refused);
  // Shows that the texture was created at its full size, so that what is refused is the load and
  // not the texture.
  EXPECT_GT(rig.cache->host_memory_usage(), uint64_t{12} << 30);
  ASSERT_TRUE(refused->BeginLoad(TextureRegion::kBase)) << "it is still outdated";
}

}  // namespace
}  // namespace orvane::graphics::d3d12
