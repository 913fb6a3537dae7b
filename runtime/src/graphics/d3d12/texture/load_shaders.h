// The compute shaders that turn guest texture data into rows of host texels: untiled, in the host's
// byte order and in a format that the host has. They are made when the texture cache is set up.
//
// A thread takes two neighbouring elements of one row of blocks, and writes whole elements of 16
// bytes. So the rows of the destination must have room for a whole number of threads.
#pragma once

#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

// The reserved ones have no shader on Direct3D 12.
enum class LoadShader : uint32_t {
  kCopy8bpb,
  kCopy16bpb,
  kCopy32bpb,
  kCopy64bpb,
  kCopy128bpb,
  kConvert1555,
  kConvert565,
  kConvert655,
  kConvert4444,
  kReserved9,
  kCopyCrY1CbY0,
  kDecompressCrY1CbY0,
  kCopyY1CrY0Cb,
  kDecompressY1CrY0Cb,
  kExpand111110,
  kExpand111110Snorm,
  kExpand101111,
  kExpand101111Snorm,
  kReserved18,
  kReserved19,
  kReserved20,
  kReserved21,
  kReserved22,
  kReserved23,
  kDecompressDxt1,
  kDecompressDxt23,
  kDecompressDxt45,
  kDecompressDxn,
  kDecodeDxt3a,
  kDecodeDxt3aAs1111,
  kReserved30,
  kDecompressDxt5a,
  kDecodeCtx1,
  kConvertDepth24,
  kConvertDepth24Float,
  kUnknown,
};
inline constexpr uint32_t kLoadShaderCount = static_cast<uint32_t>(LoadShader::kUnknown);

inline constexpr uint32_t kLoadThreadsPerGroupX = 4;
inline constexpr uint32_t kLoadThreadsPerGroupY = 32;

struct LoadShaderParams {
  uint32_t source_element_size_log2;
  uint32_t dest_element_size_log2;
  uint32_t bytes_per_host_block;  // Of one texel where blocks of 4x4 are decoded.
  uint32_t guest_blocks_per_thread_log2;
};

// The root constants.
struct LoadConstants {
  static constexpr uint32_t kTiledBit = 0, k3DBit = 1, kEndianShift = 2, kScaleXShift = 4,
                            kScaleYShift = 7;

  uint32_t is_tiled_3d_endian_scale;
  uint32_t guest_offset;         // Bytes into the source view.
  uint32_t guest_pitch_aligned;  // In blocks when tiled, else in bytes.
  uint32_t guest_z_stride_block_rows_aligned;
  uint32_t size_blocks[3];  // With the scale.
  uint32_t host_offset;
  uint32_t host_pitch;
  uint32_t height_texels;
};

// False for kUnknown too.
bool HasLoadShader(LoadShader shader, bool scaled);
// These two only for a shader that exists.
const LoadShaderParams& GetLoadShaderParams(LoadShader shader);
std::vector<uint8_t> CreateLoadShader(LoadShader shader, bool scaled);

}  // namespace orvane::graphics::d3d12
