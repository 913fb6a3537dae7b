/*
 * Runs each load and store function on random registers and memory and compares the outcome with a
 * model that moves single bytes in guest order. A row of the table pairs the library's call with
 * its model. The main test copies one random block and one context for both sides, lets each work
 * on its own copy, and then compares all registers and the whole block. Two further tests pin down
 * how guest addresses turn into host addresses, and that the right-hand vector forms leave memory
 * alone at an aligned address.
 */
#include "ppc/testing/instruction_test.h"
#include "ppc/testing/reference_float.h"
#include "ppc/testing/reference_vector.h"

#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/load_store.h>
#include <orvane/ppc/scalar_float.h>
#include <orvane/ppc/vector_memory.h>

namespace orvane::ppc {
namespace {

using namespace reference;  // NOLINT

// A few blocks of guest memory around an address, in guest byte order.
struct Memory {
  // The test picks addresses 128 to 383 bytes from the start, so even the 128-byte block cleared
  // by dcbz128 lies inside, with room around it where a stray write shows.
  static constexpr uint32_t kSize = 512;

  // An address outside the block makes at() throw. One below start does too, because the unsigned
  // difference wraps to a huge index.
  uint8_t& operator[](uint32_t address) { return bytes.at(address - start); }
  template <size_t kBytes>
  Bytes<kBytes> Read(uint32_t address) {
    // The first byte read is the most significant one, as the guest stores it.
    Bytes<kBytes> result;
    for (uint8_t& byte : result) byte = (*this)[address++];
    return result;
  }
  template <size_t kBytes>
  void Write(uint32_t address, const Bytes<kBytes>& from) {
    for (const uint8_t byte : from) (*this)[address++] = byte;
  }
  // The low bytes of a register.
  template <size_t kBytes>
  void Write(uint32_t address, uint64_t value) {
    Write(address, FromInteger<kBytes>(value));
  }

  // What the library takes for the host address of guest address 0.
  uint8_t* Base() {
    // From 0xE0000000 up the host offset is 0x1000 larger than the guest address, so the base must
    // lie that much lower for the same bytes to be reached. For start 0xFFFFFE00 the offset is
    // 0x100000E00, which needs the 64-bit sum. One base serves a block only if the block lies
    // wholly on one side of the shift.
    const uint64_t offset = start < 0xE0000000 ? start : uint64_t{start} + 0x1000;
    return reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(bytes.data()) - offset);
  }

