// What comes back into guest memory, and when.
#include <gmock/gmock.h>
#include <orvane/system/memory.h>

#include <random>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/readback/readback_cache.h"
#include "graphics/d3d12/commands/readback/resolve_readback.h"
#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/d3d12/services/testing/test_services.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/same_elements.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::AnyOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using xenos::PrimitiveType;
using xenos::TextureFormat;

float FloatAt(TestBackend& gpu, uint32_t address) {
  return std::bit_cast<float>(uint32_t{gpu.arena().Word(address)});
}

// Use n writes the number n. After the second and the third, the GPU catches up.
struct Order {
  // The source line of the table row, which a failure prints, since the rows share one check.
  int line;
  std::vector<std::pair<std::string, std::string>> settings;
  // What the guest finds straight after use 1, 2 and so on up to 5.
  std::vector<uint32_t> seen;
};

// The pauses separate the two ways a fast mode can go: uses 3 and 4 find their predecessor
// finished, while use 5 follows use 4 without a pause.
std::vector<uint32_t> Observe(TestBackend& gpu, const std::function<uint32_t(uint32_t)>& use) {
  std::vector<uint32_t> seen;
  for (uint32_t n = 1; n <= 5; ++n) {
    seen.push_back(use(n));
    if (n == 2 || n == 3) gpu.Settle();
  }
  return seen;
}

TEST(Readback, ResolvesComeBackInTheOrderOfTheirMode) {
  // In the fast row, use 1 has no predecessor and waits, 2 gets the 1 which that wait completed, 3
  // and 4 get 2 and 3 after the pauses, and 5 finds copy 4 still in flight, so it waits and gets
  // its own. In the row of some, the first result stays, as later copies are recorded but not
  // read.
  const Order cases[] = {{__LINE__, {{"readback_resolve", "none"}}, {0, 0, 0, 0, 0}},
                         {__LINE__, {{"readback_resolve", "full"}}, {1, 2, 3, 4, 5}},
                         {__LINE__, {{"readback_resolve", "some"}}, {1, 1, 1, 1, 1}},
                         {__LINE__, {{"readback_resolve", "fast"}}, {1, 1, 2, 3, 5}}};
  for (const Order& order : cases) {
    TestBackend gpu({.settings = order.settings});
    const cmd::Texture texture = gpu.arena().Allocate({.width = 64, .height = 64});
    // Colour 1 is there for the first resolve. Use n then copies the colour it finds and clears to
    // n + 1, which the next use will find.
    gpu.Run(gpu.NewStream().Set(cmd::Target{}).Clear(1));
    EXPECT_EQ(Observe(gpu,
                      [&](uint32_t n) {
                        gpu.Run(gpu.NewStream().Resolve(texture, {.color_clear = n + 1}));
                        return gpu.arena().ReadTexels(texture).back();
                      }),
              order.seen)
        << order.line;
  }
}

