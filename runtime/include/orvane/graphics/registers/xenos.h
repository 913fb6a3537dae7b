// The numbers that the console's GPU gives a meaning to, in registers, fetch constants and packets.
// They come from the guest, so a value may be one that has no name here.
//
// Elsewhere: ShaderType, TextureDimension, TextureFilter, AnisoFilter and VertexFormat are with the
// microcode, the formats of render targets with their conversions. This header brings them along.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/graphics/registers/format_info.h>
#include <orvane/graphics/registers/microcode.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <bit>
#include <cstdint>

namespace orvane::graphics::xenos {

using Endian = ByteSwapMode;

// Between a word as the host loads or stores it and its value for the GPU, in either direction.
// kSwapBytesIn32 is for ordinary big-endian words.
constexpr uint32_t SwapWord(uint32_t word, Endian endian) {
  switch (endian) {
    case Endian::kSwapBytesIn16:
      return (word & 0x00FF00FF) << 8 | (word >> 8 & 0x00FF00FF);
    case Endian::kSwapBytesIn32:
      return ByteSwap(word);
    case Endian::kSwapHalvesIn32:
      return std::rotl(word, 16);
    default:
      return word;
  }
}

inline constexpr uint32_t kMaxColorRenderTargets = 4;
inline constexpr uint32_t kTextureFetchConstantCount = 32;
inline constexpr uint32_t kUserClipPlaneCount = 6;
// Of an index, its offset, its limits and the reset index, only these bits count.
inline constexpr uint32_t kVertexIndexMask = 0xFFFFFF;

// Primitives

enum class PrimitiveType : uint32_t {
  kNone = 0,
  kPointList = 1,
  kLineList = 2,
  kLineStrip = 3,
  kTriangleList = 4,
  kTriangleFan = 5,
  kTriangleStrip = 6,
  kTriangleWithFlags = 7,
  kRectangleList = 8,
  kLineLoop = 12,
  kQuadList = 13,
  kQuadStrip = 14,
  kPolygon = 15,
  // From here on the major mode is explicit. The three patches are patches only with tessellation.
  kLinePatch = 16,
  kTrianglePatch = 17,
  kQuadPatch = 18,
  k2DLineStrip = 21,
};

enum class SourceSelect : uint32_t { kIndexBuffer = 0, kImmediate = 1, kAutoIndex = 2 };
enum class IndexFormat : uint32_t { kInt16 = 0, kInt32 = 1 };
constexpr uint32_t GetIndexSize(IndexFormat format) {
  return format == IndexFormat::kInt16 ? 2 : 4;
}

enum class OutputPath : uint32_t { kVertexReuse = 0, kTessellation = 1 };
enum class TessellationMode : uint32_t { kDiscrete = 0, kContinuous = 1, kAdaptive = 2 };
enum class VertexExportMode : uint32_t { kPositionOnly = 0, kMultipass = 7 };

// Rasterization

enum class PolygonMode : uint32_t { kDisabled = 0, kDual = 1 };
enum class PolygonType : uint32_t { kPoints = 0, kLines = 1, kTriangles = 2 };
enum class SampleControl : uint32_t { kCentroids = 0, kCenters = 1, kCentroidsAndCenters = 2 };
// The number is the count's logarithm.
enum class MsaaSamples : uint32_t { k1X = 0, k2X = 1, k4X = 2 };

// Output

enum class EdramMode : uint32_t { kNoOperation = 0, kColorDepth = 4, kDepthOnly = 5, kCopy = 6 };

// One bit each for less, equal and greater.
enum class CompareFunction : uint32_t {
  kNever = 0,
  kLess = 1,
  kEqual = 2,
  kLessEqual = 3,
  kGreater = 4,
  kNotEqual = 5,
  kGreaterEqual = 6,
  kAlways = 7,
};

enum class StencilOp : uint32_t {
  kKeep = 0,
  kZero = 1,
  kReplace = 2,
  kIncrementClamp = 3,
  kDecrementClamp = 4,
  kInvert = 5,
  kIncrementWrap = 6,
  kDecrementWrap = 7,
};

enum class BlendFactor : uint32_t {
  kZero = 0,
  kOne = 1,
  kSrcColor = 4,
  kOneMinusSrcColor = 5,
  kSrcAlpha = 6,
  kOneMinusSrcAlpha = 7,
  kDestColor = 8,
  kOneMinusDestColor = 9,
  kDestAlpha = 10,
  kOneMinusDestAlpha = 11,
  kConstantColor = 12,
  kOneMinusConstantColor = 13,
  kConstantAlpha = 14,
  kOneMinusConstantAlpha = 15,
  kSrcAlphaSaturate = 16,
};

enum class BlendOp : uint32_t { kAdd = 0, kSubtract = 1, kMin = 2, kMax = 3, kReverseSubtract = 4 };

enum class CopyCommand : uint32_t { kRaw = 0, kConvert = 1 };
// One sample, or the average of several.
enum class CopySampleSelect : uint32_t { k0, k1, k2, k3, k01, k23, k0123 };

// Textures

enum class FetchConstantType : uint32_t {
  kInvalidTexture = 0,
  kInvalidVertex = 1,
  kTexture = 2,
  kVertex = 3,
};

enum class TextureSign : uint32_t { kUnsigned = 0, kSigned = 1, kUnsignedBiased = 2, kGamma = 3 };

enum class ClampMode : uint32_t {
  kRepeat = 0,
  kMirroredRepeat = 1,
  kClampToEdge = 2,
  kMirrorClampToEdge = 3,
  kClampToHalfway = 4,
  kMirrorClampToHalfway = 5,
  kClampToBorder = 6,
  kMirrorClampToBorder = 7,
};

enum class TextureFormat : uint32_t {
  k_1_REVERSE = 0,
  k_1 = 1,
  k_8 = 2,
  k_1_5_5_5 = 3,
  k_5_6_5 = 4,
  k_6_5_5 = 5,
  k_8_8_8_8 = 6,
  k_2_10_10_10 = 7,
  k_8_A = 8,
  k_8_B = 9,
  k_8_8 = 10,
  k_Cr_Y1_Cb_Y0_REP = 11,
  k_Y1_Cr_Y0_Cb_REP = 12,
  k_16_16_EDRAM = 13,
  k_8_8_8_8_A = 14,
  k_4_4_4_4 = 15,
  k_10_11_11 = 16,
  k_11_11_10 = 17,
  k_DXT1 = 18,
  k_DXT2_3 = 19,
  k_DXT4_5 = 20,
  k_16_16_16_16_EDRAM = 21,
  k_24_8 = 22,
  k_24_8_FLOAT = 23,
  k_16 = 24,
  k_16_16 = 25,
  k_16_16_16_16 = 26,
  k_16_EXPAND = 27,
  k_16_16_EXPAND = 28,
  k_16_16_16_16_EXPAND = 29,
  k_16_FLOAT = 30,
  k_16_16_FLOAT = 31,
  k_16_16_16_16_FLOAT = 32,
  k_32 = 33,
  k_32_32 = 34,
  k_32_32_32_32 = 35,
  k_32_FLOAT = 36,
  k_32_32_FLOAT = 37,
  k_32_32_32_32_FLOAT = 38,
  k_32_AS_8 = 39,
  k_32_AS_8_8 = 40,
  k_16_MPEG = 41,
  k_16_16_MPEG = 42,
  k_8_INTERLACED = 43,
  k_32_AS_8_INTERLACED = 44,
  k_32_AS_8_8_INTERLACED = 45,
  k_16_INTERLACED = 46,
  k_16_MPEG_INTERLACED = 47,
  k_16_16_MPEG_INTERLACED = 48,
  k_DXN = 49,
  k_8_8_8_8_AS_16_16_16_16 = 50,
  k_DXT1_AS_16_16_16_16 = 51,
  k_DXT2_3_AS_16_16_16_16 = 52,
  k_DXT4_5_AS_16_16_16_16 = 53,
  k_2_10_10_10_AS_16_16_16_16 = 54,
  k_10_11_11_AS_16_16_16_16 = 55,
  k_11_11_10_AS_16_16_16_16 = 56,
  k_32_32_32_FLOAT = 57,
  k_DXT3A = 58,
  k_DXT5A = 59,
  k_CTX1 = 60,
  k_DXT3A_AS_1_1_1_1 = 61,
  k_8_8_8_8_GAMMA_EDRAM = 62,
  k_2_10_10_10_FLOAT_EDRAM = 63,
};

inline const FormatInfo& GetFormatInfo(TextureFormat format) {
  return *FormatInfo::Get(static_cast<uint32_t>(format));
}

}  // namespace orvane::graphics::xenos
