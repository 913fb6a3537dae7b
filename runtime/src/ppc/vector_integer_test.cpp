/*
 * Checks host implementations of PowerPC vector instructions against slow models that work on one
 * element, byte or bit at a time. A row of kCases pairs a call of the instruction with its model.
 * The first test fills v3 to v6 with random values, passes the registers to the call and the same
 * values as guest-ordered bytes to the model, then gives both resulting contexts to ExpectEqual.
 * Instructions whose immediate is a template argument are reached through WithImmediate. The
 * second test checks the condition field that AllOrNone derives from a comparison result.
 */
#include "ppc/testing/instruction_test.h"
#include "ppc/testing/reference_vector.h"

#include <orvane/ppc/vector_graphics.h>
#include <orvane/ppc/vector_integer.h>
#include <orvane/ppc/vector_permute.h>

#include <bit>
#include <cmath>
#include <utility>

namespace orvane::ppc {
namespace {

using namespace reference;  // NOLINT

// The inputs as the models see them. The Quads come from GuestBytes, so index 0 is the first byte
// in guest order whatever the host's order. The immediate runs from 0 to 255, and rows with a
// narrower field reduce it themselves.
struct Machine {
  Quad d, a, b, c;  // v3 to v6
  int immediate;
};

// Both members are plain function pointers, so the lambdas stored here must not capture anything.
// The line is that of the row in kCases, so a failure points at the instruction rather than at the
// loop.
struct Case {
  int line;
  const char* name;
  Vector (*run)(Vector d, Vector a, Vector b, Vector c, int immediate);
  Quad (*model)(const Machine& m);
};

// Calls the operation with the immediate as a template argument.
template <int kValue, typename Operation>
Vector CallWith(const Operation& operation) {
  // The word template is required because operator() is a dependent name; without it the < would
  // be parsed as a comparison.
  return operation.template operator()<kValue>();
}
// Turns a run-time number into a template argument. It instantiates the operation for 0 to kCount
// - 1, puts the instances in an array and calls the one at the given index. The index is not
// checked here, so callers reduce it first, as in n % 16; vpermwi128 passes n as it is because it
// has all 256 instances.
template <int kCount, typename Operation>
Vector WithImmediate(int immediate, const Operation& operation) {
  return [&]<int... kValue>(std::integer_sequence<int, kValue...>) {
    constexpr Vector (*kCalls[])(const Operation&) = {CallWith<kValue, Operation>...};
    return kCalls[immediate](operation);
  }
  (std::make_integer_sequence<int, kCount>());
}

// Sixteen of the 32 bytes of both operands.
Quad Window(const Quad& left, const Quad& right, int first) {
  Quad result;
  // The operands are read as one run of 32 bytes. With first = 5, result bytes 0 to 10 are left[5]
  // to left[15], and bytes 11 to 15 are right[0] to right[4].
  for (int i = 0; i < 16; ++i) {
    const int from = first + i;
    result[i] = from < 16 ? left[from] : right[from - 16];
  }
  return result;
}
// The lambda ignores both elements, so empty Quads serve as operands. Negative values are fine for
// unsigned T: -16 as a uint8_t element is the byte F0.
template <typename T>
Quad Splat(int64_t value) {
  return Each<T>({}, {}, [value](int64_t, int64_t) { return value; });
}
// Takes elements from a and b in turn, starting at the given one. The high merges pass 0 and the
// low ones half the element count: for uint16_t and first = 4 the result is a4, b4, a5, b5, a6,
// b6, a7, b7.
template <typename T>
Quad Merge(const Quad& a, const Quad& b, int first) {
  Quad result;
  for (int i = 0; i < kElements<T>; ++i) {
    SetElement<T>(result, i, Element<T>(i % 2 ? b : a, first + i / 2));
  }
  return result;
}
// To is twice as wide as From, so only half the elements of b fit, and first picks which half. The
// signed From makes Element return a negative number where the top bit is set, which extends the
// sign: the byte 80 becomes FF80.
template <typename From, typename To>
Quad Unpack(const Quad& b, int first) {
  Quad result;
  for (int i = 0; i < kElements<To>; ++i) SetElement<To>(result, i, Element<From>(b, first + i));
  return result;
}
// The elements of a fill the first half of the result and those of b the second. From decides how
// the source is read and To where it is clamped: 300 saturates to 127 as int8_t and to 255 as
// uint8_t, while without saturation the uint8_t result keeps the low byte, 44.
template <typename From, typename To>
Quad Pack(const Machine& m, bool saturate) {
  Quad result;
  for (int i = 0; i < kElements<To>; ++i) {
    const int half = kElements<From>;
    const int64_t value = i < half ? Element<From>(m.a, i) : Element<From>(m.b, i - half);
    SetElement<To>(result, i, saturate ? Saturate<To>(value) : value);
  }
  return result;
}
// Up to 127 places, as a string of bits.
Quad ShiftAll(const Quad& a, int left) {
  // A positive count moves bits toward bit 0, the most significant one, and a negative count moves
  // them the other way. The bits that come free are zero.
  return Shift(a, left, false);
}

template <typename T>
Quad Add(const Machine& m) {
  // The sum is exact in 64 bits and wraps only when it is stored in the element: 200 + 100 as
  // uint8_t leaves 44.
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return a + b; });
}
template <typename T>
Quad AddSaturated(const Machine& m) {
  // Elements have at most 32 bits, so the 64-bit sum cannot overflow and Saturate sees the true
  // value: 200 + 100 as uint8_t gives 255.
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return Saturate<T>(a + b); });
}
template <typename T>
Quad Subtract(const Machine& m) {
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return a - b; });
}
template <typename T>
Quad SubtractSaturated(const Machine& m) {
  // Even for unsigned T the difference may be negative here, which is what lets Saturate bring 3 -
  // 5 up to 0. For int8_t, -100 - 100 stops at -128.
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return Saturate<T>(a - b); });
}
template <typename T>
Quad Maximum(const Machine& m) {
  // T settles the order as well as the width: the byte FF is 255 and beats 1 as uint8_t, but is -1
  // and loses to it as int8_t.
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return a > b ? a : b; });
}
template <typename T>
Quad Minimum(const Machine& m) {
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return a < b ? a : b; });
}
template <typename T>
Quad Equal(const Machine& m) {
  // -1 sets all bits of an element of any width, which gives the mask a vector comparison leaves
  // in its target.
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return a == b ? -1 : 0; });
}
template <typename T>
Quad Greater(const Machine& m) {
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) { return a > b ? -1 : 0; });
}
// Element by element through strings of bits.
template <typename T>
Quad ShiftEach(const Machine& m, int direction) {
  return Each<T>(m.a, m.b, [direction](int64_t a, int64_t b) {
    const auto bits = FromInteger<sizeof(T)>(a);
    // The count is taken modulo the element's width. Masking to a byte first keeps it from being
    // negative for signed T: a count of -1 in an int8_t element becomes 255 % 8 = 7, where -1 % 8
    // would be -1 and reverse the direction.
    const int amount = (b & 0xFF) % (sizeof(T) * 8);
    // Copies of the sign bit come in only for signed T, which makes the vsra rows arithmetic
    // shifts. The left shifts use unsigned types and so fill with zeros.
    const bool fill = std::numeric_limits<T>::is_signed && Bit(bits, 0);
    return int64_t(reference::ToInteger(Shift(bits, direction * amount, fill)));
  });
}
template <typename T>
Quad RotateEach(const Machine& m) {
  return Each<T>(m.a, m.b, [](int64_t a, int64_t b) {
    const auto bits = FromInteger<sizeof(T)>(a);
    // Bits that leave at the top come back at the bottom: 81 rotated by one as uint8_t gives 03.
    return int64_t(reference::ToInteger(RotateLeft(bits, (b & 0xFF) % (sizeof(T) * 8))));
  });
}
// Applies a truth function to each of the 128 bit positions. It always receives three bits, so
// functions of two operands leave the third parameter unnamed.
template <typename Operation>
Quad Bitwise(const Machine& m, Operation operation) {
  Quad result;
  for (int i = 0; i < 128; ++i) {
    SetBit(result, i, operation(Bit(m.a, i), Bit(m.b, i), Bit(m.c, i)));
  }
  return result;
}

