// The console's executable files: the header area as named fields. Files are outside input, so
// every decoder gives nothing when a field lies outside the header.
#pragma once

#include <orvane/core/byte_reader.h>
#include <orvane/core/sha1.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace orvane::runtime {

enum class ModuleFormatVersion : uint32_t { kNone = 0, kXex1 = 1, kXex2 = 2 };

// The first word of a file.
inline constexpr uint32_t kXex1Magic = 0x58455831;
inline constexpr uint32_t kXex2Magic = 0x58455832;

// Module flags.
inline constexpr uint32_t kXexTitleModule = 0x1;
inline constexpr uint32_t kXexLibraryModule = 0x8;
inline constexpr uint32_t kXexPatchModule = 0x70;  // any of these bits

// Keys of optional headers.
inline constexpr uint32_t kXexResourceInfo = 0x000002FF;
inline constexpr uint32_t kXexFileFormatInfo = 0x000003FF;
inline constexpr uint32_t kXexDeltaPatchDescriptor = 0x000005FF;
inline constexpr uint32_t kXexImportLibraries = 0x000103FF;
inline constexpr uint32_t kXexEntryPoint = 0x00010100;
inline constexpr uint32_t kXexImageBase = 0x00010201;
inline constexpr uint32_t kXexTlsInfo = 0x00020104;
inline constexpr uint32_t kXexDefaultStackSize = 0x00020200;
inline constexpr uint32_t kXexExecutionInfo = 0x00040006;
inline constexpr uint32_t kXexAlternateTitleIds = 0x000407FF;
inline constexpr uint32_t kXexExportsByName = 0x00E10402;

struct XexHeader {
  static constexpr uint32_t kSize = 24;

  ModuleFormatVersion version;
  uint32_t module_flags;
  uint32_t header_size;  // the image data begins there
  uint32_t security_info_offset;
};
std::optional<XexHeader> DecodeXexHeader(const ByteReader& file);

// The low byte of a key tells what its entry holds: 0 the value itself, 1 a datum of four bytes in
// place of the value, anything else the offset of the datum.
struct XexOptionalHeader {
  uint32_t key;
  uint32_t value;
  uint32_t datum_offset;  // from the start of the header

  bool is_value() const { return (key & 0xFF) == 0; }
};
// The first entry with the key. `header` is a file or a copy of its header area.
std::optional<XexOptionalHeader> FindXexOptionalHeader(const ByteReader& header, uint32_t key);
// From the datum of the key to the end of the header.
std::optional<ByteReader> FindXexDatum(const ByteReader& header, uint32_t key);

struct XexPageRun {
  enum Kind : uint32_t { kCode = 1, kData = 2, kReadOnlyData = 3 };

  uint32_t kind;
  uint32_t page_count;
};

struct XexSecurityInfo {
  static constexpr uint32_t kSignatureSize = 256;

  uint32_t image_size = 0;
  uint32_t signature_offset = 0;  // from the start of the header
  uint32_t image_flags = 0;
  uint32_t load_address = 0;
  uint32_t export_table_address = 0;
  std::vector<XexPageRun> pages;  // from the base address upwards

  uint64_t page_count() const;
};
std::optional<XexSecurityInfo> DecodeXexSecurityInfo(const ByteReader& header);

// Blocks of LZX data form a chain: each begins with the info of the next one.
struct XexBlockInfo {
  static constexpr uint32_t kSize = 24;

  uint32_t size = 0;  // 0: there is none
  sha1::SHA1::Digest digest{};
};
std::optional<XexBlockInfo> DecodeXexBlockInfo(const ByteReader& bytes, uint64_t offset);

// The template of what each thread has for itself.
struct XexTlsInfo {
  uint32_t slot_count;
  uint32_t raw_data_address;  // in the image
  uint32_t data_size;
  uint32_t raw_data_size;  // the rest is zeros
};
std::optional<XexTlsInfo> DecodeXexTlsInfo(const ByteReader& header);

// What the file names in its image.
struct XexResource {
  std::string name;
  uint32_t address;
  uint32_t size;
};
std::vector<XexResource> DecodeXexResources(const ByteReader& header);

// 0 when the header does not tell.
uint32_t DecodeXexTitleId(const ByteReader& header);

struct XexFileFormat {
  enum Compression : uint16_t { kNone = 0, kBasic = 1, kLzx = 2 };
  struct BasicBlock {
    uint32_t data_size;
    uint32_t zero_size;
  };

  uint16_t encryption;  // only 0, none, can be read
  uint16_t compression;
  std::vector<BasicBlock> basic_blocks;
  uint32_t window_size = 0;  // LZX images and patches
  XexBlockInfo first_block;
};
std::optional<XexFileFormat> DecodeXexFileFormat(const ByteReader& header);

struct XexImportLibrary {
  std::string name;  // "xboxkrnl.exe"
  uint32_t id;
  uint32_t version;
  uint32_t minimum_version;
  std::vector<uint32_t> records;  // guest addresses
};
// No libraries when the header lists none; nothing when the list is damaged.
std::optional<std::vector<XexImportLibrary>> DecodeXexImportLibraries(const ByteReader& header);

struct XexPatchDescriptor {
  // A range that moves before the deltas are applied.
  struct Move {
    uint32_t source;
    uint32_t size;
    uint32_t target;
  };

  uint32_t new_version;
  uint32_t base_version;
  sha1::SHA1::Digest base_signature_digest;
  uint32_t target_header_size;
  Move header_move;
  Move image_move;
  std::span<const uint8_t> header_delta;  // one record, in the header that was decoded
};
std::optional<XexPatchDescriptor> DecodeXexPatchDescriptor(const ByteReader& header);

}  // namespace orvane::runtime
