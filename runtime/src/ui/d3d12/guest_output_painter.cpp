/*
 * Paints the guest picture into a swap chain buffer with bilinear filtering and blackens the bars
 * around it. Initialize builds the root signature, one pipeline per effect and sample count, and a
 * small descriptor heap. Paint then records the draw and the clears, and drops textures that are
 * no longer needed. views_ ties each cached texture to the descriptor of the same index, and
 * paints_ tells when the GPU has finished with it.
 */
#include "ui/d3d12/guest_output_painter.h"

#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <vector>

namespace orvane::ui::d3d12 {
namespace {

// The values are indices into the parameters array in CreateRootSignature, so the two must keep
// the same order.
enum RootParameter : uint32_t { kSource, kRectangle, kBilinear };

void ClearToBlack(ID3D12GraphicsCommandList* list, D3D12_CPU_DESCRIPTOR_HANDLE target,
                  const std::vector<GuestOutputPaintFlow::Rectangle>& bars) {
  if (bars.empty()) return;  // no rectangles would mean everything
  constexpr float kBlack[] = {0, 0, 0, 1};
  std::vector<D3D12_RECT> rectangles;
  for (const auto& bar : bars) {
    // D3D12_RECT wants edges rather than a size, with right and bottom exclusive: x 1120 and width
    // 160 give left 1120 and right 1280.
    rectangles.push_back({static_cast<LONG>(bar.x), static_cast<LONG>(bar.y),
                          static_cast<LONG>(bar.x + bar.width),
                          static_cast<LONG>(bar.y + bar.height)});
  }
  list->ClearRenderTargetView(target, kBlack, static_cast<UINT>(rectangles.size()),
                              rectangles.data());
}

// One bilinear sample blends 2x2 texels, so shrinking to less than half would skip some of them. A
// picture 1920 wide painted 960 wide still takes one sample, but at 959 it takes four. One
// dimension below half is enough, and the 64-bit product cannot wrap.
PixelSamples ChooseSamples(ID3D12Resource* picture, const GuestOutputPaintFlow::Pass& pass) {
  const D3D12_RESOURCE_DESC size = picture->GetDesc();
  const bool is_less_than_half =
      size.Width > uint64_t{2} * pass.width || size.Height > uint64_t{2} * pass.height;
  return is_less_than_half ? PixelSamples::kFour : PixelSamples::kOne;
}

// b may be null, which counts as a different size, but a must not be.
bool HaveOneSize(ID3D12Resource* a, ID3D12Resource* b) {
  return b && a->GetDesc().Width == b->GetDesc().Width &&
         a->GetDesc().Height == b->GetDesc().Height;
}

}  // namespace

bool GuestOutputPainter::Initialize() {
  // The pipelines are created against the root signature, so it has to come first.
  if (!CreateRootSignature() || !CreatePipelines()) return false;
  view_heap_ =
      util::CreateDescriptorHeap(provider_.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                 kMailboxSlotCount, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!view_heap_) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to create a shader-visible CBV/SRV/UAV descriptor heap with "
               "{} descriptors",
               kMailboxSlotCount);
    return false;
  }
  return true;
}

bool GuestOutputPainter::CreateRootSignature() {
  const D3D12_DESCRIPTOR_RANGE source{.RangeType = D3D12_DESCRIPTOR_RANGE_TYPE_SRV,
                                      .NumDescriptors = 1};
  // Both sets of constants use register 0. They do not clash because one is visible to the vertex
  // shader and the other to the pixel shader.
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::RootTable(&source, D3D12_SHADER_VISIBILITY_PIXEL),
      util::RootConstants(0, util::kWordCount<RectangleConstants>, D3D12_SHADER_VISIBILITY_VERTEX),
      util::RootConstants(0, util::kWordCount<BilinearConstants>, D3D12_SHADER_VISIBILITY_PIXEL),
  };
  // Clamping keeps the filter from blending in texels of the opposite edge at the border of the
  // picture. A static sampler is part of the root signature, so no sampler heap has to be bound.
  const D3D12_STATIC_SAMPLER_DESC sampler{.Filter = D3D12_FILTER_MIN_MAG_MIP_LINEAR,
                                          .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                                          .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                                          .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                                          .MaxAnisotropy = 1,
                                          .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
                                          .BorderColor = D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK,
                                          .ShaderVisibility = D3D12_SHADER_VISIBILITY_PIXEL};
  root_signature_ = util::CreateRootSignature(provider_, {.NumParameters = std::size(parameters),
                                                          .pParameters = parameters,
                                                          .NumStaticSamplers = 1,
                                                          .pStaticSamplers = &sampler});
  if (!root_signature_) {
    log::Error(log::core_category(),
               "D3D12Presenter: Failed to create the guest output bilinear filtering presentation "
               "root signature");
    return false;
  }
  return true;
}

bool GuestOutputPainter::CreatePipelines() {
  const std::vector<uint8_t> vertex_shader = WriteRectangleVertexShader();
  // Both indices are cast to their enums here, and Draw casts the enums back to find the pipeline.
  // The enum values must therefore count up from 0 and stay within the array.
  for (size_t effect = 0; effect < std::size(pipelines_); ++effect) {
    for (size_t samples = 0; samples < std::size(pipelines_[effect]); ++samples) {
      const std::vector<uint8_t> pixel_shader = WriteBilinearPixelShader(
          static_cast<PaintEffect>(effect), static_cast<PixelSamples>(samples));
      const D3D12_GRAPHICS_PIPELINE_STATE_DESC description = util::DescribePlainPipeline(
          root_signature_.Get(), vertex_shader, pixel_shader, D3D12Presenter::kSwapChainFormat);
      if (SUCCEEDED(provider_.GetDevice()->CreateGraphicsPipelineState(
              &description, IID_PPV_ARGS(&pipelines_[effect][samples])))) {
        continue;
      }
      log::Error(log::core_category(),
                 "D3D12Presenter: Failed to create the guest output painting pipeline for effect "
                 "{} writing to a swap chain buffer",
                 effect);
      return false;
    }
  }
  return true;
}

