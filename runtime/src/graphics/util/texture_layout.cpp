// Where the levels of a guest texture lie.
#include <orvane/graphics/util/texture_util.h>
#include <orvane/platform/bits.h>

#include <algorithm>

namespace orvane::graphics::texture_util {
namespace {

using Level = GuestTextureLayout::Level;

constexpr uint32_t kTileSize = 32;
constexpr uint32_t kTileDepth = 4;
// Applies to rows of linear mips only; the base keeps the pitch from its description.
constexpr uint32_t kLinearMipRowAlignment = 256;
constexpr uint32_t kLayerAlignment = 4096;
// Levels are packed once their shorter side is down to 16 texels.
constexpr uint32_t kPackedSizeLog2 = 4;
constexpr uint32_t kCubeFaces = 6;

// The shorter side decides: 256 x 128 gives 7 - 4 = 3. Taking the maximum before subtracting gives
// 0 for sides of up to 16 texels, where the unsigned difference would wrap.
uint32_t GetTailLevel(uint32_t width, uint32_t height) {
  return std::max(Log2Ceil(std::min(width, height)), kPackedSizeLog2) - kPackedSizeLog2;
}

uint32_t Shrink(uint32_t size, uint32_t level) {
  return std::max(size >> level, 1u);
}

// A texture with the sizes that its dimension does not have set to 1.
class Shape {
 public:
  explicit Shape(const GuestTextureDescription& texture)
      : width(texture.width_texels),
        height(texture.dimension == TextureDimension::k1D ? 1 : texture.height_texels),
        depth(texture.dimension == TextureDimension::k3D ? texture.depth_or_array_size : 1),
        layers(texture.dimension == TextureDimension::kCube ? kCubeFaces
               : texture.dimension == TextureDimension::k2D ? texture.depth_or_array_size
                                                            : 1),
        texture_(texture),
        format_(xenos::GetFormatInfo(texture.format)),
        bytes_per_block_(format_.block_width * format_.block_height * format_.bits_per_pixel / 8) {}

  Level StridesOfBase() const {
    return StridesOf(texture_.base_pitch_texels_div_32 * kTileSize, height, 1);
  }
  // Mips are stored as if the sizes were powers of two.
  Level StridesOfMip(uint32_t level) const {
    // Rounding up comes before shrinking: a width of 100 counts as 128, so level 2 is stored 32
    // texels wide, though only 25 are used.
    return StridesOf(Shrink(std::bit_ceil(width), level), Shrink(std::bit_ceil(height), level),
                     texture_.is_tiled ? 1 : kLinearMipRowAlignment);
  }

  // Makes the used part of the storage hold that level too.
  void Include(Level& storage, uint32_t level, const PackedMipOffset& at = {}) const {
    // Requires the strides to be set. The used sizes only grow, so calls for several levels add up
    // to a box around them all, and the byte counts are worked out anew from that box.
    storage.used_width_blocks =
        std::max(storage.used_width_blocks,
                 at.x_blocks + DivideRoundingUp(Shrink(width, level), format_.block_width));
    storage.used_height_blocks =
        std::max(storage.used_height_blocks,
                 at.y_blocks + DivideRoundingUp(Shrink(height, level), format_.block_height));
    storage.used_depth = std::max(storage.used_depth, at.z + Shrink(depth, level));
    storage.layer_used_bytes = UsedBytesOf(storage);
    // Layers lie a full stride apart, but the last one counts only up to its last used byte.
    storage.level_used_bytes = (layers - 1) * storage.layer_stride_bytes + storage.layer_used_bytes;
  }
  void IncludePacked(Level& tail, uint32_t first_level, uint32_t last_level) const {
    for (uint32_t level = first_level; level <= last_level; ++level) {
      Include(tail, level, GetPackedMipOffset(width, height, depth, texture_.format, level));
    }
  }

  const uint32_t width, height, depth, layers;

 private:
  bool is_3d() const { return texture_.dimension == TextureDimension::k3D; }

  Level StridesOf(uint32_t pitch_texels, uint32_t height_texels, uint32_t row_alignment) const {
    // Alignment is in blocks, not texels: 16 texels of a format with 4 x 4 blocks are 4 blocks and
    // still get a pitch of 32.
    const uint32_t pitch = AlignUp(DivideRoundingUp(pitch_texels, format_.block_width), kTileSize);
    const uint32_t row_bytes = AlignUp(pitch * bytes_per_block_, row_alignment);
    const uint32_t rows =
        texture_.dimension == TextureDimension::k1D
            ? 1
            : AlignUp(DivideRoundingUp(height_texels, format_.block_height), kTileSize);
    const uint32_t slices = is_3d() ? AlignUp(depth, kTileDepth) : 1;
    return {.row_stride_bytes = row_bytes,
            .slice_stride_rows = rows,
            .layer_stride_bytes = AlignUp(row_bytes * rows * slices, kLayerAlignment)};
  }

