/*
 * Compares two executables and keeps what differs: one delta for the header, inside a descriptor,
 * and a chain of deltas for the image. BuildPatch first makes the state that the image deltas
 * start from, the old image after its optional move, and compresses each changed piece of the new
 * image against the same place there. The chain comes before the header, which holds the chain's
 * first entry.
 */
#include <image_builder/block_chain.h>
#include <image_builder/lzx_encoder.h>
#include <image_builder/xex_patch.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace orvane::image_builder {
namespace {

constexpr uint32_t kDeltaPatch = 0x40;
constexpr size_t kPieceSize = 0x8000;  // bytes that one record makes

// Makes `length` bytes at `offset` from what lies there now.
Bytes DeltaRecord(uint32_t offset, std::span<const uint8_t> before, std::span<const uint8_t> after,
                  uint32_t window_size) {
  // A piece of zeros gets no LZX stream: its record is just the 12 bytes of offsets and sizes,
  // with a delta size of 0.
  const bool is_zero = std::ranges::all_of(after, [](uint8_t byte) { return byte == 0; });
  const Bytes delta = is_zero ? Bytes{} : CompressLzx(after, window_size, before);
  ByteWriter record;
  record.Big<uint32_t>(offset).Big<uint32_t>(offset);
  record.Big<uint16_t>(static_cast<uint16_t>(after.size()));
  record.Big<uint16_t>(static_cast<uint16_t>(delta.size()));
  return record.Append(delta).Take();
}

Bytes HeaderOf(const XexFile& file) {
  return Bytes(file.bytes.begin(), file.bytes.begin() + file.header_size());
}

// The old image after the move, in memory that holds either image.
Bytes ImageBeforeDeltas(const XexFile& old_file, size_t new_size, const PatchOptions& options) {
  Bytes image = old_file.image;
  image.resize(std::max(image.size(), new_size));
  if (options.move_size) {
    // The two ranges may overlap, which memmove allows and memcpy does not.
    std::memmove(&image.at(options.move_to), &image.at(options.move_from), *options.move_size);
    const uint32_t end = options.move_to + *options.move_size;
    // Clears what the move leaves behind at the old end. If 0x20000 bytes go from 0x10000 to
    // 0x8000 in an image of 0x30000, `end` is 0x28000 and the last 0x8000 bytes become zero.
    if (end < old_file.image.size()) {
      std::fill(image.begin() + end, image.begin() + static_cast<ptrdiff_t>(old_file.image.size()),
                0);
    }
  }
  return image;
}

Bytes Descriptor(const XexFile& old_file, const XexFile& new_file, const PatchOptions& options) {
  Bytes before = HeaderOf(old_file);
  const Bytes after = HeaderOf(new_file);
  const auto old_size = static_cast<uint32_t>(before.size());
  const auto new_size = static_cast<uint32_t>(after.size());
  if (new_size > kPieceSize)
    throw std::invalid_argument("the new header is too long for one delta");
  // Both sides of the delta get one length: a longer old header is cut, a shorter one ends in
  // zeros.
  before.resize(new_size);

  const std::span signature(&old_file.bytes.at(old_file.security_info() + 8), 256);
  const Bytes delta = DeltaRecord(0, before, after, options.window_size);
  ByteWriter descriptor;
  // 76 counts the fields before the delta, this one included: 12 bytes of size and versions, 20 of
  // SHA-1, 16 zeros and 28 for the seven numbers after them.
  descriptor.Big<uint32_t>(76 + static_cast<uint32_t>(delta.size()));
  descriptor.Big<uint32_t>(options.new_version).Big<uint32_t>(options.base_version);
  descriptor.Append(sha1::SHA1::Of(signature)).Zeros(16);
  descriptor.Big<uint32_t>(new_size);
  descriptor.Big<uint32_t>(0).Big<uint32_t>(std::min(old_size, new_size)).Big<uint32_t>(0);
  const auto image_size = static_cast<uint32_t>(old_file.image.size());
  descriptor.Big<uint32_t>(options.move_from);
  descriptor.Big<uint32_t>(options.move_size.value_or(image_size));
  descriptor.Big<uint32_t>(options.move_to);
  return descriptor.Append(delta).Take();
}

}  // namespace

XexFile BuildPatch(const XexFile& old_file, const XexFile& new_file, const PatchOptions& options) {
  const Bytes before = ImageBeforeDeltas(old_file, new_file.image.size(), options);
  const std::span<const uint8_t> after(new_file.image);
  std::vector<Bytes> blocks;
  for (size_t at = 0; at < after.size(); at += kPieceSize) {
    const size_t size = std::min(kPieceSize, after.size() - at);
    // In range even where the new image is longer, since ImageBeforeDeltas has padded the old one
    // with zeros to at least that size.
    const auto old_piece = std::span(before).subspan(at, size);
    const auto new_piece = after.subspan(at, size);
    if (std::ranges::equal(old_piece, new_piece)) continue;
    blocks.push_back(
        DeltaRecord(static_cast<uint32_t>(at), old_piece, new_piece, options.window_size));
  }
  const BlockChain chain = ChainBlocks(blocks);

  ByteWriter file_format;
  file_format.Big<uint32_t>(36).Big<uint16_t>(0).Big<uint16_t>(3);
  file_format.Big<uint32_t>(options.window_size);
  chain.first.PutTo(file_format);

  XexHeader header;
  header.AddDatum(kFileFormatInfo, file_format.Take());
  header.AddDatum(kDeltaPatchDescriptor, Descriptor(old_file, new_file, options));
  XexFile patch;
  patch.bytes = header.Make(2, kDeltaPatch, Bytes(388));  // a patch has no pages of its own
  patch.bytes.insert(patch.bytes.end(), chain.data.begin(), chain.data.end());
  return patch;
}

}  // namespace orvane::image_builder
