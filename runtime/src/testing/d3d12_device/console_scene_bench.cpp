// Pictures per second as games have them: translated pixel shaders that test depth, blend and write
// the console's framebuffer themselves, at 1280 x 720 in two layers of square cells. Items are
// pictures, and CPU is that of all workers together.
#include <benchmark/benchmark.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/pipeline/shader/value_conversions.h>

#include <cstring>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using dxbc::ConstantBuffer;
using dxbc::Float;
using dxbc::ProgramType;
using dxbc::RawBuffer;
using dxbc::ShaderWriter;
using dxbc::UInt;
using dxbc::Variable;
using V = AluVectorOpcode;

constexpr uint32_t kWidth = 1280;
constexpr uint32_t kHeight = 720;
constexpr uint32_t kTileWidth = 80;
// In dwords, one for each pixel of 80 x 16.
constexpr uint32_t kTileSize = 80 * 16;

// The cost of a pixel is 30 multiply-adds and a final multiplication. Their targets go round R2 to
// R5 and their sources round R0 to R5, so that later steps use earlier results. For i = 7 that is
// R5 = R1 * C7 + R1.
Shader MakePixelShader() {
  using namespace ucode;  // NOLINT: the program reads better.
  std::vector<Instruction> block;
  for (uint32_t i = 0; i < 30; ++i) {
    block.push_back(Alu(Vector(V::kMad, R(2 + i % 4), R(i % 6), C(i), R(1))));
  }
  block.push_back(Alu(Vector(V::kMul, Color(0), R(2), C(200))));
  AssembledShader shader(ShaderType::kPixel,
                         {Alloc(AllocKind::kInterpolators), ExecEnd(std::move(block))});
  DxbcShaderTranslator translator(0, true, true, false, true, 1, 1);
  // The two interpolators are the ones that the vertex shader writes as TEXCOORD 0 and 1.
  auto& translation =
      *shader.GetOrCreateTranslation(PixelShaderModification{.interpolator_mask = 0b11}.bits());
  translator.TranslateAnalyzedShader(translation);
  return translation.translated_binary();
}

// Fetches its vertices from a buffer by number, without an input layout. The constants must keep
// the order in which BM_ConsoleScene fills them: two floats of size, then the first vertex.
Shader MakeVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  ConstantBuffer constants = shader.Constants("constants", 1);
  const Float size = constants.Add<float>("size", 2);
  // SV_VertexID starts at 0 in each draw, so the place of the draw in the common buffer has to
  // come from here.
  const UInt first_vertex = constants.Add<uint32_t>("first_vertex");
  const RawBuffer vertices = shader.ReadOnlyBytes("vertices", 7);
  const UInt id = shader.Input<uint32_t>({"SV_VertexID", 0, 1});
  Variable<float> first = shader.Output<float>({"TEXCOORD", 0});
  Variable<float> second = shader.Output<float>({"TEXCOORD", 1});
  Variable<float> position = shader.Output<float>({"SV_Position"});
  const UInt address = (id + first_vertex) * static_cast<uint32_t>(sizeof(TestVertex));
  const Float place = AsFloat(vertices.Load(address, 4));
  // The first 16 bytes of a vertex are x, y, depth and w; the four interpolated values follow.
  const Float value = AsFloat(vertices.Load(address + 16, 4));
  first = value;
  second = value("wzyx");
  // From pixels to the range of -1 to 1: x = 320 of 1280 gives -0.5. The y axis points down in
  // pixels and up in clip space, hence the minus below.
  const Float unit = place("xy") / size * 2.0f - 1.0f;
  // The rasterizer divides by w, so multiplying by it first keeps the corner on its pixel, while
  // the interpolation still has to correct for perspective.
  position("x") = unit.x() * place.w();
  position("y") = -unit.y() * place.w();
  position("z") = place.z() * place.w();
  position("w") = place.w();
  return shader.Finish();
}

