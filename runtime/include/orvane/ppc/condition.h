// Compares and the condition register. Record forms compare their result with 0:
//   add. r3,r4,r5    ctx.r3 = ctx.r4 + ctx.r5;
//                    ctx.cr0 = cmpw(ctx.xer, ctx.r3, 0);
// Condition-register logic works on the bytes:
//   crandc 2,6,25    ctx.cr0.eq = ctx.cr1.eq & !ctx.cr6.gt;
#pragma once

#include <orvane/ppc/context.h>

#include <cstdint>

namespace orvane::ppc {

template <typename T>
inline ConditionField Compare(Xer xer, T a, T b) {
  return {(a < b), (a > b), a == b, xer.so};
}
// Each with its immediate form, whose constant stands in for b.
inline ConditionField cmpw(Xer xer, uint64_t a, uint64_t b) { return Compare<int32_t>(xer, a, b); }
inline ConditionField cmplw(Xer xer, uint64_t a, uint64_t b) {
  return Compare<uint32_t>(xer, a, b);
}
inline ConditionField cmpd(Xer xer, uint64_t a, uint64_t b) { return Compare<int64_t>(xer, a, b); }
inline ConditionField cmpld(Xer xer, uint64_t a, uint64_t b) {
  return Compare<uint64_t>(xer, a, b);
}

// The whole register as one word: cr0 leftmost, lt leftmost in each field.
inline uint64_t mfcr(const PPCContext& ctx) {
  const ConditionField fields[] = {ctx.cr0, ctx.cr1, ctx.cr2, ctx.cr3,
                                   ctx.cr4, ctx.cr5, ctx.cr6, ctx.cr7};
  uint64_t word = 0;
  for (const ConditionField field : fields) {
    word = word << 4 | field.lt << 3 | field.gt << 2 | field.eq << 1 | field.so;
  }
  return word;
}
// `fields` selects what is written, cr0 by its leftmost of eight bits.
inline void mtcrf(PPCContext& ctx, uint8_t fields, uint64_t s) {
  ConditionField* const registers[] = {&ctx.cr7, &ctx.cr6, &ctx.cr5, &ctx.cr4,
                                       &ctx.cr3, &ctx.cr2, &ctx.cr1, &ctx.cr0};
  for (int i = 0; i < 8; ++i, s >>= 4) {
    if (fields >> i & 1) {
      *registers[i] = {uint8_t(s >> 3 & 1), uint8_t(s >> 2 & 1), uint8_t(s >> 1 & 1),
                       uint8_t(s & 1)};
    }
  }
}

// XER as one word: the summary overflow leftmost, then the overflow and the carry.
inline uint64_t mfxer(Xer xer) { return uint64_t(xer.so << 2 | xer.ov << 1 | xer.ca) << 29; }
inline void mtxer(Xer& xer, uint64_t s) {
  xer = {uint8_t(s >> 31 & 1), uint8_t(s >> 30 & 1), uint8_t(s >> 29 & 1)};
}
// Takes them out of it:
//   mcrxr cr1    ctx.cr1 = mcrxr(ctx.xer);
inline ConditionField mcrxr(Xer& xer) {
  const ConditionField field = {xer.so, xer.ov, xer.ca, 0};
  xer = {};
  return field;
}

}  // namespace orvane::ppc
