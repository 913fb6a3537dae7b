// Random packets must draw the same when the backend remembers nothing from draw to draw, and at
// every resolution.
#include <gmock/gmock.h>

#include <cstring>
#include <numeric>
#include <random>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using xenos::CompareFunction;
using xenos::PrimitiveType;
using xenos::TextureFormat;
using Picture = TestBackend::Picture;

// With whole pixels, everything begins and ends between two of the guest's pixels and is sampled
// once for each, so that the picture is the same at every resolution.
enum class Shapes { kAny, kWholePixels };

// Changes one thing at a time, so that what is not invalidated by it shows.
class RandomCommands {
 public:
  RandomCommands(cmd::Arena& arena, Shapes shapes)
      : arena_(arena), has_whole_pixels_(shapes == Shapes::kWholePixels) {
    // As games lay them out: one after the other, without a gap.
    const uint32_t size =
        std::accumulate(textures_.begin(), textures_.end(), 0u,
                        [](uint32_t sum, const auto& t) { return sum + SizeOf(t); });
    // The map and the view both start at this address, so they are made before the loop below
    // moves it from texture to texture.
    uint32_t next = arena.Allocate(size, cmd::Arena::kPageSize);
    written_.resize(size);
    drawn_.resize(size + 2 * cmd::Arena::kPageSize);  // as an arena wants it after a texture
    // The marks lie at the same addresses as the texels, so the arena finds the mark of a byte
    // just as it finds the byte.
    drawn_map_ = cmd::Arena(next, drawn_);
    memory_ = arena.Bytes(next, size);
    for (cmd::Texture& texture : textures_)
      texture.address = std::exchange(next, next + SizeOf(texture));
    RewriteTexels(0, size);
    for (cmd::VertexBuffer& buffer : buffers_)
      buffer = arena.PutVertices(std::vector<cmd::Vertex>(kVertexCount));
  }

  // What the game finds in its textures.
  std::vector<uint8_t> ReadMemory() const {
    // Where nothing was drawn since the game has written, it finds that.
    uint32_t lost = 0;
    // A byte without a mark must still be what RewriteTexels put there, while a marked one may
    // hold anything.
    for (size_t i = 0; i < written_.size(); ++i) lost += !drawn_[i] && memory_[i] != written_[i];
    EXPECT_EQ(lost, 0u);
    return {memory_.begin(), memory_.end()};
  }

  // Of what the draws read through the same addresses as before.
  void Rewrite() {
    std::vector<cmd::Vertex> vertices;
    while (vertices.size() < kVertexCount) AddVertices(vertices);
    arena_.Write(buffers_[Pick(2)].address, std::as_bytes(std::span(vertices)),
                 xenos::Endian::kSwapBytesIn32);
    // Any byte may be the first, so a rewrite can begin inside a texel and run on into the next
    // texture. It has 1 to 8192 bytes, cut off at the end of the memory.
    const uint32_t first = Pick(static_cast<uint32_t>(memory_.size()));
    RewriteTexels(first, std::min<size_t>(1 + Pick(8192), memory_.size() - first));
  }

  void Begin(cmd::Stream& stream) {
    stream.Set(cmd::Target{})
        .Clear(0)
        .Set(buffers_[0])
        .LoadShaders(VertexShader(0), PixelShader(0));
    for (uint32_t slot = 1; slot <= 3; ++slot) stream.Set(PickTexture(slot), slot);
    for (uint32_t i = 0; i < 20; ++i) WriteConstants(stream);
  }