SystemConstants MakeSystemConstants() {
  constexpr uint32_t kTilesPerRow = kWidth / kTileWidth;
  SystemConstants constants;
  // Less, equal and greater all pass, for alpha as for depth. The tests are carried out, but the
  // second layer is not rejected behind the first.
  constants.br_flags = kAlphaPassIfLess | kAlphaPassIfEqual | kAlphaPassIfGreater |
                       kRovDepthStencil | kRovDepthPassIfLess | kRovDepthPassIfEqual |
                       kRovDepthPassIfGreater | kRovDepthWrite | kRovDepthStencilEarlyWrite;
  // 16 tiles in a row at 1280 dwords each make 20480.
  constants.br_edram_32bpp_tile_pitch_dwords_scaled = kTilesPerRow * kTileSize;
  // Depth starts behind the colours: 45 rows of tiles at 20480 dwords are 921600.
  constants.br_edram_depth_base_dwords_scaled = kHeight / 16 * kTilesPerRow * kTileSize;
  constants.br_color_exp_bias.fill(1.0f);
  constants.br_edram_rt_format_flags[0] = GetEdramRTFormatFlags(ColorRenderTargetFormat::k_8_8_8_8);
  constants.br_edram_rt_clamp[0] = {0, 0, 1, 1};
  constants.br_edram_rt_blend_factors_ops.fill(0x00010001);
  constants.br_edram_rt_keep_mask = {{{0, 0, ~0u, ~0u}, {~0u, ~0u, ~0u, ~0u}}};
  return constants;
}

// Constant buffers at b0 to b4, then the views of the test device.
ComPtr<ID3D12RootSignature> MakeSignature(TestDevice& device) {
  constexpr UINT kBufferCount = 5;
  // Both ranges share one table, with the writable views right after the read-only ones.
  const D3D12_DESCRIPTOR_RANGE views[] = {
      {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, TestDevice::kViewCount, 0, 0, 0},
      {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, TestDevice::kViewCount, 0, 0, TestDevice::kViewCount}};
  // The zeros matter: they stand for a descriptor table and for visibility to all shaders, so just
  // the types of the constant buffers are set below.
  D3D12_ROOT_PARAMETER parameters[kBufferCount + 1]{};
  for (UINT i = 0; i < kBufferCount; ++i) {
    parameters[i].ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV;
    // Parameter i is register b<i>, so the numbers used when drawing are those of the registers.
    // The table follows as number 5.
    parameters[i].Descriptor = {i, 0};
  }
  parameters[kBufferCount].DescriptorTable = {2, views};
  const D3D12_ROOT_SIGNATURE_DESC description = {kBufferCount + 1, parameters};
  ComPtr<ID3DBlob> blob;
  ComPtr<ID3D12RootSignature> signature;
  D3D12SerializeRootSignature(&description, D3D_ROOT_SIGNATURE_VERSION_1, &blob, nullptr);
  device->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                              IID_PPV_ARGS(&signature));
  return signature;
}

