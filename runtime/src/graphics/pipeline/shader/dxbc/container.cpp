/*
 * Turns a finished translation into a DXBC container. CompleteTranslation completes the code and
 * calls WriteContainer, which fills a ShaderInterface from the flags, bindings and counts that the
 * translation has left in the translator; WriteShader then serializes it together with the code.
 * Buffers and views are listed only if they were assigned an index, which becomes their id, while
 * their registers are fixed by kind or position. PostTranslation is a separate step that hands the
 * texture and sampler bindings over to the shader, once for all of its translations.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <algorithm>
#include <iterator>

namespace orvane::graphics {

namespace {

using namespace dxbc;

// Positions in the list of types that every container has. Those of the system constants are found
// by what they are.
constexpr uint32_t kTypeFloatConstants = 9;
constexpr uint32_t kTypeBoolConstants = 10;
constexpr uint32_t kTypeLoopConstants = 11;
constexpr uint32_t kTypeFetchConstants = 12;
constexpr uint32_t kTypeDescriptorIndices = 13;

// Dimensions other than 3D and cube are viewed as 2D arrays.
ResourceDimension GetViewDimension(TextureDimension dimension) {
  return dimension == TextureDimension::k3D     ? ResourceDimension::kTexture3D
         : dimension == TextureDimension::kCube ? ResourceDimension::kTextureCube
                                                : ResourceDimension::kTexture2DArray;
}

}  // namespace

std::vector<uint8_t> DxbcShaderTranslator::CompleteTranslation() {
  // The caller gets an empty vector along with the error, and nothing is serialized.
  if (is_code_too_long()) {
    EmitTranslationError("The translated code is too long");
    return {};
  }
  CompleteShaderCode();
  return WriteContainer();
}

std::vector<uint8_t> DxbcShaderTranslator::WriteContainer() {
  ShaderInterface interface = {
      .type = is_domain_shader()   ? ProgramType::kDomain
              : is_vertex_shader() ? ProgramType::kVertex
                                   : ProgramType::kPixel,
      .compiled_for =
          kCompiledForStrictFloats | (bindless_resources_used_ ? kCompiledForUnboundedRanges : 0),
      .global_flags =
          is_early_depth_stencil_forced() ? ::dxbc::kGlobalFlagForceEarlyDepthStencil : 0,
      .always_lists_features = true,
      .temp_count = temps_.system_temp_count_max};
  DescribeBuffers(interface);
  DescribeViews(interface);
  if (is_domain_shader()) DescribePatches(interface);
  if (is_vertex_shader()) {
    DescribeVertexInputsAndOutputs(interface);
  } else {
    DescribePixelInputs(interface);
    // With the EDRAM bound as a rasterizer-ordered view, the pixel shader declares no outputs.
    if (!edram_rov_used_) DescribePixelOutputs(interface);
  }
  // DXBC can't index plain temporaries, so registers that are addressed dynamically go into an
  // indexable array instead. Two system temporaries and 12 registers give 14 temporaries, or 2
  // temporaries and an array of 12.
  if (!is_depth_only_pixel_shader_) {
    (usage().register_dynamic_addressing ? interface.indexable_temp_count : interface.temp_count) +=
        register_count();
  }

  WriteShader(shader_object_, interface, shader_code_, statistics_);
  const auto* bytes = reinterpret_cast<const uint8_t*>(shader_object_.data());
  // The bytes are copied, so the result doesn't depend on shader_object_ afterwards.
  return {bytes, bytes + shader_object_.size() * sizeof(uint32_t)};
}

void DxbcShaderTranslator::DescribeBuffers(ShaderInterface& interface) const {
  const ConstantUsage& constants = usage().constant_usage;
  const auto binding_count =
      static_cast<uint32_t>(views_.texture_srv_bindings.size() + views_.sampler_bindings.size());
  using enum VariableType;
  // The kType constants are positions in this list: nine fixed types come first, so 9 is the float
  // constants and 13 the descriptor indices. A type inserted in between shifts them. Arrays keep
  // at least one element even if the shader has nothing to put there.
  interface.types = {
      DescribeType(kFloat, 1),    DescribeType(kFloat, 2),
      DescribeType(kFloat, 3),    DescribeType(kFloat, 4),
      DescribeType(kUInt, 1),     DescribeType(kUInt, 2),
      DescribeType(kUInt, 4),     DescribeType(kFloat, 4, 4),
      DescribeType(kFloat, 4, 6), DescribeType(kFloat, 4, std::max(constants.float_count, 1u)),
      DescribeType(kUInt, 4, 2),  DescribeType(kUInt, 4, 8),
      DescribeType(kUInt, 4, 48), DescribeType(kUInt, 4, std::max((binding_count + 3) / 4, 1u))};

  const auto add = [&](uint32_t id, uint32_t register_index, const char* name, uint32_t size,
                       std::vector<ShaderInterface::Constant> contents) {
    if (id == kUnassigned) return;
    interface.buffers.push_back(
        {name, id, register_index, size, std::move(contents),
         register_index == kFloatRegister && constants.float_dynamic_addressing});
  };
  const uint32_t float_size = constants.float_count * 16;
  add(buffers_.cbuffer_index_float_constants, kFloatRegister, "br_float_cbuffer", float_size,
      {{"br_float_constants", 0, float_size, kTypeFloatConstants}});

  std::vector<ShaderInterface::Constant> system_constants;
  for (uint32_t i = 0; i < std::size(kSystemConstants); ++i) {
    const SystemConstantInfo& constant = kSystemConstants[i];
    const VariableType type = constant.is_float ? kFloat : kUInt;
    // Each system constant is listed, used or not. Bit i of system_constants_used belongs to entry
    // i of kSystemConstants, so both have to keep the same order.
    system_constants.push_back(
        {std::string(constant.name), constant.offset, constant.size,
         interface.FindOrAddType(DescribeType(type, constant.components, constant.elements)),
         (buffers_.system_constants_used >> i & 1) != 0});
  }
  add(buffers_.cbuffer_index_system_constants, kSystemRegister, "br_system_cbuffer",
      sizeof(SystemConstants), std::move(system_constants));

  add(buffers_.cbuffer_index_fetch_constants, kFetchRegister, "br_fetch_cbuffer", 768,
      {{"br_fetch_constants", 0, 768, kTypeFetchConstants}});
  // Four bytes per binding, rounded up to whole registers of 16 bytes: 6 bindings take 24 bytes
  // and get 32, which matches the (6 + 3) / 4 = 2 vectors of the type.
  const uint32_t descriptor_size = (binding_count * 4 + 15) & ~15u;
  add(buffers_.cbuffer_index_descriptor_indices, kDescriptorIndicesRegister,
      "br_descriptor_indices_cbuffer", descriptor_size,
      {{"br_descriptor_indices", 0, descriptor_size, kTypeDescriptorIndices}});
  const bool reads_bools =
      std::ranges::any_of(constants.bool_bitmap, [](uint32_t bits) { return bits != 0; });
  add(buffers_.cbuffer_index_bool_loop_constants, kBoolLoopRegister, "br_bool_loop_cbuffer", 160,
      {{"br_bool_constants", 0, 32, kTypeBoolConstants, reads_bools},
       {"br_loop_constants", 32, 128, kTypeLoopConstants, constants.loop_bitmap != 0}});
}

void DxbcShaderTranslator::DescribeViews(ShaderInterface& interface) const {
  const auto add = [](std::vector<ShaderInterface::View>& views, uint32_t id,
                      ShaderInterface::View view) {
    if (id == kUnassigned) return;
    view.id = id;
    views.push_back(std::move(view));
  };
  if (bindless_resources_used_) {
    if (!views_.sampler_bindings.empty()) {
      add(interface.samplers, 0, {.name = "br_samplers", .count = 0});
    }
  } else {
    for (uint32_t i = 0; i < views_.sampler_bindings.size(); ++i) {
      add(interface.samplers, i, {.name = views_.sampler_bindings[i].name, .register_index = i});
    }
  }

  add(interface.resources, views_.srv_index_shared_memory,
      {"br_shared_memory_srv", 0, ResourceDimension::kRawBuffer, ReturnType::kMixed});
  if (bindless_resources_used_) {
    const auto add_textures = [&](uint32_t id, const char* name, ResourceDimension dimension,
                                  uint32_t space) {
      // A count of 0 declares an unbounded range. Each range starts at register 0, so each needs
      // its own space to overlap neither the others nor the shared memory in space 0.
      add(interface.resources, id,
          {.name = name, .dimension = dimension, .count = 0, .space = space});
    };
    add_textures(views_.srv_index_bindless_textures_2d, "br_textures_2d",
                 ResourceDimension::kTexture2DArray, 1);
    add_textures(views_.srv_index_bindless_textures_3d, "br_textures_3d",
                 ResourceDimension::kTexture3D, 2);
    add_textures(views_.srv_index_bindless_textures_cube, "br_textures_cube",
                 ResourceDimension::kTextureCube, 3);
  } else {
    for (uint32_t i = 0; i < views_.texture_srv_bindings.size(); ++i) {
      const TextureSrvBinding& binding = views_.texture_srv_bindings[i];
      // Register 0 belongs to the shared memory, so textures start at 1. The id is the SRV index
      // and needn't follow the order of the registers.
      add(interface.resources, binding.bindful_srv_index,
          {binding.name, i + 1, GetViewDimension(binding.dimension)});
    }
  }

  add(interface.uavs, views_.uav_index_shared_memory,
      {"br_shared_memory_uav", 0, ResourceDimension::kRawBuffer, ReturnType::kMixed});
  add(interface.uavs, views_.uav_index_edram,
      {.name = "br_edram",
       .register_index = 1,
       .dimension = ResourceDimension::kBuffer,
       .return_type = ReturnType::kUInt,
       .components = 1,
       .uav_flags = ::dxbc::kUavRasterizerOrdered});
}

void DxbcShaderTranslator::PostTranslation() {
  // An invalid translation publishes nothing and leaves the once flag unspent, so a later valid
  // one still can.
  if (!current_translation().is_valid()) return;
  auto* shader = dynamic_cast<DxbcShader*>(&current_shader());
  if (!shader) return;
  // The first valid translation decides the bindings of the shader. Others that arrive meanwhile
  // wait in call_once until the lists are whole, so none goes on while they are half filled.
  std::call_once(shader->bindings_published_, [&] {
    for (const TextureSrvBinding& binding : views_.texture_srv_bindings) {
      shader->host_texture_bindings_.push_back({binding.bindless_descriptor_index,
                                                binding.fetch_constant, binding.dimension,
                                                binding.is_signed});
      // The shift needs a fetch constant below 32. Constant 2 sets 0b100, and several bindings of
      // one constant share its bit.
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
