// A look at the first player's pad, which is there even when nobody has one, and a short rumble.
#include <orvane/input/input_records.h>

#include "call.h"

namespace sample {

using namespace orvane::input;  // NOLINT: the records of a pad

void ShowInput(PPCContext& ctx, uint8_t* base) {
  struct Variables {
    X_INPUT_STATE state;
    X_INPUT_KEYSTROKE keystroke;
    X_INPUT_VIBRATION motors;
    be_u32 user;
  };
  auto& [state, keystroke, motors, user] = VariablesOf<Variables>(base);
  uint32_t failures = Call(ctx, base, __imp__XamInputGetState, 0, 0, &state);
  keystroke = {};
  user = kAnyUser;
  Call(ctx, base, __imp__XamInputGetKeystrokeEx, &user, 0, &keystroke);
  Call(ctx, base, __imp__SamplePrint, ADDRESS_OF(pad), state.gamepad.buttons,
       static_cast<uint16_t>(state.gamepad.thumb_lx), keystroke.virtual_key);

  for (const uint16_t speed : {0x4000, 0}) {
    motors = {speed, static_cast<uint16_t>(2 * speed)};
    failures |= Call(ctx, base, __imp__XamInputSetState, 0, 0, &motors);
  }
  ctx.r3 = failures == 0;
}

}  // namespace sample
