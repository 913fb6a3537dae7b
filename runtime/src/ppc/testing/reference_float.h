// An independent model of IEEE 754 arithmetic for the tests, in integers only: a result is computed
// exactly, or with a last bit that says "and a little more", and then rounded once.
#pragma once

#include <cstdint>
#include <utility>

namespace orvane::ppc::reference {

// The widest exact product is that of two 53-bit doubles, 106 bits, which leaves spare bits for
// aligning a sum.
__extension__ using Wide = unsigned __int128;

// In the order of the host's rounding control.
enum class Rounding { kNearest, kDown, kUp, kZero };

// Values go in and out as bit patterns in the low bits of a uint64_t. Arithmetic decodes them to a
// sign, an integer and a power of two, works on those, and leaves the one rounding to Encode.
class FloatFormat {
 public:
  // `flush`: denormal operands and results count as zero.
  static FloatFormat Single(Rounding rounding, bool flush) { return {8, 23, rounding, flush}; }
  static FloatFormat Double(Rounding rounding, bool flush) { return {11, 52, rounding, flush}; }

  // Without the sign, encodings grow with their value and the NaNs lie above infinity: for
  // singles, 0x7F800000 is infinity and 0x7F800001 a NaN.
  bool IsNan(uint64_t x) const { return (x & ~sign()) > infinity(); }

  uint64_t Add(uint64_t a, uint64_t b) const { return Encode(AddExact(Decode(a), Decode(b))); }
  uint64_t Subtract(uint64_t a, uint64_t b) const { return Add(a, IsNan(b) ? b : b ^ sign()); }
  uint64_t Multiply(uint64_t a, uint64_t b) const {
    return Encode(MultiplyExact(Decode(a), Decode(b)));
  }
  // Computes a * c + b, with the addend last. The product enters the sum unrounded, so this
  // differs from Multiply followed by Add, which round twice.
  uint64_t MultiplyAdd(uint64_t a, uint64_t c, uint64_t b) const {
    return Encode(AddExact(MultiplyExact(Decode(a), Decode(c)), Decode(b)));
  }

  uint64_t Divide(uint64_t a, uint64_t b) const {
    Number x = Decode(a), y = Decode(b);
    const bool negative = x.negative != y.negative;
    if (x.kind == kNan || y.kind == kNan) return Encode({kNan});
    if (x.kind == kInfinity) return Encode({y.kind == kInfinity ? kNan : kInfinity, negative});
    if (y.kind == kInfinity) return Encode({kFinite, negative});
    // Infinite operands are gone by now, so a zero divisor gives NaN for 0 / 0 and a signed
    // infinity for the rest. It must be caught before Normalize and the division.
    if (y.digits == 0) return Encode({x.digits == 0 ? kNan : kInfinity, negative});
    if (x.digits == 0) return Encode({kFinite, negative});
    // With 127 digits over 60 the quotient has 67 or 68, far more than the 53 that a double keeps.
    // The remainder can then be folded into the last digit, where it only tells an exact tie or
    // result from one slightly above.
    Normalize(x, 127);
    Normalize(y, 60);
    const Wide rest = x.digits % y.digits != 0;
    return Encode({kFinite, negative, x.digits / y.digits | rest, x.exponent - y.exponent});
  }

  uint64_t SquareRoot(uint64_t a) const {
    Number x = Decode(a);
    // Comes before the test for negative operands, because the root of -0 is -0 and not NaN.
    if (x.kind == kFinite && x.digits == 0) return Encode(x);
    if (x.kind == kNan || x.negative) return Encode({kNan});
    if (x.kind == kInfinity) return Encode(x);
    Normalize(x, 125);
    // The exponent has to be even to be halved. Moving one factor of two into the digits makes at
    // most 126 of them, so the root has 63.
    if (x.exponent % 2 != 0) {
      x.digits <<= 1;
      --x.exponent;
    }
    Wide root = 0;
    // Finds the integer root bit by bit from the top. `larger` stays below 2^64, so its square
    // fits 128 bits.
    for (int bit = 63; bit >= 0; --bit) {
      const Wide larger = root | Wide{1} << bit;
      if (larger * larger <= x.digits) root = larger;
    }
    const Wide rest = root * root != x.digits;
    // The root moves up one place to make room for the inexact bit, and the exponent drops by one
    // to make up for it.
    return Encode({kFinite, false, root << 1 | rest, x.exponent / 2 - 1});
  }

