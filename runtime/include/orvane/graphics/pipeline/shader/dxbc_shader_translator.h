// Turns the console's shaders into Direct3D 12 containers, shader model 5.1: vertex, domain and
// pixel shaders. Pixel shaders write host render targets, or emulate the console's embedded
// framebuffer themselves through a rasterizer-ordered view.
//
// The sources in runtime/src/graphics/pipeline/shader/dxbc follow the groups of methods below.
#pragma once

#include <orvane/dxbc/shader_interface.h>
#include <orvane/graphics/pipeline/shader/shader_modification.h>
#include <orvane/graphics/pipeline/shader/shader_translator.h>
#include <orvane/graphics/pipeline/shader/system_constants.h>
#include <orvane/graphics/registers/edram_layout.h>
#include <orvane/platform/string_buffer.h>

#include <array>
#include <bit>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace orvane::graphics {

// A view of a guest texture that the shader reads, in one of its two interpretations.
struct TextureSrvBinding {
  uint32_t bindful_srv_index;
  uint32_t bindless_descriptor_index;
  uint32_t fetch_constant;
  TextureDimension dimension;  // Never 1D: those are sampled as 2D.
  bool is_signed;
  std::string name;  // Only when there is a register for each texture.
};

struct SamplerBinding {
  uint32_t bindless_descriptor_index;
  uint32_t fetch_constant;
  TextureFilter mag_filter;
  TextureFilter min_filter;
  TextureFilter mip_filter;
  AnisoFilter aniso_filter;
  std::string name;  // Only when there is a register for each sampler.
};

class DxbcShaderTranslator : public ShaderTranslator {
 public:
  DxbcShaderTranslator(uint32_t vendor_id, bool bindless_resources_used, bool edram_rov_used,
                       bool gamma_render_target_as_srgb, bool msaa_2x_supported,
                       uint32_t draw_resolution_scale_x, uint32_t draw_resolution_scale_y,
                       bool force_emit_source_map = false);
  ~DxbcShaderTranslator() override;

  uint64_t GetDefaultVertexShaderModification(uint32_t register_count,
                                              uint32_t host_vertex_shader_type) const override;
  uint64_t GetDefaultPixelShaderModification(uint32_t register_count) const override;

  // A pixel shader that runs the depth and stencil test alone, without guest code.
  std::vector<uint8_t> CreateDepthOnlyPixelShader();

  using Src = dxbc::Src;
  using Dest = dxbc::Dest;
  using Scalar = dxbc::Scalar;

  // Conversions of one component: edram_formats.cpp, gamma.cpp. Other generated shaders use them
  // too. What is called `temp` is scratch space.
  //
  // Decoders: `temp1` may be the result or the source, `temp2` may not be the source.
  // Encoders: the target may be the source, `temp` neither.
  static void Float7e3To32(dxbc::Assembler& assembler, const Dest& result, Scalar source,
                           uint32_t source_bit_offset, Scalar temp1, Scalar temp2);
  static void PreClampedFloat32To7e3(dxbc::Assembler& assembler, Scalar target, Scalar source,
                                     Scalar temp);  // From 0..31.875.
  static void UnclampedFloat32To7e3(dxbc::Assembler& assembler, Scalar target, Scalar source,
                                    Scalar temp);
  // Where the host's depth has half the range of the guest's, the remapped forms take or give that.
  static void Depth20e4To32(dxbc::Assembler& assembler, const Dest& result, Scalar source,
                            uint32_t source_bit_offset, Scalar temp1, Scalar temp2,
                            bool remap_to_0_to_0_5);
  static void PreClampedDepthTo20e4(dxbc::Assembler& assembler, Scalar target, Scalar source,
                                    Scalar temp, bool round_to_nearest_even,
                                    bool remap_from_0_to_0_5);
  // The scratch components differ from each other and the source, and here from the target.
  static void PWLGammaToLinear(dxbc::Assembler& assembler, Scalar target, Scalar source,
                               bool source_pre_saturated, Scalar temp1, Scalar temp2);
  // From 0..1. The target may be `temp1`.
  static void LinearToPWLGamma(dxbc::Assembler& assembler, Scalar target, Scalar source,
                               Scalar temp1, Scalar temp2);

 protected:
  static constexpr uint32_t kUnassigned = 0xFFFFFFFF;
  static constexpr uint32_t kMaxTextureSrvBindings = 255;
  static constexpr uint32_t kMaxSamplerBindings = 127;

