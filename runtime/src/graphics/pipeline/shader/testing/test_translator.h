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
  using DxbcShaderTranslator::buffers_;
  using DxbcShaderTranslator::code_assembler_;
  using DxbcShaderTranslator::EmitPsiPackColor;
  using DxbcShaderTranslator::EmitPsiUnpackColor;
  using DxbcShaderTranslator::FindOrAddSamplerBinding;
  using DxbcShaderTranslator::FindOrAddTextureSrvBinding;
  using DxbcShaderTranslator::kUnassigned;
  using DxbcShaderTranslator::LoadSystemConstant;
  using DxbcShaderTranslator::PopSystemTemp;
  using DxbcShaderTranslator::PushSystemTemp;
  using DxbcShaderTranslator::registers_;
  using DxbcShaderTranslator::shader_code_;
  using DxbcShaderTranslator::temps_;
  using DxbcShaderTranslator::UseSwitchForControlFlow;
  using DxbcShaderTranslator::views_;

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
