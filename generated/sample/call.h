// How the units from 6 on are written: as C++ code usually is, with the console's functions called
// by Call. Units 0 to 5 show what a translation makes of the same.
//
//   const uint32_t failure = Call(ctx, base, __imp__NetDll_listen, 1, listener, 1);
//
// Threads may be ended in any call, so no local has a destructor.
#pragma once

#include <array>
#include <concepts>

#include "veyra_recomp.h"

namespace sample {

// Gets the messages about players, sessions and statistics.
inline constexpr uint32_t kGameInterface = 0xFB;

// What lies at an address of the game's.
template <typename T>
T& At(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<T*>(HostAddress(base, address));
}

// The variables of the stop that is being visited, for what others write to.
template <typename Variables>
Variables& VariablesOf(uint8_t* base) {
  static_assert(sizeof(Variables) <= sizeof(Data::variables));
  return At<Variables>(base, kData + offsetof(Data, variables));
}

inline uint32_t ToGuest(uint8_t*, std::convertible_to<uint32_t> auto value) {
  return static_cast<uint32_t>(value);
}
inline uint32_t ToGuest(uint8_t* base, const volatile void* pointer) {
  return pointer ? static_cast<uint32_t>(static_cast<const volatile uint8_t*>(pointer) - base) : 0;
}

// Arguments are numbers, or pointers to what lies in the game's memory. The first eight travel in
// r3 to r10, the others on the stack. Gives what the function leaves in r3.
template <typename... Arguments>
uint32_t Call(PPCContext& ctx, uint8_t* base, PPCFunc& function, const Arguments&... arguments) {
  constexpr uint32_t kInRegisters = 8, kFirstOnStack = 84;
  const std::array<uint32_t, sizeof...(arguments)> words = {ToGuest(base, arguments)...};
  const uint64_t stack = ctx.r1;
  stwu(base, ctx.r1, ctx.r1, -128);
  for (uint32_t i = 0; i < words.size(); ++i) {
    if (i < kInRegisters) {
      ctx.r(static_cast<int>(3 + i)) = words[i];
    } else {
      stw(base, words[i], ctx.r1 + kFirstOnStack + 8 * (i - kInRegisters));
    }
  }
  function(ctx, base);
  ctx.r1 = stack;
  return static_cast<uint32_t>(ctx.r3);
}

// Waits for an object by its handle, for that long at most if a time is given. 0 when it was set.
inline uint32_t Await(PPCContext& ctx, uint8_t* base, const be_u32& handle,
                      const orvane::be_i64* time = nullptr) {
  return Call(ctx, base, __imp__NtWaitForMultipleObjectsEx, 1, &handle, 1, 1, 0, time);
}

}  // namespace sample
