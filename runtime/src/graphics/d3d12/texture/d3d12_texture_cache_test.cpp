// Textures on the device through their lives: rewritten, scaled and unscaled, evicted, refused.
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include <atomic>
#include <future>
#include <thread>

#include "graphics/d3d12/texture/testing/scaled_memory.h"
#include "graphics/d3d12/texture/testing/texture_rig.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using enum TextureDimension;
using enum xenos::TextureFormat;
using D3D12Texture = D3D12TextureCache::D3D12Texture;

constexpr uint32_t kBase = GuestTexture::kBase, kMips = GuestTexture::kMips;
constexpr uint32_t kMemoryEnd = SharedMemory::kBufferSize;
constexpr HostTextureBinding kFetch2D{.dimension = k2D};
constexpr auto kNull2D = static_cast<uint32_t>(SystemBindlessView::kNullTexture2DArray);

class D3D12TextureCacheTest : public ::testing::Test {
 protected:
  // Tests set flags by name for the whole process, so they are put back here even when a test
  // stops at a failed assertion.
  ~D3D12TextureCacheTest() override { cvar::ResetAllFlags(); }

  // Setting the key's scaled bit makes the rig store the texture as drawn at the rig's scale,
  // where a plain Store of the same key acts as a write by the game. The returned model holds what
  // the texture must then show.
  static TextureModel Resolve(TextureRig& rig, const GuestTexture& texture) {
    TextureKey key = texture.key();
    key.scaled = true;
    return rig.Store(key);
  }
  // Binds the texture, downloads it and returns the first difference from the model as text. An
  // empty string means that they agree, so callers compare with "" and a failure prints the
  // reason.
  static std::string Compare(TextureRig& rig, const GuestTexture& texture,
                             const TextureModel& model) {
    return model.FindDifference(rig.Download(rig.Bind(texture).unsigned_texture));
  }

  // Collects messages from the level of errors up. Tests of failures compare its lines exactly, so
  // a changed message or an additional one breaks them.
  testing::CapturedLog log_{log::gpu_category(), LogLevel::kError};
};

TEST_F(D3D12TextureCacheTest, ATextureFollowsTheLastWriterWithinOneFrame) {
  TextureRig rig({.scale_x = 2, .scale_y = 2});
  const GuestTexture texture{.width = 64};
  D3D12TextureCache::TextureSrvKey key;
  // The two writers alternate, so the texture has to go from plain to scaled and back, without a
  // frame ending in between.
  for (const bool resolves : {false, true, false, true}) {
    const TextureModel model = resolves ? Resolve(rig, texture) : rig.Store(texture.key());
    EXPECT_EQ(Compare(rig, texture, model), "");
    EXPECT_EQ(rig.cache->binding(0).is_resolution_scaled(), resolves);
    // The key still describes the round before, or nothing in the first round. It must count as
    // stale after the switch, and as current once it has been written again.
    EXPECT_FALSE(rig.cache->AreTextureSrvKeysUpToDate(&key, {&kFetch2D, 1}));
    rig.cache->WriteTextureSrvKeys(&key, {&kFetch2D, 1});
    EXPECT_TRUE(rig.cache->AreTextureSrvKeysUpToDate(&key, {&kFetch2D, 1}));
  }
}

