// What a loaded image exports to others, read from its own tables in guest memory.
#include <orvane/core/endian.h>
#include <orvane/core/log.h>
#include <orvane/system/xex_module.h>

namespace orvane::runtime {
namespace {

// By ordinal: one offset from the table's image base for each, from the first ordinal on.
struct OrdinalTable {
  uint8_t unused[32];
  be_u32 image_base;  // its upper half
  be_u32 count;
  be_u32 first_ordinal;
};
static_assert(sizeof(OrdinalTable) == 44);

// A PE export directory, little-endian as all PE headers. Its offsets count from its own start.
struct ExportDirectory {
  uint32_t unused[5];
  uint32_t function_count;
  uint32_t name_count;
  uint32_t functions;      // u32 each, from the image's base
  uint32_t names;          // u32 each, to texts
  uint32_t name_ordinals;  // u16 each, into the functions
};
static_assert(sizeof(ExportDirectory) == 40);

class DirectoryReader {
 public:
  DirectoryReader(const ByteReader& image, uint32_t start) : image_(image), start_(start) {
    directory_ = image.Read<ExportDirectory>(start).value_or(ExportDirectory{});
  }

  uint32_t name_count() const { return directory_.name_count; }
  // 0 for none.
  uint32_t FunctionAt(uint32_t index) const {
    if (index >= directory_.function_count) return 0;
    return image_.Little<uint32_t>(At(directory_.functions) + uint64_t{index} * 4).value_or(0);
  }
  std::optional<std::string_view> NameAt(uint32_t index) const {
    const auto name = image_.Little<uint32_t>(At(directory_.names) + uint64_t{index} * 4);
    return name ? image_.Text(At(*name)) : std::nullopt;
  }
  std::optional<uint16_t> OrdinalAt(uint32_t index) const {
    return image_.Little<uint16_t>(At(directory_.name_ordinals) + uint64_t{index} * 2);
  }

 private:
  uint64_t At(uint32_t offset) const { return uint64_t{start_} + offset; }

  const ByteReader& image_;
  uint32_t start_;
  ExportDirectory directory_;
};

// The directory's offset from the image's base.
std::optional<uint32_t> FindDirectory(const ByteReader& header) {
  const auto datum = FindXexDatum(header, kXexExportsByName);
  return datum ? datum->Big<uint32_t>(0) : std::nullopt;
}

}  // namespace

uint32_t XexModule::GetProcAddress(uint16_t ordinal) const {
  const ByteReader image_reader(image());
  if (export_table_address() != 0) {
    const uint32_t start = export_table_address() - base_address_;
    const auto table = image_reader.Read<OrdinalTable>(start);
    const auto index = static_cast<uint16_t>(ordinal - (table ? table->first_ordinal.get() : 0));
    if (!table || index >= table->count) {
      log::Error(log::core_category(), "GetProcAddress({:03X}): ordinal out of bounds", index);
      return 0;
    }
    const uint64_t entry = uint64_t{start} + sizeof(OrdinalTable) + uint64_t{index} * 4;
    // An ordinal between the others may have no export.
    const uint32_t offset = image_reader.Big<uint32_t>(entry).value_or(0);
    return offset != 0 ? (table->image_base << 16) + offset : 0;
  }
  const auto start = FindDirectory(ByteReader(header_));
  if (!start) return 0;
  const uint32_t rva = DirectoryReader(image_reader, *start).FunctionAt(ordinal);
  return rva != 0 ? base_address_ + rva : 0;
}

uint32_t XexModule::GetProcAddressByName(std::string_view name) const {
  const auto start = FindDirectory(ByteReader(header_));
  if (!start) return 0;
  const ByteReader image_reader(image());
  const DirectoryReader directory(image_reader, *start);
  for (uint32_t i = 0; i < directory.name_count(); ++i) {
    const auto candidate = directory.NameAt(i);
    if (!candidate) return 0;  // the table ends with the image
    if (*candidate != name) continue;
    const auto ordinal = directory.OrdinalAt(i);
    const uint32_t rva = ordinal ? directory.FunctionAt(*ordinal) : 0;
    return rva != 0 ? base_address_ + rva : 0;
  }
  return 0;
}

}  // namespace orvane::runtime
