#include "system/images/pe_headers.h"

#include <cstring>

namespace orvane::runtime {
namespace {

// PE headers are little-endian, whatever the processor.
struct NtHeaders {
  static constexpr uint32_t kSignature = 0x00004550;  // "PE"
  static constexpr uint16_t kPowerPcBigEndian = 0x01F2;
  static constexpr uint16_t k32BitMachine = 0x0100;
  static constexpr uint16_t kOptionalHeaderSize = 224;
  static constexpr uint16_t kOptionalHeaderMagic = 0x010B;
  static constexpr uint16_t kConsoleSubsystem = 14;
  static constexpr size_t kExceptionDirectory = 3;

  struct DataDirectory {
    uint32_t rva;
    uint32_t size;
  };

  uint32_t signature;
  uint16_t machine;
  uint16_t section_count;
  uint32_t unused_1[3];
  uint16_t optional_header_size;
  uint16_t characteristics;

  uint16_t optional_header_magic;
  uint16_t unused_2[33];
  uint16_t subsystem;
  uint16_t unused_3[13];
  DataDirectory directories[16];

  bool IsForConsole() const {
    return signature == kSignature && machine == kPowerPcBigEndian &&
           (characteristics & k32BitMachine) && optional_header_size == kOptionalHeaderSize &&
           optional_header_magic == kOptionalHeaderMagic && subsystem == kConsoleSubsystem;
  }
};
static_assert(sizeof(NtHeaders) == 24 + NtHeaders::kOptionalHeaderSize);
static_assert(offsetof(NtHeaders, subsystem) == 24 + 68);

struct RawSectionHeader {
  char name[8];
  uint32_t virtual_size;
  uint32_t virtual_address;
  uint32_t raw_size;
  uint32_t raw_address;
  uint32_t unused[3];
  uint32_t characteristics;
};
static_assert(sizeof(RawSectionHeader) == 40);

}  // namespace

std::optional<PeHeaders> DecodePeHeaders(const ByteReader& image) {
  constexpr uint32_t kNtHeadersOffset = 60;
  const auto offset = image.Little<uint32_t>(kNtHeadersOffset);
  const auto nt = offset ? image.Read<NtHeaders>(*offset) : std::nullopt;
  if (!nt || !nt->IsForConsole()) return std::nullopt;

  const NtHeaders::DataDirectory& exceptions = nt->directories[NtHeaders::kExceptionDirectory];
  PeHeaders headers{{}, exceptions.rva, exceptions.size};
  for (uint32_t i = 0; i < nt->section_count; ++i) {
    const uint64_t position =
        uint64_t{*offset} + sizeof(NtHeaders) + uint64_t{i} * sizeof(RawSectionHeader);
    const auto raw = image.Read<RawSectionHeader>(position);
    if (!raw) return std::nullopt;
    headers.sections.push_back({std::string(raw->name, strnlen(raw->name, sizeof raw->name)),
                                raw->virtual_size, raw->virtual_address, raw->raw_size,
                                raw->raw_address, raw->characteristics});
  }
  return headers;
}

}  // namespace orvane::runtime
