// The texels of a render target or depth buffer, a quad at a time: one word of one sample of its
// four pixels is a vector. Only the thread that has the quad's tile may touch it.
#pragma once

#include <algorithm>
#include <cstring>

#include "d3d12/resources/descriptors.h"
#include "d3d12/resources/resource.h"
#include "d3d12/shader/vector/vector.h"
#include "rasterizer.h"

namespace compat::d3d12 {

using shader::Words;
static_assert(shader::kVectorWidth == 4);

class TargetMemory {
 public:
  TargetMemory() = default;
  explicit TargetMemory(const TargetView& view)
      : texels_(view.texture->LevelData(view.level, 0)),
        texel_size_(view.format->block_size),
        sample_count_(view.texture->sample_count()),
        pixel_size_(texel_size_ * sample_count_) {
    const Level& level = view.texture->layout().level(view.level);
    row_size_ = level.row_size;
    width_ = static_cast<int>(level.width);
    height_ = static_cast<int>(level.height);
  }

  explicit operator bool() const { return texels_ != nullptr; }
  uint32_t sample_count() const { return sample_count_; }
  // Texels shorter than a word count as one.
  uint32_t word_count() const { return (texel_size_ + 3) / 4; }

  // Asks for pixels that are about to be drawn.
  void Prefetch(const Area& area) const {
    constexpr uintptr_t kLineSize = 64;
    const uint8_t* row = FirstOf({area.left, area.top, 0}, 0, 0);
    const size_t size = static_cast<uint32_t>(area.right - area.left) * pixel_size_;
    for (int y = area.top; y < area.bottom; ++y, row += row_size_) {
      for (size_t i = 0; i < size; i += kLineSize) __builtin_prefetch(row + i);
    }
  }

  // Pixels beside the target give 0.
  [[gnu::always_inline]] Words Read(const Quad& quad, uint32_t sample, uint32_t word) const {
    const uint8_t* const first = FirstOf(quad, sample, word);
    if (!HasPairs(quad)) return ReadEach(quad, first);
    const __m128i upper = _mm_loadu_si64(first);
    return (Words)_mm_unpacklo_epi64(upper, _mm_loadu_si64(first + row_size_));
  }

  // All four pixels, as far as the target has them.
  [[gnu::always_inline]] void Write(const Quad& quad, uint32_t sample, uint32_t word,
                                    Words values) const {
    uint8_t* const first = FirstOf(quad, sample, word);
    if (!HasPairs(quad)) return WriteEach(quad, first, values);
    uint8_t* const below = first + row_size_;
    _mm_storeu_si64(first, (__m128i)values);
    _mm_storeu_si64(below, _mm_unpackhi_epi64((__m128i)values, (__m128i)values));
  }

  // The same for all quads of a block, where pixels are single words.
  bool has_word_pixels() const { return texel_size_ == 4 && sample_count_ == 1; }
  void Read(const Block& block, shader::Lanes& texels) const {
    ForEachTwoQuads(block, [&](int number, __m128i* upper_place, __m128i* lower_place) {
      const __m128i upper = _mm_loadu_si128(upper_place);
      const __m128i lower = _mm_loadu_si128(lower_place);
      shader::Store(texels, number, (Words)_mm_unpacklo_epi64(upper, lower));
      shader::Store(texels, number + 1, (Words)_mm_unpackhi_epi64(upper, lower));
    });
  }
  void Write(const Block& block, const shader::Lanes& texels) const {
    ForEachTwoQuads(block, [&](int number, __m128i* upper_place, __m128i* lower_place) {
      const auto left = (__m128i)shader::Load<Words>(texels, number);
      const auto right = (__m128i)shader::Load<Words>(texels, number + 1);
      _mm_storeu_si128(upper_place, _mm_unpacklo_epi64(left, right));
      _mm_storeu_si128(lower_place, _mm_unpackhi_epi64(left, right));
    });
  }
  // Calls the function with each of the block's texels.
  template <typename Function>
  void ForEachTexel(const Block& block, Function function) const {
    uint8_t* row = FirstOf({block.x, block.y, 0}, 0, 0);
    for (int y = 0; y < Block::kSize; ++y, row += row_size_) {
      for (int x = 0; x < Block::kSize; ++x) function(row + 4 * x);
    }
  }

 private:
  // With the number of the first, and the places of their two rows.
  template <typename Function>
  void ForEachTwoQuads(const Block& block, Function function) const {
    uint8_t* const first = FirstOf({block.x, block.y, 0}, 0, 0);
    const size_t row_size = row_size_;
#pragma GCC unroll 8
    for (int i = 0; i < Block::kQuadCount; i += 2) {
      uint8_t* const upper = first + i / Block::kQuadsPerSide * 2 * row_size +
                             i % Block::kQuadsPerSide * 2 * sizeof(uint32_t);
      function(i, reinterpret_cast<__m128i*>(upper), reinterpret_cast<__m128i*>(upper + row_size));
    }
  }

  uint8_t* FirstOf(const Quad& quad, uint32_t sample, uint32_t word) const {
    return texels_ + row_size_ * static_cast<uint32_t>(quad.y) +
           static_cast<uint32_t>(quad.x) * pixel_size_ + sample * texel_size_ + word * 4;
  }
  bool IsInside(const Quad& quad) const {
    return quad.x + 1 < width_ && quad.y + 1 < height_;
  }
  // Mostly pixels are single words: then two of them can be moved at once.
  bool HasPairs(const Quad& quad) const {
    return has_word_pixels() && IsInside(quad);
  }

  // Calls the function with the number, the offset and the size of each word that is there.
  template <typename Function>
  void ForEachPixel(const Quad& quad, Function function) const {
    const bool is_usual = texel_size_ >= 4 && IsInside(quad);
#pragma GCC unroll 4
    for (int pixel = 0; pixel < 4; ++pixel) {
      const size_t offset = pixel % 2 * pixel_size_ + pixel / 2 * row_size_;
      if (is_usual) {
        function(pixel, offset, 4);
      } else if (quad.x + pixel % 2 < width_ && quad.y + pixel / 2 < height_) {
        function(pixel, offset, std::min(texel_size_, 4u));
      }
    }
  }
  Words ReadEach(const Quad& quad, const uint8_t* first) const {
    Words values{};
    ForEachPixel(quad, [&](int pixel, size_t offset, size_t size) {
      uint32_t value = 0;
      std::memcpy(&value, first + offset, size);
      values[pixel] = value;
    });
    return values;
  }
  void WriteEach(const Quad& quad, uint8_t* first, Words values) const {
    ForEachPixel(quad, [&](int pixel, size_t offset, size_t size) {
      const uint32_t value = values[pixel];
      std::memcpy(first + offset, &value, size);
    });
  }

  uint8_t* texels_ = nullptr;
  uint32_t texel_size_ = 0;
  uint32_t sample_count_ = 1;
  uint32_t pixel_size_ = 0;
  size_t row_size_ = 0;
  int width_ = 0;
  int height_ = 0;
};

}  // namespace compat::d3d12
