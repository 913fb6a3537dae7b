/*
 * Returns the table of kernels that this unit compiles for SSE4.1.
 */
#include "texel_table.h"

namespace compat::d3d12 {

TexelFunctions Sse41Texels() {
  return kTexelFunctions;
}

}  // namespace compat::d3d12
