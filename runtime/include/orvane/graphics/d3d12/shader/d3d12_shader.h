// A guest shader as the Direct3D 12 pipeline cache keeps it.
#pragma once

#include <DxbcConverter.h>
#include <d3dcompiler.h>
#include <dxcapi.h>
#include <orvane/graphics/pipeline/shader/shader.h>

#include <atomic>
#include <cstdint>
#include <memory>

namespace orvane::graphics::d3d12 {

class D3D12Shader : public DxbcShader {
 public:
  using DxbcShader::DxbcShader;

  class D3D12Translation : public DxbcTranslation {
   public:
    using DxbcTranslation::DxbcTranslation;

    // Fills the host disassembly in, as far as the tools for it are there; any of them may be null.
    void DisassembleDxbcAndDxil(pD3DDisassemble d3d_disassemble, bool disassemble_dxbc,
                                IDxbcConverter* dxbc_converter, IDxcUtils* dxc_utils,
                                IDxcCompiler* dxc_compiler);

   private:
    std::string DisassembleDxil(IDxbcConverter& converter, IDxcUtils& utils,
                                IDxcCompiler& compiler) const;
  };

  // Equal identifiers stand for equal bindings. Whoever finds true here sets them.
  bool StartSettingBindingLayoutIds() { return !binding_layout_ids_set_.test_and_set(); }
  void SetBindingLayoutIds(uint64_t texture_id, uint64_t sampler_id) {
    texture_binding_layout_id_ = texture_id;
    sampler_binding_layout_id_ = sampler_id;
  }
  uint64_t texture_binding_layout_id() const { return texture_binding_layout_id_; }
  uint64_t sampler_binding_layout_id() const { return sampler_binding_layout_id_; }

 protected:
  std::unique_ptr<Translation> CreateTranslationInstance(uint64_t modification) override;

 private:
  std::atomic_flag binding_layout_ids_set_;
  uint64_t texture_binding_layout_id_ = 0;
  uint64_t sampler_binding_layout_id_ = 0;
};

}  // namespace orvane::graphics::d3d12
