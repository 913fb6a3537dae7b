// The cache without a device: bindings, watches, the budget and the marks of scaled resolves.
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include <chrono>
#include <functional>
#include <random>
#include <thread>

#include "graphics/pipeline/texture/cached_texture.h"
#include "graphics/pipeline/texture/testing/guest_textures.h"
#include "testing/captured_log.h"

namespace orvane::graphics {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using enum xenos::TextureFormat;

constexpr uint32_t kBase = GuestTexture::kBase, kMips = GuestTexture::kMips;
constexpr uint32_t kMiB = 1 << 20;

// Uploads copy nothing and report success, so requested pages count as valid and the cache goes on
// to its loads without a device.
class HostlessSharedMemory : public SharedMemory {
 public:
  explicit HostlessSharedMemory(memory::Memory& memory) : SharedMemory(memory) {
    InitializeCommon();
  }

 private:
  bool UploadRanges(std::span<const BitRun> page_ranges) override {
    for (const BitRun pages : page_ranges) {
      MakeRangeValid(RangeOf(pages).start, RangeOf(pages).length, false);
    }
    return true;
  }
};

// A backend that only takes notes.
class RecordingCache : public TextureCache {
 public:
  RecordingCache(const RegisterFile& registers, SharedMemory& shared_memory, uint32_t scale)
      : TextureCache(registers, shared_memory, scale, scale) {}
  // The textures have to die here: each RecordedTexture writes to `destroyed` from its destructor,
  // and by the time the base class's destructor runs that member is gone.
  ~RecordingCache() override { DestroyTextures(true); }

  std::vector<std::string> loads;
  std::vector<uint32_t> changes;
  std::vector<uint32_t> destroyed;  // Base addresses.
  // Its return value becomes the result of LoadTextureData, and a test may also write to guest
  // memory from inside it.
  std::function<bool()> during_load = [] { return true; };
  // Read when a texture is created, so a change counts for later textures and leaves existing ones
  // alone.
  uint64_t bytes_per_texture = kMiB;
  uint32_t max_size = 16384;

 private:
  struct RecordedTexture : Texture {
    RecordedTexture(RecordingCache& cache, TextureKey key) : Texture(cache, key, true) {
      SetHostMemoryUsage(cache.bytes_per_texture);
    }
    ~RecordedTexture() override {
      static_cast<RecordingCache&>(cache()).destroyed.push_back(key().base_address());
    }
  };

  bool EnsureScaledResolveMemoryCommitted(uint32_t, uint32_t, uint32_t) override { return true; }
  // With k_10_11_11 one binding may need two textures; in the other formats a single texture
  // serves signed and unsigned components.
  bool IsSignedVersionSeparateForFormat(TextureKey key) const override {
    return key.format == k_10_11_11;
  }
  bool IsLoadShaderAvailable(TextureKey key) const override { return key.format != k_CTX1; }
  uint32_t GetHostFormatSwizzle(TextureKey) const override { return GuestTexture::kSwizzleXyzw; }
  uint32_t GetMaxHostTextureWidthHeight(TextureDimension) const override { return max_size; }
  uint32_t GetMaxHostTextureDepthOrArraySize(TextureDimension) const override { return 2048; }
  std::unique_ptr<Texture> CreateTexture(TextureKey key) override {
    return std::make_unique<RecordedTexture>(*this, key);
  }
  bool LoadTextureData(Texture&, bool load_base, bool load_mips) override {
    loads.push_back(std::string(load_base ? "base" : "") + (load_mips ? "mips" : ""));
    return during_load();
  }
  void OnTextureBindingsChanged(uint32_t mask) override { changes.push_back(mask); }
};

class TextureCacheTest : public ::testing::Test {
 protected:
  TextureCacheTest() { UseScale(1); }
  ~TextureCacheTest() override { cvar::ResetAllFlags(); }

