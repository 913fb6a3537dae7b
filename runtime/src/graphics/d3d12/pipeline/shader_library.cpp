/*
 * Keeps one D3D12Shader per microcode hash and translates it for the host. TranslateQueuedShader
 * serializes use of the shared tools, while threads with tools of their own call
 * TranslateAnalyzedShader directly. Both ways meet in the latter, which also assigns the layout
 * identifiers and makes the optional disassembly and dumps. The layout tables therefore have a
 * mutex of their own, whereas the shader map has none and must not be used from two threads at
 * once.
 */
#include "shader_library.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>
#include <orvane/platform/filesystem.h>
#include <xxhash.h>

#include <vector>

ORVANE_CVAR(bool, d3d12_dxbc_disasm, false, "GPU/D3D12", "Dump DXBC disassembly");
ORVANE_CVAR(bool, d3d12_dxbc_disasm_dxilconv, false, "GPU/D3D12",
            "Dump DXIL conversion disassembly");

namespace orvane::graphics::d3d12 {
namespace {

const char* NameOfStage(const Shader::Translation& translation) {
  constexpr const char* kVertexStages[] = {
      "vertex",
      "control-point-indexed line domain",
      "patch-indexed line domain",
      "control-point-indexed triangle domain",
      "patch-indexed triangle domain",
      "control-point-indexed quad domain",
      "patch-indexed quad domain",
  };
  if (translation.shader().is_pixel()) return "pixel";
  const size_t type =
      VertexShaderModification::FromBits(translation.modification()).host_vertex_shader_type;
  // A type beyond the table is named "vertex" instead of being read out of bounds.
  return kVertexStages[type < std::size(kVertexStages) ? type : 0];
}

template <typename Interface>
void CreateInstance(DxcCreateInstanceProc create, const GUID& class_id,
                    Microsoft::WRL::ComPtr<Interface>& object) {
  // A null entry point or a failed call leaves the object null. The HRESULT is dropped; Initialize
  // finds out what is missing by testing the pointers.
  if (create) create(class_id, IID_PPV_ARGS(&object));
}

}  // namespace

std::unique_ptr<DxbcShaderTranslator> MakeTranslator(const PipelineHost& host) {
  return std::make_unique<DxbcShaderTranslator>(
      host.vendor_id, host.bindless_resources_used, host.uses_interlock,
      !host.targets.gamma_render_target_as_unorm16, host.targets.msaa_2x_supported,
      host.targets.edram.scale_x, host.targets.edram.scale_y, host.has_graphics_debugger);
}

uint64_t HashMicrocode(std::span<const uint32_t> microcode) {
  // ShaderStorage checks its stored records with this same hash, so changing it makes ReadShaders
  // reject the records already written.
  return XXH3_64bits(microcode.data(), microcode.size_bytes());
}

void TranslationTools::CreateDxilTools(const PipelineHost& host) {
  if (!cvars::d3d12_dxbc_disasm_dxilconv()) return;
  CreateInstance(host.create_dxil_converter, CLSID_DxbcConverter, dxbc_converter);
  CreateInstance(host.create_dxc_object, CLSID_DxcUtils, dxc_utils);
  CreateInstance(host.create_dxc_object, CLSID_DxcCompiler, dxc_compiler);
}

void ShaderLibrary::Initialize() {
  if (!cvars::d3d12_dxbc_disasm_dxilconv()) return;
  shared_tools_.CreateDxilTools(host_);
  const auto expect = [](const IUnknown* tool, const char* name) {
    if (tool) return;
    log::Error(log::gpu_category(),
               "Failed to create {}, converted DXIL disassembly for debugging will be unavailable",
               name);
  };
  expect(shared_tools_.dxbc_converter.Get(), "DxbcConverter");
  expect(shared_tools_.dxc_utils.Get(), "DxcUtils");
  expect(shared_tools_.dxc_compiler.Get(), "DxcCompiler");
}

void ShaderLibrary::Shutdown() {
  // Identifiers start from 1 again after this, and what Load and Find returned dangles, so neither
  // may be kept across the call.
  sampler_layouts_.clear();
  texture_layouts_.clear();
  shaders_.clear();
  shared_tools_.dxc_compiler.Reset();
  shared_tools_.dxc_utils.Reset();
  shared_tools_.dxbc_converter.Reset();
}

D3D12Shader& ShaderLibrary::Load(ShaderType type, std::span<const uint32_t> microcode,
                                 uint64_t hash) {
  // The first call for a hash creates the slot empty. Later calls return the existing shader and
  // ignore the type and microcode passed. The unique_ptr keeps the returned reference valid when
  // the map rehashes.
  std::unique_ptr<D3D12Shader>& shader = shaders_[hash];
  if (!shader) {
    shader = std::make_unique<D3D12Shader>(type, hash, microcode.data(), microcode.size(),
                                           std::endian::big);
  }
  return *shader;
}

D3D12Shader* ShaderLibrary::Find(uint64_t hash) const {
  const auto found = shaders_.find(hash);
  return found == shaders_.end() ? nullptr : found->second.get();
}

ShaderLibrary::Result ShaderLibrary::TranslateQueuedShader(Shader::Translation& translation) {
  // Held for the whole translation, since the shared translator serves one thread at a time. A
  // thread that had to wait finds the work finished, layout identifiers included, and just reads
  // the verdict.
  std::lock_guard guard(translation_mutex_);
  if (translation.is_translated()) {
    return translation.is_valid() ? Result::kValid : Result::kFailedBefore;
  }
  return TranslateAnalyzedShader(shared_tools_, translation) ? Result::kValid : Result::kFailedNow;
}

bool ShaderLibrary::TranslateAnalyzedShader(TranslationTools& tools,
                                            Shader::Translation& translation) {
  auto& shader = static_cast<D3D12Shader&>(translation.shader());
  if (!tools.translator->TranslateAnalyzedShader(translation)) {
    log::Error(log::gpu_category(), "Shader {:016X} translation failed; marking as ignored",
               shader.ucode_hash());
    return false;
  }
  if (cvars::log_noisy()) {
    log::Debug(log::gpu_category(), "Generated {} shader ({}b) - hash {:016X}:\n{}\n",
               NameOfStage(translation), shader.ucode_dwords().size_bytes(), shader.ucode_hash(),
               shader.ucode_disassembly());
  }
  // The identifiers are kept on the shader, not on one translation of it, so another translation
  // of the same shader can skip this step.
  if (shader.StartSettingBindingLayoutIds()) SetBindingLayoutIds(shader);

  // The tools are passed on while the setting is on. If it was off when CreateDxilTools ran, the
  // pointers are null even then.
  const bool wants_dxil = cvars::d3d12_dxbc_disasm_dxilconv();
  static_cast<D3D12Shader::D3D12Translation&>(translation)
      .DisassembleDxbcAndDxil(host_.disassemble, cvars::d3d12_dxbc_disasm(),
                              wants_dxil ? tools.dxbc_converter.Get() : nullptr,
                              wants_dxil ? tools.dxc_utils.Get() : nullptr,
                              wants_dxil ? tools.dxc_compiler.Get() : nullptr);
  if (const std::string folder = cvars::dump_shaders(); !folder.empty()) {
    const char* const pixel_suffix = host_.uses_interlock ? "d3d12_rov" : "d3d12_rtv";
    translation.Dump(filesystem::PathFromUtf8(folder), shader.is_pixel() ? pixel_suffix : "d3d12");
  }
  return true;
}

uint64_t ShaderLibrary::IdentifyLayout(Layouts& layouts, std::span<const std::byte> bindings) {
  if (bindings.empty()) return 0;
  std::string key(reinterpret_cast<const char*>(bindings.data()), bindings.size());
  std::lock_guard guard(layouts_mutex_);
  // The first layout gets 1, the next new one 2, and a repeat of the first gets 1 again, because
  // try_emplace keeps an existing entry. Entries must not be erased singly, or a number still in
  // use would be given out twice.
  return layouts.try_emplace(std::move(key), layouts.size() + 1).first->second;
}

void ShaderLibrary::SetBindingLayoutIds(D3D12Shader& shader) {
  // A table of samplers differs from another by its length alone.
  uint64_t sampler_id = shader.host_sampler_bindings().size();
  // Without bindless resources, three samplers simply give 3. With them the descriptor indices
  // count, in order, so {5, 2} and {2, 5} get different identifiers. No samplers gives 0 either
  // way.
  if (host_.bindless_resources_used) {
    std::vector<uint32_t> indices;
    for (const HostSamplerBinding& binding : shader.host_sampler_bindings()) {
      indices.push_back(binding.bindless_descriptor_index);
    }
    sampler_id = IdentifyLayout(sampler_layouts_, std::as_bytes(std::span(indices)));
  }
  shader.SetBindingLayoutIds(
      IdentifyLayout(texture_layouts_, std::as_bytes(std::span(shader.host_texture_bindings()))),
      sampler_id);
}

}  // namespace orvane::graphics::d3d12