// The buffer must already be bound as the render target, since Draw sets none. Without a pass
// nothing is drawn and just the bars are cleared. Releasing comes last, when the view of this
// texture already carries the current submission and so counts as in use.
void GuestOutputPainter::Paint(ID3D12GraphicsCommandList* list, const GuestOutputPaintFlow& flow,
                               ID3D12Resource* texture, const SwapChain::BackBuffer& target) {
  if (flow.pass) Draw(list, *flow.pass, texture, target.size);
  ClearToBlack(list, target.view, flow.letterbox_clear_rectangles);
  ReleaseReplacedTextures(texture);
}

void GuestOutputPainter::Draw(ID3D12GraphicsCommandList* list,
                              const GuestOutputPaintFlow::Pass& pass, ID3D12Resource* texture,
                              PixelSize target) {
  const auto width = static_cast<float>(target.width);
  const auto height = static_cast<float>(target.height);
  const D3D12_VIEWPORT viewport{0, 0, width, height, 0, 1};
  const D3D12_RECT scissor{0, 0, static_cast<LONG>(target.width), static_cast<LONG>(target.height)};
  // Converts pixels to clip space, which runs from -1 to 1 with y pointing up. On a target 1280
  // wide, x 160 and width 960 give offset -0.75 and size 1.5, ending at 0.75. The height is
  // negated because the rectangle extends downwards from its top edge.
  const RectangleConstants rectangle{
      .offset = {pass.x * 2.0f / width - 1, 1 - pass.y * 2.0f / height},
      .size = {pass.width * 2.0f / width, -(pass.height * 2.0f / height)}};
  // These stay in target pixels, unlike the rectangle. The pass must not be empty, as its width
  // and height are divisors.
  const BilinearConstants bilinear{.output_offset = {pass.x, pass.y},
                                   .inverse_output_size = {1.0f / pass.width, 1.0f / pass.height}};

  // The heap must be bound before the descriptor table is set, because the table's handle points
  // into it.
  list->SetDescriptorHeaps(1, view_heap_.GetAddressOf());
  list->RSSetViewports(1, &viewport);
  list->RSSetScissorRects(1, &scissor);
  list->SetPipelineState(pipelines_[static_cast<size_t>(pass.effect)]
                                   [static_cast<size_t>(ChooseSamples(texture, pass))]
                                       .Get());
  // Setting a different root signature discards the root arguments, so the table and the constants
  // come after it.
  list->SetGraphicsRootSignature(root_signature_.Get());
  list->SetGraphicsRootDescriptorTable(kSource, UseView(texture));
  list->SetGraphicsRoot32BitConstants(kRectangle, util::kWordCount<RectangleConstants>, &rectangle,
                                      0);
  list->SetGraphicsRoot32BitConstants(kBilinear, util::kWordCount<BilinearConstants>, &bilinear, 0);
  list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  // A strip of four vertices makes the two triangles of the rectangle, with no vertex buffer
  // bound.
  list->DrawInstanced(4, 1, 0, 0);
}

// Finds the texture's descriptor or writes one over the view painted longest ago, then marks it as
// used by the current submission. Comparing pointers is enough, because a view holds a reference
// and its texture's address cannot pass to another texture meanwhile.
D3D12_GPU_DESCRIPTOR_HANDLE GuestOutputPainter::UseView(ID3D12Resource* texture) {
  auto view = std::ranges::find(views_, texture, [](View& view) { return view.texture.Get(); });
  // This is noted before view is pointed at its replacement, after which the comparison with end()
  // would no longer tell.
  const bool is_new = view == views_.end();
  if (is_new) view = std::ranges::min_element(views_, {}, &View::last_paint);
  const auto index = static_cast<uint32_t>(view - views_.begin());
  if (is_new) {
    // The GPU may still be reading this descriptor and the old texture for an earlier paint, so
    // that has to finish before either is replaced.
    paints_.AwaitSubmissionCompletion(view->last_paint);
    view->texture = texture;
    util::CreateTexture2DSRV(
        provider_.GetDevice(),
        provider_.OffsetViewDescriptor(view_heap_->GetCPUDescriptorHandleForHeapStart(), index),
        texture, D3D12Presenter::kGuestOutputFormat);
  }
  view->last_paint = paints_.GetCurrentSubmission();
  return provider_.OffsetViewDescriptor(view_heap_->GetGPUDescriptorHandleForHeapStart(), index);
}

// Those of the current size are still the mailbox's, and will come again.
void GuestOutputPainter::ReleaseReplacedTextures(ID3D12Resource* current) {
  const uint64_t completed = paints_.GetCompletedSubmission();
  for (View& view : views_) {
    if (view.texture && view.last_paint <= completed && !HaveOneSize(view.texture.Get(), current)) {
      view = {};
    }
  }
}

}  // namespace orvane::ui::d3d12