TEST_F(D3D12TextureCacheTest, TheWrapperIsTheFirstSliceAndFollowsWrites) {
  TextureRig rig({.scale_x = 2, .scale_y = 3});
  const GuestTexture volume{
      .dimension = k3D, .width = 40, .height = 20, .depth = 5, .max_level = 2};
  // Either kind of write comes twice in a row. The second round therefore has to refresh a wrapper
  // that exists already, rather than fill a new one.
  for (const bool resolves : {false, false, true, true}) {
    LevelImage expected = (resolves ? Resolve(rig, volume) : rig.Store(volume.key())).Level(0, 0);
    // Level 0 of a volume holds its slices one after another, so dividing the size by the depth, 5
    // here, keeps just the first slice.
    expected.bytes.resize(expected.bytes.size() / expected.depth);
    auto& texture = static_cast<D3D12Texture&>(*rig.Bind(volume).unsigned_texture);
    EXPECT_NE(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);
    EXPECT_NE(rig.cache->GetTextureBindlessSrvIndex(kFetch2D),
              rig.cache->GetTextureBindlessSrvIndex({.dimension = k3D}));

    // Behind the texture's back, so that it has no occasion to load the wrapper now.
    constexpr auto kReadable =
        D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE | D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
    ID3D12Resource* wrapper = texture.Get3DAs2DResource();
    rig.services.PushTransitionBarrier(wrapper, kReadable, D3D12_RESOURCE_STATE_COPY_SOURCE);
    EXPECT_TRUE(DownloadCopySource(rig.services, wrapper).at(0).bytes == expected.bytes);
    // The wrapper goes back to the state it was taken from, because the cache was not told of the
    // change and its next barrier would name the wrong state before.
    rig.services.PushTransitionBarrier(wrapper, D3D12_RESOURCE_STATE_COPY_SOURCE, kReadable);
  }
  // With the flag off, a 2D fetch from a volume gets the null view, even though the wrapper was
  // made earlier.
  cvar::SetFlagByName("gpu_3d_to_2d_texture", "false");
  EXPECT_EQ(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);
}

// Window n starts at n GiB of scaled memory and spans two, so neighbours overlap by one GiB. Data
// written through one window must be readable through the others that cover it.
TEST_F(D3D12TextureCacheTest, WindowsShareTheirHeaps) {
  TextureRig rig({.scale_x = 3, .scale_y = 3});
  D3D12TextureCache& cache = *rig.cache;
  constexpr uint64_t kGiB = 1 << 30;
  // At 3 by 3, a guest byte takes 9 scaled ones. kBelow starts 902 bytes before 2 GiB and kAbove 7
  // bytes after it, so the 1800 bytes from kBelow cross the border and need a heap on either side.
  constexpr uint32_t kBelow = 2 * kGiB / 9 - 100, kAbove = kBelow + 101, kLength = 200;
  ASSERT_TRUE(cache.EnsureScaledResolveMemoryCommitted(kBelow, kLength));
  EXPECT_EQ(ScaledMemoryOf(cache).heap_count(), 2);

  Bytes bytes(9 * kLength);
  std::ranges::generate(bytes, std::ref(rig.random));
  ASSERT_TRUE(cache.SelectScaledResolveWindow(kBelow, kLength));
  EXPECT_EQ(ScaledMemoryOf(cache).current_range().offset, 9ull * kBelow - kGiB);
  rig.WriteScaledRange(bytes);
  // While window 1 has the GiB, it keeps it.
  ASSERT_TRUE(cache.SelectScaledResolveWindow(kAbove, 1));
  EXPECT_EQ(ScaledMemoryOf(cache).current_range().offset, 9ull * kAbove - kGiB);

  // Takes an offset into the bytes written above and turns it into one within the given window, by
  // adding the scaled start and taking off the window's GiB. For the byte at 909 in window 2, that
  // leaves 7.
  const auto read = [&](uint32_t window, uint64_t offset_in_bytes, uint64_t size) {
    const ScaledResolveMemory::Selection range = ScaledMemoryOf(cache).current_range();
    cache.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_COPY_SOURCE);
    const uint64_t offset = 9ull * kBelow + offset_in_bytes - window * kGiB;
    EXPECT_EQ(rig.services.DownloadBuffer(range.window, offset, size),
              Bytes(&bytes[offset_in_bytes], &bytes[offset_in_bytes] + size));
    rig.services.BeginSubmission(true);
  };
  // This range ends 2 bytes before 2 GiB, so window 0 can hold it whole. The 900 bytes read are
  // the part of the written data that lies in it.
  ASSERT_TRUE(cache.SelectScaledResolveWindow(0, kBelow + 100));
  read(0, 0, 900);
  // From kAbove, 101 guest bytes after kBelow, 909 of the written bytes are behind and 99 * 9 =
  // 891 are left, which gives the numbers for the read.
  ASSERT_TRUE(cache.SelectScaledResolveWindow(kAbove, 99));
  read(2, 909, 891);

  // The range ends 7 bytes past 2 GiB, so it touches three.
  EXPECT_FALSE(cache.SelectScaledResolveWindow(0, kAbove)) << "no window has three GiB";
  EXPECT_FALSE(cache.SelectScaledResolveWindow(kMemoryEnd - 1, 2));
  EXPECT_FALSE(cache.EnsureScaledResolveMemoryCommitted(kMemoryEnd - 1, 2));
}

