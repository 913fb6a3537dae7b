// Writes executable files of the console. A built file can be changed at named places, to make one
// that is damaged in a chosen way.
#pragma once

#include <image_builder/image.h>

#include <cstdint>
#include <utility>
#include <vector>

namespace orvane::image_builder {

enum class Compression : uint16_t { kNone = 0, kBasic = 1, kLzx = 2 };

struct Packing {
  Compression compression = Compression::kNone;
  uint32_t window_size = 0x8000;  // of LZX data
  uint32_t block_size = 0x8000;   // LZX data in one block
  int format_version = 2;         // "XEX2" or "XEX1"
};

// Optional headers that loaders look up by these keys.
inline constexpr uint32_t kResourceInfo = 0x000002FF;
inline constexpr uint32_t kFileFormatInfo = 0x000003FF;
inline constexpr uint32_t kDeltaPatchDescriptor = 0x000005FF;
inline constexpr uint32_t kImportLibraries = 0x000103FF;
inline constexpr uint32_t kEntryPoint = 0x00010100;
inline constexpr uint32_t kImageBase = 0x00010201;
inline constexpr uint32_t kTlsInfo = 0x00020104;
inline constexpr uint32_t kDefaultStackSize = 0x00020200;
inline constexpr uint32_t kExecutionInfo = 0x00040006;
inline constexpr uint32_t kAlternateTitleIds = 0x000407FF;
inline constexpr uint32_t kExportsByName = 0x00E10402;

struct XexFile {
  Bytes bytes;
  Bytes image;  // as it lies in memory before its imports are bound

  // Places in the file.
  uint32_t header_size() const { return BigAt(8); }
  uint32_t security_info() const { return BigAt(16); }
  uint32_t EntryOf(uint32_t key) const;  // its key and value; throws when there is none
  uint32_t DatumOf(uint32_t key) const;

  // Both throw std::out_of_range.
  uint32_t BigAt(uint32_t offset) const;
  template <typename T>
  void PutBig(uint32_t offset, std::type_identity_t<T> value) {
    static_cast<void>(bytes.at(uint64_t{offset} + sizeof value - 1));
    StoreBigEndian<T>(&bytes[offset], value);
  }
  // Makes the digests of LZX blocks and patches right again after a change.
  void RenewDigests();
};

XexFile BuildXex(const Image& image, const Packing& packing = {});
XexFile BuildXex(const Image& image, const MemoryImage& memory, const Packing& packing = {});

// The optional headers of a file, in any order, and the rest of its header area.
class XexHeader {
 public:
  void AddValue(uint32_t key, uint32_t value) { entries_.push_back({key, value, {}}); }
  void AddDatum(uint32_t key, Bytes datum) { entries_.push_back({key, 0, std::move(datum)}); }
  Bytes Make(int format_version, uint32_t module_flags, const Bytes& security_info) const;

 private:
  struct Entry {
    uint32_t key;
    uint32_t value;
    Bytes datum;  // empty: the value itself
  };
  std::vector<Entry> entries_;
};

}  // namespace orvane::image_builder