  // The registers of the constant buffers, in whatever order the shader uses them.
  enum CbufferRegister : uint32_t {
    kSystemRegister = 0,
    kFloatRegister = 1,
    kBoolLoopRegister = 2,
    kFetchRegister = 3,
    kDescriptorIndicesRegister = 4,
  };

  // The state of a translation: translator.cpp.
  void Reset() override;
  uint32_t GetModificationRegisterCount() const override;
  void ProcessCfInstructionBegin(uint32_t cf_index) override;
  VertexShaderModification vertex_modification() const {
    return VertexShaderModification::FromBits(current_translation().modification());
  }
  PixelShaderModification pixel_modification() const {
    return PixelShaderModification::FromBits(current_translation().modification());
  }
  bool is_domain_shader() const {
    return is_vertex_shader() && IsDomainShader(vertex_modification().host_type());
  }
  // Whether the depth test may run before the shader because nothing in it can matter to the test.
  bool is_early_depth_stencil_forced() const;
  // Whether the shader runs once per sample, to convert depth and to export memory only once.
  bool is_sample_index_used() const;
  bool UseSwitchForControlFlow() const { return use_switch_for_control_flow_; }
  // Then the translation ends early and leaves nothing.
  bool is_code_too_long() const;
  // Scratch registers are given back in reverse order before the operation that took them ends.
  uint32_t PushSystemTemp(uint32_t zero_mask = 0, uint32_t count = 1);
  void PopSystemTemp(uint32_t count = 1);
  // The constant as an operand, its components from x up; marks it as used.
  Src LoadSystemConstant(SystemConstant constant, uint32_t element = 0);
  // Ids of buffers and views follow their first use.
  uint32_t AssignCbuffer(uint32_t& index) { return Assign(index, buffers_.cbuffer_count); }
  uint32_t AssignSrv(uint32_t& index) { return Assign(index, views_.srv_count); }
  uint32_t AssignUav(uint32_t& index) { return Assign(index, views_.uav_count); }
  // Opens a conditional on any of the bits of br_flags.
  void BeginIfFlag(uint32_t flags, Scalar scratch, dxbc::When when = dxbc::When::kNonZero);
  // Axes along which a guest pixel is several host pixels: x lowest.
  uint32_t scaled_axes() const {
    return (draw_resolution_scale_x_ > 1 ? 0b01 : 0) | (draw_resolution_scale_y_ > 1 ? 0b10 : 0);
  }

  // What the guest's program keeps between its instructions.
  Scalar previous_scalar() const { return {temps_.system_temp_ps_pc_p0_a0, 0}; }
  Scalar program_counter() const { return {temps_.system_temp_ps_pc_p0_a0, 1}; }
  Scalar predicate() const { return {temps_.system_temp_ps_pc_p0_a0, 2}; }
  Scalar address_register() const { return {temps_.system_temp_ps_pc_p0_a0, 3}; }
  Scalar loop_index() const { return {temps_.system_temp_aL, 0}; }
  // A temporary register, or an element of the array that they are in when addressed relatively.
  Dest GuestRegister(dxbc::Index index, dxbc::Mask write_mask = 0b1111) const {
    return usage().register_dynamic_addressing ? Dest::X(0, index, write_mask)
                                               : Dest::R(index.immediate, write_mask);
  }

  // The frame around the guest's program: prologue.cpp, epilogue.cpp.
  void StartTranslation() override;
  void AssignInputAndOutputRegisters();
  void PushOutputTemps();
  void PushMemoryExportTemps();
  void StartVertexOrDomainShader();
  void StartVertexShader_LoadVertexIndex();
  void RemapAndConvertVertexIndex(uint32_t temp, uint32_t component_mask, const Src& source);
  void StartPixelShader();
  void LoadInterpolators();
  void LoadPixelParameters(uint32_t guest_register);
  void RestrictMemoryExport();
  void CompleteShaderCode();
  void CompleteVertexOrDomainShader();

