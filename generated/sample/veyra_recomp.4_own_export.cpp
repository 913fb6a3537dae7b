// A function of the console that the system leaves out, so the game brings its own. No other
// function of the game is in this unit.
#include "veyra_recomp.h"

void __imp__RtlUpperChar(PPCContext& ctx, uint8_t*) {
  const auto letter = static_cast<uint8_t>(ctx.r3);
  ctx.r3 = letter >= 'a' && letter <= 'z' ? letter - 'a' + 'A' : letter;
}
