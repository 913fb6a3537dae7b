#include <orvane/platform/processors.h>
#include <windows.h>

namespace orvane::thread {

void EnableAllProcessorsAffinity() {
  DWORD_PTR process_mask, system_mask;
  if (GetProcessAffinityMask(GetCurrentProcess(), &process_mask, &system_mask)) {
    SetProcessAffinityMask(GetCurrentProcess(), system_mask);
  }
}

}  // namespace orvane::thread
