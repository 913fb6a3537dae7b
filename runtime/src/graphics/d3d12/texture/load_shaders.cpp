/*
 * Generates the compute shaders that convert guest texture data into rows of a copy buffer. A
 * table gives each shader its element sizes, its blocks per thread and its conversion, and
 * LoadShaderWriter puts the common code around that conversion. Each thread finds the addresses of
 * two source elements, loads them with the guest's byte order undone, converts them and stores one
 * or four rows. The layout of the constants and the room in the buffer come from the load plan, so
 * the address arithmetic here has to agree with it.
 */
#include "graphics/d3d12/texture/load_shaders.h"

#include <orvane/graphics/pipeline/texture/texture_code.h>

#include <algorithm>

#include "graphics/d3d12/texture/load_conversions.h"

namespace orvane::graphics::d3d12 {

namespace {

using namespace load_conversions;
using dxbc::Bool;
using dxbc::ShaderWriter;
using dxbc::UInt;
using texture_code::SwapWidth;

struct LoadShaderInfo {
  // A thread has two source elements.
  uint32_t bytes_per_guest_block_log2() const {
    // Two elements hold all blocks of a thread. Elements of 16 bytes and 4 blocks give 4 + 1 - 2 =
    // 3, so 8 bytes for each block.
    return params.source_element_size_log2 + 1 - params.guest_blocks_per_thread_log2;
  }

  LoadShader shader;
  LoadShaderParams params;
  bool has_scaled_variant;
  Conversion* convert;
};

using enum LoadShader;
// The numbers are the log2 of the source and destination element sizes, the bytes of a host block
// and the log2 of the guest blocks per thread. The last must be at least 1, as the blocks are
// split between two elements. Conversions that give four rows have no scaled variant, since Store
// takes their height from the unscaled height_texels.
constexpr LoadShaderInfo kLoadShaders[] = {
    {kCopy8bpb, {3, 4, 1, 4}, true, Copy8},
    {kCopy16bpb, {4, 4, 2, 4}, true, CopyWords},
    {kCopy32bpb, {4, 4, 4, 3}, true, CopyWords},
    {kCopy64bpb, {4, 4, 8, 2}, true, CopyWords},
    {kCopy128bpb, {4, 4, 16, 1}, true, CopyWords},
    {kConvert1555, {4, 4, 2, 4}, true, Convert1555},
    {kConvert565, {4, 4, 2, 4}, true, Convert565},
    {kConvert655, {4, 4, 2, 4}, true, Convert655},
    {kConvert4444, {4, 4, 2, 4}, true, Convert4444},
    {kCopyCrY1CbY0, {4, 4, 4, 3}, false, CopyCrY1CbY0},
    {kDecompressCrY1CbY0, {4, 4, 8, 3}, false, DecompressCrY1CbY0},
    {kCopyY1CrY0Cb, {4, 4, 4, 3}, false, CopyY1CrY0Cb},
    {kDecompressY1CrY0Cb, {4, 4, 8, 3}, false, DecompressY1CrY0Cb},
    {kExpand111110, {4, 4, 8, 3}, true, Expand111110},
    {kExpand111110Snorm, {4, 4, 8, 3}, true, Expand111110Snorm},
    {kExpand101111, {4, 4, 8, 3}, true, Expand101111},
    {kExpand101111Snorm, {4, 4, 8, 3}, true, Expand101111Snorm},
    {kDecompressDxt1, {4, 4, 4, 2}, false, DecompressDxt1},
    {kDecompressDxt23, {4, 4, 4, 1}, false, DecompressDxt23},
    {kDecompressDxt45, {4, 4, 4, 1}, false, DecompressDxt45},
    {kDecompressDxn, {4, 4, 2, 1}, false, DecompressDxn},
    {kDecodeDxt3a, {4, 4, 1, 2}, false, DecodeDxt3a},
    {kDecodeDxt3aAs1111, {4, 4, 2, 2}, false, DecodeDxt3aAs1111},
    {kDecompressDxt5a, {4, 4, 1, 2}, false, DecompressDxt5a},
    {kDecodeCtx1, {4, 4, 2, 2}, false, DecodeCtx1},
    {kConvertDepth24, {4, 4, 4, 3}, true, ConvertDepth24},
    {kConvertDepth24Float, {4, 4, 4, 3}, true, ConvertDepth24Float},
};

// Searches by the shader's value, so the order of the table does not matter. Gives null for what
// is not in it, such as kUnknown.
const LoadShaderInfo* FindLoadShader(LoadShader shader) {
  const auto* info = std::ranges::find(kLoadShaders, shader, &LoadShaderInfo::shader);
  return info == std::end(kLoadShaders) ? nullptr : info;
}

// LoadConstants, as the shader sees them.
struct Constants {
  // C++ initializes members in the order of their declaration, so the order at the end of this
  // struct decides in which order the fields are added to the buffer. Keep both in the order of
  // LoadConstants.
  explicit Constants(dxbc::ConstantBuffer buffer)
      : flags(buffer.Add<uint32_t>("br_texture_load_is_tiled_3d_endian_scale")),
        guest_offset(buffer.Add<uint32_t>("br_texture_load_guest_offset")),
        guest_pitch(buffer.Add<uint32_t>("br_texture_load_guest_pitch_aligned")),
        guest_z_stride(buffer.Add<uint32_t>("br_texture_load_guest_z_stride_block_rows_aligned")),
        size_blocks(buffer.Add<uint32_t>("br_texture_load_size_blocks", 3)),
        host_offset(buffer.Add<uint32_t>("br_texture_load_host_offset")),
        host_pitch(buffer.Add<uint32_t>("br_texture_load_host_pitch")),
        height_texels(buffer.Add<uint32_t>("br_texture_load_height_texels")) {}

