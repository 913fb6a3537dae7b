#include <orvane/core/endian.h>
#include <orvane/system/xex_format.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace orvane::runtime {
namespace {

struct RawHeader {
  be_u32 magic;
  be_u32 module_flags;
  be_u32 header_size;
  be_u32 unused;
  be_u32 security_info_offset;
  be_u32 optional_header_count;
};
static_assert(sizeof(RawHeader) == XexHeader::kSize);

struct RawOptionalHeader {
  be_u32 key;
  be_u32 value;
};

struct SecurityInfoLayout {
  uint32_t image_flags;
  uint32_t load_address;
  uint32_t export_table_address;
  uint32_t page_run_count;
  uint32_t page_runs;
};
constexpr SecurityInfoLayout kXex1Layout{344, 304, 348, 356, 360};
constexpr SecurityInfoLayout kXex2Layout{268, 272, 352, 384, 388};

struct RawPageRun {
  be_u32 count_and_kind;
  uint8_t digest[20];
};

struct RawBlockInfo {
  be_u32 size;
  sha1::SHA1::Digest digest;
};
static_assert(sizeof(RawBlockInfo) == XexBlockInfo::kSize);

struct RawFileFormat {
  be_u32 info_size;
  be_u16 encryption;
  be_u16 compression;
};

struct RawLzxFormat {
  be_u32 window_size;
  RawBlockInfo first_block;
};

struct RawBasicBlock {
  be_u32 data_size;
  be_u32 zero_size;
};

struct RawImportHeader {
  be_u32 total_size;
  be_u32 string_table_size;
  be_u32 string_count;
};

struct RawImportLibrary {
  be_u32 record_size;
  uint8_t digest[20];
  be_u32 id;
  be_u32 version;
  be_u32 minimum_version;
  be_u16 name_index;
  be_u16 import_count;
};
static_assert(sizeof(RawImportLibrary) == 40);

struct RawMove {
  be_u32 source;
  be_u32 size;
  be_u32 target;

  XexPatchDescriptor::Move Decode() const { return {source, size, target}; }
};

struct RawPatchDescriptor {
  be_u32 descriptor_size;
  be_u32 new_version;
  be_u32 base_version;
  sha1::SHA1::Digest base_signature_digest;
  uint8_t unused[16];
  be_u32 target_header_size;
  RawMove header_move;
  RawMove image_move;
};
static_assert(sizeof(RawPatchDescriptor) == 76);

XexBlockInfo Decode(const RawBlockInfo& raw) {
  return {raw.size, raw.digest};
}

// The names come one after the other, each padded to a multiple of 4. They are ASCII: the system's
// text functions take no malformed UTF-8.
std::optional<std::vector<std::string_view>> DecodeNames(const ByteReader& table, uint32_t count) {
  constexpr uint32_t kMaxNames = 32;
  if (count > kMaxNames) return std::nullopt;
  std::vector<std::string_view> names;
  for (size_t position = 0; names.size() < count && position < table.size();) {
    const auto name = table.Text(position);
    const auto is_ascii = [](char c) { return static_cast<uint8_t>(c) < 0x80; };
    if (!name || !std::ranges::all_of(*name, is_ascii)) return std::nullopt;
    names.push_back(*name);
    position = (position + name->size() + 4) & ~size_t{3};
  }
  return names;
}

}  // namespace

std::optional<XexHeader> DecodeXexHeader(const ByteReader& file) {
  const auto raw = file.Read<RawHeader>(0);
  if (!raw) return std::nullopt;
  const uint32_t magic = raw->magic;
  if (magic != kXex1Magic && magic != kXex2Magic) return std::nullopt;
  const auto version =
      magic == kXex1Magic ? ModuleFormatVersion::kXex1 : ModuleFormatVersion::kXex2;
  return XexHeader{version, raw->module_flags, raw->header_size, raw->security_info_offset};
}

std::optional<XexOptionalHeader> FindXexOptionalHeader(const ByteReader& header, uint32_t key) {
  const auto raw = header.Read<RawHeader>(0);
  const uint32_t count = raw ? raw->optional_header_count.get() : 0;
  for (uint32_t i = 0; i < count; ++i) {
    const uint64_t offset = sizeof(RawHeader) + uint64_t{i} * sizeof(RawOptionalHeader);
    const auto entry = header.Read<RawOptionalHeader>(offset);
    if (!entry) break;
    if (entry->key != key) continue;
    const bool is_in_place = (key & 0xFF) <= 1;
    const auto value_offset = static_cast<uint32_t>(offset + offsetof(RawOptionalHeader, value));
    return XexOptionalHeader{key, entry->value, is_in_place ? value_offset : entry->value.get()};
  }
  return std::nullopt;
}

