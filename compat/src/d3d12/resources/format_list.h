// All formats whose texels stand alone: the name, the format of its memory, what its numbers are,
// and where its components are. One list for everything that reads or writes texels.
#pragma once

#include <cstdint>

namespace compat::d3d12 {

// How the bits of a component are to be read. ClearColor goes by this: for kUint and kSint it
// converts the color to integers, for the others it passes the bits of the floats to the encoder.
// ClearDepthStencil takes kFloat to mean that depth fills 4 bytes rather than 3.
enum class Numbers : uint8_t {
  kTypeless,  // Memory only; views say what it holds.
  kUnorm,
  kSnorm,
  kFloat,
  kUint,
  kSint,
};

// Where one component lies in a texel. Bits are counted from the lowest of the first byte across
// all words, so bit 40 is bit 8 of the second 32-bit word.
struct Component {
  uint8_t first_bit = 0;
  uint8_t bits = 0;  // 0 when the format lacks it.
};

// Red, green, blue, alpha. No component crosses the border of a 32-bit word.
struct Layout {
  // Indexed by meaning, not by place in memory: components[0] is red even where blue comes first.
  // Code such as ClearView can thus pair value i with component i for any order.
  Component components[4];
  // Can be more than the components add up to, as depth and stencil views leave part of the texel
  // undescribed.
  uint8_t size = 0;  // In bytes.
};

// Components one after the other from the lowest bit up, as wide as given.
constexpr Layout Rgba(uint8_t red, uint8_t green = 0, uint8_t blue = 0, uint8_t alpha = 0) {
  Layout layout;
  const uint8_t bits[4] = {red, green, blue, alpha};
  uint8_t next = 0;
  for (int i = 0; i < 4; ++i) {
    // A missing component gets position 0 instead of the running one, which for Rgba(32, 32, 32)
    // would already be past the end of the texel. Rgba(10, 10, 10, 2) gives the positions 0, 10,
    // 20 and 30.
    layout.components[i] = {bits[i] ? next : uint8_t{0}, bits[i]};
    next = static_cast<uint8_t>(next + bits[i]);
  }
  // The widths must add up to whole bytes, or the rest is lost. The largest sum in the list, 4 *
  // 32 = 128, still fits the 8 bits of next.
  layout.size = next / 8;
  return layout;
}
// Lets Rgba place the components with blue lowest, then swaps the first and third back into the
// order of Layout. Bgra(5, 6, 5, 0) puts blue at 0, green at 5 and red at 11, with no alpha and a
// size of 2 bytes.
constexpr Layout Bgra(uint8_t blue, uint8_t green, uint8_t red, uint8_t alpha) {
  const Layout layout = Rgba(blue, green, red, alpha);
  const Component* components = layout.components;
  return {{components[2], components[1], components[0], components[3]}, layout.size};
}
// Depth is in the lower bits, stencil above it.
constexpr Layout Depth(uint8_t bits, uint8_t size) {
  // Depth takes the place of red. The size is given because it doesn't follow from the bits: 24
  // bits of depth sit in 4 bytes, 32 bits beside a stencil in 8.
  return {{{0, bits}}, size};
}
// Stencil takes the place of green and red stays empty, so a clear of such a view uses the second
// value and ignores the first. Stencil(32, 8) is the lowest byte of the second word.
constexpr Layout Stencil(uint8_t first_bit, uint8_t size) {
  return {{{}, {first_bit, 8}}, size};
}

// X is a macro of the user's that takes four arguments and is expanded once for each row. Rows
// with the same second entry are different readings of the same memory: D32_FLOAT, R32_FLOAT,
// R32_UINT and R32_SINT all share R32_TYPELESS. The 16-bit formats that begin with B name
// themselves there, as they have no typeless form. Where depth and stencil share a texel, the row
// of the whole format describes depth alone, and the stencil is reached through a row of its own,
// such as X24_TYPELESS_G8_UINT.
#define COMPAT_TEXEL_FORMATS(X)                                              \
  X(R32G32B32A32_FLOAT, R32G32B32A32_TYPELESS, kFloat, Rgba(32, 32, 32, 32)) \
  X(R32G32B32A32_UINT, R32G32B32A32_TYPELESS, kUint, Rgba(32, 32, 32, 32))   \
  X(R32G32B32A32_SINT, R32G32B32A32_TYPELESS, kSint, Rgba(32, 32, 32, 32))   \
  X(R32G32B32_FLOAT, R32G32B32_TYPELESS, kFloat, Rgba(32, 32, 32))           \
  X(R16G16B16A16_FLOAT, R16G16B16A16_TYPELESS, kFloat, Rgba(16, 16, 16, 16)) \
  X(R16G16B16A16_UNORM, R16G16B16A16_TYPELESS, kUnorm, Rgba(16, 16, 16, 16)) \
  X(R16G16B16A16_UINT, R16G16B16A16_TYPELESS, kUint, Rgba(16, 16, 16, 16))   \
  X(R16G16B16A16_SNORM, R16G16B16A16_TYPELESS, kSnorm, Rgba(16, 16, 16, 16)) \
  X(R16G16B16A16_SINT, R16G16B16A16_TYPELESS, kSint, Rgba(16, 16, 16, 16))   \
  X(R32G32_FLOAT, R32G32_TYPELESS, kFloat, Rgba(32, 32))                     \
  X(R32G32_UINT, R32G32_TYPELESS, kUint, Rgba(32, 32))                       \
  X(R32G32_SINT, R32G32_TYPELESS, kSint, Rgba(32, 32))                       \
  X(R10G10B10A2_UNORM, R10G10B10A2_TYPELESS, kUnorm, Rgba(10, 10, 10, 2))    \
  X(R10G10B10A2_UINT, R10G10B10A2_TYPELESS, kUint, Rgba(10, 10, 10, 2))      \
  X(R8G8B8A8_UNORM, R8G8B8A8_TYPELESS, kUnorm, Rgba(8, 8, 8, 8))             \
  X(R8G8B8A8_UINT, R8G8B8A8_TYPELESS, kUint, Rgba(8, 8, 8, 8))               \
  X(R8G8B8A8_SNORM, R8G8B8A8_TYPELESS, kSnorm, Rgba(8, 8, 8, 8))             \
  X(R8G8B8A8_SINT, R8G8B8A8_TYPELESS, kSint, Rgba(8, 8, 8, 8))               \
  X(R16G16_FLOAT, R16G16_TYPELESS, kFloat, Rgba(16, 16))                     \
  X(R16G16_UNORM, R16G16_TYPELESS, kUnorm, Rgba(16, 16))                     \
  X(R16G16_UINT, R16G16_TYPELESS, kUint, Rgba(16, 16))                       \
  X(R16G16_SNORM, R16G16_TYPELESS, kSnorm, Rgba(16, 16))                     \
  X(R16G16_SINT, R16G16_TYPELESS, kSint, Rgba(16, 16))                       \
  X(D32_FLOAT, R32_TYPELESS, kFloat, Rgba(32))                               \
  X(R32_FLOAT, R32_TYPELESS, kFloat, Rgba(32))                               \
  X(R32_UINT, R32_TYPELESS, kUint, Rgba(32))                                 \
  X(R32_SINT, R32_TYPELESS, kSint, Rgba(32))                                 \
  X(R8G8_UNORM, R8G8_TYPELESS, kUnorm, Rgba(8, 8))                           \
  X(R8G8_UINT, R8G8_TYPELESS, kUint, Rgba(8, 8))                             \
  X(R8G8_SNORM, R8G8_TYPELESS, kSnorm, Rgba(8, 8))                           \
  X(R8G8_SINT, R8G8_TYPELESS, kSint, Rgba(8, 8))                             \
  X(R16_FLOAT, R16_TYPELESS, kFloat, Rgba(16))                               \
  X(R16_UNORM, R16_TYPELESS, kUnorm, Rgba(16))                               \
  X(R16_UINT, R16_TYPELESS, kUint, Rgba(16))                                 \
  X(R16_SNORM, R16_TYPELESS, kSnorm, Rgba(16))                               \
  X(R16_SINT, R16_TYPELESS, kSint, Rgba(16))                                 \
  X(R8_UNORM, R8_TYPELESS, kUnorm, Rgba(8))                                  \
  X(R8_UINT, R8_TYPELESS, kUint, Rgba(8))                                    \
  X(R8_SNORM, R8_TYPELESS, kSnorm, Rgba(8))                                  \
  X(R8_SINT, R8_TYPELESS, kSint, Rgba(8))                                    \
  X(B5G6R5_UNORM, B5G6R5_UNORM, kUnorm, Bgra(5, 6, 5, 0))                    \
  X(B5G5R5A1_UNORM, B5G5R5A1_UNORM, kUnorm, Bgra(5, 5, 5, 1))                \
  X(B4G4R4A4_UNORM, B4G4R4A4_UNORM, kUnorm, Bgra(4, 4, 4, 4))                \
  X(B8G8R8A8_UNORM, B8G8R8A8_TYPELESS, kUnorm, Bgra(8, 8, 8, 8))             \
  X(D24_UNORM_S8_UINT, R24G8_TYPELESS, kUnorm, Depth(24, 4))                 \
  X(R24_UNORM_X8_TYPELESS, R24G8_TYPELESS, kUnorm, Depth(24, 4))             \
  X(X24_TYPELESS_G8_UINT, R24G8_TYPELESS, kUint, Stencil(24, 4))             \
  X(D32_FLOAT_S8X24_UINT, R32G8X24_TYPELESS, kFloat, Depth(32, 8))           \
  X(R32_FLOAT_X8X24_TYPELESS, R32G8X24_TYPELESS, kFloat, Depth(32, 8))       \
  X(X32_TYPELESS_G8X24_UINT, R32G8X24_TYPELESS, kUint, Stencil(32, 8))

// Memory that only has a size.
#define COMPAT_TYPELESS_FORMATS(X) \
  X(R32G32B32A32_TYPELESS, 16)     \
  X(R16G16B16A16_TYPELESS, 8)      \
  X(R32G32_TYPELESS, 8)            \
  X(R32G8X24_TYPELESS, 8)          \
  X(R10G10B10A2_TYPELESS, 4)       \
  X(R8G8B8A8_TYPELESS, 4)          \
  X(B8G8R8A8_TYPELESS, 4)          \
  X(R16G16_TYPELESS, 4)            \
  X(R32_TYPELESS, 4)               \
  X(R24G8_TYPELESS, 4)             \
  X(R8G8_TYPELESS, 2)              \
  X(R16_TYPELESS, 2)               \
  X(R8_TYPELESS, 1)

// Width, height and bytes of a block, and how its texels are read once it is unpacked.
#define COMPAT_BLOCK_FORMATS(X)               \
  X(R8G8_B8G8_UNORM, 2, 1, 4, R8G8B8A8_UNORM) \
  X(G8R8_G8B8_UNORM, 2, 1, 4, R8G8B8A8_UNORM) \
  X(BC1_UNORM, 4, 4, 8, R8G8B8A8_UNORM)       \
  X(BC2_UNORM, 4, 4, 16, R8G8B8A8_UNORM)      \
  X(BC3_UNORM, 4, 4, 16, R8G8B8A8_UNORM)      \
  X(BC4_UNORM, 4, 4, 8, R16_UNORM)            \
  X(BC5_UNORM, 4, 4, 16, R16G16_UNORM)

}  // namespace compat::d3d12
