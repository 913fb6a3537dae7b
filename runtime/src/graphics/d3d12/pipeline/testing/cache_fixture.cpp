/*
 * Supplies small guest shaders, one root signature, registers and constants, with which a pipeline
 * cache can make pipelines that really draw. The constructor fills these in and then starts the
 * cache; Request sets the primitive, translates the shaders and describes a pipeline; Draw runs
 * its state and returns the pixels. Registers, system_constants and float_constants stay open to
 * the tests: Draw uploads the constants anew on each call, while registers must be set before the
 * request they are meant for.
 */
#include "cache_fixture.h"

#include <orvane/core/cvar.h>

namespace orvane::graphics::d3d12 {
namespace {

using namespace ucode;

// In the order of `parameters` in the constructor; the two have to change together.
enum RootParameter : UINT { kSystem, kFloats, kOutput };

}  // namespace

Microcode GuestProgram(std::vector<ControlFlow> program) {
  Microcode words = Program(std::move(program));
  // The assembler gives words in the host's order, but the cache expects them as they lie in guest
  // memory.
  for (uint32_t& word : words) word = ByteSwap(word);
  return words;
}

// The first instruction loads the address register from the vertex index in R0.x, so C(0).a0()
// picks the position constant for that index. Index 2, for example, reads float_constants[2].
Microcode TestVertexShader(uint32_t number) {
  Microcode words =
      GuestProgram({Exec({Alu(Scalar(AluScalarOpcode::kMaxAddress, R(0, ""), R(0, "xx")))}),
                    Alloc(AllocKind::kPosition), Exec({Move(Position(), C(0).a0())}),
                    Alloc(AllocKind::kInterpolators), ExecEnd({Move(Interpolator(0), C(4))})});
  words.insert(words.end(), {number, 0, 0});  // never executed
  return words;
}

Microcode TestPixelShader(uint32_t number) {
  Microcode words =
      GuestProgram({Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), R(0))})});
  // Sets shaders apart by their words alone, as in TestVertexShader; what they draw stays the
  // same.
  words.insert(words.end(), {number, 0, 0});
  return words;
}

// The cache is started last, since it takes the registers and `host` as they have been set up
// here.
CacheFixture::CacheFixture() {
  // The tables begin where the root views end: u0 is the output, so the UAV range starts at u1,
  // and b0 and b1 hold the constants, so the CBV range starts at b2.
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 16, 0, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 1, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_CBV, 3, 2, 0, 0}};
  // Direct3D 12 does not allow samplers in one table with other kinds of view, hence a table of
  // their own.
  const D3D12_DESCRIPTOR_RANGE samplers = {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 16, 0, 0, 0};
  // The tables only let pipelines be created; nothing is drawn with them.
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV, .Descriptor = {0, 0}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV, .Descriptor = {1, 0}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_UAV, .Descriptor = {0, 0}},
      {.DescriptorTable = {3, ranges}},
      {.DescriptorTable = {1, &samplers}}};
  signature = queue.CreateSignature(parameters);

  host.device = queue.device();
  host.targets.msaa_2x_supported = true;
  // Every combination of shaders gets the same signature. The function keeps `this`, so the
  // fixture must stay where it is while the cache lives.
  host.root_signature = [this](const DxbcShader&, const DxbcShader*, bool) {
    return signature.Get();
  };

  registers.Set(reg::ModeControl{.edram_mode = xenos::EdramMode::kColorDepth});
  registers.Set(reg::SurfaceInfo{.pitch = kSize});
  // A source factor of one lets the colour of the pixel shader through unscaled.
  for (const uint32_t index : reg::BlendControl::kIndices) {
    registers.Set(index, reg::ToWord(reg::BlendControl{.color_source = xenos::BlendFactor::kOne,
                                                       .alpha_source = xenos::BlendFactor::kOne}));
  }
  // With less, equal and greater all passing, the alpha test drops no ordinary value.
  system_constants.br_flags =
      kWNotReciprocal | kAlphaPassIfLess | kAlphaPassIfEqual | kAlphaPassIfGreater;
  // The whole range of indices, so that no index is clamped unless a test narrows it.
  system_constants.br_vertex_index_min_max = {0, xenos::kVertexIndexMask};
  system_constants.br_ndc_scale = {1, 1, 1};
  system_constants.br_color_exp_bias = {1, 1, 1, 1};
  float_constants[4] = {1, 1, 1, 1};
  StartCache();
}