std::optional<ByteReader> FindXexDatum(const ByteReader& header, uint32_t key) {
  const auto found = FindXexOptionalHeader(header, key);
  if (!found || found->datum_offset > header.size()) return std::nullopt;
  return ByteReader(header.bytes().subspan(found->datum_offset));
}

uint64_t XexSecurityInfo::page_count() const {
  uint64_t count = 0;
  for (const XexPageRun& run : pages) count += run.page_count;
  return count;
}

std::optional<XexSecurityInfo> DecodeXexSecurityInfo(const ByteReader& header) {
  constexpr uint32_t kImageSize = 4;
  constexpr uint32_t kSignature = 8;
  const auto file_header = DecodeXexHeader(header);
  if (!file_header) return std::nullopt;
  const uint64_t start = file_header->security_info_offset;
  const SecurityInfoLayout& layout =
      file_header->version == ModuleFormatVersion::kXex1 ? kXex1Layout : kXex2Layout;
  // The runs come last, so where they begin tells whether everything before them is there.
  if (!header.Holds(start, layout.page_runs)) return std::nullopt;
  const auto field = [&](uint32_t offset) { return *header.Big<uint32_t>(start + offset); };

  XexSecurityInfo info;
  info.image_size = field(kImageSize);
  info.signature_offset = static_cast<uint32_t>(start + kSignature);
  info.image_flags = field(layout.image_flags);
  info.load_address = field(layout.load_address);
  info.export_table_address = field(layout.export_table_address);

  const uint64_t run_count = field(layout.page_run_count);
  const uint64_t runs = start + layout.page_runs;
  if (!header.Holds(runs, run_count * sizeof(RawPageRun))) return std::nullopt;
  info.pages.reserve(run_count);
  for (uint64_t i = 0; i < run_count; ++i) {
    const uint32_t raw = header.Read<RawPageRun>(runs + i * sizeof(RawPageRun))->count_and_kind;
    info.pages.push_back({raw & 0xF, raw >> 4});
  }
  return info;
}

std::optional<XexBlockInfo> DecodeXexBlockInfo(const ByteReader& bytes, uint64_t offset) {
  const auto raw = bytes.Read<RawBlockInfo>(offset);
  return raw ? std::optional(Decode(*raw)) : std::nullopt;
}

std::optional<XexTlsInfo> DecodeXexTlsInfo(const ByteReader& header) {
  struct RawTlsInfo {
    be_u32 slot_count;
    be_u32 raw_data_address;
    be_u32 data_size;
    be_u32 raw_data_size;
  };
  const auto datum = FindXexDatum(header, kXexTlsInfo);
  const auto raw = datum ? datum->Read<RawTlsInfo>(0) : std::nullopt;
  if (!raw) return std::nullopt;
  return XexTlsInfo{raw->slot_count, raw->raw_data_address, raw->data_size, raw->raw_data_size};
}

std::vector<XexResource> DecodeXexResources(const ByteReader& header) {
  struct RawResource {
    char name[8];  // padded with zeros
    be_u32 address;
    be_u32 size;
  };
  std::vector<XexResource> resources;
  const auto datum = FindXexDatum(header, kXexResourceInfo);
  const uint32_t datum_size = datum ? datum->Big<uint32_t>(0).value_or(0) : 0;
  for (uint64_t end = 4 + sizeof(RawResource); end <= datum_size; end += sizeof(RawResource)) {
    const auto raw = datum->Read<RawResource>(end - sizeof(RawResource));
    if (!raw) break;
    resources.push_back(
        {std::string(raw->name, strnlen(raw->name, sizeof raw->name)), raw->address, raw->size});
  }
  return resources;
}

uint32_t DecodeXexTitleId(const ByteReader& header) {
  constexpr uint32_t kTitleId = 12;
  const auto datum = FindXexDatum(header, kXexExecutionInfo);
  return datum ? datum->Big<uint32_t>(kTitleId).value_or(0) : 0;
}

