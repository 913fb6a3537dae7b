/*
 * Describes the machine to the guest from the address space's constants and the number of
 * processors online.
 */
#include <sysinfoapi.h>
#include <unistd.h>

#include "address_space.h"

void GetSystemInfo(SYSTEM_INFO* information) {
  using namespace compat;
  // Four processors give the mask 0xF. From 64 on every bit is set, because shifting a 64-bit one
  // by 64 is undefined.
  const auto processors = static_cast<DWORD>(sysconf(_SC_NPROCESSORS_ONLN));
  *information = {
      .dwPageSize = kPageSize,
      .lpMinimumApplicationAddress = reinterpret_cast<void*>(kAddressBegin),
      .lpMaximumApplicationAddress = reinterpret_cast<void*>(kAddressEnd - 1),
      .dwActiveProcessorMask = processors < 64 ? (DWORD_PTR{1} << processors) - 1 : ~DWORD_PTR{0},
      .dwNumberOfProcessors = processors,
      .dwAllocationGranularity = kAllocationGranularity,
  };
}