  // A value of the other format in this one. NaNs keep what fits of their payload, and turn quiet.
  uint64_t From(const FloatFormat& other, uint64_t x) const {
    if (!other.IsNan(x)) return Encode(other.Decode(x));
    const uint64_t payload = x & other.fraction_mask();
    // 29 from single to double and -29 the other way, so that the payload stays aligned at its top
    // bit.
    const int more_bits = fraction_bits_ - other.fraction_bits_;
    const uint64_t moved = more_bits >= 0 ? payload << more_bits : payload >> -more_bits;
    return (x & other.sign() ? sign() : 0) | infinity() | quiet() | moved;
  }
  uint64_t FromInteger(int64_t value) const {
    // Negating as unsigned also works for INT64_MIN, whose magnitude 2^63 has no int64_t.
    return Encode({kFinite, value < 0, value < 0 ? 0 - uint64_t(value) : uint64_t(value), 0});
  }

  // -1, 0, 1; 2 when unordered.
  int Compare(uint64_t a, uint64_t b) const {
    if (IsNan(a) || IsNan(b)) return 2;
    const int64_t x = Order(a), y = Order(b);
    return x < y ? -1 : x > y;
  }

  // To an integral value, which may have any magnitude.
  uint64_t RoundToIntegral(uint64_t a, Rounding rounding) const {
    Number x = Decode(a);
    // With an exponent of 0 or more the digits are already a whole number. Encode still applies
    // flushing and the common NaN.
    if (x.kind != kFinite || x.digits == 0 || x.exponent >= 0) return Encode(x);
    // For a single 2.5 the digits are 5 * 2^21 and the exponent is -22. Dropping 22 digits leaves
    // 2 and exactly a half, which kNearest rounds to the even 2. A result of 0 keeps the operand's
    // sign.
    x.digits = Round(x, -x.exponent, rounding);
    x.exponent = 0;
    return Encode(x);
  }
  // Clamped to the range; a NaN gives `nan`.
  int64_t ToInteger(uint64_t a, Rounding rounding, int64_t min, int64_t max, int64_t nan) const {
    Number x = Decode(a);
    if (x.kind == kNan) return nan;
    const int64_t limit = x.negative ? min : max;
    if (x.kind == kInfinity) return limit;
    if (x.digits == 0) return 0;
    // Nonzero digits times 2^64 or more exceed every int64_t. The test also keeps the left shift
    // below within 128 bits.
    if (x.exponent > 63) return limit;
    const Wide magnitude =
        x.exponent >= 0 ? x.digits << x.exponent : Round(x, -x.exponent, rounding);
    // The magnitude of the limit on the operand's side. With a `min` of 0 it is 0 for negative
    // operands, so they all clamp to 0.
    const Wide largest = x.negative ? Wide(uint64_t(0) - uint64_t(min)) : Wide(uint64_t(max));
    // Equality returns the limit too, so the negation below never meets 2^63.
    if (magnitude >= largest) return limit;
    return x.negative ? -int64_t(magnitude) : int64_t(magnitude);
  }

  uint64_t sign() const { return uint64_t{1} << (exponent_bits_ + fraction_bits_); }
  uint64_t infinity() const { return ((uint64_t{1} << exponent_bits_) - 1) << fraction_bits_; }
  uint64_t quiet() const { return uint64_t{1} << (fraction_bits_ - 1); }
  uint64_t fraction_mask() const { return (uint64_t{1} << fraction_bits_) - 1; }

