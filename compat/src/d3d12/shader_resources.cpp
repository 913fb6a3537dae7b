/*
 * Resolves the constants, buffers, textures and samplers a shader asks for from its root
 * arguments, and carries out its texture accesses. The Find methods go from a range to its
 * RegisterSource, then to the root argument itself or to a descriptor. FindTexture points the
 * shared texture_ member at the view it found, so a returned texture is only good until the next
 * call. Sampling goes to BestSampling as a SamplingRequest; Load and Store instead address texels
 * themselves, lane by lane, and convert them with the view's format.
 */
#include "shader_resources.h"

#include <algorithm>
#include <bit>

#include "resource.h"
#include "texture/sampling.h"

namespace compat::d3d12 {
namespace {

using shader::LaneMask;
using shader::TextureAccess;

template <typename Function>
void ForEachLane(LaneMask lanes, Function function) {
  // Clears the lowest set bit each round: lanes 0b1010 give 1, then 3, and an empty mask gives no
  // call.
  for (; lanes; lanes &= lanes - 1) function(std::countr_zero(lanes));
}

// Follows all three coordinate and gradient pointers whatever the view's shape, for SampleLevel
// too, so none may be null. The view and sampler are held by pointer and must outlive the request.
SamplingRequest MakeRequest(const TextureView& view, const shader::Sampler& sampler,
                            const TextureAccess& access) {
  SamplingRequest request;
  request.view = &view;
  request.sampler = &sampler;
  request.lanes = access.lanes;
  // Stays null for SampleGradient and QueryLevel; SampleLevel fills it in.
  request.level = nullptr;
  for (int i = 0; i < 3; ++i) {
    request.coordinates[i] = access.coordinates[i]->floats();
    request.x_gradients[i] = access.x_gradients[i]->floats();
    request.y_gradients[i] = access.y_gradients[i]->floats();
  }
  for (int i = 0; i < 4; ++i) request.texels[i] = (*access.texels)[i].floats();
  return request;
}

// Sources 0 to 3 pick a component of the texel, kOne gives one in the format's own type, and all
// others give 0. One is the word 1 for integer formats, else the bits of 1.0f, also when the view
// has no format.
uint32_t MapComponent(const TextureView& view, const Components texel, int component) {
  const uint8_t source = view.mapping[component];
  if (source < 4) return texel[source];
  if (source != TextureView::kOne) return 0;
  return view.format && view.format->is_integer() ? 1 : std::bit_cast<uint32_t>(1.0f);
}

// Of a view of nothing, or without a sampler.
void ReadNothing(const TextureView& view, const TextureAccess& access) {
  constexpr Components kNothing{};
  for (int i = 0; i < 4; ++i) {
    // Fills every lane, even those outside access.lanes. The mapping still applies, so a component
    // mapped to kOne reads as one.
    std::fill_n((*access.texels)[i].words, shader::kLaneCount, MapComponent(view, kNothing, i));
  }
}

// The texel at these coordinates; null outside of the view. `sample` only counts where there are
// several.
uint8_t* FindTexel(const TextureView& view, const uint32_t* coordinates, uint32_t level_number,
                   uint32_t sample) {
  Resource& texture = *view.texture;
  const bool is_3d = view.shape == TextureView::Shape::k3d;
  // The third coordinate is a depth in 3D views and a slice in others; the one not meant stays 0
  // and passes its check.
  const uint32_t slice = is_3d ? 0 : coordinates[2];
  if (level_number >= view.level_count || slice >= view.slice_count) return nullptr;
  const uint32_t index = view.first_level + level_number;
  const TextureLayout& layout = texture.readable_layout();
  const Level& level = layout.level(index);
  const uint32_t z = is_3d ? coordinates[2] : 0;
  // The coordinates are unsigned, so a negative one arrives as a huge number and fails here too.
  if (coordinates[0] >= level.width || coordinates[1] >= level.height || z >= level.depth ||
      sample >= texture.sample_count()) {
    return nullptr;
  }
  // The samples of a pixel lie side by side: with 4 samples, x = 3 and sample 2 give texel 14. 64
  // bits keep the offsets from overflowing.
  const uint64_t texel = uint64_t{coordinates[0]} * texture.sample_count() + sample;
  return const_cast<uint8_t*>(texture.ReadableTexels(index, view.first_slice + slice)) +
         z * level.slice_pitch + uint64_t{coordinates[1]} * level.row_size +
         texel * view.format->block_size;
}

}  // namespace

std::span<const uint32_t> ShaderResources::FindConstantBuffer(const shader::ResourceRange& range,
                                                              uint32_t) {
  const RegisterSource& source = SourceOf(range);
  const RootArguments::Argument& argument = arguments_->arguments[source.parameter];
  const size_t size = size_t{range.vector_count} * 4;
  if (source.kind == RegisterSource::Kind::kConstants) {
    const RootParameter& parameter = arguments_->signature->parameters()[source.parameter];
    // The length is that of the root parameter; the range's vector_count plays no part.
    return std::span(arguments_->constants)
        .subspan(parameter.first_constant, parameter.constant_count);
  }
  // Nobody makes descriptors of constant buffers.
  if (source.kind != RegisterSource::Kind::kAddress) return {};
  // The smaller of the two sizes, in words: 4096 vectors are 16384 words, but an argument of 256
  // bytes leaves 64.
  return {static_cast<const uint32_t*>(argument.data),
          std::min<size_t>(size, argument.count / sizeof(uint32_t))};
}

shader::BufferView ShaderResources::FindBuffer(const shader::ResourceRange& range,
                                               uint32_t register_index) {
  const RegisterSource& source = SourceOf(range);
  if (source.kind == RegisterSource::Kind::kAddress) {
    const RootArguments::Argument& argument = arguments_->arguments[source.parameter];
    shader::BufferView view;
    view.data = static_cast<uint8_t*>(const_cast<void*>(argument.data));
    // Clamped, since a plain cast would wrap: 5 GiB would become 1 GiB.
    view.size = static_cast<uint32_t>(std::min<uint64_t>(argument.count, UINT32_MAX));
    return view;
  }
  const auto* view = FindDescriptor<shader::BufferView>(source, register_index);
  return view ? *view : shader::BufferView();
}

shader::Texture* ShaderResources::FindTexture(const shader::ResourceRange& range,
                                              uint32_t register_index) {
  texture_.view = FindDescriptor<TextureView>(SourceOf(range), register_index);
  // A view without a texture still counts as found; BoundTexture's methods deal with it.
  return texture_.view ? &texture_ : nullptr;
}

const shader::Sampler* ShaderResources::FindSampler(const shader::ResourceRange& range,
                                                    uint32_t register_index) {
  const RegisterSource& source = SourceOf(range);
  if (source.kind == RegisterSource::Kind::kStaticSampler) {
    // Here the source's parameter indexes the static samplers, not the root parameters.
    return &arguments_->signature->static_samplers()[source.parameter].sampler;
  }
  return FindDescriptor<shader::Sampler>(source, register_index);
}

void ShaderResources::BoundTexture::SampleLevel(const shader::Sampler* sampler,
                                                const TextureAccess& access) const {
  if (!view->texture || !sampler) return ReadNothing(*view, access);
  SamplingRequest request = MakeRequest(*view, *sampler, access);
  request.level = access.level->floats();
  BestSampling().sample(request);
}

void ShaderResources::BoundTexture::SampleGradient(const shader::Sampler* sampler,
                                                   const TextureAccess& access) const {
  if (!view->texture || !sampler) return ReadNothing(*view, access);
  BestSampling().sample(MakeRequest(*view, *sampler, access));
}

void ShaderResources::BoundTexture::QueryLevel(const shader::Sampler* sampler,
                                               const TextureAccess& access) const {
  if (!view->texture || !sampler) {
    // Plain zeros in all lanes, without the mapping that ReadNothing applies.
    for (shader::Lanes& lanes : *access.texels) lanes = {};
    return;
  }
  BestSampling().query_level(MakeRequest(*view, *sampler, access));
}

void ShaderResources::BoundTexture::Load(const TextureAccess& access) const {
  if (!view->texture) return ReadNothing(*view, access);
  const bool has_samples = view->texture->sample_count() > 1;
  ForEachLane(access.lanes, [&](int lane) {
    uint32_t coordinates[4];
    for (int i = 0; i < 4; ++i) coordinates[i] = access.coordinates[i]->words[lane];
    // The unused coordinate of a texture without slices holds anything.
    const bool has_slices = view->shape == TextureView::Shape::k3d || view->slice_count > 1;
    // Left as it is, a stray 7 would fail the slice check and the lane would read 0.
    if (!has_slices) coordinates[2] = 0;
    // The fourth coordinate is the level only for single-sampled textures. With several samples
    // level 0 is read, and only then is access.sample followed.
    const uint8_t* texel = FindTexel(*view, coordinates, has_samples ? 0 : coordinates[3],
                                     has_samples ? access.sample->words[lane] : 0);
    Components components{};
    // Outside of the view all four components become 0, even one mapped to kOne, unlike in
    // ReadNothing.
    if (texel) view->format->decode(texel, components);
    for (int i = 0; i < 4; ++i) {
      (*access.texels)[i].words[lane] = texel ? MapComponent(*view, components, i) : 0;
    }
  });
}

void ShaderResources::BoundTexture::Store(const TextureAccess& access) {
  if (!view->texture) return;
  // Lanes go in ascending order, so when several hit the same texel the highest one's value
  // remains.
  ForEachLane(access.lanes, [&](int lane) {
    const uint32_t coordinates[] = {access.coordinates[0]->words[lane],
                                    access.coordinates[1]->words[lane], 0};
    uint8_t* texel = FindTexel(*view, coordinates, 0, 0);
    // Leaves the lambda only: this lane's write is dropped and the others go on.
    if (!texel) return;
    Components components;
    // Components are stored in their own order; the view's mapping is for reads.
    for (int i = 0; i < 4; ++i) components[i] = (*access.texels)[i].words[lane];
    view->format->encode(components, texel);
  });
}

}  // namespace compat::d3d12
