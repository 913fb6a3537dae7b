/*
 * Turns the guest layout of a texture into a list of pictures for the load shader to write into
 * one buffer, and a list of boxes to copy from there into the host's levels. PlanLoad has a
 * Planner go through the base and then the mips. For each level the Planner first adds the stored
 * picture, if it is a new one, and then the copies from it, which refer to the picture added last.
 * The running buffer size gives each picture its offset, so pictures lie behind one another in the
 * order they were added.
 */
#include "graphics/d3d12/texture/load_plan.h"

#include <orvane/core/cvar.h>
#include <orvane/platform/bits.h>

#include <algorithm>
#include <array>

namespace orvane::graphics::d3d12 {

namespace {

using texture_util::GuestTextureLayout;

struct Extent {
  uint32_t width;
  uint32_t height;
  uint32_t depth;
};

// A level never gets smaller than 1 on any axis: a size of 5 at level 3 is 1, not 0.
uint32_t AtLevel(uint32_t base_size, uint32_t level) {
  return std::max(base_size >> level, 1u);
}

Extent AtLevel(Extent base, uint32_t level) {
  return {AtLevel(base.width, level), AtLevel(base.height, level), AtLevel(base.depth, level)};
}

// A stretch of one axis that is copied, in host texels from the level's corner.
struct Stretch {
  uint32_t from;
  uint32_t to;
  uint32_t length;
};

// Halving a scaled size is not always scaling a halved one: either side may be the smaller. Where
// the host's level is the larger, by less than the scale, the second stretch fills the rest with
// the end of the data. Otherwise that one is empty.
std::array<Stretch, 2> CoverAxis(uint32_t base_size, uint32_t level, uint32_t scale,
                                 uint32_t block_size) {
  // For size 5 at scale 3, level 1 has 15 >> 1 = 7 host texels, but the data has only 2 * 3 = 6.
  // The second stretch then copies texel 5 once more, to 6. For size 1 at scale 2, level 1 has one
  // host texel, and the minimum cuts the two of the data to that.
  const uint32_t size = AlignUp(AtLevel(base_size * scale, level), block_size);
  const uint32_t data = std::min(AlignUp(AtLevel(base_size, level), block_size) * scale, size);
  const uint32_t rest = size - data;
  // A rest is less than the scale and the data is then at least the scale, so data - rest does not
  // wrap.
  return {{{0, 0, data}, {data - rest, data, rest}}};
}

class Planner {
 public:
  // The block size is 1 where the shader writes single texels, so that the sizes below count
  // texels there. It depends on guest_, which has to stay declared before it. The layout is kept
  // by reference and must outlive the planner.
  Planner(TextureKey key, const GuestTextureLayout& layout, const HostFormat& format,
          uint32_t scale_x, uint32_t scale_y)
      : key_(key),
        layout_(layout),
        guest_(key.format_info()),
        host_format_(format.GetResourceFormat()),
        params_(GetLoadShaderParams(format.GetLoadShaderIndex())),
        host_block_width_(format.keeps_blocks() ? guest_.block_width : 1),
        host_block_height_(format.keeps_blocks() ? guest_.block_height : 1),
        scale_x_(scale_x),
        scale_y_(scale_y) {}

  void AddRegion(TextureRegion region, uint32_t first_level, uint32_t last_level) {
    // With the tail at level 3 and mips 1 to 5, levels 1, 2 and 3 are stored, and the copies of 3,
    // 4 and 5 all come from the last. Where max_mip is 0, the mips run from 1 to 0 and nothing is
    // added.
    for (uint32_t level = first_level; level <= last_level; ++level) {
      // Where the tail begins at level 0, the base and the mips each have one of their own.
      if (level == first_level || level <= layout_.tail_level) {
        AddStoredLevel(region, std::min(level, layout_.tail_level));
      }
      AddCopies(level);
    }
  }

  LoadPlan Finish() { return std::move(plan_); }

 private:
  void AddStoredLevel(TextureRegion region, uint32_t level) {
    const bool is_base = region == TextureRegion::kBase;
    const GuestTextureLayout::Level& guest =
        is_base ? layout_.base_level : layout_.mip_levels[level];
    // The tail is loaded as a whole, so its size is what all the levels in it use, not the size of
    // one level.
    const Extent texels =
        level == layout_.tail_level
            ? Extent{guest.used_width_blocks * guest_.block_width,
                     guest.used_height_blocks * guest_.block_height, guest.used_depth}
            : AtLevel({key_.width(), key_.height(), key_.depth()}, level);
    const D3D12_SUBRESOURCE_FOOTPRINT footprint = GetFootprint(texels);
    // Widened before multiplying, so that the product does not overflow 32 bits. The height is
    // already a multiple of the block height.
    const uint64_t layer_size =
        uint64_t{footprint.RowPitch} * (footprint.Height / host_block_height_) * footprint.Depth;
    const uint32_t block_bytes =
        guest_.block_width * guest_.block_height * guest_.bits_per_pixel / 8;
    // Scaled guest data takes this many times the bytes, so offsets and strides between layers
    // grow by it. The row pitch does not: the shader finds the unscaled block first.
    const uint32_t area = scale_x_ * scale_y_;

    // The pitch is in blocks for tiled data and in bytes for linear data, as the shader's two
    // address formulas expect. The size in blocks is scaled, since threads cover scaled blocks.
    // The layer stride is rounded up to the placement alignment, so the next picture starts at an
    // offset that Direct3D accepts.
    const LoadPlan::StoredLevel& stored = plan_.stored_levels.emplace_back(LoadPlan::StoredLevel{
        .region = region,
        .constants = {.is_tiled_3d_endian_scale = GetFlags(),
                      .guest_offset = is_base ? 0 : layout_.mip_level_offsets[level] * area,
                      .guest_pitch_aligned =
                          guest.row_stride_bytes / (key_.tiled ? block_bytes : 1),
                      .guest_z_stride_block_rows_aligned = guest.slice_stride_rows,
                      .size_blocks = {DivideRoundingUp(texels.width, guest_.block_width) * scale_x_,
                                      DivideRoundingUp(texels.height, guest_.block_height) *
                                          scale_y_,
                                      texels.depth},
                      .host_offset = static_cast<uint32_t>(plan_.buffer_size),
                      .host_pitch = footprint.RowPitch,
                      .height_texels = texels.height},
        .footprint = {plan_.buffer_size, footprint},
        .guest_layer_stride = guest.layer_stride_bytes * area,
        .host_layer_stride = AlignUp(layer_size, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT)});
    // Room for all layers of this picture, before the next one begins.
    plan_.buffer_size += stored.host_layer_stride * key_.array_size();
  }