TEST_F(D3D12TextureCacheTest, TheLargestScaleCanHaveAllItsMemory) {
  constexpr uint32_t kArea = 7 * 7, kWindows = 24, kLength = 16;
  constexpr uint64_t kGiB = 1 << 30;
  TextureRig rig({.scale_x = 7, .scale_y = 7});
  D3D12TextureCache& cache = *rig.cache;
  ASSERT_TRUE(cache.EnsureScaledResolveMemoryCommitted(0, kMemoryEnd));
  EXPECT_EQ(ScaledMemoryOf(cache).heap_count(), 1568);

  // Each window writes across its middle, and the next one reads what lies past that.
  for (uint32_t window = 0; window < kWindows; ++window) {
    // The first guest byte whose scaled place lies past the middle of the window. For window 0, 1
    // GiB / 49 is 21913098 and one more starts 27 bytes after 1 GiB, while the write begins 16
    // guest bytes earlier and so crosses the middle.
    const auto behind = static_cast<uint32_t>((window + 1) * kGiB / kArea + 1);
    ASSERT_TRUE(cache.SelectScaledResolveWindow(behind - kLength, 2 * kLength));
    const ID3D12Resource* writer = ScaledMemoryOf(cache).current_range().window;
    // The value differs from window to window, so data left by another one cannot pass for this
    // one's.
    rig.WriteScaledRange(Bytes(2 * kLength * kArea, static_cast<uint8_t>(window + 1)));
    rig.NextFrame();

    ASSERT_TRUE(cache.SelectScaledResolveWindow(behind, kLength));
    cache.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_COPY_SOURCE);
    const auto [reader, offset, length] = ScaledMemoryOf(cache).current_range();
    // The last window has no successor to take over its second half, so there the reader is the
    // writer itself.
    EXPECT_EQ(reader == writer, window == kWindows - 1);
    EXPECT_THAT(rig.services.DownloadBuffer(reader, offset, length), Each(window + 1));
    rig.services.BeginSubmission(true);
  }
}

TEST_F(D3D12TextureCacheTest, ScaledMipsHaveNoUnwrittenEdge) {
  // At 3x3, level 2 is 17 by 11 where the guest's 5 by 3 make 15 by 9.
  TextureRig rig({.scale_x = 3, .scale_y = 3});
  for (const bool packed : {false, true}) {
    // The level sizes in the comment above come from scaling first: 23 by 15 becomes 69 by 45, and
    // two halvings give 17 by 11. Halving first gives 5 by 3, and so 15 by 9. The whole level is
    // compared, with the two columns and rows between them.
    const GuestTexture texture{
        .width = 23, .height = 15, .depth = 2, .packed = packed, .max_level = 4};
    EXPECT_EQ(Compare(rig, texture, Resolve(rig, texture)), "");
  }
}