TEST(Readback, AResolveComesBackThoughTheGameHasJustWrittenBesideIt) {
  for (BackendOptions options :
       {BackendOptions{},
        {.scale_x = 2, .scale_y = 2},
        {.bindless = false, .interlock = true, .scale_x = 1, .scale_y = 3}}) {
    // With none, the run below brings nothing back, so the texels can reach the guest through the
    // explicit ReadBack() alone.
    options.settings = {{"readback_resolve", "none"}};
    TestBackend gpu(options);
    // A quarter of its page.
    const cmd::Texture texture =
        gpu.arena().Allocate({.width = 32, .height = 32, .format = TextureFormat::k_8});
    const std::span<uint8_t> page = gpu.arena().Bytes(texture.address, 4096);
    // The 32 x 32 texels of one byte fill bytes 0 to 1023, so this is the first byte past them.
    page[1024] = 1;
    gpu.Run(BeginScene(gpu.arena()).Clear(0x22222222).Resolve(texture));
    // Written after the resolve, this puts the GPU's copy of the page out of date. A readback that
    // requested the range first would upload the page and lose the resolved texels, which the
    // guest does not have yet.
    page[2048] = 2;
    gpu.OnGpuThread([&] {
      TestCommandProcessor& backend = gpu.backend();
      D3D12SharedMemory& shared_memory = *backend.caches().shared_memory;
      ResolveReadback readback(backend, shared_memory, *backend.caches().textures, gpu.memory());
      ASSERT_TRUE(backend.BeginSubmission(true));
      readback.ReadBack(
          *draw_util::GetResolveInfo(gpu.registers(), gpu.memory(), backend.trace_writer(), {}),
          ReadbackResolveMode::kFull);
      EXPECT_THAT(gpu.arena().ReadTexels<uint8_t>(texture), Each(0x22)) << options;
      // And the GPU sees whatever the game writes there.
      page[0] = page[3072] = 3;
      // The whole page has to agree now: the resolved texels, the marks at 1024, 2048 and 3072,
      // and the new byte 0, which replaces a texel. This fails if the readback leaves the page
      // looking up to date when it is not.
      ASSERT_TRUE(backend.BeginSubmission(true) &&
                  shared_memory.RequestRange(texture.address, 4096));
      shared_memory.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
      EXPECT_THAT(DownloadBuffer(backend, shared_memory.GetBuffer(), texture.address, 4096),
                  ElementsAreArray(page))
          << options;
    });
  }
}

TEST(Readback, ExportsComeBackInTheOrderOfTheirMode) {
  // The last row sets nothing and expects the fast order, so exports come back in the fast mode by
  // default.
  const Order cases[] = {{__LINE__, {{"readback_memexport", "false"}}, {0, 0, 0, 0, 0}},
                         {__LINE__, {{"readback_memexport_fast", "false"}}, {1, 2, 3, 4, 5}},
                         {__LINE__, {}, {1, 1, 2, 3, 5}}};
  for (const Order& order : cases) {
    TestBackend gpu({.settings = order.settings});
    const uint32_t address = gpu.arena().Allocate(4096, 4096);
    gpu.Run(SetExportStream(
        BeginScene(gpu.arena()).LoadShader(ShaderType::kVertex, ExportingVertexShader()), 0,
        address, 1));
    EXPECT_EQ(Observe(gpu,
                      [&](uint32_t n) {
                        // The stream stays set for all five draws, so they export to the same 16
                        // bytes. The number travels in the fourth component, at byte 12.
                        gpu.Run(gpu.NewStream().DrawVertices(
                            {{{}, {0, 0, 0, static_cast<float>(n)}}}, PrimitiveType::kPointList));
                        return static_cast<uint32_t>(FloatAt(gpu, address + 12));
                      }),
              order.seen)
        << order.line;
  }
}

// A buffer that was never filled holds the strict device's filler.
TEST(Readback, WhateverCreationFailsTheGuestGetsTheResultOrNothing) {
  for (const char* is_fast : {"false", "true"}) {
    bool has_lacked_allocator = false;
    // From round to round a later creation fails, on a fresh backend, so the failure moves through
    // what the run creates. The round in which FailDeviceCreation(0) returns false ends the
    // search.
    for (int failing = 1;; ++failing) {
      TestBackend gpu({.settings = {{"readback_memexport_fast", is_fast}}});
      const uint32_t address = gpu.arena().Allocate(4096, 4096);
      const cmd::Texture texture = gpu.arena().Allocate({.width = 8, .height = 8});
      // Built before the failures begin. The resolve is added below, so that both kinds of
      // readback meet the failure in one run.
      cmd::Stream uses = gpu.NewStream().LoadShader(ShaderType::kVertex, ExportingVertexShader());
      SetExportStream(uses, 0, address, 1).DrawVertices({{{}, {1}}}, PrimitiveType::kPointList);
      // The device has yet to run this, so the next submission needs an allocator of its own.
      gpu.Configure("readback_resolve", "none");
      gpu.Run(BeginScene(gpu.arena()));
      gpu.Configure("readback_resolve", "full");

      const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
      compat::FailDeviceCreation(failing);
      gpu.Run(uses.Resolve(texture));
      if (!compat::FailDeviceCreation(0)) break;
      has_lacked_allocator |= ::testing::Value(
          log.lines(), ::testing::Contains("error: Failed to create a command allocator"));
      // Guest memory holds 0 in both places beforehand, and 1 and 0xFF000000 are the finished
      // results. A third value would be bytes that no copy has filled in.
      EXPECT_THAT(FloatAt(gpu, address), AnyOf(0, 1)) << failing;
      EXPECT_THAT(gpu.arena().ReadTexels(texture)[0], AnyOf(0, 0xFF000000)) << failing;
    }
    // Proves that the rounds did reach an allocator; otherwise the unfinished submission above
    // would have served no purpose.
    EXPECT_TRUE(has_lacked_allocator);
  }
}