  void UseScale(uint32_t scale) {
    cache_ = std::make_unique<RecordingCache>(registers_, shared_memory_, scale);
  }
  const TextureCache::FetchBinding& Draw(const GuestTexture& texture) {
    SetTextureFetch(registers_, *cache_, 0, texture.fetch());
    cache_->RequestTextures(1);
    return cache_->binding(0);
  }
  // Draws again with the constants as they stand. An empty result means that the texture was still
  // up to date.
  std::vector<std::string> LoadsOfNextDraw() {
    cache_->loads.clear();
    cache_->RequestTextures(1);
    return cache_->loads;
  }
  // Each in a submission of its own, which has the texture's number.
  static uint32_t AddressOf(uint32_t number) { return kBase + number * 4096; }
  void DrawNumbered(uint32_t first, uint32_t last) {
    for (uint32_t number = first; number <= last; ++number) {
      cache_->BeginSubmission(number);
      Draw({.base = AddressOf(number)}).unsigned_texture->MarkUsed();
    }
  }

  // cache_ is declared last and so destroyed first, because it refers to the registers and the
  // shared memory.
  TextureMemory memory_;
  HostlessSharedMemory shared_memory_{memory_};
  RegisterFile registers_;
  std::unique_ptr<RecordingCache> cache_;
};

TEST_F(TextureCacheTest, KeysHaveTheirFieldsInPlace) {
  const GuestTexture texture{.format = k_DXT1_AS_16_16_16_16,
                             .width = 0x124,
                             .height = 0x57,
                             .depth = 3,
                             .packed = true,
                             .endian = 2,
                             .max_level = 5};
  // Sizes are stored less one: width 0x124 as 0x123, height 0x57 as 0x56, depth 3 as 2. Addresses
  // count pages of 4096 bytes, so kBase becomes 0x1000. The pitch counts units of 32 texels, of
  // which a row of 292 needs 10.
  EXPECT_THAT((std::bit_cast<std::array<uint32_t, 4>>(texture.key())),
              ElementsAre(0x1000 | 1 << 17 | 0x123 << 19, 0x56 | 3 << 13 | 0x2000 << 15,
                          2 | 10 << 10 | 5 << 19 | 18 << 23 | 2 << 29, 2));
  EXPECT_EQ(GuestTexture{.format = k_8_8_8_8_GAMMA_EDRAM}.key(), GuestTexture{}.key());
}

// Each row has to leave the binding with an empty key and the log with exactly one line that gives
// the reason, or with none where the message is null.
TEST_F(TextureCacheTest, UnusableConstantsGiveNoKeyAndSayWhy) {
  using xenos::FetchConstantType;
  constexpr auto k1D = TextureDimension::k1D;
  const struct {
    int line;
    GuestTexture texture;
    FetchConstantType type;
    const char* message;
  } cases[] = {
      {__LINE__,
       {},
       FetchConstantType::kInvalidTexture,
       "warning: Texture fetch constant (80400000 01000006 0003E01F 00000D10 00000000 00000200) "
       "has \"invalid\" type!"},
      {__LINE__, {}, FetchConstantType::kVertex, "is completely invalid!"},
      {__LINE__, {.base = 0}, FetchConstantType::kTexture, nullptr},
      {__LINE__,
       {.dimension = k1D, .width = 8193, .height = 1, .tiled = false},
       FetchConstantType::kTexture,
       "error: 1D texture is too wide (8193)"},
      {__LINE__,
       {.dimension = k1D, .height = 1},
       FetchConstantType::kTexture,
       "has tiling enabled"},
      {__LINE__,
       {.dimension = k1D, .height = 1, .tiled = false, .packed = true},
       FetchConstantType::kTexture,
       "has packed mips enabled"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    const testing::CapturedLog log(log::gpu_category());
    xenos::TextureFetchConstant fetch = c.texture.fetch();
    fetch.type = c.type;
    SetTextureFetch(registers_, *cache_, 0, fetch);
    cache_->RequestTextures(1);
    EXPECT_EQ(cache_->binding(0).key, TextureKey{});
    if (c.message) {
      EXPECT_THAT(log.lines(), ElementsAre(HasSubstr(c.message)));
    } else {
      EXPECT_THAT(log.lines(), IsEmpty());
    }
  }

  xenos::TextureFetchConstant fetch = GuestTexture{}.fetch();
  fetch.type = FetchConstantType::kInvalidTexture;
  cvar::SetFlagByName("gpu_allow_invalid_fetch_constants", "true");
  SetTextureFetch(registers_, *cache_, 0, fetch);
  EXPECT_THAT(LoadsOfNextDraw(), ElementsAre("base"));
}

TEST_F(TextureCacheTest, TracesWhatItDoes) {
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kTrace);
  Draw({.width = 256, .height = 128, .packed = true, .max_level = 8});
  // With the base, max_level 8 makes 9 levels, and 256 * 128 texels of 4 bytes take 0x20000 bytes.
  // Levels 1 and 2 take 0x8000 and 0x2000 of the mips' 0xB000, which leaves 0x1000 for the packed
  // rest.
  const std::string text =
      " tiled 256x128x1 2D k_8_8_8_8 texture with 9 packed mip levels, base at 0x01000000 (pitch "
      "256, size 0x00020000), mips at 0x02000000 (size 0x0000B000)";
  EXPECT_THAT(log.lines(), ElementsAre("trace: Created" + text, "trace: Loaded" + text));
}

// The steps build on one another, so their order matters. In `signs` a component has two bits,
// which are 1 if it is signed: 0x01 mixes both kinds and needs both textures, while 0x55 has
// signed ones alone and drops the unsigned texture. Going back to unsigned costs no load, since
// that texture is still cached, and a new swizzle changes the binding but not the data.
TEST_F(TextureCacheTest, BindingsChangeOnlyWhenTheirViewsDo) {
  const struct {
    int line;
    GuestTexture texture;
    bool changes, has_unsigned, has_signed;
    size_t loads;
  } steps[] = {
      {__LINE__, {.format = k_10_11_11}, true, true, false, 1},
      {__LINE__, {.format = k_10_11_11}, false, true, false, 0},
      {__LINE__, {.format = k_10_11_11, .signs = 0xFF}, false, true, false, 0},
      {__LINE__, {.format = k_10_11_11, .signs = 0x01}, true, true, true, 1},
      {__LINE__, {.format = k_10_11_11, .signs = 0x05}, false, true, true, 0},
      {__LINE__, {.format = k_10_11_11, .signs = 0x55}, true, false, true, 0},
      {__LINE__, {.format = k_10_11_11}, true, true, false, 0},
      {__LINE__, {.format = k_10_11_11, .swizzle = 0x60A}, true, true, false, 0},
      {__LINE__, {.signs = 0x55}, true, true, false, 1},
      {__LINE__, {.base = 0}, true, false, false, 0},
      {__LINE__, {.base = 0}, false, false, false, 0},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.line);
    cache_->changes.clear();
    cache_->loads.clear();
    // Two bindings of one texture load it once.
    for (const uint32_t index : {3, 31}) {
      SetTextureFetch(registers_, *cache_, index, step.texture.fetch());
    }
    cache_->RequestTextures(0x80000008);
    // The flag is the length of the vector: one call with bits 3 and 31, or no call.
    EXPECT_EQ(cache_->changes, std::vector<uint32_t>(step.changes, 0x80000008));
    EXPECT_EQ(cache_->loads.size(), step.loads);
    EXPECT_EQ(cache_->binding(31).unsigned_texture != nullptr, step.has_unsigned);
    EXPECT_EQ(cache_->binding(31).signed_texture != nullptr, step.has_signed);
  }
  // 4 to 30 lies between the two bindings and leaves both in sync. The last index is included, so
  // 0 to 31 reaches binding 31.
  cache_->MarkFetchConstantsWritten(4, 30);
  EXPECT_EQ(cache_->bindings_in_sync(), 0x80000008);
  cache_->MarkFetchConstantsWritten(0, 31);
  EXPECT_EQ(cache_->bindings_in_sync(), 0);
}

