// The picture's way into the window: stretched over a rectangle between its texels, dithered where
// it has more levels than the window.
#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "d3d12/resources/resource.h"
#include "pass.h"

namespace compat::d3d12 {
namespace {

// The largest value of a ten-bit channel.
constexpr uint32_t kLargestLevel = 1023;
// The dither pattern is a square of 16 by 16 cells that repeats over the picture.
constexpr uint32_t kDitherSize = 16;

// Red, green and blue.
typedef float Color __attribute__((vector_size(16)));

// The texels on both sides of a pixel, and how much the second one counts.
struct Neighbours {
  // Maps the pixel's center into the source. From 4 texels to 8 pixels, pixel 1 lies at 1.5 / 8 *
  // 4 - 0.5 = 0.25: texels 0 and 1, with a weight of 0.25. At equal sizes the result is the
  // pixel's own texel and a weight of 0.
  Neighbours(uint32_t pixel, float inverse_length, uint32_t texel_count) {
    const float place = (static_cast<float>(pixel) + 0.5f) * inverse_length;
    const float texel = std::clamp(place * static_cast<float>(texel_count) - 0.5f, -1.0f,
                                   static_cast<float>(texel_count));
    // Steps of 1/256 of a texel. They also absorb small errors of the multiplication by an
    // inverse, so that places meant to be whole get a weight of exactly 0.
    const auto fixed = static_cast<int>(std::nearbyint(texel * 256.0f));
    const int last = static_cast<int>(texel_count) - 1;
    // The shift rounds down for negative values too: pixel 0 of the example above lies at -0.25,
    // which is -64, and gives -1. Both neighbours then become texel 0, and the weight of 0.75 has
    // no effect.
    first = static_cast<uint32_t>(std::clamp(fixed >> 8, 0, last));
    second = static_cast<uint32_t>(std::clamp((fixed >> 8) + 1, 0, last));
    weight = static_cast<float>(fixed & 255) * (1.0f / 256);
  }

