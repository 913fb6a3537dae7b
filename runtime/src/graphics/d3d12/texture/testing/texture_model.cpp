/*
 * Computes on the CPU what a guest texture should look like on the host, and compares that with
 * what was really made. The data is random or given by the caller, and is stored as the guest
 * would store it: swapped, tiled and scaled. Level goes through the host's units one by one. For
 * each, BlockAddress finds the block, Unswapped puts its bytes in order and AppendHostUnit
 * converts it. FindDifference does this for the subresources and describes the first mismatch.
 */
#include "graphics/d3d12/texture/testing/texture_model.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <string_view>

namespace orvane::graphics::d3d12 {

namespace {

using enum xenos::TextureFormat;

// An encoded block and its 16 decoded texels, row by row and of equal size. Rows of the table have
// to be sorted by bc_number, as MakeData searches them with equal_range.
struct DecodedBlock {
  int bc_number;
  std::string_view block;
  std::string_view texels;
};
constexpr DecodedBlock kDecodedBlocks[] = {
#include "decoded_blocks.inc"
};

// 0 for other formats.
int BcNumber(xenos::TextureFormat format) {
  constexpr xenos::TextureFormat kFormats[] = {k_DXT1, k_DXT2_3, k_DXT4_5, k_DXT5A, k_DXN};
  const auto* found = std::ranges::find(kFormats, format);
  // The order of kFormats makes the number: k_DXT5A, at index 3, gives 4.
  return found == std::end(kFormats) ? 0 : static_cast<int>(found - kFormats) + 1;
}

std::string_view Decode(int bc_number, std::string_view block) {
  // Built once, at the first call. A block that is not in the table makes at() throw, so data that
  // gets decoded may hold only blocks from there.
  static const auto texels = [] {
    std::map<std::pair<int, std::string_view>, std::string_view> map;
    for (const DecodedBlock& row : kDecodedBlocks) map[{row.bc_number, row.block}] = row.texels;
    return map;
  }();
  return texels.at({bc_number, block});
}

// The count has to be below 32, as the shift that makes the mask is undefined from there on.
uint32_t Bits(uint64_t value, uint32_t first, uint32_t count) {
  return static_cast<uint32_t>(value >> first) & ((1u << count) - 1);
}

uint32_t Replicate(uint32_t field, uint32_t bits, uint32_t to_bits) {
  uint32_t result = 0;
  // Repeats the field from its top bit down, so zero stays zero and the maximum becomes all ones.
  // From 5 to 8 bits, 10110 becomes 10110101.
  for (uint32_t i = 0; i < to_bits; ++i) result = result << 1 | Bits(field, bits - 1 - i % bits, 1);
  return result;
}

uint32_t To16Bits(uint32_t field, uint32_t bits, bool is_signed) {
  if (!is_signed) return Replicate(field, bits, 16);
  const uint32_t half = 1u << (bits - 1);
  if (field < half) return Replicate(field, bits - 1, 15);
  // Negative numbers are widened by their magnitude, and the lowest is clamped to the one above
  // it. With 10 bits, 512 and 513 both have a magnitude of 511 and give 0x8001.
  return 0x10000 - Replicate(std::min(2 * half - field, half - 1), bits - 1, 15);
}

}  // namespace

TextureModel::TextureModel(TextureKey key, const Options& options, std::mt19937& random)
    : TextureModel(key, options, {}, {}) {
  // MakeData needs the layout and block size that the other constructor has set. Both calls draw
  // from one generator, so their order decides what a seed gives.
  base_ = MakeData(layout_.base_level.level_used_bytes, random);
  mips_ = MakeData(layout_.mips_used_bytes, random);
}

TextureModel::TextureModel(TextureKey key, const Options& options, Bytes base, Bytes mips)
    : key_(key),
      options_(options),
      layout_(key.GetGuestLayout()),
      format_(key.format_info()),
      block_bytes_(format_.block_width * format_.block_height * format_.bits_per_pixel / 8),
      base_(std::move(base)),
      mips_(std::move(mips)) {
  const bool is_whole =
      key.width() % format_.block_width == 0 && key.height() % format_.block_height == 0;
  // Without whole blocks in the key's size, BC data is kept only if the option allows it. Other
  // formats with blocks of more than one row are always decoded, while single pixels count as
  // blocks of 1 x 1 and are kept.
  keeps_blocks_ = BcNumber(key.format) ? is_whole || options.unaligned_block_textures
                                       : is_whole && format_.block_height == 1;
}

size_t TextureModel::Unswapped(size_t address) const {
  // Bytes trade places only within a pixel or block, so one of a single byte has nothing to swap,
  // and one of two bytes swaps only in mode 1.
  if (block_bytes_ == 1 || (block_bytes_ == 2 && key_.endian != 1)) return address;
  constexpr size_t kFlippedBits[] = {0, 1, 3, 2};
  // In mode 2, byte 4 is found at 7 and byte 7 at 4. As the flip is its own inverse, MakeData
  // writes with it and Level reads with it.
  return address ^ kFlippedBits[key_.endian];
}

Bytes TextureModel::MakeData(uint32_t guest_size, std::mt19937& random) const {
  // The guest's size is rounded up to 16 bytes before it is scaled: 20 bytes at 2 x 2 become 128.
  // Steps of 4 bytes therefore end exactly at the end, and a size of 0 gives no data.
  Bytes data(size_t{(guest_size + 15) / 16 * 16} * options_.scale_x * options_.scale_y);
  const int bc_number = BcNumber(key_.format);
  if (!bc_number) {
    for (size_t i = 0; i < data.size(); i += 4) {
      // Small exponents and the ends of ranges, too.
      auto word = static_cast<uint32_t>(random());
      if (word % 16 == 0) word = static_cast<uint32_t>(random()) >> random() % 32;
      if (word % 64 == 1) word = random() % 2 ? ~0u : 1u << random() % 32;
      std::memcpy(&data[i], &word, 4);
    }
    return data;
  }
  const auto known =
      std::ranges::equal_range(kDecodedBlocks, bc_number, {}, &DecodedBlock::bc_number);
  // Only whole blocks from the table are strung together, so Decode knows each one. They are
  // written swapped, for Level to swap back.
  for (size_t address = 0; address < data.size();) {
    for (const char byte : known.begin()[random() % known.size()].block) {
      data[Unswapped(address++)] = static_cast<uint8_t>(byte);
    }
  }
  return data;
}

// Here x and y count the host's blocks, at the higher resolution, while z and the layer are not
// scaled.
size_t TextureModel::BlockAddress(uint32_t level, uint32_t layer, uint32_t x, uint32_t y,
                                  uint32_t z) const {
  const auto [unused, scale_x, scale_y] = options_;
  // From tail_level on, levels share one stored level, each at its own offset. The offset is in
  // guest blocks, so x and y need it scaled.
  if (level >= layout_.tail_level) {
    const auto offset = texture_util::GetPackedMipOffset(key_.width(), key_.height(), key_.depth(),
                                                         key_.format, level);
    x += offset.x_blocks * scale_x;
    y += offset.y_blocks * scale_y;
    z += offset.z;
  }
  const uint32_t element_bytes = block_bytes_ == 1 ? 8 : 16;
  const uint32_t element_blocks = element_bytes / block_bytes_;
  // At 2 x 2 with 4 bytes a pixel, an element has 4 pixels. Host pixel (13, 3) is in element 3 of
  // its row, so its guest element begins at (4, 1). Its sub-position is 1 * 2 + 1 = 3, and its
  // byte offset from the scaled guest address is 3 * 16 + 1 * 4 = 52.
  const uint32_t guest_x = x / element_blocks / scale_x * element_blocks, guest_y = y / scale_y;
  const uint32_t sub_position = x / element_blocks % scale_x * scale_y + y % scale_y;

  const uint32_t stored_level = std::min(level, layout_.tail_level);
  // Level 0 has its own layout and data, so its address takes no mip offset.
  const auto& stored = level ? layout_.mip_levels[stored_level] : layout_.base_level;
  const uint32_t pitch = stored.row_stride_bytes / block_bytes_;
  const uint32_t size_log2 = std::countr_zero(block_bytes_);
  size_t guest =
      (level ? layout_.mip_level_offsets[stored_level] : 0) + layer * stored.layer_stride_bytes;
  if (!key_.tiled) {
    guest += ((z * stored.slice_stride_rows + guest_y) * pitch + guest_x) * block_bytes_;
  } else if (key_.is_3d()) {
    guest += texture_util::GetTiledOffset3D(guest_x, guest_y, z, pitch, stored.slice_stride_rows,
                                            size_log2);
  } else {
    guest += texture_util::GetTiledOffset2D(guest_x, guest_y, pitch, size_log2);
  }
  return guest * scale_x * scale_y + sub_position * element_bytes +
         x % element_blocks * block_bytes_;
}

void TextureModel::AppendHostUnit(const uint8_t* b, uint32_t texel, Bytes& out) const {
  uint64_t value = 0;
  // Formats of 16 bytes don't fit, but they reach only the default case, which reads b itself.
  std::memcpy(&value, b, std::min(block_bytes_, 8u));
  const auto field = [&](uint32_t first, uint32_t count) { return Bits(value, first, count); };
  const auto append = [&](uint32_t size, std::initializer_list<uint32_t> numbers) {
    for (const uint32_t number : numbers) {
      for (uint32_t i = 0; i < size; ++i) out.push_back(static_cast<uint8_t>(number >> 8 * i));
    }
  };
  const auto expand = [&](uint32_t red, uint32_t green, uint32_t blue) {
    const bool is_signed = key_.signed_copy;
    // The three colours fill all 32 bits, so alpha is the largest number: 0x7FFF if signed, or
    // else 0xFFFF.
    append(2,
           {To16Bits(field(0, red), red, is_signed), To16Bits(field(red, green), green, is_signed),
            To16Bits(field(red + green, blue), blue, is_signed), is_signed ? 0x7FFFu : 0xFFFFu});
  };

  switch (key_.format) {
    case k_1_5_5_5:
      // Exchanges the lowest and the third field, so 0x001F becomes 0x7C00. The top bit stays.
      return append(2, {field(10, 5) | field(5, 5) << 5 | field(0, 5) << 10 | field(15, 1) << 15});
    case k_5_6_5:
      return append(2, {field(11, 5) | field(5, 6) << 5 | field(0, 5) << 11});
    case k_6_5_5:
      // Moves the lowest 5 bits to the top and the others down: 0x001F becomes 0xF800.
      return append(2, {field(5, 11) | field(0, 5) << 11});
    case k_4_4_4_4:
      return append(2, {field(8, 4) | field(4, 4) << 4 | field(0, 4) << 8 | field(12, 4) << 12});
    case k_Cr_Y1_Cb_Y0_REP:
      if (keeps_blocks_) return append(1, {b[0], b[3], b[2], b[1]});
      // Two texels share a block. Bytes 1 and 3 serve both, and the texel picks byte 0 or 2.
      return append(1, {b[3], b[2 * texel], b[1], b[1]});
    case k_Y1_Cr_Y0_Cb_REP:
      if (keeps_blocks_) return append(1, {b[2], b[1], b[0], b[3]});
      return append(1, {b[2], b[1 + 2 * texel], b[0], b[0]});
    case k_11_11_10:
      // The name lists the fields from the top bit down, but expand takes them from the lowest up.
      return expand(10, 11, 11);
    case k_10_11_11:
      return expand(11, 11, 10);
    case k_24_8: {
      const uint32_t depth = field(8, 24);
      // Adding the top bit makes 0xFFFFFF exactly 1.0 and leaves zero as it is. The sum is at most
      // 2^24, which a float holds exactly.
      return append(4, {std::bit_cast<uint32_t>(float(depth + (depth >> 23)) / 16777216)});
    }
    case k_24_8_FLOAT:
      return append(4, {std::bit_cast<uint32_t>(xenos::Float20e4To32(field(8, 24)))});
    case k_DXT3A:
      return append(1, {Replicate(field(4 * texel, 4), 4, 8)});
    case k_DXT3A_AS_1_1_1_1: {
      // Each of a texel's 4 bits becomes a whole channel of 0 or 15, with bit 0 going to the top:
      // 0001 gives 0xF000.
      const auto channel = [&](uint32_t bit) { return field(4 * texel + bit, 1) ? 15u : 0u; };
      return append(2, {channel(1) | channel(2) << 4 | channel(3) << 8 | channel(0) << 12});
    }
    case k_CTX1: {
      // Code 1 is the second endpoint, and 2 and 3 lie between the two. With endpoints of 30 and
      // 90, code 2 has one third and gives (30 * 2 + 90) / 3 = 50.
      constexpr uint32_t kThirds[] = {0, 3, 1, 2};
      const uint32_t thirds = kThirds[field(32 + 2 * texel, 2)];
      return append(1, {(b[0] * (3 - thirds) + b[2] * thirds) / 3,
                        (b[1] * (3 - thirds) + b[3] * thirds) / 3});
    }
    default:
      break;
  }
  std::string_view unit(reinterpret_cast<const char*>(b), block_bytes_);
  if (!keeps_blocks_) {
    const std::string_view texels = Decode(BcNumber(key_.format), unit);
    // A block decoded to 64 bytes has 4 for each texel, so texel 5 begins at byte 20.
    unit = texels.substr(texel * texels.size() / 16, texels.size() / 16);
  }
  out.insert(out.end(), unit.begin(), unit.end());
}

LevelImage TextureModel::Level(uint32_t level, uint32_t layer) const {
  const auto units = [&](uint32_t size, uint32_t block) {
    const uint32_t texels = std::max(size >> level, 1u);
    return keeps_blocks_ ? (texels + block - 1) / block : texels;
  };
  // What the host's level has beyond the guest's data repeats the end of that.
  const uint32_t data_width = units(key_.width(), format_.block_width) * options_.scale_x;
  const uint32_t data_height = units(key_.height(), format_.block_height) * options_.scale_y;
  const auto in_data = [](uint32_t at, uint32_t size, uint32_t data_size) {
    return at < data_size ? at : at - (size - data_size);
  };
  LevelImage image{.width = units(key_.width() * options_.scale_x, format_.block_width),
                   .height = units(key_.height() * options_.scale_y, format_.block_height),
                   .depth = std::max(key_.depth() >> level, 1u)};
  const uint32_t across = keeps_blocks_ ? 1 : format_.block_width;
  const uint32_t down = keeps_blocks_ ? 1 : format_.block_height;
  const Bytes& data = level ? mips_ : base_;
  for (uint32_t z = 0; z < image.depth; ++z) {
    for (uint32_t row = 0; row < image.height; ++row) {
      for (uint32_t column = 0; column < image.width; ++column) {
        const uint32_t x = in_data(column, image.width, data_width);
        const uint32_t y = in_data(row, image.height, data_height);
        // The quotients choose the block and the remainders the texel in it. If blocks are kept,
        // both divisors are 1 and the texel is 0.
        const size_t address = BlockAddress(level, layer, x / across, y / down, z);
        uint8_t block[16];
        // The checked access throws if an address lies beyond the data, instead of comparing stray
        // bytes.
        for (uint32_t i = 0; i < block_bytes_; ++i) block[i] = data.at(Unswapped(address + i));
        AppendHostUnit(block, y % down * across + x % across, image.bytes);
      }
    }
  }
  image.unit_bytes =
      static_cast<uint32_t>(image.bytes.size()) / (image.width * image.height * image.depth);
  return image;
}

std::string TextureModel::FindDifference(const std::vector<LevelImage>& subresources) const {
  if (subresources.size() != key_.level_count() * key_.array_size()) return "other subresources";
  for (uint32_t i = 0; i < subresources.size(); ++i) {
    // Levels change fastest: with 3 levels, subresource 4 is level 1 of layer 1.
    const uint32_t level = i % key_.level_count(), layer = i / key_.level_count();
    // Without base data, there is nothing to compare level 0 with.
    if (level == 0 && base_.empty()) continue;
    const LevelImage expected = Level(level, layer);
    const LevelImage& actual = subresources[i];
    if (actual.width != expected.width || actual.height != expected.height ||
        actual.depth != expected.depth) {
      return fmt::format("level {} is {}x{}x{}", level, actual.width, actual.height, actual.depth);
    }
    for (uint32_t n = 0; n < expected.width * expected.height * expected.depth; ++n) {
      // Counts x fastest, then y, then z, as Level appends them, so the first difference in that
      // order is described.
      const uint32_t x = n % expected.width, y = n / expected.width % expected.height;
      const uint32_t z = n / expected.width / expected.height;
      if (std::ranges::equal(actual.unit(x, y, z), expected.unit(x, y, z))) continue;
      return fmt::format("level {} layer {} at ({}, {}, {}): {:02X} instead of {:02X}", level,
                         layer, x, y, z, fmt::join(actual.unit(x, y, z), " "),
                         fmt::join(expected.unit(x, y, z), " "));
    }
  }
  return {};
}

}  // namespace orvane::graphics::d3d12