 private:
  enum Kind { kFinite, kInfinity, kNan };
  // Stands for digits * 2^exponent. The digits need not be normalized, and they mean nothing for
  // infinities and NaNs.
  struct Number {
    Kind kind;
    bool negative = false;
    Wide digits = 0;  // times 2 to the power of
    int exponent = 0;
  };

  FloatFormat(int exponent_bits, int fraction_bits, Rounding rounding, bool flush)
      : exponent_bits_(exponent_bits),
        fraction_bits_(fraction_bits),
        rounding_(rounding),
        flush_(flush) {}

  int bias() const { return (1 << (exponent_bits_ - 1)) - 1; }

  Number Decode(uint64_t x) const {
    const bool negative = x & sign();
    const int exponent = (x & infinity()) >> fraction_bits_;
    const uint64_t fraction = x & fraction_mask();
    if ((x & infinity()) == infinity()) return {fraction ? kNan : kInfinity, negative};
    // Denormals have the scale of exponent field 1 but no hidden leading bit: the single
    // 0x00000001 becomes 1 * 2^-149.
    if (exponent == 0) {
      return {kFinite, negative, flush_ ? 0 : fraction, 1 - bias() - fraction_bits_};
    }
    // Adds the hidden leading bit: the single 1.0, 0x3F800000, becomes 0x800000 * 2^-23.
    return {kFinite, negative, fraction | (fraction_mask() + 1),
            exponent - bias() - fraction_bits_};
  }

  static int Length(Wide digits) {
    int length = 0;
    for (; digits != 0; digits >>= 1) ++length;
    return length;
  }
  // Gives the digits exactly `length` places without changing the value. They must be nonzero and
  // no longer than that, or the shift would be meaningless or negative.
  static void Normalize(Number& x, int length) {
    const int shift = length - Length(x.digits);
    x.digits <<= shift;
    x.exponent -= shift;
  }

  // The digits without their last `drop` ones.
  static Wide Round(const Number& x, int drop, Rounding rounding) {
    if (drop <= 0) return x.digits << -drop;
    // Shifting a Wide by 128 or more is undefined, so larger drops are taken as losing everything.
    // The digits passed here stay below 2^127, so that is less than half a unit and kNearest
    // rightly gives 0.
    const Wide kept = drop > 127 ? 0 : x.digits >> drop;
    const bool exact = drop <= 127 && kept << drop == x.digits;
    bool up = false;
    if (rounding == Rounding::kNearest && drop <= 127) {
      const Wide half = Wide{1} << (drop - 1), rest = x.digits - (kept << drop);
      // A tie goes to the even neighbour: dropping two digits of binary 1010 gives 10, while 1011
      // gives 11.
      up = rest > half || (rest == half && kept & 1);
    } else if (!exact) {
      // Digits hold a magnitude, so a directed mode rounds up only when it points away from zero
      // on this side. kZero never does.
      up = rounding == (x.negative ? Rounding::kDown : Rounding::kUp);
    }
    return kept + up;
  }

