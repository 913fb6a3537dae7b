// A picture at a higher resolution, averaged back, is the one at the guest's own, but for its
// edges.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <random>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace orvane::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;
using xenos::TextureFormat;

constexpr uint32_t kSize = 64;                                  // Of all pictures.
using Picture = std::array<std::array<int, 4>, kSize * kSize>;  // The sums of each pixel's colors.

// What a scene shows last, in the resolution of the guest.
Picture Show(const BackendOptions& options, void (*scene)(TestBackend& gpu)) {
  TestBackend gpu(options);
  scene(gpu);
  EXPECT_EQ(gpu.backend().failed_draws, 0u);
  const TestBackend::Picture shown = gpu.Presented();
  EXPECT_EQ(shown.width, kSize * options.scale_x);
  EXPECT_EQ(shown.height, kSize * options.scale_y);
  // Starts at zero, as the loop only adds. At a scale of 4 a sum reaches 16 * 255 = 4080 at most.
  Picture sums{};
  for (uint32_t i = 0; i < shown.pixels.size(); ++i) {
    // Maps a shown pixel to the guest pixel that it is part of. At a scale of 2 the picture is 128
    // wide, so pixel 131 is x = 3 and y = 1, which both halve to guest pixel (1, 0).
    const uint32_t x = i % shown.width / options.scale_x, y = i / shown.width / options.scale_y;
    for (uint32_t c = 0; c < 4; ++c) sums[y * kSize + x][c] += shown.pixels[i] >> 8 * c & 0xFF;
  }
  return sums;
}

// Whether all the neighbours have the same color.
bool IsInsideAnArea(const Picture& picture, uint32_t x, uint32_t y) {
  // Border pixels go first, since the loop below would leave the picture for them.
  if (x == 0 || y == 0 || x == kSize - 1 || y == kSize - 1) return false;
  for (uint32_t i = 0; i < 9; ++i) {
    // Goes through the 3 x 3 square around the pixel. Adding before subtracting 1 keeps the
    // unsigned sums from wrapping, as x and y are at least 1 here.
    if (picture[(y + i / 3 - 1) * kSize + x + i % 3 - 1] != picture[y * kSize + x]) return false;
  }
  return true;
}

// Runs the scene once at the guest's resolution and then at 2, 3 and 4 times that, each with
// another way of binding or blending. Pixels next to another color are left out, because a finer
// grid rightly puts edges elsewhere.
void ExpectOnePictureAtEveryResolution(void (*scene)(TestBackend& gpu)) {
  const Picture expected = Show({}, scene);
  for (BackendOptions options : {BackendOptions{.scale_x = 2, .scale_y = 2},
                                 BackendOptions{.interlock = true, .scale_x = 3, .scale_y = 3},
                                 BackendOptions{.bindless = false, .scale_x = 4, .scale_y = 4}}) {
    const Picture scaled = Show(options, scene);
    const int area = static_cast<int>(options.scale_x * options.scale_y);
    uint32_t compared = 0, wrong = 0;
    for (uint32_t i = 0; i < expected.size(); ++i) {
      if (!IsInsideAnArea(expected, i % kSize, i / kSize)) continue;
      ++compared;
      for (uint32_t c = 0; c < 4; ++c) {
        // No tolerance: a channel of 200 must add up to exactly 1800 at a scale of 3.
        if (scaled[i][c] == expected[i][c] * area) continue;
        ++wrong;
        // A pixel counts once, however many of its channels differ.
        break;
      }
    }
    // Of 62 * 62 = 3844 pixels off the border. Without it, a scene with no even areas would pass
    // with nothing compared.
    EXPECT_GT(compared, 500u);
    EXPECT_EQ(wrong, 0u) << options << ", of " << compared << " pixels";
  }
}

std::vector<uint32_t> RandomColors(size_t count) {
  // The fixed seed matters: the scene runs anew for each resolution and must write the same colors
  // every time.
  std::mt19937 random(1);
  std::vector<uint32_t> colors(count);
  std::ranges::generate(colors, [&] { return static_cast<uint32_t>(random()) | 0xFF000000; });
  return colors;
}

