// Exports without an implementation: they log their name and return, and the game takes its own
// first argument for the result. The list of exports names them; export files define theirs in one
// line, such as XAM_USER_STUBS.
#pragma once

#include <compat/thread_control.h>
#include <orvane/system/export_registry.h>

#include <cstdint>
#include <source_location>

namespace orvane::kernel {

void LogStub(const char* host_function_name,
             const std::source_location& where = std::source_location::current());
void LogStubReturning(const char* host_function_name, uint32_t result,
                      const std::source_location& where = std::source_location::current());

}  // namespace orvane::kernel

#define ORVANE_EXPORT_STUB(name)                         \
  extern "C" void __imp__##name(PPCContext&, uint8_t*) { \
    ::orvane::kernel::LogStub("__imp__" #name);          \
    ::compat::StopPoint(__builtin_return_address(0));    \
  }                                                      \
  ORVANE_REGISTER_EXPORT(name);

#define ORVANE_EXPORT_STUB_RETURNING(name, result)                 \
  extern "C" void __imp__##name(PPCContext& ctx, uint8_t*) {       \
    ::orvane::kernel::LogStubReturning("__imp__" #name, (result)); \
    ctx.r3 = (result);                                             \
    ::compat::StopPoint(__builtin_return_address(0));              \
  }                                                                \
  ORVANE_REGISTER_EXPORT(name);

// An export that the system leaves out. Where any file defines its host function, as a game may for
// itself, that one takes this one's place.
#define ORVANE_MISSING_EXPORT(name)                                    \
  extern "C" [[gnu::weak]] void __imp__##name(PPCContext&, uint8_t*) { \
    ::orvane::kernel::LogStub("__imp__" #name);                        \
    ::compat::StopPoint(__builtin_return_address(0));                  \
  }
