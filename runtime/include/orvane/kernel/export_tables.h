// The export tables of the console's libraries: which name an ordinal stands for.
#pragma once

#include <orvane/system/export_resolver.h>

#include <span>

namespace orvane::kernel {

enum class Library { kXboxkrnl, kXam, kXbdm };

// In the order of their ordinals.
std::span<const runtime::Export> ExportRows(Library library);

// Makes the library known to the resolver, which then finds its exports by ordinal.
void BuildExportTable(Library library, runtime::ExportResolver* resolver);

}  // namespace orvane::kernel