template <typename T>
void Write(TestBackend& gpu, const cmd::Texture& texture, const std::vector<T>& texels) {
  // A T is what the format stores as one unit: a word for plain texels, an array of words for a
  // compressed block.
  gpu.arena().WriteTexels(texture, std::as_bytes(std::span(texels)));
}

// Fills the target with the part of texture 1 that begins at its corner, in this depth.
cmd::Stream DrawTexture(TestBackend& gpu, const cmd::Texture& texture, float width = 1,
                        float depth = 0, cmd::PixelCenter center = {}) {
  // Games with centres at whole numbers look for texels there too, or somewhat further.
  const float first = center.is_at_halves ? 0 : 0.125f / kSize;
  // With centres at whole numbers, first is 1/512, an eighth of a texel in a picture of 64.
  // Samples then fall inside a texel and not on the line between two.
  std::vector<cmd::Vertex> screen = Box({0, 0, kSize, kSize}, {first, first, depth, 0});
  // Box gives its three corners the same value. Corner 1 now reaches the far side in x and corner
  // 2 in y, and the rectangle list derives the fourth.
  screen[1].value[0] = screen[2].value[1] = first + width;
  cmd::Stream stream = BeginScene(gpu.arena());
  stream.Set(center)
      .LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(1, texture.dimension))
      .Set(texture, 1)
      .DrawVertices(screen, PrimitiveType::kRectangleList);
  return stream;
}

// Textures as a game lays them out: one after the other, without a gap.
class Neighbours {
 public:
  explicit Neighbours(TestBackend& gpu) : next_(gpu.arena().Allocate(4 << 20, 4096)) {}

  cmd::Texture Place(cmd::Texture texture) {
    texture.address = next_;
    const xenos::FormatInfo& format = xenos::GetFormatInfo(texture.format);
    const auto tiles = [](uint32_t texels, uint32_t unit) { return (texels / unit + 31) / 32; };
    // Sizes are rounded up to tiles of 32 x 32 blocks. A texture of 16 x 16 with 4 bytes a texel
    // thus still takes a whole tile of 4096 bytes, and the next one begins right after it.
    next_ += tiles(texture.width, format.block_width) * tiles(texture.height, format.block_height) *
             texture.depth * 1024 * format.block_width * format.block_height *
             format.bits_per_pixel / 8;
    return texture;
  }

 private:
  uint32_t next_;
};

constexpr cmd::Texture kPicture = {.width = kSize, .height = kSize};

// The picture is resolved to the memory straight after the table. If the resolve claimed too much
// at a higher resolution, the table would be read from there in the second frame, which is why
// there are two.
template <uint32_t kEdge>
void ShowThroughAColorTable(TestBackend& gpu) {
  Neighbours memory(gpu);
  const cmd::Texture table = memory.Place(
      {.width = kEdge, .height = kEdge, .dimension = TextureDimension::k3D, .depth = kEdge});
  const cmd::Texture picture = memory.Place(kPicture);
  Write(gpu, table, RandomColors(kEdge * kEdge * kEdge));
  for (int frame = 0; frame < 2; ++frame) {
    // Shows 16 texels over 64 pixels, so each is 4 wide and has 4 inner pixels to compare: 16 * 16
    // * 4 = 1024. A depth of 0.99 takes the last slice, such as 15 of 16 (0.99 * 16 = 15.84), the
    // nearest to the picture.
    gpu.Run(DrawTexture(gpu, table, 16.0f / kEdge, 0.99f).Resolve(picture).Swap(picture));
  }
}

TEST(Resolutions, AColorTableBeforeThePicture) {
  ExpectOnePictureAtEveryResolution(ShowThroughAColorTable<16>);
  ExpectOnePictureAtEveryResolution(ShowThroughAColorTable<32>);
  ExpectOnePictureAtEveryResolution(ShowThroughAColorTable<64>);
}

