/*
 * Creates the translations of guest shaders and turns their DXBC into readable text. One half
 * comes straight from the D3D disassembler, the other by way of a conversion to DXIL and the DXC
 * tools, and the two are joined in host_disassembly_. A step that fails is logged with the hash of
 * the microcode and leaves its half empty, without harm to the other.
 */
#include <combaseapi.h>
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/shader/d3d12_shader.h>
#include <wrl/client.h>

namespace orvane::graphics::d3d12 {

using Microsoft::WRL::ComPtr;

namespace {

// Some tools count the NUL after their text, others do not.
std::string ToText(const void* text, size_t size) {
  const std::string_view whole(static_cast<const char*>(text), size);
  // Without a NUL, find gives npos and substr keeps the whole text. Three bytes of "ab" with its
  // NUL and two bytes without it both become "ab".
  return std::string(whole.substr(0, whole.find('\0')));
}

}  // namespace

std::unique_ptr<Shader::Translation> D3D12Shader::CreateTranslationInstance(uint64_t modification) {
  return std::make_unique<D3D12Translation>(*this, modification);
}

// Replaces the former disassembly, with an empty text too. A null d3d_disassemble is logged as a
// failure if DXBC is wanted, whereas one missing DXIL tool quietly leaves out that half.
void D3D12Shader::D3D12Translation::DisassembleDxbcAndDxil(pD3DDisassemble d3d_disassemble,
                                                           bool disassemble_dxbc,
                                                           IDxbcConverter* dxbc_converter,
                                                           IDxcUtils* dxc_utils,
                                                           IDxcCompiler* dxc_compiler) {
  std::string text;
  if (disassemble_dxbc) {
    constexpr UINT kFlags =
        D3D_DISASM_ENABLE_INSTRUCTION_NUMBERING | D3D_DISASM_ENABLE_INSTRUCTION_OFFSET;
    ComPtr<ID3DBlob> blob;
    if (d3d_disassemble &&
        SUCCEEDED(d3d_disassemble(translated_binary().data(), translated_binary().size(), kFlags,
                                  nullptr, &blob))) {
      text = ToText(blob->GetBufferPointer(), blob->GetBufferSize());
    } else {
      log::Error(log::gpu_category(), "Failed to disassemble DXBC shader {:016X}",
                 shader().ucode_hash());
    }
  }
  if (dxbc_converter && dxc_utils && dxc_compiler) {
    const std::string dxil = DisassembleDxil(*dxbc_converter, *dxc_utils, *dxc_compiler);
    // The blank line is for separating two halves, so a lone one gets none.
    if (!text.empty() && !dxil.empty()) text += "\n\n";
    text += dxil;
  }
  host_disassembly_ = std::move(text);
}

std::string D3D12Shader::D3D12Translation::DisassembleDxil(IDxbcConverter& converter,
                                                           IDxcUtils& utils,
                                                           IDxcCompiler& compiler) const {
  const uint64_t hash = shader().ucode_hash();
  void* allocated = nullptr;
  UINT32 size = 0;
  const HRESULT result =
      converter.Convert(translated_binary().data(), static_cast<UINT32>(translated_binary().size()),
                        nullptr, &allocated, &size, nullptr);
  // Outlives the blob, which only refers to it.
  const std::unique_ptr<void, decltype(&CoTaskMemFree)> dxil(allocated, &CoTaskMemFree);
  // The memory got its owner before this check, so it is freed on the early returns as well.
  if (FAILED(result) || !dxil || !size) {
    log::Error(log::gpu_category(), "Failed to convert shader {:016X} to DXIL", hash);
    return {};
  }
  ComPtr<IDxcBlobEncoding> blob;
  if (FAILED(utils.CreateBlobFromPinned(dxil.get(), size, 0, &blob))) {
    log::Error(log::gpu_category(), "Failed to create a blob with DXIL shader {:016X}", hash);
    return {};
  }
  ComPtr<IDxcBlobEncoding> disassembly;
  if (FAILED(compiler.Disassemble(blob.Get(), &disassembly))) {
    log::Error(log::gpu_category(), "Failed to disassemble DXIL shader {:016X}", hash);
    return {};
  }
  ComPtr<IDxcBlobUtf8> text;
  // The encoding of the disassembly is left to the tools, hence the request for UTF-8 before the
  // bytes are read as text.
  if (FAILED(utils.GetBlobAsUtf8(disassembly.Get(), &text))) {
    log::Error(log::gpu_category(), "Failed to get DXIL shader {:016X} disassembly as UTF-8", hash);
    return {};
  }
  return ToText(text->GetStringPointer(), text->GetStringLength());
}

}  // namespace orvane::graphics::d3d12
