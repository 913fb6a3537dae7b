#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::AssignInputAndOutputRegisters() {
  // Both modifications begin with the mask of interpolators.
  const uint32_t interpolator_count = vertex_modification().interpolator_count();
  uint32_t next = interpolator_count;
  if (is_pixel_shader()) {
    if (interpolator_count) in_reg_ps_interpolators_ = 0;
    if (pixel_modification().param_gen_point) in_reg_ps_point_coordinates_ = next++;
    in_reg_ps_position_ = next++;
    in_reg_ps_front_face_sample_index_ = next;
  } else {
    const VertexShaderModification modification = vertex_modification();
    if (interpolator_count) out_reg_vs_interpolators_ = 0;
    out_reg_vs_position_ = next++;
    const uint32_t distance_count =
        modification.clip_distance_count() + modification.cull_distance_count();
    if (distance_count) {
      out_reg_vs_clip_cull_distances_ = next;
      next += (distance_count + 3) / 4;
    }
    if (modification.output_point_size) out_reg_vs_point_size_ = next;
  }
}

void DxbcShaderTranslator::StartTranslation() {
  AssignInputAndOutputRegisters();
  EmitUntranslated("the shader's start");
}

}  // namespace orvane::graphics
