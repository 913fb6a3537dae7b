/*
 * Builds small compute, vertex and pixel shaders, each with its own ShaderWriter. In the two
 * compute shaders a thread covers eight samples of one row, returns if they start beyond the
 * rectangle's width, and stores them as whole elements of four words. One fills a resolve's
 * rectangle with a clear value, the other copies host depth into a buffer laid out in tiles. The
 * remaining shaders supply the positions and the constant color of draws.
 */
#include <orvane/graphics/registers/edram_geometry.h>

#include "edram_shaders.h"
#include "resolve_surface_code.h"

namespace orvane::graphics::d3d12 {

namespace {

using dxbc::ProgramType;
using xenos::MsaaSamples;

constexpr uint32_t kSamplesPerThread = 8;
constexpr uint32_t kWordsPerElement = 4;

// The host's sample in that row of the EDRAM and column of its pixel.
UInt GetHostSample(MsaaSamples msaa, const Bool& msaa_2x_supported, const UInt& row,
                   uint32_t column) {
  // With two samples, rows 0 and 1 give samples 1 and 0 where 2x is supported, otherwise 0 and 3.
  // With four, row 1 and column 0 give sample 2.
  const UInt lower = row & 1;
  if (msaa == MsaaSamples::k4X) return Mad(lower, 2, column);
  return Select(msaa_2x_supported, lower ^ 1, lower * 3);
}

}  // namespace

std::vector<uint8_t> BuildResolveClearShader(bool is_64bpp, bool is_scaled) {
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(8, 8, 1);
  dxbc::ConstantBuffer constants = shader.Constants("push_consts_br", 0);
  const UInt value = constants.Add<uint32_t>("br_resolve_clear_value", 2);
  const ResolveSurfaceCode surface(constants, is_scaled);
  const auto edram = shader.WritableBuffer<uint32_t>("br_resolve_edram", 0, kWordsPerElement);

  const UInt samples_log2 = surface.samples_log2();
  const UInt offset = shader.ThreadId()("xy") * UInt(kSamplesPerThread, 1);
  // Only columns are checked, so the number of groups is what limits the rows.
  shader.ReturnIf(offset.x() >= surface.width() << samples_log2.x());
  const UInt sample = (surface.origin() << samples_log2) + offset;
  // A sample of 64 bits takes two columns of words. It is never depth, so Locate needs no exchange
  // of halves for it.
  const UInt column = is_64bpp ? sample.x() << 1 : sample.x();
  const UInt element = surface.Locate(column, sample.y(), !is_64bpp) >> 2;
  // Two stores cover 8 words, or four cover 16 with 64 bits. Locate keeps such runs together, so
  // one index serves them all.
  for (uint32_t i = 0; i < (kSamplesPerThread << is_64bpp) / kWordsPerElement; ++i) {
    edram.Store(element + i, is_64bpp ? value("xyxy") : value("xxxx"));
  }
  return shader.Finish();
}

std::vector<uint8_t> BuildHostDepthStoreShader(MsaaSamples msaa) {
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(8, 8, 1);
  dxbc::ConstantBuffer constants = shader.Constants("push_consts_br", 0);
  const UInt rectangle = constants.Add<uint32_t>("br_host_depth_store_rectangle");
  const UInt target = constants.Add<uint32_t>("br_host_depth_store_render_target");
  const auto source =
      shader.Resource<float>("br_host_depth_store_source",
                             msaa == MsaaSamples::k1X ? dxbc::ResourceDimension::kTexture2D
                                                      : dxbc::ResourceDimension::kTexture2DMs,
                             0);
  const auto dest =
      shader.WritableBuffer<uint32_t>("br_host_depth_store_dest", 0, kWordsPerElement);

  const uint32_t columns_log2 = GetSampleColumnsLog2(msaa);
  const UInt samples_log2(columns_log2, GetSampleRowsLog2(msaa));
  const UInt scale = ExtractBits(target, UInt(10, 13), 3);
  // The rectangle counts units of 8 unscaled pixels. The product comes before the shift: a scale
  // of 2 and two columns of samples give 32.
  const UInt samples_per_unit = scale * 8 << samples_log2;
  const UInt offset = shader.ThreadId()("xy") * UInt(kSamplesPerThread, 1);
  // The width is stored less one, so 0 stands for one unit.
  shader.ReturnIf(offset.x() >= ((rectangle >> 20) + 1) * samples_per_unit.x());
  const UInt sample = Mad(ExtractBits(rectangle, UInt(0, 10), 10), samples_per_unit, offset);

  const UInt tile_size = scale * UInt(kEdramTileWidth, kEdramTileHeight);
  const auto [tile, within] = Divide(sample, tile_size);
  // No base is added: the buffer begins with the first tile of the target.
  const UInt tile_index = Mad(tile.y(), ExtractBits(target, 0, 10), tile.x());
  const UInt element =
      Mad(Mad(tile_index, tile_size.y(), within.y()), tile_size.x(), within.x()) >> 2;

  const UInt first_pixel = sample >> samples_log2;
  const auto load = [&](uint32_t column) {
    // Where a pixel has two columns of samples, column 5 is column 1 of the third pixel.
    const UInt pixel = first_pixel + UInt(column >> columns_log2, 0);
    if (msaa == MsaaSamples::k1X) return source.Load(pixel).x();
    return source
        .LoadSample(pixel, GetHostSample(msaa, IsBitSet(target, 16), sample.y(), column & 1))
        .x();
  };
  for (uint32_t i = 0; i < kSamplesPerThread; i += kWordsPerElement) {
    // The bits of the floats are stored as they are, without conversion to a guest format.
    dest.Store(element + i / kWordsPerElement,
               AsUInt(Join(load(i), load(i + 1), load(i + 2), load(i + 3))));
  }
  return shader.Finish();
}

std::vector<uint8_t> BuildClearVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  const UInt index = shader.Input<uint32_t>({.name = "SV_VertexID", .size = 1});
  // Indices 0, 1 and 2 give (-1, 1), (3, 1) and (-1, -3), a single triangle that covers the whole
  // viewport.
  const Float corner = ToFloat(ExtractBits(index, UInt(0, 1), 1));
  shader.Output<float>({"SV_Position"}) =
      Join(Mad(corner, Float(4.0f, -4.0f), Float(-1.0f, 1.0f)), Float(0.0f, 1.0f));
  return shader.Finish();
}

std::vector<uint8_t> BuildClearPixelShader() {
  ShaderWriter shader(ProgramType::kPixel);
  const UInt value = shader.Constants("BrClearConstants", 0).Add<uint32_t>("br_clear_value", 2);
  // An integer output passes both words on bit for bit.
  shader.Output<uint32_t>({.name = "SV_Target", .size = 2}) = value;
  return shader.Finish();
}

std::vector<uint8_t> BuildTransferVertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  const Float position = shader.Input<float>({.name = "POSITION", .size = 2});
  // No transform is applied, so the vertices must already be in clip space.
  shader.Output<float>({"SV_Position"}) = Join(position, Float(0.0f, 1.0f));
  return shader.Finish();
}

}  // namespace orvane::graphics::d3d12
