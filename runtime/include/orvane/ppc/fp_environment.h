// The floating-point environment. The console's scalar unit keeps denormals and its vector unit
// counts them as zero; the host has one control register, MXCSR, for both. Translated code switches
// the mode before the first scalar or vector floating-point instruction of a stretch, and again
// after each call and at each branch target. Of the console's own control register only the
// rounding mode exists; both units follow it.
#pragma once

#include <orvane/ppc/context.h>

#include <bit>
#include <cstdint>

namespace orvane::ppc {

inline constexpr uint32_t kMxcsrFlushMode = 0x8040;  // denormal results and operands are zero
inline constexpr uint32_t kMxcsrExceptionMasks = 0x1F80;
inline constexpr uint32_t kMxcsrRounding = 0x6000;

// Indexed by the guest's rounding mode: nearest, zero, up, down.
inline constexpr uint32_t fpscr_rounding_to_mxcsr[] = {0x0000, 0x6000, 0x4000, 0x2000};
inline constexpr uint32_t mxcsr_rounding_to_fpscr[] = {0, 3, 2, 1};

// The compiler knows nothing of what MXCSR does to arithmetic. Since registers of the context count
// as memory here, it can move no work on them across.
inline uint32_t ReadMxcsr() {
  uint32_t value;
  asm volatile("stmxcsr %0" : "=m"(value) : : "memory");
  return value;
}
inline void LoadMxcsr(PPCContext& ctx, uint32_t value) {
  ctx.mxcsr_image = value;
  asm volatile("ldmxcsr %0" : : "m"(value) : "memory");
}

// Must have run on the context's host thread before any guest code does.
inline void InitFpEnvironment(PPCContext& ctx) {
  LoadMxcsr(ctx, ReadMxcsr() | kMxcsrExceptionMasks);
}

inline void SetScalarFpMode(PPCContext& ctx) {
  if (ctx.mxcsr_image & kMxcsrFlushMode) [[unlikely]] {
    LoadMxcsr(ctx, ctx.mxcsr_image & ~kMxcsrFlushMode);
  }
}
inline void SetVectorFpMode(PPCContext& ctx) {
  if (~ctx.mxcsr_image & kMxcsrFlushMode) [[unlikely]] {
    LoadMxcsr(ctx, ctx.mxcsr_image | kMxcsrFlushMode);
  }
}

// Neither needs a mode, nor changes it.
inline double mffs(PPCContext& ctx) {
  ctx.mxcsr_image = ReadMxcsr();
  return std::bit_cast<double>(uint64_t{mxcsr_rounding_to_fpscr[ctx.mxcsr_image >> 13 & 3]});
}
inline void mtfsf(PPCContext& ctx, double b) {
  const uint32_t rounding = fpscr_rounding_to_mxcsr[std::bit_cast<uint64_t>(b) & 3];
  LoadMxcsr(ctx, (ctx.mxcsr_image & ~kMxcsrRounding) | rounding);
}

}  // namespace orvane::ppc