  Bool is_tiled() const { return (flags & (1u << LoadConstants::kTiledBit)) != 0; }
  Bool is_3d() const { return (flags & (1u << LoadConstants::k3DBit)) != 0; }
  UInt endian() const { return ExtractBits(flags, LoadConstants::kEndianShift, 2); }
  // Two offsets in one extraction: x gets the horizontal scale and y the vertical one.
  UInt scale() const {
    return ExtractBits(flags, UInt(LoadConstants::kScaleXShift, LoadConstants::kScaleYShift), 3);
  }

  UInt flags, guest_offset, guest_pitch, guest_z_stride;
  UInt size_blocks, host_offset, host_pitch, height_texels;
};

class LoadShaderWriter {
 public:
  LoadShaderWriter(const LoadShaderInfo& info, bool scaled)
      : info_(info), block_log2_(info.bytes_per_guest_block_log2()), scaled_(scaled) {}

  std::vector<uint8_t> Write() {
    shader_.SetThreadGroup(kLoadThreadsPerGroupX, kLoadThreadsPerGroupY, 1);
    const uint32_t blocks_log2 = info_.params.guest_blocks_per_thread_log2;
    const UInt first_block = thread_.x() << blocks_log2;
    // Threads are dispatched in whole groups, so some can lie outside the picture. They must stop
    // before they write over what follows. Only the first block is tested; the row pitch leaves
    // room for the others.
    shader_.ReturnIf(Any(Join(first_block, thread_.y()) >= constants_.size_blocks("xy")));

    // The first blocks of the two elements. With 4 blocks per thread, thread 3 takes blocks 12 and
    // 14; 13 and 15 come with the same loads.
    const UInt offsets = SourceOffsets(first_block + UInt(0, 1u << (blocks_log2 - 1)));
    Store(info_.convert(shader_, Load(offsets + constants_.guest_offset)));
    return shader_.Finish();
  }

 private:
  UInt GuestOffsets(const UInt& x, const UInt& y) {
    const UInt& pitch = constants_.guest_pitch;
    // Starts as the byte offset within a linear row. Tiled addressing replaces it, while linear
    // addressing adds the rows and slices: block 2 of 8 bytes in row 1 with a pitch of 256 is at
    // 256 + 16 = 272.
    dxbc::Variable<uint32_t> offsets = shader_.Var(x << block_log2_);
    shader_.If(
        constants_.is_tiled(),
        [&] {
          offsets = texture_code::TiledOffset(shader_, constants_.is_3d(), x, y, thread_.z(), pitch,
                                              constants_.guest_z_stride, block_log2_);
        },
        [&] { offsets = Mad(Mad(thread_.z(), constants_.guest_z_stride, y), pitch, offsets); });
    return offsets;
  }

