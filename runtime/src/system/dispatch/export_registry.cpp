/*
 * Keeps one process-wide list of host functions by name, which ExportRegistration objects fill as
 * they are constructed and FindRegisteredExport searches from the front.
 */
#include <orvane/system/export_registry.h>

namespace orvane::kernel {

std::vector<ExportRegistryEntry>& ExportRegistry() {
  // Created on first use, so static registrations in other source files may run in any order.
  static std::vector<ExportRegistryEntry> registry;
  return registry;
}

PPCFunc* FindRegisteredExport(std::string_view host_function_name) {
  for (const ExportRegistryEntry& entry : ExportRegistry()) {
    if (entry.name == host_function_name) return entry.function;
  }
  return nullptr;
}

ExportRegistration::ExportRegistration(const char* name, PPCFunc* function) {
  ExportRegistry().push_back({name, function});
}

}  // namespace orvane::kernel
