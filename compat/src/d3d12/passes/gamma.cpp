// The console's gamma ramp, before the picture is shown: each channel goes through a table of its
// own. For FXAA the luma follows in alpha.
#include <algorithm>

#include "pass.h"

namespace compat::d3d12 {
namespace {

constexpr int kChannelCount = 3;

// Rounds to the nearest, for values from 0 to 1: 0.5 of 1023 is 511.5 and becomes 512. A double
// holds the product with 65535 exactly, where a float would round it.
uint32_t ToUnorm(float value, uint32_t largest) {
  return static_cast<uint32_t>(static_cast<double>(value) * largest + 0.5);
}

// 256 entries of 10 bits for each channel, with blue in the lowest.
struct TableRamp {
  static constexpr DXGI_FORMAT kSource = DXGI_FORMAT_R8G8B8A8_UNORM;
  static constexpr uint32_t kBits = 8;
  static constexpr uint32_t kWordCount = 256;

  static float Apply(const uint32_t* ramp, uint32_t level, int channel) {
    // Channels 0, 1 and 2 are shifted by 20, 10 and 0 bits; the mask then drops those above.
    return static_cast<float>(ramp[level] >> (20 - 10 * channel) & 1023) / 1023.0f;
  }
};

// 128 pieces of eight levels, each with a base and a rise for every channel.
struct PiecewiseRamp {
  static constexpr DXGI_FORMAT kSource = DXGI_FORMAT_R10G10B10A2_UNORM;
  static constexpr uint32_t kBits = 10;
  static constexpr uint32_t kWordCount = 128 * kChannelCount;

  static float Apply(const uint32_t* ramp, uint32_t level, int channel) {
    // The base is in the low 16 bits and the rise over eight levels in the high ones. Level 13 of
    // channel 1 reads word 1 * 3 + 1 = 4 and adds 5/8 of the rise. With a base of 6400 and a rise
    // of 64 that is 6440 / 65472, about 0.098.
    const uint32_t piece = ramp[level / 8 * kChannelCount + static_cast<uint32_t>(channel)];
    const auto base = static_cast<float>(piece & 0xFFFF);
    const auto rise = static_cast<float>((piece >> 16) * (level % 8));
    // A base alone can reach 65535, more than the 65472 that stand for 1, hence the limit.
    return std::min((rise * 0.125f + base) * (1.0f / (1023 << 6)), 1.0f);
  }
};

// 10 bits for each channel, without luma.
struct PlainTexel {
  using Word = uint32_t;
  static constexpr DXGI_FORMAT kFormat = DXGI_FORMAT_R10G10B10A2_UNORM;
  static constexpr uint32_t kBits = 10;
  static constexpr bool kHasLuma = false;
};

// 16 bits for each channel, with the luma in the highest.
struct LumaTexel {
  using Word = uint64_t;
  static constexpr DXGI_FORMAT kFormat = DXGI_FORMAT_R16G16B16A16_UNORM;
  static constexpr uint32_t kBits = 16;
  static constexpr bool kHasLuma = true;
};

// Make() works out both tables once, so that RunRow() only looks up and combines, without the ramp
// buffer or the executor.
template <typename Ramp, typename Texel>
class GammaPass final : public Pass {
 public:
  static std::unique_ptr<const Pass> Make(const PassInput& input) {
    const std::span<const uint32_t> size = input.Constants();
    const TextureView* const source = input.Texture(1);
    const TextureView* const target = input.WritableTexture(0);
    const shader::BufferView ramp = input.Buffer(0);
    // Gives null unless the ramp is long enough, the formats are those of this instance and the
    // size fits the source. A channel mapped to anything but the three colours is refused too,
    // since shifts_ could not express it.
    if (!source || !target || size.size() < 2 || ramp.size < Ramp::kWordCount * sizeof(uint32_t) ||
        source->texel_format != Ramp::kSource || target->texel_format != Texel::kFormat ||
        size[0] > source->size[0] || size[1] > source->size[1] || !input.Covers(size[0], size[1]) ||
        std::any_of(source->mapping, source->mapping + kChannelCount,
                    [](uint8_t channel) { return channel >= kChannelCount; })) {
      return nullptr;
    }
    auto pass = std::make_unique<GammaPass>();
    FindLevel(*source, 0, 0, pass->source_);
    FindLevel(*target, 0, 0, pass->target_);
    pass->width_ = std::min(size[0], pass->target_.width);
    pass->height_ = std::min(size[1], pass->target_.height);
    // Where each colour lies in a source texel: with 8 bits, a mapping of 2, 1, 0 gives shifts of
    // 16, 8 and 0.
    for (int i = 0; i < kChannelCount; ++i) pass->shifts_[i] = source->mapping[i] * Ramp::kBits;
    pass->FillTables(reinterpret_cast<const uint32_t*>(ramp.data));
    return pass;
  }

