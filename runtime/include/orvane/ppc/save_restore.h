// The routines through which guest prologues and epilogues save and restore runs of registers just
// below the stack pointer. Each entry point is a function of its own, from its first register to
// the last, and can be registered like any translated function.
#pragma once

#include <orvane/ppc/context.h>
#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/load_store.h>
#include <orvane/ppc/scalar_float.h>
#include <orvane/ppc/vector_memory.h>

#include <cstdint>

namespace orvane::ppc {

// r31 lies highest. Above it is the caller's return address, which the prologue has in r12.
template <int kFirst>
void SaveGprs(PPCContext& ctx, uint8_t* base) {
  for (int i = kFirst; i <= 31; ++i) std_(base, ctx.r(i), ctx.r1 - 8 * (33 - i));
  stw(base, ctx.r12, ctx.r1 - 8);
}
template <int kFirst>
void RestoreGprs(PPCContext& ctx, uint8_t* base) {
  for (int i = kFirst; i <= 31; ++i) ctx.r(i) = ld(base, ctx.r1 - 8 * (33 - i));
  ctx.r12 = lwz(base, ctx.r1 - 8);
  ctx.lr = ctx.r12;
}

// Downwards from r12.
template <int kFirst>
void SaveFprs(PPCContext& ctx, uint8_t* base) {
  SetScalarFpMode(ctx);
  for (int i = kFirst; i <= 31; ++i) stfd(base, ctx.f(i), ctx.r12 - 8 * (32 - i));
}
template <int kFirst>
void RestoreFprs(PPCContext& ctx, uint8_t* base) {
  SetScalarFpMode(ctx);
  for (int i = kFirst; i <= 31; ++i) ctx.f(i) = lfd(base, ctx.r12 - 8 * (32 - i));
}

// There are two banks, v14 to v31 and v64 to v127. The guest's routines count in r11.
template <int kFirst>
inline constexpr int kVectorBankEnd = kFirst < 32 ? 32 : 128;

template <int kFirst>
void SaveVectors(PPCContext& ctx, uint8_t* base) {
  for (int i = kFirst; i < kVectorBankEnd<kFirst>; ++i) {
    ctx.r11 = -16 * (kVectorBankEnd<kFirst> - i);
    stvx(base, ctx.v(i), ctx.r11 + ctx.r12);
  }
}
template <int kFirst>
void RestoreVectors(PPCContext& ctx, uint8_t* base) {
  for (int i = kFirst; i < kVectorBankEnd<kFirst>; ++i) {
    ctx.r11 = -16 * (kVectorBankEnd<kFirst> - i);
    ctx.v(i) = lvx(base, ctx.r11 + ctx.r12);
  }
}

}  // namespace orvane::ppc
