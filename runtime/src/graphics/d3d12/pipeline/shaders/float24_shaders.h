// Pixel shaders for draws that have none of their own, where depth has to lose the precision that
// the guest's 24-bit floats lack. The host's depth is half the guest's. Stateless.
#pragma once

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

std::vector<uint8_t> WriteFloat24TruncatingPixelShader();
std::vector<uint8_t> WriteFloat24RoundingPixelShader();

}  // namespace orvane::graphics::d3d12
