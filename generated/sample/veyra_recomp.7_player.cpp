// The player: their name, what the system has to say at the start, a task, and an achievement, for
// which there is a toast the first time.
#include "veyra_recomp.h"

namespace sample {

// On the stack: the name at 80, a notification's id at 96, the task's event at 100.
void ShowPlayer(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<29>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -144);

  ctx.r3 = 0;
  ctx.r4 = ctx.r1 + 80;
  ctx.r5 = 16;
  ctx.lr = 0x8218501C;
  __imp__XamUserGetName(ctx, base);
  ctx.r31 = ctx.r3;  // gathers what went wrong

  ctx.r3 = 1;  // the system's area
  ctx.r4 = 0;
  ctx.lr = 0x8218502C;
  __imp__XamNotifyCreateListener(ctx, base);
  ctx.r30 = ctx.r3;
  ctx.r29 = 0;
poll:
  ctx.r3 = ctx.r30;
  ctx.r4 = 0;
  ctx.r5 = ctx.r1 + 96;
  ctx.r6 = 0;
  ctx.lr = 0x82185048;
  __imp__XNotifyGetNext(ctx, base);
  ctx.r29 = ctx.r29 + ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) goto poll;
  ctx.r11 = ctx.r29 ^ 8;
  ctx.r31 = ctx.r31 | ctx.r11;
  ctx.r3 = ctx.r30;
  ctx.lr = 0x82185064;
  __imp__SampleClose(ctx, base);

  ctx.lr = 0x82185068;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r1 + 100);
  ctx.r3 = kRunTaskAddress;
  ctx.r4 = ctx.r1 + 100;
  ctx.r5 = 0;
  ctx.r6 = 0;
  ctx.lr = 0x82185084;
  __imp__XamTaskSchedule(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) goto end;
  ctx.r3 = 1;
  ctx.r4 = ctx.r1 + 100;
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x821850AC;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.r3 = lwz(base, ctx.r1 + 100);
  ctx.lr = 0x821850B4;
  __imp__SampleClose(ctx, base);

  ctx.r3 = ADDRESS_OF(player.welcome);
  ctx.r4 = ctx.r1 + 80;
  ctx.r5 = ctx.r29;
  ctx.lr = 0x821850C8;
  __imp__SamplePrint(ctx, base);

  ctx.lr = 0x821850CC;
  Achieve(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
end:
  ctx.r11 = cntlzw(ctx.r31);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 144;
  return RestoreGprs<29>(ctx, base);
}

// Its message is the handle of an event.
void RunTask(PPCContext& ctx, uint8_t* base) {
  ctx.r3 = lwz(base, ctx.r3);
  ctx.r4 = 0;
  return __imp__NtSetEvent(ctx, base);
}

// Looks at the title's first achievement, and unlocks it. 0 when that worked.
// On the stack: a size at 80, the enumerator at 84, the message at 88 with its one record at 96,
// the achievement at 104.
void Achieve(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -176);

  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.r6 = 0;
  ctx.r8 = 1;
  ctx.r9 = ctx.r1 + 80;
  ctx.r10 = ctx.r1 + 84;
  ctx.lr = 0x82185228;
  __imp__XamUserCreateAchievementEnumerator(ctx, base);
  ctx.r3 = lwz(base, ctx.r1 + 84);
  ctx.r5 = ctx.r1 + 104;
  ctx.r6 = lwz(base, ctx.r1 + 80);
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x82185240;
  __imp__XamEnumerate(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r3 = lwz(base, ctx.r1 + 84);
  ctx.lr = 0x8218524C;
  __imp__SampleClose(ctx, base);

  ctx.r3 = ADDRESS_OF(player.achievement);
  ctx.r4 = lwz(base, ctx.r1 + 104);
  ctx.r5 = lwz(base, ctx.r1 + 124);
  ctx.r11 = lwz(base, ctx.r1 + 136);
  ctx.r6 = rlwinm(ctx.r11, 15, 31, 31);
  ctx.lr = 0x82185268;
  __imp__SamplePrint(ctx, base);

  ctx.r11 = 1;
  stw(base, ctx.r11, ctx.r1 + 88);
  ctx.r11 = ctx.r1 + 96;
  stw(base, ctx.r11, ctx.r1 + 92);
  ctx.r11 = 0;
  stw(base, ctx.r11, ctx.r1 + 96);
  ctx.r11 = lwz(base, ctx.r1 + 104);
  stw(base, ctx.r11, ctx.r1 + 100);
  ctx.r3 = 0xFB;     // to the game interface:
  ctx.r4 = 0xB0008;  // write achievements
  ctx.r5 = 0;
  ctx.r6 = ctx.r1 + 88;
  ctx.r7 = 8;
  ctx.lr = 0x821852A4;
  __imp__XMsgStartIORequest(ctx, base);
  ctx.r3 = ctx.r3 | ctx.r31;
  ctx.r1 = ctx.r1 + 176;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
