/*
 * Backs a kernel variable with guest memory: allocates the block, maps the ordinal to its guest
 * address and returns host and guest addresses together. Failure to allocate is fatal.
 */
#include "xboxkrnl_variables.h"

#include <orvane/core/fatal_error.h>

namespace orvane::kernel::xboxkrnl {

MappedPtr<uint8_t> AddVariable(runtime::ExportResolver& export_resolver, memory::Memory& memory,
                               uint16_t ordinal, uint32_t size, memory::SystemHeap heap) {
  const uint32_t address = memory.SystemAlloc(size, 32, heap);
  if (address == 0) FatalError("No guest memory for the kernel's variables");
  export_resolver.SetVariableMapping("xboxkrnl.exe", ordinal, address);
  return {memory.TranslateVirtual(address), address};
}

}  // namespace orvane::kernel::xboxkrnl