TEST_F(D3D12TextureCacheTest, APartlyDrawnTextureIsFilledOnceUntilTheGameWritesThere) {
  constexpr uint32_t kPage = 4096, kPageCount = 4, kTexelSizeLog2 = 2;
  TextureRig rig({.scale_x = 2, .scale_y = 2});
  const GuestTexture texture{.width = 64, .height = 64};
  // At 4 bytes a texel, 32 by 32 is 4096 bytes, or page 0 of the four pages that the 64 by 64
  // texture takes. The other three have not been drawn.
  Resolve(rig, {.width = 32, .height = 32});
  const auto is_filled = [&](uint32_t page) {
    return rig.cache->RangeIsAllScaled(kBase + page * kPage, kPage, kTexelSizeLog2);
  };
  for (uint32_t written = 1; written < kPageCount; ++written) {
    // One byte written by the game is enough to take the whole page back from the scaled copy.
    // Binding must then fill it again, and leave the other pages filled.
    rig.memory.Fill(kBase + written * kPage, 1, 1);
    EXPECT_FALSE(is_filled(written));
    rig.Bind(texture);
    for (uint32_t page = 0; page < kPageCount; ++page) EXPECT_TRUE(is_filled(page)) << page;
  }
}

TEST_F(D3D12TextureCacheTest, AScaledTextureAtTheEndOfMemoryLoads) {
  for (const uint32_t scale : {2, 3, 7}) {
    TextureRig rig({.scale_x = scale, .scale_y = scale});
    // The base is 4096 bytes before the end of memory. A range rounded up beyond the end would be
    // refused, as WindowsShareTheirHeaps shows, and the texture would not load.
    const GuestTexture texture{.base = kMemoryEnd - 4096};
    EXPECT_EQ(Compare(rig, texture, Resolve(rig, texture)), "") << scale;
    EXPECT_EQ(ScaledMemoryOf(*rig.cache).heap_count(), 1);
  }
}

// With 31 address bits, 2 by 2 is granted and 1 by 7 becomes 1 by 4, an area of 4 in both cases.
// With 32 bits, 3 by 3 becomes 2 by 3, so x gives way first. Without tiled resources only 1 by 1
// is left, which still counts as granted if it was asked for.
TEST_F(D3D12TextureCacheTest, TheScaleIsLoweredToWhatTheDeviceCanAddress) {
  const struct {
    compat::DeviceFaults faults;
    uint32_t x, y;
    std::tuple<uint32_t, uint32_t, bool> expected;
  } cases[] = {{{}, 7, 7, {7, 7, true}},
               {{.no_tiled_resources = true}, 1, 1, {1, 1, true}},
               {{.no_tiled_resources = true}, 3, 2, {1, 1, false}},
               {{.address_bits_per_resource = 31}, 2, 2, {2, 2, true}},
               {{.address_bits_per_resource = 32}, 3, 3, {2, 3, false}},
               {{.address_bits_per_resource = 31}, 1, 7, {1, 4, false}}};
  // Each case is copied, since the call lowers x and y in place while the table is constant.
  for (auto [faults, x, y, expected] : cases) {
    TestServices services({.faults = faults});
    const bool is_as_asked = D3D12TextureCache::ClampDrawResolutionScaleToMaxSupported(
        x, y, services.GetD3D12Provider());
    EXPECT_EQ(std::tuple(x, y, is_as_asked), expected);
  }
}

TEST_F(D3D12TextureCacheTest, ShowsTheLastWriteOfAnotherThread) {
  // The base level of 128 by 128 at 4 bytes a texel, exactly what the other thread writes.
  constexpr uint32_t kWritten = 64 << 10;
  for (const uint32_t scale : {1, 2}) {
    TextureRig rig({.scale_x = scale, .scale_y = scale});
    GuestTexture texture{.width = 128, .height = 128, .max_level = 2};
    if (scale > 1) {  // With a drawn part below, it is scaled.
      texture.height += 32;
      Resolve(rig, {.width = 128, .height = 32, .base = kBase + kWritten});
    }
    for (int round = 0; round < testing::Rounds(20, 1000); ++round) {
      // Runs through 7, 15 and so on to 255, then starts at 7 again. Taking off up to 7 thus never
      // wraps below zero.
      const auto last = static_cast<uint8_t>(round * 8 + 7);
      std::atomic<bool> is_quiet = false;
      std::thread game([&] {
        for (int back = 7; back >= 0; --back) {
          // Odd steps write the base and even ones the mips. The last two steps are 1 and 0, so
          // the base ends with last - 1 and the mips with last.
          rig.memory.Fill(back % 2 ? kBase : kMips, kWritten, static_cast<uint8_t>(last - back));
        }
        // Set after the final write, so the requests of the main thread race with the writes until
        // the end.
        is_quiet = true;
      });
      while (!is_quiet) rig.cache->RequestTextures(1);
      game.join();
      std::vector<LevelImage> levels = rig.Download(rig.Bind(texture).unsigned_texture);
      // Cuts off the drawn part below at the higher scale, which holds other texels. At scale 1
      // the size stays as it is.
      levels[0].bytes.resize(kWritten * scale * scale);
      ASSERT_THAT(levels[0].bytes, Each(last - 1));
      ASSERT_THAT(levels[2].bytes, Each(last));
      rig.NextFrame();
    }
  }
}

