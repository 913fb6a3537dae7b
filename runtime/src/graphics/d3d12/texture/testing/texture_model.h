// For tests: what the host's copy of a guest texture must hold, worked out texel by texel. It
// shares no code with the load shaders; for BC1 to BC5 it asks an outside decoder.
#pragma once

#include <orvane/graphics/pipeline/texture/texture_key.h>
#include <orvane/graphics/util/texture_util.h>

#include <cstdint>
#include <random>
#include <span>
#include <string>
#include <vector>

namespace orvane::graphics::d3d12 {

using Bytes = std::vector<uint8_t>;

// One subresource, without padding. A unit is a texel, or a block where the host keeps those.
struct LevelImage {
  std::span<const uint8_t> unit(uint32_t x, uint32_t y, uint32_t z) const {
    return std::span(bytes).subspan(((z * height + y) * width + x) * unit_bytes, unit_bytes);
  }
  uint32_t unit_bytes, width, height, depth;
  Bytes bytes;
};

class TextureModel {
 public:
  struct Options {
    bool unaligned_block_textures = true;
    uint32_t scale_x = 1, scale_y = 1;
  };

  // With random data.
  TextureModel(TextureKey key, const Options& options, std::mt19937& random);
  // Of any format but BC1 to BC5.
  TextureModel(TextureKey key, const Options& options, Bytes base, Bytes mips);

  // As they lie in guest memory or, with a scale, in scaled memory.
  const Bytes& base() const { return base_; }
  const Bytes& mips() const { return mips_; }

  // With a scale, an odd level may lack the host's last columns or rows, which have no guest data.
  LevelImage Level(uint32_t level, uint32_t layer) const;
  // Empty when the images, in the order of the subresources, are right.
  std::string FindDifference(const std::vector<LevelImage>& subresources) const;

 private:
  Bytes MakeData(uint32_t guest_size, std::mt19937& random) const;
  size_t Unswapped(size_t address) const;
  size_t BlockAddress(uint32_t level, uint32_t layer, uint32_t x, uint32_t y, uint32_t z) const;
  void AppendHostUnit(const uint8_t* block, uint32_t texel, Bytes& out) const;

  TextureKey key_;
  Options options_;
  texture_util::GuestTextureLayout layout_;
  const xenos::FormatInfo& format_;
  uint32_t block_bytes_;
  bool keeps_blocks_;
  Bytes base_, mips_;
};

}  // namespace orvane::graphics::d3d12
