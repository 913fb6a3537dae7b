/*
 * Builds a compute shader in which each thread finds one guest word by its index, gathers the
 * bytes of that word from the chosen host pixels, and stores it. Pixels smaller than a word take
 * several rounds of the loop, larger ones a single round.
 */
#include "graphics/d3d12/commands/readback/downscale_shader.h"

#include <orvane/dxbc/shader_writer.h>

namespace orvane::graphics::d3d12 {

// Tiling keeps a few pixels of a row together, in elements of 16 bytes, or of 8 for 8-bit pixels.
// Scaled, each becomes scale x columns of scale y whole elements.
std::vector<uint8_t> WriteDownscaleShader() {
  using namespace dxbc;
  ShaderWriter shader(ProgramType::kCompute);
  ConstantBuffer constants = shader.Constants("push_consts_br", 0);
  const UInt scale = constants.Add<uint32_t>("br_downscale_scale", 2);
  const UInt pixel_log2 = constants.Add<uint32_t>("br_downscale_pixel_size_log2");
  const UInt word_count = constants.Add<uint32_t>("br_downscale_word_count");
  const UInt take_middle = constants.Add<uint32_t>("br_downscale_take_middle");
  const RawBuffer source = shader.ReadOnlyBytes("br_downscale_source", 0);
  const RawBuffer destination = shader.WritableBytes("br_downscale_dest", 0);

  shader.SetThreadGroup(32, 32, 1);
  const UInt thread = shader.ThreadIdInGroup();
  const UInt word_index =
      Mad(shader.ThreadGroupId().x(), kDownscaleGroupWords, Mad(thread.y(), 32, thread.x()));
  // The last group may reach beyond the data.
  shader.ReturnIf(word_index >= word_count);

  // For a scale of 3 the middle is pixel 1, and for 2 it is also pixel 1.
  const UInt sample = Select(take_middle != 0, scale >> 1, UInt(0, 0));
  const UInt element_size = Select(pixel_log2 == 0, UInt(8), UInt(16));
  const UInt address = word_index << 2;
  const UInt in_element = address & (element_size - 1);
  const UInt scaled_element = (address - in_element) * (scale.x() * scale.y());
  const UInt pixel_size = UInt(1) << pixel_log2;
  // An 8-byte pixel spans two words, so each thread copies one half of it.
  const UInt part_size = Min(pixel_size, UInt(4));
  const UInt part_mask = UInt(0xFFFFFFFF) >> (32 - (part_size << 3));

  Variable<uint32_t> word = shader.Var(UInt(0));
  Variable<uint32_t> part = shader.Var(UInt(0));
  shader.Loop([&] {
    const UInt guest_byte = in_element + part;
    // With 4-byte pixels at 2x2, taking the upper left, the word at byte 24 lies 8 bytes into the
    // element at 16, which starts at 16 * 4 = 64 when scaled. Guest pixel 2 becomes host pixel 4,
    // at byte 16: column 1, byte 0. Each column holds two elements, so it is read from 64 + 2 * 16
    // = 96.
    const UInt host_pixel = Mad(guest_byte >> pixel_log2, scale.x(), sample.x());
    const auto [column, host_byte] =
        Divide((host_pixel << pixel_log2) + (guest_byte & (pixel_size - 1)), element_size);
    const UInt from =
        Mad(Mad(column, scale.y(), sample.y()), element_size, scaled_element) + host_byte;
    // Loads are by whole words, so the part is shifted down from its place first. Parts are
    // aligned to their size and never cross a word.
    word |= (source.Load(from & ~3u) >> ((from & 3) << 3) & part_mask) << (part << 3);
    part += part_size;
    shader.BreakIf(part >= 4);
  });
  destination.Store(address, word);
  return shader.Finish();
}

}  // namespace orvane::graphics::d3d12
