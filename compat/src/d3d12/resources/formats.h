// The layouts of texels and elements that the device knows: their sizes, and how their bits become
// the four components that shaders see, and back.
#pragma once

#include <dxgiformat.h>

#include <cstdint>

#include "format_list.h"

namespace compat::d3d12 {

// Components are the bits of floats, or integers. Those that a format lacks read as 0, the last as
// 1.
using Components = uint32_t[4];
using Decode = void (*)(const uint8_t* texel, Components components);
using Encode = void (*)(const Components components, uint8_t* texel);

struct Format {
  const char* name = nullptr;
  DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
  // Formats that may be views of the same memory share it; it is the typeless one where there is
  // one.
  DXGI_FORMAT family = DXGI_FORMAT_UNKNOWN;
  Numbers numbers = Numbers::kTypeless;
  // Texels may come in blocks, which are read as another format once they are unpacked.
  uint8_t block_width = 1;
  uint8_t block_height = 1;
  uint8_t block_size = 0;  // In bytes; without blocks, that of a texel.
  DXGI_FORMAT unpacked = DXGI_FORMAT_UNKNOWN;
  Layout layout;
  Decode decode = nullptr;  // Typeless formats and blocks have neither.
  Encode encode = nullptr;

  bool is_block() const { return unpacked != DXGI_FORMAT_UNKNOWN; }
  bool is_integer() const { return numbers == Numbers::kUint || numbers == Numbers::kSint; }
};

// Null for formats that the device does not know.
const Format* FindFormat(DXGI_FORMAT format);

// For messages.
const char* FormatName(DXGI_FORMAT format);

}  // namespace compat::d3d12