Quad Permute(const Machine& m) {
  Quad result;
  for (int i = 0; i < 16; ++i) {
    // Only the low five bits of a control byte count. 13 hexadecimal is 19 and picks b[3]; 23
    // hexadecimal is 35, which wraps to 3 and picks a[3].
    const int from = m.c[i] % 32;
    result[i] = from < 16 ? m.a[from] : m.b[from - 16];
  }
  return result;
}
Quad PermuteWords(const Machine& m) {
  Quad result;
  for (int i = 0; i < 4; ++i) {
    // The immediate is four two-bit word numbers, the first result word's in the top two bits. 1B
    // hexadecimal is 0, 1, 2, 3 and copies b unchanged.
    SetElement<uint32_t>(result, i, Element<uint32_t>(m.b, m.immediate >> (6 - 2 * i) & 3));
  }
  return result;
}
// The immediate's low two bits rotate, the four above them select.
Quad InsertWords(const Machine& m) {
  // Starting from the old target matters, since words that are not selected keep their value.
  Quad result = m.d;
  for (int i = 0; i < 4; ++i) {
    // Bit 5 selects word 0 and bit 2 selects word 3. With an immediate of 21 hexadecimal only word
    // 0 is replaced, by word (0 + 33) % 4 = 1 of b. The select bits are multiples of four and drop
    // out of that remainder.
    if (m.immediate >> (5 - i) & 1) {
      SetElement<uint32_t>(result, i, Element<uint32_t>(m.b, (i + m.immediate) % 4));
    }
  }
  return result;
}