TEST(Readback, OldBytesOfOneExportStreamNeverLandInAnother) {
  TestBackend gpu;
  // Three neighbouring pages. Draw 1 exports to a and b, draw 2 to a and c, in equal sizes, so
  // bytes kept from draw 1 would fit draw 2 and put a 1 into c.
  const uint32_t a = gpu.arena().Allocate(3 * 4096, 4096), b = a + 4096, c = b + 4096;
  cmd::Stream stream =
      BeginScene(gpu.arena()).LoadShader(ShaderType::kVertex, ExportingVertexShader(2));
  SetExportStream(stream, 0, a, 1);
  SetExportStream(stream, 1, b, 1).DrawVertices({{{}, {1}}}, PrimitiveType::kPointList);
  SetExportStream(stream, 1, c, 1).DrawVertices({{{}, {2}}}, PrimitiveType::kPointList);
  gpu.Run(stream);
  // b keeps the 1 of the first draw, as the second does not export there. a is 2 although the fast
  // mode is on, because a previous result with other ranges does not count.
  EXPECT_THAT((std::array{FloatAt(gpu, a), FloatAt(gpu, b), FloatAt(gpu, c)}),
              ElementsAre(2, 1, 2));
}

TEST(Readback, IndexedDrawsExportWithAndWithoutPixels) {
  for (const BackendOptions& options : AllBackends()) {
    TestBackend gpu(options);
    for (const bool is_culled : {false, true}) {
      const uint32_t address = gpu.arena().Allocate(4096, 4096);
      cmd::Stream stream =
          BeginScene(gpu.arena()).LoadShader(ShaderType::kVertex, ExportingVertexShader());
      // In the second round both faces are culled, so no pixel follows, but the vertex shader must
      // still run and export.
      gpu.Run(SetExportStream(stream, 0, address, 4)
                  .Set(cmd::Rasterizer{.cull_front = is_culled, .cull_back = is_culled})
                  .DrawIndexed({{{}, {5}}, {{}, {6}}, {{}, {7}}, {{}, {8}}}, {3, 0, 2}));
      // The index picks the element: 3, 0 and 2 fill theirs with 8, 5 and 7, and element 1, which
      // no index names, stays 0. An element takes 16 bytes.
      for (uint32_t i = 0; i < 4; ++i)
        EXPECT_EQ(FloatAt(gpu, address + i * 16), i == 1 ? 0 : 5 + i) << options;
    }
  }
}

