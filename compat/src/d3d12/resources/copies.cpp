/*
 * Copies and clears the memory of resources directly, and computes how textures are laid out in
 * buffers. CopyTexture turns both of its locations, texture or buffer, into Blocks, so that one
 * loop serves every pairing. The clears build one texel and a mask of the bits to change, which
 * Fill writes into the rectangles; ClearView writes buffers itself. FindFootprints plans offsets
 * and pitches by the same rules that FindBufferBlocks checks. Copies that write into a texture end
 * by telling it through OnWritten which levels have changed.
 */
#include "copies.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

#include "d3d12/report.h"

namespace compat::d3d12 {
namespace {

// RoundUp(300, 256) is 555 / 256 * 256 = 512, while a multiple such as 256 stays as it is. The
// unit must not be 0.
constexpr uint64_t RoundUp(uint64_t value, uint64_t unit) {
  return (value + unit - 1) / unit * unit;
}

// Subtracts instead of adding offset and size, as their sum could wrap around and seem to fit. The
// first comparison keeps the subtraction from going below 0.
bool Fits(uint64_t offset, uint64_t size, uint64_t available) {
  return offset <= available && size <= available - offset;
}

// Rows of blocks in memory, of a texture or a buffer. Sizes are in blocks.
struct Blocks {
  uint8_t* data;
  const Format* format;
  uint32_t block_size;  // With all samples.
  uint32_t width;
  uint32_t height;
  uint32_t depth;
  uint64_t row_pitch;
  uint64_t slice_pitch;
};

// A block that is covered in part counts as whole: 5 texels in blocks of 4 are (5 + 3) / 4 = 2
// blocks.
uint32_t BlocksIn(uint32_t texels, uint32_t block_side) {
  return (texels + block_side - 1) / block_side;
}

std::optional<Blocks> FindTextureBlocks(Resource& texture, uint32_t subresource) {
  if (texture.is_buffer() || subresource >= texture.layout().subresource_count()) {
    return std::nullopt;
  }
  const uint32_t level_count = texture.layout().level_count();
  // Subresources run through all levels of one array slice before the next. With 10 levels,
  // subresource 23 is level 3 of slice 2.
  const Level& level = texture.layout().level(subresource % level_count);
  const Format& format = texture.format();
  return Blocks{.data = texture.LevelData(subresource % level_count, subresource / level_count),
                .format = &format,
                .block_size = format.block_size * texture.sample_count(),
                .width = BlocksIn(level.width, format.block_width),
                .height = BlocksIn(level.height, format.block_height),
                .depth = level.depth,
                .row_pitch = level.row_size,
                .slice_pitch = level.slice_pitch};
}

std::optional<Blocks> FindBufferBlocks(Resource& buffer,
                                       const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& placed) {
  const D3D12_SUBRESOURCE_FOOTPRINT& footprint = placed.Footprint;
  const Format* format = FindFormat(footprint.Format);
  // Rows are counted from 1 below, so an empty footprint has to be turned away here; with no rows,
  // row_count - 1 would wrap around.
  if (!buffer.is_buffer() || !format || !footprint.Width || !footprint.Height || !footprint.Depth ||
      placed.Offset % D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT ||
      footprint.RowPitch % D3D12_TEXTURE_DATA_PITCH_ALIGNMENT) {
    return std::nullopt;
  }
  Blocks blocks{.data = buffer.data() + placed.Offset,
                .format = format,
                .block_size = format->block_size,
                .width = BlocksIn(footprint.Width, format->block_width),
                .height = BlocksIn(footprint.Height, format->block_height),
                .depth = footprint.Depth,
                .row_pitch = footprint.RowPitch};
  // Slices follow each other without a gap; a footprint has no slice pitch of its own.
  blocks.slice_pitch = blocks.row_pitch * blocks.height;
  // Widened before multiplying, since the sizes come from the caller and could overflow 32 bits.
  const uint64_t row_size = uint64_t{blocks.width} * blocks.block_size;
  const uint64_t row_count = uint64_t{blocks.height} * blocks.depth;
  // The last row needs no padding up to the pitch. Three rows of 100 bytes at a pitch of 256 take
  // 2 * 256 + 100 = 612 bytes, not 768.
  if (row_size > blocks.row_pitch ||
      !Fits(placed.Offset, (row_count - 1) * blocks.row_pitch + row_size, buffer.size())) {
    return std::nullopt;
  }
  return blocks;
}

std::optional<Blocks> Find(const D3D12_TEXTURE_COPY_LOCATION& location) {
  if (!location.pResource) return std::nullopt;
  // The type decides which member of the location's union is valid, so only that one may be read.
  Resource& resource = *Resource::From(location.pResource);
  return location.Type == D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX
             ? FindTextureBlocks(resource, location.SubresourceIndex)
             : FindBufferBlocks(resource, location.PlacedFootprint);
}

// Calls function(x, y, width, height) for each part of the rectangles that lies in the target.
template <typename Function>
void ForEachRect(std::span<const D3D12_RECT> rects, const Level& level, Function function) {
  const D3D12_RECT whole = {0, 0, static_cast<LONG>(level.width), static_cast<LONG>(level.height)};
  // The span points to a local, which is fine because it is not used after this function returns.
  if (rects.empty()) rects = {&whole, 1};
  for (const D3D12_RECT& rect : rects) {
    const LONG left = std::max(rect.left, 0);
    const LONG top = std::max(rect.top, 0);
    const LONG right = std::min(rect.right, whole.right);
    const LONG bottom = std::min(rect.bottom, whole.bottom);
    // Rectangles that are empty, reversed or outside the target end up here. Without this the
    // casts below would turn a negative width into a huge one.
    if (left >= right || top >= bottom) continue;
    function(static_cast<uint32_t>(left), static_cast<uint32_t>(top),
             static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top));
  }
}

// Sets the masked bits of every texel in the rectangles.
void Fill(const TargetView& target, const uint8_t* texel, const uint8_t* mask,
          std::span<const D3D12_RECT> rects) {
  Resource& texture = *target.texture;
  const Level& level = texture.layout().level(target.level);
  const uint32_t size = target.format->block_size;
  const uint32_t samples = texture.sample_count();
  // Only when every bit is replaced are all rows equal afterwards. With a partial mask each row
  // has old bits of its own to keep, so the first row can't be copied over the others.
  const bool is_whole = std::all_of(mask, mask + size, [](uint8_t bits) { return bits == 0xFF; });
  ForEachRect(rects, level, [&](uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    // The samples of a texel lie next to each other, so one step in x is size * samples bytes.
    uint8_t* first_row = texture.LevelData(target.level, 0) + size_t{level.row_size} * y +
                         size_t{x} * size * samples;
    const size_t row_size = size_t{width} * samples * size;
    for (uint32_t row = 0; row < height; ++row) {
      uint8_t* texels = first_row + size_t{level.row_size} * row;
      if (is_whole && row > 0) {
        std::memcpy(texels, first_row, row_size);
        continue;
      }
      // Goes from sample to sample, not from texel to texel, so that all samples get the same
      // value.
      for (size_t i = 0; i < row_size; i += size) {
        for (uint32_t j = 0; j < size; ++j) {
          // Bits outside the mask survive: with 0xAB in memory, a texel byte of 0x34 and a mask of
          // 0x0F, the result is 0xA4.
          texels[i + j] = static_cast<uint8_t>((texels[i + j] & ~mask[j]) | (texel[j] & mask[j]));
        }
      }
    }
  });
}

}  // namespace

