/*
 * Decompresses LZX data from memory to memory with libmspack and applies delta patches made of
 * such data. DecompressLzx wraps its spans as files, and the library reaches them through the Read
 * and Write callbacks. ApplyLzxDeltaPatch walks a list of records, each followed by its data, and
 * has ApplyRecord zero, copy or decompress a range. Old and new bytes share one target, so records
 * must be applied in order. A result of 0 means success.
 */
#include <orvane/core/byte_reader.h>
#include <orvane/core/endian.h>
#include <orvane/system/lzx.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "system/images/lzx_decoder.h"

namespace orvane::runtime {
namespace {

constexpr int kNoDecoder = 1;
constexpr size_t kMaxFileLength = 0x7FFFFFFE;
constexpr int kInputBufferSize = 32768;

// A buffer that the decoder reads or writes like a file.
struct LzxMemoryFile {
  uint8_t* buffer;
  size_t length;
  size_t position = 0;

  // Never goes past the buffer: at its end Read returns 0, as at the end of a file, and Write
  // returns less than it was asked for.
  size_t Take(int count) { return std::min(length - position, static_cast<size_t>(count)); }
  // The library only hands the pointer back to the callbacks and doesn't look into it.
  mspack_file* handle() { return reinterpret_cast<mspack_file*>(this); }
  static LzxMemoryFile& From(mspack_file* file) { return *reinterpret_cast<LzxMemoryFile*>(file); }
};

int Read(mspack_file* handle, void* destination, int count) {
  LzxMemoryFile& file = LzxMemoryFile::From(handle);
  const size_t taken = file.Take(count);
  std::memcpy(destination, file.buffer + file.position, taken);
  file.position += taken;
  return static_cast<int>(taken);
}

int Write(mspack_file* handle, void* source, int count) {
  LzxMemoryFile& file = LzxMemoryFile::From(handle);
  const size_t taken = file.Take(count);
  std::memcpy(file.buffer + file.position, source, taken);
  file.position += taken;
  return static_cast<int>(taken);
}

mspack_system CreateLzxMemorySystem() {
  mspack_system system{};
  system.read = Read;
  system.write = Write;
  // Zeroed memory is needed: DecompressLzx leaves the window in front of the reference data as it
  // was allocated.
  system.alloc = [](mspack_system*, size_t size) { return std::calloc(size, 1); };
  system.free = std::free;
  system.copy = [](void* source, void* destination, size_t count) {
    std::memcpy(destination, source, count);
  };
  return system;
}

struct DeltaRecord {
  static constexpr uint16_t kZeroFill = 0;
  static constexpr uint16_t kCopy = 1;  // larger: the length of the LZX data that follows

  be_u32 old_offset;
  be_u32 new_offset;
  be_u16 uncompressed_length;
  be_u16 compressed_length;

  // All four fields must be zero. A record with no length but with an offset is an empty one, and
  // the list goes on after it.
  bool is_end() const {
    return compressed_length == kZeroFill && !uncompressed_length && !new_offset && !old_offset;
  }
  size_t data_length() const { return compressed_length > kCopy ? compressed_length.get() : 0; }
};
static_assert(sizeof(DeltaRecord) == 12);

int ApplyRecord(const DeltaRecord& record, std::span<const uint8_t> data, uint32_t window_size,
                std::span<uint8_t> target) {
  const uint16_t length = record.uncompressed_length;
  const ByteReader reader(target);
  const bool reads_old = record.compressed_length != DeltaRecord::kZeroFill;
  // Zero filling reads nothing, so its old offset may be any value. The check comes before the one
  // for empty records, so an offset outside the target fails even with length 0.
  if (!reader.Holds(record.new_offset, length) ||
      (reads_old && !reader.Holds(record.old_offset, length))) {
    return MSPACK_ERR_DATAFORMAT;
  }
  if (length == 0) return 0;
  const auto output = target.subspan(record.new_offset, length);
  if (!reads_old) {
    std::ranges::fill(output, 0);
    return 0;
  }
  const auto old = target.subspan(record.old_offset, length);
  if (record.compressed_length == DeltaRecord::kCopy) {
    // The ranges may overlap, as when 7 bytes move from offset 0 to offset 1.
    std::memmove(output.data(), old.data(), length);
    return 0;
  }
  // Here too old and output may overlap, because DecompressLzx copies the old bytes into the
  // window before it writes any output.
  return DecompressLzx(data, output, window_size, old);
}

}  // namespace

int DecompressLzx(std::span<const uint8_t> input, std::span<uint8_t> output, uint32_t window_size,
                  std::span<const uint8_t> reference) {
  // The decoder takes the window size as an exponent, 15 for 32768, so only powers of two can be
  // expressed. Exponents it doesn't support make lzxd_init return null.
  if (!std::has_single_bit(window_size) || reference.size() > window_size ||
      input.size() > kMaxFileLength || output.size() > kMaxFileLength) {
    return kNoDecoder;
  }
  // Declared before the decoder, which keeps a pointer to it and needs it when it is freed.
  mspack_system system = CreateLzxMemorySystem();
  LzxMemoryFile input_file{const_cast<uint8_t*>(input.data()), input.size()};
  LzxMemoryFile output_file{output.data(), output.size()};
  const std::unique_ptr<lzxd_stream, decltype(&lzxd_free)> decoder(
      lzxd_init(&system, input_file.handle(), output_file.handle(), std::countr_zero(window_size),
                0, kInputBufferSize, static_cast<off_t>(output.size()), 0),
      &lzxd_free);
  if (!decoder) return kNoDecoder;

  if (!reference.empty()) {
    // The library takes reference data only from files, so it goes into the window directly, whose
    // other bytes are zero.
    std::memcpy(decoder->window + window_size - reference.size(), reference.data(),
                reference.size());
    decoder->ref_data_size = window_size;
  }
  return lzxd_decompress(decoder.get(), static_cast<off_t>(output.size()));
}

int ApplyLzxDeltaPatch(std::span<const uint8_t> records, uint32_t window_size,
                       std::span<uint8_t> target) {
  const ByteReader reader(records);
  for (size_t position = 0; position < records.size();) {
    const auto record = reader.Read<DeltaRecord>(position);
    if (!record) return MSPACK_ERR_DATAFORMAT;
    if (record->is_end()) return 0;
    position += sizeof(DeltaRecord);
    const auto data = reader.Slice(position, record->data_length());
    if (!data) return MSPACK_ERR_DATAFORMAT;
    position += data->size();
    if (const int error = ApplyRecord(*record, *data, window_size, target)) return error;
  }
  return 0;
}

}  // namespace orvane::runtime
