// Pictures per second: 1280 x 720 pixels, two layers of triangles, a textured shader of 100
// instructions. Items are pictures, or draws where they are small, and CPU is that of all workers
// together.
#include <benchmark/benchmark.h>

#include <cmath>

#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using dxbc::ConstantBuffer;
using dxbc::Float;
using dxbc::ProgramType;
using dxbc::Sampler;
using dxbc::ShaderWriter;
using dxbc::Texture;
using dxbc::TypedBuffer;
using dxbc::UInt;
using dxbc::Variable;

constexpr uint32_t kWidth = 1280;
constexpr uint32_t kHeight = 720;
constexpr uint32_t kTextureSize = 1024;

enum class Target { kTexture, kOrderedView };

Shader SceneShader(Target target) {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants("constants", 0);
  constants.Add<float>("size", 4);
  const Float light = constants.Add<float>("light", 4);
  const Texture<float> texture = shader.Texture2D<float>("texture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float value = shader.Input<float>({"VALUE"});
  const Float position = shader.Input<float>({"SV_Position"});
  const Float step = Float(1.0f / 640, 1.0f / 640);
  Variable<float> sum = shader.Var(texture.SampleGradient(
      sampler, value("xy"), Join(step.x(), Float(0.0f)), Join(Float(0.0f), step.y())));
  for (int i = 0; i < 48; ++i) {
    sum = sum * light + value("zwxy");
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
    words.Store(address, (words.Load(address) >> 1) + (bytes.x() | bytes.y() << 8));
  }
  return shader.Finish();
}

void DrawScene(benchmark::State& state, Target target) {
  TestDevice device(static_cast<int>(state.range(0)));
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = SceneShader(target);
  const Resource texture =
      device.Create(TextureDescription(kTextureSize, kTextureSize, DXGI_FORMAT_R8G8B8A8_UNORM));
  device.SetTexture(0, texture.Get());
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_WRAP));
  const Resource words = device.CreateBuffer(std::vector<uint32_t>(kWidth * kHeight));
  device.SetWritableWords(0, words.Get());
  std::vector<TestVertex> vertices;
  constexpr float kCell = 20;
  for (int layer = 0; layer < 2; ++layer) {
    for (float y = 0; y < kHeight; y += kCell) {
      for (float x = 0; x < kWidth; x += kCell) {
        for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {0, 1}, {0, 1}, {1, 0}, {1, 1}}) {
          const float corner_x = x + static_cast<float>(dx) * kCell;
          const float corner_y = y + static_cast<float>(dy) * kCell;
          vertices.push_back({corner_x,
                              corner_y,
                              0.5f,
                              1.0f + corner_y / kHeight,
                              {corner_x / 640, corner_y / 640, 0.25f, 0.5f}});
        }
      }
    }
  }
  const Resource buffer = CreateVertices(device, vertices);
  device.SetConstants(Floats({kWidth, kHeight, 0, 0, 0.5f, 0.25f, 0.75f, 1.0f}));
  Canvas canvas(device, kWidth, kHeight);
  const DrawDescription draw = {.vertex = vertex_shader,
                                .pixel = pixel_shader,
                                .vertex_count = static_cast<uint32_t>(vertices.size()),
                                .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                                  if (target == Target::kOrderedView) {
                                    description.NumRenderTargets = 0;
                                    description.RasterizerState.ForcedSampleCount = 1;
                                  }
                                }};
  for (auto _ : state) canvas.Draw(draw);
  state.SetItemsProcessed(state.iterations());
}

void BM_Scene(benchmark::State& state) {
  DrawScene(state, Target::kTexture);
}
void BM_SceneInOrderedView(benchmark::State& state) {
  DrawScene(state, Target::kOrderedView);
}