TEST_F(D3D12TextureCacheTest, TexturesThatAreUpToDateNeedNoLock) {
  TextureRig rig;
  rig.Bind({.dimension = k3D, .depth = 2, .max_level = 1});
  // Declared before the lock so that it is destroyed after it. The future of std::async waits for
  // its thread, and if that thread did need the mutex, waiting with the mutex still held would
  // hang the test instead of failing it.
  std::future<void> draws;
  const std::lock_guard lock(runtime::GetGlobalCriticalMutex());
  draws = std::async(std::launch::async, [&] {
    rig.cache->RequestTextures(1);
    rig.cache->BeginFrame();
    rig.cache->RequestTextures(1);
  });
  EXPECT_EQ(draws.wait_for(std::chrono::seconds(60)), std::future_status::ready);
}

// Only the hard limit is meant to bite, as the soft one comes with a long lifetime. At 64 KiB
// each, 128 MiB hold 2048 textures.
TEST_F(D3D12TextureCacheTest, ThousandsOfTexturesComeAndGo) {
  cvar::SetFlagByName("texture_cache_memory_limit_soft", "64");
  cvar::SetFlagByName("texture_cache_memory_limit_hard", "128");
  cvar::SetFlagByName("texture_cache_memory_limit_soft_lifetime", "3600");
  for (const bool bindless : {true, false}) {
    TextureRig rig({.bindless = bindless});
    // Serials count the textures that the cache has created, from 1. An unchanged serial shows
    // that a texture survived, and a new one that it was evicted and made again.
    const auto serial_of = [&](uint32_t number) {
      return rig.Bind({.width = 4, .height = 4, .base = kBase + number * 4096})
          .unsigned_texture->serial();
    };
    // The host gives each 64 KiB. Number 0 is used in every frame.
    for (uint32_t number = 0; number < 5000; ++number) {
      ASSERT_EQ(serial_of(number), number + 1);
      if (number % 100 != 99) continue;
      rig.NextFrame();
      ASSERT_EQ(serial_of(0), 1);
      // The limit may be exceeded by 400 textures, which is what four frames of 100 create.
      ASSERT_LE(rig.cache->host_memory_usage(), (128 << 20) + 400 * (64 << 10));
      ASSERT_EQ(rig.cache->texture_descriptor_count(), rig.cache->texture_count());
    }
    // What remains is number 0 and an unbroken run up to 4999. With 2448 textures left, for
    // example, the run has 2447 and starts at 2553.
    const auto oldest = static_cast<uint32_t>(5001 - rig.cache->texture_count());
    EXPECT_GT(oldest, 2000);
    EXPECT_EQ(serial_of(oldest), oldest + 1);
    // The texture just before the run is gone, so binding it creates the 5001st.
    EXPECT_EQ(serial_of(oldest - 1), 5001);

    rig.services.ClearCaches();
    rig.NextFrame();
    EXPECT_EQ(rig.cache->host_memory_usage(), 0);
    EXPECT_EQ(rig.cache->texture_descriptor_count(), 0);
  }
}

