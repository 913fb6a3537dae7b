#include "sampling_kernel.h"

namespace compat::d3d12 {

TexelFunctions Sse41Texels() {
  return {Sample, QueryLevel, LoadTexels, PackTexels};
}

}  // namespace compat::d3d12
