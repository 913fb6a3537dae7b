// What every unit of the sample begins with, as units of a translation do: the game's functions,
// those that it imports, and the instructions that it consists of.
//
// Each numbered unit shows one thing. A new one gets its functions into the list of image_data.h,
// its texts into the data below it, and its first function among the stops that Start visits; that
// function returns 1 when it has seen what it expects.
//
// The code follows the console's conventions: arguments and results in r3 and up, r14 to r31 kept
// for the caller, r1 the stack. Units 0 to 5 are written as a translation is, the others in plain
// C++ with the help of call.h.
#pragma once

#include <orvane/kernel/imports.h>
#include <orvane/ppc/instructions.h>

#include <cstddef>

#include "image_data.h"
#include "scene.h"
#include "services.h"

using namespace orvane::ppc;  // NOLINT: every statement below is an instruction

namespace sample {

#define SAMPLE_DECLARATION(address, name) PPCFunc name;
SAMPLE_FUNCTIONS(SAMPLE_DECLARATION)
#undef SAMPLE_DECLARATION

inline constexpr FunctionTable kFunctionTable = {
    .code_base = 0x82180000, .code_span = 0x737A00, .address = 0x82D20000};

// Two instructions in a translation: lis r3,-32256; addi r3,r3,4096
#define ADDRESS_OF(member) (kReadOnlyData + offsetof(ReadOnlyData, member))

}  // namespace sample
