// What vector and scalar arithmetic have in common.
#pragma once

#include <orvane/graphics/dxbc/assembler.h>

namespace orvane::graphics {

enum class Comparison { kEqual, kNotEqual, kLess, kGreater, kGreaterEqual };

// All ones where `a` compares so with `b`, else 0.
inline void EmitComparison(dxbc::Assembler& assembler, Comparison comparison,
                           const dxbc::Dest& dest, const dxbc::Src& a, const dxbc::Src& b) {
  switch (comparison) {
    case Comparison::kEqual:
      return assembler.OpEq(dest, a, b);
    case Comparison::kNotEqual:
      return assembler.OpNe(dest, a, b);
    case Comparison::kLess:
      return assembler.OpLt(dest, a, b);
    case Comparison::kGreater:
      return assembler.OpLt(dest, b, a);
    case Comparison::kGreaterEqual:
      return assembler.OpGe(dest, a, b);
  }
}

// To the guest a product is +0 when a factor is 0, whatever the other one is: infinities and what
// is no number included. `is_zero` is neither the product nor a factor.
inline void EmitZeroTest(dxbc::Assembler& assembler, dxbc::Scalar is_zero, const dxbc::Src& a,
                         const dxbc::Src& b) {
  assembler.OpMin(is_zero, a.Abs(), b.Abs());
  assembler.OpEq(is_zero, is_zero, dxbc::Src::L(0.0f));
}

// Hosts may know these four instructions in a row.
inline void EmitProduct(dxbc::Assembler& assembler, dxbc::Scalar product, const dxbc::Src& a,
                        const dxbc::Src& b, dxbc::Scalar is_zero) {
  assembler.OpMul(product, a, b);
  EmitZeroTest(assembler, is_zero, a, b);
  assembler.OpMovC(product, is_zero, dxbc::Src::L(0.0f), product);
}

// The same where the product replaces a factor.
inline void EmitProductInPlace(dxbc::Assembler& assembler, dxbc::Scalar product,
                               const dxbc::Src& factor, dxbc::Scalar is_zero) {
  EmitZeroTest(assembler, is_zero, factor, product);
  assembler.OpMul(product, factor, product);
  assembler.OpMovC(product, is_zero, dxbc::Src::L(0.0f), product);
}

enum class AddressRounding { kNearest, kFloor };

inline void EmitAddressRegister(dxbc::Assembler& assembler, dxbc::Scalar address,
                                const dxbc::Src& value, AddressRounding rounding) {
  if (rounding == AddressRounding::kNearest) {
    assembler.OpAdd(address, value, dxbc::Src::L(0.5f));
    assembler.OpRoundNi(address, address);
  } else {
    assembler.OpRoundNi(address, value);
  }
  assembler.OpMax(address, address, dxbc::Src::L(-256.0f));
  assembler.OpMin(address, address, dxbc::Src::L(255.0f));
  assembler.OpFToI(address, address);
}

}  // namespace orvane::graphics
