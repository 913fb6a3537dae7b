/*
 * Hands out guest memory to tests from one block, front to back, and stores indices, words and
 * textures there in the byte order and tiling that the GPU expects. Layout turns a texture's
 * description into the offset of each of its bytes. Writing and reading texels both walk it in the
 * same order, so what is read back compares directly with what was written. Single allocations are
 * not freed; Reset starts over from the beginning.
 */
#include "graphics/testing/arena.h"

#include <orvane/platform/bits.h>

#include <algorithm>
#include <stdexcept>

namespace orvane::graphics::cmd {
namespace {

constexpr uint32_t kTileSize = 32;

// Every byte order only inverts low bits of a byte's address.
uint32_t AddressFlipOf(xenos::Endian endian) {
  // XORed onto an address. A flip of 3 reverses groups of four bytes: 4 goes to 7, 5 to 6.
  constexpr uint32_t kFlips[] = {0, 1, 3, 2, 7, 15};
  return kFlips[static_cast<uint32_t>(endian)];
}

// The first level of a texture, in blocks.
class Layout {
 public:
  // Keeps a reference to the texture, so it must not outlive it.
  explicit Layout(const Texture& texture) : texture_(texture) {
    const xenos::FormatInfo& format = xenos::GetFormatInfo(texture.format);
    // In bytes: a block of 4 by 4 texels at 4 bits each takes 8.
    block_size_ = format.block_width * format.block_height * format.bits_per_pixel / 8;
    if (block_size_ == 0) throw std::logic_error("Texels of less than a byte have no address");
    columns_ = DivideRoundingUp(texture.width, format.block_width);
    rows_ = DivideRoundingUp(texture.height, format.block_height);
    slices_ = texture.dimension == TextureDimension::kCube ? 6 : texture.depth;
    pitch_ = AlignUp(PitchOf(texture) / format.block_width, kTileSize);
    slice_size_ = pitch_ * AlignUp(rows_, kTileSize) * block_size_;
    // Slices of 2D and cube textures each start on a page of their own. Those of 3D textures are
    // tiled together in fours and cannot.
    if (!is_3d()) slice_size_ = AlignUp(slice_size_, Arena::kPageSize);
  }

  size_t packed_size() const { return size_t{columns_} * rows_ * slices_ * block_size_; }
  // The tiles of small blocks share their pages, and reach beyond their slice.
  size_t size() const {
    return size_t{slice_size_} * (is_3d() ? AlignUp(slices_, 4) : slices_) + 2 * Arena::kPageSize;
  }

  // With the byte's offset in memory, in the order of the packed bytes.
  template <typename Visit>
  void ForEachByte(Visit visit) const {
    const uint32_t flip = AddressFlipOf(texture_.endian);
    for (uint32_t z = 0; z < slices_; ++z) {
      for (uint32_t y = 0; y < rows_; ++y) {
        for (uint32_t x = 0; x < columns_; ++x) {
          const uint32_t offset = OffsetOf(x, y, z);
          // The flip applies to the offset, which matches flipping the address as long as the
          // texture starts at a multiple of 16.
          for (uint32_t i = 0; i < block_size_; ++i) visit((offset + i) ^ flip);
        }
      }
    }
  }

 private:
  bool is_3d() const { return texture_.dimension == TextureDimension::k3D; }

  uint32_t OffsetOf(uint32_t x, uint32_t y, uint32_t z) const {
    if (!texture_.is_tiled) return z * slice_size_ + (y * pitch_ + x) * block_size_;
    return is_3d() ? Tiled3D(x, y, z) : z * slice_size_ + Tiled2D(x, y);
  }

  // Pairs of rows alternate every 16 bytes. Then the bits of a bank are put in between.
  static uint32_t Interleave(uint32_t outer, uint32_t inner, uint32_t y, uint32_t bank) {
    // Inner byte 20 in an odd row lands at 32 + 16 + 4 = 52.
    const uint32_t offset = outer + inner / 16 * 32 + y % 2 * 16 + inner % 16;
    // The low 6 bits stay, two bits of the bank follow, then three more of the offset, the bank's
    // third bit, and the rest from bit 12 on. Offset 600 with bank 5 becomes 4096 + 2048 + 256 +
    // 64 + 24 = 6488.
    return offset / 512 * 4096 + bank / 4 * 2048 + offset % 512 / 64 * 256 + bank % 4 * 64 +
           offset % 64;
  }

  // For blocks of 4 bytes, x = 9 and y = 17 are in tile 0 with inner block 1, thus byte 4, and
  // bank 1 + 4 = 5. Interleave makes offset 20 of it, and 2048 + 64 + 20 = 2132 in the end.
  uint32_t Tiled2D(uint32_t x, uint32_t y) const {
    const uint32_t tile = y / 32 * (pitch_ / 32) + x / 32;
    const uint32_t inner = y % 16 / 2 * 8 + x % 8;
    const uint32_t bank = (x / 8 + y / 8 % 2 * 2) % 4;
    return Interleave(tile * 128 * block_size_, inner * block_size_, y, bank + y / 16 % 2 * 4);
  }

