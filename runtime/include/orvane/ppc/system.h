// Instructions that touch the machine itself: disabled interrupts, reservations, the time base and
// device registers.
#pragma once

#include <orvane/ppc/global_region.h>
#include <orvane/ppc/runtime_calls.h>

#include <cstdint>
#include <cstring>

namespace orvane::ppc {

inline constexpr uint32_t kExternalInterrupts = 0x8000;
inline constexpr uint32_t kMsrWritten = 0x8020;  // what mtmsrd with L = 1 changes

// The global critical region stands in for disabled interrupts, so a reader waits until another
// thread has enabled them again.
inline uint64_t mfmsr() {
  __sync_synchronize();
  runtime::GetGlobalCriticalMutex().lock();
  const int32_t depth = runtime::interrupt_disable_depth;
  runtime::GetGlobalCriticalMutex().unlock();
  return depth == 0 ? kExternalInterrupts : 0;
}

inline void WriteMsr(PPCContext& ctx, uint64_t value) {
  __sync_synchronize();
  ctx.msr = (ctx.msr & ~kMsrWritten) | (value & kMsrWritten);
}
// mtmsrd r13,1 is how the guest disables interrupts ...
inline void DisableInterrupts(PPCContext& ctx) {
  WriteMsr(ctx, ctx.r13);
  runtime::GetGlobalCriticalMutex().lock();
  __atomic_fetch_add(&runtime::interrupt_disable_depth, 1, __ATOMIC_SEQ_CST);
}
// ... and mtmsrd from any other register restores what mfmsr gave. The value does not matter.
inline void RestoreInterrupts(PPCContext& ctx, uint64_t value) {
  WriteMsr(ctx, value);
  __atomic_fetch_sub(&runtime::interrupt_disable_depth, 1, __ATOMIC_SEQ_CST);
  runtime::GetGlobalCriticalMutex().unlock();
}

// A reservation is the value that was loaded: storing succeeds while memory still holds it. The
// guest does this with interrupts disabled, so no two sequences interleave.
template <typename T>
inline T LoadReserved(PPCContext& ctx, uint8_t* base, uint32_t address) {
  const T raw = LoadRaw<T>(base, address);
  std::memcpy(&ctx.reserved, &raw, sizeof raw);
  return ByteSwap(raw);
}
template <typename T>
inline void StoreConditional(PPCContext& ctx, uint8_t* base, T value, uint32_t address) {
  T expected;
  std::memcpy(&expected, &ctx.reserved, sizeof expected);
  const bool stored =
      __atomic_compare_exchange_n(reinterpret_cast<T*>(HostAddress(base, address)), &expected,
                                  ByteSwap(value), false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
  ctx.cr0 = {0, 0, stored, ctx.xer.so};
}
inline uint64_t lwarx(PPCContext& ctx, uint8_t* base, uint32_t address) {
  return LoadReserved<uint32_t>(ctx, base, address);
}
inline uint64_t ldarx(PPCContext& ctx, uint8_t* base, uint32_t address) {
  return LoadReserved<uint64_t>(ctx, base, address);
}
inline void stwcx(PPCContext& ctx, uint8_t* base, uint64_t s, uint32_t address) {
  StoreConditional<uint32_t>(ctx, base, s, address);
}
inline void stdcx(PPCContext& ctx, uint8_t* base, uint64_t s, uint32_t address) {
  StoreConditional<uint64_t>(ctx, base, s, address);
}

inline uint64_t mftb() { return Clock::ReadGuestTimeBase(); }

// Loads and stores that are known to address a device go there without a fault. Values are guest
// values, which only the byte-reversed forms swap:
//   lwbrx r3,0,r4    ctx.r3 = ByteSwap(LoadDevice(ctx.r4));
// An address that no device covers reads as 0, and a store there is dropped.
inline uint32_t LoadDevice(uint32_t address) {
  uint32_t value = 0;
  runtime::TryLoadDevice(address, &value);
  return value;
}
inline void StoreDevice(uint32_t s, uint32_t address) { runtime::TryStoreDevice(address, s); }
// For accesses that reach devices and memory alike.
inline bool IsDeviceAddress(uint32_t address) { return int32_t(address) >= 0x7F000000; }

}  // namespace orvane::ppc
