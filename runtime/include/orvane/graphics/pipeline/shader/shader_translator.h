// Walks the control flow of an analysed shader and hands every instruction, decoded, to the hooks
// of a backend. One translator serves one thread at a time.
#pragma once

#include <orvane/graphics/pipeline/shader/shader.h>

#include <cstdint>
#include <string_view>
#include <vector>

namespace orvane::graphics {

class ShaderTranslator {
 public:
  using TranslationError = graphics::TranslationError;

  ShaderTranslator() = default;
  virtual ~ShaderTranslator() = default;
  ShaderTranslator(const ShaderTranslator&) = delete;
  ShaderTranslator& operator=(const ShaderTranslator&) = delete;

  // What a shader gets when nothing else is known about its use.
  virtual uint64_t GetDefaultVertexShaderModification(uint32_t register_count,
                                                      uint32_t host_vertex_shader_type) const;
  virtual uint64_t GetDefaultPixelShaderModification(uint32_t register_count) const;

  // Returns whether the translation is valid.
  bool TranslateAnalyzedShader(Shader::Translation& translation);

 protected:
  // Forgets the translation before.
  virtual void Reset();
  // How many registers the current translation allows for relative addressing.
  virtual uint32_t GetModificationRegisterCount() const { return 64; }
  // The translation goes on; a fatal error makes its result invalid.
  virtual void EmitTranslationError(std::string_view message, bool is_fatal = true);
  // The instructions after the current one are left out.
  void StopTranslation() { is_stopped_ = true; }

  virtual void StartTranslation() {}
  // Returns the host binary.
  virtual std::vector<uint8_t> CompleteTranslation() { return {}; }
  virtual void PostTranslation() {}

  // Every control-flow instruction, before the first one is processed.
  virtual void ScanControlFlowInstructions(std::vector<CfInstruction> /*instructions*/) {}
  virtual void ProcessLabel(uint32_t /*cf_index*/) {}
  virtual void ProcessNopInstruction(uint32_t /*cf_index*/) {}
  virtual void ProcessCfInstructionBegin(uint32_t /*cf_index*/) {}
  virtual void ProcessCfInstructionEnd(uint32_t /*cf_index*/) {}
  virtual void ProcessExecInstructionBegin(const ExecRecord& /*record*/) {}
  virtual void ProcessExecInstructionEnd(const ExecRecord& /*record*/) {}
  virtual void ProcessLoopStartInstruction(const LoopStartRecord& /*record*/) {}
  virtual void ProcessLoopEndInstruction(const LoopEndRecord& /*record*/) {}
  virtual void ProcessCallInstruction(const CallRecord& /*record*/) {}
  virtual void ProcessReturnInstruction(const ReturnRecord& /*record*/) {}
  virtual void ProcessJumpInstruction(const JumpRecord& /*record*/) {}
  // The last argument of these two: export data elements that may have been written before.
  virtual void ProcessAllocInstruction(const AllocRecord& /*record*/, uint8_t /*exported*/) {}
  virtual void ProcessVertexFetchInstruction(const VertexFetchRecord& /*record*/) {}
  virtual void ProcessTextureFetchInstruction(const TextureFetchRecord& /*record*/) {}
  virtual void ProcessAluInstruction(const AluRecord& /*record*/, uint8_t /*exported*/) {}

  Shader::Translation& current_translation() const { return *current_translation_; }
  Shader& current_shader() const { return current_translation_->shader(); }
  const ShaderUsage& usage() const { return current_shader().usage(); }
  bool is_vertex_shader() const { return current_shader().is_vertex(); }
  bool is_pixel_shader() const { return current_shader().is_pixel(); }
  uint32_t register_count() const { return register_count_; }
  uint32_t current_cf_index() const { return current_cf_index_; }

 private:
  void TranslateControlFlowInstruction(CfInstruction instruction);
  void TranslateExecInstructions(const ExecRecord& exec);
  // The export data elements that may have been written before the instruction.
  uint8_t GetExportDataBefore(uint32_t cf_index) const;

  Shader::Translation* current_translation_ = nullptr;
  std::vector<TranslationError> errors_;
  uint32_t register_count_ = 0;
  uint32_t current_cf_index_ = 0;
  bool is_stopped_ = false;
  MicrocodeSlot last_full_vertex_fetch_{};
};

}  // namespace orvane::graphics
