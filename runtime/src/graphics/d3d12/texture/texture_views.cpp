// Which view each texture binding of a shader gets, and the view of the front buffer.
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include <algorithm>

#include "graphics/d3d12/texture/d3d12_texture.h"
#include "graphics/d3d12/texture/texture_descriptors.h"

namespace orvane::graphics::d3d12 {

namespace {

using D3D12Texture = D3D12TextureCache::D3D12Texture;

// Connects the textures in the fetch constants with the views that shaders read. RequestTextures
// prepares the resources before a draw, and OnTextureBindingsChanged stores an unsigned and a
// signed view for a changed slot in binding_views_. FindView later picks from these, and the
// result leaves as a copied descriptor or a bindless index, with a null view where nothing fits.
// Views are cached in their texture, so binding it again costs a lookup. RequestSwapTexture goes
// its own way, from fetch constant 0 to a view description.
constexpr D3D12_RESOURCE_STATES kShaderReadable =
    D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE | D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;

bool IsFlat(TextureDimension dimension) {
  return dimension == TextureDimension::k1D || dimension == TextureDimension::k2D;
}

// Skips absent textures. A texture bound to two slots is visited twice, so the function must bear
// repetition.
template <typename Function>
void ForEachTexture(const TextureCache& cache, uint32_t binding_mask, Function function) {
  ForEachSetBit(binding_mask, [&](uint32_t index) {
    const TextureCache::FetchBinding& binding = cache.binding(index);
    for (TextureCache::Texture* texture : {binding.unsigned_texture, binding.signed_texture}) {
      if (texture) function(static_cast<D3D12Texture&>(*texture));
    }
  });
}

}  // namespace

void D3D12TextureCache::RequestTextures(uint32_t used_mask) {
  // Has to come first, since the loop below reads the bindings that it leaves.
  TextureCache::RequestTextures(used_mask);
  ForEachTexture(*this, used_mask, [](D3D12Texture& texture) {
    // Now, since no work may be recorded once the draw's descriptors are being written.
    if (texture.key().is_3d()) texture.GetOrCreate3DAs2DResource(kShaderReadable);
    texture.MarkUsed();
    texture.Transition(kShaderReadable);
  });
}

D3D12Texture* D3D12TextureCache::GetViewedTexture(const FetchBinding& binding,
                                                  bool is_signed) const {
  // Signs are set per component, so a binding may need both views. With signs unsigned, signed,
  // biased and unsigned both exist; with four signed ones the unsigned view is left out.
  if (is_signed ? !binding.any_signed() : binding.all_signed()) return nullptr;
  // Some formats need a separate host texture for signed values. The others share the unsigned one
  // and differ in the view's format alone.
  const bool is_copy = is_signed && IsSignedVersionSeparateForFormat(binding.key);
  return static_cast<D3D12Texture*>(is_copy ? binding.signed_texture : binding.unsigned_texture);
}

void D3D12TextureCache::OnTextureBindingsChanged(uint32_t changed_mask) {
  ForEachSetBit(changed_mask, [&](uint32_t index) {
    const FetchBinding& changed = binding(index);
    const auto view = [&](bool is_signed) -> std::optional<uint32_t> {
      D3D12Texture* texture = GetViewedTexture(changed, is_signed);
      if (!texture) return std::nullopt;
      return FindOrCreateTextureDescriptor(*texture, changed.key.dimension, is_signed,
                                           changed.host_swizzle);
    };
    // Written even when there is no view, so that a slot doesn't keep the index of its former
    // texture. These views have the texture's own dimension; FindView makes the flat view of a
    // volume when it is asked for.
    binding_views_[index] = {.unsigned_view = view(false), .signed_view = view(true)};
  });
}

std::optional<uint32_t> D3D12TextureCache::FindOrCreateTextureDescriptor(D3D12Texture& texture,
                                                                         TextureDimension dimension,
                                                                         bool is_signed,
                                                                         uint32_t host_swizzle) {
  const TextureKey key = texture.key();
  const bool is_of_wrapper = key.is_3d() && IsFlat(dimension);
  ID3D12Resource* resource = is_of_wrapper ? texture.Get3DAs2DResource() : texture.resource();
  // The flat copy of a volume is null until RequestTextures has made it. It isn't made here, as
  // that could record work while descriptors are being written.
  if (!resource) return std::nullopt;
  const D3D12Texture::ViewKey view_key{is_signed, host_swizzle, dimension};
  if (const std::optional<uint32_t> known = texture.FindView(view_key)) return known;

  const DXGI_FORMAT format = is_signed ? texture.host_format().GetSignedViewFormat()
                                       : texture.host_format().GetUnsignedViewFormat();
  if (format == DXGI_FORMAT_UNKNOWN) {
    // Noted per format and signedness before giving up. No descriptor has been allocated yet, so
    // none is lost.
    UnsupportedUse& use = unsupported_formats_[static_cast<uint32_t>(key.format)];
    (is_signed ? use.signed_view : use.unsigned_view) = true;
    return std::nullopt;
  }
  const std::optional<uint32_t> index = descriptors_->Allocate();
  if (!index) return std::nullopt;

  const D3D12_SHADER_RESOURCE_VIEW_DESC view = DescribeTextureView(
      dimension, format, host_swizzle, is_of_wrapper ? 1 : key.level_count(), key.array_size());
  command_processor_.GetD3D12Provider().GetDevice()->CreateShaderResourceView(
      resource, &view, descriptors_->GetTextureDescriptorCpuHandle(*index));
  // Comes after the view is created, so that an index found by a later lookup refers to a finished
  // descriptor.
  texture.AddView(view_key, *index);
  return index;
}

std::optional<uint32_t> D3D12TextureCache::FindView(const HostTextureBinding& wanted) {
  const FetchBinding& bound = binding(wanted.fetch_constant);
  D3D12Texture* texture = GetViewedTexture(bound, wanted.is_signed);
  if (!texture) return std::nullopt;

  // binding_views_ has no flat view of a volume, so it is looked up in the texture. A 1D fetch
  // asks for k2D as well and shares that view.
  if (IsFlat(wanted.dimension) && bound.key.is_3d()) {
    return FindOrCreateTextureDescriptor(*texture, TextureDimension::k2D, wanted.is_signed,
                                         bound.host_swizzle);
  }
  // 1D and 2D stand in for each other, while volumes and cubes must match exactly: a 2D fetch of a
  // cube gets no view and reads zeros.
  const bool fits = IsFlat(wanted.dimension) ? IsFlat(bound.key.dimension)
                                             : wanted.dimension == bound.key.dimension;
  if (!fits) return std::nullopt;
  const BindingViews& views = binding_views_[wanted.fetch_constant];
  return wanted.is_signed ? views.signed_view : views.unsigned_view;
}

void D3D12TextureCache::WriteTextureSrvDescriptor(const HostTextureBinding& binding,
                                                  D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  const std::optional<uint32_t> view = FindView(binding);
  // The null descriptor is chosen by the dimension that the shader declares, not by that of the
  // bound texture, since the view must match the declaration.
  command_processor_.GetD3D12Provider().GetDevice()->CopyDescriptorsSimple(
      1, handle,
      view ? descriptors_->GetTextureDescriptorCpuHandle(*view)
           : descriptors_->GetNullCpuHandle(binding.dimension),
      D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

uint32_t D3D12TextureCache::GetTextureBindlessSrvIndex(const HostTextureBinding& binding) {
  return FindView(binding).value_or(TextureDescriptors::GetNullBindlessIndex(binding.dimension));
}

uint32_t D3D12TextureCache::texture_descriptor_count() const {
  return descriptors_->count();
}

// Holds what decides the choice of views, so that equal keys let written descriptors be kept. The
// serials tell apart two textures made in turn for an equal key, and 0 stands for no texture.
D3D12TextureCache::TextureSrvKey D3D12TextureCache::GetTextureSrvKey(
    const HostTextureBinding& wanted) const {
  const FetchBinding& bound = binding(wanted.fetch_constant);
  const auto serial = [](const Texture* texture) { return texture ? texture->serial() : 0; };
  return {bound.key, bound.host_swizzle, bound.signs, serial(bound.unsigned_texture),
          serial(bound.signed_texture)};
}

// The keys must be as many as the bindings and in the same order as WriteTextureSrvKeys stored
// them. With no bindings the answer is true.
bool D3D12TextureCache::AreTextureSrvKeysUpToDate(
    const TextureSrvKey* keys, std::span<const HostTextureBinding> bindings) const {
  for (size_t i = 0; i < bindings.size(); ++i) {
    if (keys[i] != GetTextureSrvKey(bindings[i])) return false;
  }
  return true;
}

void D3D12TextureCache::WriteTextureSrvKeys(TextureSrvKey* keys,
                                            std::span<const HostTextureBinding> bindings) const {
  for (size_t i = 0; i < bindings.size(); ++i) keys[i] = GetTextureSrvKey(bindings[i]);
}

std::optional<D3D12TextureCache::SwapTexture> D3D12TextureCache::RequestSwapTexture() {
  const xenos::TextureFetchConstant fetch = register_file().GetTextureFetch(0);
  TextureKey key;
  BindingInfoFromFetchConstant(fetch, key, nullptr);
  // Anything but a valid 2D texture at a nonzero page gives no image, before a texture is created
  // for it.
  if (!key.valid || key.dimension != TextureDimension::k2D || key.base_page == 0) {
    return std::nullopt;
  }
  auto* texture = static_cast<D3D12Texture*>(GetOrCreateTexture(key));
  if (!texture || !EnsureTextureLoaded(*texture)) return std::nullopt;
  texture->MarkUsed();
  // Readable outside pixel shaders alone, unlike kShaderReadable, so a pixel shader would need
  // another transition first.
  texture->Transition(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);

  // The fetch's swizzle is applied on top of the one that puts the host format's components in
  // guest order.
  const uint32_t swizzle = ComposeHostSwizzle(fetch.swizzle, GetHostFormatSwizzle(key));
  return SwapTexture{.resource = texture->resource(),
                     .view = {.Format = texture->host_format().GetUnsignedViewFormat(),
                              .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
                              .Shader4ComponentMapping = ComponentMapping(swizzle),
                              .Texture2D = {.MipLevels = 1}},
                     .format = texture->key().format,
                     .width = texture->key().width(),
                     .height = texture->key().height()};
}

}  // namespace orvane::graphics::d3d12
