/*
 * Turns a guest front buffer into the presenter's output with a compute pass that applies a gamma
 * ramp and, if an effect is asked for, a second one for FXAA. Initialize creates buffers and
 * pipelines and must succeed before Record is called. Record then picks the ramp by the source's
 * format, refreshes it on the GPU if needed and writes either straight to the output or to an
 * intermediate texture that FXAA reads. Between calls the output and the intermediate texture rest
 * in fixed states, while the state of the ramp buffer is tracked in a member.
 */
#include "graphics/d3d12/commands/swap/output_passes.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <cstring>

#include "graphics/d3d12/services/fail.h"

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using SwapPostEffect = CommandProcessor::SwapPostEffect;

constexpr auto kSrv = D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
constexpr auto kUav = D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
constexpr auto kWritten = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
// Both passes are compute shaders, so the state for reads outside pixel shaders is enough.
constexpr auto kRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr auto kOutputState = ui::d3d12::D3D12Presenter::kGuestOutputState;
// Keeps the gamma pass's result, and the luma written with it, at 16 bits a channel until FXAA
// reads them.
constexpr DXGI_FORMAT kFxaaSourceFormat = DXGI_FORMAT_R16G16B16A16_UNORM;

// Both ramps lie in one buffer.
struct RampLayout {
  uint32_t offset;
  uint32_t size;
  DXGI_FORMAT format;
  SystemBindlessView view;
  const char* name;
};
// Indexed by the value of GammaRamp, so the rows must stay in the order of that enum. The second
// ramp begins where the first ends, and both formats take 4 bytes an element.
constexpr RampLayout kRampLayouts[] = {
    {0, sizeof GammaRamps::table, DXGI_FORMAT_R10G10B10A2_UNORM,
     SystemBindlessView::kGammaRampTableSrv, "256-entry table"},
    {sizeof GammaRamps::table, sizeof GammaRamps::pwl, DXGI_FORMAT_R16G16_UINT,
     SystemBindlessView::kGammaRampPwlSrv, "PWL"}};
constexpr uint32_t kRampBufferSize = kRampLayouts[1].offset + kRampLayouts[1].size;
constexpr GammaRamp kRamps[] = {GammaRamp::kTable, GammaRamp::kPwl};

const RampLayout& LayoutOf(GammaRamp ramp) {
  return kRampLayouts[static_cast<size_t>(ramp)];
}

// Anything that does not have 10 bits a channel goes through the table, wider formats included.
GammaRamp ChooseRamp(xenos::TextureFormat format) {
  const bool has_10_bits = format == xenos::TextureFormat::k_2_10_10_10 ||
                           format == xenos::TextureFormat::k_2_10_10_10_AS_16_16_16_16;
  return has_10_bits ? GammaRamp::kPwl : GammaRamp::kTable;
}

}  // namespace

// The buffers come first, because the views written below refer to them. With bindless resources
// those views are written once here; otherwise Record writes one for each swap.
bool OutputPasses::Initialize() {
  if (!CreateRampBuffers() || !CreateGammaPipelines() || !CreateFxaaPipelines()) return false;
  if (services_.bindless_resources_used()) {
    for (const GammaRamp ramp : kRamps) {
      WriteGammaRampSRV(ramp, services_.GetSystemBindlessViewHandlePair(LayoutOf(ramp).view).cpu);
    }
  }
  return true;
}

bool OutputPasses::CreateRampBuffers() {
  const ui::d3d12::D3D12Provider& provider = services_.GetD3D12Provider();
  // Created in the state that the member already holds, so that the first transition starts from
  // the right one.
  gamma_ramp_buffer_ =
      util::CreateResource(provider, util::kDefaultHeapProperties,
                           util::DescribeBuffer(kRampBufferSize), gamma_ramp_buffer_state_);
  if (!gamma_ramp_buffer_) return Fail("Failed to create the gamma ramp buffer");
  // One copy of both ramps for each frame that may be in flight, so that the CPU does not
  // overwrite what the GPU may still be reading for an earlier one.
  gamma_ramp_upload_buffer_ = util::CreateResource(
      provider, util::kUploadHeapProperties,
      util::DescribeBuffer(D3D12CommandServices::kQueueFrames * kRampBufferSize),
      D3D12_RESOURCE_STATE_GENERIC_READ);
  if (!gamma_ramp_upload_buffer_) return Fail("Failed to create the gamma ramp upload buffer");
  gamma_ramp_upload_mapping_ = util::MapForWriting(gamma_ramp_upload_buffer_.Get());
  return gamma_ramp_upload_mapping_ || Fail("Failed to map the gamma ramp upload buffer");
}