  // control_flow.cpp
  void ProcessLabel(uint32_t cf_index) override;
  void ProcessExecInstructionBegin(const ExecRecord& record) override;
  void ProcessExecInstructionEnd(const ExecRecord& record) override;
  void ProcessLoopStartInstruction(const LoopStartRecord& record) override;
  void ProcessLoopEndInstruction(const LoopEndRecord& record) override;
  void ProcessCallInstruction(const CallRecord& record) override;
  void ProcessJumpInstruction(const JumpRecord& record) override;
  void ProcessAllocInstruction(const AllocRecord& record, uint8_t exported) override;
  void UpdateExecConditionals(ExecKind kind, uint32_t bool_constant_index, bool condition);
  void CloseExecConditionals();
  void JumpToLabel(uint32_t cf_index);
  Src LoadBoolConstants(uint32_t index);  // The group of 32 that it belongs to.
  Src LoadLoopConstant(uint32_t index);
  // For the source map: first the text of the instruction, then, where its code begins, a comment.
  template <typename Record>
  void DisassembleInstruction(const Record& record) {
    if (!emit_source_map_) return;
    instruction_disassembly_buffer_.Reset();
    record.Disassemble(instruction_disassembly_buffer_);
  }
  void EmitInstructionDisassembly();

  // Operands, results and the predicate: operands.cpp.
  dxbc::Index GetRelativeIndex(uint32_t index, AddressingMode addressing) const;
  // Whoever loads an operand gives its temporary back, if it took one.
  Src LoadOperand(const OperandRecord& operand, uint32_t needed_components, bool& temp_pushed);
  void StoreResult(const ResultRecord& result, const Src& value, bool can_store_memexport_address);
  void UpdateInstructionPredication(bool is_predicated, bool condition);
  void CloseInstructionPredication();

  // alu_vector.cpp, alu_scalar.cpp
  void ProcessAluInstruction(const AluRecord& record, uint8_t exported) override;
  void ProcessVectorAluOperation(const AluRecord& record, uint8_t exported,
                                 uint32_t& result_swizzle, bool& predicate_written);
  void ProcessScalarAluOperation(const AluRecord& record, uint8_t exported,
                                 bool& predicate_written);

  // fetch_vertex.cpp
  void ProcessVertexFetchInstruction(const VertexFetchRecord& record) override;
  void LoadVertexAddress(const VertexFetchRecord& record);
  void LoadVertexWords(uint32_t needed_words, Src address, const Src& memory);
  void UnpackVertex(const VertexFetchRecord& record, uint32_t used_components);
  // A word of the fetch constants: two for each vertex buffer, six for each texture.
  Src LoadFetchConstant(uint32_t word);
  // The same components of all the registers, in place. The mode is one of the first four.
  void SwapBytes(const Src& mode, std::span<const uint32_t> temps, uint32_t components,
                 uint32_t scratch_temp);

  // memory_export.cpp. Data elements are named by a mask, then by their registers.
  struct MemoryExport;
  void EmitMemoryExport(uint8_t export_data);
  void KillPixel(dxbc::When when, const Src& condition, uint8_t exported);
  void PrepareMemoryExport(const MemoryExport& exported);
  void AddressMemoryExport(const MemoryExport& exported);
  void StoreMemoryExport(const MemoryExport& exported);
  void ConvertMemoryExport(std::span<const uint32_t> elements, const Src& format,
                           const Src& is_signed, const Src& is_integer, Scalar size_log2);
  void PackMemoryExportFixedPoint(std::span<const uint32_t> elements,
                                  const std::array<uint32_t, 4>& widths, const Src& is_signed,
                                  const Src& is_integer);
  void ZeroMemoryExportNaNs(std::span<const uint32_t> elements, uint32_t component_mask);
  void SwapMemoryExport(std::span<const uint32_t> elements, Scalar byte_order);

  // fetch_texture.cpp, texture_sampling.cpp, texture_bindings.cpp
  class TextureFetch;
  void ProcessTextureFetchInstruction(const TextureFetchRecord& record) override;
  void GetTextureGradients(const OperandRecord& operand, uint32_t components);
  uint32_t FindOrAddTextureSrvBinding(uint32_t fetch_constant, TextureDimension dimension,
                                      bool is_signed);
  uint32_t FindOrAddSamplerBinding(uint32_t fetch_constant, TextureFilter mag_filter,
                                   TextureFilter min_filter, TextureFilter mip_filter,
                                   AnisoFilter aniso_filter);
  // Bindings as operands. Where they have no registers of their own, the descriptor index has to be
  // in the given place.
  Src GetTextureOperand(uint32_t binding, Scalar descriptor_index);
  Src GetSamplerOperand(uint32_t binding, Scalar descriptor_index);
  Src LoadDescriptorIndex(uint32_t bindless_descriptor_index);