  uint64_t Encode(const Number& x) const {
    const uint64_t sign_bit = x.negative ? sign() : 0;
    if (x.kind == kNan) return infinity() | quiet();
    if (x.kind == kInfinity) return sign_bit | infinity();
    if (x.digits == 0) return sign_bit;

    // As if there were no smallest exponent.
    int drop = Length(x.digits) - 1 - fraction_bits_;
    Wide digits = Round(x, drop, rounding_);
    // Rounding can carry into a new digit, as when 24 ones become 2^24 in a single. Halving is
    // exact then.
    if (digits >> (fraction_bits_ + 1) != 0) {
      digits >>= 1;
      ++drop;
    }
    int exponent = x.exponent + drop + fraction_bits_ + bias();
    // Whether a result is tiny is judged after rounding with an unlimited exponent, so a value
    // that rounds up to the smallest normal number is not flushed.
    if (exponent <= 0) {
      if (flush_) return sign_bit;
      // Rounds the exact digits again at the fixed place of the denormals instead of the rounded
      // ones, which would round twice. A carry out of the fraction yields the encoding of the
      // smallest normal number by itself.
      return sign_bit | uint64_t(Round(x, 1 - bias() - fraction_bits_ - x.exponent, rounding_));
    }
    if (exponent >= (1 << exponent_bits_) - 1) {
      // Modes that point towards zero stop at the largest finite number, whose encoding is one
      // below infinity: 0x7F7FFFFF for singles.
      const bool to_infinity = rounding_ == Rounding::kNearest ||
                               rounding_ == (x.negative ? Rounding::kDown : Rounding::kUp);
      return sign_bit | (infinity() - !to_infinity);
    }
    return sign_bit | uint64_t(exponent) << fraction_bits_ | (uint64_t(digits) & fraction_mask());
  }

  static Number MultiplyExact(const Number& a, const Number& b) {
    const bool negative = a.negative != b.negative;
    if (a.kind == kNan || b.kind == kNan) return {kNan};
    if (a.kind == kInfinity || b.kind == kInfinity) {
      const bool has_zero =
          (a.kind == kFinite && a.digits == 0) || (b.kind == kFinite && b.digits == 0);
      return {has_zero ? kNan : kInfinity, negative};
    }
    return {kFinite, negative, a.digits * b.digits, a.exponent + b.exponent};
  }

  Number AddExact(Number a, Number b) const {
    if (a.kind == kNan || b.kind == kNan) return {kNan};
    if (a.kind == kInfinity || b.kind == kInfinity) {
      if (a.kind == b.kind && a.negative != b.negative) return {kNan};
      return a.kind == kInfinity ? a : b;
    }
    // Operands that cancel give +0, except when rounding down, where they give -0. Zeros of equal
    // sign keep it. This is why the addition needs the rounding mode although it does not round.
    const bool zero_sign = a.negative == b.negative ? a.negative : rounding_ == Rounding::kDown;
    if (a.digits == 0 && b.digits == 0) return {kFinite, zero_sign};
    if (a.digits == 0) return b;
    if (b.digits == 0) return a;
    // Both get 126 digits, so their sum cannot overflow and the larger exponent belongs to the
    // larger magnitude.
    Normalize(a, 126);
    Normalize(b, 126);
    if (a.exponent < b.exponent) std::swap(a, b);
    const int shift = a.exponent - b.exponent;
    const Wide shifted = shift > 127 ? 0 : b.digits >> shift;
    // Operands have at most 106 significant digits, so digits get lost only when the shift exceeds
    // 20. A subtraction then cancels at most one leading digit, and the inexact bit stays well
    // below the place of rounding.
    const Wide little_more = shift > 127 || shifted << shift != b.digits;
    b.digits = shifted | little_more;
    if (a.negative == b.negative) return {kFinite, a.negative, a.digits + b.digits, a.exponent};
    if (a.digits == b.digits) return {kFinite, zero_sign};
    if (a.digits > b.digits) return {kFinite, a.negative, a.digits - b.digits, a.exponent};
    // Reached only with equal exponents, as otherwise the swap has put the larger magnitude in
    // `a`.
    return {kFinite, b.negative, b.digits - a.digits, a.exponent};
  }

  // Maps an encoding to an integer that sorts like its value. Both zeros, and denormals when
  // flushing, become 0 and so compare equal. NaNs have to be excluded first.
  int64_t Order(uint64_t x) const {
    const Number number = Decode(x);
    if (number.kind == kFinite && number.digits == 0) return 0;
    const int64_t magnitude = x & ~sign();
    return number.negative ? -magnitude : magnitude;
  }

  int exponent_bits_;
  int fraction_bits_;
  Rounding rounding_;
  bool flush_;
};

}  // namespace orvane::ppc::reference
