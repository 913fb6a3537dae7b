// The exports that a game can ask for by ordinal while it runs, by the name of their host function:
// "__imp__" and the export's own. Every export file adds its exports before main; from then on the
// registry is only read, without a lock.
#pragma once

#include <orvane/ppc/context.h>

#include <string_view>
#include <vector>

namespace orvane::kernel {

struct ExportRegistryEntry {
  const char* name;
  PPCFunc* function;
};

std::vector<ExportRegistryEntry>& ExportRegistry();

// Null when no export file registered the name. Takes its time: callers keep what they find.
PPCFunc* FindRegisteredExport(std::string_view host_function_name);

struct ExportRegistration {
  ExportRegistration(const char* name, PPCFunc* function);
};

}  // namespace orvane::kernel

#define ORVANE_REGISTER_EXPORT(name)                                                     \
  static const ::orvane::kernel::ExportRegistration name##_registration("__imp__" #name, \
                                                                        &__imp__##name)
