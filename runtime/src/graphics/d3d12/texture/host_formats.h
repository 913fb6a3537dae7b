// The Direct3D format, the views and the load shader of each guest texture format.
#pragma once

#include <dxgiformat.h>
#include <orvane/graphics/pipeline/texture/texture_key.h>

#include "graphics/d3d12/texture/load_shaders.h"

namespace orvane::graphics::d3d12 {

// DXGI_FORMAT_UNKNOWN and LoadShader::kUnknown stand for what the host does not have.
struct HostFormatInfo {
  bool has_signed_copy() const { return signed_load_shader != LoadShader::kUnknown; }

  uint32_t swizzle;  // The host's component for each of the guest's.
  DXGI_FORMAT resource_format = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT unsigned_format = DXGI_FORMAT_UNKNOWN;
  LoadShader load_shader = LoadShader::kUnknown;
  DXGI_FORMAT signed_format = DXGI_FORMAT_UNKNOWN;
  LoadShader signed_load_shader = LoadShader::kUnknown;  // When the signed view needs other data.
  // The resource keeps the guest's blocks. Sizes that are not a multiple of them need what follows.
  bool block_aligned = false;
  DXGI_FORMAT decompressed_format = DXGI_FORMAT_UNKNOWN;
  LoadShader decompress_load_shader = LoadShader::kUnknown;
};

const HostFormatInfo& GetHostFormatInfo(xenos::TextureFormat format);

// What one texture is on one device.
class HostFormat {
 public:
  HostFormat(TextureKey key, bool unaligned_block_textures);

  bool NeedsDecompression() const { return decompressed_; }
  DXGI_FORMAT GetResourceFormat() const;
  DXGI_FORMAT GetUnsignedViewFormat() const;
  DXGI_FORMAT GetSignedViewFormat() const { return info_.signed_format; }
  LoadShader GetLoadShaderIndex() const;
  bool keeps_blocks() const { return info_.block_aligned && !decompressed_; }

 private:
  const HostFormatInfo& info_;
  bool signed_copy_;
  bool decompressed_;
};

}  // namespace orvane::graphics::d3d12