// The shader forms its export address as r0.x * c0 + c1. As c0 is (0, 1, 0, 0) and c1 holds the
// stream, r0.x ends up as the index of the element, and r0 as a whole is the data.
TEST(Readback, PixelsExportWithoutWritingAColour) {
  using namespace ucode;
  // The interpolator is the number of the element, and its value.
  const cmd::Words pixel_shader =
      Program({Alloc(AllocKind::kMemExport),
               ExecEnd({Alu(Vector(AluVectorOpcode::kMad, ExportAddress(), R(0, "x"), C(0), C(1))),
                        Move(ExportData(0), R(0))})});
  for (const BackendOptions& options : AllBackends()) {
    TestBackend gpu(options);
    const uint32_t address = gpu.arena().Allocate(4096, 4096);
    const auto stream_words = cmd::ExportStream{address, 3}.Words();
    std::vector<cmd::Vertex> boxes = Box({0, 0, 1, 1}, {0, 5});
    for (const auto& more : {Box({9, 9, 9, 9}, {1, 6}), Box({3, 3, 4, 4}, {2, 7})})
      boxes.insert(boxes.end(), more.begin(), more.end());
    // In the float bank the constants of the pixel shader follow the 256 of the vertex shader, at
    // four words each, so (256 + 1) * 4 is where its c1 begins.
    gpu.Run(BeginScene(gpu.arena())
                .LoadShader(ShaderType::kPixel, pixel_shader)
                .SetConstants(ShaderType::kPixel, 0, {{0, 1, 0, 0}})
                .SetConstants(cmd::Bank::kFloat, (256 + 1) * 4,
                              {stream_words.begin(), stream_words.end()})
                .DrawVertices(boxes, PrimitiveType::kRectangleList));
    // The value sits in the second component, so element n is read at byte 16 * n + 4, which gives
    // 4, 20 and 36.
    EXPECT_THAT((std::array{FloatAt(gpu, address + 4), FloatAt(gpu, address + 20),
                            FloatAt(gpu, address + 36)}),
                ElementsAre(5, 0, 7))
        << options << ": the second box covers no pixel";
  }
}

TEST(Readback, AnExportWithoutARangeClaimsAllMemory) {
  if (!testing::Rounds(0, 1)) GTEST_SKIP() << "It uploads 512 MiB";
  TestBackend gpu;
  std::pair<uint32_t, uint32_t> written;
  SharedMemory& memory = *gpu.backend().caches().shared_memory;
  // The callback captures nothing, so the result goes out through the context pointer, and the
  // watch has to be removed before that variable goes. Writes by the processor are passed over; of
  // those by the GPU, the last is kept.
  const auto watch = memory.RegisterGlobalWatch(
      [](const SharedMemory::Lock&, void* context, uint32_t first, uint32_t last, bool by_gpu) {
        if (by_gpu) *static_cast<decltype(written)*>(context) = {first, last};
      },
      &written);
  // The shader exports although no stream has been set, so its constants do not tell where the
  // writes go.
  gpu.Run(BeginScene(gpu.arena())
              .LoadShader(ShaderType::kVertex, ExportingVertexShader())
              .DrawVertices({{}}, PrimitiveType::kPointList));
  memory.UnregisterGlobalWatch(watch);
  // The watch reports the last byte itself, not the one after it, hence the - 1.
  EXPECT_EQ(written, std::pair(0u, SharedMemory::kBufferSize - 1));
}

TEST(Readback, TooManyRangesAreDroppedWithTheirCopiesInFlight) {
  TestBackend gpu({.settings = {{"readback_resolve", "some"}}});
  const cmd::Texture frame = gpu.arena().Allocate({.width = 8, .height = 8});
  std::vector<cmd::Texture> textures(300, frame);
  for (cmd::Texture& texture : textures) texture = gpu.arena().Allocate(frame);
  // The first resolve copies the colour from before the clear, so textures[0] gets the old one,
  // and in this mode nothing later replaces it. That makes 299 of 300 when no range has an entry
  // yet.
  const auto count_written = [&](uint32_t color) {
    cmd::Stream stream =
        gpu.NewStream().Set(cmd::Target{}).Resolve(textures[0], {.color_clear = color});
    // The second pass records copies that nothing waits for, so they can still be in flight when
    // the frame after the swap drops their entries.
    for (int pass = 0; pass < 2; ++pass) {
      for (const cmd::Texture& texture : textures) stream.Resolve(texture);
    }
    gpu.Run(stream.Swap(frame));
    return std::ranges::count_if(
        textures, [&](const auto& texture) { return gpu.arena().ReadTexels(texture)[0] == color; });
  };
  EXPECT_EQ(count_written(1), 299);
  // The 300 entries were cut to 256, so 44 ranges are new again and read 2. If textures[0] is
  // among them, it gets the 1 from before the clear, which leaves 43; the map's order decides.
  EXPECT_THAT(count_written(2), AnyOf(43, 44)) << "only those that were dropped are read again";
  // An entry outlives its last use by 60 frames, so 61 swaps age out all of them and the next
  // count starts afresh.
  for (int i = 0; i < 61; ++i) gpu.Run(gpu.NewStream().Swap(frame));
  EXPECT_EQ(count_written(3), 299);
}