TEST(Resolutions, ATextureAfterAVolumeThatIsDrawn) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    Neighbours memory(gpu);
    const cmd::Texture volume =
        memory.Place({.width = 32, .height = 32, .dimension = TextureDimension::k3D, .depth = 8});
    const cmd::Texture texture = memory.Place({.width = 16, .height = 16});
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    // Written before the volume is drawn. The texture lies 32 * 32 * 8 * 4 = 32768 bytes after the
    // volume's start and must still show these colors once all eight slices are resolved.
    Write(gpu, texture, RandomColors(16 * 16));
    cmd::Stream stream = BeginScene(gpu.arena());
    for (uint32_t slice = 0; slice < 8; ++slice) stream.Resolve(volume, {.slice = slice});
    gpu.Run(stream);
    gpu.Run(DrawTexture(gpu, texture).Resolve(picture).Swap(picture));
  });
}

// The game writes its blocks, but not the pages between them.
template <uint32_t kWidth, uint32_t kHeight>
void ShowBlocksWhereAPictureWasDrawn(TestBackend& gpu) {
  const cmd::Texture picture = gpu.arena().Allocate(kPicture);
  // Leaves the memory marked as drawn, at a higher resolution where there is one, before the game
  // puts a compressed texture over it.
  gpu.Run(BeginScene(gpu.arena()).Resolve(picture));

  cmd::Texture texture = {.width = kWidth, .height = kHeight, .format = TextureFormat::k_DXT4_5};
  texture.address = picture.address;
  std::vector<std::array<uint32_t, 4>> blocks;
  for (const uint32_t colors : RandomColors(kWidth * kHeight / 16)) {
    // Both alpha endpoints are 255. A row of 0x50 is 01 01 00 00 in pairs of bits, read from the
    // low end, so its first two texels take the first color and the other two the second.
    constexpr uint32_t kOpaque = 0xFFFF, kLeftAndRightHalf = 0x50505050;
    blocks.push_back({kOpaque, 0, colors, kLeftAndRightHalf});
  }
  Write(gpu, texture, blocks);
  const cmd::Texture front = gpu.arena().Allocate(kPicture);
  // Shows 16 columns over 64 pixels, so each half of a block is 8 pixels wide and has an inside to
  // compare.
  gpu.Run(DrawTexture(gpu, texture, 16.0f / kWidth).Resolve(front).Swap(front));
}

TEST(Resolutions, ACompressedTextureWhereAPictureWasDrawn) {
  ExpectOnePictureAtEveryResolution(ShowBlocksWhereAPictureWasDrawn<32, 32>);
  ExpectOnePictureAtEveryResolution(ShowBlocksWhereAPictureWasDrawn<256, 16>);
}

// In squares of 8 pixels.
std::vector<uint32_t> RandomSquares(uint32_t size) {
  // Drawn texel for pixel, single random texels would have no even areas. A square of 8 has 6 * 6
  // inner pixels, which makes 2304 for a picture of 64.
  const std::vector<uint32_t> colors = RandomColors(size * size / 64);
  std::vector<uint32_t> texels(size * size);
  for (uint32_t i = 0; i < texels.size(); ++i) {
    // Texel 650 of a picture of 64 is x = 10 and y = 10, in square (1, 1), which takes color 1 * 8
    // + 1 = 9.
    texels[i] = colors[i / size / 8 * (size / 8) + i % size / 8];
  }
  return texels;
}

TEST(Resolutions, AGamesTextureOfWhichACornerIsDrawn) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    const cmd::Texture texture = gpu.arena().Allocate(kPicture);
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    Write(gpu, texture, RandomSquares(kSize));
    // Covers 40 x 24 of the 64 x 64 pixels, so one texture now holds drawn pixels next to the
    // game's.
    gpu.Run(BeginScene(gpu.arena()).Resolve(texture, {.area = cmd::Rectangle{0, 0, 40, 24}}));
    // Brings the texture into use before the game writes to it again; the picture itself is drawn
    // over below.
    gpu.Run(DrawTexture(gpu, texture).Resolve(picture));
    // It is still the game's.
    cmd::Texture below = {.width = kSize, .height = 32, .address = texture.address + 2 * 4096};
    // The lower 32 rows, 8192 bytes from the start, which the resolve did not touch. The second
    // draw must show them changed and the drawn corner kept.
    Write(gpu, below, std::vector<uint32_t>(kSize * 32, 0xFF336699));
    gpu.Run(DrawTexture(gpu, texture).Resolve(picture).Swap(picture));
  });
}

