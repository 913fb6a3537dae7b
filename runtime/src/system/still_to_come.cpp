// What the kernel calls of threads, files and the game's modules before their sources are there.
// Their definitions take the place of these; the file goes when all have come.
#include <orvane/core/fatal_error.h>

#define STILL_TO_COME(symbol)                        \
  extern "C" [[gnu::weak]] void symbol() {           \
    orvane::FatalError(#symbol " is still to come"); \
  }

// clang-format off
STILL_TO_COME(_ZN6orvane6system10UserModule12FindResourceESt17basic_string_viewIcSt11char_traitsIcEEPjS6_)
STILL_TO_COME(_ZN6orvane6system10UserModule7RestoreEPNS0_11KernelStateEPNS_6stream10ByteStreamESt17basic_string_viewIcSt11char_traitsIcEE)
STILL_TO_COME(_ZN6orvane6system11KernelState16UnloadUserModuleENS0_10object_refINS0_10UserModuleEEEb)
STILL_TO_COME(_ZNK6orvane6system10UserModule22GetOptionalHeaderValueEjPj)
STILL_TO_COME(_ZNK6orvane6system10UserModule8title_idEv)
STILL_TO_COME(_ZNK6orvane6system10UserModule8tls_infoEv)

// Type information, which the sanitizer wants to see.
extern "C" {
[[gnu::weak]] extern const char _ZTIN6orvane6system10UserModuleE[64] = {};
}
