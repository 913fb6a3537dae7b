/*
 * Turns a pipeline description and its translated shaders into a Direct3D 12 pipeline state
 * object. CreateD3D12Pipeline checks that the shaders are translated, has DescribePipelineState
 * fill the descriptor through the Set helpers, and hands it to the device. The descriptor points
 * into the buffers of the pipeline and of BuiltInShaders, so both must stay alive and unchanged
 * until the device call returns. On the interlock path the depth, stencil and colour target state
 * stays zero, since that work is left to the pixel shader.
 */
#include "pipeline_state.h"

#include <orvane/core/log.h>
#include <orvane/platform/string.h>

#include <algorithm>
#include <string>

#include "shader_library.h"
#include "shaders/float24_shaders.h"
#include "shaders/tessellation_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using xenos::MsaaSamples;
using xenos::TessellationMode;
using State = D3D12_GRAPHICS_PIPELINE_STATE_DESC;

// The result borrows the container's memory, so the container must outlive it. The length is in
// bytes whatever the element type: ten uint32_t words give 40. An empty container gives a null
// pointer and length 0, which Direct3D takes as an absent stage.
template <typename Words>
D3D12_SHADER_BYTECODE Bytecode(const Words& words) {
  return {words.empty() ? nullptr : words.data(), std::span(words).size_bytes()};
}

std::vector<uint8_t> WriteDepthPixelShader(const PipelineHost& host) {
  // Comes first because the interlock shader does the whole depth test, so the float24 settings
  // play no part there.
  if (host.uses_interlock) return MakeTranslator(host)->CreateDepthOnlyPixelShader();
  if (!host.targets.depth_float24_convert_in_pixel_shader) return {};
  return host.targets.depth_float24_round ? WriteFloat24RoundingPixelShader()
                                          : WriteFloat24TruncatingPixelShader();
}

// The host numbers comparisons and stencil operations as the guest does, but from 1.
D3D12_COMPARISON_FUNC ToHost(xenos::CompareFunction function) {
  // Guest 0 becomes 1, D3D12_COMPARISON_FUNC_NEVER, and guest 7 becomes 8,
  // D3D12_COMPARISON_FUNC_ALWAYS.
  return static_cast<D3D12_COMPARISON_FUNC>(static_cast<uint32_t>(function) + 1);
}

D3D12_STENCIL_OP ToHost(xenos::StencilOp operation) {
  return static_cast<D3D12_STENCIL_OP>(static_cast<uint32_t>(operation) + 1);
}

D3D12_BLEND ToHost(HostBlendFactor factor) {
  // Indexed by the numeric value of HostBlendFactor, so the order must follow that enumeration:
  // value 4 selects D3D12_BLEND_SRC_ALPHA.
  constexpr D3D12_BLEND kFactors[16] = {
      D3D12_BLEND_ZERO,
      D3D12_BLEND_ONE,
      D3D12_BLEND_SRC_COLOR,
      D3D12_BLEND_INV_SRC_COLOR,
      D3D12_BLEND_SRC_ALPHA,
      D3D12_BLEND_INV_SRC_ALPHA,
      D3D12_BLEND_DEST_COLOR,
      D3D12_BLEND_INV_DEST_COLOR,
      D3D12_BLEND_DEST_ALPHA,
      D3D12_BLEND_INV_DEST_ALPHA,
      D3D12_BLEND_BLEND_FACTOR,
      D3D12_BLEND_INV_BLEND_FACTOR,
      D3D12_BLEND_SRC_ALPHA_SAT,
      D3D12_BLEND_ALPHA_FACTOR,
      D3D12_BLEND_INV_ALPHA_FACTOR,
  };
  return kFactors[static_cast<uint32_t>(factor)];
}

D3D12_BLEND_OP ToHost(xenos::BlendOp operation) {
  switch (operation) {
    case xenos::BlendOp::kSubtract:
      return D3D12_BLEND_OP_SUBTRACT;
    case xenos::BlendOp::kMin:
      return D3D12_BLEND_OP_MIN;
    case xenos::BlendOp::kMax:
      return D3D12_BLEND_OP_MAX;
    case xenos::BlendOp::kReverseSubtract:
      return D3D12_BLEND_OP_REV_SUBTRACT;
    // Covers addition and also a value without a case above, so this conversion cannot fail.
    default:
      return D3D12_BLEND_OP_ADD;
  }
}