  uint32_t first;
  uint32_t second;
  float weight;
};

Color Mix(Color a, Color b, float weight) {
  return a + (b - a) * weight;
}

// Gives levels from 0 to 1023, not yet divided, and 0 for alpha. The channels are masked where
// they stand and scaled down by powers of two, which is exact: a green of 512 is 524288 in place,
// and 512 again after the factor of 1/1024.
Color Unpack(uint32_t texel) {
  const __m128i parts = _mm_and_si128(_mm_set1_epi32(static_cast<int>(texel)),
                                      _mm_setr_epi32(1023, 1023 << 10, 1023 << 20, 0));
  return _mm_cvtepi32_ps(parts) * Color{1, 0x1p-10f, 0x1p-20f, 0};
}

// As the window has it: blue in the lowest byte, opaque.
uint32_t Pack(Color color) {
  // Dithering can push a color out of the range. The fourth component may hold anything, as the
  // shuffle below drops it.
  color = _mm_min_ps(_mm_max_ps(color, _mm_setzero_ps()), _mm_set1_ps(1));
  // Halves go up, and only doubles have room to tell.
  const auto scale = [](__m128 two) {
    // Truncation after adding 0.5: a color of 0.5 makes 127.5, then 128.
    return _mm_cvttpd_epi32(
        _mm_add_pd(_mm_mul_pd(_mm_cvtps_pd(two), _mm_set1_pd(255)), _mm_set1_pd(0.5)));
  };
  // Each call converts two channels, so the upper pair is moved down for the second one.
  const __m128i levels = _mm_unpacklo_epi64(scale(color), scale(_mm_movehl_ps(color, color)));
  const __m128i bytes = _mm_shuffle_epi8(
      levels, _mm_setr_epi8(8, 4, 0, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
  return static_cast<uint32_t>(_mm_cvtsi128_si32(bytes)) | 0xFF000000;
}

// Make works out all that the lines have in common, and RunRow changes none of it, because several
// threads call it on the same object.
class PresentationPass final : public Pass {
 public:
  template <bool kIsDithered>
  static std::unique_ptr<const Pass> Make(const RectangleInput& input) {
    const TextureView* const source = input.pixel.Texture(0);
    const std::span<const uint32_t> constants = input.pixel.Constants();
    // Alpha is not read, so the mapping has to be the usual one for three channels only.
    if (!source || constants.size() < 4 || source->texel_format != DXGI_FORMAT_R10G10B10A2_UNORM ||
        !std::equal(source->mapping, source->mapping + 3, TextureView().mapping) ||
        input.target.format->format != DXGI_FORMAT_B8G8R8A8_UNORM) {
      return nullptr;
    }
    auto pass = std::make_unique<PresentationPass>();
    const Area& area = pass->area_ = input.area;
    FindLevel(*source, 0, 0, pass->source_);
    const Level& level = input.target.texture->layout().level(input.target.level);
    pass->target_ = input.target.texture->LevelData(input.target.level, 0);
    pass->target_row_size_ = level.row_size;
    // Four constants: the picture's left and top edge as integers, then the inverses of its width
    // and height as floats.
    pass->left_ = static_cast<int>(constants[0]);
    pass->top_ = static_cast<int>(constants[1]);
    pass->inverse_height_ = std::bit_cast<float>(constants[3]);
    pass->height_ = static_cast<uint32_t>(area.bottom - area.top);
    // Columns and rows are counted from the picture's corner without a sign, and would wrap around
    // for pixels before it.
    if (area.left < pass->left_ || area.top < pass->top_) return nullptr;
    for (int x = area.left; x < area.right; ++x) {
      pass->columns_.emplace_back(static_cast<uint32_t>(x - pass->left_),
                                  std::bit_cast<float>(constants[2]), pass->source_.width);
    }
    if (kIsDithered) {
      // A view of the program's own constants, so the program has to outlive the pass. The levels
      // stay unfilled, and has_own_width_ stays false, which keeps RunRow away from CopyRow.
      pass->dither_offsets_ = input.pixel.Table();
    } else {
      // Has to come after the columns, whose weights it looks at.
      pass->FillLevels();
    }
    return pass;
  }

  void RunRow(uint32_t row, shader::Executor&) const override {
    // Local, so that threads share no rows. Within a call they carry stretched rows from one line
    // to the next.
    StretchedRow first(columns_.size()), second(columns_.size());
    ForEachLine(row, [&](uint32_t line) {
      const auto y = static_cast<uint32_t>(area_.top) + line;
      const uint32_t row_in_picture = y - static_cast<uint32_t>(top_);
      const Neighbours rows(row_in_picture, inverse_height_, source_.height);
      auto* const to = reinterpret_cast<uint32_t*>(target_ + y * target_row_size_) + area_.left;
      if (has_own_width_ && rows.weight == 0 && dither_offsets_.empty())
        return CopyRow(rows.first, to);
      // Mostly the next row has one of them, too.
      if (second.number == rows.first) std::swap(first, second);
      // From source rows 4 and 5 to rows 5 and 6, the swap has brought row 5 here, and this call
      // returns at once.
      Stretch(rows.first, first);
      if (rows.weight != 0) Stretch(rows.second, second);
      // With a weight of 0 the second row was not stretched and may hold an older one, so the
      // first stands in for it.
      const StretchedRow& other = rows.weight != 0 ? second : first;
      WriteRow(first.colors, other.colors, rows.weight, row_in_picture, to);
    });
  }

 private:
  // A row of the source, with a color for each of the target's columns.
  struct StretchedRow {
    explicit StretchedRow(size_t width) : colors(width) {}

    // No row has this number, so the first call of Stretch always fills the colors.
    uint32_t number = ~0u;
    std::vector<Color> colors;
  };

  // Sends each level through the same arithmetic as WriteRow, so that CopyRow gives the same bits.
  // The level sits in blue because Pack leaves that in the lowest byte, which the cast keeps: 512
  // becomes 128.
  void FillLevels() {
    for (uint32_t i = 0; i <= kLargestLevel; ++i)
      levels_[i] = static_cast<uint8_t>(Pack(Unpack(i << 20) / float{kLargestLevel}));
    has_own_width_ =
        std::ranges::all_of(columns_, [](const Neighbours& column) { return column.weight == 0; });
  }

  // Between no texels, and without dithering.
  void CopyRow(uint32_t number, uint32_t* to) const {
    const uint32_t* const texels = TexelsOf(number);
    for (const Neighbours& column : columns_) {
      // Red moves from the lowest bits to the third byte, and blue the other way.
      const uint32_t texel = texels[column.first];
      *to++ = uint32_t{levels_[texel & 1023]} << 16 | uint32_t{levels_[texel >> 10 & 1023]} << 8 |
              levels_[texel >> 20 & 1023] | 0xFF000000;
    }
  }

  const uint32_t* TexelsOf(uint32_t row) const {
    return reinterpret_cast<const uint32_t*>(source_.texels) + size_t{row} * source_.row_length;
  }

  void Stretch(uint32_t number, StretchedRow& row) const {
    if (row.number == number) return;
    row.number = number;
    const uint32_t* const texels = TexelsOf(number);
    Color* to = row.colors.data();
    for (const Neighbours& column : columns_)
      *to++ = Mix(Unpack(texels[column.first]), Unpack(texels[column.second]), column.weight);
  }

  void WriteRow(const std::vector<Color>& first, const std::vector<Color>& second, float weight,
                uint32_t row_in_picture, uint32_t* to) const {
    constexpr auto kLargest = static_cast<float>(kLargestLevel);
    float offsets[kDitherSize]{};
    for (uint32_t i = 0; i < kDitherSize && !dither_offsets_.empty(); ++i) {
      const uint32_t cell = row_in_picture % kDitherSize * kDitherSize + i;
      offsets[i] = std::bit_cast<float>(dither_offsets_[4 * cell]);
    }
    // The pattern starts at the picture's corner, so it does not shift when the area is only a
    // part of the picture.
    const auto first_column = static_cast<uint32_t>(area_.left - left_);
    for (uint32_t i = 0; i < first.size(); ++i) {
      const Color color = Mix(first[i], second[i], weight) / kLargest;
      to[i] = Pack(color + offsets[(first_column + i) % kDitherSize]);
    }
  }

  LevelTexels source_;
  uint8_t* target_ = nullptr;
  // In bytes, while the source's row_length counts texels.
  size_t target_row_size_ = 0;
  Area area_;
  int left_ = 0;  // Where the picture begins; the area may be a part of it.
  int top_ = 0;
  float inverse_height_ = 0;
  std::vector<Neighbours> columns_;
  bool has_own_width_ = false;
  uint8_t levels_[kLargestLevel + 1];         // As the window has them.
  std::span<const uint32_t> dither_offsets_;  // In the first of four words each.
};

}  // namespace

std::span<const RectanglePassKind> PresentationPasses() {
  static constexpr shader::Checksum kRectangle = {0x4421fbee, 0x0016eee1, 0x2574e9cf, 0x13aa63e1};
  // Both kinds share the vertex shader and differ in dithering. The table is static because
  // FindPass hands out pointers into it.
  static constexpr RectanglePassKind kKinds[] = {
      {kRectangle, {0x19bcf481, 0xcbbd7e57, 0x55cb5049, 0x74bb63ac}, PresentationPass::Make<false>},
      {kRectangle, {0x3382d493, 0xe3ab4a36, 0xf1f7c2de, 0x347d4892}, PresentationPass::Make<true>},
  };
  return kKinds;
}

}  // namespace compat::d3d12
