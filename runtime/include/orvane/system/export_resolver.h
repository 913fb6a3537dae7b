// The export tables of the console's libraries, found by library name and ordinal.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::runtime {

enum class ExportType : uint32_t { kFunction = 0, kVariable = 1 };

// One row of an export table. Rows are static: they never move and are never freed.
struct Export {
  static constexpr uint32_t kImplemented = 1;  // a variable that has its guest address

  uint16_t ordinal;
  ExportType type;
  char name[96];
  uint32_t flags;
  uint64_t variable_address;
};

// Entry k points to the row of ordinal k, or is null.
inline constexpr uint32_t kExportIndexSize = 4096;
using ExportIndex = std::vector<Export*>;

class ExportResolver {
 public:
  // The path names the library: "xboxkrnl.exe". The index outlives the resolver.
  void RegisterTable(std::string_view library_path, const ExportIndex* index);
  Export* GetExportByOrdinal(std::string_view library_name, uint16_t ordinal) const;
  void SetVariableMapping(std::string_view library_name, uint16_t ordinal, uint32_t guest_address);

 private:
  struct Table {
    std::string library_name;
    const ExportIndex* index;
  };
  const Table* FindTable(std::string_view library_name) const;

  std::vector<Table> tables_;
};

}  // namespace orvane::runtime
