// Unpacks texels that are stored in blocks.
#pragma once

#include <dxgiformat.h>

#include <cstddef>
#include <cstdint>

namespace compat::d3d12 {

// Writes the block's rows, `pitch` bytes apart, in the format's unpacked form. Values between two
// others are rounded to the nearest that it holds.
using UnpackBlock = void (*)(const uint8_t* block, uint8_t* texels, size_t pitch);

UnpackBlock FindUnpackBlock(DXGI_FORMAT format);

}  // namespace compat::d3d12