  UInt SourceOffsets(const UInt& x) {
    if (!scaled_) return GuestOffsets(x, thread_.y());
    // Scaled blocks are mapped to their guest block first. The guest's address is then found
    // without the scale, and Offset turns it into the place in the scaled data.
    const texture_code::ScaledBlock block =
        texture_code::LocateScaledBlock(x, thread_.y(), constants_.scale(), block_log2_);
    return block.Offset(GuestOffsets(block.guest_x, block.guest_y));
  }

  GuestRun Load(const UInt& offsets) {
    const uint32_t element_log2 = info_.params.source_element_size_log2;
    const auto source = shader_.Resource<uint32_t>(
        "br_texture_load_source", dxbc::ResourceDimension::kBuffer, 0, 1u << (element_log2 - 2));
    // Single bytes have no order to undo. Blocks of more than two bytes are swapped as 32-bit
    // words, which is how the conversions read them.
    const SwapWidth width = block_log2_ == 0   ? SwapWidth::k8
                            : block_log2_ == 1 ? SwapWidth::k16
                                               : SwapWidth::k32;
    // Turns bytes into element numbers, so the offsets have to be multiples of the element size.
    const UInt elements = offsets >> element_log2;
    const auto load = [&](const UInt& element) {
      const UInt words = source.Load(element);
      return width == SwapWidth::k8
                 ? words
                 : texture_code::SwapEndian(shader_, words, constants_.endian(), width);
    };
    return {load(elements.x()), load(elements.y())};
  }

  void Store(const HostRows& rows) {
    const auto dest = shader_.WritableBuffer<uint32_t>("br_texture_load_dest", 0, 4);
    const auto row_count = static_cast<uint32_t>(rows.size());
    const auto elements_per_row = static_cast<uint32_t>(rows[0].size());
    // Also the distance between slices, in rows, so it must match the rows that the plan reserves
    // for each slice. One output row stands for a row of blocks, whereas four are rows of texels.
    const UInt height = row_count == 1 ? constants_.size_blocks.y() : constants_.height_texels;
    const UInt first_row = thread_.y() * row_count;

    for (uint32_t y = 0; y < row_count; ++y) {
      const UInt row = first_row + y;
      // The test in Write already covers the first row. With a height of 6, thread row 1 writes
      // rows 4 and 5 and stops at 6. Rows go upwards, so ending the thread loses nothing.
      if (y > 0) shader_.ReturnIf(row >= height);
      const UInt row_offset =
          Mad(Mad(thread_.z(), height, row), constants_.host_pitch, constants_.host_offset);
      // The shift is exact, as the plan aligns offset and pitch to more than an element. With 4
      // elements per row, 16-byte elements and a pitch of 256, thread (3, 1) starts its second
      // row, row 5, at 1280 / 16 + 12 = 92.
      const UInt first_element =
          Mad(thread_.x(), elements_per_row, row_offset >> info_.params.dest_element_size_log2);
      for (uint32_t x = 0; x < elements_per_row; ++x) {
        dest.Store(x == 0 ? first_element : first_element + x, rows[y][x]);
      }
    }
  }

  const LoadShaderInfo& info_;
  const uint32_t block_log2_;
  const bool scaled_;
  // Constants and thread number are made from the shader, so it must stay declared before them.
  ShaderWriter shader_{dxbc::ProgramType::kCompute};
  const Constants constants_{shader_.Constants("push_consts_br", 0)};
  const UInt thread_ = shader_.ThreadId();
};

}  // namespace

bool HasLoadShader(LoadShader shader, bool scaled) {
  const LoadShaderInfo* info = FindLoadShader(shader);
  return info && (!scaled || info->has_scaled_variant);
}

// The shader must be in the table; HasLoadShader tells whether it is.
const LoadShaderParams& GetLoadShaderParams(LoadShader shader) {
  return FindLoadShader(shader)->params;
}

// Each call uses a new writer, as Write adds its code to the writer's one shader and finishes it.
// A scaled shader should be asked for only where HasLoadShader allows it, because that is not
// checked here.
std::vector<uint8_t> CreateLoadShader(LoadShader shader, bool scaled) {
  return LoadShaderWriter(*FindLoadShader(shader), scaled).Write();
}

}  // namespace orvane::graphics::d3d12