// The first format has no host format at all, the second none for signed reads. Two draws in the
// frame still give one report, in the order of the formats and not of their use, and the second
// frame, which uses neither, adds nothing.
TEST_F(D3D12TextureCacheTest, ReportsFormatsThatTheHostLacksOnceForEachFrame) {
  TextureRig rig;
  for (int draw = 0; draw < 2; ++draw) {
    rig.Bind({.format = k_32_32_32_FLOAT});
    EXPECT_EQ(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);
    rig.Bind({.format = k_5_6_5, .signs = GuestTexture::kAllSigned});
    EXPECT_EQ(rig.cache->GetTextureBindlessSrvIndex({.dimension = k2D, .is_signed = true}),
              kNull2D);
  }
  rig.NextFrame();
  rig.NextFrame();
  EXPECT_THAT(log_.lines(),
              ElementsAre("error: Unsupported texture formats used in the frame:",
                          "error: * k_5_6_5 signed", "error: * k_32_32_32_FLOAT resource"));
}

TEST_F(D3D12TextureCacheTest, RecoversFromCreationsThatFail) {
  TextureRig rig({.scale_x = 2, .scale_y = 2});
  for (const int failing : {1, 2}) {
    // The number says which of the following creations fails. First it is the tiled buffer; in the
    // next round the buffer succeeds and the heap, created second, fails.
    compat::FailDeviceCreation(failing);
    EXPECT_FALSE(rig.cache->EnsureScaledResolveMemoryCommitted(kBase, 1));
  }
  const GuestTexture texture{.width = 48};
  const TextureModel model = Resolve(rig, texture);
  compat::FailDeviceCreation(1);
  rig.Bind(texture);
  EXPECT_EQ(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);
  // A texture whose allocation failed stays a null view in this frame. The cache recovers between
  // frames, so the comparison has to come after this call.
  rig.NextFrame();
  EXPECT_EQ(Compare(rig, texture, model), "");

  const GuestTexture volume{.dimension = k3D, .depth = 2};
  rig.shared_memory.RequestRange(kBase, 1 << 20);  // So that nothing is uploaded meanwhile.
  // The volume is created first and its 2D wrapper second, so here the texture exists without its
  // wrapper. Binding again is enough to make it, with no new frame.
  compat::FailDeviceCreation(2);
  rig.Bind(volume);
  EXPECT_EQ(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);
  rig.Bind(volume);
  EXPECT_NE(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);

  EXPECT_THAT(
      log_.lines(),
      ElementsAre(
          "error: D3D12TextureCache: Failed to create a 2 GB tiled buffer for draw resolution "
          "scaling",
          "error: D3D12TextureCache: Failed to create a scaled resolve tile heap",
          "error: D3D12TextureCache: texture allocation failed (HRESULT 8007000E, 96x64 mips=1 "
          "array=1); requesting synchronized cache recovery",
          "error: D3D12TextureCache: Failed to create 3D-as-2D wrapper resource"));
}

TEST_F(D3D12TextureCacheTest, IsRightAFrameAfterAnyCreationHasFailed) {
  const GuestTexture volume{.dimension = k3D, .depth = 3, .max_level = 2};
  for (const bool bindless : {true, false}) {
    bool has_failed = true;
    // Lets the first creation fail, then the second, and so on, until a bind needs fewer creations
    // than the number given.
    for (int failing = 1; has_failed; ++failing) {
      SCOPED_TRACE(failing);
      TextureRig rig({.bindless = bindless, .scale_x = 2});
      const TextureModel model = bindless ? Resolve(rig, volume) : rig.Store(volume.key());
      compat::FailDeviceCreation(failing);
      rig.Bind(volume);
      // Zero disarms the fault and tells whether it struck. Otherwise it could still hit a
      // creation of the next frame.
      has_failed = compat::FailDeviceCreation(0);
      // At least three creations must have failed in turn, or the loop ended too early to prove
      // much.
      ASSERT_TRUE(has_failed || failing > 3);
      rig.NextFrame();
      EXPECT_EQ(Compare(rig, volume, model), "");
      if (bindless) {
        EXPECT_NE(rig.cache->GetTextureBindlessSrvIndex(kFetch2D), kNull2D);
      }
    }
  }
}

