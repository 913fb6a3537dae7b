// What vector and scalar arithmetic have in common.
#pragma once

#include <orvane/dxbc/assembler.h>

namespace orvane::graphics {

enum class Comparison { kEqual, kNotEqual, kLess, kGreater, kGreaterEqual };

// All ones where `a` compares so with `b`, else 0.
inline void EmitComparison(dxbc::Assembler& a, Comparison comparison, const dxbc::Dest& dest,
                           const dxbc::Src& source0, const dxbc::Src& source1) {
  switch (comparison) {
    case Comparison::kEqual:
      return a.OpEq(dest, source0, source1);
    case Comparison::kNotEqual:
      return a.OpNe(dest, source0, source1);
    case Comparison::kLess:
      return a.OpLt(dest, source0, source1);
    case Comparison::kGreater:
      return a.OpLt(dest, source1, source0);
    case Comparison::kGreaterEqual:
      return a.OpGe(dest, source0, source1);
  }
}

// To the guest a product is +0 when a factor is 0, whatever the other one is: infinities and what
// is not a number included. `is_zero` is neither the product nor a factor.
inline void EmitZeroTest(dxbc::Assembler& a, dxbc::Scalar is_zero, const dxbc::Src& factor0,
                         const dxbc::Src& factor1) {
  a.OpMin(is_zero, factor0.Abs(), factor1.Abs());
  a.OpEq(is_zero, is_zero, dxbc::Src::L(0.0f));
}

// Hosts may know these four instructions in a row.
inline void EmitProduct(dxbc::Assembler& a, dxbc::Scalar product, const dxbc::Src& factor0,
                        const dxbc::Src& factor1, dxbc::Scalar is_zero) {
  a.OpMul(product, factor0, factor1);
  EmitZeroTest(a, is_zero, factor0, factor1);
  a.OpMovC(product, is_zero, dxbc::Src::L(0.0f), product);
}

// The same where the product replaces a factor.
inline void EmitProductInPlace(dxbc::Assembler& a, dxbc::Scalar product, const dxbc::Src& factor,
                               dxbc::Scalar is_zero) {
  EmitZeroTest(a, is_zero, factor, product);
  a.OpMul(product, factor, product);
  a.OpMovC(product, is_zero, dxbc::Src::L(0.0f), product);
}

enum class AddressRounding { kNearest, kFloor };

inline void EmitAddressRegister(dxbc::Assembler& a, dxbc::Scalar address, const dxbc::Src& value,
                                AddressRounding rounding) {
  if (rounding == AddressRounding::kNearest) {
    a.OpAdd(address, value, dxbc::Src::L(0.5f));
    a.OpRoundNi(address, address);
  } else {
    a.OpRoundNi(address, value);
  }
  a.OpMax(address, address, dxbc::Src::L(-256.0f));
  a.OpMin(address, address, dxbc::Src::L(255.0f));
  a.OpFToI(address, address);
}

}  // namespace orvane::graphics
