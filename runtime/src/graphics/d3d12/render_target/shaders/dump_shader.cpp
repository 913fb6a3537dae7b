/*
 * Generates the compute shader that writes a host render target back into the EDRAM buffer as
 * guest bits, one sample per thread. BuildDumpShader declares the interface, then LocateThread
 * turns the thread's position into a buffer element and a source sample, and DumpSample loads,
 * encodes and stores that sample. The two emitting steps communicate only through the temporaries
 * kValue and kWork, so their order is fixed.
 */
#include "target_code.h"
#include "target_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {

using dxbc::Dest;
using dxbc::OperandType;
using dxbc::ReturnType;
using dxbc::Scalar;
using dxbc::Src;

// The source's position, which the loaded value replaces, and what is needed on the way.
constexpr uint32_t kValue = 0, kWork = 1;
constexpr Scalar kElement(kWork, 0), kScratch(kWork, 1), kStencil(kWork, 3);

struct DumpOperands {
  Src offsets, pitches, source, stencil;
  Dest edram;
};

DumpOperands AddBindings(RenderTargetKey key, dxbc::ShaderInterface& interface) {
  const dxbc::ResourceDimension dimension = GetHostDimension(key.msaa);
  DumpOperands operands;
  operands.offsets = AddWordConstant(interface, "br_edram_dump_offsets", 0);
  operands.pitches = AddWordConstant(interface, "br_edram_dump_pitches", 1);
  operands.source =
      interface.AddResource({"br_edram_dump_source", 0, dimension, GetHostValueType(key),
                             key.is_depth ? 1 : GetComponentCount(key.color_format())});
  if (key.is_depth) {
    // D3D12 returns stencil in the second component of such a view, hence two components here and
    // y() in DumpSample.
    operands.stencil =
        interface.AddResource({"br_edram_dump_stencil", 1, dimension, ReturnType::kUInt, 2});
  }
  operands.edram = interface.AddUav(
      {"br_edram", 0, dxbc::ResourceDimension::kBuffer, ReturnType::kUInt, 1u + key.is_64bpp()});
  return operands;
}

// Leaves the element of the buffer in kElement, and the sample of the source in kValue.
void LocateThread(dxbc::Assembler& a, const TargetCode& code, RenderTargetKey key,
                  const EdramLayout& edram, const DumpOperands& operands) {
  // An element of 64 bits takes two words, so a tile is half as many elements wide.
  const uint32_t width = edram.tile_width() >> key.is_64bpp(), height = edram.tile_height();
  const Src tile_size = Src::L(width, height, width, height);
  const Scalar x(kValue, 0), y(kValue, 1), tile(kValue, 2), tile_y(kValue, 3);
  const Src tile_mask = Src::L(kEdramTileCount - 1);

  // Quotients, the tile's column and row, go to zw and remainders, the place in the tile, to xy.
  // With tiles of 80 by 16, thread (85, 20) is at (5, 4) in tile (1, 1).
  a.OpUDiv(Dest::R(kValue, "zw"), Dest::R(kValue, "xy"),
           Src::Of(OperandType::kInputThreadId, "xyxy"), tile_size);
  a.OpUBfe(kScratch, Src::L(10u), Src::L(0u), operands.pitches);
  a.OpUMad(tile, tile_y, kScratch, tile);
  a.OpUBfe(kScratch, Src::L(12u), Src::L(0u), operands.offsets);
  a.OpIAdd(tile, tile, kScratch);

  a.OpMov(kElement, x);
  // Must come before the row is added, while kElement is still only a column.
  if (key.is_depth) code.ExchangeHalves(kElement, kScratch);
  a.OpUMad(kElement, y, Src::L(width), kElement);
  // The mask goes to kScratch and wraps tiles past the end of the EDRAM; it works because the tile
  // count is a power of two.
  a.OpAnd(kScratch, tile, tile_mask);
  a.OpUMad(kElement, kScratch, Src::L(width * height), kElement);

  // Tiles below the source's base are those that it reaches after the end of the EDRAM.
  a.OpUBfe(kScratch, Src::L(11u), Src::L(12u), operands.offsets);
  // With 2048 tiles, tile 2 of a source based at 2040 gives -2038, which the mask turns into 10.
  a.OpIAdd(tile, tile, -kScratch);
  a.OpAnd(tile, tile, tile_mask);
  a.OpUBfe(kScratch, Src::L(10u), Src::L(10u), operands.pitches);
  a.OpUDiv(tile_y, tile, tile, kScratch);
  // Needs the remainders in xy, which nothing above may overwrite.
  a.OpUMad(Dest::R(kValue, "xy"), Src::R(kValue, "zw"), tile_size, Src::R(kValue));
}

void DumpSample(dxbc::Assembler& a, const TargetCode& code, RenderTargetKey key,
                const DumpOperands& operands) {
  code.SampleToTexel(key.msaa, kValue);
  if (key.is_depth) {
    const Scalar depth(kValue, 0);
    // Stencil is loaded first, because the depth replaces x of the coordinates that both loads
    // use.
    code.Load(kStencil, key.msaa, kValue, operands.stencil.y());
    code.Load(depth, key.msaa, kValue, operands.source);
    code.EncodeDepth(key.depth_format(), depth, depth, kScratch);
    // Depth goes to bits 8 to 31 above the stencil: 0xABCDEF and 0x12 give 0xABCDEF12.
    a.OpBfi(depth, Src::L(24u), Src::L(8u), depth, kStencil);
  } else {
    code.Load(Dest::R(kValue, dxbc::LowComponents(GetComponentCount(key.color_format()))), key.msaa,
              kValue, operands.source);
    code.PackColor(key.color_format(), kValue, kScratch);
  }
  a.OpStoreUAVTyped(operands.edram, kElement, 1,
                    key.is_64bpp() ? Src::R(kValue, "xy") : Src::R(kValue, "x"));
}

}  // namespace

void BuildDumpShader(RenderTargetKey source, const RenderTargetSettings& settings,
                     std::vector<uint32_t>& words) {
  // temp_count has to cover kValue and kWork, and must grow with any further register.
  dxbc::ShaderInterface interface = {
      .type = dxbc::ProgramType::kCompute,
      .inputs = {{.read_mask = 0b0011, .special = OperandType::kInputThreadId}},
      .temp_count = 2,
      .thread_group = {kDumpGroupWidth, kDumpGroupHeight, 1}};
  const DumpOperands operands = AddBindings(source, interface);
  dxbc::WriteShader(words, interface, [&](dxbc::Assembler& a) {
    const TargetCode code(a, settings);
    LocateThread(a, code, source, settings.edram, operands);
    DumpSample(a, code, source, operands);
    a.OpRet();
  });
}

}  // namespace orvane::graphics::d3d12