  void RunRow(uint32_t row, shader::Executor&) const override {
    ForEachLine(row, [&](uint32_t y) {
      // Rows are counted in texels, so the cast comes before the offset. The product is taken in
      // size_t and cannot wrap at 32 bits.
      const auto* const from =
          reinterpret_cast<const uint32_t*>(source_.texels) + size_t{y} * source_.row_length;
      auto* const to =
          reinterpret_cast<typename Texel::Word*>(target_.texels) + size_t{y} * target_.row_length;
      for (uint32_t x = 0; x < width_; ++x) to[x] = Apply(from[x]);
    });
  }

 private:
  static constexpr uint32_t kLevelCount = 1 << Ramp::kBits;
  static constexpr uint32_t kLargest = (1 << Texel::kBits) - 1;

  void FillTables(const uint32_t* ramp) {
    constexpr float kWeights[kChannelCount] = {0.299f, 0.587f, 0.114f};
    for (int i = 0; i < kChannelCount; ++i) {
      for (uint32_t level = 0; level < kLevelCount; ++level) {
        const float value = Ramp::Apply(ramp, level, i);
        // Widened to Word before the shift, as blue moves by 32 bits in a 64-bit texel. Entries
        // lie in their final place, and Apply() only has to join them.
        colors_[i][level] = typename Texel::Word{ToUnorm(value, kLargest)}
                            << (static_cast<uint32_t>(i) * Texel::kBits);
        // Without luma, lumas_ has one entry per channel and must not be written by level. The
        // weights add up to 1.
        if (Texel::kHasLuma) lumas_[i][level] = value * kWeights[i];
      }
    }
  }

  typename Texel::Word Apply(uint32_t texel) const {
    const uint32_t red = texel >> shifts_[0] & (kLevelCount - 1);
    const uint32_t green = texel >> shifts_[1] & (kLevelCount - 1);
    const uint32_t blue = texel >> shifts_[2] & (kLevelCount - 1);
    const auto color = colors_[0][red] | colors_[1][green] | colors_[2][blue];
    if constexpr (Texel::kHasLuma) {
      const float luma = (lumas_[0][red] + lumas_[1][green]) + lumas_[2][blue];
      // The sum of the rounded parts may come out just above 1, so it is capped before it goes to
      // the top 16 bits.
      return color | uint64_t{ToUnorm(std::min(luma, 1.0f), kLargest)} << 48;
    } else {
      // Alpha is always full; that of the source is not read.
      return color | 3u << 30;
    }
  }

  LevelTexels source_;
  LevelTexels target_;
  uint32_t shifts_[kChannelCount]{};
  // By colour, then by source level. With 1024 levels of 64 bits this takes 24 KiB.
  typename Texel::Word colors_[kChannelCount][kLevelCount];
  float lumas_[kChannelCount][Texel::kHasLuma ? kLevelCount : 1];
};

}  // namespace

std::span<const PassKind> GammaPasses() {
  // Both ramps are paired with both texel kinds, and Make() still checks that the bound textures
  // match.
  static constexpr PassKind kKinds[] = {
      {{0xaf23220a, 0x67bac597, 0x5576dddf, 0xe228882b}, GammaPass<TableRamp, PlainTexel>::Make},
      {{0x9070d81e, 0x92e79ba5, 0x921cf5ab, 0xc6417ed1}, GammaPass<TableRamp, LumaTexel>::Make},
      {{0x11181574, 0x95b12588, 0xa72631ae, 0x47febb19},
       GammaPass<PiecewiseRamp, PlainTexel>::Make},
      {{0x31521c25, 0x19ec1f4e, 0xa5e2a60d, 0x9e2eb4ea}, GammaPass<PiecewiseRamp, LumaTexel>::Make},
  };
  return kKinds;
}

}  // namespace compat::d3d12
