// The second step of loading: PE headers, imports, page protections, sections and symbols.
#include <orvane/core/endian.h>
#include <orvane/core/log.h>
#include <orvane/platform/path.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/memory.h>
#include <orvane/system/xex_module.h>

#include <algorithm>
#include <map>

#include "system/images/pe_headers.h"

namespace orvane::runtime {
namespace {

constexpr uint32_t kThunkSize = 16;

// The word at an import record's address.
struct ImportRecord {
  enum Type : uint8_t { kVariable = 0, kThunk = 1 };

  uint8_t type;
  uint16_t ordinal;

  explicit ImportRecord(uint32_t word)
      : type(static_cast<uint8_t>(word >> 24)), ordinal(static_cast<uint16_t>(word)) {}
  uint32_t size() const { return type == kThunk ? kThunkSize : sizeof(uint32_t); }
};

// Calls visit(address, size, kind) for every run of pages.
template <typename Visit>
void VisitPageRuns(const XexModule& module, uint32_t page_size, Visit visit) {
  uint32_t address = module.base_address();
  for (const XexPageRun& run : module.security_info().pages) {
    const uint32_t size = run.page_count * page_size;
    if (size != 0) visit(address, size, run.kind);
    address += size;
  }
}

}  // namespace

bool XexModule::LoadContinue() {
  if (!continued_) continued_ = Continue();
  return *continued_;
}

bool XexModule::Continue() {
  if (ReadPEHeaders() != 0) {
    log::Error(log::core_category(), "Failed to load XEX PE headers!");
    return false;
  }
  ReadAlternateTitleIds();
  ComputeCodeRange();
  if (!SetupImports()) return false;
  ProtectPages();
  PopulateSectionsAndSymbols();
  return true;
}

int XexModule::ReadPEHeaders() {
  const ByteReader image_reader(image());
  if (image_reader.Little<uint16_t>(0) != 0x5A4D) {
    log::Error(log::core_category(), "The PE signature of {} does not match", path_);
    return 1;
  }
  const auto headers = DecodePeHeaders(image_reader);
  if (!headers) return 1;
  for (const PeSectionHeader& section : headers->sections) {
    const uint32_t room = placed_size_ - std::min(placed_size_, section.virtual_address);
    const uint32_t size = std::min(section.virtual_size, room);
    if (size != section.virtual_size) {
      log::Warn(log::core_category(), "Section {} of {} reaches past the image's end", section.name,
                path_);
    }
    pe_sections_.push_back({section.name, section.raw_address, section.raw_size,
                            base_address_ + section.virtual_address, size,
                            section.characteristics});
  }
  exception_directory_rva_ = headers->exception_directory_rva;
  exception_directory_size_ = headers->exception_directory_size;
  return 0;
}

void XexModule::ReadAlternateTitleIds() {
  const auto datum = FindXexDatum(ByteReader(header_), kXexAlternateTitleIds);
  const uint32_t size = datum ? datum->Big<uint32_t>(0).value_or(0) : 0;
  if (!datum || !datum->Holds(0, size)) return;
  for (uint32_t at = sizeof size; at + sizeof(uint32_t) <= size; at += sizeof(uint32_t)) {
    alternate_title_ids_.push_back(*datum->Big<uint32_t>(at));
  }
}

void XexModule::ComputeCodeRange() {
  low_code_address_ = 0xFFFFFFFF;
  high_code_address_ = 0;
  VisitPageRuns(*this, page_size(), [this](uint32_t address, uint32_t size, uint32_t kind) {
    if (kind != XexPageRun::kCode) return;
    low_code_address_ = std::min(low_code_address_, address);
    high_code_address_ = std::max(high_code_address_, address + size);
  });
}

void XexModule::ProtectPages() {
  VisitPageRuns(*this, page_size(), [this](uint32_t address, uint32_t size, uint32_t kind) {
    switch (kind) {
      case XexPageRun::kCode:
      case XexPageRun::kReadOnlyData:
        image_memory_.Protect(address, size, memory::MemoryProtect::kRead);
        break;
      case XexPageRun::kData:
        image_memory_.Protect(address, size, memory::MemoryProtect::kReadWrite);
        break;
    }
  });
}

bool XexModule::SetupImports() {
  const auto libraries = DecodeXexImportLibraries(ByteReader(header_));
  const bool is_set_up =
      libraries && std::ranges::all_of(*libraries, [this](const XexImportLibrary& library) {
        return SetupLibraryImports(library);
      });
  if (!is_set_up) {
    log::Error(log::core_category(), "The import libraries of {} are damaged", path_);
  }
  return is_set_up;
}

bool XexModule::SetupLibraryImports(const XexImportLibrary& record) {
  ImportLibrary library{string::FindNameWithoutExtension(record.name, U'\\'),
                        record.id,
                        record.version,
                        record.minimum_version,
                        {}};
  const ByteReader image_reader(image());
  std::map<uint16_t, ImportEntry> entries;
  for (const uint32_t address : record.records) {
    if (address == 0) continue;
    // The file chooses the address, so nothing outside its own image may be touched.
    const uint32_t offset = address - base_address_;
    const auto word = image_reader.Big<uint32_t>(offset);
    if (!word) return false;
    const ImportRecord import(*word);
    if (!image_reader.Holds(offset, import.size())) return false;
    ImportEntry& entry = entries.try_emplace(import.ordinal, import.ordinal).first->second;
    if (import.type == ImportRecord::kVariable) {
      entry.variable_address = address;
      BindVariable(library.name, import.ordinal, image().data() + offset);
    } else if (import.type == ImportRecord::kThunk) {
      entry.thunk_address = address;
    }
  }
  for (const auto& [ordinal, entry] : entries) library.entries.push_back(entry);
  log::Debug(log::core_category(), "created symbols for import library {} with {} imports",
             library.name, library.entries.size());
  import_libraries_.push_back(std::move(library));
  return true;
}

void XexModule::BindVariable(const std::string& library_name, uint16_t ordinal, uint8_t* word) {
  const ExportResolver* const resolver = function_dispatcher()->export_resolver();
  const Export* const found =
      resolver ? resolver->GetExportByOrdinal(library_name, ordinal) : nullptr;
  if (!found || found->type != ExportType::kVariable) return;
  const auto address = static_cast<uint32_t>(found->variable_address);
  if ((found->flags & Export::kImplemented) && address != 0) {
    StoreBigEndian<uint32_t>(word, address);
    log::Debug(log::core_category(), "Patched variable import {}:{:#x} ({}) -> {:#x}", library_name,
               ordinal, found->name, address);
  } else {
    // A value that is easy to recognise in a crash.
    StoreBigEndian<uint32_t>(word, 0xD000BEEF | (found->ordinal & 0xFFFu) << 16);
    log::Warn(log::core_category(), "Variable import {}:{:#x} ({}) not implemented", library_name,
              ordinal, found->name);
  }
}

void XexModule::PopulateSectionsAndSymbols() {
  ClearSections();
  ClearSymbols();
  for (const PeSection& section : pe_sections_) {
    AddSection({section.name, section.address, section.size,
                memory()->TranslateVirtual(section.address),
                (section.characteristics & PeSectionHeader::kExecutable) != 0,
                (section.characteristics & PeSectionHeader::kWritable) != 0});
  }
  for (const ImportLibrary& library : import_libraries_) {
    for (const ImportEntry& entry : library.entries) {
      AddSymbol({fmt::format("{}@{}", library.name, entry.ordinal), entry.thunk_address, kThunkSize,
                 Symbol::kImportThunk});
    }
  }
}

const XexModule::PeSection* XexModule::FindPeSection(std::string_view name) const {
  const auto found = std::ranges::find(pe_sections_, name, &PeSection::name);
  return found == pe_sections_.end() ? nullptr : &*found;
}

}  // namespace orvane::runtime