// Returns false when there is no built-in hull shader for the tessellation mode and domain, or
// when an untessellated pipeline has a topology or vertex shader type outside the accepted ones.
// The state is partly filled by then and must not be used.
bool SetVertexStages(const Pipeline& pipeline, const BuiltInShaders& shaders, State& state) {
  const PipelineDescription& description = pipeline.description;
  const D3D12_SHADER_BYTECODE translated = Bytecode(pipeline.vertex->translated_binary());
  state.GS = Bytecode(pipeline.geometry_shader);
  state.IBStripCutValue = description.strip_cut_index == StripCutIndex::kFFFF
                              ? D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF
                          : description.strip_cut_index == StripCutIndex::kFFFFFFFF
                              ? D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFFFFFF
                              : D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED;
  // With tessellation the guest's vertex shader runs after the tessellator, so its translation
  // goes into the domain stage and built-in shaders fill the vertex and hull stages. Topology and
  // tessellation mode share one field, and is_tessellated decides how it is read.
  if (description.is_tessellated()) {
    const TessellationMode mode{description.topology_or_tessellation_mode};
    state.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
    state.VS = shaders.tessellation_vertex(mode);
    state.HS = shaders.hull(mode, description.host_vertex_type());
    state.DS = translated;
    // BuiltInShaders writes hulls for triangle and quad domains, so a line domain arrives here
    // with an empty hull and is refused.
    return state.HS.pShaderBytecode != nullptr;
  }
  constexpr D3D12_PRIMITIVE_TOPOLOGY_TYPE kTopologies[] = {D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT,
                                                           D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE,
                                                           D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE};
  // The field indexes kTopologies directly: 0 is points, 1 lines, 2 triangles, and 3 or more would
  // read past the table. A domain shader type is refused because its translation cannot run in the
  // vertex stage.
  if (description.host_vertex_type() != HostVertexShaderType::kVertex ||
      description.topology_or_tessellation_mode >= std::size(kTopologies)) {
    return false;
  }
  state.PrimitiveTopologyType = kTopologies[description.topology_or_tessellation_mode];
  state.VS = translated;
  return true;
}

D3D12_SHADER_BYTECODE ChoosePixelShader(const Pipeline& pipeline, const PipelineHost& host,
                                        const BuiltInShaders& shaders) {
  if (pipeline.pixel) return Bytecode(pipeline.pixel->translated_binary());
  // Without a pixel shader the host writes its own depth unconverted, which matters when the depth
  // buffer stands for 24-bit floats. If no conversion is configured, depth_pixel() is itself empty
  // and the stage stays absent.
  const bool tests_float24 = pipeline.description.is_depth_enabled() &&
                             pipeline.description.depth_format == DepthRenderTargetFormat::kD24FS8;
  return host.uses_interlock || tests_float24 ? shaders.depth_pixel() : D3D12_SHADER_BYTECODE();
}

// At a resolution scale of 2, depth changes half as much from one host pixel to the next, so a
// guest slope bias of 1.5 becomes 3. With unequal scales, such as 2 by 1, the larger one is used.
// The constant bias is not scaled.
void SetRasterizer(const PipelineDescription& description, const PipelineHost& host,
                   D3D12_RASTERIZER_DESC& rasterizer) {
  rasterizer.FillMode =
      description.is_wireframe ? D3D12_FILL_MODE_WIREFRAME : D3D12_FILL_MODE_SOLID;
  rasterizer.CullMode = description.cull_mode == CullMode::kFront  ? D3D12_CULL_MODE_FRONT
                        : description.cull_mode == CullMode::kBack ? D3D12_CULL_MODE_BACK
                                                                   : D3D12_CULL_MODE_NONE;
  rasterizer.FrontCounterClockwise = description.front_is_counter_clockwise;
  rasterizer.DepthBias = description.depth_bias;
  // The host's slope is per host pixel.
  rasterizer.SlopeScaledDepthBias =
      description.slope_scaled_depth_bias *
      static_cast<float>(std::max(host.targets.edram.scale_x, host.targets.edram.scale_y));
  rasterizer.DepthClipEnable = description.depth_clip;
}

