// How long the device takes for pictures of 1280 x 720 pixels; see picture_bench.h.
#include <cstring>

#include "test_shaders.h"
#include "testing/picture_bench.h"

namespace orvane::graphics::d3d12 {
namespace {

using testing::MeasurePictures;
using testing::WithWorkers;

// Times pictures that the device draws or computes. A benchmark sets up a Scene, which makes the
// device, the canvas and the noise texture; most then add boxes or layers to its vertices and end
// with Measure, which uploads the vertices and hands MeasurePictures one function that draws and
// one that reads the result. Vertices therefore have to be complete before Measure. Correction
// measures a dispatch in place of a draw and calls MeasurePictures itself.
constexpr uint32_t kWidth = 1280;
constexpr uint32_t kHeight = 720;

std::vector<uint32_t> WordsOf(TestDevice& device, const Resource& resource) {
  const std::vector<uint8_t> bytes = device.Download(resource.Get());
  std::vector<uint32_t> words(bytes.size() / sizeof(uint32_t));
  std::memcpy(words.data(), bytes.data(), bytes.size());
  return words;
}

// A device with a canvas, and a texture of noise that is filtered linearly.
struct Scene {
  // Copy fills these by position, so a new field belongs at the end.
  struct Source {
    uint32_t width = 1024;
    uint32_t height = 1024;
    uint16_t level_count = 1;
    DXGI_FORMAT format = DXGI_FORMAT_R8G8B8A8_UNORM;
    D3D12_TEXTURE_ADDRESS_MODE addressing = D3D12_TEXTURE_ADDRESS_MODE_WRAP;
  };

  Scene(benchmark::State& state, const Source& source, uint32_t height = kHeight)
      : state(state),
        device(static_cast<int>(state.range(0))),
        canvas(device, height * 16 / 9, height) {
    D3D12_RESOURCE_DESC description =
        TextureDescription(source.width, source.height, source.format);
    description.MipLevels = source.level_count;
    texture = device.Create(description);
    for (uint32_t level = 0; level < source.level_count; ++level) {
      // Level sizes halve without a lower bound of 1, so the levels must end where the shorter
      // side reaches 1: at most 11 for 1024 x 1024.
      const auto texels = testing::Noise((source.width >> level) * (source.height >> level));
      device.Upload(
          texture.Get(), level,
          {reinterpret_cast<const uint8_t*>(texels.data()), std::span(texels).size_bytes()});
    }
    device.SetTexture(0, texture.Get());
    device.SetSampler(0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, source.addressing));
    const auto rows = static_cast<float>(height);
    // The first four floats are for the size of the canvas, the next four are what LongShader
    // reads as light.
    device.SetConstants(Floats({rows * 16 / 9, rows, 0, 0, 0.5f, 0.25f, 0.75f, 0.125f}));
  }

  // `corner` makes a vertex of a position.
  void AddBox(float x, float y, float width, float height, const auto& corner) {
    // Two triangles that share the diagonal from the upper right to the lower left, both clockwise
    // on the screen, so that culling treats them alike.
    for (const auto& [right, down] : {std::pair{0, 0}, {1, 0}, {0, 1}, {0, 1}, {1, 0}, {1, 1}}) {
      vertices.push_back(corner(right ? x + width : x, down ? y + height : y));
    }
  }

  // Covers the canvas with cells that recede towards its bottom.
  void AddLayer(float cell_width, float cell_height, float depth) {
    for (float y = 0; y < kHeight; y += cell_height) {
      for (float x = 0; x < kWidth; x += cell_width) {
        AddBox(x, y, cell_width, cell_height, [&](float x, float y) {
          // w grows from 1 at the top to 2 at the bottom, so values need correcting for
          // perspective. Adding depth to the texture coordinate lets the layers show different
          // parts of the noise.
          return TestVertex{x, y, depth, 1 + y / kHeight, {x / 640 + depth, y / 640, 0.25f, 0.5f}};
        });
      }
    }
  }