  void Step(cmd::Stream& stream) {
    switch (Pick(24)) {
      case 0:
        stream.LoadShader(ShaderType::kVertex, VertexShader(Pick(3)));
        break;
      case 1:
        stream.LoadShader(ShaderType::kPixel, PixelShader(Pick(5)));
        break;
      case 2:
        stream.Set(buffers_[Pick(2)]);
        break;
      case 3:
        stream.SetBools(0, Pick(2));
        break;
      case 4:
        SetViewport(stream);
        break;
      case 5:
        stream.Set(cmd::Scissor{
            {static_cast<int32_t>(Pick(16)), 0, 64, static_cast<int32_t>(48 + Pick(16))}});
        break;
      case 6:
        stream.Set(cmd::DepthTarget{100, DepthRenderTargetFormat{Pick(2)}});
        break;
      case 7:
        stream.Set(cmd::BlendConstant{Value()});
        break;
      case 8:
        stream.Set(Pick(2) ? cmd::Blend{}
                           : cmd::Blend{.source = xenos::BlendFactor::kConstantColor,
                                        .dest = xenos::BlendFactor::kSrcAlpha});
        break;
      case 9:
        SetTests(stream);
        break;
      case 10:
        stream.Set(cmd::AlphaTest{Pick(4) ? std::nullopt : std::optional(CompareFunction::kGreater),
                                  Unit() / 4});
        break;
      case 11:
        stream.Set(cmd::Points{Unit() * 20, Unit() * 20})
            .Set(cmd::PixelCenter{has_whole_pixels_ || Pick(2) == 0});
        break;
      case 12:
        stream.Set(cmd::ColorMask{Pick(4) ? 15u : 0u});
        break;
      case 13:
        Resolve(stream);
        break;
      case 14:
      case 15:
      case 16:
        SetTexture(stream);
        break;
      default:
        WriteConstants(stream);
    }
    constexpr PrimitiveType kPrimitives[] = {
        PrimitiveType::kTriangleList, PrimitiveType::kTriangleFan, PrimitiveType::kPointList};
    // Offsets are 0 to 123 in threes, so a draw of three vertices stays inside the 126 and does
    // not mix two groups of three.
    if (Pick(4) == 0) stream.Set(cmd::IndexRange{Pick(kVertexCount / 3) * 3});
    // One step in four draws nothing, so several changes can pile up before the next draw.
    if (Pick(4) != 0)
      stream.Draw({has_whole_pixels_ ? PrimitiveType::kRectangleList : kPrimitives[Pick(3)], 3});
  }

 private:
  // On both sides of the borders between the words of the maps, and between the stages.
  static constexpr uint32_t kConstants[] = {0, 63, 64, 255};
  static constexpr uint32_t kVertexCount = 126;
  static constexpr uint32_t kVolumeSlot = 2;