void CopyBuffer(Resource& destination, uint64_t destination_offset, Resource& source,
                uint64_t source_offset, uint64_t size) {
  if (!destination.is_buffer() || !source.is_buffer() ||
      !Fits(destination_offset, size, destination.size()) ||
      !Fits(source_offset, size, source.size())) {
    Report("CopyBufferRegion: %llu bytes that do not fit", static_cast<unsigned long long>(size));
    return;
  }
  // Both ranges may lie in the same buffer and overlap, which memcpy does not allow.
  std::memmove(destination.data() + destination_offset, source.data() + source_offset, size);
}

void CopyAll(Resource& destination, Resource& source) {
  const D3D12_RESOURCE_DESC& to = destination.description();
  const D3D12_RESOURCE_DESC& from = source.description();
  // The family is compared rather than the format, since the bytes are copied unchanged and never
  // converted.
  const bool are_alike =
      to.Dimension == from.Dimension && to.Width == from.Width && to.Height == from.Height &&
      to.DepthOrArraySize == from.DepthOrArraySize && to.MipLevels == from.MipLevels &&
      to.SampleDesc.Count == from.SampleDesc.Count && destination.size() == source.size() &&
      (destination.is_buffer() || destination.format().family == source.format().family);
  // Copying a resource onto itself is turned away too; the memcpy below needs separate memory.
  if (!are_alike || &destination == &source) {
    Report("CopyResource: \"%s\" and \"%s\" are not alike", destination.name().c_str(),
           source.name().c_str());
    return;
  }
  // One copy moves all subresources, as equal descriptions and sizes give both sides the same
  // arrangement.
  std::memcpy(destination.data(), source.data(), source.size());
  for (uint32_t i = 0; i < destination.layout().subresource_count(); ++i) {
    destination.OnWritten(i % to.MipLevels, i / to.MipLevels);
  }
}

void CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& destination, uint32_t x, uint32_t y, uint32_t z,
                 const D3D12_TEXTURE_COPY_LOCATION& source, const D3D12_BOX* box) {
  const std::optional<Blocks> to = Find(destination);
  const std::optional<Blocks> from = Find(source);
  if (!to || !from) {
    Report("CopyTextureRegion: an unsound %s", to ? "source" : "destination");
    return;
  }
  // Formats may differ as long as their blocks have the same size.
  if (to->block_size != from->block_size) {
    Report("CopyTextureRegion: %s to %s", from->format->name, to->format->name);
    return;
  }
  const uint32_t block_width = from->format->block_width;
  const uint32_t block_height = from->format->block_height;
  uint32_t first_x = 0, first_y = 0, first_z = 0;
  uint32_t width = from->width, height = from->height, depth = from->depth;
  if (box) {
    // An empty box is no error: nothing is copied and nothing reported.
    if (box->left >= box->right || box->top >= box->bottom || box->front >= box->back) return;
    first_x = box->left / block_width;
    first_y = box->top / block_height;
    first_z = box->front;
    // The right edge is rounded up and the left one down. In blocks of 4 texels, a box from 4 to
    // 10 starts at block 1 and ends before block 3, which makes 2 blocks.
    width = BlocksIn(box->right, block_width) - first_x;
    height = BlocksIn(box->bottom, block_height) - first_y;
    depth = box->back - first_z;
  }
  // The destination's own block size counts here, as it may differ from the source's. From
  // R32G32_UINT to BC1_UNORM, both 8 bytes a block, one texel becomes a block of 4 x 4, and an x
  // of 8 means block 2.
  const uint32_t to_x = x / to->format->block_width;
  const uint32_t to_y = y / to->format->block_height;
  // Everything is in blocks by now, except depth, which has none. The loops below rely on this
  // check alone to stay within both memories.
  if (!Fits(first_x, width, from->width) || !Fits(first_y, height, from->height) ||
      !Fits(first_z, depth, from->depth) || !Fits(to_x, width, to->width) ||
      !Fits(to_y, height, to->height) || !Fits(z, depth, to->depth)) {
    Report("CopyTextureRegion: %u x %u x %u blocks that do not fit", width, height, depth);
    return;
  }
  const size_t row_size = size_t{width} * from->block_size;
  for (uint32_t slice = 0; slice < depth; ++slice) {
    const uint8_t* source_row = from->data + (first_z + slice) * from->slice_pitch +
                                first_y * from->row_pitch + size_t{first_x} * from->block_size;
    uint8_t* destination_row = to->data + (z + slice) * to->slice_pitch + to_y * to->row_pitch +
                               size_t{to_x} * to->block_size;
    for (uint32_t row = 0; row < height; ++row) {
      // Source and destination may be the same subresource, so the bytes of a row may overlap.
      std::memmove(destination_row, source_row, row_size);
      source_row += from->row_pitch;
      destination_row += to->row_pitch;
    }
  }
  // Only textures are told of the change; a buffer location has no level to name.
  if (destination.Type == D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX) {
    Resource& texture = *Resource::From(destination.pResource);
    const uint32_t level_count = texture.layout().level_count();
    texture.OnWritten(destination.SubresourceIndex % level_count,
                      destination.SubresourceIndex / level_count);
  }
}