TEST_F(D3D12TextureCacheTest, SetUpNamesEachObjectThatItCannotMake) {
  TextureRig rig;
  // The numbers count the device creations within Create, so an object added there shifts those
  // after it. The plain pipeline of a shader comes directly before its scaled one, which the scale
  // of 2 by 1 asks for.
  const std::pair<int, const char*> cases[] = {
      {1, "texture loading root signature"},
      {4, "texture loading pipeline for shader 1"},
      {5, "resolution-scaled texture loading pipeline for shader 1"},
      {44, "descriptor heap for null SRVs"}};
  for (const auto& [failing, object] : cases) {
    compat::FailDeviceCreation(failing);
    EXPECT_FALSE(
        D3D12TextureCache::Create(rig.registers, rig.shared_memory, 2, 1, rig.services, true));
    EXPECT_EQ(log_.lines().back(),
              std::string("error: D3D12TextureCache: Failed to create the ") + object);
  }
}

TEST_F(D3D12TextureCacheTest, TheFrontBufferIsAFlatTextureWithABase) {
  TextureRig rig({.scale_x = 2, .scale_y = 2});
  const auto request = [&](const GuestTexture& texture) {
    SetTextureFetch(rig.registers, *rig.cache, 0, texture.fetch());
    return rig.cache->RequestSwapTexture();
  };
  EXPECT_FALSE(request({.dimension = k3D}));
  EXPECT_FALSE(request({.max_level = 1, .base = 0}));

  // Z, Y, X and a constant 1 by its second number, of a format that the host has as R, B, G.
  const GuestTexture front{.format = k_6_5_5, .width = 40, .swizzle = 2 | 1 << 3 | 0 << 6 | 7 << 9};
  Resolve(rig, front);
  const auto swap = request(front);
  ASSERT_TRUE(swap);
  // The width reported is the guest's 40, while the resource has twice that at this scale.
  EXPECT_EQ(std::tuple(swap->width, swap->resource->GetDesc().Width), std::tuple(40, 80));
  EXPECT_EQ(swap->view.Format, DXGI_FORMAT_B5G6R5_UNORM);
  // Guest components go through the host's R, B, G order: 2 is found in 1, 1 in 2, and 0 stays.
  // The last number, 5, is how D3D12 encodes a forced 1.
  EXPECT_EQ(swap->view.Shader4ComponentMapping,
            D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(1, 2, 0, 5));
}