TEST(Readback, SizesAreRoundedInGrowingSteps) {
  // 700 KiB takes three steps of 256 KiB, 3.5 MiB goes up to the next whole MiB, and from 4 MiB on
  // the step is 16 MiB.
  EXPECT_EQ(RoundReadbackSize(700 << 10), 768u << 10);
  EXPECT_EQ(RoundReadbackSize(3584 << 10), 4u << 20);
  EXPECT_EQ(RoundReadbackSize(5 << 20), 16u << 20);
}

// Random pixels, resolved from areas at and off the origin in every byte order, with the bytes of
// those areas only.
std::vector<std::vector<uint8_t>> ResolveNoise(BackendOptions options) {
  constexpr uint32_t kSize = 256;
  TestBackend gpu(options);
  // The fixed seed gives the same noise in each call, so that the results of two backends can be
  // compared.
  std::mt19937 random(3);
  std::vector<uint32_t> noise(kSize * kSize);
  std::ranges::generate(noise, std::ref(random));
  // Three corners define the rectangle. Its 64 units span the whole target of 256 pixels, and its
  // values run from 0 to 1 as texture coordinates, so pixels and texels match one to one.
  std::vector<cmd::Vertex> screen = Box({0, 0, 64, 64}, {});
  screen[1].value = {1, 0};
  screen[2].value = {0, 1};
  gpu.Run(BeginScene(gpu.arena(), {kSize, kSize})
              .LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(1))
              .Set(gpu.arena().PutTexture({.width = kSize, .height = kSize}, noise), 1)
              .DrawVertices(screen, PrimitiveType::kRectangleList));

  std::vector<std::vector<uint8_t>> results;
  for (uint32_t endian = 0; endian < 6; ++endian) {
    for (const TextureFormat format : {TextureFormat::k_8, TextureFormat::k_8_8,
                                       TextureFormat::k_8_8_8_8, TextureFormat::k_16_16_16_16}) {
      for (const cmd::Rectangle area : {cmd::Rectangle{0, 0, kSize, kSize},
                                        {0, 0, 8, 8},
                                        {40, 104, 112, 120},
                                        {168, 200, 248, 240}}) {
        const cmd::Texture texture =
            gpu.arena().Allocate({.width = kSize, .height = kSize, .format = format, .endian = {}});
        // The byte order is given to the resolve alone. The texture is read without one, so that
        // the bytes are compared as they lie in memory.
        cmd::Texture destination = texture;
        destination.endian = xenos::Endian{endian};
        gpu.Run(gpu.NewStream().Resolve(destination, {.area = area}));
        const std::vector<uint8_t> bytes = gpu.arena().ReadTexels<uint8_t>(texture);
        // Bytes per pixel: the 65536 pixels take 524288 bytes in k_16_16_16_16, which gives 8.
        const int32_t pixel = static_cast<int32_t>(bytes.size() / noise.size());
        std::vector<uint8_t>& inside = results.emplace_back();
        for (int32_t y = area.top; y < area.bottom; ++y) {
          const auto row = bytes.begin() + y * int32_t{kSize} * pixel;
          inside.insert(inside.end(), row + area.left * pixel, row + area.right * pixel);
        }
      }
    }
  }
  // Result 8 is byte order 0, the third format and the first area (0 * 16 + 2 * 4 + 0), that is
  // k_8_8_8_8 over the whole image, and has to be the noise itself. Without this check, two
  // backends that are wrong in the same way would pass as equal.
  EXPECT_EQ(std::memcmp(results[8].data(), noise.data(), results[8].size()), 0) << options;
  return results;
}

