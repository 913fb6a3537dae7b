/*
 * Decides how a guest texture is held on the host: the DXGI formats of its resource and views, the
 * order of its components and the shader that loads it. A constant table has a row for each guest
 * format, found by the format's number, and the build fails if the rows are out of order.
 * HostFormat joins a row with a texture's key, and settles at construction whether a block format
 * keeps its blocks or is decompressed. Its getters then choose between the two sets of values, so
 * resource, view and shader agree.
 */
#include "graphics/d3d12/texture/host_formats.h"

#include <iterator>

namespace orvane::graphics::d3d12 {

namespace {

using enum LoadShader;
using enum xenos::TextureFormat;

// Packs four component numbers at three bits each, x lowest, so every argument must be below 8.
// Swizzle(0, 2, 1, 1) is 0 + 16 + 64 + 512 = 592.
constexpr uint32_t Swizzle(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  return x | y << 3 | z << 6 | w << 9;
}
// Position is the guest's component and value the host's that holds it. Formats with fewer than
// four components repeat the last one. kRBGG serves a host format whose second and third
// components are swapped against the guest's.
constexpr uint32_t kRRRR = Swizzle(0, 0, 0, 0), kRGGG = Swizzle(0, 1, 1, 1);
constexpr uint32_t kRGBB = Swizzle(0, 1, 2, 2), kRBGG = Swizzle(0, 2, 1, 1);
constexpr uint32_t kRGBA = Swizzle(0, 1, 2, 3);

// Resource and view share one typed format. The signed fields keep their defaults, so signed reads
// of such a format are unsupported, as the cache test expects of k_5_6_5.
constexpr HostFormatInfo UnsignedOnly(uint32_t swizzle, DXGI_FORMAT format, LoadShader shader) {
  return {swizzle, format, format, shader};
}
// Gives the same format for signed reads as for unsigned ones, since a float carries its sign
// either way.
constexpr HostFormatInfo Floats(uint32_t swizzle, DXGI_FORMAT format, LoadShader shader) {
  return {swizzle, format, format, shader, format};
}
// Only rows made here set block_aligned, and without it HostFormat never turns to the decompressed
// format and shader. Both must therefore be given together.
constexpr HostFormatInfo Blocks(uint32_t swizzle, DXGI_FORMAT format, LoadShader shader,
                                DXGI_FORMAT decompressed_format, LoadShader decompress_shader) {
  HostFormatInfo info = UnsignedOnly(swizzle, format, shader);
  info.block_aligned = true;
  info.decompressed_format = decompressed_format;
  info.decompress_load_shader = decompress_shader;
  return info;
}

// The guest format is there for RowsAreInOrder; the lookup goes by position and does not read it.
struct Row {
  xenos::TextureFormat guest;
  HostFormatInfo host;
};
// A row with nothing but a swizzle has no host format. Typeless resources allow views of different
// types on the same texels. The 10_11_11 and 11_11_10 rows name a second shader, because signed
// values expand to different bits and need a copy of their own. DXT3A and CTX1 are decoded into
// plain texels on every load, so they are not block rows.
constexpr Row kHostFormats[] = {
    {k_1_REVERSE, {kRRRR}},
    {k_1, {kRRRR}},
    {k_8, {kRRRR, DXGI_FORMAT_R8_TYPELESS, DXGI_FORMAT_R8_UNORM, kCopy8bpb, DXGI_FORMAT_R8_SNORM}},
    {k_1_5_5_5, UnsignedOnly(kRGBA, DXGI_FORMAT_B5G5R5A1_UNORM, kConvert1555)},
    {k_5_6_5, UnsignedOnly(kRGBB, DXGI_FORMAT_B5G6R5_UNORM, kConvert565)},
    {k_6_5_5, UnsignedOnly(kRBGG, DXGI_FORMAT_B5G6R5_UNORM, kConvert655)},
    {k_8_8_8_8,
     {kRGBA, DXGI_FORMAT_R8G8B8A8_TYPELESS, DXGI_FORMAT_R8G8B8A8_UNORM, kCopy32bpb,
      DXGI_FORMAT_R8G8B8A8_SNORM}},
    {k_2_10_10_10,
     {kRGBA, DXGI_FORMAT_R10G10B10A2_TYPELESS, DXGI_FORMAT_R10G10B10A2_UNORM, kCopy32bpb}},
    {k_8_A,
     {kRRRR, DXGI_FORMAT_R8_TYPELESS, DXGI_FORMAT_R8_UNORM, kCopy8bpb, DXGI_FORMAT_R8_SNORM}},
    {k_8_B, {kRRRR}},
    {k_8_8,
     {kRGGG, DXGI_FORMAT_R8G8_TYPELESS, DXGI_FORMAT_R8G8_UNORM, kCopy16bpb,
      DXGI_FORMAT_R8G8_SNORM}},
    {k_Cr_Y1_Cb_Y0_REP, Blocks(kRGBB, DXGI_FORMAT_G8R8_G8B8_UNORM, kCopyCrY1CbY0,
                               DXGI_FORMAT_R8G8B8A8_UNORM, kDecompressCrY1CbY0)},
    {k_Y1_Cr_Y0_Cb_REP, Blocks(kRGBB, DXGI_FORMAT_R8G8_B8G8_UNORM, kCopyY1CrY0Cb,
                               DXGI_FORMAT_R8G8B8A8_UNORM, kDecompressY1CrY0Cb)},
    {k_16_16_EDRAM, {kRGGG}},
    {k_8_8_8_8_A, {kRGBA}},
    {k_4_4_4_4, UnsignedOnly(kRGBA, DXGI_FORMAT_B4G4R4A4_UNORM, kConvert4444)},
    {k_10_11_11,
     {kRGBB, DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM, kExpand101111,
      DXGI_FORMAT_R16G16B16A16_SNORM, kExpand101111Snorm}},
    {k_11_11_10,
     {kRGBB, DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM, kExpand111110,
      DXGI_FORMAT_R16G16B16A16_SNORM, kExpand111110Snorm}},
    {k_DXT1,
     Blocks(kRGBA, DXGI_FORMAT_BC1_UNORM, kCopy64bpb, DXGI_FORMAT_R8G8B8A8_UNORM, kDecompressDxt1)},
    {k_DXT2_3, Blocks(kRGBA, DXGI_FORMAT_BC2_UNORM, kCopy128bpb, DXGI_FORMAT_R8G8B8A8_UNORM,
                      kDecompressDxt23)},
    {k_DXT4_5, Blocks(kRGBA, DXGI_FORMAT_BC3_UNORM, kCopy128bpb, DXGI_FORMAT_R8G8B8A8_UNORM,
                      kDecompressDxt45)},
    {k_16_16_16_16_EDRAM, {kRGBA}},
    {k_24_8, Floats(kRRRR, DXGI_FORMAT_R32_FLOAT, kConvertDepth24)},
    {k_24_8_FLOAT, Floats(kRRRR, DXGI_FORMAT_R32_FLOAT, kConvertDepth24Float)},
    {k_16,
     {kRRRR, DXGI_FORMAT_R16_TYPELESS, DXGI_FORMAT_R16_UNORM, kCopy16bpb, DXGI_FORMAT_R16_SNORM}},
    {k_16_16,
     {kRGGG, DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_UNORM, kCopy32bpb,
      DXGI_FORMAT_R16G16_SNORM}},
    {k_16_16_16_16,
     {kRGBA, DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM, kCopy64bpb,
      DXGI_FORMAT_R16G16B16A16_SNORM}},
    {k_16_EXPAND, Floats(kRRRR, DXGI_FORMAT_R16_FLOAT, kCopy16bpb)},
    {k_16_16_EXPAND, Floats(kRGGG, DXGI_FORMAT_R16G16_FLOAT, kCopy32bpb)},
    {k_16_16_16_16_EXPAND, Floats(kRGBA, DXGI_FORMAT_R16G16B16A16_FLOAT, kCopy64bpb)},
    {k_16_FLOAT, Floats(kRRRR, DXGI_FORMAT_R16_FLOAT, kCopy16bpb)},
    {k_16_16_FLOAT, Floats(kRGGG, DXGI_FORMAT_R16G16_FLOAT, kCopy32bpb)},
    {k_16_16_16_16_FLOAT, Floats(kRGBA, DXGI_FORMAT_R16G16B16A16_FLOAT, kCopy64bpb)},
    {k_32, {kRRRR}},
    {k_32_32, {kRGGG}},
    {k_32_32_32_32, {kRGBA}},
    {k_32_FLOAT, Floats(kRRRR, DXGI_FORMAT_R32_FLOAT, kCopy32bpb)},
    {k_32_32_FLOAT, Floats(kRGGG, DXGI_FORMAT_R32G32_FLOAT, kCopy64bpb)},
    {k_32_32_32_32_FLOAT, Floats(kRGBA, DXGI_FORMAT_R32G32B32A32_FLOAT, kCopy128bpb)},
    {k_32_AS_8, {kRRRR}},
    {k_32_AS_8_8, {kRGGG}},
    {k_16_MPEG, {kRRRR}},
    {k_16_16_MPEG, {kRGGG}},
    {k_8_INTERLACED, {kRRRR}},
    {k_32_AS_8_INTERLACED, {kRRRR}},
    {k_32_AS_8_8_INTERLACED, {kRGGG}},
    {k_16_INTERLACED, {kRRRR}},
    {k_16_MPEG_INTERLACED, {kRRRR}},
    {k_16_16_MPEG_INTERLACED, {kRGGG}},
    {k_DXN,
     Blocks(kRGGG, DXGI_FORMAT_BC5_UNORM, kCopy128bpb, DXGI_FORMAT_R8G8_UNORM, kDecompressDxn)},
    {k_8_8_8_8_AS_16_16_16_16,
     {kRGBA, DXGI_FORMAT_R8G8B8A8_TYPELESS, DXGI_FORMAT_R8G8B8A8_UNORM, kCopy32bpb,
      DXGI_FORMAT_R8G8B8A8_SNORM}},
    {k_DXT1_AS_16_16_16_16,
     Blocks(kRGBA, DXGI_FORMAT_BC1_UNORM, kCopy64bpb, DXGI_FORMAT_R8G8B8A8_UNORM, kDecompressDxt1)},
    {k_DXT2_3_AS_16_16_16_16, Blocks(kRGBA, DXGI_FORMAT_BC2_UNORM, kCopy128bpb,
                                     DXGI_FORMAT_R8G8B8A8_UNORM, kDecompressDxt23)},
    {k_DXT4_5_AS_16_16_16_16, Blocks(kRGBA, DXGI_FORMAT_BC3_UNORM, kCopy128bpb,
                                     DXGI_FORMAT_R8G8B8A8_UNORM, kDecompressDxt45)},
    {k_2_10_10_10_AS_16_16_16_16, UnsignedOnly(kRGBA, DXGI_FORMAT_R10G10B10A2_UNORM, kCopy32bpb)},
    {k_10_11_11_AS_16_16_16_16,
     {kRGBB, DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM, kExpand101111,
      DXGI_FORMAT_R16G16B16A16_SNORM, kExpand101111Snorm}},
    {k_11_11_10_AS_16_16_16_16,
     {kRGBB, DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM, kExpand111110,
      DXGI_FORMAT_R16G16B16A16_SNORM, kExpand111110Snorm}},
    {k_32_32_32_FLOAT, {kRGBB}},
    {k_DXT3A, UnsignedOnly(kRRRR, DXGI_FORMAT_R8_UNORM, kDecodeDxt3a)},
    {k_DXT5A,
     Blocks(kRRRR, DXGI_FORMAT_BC4_UNORM, kCopy64bpb, DXGI_FORMAT_R8_UNORM, kDecompressDxt5a)},
    {k_CTX1, UnsignedOnly(kRGGG, DXGI_FORMAT_R8G8_UNORM, kDecodeCtx1)},
    {k_DXT3A_AS_1_1_1_1, UnsignedOnly(kRGBA, DXGI_FORMAT_B4G4R4A4_UNORM, kDecodeDxt3aAs1111)},
    {k_8_8_8_8_GAMMA_EDRAM, {kRGBA}},
    {k_2_10_10_10_FLOAT_EDRAM, {kRGBA}},
};

// Compares each row's guest format with its index and also asks for 64 rows, so a missing row at
// the end is noticed too.
constexpr bool RowsAreInOrder() {
  for (uint32_t i = 0; i < std::size(kHostFormats); ++i) {
    if (kHostFormats[i].guest != xenos::TextureFormat{i}) return false;
  }
  return std::size(kHostFormats) == 64;
}
// A row moved, doubled or left out stops the build here, instead of giving later formats their
// neighbour's data.
static_assert(RowsAreInOrder());

// Whether the size can stay in blocks on the host. With 4 by 4 blocks, a width of 30 leaves 2 over
// and does not fit, unless the device takes unaligned block textures. That exception covers 4 by 4
// blocks alone; other block sizes must divide the width and height exactly.
bool FitsBlocks(TextureKey key, bool unaligned_block_textures) {
  const xenos::FormatInfo& format = key.format_info();
  if (unaligned_block_textures && format.block_width == 4 && format.block_height == 4) return true;
  return key.width() % format.block_width == 0 && key.height() % format.block_height == 0;
}

}  // namespace

// The format's number must be below 64, as it is used directly as the index. The reference is to
// constant data and stays valid throughout.
const HostFormatInfo& GetHostFormatInfo(xenos::TextureFormat format) {
  return kHostFormats[static_cast<uint32_t>(format)].host;
}

// decompressed_ is worked out from info_, so info_ has to be declared before it in the class,
// whatever the order written here.
HostFormat::HostFormat(TextureKey key, bool unaligned_block_textures)
    : info_(GetHostFormatInfo(key.format)),
      signed_copy_(key.signed_copy),
      decompressed_(info_.block_aligned && !FitsBlocks(key, unaligned_block_textures)) {}

DXGI_FORMAT HostFormat::GetResourceFormat() const {
  return decompressed_ ? info_.decompressed_format : info_.resource_format;
}

// Differs from the resource format where that is typeless, since a view needs a type. A
// decompressed texture has one typed format for both.
DXGI_FORMAT HostFormat::GetUnsignedViewFormat() const {
  return decompressed_ ? info_.decompressed_format : info_.unsigned_format;
}

// The signed copy comes first, as its shader does not depend on decompression. For k_10_11_11 it
// gives kExpand101111Snorm, and kExpand101111 otherwise.
LoadShader HostFormat::GetLoadShaderIndex() const {
  if (signed_copy_) return info_.signed_load_shader;
  return decompressed_ ? info_.decompress_load_shader : info_.load_shader;
}

}  // namespace orvane::graphics::d3d12
