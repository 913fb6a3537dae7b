#include "shader_resources.h"

#include <algorithm>
#include <bit>

#include "d3d12/resources/resource.h"
#include "d3d12/texture/texels.h"

namespace compat::d3d12 {
namespace {

using shader::LaneMask;
using shader::TextureAccess;

template <typename Function>
void ForEachLane(LaneMask lanes, Function function) {
  for (; lanes; lanes &= lanes - 1) function(std::countr_zero(lanes));
}

TexelRequest MakeRequest(const TextureView& view, const TextureAccess& access) {
  TexelRequest request{};
  request.view = &view;
  request.lanes = access.lanes;
  for (int i = 0; i < 3; ++i) request.coordinates[i] = access.coordinates[i]->floats();
  for (int i = 0; i < 4; ++i) request.texels[i] = (*access.texels)[i].floats();
  return request;
}

TexelRequest MakeRequest(const TextureView& view, const shader::Sampler& sampler,
                         const TextureAccess& access) {
  TexelRequest request = MakeRequest(view, access);
  request.sampler = &sampler;
  for (int i = 0; i < 3; ++i) {
    request.x_gradients[i] = access.x_gradients[i]->floats();
    request.y_gradients[i] = access.y_gradients[i]->floats();
  }
  return request;
}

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
    std::fill_n((*access.texels)[i].words, shader::kLaneCount, MapComponent(view, kNothing, i));
  }
}

// One lane after the other, for integers and textures with several samples.
void LoadEach(const TextureView& view, const TextureAccess& access) {
  const uint32_t sample_count = view.texture->sample_count();
  const bool has_samples = sample_count > 1;
  const bool is_3d = view.shape == TextureView::Shape::k3d;
  const bool has_slices = !is_3d && view.slice_count > 1;
  ForEachLane(access.lanes, [&](int lane) {
    uint32_t coordinates[4];
    for (int i = 0; i < 4; ++i) coordinates[i] = access.coordinates[i]->words[lane];
    const auto [x, y, depth, last] = coordinates;
    const uint32_t level = has_samples ? 0 : last;
    const uint32_t sample = has_samples ? access.sample->words[lane] : 0;
    const uint32_t slice = has_slices ? depth : 0;
    const uint32_t z = is_3d ? depth : 0;
    for (shader::Lanes& lanes : *access.texels) lanes.words[lane] = 0;
    if (level >= view.level_count || slice >= view.slice_count || sample >= sample_count) return;
    LevelTexels found;
    FindLevel(view, level, slice, found);
    if (x >= found.width || y >= found.height || z >= found.depth) return;
    const uint64_t number = uint64_t{z} * found.slice_length + uint64_t{y} * found.row_length +
                            uint64_t{x} * sample_count + sample;
    Components components;
    view.format->decode(found.texels + number * view.format->block_size, components);
    for (int i = 0; i < 4; ++i) {
      (*access.texels)[i].words[lane] = MapComponent(view, components, i);
    }
  });
}

}  // namespace

std::span<const uint32_t> ShaderResources::FindConstantBuffer(const shader::ResourceRange& range,
                                                              uint32_t) {
  const RegisterSource& source = SourceOf(range);
  const RootArguments::Argument& argument = arguments_->arguments[source.parameter];
  const size_t size = size_t{range.vector_count} * 4;
  if (source.kind == RegisterSource::Kind::kConstants) {
    const RootParameter& parameter = arguments_->signature->parameters()[source.parameter];
    return std::span(arguments_->constants)
        .subspan(parameter.first_constant, parameter.constant_count);
  }
  // Nobody makes descriptors of constant buffers.
  if (source.kind != RegisterSource::Kind::kAddress) return {};
  return {static_cast<const uint32_t*>(argument.data),
          std::min<size_t>(size, argument.count / sizeof(uint32_t))};
}