TEST_F(TextureCacheTest, AWriteReloadsOnlyWhatItTouches) {
  Draw({.max_level = 2});
  EXPECT_THAT(cache_->loads, ElementsAre("basemips"));
  cache_->BeginFrame();
  EXPECT_THAT(LoadsOfNextDraw(), IsEmpty());
  memory_.Fill(kBase, 1, 1);
  EXPECT_THAT(LoadsOfNextDraw(), ElementsAre("base"));
  cache_->MarkResolvedRange(kMips, 16, 2);
  EXPECT_THAT(LoadsOfNextDraw(), ElementsAre("mips"));
  EXPECT_THAT(LoadsOfNextDraw(), IsEmpty());
}

// The write comes while a load is running. That draw still loads the base once, and the next has
// to load whatever was written meanwhile. If the texture were marked up to date only after its
// load, the write would be forgotten.
TEST_F(TextureCacheTest, AWriteDuringALoadIsNotLost) {
  Draw({.max_level = 2});
  for (const auto& [address, reloaded] : {std::pair(kBase, "base"), std::pair(kMips, "mips")}) {
    memory_.Fill(kBase, 1, 1);
    cache_->during_load = [&, address = address] { return memory_.Fill(address, 1, 2), true; };
    EXPECT_THAT(LoadsOfNextDraw(), ElementsAre("base"));
    cache_->during_load = [] { return true; };
    EXPECT_THAT(LoadsOfNextDraw(), ElementsAre(reloaded));
  }
}