void ClearColor(const TargetView& target, const float color[4], std::span<const D3D12_RECT> rects) {
  if (!target.texture) return;
  const Format& format = *target.format;
  Components components;
  for (int i = 0; i < 4; ++i) {
    // Integers are given as floats of the same value.
    const double number = std::isnan(color[i]) ? 0 : color[i];
    // Components hold raw bits, whatever the type. A color of -1 becomes 0 for kUint, 0xFFFFFFFF
    // for kSint, and the float's own pattern, 0xBF800000, for the rest.
    components[i] = format.numbers == Numbers::kUint
                        ? static_cast<uint32_t>(std::clamp<double>(number, 0, UINT32_MAX))
                    : format.numbers == Numbers::kSint
                        ? static_cast<uint32_t>(static_cast<int32_t>(
                              std::clamp<double>(number, INT32_MIN, INT32_MAX)))
                        : std::bit_cast<uint32_t>(color[i]);
  }
  uint8_t texel[16]{};
  uint8_t mask[16];
  std::memset(mask, 0xFF, sizeof mask);
  format.encode(components, texel);
  Fill(target, texel, mask, rects);
}

void ClearDepthStencil(const TargetView& target, D3D12_CLEAR_FLAGS flags, float depth,
                       uint8_t stencil, std::span<const D3D12_RECT> rects) {
  if (!target.texture) return;
  const Components components = {std::bit_cast<uint32_t>(depth)};
  uint8_t texel[16]{};
  uint8_t mask[16]{};
  target.format->encode(components, texel);
  const bool has_float_depth = target.format->numbers == Numbers::kFloat;
  // Stencil is the byte right after depth: 24 bits of depth fill bytes 0 to 2, a float fills bytes
  // 0 to 3. The same number therefore serves as the size of the depth mask.
  const int stencil_byte = has_float_depth ? 4 : 3;
  if (flags & D3D12_CLEAR_FLAG_DEPTH) std::memset(mask, 0xFF, static_cast<size_t>(stencil_byte));
  // D32_FLOAT has texels of 4 bytes, so there is no byte 4 to hold a stencil. A stencil clear
  // alone then leaves the mask empty, and Fill changes nothing.
  if (flags & D3D12_CLEAR_FLAG_STENCIL && target.format->format != DXGI_FORMAT_D32_FLOAT) {
    texel[stencil_byte] = stencil;
    mask[stencil_byte] = 0xFF;
  }
  Fill(target, texel, mask, rects);
}