// The word holds alpha, red, green, blue.
Quad UnpackColor(const Machine& m) {
  // Only the last word of b is read, and its bytes 13, 14, 15 and 12 go to the four results, so
  // alpha moves from first to last. Each byte lands in the lowest mantissa bits of 1.0: FF gives
  // 3F8000FF, which is 1 + 255 / 2^23.
  Quad result;
  for (int i = 0; i < 4; ++i) {
    SetElement<uint32_t>(result, i, 0x3F800000 | m.b[12 + (i + 1) % 4]);
  }
  return result;
}
Quad UnpackShorts(const Machine& m) {
  Quad result;
  // The short is added to the bit pattern of 3.0 as an integer. It has to be an addition, since a
  // negative short borrows from the upper bits: -1 gives 403FFFFF, just below 3.0. The last two
  // results are the constants 0.0 and 1.0.
  SetElement<uint32_t>(result, 0, 0x40400000 + Element<int16_t>(m.b, 6));
  SetElement<uint32_t>(result, 1, 0x40400000 + Element<int16_t>(m.b, 7));
  SetElement<uint32_t>(result, 2, 0);
  SetElement<uint32_t>(result, 3, 0x3F800000);
  return result;
}
Quad UnpackHalves(const Machine& m) {
  Quad result;
  for (int i = 0; i < 4; ++i) {
    const int half = Element<uint16_t>(m.b, 4 + i);
    // The upper bits of the half are sign, then five of exponent, then ten of mantissa. An
    // exponent of 0 gives zero, so denormals are flushed. An exponent of 31 has no special meaning
    // here: 7C00 becomes 65536, not infinity. 3C00 has exponent 15 and becomes 1.0.
    const int exponent = half / 1024 % 32;
    const float magnitude =
        exponent == 0 ? 0.0f : std::ldexp(1.0f + half % 1024 / 1024.0f, exponent - 15);
    // Negating the finished float keeps the sign of a zero, so 8000 becomes 80000000.
    SetElement<uint32_t>(result, i,
                         std::bit_cast<uint32_t>(half & 0x8000 ? -magnitude : magnitude));
  }
  return result;
}

