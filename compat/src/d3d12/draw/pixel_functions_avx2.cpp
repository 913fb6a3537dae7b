/*
 * Pairs the interpolation and blending kernels in the order of PixelFunctions.
 */
#include "blending_kernel.h"
#include "interpolation_kernel.h"
#include "pixel_functions.h"

namespace compat::d3d12 {

PixelFunctions Avx2PixelFunctions() {
  return {Interpolate, Blend};
}

}  // namespace compat::d3d12