bool OutputPasses::CreateGammaPipelines() {
  // The pass takes 2 constants, the width and height at the front of SwapConstants, so these must
  // stay its first members. Record has to pass the views in this order: output, source, ramp.
  if (!gamma_pass_.CreateRootSignature(2, {{kUav, 0}, {kSrv, 1}, {kSrv, 0}})) {
    return Fail("Failed to create the gamma ramp application root signature");
  }
  for (const GammaRamp ramp : kRamps) {
    // Four pipelines in all. The second index is whether FXAA follows, as it needs the luma.
    for (const bool with_luma : {false, true}) {
      auto& pipeline = gamma_pipelines_[static_cast<size_t>(ramp)][with_luma];
      pipeline = gamma_pass_.CreatePipeline(WriteGammaShader(ramp, with_luma));
      if (pipeline) continue;
      log::Error(log::gpu_category(),
                 "Failed to create the {} gamma ramp application compute pipeline{}",
                 LayoutOf(ramp).name, with_luma ? " with perceptual luma output" : "");
      return false;
    }
  }
  return true;
}

bool OutputPasses::CreateFxaaPipelines() {
  // FXAA samples between texels, hence the linear filter, and clamping keeps it from wrapping
  // around at the borders. Fields not named are zero, so the register is 0 and MaxLOD holds it to
  // the first mip.
  constexpr D3D12_STATIC_SAMPLER_DESC kLinearClamp = {
      .Filter = D3D12_FILTER_MIN_MAG_MIP_LINEAR,
      .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
      .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
      .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
      .MaxAnisotropy = 1,
      .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
      .BorderColor = D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK};
  // Here the whole of SwapConstants is passed, 16 bytes or 4 constants, as FXAA also needs the
  // size of a pixel.
  if (!fxaa_pass_.CreateRootSignature(sizeof(SwapConstants) / 4, {{kUav, 0}, {kSrv, 0}},
                                      &kLinearClamp)) {
    return Fail("Failed to create the FXAA root signature");
  }
  fxaa_pipeline_ = fxaa_pass_.CreatePipeline(WriteFxaaShader(FxaaQuality::kDefault));
  if (!fxaa_pipeline_) return Fail("Failed to create the FXAA compute pipeline");
  fxaa_extreme_pipeline_ = fxaa_pass_.CreatePipeline(WriteFxaaShader(FxaaQuality::kExtreme));
  return fxaa_extreme_pipeline_ ||
         Fail("Failed to create the extreme-quality FXAA compute pipeline");
}

// Returns false when there are no descriptors, before a barrier or dispatch has been recorded.
bool OutputPasses::Record(const SwapTexture& source, SwapPostEffect effect,
                          RefreshContext& output) {
  ID3D12Device* const device = services_.GetD3D12Provider().GetDevice();
  const D3D12_RESOURCE_DESC size = output.texture()->GetDesc();
  const SwapConstants constants = {static_cast<uint32_t>(size.Width), size.Height,
                                   1.0f / static_cast<float>(size.Width),
                                   1.0f / static_cast<float>(size.Height)};
  // Rounded up so that a partly filled group covers the last pixels. If a group were 16 wide, 1285
  // pixels would take 81 of them.
  const uint32_t groups_x = DivideRoundingUp(constants.width, kSwapGroupWidth);
  const uint32_t groups_y = DivideRoundingUp(constants.height, kSwapGroupHeight);
  // Without an effect the texture is not even requested. If it cannot be created, the swap goes on
  // without FXAA instead of failing.
  const bool uses_fxaa =
      effect != SwapPostEffect::kNone && RequestFxaaSource(constants.width, constants.height);
  const GammaRamp ramp = ChooseRamp(source.format);
  // FXAA blends neighbouring pixels from a 16-bit source, and the PWL ramp serves 10-bit pictures,
  // so in either case the result is more than 8 bits can hold.
  output.SetIs8bpc(ramp == GammaRamp::kTable && !uses_fxaa);

  // All at once, so that there is no failure half way.
  enum { kOutput, kSource, kRamp, kFxaaWritten, kFxaaRead, kViewCount };
  DescriptorHandles views[kViewCount];
  // kFxaaWritten is 3, the number of views that the gamma pass needs; with FXAA it is 5. The order
  // of the enum matters for this.
  if (!services_.RequestOneUseViewDescriptors(uses_fxaa ? kViewCount : kFxaaWritten, views))
    return false;
  WriteOutputView(output.texture(), views[kOutput]);
  device->CreateShaderResourceView(source.resource, &source.view, views[kSource].cpu);
  if (services_.bindless_resources_used()) {
    // The descriptor requested for this place stays unused; the permanent view takes over.
    views[kRamp] = services_.GetSystemBindlessViewHandlePair(LayoutOf(ramp).view);
  } else {
    WriteGammaRampSRV(ramp, views[kRamp].cpu);
  }

  // Must come before the change to kRead, as an upload leaves the buffer in the state of a copy
  // destination.
  UploadRamp(ramp);
  UseRampBufferAs(kRead);
  services_.PushTransitionBarrier(output.texture(), kOutputState, kWritten);
  // May be null or of another size if FXAA is not used, so it is touched only under uses_fxaa.
  ID3D12Resource* const fxaa_source = fxaa_source_texture_.Get();
  if (uses_fxaa) {
    WriteOutputView(fxaa_source, views[kFxaaWritten]);
    services_.PushTransitionBarrier(fxaa_source, kRead, kWritten);
  }
  gamma_pass_.Dispatch(gamma_pipelines_[static_cast<size_t>(ramp)][uses_fxaa].Get(), &constants,
                       {views[uses_fxaa ? kFxaaWritten : kOutput], views[kSource], views[kRamp]},
                       groups_x, groups_y);
  if (uses_fxaa) {
    util::CreateTexture2DSRV(device, views[kFxaaRead].cpu, fxaa_source, kFxaaSourceFormat);
    // Makes FXAA wait for the gamma pass's writes, and puts the texture back into the state that
    // the next call expects it in.
    services_.PushTransitionBarrier(fxaa_source, kWritten, kRead);
    fxaa_pass_.Dispatch(
        (effect == SwapPostEffect::kFxaaExtreme ? fxaa_extreme_pipeline_ : fxaa_pipeline_).Get(),
        &constants, {views[kOutput], views[kFxaaRead]}, groups_x, groups_y);
  }
  services_.PushTransitionBarrier(output.texture(), kWritten, kOutputState);
  // No dispatch follows the last barrier in this method, so it is submitted explicitly.
  services_.SubmitBarriers();
  return true;
}

