/*
 * Assembles the final program of a shader: its header, the declarations and then the code
 * translated before. Declarations precede instructions in DXBC, but what to declare is known only
 * once the translation has handed out registers, views and temporaries, so WriteShaderCode has to
 * run after it. The declarations go through object_assembler_, and the body is appended from
 * shader_code_. On the way, DeclareResources also adds the feature flags that the writable views
 * call for.
 */
#include <orvane/dxbc/container.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <bit>

namespace orvane::graphics {

namespace {

using dxbc::Dest;
using dxbc::InterpolationMode;
using dxbc::OperandType;
using dxbc::ResourceDimension;
using dxbc::Src;
using dxbc::SystemValue;

constexpr uint32_t kFloatTexels = dxbc::ReturnTypeToken(dxbc::ReturnType::kFloat);

// Instructions refer to a resource by its id, while the range names the registers it is bound to.
// Equal bounds make a range of one: register 5 becomes 5 to 5.
Src OneRegister(OperandType type, uint32_t id, uint32_t register_index) {
  return Src::Range(type, id, register_index, register_index);
}

}  // namespace

void DxbcShaderTranslator::WriteShaderCode() {
  dxbc::Assembler& a = object_assembler_;
  const size_t start =
      dxbc::BeginCode(shader_object_, is_domain_shader()   ? dxbc::ProgramType::kDomain
                                      : is_vertex_shader() ? dxbc::ProgramType::kVertex
                                                           : dxbc::ProgramType::kPixel);
  if (is_domain_shader()) {
    // These defaults already fit triangle patches with a patch index, which have a single control
    // point. The cases below change only what differs, and an unsupported type reports an error
    // and goes on with the defaults.
    uint32_t control_point_count = 1;
    auto domain = ::dxbc::TessDomain::kTriangle;
    switch (vertex_modification().host_type()) {
      case HostVertexShaderType::kTriangleDomainCPIndexed:
        control_point_count = 3;
        break;
      case HostVertexShaderType::kTriangleDomainPatchIndexed:
        break;
      case HostVertexShaderType::kQuadDomainCPIndexed:
        control_point_count = 4;
        domain = ::dxbc::TessDomain::kQuad;
        break;
      case HostVertexShaderType::kQuadDomainPatchIndexed:
        domain = ::dxbc::TessDomain::kQuad;
        break;
      default:
        EmitTranslationError("Unsupported host vertex shader type in WriteShaderCode");
        break;
    }
    a.OpDclInputControlPointCount(control_point_count);
    a.OpDclTessDomain(domain);
  }
  a.OpDclGlobalFlags(is_early_depth_stencil_forced() ? ::dxbc::kGlobalFlagForceEarlyDepthStencil
                                                     : 0);
  DeclareResources();
  if (is_vertex_shader()) {
    DeclareVertexInputsAndOutputs();
  } else {
    DeclarePixelInputsAndOutputs();
  }

  // Only an indexable array can be addressed with a computed index, so guest registers move there
  // when the shader does that. With 5 system temporaries and 10 guest registers this declares
  // either 15 temporaries or 5 and an array of 10. A depth-only pixel shader gets no guest
  // registers in either place.
  const bool has_array = !is_depth_only_pixel_shader_ && usage().register_dynamic_addressing;
  const uint32_t temp_count = temps_.system_temp_count_max +
                              (is_depth_only_pixel_shader_ || has_array ? 0 : register_count());
  if (temp_count) a.OpDclTemps(temp_count);
  if (has_array) a.OpDclIndexableTemp(0, register_count(), 4);

  shader_object_.insert(shader_object_.end(), shader_code_.begin(), shader_code_.end());
  dxbc::EndCode(shader_object_, start);
}

void DxbcShaderTranslator::DeclareResources() {
  dxbc::Assembler& a = object_assembler_;
  // Textures and samplers share the buffer of descriptor indices. Four indices fit in a vector and
  // the division below rounds up, so 5 bindings take 2 vectors.
  const auto binding_count =
      static_cast<uint32_t>(views_.texture_srv_bindings.size() + views_.sampler_bindings.size());
  const struct {
    uint32_t id, register_index, size_in_vectors;
  } buffers[] = {
      {buffers_.cbuffer_index_float_constants, kFloatRegister, usage().constant_usage.float_count},
      {buffers_.cbuffer_index_system_constants, kSystemRegister, sizeof(SystemConstants) / 16},
      {buffers_.cbuffer_index_fetch_constants, kFetchRegister, 48},
      {buffers_.cbuffer_index_descriptor_indices, kDescriptorIndicesRegister,
       (binding_count + 3) / 4},
      {buffers_.cbuffer_index_bool_loop_constants, kBoolLoopRegister, 10},
  };
  for (const auto& buffer : buffers) {
    // A buffer without an id was not assigned one for this shader, so it gets no declaration.
    if (buffer.id == kUnassigned) continue;
    a.OpDclConstantBuffer(
        OneRegister(OperandType::kConstantBuffer, buffer.id, buffer.register_index),
        buffer.size_in_vectors, 0,
        buffer.id == buffers_.cbuffer_index_float_constants &&
            usage().constant_usage.float_dynamic_addressing);
  }

  // Bindless samplers are one unbounded range under id 0, whatever their number; otherwise each
  // binding has its own id and the register of the same number.
  if (!views_.sampler_bindings.empty() && bindless_resources_used_) {
    a.OpDclSampler(Src::Range(OperandType::kSampler, 0, 0, ::dxbc::kUnboundedRange));
  } else {
    for (uint32_t i = 0; i < views_.sampler_bindings.size(); ++i) {
      a.OpDclSampler(OneRegister(OperandType::kSampler, i, i));
    }
  }

  for (uint32_t i = 0; i < views_.srv_count; ++i) {
    if (i == views_.srv_index_shared_memory) {
      a.OpDclResourceRaw(OneRegister(OperandType::kResource, i, 0));
    } else if (bindless_resources_used_) {
      // Each bindless range starts at register 0 and has no end, so ranges of different kinds
      // would overlap. The last argument below puts each kind in a register space of its own.
      const Src range = Src::Range(OperandType::kResource, i, 0, ::dxbc::kUnboundedRange);
      if (i == views_.srv_index_bindless_textures_3d) {
        a.OpDclResource(ResourceDimension::kTexture3D, range, kFloatTexels, 2);
      } else if (i == views_.srv_index_bindless_textures_cube) {
        a.OpDclResource(ResourceDimension::kTextureCube, range, kFloatTexels, 3);
      } else {
        a.OpDclResource(ResourceDimension::kTexture2DArray, range, kFloatTexels, 1);
      }
    } else {
      // Views are numbered apart from the texture bindings, so the binding has to be looked up.
      // Register 0 belongs to shared memory, which moves binding 2 to register 3.
      const uint32_t binding = views_.texture_bindings_for_bindful_srv_indices.at(i);
      const TextureDimension dimension = views_.texture_srv_bindings[binding].dimension;
      a.OpDclResource(dimension == TextureDimension::k3D     ? ResourceDimension::kTexture3D
                      : dimension == TextureDimension::kCube ? ResourceDimension::kTextureCube
                                                             : ResourceDimension::kTexture2DArray,
                      OneRegister(OperandType::kResource, i, binding + 1), kFloatTexels);
    }
  }

  for (uint32_t i = 0; i < views_.uav_count; ++i) {
    if (i == views_.uav_index_shared_memory) {
      // Direct3D wants a feature flag for writable views outside pixel and compute shaders.
      if (!is_pixel_shader()) shader_feature_flags_ |= ::dxbc::kFeatureUavsAtEveryStage;
      a.OpDclUnorderedAccessViewRaw(0, OneRegister(OperandType::kUnorderedAccessView, i, 0));
    } else {
      shader_feature_flags_ |= ::dxbc::kFeatureRasterizerOrderedViews;
      a.OpDclUnorderedAccessViewTyped(ResourceDimension::kBuffer, ::dxbc::kUavRasterizerOrdered,
                                      OneRegister(OperandType::kUnorderedAccessView, i, 1),
                                      dxbc::ReturnTypeToken(dxbc::ReturnType::kUInt));
    }
  }
}

void DxbcShaderTranslator::DeclareVertexInputsAndOutputs() {
  dxbc::Assembler& a = object_assembler_;
  const VertexShaderModification modification = vertex_modification();
  if (is_domain_shader()) {
    if (registers_.in_domain_location_used) {
      a.OpDclInput(Dest::Of(OperandType::kInputDomainPoint, registers_.in_domain_location_used));
    }
    if (registers_.in_control_point_index_used) {
      a.OpDclInput(Dest::ControlPoint(statistics_.control_point_count, 0, 0b0001));
    }
  } else if (register_count()) {
    a.OpDclInputSGV(Dest::V(0, 0b0001), SystemValue::kVertexId);
  }

  const uint32_t interpolator_count = modification.interpolator_count();
  for (uint32_t i = 0; i < interpolator_count; ++i) {
    a.OpDclOutput(Dest::O(registers_.out_reg_vs_interpolators + i));
  }
  a.OpDclOutputSIV(Dest::O(registers_.out_reg_vs_position), SystemValue::kPosition);
  const uint32_t clip_count = modification.clip_distance_count();
  const uint32_t cull_count = modification.cull_distance_count();
  // Distances are packed four to a register, so 6 for clipping and 1 for culling take two. A
  // register can hold both kinds and is then declared twice, with a separate mask for each system
  // value.
  for (uint32_t i = 0; i * 4 < clip_count + cull_count; ++i) {
    const DistanceMasks masks = GetDistanceMasks(clip_count, cull_count, i);
    const uint32_t output = registers_.out_reg_vs_clip_cull_distances + i;
    if (masks.clip) a.OpDclOutputSIV(Dest::O(output, masks.clip), SystemValue::kClipDistance);
    if (masks.cull) a.OpDclOutputSIV(Dest::O(output, masks.cull), SystemValue::kCullDistance);
  }
  if (modification.output_point_size)
    a.OpDclOutput(Dest::O(registers_.out_reg_vs_point_size, 0b0001));
}

void DxbcShaderTranslator::DeclarePixelInputsAndOutputs() {
  dxbc::Assembler& a = object_assembler_;
  const PixelShaderModification modification = pixel_modification();
  const bool is_float24 = IsFloat24(modification.depth_mode());
  const bool writes_depth = usage().writes_depth;

  uint32_t input = registers_.in_reg_ps_interpolators;
  // Each step clears the lowest set bit, and inputs are numbered without gaps: a mask of 0b1010
  // puts interpolators 1 and 3 in the first and second input. Bits come in rising order, so the
  // first one past the guest registers ends the loop.
  for (uint32_t mask = modification.interpolator_mask; mask; mask &= mask - 1) {
    const auto interpolator = static_cast<uint32_t>(std::countr_zero(mask));
    if (interpolator >= register_count()) break;
    a.OpDclInputPS(modification.centroid_interpolator_mask >> interpolator & 1
                       ? InterpolationMode::kLinearCentroid
                       : InterpolationMode::kLinear,
                   Dest::V(input++));
  }
  if (modification.param_gen_point) {
    a.OpDclInputPS(InterpolationMode::kLinear,
                   Dest::V(registers_.in_reg_ps_point_coordinates, 0b0011));
  }
  if (registers_.in_position_used) {
    // Where the shader converts depth, it needs the depth of each sample.
    a.OpDclInputPSSIV(!edram_rov_used_ && is_float24 && !writes_depth
                          ? InterpolationMode::kLinearNoPerspectiveSample
                          : InterpolationMode::kLinearNoPerspective,
                      Dest::V(registers_.in_reg_ps_position, registers_.in_position_used),
                      SystemValue::kPosition);
  }
  // The front face flag and the sample index share one input register, in x and y, and each is
  // declared only when used.
  if (registers_.in_front_face_used) {
    a.OpDclInputPSSGV(Dest::V(registers_.in_reg_ps_front_face_sample_index, 0b0001),
                      SystemValue::kIsFrontFace);
  }
  if (is_sample_index_used()) {
    a.OpDclInputPSSGV(Dest::V(registers_.in_reg_ps_front_face_sample_index, 0b0010),
                      SystemValue::kSampleIndex);
  }
  if (edram_rov_used_ || is_sample_index_used()) {
    a.OpDclInput(Dest::Of(OperandType::kInputCoverageMask));
  }
  // With rasterizer ordered views, color and depth are written through the view rather than to
  // render targets, so no outputs are declared. The inputs above are still needed.
  if (edram_rov_used_) return;

  const uint32_t color_targets = usage().color_targets_written;
  for (uint32_t i = 0; i < 4; ++i) {
    if (color_targets >> i & 1) a.OpDclOutput(Dest::O(i));
  }
  if (color_targets & 1 && !is_early_depth_stencil_forced()) {
    a.OpDclOutput(Dest::Of(OperandType::kOutputCoverageMask));
  }
  // Depth is also written when the shader only converts it to 24-bit floats. Truncating can only
  // lower a depth, so that case can promise a result no greater than the rasterized one, which
  // lets the host keep rejecting pixels early. Rounding or a depth from the guest can go either
  // way and gets the plain output.
  if (writes_depth || is_float24) {
    a.OpDclOutput(
        Dest::Of(!writes_depth && modification.depth_mode() == DepthStencilMode::kFloat24Truncating
                     ? OperandType::kOutputDepthLessEqual
                     : OperandType::kOutputDepth));
  }
}

}  // namespace orvane::graphics
