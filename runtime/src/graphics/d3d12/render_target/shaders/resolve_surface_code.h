// Shader code that reads a resolve's ResolveEdramDesc and ResolveCoordinates, and finds the samples
// of its rectangle in the EDRAM buffer. Pixels and samples are the host's; pairs are x and y.
#pragma once

#include <orvane/dxbc/shader_writer.h>

namespace orvane::graphics::d3d12 {

using dxbc::Bool;
using dxbc::Float;
using dxbc::ShaderWriter;
using dxbc::UInt;

inline Bool IsBitSet(const UInt& word, uint32_t bit) {
  return (word & 1u << bit) != 0u;
}

class ResolveSurfaceCode {
 public:
  // Adds the two constants to the buffer.
  ResolveSurfaceCode(dxbc::ConstantBuffer& constants, bool is_scaled);

  bool is_scaled() const { return is_scaled_; }
  const UInt& scale() const { return scale_; }
  // From guest pixels.
  UInt Scaled(const UInt& pair) const { return is_scaled_ ? pair * scale_ : pair; }

  UInt format() const { return ExtractBits(edram_, 24, 4); }
  UInt sample_words_log2() const { return ExtractBits(edram_, 28, 1); }
  Bool duplicates_second_pixel() const { return IsBitSet(edram_, 29); }
  // The samples of a pixel across and down.
  UInt samples_log2() const;
  // The rectangle, from the corner of its first tile.
  UInt origin() const;
  UInt width() const;

  // From a sample to the one below it, which is in the same tile if that is the same pixel's.
  UInt row_words() const { return tile_size_.x(); }
  // The index in the buffer of the word in that column of words and row of samples. Aligned runs of
  // 8 words lie together, and in color surfaces those of 16.
  UInt Locate(const UInt& column, const UInt& row, bool may_be_depth) const;

 private:
  const bool is_scaled_;
  const UInt edram_;
  const UInt coordinates_;
  const UInt scale_;
  const UInt tile_size_;
};

}  // namespace orvane::graphics::d3d12