bool SetSamples(MsaaSamples samples, const PipelineHost& host, State& state) {
  if (samples > MsaaSamples::k4X) return false;
  const uint32_t count = host.targets.GetHostSampleCount(samples);
  // With no targets bound, the interlock path gets its sample count from ForcedSampleCount
  // instead. Direct3D allows that with depth and stencil tests off, which holds because
  // DescribePipelineState skips SetDepthStencil on this path.
  state.SampleDesc.Count = host.uses_interlock ? 1 : count;
  if (host.uses_interlock) state.RasterizerState.ForcedSampleCount = count;
  // The descriptor starts zeroed, and a zero mask would discard all samples, so this must be set
  // even without multisampling.
  state.SampleMask = host.targets.GetHostSampleMask(samples);
  return true;
}

void SetDepthStencil(const PipelineDescription& description, State& state) {
  D3D12_DEPTH_STENCIL_DESC& tests = state.DepthStencilState;
  if (description.is_depth_enabled()) {
    tests.DepthEnable = TRUE;
    tests.DepthWriteMask =
        description.depth_write ? D3D12_DEPTH_WRITE_MASK_ALL : D3D12_DEPTH_WRITE_MASK_ZERO;
    tests.DepthFunc = ToHost(description.depth_function);
  }
  if (description.stencil_enable) {
    tests.StencilEnable = TRUE;
    tests.StencilReadMask = static_cast<UINT8>(description.stencil_read_mask);
    tests.StencilWriteMask = static_cast<UINT8>(description.stencil_write_mask);
    // The braces fill stencil fail, depth fail, pass and function in the order in which
    // D3D12_DEPTH_STENCILOP_DESC declares them.
    tests.FrontFace = {ToHost(description.front_stencil_fail), ToHost(description.front_depth_fail),
                       ToHost(description.front_pass), ToHost(description.front_function)};
    tests.BackFace = {ToHost(description.back_stencil_fail), ToHost(description.back_depth_fail),
                      ToHost(description.back_pass), ToHost(description.back_function)};
  }
  // With both tests off, DSVFormat stays DXGI_FORMAT_UNKNOWN and the pipeline declares no depth
  // buffer.
  if (tests.DepthEnable || tests.StencilEnable) {
    state.DSVFormat = GetDepthDSVDXGIFormat(description.depth_format);
  }
}

bool SetColorTargets(const PipelineDescription& description, const PipelineHost& host,
                     State& state) {
  // Without this the host would apply the blending and write mask of target 0 to all targets.
  state.BlendState.IndependentBlendEnable = TRUE;
  for (UINT i = 0; i < description.render_targets.size(); ++i) {
    const PipelineRenderTarget& target = description.render_targets[i];
    if (!target.is_used) continue;
    // Used targets may have gaps. With 0 and 2 in use the count is 3, and slot 1 keeps
    // DXGI_FORMAT_UNKNOWN and a write mask of 0 from the zeroed descriptor.
    state.NumRenderTargets = i + 1;
    state.RTVFormats[i] =
        GetColorDrawDXGIFormat(target.format, host.targets.gamma_render_target_as_unorm16);
    if (state.RTVFormats[i] == DXGI_FORMAT_UNKNOWN) return false;
    D3D12_RENDER_TARGET_BLEND_DESC& blend = state.BlendState.RenderTarget[i];
    blend.RenderTargetWriteMask = static_cast<UINT8>(target.write_mask);
    // The write mask is set before this point because it applies to unblended targets too.
    if (!target.is_blended()) continue;
    blend.BlendEnable = TRUE;
    blend.SrcBlend = ToHost(target.color_source);
    blend.DestBlend = ToHost(target.color_dest);
    blend.BlendOp = ToHost(target.color_op);
    blend.SrcBlendAlpha = ToHost(target.alpha_source);
    blend.DestBlendAlpha = ToHost(target.alpha_dest);
    blend.BlendOpAlpha = ToHost(target.alpha_op);
  }
  return true;
}

bool IsTranslated(const Shader::Translation* translation, const char* stage) {
  // A null translation passes, because a pipeline may have no pixel shader.
  if (!translation || translation->is_translated()) return true;
  log::Error(log::gpu_category(), "{} shader {:016X} not translated", stage,
             translation->shader().ucode_hash());
  return false;
}

