#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <algorithm>

ORVANE_CVAR(bool, dxbc_switch, true, "GPU/Shader", "Use switch statements in DXBC");
ORVANE_CVAR(bool, dxbc_source_map, false, "GPU/Shader", "Generate source maps for DXBC");

namespace orvane::graphics {

namespace {

constexpr uint32_t kVendorIntel = 0x8086;

// Far above what any real shader needs. Microcode can repeat itself through overlapping blocks.
constexpr size_t kMaxCodeWords = 4 << 20;

}  // namespace

DxbcShaderTranslator::DxbcShaderTranslator(uint32_t vendor_id, bool bindless_resources_used,
                                           bool edram_rov_used, bool gamma_render_target_as_srgb,
                                           bool msaa_2x_supported, uint32_t draw_resolution_scale_x,
                                           uint32_t draw_resolution_scale_y,
                                           bool force_emit_source_map)
    : code_assembler_(shader_code_, statistics_),
      object_assembler_(shader_object_, statistics_),
      instruction_disassembly_buffer_(16384),
      emit_source_map_(force_emit_source_map || cvars::dxbc_source_map()),
      vendor_id_(vendor_id),
      bindless_resources_used_(bindless_resources_used),
      edram_rov_used_(edram_rov_used),
      gamma_render_target_as_srgb_(gamma_render_target_as_srgb),
      msaa_2x_supported_(msaa_2x_supported),
      draw_resolution_scale_x_(draw_resolution_scale_x),
      draw_resolution_scale_y_(draw_resolution_scale_y) {
  shader_code_.reserve(8192);
  shader_object_.reserve(16384);
}

DxbcShaderTranslator::~DxbcShaderTranslator() = default;

uint64_t DxbcShaderTranslator::GetDefaultVertexShaderModification(
    uint32_t register_count, uint32_t host_vertex_shader_type) const {
  VertexShaderModification modification{};
  modification.interpolator_mask = 0xFFFF;
  modification.register_count = register_count & 0xFF;
  modification.host_vertex_shader_type = host_vertex_shader_type & 0xF;
  return modification.bits();
}

uint64_t DxbcShaderTranslator::GetDefaultPixelShaderModification(uint32_t register_count) const {
  PixelShaderModification modification{};
  modification.interpolator_mask = 0xFFFF;
  modification.register_count = register_count & 0xFF;
  return modification.bits();
}

uint32_t DxbcShaderTranslator::GetModificationRegisterCount() const {
  const uint64_t count = is_vertex_shader() ? vertex_modification().register_count
                                            : pixel_modification().register_count;
  // Registers that are addressed relatively are an array, which cannot be empty.
  return static_cast<uint32_t>(std::max<uint64_t>(count, 1));
}

void DxbcShaderTranslator::Reset() {
  ShaderTranslator::Reset();
  use_switch_for_control_flow_ = cvars::dxbc_switch() && vendor_id_ != kVendorIntel;
  shader_code_.clear();
  shader_feature_flags_ = 0;
  statistics_ = {};

  cbuffer_count_ = 1;
  cbuffer_index_system_constants_ = 0;
  cbuffer_index_float_constants_ = kUnassigned;
  cbuffer_index_bool_loop_constants_ = kUnassigned;
  cbuffer_index_fetch_constants_ = kUnassigned;
  cbuffer_index_descriptor_indices_ = kUnassigned;
  system_constants_used_ = 0;

  out_reg_vs_interpolators_ = kUnassigned;
  out_reg_vs_position_ = kUnassigned;
  out_reg_vs_clip_cull_distances_ = kUnassigned;
  out_reg_vs_point_size_ = kUnassigned;
  in_reg_ps_interpolators_ = kUnassigned;
  in_reg_ps_point_coordinates_ = kUnassigned;
  in_reg_ps_position_ = kUnassigned;
  in_reg_ps_front_face_sample_index_ = kUnassigned;
  in_domain_location_used_ = 0;
  in_control_point_index_used_ = false;
  in_position_used_ = 0;
  in_front_face_used_ = false;

  system_temp_count_current_ = 0;
  system_temp_count_max_ = 0;
  // The prologue assigns those that the shader has. A use of any other must not hit an index that
  // an earlier translation left.
  for (uint32_t* temp :
       {&system_temp_position_, &system_temp_point_size_edge_flag_kill_vertex_,
        &system_temp_rov_params_, &system_temp_depth_stencil_,
        &system_temp_memexport_enabled_and_eM_written_, &system_temp_memexport_address_,
        &system_temp_result_, &system_temp_ps_pc_p0_a0_, &system_temp_aL_, &system_temp_loop_count_,
        &system_temp_grad_h_lod_, &system_temp_grad_v_vfetch_address_}) {
    *temp = kUnassigned;
  }
  system_temps_color_.fill(kUnassigned);
  system_temps_memexport_data_.fill(kUnassigned);

  cf_exec_bool_constant_ = kUnassigned;
  cf_exec_bool_constant_condition_ = false;
  cf_exec_predicated_ = false;
  cf_exec_predicate_condition_ = false;
  cf_exec_predicate_written_ = false;
  cf_instruction_predicate_if_open_ = false;
  cf_instruction_predicate_condition_ = false;

  srv_count_ = 0;
  srv_index_shared_memory_ = kUnassigned;
  srv_index_bindless_textures_2d_ = kUnassigned;
  srv_index_bindless_textures_3d_ = kUnassigned;
  srv_index_bindless_textures_cube_ = kUnassigned;
  texture_srv_bindings_.clear();
  texture_bindings_for_bindful_srv_indices_.clear();
  uav_count_ = 0;
  uav_index_shared_memory_ = kUnassigned;
  uav_index_edram_ = kUnassigned;
  sampler_bindings_.clear();
}

std::vector<uint8_t> DxbcShaderTranslator::CreateDepthOnlyPixelShader() {
  is_depth_only_pixel_shader_ = true;
  Shader shader(ShaderType::kPixel, 0, nullptr, 0);
  shader.AnalyzeUcode(instruction_disassembly_buffer_);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(0);
  TranslateAnalyzedShader(translation);
  is_depth_only_pixel_shader_ = false;
  return translation.translated_binary();
}

void DxbcShaderTranslator::ProcessCfInstructionBegin(uint32_t) {
  if (shader_code_.size() <= kMaxCodeWords) return;
  EmitTranslationError("The translated code is too long");
  StopTranslation();
}

bool DxbcShaderTranslator::is_early_depth_stencil_forced() const {
  return is_pixel_shader() && pixel_modification().depth_mode() == DepthStencilMode::kEarlyHint &&
         !edram_rov_used_ && !usage().kills_pixels && !usage().writes_depth &&
         !usage().export_data_written;
}

bool DxbcShaderTranslator::is_sample_index_used() const {
  return is_pixel_shader() && usage().export_data_written && !edram_rov_used_ &&
         IsFloat24(pixel_modification().depth_mode()) && !usage().writes_depth;
}

uint32_t DxbcShaderTranslator::PushSystemTemp(uint32_t zero_mask, uint32_t count) {
  // Guest registers that can be addressed relatively are in an array, not among the temporaries.
  const bool has_guest_registers =
      !is_depth_only_pixel_shader_ && !usage().register_dynamic_addressing;
  const uint32_t first = (has_guest_registers ? register_count() : 0) + system_temp_count_current_;
  system_temp_count_current_ += count;
  system_temp_count_max_ = std::max(system_temp_count_max_, system_temp_count_current_);
  if (zero_mask & 0b1111) {
    for (uint32_t i = 0; i < count; ++i) {
      code_assembler_.OpMov(Dest::R(first + i, zero_mask & 0b1111), Src::L(0));
    }
  }
  return first;
}

void DxbcShaderTranslator::PopSystemTemp(uint32_t count) {
  system_temp_count_current_ -= std::min(count, system_temp_count_current_);
}

dxbc::Src DxbcShaderTranslator::LoadSystemConstant(SystemConstant constant, uint32_t element) {
  system_constants_used_ |= uint64_t{1} << static_cast<uint32_t>(constant);
  const SystemConstantInfo& info = GetSystemConstantInfo(constant);
  const uint32_t first = info.offset % 16 / 4;
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    swizzle |= (first + std::min(i, info.components - 1)) << (2 * i);
  }
  return Src::CB(cbuffer_index_system_constants_, 0, info.offset / 16 + element, swizzle);
}

void DxbcShaderTranslator::BeginIfFlag(uint32_t flags, Scalar scratch, dxbc::When when) {
  code_assembler_.OpAnd(scratch, LoadSystemConstant(SystemConstant::br_flags), Src::L(flags));
  code_assembler_.OpIf(when, scratch);
}

}  // namespace orvane::graphics
