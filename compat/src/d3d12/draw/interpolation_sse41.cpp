/*
 * Passes a request to the interpolation kernel under a name of its own.
 */
#include "interpolation_kernel.h"

namespace compat::d3d12 {

void InterpolateWithSse41(const InterpolationRequest& request) {
  Interpolate(request);
}

}  // namespace compat::d3d12
