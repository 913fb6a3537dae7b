/*
 * Gives callers the sampling and level query kernels in their SSE4.1 build.
 */
#include "sampling_kernel.h"

namespace compat::d3d12 {

SamplingFunctions Sse41Sampling() {
  return {Sample, QueryLevel};
}

}  // namespace compat::d3d12