// The macro is variadic so that commas inside an expression, as in vperm(a, b, c), do not split
// it. All rows share these parameter names, with n as the immediate.
#define RUN(...)                                                                      \
  []([[maybe_unused]] Vector d, [[maybe_unused]] Vector a, [[maybe_unused]] Vector b, \
     [[maybe_unused]] Vector c, [[maybe_unused]] int n) { return __VA_ARGS__; }
#define MODEL(...) [](const Machine& m) { return __VA_ARGS__; }
// Models that need more than the Machine are wrapped in MODEL; the others are named directly. The
// whole-register shifts take their count from the last byte of b: with 43 there, vslo and vsro
// move 43 / 8 * 8 = 40 bits, and vsl and vsr the remaining 43 % 8 = 3. The vspltis rows map the
// immediate to -16 to 15 with n % 32 - 16. Run and model must reduce the immediate alike, or they
// would test different instructions.
const Case kCases[] = {
    {__LINE__, "vperm", RUN(vperm(a, b, c)), Permute},
    {__LINE__, "vsldoi", RUN(WithImmediate<16>(n % 16, [&]<int kN> { return vsldoi<kN>(a, b); })),
     MODEL(Window(m.a, m.b, m.immediate % 16))},
    {__LINE__, "vslo", RUN(vslo(a, b)), MODEL(ShiftAll(m.a, m.b[15] / 8 % 16 * 8))},
    {__LINE__, "vsro", RUN(vsro(a, b)), MODEL(ShiftAll(m.a, -(m.b[15] / 8 % 16 * 8)))},
    {__LINE__, "vsl", RUN(vsl(a, b)), MODEL(ShiftAll(m.a, m.b[15] % 8))},
    {__LINE__, "vsr", RUN(vsr(a, b)), MODEL(ShiftAll(m.a, -(m.b[15] % 8)))},
    {__LINE__, "vspltb", RUN(WithImmediate<16>(n % 16, [&]<int kN> { return vspltb<kN>(b); })),
     MODEL(Splat<uint8_t>(Element<uint8_t>(m.b, m.immediate % 16)))},
    {__LINE__, "vsplth", RUN(WithImmediate<8>(n % 8, [&]<int kN> { return vsplth<kN>(b); })),
     MODEL(Splat<uint16_t>(Element<uint16_t>(m.b, m.immediate % 8)))},
    {__LINE__, "vspltw", RUN(WithImmediate<4>(n % 4, [&]<int kN> { return vspltw<kN>(b); })),
     MODEL(Splat<uint32_t>(Element<uint32_t>(m.b, m.immediate % 4)))},
    {__LINE__, "vspltisb", RUN(vspltisb(n % 32 - 16)),
     MODEL(Splat<uint8_t>(m.immediate % 32 - 16))},
    {__LINE__, "vspltish", RUN(vspltish(n % 32 - 16)),
     MODEL(Splat<uint16_t>(m.immediate % 32 - 16))},
    {__LINE__, "vspltisw", RUN(vspltisw(n % 32 - 16)),
     MODEL(Splat<uint32_t>(m.immediate % 32 - 16))},
    {__LINE__, "vpermwi128", RUN(WithImmediate<256>(n, [&]<int kN> { return vpermwi128<kN>(b); })),
     PermuteWords},
    {__LINE__, "vrlimi128",
     RUN(WithImmediate<64>(n % 64, [&]<int kN> { return vrlimi128<kN / 4, kN % 4>(d, b); })),
     InsertWords},
    {__LINE__, "vmrghb", RUN(vmrghb(a, b)), MODEL(Merge<uint8_t>(m.a, m.b, 0))},
    {__LINE__, "vmrghh", RUN(vmrghh(a, b)), MODEL(Merge<uint16_t>(m.a, m.b, 0))},
    {__LINE__, "vmrghw", RUN(vmrghw(a, b)), MODEL(Merge<uint32_t>(m.a, m.b, 0))},
    {__LINE__, "vmrglb", RUN(vmrglb(a, b)), MODEL(Merge<uint8_t>(m.a, m.b, 8))},
    {__LINE__, "vmrglh", RUN(vmrglh(a, b)), MODEL(Merge<uint16_t>(m.a, m.b, 4))},
    {__LINE__, "vmrglw", RUN(vmrglw(a, b)), MODEL(Merge<uint32_t>(m.a, m.b, 2))},
    {__LINE__, "vupkhsb", RUN(vupkhsb(b)), MODEL(Unpack<int8_t, int16_t>(m.b, 0))},
    {__LINE__, "vupkhsh", RUN(vupkhsh(b)), MODEL(Unpack<int16_t, int32_t>(m.b, 0))},
    {__LINE__, "vupklsb", RUN(vupklsb(b)), MODEL(Unpack<int8_t, int16_t>(m.b, 8))},
    {__LINE__, "vupklsh", RUN(vupklsh(b)), MODEL(Unpack<int16_t, int32_t>(m.b, 4))},
    {__LINE__, "vpkshss", RUN(vpkshss(a, b)), MODEL(Pack<int16_t, int8_t>(m, true))},
    {__LINE__, "vpkshus", RUN(vpkshus(a, b)), MODEL(Pack<int16_t, uint8_t>(m, true))},
    {__LINE__, "vpkswss", RUN(vpkswss(a, b)), MODEL(Pack<int32_t, int16_t>(m, true))},
    {__LINE__, "vpkswus", RUN(vpkswus(a, b)), MODEL(Pack<int32_t, uint16_t>(m, true))},
    {__LINE__, "vpkuhus", RUN(vpkuhus(a, b)), MODEL(Pack<uint16_t, uint8_t>(m, true))},
    {__LINE__, "vpkuwus", RUN(vpkuwus(a, b)), MODEL(Pack<uint32_t, uint16_t>(m, true))},
    {__LINE__, "vpkuhum", RUN(vpkuhum(a, b)), MODEL(Pack<uint16_t, uint8_t>(m, false))},
    {__LINE__, "vpkuwum", RUN(vpkuwum(a, b)), MODEL(Pack<uint32_t, uint16_t>(m, false))},
    {__LINE__, "vand", RUN(vand(a, b)),
     MODEL(Bitwise(m, [](bool a, bool b, bool) { return a && b; }))},
    {__LINE__, "vandc", RUN(vandc(a, b)),
     MODEL(Bitwise(m, [](bool a, bool b, bool) { return a && !b; }))},
    {__LINE__, "vor", RUN(vor(a, b)),
     MODEL(Bitwise(m, [](bool a, bool b, bool) { return a || b; }))},
    {__LINE__, "vxor", RUN(vxor(a, b)),
     MODEL(Bitwise(m, [](bool a, bool b, bool) { return a != b; }))},
    {__LINE__, "vnor", RUN(vnor(a, b)),
     MODEL(Bitwise(m, [](bool a, bool b, bool) { return !a && !b; }))},
    {__LINE__, "vsel", RUN(vsel(a, b, c)),
     MODEL(Bitwise(m, [](bool a, bool b, bool c) { return c ? b : a; }))},
    {__LINE__, "vaddubm", RUN(vaddubm(a, b)), Add<uint8_t>},
    {__LINE__, "vadduhm", RUN(vadduhm(a, b)), Add<uint16_t>},
    {__LINE__, "vadduwm", RUN(vadduwm(a, b)), Add<uint32_t>},
    {__LINE__, "vaddubs", RUN(vaddubs(a, b)), AddSaturated<uint8_t>},
    {__LINE__, "vadduhs", RUN(vadduhs(a, b)), AddSaturated<uint16_t>},
    {__LINE__, "vadduws", RUN(vadduws(a, b)), AddSaturated<uint32_t>},
    {__LINE__, "vaddsbs", RUN(vaddsbs(a, b)), AddSaturated<int8_t>},
    {__LINE__, "vaddshs", RUN(vaddshs(a, b)), AddSaturated<int16_t>},
    {__LINE__, "vaddsws", RUN(vaddsws(a, b)), AddSaturated<int32_t>},
    {__LINE__, "vsububm", RUN(vsububm(a, b)), Subtract<uint8_t>},
    {__LINE__, "vsubuhm", RUN(vsubuhm(a, b)), Subtract<uint16_t>},
    {__LINE__, "vsubuwm", RUN(vsubuwm(a, b)), Subtract<uint32_t>},
    {__LINE__, "vsububs", RUN(vsububs(a, b)), SubtractSaturated<uint8_t>},
    {__LINE__, "vsubuhs", RUN(vsubuhs(a, b)), SubtractSaturated<uint16_t>},
    {__LINE__, "vsubuws", RUN(vsubuws(a, b)), SubtractSaturated<uint32_t>},
    {__LINE__, "vsubsbs", RUN(vsubsbs(a, b)), SubtractSaturated<int8_t>},
    {__LINE__, "vsubshs", RUN(vsubshs(a, b)), SubtractSaturated<int16_t>},
    {__LINE__, "vsubsws", RUN(vsubsws(a, b)), SubtractSaturated<int32_t>},
    {__LINE__, "vmaxub", RUN(vmaxub(a, b)), Maximum<uint8_t>},
    {__LINE__, "vmaxuh", RUN(vmaxuh(a, b)), Maximum<uint16_t>},
    {__LINE__, "vmaxuw", RUN(vmaxuw(a, b)), Maximum<uint32_t>},
    {__LINE__, "vmaxsb", RUN(vmaxsb(a, b)), Maximum<int8_t>},
    {__LINE__, "vmaxsh", RUN(vmaxsh(a, b)), Maximum<int16_t>},
    {__LINE__, "vmaxsw", RUN(vmaxsw(a, b)), Maximum<int32_t>},
    {__LINE__, "vminub", RUN(vminub(a, b)), Minimum<uint8_t>},
    {__LINE__, "vminuh", RUN(vminuh(a, b)), Minimum<uint16_t>},
    {__LINE__, "vminuw", RUN(vminuw(a, b)), Minimum<uint32_t>},
    {__LINE__, "vminsb", RUN(vminsb(a, b)), Minimum<int8_t>},
    {__LINE__, "vminsh", RUN(vminsh(a, b)), Minimum<int16_t>},
    {__LINE__, "vminsw", RUN(vminsw(a, b)), Minimum<int32_t>},
    {__LINE__, "vslb", RUN(vslb(a, b)), MODEL(ShiftEach<uint8_t>(m, 1))},
    {__LINE__, "vslh", RUN(vslh(a, b)), MODEL(ShiftEach<uint16_t>(m, 1))},
    {__LINE__, "vslw", RUN(vslw(a, b)), MODEL(ShiftEach<uint32_t>(m, 1))},
    {__LINE__, "vsrb", RUN(vsrb(a, b)), MODEL(ShiftEach<uint8_t>(m, -1))},
    {__LINE__, "vsrh", RUN(vsrh(a, b)), MODEL(ShiftEach<uint16_t>(m, -1))},
    {__LINE__, "vsrw", RUN(vsrw(a, b)), MODEL(ShiftEach<uint32_t>(m, -1))},
    {__LINE__, "vsrab", RUN(vsrab(a, b)), MODEL(ShiftEach<int8_t>(m, -1))},
    {__LINE__, "vsrah", RUN(vsrah(a, b)), MODEL(ShiftEach<int16_t>(m, -1))},
    {__LINE__, "vsraw", RUN(vsraw(a, b)), MODEL(ShiftEach<int32_t>(m, -1))},
    {__LINE__, "vrlb", RUN(vrlb(a, b)), RotateEach<uint8_t>},
    {__LINE__, "vrlh", RUN(vrlh(a, b)), RotateEach<uint16_t>},
    {__LINE__, "vrlw", RUN(vrlw(a, b)), RotateEach<uint32_t>},
    {__LINE__, "vcmpequb", RUN(vcmpequb(a, b)), Equal<uint8_t>},
    {__LINE__, "vcmpequh", RUN(vcmpequh(a, b)), Equal<uint16_t>},
    {__LINE__, "vcmpequw", RUN(vcmpequw(a, b)), Equal<uint32_t>},
    {__LINE__, "vcmpgtub", RUN(vcmpgtub(a, b)), Greater<uint8_t>},
    {__LINE__, "vcmpgtuh", RUN(vcmpgtuh(a, b)), Greater<uint16_t>},
    {__LINE__, "vcmpgtuw", RUN(vcmpgtuw(a, b)), Greater<uint32_t>},
    {__LINE__, "vcmpgtsb", RUN(vcmpgtsb(a, b)), Greater<int8_t>},
    {__LINE__, "vcmpgtsh", RUN(vcmpgtsh(a, b)), Greater<int16_t>},
    {__LINE__, "vcmpgtsw", RUN(vcmpgtsw(a, b)), Greater<int32_t>},
    {__LINE__, "vupkd3d128 of a color", RUN(vupkd3d128_d3dcolor(b)), UnpackColor},
    {__LINE__, "vupkd3d128 of two shorts", RUN(vupkd3d128_normshort2(b)), UnpackShorts},
    {__LINE__, "vupkd3d128 of four halves", RUN(vupkd3d128_float16_4(b)), UnpackHalves},
};
#undef RUN
#undef MODEL

