// How the console's libraries are written: an export is an ordinary function named after it,
// followed by a line that lets games call it.
//
//   namespace orvane::kernel::xam {
//   u32 XamUserGetName_entry(u32 user_index, mapped_string buffer, u32 buffer_size) { ... }
//   ORVANE_EXPORT(XamUserGetName);
//   }
//
// Arguments are u32 or narrower, u64 or a MappedPtr. A result reaches the game in 64 bits: unsigned
// types with zeros above them, signed ones with their sign. Without a result the register keeps the
// first argument. An export that no signature describes, such as those that format text, is written
// as its host function: extern "C" void __imp__DbgPrint(PPCContext& ctx, uint8_t* base).
//
// Every export also has a row in runtime/src/kernel/exports.tsv, which gives it its ordinal. The
// row's kind says what the build makes of it:
//   body      it is written as above.
//   stub      it only logs its name, and gives the row's result or leaves the registers alone. The
//             row names the file of exports that it belongs to.
//   none      it only logs too; the game finds it in its import thunks, but not by its ordinal.
//   variable  it is data in guest memory, which its library's module provides.
// Writing a new body includes changing the kind of its row.
#pragma once

#include <compat/thread_control.h>
#include <orvane/ppc/context.h>
#include <orvane/system/export_registry.h>
#include <orvane/system/mapped_ptr.h>

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace orvane::kernel {

template <typename T>
struct ExportArgument {
  static_assert(std::is_integral_v<T>);
  static T From(uint64_t value, uint8_t*) {
    if constexpr (sizeof(T) == 8) return static_cast<T>(value);
    return static_cast<T>(static_cast<uint32_t>(value));
  }
};
template <typename T>
struct ExportArgument<MappedPtr<T>> {
  static MappedPtr<T> From(uint64_t value, uint8_t* base) {
    const auto address = static_cast<uint32_t>(value);
    if (address == 0) return {};
    return {reinterpret_cast<T*>(ppc::HostAddress(base, address)), address};
  }
};

// Eight arguments travel in registers. The others are on the guest's stack, each in the low word of
// a slot of eight bytes.
template <typename T, size_t kIndex>
inline T ReadExportArgument(PPCContext& ctx, uint8_t* base) {
  if constexpr (kIndex < 8) {
    return ExportArgument<T>::From(ctx.r(3 + kIndex), base);
  } else {
    static_assert(!std::is_integral_v<T> || sizeof(T) <= 4, "only a word is read from the stack");
    const auto slot = static_cast<uint32_t>(ctx.r1 + 0x50 + 8 * (kIndex - 8));
    return ExportArgument<T>::From(ppc::Load<uint32_t>(base, slot + 4), base);
  }
}

template <typename Result, typename... Arguments, size_t... kIndex>
inline void CallExportBody(Result (*body)(Arguments...), PPCContext& ctx, uint8_t* base,
                           std::index_sequence<kIndex...>) {
  if constexpr (std::is_void_v<Result>) {
    body(ReadExportArgument<Arguments, kIndex>(ctx, base)...);
  } else {
    static_assert(std::is_integral_v<Result> && sizeof(Result) <= 4,
                  "an export returns a word in r3, and larger values through a pointer");
    ctx.r3 = static_cast<uint64_t>(body(ReadExportArgument<Arguments, kIndex>(ctx, base)...));
  }
}

template <typename Result, typename... Arguments>
constexpr auto IndicesOfArguments(Result (*)(Arguments...)) {
  return std::index_sequence_for<Arguments...>();
}

// Calls an export's body from guest code. Becomes part of the host function, whose caller is
// translated code, where threads may stop.
template <auto* kBody>
[[gnu::always_inline]] inline void ExportShim(PPCContext& ctx, uint8_t* base) {
  CallExportBody(kBody, ctx, base, IndicesOfArguments(kBody));
  compat::StopPoint(__builtin_return_address(0));
}

}  // namespace orvane::kernel

#define ORVANE_EXPORT(name)         \
  ORVANE_EXPORT_TO_IMPORTERS(name); \
  ORVANE_REGISTER_EXPORT(name)

// For exports that games find only through their import thunks, never by ordinal.
#define ORVANE_EXPORT_TO_IMPORTERS(name)                          \
  extern "C" void __imp__##name(PPCContext& ctx, uint8_t* base) { \
    ::orvane::kernel::ExportShim<&name##_entry>(ctx, base);       \
  }                                                               \
  static_assert(true, "takes a semicolon")