const Use& ShaderResources::UseOf(const shader::ResourceRange& range) const {
  if (range.type == dxbc::OperandType::kUnorderedAccessView) return kUnorderedAccess;
  const bool is_pixel = stage_->program->declarations.type == dxbc::ProgramType::kPixel;
  return is_pixel ? kPixelShaderRead : kOtherShaderRead;
}

shader::BufferView ShaderResources::FindBuffer(const shader::ResourceRange& range,
                                               uint32_t register_index) {
  const RegisterSource& source = SourceOf(range);
  shader::BufferView view;
  if (source.kind == RegisterSource::Kind::kAddress) {
    const RootArguments::Argument& argument = arguments_->arguments[source.parameter];
    view.data = static_cast<uint8_t*>(const_cast<void*>(argument.data));
    view.size = static_cast<uint32_t>(std::min<uint64_t>(argument.count, UINT32_MAX));
  } else if (const auto* found = FindDescriptor<shader::BufferView>(source, register_index)) {
    view = *found;
  }
  if (arguments_->checks_states && view.size) CheckBufferUse(view.data, UseOf(range));
  return view;
}

shader::Texture* ShaderResources::FindTexture(const shader::ResourceRange& range,
                                              uint32_t register_index) {
  texture_.view = FindDescriptor<TextureView>(SourceOf(range), register_index);
  if (!texture_.view) return nullptr;
  if (arguments_->checks_states) CheckUse(texture_.view->texture, UseOf(range));
  return &texture_;
}

const shader::Sampler* ShaderResources::FindSampler(const shader::ResourceRange& range,
                                                    uint32_t register_index) {
  const RegisterSource& source = SourceOf(range);
  if (source.kind == RegisterSource::Kind::kStaticSampler) {
    return &arguments_->signature->static_samplers()[source.parameter].sampler;
  }
  return FindDescriptor<shader::Sampler>(source, register_index);
}

void ShaderResources::BoundTexture::SampleLevel(const shader::Sampler* sampler,
                                                const TextureAccess& access) const {
  if (!view->texture || !sampler) return ReadNothing(*view, access);
  TexelRequest request = MakeRequest(*view, *sampler, access);
  request.level = access.level->floats();
  BestTexels().sample(request);
}

void ShaderResources::BoundTexture::SampleGradient(const shader::Sampler* sampler,
                                                   const TextureAccess& access) const {
  if (!view->texture || !sampler) return ReadNothing(*view, access);
  BestTexels().sample(MakeRequest(*view, *sampler, access));
}

void ShaderResources::BoundTexture::QueryLevel(const shader::Sampler* sampler,
                                               const TextureAccess& access) const {
  if (!view->texture || !sampler) {
    for (shader::Lanes& lanes : *access.texels) lanes = {};
    return;
  }
  BestTexels().query_level(MakeRequest(*view, *sampler, access));
}

void ShaderResources::BoundTexture::Load(const TextureAccess& access) const {
  if (!view->texture) return ReadNothing(*view, access);
  if (view->format->is_integer() || view->texture->sample_count() > 1) {
    return LoadEach(*view, access);
  }
  TexelRequest request = MakeRequest(*view, access);
  request.level_numbers = access.coordinates[3]->words;
  BestTexels().load(request);
}

void ShaderResources::BoundTexture::Store(const TextureAccess& access) {
  if (!view->texture) return;
  const float* components[4];
  for (int i = 0; i < 4; ++i) components[i] = (*access.texels)[i].floats();
  PackedTexels packed;
  BestTexels().pack(view->texel_format, components, packed);
  const Level& level = view->texture->layout().level(view->first_level);
  uint8_t* const texels = view->texture->LevelData(view->first_level, 0);
  ForEachLane(access.lanes, [&](int lane) {
    const uint32_t x = access.coordinates[0]->words[lane];
    const uint32_t y = access.coordinates[1]->words[lane];
    if (x >= level.width || y >= level.height) return;
    const size_t size = view->format->block_size;
    StoreTexel(packed, lane, size, texels + size_t{y} * level.row_size + x * size);
  });
}

}  // namespace compat::d3d12