  // The value of a vertex is a place in a texture, then a color that has only two channels.
  static cmd::Words VertexShader(uint32_t number) {
    // Each vertex is 8 words: four of position, then four of value at offset 4. The color is the
    // value's z and w, twice over.
    std::vector<Instruction> code = {
        VertexFetch(R(1), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = 8}),
        VertexFetch(R(2), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = 8, .offset = 4}),
        Move(R(3), R(2, "zwzw"))};
    // A vertex shader has no neighboring pixels to work out a level of detail from.
    if (number == 1) code.push_back(TextureFetch(R(3), R(2, "zw"), 3, {.use_computed_lod = false}));
    // Number 0 reads constants 0 and 64, number 1 reads 63 and 255. Number 2 reads none and must
    // not get to the second lookup, as index 4 is past the end.
    const Instruction color = number == 2
                                  ? Move(Interpolator(0), R(3))
                                  : Alu(Vector(V::kMad, Interpolator(0), R(3),
                                               C(kConstants[number]), C(kConstants[number + 2])));
    return Program({Exec(code), Alloc(AllocKind::kPosition), Exec({Move(Position(), R(1))}),
                    Alloc(AllocKind::kInterpolators),
                    ExecEnd({color, Move(Interpolator(1), R(2))})});
  }

  static cmd::Words PixelShader(uint32_t number) {
    if (number == 4) return cmd::PlainPixelShader();
    std::vector<Instruction> code;
    // The two low bits choose the fetches: 1 puts a flat texture in place of the interpolated
    // color, 2 multiplies the color by the volume, and 3 does both.
    if (number & 1) code.push_back(TextureFetch(R(0), R(1, "xy"), 1));
    if (number & 2) {
      code.push_back(
          TextureFetch(R(2), R(1, "xyz"), kVolumeSlot, {.dimension = TextureDimension::k3D}));
      code.push_back(Alu(Vector(V::kMul, R(0), R(0), R(2))));
    }
    // R1 was the texture coordinate until here and now takes the color. The next block turns the
    // channels round only while bool 0 is set, which Step changes.
    code.push_back(Move(R(1), R(0)));
    return Program({Exec(code), Exec({Move(R(1), R(0, "yzwx"))}).IfBool(0, true),
                    Alloc(AllocKind::kInterpolators),
                    ExecEnd({Alu(Vector(V::kMul, Color(0), R(1), C(kConstants[number])))})});
  }

  static uint32_t SizeOf(const cmd::Texture& texture) {
    return texture.width * texture.height * texture.depth * TexelSizeOf(texture);
  }
  static uint32_t TexelSizeOf(const cmd::Texture& texture) {
    return xenos::GetFormatInfo(texture.format).bits_per_pixel / 8;
  }

  void RewriteTexels(size_t first, size_t size) {
    std::generate_n(memory_.begin() + first, size, [&] { return static_cast<uint8_t>(random_()); });
    std::copy_n(memory_.begin() + first, size, written_.begin() + first);
    // Without this, ReadMemory would excuse a lost write wherever something was drawn before.
    std::fill_n(drawn_.begin() + first, size, uint8_t{0});
  }

  void AddVertices(std::vector<cmd::Vertex>& vertices) {
    if (!has_whole_pixels_) {
      vertices.push_back({{Unit() * 2 - 1, Unit() * 2 - 1, Unit(), 1}, Value()});
      return;
    }
    const auto x = static_cast<int32_t>(Pick(64)), y = static_cast<int32_t>(Pick(64));
    const cmd::Rectangle area = {x, y, x + 1 + static_cast<int32_t>(Pick(64)),
                                 y + 1 + static_cast<int32_t>(Pick(64))};
    // In the volume, 8 slices deep, this does not fall on a border either: 7.5 / 64 * 8 is 0.9375
    // and 8.5 / 64 * 8 is 1.0625.
    const float a = MiddleOfATexel(), b = MiddleOfATexel();
    for (cmd::Vertex vertex : Box(area, {}, Unit())) {
      // Positions from -1 to 1 become 0 to 1, so across a viewport of 64 pixels each pixel moves
      // one texel on in a texture of 64. SetViewport therefore keeps that size for whole pixels.
      vertex.value = {vertex.position[0] / 2 + 0.5f, vertex.position[1] / 2 + 0.5f, a, b};
      vertices.push_back(vertex);
    }
  }

  void SetViewport(cmd::Stream& stream) {
    if (has_whole_pixels_) {
      stream.Set(cmd::Viewport{static_cast<float>(Pick(8)), static_cast<float>(Pick(8)), 64, 64,
                               Unit() / 4, 1});
    } else {
      stream.Set(
          cmd::Viewport{Unit() * 8, Unit() * 8, 40 + Unit() * 16, 40 + Unit() * 16, Unit() / 4, 1});
    }
  }

  // A part of any texture.
  void Resolve(cmd::Stream& stream) {
    const cmd::Texture& texture = textures_[Pick(std::size(textures_))];
    // Picks a range in blocks of eight that is never empty and ends within the size. For 64, first
    // is 0 to 7; with 6, Pick(2) adds 0 or 1, and the range is 48 to 56 or 48 to 64.
    const auto side = [&](uint32_t size) {
      const uint32_t first = Pick(size / 8);
      return std::pair(static_cast<int32_t>(first * 8),
                       static_cast<int32_t>((first + 1 + Pick(size / 8 - first)) * 8));
    };
    const auto [left, right] = side(texture.width);
    const auto [top, bottom] = side(texture.height);
    const uint32_t slice = Pick(texture.depth);
    // The default scissor comes first, so that the area marked below does not hang on an earlier
    // step. It stays in force for the draws that follow.
    stream.Set(cmd::Scissor{})
        .Resolve(texture, {.area = cmd::Rectangle{left, top, right, bottom}, .slice = slice});

    std::vector<uint8_t> texels = drawn_map_.ReadTexels<uint8_t>(texture);
    const uint32_t size = TexelSizeOf(texture);
    // There is one mark for each byte, not each texel: in a k_5_6_5 texture 64 wide, pixels 16 to
    // 23 of row 8 are marks 1056 to 1071.
    for (int32_t y = top; y < bottom; ++y) {
      const auto row = texels.begin() + (slice * texture.height + y) * texture.width * size;
      std::fill(row + left * size, row + right * size, uint8_t{1});
    }
    drawn_map_.WriteTexels(texture, std::as_bytes(std::span(texels)));
  }

  void WriteConstants(cmd::Stream& stream) {
    // Counts single channels through both stages: constant 63 of the second, channel 2, is (256 +
    // 63) * 4 + 2 = 1278, and the last is 2047.
    const uint32_t word = (Pick(2) * 256 + kConstants[Pick(4)]) * 4 + Pick(4);
    // The range reaches up to five words to either side, cut off at 0 and 2047, so it can cross
    // from one constant or stage into the next.
    const uint32_t first = word - std::min(word, Pick(6));
    cmd::Words values(std::min(word + Pick(6), 2047u) - first + 1);
    for (uint32_t& value : values) value = std::bit_cast<uint32_t>(Unit());
    if (Pick(2)) {
      stream.SetConstants(cmd::Bank::kFloat, first, values);
    } else {
      stream.FeedRegister(reg::SHADER_CONSTANT_000_X + word, {values[0]});
    }
  }

  cmd::Texture PickTexture(uint32_t slot) {
    // The pixel shader fetches this slot as 3D, and only the first texture is a volume.
    return textures_[slot == kVolumeSlot ? 0 : 1 + Pick(std::size(textures_) - 1)];
  }

  void SetTexture(cmd::Stream& stream) {
    const uint32_t slot = 1 + Pick(3), word = Pick(6);
    cmd::Texture texture = PickTexture(slot);
    texture.clamp.fill(xenos::ClampMode{Pick(3)});
    texture.mag_filter = texture.min_filter = TextureFilter{has_whole_pixels_ ? 0 : Pick(2)};
    texture.signs.fill(xenos::TextureSign{Pick(2) * 3});
    // Words 4 and 5 stand for the whole constant. Otherwise one of its first four words changes
    // and the rest stay, so a slot can hold a mix of two textures. Slot 3 and word 1 write the
    // register 3 * 6 + 1 = 19 places on.
    if (word > 3) {
      stream.Set(texture, slot);
    } else {
      stream.FeedRegister(reg::SHADER_CONSTANT_FETCH_00_0 + slot * 6 + word,
                          {texture.Words()[word]});
    }
  }

  void SetTests(cmd::Stream& stream) {
    // A pixel that passes stores the reference, so a later draw with the same reference is refused
    // there until another value is stored.
    const cmd::StencilFace stencil = {.function = CompareFunction::kNotEqual,
                                      .pass = xenos::StencilOp::kReplace,
                                      .reference = static_cast<uint8_t>(Pick(4))};
    stream.Set(Pick(3) ? cmd::DepthStencil{.depth = CompareFunction::kLess, .stencil = stencil}
                       : cmd::DepthStencil{});
  }

  // The count must not be 0.
  uint32_t Pick(size_t count) { return static_cast<uint32_t>(random_() % count); }
  float MiddleOfATexel() { return (static_cast<float>(Pick(64)) + 0.5f) / 64; }
  float Unit() { return static_cast<float>(Pick(1000)) / 1000; }
  cmd::Float4 Value() { return {Unit(), Unit(), Unit(), Unit()}; }

  cmd::Arena& arena_;
  const bool has_whole_pixels_;
  // The fixed seed makes runs comparable. Choices depend only on the shapes and the order of
  // calls, so nothing read back from the GPU may steer them.
  std::mt19937 random_{11};
  std::array<cmd::Texture, 5> textures_ = {
      {{.width = 32, .height = 32, .dimension = TextureDimension::k3D, .depth = 8},
       {.width = 64, .height = 64},
       {.width = 64, .height = 64, .format = TextureFormat::k_16_16_16_16},
       {.width = 64, .height = 64, .format = TextureFormat::k_5_6_5},
       {.width = 64, .height = 64, .format = TextureFormat::k_8}}};
  std::span<uint8_t> memory_;             // Theirs.
  std::vector<uint8_t> written_, drawn_;  // What the game has written, and what was drawn since.
  // Looks into drawn_, which must therefore not be resized once the constructor is done.
  cmd::Arena drawn_map_{0, {}};
  std::array<cmd::VertexBuffer, 2> buffers_;
};