  uint32_t UsedBytesOf(const Level& level) const {
    const uint32_t right = level.used_width_blocks, bottom = level.used_height_blocks;
    if (!texture_.is_tiled) {
      // The last row ends at its last used block. With rows of 256 bytes, 16 rows of 32 blocks of
      // 4 bytes take 15 * 256 + 128 = 3968.
      const uint32_t rows_before = (level.used_depth - 1) * level.slice_stride_rows + bottom - 1;
      return rows_before * level.row_stride_bytes + right * bytes_per_block_;
    }
    // The formats of one bit have blocks of no bytes, and rows of none.
    const uint32_t pitch = level.row_stride_bytes / std::max(bytes_per_block_, 1u);
    const uint32_t size_log2 = Log2Floor(bytes_per_block_);
    return is_3d() ? GetTiledAddressUpperBound3D(right, bottom, level.used_depth, pitch,
                                                 level.slice_stride_rows, size_log2)
                   : GetTiledAddressUpperBound2D(right, bottom, pitch, size_log2);
  }

  // Only a reference, so the description must outlive the shape.
  const GuestTextureDescription& texture_;
  const xenos::FormatInfo& format_;
  // Declared after format_, from which it is computed; members are initialised in this order.
  const uint32_t bytes_per_block_;
};

void LayOutMips(const Shape& shape, GuestTextureLayout& layout) {
  uint32_t offset = 0;
  // The tail is the last level with storage of its own; smaller levels share it.
  const uint32_t last_stored = std::min(layout.last_level, layout.tail_level);
  // Starts at 0 when the tail does. The mips of such a small texture are then packed into
  // mip_levels[0], apart from base_level.
  for (uint32_t level = std::min(layout.tail_level, 1u); level <= last_stored; ++level) {
    Level& storage = layout.mip_levels[level] = shape.StridesOfMip(level);
    if (level == layout.tail_level) {
      shape.IncludePacked(storage, level, layout.last_level);
    } else {
      shape.Include(storage, level);
    }
    layout.mip_level_offsets[level] = offset;
    // Ends at the last used byte, while the offset below moves on by whole strides of all the
    // layers. Without that the next level would overlap the later layers.
    layout.mips_used_bytes = std::max(layout.mips_used_bytes, offset + storage.level_used_bytes);
    offset += shape.layers * storage.layer_stride_bytes;
  }
}

}  // namespace

// Gives where in the shared storage a level begins, or an empty offset for levels before the tail.
// For 256 x 128 the tail is level 3, which is at 16 >> 0 = 16 down the shorter axis. Level 6 is
// the fourth in it and lies at (1 << (8 - 3)) >> 1 = 16 along the longer one.
PackedMipOffset GetPackedMipOffset(uint32_t width, uint32_t height, uint32_t depth,
                                   xenos::TextureFormat format, uint32_t level) {
  const uint32_t tail_level = GetTailLevel(width, height);
  if (level < tail_level) return {};
  const uint32_t place = level - tail_level;
  const uint32_t width_log2 = Log2Ceil(width), height_log2 = Log2Ceil(height);
  const bool is_wide = height_log2 < width_log2;

  // The first three levels lie side by side across the shorter axis, the others along the longer
  // one, and the very smallest after each other.
  constexpr uint32_t kLevelsAcross = 3;
  uint32_t across = 0, along = 0, z = 0;
  if (place < kLevelsAcross) {
    across = 1u << kPackedSizeLog2 >> place;
  } else {
    // This has come down to 4 at the last level that the width and height call for. It is smaller
    // only at levels that exist because of the depth, and these are told apart by z. For 16 x 16 x
    // 32, level 5 is at 2 along and z = 4 * (6 - 5) = 4.
    along = 1u << (std::max(width_log2, height_log2) - tail_level) >> (place - 2);
    if (along < 4) z = kTileDepth * (std::max(Log2Ceil(depth), place + 1) - place);
  }
  const xenos::FormatInfo& info = xenos::GetFormatInfo(format);
  // Places are worked out in texels and divided only here: 8 texels are 2 blocks of 4.
  return {.is_packed = true,
          .x_blocks = (is_wide ? along : across) / info.block_width,
          .y_blocks = (is_wide ? across : along) / info.block_height,
          .z = z};
}

GuestTextureLayout GetGuestTextureLayout(const GuestTextureDescription& texture) {
  const Shape shape(texture);
  GuestTextureLayout layout{};
  // The logarithms and the differences by one further on need sizes of at least 1, so an empty
  // texture gets an empty layout.
  if (!shape.width || !shape.height || !shape.depth || !shape.layers) return layout;

  layout.layer_count = shape.layers;
  // Depth counts too, so a deep texture can have more levels than its width and height alone would
  // give.
  layout.last_level = std::min({Log2Floor(std::max({shape.width, shape.height, shape.depth})),
                                texture.max_level, GuestTextureLayout::kMaxLevels - 1});
  layout.tail_level = texture.has_packed_levels ? GetTailLevel(shape.width, shape.height)
                                                : GuestTextureLayout::kNoTail;
  if (texture.has_base) {
    layout.base_level = shape.StridesOfBase();
    // A base that is itself in the tail doesn't begin at the start of its storage, so its packed
    // offset must be included in the used size.
    if (layout.tail_level == 0) {
      shape.IncludePacked(layout.base_level, 0, 0);
    } else {
      shape.Include(layout.base_level, 0);
    }
  }
  if (layout.last_level > 0) LayOutMips(shape, layout);
  return layout;
}

}  // namespace orvane::graphics::texture_util
