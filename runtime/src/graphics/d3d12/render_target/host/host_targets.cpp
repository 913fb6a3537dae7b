/*
 * Creates the textures and views of host render targets and binds them for drawing. Create makes
 * the texture first and then the views that refer to it, and gives null if any step fails. Each
 * target tracks its own resource state, which Transition changes and the passes rely on.
 * BindRenderTargets remembers the last set of targets to avoid binding it again, and BindAlone,
 * used for work outside guest draws, makes it forget that set.
 */
#include "host_targets.h"

#include <orvane/ui/d3d12/d3d12_util.h>

#include <utility>

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

namespace {

// Each heap holds 2^11 = 2048 descriptors. They are for the CPU only, and views that shaders use
// reach them through the view batch.
auto MakePool(const RenderTargetContext& context, D3D12_DESCRIPTOR_HEAP_TYPE type) {
  constexpr uint32_t kHeapSizeLog2 = 11;
  return std::make_shared<ui::d3d12::D3D12CpuDescriptorPool>(context.provider(), type,
                                                             kHeapSizeLog2);
}

bool HasSamples(RenderTargetKey key) {
  return key.msaa != xenos::MsaaSamples::k1X;
}

}  // namespace

void D3D12RenderTarget::AddShaderViews(ViewBatch& views) const {
  views.Add(shader_view());
  // Only depth targets have a stencil view; shaders read it separately from depth.
  if (key().is_depth) views.Add(stencil_view());
}

void D3D12RenderTarget::Transition(D3D12CommandServices& services, D3D12_RESOURCE_STATES state) {
  // The new state is stored at once, though the barrier is only queued, so the caller must submit
  // barriers before using the texture. A state change made elsewhere would put a wrong previous
  // state into the next barrier.
  services.PushTransitionBarrier(resource(), std::exchange(state_, state), state);
}

// Right and bottom are exclusive, as in D3D12. At a horizontal scale of 2, x 80 and width 160 give
// 160 to 480.
D3D12_RECT ToHostRect(const TransferRectangle& rectangle, const EdramLayout& edram) {
  return {static_cast<LONG>(rectangle.x * edram.scale_x),
          static_cast<LONG>(rectangle.y * edram.scale_y),
          static_cast<LONG>(rectangle.right() * edram.scale_x),
          static_cast<LONG>(rectangle.bottom() * edram.scale_y)};
}

// D3D12 keeps render target, depth and shader views in different heap types, hence three pools.
HostTargets::HostTargets(RenderTargetContext& context)
    : context_(context),
      color_views_(MakePool(context, D3D12_DESCRIPTOR_HEAP_TYPE_RTV)),
      depth_views_(MakePool(context, D3D12_DESCRIPTOR_HEAP_TYPE_DSV)),
      shader_views_(MakePool(context, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV)) {}

bool HostTargets::Initialize() {
  // The bound views must agree in whether they are multisampled, so there is one null view for
  // each case.
  for (const bool has_samples : {false, true}) {
    null_views_[has_samples] = CreateColorView(nullptr, DXGI_FORMAT_R8G8B8A8_UNORM, has_samples);
    if (!null_views_[has_samples]) return Fail("Failed to create the null render target views");
  }
  return true;
}

std::unique_ptr<D3D12RenderTarget> HostTargets::Create(RenderTargetKey key, uint32_t height) {
  auto target = std::make_unique<D3D12RenderTarget>(key, context_.services);
  // Views are attempted only once the texture exists. On failure the target goes out of scope and
  // takes with it whatever was already made.
  if (!CreateTexture(*target, height) ||
      !(key.is_depth ? CreateDepthViews(*target) : CreateColorViews(*target))) {
    return nullptr;
  }
  return target;
}

