/*
 * Finds export rows by library name and ordinal. RegisterTable files an index under the library's
 * bare name, and both lookups and variable mappings go through FindTable. Indexes are held by
 * pointer, so they must outlive their use here.
 */
#include <orvane/core/log.h>
#include <orvane/platform/path.h>
#include <orvane/platform/string.h>
#include <orvane/system/export_resolver.h>

namespace orvane::runtime {

void ExportResolver::RegisterTable(std::string_view library_path, const ExportIndex* index) {
  tables_.push_back({std::string(string::FindNameWithoutExtension(library_path, '\\')), index});
}

// Games write the name with its extension, and in either case. It comes from their files, so it may
// not be valid text.
const ExportResolver::Table* ExportResolver::FindTable(std::string_view library_name) const {
  // A stored name matches as a prefix and the first table registered wins: xamfoo.dll finds xam.
  // The length is compared first because a string_view need not end in a null.
  for (const Table& table : tables_) {
    const std::string& known = table.library_name;
    if (library_name.size() >= known.size() &&
        string::strnicmp(library_name.data(), known.c_str(), known.size()) == 0) {
      return &table;
    }
  }
  return nullptr;
}

Export* ExportResolver::GetExportByOrdinal(std::string_view library_name, uint16_t ordinal) const {
  const Table* const table = FindTable(library_name);
  // The result is null for an unknown library, an ordinal past the end or an empty slot.
  return table && ordinal < table->index->size() ? (*table->index)[ordinal] : nullptr;
}

void ExportResolver::SetVariableMapping(std::string_view library_name, uint16_t ordinal,
                                        uint32_t guest_address) {
  Export* const row = GetExportByOrdinal(library_name, ordinal);
  if (!row) {
    log::Error(log::core_category(), "No export {:03X} in {} to map at {:08X}", ordinal,
               library_name, guest_address);
    return;
  }
  // Mapping again simply replaces the address.
  row->flags |= Export::kImplemented;
  row->variable_address = guest_address;
}

}  // namespace orvane::runtime