// Two thousand draws of twelve triangles, each with constants of its own: what a draw costs besides
// its pixels.
void BM_SmallDraws(benchmark::State& state) {
  constexpr uint32_t kDrawCount = 2000;
  TestDevice device(static_cast<int>(state.range(0)));
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = SceneShader(Target::kTexture);
  const Resource texture =
      device.Create(TextureDescription(kTextureSize, kTextureSize, DXGI_FORMAT_R8G8B8A8_UNORM));
  device.SetTexture(0, texture.Get());
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_WRAP));
  std::vector<TestVertex> vertices;
  for (int i = 0; i < 36; ++i) {
    const auto x = static_cast<float>(600 + i / 3 * 2 + (i % 3 == 1) * 2);
    const auto y = static_cast<float>(300 + (i % 3 == 2) * 16);
    vertices.push_back({x, y, 0, 1, {x / 640, y / 640, 0.25f, 0.5f}});
  }
  const Resource buffer = CreateVertices(device, vertices);
  device.SetConstants(Floats({kWidth, kHeight, 0, 0, 0.5f, 0.25f, 0.75f, 1.0f}));
  Canvas canvas(device, kWidth, kHeight);
  const DrawDescription draw = {.vertex = vertex_shader,
                                .pixel = pixel_shader,
                                .vertex_count = 36,
                                .before = [&](ID3D12GraphicsCommandList& list) {
                                  for (uint32_t i = 0; i < kDrawCount; ++i) {
                                    const float light = static_cast<float>(i) / kDrawCount;
                                    list.SetGraphicsRoot32BitConstants(0, 1, &light, 4);
                                    list.DrawInstanced(36, 1, 0, 0);
                                  }
                                }};
  for (auto _ : state) canvas.Draw(draw);
  state.SetItemsProcessed(state.iterations() * kDrawCount);
}

// What becomes of every picture of the console: a compute shader corrects its colours, and a draw
// brings it to the window.
void BM_Correction(benchmark::State& state) {
  TestDevice device(static_cast<int>(state.range(0)));
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(16, 8, 1);
  const Texture<float> source = shader.Texture2D<float>("source", 0);
  const TypedBuffer<float> destination = shader.WritableTexture2D<float>("destination", 0);
  const UInt thread = shader.ThreadId();
  const Float color = source.Load(thread("xy"));
  destination.Store(thread("xy"), Join((color * color)("xyz"), Float(1.0f)));
  const Shader code = shader.Finish();

  const Resource frame =
      device.Create(TextureDescription(kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM));
  const Resource corrected = device.Create(TextureDescription(
      kWidth, kHeight, DXGI_FORMAT_R10G10B10A2_UNORM, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
  device.SetTexture(0, frame.Get());
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view = {
      DXGI_FORMAT_R10G10B10A2_UNORM, D3D12_UAV_DIMENSION_TEXTURE2D, {}};
  device->CreateUnorderedAccessView(corrected.Get(), nullptr, &view, device.WritableView(0));
  for (auto _ : state) device.Dispatch(code, kWidth / 16, kHeight / 8);
  state.SetItemsProcessed(state.iterations());
}

void BM_Presentation(benchmark::State& state) {
  constexpr uint32_t kWindowWidth = 1920;
  constexpr uint32_t kWindowHeight = 1080;
  TestDevice device(static_cast<int>(state.range(0)));
  ShaderWriter shader(ProgramType::kPixel);
  const Texture<float> picture = shader.Texture2D<float>("picture", 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> output = shader.Output<float>({"SV_Target"});
  output =
      picture.Sample(sampler, position("xy") * Float(1.0f / kWindowWidth, 1.0f / kWindowHeight));
  const Shader pixel_shader = shader.Finish();
  const Shader vertex_shader = VertexShader();

  const Resource frame =
      device.Create(TextureDescription(kWidth, kHeight, DXGI_FORMAT_R10G10B10A2_UNORM));
  device.SetTexture(0, frame.Get());
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP));
  const Resource vertices =
      CreateVertices(device, {{0, 0}, {2 * kWindowWidth, 0}, {0, 2 * kWindowHeight}});
  device.SetConstants(Floats({kWindowWidth, kWindowHeight}));
  Canvas canvas(device, kWindowWidth, kWindowHeight, DXGI_FORMAT_B8G8R8A8_UNORM);
  const DrawDescription draw = {.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3};
  for (auto _ : state) canvas.Draw(draw);
  state.SetItemsProcessed(state.iterations());
}

void SetWorkers(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("workers")
      ->Arg(1)
      ->Arg(2)
      ->Arg(4)
      ->Arg(8)
      ->MeasureProcessCPUTime()
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
}

BENCHMARK(BM_Scene)->Apply(SetWorkers);
BENCHMARK(BM_SceneInOrderedView)->Apply(SetWorkers);
BENCHMARK(BM_Correction)->Apply(SetWorkers);
BENCHMARK(BM_Presentation)->Apply(SetWorkers);
BENCHMARK(BM_SmallDraws)->Apply(SetWorkers);

}  // namespace
}  // namespace orvane::graphics::d3d12
