// The guest's shaders by the hash of their microcode, and the means to translate them. The pipeline
// cache owns the library. Its set of shaders belongs to "GPU Commands"; any thread may translate.
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline.h>
#include <orvane/graphics/d3d12/shader/d3d12_shader.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/platform/string_buffer.h>
#include <wrl/client.h>

#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <unordered_map>

namespace orvane::graphics::d3d12 {

std::unique_ptr<DxbcShaderTranslator> MakeTranslator(const PipelineHost& host);

// Of the words as the guest has them.
uint64_t HashMicrocode(std::span<const uint32_t> microcode);

// What one thread at a time translates with.
struct TranslationTools {
  explicit TranslationTools(const PipelineHost& host) : translator(MakeTranslator(host)) {}

  // Where the user asks for that disassembly. What cannot be created stays null.
  void CreateDxilTools(const PipelineHost& host);
  bool has_dxil_tools() const { return dxbc_converter && dxc_utils && dxc_compiler; }

  const std::unique_ptr<DxbcShaderTranslator> translator;
  Microsoft::WRL::ComPtr<IDxbcConverter> dxbc_converter;
  Microsoft::WRL::ComPtr<IDxcUtils> dxc_utils;
  Microsoft::WRL::ComPtr<IDxcCompiler> dxc_compiler;
};

class ShaderLibrary {
 public:
  explicit ShaderLibrary(const PipelineHost& host) : host_(host), shared_tools_(host) {}

  void Initialize();
  // Nobody may be translating.
  void Shutdown();

  // The microcode is in the guest's byte order.
  D3D12Shader& Load(ShaderType type, std::span<const uint32_t> microcode, uint64_t hash);
  D3D12Shader* Find(uint64_t hash) const;
  void Remove(uint64_t hash) { shaders_.erase(hash); }
  void Analyze(Shader& shader) { shader.AnalyzeUcode(disassembly_); }

  // For the default modifications, which need no lock.
  const ShaderTranslator& translator() const { return *shared_tools_.translator; }
  bool has_dxil_tools() const { return shared_tools_.has_dxil_tools(); }

  enum class Result { kValid, kFailedNow, kFailedBefore };
  // Translates an analysed shader unless that has been done. On return the shader's layout
  // identifiers are stored, whoever translated it; is_translated alone does not promise that.
  Result TranslateQueuedShader(Shader::Translation& translation);

  // With the caller's tools, for a shader that no other thread works on.
  bool TranslateAnalyzedShader(TranslationTools& tools, Shader::Translation& translation);

 private:
  // Identifiers by the bytes of the bindings. They count from 1; 0 stands for no bindings.
  using Layouts = std::unordered_map<std::string, uint64_t>;

  uint64_t IdentifyLayout(Layouts& layouts, std::span<const std::byte> bindings);
  void SetBindingLayoutIds(D3D12Shader& shader);

  const PipelineHost& host_;
  std::unordered_map<uint64_t, std::unique_ptr<D3D12Shader>> shaders_;
  StringBuffer disassembly_;

  std::mutex translation_mutex_;
  TranslationTools shared_tools_;

  std::mutex layouts_mutex_;  // may be taken with the translation mutex held
  Layouts texture_layouts_;
  Layouts sampler_layouts_;
};

}  // namespace orvane::graphics::d3d12