std::optional<XexFileFormat> DecodeXexFileFormat(const ByteReader& header) {
  const auto datum = FindXexDatum(header, kXexFileFormatInfo);
  const auto raw = datum ? datum->Read<RawFileFormat>(0) : std::nullopt;
  if (!raw) return std::nullopt;

  XexFileFormat format{.encryption = raw->encryption, .compression = raw->compression};
  if (format.compression == XexFileFormat::kNone) return format;
  if (format.compression == XexFileFormat::kBasic) {
    const auto blocks = datum->Slice(0, raw->info_size);
    if (!blocks) return std::nullopt;
    const ByteReader reader(*blocks);
    for (size_t at = sizeof(RawFileFormat); at < reader.size(); at += sizeof(RawBasicBlock)) {
      const auto block = reader.Read<RawBasicBlock>(at);
      if (!block) break;
      format.basic_blocks.push_back({block->data_size, block->zero_size});
    }
  } else if (const auto lzx = datum->Read<RawLzxFormat>(sizeof(RawFileFormat))) {
    // Patches are of a compression type of their own and carry the same fields.
    format.window_size = lzx->window_size;
    format.first_block = Decode(lzx->first_block);
  } else if (format.compression == XexFileFormat::kLzx) {
    return std::nullopt;
  }
  return format;
}

std::optional<std::vector<XexImportLibrary>> DecodeXexImportLibraries(const ByteReader& header) {
  std::vector<XexImportLibrary> libraries;
  if (!FindXexOptionalHeader(header, kXexImportLibraries)) return libraries;
  const auto datum = FindXexDatum(header, kXexImportLibraries);
  const auto raw = datum ? datum->Read<RawImportHeader>(0) : std::nullopt;
  const auto all = raw ? datum->Slice(0, raw->total_size) : std::nullopt;
  if (!all) return std::nullopt;
  const ByteReader reader(*all);
  const auto table = reader.Slice(sizeof(RawImportHeader), raw->string_table_size);
  const auto names = table ? DecodeNames(ByteReader(*table), raw->string_count) : std::nullopt;
  if (!names) return std::nullopt;

  for (uint64_t position = sizeof(RawImportHeader) + table->size(); position < reader.size();) {
    if (reader.Big<uint32_t>(position) == 0u) break;
    const auto library = reader.Read<RawImportLibrary>(position);
    if (!library) return std::nullopt;
    const uint32_t name_index = library->name_index & 0xFF;
    const uint32_t size = library->record_size;
    const uint32_t import_count = library->import_count;
    if (name_index >= names->size() || size < sizeof(RawImportLibrary) + 4 * import_count ||
        !reader.Holds(position, size)) {
      return std::nullopt;
    }
    XexImportLibrary& decoded =
        libraries.emplace_back(XexImportLibrary{std::string((*names)[name_index]),
                                                library->id,
                                                library->version,
                                                library->minimum_version,
                                                {}});
    for (uint32_t i = 0; i < import_count; ++i) {
      const uint64_t record = position + sizeof(RawImportLibrary) + 4 * i;
      decoded.records.push_back(*reader.Big<uint32_t>(record));
    }
    position += size;
  }
  return libraries;
}

std::optional<XexPatchDescriptor> DecodeXexPatchDescriptor(const ByteReader& header) {
  constexpr uint32_t kDeltaRecordSize = 12;
  constexpr uint32_t kCompressedLength = 10;  // in the record; above 1, this many bytes follow
  const auto datum = FindXexDatum(header, kXexDeltaPatchDescriptor);
  const auto raw = datum ? datum->Read<RawPatchDescriptor>(0) : std::nullopt;
  const auto compressed_length =
      datum ? datum->Big<uint16_t>(sizeof(RawPatchDescriptor) + kCompressedLength) : std::nullopt;
  if (!raw || !compressed_length) return std::nullopt;
  const auto delta =
      datum->Slice(sizeof(RawPatchDescriptor),
                   kDeltaRecordSize + (*compressed_length > 1 ? *compressed_length : 0));
  if (!delta) return std::nullopt;
  return XexPatchDescriptor{
      .new_version = raw->new_version,
      .base_version = raw->base_version,
      .base_signature_digest = raw->base_signature_digest,
      .target_header_size = raw->target_header_size,
      .header_move = raw->header_move.Decode(),
      .image_move = raw->image_move.Decode(),
      .header_delta = *delta,
  };
}

}  // namespace orvane::runtime