struct Frame {
  Picture picture;
  std::vector<uint8_t> memory;
};

std::vector<Frame> RunRandomCommands(const BackendOptions& options, Shapes shapes, bool forgets,
                                     int count) {
  TestBackend gpu(options);
  gpu.backend().forgets_everything = forgets;
  RandomCommands commands(gpu.arena(), shapes);
  const cmd::Texture front = gpu.arena().Allocate({.width = 64, .height = 64});
  cmd::Stream stream = gpu.NewStream();
  commands.Begin(stream);
  gpu.Run(stream);
  std::vector<Frame> frames;
  for (int i = 0; i < count; ++i) {
    // Two submissions make one frame and only the second presents, so what is remembered must also
    // hold across a submission without a swap, with memory rewritten in between.
    for (int run = 0; run < 2; ++run) {
      commands.Rewrite();
      stream = gpu.NewStream();
      for (int step = 0; step < 10; ++step) commands.Step(stream);
      if (run == 1)
        stream.Set(cmd::Scissor{})
            .Resolve(front, {.color_clear = 0, .depth_clear = 0xFFFFFF00})
            .Swap(front);
      gpu.Run(stream);
      // How fast the device is decides what a fast readback gives.
      if (shapes == Shapes::kWholePixels) gpu.Settle();
    }
    frames.push_back({gpu.Presented(), commands.ReadMemory()});
  }
  // Two runs could agree just because both failed at the same draws.
  EXPECT_EQ(gpu.backend().failed_draws, 0u);
  return frames;
}

