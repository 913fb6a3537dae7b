// The layout that translated code was built against.
#include <orvane/ppc/context.h>

#include <type_traits>

#define AT(offset, field) static_assert(offsetof(PPCContext, field) == (offset))
// r4 to r31 follow each other from 32 on; r0 to r3 lie before them in an order of their own and
// are checked one by one.
#define R(n) AT(32 + 8 * (n - 4), r##n)
#define CR(n) AT(292 + 4 * n, cr##n)
#define F(n) AT(336 + 8 * n, f##n)
// v127 begins at 592 + 16 * 127 = 2624 and ends at 2640, which the alignment of 64 rounds up to
// the size of 2688.
#define V(n) AT(592 + 16 * n, v##n)
// Ten registers whose numbers begin with the same digits.
#define TEN(CHECK, tens) \
  CHECK(tens##0);        \
  CHECK(tens##1);        \
  CHECK(tens##2);        \
  CHECK(tens##3);        \
  CHECK(tens##4);        \
  CHECK(tens##5);        \
  CHECK(tens##6);        \
  CHECK(tens##7);        \
  CHECK(tens##8);        \
  CHECK(tens##9)

// offsetof is only sure to work on a standard-layout type, and the checks below rely on it.
static_assert(std::is_standard_layout_v<PPCContext> && std::is_trivially_copyable_v<PPCContext>);
static_assert(alignof(PPCContext) == 64);
static_assert(sizeof(PPCContext) == 2688);

AT(0, r3);
AT(8, r0);
AT(16, r1);
AT(24, r2);
R(4);
R(5);
R(6);
R(7);
R(8);
R(9);
TEN(R, 1);
TEN(R, 2);
R(30);
R(31);
AT(256, lr);
AT(264, ctr);
AT(272, xer.so);
AT(273, xer.ov);
AT(274, xer.ca);
AT(280, reserved);
AT(288, msr);
CR(0);
CR(1);
CR(2);
CR(3);
CR(4);
CR(5);
CR(6);
CR(7);
AT(324, mxcsr_image);
AT(328, unused);
AT(332, indirect_target);
// The empty argument leaves the single digits 0 to 9.
TEN(F, );
TEN(F, 1);
TEN(F, 2);
F(30);
F(31);
TEN(V, );
TEN(V, 1);
TEN(V, 2);
TEN(V, 3);
TEN(V, 4);
TEN(V, 5);
TEN(V, 6);
TEN(V, 7);
TEN(V, 8);
TEN(V, 9);
TEN(V, 10);
TEN(V, 11);
V(120);
V(121);
V(122);
V(123);
V(124);
V(125);
V(126);
V(127);

using orvane::ppc::ConditionField;
static_assert(offsetof(ConditionField, lt) == 0 && offsetof(ConditionField, gt) == 1 &&
              offsetof(ConditionField, eq) == 2 && offsetof(ConditionField, so) == 3);
