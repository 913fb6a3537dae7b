// Integer loads and stores. An address is the sum of its parts, of which the low word counts:
//   lwz  r3,8(r4)     ctx.r3 = lwz(base, ctx.r4 + 8);
//   stwx r3,r4,r5     stw(base, ctx.r3, ctx.r4 + ctx.r5);
// Update forms take the register and what is added to it, since they change it:
//   stwu r1,-96(r1)   stwu(base, ctx.r1, ctx.r1, -96);
// Cache hints and barriers (dcbt, dcbst, icbi, sync, lwsync, eieio, isync ...) need no code.
#pragma once

#include <emmintrin.h>
#include <orvane/ppc/guest_memory.h>

#include <cstdint>

namespace orvane::ppc {

inline uint64_t lbz(uint8_t* base, uint32_t address) { return Load<uint8_t>(base, address); }
inline uint64_t lhz(uint8_t* base, uint32_t address) { return Load<uint16_t>(base, address); }
inline uint64_t lha(uint8_t* base, uint32_t address) { return Load<int16_t>(base, address); }
inline uint64_t lwz(uint8_t* base, uint32_t address) { return Load<uint32_t>(base, address); }
inline uint64_t lwa(uint8_t* base, uint32_t address) { return Load<int32_t>(base, address); }
inline uint64_t ld(uint8_t* base, uint32_t address) { return Load<uint64_t>(base, address); }
inline uint64_t lhbrx(uint8_t* base, uint32_t address) { return LoadRaw<uint16_t>(base, address); }
inline uint64_t lwbrx(uint8_t* base, uint32_t address) { return LoadRaw<uint32_t>(base, address); }

inline void stb(uint8_t* base, uint64_t s, uint32_t address) { Store<uint8_t>(base, address, s); }
inline void sth(uint8_t* base, uint64_t s, uint32_t address) { Store<uint16_t>(base, address, s); }
inline void stw(uint8_t* base, uint64_t s, uint32_t address) { Store<uint32_t>(base, address, s); }
// std, whose name C++ has taken.
inline void std_(uint8_t* base, uint64_t s, uint32_t address) { Store<uint64_t>(base, address, s); }
inline void sthbrx(uint8_t* base, uint64_t s, uint32_t address) {
  StoreRaw<uint16_t>(base, address, s);
}
inline void stwbrx(uint8_t* base, uint64_t s, uint32_t address) {
  StoreRaw<uint32_t>(base, address, s);
}

// The access comes first; then the low word of `a` becomes its address and the high one stays.
inline void SetLowWord(uint64_t& a, uint32_t word) { a = (a >> 32) << 32 | word; }
template <typename Value>
inline Value LoadAndUpdate(Value (*load)(uint8_t*, uint32_t), uint8_t* base, uint64_t& a,
                           uint64_t b) {
  const uint32_t address = a + b;
  const Value value = load(base, address);
  SetLowWord(a, address);
  return value;
}
template <typename Value>
inline void StoreAndUpdate(void (*store)(uint8_t*, Value, uint32_t), uint8_t* base, Value s,
                           uint64_t& a, uint64_t b) {
  const uint32_t address = a + b;
  store(base, s, address);
  SetLowWord(a, address);
}

inline uint64_t lbzu(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lbz, base, a, b);
}
inline uint64_t lhzu(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lhz, base, a, b);
}
inline uint64_t lhau(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lha, base, a, b);
}
inline uint64_t lwzu(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lwz, base, a, b);
}
inline uint64_t lwau(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(lwa, base, a, b);
}
inline uint64_t ldu(uint8_t* base, uint64_t& a, uint64_t b) {
  return LoadAndUpdate(ld, base, a, b);
}
inline void stbu(uint8_t* base, uint64_t s, uint64_t& a, uint64_t b) {
  StoreAndUpdate(stb, base, s, a, b);
}
inline void sthu(uint8_t* base, uint64_t s, uint64_t& a, uint64_t b) {
  StoreAndUpdate(sth, base, s, a, b);
}
inline void stwu(uint8_t* base, uint64_t s, uint64_t& a, uint64_t b) {
  StoreAndUpdate(stw, base, s, a, b);
}
inline void stdu(uint8_t* base, uint64_t s, uint64_t& a, uint64_t b) {
  StoreAndUpdate(std_, base, s, a, b);
}

// dcbz, dcbz128: the whole cache block that holds the address.
template <uint32_t kBlockSize>
inline void ZeroBlock(uint8_t* base, uint32_t address) {
  auto* const block =
      reinterpret_cast<volatile __m128i*>(HostAddress(base, address & ~(kBlockSize - 1)));
  for (uint32_t i = 0; i < kBlockSize / sizeof(__m128i); ++i) block[i] = __m128i{};
}
inline void dcbz(uint8_t* base, uint32_t address) { ZeroBlock<32>(base, address); }
inline void dcbz128(uint8_t* base, uint32_t address) { ZeroBlock<128>(base, address); }

}  // namespace orvane::ppc
