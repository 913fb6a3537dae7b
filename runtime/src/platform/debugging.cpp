#include <orvane/platform/debugging.h>
#include <windows.h>

namespace orvane::debugging {

bool IsDebuggerAttached() {
  return IsDebuggerPresent();
}

void Break() {
  DebugBreak();
}

void DebugPrint(const char* text) {
  OutputDebugStringA(text);
}

}  // namespace orvane::debugging
