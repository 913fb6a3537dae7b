/*
 * Keeps the state that a translation to DXBC builds on and hands out its shared means:
 * temporaries, system constants and flag tests. One translator serves many shaders in turn, and
 * Reset clears what the last one left. Code goes through an assembler tied to the translator's own
 * code and statistics, so these are emptied in place. Temporaries form a stack whose highest level
 * is kept, and each system constant loaded is noted in a bit mask. Translation stops at a control
 * flow instruction once the code has grown too long.
 */
#include <orvane/core/cvar.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <algorithm>

// Read in Reset, so a change takes effect with the next translation.
ORVANE_CVAR(bool, dxbc_switch, true, "GPU/Shader", "Use switch statements in DXBC");
// Read in the constructor, so a change does not reach translators that exist already.
ORVANE_CVAR(bool, dxbc_source_map, false, "GPU/Shader", "Generate source maps for DXBC");

namespace orvane::graphics {

namespace {

constexpr uint32_t kVendorIntel = 0x8086;

// Eight times what large shaders take. Microcode can repeat itself through overlapping blocks, so
// that a small file could cost seconds and gigabytes.
constexpr size_t kMaxCodeWords = 1 << 19;

}  // namespace

DxbcShaderTranslator::DxbcShaderTranslator(uint32_t vendor_id, bool bindless_resources_used,
                                           bool edram_rov_used, bool gamma_render_target_as_srgb,
                                           bool msaa_2x_supported, uint32_t draw_resolution_scale_x,
                                           uint32_t draw_resolution_scale_y,
                                           bool force_emit_source_map)
    : code_assembler_(shader_code_, statistics_),
      instruction_disassembly_buffer_(16384),
      emit_source_map_(force_emit_source_map || cvars::dxbc_source_map()),
      vendor_id_(vendor_id),
      bindless_resources_used_(bindless_resources_used),
      edram_rov_used_(edram_rov_used),
      gamma_render_target_as_srgb_(gamma_render_target_as_srgb),
      msaa_2x_supported_(msaa_2x_supported),
      draw_resolution_scale_x_(draw_resolution_scale_x),
      draw_resolution_scale_y_(draw_resolution_scale_y) {
  // Clearing a vector keeps its capacity, so a translator used again does not start from nothing.
  shader_code_.reserve(8192);
  shader_object_.reserve(16384);
}

DxbcShaderTranslator::~DxbcShaderTranslator() = default;

uint64_t DxbcShaderTranslator::GetDefaultVertexShaderModification(
    uint32_t register_count, uint32_t host_vertex_shader_type) const {
  VertexShaderModification modification{};
  modification.interpolator_mask = 0xFFFF;
  // The field has eight bits, so a count is cut to them: 300 becomes 44.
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
  // Decided once and kept, because a change of the setting halfway would mix both kinds of control
  // flow in one shader.
  use_switch_for_control_flow_ = cvars::dxbc_switch() && vendor_id_ != kVendorIntel;
  shader_code_.clear();
  statistics_ = {};
  buffers_ = {};
  views_ = {};
  registers_ = {};
  temps_ = {};
  conditionals_ = {};
}

std::vector<uint8_t> DxbcShaderTranslator::CreateDepthOnlyPixelShader() {
  // Has to be set before translation, as PushSystemTemp leaves out guest registers by it, and
  // cleared afterwards for the next shader.
  is_depth_only_pixel_shader_ = true;
  Shader shader(ShaderType::kPixel, 0, nullptr, 0);
  shader.AnalyzeUcode(instruction_disassembly_buffer_);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(0);
  TranslateAnalyzedShader(translation);
  is_depth_only_pixel_shader_ = false;
  return translation.translated_binary();
}

void DxbcShaderTranslator::ProcessCfInstructionBegin(uint32_t) {
  // Checked once for each control flow instruction, so the code can pass the cap by what one of
  // them emits.
  if (is_code_too_long()) StopTranslation();
}

bool DxbcShaderTranslator::is_code_too_long() const {
  return shader_code_.size() > kMaxCodeWords;
}

bool DxbcShaderTranslator::is_early_depth_stencil_forced() const {
  // A forced early test comes before the shader: a kill could no longer stop the depth write,
  // depth from the shader would be ignored, and exports of failing pixels would be lost.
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
  const uint32_t first =
      (has_guest_registers ? register_count() : 0) + temps_.system_temp_count_current;
  temps_.system_temp_count_current += count;
  // The peak stays after temporaries are popped, so it tells how many were in use at once.
  temps_.system_temp_count_max =
      std::max(temps_.system_temp_count_max, temps_.system_temp_count_current);
  // Without a mask the registers keep whatever an earlier user left in them.
  if (zero_mask & 0b1111) {
    for (uint32_t i = 0; i < count; ++i) {
      code_assembler_.OpMov(Dest::R(first + i, zero_mask & 0b1111), Src::L(0));
    }
  }
  return first;
}

void DxbcShaderTranslator::PopSystemTemp(uint32_t count) {
  // Popping more than there is stops at zero, where an unsigned count would wrap.
  temps_.system_temp_count_current -= std::min(count, temps_.system_temp_count_current);
}

dxbc::Src DxbcShaderTranslator::LoadSystemConstant(SystemConstant constant, uint32_t element) {
  buffers_.system_constants_used |= uint64_t{1} << static_cast<uint32_t>(constant);
  const SystemConstantInfo& info = GetSystemConstantInfo(constant);
  // An offset of 168 is row 10, byte 8, so the first component is z. With two components the last
  // is repeated, which makes zwww. An element is a whole row further.
  const uint32_t first = info.offset % 16 / 4;
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    swizzle |= (first + std::min(i, info.components - 1)) << (2 * i);
  }
  return Src::CB(buffers_.cbuffer_index_system_constants, 0, info.offset / 16 + element, swizzle);
}

void DxbcShaderTranslator::BeginIfFlag(uint32_t flags, Scalar scratch, dxbc::When when) {
  // Overwrites scratch. With several flags the result is nonzero if one or more are set. The
  // caller has to close the block.
  code_assembler_.OpAnd(scratch, LoadSystemConstant(SystemConstant::br_flags), Src::L(flags));
  code_assembler_.OpIf(when, scratch);
}

}  // namespace orvane::graphics