std::string NameOf(const Pipeline& pipeline) {
  const PipelineDescription& description = pipeline.description;
  return pipeline.pixel ? fmt::format("VS {:016X}, PS {:016X}", description.vertex_hash,
                                      description.pixel_hash)
                        : fmt::format("VS {:016X}", description.vertex_hash);
}

}  // namespace

BuiltInShaders::BuiltInShaders(const PipelineHost& host)
    : indexed_vertex_(WriteIndexedTessellationVertexShader()),
      adaptive_vertex_(WriteAdaptiveTessellationVertexShader()),
      depth_pixel_(WriteDepthPixelShader(host)) {
  using enum HostVertexShaderType;
  // Three modes times four domains make twelve hulls, written up front so that hull() is a plain
  // lookup that needs no lock. Descriptors point into these vectors, so the map must not change
  // afterwards.
  for (const TessellationMode mode :
       {TessellationMode::kDiscrete, TessellationMode::kContinuous, TessellationMode::kAdaptive}) {
    for (const HostVertexShaderType domain : {kTriangleDomainCPIndexed, kTriangleDomainPatchIndexed,
                                              kQuadDomainCPIndexed, kQuadDomainPatchIndexed}) {
      hulls_[{mode, domain}] = WriteHullShader(mode, domain);
    }
  }
}

D3D12_SHADER_BYTECODE BuiltInShaders::tessellation_vertex(TessellationMode mode) const {
  return Bytecode(mode == TessellationMode::kAdaptive ? adaptive_vertex_ : indexed_vertex_);
}

D3D12_SHADER_BYTECODE BuiltInShaders::hull(TessellationMode mode,
                                           HostVertexShaderType domain) const {
  const auto found = hulls_.find({mode, domain});
  return found == hulls_.end() ? D3D12_SHADER_BYTECODE() : Bytecode(found->second);
}

D3D12_SHADER_BYTECODE BuiltInShaders::depth_pixel() const {
  return Bytecode(depth_pixel_);
}

bool DescribePipelineState(const Pipeline& pipeline, const PipelineHost& host,
                           const BuiltInShaders& shaders, State& state) {
  const PipelineDescription& description = pipeline.description;
  // The helpers leave the fields of disabled features untouched, so values from an earlier use
  // would leak into this pipeline.
  state = {};
  state.pRootSignature = pipeline.root_signature;
  if (!SetVertexStages(pipeline, shaders, state) ||
      !SetSamples(description.msaa_samples, host, state)) {
    return false;
  }
  SetRasterizer(description, host, state.RasterizerState);
  // The host rasterizes nothing when there is neither a pixel shader nor a test.
  if (description.cull_mode != CullMode::kDisableRasterization) {
    state.PS = ChoosePixelShader(pipeline, host, shaders);
    if (!host.uses_interlock) SetDepthStencil(description, state);
  }
  // The interlock path declares no colour targets, so an unsupported colour format cannot fail it
  // here.
  return host.uses_interlock || SetColorTargets(description, host, state);
}

ID3D12PipelineState* CreateD3D12Pipeline(const Pipeline& pipeline, const PipelineHost& host,
                                         const BuiltInShaders& shaders) {
  const std::string name = NameOf(pipeline);
  log::Debug(log::gpu_category(), "Creating graphics pipeline with {}", name);
  State description;
  // The translation checks come first because DescribePipelineState reads the translated binaries.
  // It also zeroes the descriptor, which is uninitialized until then.
  if (!IsTranslated(pipeline.vertex, "Vertex") || !IsTranslated(pipeline.pixel, "Pixel") ||
      !DescribePipelineState(pipeline, host, shaders, description)) {
    return nullptr;
  }
  ID3D12PipelineState* state = nullptr;
  if (FAILED(host.device->CreateGraphicsPipelineState(&description, IID_PPV_ARGS(&state)))) {
    log::Error(log::gpu_category(), "Failed to create graphics pipeline with {}", name);
    return nullptr;
  }
  state->SetName(string::ToUtf16(name).c_str());
  return state;
}

}  // namespace orvane::graphics::d3d12
