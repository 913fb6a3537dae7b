/*
 * Describes a shader's inputs, tessellation factors and outputs to Direct3D as lists of signature
 * elements. Each writer fills a local list and ends by passing it to dxbc::WriteSignature, so an
 * empty list still gives a signature. Register numbers and usage flags come largely from
 * registers_, which must be settled before the writers run. In an input list second_mask holds the
 * components that are read, in an output list those that are not written.
 */
#include <orvane/dxbc/container.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <bit>

namespace orvane::graphics {

namespace {

using dxbc::ComponentType;
using dxbc::SignatureElement;
using dxbc::SystemValue;

// Expects nothing above the low four bits: 0b0011 gives 0b1100, but a higher bit would survive the
// XOR.
constexpr uint32_t Complement(uint32_t mask) {
  return mask ^ 0b1111;
}

// How signatures name tessellation factors; declarations have a number for each single one.
constexpr auto kQuadEdgeFactor = static_cast<SystemValue>(11);
constexpr auto kQuadInsideFactor = static_cast<SystemValue>(12);
constexpr auto kTriangleEdgeFactor = static_cast<SystemValue>(13);
constexpr auto kTriangleInsideFactor = static_cast<SystemValue>(14);

}  // namespace

// The domain case is tested first, so a shader that passes both tests gets the control point
// index. An index that is not read stays declared, with a second_mask of 0.
void DxbcShaderTranslator::WriteInputSignature() {
  std::vector<SignatureElement> elements;
  if (is_domain_shader()) {
    elements.push_back({.name = "BRVERTEXID",
                        .mask = 0b0001,
                        .second_mask = registers_.in_control_point_index_used ? 0b0001u : 0});
  } else if (is_vertex_shader()) {
    elements.push_back({.name = "SV_VertexID",
                        .system_value = SystemValue::kVertexId,
                        .component_type = ComponentType::kUInt32,
                        .mask = 0b0001,
                        .second_mask = register_count() ? 0b0001u : 0});
  } else {
    const PixelShaderModification modification = pixel_modification();
    // All that the vertex shader passes on, packed; registers that the shader lacks are not read.
    for (uint32_t mask = modification.interpolator_mask; mask; mask &= mask - 1) {
      // The count so far is the packed index, which holds only while interpolators are the first
      // elements pushed. A mask of 0b1010 makes interpolator 1 TEXCOORD0 and interpolator 3
      // TEXCOORD1; with a register_count of 2 the latter is declared but not marked as read.
      const auto index = static_cast<uint32_t>(elements.size());
      const bool is_read = static_cast<uint32_t>(std::countr_zero(mask)) < register_count();
      elements.push_back({.name = "TEXCOORD",
                          .semantic_index = index,
                          .register_index = registers_.in_reg_ps_interpolators + index,
                          .second_mask = is_read ? 0b1111u : 0});
    }
    if (modification.param_gen_point) {
      elements.push_back({.name = "BRSPRITETEXCOORD",
                          .register_index = registers_.in_reg_ps_point_coordinates,
                          .mask = 0b0011,
                          .second_mask = 0b0011});
    }
    elements.push_back({.name = "SV_Position",
                        .system_value = SystemValue::kPosition,
                        .register_index = registers_.in_reg_ps_position,
                        .second_mask = registers_.in_position_used});
    // Shares its register with the sample index: the face is in x and the sample index in y, so
    // their masks must not overlap.
    elements.push_back({.name = "SV_IsFrontFace",
                        .system_value = SystemValue::kIsFrontFace,
                        .component_type = ComponentType::kUInt32,
                        .register_index = registers_.in_reg_ps_front_face_sample_index,
                        .mask = 0b0001,
                        .second_mask = registers_.in_front_face_used ? 0b0001u : 0});
    // An SV_SampleIndex input makes Direct3D run the pixel shader for each sample, so unlike the
    // front face it is declared only when used.
    if (is_sample_index_used()) {
      elements.push_back({.name = "SV_SampleIndex",
                          .system_value = SystemValue::kSampleIndex,
                          .component_type = ComponentType::kUInt32,
                          .register_index = registers_.in_reg_ps_front_face_sample_index,
                          .mask = 0b0010,
                          .second_mask = 0b0010});
    }
  }
  dxbc::WriteSignature(shader_object_, elements);
}

void DxbcShaderTranslator::WritePatchConstantSignature() {
  uint32_t edge_count = 0, inside_count = 0;
  SystemValue edge_value{}, inside_value{};
  switch (vertex_modification().host_type()) {
    case HostVertexShaderType::kTriangleDomainCPIndexed:
    case HostVertexShaderType::kTriangleDomainPatchIndexed:
      edge_count = 3;
      inside_count = 1;
      edge_value = kTriangleEdgeFactor;
      inside_value = kTriangleInsideFactor;
      break;
    case HostVertexShaderType::kQuadDomainCPIndexed:
    case HostVertexShaderType::kQuadDomainPatchIndexed:
      edge_count = 4;
      inside_count = 2;
      edge_value = kQuadEdgeFactor;
      inside_value = kQuadInsideFactor;
      break;
    default:
      // Reporting does not leave the method: both counts are still 0, so an empty signature is
      // written.
      EmitTranslationError("Unsupported host vertex shader type in WritePatchConstantSignature");
      break;
  }
  std::vector<SignatureElement> elements;
  // Inside factors take the registers right after the edges but count their semantic index from 0
  // again. For a quad, i = 0 to 3 are the edges, and i = 4 and 5 become inside factors 0 and 1.
  for (uint32_t i = 0; i < edge_count + inside_count; ++i) {
    const bool is_edge = i < edge_count;
    elements.push_back({.name = is_edge ? "SV_TessFactor" : "SV_InsideTessFactor",
                        .semantic_index = is_edge ? i : i - edge_count,
                        .system_value = is_edge ? edge_value : inside_value,
                        .register_index = i,
                        .mask = 0b0001});
  }
  dxbc::WriteSignature(shader_object_, elements);
}

// A pixel shader has no outputs at all when edram_rov_used_ is set, and its signature is then
// empty.
void DxbcShaderTranslator::WriteOutputSignature() {
  std::vector<SignatureElement> elements;
  if (is_vertex_shader()) {
    const VertexShaderModification modification = vertex_modification();
    const uint32_t interpolator_count = modification.interpolator_count();
    for (uint32_t i = 0; i < interpolator_count; ++i) {
      // Has to agree with the packed TEXCOORD numbering in WriteInputSignature, since Direct3D
      // links the stages by semantic and register.
      elements.push_back({.name = "TEXCOORD",
                          .semantic_index = i,
                          .register_index = registers_.out_reg_vs_interpolators + i});
    }
    elements.push_back({.name = "SV_Position",
                        .system_value = SystemValue::kPosition,
                        .register_index = registers_.out_reg_vs_position});
    const uint32_t clip_count = modification.clip_distance_count();
    const uint32_t cull_count = modification.cull_distance_count();
    uint32_t clip_index = 0, cull_index = 0;
    // Clip and cull distances share registers, four to each: 6 clip and 1 cull distance make 7, so
    // i takes 0 and 1. A register may yield an element of both kinds. Each kind counts its own
    // semantic index, so the first cull element has index 0 even if it is in the second register.
    for (uint32_t i = 0; i * 4 < clip_count + cull_count; ++i) {
      const DistanceMasks masks = GetDistanceMasks(clip_count, cull_count, i);
      if (masks.clip) {
        elements.push_back({.name = "SV_ClipDistance",
                            .semantic_index = clip_index++,
                            .system_value = SystemValue::kClipDistance,
                            .register_index = registers_.out_reg_vs_clip_cull_distances + i,
                            .mask = masks.clip,
                            .second_mask = Complement(masks.clip)});
      }
      if (masks.cull) {
        elements.push_back({.name = "SV_CullDistance",
                            .semantic_index = cull_index++,
                            .system_value = SystemValue::kCullDistance,
                            .register_index = registers_.out_reg_vs_clip_cull_distances + i,
                            .mask = masks.cull,
                            .second_mask = Complement(masks.cull)});
      }
    }
    if (modification.output_point_size) {
      elements.push_back({.name = "BRPSIZE",
                          .register_index = registers_.out_reg_vs_point_size,
                          .mask = 0b0001,
                          .second_mask = Complement(0b0001)});
    }
  } else if (!edram_rov_used_) {
    const uint32_t color_targets = usage().color_targets_written;
    for (uint32_t i = 0; i < 4; ++i) {
      // Targets are not packed: 0b0101 gives SV_Target 0 and 2 in registers 0 and 2.
      if (color_targets >> i & 1) {
        elements.push_back({.name = "SV_Target", .semantic_index = i, .register_index = i});
      }
    }
    // Coverage and depth have dedicated outputs instead of numbered registers, and use x alone.
    // Each copy still needs its name.
    const SignatureElement special = {
        .register_index = dxbc::kNoRegister, .mask = 0b0001, .second_mask = Complement(0b0001)};
    if (color_targets & 1 && !is_early_depth_stencil_forced()) {
      // The reference holds only until the list grows again, so the element must be complete
      // before depth is added.
      SignatureElement& coverage = elements.emplace_back(special);
      coverage.name = "SV_Coverage";
      coverage.component_type = ComponentType::kUInt32;
    }
    const DepthStencilMode depth_mode = pixel_modification().depth_mode();
    // A float24 mode adds a depth output even if the guest shader writes none. Only then, and only
    // when truncating, does the bound hold; a depth that the guest writes may lie on either side
    // of the interpolated one.
    if (usage().writes_depth || IsFloat24(depth_mode)) {
      // A truncated depth is never farther than the interpolated one.
      elements.emplace_back(special).name =
          !usage().writes_depth && depth_mode == DepthStencilMode::kFloat24Truncating
              ? "SV_DepthLessEqual"
              : "SV_Depth";
    }
  }
  dxbc::WriteSignature(shader_object_, elements);
}

}  // namespace orvane::graphics
