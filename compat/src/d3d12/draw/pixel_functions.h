// The arithmetic before and after a pixel shader. The *_kernel.h here are compiled once for each
// instruction set, by pixel_functions_sse41.cpp and so on, with the same results bit for bit.
#pragma once

#include "blending.h"
#include "d3d12/shader/instruction_set.h"
#include "interpolation.h"

namespace compat::d3d12 {

struct PixelFunctions {
  void (*interpolate)(const InterpolationRequest& request);
  // `colors` are those of the target before, and the blended ones afterwards. Both have four
  // places.
  void (*blend)(const Blending& blending, const shader::Lanes* source, shader::LaneMask lanes,
                shader::Lanes* colors);
};

PixelFunctions Sse41PixelFunctions();
PixelFunctions Avx2PixelFunctions();
PixelFunctions Avx512PixelFunctions();

inline PixelFunctions PixelFunctionsOf(shader::InstructionSet set) {
  return FormFor(set, Sse41PixelFunctions, Avx2PixelFunctions, Avx512PixelFunctions)();
}
inline const PixelFunctions& BestPixelFunctions() {
  static const PixelFunctions functions = PixelFunctionsOf(shader::BestInstructionSet());
  return functions;
}

}  // namespace compat::d3d12
