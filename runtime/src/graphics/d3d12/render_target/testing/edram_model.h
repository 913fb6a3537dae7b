// For tests: the embedded framebuffer as an array of words. Draws are those of the pixel output
// model; this adds clears and resolves, one sample after the other. Areas are in guest pixels.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "graphics/pipeline/shader/testing/pixel_output_model.h"
#include "graphics/testing/gpu_state.h"

namespace orvane::graphics {

// One of color or of depth.
struct ModelTarget {
  cmd::Surface surface;
  uint32_t base = 0;
  std::optional<ColorRenderTargetFormat> color = {};
};

// A piece of what resolves write to: guest memory, or scaled memory.
struct ResolvedMemory {
  uint32_t address = 0;  // The guest's.
  EdramLayout scale;
  std::vector<uint8_t> bytes;
};

class EdramModel {
 public:
  explicit EdramModel(const EdramLayout& layout) : layout_(layout), words_(layout.size()) {}

  const EdramLayout& layout() const { return layout_; }
  std::vector<uint32_t>& words() { return words_; }

  // With samples and pitch filled in.
  PixelOutputState StateOf(const cmd::Surface& surface) const;
  // Outputs the pixel at every place of the area, where `finish` may change it first.
  void Draw(const PixelOutputState& state, const cmd::Rectangle& area, FinishedPixel pixel,
            const std::function<void(FinishedPixel&)>& finish = {});
  void Clear(const ModelTarget& target, const cmd::Rectangle& area, uint64_t bits);
  // Without the clears. A model without a scale repeats its pixels for memory that has one.
  void Resolve(const ModelTarget& source, const cmd::Copy& copy, const cmd::Texture& dest,
               ResolvedMemory& memory, bool fills_first_pixels = false) const;

 private:
  uint32_t Locate(const ModelTarget& target, uint32_t x, uint32_t y, uint32_t sample) const;
  uint64_t Load(const ModelTarget& target, uint32_t x, uint32_t y, uint32_t sample) const;
  std::array<uint64_t, 2> ResolvePixel(const ModelTarget& source, const cmd::Copy& copy,
                                       xenos::TextureFormat format, uint32_t x, uint32_t y) const;

  const EdramLayout layout_;
  std::vector<uint32_t> words_;
};

inline constexpr ColorRenderTargetFormat kColorFormats[] = {
    ColorRenderTargetFormat::k_8_8_8_8,
    ColorRenderTargetFormat::k_8_8_8_8_GAMMA,
    ColorRenderTargetFormat::k_2_10_10_10,
    ColorRenderTargetFormat::k_2_10_10_10_FLOAT,
    ColorRenderTargetFormat::k_16_16,
    ColorRenderTargetFormat::k_16_16_16_16,
    ColorRenderTargetFormat::k_16_16_FLOAT,
    ColorRenderTargetFormat::k_16_16_16_16_FLOAT,
    ColorRenderTargetFormat::k_32_FLOAT,
    ColorRenderTargetFormat::k_32_32_FLOAT,
    ColorRenderTargetFormat::k_2_10_10_10_AS_10_10_10_10,
    ColorRenderTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16};

// Of a tiled 2D texture with 32 bits in each.
uint32_t ReadTexel(const cmd::Texture& texture, const ResolvedMemory& memory, uint32_t x,
                   uint32_t y);

// The texture formats into which a single sample without a bias goes bit by bit.
std::vector<xenos::TextureFormat> GetEqualFormats(ColorRenderTargetFormat format);
std::vector<xenos::TextureFormat> GetResolvableFormats();

// Turns the highest exponents of halves into others, so that no format reads a NaN in the word. For
// words of the processor and of shaders.
template <typename Word>
Word WithoutNans(const Word& word) {
  return word ^ (word & word >> 1u & word >> 2u & word >> 3u & word >> 4u & 0x04000400u);
}

}  // namespace orvane::graphics