TEST(Resolutions, ADrawnTextureWithTheGamesOwnMips) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    constexpr uint32_t kBaseSize = 2 * kSize;  // Drawn at half its size, which takes the mip.
    cmd::Texture texture = gpu.arena().Allocate({.width = kBaseSize, .height = kBaseSize});
    const cmd::Texture mip = gpu.arena().Allocate(kPicture);
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    Write(gpu, mip, RandomSquares(kSize));
    gpu.Run(BeginScene(gpu.arena(), {kBaseSize, kBaseSize}).Resolve(texture));
    // Set after the resolve, which goes to the base alone. The base is then at the higher
    // resolution and the mip at the game's, and what is shown must come from the mip.
    texture.mip_address = mip.address;
    texture.max_level = 1;
    gpu.Run(DrawTexture(gpu, texture).Resolve(picture).Swap(picture));
  });
}

// Memory whose contents the GPU has drawn, bit by bit as the function writes them. They do not come
// back to the CPU.
uint32_t Draw(TestBackend& gpu, const std::function<void(uint32_t address)>& write,
              std::optional<cmd::Texture> drawn = {}) {
  // Guest memory at the drawn address keeps its old contents, so a scene comes out right only if
  // the GPU's own copy is used.
  gpu.Configure("readback_resolve", "none");
  const cmd::Texture written = gpu.arena().Allocate(kPicture);
  if (!drawn) drawn = gpu.arena().Allocate(kPicture);
  write(written.address);
  // One texel to one pixel of 4 bytes, so the resolve stores the same words that were written.
  // What the function writes must fit into the 64 * 64 * 4 = 16384 bytes of the picture.
  gpu.Run(DrawTexture(gpu, written, 1, 0, {.is_at_halves = false}).Resolve(*drawn));
  return drawn->address;
}

TEST(Resolutions, VerticesAndIndicesThatWereDrawn) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    // A small box ahead of the wanted one. Its three corners are vertices 0 to 2, so indices 3 to
    // 5 pick the second box, and wrong indices do not give the same picture.
    std::vector<cmd::Vertex> vertices = Box({0, 0, 8, 8}, {});
    for (const cmd::Vertex& corner : Box({8, 16, 56, 48}, {1, 0.5f, 0, 1})) {
      vertices.push_back(corner);
    }
    // Serves for the description of the buffer. Its address is replaced by the drawn one, and the
    // bytes are written again in the same endianness.
    cmd::VertexBuffer vertex_buffer = gpu.arena().PutVertices(vertices);
    vertex_buffer.address = Draw(gpu, [&](uint32_t address) {
      gpu.arena().Write(address, std::as_bytes(std::span(vertices)), vertex_buffer.endian);
    });
    cmd::IndexBuffer index_buffer = gpu.arena().PutIndices32({3, 4, 5});
    index_buffer.address = Draw(gpu, [&](uint32_t address) {
      const std::array indices = {3, 4, 5};
      gpu.arena().Write(address, std::as_bytes(std::span(indices)), index_buffer.endian);
    });
    gpu.Run(BeginScene(gpu.arena())
                .Set(vertex_buffer)
                .Draw({.primitive = PrimitiveType::kTriangleList, .indices = index_buffer})
                .Resolve(picture)
                .Swap(picture));
  });
}