TEST(Readback, ScaledResolvesEqualUnscaledOnes) {
  const auto expected = ResolveNoise({});
  const BackendOptions cases[] = {{.scale_x = 2, .scale_y = 2},
                                  {.bindless = false,
                                   .interlock = true,
                                   .scale_x = 3,
                                   .scale_y = 2,
                                   .settings = {{"readback_resolve_half_pixel_offset", "false"}}}};
  for (const BackendOptions& options : cases) {
    const auto scaled = ResolveNoise(options);
    // Case i is byte order i / 16, format i / 4 % 4 and area i % 4: 37, for instance, is byte
    // order 2, k_8_8 and the 8 x 8 area.
    for (size_t i = 0; i < expected.size(); ++i)
      EXPECT_TRUE(scaled[i] == expected[i]) << options << ", case " << i;
  }
}

TEST(Readback, AResolveChangesNoPixelsButItsOwn) {
  constexpr int32_t kWidth = 104, kHeight = 72;
  std::mt19937 random(5);
  const auto pick = [&](uint32_t count) { return static_cast<int32_t>(random() % count); };
  for (const char* mode : {"fast", "some", "full"}) {
    for (uint32_t scale = 1; scale <= 4; ++scale) {
      TestBackend gpu(
          {.scale_x = scale, .scale_y = scale, .settings = {{"readback_resolve", mode}}});
      gpu.Run(BeginScene(gpu.arena(), {kWidth, kHeight}));
      for (const TextureFormat format : {TextureFormat::k_8, TextureFormat::k_8_8,
                                         TextureFormat::k_8_8_8_8, TextureFormat::k_16_16_16_16}) {
        const bool is_3d = pick(4) == 0;
        const cmd::Texture texture = gpu.arena().Allocate(
            {.width = kWidth,
             .height = kHeight,
             .format = format,
             .dimension = is_3d ? TextureDimension::k3D : TextureDimension::k2D,
             .depth = is_3d ? 4u : 1u});
        const int32_t x = pick(6), y = pick(5), slice = is_3d ? pick(4) : 0;
        // The right edge is at most 8 * (5 + 1 + 6) = 96 and the bottom at most 8 * (4 + 1 + 3) =
        // 64, so the area stays inside the 104 x 72 image and leaves pixels outside it to check.
        // It is 8 x 8 at the least.
        const cmd::Rectangle area = {8 * x, 8 * y, 8 * (x + 1 + pick(7)), 8 * (y + 1 + pick(4))};
        for (int frame = 0; frame < 4; ++frame) {
          // Read for its size alone, as random bytes replace the contents. They are new in each
          // frame, so a copy that brought back too much of an older buffer would show.
          std::vector<uint8_t> texels = gpu.arena().ReadTexels<uint8_t>(texture);
          std::ranges::generate(texels, [&] { return static_cast<uint8_t>(random()); });
          gpu.arena().WriteTexels(texture, std::as_bytes(std::span(texels)));
          gpu.Run(gpu.NewStream().Resolve(texture,
                                          {.area = area, .slice = static_cast<uint32_t>(slice)}));
          // Settling at random lets the fast mode meet previous copies that are surely finished as
          // well as ones that may not be.
          if (pick(2)) gpu.Settle();

          const std::vector<uint8_t> found = gpu.arena().ReadTexels<uint8_t>(texture);
          const auto size = static_cast<int32_t>(found.size() / (kWidth * kHeight * texture.depth));
          int32_t changed = 0;
          for (int32_t i = 0; i < std::ssize(found); ++i) {
            // From byte to texel to place: with 2 bytes per texel, byte 15610 is texel 7805, in
            // column 5 of row 75, and with 72 rows to a slice that is row 3 of slice 1.
            const int32_t column = i / size % kWidth, row = i / size / kWidth % kHeight;
            const bool is_inside = column >= area.left && column < area.right && row >= area.top &&
                                   row < area.bottom && i / size / kWidth / kHeight == slice;
            changed += !is_inside && found[i] != texels[i];
          }
          ASSERT_EQ(changed, 0) << mode << ", scale " << scale << ", format "
                                << static_cast<int>(format) << ", 3D " << is_3d << ", frame "
                                << frame;
        }
      }
    }
  }
}

