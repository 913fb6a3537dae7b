// The shader tools' library, which programs load only if it is there.
#pragma once

#include "d3dcommon.h"

inline constexpr UINT D3D_DISASM_ENABLE_INSTRUCTION_NUMBERING = 4;
inline constexpr UINT D3D_DISASM_ENABLE_INSTRUCTION_OFFSET = 32;

using pD3DDisassemble = HRESULT (*)(LPCVOID code, SIZE_T size, UINT flags, LPCSTR comment,
                                    ID3DBlob** text);