bool HostTargets::CreateTexture(D3D12RenderTarget& target, uint32_t height) const {
  const RenderTargetKey key = target.key();
  const RenderTargetSettings& settings = context_.settings;
  D3D12_RESOURCE_DESC description = util::DescribeTexture2D(
      key.width() * settings.edram.scale_x, height * settings.edram.scale_y, DXGI_FORMAT_UNKNOWN);
  // The host may use another sample count than the guest, so the settings decide it.
  description.SampleDesc.Count = settings.GetHostSampleCount(key.msaa);
  D3D12_CLEAR_VALUE likely_clear = {};
  if (key.is_depth) {
    description.Format = GetDepthResourceDXGIFormat(key.depth_format());
    description.Flags = D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL;
    // The clear value needs a typed format, even for a typeless texture. Its depth is 1 for kD24S8
    // and 0 for the float format; clears to other values still work, but may be slower.
    likely_clear.Format = GetDepthDSVDXGIFormat(key.depth_format());
    // Games that use floats have their far plane where these are densest.
    likely_clear.DepthStencil.Depth = key.depth_format() == DepthRenderTargetFormat::kD24S8;
  } else {
    const bool unorm16 = settings.gamma_render_target_as_unorm16;
    description.Format = GetColorResourceDXGIFormat(key.color_format(), unorm16);
    description.Flags = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
    likely_clear.Format = GetColorDrawDXGIFormat(key.color_format(), unorm16);
  }
  // The description began without a format, so this catches a guest format that has no host
  // counterpart before D3D12 sees it.
  if (description.Format == DXGI_FORMAT_UNKNOWN) {
    return Fail("Unknown {} render target format {}", key.is_depth ? "depth" : "color",
                key.resource_format);
  }
  // Creating the texture in the tracked state makes the first Transition start from the right one.
  if (FAILED(context_.provider().GetDevice()->CreateCommittedResource(
          &util::kDefaultHeapProperties, D3D12_HEAP_FLAG_NONE, &description, target.state_,
          &likely_clear, IID_PPV_ARGS(&target.resource_)))) {
    return false;
  }
  SetName(target.resource(),
          fmt::format("RT @ {}t, <{}t>, {}xMSAA, {}", key.base_tile, key.stride_tiles(),
                      GetSampleCount(key.msaa), key.format_name()));
  return true;
}

bool HostTargets::CreateColorViews(D3D12RenderTarget& target) const {
  const RenderTargetKey key = target.key();
  const bool unorm16 = context_.settings.gamma_render_target_as_unorm16;
  const DXGI_FORMAT draw = GetColorDrawDXGIFormat(key.color_format(), unorm16);
  const DXGI_FORMAT transfer = GetColorOwnershipTransferDXGIFormat(key.color_format(), unorm16);
  target.draw_view_ = CreateColorView(target.resource(), draw, HasSamples(key));
  target.shader_view_ = CreateShaderView(target, transfer, 0);
  // Transfers may need another format than draws, such as integers in place of floats, to keep the
  // exact bits. With equal formats no second view is made, and the result below does not ask for
  // one.
  if (transfer != draw) {
    target.transfer_view_ = CreateColorView(target.resource(), transfer, HasSamples(key));
  }
  return target.draw_view_ && target.shader_view_ && (transfer == draw || target.transfer_view_);
}

bool HostTargets::CreateDepthViews(D3D12RenderTarget& target) const {
  const DepthRenderTargetFormat format = target.key().depth_format();
  target.draw_view_ = depth_views_->AllocateDescriptor();
  // Plane 0 of a depth texture is depth and plane 1 is stencil, each with its own shader view
  // format.
  target.shader_view_ = CreateShaderView(target, GetDepthSRVDepthDXGIFormat(format), 0);
  target.stencil_view_ = CreateShaderView(target, GetDepthSRVStencilDXGIFormat(format), 1);
  // All three are checked before the depth view is written, since an empty descriptor has no place
  // to write to.
  if (!target.draw_view_ || !target.shader_view_ || !target.stencil_view_) return false;
  const D3D12_DEPTH_STENCIL_VIEW_DESC description = {
      .Format = GetDepthDSVDXGIFormat(format),
      .ViewDimension = HasSamples(target.key()) ? D3D12_DSV_DIMENSION_TEXTURE2DMS
                                                : D3D12_DSV_DIMENSION_TEXTURE2D};
  context_.provider().GetDevice()->CreateDepthStencilView(target.resource(), &description,
                                                          target.draw_view());
  return true;
}