TEST(Readback, ScaledDepthComesBackWhateverFormatTheRegisterNames) {
  TestBackend gpu({.scale_x = 2, .scale_y = 2});
  gpu.Run(BeginScene(gpu.arena())
              .Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kAlways})
              .DrawVertices(Box({1, 0, 2, 64}, {}, 0), PrimitiveType::kRectangleList));
  // Depth fills the upper 24 bits and stencil the lower 8. The box has put depth 0 into column 1,
  // and the rest keeps the farthest depth, 0xFFFFFF, with stencil 0.
  std::vector<uint32_t> expected(64 * 64, 0xFFFFFF00);
  for (uint32_t y = 0; y < 64; ++y) expected[y * 64 + 1] = 0;
  for (const TextureFormat named :
       {TextureFormat::k_24_8, TextureFormat::k_8, TextureFormat::k_32_32_32_32_FLOAT}) {
    const cmd::Texture texture = gpu.arena().Allocate({.width = 64, .height = 64});
    // The texture has 4 bytes per texel, as the depth does. k_8 would make that 1 and
    // k_32_32_32_32_FLOAT 16, so a readback that went by the named format would stop short or run
    // on.
    cmd::Texture destination = texture;
    destination.format = named;
    gpu.Run(gpu.NewStream().Resolve(destination, {.source = cmd::Copy::kDepth}));
    EXPECT_TRUE(gpu.arena().ReadTexels(texture) == expected) << static_cast<int>(named);
  }
}

TEST(Readback, ReachesTheEndOfMemoryAndNoFurther) {
  constexpr uint32_t kEnd = SharedMemory::kBufferSize;
  for (const uint32_t scale : {1u, 3u}) {
    TestBackend gpu({.scale_x = scale, .scale_y = scale});
    const auto last_word = [&] {
      return *reinterpret_cast<const be_u32*>(
          gpu.memory().TranslatePhysical(memory::PhysicalAddress{kEnd - 4}));
    };
    // At 4 bytes per pixel the first resolve needs 16 KiB and would run 12 KiB past the end, while
    // the second fills the last 4 KiB exactly and so covers the last word.
    gpu.Run(BeginScene(gpu.arena())
                .Resolve({.width = 64, .height = 64, .address = kEnd - 4096})
                .Resolve({.width = 32, .height = 32, .address = kEnd - 4096}));
    EXPECT_EQ(last_word(), 0xFF000000) << scale;

    cmd::Stream stream = gpu.NewStream().LoadShader(ShaderType::kVertex, ExportingVertexShader());
    // One element of 16 bytes ends where memory ends, and two would go 16 bytes beyond. The 1 in
    // the fourth component belongs in the last word, at kEnd - 4.
    for (const uint32_t element_count : {1u, 2u}) {
      SetExportStream(stream, 0, kEnd - 16, element_count)
          .DrawVertices({{{}, {0, 0, 0, 1}}}, PrimitiveType::kPointList);
    }
    gpu.Run(stream);
    EXPECT_EQ(last_word(), std::bit_cast<uint32_t>(1.0f)) << scale;
  }
}

// A tall resolve into a wide texture reaches over 17 MiB, which come down in several pieces.
TEST(Readback, AScaledResolveComesBackFromAllOfALongRange) {
  TestBackend gpu({.scale_x = 2, .scale_y = 1});
  // The pitch makes the length: 8192 x 544 pixels of 4 bytes are 17 MiB, of which the resolve
  // writes just 8 columns.
  const cmd::Texture texture = gpu.arena().Allocate({.width = 8, .height = 544, .pitch = 8192});
  gpu.Run(BeginScene(gpu.arena(), {texture.width, texture.height}).Resolve(texture));
  EXPECT_THAT(gpu.arena().ReadTexels(texture), Each(0xFF000000));
}

