// Threads that wait for each other, and for the time.
#include "veyra_recomp.h"

namespace sample {

// What both threads know, on the stack of the first.
struct Meeting {
  // The order matters: one wait takes end and worker as neighbours, and the closing loop walks
  // over the first four words.
  be_u32 begin;  // these four are handles
  be_u32 end;
  be_u32 worker;
  be_u32 timer;
  be_u32 count;
  // Fills bytes 20 to 23, so that the 8-byte patience begins at 24.
  be_u32 unused;
  orvane::be_i64 patience;
};

// The worker uses the Meeting in this stack frame, so the frame has to outlast it; that is why the
// first wait includes the thread's own handle. Returns 1 or 0 in r3.
void ShowThreads(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<28>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -160);
  ctx.r31 = ctx.r1 + 80;

  ctx.r11 = 0;
  stw(base, ctx.r11, ctx.r31 + offsetof(Meeting, count));
  // A negative time counts from now in units of 100 ns: 100,000,000 of them are 10 seconds.
  ctx.r11 = -100'000'000;  // ten seconds from now
  std_(base, ctx.r11, ctx.r31 + offsetof(Meeting, patience));
  ctx.lr = 0x8218021C;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(Meeting, begin));
  ctx.lr = 0x82180224;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(Meeting, end));
  ctx.r3 = kRunWorkerAddress;
  ctx.r4 = ctx.r31;
  ctx.lr = 0x82180238;
  // The worker may run at once, so count, patience and both events have to be stored before this
  // call.
  __imp__SampleCreateThread(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(Meeting, worker));

  // Let it begin; then wait for its event and for its end, both at once.
  ctx.r3 = lwz(base, ctx.r31 + offsetof(Meeting, begin));
  ctx.r4 = 0;
  ctx.lr = 0x82180248;
  __imp__NtSetEvent(ctx, base);
  ctx.r3 = 2;
  ctx.r4 = ctx.r31 + offsetof(Meeting, end);
  ctx.r5 = 0;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = ctx.r31 + offsetof(Meeting, patience);
  ctx.lr = 0x82180264;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.r30 = ctx.r3;

  ctx.r29 = mftb();
  ctx.r3 = 10;
  ctx.lr = 0x82180274;
  __imp__SampleStartTimer(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(Meeting, timer));
  ctx.r3 = 1;
  ctx.r4 = ctx.r31 + offsetof(Meeting, timer);
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = ctx.r31 + offsetof(Meeting, patience);
  ctx.lr = 0x82180294;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  // Gathers both results, so that one that is not 0 still shows at the end.
  ctx.r30 = ctx.r30 | ctx.r3;
  ctx.r11 = mftb();
  ctx.r29 = ctx.r11 - ctx.r29;
  ctx.r11 = 50'000;  // ticks in a millisecond
  // 500,000 ticks would give 10 milliseconds.
  ctx.r29 = divdu(ctx.r29, ctx.r11);

  ctx.r3 = ADDRESS_OF(threads);
  ctx.r4 = lwz(base, ctx.r31 + offsetof(Meeting, count));
  ctx.r5 = ctx.r29;
  ctx.lr = 0x821802BC;
  __imp__SamplePrint(ctx, base);

  // Begins one word early, because lwzu adds 4 before it loads.
  ctx.r28 = ctx.r31 - 4;
  ctx.r29 = 4;
close:
  ctx.r3 = lwzu(base, ctx.r28, 4);
  ctx.lr = 0x821802CC;
  __imp__SampleClose(ctx, base);
  ctx.r29 = ctx.r29 - 1;
  ctx.cr0 = cmpw(ctx.xer, ctx.r29, 0);
  if (!ctx.cr0.eq) goto close;

  // Both waits gave 0, and the worker counted to 1000: 1.
  ctx.r11 = lwz(base, ctx.r31 + offsetof(Meeting, count));
  ctx.r11 = ctx.r11 ^ 1000;
  ctx.r11 = ctx.r11 | ctx.r30;
  // Only zero has 32 leading zeros, and only 32 has the bit that the next line moves to the lowest
  // place. So 0 becomes 1, and anything else 0.
  ctx.r11 = cntlzw(ctx.r11);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 160;
  return RestoreGprs<28>(ctx, base);
}

// Gets the address of the Meeting in r3, waits for begin, counts, and sets end.
void RunWorker(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -96);
  ctx.r31 = ctx.r3;

  ctx.r3 = 1;
  ctx.r4 = ctx.r31 + offsetof(Meeting, begin);
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = ctx.r31 + offsetof(Meeting, patience);
  ctx.lr = 0x8218032C;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.cr0 = cmpw(ctx.xer, ctx.r3, 0);
  // After a failed wait nothing is counted, but end is still set, so the first thread need not use
  // up its patience. The count of 0 then makes the result 0.
  if (!ctx.cr0.eq) goto end;

  ctx.r11 = 1000;
  ctx.ctr = ctx.r11;
count:
  // A plain load and store are enough without a reservation, since no other thread writes count
  // once the worker exists.
  ctx.r11 = lwz(base, ctx.r31 + offsetof(Meeting, count));
  ctx.r11 = ctx.r11 + 1;
  stw(base, ctx.r11, ctx.r31 + offsetof(Meeting, count));
  if (bdnz(ctx)) goto count;
end:
  ctx.r3 = lwz(base, ctx.r31 + offsetof(Meeting, end));
  ctx.r4 = 0;
  ctx.lr = 0x8218035C;
  __imp__NtSetEvent(ctx, base);
  ctx.r3 = 0;
  ctx.r1 = ctx.r1 + 96;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