HostTargets::Descriptor HostTargets::CreateColorView(ID3D12Resource* texture, DXGI_FORMAT format,
                                                     bool has_samples) const {
  Descriptor view = color_views_->AllocateDescriptor();
  if (!view) return view;
  D3D12_RENDER_TARGET_VIEW_DESC description = {.Format = format};
  description.ViewDimension =
      has_samples ? D3D12_RTV_DIMENSION_TEXTURE2DMS : D3D12_RTV_DIMENSION_TEXTURE2D;
  // A null texture is allowed because the description is given; that is how the null views are
  // made.
  context_.provider().GetDevice()->CreateRenderTargetView(texture, &description, view.GetHandle());
  return view;
}

HostTargets::Descriptor HostTargets::CreateShaderView(const D3D12RenderTarget& target,
                                                      DXGI_FORMAT format, uint32_t plane) const {
  Descriptor view = shader_views_->AllocateDescriptor();
  if (!view) return view;
  D3D12_SHADER_RESOURCE_VIEW_DESC description = {
      .Format = format,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DMS,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING};
  // The multisampled description has no field for a plane, so the format alone selects depth or
  // stencil there.
  if (!HasSamples(target.key())) {
    description.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    description.Texture2D = {.MipLevels = 1, .PlaneSlice = plane};
  }
  context_.provider().GetDevice()->CreateShaderResourceView(target.resource(), &description,
                                                            view.GetHandle());
  return view;
}

void HostTargets::BindRenderTargets(const Slots& targets) {
  // This comes before the comparison below because a dump or a transfer may have made a target
  // readable by shaders since the last draw, even though the same set is bound.
  for (RenderTargetCache::RenderTarget* const target : targets) {
    if (target) AsHost(*target).Transition(context_.services, AsHost(*target).draw_state());
  }
  if (bound_ == targets) return;
  bound_ = targets;

  std::array<D3D12_CPU_DESCRIPTOR_HANDLE, xenos::kMaxColorRenderTargets> colors;
  uint32_t count = 0;
  // Color slots are contiguous for D3D12, so gaps get null views. With targets in slots 0 and 3,
  // the count is 1 when slot 3 is reached, null views fill 1 and 2, and the final count is 4.
  // Empty slots after the last target are left out.
  for (uint32_t i = 0; i < colors.size(); ++i) {
    RenderTargetCache::RenderTarget* const target = targets[1 + i];
    if (!target) continue;
    while (count < i) colors[count++] = null_views_[HasSamples(target->key())].GetHandle();
    colors[count++] = AsHost(*target).draw_view();
  }
  RenderTargetCache::RenderTarget* const depth = targets[RenderTargetCache::kDepthSlot];
  const auto depth_view = depth ? AsHost(*depth).draw_view() : D3D12_CPU_DESCRIPTOR_HANDLE{};
  // With no targets at all this passes a count of 0 and no depth, which unbinds what was there.
  context_.list().OMSetRenderTargets(count, colors.data(), FALSE, depth ? &depth_view : nullptr);
}

void HostTargets::BindAlone(D3D12RenderTarget& target) {
  // What is bound from here on is not a guest set, so the next BindRenderTargets must not return
  // early.
  ForgetBinding();
  target.Transition(context_.services, target.draw_state());
  // The transfer view gives access to the bits in the format that transfers and clears use, which
  // can differ from the one for guest draws.
  const D3D12_CPU_DESCRIPTOR_HANDLE view = target.transfer_view();
  if (target.key().is_depth) {
    context_.list().OMSetRenderTargets(0, nullptr, FALSE, &view);
  } else {
    context_.list().OMSetRenderTargets(1, &view, FALSE, nullptr);
  }
}

}  // namespace orvane::graphics::d3d12