// Where pixels have their centres at whole numbers, a rectangle begins in the middle of its first
// pixel, and the upper left host pixel of that still shows its neighbour.
TEST(Readback, RectanglesComeBackWithoutASeamAtEveryResolution) {
  // 13 squares of 5 pixels cover 65, enough for the 64 of the target.
  constexpr int32_t kEdge = 5, kColumns = 64 / kEdge + 1;
  // Red, green and blue, unlike those of the squares around it.
  const auto colors_of = [](int32_t column, int32_t row) { return 1 + (column + 3 * row) % 7; };
  std::vector<cmd::Vertex> squares;
  for (int32_t i = 0; i < kColumns * kColumns; ++i) {
    const int32_t x = i % kColumns, y = i / kColumns, colors = colors_of(x, y);
    const auto value = [&](int32_t bit) { return static_cast<float>(colors >> bit & 1); };
    const cmd::Rectangle area = {x * kEdge, y * kEdge, (x + 1) * kEdge, (y + 1) * kEdge};
    for (const cmd::Vertex& corner : Box(area, {value(0), value(1), value(2), 1}))
      squares.push_back(corner);
  }
  std::vector<uint32_t> expected;
  for (int32_t i = 0; i < 64 * 64; ++i) {
    const int32_t colors = colors_of(i % 64 / kEdge, i / 64 / kEdge);
    // Bit 0 is red, bit 1 green and bit 2 blue, as in the vertex values: 5 gives 0xFFFF00FF.
    expected.push_back(0xFF000000 | (colors >> 2) * 0xFF0000 | (colors >> 1 & 1) * 0xFF00 |
                       (colors & 1) * 0xFF);
  }
  for (const auto& [x, y] : {std::pair(1u, 1u), {2, 2}, {3, 3}, {4, 4}, {1, 2}, {4, 3}}) {
    for (const bool interlock : {false, true}) {
      const BackendOptions options = {.interlock = interlock, .scale_x = x, .scale_y = y};
      TestBackend gpu(options);
      const cmd::Texture texture = gpu.arena().Allocate({.width = 64, .height = 64});
      // Both conventions have to give the same picture, so the expected pixels do not depend on
      // this.
      for (const bool is_at_halves : {false, true}) {
        gpu.Run(BeginScene(gpu.arena())
                    .Set(cmd::PixelCenter{is_at_halves})
                    .DrawVertices(squares, PrimitiveType::kRectangleList)
                    .Resolve(texture));
        EXPECT_TRUE(testing::SameElements(gpu.arena().ReadTexels(texture), expected))
            << options << ", centres at halves " << is_at_halves;
      }
    }
  }
}

TEST(Readback, TheHalfPixelOffsetTakesTheMiddleHostPixel) {
  // The box below is measured in 192 units across, one for each host pixel at this scale. Its
  // corner (16, 7) is (3 * 5 + 1, 3 * 2 + 1), the middle one of the nine host pixels that make up
  // pixel (5, 2).
  TestBackend gpu({.scale_x = 3, .scale_y = 3});
  const cmd::Texture texture = gpu.arena().Allocate({.width = 64, .height = 64});
  // Only the middle of pixel (5, 2).
  gpu.Run(
      BeginScene(gpu.arena())
          .DrawVertices(Box({16, 7, 17, 8}, {1, 1, 1, 1}, 0, 192), PrimitiveType::kRectangleList));
  for (const bool takes_middle : {false, true}) {
    gpu.Configure("readback_resolve_half_pixel_offset", takes_middle ? "true" : "false");
    // Nothing is drawn or cleared between the rounds, so they differ by the setting alone. Without
    // the offset, the resolve takes a host pixel that the box has left black.
    gpu.Run(gpu.NewStream().Resolve(texture));
    std::vector<uint32_t> expected(64 * 64, 0xFF000000);
    if (takes_middle) expected[2 * 64 + 5] = 0xFFFFFFFF;
    EXPECT_EQ(gpu.arena().ReadTexels(texture), expected);
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
