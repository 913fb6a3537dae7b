#include <orvane/dxbc/container.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <algorithm>
#include <cstring>

namespace orvane::graphics {

namespace {

using namespace dxbc;

constexpr TypeDescription FloatVector(std::string_view name, uint16_t columns,
                                      uint16_t elements = 0) {
  return {name, columns == 1 ? VariableClass::kScalar : VariableClass::kVector,
          VariableType::kFloat, columns, elements};
}

constexpr TypeDescription UIntVector(std::string_view name, uint16_t columns,
                                     uint16_t elements = 0) {
  return {name, columns == 1 ? VariableClass::kScalar : VariableClass::kVector, VariableType::kUInt,
          columns, elements};
}

// Positions in the list of types that every container has. Those of the system constants are found
// by what they are.
constexpr uint32_t kTypeFloatConstants = 9;
constexpr uint32_t kTypeBoolConstants = 10;
constexpr uint32_t kTypeLoopConstants = 11;
constexpr uint32_t kTypeFetchConstants = 12;
constexpr uint32_t kTypeDescriptorIndices = 13;

}  // namespace

std::vector<uint8_t> DxbcShaderTranslator::CompleteTranslation() {
  if (is_code_too_long()) {
    EmitTranslationError("The translated code is too long");
    return {};
  }
  CompleteShaderCode();
  return WriteContainer();
}

std::vector<uint8_t> DxbcShaderTranslator::WriteContainer() {
  ContainerWriter container(shader_object_, is_domain_shader() ? 7 : 6);
  container.BeginChunk(kChunkResourceDefinitions);
  WriteResourceDefinitions();
  container.EndChunk();
  container.BeginChunk(kChunkInputSignature);
  WriteInputSignature();
  container.EndChunk();
  if (is_domain_shader()) {
    container.BeginChunk(kChunkPatchConstantSignature);
    WritePatchConstantSignature();
    container.EndChunk();
  }
  container.BeginChunk(kChunkOutputSignature);
  WriteOutputSignature();
  container.EndChunk();
  container.BeginChunk(kChunkCode);
  WriteShaderCode();
  container.EndChunk();
  // The declarations of the code have changed both of these.
  const uint32_t features[] = {static_cast<uint32_t>(shader_feature_flags_),
                               static_cast<uint32_t>(shader_feature_flags_ >> 32)};
  container.Chunk(kChunkFeatures, features);
  container.Chunk(kChunkStatistics, statistics_.words());
  container.Finish();

  const auto* bytes = reinterpret_cast<const uint8_t*>(shader_object_.data());
  return {bytes, bytes + shader_object_.size() * sizeof(uint32_t)};
}

void DxbcShaderTranslator::WriteResourceDefinitions() {
  ResourceDefinitionWriter writer(
      shader_object_,
      is_domain_shader()   ? ProgramType::kDomain
      : is_vertex_shader() ? ProgramType::kVertex
                           : ProgramType::kPixel,
      kCompiledForStrictFloats | (bindless_resources_used_ ? kCompiledForUnboundedRanges : 0));
  const ConstantUsage& constants = usage().constant_usage;
  const auto binding_count =
      static_cast<uint32_t>(views_.texture_srv_bindings.size() + views_.sampler_bindings.size());

  const auto at_least_1 = [](uint32_t count) { return static_cast<uint16_t>(std::max(count, 1u)); };
  const TypeDescription types[] = {
      FloatVector("float", 1),     FloatVector("float2", 2),
      FloatVector("float3", 3),    FloatVector("float4", 4),
      UIntVector("dword", 1),      UIntVector("uint2", 2),
      UIntVector("uint4", 4),      FloatVector("float4", 4, 4),
      FloatVector("float4", 4, 6), FloatVector("float4", 4, at_least_1(constants.float_count)),
      UIntVector("uint4", 4, 2),   UIntVector("uint4", 4, 8),
      UIntVector("uint4", 4, 48),  UIntVector("uint4", 4, at_least_1((binding_count + 3) / 4)),
  };
  writer.Types(types);

  struct UsedBuffer {
    uint32_t id;
    uint32_t register_index;
    ConstantBufferDescription description;
  };
  std::vector<UsedBuffer> buffers;
  std::vector<VariableDescription> variables;
  const auto add_buffer = [&](uint32_t id, uint32_t register_index, std::string_view name,
                              uint32_t size, std::initializer_list<VariableDescription> contents) {
    if (id == kUnassigned) return;
    buffers.push_back({id,
                       register_index,
                       {name, static_cast<uint32_t>(contents.size()),
                        static_cast<uint32_t>(variables.size()), size}});
    variables.insert(variables.end(), contents);
  };

  for (uint32_t i = 0; i < std::size(kSystemConstants); ++i) {
    const SystemConstantInfo& constant = kSystemConstants[i];
    const auto* type = std::ranges::find_if(types, [&](const TypeDescription& candidate) {
      return (candidate.type == VariableType::kFloat) == constant.is_float &&
             candidate.columns == constant.components && candidate.elements == constant.elements;
    });
    variables.push_back({constant.name, constant.offset, constant.size,
                         (buffers_.system_constants_used >> i & 1) != 0,
                         static_cast<uint32_t>(type - types)});
  }
  buffers.push_back(
      {buffers_.cbuffer_index_system_constants,
       kSystemRegister,
       {"br_system_cbuffer", static_cast<uint32_t>(variables.size()), 0, sizeof(SystemConstants)}});
  const uint32_t float_size = constants.float_count * 16;
  add_buffer(buffers_.cbuffer_index_float_constants, kFloatRegister, "br_float_cbuffer", float_size,
             {{"br_float_constants", 0, float_size, true, kTypeFloatConstants}});
  const bool reads_bools =
      std::ranges::any_of(constants.bool_bitmap, [](uint32_t bits) { return bits != 0; });
  add_buffer(buffers_.cbuffer_index_bool_loop_constants, kBoolLoopRegister, "br_bool_loop_cbuffer",
             160,
             {{"br_bool_constants", 0, 32, reads_bools, kTypeBoolConstants},
              {"br_loop_constants", 32, 128, constants.loop_bitmap != 0, kTypeLoopConstants}});
  add_buffer(buffers_.cbuffer_index_fetch_constants, kFetchRegister, "br_fetch_cbuffer", 768,
             {{"br_fetch_constants", 0, 768, true, kTypeFetchConstants}});
  const uint32_t descriptor_size = (binding_count * 4 + 15) & ~15u;
  add_buffer(buffers_.cbuffer_index_descriptor_indices, kDescriptorIndicesRegister,
             "br_descriptor_indices_cbuffer", descriptor_size,
             {{"br_descriptor_indices", 0, descriptor_size, true, kTypeDescriptorIndices}});
  writer.Variables(variables);

  // Names keep the order above, the buffers themselves go by their ids.
  for (const UsedBuffer& buffer : buffers) writer.Name(buffer.description.name);
  std::ranges::sort(buffers, {}, &UsedBuffer::id);
  std::vector<ConstantBufferDescription> descriptions;
  for (const UsedBuffer& buffer : buffers) descriptions.push_back(buffer.description);
  writer.ConstantBuffers(descriptions);

  std::vector<BindingDescription> bindings;
  if (!views_.sampler_bindings.empty() && bindless_resources_used_) {
    bindings.push_back({.name = "br_samplers", .type = BindingType::kSampler, .bind_count = 0});
  } else {
    for (const SamplerBinding& binding : views_.sampler_bindings) {
      const auto id = static_cast<uint32_t>(bindings.size());
      bindings.push_back(
          {.name = binding.name, .type = BindingType::kSampler, .bind_point = id, .id = id});
    }
  }
  for (const BindingDescription& binding : bindings) writer.Name(binding.name);

  const auto texture = [](std::string_view name, BindingDimension dimension) {
    return BindingDescription{.name = name,
                              .type = BindingType::kTexture,
                              .return_type = static_cast<uint32_t>(ReturnType::kFloat),
                              .dimension = dimension,
                              .sample_count = 0xFFFFFFFF,
                              .flags = BindingComponents(4)};
  };
  const auto bindless = [&](std::string_view name, BindingDimension dimension, uint32_t space) {
    BindingDescription binding = texture(name, dimension);
    binding.bind_count = 0;
    binding.space = space;
    return binding;
  };
  struct UsedView {
    uint32_t id;
    BindingDescription description;
  };
  // Listed in the order of the names; written in the order of the ids.
  std::vector<UsedView> views;
  const auto add_views = [&] {
    std::erase_if(views, [](const UsedView& view) { return view.id == kUnassigned; });
    for (const UsedView& view : views) writer.Name(view.description.name);
    std::ranges::sort(views, {}, &UsedView::id);
    for (UsedView& view : views) {
      view.description.id = view.id;
      bindings.push_back(view.description);
    }
    views.clear();
  };
  views.push_back({views_.srv_index_shared_memory,
                   {.name = "br_shared_memory_srv",
                    .type = BindingType::kRawBuffer,
                    .return_type = static_cast<uint32_t>(ReturnType::kMixed),
                    .dimension = BindingDimension::kBuffer}});
  if (bindless_resources_used_) {
    views.push_back({views_.srv_index_bindless_textures_2d,
                     bindless("br_textures_2d", BindingDimension::kTexture2DArray, 1)});
    views.push_back({views_.srv_index_bindless_textures_3d,
                     bindless("br_textures_3d", BindingDimension::kTexture3D, 2)});
    views.push_back({views_.srv_index_bindless_textures_cube,
                     bindless("br_textures_cube", BindingDimension::kTextureCube, 3)});
  } else {
    for (uint32_t i = 0; i < views_.texture_srv_bindings.size(); ++i) {
      const TextureSrvBinding& binding = views_.texture_srv_bindings[i];
      BindingDescription description = texture(
          binding.name, binding.dimension == TextureDimension::k3D ? BindingDimension::kTexture3D
                        : binding.dimension == TextureDimension::kCube
                            ? BindingDimension::kTextureCube
                            : BindingDimension::kTexture2DArray);
      description.bind_point = i + 1;
      views.push_back({binding.bindful_srv_index, description});
    }
  }
  add_views();
  views.push_back({views_.uav_index_shared_memory,
                   {.name = "br_shared_memory_uav",
                    .type = BindingType::kRawUav,
                    .return_type = static_cast<uint32_t>(ReturnType::kMixed),
                    .dimension = BindingDimension::kBuffer}});
  views.push_back({views_.uav_index_edram,
                   {.name = "br_edram",
                    .type = BindingType::kTypedUav,
                    .return_type = static_cast<uint32_t>(ReturnType::kUInt),
                    .dimension = BindingDimension::kBuffer,
                    .sample_count = 0xFFFFFFFF,
                    .bind_point = 1}});
  add_views();
  for (const UsedBuffer& buffer : buffers) {
    bindings.push_back({.name = buffer.description.name,
                        .bind_point = buffer.register_index,
                        .flags = kBindingUserPacked,
                        .id = buffer.id});
  }
  writer.Bindings(bindings);
}

void DxbcShaderTranslator::PostTranslation() {
  if (!current_translation().is_valid()) return;
  auto* shader = dynamic_cast<DxbcShader*>(&current_shader());
  if (!shader) return;
  std::call_once(shader->bindings_published_, [&] {
    for (const TextureSrvBinding& binding : views_.texture_srv_bindings) {
      shader->host_texture_bindings_.push_back({binding.bindless_descriptor_index,
                                                binding.fetch_constant, binding.dimension,
                                                binding.is_signed});
      shader->used_texture_mask_ |= 1u << binding.fetch_constant;
    }
    for (const SamplerBinding& binding : views_.sampler_bindings) {
      shader->host_sampler_bindings_.push_back(
          {binding.bindless_descriptor_index, binding.fetch_constant, binding.mag_filter,
           binding.min_filter, binding.mip_filter, binding.aniso_filter});
    }
  });
}

}  // namespace orvane::graphics