  // pixel_output.cpp
  void EmitPixelShaderOutputs();
  bool is_alpha_tested() const;
  void EndUncoveredPixel(const Src& coverage);
  void EmitAlphaTest();
  void EmitAlphaToCoverage();
  void EmitAlphaToCoverageSample(bool is_first_sample, uint32_t sample, float threshold,
                                 const Src& dither_offset, float dither_step, Scalar coverage,
                                 Scalar temp);
  void EmitColorTargetWrites();
  void EmitDepthOutputWrite();

  // Packed colors of the embedded framebuffer: edram_formats.cpp. The second word of a format of 64
  // bits is in the component after the given one.
  void EmitPsiUnpackColor(uint32_t rt_index, Scalar packed, uint32_t target_temp, Scalar temp1,
                          Scalar temp2);
  void EmitPsiPackColor(uint32_t rt_index, uint32_t color_temp, Scalar packed, Scalar temp1,
                        Scalar temp2);

  // The embedded framebuffer in the pixel shader (Psi: pixel-shader interlock):
  // interlock_address.cpp, interlock_depth_stencil.cpp, interlock_color.cpp.
  EdramLayout edram_layout() const { return {draw_resolution_scale_x_, draw_resolution_scale_y_}; }
  void EmitPsiEdramAddressAndCoverage();
  // Calls the function for each of the four samples a pixel may have. At run time all but the first
  // are passed over where there is only one.
  void ForEachPsiSample(const std::function<void(uint32_t)>& emit);
  void LoadEdramWord(Scalar target, Scalar address);
  void StoreEdramWord(Scalar address, Scalar value);
  // Whether the depth test has to wait for what the shader does.
  bool is_psi_depth_test_late() const {
    return is_depth_only_pixel_shader_ || usage().writes_depth || usage().export_data_written;
  }
  void EmitPsiDepthStencilTest();
  void EmitPsiDepthTo24Bit(Scalar target, Scalar source, Scalar temp);
  void EmitPsiSampleDepth(uint32_t sample, Scalar target, Scalar center, Scalar slope_x,
                          Scalar slope_y);
  void EmitPsiStencilTest(uint32_t sample, Scalar word, uint32_t temp);
  enum class Channels { kColor, kAlpha };
  void EmitPsiOutputMerger();
  struct PsiColorTarget;
  void EmitPsiColorTargetWrite(uint32_t rt_index);
  void PreparePsiColor(const PsiColorTarget& target);
  void BeginIf64BitPsiColor(const PsiColorTarget& target);
  void AddressPsiColor(const PsiColorTarget& target);
  void AddressNextPsiColor(const PsiColorTarget& target, uint32_t sample);
  void MergePsiColor(const PsiColorTarget& target);
  void StorePsiColor(const PsiColorTarget& target);
  void EmitPsiBlend(uint32_t rt_index, Channels channels, uint32_t destination, Scalar test);
  void EmitPsiColorBlendFactorCases(uint32_t source_temp, uint32_t destination_temp,
                                    uint32_t factor_temp);
  void EmitPsiAlphaBlendFactorCases(uint32_t source_temp, uint32_t destination_temp, Scalar factor);

  // The container around the code: container.cpp, inputs_and_outputs.cpp.
  std::vector<uint8_t> CompleteTranslation() override;
  std::vector<uint8_t> WriteContainer();
  void PostTranslation() override;
  void DescribeBuffers(dxbc::ShaderInterface& interface) const;
  void DescribeViews(dxbc::ShaderInterface& interface) const;
  void DescribePatches(dxbc::ShaderInterface& interface);
  void DescribeVertexInputsAndOutputs(dxbc::ShaderInterface& interface) const;
  void DescribePixelInputs(dxbc::ShaderInterface& interface) const;
  void DescribePixelOutputs(dxbc::ShaderInterface& interface) const;

  std::vector<uint32_t> shader_code_;
  std::vector<uint32_t> shader_object_;
  dxbc::Statistics statistics_{};
  dxbc::Assembler code_assembler_;  // Into the code.
  StringBuffer instruction_disassembly_buffer_;

  const bool emit_source_map_;
  const uint32_t vendor_id_;
  const bool bindless_resources_used_;
  const bool edram_rov_used_;
  const bool gamma_render_target_as_srgb_;
  const bool msaa_2x_supported_;
  const uint32_t draw_resolution_scale_x_;
  const uint32_t draw_resolution_scale_y_;
  bool is_depth_only_pixel_shader_ = false;
  // Read once per translation: the frame must be closed as it was opened.
  bool use_switch_for_control_flow_ = true;

  // What a translation knows of itself so far. Each record belongs to the file that it names; a new
  // translation begins with fresh ones.

