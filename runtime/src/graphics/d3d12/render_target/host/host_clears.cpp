/*
 * Turns a guest clear value into what the host format stores and clears a rectangle of the target
 * to it. Clear uses the API's own clears for depth and for colors that floats can express, and
 * otherwise falls back to DrawBits, which draws with the raw words as pixel shader constants.
 * Initialize makes the pipelines for that fallback. DrawBits replaces the bound targets through
 * HostTargets, so the next draw has to bind its own again.
 */
#include "host_clears.h"

#include <orvane/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/render_target/shaders/edram_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {

using enum ColorRenderTargetFormat;
using xenos::MsaaSamples;

// Takes a 24-bit value. The 20e4 floats reach almost 2 while host depth ends at 1, hence the half.
// For integers the top bit is added, so that 0xFFFFFF becomes 0x1000000 and gives exactly 1, while
// 0 stays 0.
float GetHostDepth(DepthRenderTargetFormat format, uint32_t depth) {
  if (format == DepthRenderTargetFormat::kD24FS8) return xenos::Float20e4To32(depth) * 0.5f;
  // As transfers have it.
  return static_cast<float>(depth + (depth >> 23)) * 0x1p-24f;
}

// For the transfer view. Nothing when floats cannot say it.
std::optional<std::array<float, 4>> GetHostColor(ColorRenderTargetFormat format, uint64_t bits) {
  const ComponentWidths widths = GetComponentWidths(format);
  std::array<float, 4> color{};
  for (uint32_t i = 0; i < GetComponentCount(format); bits >>= widths[i++]) {
    // The 64-bit one matters for components of 32 bits, where a 32-bit shift would be undefined.
    const uint64_t largest = (uint64_t{1} << widths[i]) - 1;
    const uint64_t code = bits & largest;
    color[i] = static_cast<float>(code);
    if (IsTransferredAsIntegers(format)) {
      // A float has 24 significant bits, so the code 16777217 comes back as 16777216 and the clear
      // has to be drawn. Codes of 16 bits or fewer always pass.
      if (static_cast<uint64_t>(color[i]) != code) return std::nullopt;
    } else if (i < 3 && format == k_2_10_10_10_FLOAT) {
      // Only the first three components are 7e3 floats; the two alpha bits take the division
      // below, where 3 / 3 gives 1.
      color[i] = xenos::Float7e3To32(static_cast<uint32_t>(code));
    } else {
      color[i] /= static_cast<float>(largest);
      if (i < 3 && format == k_8_8_8_8_GAMMA) color[i] = xenos::PWLGammaToLinear(color[i]);
    }
  }
  return color;
}

}  // namespace

bool HostClears::Initialize() {
  root_signature_ = CreateRootSignature(context_.provider(), {{RootBinding::kConstants, 0, 2}},
                                        D3D12_SHADER_VISIBILITY_PIXEL);
  if (!root_signature_) {
    return Fail(
        "Failed to create the k_32_FLOAT / k_32_32_FLOAT render target clearing root signature");
  }
  const std::vector<uint8_t> vertex_shader = BuildClearVertexShader();
  const std::vector<uint8_t> pixel_shader = BuildClearPixelShader();
  // These formats have components of 32 bits, which can fail the exactness test in GetHostColor.
  for (const ColorRenderTargetFormat format : {k_32_FLOAT, k_32_32_FLOAT}) {
    const char* const name = xenos::GetColorRenderTargetFormatName(static_cast<uint32_t>(format));
    const D3D12_GRAPHICS_PIPELINE_STATE_DESC description =
        ui::d3d12::util::DescribePlainPipeline(root_signature_.Get(), vertex_shader, pixel_shader,
                                               GetColorOwnershipTransferDXGIFormat(format, false));
    for (const MsaaSamples msaa : {MsaaSamples::k1X, MsaaSamples::k2X, MsaaSamples::k4X}) {
      // DrawBits looks pipelines up by the same two indices.
      auto& pipeline = pipelines_[Is64bpp(format)][static_cast<size_t>(msaa)];
      pipeline = CreateGraphicsPipeline(context_.provider(), description, context_.settings, msaa);
      if (!pipeline) {
        return Fail("Failed to create the {} {}-sample render target clearing pipeline", name,
                    GetSampleCount(msaa));
      }
      SetName(pipeline.Get(), fmt::format("Resolve Clear {} {}xMSAA", name, GetSampleCount(msaa)));
    }
  }
  return true;
}

void HostClears::Clear(D3D12RenderTarget& target, const TransferRectangle& rectangle,
                       uint64_t bits) {
  const RenderTargetKey key = target.key();
  const D3D12_RECT rect = ToHostRect(rectangle, context_.settings.edram);
  target.Transition(context_.services, target.draw_state());
  // The transition must be in the list before either kind of clear.
  context_.services.SubmitBarriers();
  if (key.is_depth) {
    // Depth is in the upper 24 bits of the word and stencil in the lower 8: 0xFFFFFF05 clears
    // kD24S8 to depth 1 and stencil 5.
    context_.list().ClearDepthStencilView(
        target.draw_view(), D3D12_CLEAR_FLAG_DEPTH | D3D12_CLEAR_FLAG_STENCIL,
        GetHostDepth(key.depth_format(), static_cast<uint32_t>(bits) >> 8),
        static_cast<uint8_t>(bits), 1, &rect);
  } else if (const auto color = GetHostColor(key.color_format(), bits)) {
    context_.list().ClearRenderTargetView(target.transfer_view(), color->data(), 1, &rect);
  } else {
    DrawBits(target, rect, bits);
  }
}

void HostClears::DrawBits(D3D12RenderTarget& target, const D3D12_RECT& rect, uint64_t bits) {
  D3D12CommandServices& services = context_.services;
  const RenderTargetKey key = target.key();
  // This also drops the remembered binding, without which BindRenderTargets could take the guest's
  // targets for still bound.
  targets_.BindAlone(target);
  services.SetViewport({static_cast<float>(rect.left), static_cast<float>(rect.top),
                        static_cast<float>(rect.right - rect.left),
                        static_cast<float>(rect.bottom - rect.top), 0.0f, 1.0f});
  services.SetScissorRect(rect);
  services.SetExternalGraphicsRootSignature(root_signature_.Get());
  // Both halves go in as two words, the low one first, and a 32-bit format has its value in that
  // one.
  context_.list().SetGraphicsRoot32BitConstants(0, 2, &bits, 0);
  services.SetExternalPipeline(pipelines_[key.is_64bpp()][static_cast<size_t>(key.msaa)].Get());
  services.SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  // The samples of this triangle would otherwise count in a query that the guest has open.
  services.PauseOcclusionQuery();
  // One triangle is drawn, and the scissor rectangle keeps it off the pixels outside the cleared
  // area.
  context_.list().DrawInstanced(3, 1, 0, 0);
  services.ResumeOcclusionQuery();
}

}  // namespace orvane::graphics::d3d12
