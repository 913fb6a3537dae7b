/*
 * Writes a warning to the kernel's log when a stub is called. The source location comes from the
 * caller, and the second form adds the returned value in hexadecimal.
 */
#include <orvane/core/log.h>
#include <orvane/kernel/export_stub.h>

namespace orvane::kernel {

void LogStub(const char* host_function_name, const std::source_location& where) {
  log::Write(log::krnl_category(), LogLevel::kWarn, where, "{} STUB",
             fmt::make_format_args(host_function_name));
}

void LogStubReturning(const char* host_function_name, uint32_t result,
                      const std::source_location& where) {
  log::Write(log::krnl_category(), LogLevel::kWarn, where, "{} STUB - returning {:#x}",
             fmt::make_format_args(host_function_name, result));
}

}  // namespace orvane::kernel
