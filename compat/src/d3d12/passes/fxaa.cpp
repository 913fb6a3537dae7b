// Smoothing of edges. Most pixels of a picture lie at none and are only copied; the shader itself
// gets the others, as many at a time as it takes. Its sampler has to clamp.
#include <algorithm>
#include <bit>
#include <vector>

#include "pass.h"

namespace compat::d3d12 {
namespace {

// How much neighbours have to differ, as a part of the brightest, and at least.
struct Threshold {
  float relative;
  float lowest;
};

class FxaaPass final : public Pass {
 public:
  template <int kRelative, int kLowest>  // In ten-thousandths.
  static std::unique_ptr<const Pass> Make(const PassInput& input) {
    const std::span<const uint32_t> size = input.Constants();
    const TextureView* const source = input.Texture(0);
    const TextureView* const target = input.WritableTexture(0);
    if (!source || !target || size.size() < 4 || !input.Covers(size[0], size[1]) ||
        source->texel_format != DXGI_FORMAT_R16G16B16A16_UNORM ||
        target->texel_format != DXGI_FORMAT_R10G10B10A2_UNORM) {
      return nullptr;
    }
    auto pass = std::make_unique<FxaaPass>();
    pass->threshold_ = {kRelative / 1e4f, kLowest / 1e4f * 65535};
    FindLevel(*source, 0, 0, pass->source_);
    FindLevel(*target, 0, 0, pass->target_);
    // At other sizes, neighbours would lie between texels.
    for (const LevelTexels& picture : {pass->source_, pass->target_}) {
      if (picture.width != size[0] || picture.height != size[1]) return nullptr;
    }
    for (int i = 0; i < 2; ++i) {
      if (std::bit_cast<float>(size[2 + i]) != 1.0f / static_cast<float>(size[i])) return nullptr;
    }
    pass->width_ = size[0];
    pass->height_ = size[1];
    return pass;
  }

  void RunRow(uint32_t row, shader::Executor& executor) const override {
    Rows rows(width_);
    Edges edges;
    const auto run = [&] {
      if (edges.count) executor.RunThreads({&edges.x, &edges.y}, edges.count);
      edges.count = 0;
    };
    ForEachLine(row, [&](uint32_t y) {
      CopyRow(y);
      FindLumas(y ? y - 1 : 0, rows.above);
      FindLumas(y, rows.own);
      FindLumas(std::min(y + 1, height_ - 1), rows.below);
      MarkEdges(rows);
      for (uint32_t x = 0; x < width_; ++x) {
        if (!rows.is_edge[x]) continue;
        edges.x.words[edges.count] = x;
        edges.y.words[edges.count] = y;
        if (++edges.count == shader::kLaneCount) run();
      }
    });
    run();
  }

 private:
  // Pixels that wait for the shader.
  struct Edges {
    shader::Lanes x;
    shader::Lanes y;
    int count = 0;
  };

  // With a pixel more on both sides.
  struct Rows {
    explicit Rows(size_t width)
        : above(width + 2), own(width + 2), below(width + 2), is_edge(width) {}
    std::vector<float> above, own, below;
    std::vector<uint8_t> is_edge;
  };

  const uint16_t* Texels(uint32_t y) const {
    return reinterpret_cast<const uint16_t*>(source_.texels) + size_t{y} * source_.row_length * 4;
  }

  void CopyRow(uint32_t y) const {
    const uint16_t* from = Texels(y);
    auto* const to = reinterpret_cast<uint32_t*>(target_.texels) + size_t{y} * target_.row_length;
    // The nearest of 1023 levels; true of every number of 16 bits.
    const auto level = [](uint32_t value) {
      const uint32_t scaled = value * 1023 + 32768;
      return (scaled + (scaled >> 16)) >> 16;
    };
    for (uint32_t x = 0; x < width_; ++x) {
      to[x] = level(from[4 * x]) | level(from[4 * x + 1]) << 10 | level(from[4 * x + 2]) << 20 |
              3u << 30;
    }
  }

  void FindLumas(uint32_t y, std::vector<float>& lumas) const {
    const uint16_t* const from = Texels(y);
    float* const to = lumas.data() + 1;
    for (uint32_t x = 0; x < width_; ++x) to[x] = static_cast<float>(from[4 * x + 3]);
    to[-1] = to[0];
    to[width_] = to[width_ - 1];
  }

  // At least all those that the shader takes for edges.
  void MarkEdges(Rows& rows) const {
    constexpr float kRoundings = 1;
    const float* const above = rows.above.data() + 1;
    const float* const own = rows.own.data() + 1;
    const float* const below = rows.below.data() + 1;
    uint8_t* const is_edge = rows.is_edge.data();
    const Threshold threshold = threshold_;
    const auto max = [](float a, float b) { return a > b ? a : b; };
    const auto min = [](float a, float b) { return a < b ? a : b; };
    for (uint32_t x = 0; x < width_; ++x) {
      const float left = own[static_cast<int>(x) - 1];
      const float right = own[x + 1];
      const float highest = max(max(max(above[x], below[x]), max(left, right)), own[x]);
      const float lowest = min(min(min(above[x], below[x]), min(left, right)), own[x]);
      is_edge[x] =
          highest - lowest + kRoundings >= max(highest * threshold.relative, threshold.lowest);
    }
  }

  LevelTexels source_;
  LevelTexels target_;
  Threshold threshold_{};
};

}  // namespace

std::span<const PassKind> FxaaPasses() {
  static constexpr PassKind kKinds[] = {
      {{0x97dcd498, 0x00b544c1, 0xec37c9e1, 0x410d50d2}, FxaaPass::Make<1660, 833>},
      {{0xa19a497e, 0xc91ce1e4, 0xd31354ec, 0xc32be292}, FxaaPass::Make<630, 312>},
  };
  return kKinds;
}

}  // namespace compat::d3d12