CacheFixture::~CacheFixture() {
  // The cache ends before the flags that it ran with are reset. The reset keeps the flag set in
  // StartCache from reaching later tests.
  cache.reset();
  cvar::ResetAllFlags();
}

void CacheFixture::StartCache(int creation_threads) {
  // The old cache goes before the flag changes and before its successor exists, so two never share
  // the registers at once.
  cache.reset();
  cvar::SetFlagByName("d3d12_pipeline_creation_threads", std::to_string(creation_threads));
  cache = std::make_unique<PipelineCache>(registers, host);
  cache->Initialize();
}

Shader& CacheFixture::Load(ShaderType type, const Microcode& microcode) {
  Shader& shader =
      *cache->LoadShader(type, microcode.data(), static_cast<uint32_t>(microcode.size()));
  // The shader has to be analyzed before the callers ask for its modification and translation.
  cache->AnalyzeShader(shader);
  return shader;
}

Shader::Translation* CacheFixture::VertexTranslation(const Microcode& microcode,
                                                     HostVertexShaderType type) {
  Shader& shader = Load(ShaderType::kVertex, microcode);
  return shader.GetOrCreateTranslation(cache->GetCurrentVertexShaderModification(shader, type, 1));
}

Shader::Translation* CacheFixture::PixelTranslation(const Microcode& microcode) {
  Shader& shader = Load(ShaderType::kPixel, microcode);
  return shader.GetOrCreateTranslation(
      cache->GetCurrentPixelShaderModification(shader, 1, UINT32_MAX, {}));
}

PipelineRequest CacheFixture::Request(const Microcode& vertex, const Microcode& pixel,
                                      xenos::PrimitiveType primitive, HostVertexShaderType type) {
  // Comes before the translations below, because the cache derives their modifications from the
  // registers as they are at that moment.
  registers.Set(reg::DrawInitiator{.primitive_type = primitive});
  return {.vertex = VertexTranslation(vertex, type),
          .pixel = pixel.empty() ? nullptr : PixelTranslation(pixel),
          .host_primitive = primitive,
          .color_mask = 0b1111,
          .bound_targets = 0b10};
}

std::vector<uint32_t> CacheFixture::Draw(ID3D12PipelineState* state, const DrawCall& call) {
  constexpr auto kState = D3D12_RESOURCE_STATE_RENDER_TARGET;
  const Resource target = queue.Create(TextureDescription(kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM,
                                                          D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET),
                                       kState);
  const auto heap = queue.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV);
  const D3D12_CPU_DESCRIPTOR_HANDLE view = heap->GetCPUDescriptorHandleForHeapStart();
  queue->CreateRenderTargetView(target.Get(), nullptr, view);
  // Copies of the constants as they are now. These resources are locals, so they outlive both the
  // run and the download at the end.
  const Resource system = queue.CreateUpload(std::vector{system_constants});
  const Resource floats = queue.CreateUpload(float_constants);
  const Resource indices = queue.CreateUpload(call.indices);
  queue.Run([&](ID3D12GraphicsCommandList& list) {
    const auto count = static_cast<UINT>(call.indices.size());
    const D3D12_VIEWPORT viewport = {0, 0, kSize, kSize, 0, 1};
    const D3D12_RECT scissor = {0, 0, kSize, kSize};
    const D3D12_INDEX_BUFFER_VIEW index_view = {indices->GetGPUVirtualAddress(), count * 4,
                                                DXGI_FORMAT_R32_UINT};
    list.SetPipelineState(state);
    // Set before the root views, as a change of root signature drops the arguments bound earlier.
    list.SetGraphicsRootSignature(signature.Get());
    list.SetGraphicsRootConstantBufferView(kSystem, system->GetGPUVirtualAddress());
    list.SetGraphicsRootConstantBufferView(kFloats, floats->GetGPUVirtualAddress());
    // A pipeline that writes to u0 needs `output`; for others the parameter stays unset.
    if (call.output) {
      list.SetGraphicsRootUnorderedAccessView(kOutput, call.output->GetGPUVirtualAddress());
    }
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.OMSetRenderTargets(1, &view, FALSE, nullptr);
    list.IASetPrimitiveTopology(call.topology);
    list.IASetIndexBuffer(&index_view);
    list.DrawIndexedInstanced(count, 1, 0, 0, 0);
  });
  return queue.Download(target, kState);
}

}  // namespace orvane::graphics::d3d12
