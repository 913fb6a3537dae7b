/*
 * Hands out kernels compiled in this unit, through a plain function.
 */
#include "sampling_kernel.h"

namespace compat::d3d12 {

TexelFunctions Avx2Texels() {
  return {Sample, QueryLevel, LoadTexels, PackTexels};
}

}  // namespace compat::d3d12