  // The shader's Constants take these fields apart again. It reads two bits of endianness and
  // three of each scale, so a scale must not exceed 7.
  uint32_t GetFlags() const {
    return uint32_t{key_.tiled} << LoadConstants::kTiledBit |
           uint32_t{key_.is_3d()} << LoadConstants::k3DBit |
           uint32_t{key_.endian} << LoadConstants::kEndianShift |
           scale_x_ << LoadConstants::kScaleXShift | scale_y_ << LoadConstants::kScaleYShift;
  }

  // The scale multiplies whole blocks, as that is what the shader writes.
  D3D12_SUBRESOURCE_FOOTPRINT GetFootprint(Extent texels) const {
    const uint32_t width = AlignUp(texels.width, host_block_width_) * scale_x_;
    // A thread writes all its blocks even if just the first is inside the picture, so a row needs
    // room for whole threads. A shader that decodes four blocks of 4 texels covers 16: a width of
    // 20 takes 32 texels, or 128 bytes at 4 bytes each, and the pitch becomes 256.
    const uint32_t blocks_per_thread = guest_.block_width / host_block_width_
                                       << params_.guest_blocks_per_thread_log2;
    const uint32_t row_blocks = AlignUp(width / host_block_width_, blocks_per_thread);
    return {.Format = host_format_,
            .Width = width,
            .Height = AlignUp(texels.height, host_block_height_) * scale_y_,
            .Depth = texels.depth,
            .RowPitch = AlignUp(row_blocks * params_.bytes_per_host_block,
                                D3D12_TEXTURE_DATA_PITCH_ALIGNMENT)};
  }

  // From the stored level that was added last.
  void AddCopies(uint32_t level) {
    // Levels before the tail begin at the corner of their own picture, so their offset stays zero.
    texture_util::PackedMipOffset offset{};
    if (level >= layout_.tail_level) {
      offset = texture_util::GetPackedMipOffset(key_.width(), key_.height(), key_.depth(),
                                                key_.format, level);
    }
    const uint32_t left = offset.x_blocks * guest_.block_width * scale_x_;
    const uint32_t top = offset.y_blocks * guest_.block_height * scale_y_;
    for (const Stretch y : CoverAxis(key_.height(), level, scale_y_, host_block_height_)) {
      for (const Stretch x : CoverAxis(key_.width(), level, scale_x_, host_block_width_)) {
        // At scale 1 the second stretches are empty and one copy is left. Direct3D does not take
        // an empty box as a copy of anything, so none is added.
        if (x.length == 0 || y.length == 0) continue;
        plan_.copies.push_back(
            {.level = level,
             .stored_level = static_cast<uint32_t>(plan_.stored_levels.size() - 1),
             .box = {.left = left + x.from,
                     .top = top + y.from,
                     .front = offset.z,
                     .right = left + x.from + x.length,
                     .bottom = top + y.from + y.length,
                     .back = offset.z + AtLevel(key_.depth(), level)},
             .x = x.to,
             .y = y.to});
      }
    }
  }

  const TextureKey key_;
  const GuestTextureLayout& layout_;
  const xenos::FormatInfo& guest_;
  const DXGI_FORMAT host_format_;
  const LoadShaderParams& params_;
  const uint32_t host_block_width_;
  const uint32_t host_block_height_;
  const uint32_t scale_x_;
  const uint32_t scale_y_;
  LoadPlan plan_;
};

}  // namespace

// The base comes first, so its picture is at the start of the buffer when both are loaded.
LoadPlan PlanLoad(TextureKey key, const GuestTextureLayout& layout, const HostFormat& format,
                  uint32_t scale_x, uint32_t scale_y, bool load_base, bool load_mips) {
  Planner planner(key, layout, format, scale_x, scale_y);
  if (load_base) planner.AddRegion(TextureRegion::kBase, 0, 0);
  if (load_mips) planner.AddRegion(TextureRegion::kMips, 1, key.max_mip);
  return planner.Finish();
}

}  // namespace orvane::graphics::d3d12
