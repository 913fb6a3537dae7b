/*
 * Puts the colours of shaded pixels into one render target, either as quads with coverage for each
 * sample or as whole blocks. Unblended colours are packed into the target's format and stored.
 * Blended ones first need the old texels, which are read, unpacked, combined with the new colours
 * and packed again. The constructor decides which way applies and whether many blocks of one
 * colour may take a shortcut through a table.
 */
#include "color_target.h"

#include <algorithm>
#include <cstring>

#include "pixel_functions.h"

namespace compat::d3d12 {

using shader::Lanes;

ColorTarget::ColorTarget(const TargetView& view, const D3D12_RENDER_TARGET_BLEND_DESC& blend,
                         const std::array<float, 4>& blend_factor) {
  const uint8_t mask = blend.RenderTargetWriteMask;
  if (!view.texture || !(mask & D3D12_COLOR_WRITE_ENABLE_ALL)) return;
  const Format& format = *view.format;
  for (int i = 0; i < 4; ++i) {
    const auto [first_bit, bits] = format.layout.components[i];
    if (!(mask >> i & 1)) continue;
    // Eight bits from bit 16 give 0xFF << 16 = 0x00FF0000 in word 0; a component starting at bit
    // 40 goes to word 1, shifted by 8. The 64-bit 1 makes 32 bits come out as all ones. A
    // component must not straddle two words.
    write_mask_[first_bit / 32] |= static_cast<uint32_t>((uint64_t{1} << bits) - 1)
                                   << first_bit % 32;
  }
  memory_ = TargetMemory(view);
  format_ = format.format;
  // Integer targets are never blended, whatever the description says.
  is_blended_ = blend.BlendEnable && !format.is_integer();
  if (!is_blended_) return;
  blending_ = Blending(blend, blend_factor, format.numbers);
  // The table looks up each byte by itself. So each byte must be one whole component, and no
  // result may depend on another component of the target.
  may_use_table_ = blending_.is_by_component() && format.block_size == 4 &&
                   std::ranges::all_of(format.layout.components, [](const Component& component) {
                     return component.bits == 8;
                   });
}

void ColorTarget::Write(std::span<const Quad> quads, const Lanes* color) const {
  // Each quad takes four lanes, in order: three quads use lanes 0 to 11.
  const shader::LaneMask lanes = shader::FirstLanes(4 * static_cast<int>(quads.size()));
  Coverage covered = 0;
  for (const Quad& quad : quads) covered |= quad.coverage;
  PackedTexels texels;
  // Unblended texels are the same for all samples, so packing them once is enough. With blending
  // each sample has its own old colour, and the texels are made anew in the loop.
  if (!is_blended_) BestTexels().pack(format_, color, lanes, texels.data());
  for (uint32_t sample = 0; sample < memory_.sample_count(); ++sample) {
    // Skips samples that no quad covers, which saves the reading and blending.
    if (!PixelsOf(covered, sample)) continue;
    if (is_blended_) {
      ReadSample(quads, sample, texels);
      Blend(color, lanes, texels);
    }
    WriteSample(quads, sample, texels);
  }
}

// Neither coverage nor write_mask_ is consulted: the texels of the block are replaced whole.
void ColorTarget::Write(const Block& block, const Lanes* color) const {
  PackedTexels texels;
  if (is_blended_) {
    memory_.Read(block, texels[0]);
    Blend(color, shader::kAllLanes, texels);
  } else {
    BestTexels().pack(format_, color, shader::kAllLanes, texels.data());
  }
  memory_.Write(block, texels[0]);
}

void ColorTarget::WriteOneColor(std::span<const Block> blocks, const Lanes* color) const {
  // Filling the table takes as long as blending that many.
  constexpr size_t kTableBlocks = 4;
  // The table pays off from 9 blocks on.
  if (may_use_table_ && blocks.size() > 2 * kTableBlocks) return BlendByTable(blocks, color);
  for (const Block& block : blocks) Write(block, color);
}

// `color` must be the same in all lanes, because here a lane stands for a value of the old byte
// and not for a pixel.
void ColorTarget::BlendByTable(std::span<const Block> blocks, const Lanes* color) const {
  // What becomes of each byte in each place of a texel.
  uint32_t table[4][256];
  PackedTexels texels;
  for (uint32_t first = 0; first < 256; first += shader::kLaneCount) {
    // Puts one value into all four bytes, 5 becoming 0x05050505, so a single blend answers for all
    // four places. kLaneCount must divide 256.
    for (uint32_t i = 0; i < shader::kLaneCount; ++i) texels[0].words[i] = (first + i) * 0x01010101;
    Blend(color, shader::kAllLanes, texels);
    for (uint32_t i = 0; i < shader::kLaneCount; ++i) {
      // Only the byte in its own place is kept, so that four entries can be joined with | into a
      // texel.
      for (uint32_t byte = 0; byte < 4; ++byte)
        table[byte][first + i] = texels[0].words[i] & 0xFFu << (8 * byte);
    }
  }
  for (const Block& block : blocks) {
    memory_.ForEachTexel(block, [&](uint8_t* texel) {
      const uint32_t blended =
          table[0][texel[0]] | table[1][texel[1]] | table[2][texel[2]] | table[3][texel[3]];
      // The lowest byte of the word belongs to texel[0], which relies on little-endian memory.
      std::memcpy(texel, &blended, sizeof blended);
    });
  }
}

// Works in place: `texels` holds the old texels on entry and the blended ones on return.
void ColorTarget::Blend(const Lanes* color, shader::LaneMask lanes, PackedTexels& texels) const {
  shader::LaneValues colors;
  BestTexels().unpack(format_, texels.data(), lanes, colors.data());
  BestPixelFunctions().blend(blending_, color, lanes, colors.data());
  BestTexels().pack(format_, colors.data(), lanes, texels.data());
}

void ColorTarget::ReadSample(std::span<const Quad> quads, uint32_t sample,
                             PackedTexels& texels) const {
  const TargetMemory memory = memory_;  // A copy, which no store can change.
  for (uint32_t word = 0; word < memory.word_count(); ++word) {
    int number = 0;
    // Quad n fills part n of each word, the same place its colours have in the lanes. WriteSample
    // counts in the same way.
    for (const Quad& quad : quads) Store(texels[word], number++, memory.Read(quad, sample, word));
  }
}

void ColorTarget::WriteSample(std::span<const Quad> quads, uint32_t sample,
                              const PackedTexels& texels) const {
  // Copied for the same reason as in ReadSample.
  const TargetMemory memory = memory_;
  for (uint32_t word = 0; word < memory.word_count(); ++word) {
    const uint32_t write_mask = write_mask_[word];
    int number = 0;
    for (const Quad quad : quads) {
      Words values = shader::Load<Words>(texels[word], number++);
      const uint32_t pixels = PixelsOf(quad.coverage, sample);
      // Without a look at the old texels nobody has to wait for them.
      if (pixels != 15 || write_mask != ~0u) {
        // Bits are replaced only where the pixel is covered and the component enabled. With pixels
        // = 5, pixels 0 and 2 change and the other two get their old texels back.
        const Words bits = shader::MaskOf(pixels) & write_mask;
        values = (values & bits) | (memory.Read(quad, sample, word) & ~bits);
      }
      memory.Write(quad, sample, word, values);
    }
  }
}

}  // namespace compat::d3d12
