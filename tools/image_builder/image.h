// What an executable image holds, said in a few lines:
//
//   Image image{.entry_point = 0x82010000,
//               .sections = {{".rdata", 0x82000400, SectionKind::kReadOnly, texts},
//                            {".text", 0x82010000, SectionKind::kCode, code},
//                            {".data", 0x82020000, SectionKind::kData, {}, 0x8000}},
//               .imports = {{"xboxkrnl.exe", {{.ordinal = 0x0AD, .variable = 0x82000800}}}}};
//   const XexFile file = BuildXex(image, {.compression = Compression::kLzx});
//
// Every address is a guest address and must fit the sections; what lies in one page shares its
// protection.
#pragma once

#include <image_builder/byte_writer.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace orvane::image_builder {

enum class SectionKind { kCode = 1, kData = 2, kReadOnly = 3 };

struct Section {
  std::string name;  // at most 8 characters
  uint32_t address;
  SectionKind kind;
  Bytes data;
  uint32_t size = 0;  // in memory, when longer than the data
};

// The builder writes the import records into the image.
struct Import {
  uint16_t ordinal;
  uint32_t variable = 0;  // the word that receives the variable's address
  uint32_t thunk = 0;     // the 16 bytes through which the code calls the function
};
struct ImportLibrary {
  std::string name;  // "xboxkrnl.exe"
  std::vector<Import> imports;
};

struct Export {
  uint16_t ordinal;
  uint32_t address;
  std::string name;  // may be empty
};

struct Resource {
  std::string name;  // at most 8 characters
  uint32_t address;
  uint32_t size;
};

struct Tls {
  uint32_t slot_count = 64;
  uint32_t raw_data_address = 0;
  uint32_t data_size = 0;
  uint32_t raw_data_size = 0;
};

// A range of the image, which need not exist.
struct Range {
  uint32_t address = 0;
  uint32_t size = 0;
};

struct Image {
  uint32_t base = 0x82000000;
  uint32_t module_flags = 1;  // 1 title, 8 library
  uint32_t entry_point = 0;
  uint32_t stack_size = 0x40000;
  uint32_t title_id = 0x4F560001;
  std::vector<uint32_t> alternate_title_ids = {};
  std::optional<Tls> tls = Tls{};
  std::vector<Section> sections = {};
  std::vector<ImportLibrary> imports = {};
  std::vector<Export> exports = {};  // in tables of their own after the last section
  std::vector<Resource> resources = {};
  Range exception_table = {};

  // Pages of this size share a protection; the console has two sizes, chosen by the address.
  uint32_t page_size() const { return base >= 0x90000000 ? 0x1000 : 0x10000; }
};

// The image as it lies in memory: PE headers, sections, import records and export tables. Change it
// before packing to get an image that is wrong on purpose.
struct MemoryImage {
  Bytes bytes;                     // whole pages
  std::vector<SectionKind> pages;  // what each of them holds
  uint32_t export_table = 0;       // exports by ordinal, 0 when there are none
  Range export_directory;          // exports by name
};
MemoryImage LayOut(const Image& image);

}  // namespace orvane::image_builder
