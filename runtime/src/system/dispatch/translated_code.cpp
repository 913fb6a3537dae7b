#include "translated_code.h"

#include <compat/thread_control.h>

// Set by the linker around the section, if there is one.
extern "C" [[gnu::weak]] const char __start_translated_code[], __stop_translated_code[];

namespace orvane::system {

bool RegisterTranslatedCode() {
  const char* const begin = __start_translated_code;
  if (!begin) return false;
  compat::RegisterStoppableCode(begin, __stop_translated_code);
  return true;
}

}  // namespace orvane::system
