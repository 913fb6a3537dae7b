/*
 * Fills a ShaderInterface with the patch layout, inputs and outputs of a translated shader. What
 * is listed follows from the modification, the shader's usage and the registers in registers_,
 * which must be assigned before these methods run. The vertex outputs and pixel inputs have to
 * agree: both number TEXCOORD from 0 without gaps. Inputs that the shader does not use often stay
 * in the list with an empty read mask, so that the layout does not depend on what the shader
 * reads.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <bit>

namespace orvane::graphics {

using dxbc::ComponentType;
using dxbc::InterpolationMode;
using dxbc::OperandType;
using dxbc::ShaderInterface;
using dxbc::SystemValue;

// Any type other than the four domain ones reports errors and returns with the interface
// unchanged.
void DxbcShaderTranslator::DescribePatches(ShaderInterface& interface) {
  const HostVertexShaderType type = vertex_modification().host_type();
  switch (type) {
    case HostVertexShaderType::kTriangleDomainCPIndexed:
    case HostVertexShaderType::kTriangleDomainPatchIndexed:
      interface.patches.domain = ::dxbc::TessDomain::kTriangle;
      break;
    case HostVertexShaderType::kQuadDomainCPIndexed:
    case HostVertexShaderType::kQuadDomainPatchIndexed:
      interface.patches.domain = ::dxbc::TessDomain::kQuad;
      break;
    default:
      EmitTranslationError("Unsupported host vertex shader type in WritePatchConstantSignature");
      EmitTranslationError("Unsupported host vertex shader type in WriteShaderCode");
      return;
  }
  // The tessellation factors depend on the domain, so this has to follow the switch.
  interface.patch_constants = dxbc::TessellationFactors(interface.patches.domain);
  // Only the types indexed by control point set a count here, one point for each corner of the
  // domain. The patch-indexed ones keep the value that the interface came with.
  if (type == HostVertexShaderType::kTriangleDomainCPIndexed) {
    interface.patches.input_point_count = 3;
  } else if (type == HostVertexShaderType::kQuadDomainCPIndexed) {
    interface.patches.input_point_count = 4;
  }
}

// The inputs are assigned, which drops earlier entries, while the outputs are appended to what the
// list already holds.
void DxbcShaderTranslator::DescribeVertexInputsAndOutputs(ShaderInterface& interface) const {
  if (is_domain_shader()) {
    // The control point index is declared even when the shader does not read it; only its read
    // mask changes.
    interface.inputs = {{.read_mask = registers_.in_domain_location_used,
                         .special = OperandType::kInputDomainPoint},
                        {.name = "BRVERTEXID",
                         .mask = 0b0001,
                         .read_mask = registers_.in_control_point_index_used ? 0b0001u : 0}};
  } else {
    interface.inputs = {{.name = "SV_VertexID",
                         .system_value = SystemValue::kVertexId,
                         .component_type = ComponentType::kUInt32,
                         .mask = 0b0001,
                         .read_mask = register_count() ? 0b0001u : 0}};
  }

  std::vector<ShaderInterface::Element>& outputs = interface.outputs;
  const VertexShaderModification modification = vertex_modification();
  // Interpolator i takes semantic index i and the i-th register from the base, the same packed
  // numbering that DescribePixelInputs gives to its inputs.
  const uint32_t interpolator_count = modification.interpolator_count();
  for (uint32_t i = 0; i < interpolator_count; ++i) {
    outputs.push_back({.name = "TEXCOORD",
                       .semantic_index = i,
                       .register_index = registers_.out_reg_vs_interpolators + i});
  }
  outputs.push_back({.name = "SV_Position",
                     .system_value = SystemValue::kPosition,
                     .register_index = registers_.out_reg_vs_position});
  // Clip and cull distances share registers, four to each. With 3 clip and 2 cull distances the
  // loop runs for i = 0 and 1, since 4 < 5, and ends at 8; with none it does not run.
  const uint32_t clip_count = modification.clip_distance_count();
  const uint32_t cull_count = modification.cull_distance_count();
  uint32_t clip_index = 0, cull_index = 0;
  for (uint32_t i = 0; i * 4 < clip_count + cull_count; ++i) {
    const DistanceMasks masks = GetDistanceMasks(clip_count, cull_count, i);
    const uint32_t output = registers_.out_reg_vs_clip_cull_distances + i;
    // A register with both kinds gets two elements with the same register index and different
    // masks. Each semantic counts its own indices, which advance only when an element is added.
    if (masks.clip) {
      outputs.push_back({.name = "SV_ClipDistance",
                         .semantic_index = clip_index++,
                         .system_value = SystemValue::kClipDistance,
                         .register_index = output,
                         .mask = masks.clip});
    }
    if (masks.cull) {
      outputs.push_back({.name = "SV_CullDistance",
                         .semantic_index = cull_index++,
                         .system_value = SystemValue::kCullDistance,
                         .register_index = output,
                         .mask = masks.cull});
    }
  }
  if (modification.output_point_size) {
    outputs.push_back(
        {.name = "BRPSIZE", .register_index = registers_.out_reg_vs_point_size, .mask = 0b0001});
  }
}

// The input list must be empty on entry, because its size serves as the index of the next
// interpolator. For the same reason the interpolators come before all other inputs.
void DxbcShaderTranslator::DescribePixelInputs(ShaderInterface& interface) const {
  std::vector<ShaderInterface::Element>& inputs = interface.inputs;
  const PixelShaderModification modification = pixel_modification();
  // All that the vertex shader passes on, packed; registers that the shader lacks are not read.
  for (uint32_t mask = modification.interpolator_mask; mask; mask &= mask - 1) {
    // The loop clears the lowest set bit each time, so a mask of 0b101 puts interpolator 0 at
    // index 0 and interpolator 2 at index 1. The register check and the centroid mask go by the
    // original number, not by the packed index.
    const auto interpolator = static_cast<uint32_t>(std::countr_zero(mask));
    const auto index = static_cast<uint32_t>(inputs.size());
    inputs.push_back({.name = "TEXCOORD",
                      .semantic_index = index,
                      .register_index = registers_.in_reg_ps_interpolators + index,
                      .read_mask = interpolator < register_count() ? 0b1111u : 0,
                      .interpolation = modification.centroid_interpolator_mask >> interpolator & 1
                                           ? InterpolationMode::kLinearCentroid
                                           : InterpolationMode::kLinear});
  }
  if (modification.param_gen_point) {
    inputs.push_back({.name = "BRSPRITETEXCOORD",
                      .register_index = registers_.in_reg_ps_point_coordinates,
                      .mask = 0b0011,
                      .read_mask = 0b0011,
                      .interpolation = InterpolationMode::kLinear});
  }
  // Where the shader converts depth, it needs the depth of each sample.
  const bool converts_depth =
      !edram_rov_used_ && IsFloat24(modification.depth_mode()) && !usage().writes_depth;
  // Interpolating at each sample makes the host run the shader once per sample, so it is requested
  // only when the depth conversion needs it. A shader that writes its own depth does not.
  inputs.push_back({.name = "SV_Position",
                    .system_value = SystemValue::kPosition,
                    .register_index = registers_.in_reg_ps_position,
                    .read_mask = registers_.in_position_used,
                    .interpolation = converts_depth ? InterpolationMode::kLinearNoPerspectiveSample
                                                    : InterpolationMode::kLinearNoPerspective});
  // The front face flag and the sample index share one register, in x and y. The flag is declared
  // even if unread, the sample index only when it is used.
  inputs.push_back({.name = "SV_IsFrontFace",
                    .system_value = SystemValue::kIsFrontFace,
                    .component_type = ComponentType::kUInt32,
                    .register_index = registers_.in_reg_ps_front_face_sample_index,
                    .mask = 0b0001,
                    .read_mask = registers_.in_front_face_used ? 0b0001u : 0});
  if (is_sample_index_used()) {
    inputs.push_back({.name = "SV_SampleIndex",
                      .system_value = SystemValue::kSampleIndex,
                      .component_type = ComponentType::kUInt32,
                      .register_index = registers_.in_reg_ps_front_face_sample_index,
                      .mask = 0b0010,
                      .read_mask = 0b0010});
  }
  // The coverage mask is a special operand, so it has neither a semantic name nor a register of
  // its own here.
  if (edram_rov_used_ || is_sample_index_used()) {
    inputs.push_back({.read_mask = 0b0001, .special = OperandType::kInputCoverageMask});
  }
}

void DxbcShaderTranslator::DescribePixelOutputs(ShaderInterface& interface) const {
  const uint32_t color_targets = usage().color_targets_written;
  // Targets keep their own numbers and are not packed: a mask of 0b1010 declares SV_Target 1 and 3
  // in registers 1 and 3.
  for (uint32_t i = 0; i < 4; ++i) {
    if (color_targets >> i & 1) {
      interface.outputs.push_back({.name = "SV_Target", .semantic_index = i, .register_index = i});
    }
  }
  // These outputs are written through dedicated operands, so they take no numbered register that a
  // color target could need.
  const auto add_special = [&](const char* name, ComponentType type, OperandType special) {
    interface.outputs.push_back({.name = name,
                                 .component_type = type,
                                 .register_index = dxbc::kNoRegister,
                                 .mask = 0b0001,
                                 .special = special});
  };
  // Only bit 0 counts here: a shader that writes target 1 alone, with a mask of 0b10, declares no
  // coverage output.
  if (color_targets & 1 && !is_early_depth_stencil_forced()) {
    add_special("SV_Coverage", ComponentType::kUInt32, OperandType::kOutputCoverageMask);
  }
  // At most one depth output is declared. Depth written by the shader itself may be farther than
  // the interpolated one, so it needs plain SV_Depth even in the truncating mode. The bounded form
  // lets the host keep some early depth rejection.
  const DepthStencilMode depth_mode = pixel_modification().depth_mode();
  if (!usage().writes_depth && depth_mode == DepthStencilMode::kFloat24Truncating) {
    // A truncated depth is never farther than the interpolated one.
    add_special("SV_DepthLessEqual", ComponentType::kFloat32, OperandType::kOutputDepthLessEqual);
  } else if (usage().writes_depth || IsFloat24(depth_mode)) {
    add_special("SV_Depth", ComponentType::kFloat32, OperandType::kOutputDepth);
  }
}

}  // namespace orvane::graphics