  // The constant buffers, those of the system always the first: translator.cpp.
  struct BufferState {
    uint32_t cbuffer_count = 1;
    uint32_t cbuffer_index_system_constants = 0;
    uint32_t cbuffer_index_float_constants = kUnassigned;
    uint32_t cbuffer_index_bool_loop_constants = kUnassigned;
    uint32_t cbuffer_index_fetch_constants = kUnassigned;
    uint32_t cbuffer_index_descriptor_indices = kUnassigned;
    uint64_t system_constants_used = 0;  // Bit per SystemConstant.
  };
  // Textures, samplers and views of memory: texture_bindings.cpp.
  struct ViewState {
    uint32_t srv_count = 0;
    uint32_t srv_index_shared_memory = kUnassigned;
    uint32_t srv_index_bindless_textures_2d = kUnassigned;
    uint32_t srv_index_bindless_textures_3d = kUnassigned;
    uint32_t srv_index_bindless_textures_cube = kUnassigned;
    std::vector<TextureSrvBinding> texture_srv_bindings;
    std::unordered_map<uint32_t, uint32_t> texture_bindings_for_bindful_srv_indices;
    uint32_t uav_count = 0;
    uint32_t uav_index_shared_memory = kUnassigned;
    uint32_t uav_index_edram = kUnassigned;
    std::vector<SamplerBinding> sampler_bindings;
  };
  // Input and output registers, and which of their components are read: prologue.cpp.
  struct RegisterState {
    uint32_t out_reg_vs_interpolators = kUnassigned;
    uint32_t out_reg_vs_position = kUnassigned;
    uint32_t out_reg_vs_clip_cull_distances = kUnassigned;
    uint32_t out_reg_vs_point_size = kUnassigned;
    uint32_t in_reg_ps_interpolators = kUnassigned;
    uint32_t in_reg_ps_point_coordinates = kUnassigned;
    uint32_t in_reg_ps_position = kUnassigned;
    uint32_t in_reg_ps_front_face_sample_index = kUnassigned;
    uint32_t in_domain_location_used = 0;
    bool in_control_point_index_used = false;
    uint32_t in_position_used = 0;
    bool in_front_face_used = false;
  };
  // System temporaries, a stack after the guest's registers. Those with a name are there for the
  // whole translation; the shader has only some of them: prologue.cpp.
  struct TempState {
    uint32_t system_temp_count_current = 0;
    uint32_t system_temp_count_max = 0;
    uint32_t system_temp_position = kUnassigned;
    uint32_t system_temp_point_size_edge_flag_kill_vertex = kUnassigned;
    // X: bits 0-3 coverage, 4-7 depth writes to come, 8-11 colors written. Y to w: addresses.
    uint32_t system_temp_rov_params = kUnassigned;
    uint32_t system_temp_depth_stencil = kUnassigned;
    std::array<uint32_t, 4> system_temps_color = {kUnassigned, kUnassigned, kUnassigned,
                                                  kUnassigned};
    uint32_t system_temp_memexport_enabled_and_eM_written = kUnassigned;
    uint32_t system_temp_memexport_address = kUnassigned;
    std::array<uint32_t, 5> system_temps_memexport_data = {kUnassigned, kUnassigned, kUnassigned,
                                                           kUnassigned, kUnassigned};
    uint32_t system_temp_result = kUnassigned;
    uint32_t system_temp_ps_pc_p0_a0 = kUnassigned;
    uint32_t system_temp_aL = kUnassigned;
    uint32_t system_temp_loop_count = kUnassigned;
    uint32_t system_temp_grad_h_lod = kUnassigned;
    uint32_t system_temp_grad_v_vfetch_address = kUnassigned;
  };
  // The conditionals that are open in the code: control_flow.cpp.
  struct ConditionalState {
    uint32_t cf_exec_bool_constant = kUnassigned;
    bool cf_exec_bool_constant_condition = false;
    bool cf_exec_predicated = false;
    bool cf_exec_predicate_condition = false;
    bool cf_exec_predicate_written = false;
    bool cf_instruction_predicate_if_open = false;
    bool cf_instruction_predicate_condition = false;
  };
  BufferState buffers_;
  ViewState views_;
  RegisterState registers_;
  TempState temps_;
  ConditionalState conditionals_;

 private:
  static uint32_t Assign(uint32_t& index, uint32_t& count) {
    if (index == kUnassigned) index = count++;
    return index;
  }
};

}  // namespace orvane::graphics
