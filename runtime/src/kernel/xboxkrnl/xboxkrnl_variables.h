// Variables of the kernel that games import.
#pragma once

#include <orvane/system/export_resolver.h>
#include <orvane/system/mapped_ptr.h>
#include <orvane/system/memory.h>

#include <cstdint>

namespace orvane::kernel::xboxkrnl {

// Zeroed guest memory, which games find under the ordinal from now on.
MappedPtr<uint8_t> AddVariable(runtime::ExportResolver& export_resolver, memory::Memory& memory,
                               uint16_t ordinal, uint32_t size,
                               memory::SystemHeap heap = memory::SystemHeap::kVirtual);

}  // namespace orvane::kernel::xboxkrnl
