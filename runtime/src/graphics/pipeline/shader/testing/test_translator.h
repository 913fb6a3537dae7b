// For tests: code of the test's own in the middle of a translation, and the container around it.
//
//   TestTranslator translator({.edram_rov = true});
//   const auto container = translator.Write(shader, modification, [](TestTranslator& t) {
//     const uint32_t temp = t.PushSystemTemp(0b1111);
//     t.EmitPsiPackColor(...);
//   });
#pragma once

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include "analyzed_shader.h"

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace orvane::graphics {

class TestTranslator : public DxbcShaderTranslator {
 public:
  struct Options {
    uint32_t vendor_id = 0;
    bool bindless = false;
    bool edram_rov = false;
    uint32_t scale_x = 1;
    uint32_t scale_y = 1;
  };
  using Body = std::function<void(TestTranslator&)>;

  TestTranslator() : TestTranslator(Options()) {}
  explicit TestTranslator(Options options)
      : DxbcShaderTranslator(options.vendor_id, options.bindless, options.edram_rov, false, true,
                             options.scale_x, options.scale_y) {}

  std::vector<uint8_t> Write(Shader& shader, uint64_t modification, Body body = {}) {
    body_ = std::move(body);
    Shader::Translation& translation = *shader.GetOrCreateTranslation(modification);
    TranslateAnalyzedShader(translation);
    return translation.translated_binary();
  }

  // Of what the translator keeps to itself, what tests have asked for so far.
  using DxbcShaderTranslator::AssignCbuffer;
  using DxbcShaderTranslator::AssignSrv;
  using DxbcShaderTranslator::AssignUav;
  using DxbcShaderTranslator::bindless_resources_used_;
  using DxbcShaderTranslator::cbuffer_index_bool_loop_constants_;
  using DxbcShaderTranslator::cbuffer_index_descriptor_indices_;
  using DxbcShaderTranslator::cbuffer_index_fetch_constants_;
  using DxbcShaderTranslator::cbuffer_index_float_constants_;
  using DxbcShaderTranslator::code_assembler_;
  using DxbcShaderTranslator::EmitPsiPackColor;
  using DxbcShaderTranslator::EmitPsiUnpackColor;
  using DxbcShaderTranslator::FindOrAddSamplerBinding;
  using DxbcShaderTranslator::FindOrAddTextureSrvBinding;
  using DxbcShaderTranslator::in_control_point_index_used_;
  using DxbcShaderTranslator::in_domain_location_used_;
  using DxbcShaderTranslator::in_front_face_used_;
  using DxbcShaderTranslator::in_position_used_;
  using DxbcShaderTranslator::kUnassigned;
  using DxbcShaderTranslator::LoadSystemConstant;
  using DxbcShaderTranslator::PopSystemTemp;
  using DxbcShaderTranslator::PushSystemTemp;
  using DxbcShaderTranslator::sampler_bindings_;
  using DxbcShaderTranslator::shader_code_;
  using DxbcShaderTranslator::srv_count_;
  using DxbcShaderTranslator::srv_index_bindless_textures_2d_;
  using DxbcShaderTranslator::srv_index_bindless_textures_3d_;
  using DxbcShaderTranslator::srv_index_bindless_textures_cube_;
  using DxbcShaderTranslator::srv_index_shared_memory_;
  using DxbcShaderTranslator::system_constants_used_;
  using DxbcShaderTranslator::system_temp_count_current_;
  using DxbcShaderTranslator::texture_bindings_for_bindful_srv_indices_;
  using DxbcShaderTranslator::texture_srv_bindings_;
  using DxbcShaderTranslator::uav_index_edram_;
  using DxbcShaderTranslator::uav_index_shared_memory_;
  using DxbcShaderTranslator::UseSwitchForControlFlow;

 protected:
  void StartTranslation() override {
    AssignInputAndOutputRegisters();
    if (body_) body_(*this);
    code_assembler_.OpRet();
  }
  std::vector<uint8_t> CompleteTranslation() override { return WriteContainer(); }

 private:
  Body body_;
};

}  // namespace orvane::graphics