TEST(VectorInstructions, EqualTheReference) {
  for (const Case& row : kCases) {
    RandomInputs random;
    const int count = InputCount();
    // Random words would hardly ever be equal, so every fourth round copies one word of v4 to v5,
    // which gives the equality rows true results to check. Rounds 0, 4, 8 and 12 copy words 0, 1,
    // 2 and 3.
    for (int i = 0; i < count; ++i) {
      PPCContext before{};
      for (int number = 3; number <= 6; ++number) {
        for (int half = 0; half < 2; ++half) {
          // Each 64-bit half chooses its kind of random value separately, so one register can mix
          // both.
          before.v(number).Set(half, random.Below(2) ? random.Integer() : random.Bits());
        }
      }
      // Some equal elements, and every immediate.
      if (i % 4 == 0) before.v5.Set(i / 4 % 4, before.v4.Get<uint32_t>(i / 4 % 4));
      const int immediate = i % 256;

      const Machine machine = {GuestBytes(before.v3), GuestBytes(before.v4), GuestBytes(before.v5),
                               GuestBytes(before.v6), immediate};
      // Both contexts start as copies of the inputs and only v3 is assigned, so a difference can
      // come only from the result.
      PPCContext expected = before, actual = before;
      expected.v3 = FromGuestBytes(row.model(machine));
      actual.v3 = row.run(before.v3, before.v4, before.v5, before.v6, immediate);
      // One mismatch ends the row, but the remaining rows still run.
      if (!ExpectEqual(__FILE__, row.line, row.name, before, actual, expected)) break;
    }
  }
}

// All bits set must give the first flag, all bits clear the third, and anything mixed no flag.
// _mm_set_epi32 lists the highest element first. The last row sets a single byte, which would go
// unnoticed if only the words' top bits were examined.
TEST(VectorInstructions, RecordFormsTellAllFromNone) {
  struct {
    int line;
    Vector compared;
    ConditionField expected;
  } const rows[] = {
      {__LINE__, _mm_set1_epi32(-1), {1, 0, 0, 0}},
      {__LINE__, _mm_setzero_si128(), {0, 0, 1, 0}},
      {__LINE__, _mm_set_epi32(-1, -1, -1, 0), {0, 0, 0, 0}},
      {__LINE__, _mm_set_epi32(0, 0, 0, 0xFF), {0, 0, 0, 0}},
  };
  for (const auto& row : rows) {
    const ConditionField field = AllOrNone(row.compared);
    EXPECT_EQ(std::memcmp(&field, &row.expected, sizeof field), 0) << "row at line " << row.line;
  }
}

}  // namespace
}  // namespace orvane::ppc
