/*
 * Makes the GPU state for draws that copy tiles from one render target to another. Initialize
 * builds the vertex shader and the root signatures once and has to succeed first. Pipelines are
 * made at the first request for a key, from a pixel shader built for that key, and the outcome is
 * kept in a map, failures included. The code that binds and draws relies on the order of the root
 * parameters and of the stencil pipelines.
 */
#include "transfer_pipelines.h"

#include <orvane/graphics/flags.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/render_target/shaders/edram_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {

// By the bit of TransferBinding.
constexpr RootBinding kRootBindings[] = {{RootBinding::kConstants, 0}, {RootBinding::kSrv, 0},
                                         {RootBinding::kSrv, 1},       {RootBinding::kSrv, 2},
                                         {RootBinding::kConstants, 1}, {RootBinding::kSrv, 3},
                                         {RootBinding::kConstants, 2}};

// Has to agree with Vertex in transfers.cpp. The fields left out are zero: slot 0, offset 0,
// per-vertex data.
constexpr D3D12_INPUT_ELEMENT_DESC kPosition = {.SemanticName = "POSITION",
                                                .Format = DXGI_FORMAT_R32G32_FLOAT};

D3D12_DEPTH_STENCIL_DESC DescribeDepthStencil(TransferOutput output, bool has_stencil_output) {
  // Depth that is right already is left alone, which keeps it compressed.
  const bool skips_equal =
      output == TransferOutput::kDepth && cvars::depth_transfer_not_equal_test();
  // A pixel whose depth is equal fails the NOT_EQUAL test, yet its stencil may still differ, so
  // the depth-fail operation has to replace too.
  const D3D12_DEPTH_STENCILOP_DESC face = {
      .StencilFailOp = D3D12_STENCIL_OP_KEEP,
      .StencilDepthFailOp = skips_equal ? D3D12_STENCIL_OP_REPLACE : D3D12_STENCIL_OP_KEEP,
      .StencilPassOp = D3D12_STENCIL_OP_REPLACE,
      .StencilFunc = D3D12_COMPARISON_FUNC_ALWAYS};
  const bool writes_depth = output == TransferOutput::kDepth;
  // A stencil-only pass turns the depth test off, which leaves depth as it is. A depth pass writes
  // stencil only if the shader can give the reference value itself.
  return {.DepthEnable = writes_depth,
          .DepthWriteMask = writes_depth ? D3D12_DEPTH_WRITE_MASK_ALL : D3D12_DEPTH_WRITE_MASK_ZERO,
          .DepthFunc = skips_equal ? D3D12_COMPARISON_FUNC_NOT_EQUAL : D3D12_COMPARISON_FUNC_ALWAYS,
          .StencilEnable = !writes_depth || has_stencil_output,
          .StencilWriteMask = 0xFF,
          .FrontFace = face,
          .BackFace = face};
}

void ReportFailure(TransferShaderKey key) {
  const RenderTargetKey source = key.source(), dest = key.dest();
  std::string host_depth;
  if (key.bindings({}) & kTransferHostDepth) {
    host_depth =
        fmt::format(" + {}-sample host depth{}", GetSampleCount(key.host_depth_source_msaa_samples),
                    key.host_depth_source_is_copy ? " copy" : "");
  }
  Fail(
      "Failed to create a render target ownership transfer pipeline for {}-sample {}{} -> "
      "{}-sample {} for mode {}",
      GetSampleCount(source.msaa), source.format_name(), host_depth, GetSampleCount(dest.msaa),
      dest.format_name(), static_cast<uint32_t>(key.mode));
}

}  // namespace

bool TransferPipelines::Initialize() {
  vertex_shader_ = BuildTransferVertexShader();
  for (size_t i = 0; i < root_signatures_.size(); ++i) {
    std::vector<RootBinding> bindings;
    for (size_t bit = 0; bit < std::size(kRootBindings); ++bit) {
      // Parameters are packed in bit order. A mask of 0x13 has bits 0, 1 and 4, so bit 4 becomes
      // parameter 2; BindArguments counts the lower bits to find the same index.
      if (kTransferRootSignatures[i] >> bit & 1) bindings.push_back(kRootBindings[bit]);
    }
    root_signatures_[i] =
        CreateRootSignature(context_.provider(), bindings, D3D12_SHADER_VISIBILITY_PIXEL,
                            D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT);
    if (!root_signatures_[i]) {
      return Fail("Failed to create the render target ownership transfer root signature {:X}",
                  kTransferRootSignatures[i]);
    }
  }
  return true;
}

std::span<const ComPtr<ID3D12PipelineState>> TransferPipelines::GetOrCreateTransferPipelines(
    TransferShaderKey key) {
  const auto [entry, is_new] = transfer_pipelines_.try_emplace(key.word());
  if (is_new) {
    // A failure leaves an empty list in the map, so later calls neither try nor report again.
    // Entries are not replaced, so spans handed out earlier stay valid as the map grows.
    entry->second = Create(key);
    if (entry->second.empty()) ReportFailure(key);
  }
  return entry->second;
}

TransferPipelines::Pipelines TransferPipelines::Create(TransferShaderKey key) {
  const RenderTargetSettings& settings = context_.settings;
  const RenderTargetKey dest = key.dest();
  // The shared word buffer is refilled here and the description points into it, so it must not
  // change before the loop below is done.
  BuildTransferShader(key, settings, context_.shader_words);
  D3D12_GRAPHICS_PIPELINE_STATE_DESC description = ui::d3d12::util::DescribePlainPipeline(
      GetRootSignature(key), vertex_shader_, AsBytes(context_.shader_words), DXGI_FORMAT_UNKNOWN);
  description.InputLayout = {&kPosition, 1};
  if (dest.is_depth) {
    description.NumRenderTargets = 0;
    description.BlendState.RenderTarget[0].RenderTargetWriteMask = 0;
    description.DSVFormat = GetDepthDSVDXGIFormat(dest.depth_format());
    description.DepthStencilState =
        DescribeDepthStencil(key.output(), settings.use_stencil_reference_output);
  } else {
    description.RTVFormats[0] = GetColorOwnershipTransferDXGIFormat(
        dest.color_format(), settings.gamma_render_target_as_unorm16);
  }

  const bool is_by_bits = key.output() == TransferOutput::kStencilBit;
  Pipelines pipelines(is_by_bits ? 8 : 1);
  for (size_t i = 0; i < pipelines.size(); ++i) {
    // Pipeline i may write bit i alone: for i = 3 the mask is 0x08.
    if (is_by_bits) description.DepthStencilState.StencilWriteMask = static_cast<UINT8>(1 << i);
    pipelines[i] = CreateGraphicsPipeline(context_.provider(), description, settings, dest.msaa);
    // A partial set would leave some stencil bits unwritten, so one failure empties the whole
    // result.
    if (!pipelines[i]) return {};
  }
  return pipelines;
}

}  // namespace orvane::graphics::d3d12
