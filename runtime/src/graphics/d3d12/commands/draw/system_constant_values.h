// What a draw's registers mean for the constants that every translated shader reads.
#pragma once

#include <orvane/graphics/pipeline/shader/system_constants.h>
#include <orvane/graphics/registers/edram_layout.h>
#include <orvane/graphics/registers/register_file.h>
#include <orvane/graphics/util/draw_util.h>

namespace orvane::graphics {
class TextureCache;
}

namespace orvane::graphics::d3d12 {

// What is known besides the registers.
struct SystemConstantInputs {
  // Of the render targets.
  EdramLayout edram;
  bool uses_interlock = false;
  bool gamma_as_unorm16 = false;

  // Of the draw.
  bool exports_memory = false;
  bool is_polygonal = false;
  uint32_t line_loop_closing_index = 0;
  xenos::Endian index_endian{};
  draw_util::HostViewport viewport;
  reg::DepthControl depth_control{};  // Normalized, like the next.
  uint32_t color_mask = 0;
};

// Both leave alone what the draw does not read, so that it does not count as a change.
void UpdateSystemConstantValues(SystemConstants& constants, const RegisterFile& registers,
                                const SystemConstantInputs& inputs);
void UpdateTextureConstantValues(SystemConstants& constants, const TextureCache& textures,
                                 uint32_t used_texture_mask);

}  // namespace orvane::graphics::d3d12