TEST_F(TextureCacheTest, FailedLoadsAreTriedAgainAndHinderNoOthers) {
  // Starts one page before the end of the buffer but needs two, as 64 texels span two tiles of
  // 4096 bytes. It never gets as far as LoadTextureData, so the entries in `loads` are from
  // binding 1.
  const GuestTexture past_the_end{.width = 64, .base = SharedMemory::kBufferSize - 4096};
  SetTextureFetch(registers_, *cache_, 0, past_the_end.fetch());
  SetTextureFetch(registers_, *cache_, 1, GuestTexture{.max_level = 1}.fetch());
  cache_->during_load = [] { return false; };
  cache_->RequestTextures(3);
  EXPECT_THAT(cache_->loads, ElementsAre("basemips"));

  cache_->during_load = [] { return true; };
  for (int frame = 0; frame < 2; ++frame) {
    cache_->BeginFrame();
    cache_->RequestTextures(3);
    EXPECT_THAT(cache_->loads, ElementsAre("basemips", "basemips"));
  }
}

TEST_F(TextureCacheTest, ATextureThatIsTooLargeLosesItsScaleAndThenItsBaseLevel) {
  UseScale(2);
  cache_->max_size = 128;
  cache_->MarkResolvedRange(kBase, 1, 2);
  // The limit is in host texels: 64 doubled is 128 and just fits, while 65 doubled is 130, so that
  // texture falls back to its unscaled size.
  EXPECT_TRUE(Draw({.width = 64}).is_resolution_scaled());
  EXPECT_FALSE(Draw({.width = 65}).is_resolution_scaled());
  EXPECT_FALSE(Draw({.width = 64, .tiled = false}).is_resolution_scaled());
  EXPECT_FALSE(Draw({.format = k_CTX1}).is_resolution_scaled());

  const GuestTexture large{.format = k_8, .width = 200, .tiled = false, .max_level = 3};
  const GuestTexture level_1{
      .format = k_8, .width = 100, .height = 16, .pitch = 256, .tiled = false, .base = kMips};
  // Level 1 is 100 texels wide and fits, so it becomes a texture with its base at the mips'
  // address. The binding still has the guest's key.
  EXPECT_EQ(Draw(large).unsigned_texture->key(), level_1.key());
  EXPECT_EQ(cache_->binding(0).key, large.key());
  // Without mips there is nothing to fall back to, and at 258 even level 1 is 129 wide, one too
  // many.
  EXPECT_EQ(Draw({.width = 200}).unsigned_texture, nullptr);
  EXPECT_EQ(Draw({.width = 258, .max_level = 3}).unsigned_texture, nullptr);
}

