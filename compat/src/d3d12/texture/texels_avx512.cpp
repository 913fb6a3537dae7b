/*
 * Returns the table of kernels that this unit compiles for AVX-512.
 */
#include "texel_table.h"

namespace compat::d3d12 {

TexelFunctions Avx512Texels() {
  return kTexelFunctions;
}

}  // namespace compat::d3d12