void ClearView(const Descriptor& view, const uint32_t values[4],
               std::span<const D3D12_RECT> rects) {
  if (const auto* buffer = std::get_if<shader::BufferView>(&view)) {
    uint8_t element[16]{};
    if (buffer->encode) {
      // Only the bits count here, not what they stand for.
      Report("ClearUnorderedAccessViewUint: elements must be words of 32 bits");
      return;
    }
    // Elements shorter than 16 bytes take only the first values; one of 4 bytes gets values[0].
    std::memcpy(element, values, sizeof element);
    // A rest too short for an element is left alone. With 10 bytes and elements of 4, bytes 0 to 7
    // are written.
    for (uint64_t i = 0; i + buffer->element_size <= buffer->size; i += buffer->element_size) {
      std::memcpy(buffer->data + i, element, buffer->element_size);
    }
    return;
  }
  const auto* texture = std::get_if<TextureView>(&view);
  if (!texture || !texture->texture) {
    Report("ClearUnorderedAccessViewUint: no view to clear");
    return;
  }
  // The lowest bits of each value, whatever they stand for.
  uint32_t words[4]{};
  for (int i = 0; i < 4; ++i) {
    const auto [first_bit, bits] = texture->format->layout.components[i];
    if (!bits) continue;
    // The shift is done in 64 bits because a component can have 32, and shifting a 32-bit 1 that
    // far is undefined.
    const auto mask = static_cast<uint32_t>((uint64_t{1} << bits) - 1);
    // Works because no component crosses a word. For R8G8B8A8_UINT the values 1, 2, 3, 4 make the
    // word 0x04030201.
    words[first_bit / 32] |= (values[i] & mask) << first_bit % 32;
  }
  uint8_t mask[16];
  std::memset(mask, 0xFF, sizeof mask);
  Fill({texture->texture, texture->format, texture->first_level},
       reinterpret_cast<const uint8_t*>(words), mask, rects);
}

void FindFootprints(const D3D12_RESOURCE_DESC& description, uint32_t first, uint32_t count,
                    uint64_t base_offset, D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts,
                    UINT* row_counts, UINT64* row_sizes, UINT64* total_size) {
  const bool is_buffer = description.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
  const Format* format = FindFormat(description.Format);
  const TextureLayout layout =
      is_buffer || !format ? TextureLayout() : TextureLayout(description, *format);
  const uint32_t available = is_buffer ? 1 : layout.subresource_count();
  // Written as a subtraction so that a large first + count can't wrap around and pass.
  if (first >= available || count > available - first) {
    Report("GetCopyableFootprints: subresources %u + %u of %u", first, count, available);
    if (total_size) *total_size = UINT64_MAX;
    return;
  }
  uint64_t end = base_offset;
  for (uint32_t i = 0; i < count; ++i) {
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT placed{};
    // These defaults describe a buffer, a single row of Width bytes; textures replace them below.
    uint64_t row_size = description.Width;
    uint32_t row_count = 1;
    placed.Offset = RoundUp(end, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
    placed.Footprint = {DXGI_FORMAT_UNKNOWN, static_cast<UINT>(description.Width), 1, 1, 0};
    if (!is_buffer) {
      const Level& level = layout.level((first + i) % layout.level_count());
      row_size = level.row_size;
      row_count = level.row_count;
      // Sizes are in texels but cover whole blocks, so a 2 x 2 level in blocks of 4 x 4 is given
      // as 4 x 4.
      placed.Footprint = {
          description.Format, static_cast<UINT>(RoundUp(level.width, format->block_width)),
          static_cast<UINT>(RoundUp(level.height, format->block_height)), level.depth, 0};
    }
    placed.Footprint.RowPitch =
        static_cast<UINT>(RoundUp(row_size, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT));
    const uint64_t rows = uint64_t{row_count} * placed.Footprint.Depth;
    // The last row ends without padding. If a level has 64 rows of 256 bytes and the next has 32
    // rows of 128, the second starts at 16384 and ends at 16384 + 31 * 256 + 128 = 24448.
    end = placed.Offset + (rows - 1) * placed.Footprint.RowPitch + row_size;
    if (layouts) layouts[i] = placed;
    if (row_counts) row_counts[i] = row_count;
    if (row_sizes) row_sizes[i] = row_size;
  }
  // Includes the padding in front of the first subresource: from a base offset of 100, the 412
  // bytes up to 512 count as well.
  if (total_size) *total_size = end - base_offset;
}

}  // namespace compat::d3d12
