// The last stop. With a file "stay" in its folder the game goes on drawing its scene, until A and
// START are down together or its window is closed.
#include "veyra_recomp.h"
#include <orvane/input/input_records.h>

#include "gpu/stage.h"

namespace sample {

inline constexpr uint32_t kAAndStart =
    orvane::input::X_INPUT_GAMEPAD_A | orvane::input::X_INPUT_GAMEPAD_START;

// On the stack: the state of the pad at 80.
void Stay(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.r3 = ADDRESS_OF(stay_path);
  ctx.lr = 0x82181F18;
  __imp__SampleHasFile(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto done;

  ctx.r3 = ADDRESS_OF(staying);
  ctx.lr = 0x82181F2C;
  __imp__SamplePrint(ctx, base);

  ctx.r31 = 0;  // the buttons at the frame before
next_frame:
  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.r5 = ctx.r1 + 80;
  std_(base, ctx.r3, ctx.r5);  // as a pad that is not there
  std_(base, ctx.r3, ctx.r5 + 8);
  ctx.lr = 0x82181F44;
  __imp__XamInputGetState(ctx, base);
  ctx.r4 = lhz(base, ctx.r1 + 84);
  ctx.cr0 = cmplw(ctx.xer, ctx.r4, ctx.r31);
  if (ctx.cr0.eq) goto turn;
  ctx.r31 = ctx.r4;
  ctx.r3 = ADDRESS_OF(staying_buttons);
  ctx.lr = 0x82181F60;
  __imp__SamplePrint(ctx, base);
  ctx.r11 = ctx.r31 & kAAndStart;
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, kAAndStart);
  if (ctx.cr0.eq) goto done;

turn:  // by itself, and with the stick
  ctx.r11 = lha(base, ctx.r1 + 88);
  ctx.r11 = sraw(ctx.xer, ctx.r11, 5);
  ctx.r3 = kYawPerFrame / 2 - ctx.r11;
  ctx.r11 = lha(base, ctx.r1 + 90);
  ctx.r4 = sraw(ctx.xer, ctx.r11, 5);
  ctx.lr = 0x82181F88;
  DrawFrame(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;
  goto next_frame;
done:
  ctx.r3 = 1;
end:
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