  // Draws all vertices unless told otherwise. `result` is what is drawn to in place of the canvas.
  void Measure(const Shader& pixel_shader, DrawDescription draw = {}, Resource result = nullptr) {
    const Shader vertex_shader = VertexShader();
    // Has to outlive the measured draws, as Direct3D 12 does not keep a resource alive for the
    // commands that read it.
    const Resource buffer = CreateVertices(device, vertices);
    draw.vertex = vertex_shader;
    draw.pixel = pixel_shader;
    if (!draw.vertex_count) draw.vertex_count = static_cast<uint32_t>(vertices.size());
    MeasurePictures(
        state, [&] { canvas.Draw(draw); },
        [&] { return result ? WordsOf(device, result) : canvas.Pixels(); });
  }

  benchmark::State& state;
  // Declared ahead of the canvas and the texture, which are made with it: members are constructed
  // in this order and destroyed in reverse.
  TestDevice device;
  Canvas canvas;
  Resource texture;
  std::vector<TestVertex> vertices;
};

Shader TextureShader() {
  ShaderWriter shader(ProgramType::kPixel);
  const Texture<float> texture = shader.Texture2D<float>("texture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float value = shader.Input<float>({"VALUE"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  // Fixed gradients choose the level without regard to neighbouring pixels. With a texture 1024
  // wide a pixel spans 1024 / 640 = 1.6 texels, which lies between levels 0 and 1.
  color = texture.SampleGradient(sampler, value("xy"), Float(1.0f / 640, 0.0f),
                                 Float(0.0f, 1.0f / 640)) *
          value("zzzw");
  return shader.Finish();
}

void BlendByAlpha(D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
  D3D12_RENDER_TARGET_BLEND_DESC& blend = description.BlendState.RenderTarget[0];
  blend.BlendEnable = TRUE;
  blend.SrcBlend = blend.SrcBlendAlpha = D3D12_BLEND_SRC_ALPHA;
  blend.DestBlend = blend.DestBlendAlpha = D3D12_BLEND_INV_SRC_ALPHA;
  blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
}

enum class Target { kTexture, kOrderedView };

// A texture and 192 instructions of four components.
Shader LongShader(Target target) {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants("constants", 0);
  constants.Add<float>("size", 4);
  const Float light = constants.Add<float>("light", 4);
  const Texture<float> texture = shader.Texture2D<float>("texture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float value = shader.Input<float>({"VALUE"});
  const Float position = shader.Input<float>({"SV_Position"});
  const Float texel = texture.Sample(sampler, value("xy"));
  Variable<float> sum = shader.Var(value("zwxy"));
  // Each round is a multiply, an add, a maximum and a multiply. Halving keeps the sum from
  // growing, however many rounds there are.
  for (int i = 0; i < 48; ++i) {
    sum = sum * light + texel;
    sum = Max(sum, light) * 0.5f;
  }
  if (target == Target::kTexture) {
    Variable<float> color = shader.Output<float>({"SV_Target"});
    color = sum;
  } else {
    const TypedBuffer<uint32_t> words = shader.WritableBuffer<uint32_t>("words", 0);
    const UInt place = ToUInt(position("xy"));
    const UInt address = place.y() * kWidth + place.x();
    const UInt bytes = ToUInt(Saturated(sum) * 255.0f);
    // The old word counts half, so the result depends on which layer comes first: 4 and then 10
    // leave 12, 10 and then 4 leave 9. Halving also bounds the words, which are not cleared
    // between pictures.
    words.Store(address, (words.Load(address) >> 1) + (bytes.x() | bytes.y() << 8));
  }
  return shader.Finish();
}

void LongShaderInTwoLayers(benchmark::State& state) {
  Scene scene(state, {});
  for (const float depth : {0.75f, 0.25f}) scene.AddLayer(20, 20, depth);
  scene.Measure(LongShader(Target::kTexture));
}

void LongShaderInOrderedView(benchmark::State& state) {
  Scene scene(state, {});
  for (const float depth : {0.75f, 0.25f}) scene.AddLayer(20, 20, depth);
  const Resource words = scene.device.CreateBuffer(std::vector<uint32_t>(kWidth * kHeight));
  scene.device.SetWritableWords(0, words.Get());
  const auto without_targets = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
    description.NumRenderTargets = 0;
    description.RasterizerState.ForcedSampleCount = 1;
  };
  scene.Measure(LongShader(Target::kOrderedView), {.change = without_targets}, words);
}

// 20,480 of 90 pixels: between two levels of the texture, tested for depth and blended.
void Triangles(benchmark::State& state) {
  Scene scene(state, {.level_count = 11});
  // The farther layer comes first, so the nearer one passes the depth test too and is blended over
  // it. A layer is 64 x 80 cells of two triangles, 10,240 in all.
  for (const float depth : {0.75f, 0.25f}) scene.AddLayer(20, 9, depth);
  scene.canvas.AddDepthBuffer(DXGI_FORMAT_D24_UNORM_S8_UINT);
  scene.Measure(TextureShader(),
                {.change =
                     [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                       BlendByAlpha(description);
                       description.DepthStencilState.DepthEnable = TRUE;
                       description.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
                       description.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_LESS;
                     },
                 .before =
                     [&](ID3D12GraphicsCommandList& list) {
                       // The depth of the last picture has to go: its 0.25 would reject both
                       // layers of the next one, as the test is for less.
                       list.ClearDepthStencilView(scene.canvas.depth_view(), D3D12_CLEAR_FLAG_DEPTH,
                                                  1, 0, 0, nullptr);
                     }});
}

// A menu: 400 x 300 pixels of one texel, and 1,000 glyphs on them.
void Panel(benchmark::State& state) {
  Scene scene(state, {.width = 512, .height = 128});
  scene.AddBox(100, 100, 400, 300, [](float x, float y) {
    // All corners have the same texture coordinates, so the whole box shows one place of the
    // texture, a quarter as bright and with alpha scaled by 0.9.
    return TestVertex{x, y, 0, 1, {0, 0, 0.25f, 0.9f}};
  });
  for (int i = 0; i < 1000; ++i) {
    const auto glyph = static_cast<float>(i * 7 % 60 * 8);
    const auto left = static_cast<float>(100 + i % 50 * 8);
    // There are 50 glyphs to a row and 20 rows: the last glyph ends at 499, 396, inside the panel.
    const auto top = static_cast<float>(100 + i / 50 * 15);
    scene.AddBox(left, top, 7, 11, [&](float x, float y) {
      return TestVertex{x, y, 0, 1, {(glyph + x - left) / 512, (y - top) / 128, 1, 1}};
    });
  }
  scene.Measure(TextureShader(), {.change = BlendByAlpha});
}

// What a menu darkens the picture with.
void Veils(benchmark::State& state) {
  Scene scene(state, {.width = 512, .height = 128});
  for (const float alpha : {0.3f, 0.6f}) {
    // The veils end at rows 648 and 576, so that part of the canvas gets both, part one and the
    // rest none.
    scene.AddBox(0, 0, kWidth, kHeight * (1 - alpha / 3), [&](float x, float y) {
      return TestVertex{x, y, 0, 1, {0, 0, 0.25f, alpha}};
    });
  }
  scene.Measure(TextureShader(), {.change = BlendByAlpha});
}

// 10,000 of a few pixels all over the canvas, each with constants of its own.
void TinyDraws(benchmark::State& state) {
  constexpr uint32_t kDrawCount = 10'000;
  Scene scene(state, {});
  scene.vertices = {{0, 0, 0, 1, {0, 0}}, {3, 0, 0, 1, {0.003f, 0}}, {0, 3, 0, 1, {0, 0.003f}}};
  const auto draw_all = [](ID3D12GraphicsCommandList& list) {
    for (uint32_t i = 0; i < kDrawCount; ++i) {
      const float light = static_cast<float>(i) / kDrawCount;
      // The viewport moves the same small triangle to one of 125 x 80 places. It keeps the size of
      // the canvas, so that the triangle keeps its size in pixels.
      const D3D12_VIEWPORT viewport = {
          static_cast<float>(i % 125 * 10), static_cast<float>(i / 125 * 9), kWidth, kHeight, 0, 1};
      // Overwrites the float at index 4, the first component of light.
      list.SetGraphicsRoot32BitConstants(0, 1, &light, 4);
      list.RSSetViewports(1, &viewport);
      list.DrawInstanced(3, 1, 0, 0);
    }
  };
  scene.Measure(LongShader(Target::kTexture), {.before = draw_all});
}

// What becomes of every picture of the console: a compute shader corrects its colours, and a draw
// brings it to the window.
void Correction(benchmark::State& state) {
  Scene scene(state, {.width = kWidth, .height = kHeight});
  TestDevice& device = scene.device;
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(16, 8, 1);
  const Texture<float> source = shader.Texture2D<float>("source", 0);
  const TypedBuffer<float> destination = shader.WritableTexture2D<float>("destination", 0);
  const UInt thread = shader.ThreadId();
  const Float color = source.Load(thread("xy"));
  destination.Store(thread("xy"), Join((color * color)("xyz"), Float(1.0f)));
  const Shader code = shader.Finish();

  const Resource corrected = device.Create(TextureDescription(
      kWidth, kHeight, DXGI_FORMAT_R10G10B10A2_UNORM, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view = {
      DXGI_FORMAT_R10G10B10A2_UNORM, D3D12_UAV_DIMENSION_TEXTURE2D, {}};
  device->CreateUnorderedAccessView(corrected.Get(), nullptr, &view, device.WritableView(0));
  // 80 x 90 groups of 16 x 8 threads make exactly one thread for each pixel. The canvas plays no
  // part, so the result is read from the texture.
  MeasurePictures(
      state, [&] { device.Dispatch(code, kWidth / 16, kHeight / 8); },
      [&] { return WordsOf(device, corrected); });
}

void Copy(benchmark::State& state, uint32_t window_height) {
  Scene scene(state,
              {kWidth, kHeight, 1, DXGI_FORMAT_R10G10B10A2_UNORM, D3D12_TEXTURE_ADDRESS_MODE_CLAMP},
              window_height);
  const auto height = static_cast<float>(window_height);
  const float width = height * 16 / 9;
  ShaderWriter shader(ProgramType::kPixel);
  const Texture<float> picture = shader.Texture2D<float>("picture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> output = shader.Output<float>({"SV_Target"});
  // The position is that of pixel centers, so with 720 rows the texture is read right at its texel
  // centers; with 1080 rows it is enlarged by 1.5 and texels are blended.
  output = picture.Sample(sampler, position("xy") * Float(1 / width, 1 / height));
  scene.AddBox(0, 0, width, height, [](float x, float y) { return TestVertex{x, y}; });
  scene.Measure(shader.Finish());
}

BENCHMARK(LongShaderInTwoLayers)->Apply(WithWorkers);
BENCHMARK(LongShaderInOrderedView)->Apply(WithWorkers);
BENCHMARK(Triangles)->Apply(WithWorkers);
BENCHMARK(Panel)->Apply(WithWorkers);
BENCHMARK(Veils)->Apply(WithWorkers);
BENCHMARK(TinyDraws)->Apply(WithWorkers);
BENCHMARK(Correction)->Apply(WithWorkers);
BENCHMARK_CAPTURE(Copy, 720, 720)->Apply(WithWorkers);
BENCHMARK_CAPTURE(Copy, 1080, 1080)->Apply(WithWorkers);

}  // namespace
}  // namespace orvane::graphics::d3d12