TEST_F(TextureCacheTest, EvictsTheOldestWhenOverTheBudget) {
  cvar::SetFlagByName("texture_cache_memory_limit_soft", "64");
  cvar::SetFlagByName("texture_cache_memory_limit_hard", "128");
  cvar::SetFlagByName("texture_cache_memory_limit_soft_lifetime", "3600");
  cache_->bytes_per_texture = 32 * kMiB;
  // Four times 32 MiB is exactly the hard limit, which has to be exceeded before it counts.
  DrawNumbered(1, 4);
  cache_->CompletedSubmissionUpdated(4);
  EXPECT_THAT(cache_->destroyed, IsEmpty()) << "young, and not above the hard limit";

  cache_->bytes_per_texture = 1;
  // This single byte exceeds the hard limit. Texture 1 is then used again, which leaves 2 as the
  // oldest, and submission 2 is not complete at first.
  DrawNumbered(5, 5);
  cache_->BeginSubmission(6);
  Draw({.base = AddressOf(1)}).unsigned_texture->MarkUsed();
  cache_->CompletedSubmissionUpdated(1);
  EXPECT_THAT(cache_->destroyed, IsEmpty()) << "the oldest is in use";

  cache_->changes.clear();
  cache_->CompletedSubmissionUpdated(6);
  // Above the hard limit youth protects nothing, and eviction goes on down to the soft limit:
  // without 2 and 3 there are still 64 MiB and a byte, so 4 goes too.
  EXPECT_THAT(cache_->destroyed, ElementsAre(AddressOf(2), AddressOf(3), AddressOf(4)));
  EXPECT_THAT(cache_->changes, ElementsAre(1));

  cache_->destroyed.clear();
  cache_->bytes_per_texture = 32 * kMiB;
  DrawNumbered(7, 7);
  cvar::SetFlagByName("texture_cache_memory_limit_soft_lifetime", "1");
  // Outlasts the lifetime of one second. Texture 5 is now the oldest, and without its one byte the
  // usage is exactly the soft limit, where eviction stops.
  std::this_thread::sleep_for(std::chrono::milliseconds(1010));
  cache_->CompletedSubmissionUpdated(7);
  EXPECT_THAT(cache_->destroyed, ElementsAre(AddressOf(5)));
  EXPECT_EQ(cache_->host_memory_usage(), 64 * kMiB);
}

TEST_F(TextureCacheTest, AScaleRaisesBothLimits) {
  UseScale(2);
  // At 1 MiB each, these 840 textures just reach the hard limit: 768 MiB, and 24 for each of the 3
  // areas that a scale of 2 by 2 adds to the first. One more exceeds it, and eviction stops at the
  // soft limit with the same addition, 384 + 72 = 456 MiB.
  DrawNumbered(1, 768 + 3 * 24);
  cache_->CompletedSubmissionUpdated(1000);
  EXPECT_THAT(cache_->destroyed, IsEmpty());
  DrawNumbered(1000, 1000);
  cache_->CompletedSubmissionUpdated(1000);
  EXPECT_EQ(cache_->host_memory_usage(), (384 + 3 * 24) * kMiB);
}

