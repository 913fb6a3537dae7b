// The functions of texels.h for one instruction set.
#pragma once

#include "sampling_kernel.h"
#include "transfer_kernel.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

inline constexpr TexelFunctions kTexelFunctions = {SampleLevel,  SampleGradient, QueryLevel,
                                                   LoadTexels,   StoreTexels,    PackTexels,
                                                   UnpackTexels, FindBufferLoad};

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
