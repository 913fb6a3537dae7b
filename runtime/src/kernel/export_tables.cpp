/*
 * Finds a library's exports by ordinal. The rows are static and shared, and the indexes that point
 * into them are built once, on the first request, so every resolver sees the same rows.
 */
#include <orvane/kernel/export_tables.h>

namespace orvane::kernel {
namespace {

#include <kernel/export_rows.inc>

struct ExportTable {
  ExportTable(const char* library_path, std::span<runtime::Export> all_rows)
      : path(library_path), rows(all_rows), index(runtime::kExportIndexSize) {
    for (runtime::Export& row : rows) index[row.ordinal] = &row;
  }

  const char* path;
  std::span<runtime::Export> rows;
  runtime::ExportIndex index;
};

const ExportTable& TableOf(Library library) {
  // The order must be that of Library's values, which serve as the index.
  static const ExportTable tables[] = {
      {"xboxkrnl.exe", xboxkrnl_rows}, {"xam.xex", xam_rows}, {"xbdm.xex", xbdm_rows}};
  return tables[static_cast<size_t>(library)];
}

}  // namespace

std::span<const runtime::Export> ExportRows(Library library) {
  return TableOf(library).rows;
}

void BuildExportTable(Library library, runtime::ExportResolver* resolver) {
  const ExportTable& table = TableOf(library);
  resolver->RegisterTable(table.path, &table.index);
}

}  // namespace orvane::kernel