// The other may have a higher resolution.
bool ShowsTheSame(const Picture& picture, const Picture& other) {
  // Each pixel of the larger picture is checked against the one it covers. At width 128 against
  // 64, pixel 131 is x 3 and y 1, which come to 1 and 0. The multiplication goes first, since 3 /
  // 128 would be 0.
  for (uint32_t i = 0; i < other.pixels.size(); ++i) {
    const uint32_t x = i % other.width * picture.width / other.width;
    const uint32_t y = i / other.width * picture.height / other.height;
    if (other.pixels[i] != picture.pixels[y * picture.width + x]) return false;
  }
  return true;
}

void ExpectTheSame(const std::vector<Frame>& expected, const std::vector<Frame>& frames,
                   const BackendOptions& options) {
  EXPECT_EQ(frames[0].picture.width, 64 * options.scale_x);
  size_t same = 0, colorful = 0;
  // Stops at the first frame that differs, so the count in the failure message is its index. Both
  // runs must have the same length.
  while (same < frames.size() && frames[same].memory == expected[same].memory &&
         ShowsTheSame(expected[same].picture, frames[same].picture)) {
    ++same;
  }
  EXPECT_EQ(same, expected.size()) << options;
  // Blank pictures would agree too, so more than a quarter of the expected ones need over 10
  // colors: of 150, at least 38.
  for (const auto& [picture, memory] : expected)
    colorful += std::set(picture.pixels.begin(), picture.pixels.end()).size() > 10;
  EXPECT_GT(colorful, expected.size() / 4);
}

TEST(RandomDraws, LookTheSameWhenNothingIsRemembered) {
  const int count = testing::Rounds(150, 3000);
  for (BackendOptions options : AllBackends()) {
    options.settings = {{"readback_resolve", "none"}};
    // The run that forgets is the reference. Each run has its own backend and generator, so it
    // does not matter which goes first.
    ExpectTheSame(RunRandomCommands(options, Shapes::kAny, true, count),
                  RunRandomCommands(options, Shapes::kAny, false, count), options);
  }
}

TEST(RandomDraws, LookTheSameAtEveryResolution) {
  const int count = testing::Rounds(30, 1000);
  for (BackendOptions options :
       {BackendOptions{.settings = {{"readback_resolve", "full"}}},
        BackendOptions{.interlock = true, .settings = {{"readback_resolve", "fast"}}}}) {
    // One reference, which forgets everything, serves all four scales.
    const std::vector<Frame> expected =
        RunRandomCommands(options, Shapes::kWholePixels, true, count);
    for (uint32_t scale = 1; scale <= 4; ++scale) {
      options.scale_x = options.scale_y = scale;
      // Even scales go bindless and odd ones do not, which covers both without more runs.
      options.bindless = scale % 2 == 0;
      ExpectTheSame(expected, RunRandomCommands(options, Shapes::kWholePixels, false, count),
                    options);
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
