// The shader tools' library, as far as programs look for it: to list their shaders.
#include <compat/shader.h>
#include <d3dcompiler.h>

#include <span>

#include "d3d12/blob.h"
#include "kernel/process/modules.h"

namespace compat::d3d12 {
namespace {

HRESULT Disassemble(LPCVOID code, SIZE_T size, UINT, LPCSTR comment, ID3DBlob** text) {
  if (!code || !text) return E_INVALIDARG;
  std::string listing = comment ? comment : "";
  listing += DisassembleShader({static_cast<const uint8_t*>(code), size});
  *text = new Blob(std::move(listing));
  return S_OK;
}

const BuiltInModule module("D3DCompiler_47.dll", {{"D3DDisassemble", &Disassemble}});

}  // namespace
}  // namespace compat::d3d12
