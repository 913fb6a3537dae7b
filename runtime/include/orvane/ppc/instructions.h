// Everything that a translated unit needs. Each guest instruction is a function of its own name,
// with its operands in the assembler's order and its target register as the result:
//
//   rlwinm  r3,r4,2,0,29    ctx.r3 = rlwinm(ctx.r4, 2, 0, 29);
//   lwz     r3,8(r4)        ctx.r3 = lwz(base, ctx.r4 + 8);
//   stw     r3,8(r4)        stw(base, ctx.r3, ctx.r4 + 8);
//   subfe   r3,r4,r5        ctx.r3 = subfe(ctx.xer, ctx.r4, ctx.r5);
//   cmplwi  cr6,r3,31       ctx.cr6 = cmplw(ctx.xer, ctx.r3, 31);
//   ble     cr6,loc_8218    if (!ctx.cr6.gt) goto loc_8218;
//   vmaddfp v1,v2,v3,v4     ctx.v1 = vmaddfp(ctx.v2, ctx.v3, ctx.v4);
//
// What C++ says with one operator has no function (add, subf, neg, mulld, and, nor, mr, fadd ...),
// and an immediate simply takes a register's place (cmplwi above, addic, subfic, srawi ...).
//
// A host thread may be ended in the middle of an instruction. So nothing here is noexcept or has a
// local variable with a destructor, and translated units must keep to that too.
#pragma once

#include <orvane/ppc/branch.h>
#include <orvane/ppc/condition.h>
#include <orvane/ppc/context.h>
#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/integer.h>
#include <orvane/ppc/load_store.h>
#include <orvane/ppc/overflow.h>
#include <orvane/ppc/rotate.h>
#include <orvane/ppc/save_restore.h>
#include <orvane/ppc/scalar_float.h>
#include <orvane/ppc/system.h>
#include <orvane/ppc/vector_float.h>
#include <orvane/ppc/vector_graphics.h>
#include <orvane/ppc/vector_integer.h>
#include <orvane/ppc/vector_memory.h>
#include <orvane/ppc/vector_permute.h>