  // The guest address of bytes[0]. Base() and the index operator both depend on it, so it is set
  // before either is used.
  uint32_t start;
  // The starts in use are multiples of 512, so with this alignment a guest address aligned to up
  // to 128 bytes is aligned on the host as well.
  alignas(128) std::array<uint8_t, kSize> bytes;
};

// Works on a copy, so the caller's bytes keep their order.
template <size_t kBytes>
Bytes<kBytes> Reversed(Bytes<kBytes> bytes) {
  std::reverse(bytes.begin(), bytes.end());
  return bytes;
}
// The bytes FF FE give 0xFFFE here and 0xFFFFFFFFFFFFFFFE in Signed.
uint64_t Unsigned(const auto& bytes) {
  return reference::ToInteger(ZeroExtend(bytes));
}
uint64_t Signed(const auto& bytes) {
  return reference::ToInteger(SignExtend(bytes));
}
// Replaces only the low word of r4, which is bytes 4 to 7 in guest order: 0xAAAAAAAA00000010
// updated to 0x82000080 becomes 0xAAAAAAAA82000080. Models call it after the access, since stdux
// stores the old r4.
void Update(PPCContext& c, uint32_t address) {
  Register a = FromInteger(c.r4);
  const Word word = FromInteger<4>(address);
  std::copy_n(word.begin(), 4, a.begin() + 4);
  c.r4 = reference::ToInteger(a);
}

const FloatFormat kSingle = FloatFormat::Single(Rounding::kNearest, false);
const FloatFormat kDouble = FloatFormat::Double(Rounding::kNearest, false);
// Converts through the reference's integer arithmetic, so no host conversion takes part in the
// expected value.
double Widened(const Word& single) {
  return std::bit_cast<double>(kDouble.From(kSingle, Unsigned(single)));
}
// Rounds to nearest where f3 holds a double that no single equals, which random inputs often do.
uint64_t Narrowed(double value) {
  return kSingle.From(kDouble, std::bit_cast<uint64_t>(value));
}

// From the address to the end of its block, and from the block's start to the address.
Vector FromLeftPart(Memory& memory, uint32_t address) {
  // At an address with remainder 5, the 11 bytes up to the block's end become elements 0 to 10 and
  // the other five stay zero. An aligned address gives all 16.
  Quad result{};
  for (uint32_t i = 0; i < 16 - address % 16; ++i) result[i] = memory[address + i];
  return FromGuestBytes(result);
}
Vector FromRightPart(Memory& memory, uint32_t address) {
  // Remainder 5 puts the five bytes before the address into elements 11 to 15. At an aligned
  // address the loop does not run and the result is zero. The left part at an address and the
  // right part at that address plus 16 fill complementary elements, so together they form one
  // unaligned vector.
  Quad result{};
  for (uint32_t i = 1; i <= address % 16; ++i) result[16 - i] = memory[address - i];
  return FromGuestBytes(result);
}
// Writes the first 16 - address % 16 elements and leaves the memory before the address as it was.
void StoreLeftPart(Memory& memory, uint32_t address, const Quad& from) {
  for (uint32_t i = 0; i < 16 - address % 16; ++i) memory[address + i] = from[i];
}
// Writes the last address % 16 elements just below the address, and nothing when that is zero.
void StoreRightPart(Memory& memory, uint32_t address, const Quad& from) {
  for (uint32_t i = 1; i <= address % 16; ++i) memory[address - i] = from[16 - i];
}
// From 5 the elements are 5 to 20. The row for lvsr passes 16 at an aligned address, which gives
// 16 to 31.
Vector CountingFrom(int first) {
  Quad result;
  for (uint8_t& byte : result) byte = first++;
  return FromGuestBytes(result);
}

// The library's side gets a base pointer and forms the address from r4 and r5 itself, while the
// model is handed the finished address. The line is that of the row, so a failure points at the
// instruction and not at the loop.
struct Case {
  int line;
  const char* name;
  void (*run)(PPCContext& c, uint8_t* base);
  void (*model)(PPCContext& c, Memory& memory, uint32_t address);
};

#define RUN(...) []([[maybe_unused]] PPCContext& c, [[maybe_unused]] uint8_t* base) { __VA_ARGS__; }
// Variadic because a model may be two expressions with a comma between them, which the
// preprocessor would take for two arguments. The comma operator runs them left to right, so the
// access comes before the update of r4.
#define MODEL(...)                                                                               \
  []([[maybe_unused]] PPCContext& c, [[maybe_unused]] Memory& m, [[maybe_unused]] uint32_t ea) { \
    __VA_ARGS__;                                                                                 \
  }
// The address is r4 + r5, the value is in r3, f3 or v3.
const Case kCases[] = {
    {__LINE__, "lbz", RUN(c.r3 = lbz(base, c.r4 + c.r5)), MODEL(c.r3 = m[ea])},
    {__LINE__, "lhz", RUN(c.r3 = lhz(base, c.r4 + c.r5)), MODEL(c.r3 = Unsigned(m.Read<2>(ea)))},
    {__LINE__, "lha", RUN(c.r3 = lha(base, c.r4 + c.r5)), MODEL(c.r3 = Signed(m.Read<2>(ea)))},
    {__LINE__, "lwz", RUN(c.r3 = lwz(base, c.r4 + c.r5)), MODEL(c.r3 = Unsigned(m.Read<4>(ea)))},
    {__LINE__, "lwa", RUN(c.r3 = lwa(base, c.r4 + c.r5)), MODEL(c.r3 = Signed(m.Read<4>(ea)))},
    {__LINE__, "ld", RUN(c.r3 = ld(base, c.r4 + c.r5)), MODEL(c.r3 = Unsigned(m.Read<8>(ea)))},
    {__LINE__, "lhbrx", RUN(c.r3 = lhbrx(base, c.r4 + c.r5)),
     MODEL(c.r3 = Unsigned(Reversed(m.Read<2>(ea))))},
    {__LINE__, "lwbrx", RUN(c.r3 = lwbrx(base, c.r4 + c.r5)),
     MODEL(c.r3 = Unsigned(Reversed(m.Read<4>(ea))))},
    {__LINE__, "stb", RUN(stb(base, c.r3, c.r4 + c.r5)), MODEL(m.Write<1>(ea, c.r3))},
    {__LINE__, "sth", RUN(sth(base, c.r3, c.r4 + c.r5)), MODEL(m.Write<2>(ea, c.r3))},
    {__LINE__, "stw", RUN(stw(base, c.r3, c.r4 + c.r5)), MODEL(m.Write<4>(ea, c.r3))},
    {__LINE__, "std", RUN(std_(base, c.r3, c.r4 + c.r5)), MODEL(m.Write<8>(ea, c.r3))},
    {__LINE__, "sthbrx", RUN(sthbrx(base, c.r3, c.r4 + c.r5)),
     MODEL(m.Write(ea, Reversed(FromInteger<2>(c.r3))))},
    {__LINE__, "stwbrx", RUN(stwbrx(base, c.r3, c.r4 + c.r5)),
     MODEL(m.Write(ea, Reversed(FromInteger<4>(c.r3))))},
    {__LINE__, "lbzux", RUN(c.r3 = lbzu(base, c.r4, c.r5)), MODEL(c.r3 = m[ea], Update(c, ea))},
    {__LINE__, "lhzux", RUN(c.r3 = lhzu(base, c.r4, c.r5)),
     MODEL(c.r3 = Unsigned(m.Read<2>(ea)), Update(c, ea))},
    {__LINE__, "lhaux", RUN(c.r3 = lhau(base, c.r4, c.r5)),
     MODEL(c.r3 = Signed(m.Read<2>(ea)), Update(c, ea))},
    {__LINE__, "lwzux", RUN(c.r3 = lwzu(base, c.r4, c.r5)),
     MODEL(c.r3 = Unsigned(m.Read<4>(ea)), Update(c, ea))},
    {__LINE__, "lwaux", RUN(c.r3 = lwau(base, c.r4, c.r5)),
     MODEL(c.r3 = Signed(m.Read<4>(ea)), Update(c, ea))},
    {__LINE__, "ldux", RUN(c.r3 = ldu(base, c.r4, c.r5)),
     MODEL(c.r3 = Unsigned(m.Read<8>(ea)), Update(c, ea))},
    {__LINE__, "stbux", RUN(stbu(base, c.r3, c.r4, c.r5)),
     MODEL(m.Write<1>(ea, c.r3), Update(c, ea))},
    {__LINE__, "sthux", RUN(sthu(base, c.r3, c.r4, c.r5)),
     MODEL(m.Write<2>(ea, c.r3), Update(c, ea))},
    {__LINE__, "stwux", RUN(stwu(base, c.r3, c.r4, c.r5)),
     MODEL(m.Write<4>(ea, c.r3), Update(c, ea))},
    {__LINE__, "stdux of its own address register", RUN(stdu(base, c.r4, c.r4, c.r5)),
     MODEL(m.Write<8>(ea, c.r4), Update(c, ea))},
    {__LINE__, "dcbz", RUN(dcbz(base, c.r4 + c.r5)), MODEL(m.Write(ea / 32 * 32, Bytes<32>{}))},
    {__LINE__, "dcbz128", RUN(dcbz128(base, c.r4 + c.r5)),
     MODEL(m.Write(ea / 128 * 128, Bytes<128>{}))},
    {__LINE__, "lfsx", RUN(c.f3 = lfs(base, c.r4 + c.r5)), MODEL(c.f3 = Widened(m.Read<4>(ea)))},
    {__LINE__, "lfdx", RUN(c.f3 = lfd(base, c.r4 + c.r5)),
     MODEL(c.f3 = std::bit_cast<double>(Unsigned(m.Read<8>(ea))))},
    {__LINE__, "stfsx", RUN(stfs(base, c.f3, c.r4 + c.r5)), MODEL(m.Write<4>(ea, Narrowed(c.f3)))},
    {__LINE__, "stfdx", RUN(stfd(base, c.f3, c.r4 + c.r5)),
     MODEL(m.Write<8>(ea, std::bit_cast<uint64_t>(c.f3)))},
    {__LINE__, "stfiwx", RUN(stfiwx(base, c.f3, c.r4 + c.r5)),
     MODEL(m.Write<4>(ea, std::bit_cast<uint64_t>(c.f3)))},
    {__LINE__, "lfsux", RUN(c.f3 = lfsu(base, c.r4, c.r5)),
     MODEL(c.f3 = Widened(m.Read<4>(ea)), Update(c, ea))},
    {__LINE__, "lfdux", RUN(c.f3 = lfdu(base, c.r4, c.r5)),
     MODEL(c.f3 = std::bit_cast<double>(Unsigned(m.Read<8>(ea))), Update(c, ea))},
    {__LINE__, "stfsux", RUN(stfsu(base, c.f3, c.r4, c.r5)),
     MODEL(m.Write<4>(ea, Narrowed(c.f3)), Update(c, ea))},
    {__LINE__, "stfdux", RUN(stfdu(base, c.f3, c.r4, c.r5)),
     MODEL(m.Write<8>(ea, std::bit_cast<uint64_t>(c.f3)), Update(c, ea))},
    {__LINE__, "lvx", RUN(c.v3 = lvx(base, c.r4 + c.r5)),
     MODEL(c.v3 = FromGuestBytes(m.Read<16>(ea / 16 * 16)))},
    {__LINE__, "stvx", RUN(stvx(base, c.v3, c.r4 + c.r5)),
     MODEL(m.Write(ea / 16 * 16, GuestBytes(c.v3)))},
    {__LINE__, "lvlx", RUN(c.v3 = lvlx(base, c.r4 + c.r5)), MODEL(c.v3 = FromLeftPart(m, ea))},
    {__LINE__, "lvrx", RUN(c.v3 = lvrx(base, c.r4 + c.r5)), MODEL(c.v3 = FromRightPart(m, ea))},
    {__LINE__, "stvlx", RUN(stvlx(base, c.v3, c.r4 + c.r5)),
     MODEL(StoreLeftPart(m, ea, GuestBytes(c.v3)))},
    {__LINE__, "stvrx", RUN(stvrx(base, c.v3, c.r4 + c.r5)),
     MODEL(StoreRightPart(m, ea, GuestBytes(c.v3)))},
    {__LINE__, "stvebx", RUN(stvebx(base, c.v3, c.r4 + c.r5)),
     MODEL(m[ea] = GuestBytes(c.v3)[ea % 16])},
    {__LINE__, "stvehx", RUN(stvehx(base, c.v3, c.r4 + c.r5)),
     MODEL(m.Write<2>(ea / 2 * 2, Element<uint16_t>(GuestBytes(c.v3), ea % 16 / 2)))},
    {__LINE__, "stvewx", RUN(stvewx(base, c.v3, c.r4 + c.r5)),
     MODEL(m.Write<4>(ea / 4 * 4, Element<uint32_t>(GuestBytes(c.v3), ea % 16 / 4)))},
    {__LINE__, "lvsl", RUN(c.v3 = lvsl(c.r4 + c.r5)), MODEL(c.v3 = CountingFrom(ea % 16))},
    {__LINE__, "lvsr", RUN(c.v3 = lvsr(c.r4 + c.r5)), MODEL(c.v3 = CountingFrom(16 - ea % 16))},
};
#undef RUN
#undef MODEL

TEST(LoadsAndStores, EqualTheReference) {
  PPCContext environment{};
  // The rows run on contexts of their own; this one only serves the call.
  InitFpEnvironment(environment);
  // Ordinary memory, both sides of the shift in the host's view, and the end of the address space.
  const uint32_t starts[] = {0x82000000, 0xDFFFFE00, 0xE0000000, 0xFFFFFE00};
  static Memory memory, expected_memory;
  for (const Case& row : kCases) {
    // A new generator with the same seed for each row, so a row sees the same inputs whatever rows
    // stand before it or fail.
    RandomInputs random;
    const int count = InputCount();
    for (int i = 0; i < count; ++i) {
      memory.start = starts[i % 4];
      // Floating-point patterns fill the memory, so that lfs and lfd meet zeros, denormals,
      // infinities and NaNs and not just arbitrary bits. A single takes the low word of its eight
      // bytes and leaves the rest zero.
      for (size_t k = 0; k < memory.kSize; k += 8) {
        const uint64_t bits = random.Below(2) ? random.Single() : random.Double();
        std::memcpy(&memory.bytes[k], &bits, sizeof bits);
      }
      // Turns the host's little-endian values into guest order. Each stays on a multiple of eight,
      // because the block's size is one.
      std::reverse(memory.bytes.begin(), memory.bytes.end());
      // Copies the start as well as the bytes, so the model can use the same guest addresses.
      expected_memory = memory;

      // Any remainder may occur, so unaligned accesses are covered too.
      const uint32_t address = memory.start + 128 + random.Below(256);
      PPCContext before{};
      before.r3 = random.Integer();
      before.r5 = random.Integer();
      // The low words of r4 and r5 add up to the address modulo 2^32: for address 0x82000080 and a
      // low word of 0xFFFFFFFF in r5, r4 gets 0x82000081. The random high words must not influence
      // the address. r5 has to be drawn first.
      before.r4 = random.Bits() << 32 | (address - uint32_t(before.r5));
      before.f3 = std::bit_cast<double>(random.Double());
      for (int half = 0; half < 2; ++half) before.v3.Set(half, random.Bits());

      PPCContext expected = before, actual = before;
      row.model(expected, expected_memory, address);
      row.run(actual, memory.Base());
      // Leaves only this row's loop, so one broken instruction gives one failure and the others
      // still run.
      if (!ExpectEqual(__FILE__, row.line, row.name, before, actual, expected)) break;
      // Compares the whole block, which catches a store that is too wide and a load that writes.
      if (memory.bytes != expected_memory.bytes) {
        ADD_FAILURE_AT(__FILE__, row.line) << row.name << " at " << std::hex << address;
        break;
      }
    }
  }
}

TEST(GuestAddresses, ShiftFromThePhysicalHeapUp) {
  // Only used for address arithmetic and never read through.
  uint8_t* const base = reinterpret_cast<uint8_t*>(uintptr_t{0x100000000});
  EXPECT_EQ(HostAddress(base, 0xDFFFFFFF) - base, 0xDFFFFFFF);
  // One guest byte further than the line above, but 0x1001 host bytes, because the shift begins
  // here.
  EXPECT_EQ(HostAddress(base, 0xE0000000) - base, 0xE0001000);
  // The offset no longer fits 32 bits, so a sum cut to 32 bits would give 0xFFF.
  EXPECT_EQ(HostAddress(base, 0xFFFFFFFF) - base, 0x100000FFF);
}

// Its block may not be mapped.
TEST(VectorLoads, TouchNothingRightOfAnAlignedAddress) {
  // With a null base the access would go to host address 0x1000 or just below, where a process
  // normally has nothing mapped, so touching it would end the test.
  EXPECT_EQ(GuestBytes(lvrx(nullptr, 0x1000)), Quad{});
  stvrx(nullptr, Vector(_mm_set1_epi8(1)), 0x1000);
}

}  // namespace
}  // namespace orvane::ppc
