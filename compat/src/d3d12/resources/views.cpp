// Turns the interface's descriptions of views into descriptors.
#include <algorithm>
#include <bit>

#include "d3d12/report.h"
#include "d3d12/texture/texels.h"
#include "descriptors.h"
#include "resource.h"

namespace compat::d3d12 {
namespace {

// Gives an empty view for a null resource, a wrong format or a texture. A range that leaves the
// buffer is reported and cut to what is there, so the view still covers the rest.
shader::BufferView MakeBufferView(const char* kind, Resource* resource, DXGI_FORMAT format,
                                  uint64_t first, uint64_t count, bool is_raw) {
  shader::BufferView view;
  if (!resource) return view;
  const Format* found = FindFormat(format);
  if (is_raw ? format != DXGI_FORMAT_R32_TYPELESS : !found || !found->decode) {
    Report("%s: a buffer has no elements of %s", kind, FormatName(format));
    return view;
  }
  if (!resource->is_buffer()) {
    Report("%s: \"%s\" is not a buffer", kind, resource->name().c_str());
    return view;
  }
  const uint64_t element_size = found->block_size;
  const uint64_t available = resource->size() / element_size;
  // Compares with what is left after first, as first + count could wrap. In a buffer of 100
  // elements, 90 + 20 is cut to 10 elements from 90, and 120 + 5 to none from 100.
  if (first > available || count > available - first) {
    Report("%s: elements %llu to %llu of a buffer of %llu", kind,
           static_cast<unsigned long long>(first), static_cast<unsigned long long>(first + count),
           static_cast<unsigned long long>(available));
    // first is cut before count, or available - first could wrap.
    first = std::min(first, available);
    count = std::min(count, available - first);
  }
  view.data = resource->data() + first * element_size;
  // The size has 32 bits, so a larger view stops at UINT32_MAX bytes.
  view.size = static_cast<uint32_t>(std::min<uint64_t>(count * element_size, UINT32_MAX));
  view.element_size = static_cast<uint32_t>(element_size);
  if (is_raw) return view;
  // A one in the bits of the format's kind: the integer 1 or the float 1.0.
  view.missing_alpha = found->is_integer() ? 1 : std::bit_cast<uint32_t>(1.0f);
  // Whole words need no conversion.
  if (found->layout.components[0].bits == 32) return view;
  view.load = BestTexels().find_buffer_load(format);
  view.encode = found->encode;
  return view;
}

// Whether one may look at the texture as that format; its own for an unknown one.
const Format* FindViewFormat(const char* kind, const Resource& texture, DXGI_FORMAT format) {
  const Format* found = format == DXGI_FORMAT_UNKNOWN ? &texture.format() : FindFormat(format);
  // Formats of one family can stand for each other. Besides, the format must be one that can be
  // decoded or a block format, which Fill swaps for its unpacked one.
  if (!found || found->family != texture.format().family ||
      (!found->decode && !found->is_block())) {
    Report("%s: %s seen as %s", kind, texture.format().name, FormatName(format));
    return nullptr;
  }
  return found;
}

// The levels and slices that a view asks for; by default the first level of the first slice. A
// count of ~0 means all that remain, until Fit puts in the number.
struct Part {
  uint32_t first_level = 0;
  uint32_t level_count = 1;
  uint32_t first_slice = 0;
  uint32_t slice_count = 1;
};

// Replaces counts of ~0 in part and then checks it against the texture. With 10 levels, first 3
// and count ~0 become 7 levels, which fit as 6 < 7.
bool Fit(const char* kind, const Resource& texture, Part& part) {
  const TextureLayout& layout = texture.layout();
  if (part.level_count == ~0u) part.level_count = layout.level_count() - part.first_level;
  if (part.slice_count == ~0u) part.slice_count = layout.slice_count() - part.first_slice;
  const auto fits = [](uint32_t first, uint32_t count, uint32_t available) {
    // A count of 0 wraps to the greatest number at count - 1 and so fails. A first past the end
    // fails at the first test, before available - first could wrap.
    return first < available && count - 1 < available - first;
  };
  if (fits(part.first_level, part.level_count, layout.level_count()) &&
      fits(part.first_slice, part.slice_count, layout.slice_count())) {
    return true;
  }
  Report("%s: levels %u + %u of %u, slices %u + %u of %u", kind, part.first_level, part.level_count,
         layout.level_count(), part.first_slice, part.slice_count, layout.slice_count());
  return false;
}

// Expects a part that Fit accepted, as it narrows the numbers and looks up the level without
// tests.
void Fill(TextureView& view, Resource& texture, const Format& format, const Part& part) {
  view.texture = &texture;
  // A block format is seen through the format of its unpacked texels.
  view.format = format.is_block() ? FindFormat(format.unpacked) : &format;
  view.texel_format = view.format->format;
  view.first_level = static_cast<uint8_t>(part.first_level);
  view.level_count = static_cast<uint8_t>(part.level_count);
  view.first_slice = static_cast<uint16_t>(part.first_slice);
  view.slice_count = static_cast<uint16_t>(part.slice_count);
  view.sample_count = static_cast<uint8_t>(texture.sample_count());
  const Level& level = texture.layout().level(part.first_level);
  view.size[0] = level.width;
  view.size[1] = level.height;
  view.size[2] = level.depth;
}

// Shared by render targets and depth buffers, which differ in the flag that the resource must have
// been created with. The buffer test comes before FindViewFormat, which reads the texture's
// format. On failure the target is empty.
TargetView MakeTarget(const char* kind, Resource* resource, DXGI_FORMAT format, uint32_t level,
                      D3D12_RESOURCE_FLAGS needed) {
  if (!resource) return {};
  if (resource->is_buffer() || !(resource->description().Flags & needed)) {
    Report("%s: \"%s\" was not made for it", kind, resource->name().c_str());
    return {};
  }
  const Format* found = FindViewFormat(kind, *resource, format);
  Part part{.first_level = level};
  if (!found || !Fit(kind, *resource, part)) return {};
  return {resource, found, level};
}

AddressMode ToAddressMode(D3D12_TEXTURE_ADDRESS_MODE mode) {
  switch (mode) {
    case D3D12_TEXTURE_ADDRESS_MODE_WRAP:
      return AddressMode::kWrap;
    case D3D12_TEXTURE_ADDRESS_MODE_MIRROR:
      return AddressMode::kMirror;
    case D3D12_TEXTURE_ADDRESS_MODE_CLAMP:
      return AddressMode::kClamp;
    case D3D12_TEXTURE_ADDRESS_MODE_BORDER:
      return AddressMode::kBorder;
    case D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE:
      return AddressMode::kMirrorOnce;
  }
  // Reached by values that have no case above; they then act as clamp.
  Report("CreateSampler: address mode %d", mode);
  return AddressMode::kClamp;
}

}  // namespace

Descriptor MakeShaderResourceView(Resource* resource,
                                  const D3D12_SHADER_RESOURCE_VIEW_DESC* description) {
  constexpr char kKind[] = "CreateShaderResourceView";
  if (!description) {
    Report("%s: no description", kKind);
    return {};
  }
  if (description->ViewDimension == D3D12_SRV_DIMENSION_BUFFER) {
    const D3D12_BUFFER_SRV& buffer = description->Buffer;
    return MakeBufferView(kKind, resource, description->Format, buffer.FirstElement,
                          buffer.NumElements, buffer.Flags & D3D12_BUFFER_SRV_FLAG_RAW);
  }
  // From here on, failures return the view without a texture but with the mapping and shape set so
  // far, so the descriptor stays one of a texture.
  TextureView view;
  for (int i = 0; i < 4; ++i) {
    // The shift binds tighter than the mask, so each turn shifts first and then keeps 3 bits. The
    // default mapping 0x1688 gives 0, 1, 2 and 3.
    view.mapping[i] = static_cast<uint8_t>(description->Shader4ComponentMapping >>
                                               (i * D3D12_SHADER_COMPONENT_MAPPING_SHIFT) &
                                           D3D12_SHADER_COMPONENT_MAPPING_MASK);
  }
  Part part;
  bool is_3d = false;
  switch (description->ViewDimension) {
    case D3D12_SRV_DIMENSION_TEXTURE2D:
      part = {description->Texture2D.MostDetailedMip, description->Texture2D.MipLevels};
      break;
    case D3D12_SRV_DIMENSION_TEXTURE2DARRAY:
      part = {description->Texture2DArray.MostDetailedMip, description->Texture2DArray.MipLevels,
              description->Texture2DArray.FirstArraySlice, description->Texture2DArray.ArraySize};
      break;
    // The description has no levels to choose for a multisampled texture, so the default part
    // stands.
    case D3D12_SRV_DIMENSION_TEXTURE2DMS:
      break;
    case D3D12_SRV_DIMENSION_TEXTURE3D:
      view.shape = TextureView::Shape::k3d;
      part = {description->Texture3D.MostDetailedMip, description->Texture3D.MipLevels};
      is_3d = true;
      break;
    case D3D12_SRV_DIMENSION_TEXTURECUBE:
      view.shape = TextureView::Shape::kCube;
      // The six faces are the first six slices.
      part = {description->TextureCube.MostDetailedMip, description->TextureCube.MipLevels, 0, 6};
      break;
    default:
      Report("%s: dimension %d", kKind, description->ViewDimension);
      return view;
  }
  if (!resource) return view;
  if (resource->is_buffer() || resource->is_3d() != is_3d) {
    Report("%s: \"%s\" has another dimension", kKind, resource->name().c_str());
    return view;
  }
  const Format* format = FindViewFormat(kKind, *resource, description->Format);
  if (format && Fit(kKind, *resource, part)) Fill(view, *resource, *format, part);
  return view;
}

Descriptor MakeUnorderedAccessView(Resource* resource,
                                   const D3D12_UNORDERED_ACCESS_VIEW_DESC* description) {
  constexpr char kKind[] = "CreateUnorderedAccessView";
  if (!description) {
    Report("%s: no description", kKind);
    return {};
  }
  const bool is_buffer = description->ViewDimension == D3D12_UAV_DIMENSION_BUFFER;
  // Goes on without the resource instead of leaving, so the result is still a null view of the
  // kind that the description names.
  if (resource && !(resource->description().Flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS)) {
    Report("%s: \"%s\" was not made for it", kKind, resource->name().c_str());
    resource = nullptr;
  }
  if (is_buffer) {
    const D3D12_BUFFER_UAV& buffer = description->Buffer;
    return MakeBufferView(kKind, resource, description->Format, buffer.FirstElement,
                          buffer.NumElements, buffer.Flags & D3D12_BUFFER_UAV_FLAG_RAW);
  }
  TextureView view;
  if (description->ViewDimension != D3D12_UAV_DIMENSION_TEXTURE2D) {
    Report("%s: dimension %d", kKind, description->ViewDimension);
    return view;
  }
  if (!resource) return view;
  if (resource->is_buffer() || resource->is_3d()) {
    Report("%s: \"%s\" has another dimension", kKind, resource->name().c_str());
    return view;
  }
  const Format* format = FindViewFormat(kKind, *resource, description->Format);
  Part part{.first_level = description->Texture2D.MipSlice};
  if (format && Fit(kKind, *resource, part)) Fill(view, *resource, *format, part);
  return view;
}

// Without a description the target has level 0 and the texture's own format, which FindViewFormat
// puts in for DXGI_FORMAT_UNKNOWN. Dimensions other than TEXTURE2D also get level 0.
TargetView MakeRenderTargetView(Resource* resource,
                                const D3D12_RENDER_TARGET_VIEW_DESC* description) {
  const bool has_levels =
      description && description->ViewDimension == D3D12_RTV_DIMENSION_TEXTURE2D;
  return MakeTarget(
      "CreateRenderTargetView", resource, description ? description->Format : DXGI_FORMAT_UNKNOWN,
      has_levels ? description->Texture2D.MipSlice : 0, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET);
}

// Takes the same defaults as a render target: the texture's own format and level 0.
TargetView MakeDepthStencilView(Resource* resource,
                                const D3D12_DEPTH_STENCIL_VIEW_DESC* description) {
  const bool has_levels =
      description && description->ViewDimension == D3D12_DSV_DIMENSION_TEXTURE2D;
  return MakeTarget(
      "CreateDepthStencilView", resource, description ? description->Format : DXGI_FORMAT_UNKNOWN,
      has_levels ? description->Texture2D.MipSlice : 0, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL);
}

shader::Sampler MakeSampler(const D3D12_SAMPLER_DESC& description) {
  constexpr UINT kMostProbes = 16;
  constexpr int kMipLinear = 0x1;
  constexpr int kMagLinear = 0x4;
  constexpr int kMinLinear = 0x10;
  // Bits outside of the anisotropic filter, such as the 0x80 of comparison filters, are reported,
  // and the sampler is made from the rest.
  if (description.Filter & ~D3D12_FILTER_ANISOTROPIC) {
    Report("CreateSampler: filter 0x%X", description.Filter);
  }
  shader::Sampler sampler;
  sampler.address[0] = ToAddressMode(description.AddressU);
  sampler.address[1] = ToAddressMode(description.AddressV);
  sampler.address[2] = ToAddressMode(description.AddressW);
  // The anisotropic filter, 0x55, contains all three of these bits, so it counts as linear
  // throughout.
  sampler.magnifies_linearly = description.Filter & kMagLinear;
  sampler.minifies_linearly = description.Filter & kMinLinear;
  sampler.blends_levels = description.Filter & kMipLinear;
  // Other filters keep the sampler's default. A maximum of 0 becomes 1, and 32 becomes 16.
  if (description.Filter == D3D12_FILTER_ANISOTROPIC) {
    sampler.most_probes =
        static_cast<uint8_t>(std::clamp(description.MaxAnisotropy, 1u, kMostProbes));
  }
  sampler.lod_bias = description.MipLODBias;
  sampler.min_lod = description.MinLOD;
  sampler.max_lod = description.MaxLOD;
  std::copy_n(description.BorderColor, 4, sampler.border);
  return sampler;
}

}  // namespace compat::d3d12