TEST_F(D3D12TextureCacheTest, SamplersFollowTheFetchConstantAndTheOverride) {
  using enum TextureFilter;
  using Parameters = D3D12TextureCache::SamplerParameters;
  // An override of 3 gives 4 to 1 and makes the mip filter linear, but only with mips, a linear
  // minification and no kBaseMap. 0 turns anisotropy off against the constant's own 8 to 1. With
  // -1 the constant decides: its 6 is brought down to 16 to 1, and point filters become linear.
  const struct {
    int line;
    const char* anisotropic_override;
    uint32_t max_level;
    TextureFilter min, mip;  // The instruction's; the constant says linear.
    AnisoFilter own, expected;
    bool min_linear, mip_linear;
  } cases[] = {
      {__LINE__, "3", 5, kUseFetchConst, kUseFetchConst, {}, AnisoFilter::kMax4To1, true, true},
      {__LINE__, "3", 5, kLinear, kPoint, {}, AnisoFilter::kMax4To1, true, true},
      {__LINE__, "3", 0, kLinear, kLinear, {}, {}, true, true},
      {__LINE__, "3", 5, kPoint, kLinear, {}, {}, false, true},
      {__LINE__, "3", 5, kLinear, kBaseMap, {}, {}, true, false},
      {__LINE__, "0", 5, kLinear, kPoint, AnisoFilter::kMax8To1, {}, true, false},
      {__LINE__, "-1", 5, kPoint, kPoint, AnisoFilter{6}, AnisoFilter::kMax16To1, true, true},
  };
  TextureRig rig;
  for (const auto& c : cases) {
    cvar::SetFlagByName("anisotropic_override", c.anisotropic_override);
    xenos::TextureFetchConstant fetch = GuestTexture{.max_level = c.max_level}.fetch();
    fetch.mag_filter = fetch.min_filter = fetch.mip_filter = kLinear;
    fetch.aniso_filter = c.own;
    fetch.clamp_x = xenos::ClampMode::kClampToHalfway;
    fetch.clamp_y = xenos::ClampMode::kMirrorClampToBorder;
    fetch.clamp_z = xenos::ClampMode::kClampToBorder;  // An axis that the texture does not have.
    fetch.border_color = 1;
    SetTextureFetch(rig.registers, *rig.cache, 7, fetch);
    const Parameters actual = rig.cache->GetSamplerParameters(
        {0, 7, kUseFetchConst, c.min, c.mip, AnisoFilter::kUseFetchConst});
    // X, Y and Z take three bits each from bit 0. Z gets the same 2 as X rather than its own
    // border mode. Minification is bit 12, mips bit 13, anisotropy starts at 14 and the base map
    // flag is bit 21.
    EXPECT_EQ(actual.value(), 2 | 3 << 3 | 2 << 6 | 1 << 11 | c.min_linear << 12 |
                                  c.mip_linear << 13 | static_cast<uint32_t>(c.expected) << 14 |
                                  (c.mip == kBaseMap) << 21)
        << c.line;
  }
}

// The strict device reports copies and views that do not fit; the sanitizers find the rest.
TEST_F(D3D12TextureCacheTest, SurvivesRandomFetchConstants) {
  for (const uint32_t scale : {1, 3}) {
    TextureRig rig({.bindless = scale == 1,
                    .scale_x = scale,
                    .scale_y = scale,
                    .faults = {.no_unaligned_block_textures = scale == 1}});
    // Part of the memory's end counts as drawn, so at scale 3 random textures there can meet
    // scaled data.
    rig.cache->MarkResolvedRange(kMemoryEnd - (64 << 10), 64 << 10, 2);
    const auto page = [&] {
      // Half of the pages are among the last 200 of memory and the others among the first four,
      // page 0 included, so that textures overlap and run into both ends.
      return rig.random() % 2 ? (kMemoryEnd >> 12) - 1 - rig.random() % 200 : rig.random() % 4;
    };
    for (int round = 0; round < testing::Rounds(500, 20000); ++round) {
      xenos::TextureFetchConstant::Words words;
      std::ranges::generate(words, std::ref(rig.random));
      auto fetch = xenos::TextureFetchConstant::FromWords(words);
      // One round in eight keeps its random type, to cover constants that are no textures.
      if (round % 8) fetch.type = xenos::FetchConstantType::kTexture;
      // Keeps the sizes small: for volumes five bits at 0 and 11 and six at 22, for others seven
      // at 0 and 13 and two at 26.
      fetch.size &=
          fetch.dimension == k3D ? 0x1F | 0x1F << 11 | 0x3F << 22 : 0x7F | 0x7F << 13 | 3 << 26;
      if (fetch.dimension == k1D) fetch.size &= 0x3FFF;
      // Leaves 0 to 11, so a pitch of zero and ones too small for the width occur as well.
      fetch.pitch_div32 %= 12;
      fetch.base_page = page();
      fetch.mip_page = page();
      rig.Bind(fetch);
      rig.cache->RequestSwapTexture();
      if (round % 50 == 0) {
        rig.services.ClearCaches();
        rig.NextFrame();
      }
    }
    rig.NextFrame();
    // After all that, an ordinary texture must still load correctly.
    EXPECT_EQ(Compare(rig, {}, rig.Store(GuestTexture{}.key())), "");
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
