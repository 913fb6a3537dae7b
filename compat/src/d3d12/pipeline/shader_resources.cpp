/*
 * Answers a running shader's requests for constants, buffers, textures and samplers. Each Find
 * method takes the RegisterSource of the declared range and follows it to the root arguments, a
 * static sampler or a descriptor. Where the arguments ask for it, buffers and textures are also
 * checked for the state that the access needs. Textures are handed out through one BoundTexture,
 * whose methods pass the work to the functions of BestTexels, or give fixed results when the view
 * has no texture or a needed sampler is missing.
 */
#include "shader_resources.h"

#include <algorithm>
#include <bit>

#include "d3d12/resources/resource.h"
#include "d3d12/texture/texels.h"

namespace compat::d3d12 {
namespace {

using shader::TextureAccess;

// Of a view of nothing, or without a sampler.
void ReadNothing(const TextureView& view, const TextureAccess& access) {
  // The one has to be in the format's own terms: the integer 1, or the bits of 1.0f, which also
  // serve a view without a format. Components mapped to kOne keep their one even here; the rest
  // read as 0.
  const uint32_t one = view.format && view.format->is_integer() ? 1 : std::bit_cast<uint32_t>(1.0f);
  for (int i = 0; i < 4; ++i) {
    std::ranges::fill((*access.texels)[i].words, view.mapping[i] == TextureView::kOne ? one : 0);
  }
}

}  // namespace

std::span<const uint32_t> ShaderResources::FindConstantBuffer(const shader::ResourceRange& range,
                                                              uint32_t) {
  const RegisterSource& source = SourceOf(range);
  const RootArguments::Argument& argument = arguments_->arguments[source.parameter];
  // In words, four to a vector.
  const size_t size = size_t{range.vector_count} * 4;
  if (source.kind == RegisterSource::Kind::kConstants) {
    const RootParameter& parameter = arguments_->signature->parameters()[source.parameter];
    // As long as the root parameter, not the declaration: a shader that declares 2 vectors but is
    // given 5 constants gets 5 words instead of 8.
    return std::span(arguments_->constants)
        .subspan(parameter.first_constant, parameter.constant_count);
  }
  // Nobody makes descriptors of constant buffers.
  if (source.kind != RegisterSource::Kind::kAddress) return {};
  // The count is in bytes. With 3 vectors declared and 40 bytes there, the span has min(12, 10) =
  // 10 words, so it never reaches past the end of the memory.
  return {static_cast<const uint32_t*>(argument.data),
          std::min<size_t>(size, argument.count / sizeof(uint32_t))};
}

// Direct3D 12 has separate read states for pixel shaders and for all other stages, so the same
// view may be fine for one and not for the other.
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
    // Views have one pointer for reading and writing, so the const of the argument has to go.
    view.data = static_cast<uint8_t*>(const_cast<void*>(argument.data));
    // Cut off at the largest value, since a plain cast would turn 4 GiB and 16 bytes into 16
    // bytes.
    view.size = static_cast<uint32_t>(std::min<uint64_t>(argument.count, UINT32_MAX));
  } else if (const auto* found = FindDescriptor<shader::BufferView>(source, register_index)) {
    view = *found;
  }
  if (arguments_->checks_states && view.size) CheckBufferUse(view.data, UseOf(range));
  return view;
}

const TextureView* ShaderResources::FindView(const shader::ResourceRange& range,
                                             uint32_t register_index) const {
  const auto* view = FindDescriptor<TextureView>(SourceOf(range), register_index);
  if (view && arguments_->checks_states) CheckUse(view->texture, UseOf(range));
  return view;
}

// There is a single texture_, so the result only holds until the next call, which points the same
// object at another view. A null result means that there is no descriptor; a descriptor without a
// texture still gives an object, and its methods deal with that.
shader::Texture* ShaderResources::FindTexture(const shader::ResourceRange& range,
                                              uint32_t register_index) {
  texture_.view = FindView(range, register_index);
  return texture_.view ? &texture_ : nullptr;
}

const shader::Sampler* ShaderResources::FindSampler(const shader::ResourceRange& range,
                                                    uint32_t register_index) {
  const RegisterSource& source = SourceOf(range);
  if (source.kind == RegisterSource::Kind::kStaticSampler) {
    // For this kind the parameter field is the index of the static sampler.
    return &arguments_->signature->static_samplers()[source.parameter].sampler;
  }
  return FindDescriptor<shader::Sampler>(source, register_index);
}

void ShaderResources::BoundTexture::SampleLevel(const shader::Sampler* sampler,
                                                const TextureAccess& access) const {
  if (!view->texture || !sampler) return ReadNothing(*view, access);
  BestTexels().sample_level(*view, *sampler, access);
}

void ShaderResources::BoundTexture::SampleGradient(const shader::Sampler* sampler,
                                                   const TextureAccess& access) const {
  if (!view->texture || !sampler) return ReadNothing(*view, access);
  BestTexels().sample_gradient(*view, *sampler, access);
}

void ShaderResources::BoundTexture::QueryLevel(const shader::Sampler* sampler,
                                               const TextureAccess& access) const {
  if (!view->texture || !sampler) {
    // The results are levels, not texels, so the view's mapping has no say and every component is
    // 0.
    for (shader::Lanes& lanes : *access.texels) lanes = {};
    return;
  }
  BestTexels().query_level(*view, *sampler, access);
}

void ShaderResources::BoundTexture::Load(const TextureAccess& access) const {
  if (!view->texture) return ReadNothing(*view, access);
  BestTexels().load(*view, access);
}

void ShaderResources::BoundTexture::Store(const TextureAccess& access) {
  // Writes to a view of nothing are dropped.
  if (view->texture) BestTexels().store(*view, access);
}

}  // namespace compat::d3d12