  // A tile is 32 by 16 blocks and four slices deep here, so z / 4 selects a layer of tiles and z %
  // 4 a slice within the tile.
  uint32_t Tiled3D(uint32_t x, uint32_t y, uint32_t z) const {
    const uint32_t tile =
        (z / 4 * (AlignUp(rows_, kTileSize) / 16) + y / 16) * (pitch_ / 32) + x / 32;
    const uint32_t inner = y % 8 / 2 * 8 + x % 8;
    const uint32_t half = (y / 8 + z / 4) % 2;
    return Interleave((tile * 4 + z % 4) * 64 * block_size_, inner * block_size_, y,
                      (x / 8 + half * 2) % 4 + half * 4);
  }

  const Texture& texture_;
  uint32_t block_size_, columns_, rows_, slices_, pitch_, slice_size_;
};

}  // namespace

uint32_t PitchOf(const Texture& texture) {
  if (texture.pitch) return texture.pitch;
  constexpr uint32_t kLinearRowBits = 256 * 8;
  const xenos::FormatInfo& format = xenos::GetFormatInfo(texture.format);
  // Linear rows take at least 256 bytes, which are 64 texels of 32 bits. A width of 65 then gives
  // a pitch of 128, but 96 when tiled, where 32 blocks are enough.
  const uint32_t row_texels =
      std::bit_ceil(kLinearRowBits / (format.bits_per_pixel * format.block_height));
  return AlignUp(texture.width,
                 std::max(kTileSize * format.block_width, texture.is_tiled ? 0 : row_texels));
}

void Arena::Reset() {
  used_size_ = 0;
  address_offsets_.clear();
}

uint32_t Arena::Allocate(size_t size, uint32_t alignment) {
  // Aligns the offset from base_, so base_ itself has to be aligned at least as much.
  const auto address = static_cast<uint32_t>(base_ + AlignUp(used_size_, alignment));
  size = AlignUp(size, 16);  // the most that a byte order moves a byte within
  // Zeroed here because memory is reused after Reset. Bytes throws if the block does not fit,
  // before used_size_ has changed.
  std::ranges::fill(Bytes(address, size), uint8_t{0});
  used_size_ = address - base_ + size;
  return address;
}

Texture Arena::Allocate(Texture texture) {
  // Whole pages, so that no write to something else touches the texture.
  texture.address = Allocate(AlignUp(Layout(texture).size(), kPageSize), kPageSize);
  return texture;
}

std::span<uint8_t> Arena::Bytes(uint32_t address, size_t size) const {
  // The first comparison guards the subtraction, which would wrap for an address below base_.
  if (address < base_ || address - base_ + size > bytes_.size())
    throw std::out_of_range("Outside the arena");
  return bytes_.subspan(address - base_, size);
}

void Arena::Write(uint32_t address, std::span<const std::byte> values, xenos::Endian endian) {
  const uint32_t flip = AddressFlipOf(endian);
  // With a flip of 3, four bytes for 0x100 go to 0x103, 0x102, 0x101 and 0x100, so the address has
  // to start at a multiple of the swapped unit.
  for (const std::byte value : values) Bytes(address++ ^ flip, 1)[0] = static_cast<uint8_t>(value);
}

uint32_t Arena::PutWords(std::span<const uint32_t> words) {
  const uint32_t address = Allocate(words.size_bytes());
  std::ranges::copy(words, reinterpret_cast<be_u32*>(Bytes(address, words.size_bytes()).data()));
  return address;
}

IndexBuffer Arena::PutIndices16(const std::vector<uint16_t>& indices, xenos::Endian endian) {
  const uint32_t address = Allocate(indices.size() * sizeof(uint16_t));
  // The GPU keeps these in their order: only whether an index's own bytes change places counts.
  Write(address, std::as_bytes(std::span(indices)), xenos::Endian{AddressFlipOf(endian) & 1});
  // Reports the full byte order, although the bytes were stored with at most a swap within each
  // index.
  return {address, static_cast<uint32_t>(indices.size()), xenos::IndexFormat::kInt16, endian};
}

IndexBuffer Arena::PutIndices32(const std::vector<uint32_t>& indices, xenos::Endian endian) {
  return {PutVertices(indices, endian).address, static_cast<uint32_t>(indices.size()),
          xenos::IndexFormat::kInt32, endian};
}

void Arena::WriteTexels(const Texture& texture, std::span<const std::byte> texels) {
  const Layout layout(texture);
  // ForEachByte advances through the texels without a check of its own, so a shorter span would be
  // read past its end.
  if (texels.size() != layout.packed_size())
    throw std::logic_error("The texels do not have the texture's size");
  const std::span<uint8_t> bytes = Bytes(texture.address, layout.size());
  auto next = texels.begin();
  layout.ForEachByte([&](uint32_t offset) { bytes[offset] = static_cast<uint8_t>(*next++); });
}

std::vector<uint8_t> Arena::ReadTexelBytes(const Texture& texture) const {
  const Layout layout(texture);
  const std::span<uint8_t> bytes = Bytes(texture.address, layout.size());
  std::vector<uint8_t> texels;
  texels.reserve(layout.packed_size());
  layout.ForEachByte([&](uint32_t offset) { texels.push_back(bytes[offset]); });
  return texels;
}

}  // namespace orvane::graphics::cmd