TEST(Resolutions, AVertexBufferThatIsDrawnAfterItsFirstUse) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    using namespace ucode;
    constexpr uint32_t kSlot = 7;
    // Uses the interpolated value as an index into the vertex buffer and gives out what it
    // fetches. The box carries zeros, so every pixel takes element 0.
    const cmd::Words pixel_shader =
        Program({Exec({VertexFetch(R(0), R(0, "x"), kSlot)}), Alloc(AllocKind::kInterpolators),
                 ExecEnd({Move(Color(0), R(0))})});
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    const cmd::Texture colors = gpu.arena().Allocate(kPicture);
    const auto show = [&](cmd::Stream stream) {
      gpu.Run(stream.LoadShader(ShaderType::kPixel, pixel_shader)
                  .DrawVertices(Box({0, 0, kSize, kSize}, {}), PrimitiveType::kRectangleList)
                  .Resolve(picture));
    };
    // Uses the 16 bytes before anything is drawn there, so that the backend has already seen this
    // range when its contents change.
    show(BeginScene(gpu.arena()).Set(cmd::VertexBuffer{colors.address, 16}, kSlot));
    const cmd::Float4 color = {0, 1, 1, 1};
    const auto write = [&](uint32_t address) {
      gpu.arena().Write(address, std::as_bytes(std::span(color)), xenos::Endian::kSwapBytesIn32);
    };
    Draw(gpu, write, colors);
    // The slot is not set again. Nothing but the resolve in Draw tells that the buffer has
    // changed.
    show(BeginScene(gpu.arena()));
    gpu.Run(gpu.NewStream().Swap(picture));
  });
}

TEST(Resolutions, CompressedBlocksThatWereDrawn) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    cmd::Texture texture = {.width = kSize, .height = kSize, .format = TextureFormat::k_DXT1};
    std::vector<std::array<uint32_t, 2>> blocks;
    // Index bits of 0 give a whole block its first color, so there are 256 even squares of 4 x 4
    // with 4 inner pixels each.
    for (const uint32_t colors : RandomColors(kSize * kSize / 16)) blocks.push_back({colors, 0});
    // The address serves twice: within the function it is where Write puts the blocks, and after
    // Draw returns it is where they were resolved to.
    texture.address = Draw(gpu, [&](uint32_t address) {
      texture.address = address;
      Write(gpu, texture, blocks);
    });
    gpu.Run(DrawTexture(gpu, texture).Resolve(picture).Swap(picture));
  });
}

TEST(Resolutions, AnExportOverAPictureThatWasDrawn) {
  ExpectOnePictureAtEveryResolution([](TestBackend& gpu) {
    const cmd::Texture texture = gpu.arena().Allocate(kPicture);
    const cmd::Texture picture = gpu.arena().Allocate(kPicture);
    gpu.Run(BeginScene(gpu.arena()).Resolve(texture));
    // Half of it, and half of a page that keeps what was drawn there.
    constexpr uint32_t kCount = kSize * kSize / 8 + 128;
    // The count is 512 + 128 = 640 points. At 16 bytes each, 512 fill half of the picture's 16384
    // bytes and 128 more half of the next page, so that one page holds both exported and drawn
    // texels.
    cmd::Stream stream =
        BeginScene(gpu.arena()).LoadShader(ShaderType::kVertex, ExportingVertexShader());
    gpu.Run(SetExportStream(stream, 0, texture.address, kCount)
                .DrawVertices(std::vector<cmd::Vertex>(kCount), PrimitiveType::kPointList));
    gpu.Run(DrawTexture(gpu, texture).Resolve(picture).Swap(picture));
  });
}

TEST(Resolutions, ExportsWithoutAStreamLeaveWhatWasDrawnAsItIs) {
  TestBackend gpu({.scale_x = 2, .scale_y = 2});
  const Caches& caches = gpu.backend().caches();
  // So that not all of it is uploaded.
  caches.shared_memory->RangeWrittenByGpu(0, SharedMemory::kBufferSize);
  const cmd::Texture texture = gpu.arena().Allocate(kPicture);
  gpu.Run(BeginScene(gpu.arena()).Resolve(texture));
  // No SetExportStream here, so the exports have nowhere to go.
  gpu.Run(BeginScene(gpu.arena())
              .LoadShader(ShaderType::kVertex, ExportingVertexShader())
              .DrawVertices(Box({0, 0, kSize, kSize}, {}), PrimitiveType::kRectangleList));
  EXPECT_EQ(gpu.backend().failed_draws, 0u);
  // The range must still count as drawn at the higher resolution. Taking the exports for a write
  // to it would have cleared that.
  EXPECT_TRUE(caches.textures->RangeHasScaledResolve(texture.address, 1));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
