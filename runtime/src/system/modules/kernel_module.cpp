/*
 * Resolves exports by ordinal for a module whose functions are implemented in the host. The
 * constructor takes the module name from the path, and that name selects the table searched in the
 * dispatcher's export resolver. A row found there is either a variable, answered with its address,
 * or a function, answered with a thunk from thunk_cache_. Zero means that no address could be
 * given.
 */
#include <orvane/core/log.h>
#include <orvane/platform/path.h>
#include <orvane/system/export_registry.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_module.h>
#include <orvane/system/kernel_state.h>

namespace orvane::system {

KernelModule::KernelModule(KernelState* kernel_state, std::string_view path)
    : XModule(kernel_state, ModuleType::kKernelModule),
      path_(path),
      name_(string::FindNameWithoutExtension(path, '\\')) {
  set_host_object(true);
  NotifyLoaded();
}

runtime::ExportResolver* KernelModule::export_resolver() const {
  return kernel_state()->function_dispatcher()->export_resolver();
}

uint32_t KernelModule::GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) {
  const runtime::Export* const row = export_resolver()->GetExportByOrdinal(name_, ordinal);
  if (!row) {
    log::Debug(log::sys_category(), "GetProcAddressByOrdinal: ordinal {:04X} not found in {}",
               ordinal, name_);
    return 0;
  }
  // Variables return before the thunk cache is reached, since there is no code to call behind
  // them.
  if (row->type == runtime::ExportType::kVariable) {
    const auto address = static_cast<uint32_t>(row->variable_address);
    log::Debug(log::sys_category(), "GetProcAddressByOrdinal: {} ({:04X}) -> variable at {:08X}",
               row->name, ordinal, address);
    return address;
  }
  // Passed to the cache as a callback. The registry is keyed by prefixed names, so a row named
  // NtClose is looked up as __imp__NtClose.
  const auto find_function = [&] {
    const std::string host_function = fmt::format("__imp__{}", row->name);
    log::Debug(log::sys_category(), "GetProcAddressByOrdinal: searching registry for '{}'",
               host_function);
    return kernel::FindRegisteredExport(host_function);
  };
  const auto [thunk, is_new] = thunk_cache_.Get(*kernel_state()->function_dispatcher(), ordinal,
                                                caller_address, find_function);
  // The ordinal has a row, so the export is known by name, but the caller still gets 0, just as
  // for an unknown ordinal.
  if (thunk == 0) {
    log::Warn(log::sys_category(),
              "GetProcAddressByOrdinal: function {} ({:04X}) in {} - no native implementation",
              row->name, ordinal, name_);
  } else if (is_new) {
    log::Info(log::sys_category(), "GetProcAddressByOrdinal: {} ({:04X}) in {} -> thunk at {:08X}",
              row->name, ordinal, name_, thunk);
  } else {
    log::Debug(log::sys_category(),
               "GetProcAddressByOrdinal: {} ({:04X}) in {} -> cached thunk {:08X}", row->name,
               ordinal, name_, thunk);
  }
  return thunk;
}

uint32_t KernelModule::GetProcAddressByName(std::string_view) {
  log::Error(log::sys_category(), "KernelModule::GetProcAddressByName not implemented");
  return 0;
}

}  // namespace orvane::system
