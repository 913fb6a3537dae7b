// Calls, branches and traps. The host's calls mirror the guest's, and lr is only the guest's copy
// of the return address:
//   bl   sub_82190000    ctx.lr = 0x82180014;
//                        sub_82190000(ctx, base);
//   b    sub_82190000    return sub_82190000(ctx, base);
//   blr                  return;
//   bctrl                ctx.lr = 0x82180014;
//                        CtrTarget(ctx, base, kFunctionTable)(ctx, base);
//   bctr                 return CtrTarget(ctx, base, kFunctionTable)(ctx, base);
//   bdnz loop            if (bdnz(ctx)) goto loop;
#pragma once

#include <orvane/ppc/context.h>
#include <orvane/ppc/runtime_calls.h>

#include <cstdint>
#include <type_traits>

namespace orvane::ppc {

// Counts down and tells whether the low word of ctr is not yet 0. With a condition: bdnzt is
// `bdnz(ctx) && ctx.cr0.eq`, in this order; bdz is its opposite.
inline bool bdnz(PPCContext& ctx) { return uint32_t(--ctx.ctr) != 0; }

// Where a module's guest function table lies, and which addresses it covers. The slots, one of
// eight bytes per instruction, hold host pointers in host order; 0 where no function begins.
struct FunctionTable {
  uint32_t code_base;
  uint32_t code_span;  // with the 0x10000 bytes after the code that stand for host functions
  uint32_t address;
};

// The processor ignores the low two bits of a branch target.
inline PPCFunc* CtrTarget(PPCContext& ctx, uint8_t* base, const FunctionTable& table) {
  const uint32_t target = uint32_t(ctx.ctr) & ~3u;
  const uint32_t offset = target - table.code_base;
  if (offset < table.code_span) {
    auto* const slot =
        reinterpret_cast<PPCFunc* volatile*>(base + table.address + uint64_t{offset} * 2);
    if (PPCFunc* const function = *slot) [[likely]]
      return function;
  }
  ctx.indirect_target = target;
  return runtime::ResolveIndirectCall(target);
}

// `conditions` is the instruction's TO field.
template <typename Signed>
inline bool TrapHolds(int conditions, uint64_t a, uint64_t b) {
  using Unsigned = std::make_unsigned_t<Signed>;
  return (conditions & 16 && Signed(a) < Signed(b)) || (conditions & 8 && Signed(a) > Signed(b)) ||
         (conditions & 4 && Signed(a) == Signed(b)) ||
         (conditions & 2 && Unsigned(a) < Unsigned(b)) ||
         (conditions & 1 && Unsigned(a) > Unsigned(b));
}
// Only an unconditional trap with an immediate carries a type.
inline uint16_t TrapType(int conditions, uint64_t immediate) {
  return conditions == 31 ? immediate : 0;
}
inline void tw(PPCContext& ctx, uint8_t* base, int conditions, uint64_t a, uint64_t b) {
  if (TrapHolds<int32_t>(conditions, a, b)) ppc_trap(ctx, base, 0);
}
inline void td(PPCContext& ctx, uint8_t* base, int conditions, uint64_t a, uint64_t b) {
  if (TrapHolds<int64_t>(conditions, a, b)) ppc_trap(ctx, base, 0);
}
inline void twi(PPCContext& ctx, uint8_t* base, int conditions, uint64_t a, uint64_t immediate) {
  if (TrapHolds<int32_t>(conditions, a, immediate)) {
    ppc_trap(ctx, base, TrapType(conditions, immediate));
  }
}
inline void tdi(PPCContext& ctx, uint8_t* base, int conditions, uint64_t a, uint64_t immediate) {
  if (TrapHolds<int64_t>(conditions, a, immediate)) {
    ppc_trap(ctx, base, TrapType(conditions, immediate));
  }
}

}  // namespace orvane::ppc