// The arguments are the number of workers, the edge of a cell in pixels, and the draws into which
// one picture is divided.
void BM_ConsoleScene(benchmark::State& state) {
  TestDevice device(static_cast<int>(state.range(0)));
  const auto cell = static_cast<uint32_t>(state.range(1));
  const auto draw_count = static_cast<uint32_t>(state.range(2));
  const Shader vertex_shader = MakeVertexShader();
  const Shader pixel_shader = MakePixelShader();
  const ComPtr<ID3D12RootSignature> signature = MakeSignature(device);
  const SystemConstants system = MakeSystemConstants();
  const Resource system_buffer =
      device.CreateBuffer({reinterpret_cast<const uint8_t*>(&system), sizeof system});
  // 2048 tiles are 2621440 dwords, enough for colours and depth, which together take 1843200.
  const Resource framebuffer = device.CreateBuffer(std::vector<uint32_t>(2048 * kTileSize));
  device.SetWritableWords(1, framebuffer.Get());

  std::vector<TestVertex> vertices;
  for (const float depth : {0.25f, 0.75f}) {
    for (uint32_t y = 0; y < kHeight; y += cell) {
      for (uint32_t x = 0; x < kWidth; x += cell) {
        // Two triangles for each cell, which share the edge between the corners (1, 0) and (0, 1)
        // and turn the same way.
        for (const auto& [dx, dy] : {std::pair{0, 0}, {1, 0}, {0, 1}, {0, 1}, {1, 0}, {1, 1}}) {
          const auto corner_x = static_cast<float>(x + dx * cell);
          const auto corner_y = static_cast<float>(y + dy * cell);
          // w grows from 1 at the top to 2 at the bottom, so that it differs within a triangle.
          vertices.push_back({corner_x,
                              corner_y,
                              depth,
                              1.0f + corner_y / kHeight,
                              {corner_x / 640, corner_y / 640, 0.25f, 0.5f}});
        }
      }
    }
  }
  const Resource buffer = CreateVertices(device, vertices);
  // Must divide without a remainder, or the last vertices are not drawn. Cells of 10 pixels make
  // 9216 squares in each of two layers, 110592 vertices in all, and so 216 for each of 512 draws.
  const auto vertices_per_draw = static_cast<uint32_t>(vertices.size()) / draw_count;
  // As games do: every draw has constants of its own.
  constexpr uint32_t kFloatCount = 1024;
  // 1024 floats are 4096 bytes, which keeps each draw's part at a multiple of the 256 bytes that
  // D3D12 asks for in the address of a constant buffer.
  std::vector<float> floats(kFloatCount * draw_count, 0.5f);
  for (uint32_t i = 0; i < draw_count; ++i) {
    floats[i * kFloatCount] = kWidth;
    floats[i * kFloatCount + 1] = kHeight;
    // The shader reads this place as an integer, so the bits are stored and not the converted
    // number.
    floats[i * kFloatCount + 2] = std::bit_cast<float>(i * vertices_per_draw);
  }
  const Resource float_buffer = device.CreateBuffer(floats);
  Canvas canvas(device, kWidth, kHeight);
  const DrawDescription draw = {
      .vertex = vertex_shader,
      .pixel = pixel_shader,
      .change =
          [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
            description.pRootSignature = signature.Get();
            // The pixel shader writes the framebuffer through its view, so no target is bound, and
            // the sample count has to be given by the line below.
            description.NumRenderTargets = 0;
            description.RasterizerState.ForcedSampleCount = 1;
          },
      .before =
          [&](ID3D12GraphicsCommandList& list) {
            // Comes before the buffers and the table, since setting another root signature drops
            // the arguments bound so far.
            list.SetGraphicsRootSignature(signature.Get());
            list.SetGraphicsRootConstantBufferView(0, system_buffer->GetGPUVirtualAddress());
            list.SetGraphicsRootDescriptorTable(5, device.view_table());
            for (uint32_t i = 0; i < draw_count; ++i) {
              const UINT64 offset = UINT64{i} * kFloatCount * sizeof(float);
              // The one binding that changes between draws, which is the cost that many draws are
              // to show.
              list.SetGraphicsRootConstantBufferView(1,
                                                     float_buffer->GetGPUVirtualAddress() + offset);
              list.DrawInstanced(vertices_per_draw, 1, 0, 0);
            }
          }};
  for (auto _ : state) canvas.Draw(draw);
  state.SetItemsProcessed(state.iterations());
  // Nothing is worth measuring that does not draw.
  const std::vector<uint8_t> bytes = device.Download(framebuffer.Get());
  // Looks at the first byte of the first and of the last colour tile: 1280 * 719 = 920320 dwords
  // are 719 tiles, and 720 lie before the depth.
  if (bytes[0] == 0 || bytes[size_t{kWidth} * (kHeight - 1) * 4] == 0) {
    state.SkipWithError("The picture is empty");
  }
}
// Two scenes for each number of workers: large cells in a single draw, and small ones in 512
// draws. Rates follow real time, since the processor time adds up over the workers.
BENCHMARK(BM_ConsoleScene)
    ->ArgNames({"workers", "cell", "draws"})
    ->ArgsProduct({{1, 2, 4, 8}, {40}, {1}})
    ->ArgsProduct({{1, 2, 4, 8}, {10}, {512}})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace orvane::graphics::d3d12