void OutputPasses::WriteGammaRampSRV(GammaRamp ramp, D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  const RampLayout& layout = LayoutOf(ramp);
  // Count and first element are in units of 4 bytes, the size of an element in both formats.
  util::CreateBufferTypedSRV(services_.GetD3D12Provider().GetDevice(), handle,
                             gamma_ramp_buffer_.Get(), layout.format, layout.size / 4,
                             layout.offset / 4);
}

void OutputPasses::UploadRamp(GammaRamp ramp) {
  // Marks the ramp as uploaded in the same step. Nothing is copied until the flag is false again,
  // and the other ramp waits until a swap chooses it.
  if (std::exchange(is_uploaded_[static_cast<size_t>(ramp)], true)) return;
  const RampLayout& layout = LayoutOf(ramp);
  // Picks this frame's copy, then the ramp within it. If kQueueFrames were 3, frame 7 would use
  // copy 1, which starts at kRampBufferSize.
  const uint64_t upload_offset =
      services_.GetCurrentFrame() % D3D12CommandServices::kQueueFrames * kRampBufferSize +
      layout.offset;
  std::memcpy(gamma_ramp_upload_mapping_ + upload_offset,
              ramp == GammaRamp::kPwl ? ramps_.pwl.data() : ramps_.table.data(), layout.size);
  UseRampBufferAs(D3D12_RESOURCE_STATE_COPY_DEST);
  // The copy is recorded next and needs the buffer to be a copy destination by then, so the
  // barrier cannot wait for a later batch.
  services_.SubmitBarriers();
  services_.GetDeferredCommandList().CopyBufferRegion(gamma_ramp_buffer_.Get(), layout.offset,
                                                      gamma_ramp_upload_buffer_.Get(),
                                                      upload_offset, layout.size);
}

void OutputPasses::UseRampBufferAs(D3D12_RESOURCE_STATES state) {
  // The exchange hands over the old state and stores the new one, so changes of this buffer's
  // state have to go through here.
  services_.PushTransitionBarrier(gamma_ramp_buffer_.Get(),
                                  std::exchange(gamma_ramp_buffer_state_, state), state);
}

bool OutputPasses::RequestFxaaSource(uint32_t width, uint32_t height) {
  if (fxaa_source_texture_) {
    const D3D12_RESOURCE_DESC old = fxaa_source_texture_->GetDesc();
    if (old.Width == width && old.Height == height) return true;
    // Commands of earlier frames may still use the old texture, so it is queued and not released.
    // The move leaves the member empty, so if the creation below fails, the next call tries again.
    services_.QueueForDeletion(std::move(fxaa_source_texture_));
  }
  // Created as kRead, the state from which Record makes its first transition.
  fxaa_source_texture_ =
      util::CreateResource(services_.GetD3D12Provider(), util::kDefaultHeapProperties,
                           util::DescribeTexture2D(width, height, kFxaaSourceFormat,
                                                   D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
                           kRead);
  return fxaa_source_texture_ || Fail("Failed to create the FXAA input texture");
}

void OutputPasses::WriteOutputView(ID3D12Resource* texture, DescriptorHandles view) const {
  // Takes the format from the texture itself, so that it serves the presenter's output as well as
  // the FXAA source.
  const D3D12_UNORDERED_ACCESS_VIEW_DESC description = {
      .Format = texture->GetDesc().Format,
      .ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D,
      .Texture2D = {}};
  services_.GetD3D12Provider().GetDevice()->CreateUnorderedAccessView(texture, nullptr,
                                                                      &description, view.cpu);
}

}  // namespace orvane::graphics::d3d12