// Checks the cache against a plain model with one entry for each of the last 5000 pages. The seed
// is fixed, so a failure comes back at the same step.
TEST_F(TextureCacheTest, ScaledPagesFollowResolvesExportsAndWritesOfTheCpu) {
  UseScale(2);
  constexpr uint32_t kPages = 5000, kFirst = SharedMemory::kBufferSize - kPages * 4096;
  constexpr uint32_t kNone = 5;
  std::vector<uint32_t> model(kPages, kNone);  // The size of the pixels.
  std::mt19937 random(1);
  for (int step = 0; step < 5000; ++step) {
    const uint32_t start = random() % (kPages * 4096);
    // Every fifth step may span up to 9 MiB. A range may pass the end of memory, where the model
    // is clamped and the cache has to agree.
    const uint32_t length = 1 + random() % (step % 5 ? 200000 : 9 * kMiB);
    const auto first = model.begin() + start / 4096;
    const auto end = model.begin() + std::min((start + length - 1) / 4096 + 1, kPages);
    const uint32_t size_log2 = random() % kNone;
    switch (random() % 8) {
      case 0:
      case 1:
        // The high bits are another view of the same physical memory and must not change which
        // pages are marked.
        cache_->MarkResolvedRange(0xA0000000 + kFirst + start, length, size_log2);
        std::fill(first, end, size_log2);
        break;
      case 2:
        shared_memory_.MemoryInvalidationCallback(kFirst + start, length, true);
        std::fill(first, end, kNone);
        break;
      case 3:
        // Runs to the end of the last page in the model. From 5000 with one page, that is 4096 -
        // 904 = 3192 bytes, up to 8192.
        cache_->MarkExportedRange(kFirst + start, (end - first) * 4096 - start % 4096);
        std::fill(first, end, kNone);
        break;
      default:
        ASSERT_EQ(cache_->RangeHasScaledResolve(kFirst + start, length),
                  std::any_of(first, end, [](uint32_t size) { return size != kNone; }))
            << "step " << step;
        ASSERT_EQ(cache_->RangeIsAllScaled(kFirst + start, (end - first) * 4096 - start % 4096,
                                           size_log2),
                  std::all_of(first, end, [&](uint32_t size) { return size == size_log2; }))
            << "step " << step;
    }
  }
}

// A block is 8 MiB, or 64 groups of 32 pages. In the group that is written just the touched page
// loses its mark, while the other 63 groups lose all of theirs. The next block keeps its marks.
TEST_F(TextureCacheTest, WithoutThePreMaskAWriteUnmarksTheOtherGroupsOfItsBlock) {
  UseScale(2);
  cvar::SetFlagByName("pre_mask_resolve_l2_block", "false");
  cache_->MarkResolvedRange(kBase, 16 * kMiB, 2);
  shared_memory_.MemoryInvalidationCallback(kBase + 4096, 1, true);
  EXPECT_TRUE(cache_->RangeHasScaledResolve(kBase, 1));
  EXPECT_FALSE(cache_->RangeHasScaledResolve(kBase + 4096, 1));
  EXPECT_TRUE(cache_->RangeHasScaledResolve(kBase + 31 * 4096, 1));
  EXPECT_FALSE(cache_->RangeHasScaledResolve(kBase + 32 * 4096, 8 * kMiB - 32 * 4096));
  EXPECT_TRUE(cache_->RangeHasScaledResolve(kBase + 8 * kMiB, 1));
}

TEST_F(TextureCacheTest, ReadsTheScaleFromTheConfiguration) {
  // An axis setting other than 1 wins over the common one. In the last row 8 is cut to 7 for y,
  // which makes the result false, while x keeps its own 2.
  const struct {
    const char *both, *x, *y;
    std::tuple<uint32_t, uint32_t, bool> expected;
  } cases[] = {{"1", "1", "1", {1, 1, true}},
               {"3", "1", "1", {3, 3, true}},
               {"3", "1", "2", {3, 2, true}},
               {"1", "4", "1", {4, 1, true}},
               {"8", "2", "1", {2, 7, false}}};
  for (const auto& c : cases) {
    cvar::SetFlagByName("resolution_scale", c.both);
    cvar::SetFlagByName("draw_resolution_scale_x", c.x);
    cvar::SetFlagByName("draw_resolution_scale_y", c.y);
    uint32_t x, y;
    const bool is_as_asked = TextureCache::GetConfigDrawResolutionScale(x, y);
    EXPECT_EQ(std::tuple(x, y, is_as_asked), c.expected);
  }
}

}  // namespace
}  // namespace orvane::graphics
