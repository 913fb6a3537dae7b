// The GPU as games use it: a ring of commands, an interrupt routine, and a frame for each blank.
#include <orvane/graphics/video_mode.h>

#include "gpu_commands.h"
#include "veyra_recomp.h"

namespace sample {

using orvane::graphics::X_VIDEO_MODE;

inline constexpr uint32_t kWritePointerRegister = 0x7FC80714;
inline constexpr uint32_t kMostBlanks = 3600;  // then the GPU is given up

void ShowGpu(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<27>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -208);

  ctx.r3 = ctx.r1 + 96;
  ctx.lr = 0x82181614;
  __imp__VdQueryVideoMode(ctx, base);
  SetScalarFpMode(ctx);
  ctx.f0 = lfs(base, ctx.r1 + 96 + offsetof(X_VIDEO_MODE, refresh_rate));
  ctx.f0 = fctiwz(ctx.f0);
  stfd(base, ctx.f0, ctx.r1 + 80);
  ctx.r3 = ADDRESS_OF(video_mode);
  ctx.r4 = lwz(base, ctx.r1 + 96 + offsetof(X_VIDEO_MODE, display_width));
  ctx.r5 = lwz(base, ctx.r1 + 96 + offsetof(X_VIDEO_MODE, display_height));
  ctx.r6 = lwz(base, ctx.r1 + 84);
  ctx.lr = 0x82181638;
  __imp__SamplePrint(ctx, base);

  ctx.lr = 0x8218163C;
  SetUpGpu(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  if (ctx.cr0.eq) goto end;

  ctx.r27 = mftb();
  ctx.r30 = 0;  // frames
  ctx.r29 = 0;  // the write index
next_frame:
  ctx.r3 = ctx.r31;
  ctx.r4 = ctx.r30;
  ctx.r5 = ctx.r29;
  ctx.lr = 0x82181664;
  SubmitFrame(ctx, base);
  ctx.r29 = ctx.r3;
  ctx.r30 = ctx.r30 + 1;
  ctx.r3 = ctx.r31;
  ctx.r4 = offsetof(GpuCommands, fence);
  ctx.r5 = ctx.r30;
  ctx.lr = 0x8218167C;
  WaitForGpu(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, kGpuFrameCount);
  if (ctx.cr0.lt) goto next_frame;

  // The last swap comes behind the last fence.
  ctx.r3 = ctx.r31;
  ctx.r4 = offsetof(GpuCommands, read_index);
  ctx.r5 = ctx.r29;
  ctx.lr = 0x8218169C;
  WaitForGpu(ctx, base);
  ctx.r28 = ctx.r3;
  ctx.r11 = mftb();
  ctx.r27 = ctx.r11 - ctx.r27;
  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.lr = 0x821816B4;
  __imp__VdSetGraphicsInterruptCallback(ctx, base);

  ctx.r3 = ADDRESS_OF(gpu_frames);
  ctx.r4 = lwz(base, ctx.r31 + offsetof(GpuCommands, fence));
  ctx.r5 = kGpuFrameCount * 2 * kGpuSlotWords / kGpuRingWords;
  ctx.r6 = lwz(base, ctx.r31 + offsetof(GpuCommands, interrupt_count));
  ctx.lr = 0x821816CC;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = ADDRESS_OF(gpu_blanks);
  ctx.r4 = lwz(base, ctx.r31 + offsetof(GpuCommands, blank_count));
  ctx.r11 = 50'000;  // ticks in a millisecond
  ctx.r5 = divdu(ctx.r27, ctx.r11);
  ctx.lr = 0x821816E8;
  __imp__SamplePrint(ctx, base);

  // 1 when the ring is empty and each frame has interrupted.
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, interrupt_count));
  ctx.r11 = ctx.r11 ^ kGpuFrameCount;
  ctx.r11 = cntlzw(ctx.r11);
  ctx.r11 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r3 = ctx.r11 & ctx.r28;
end:
  ctx.r1 = ctx.r1 + 208;
  return RestoreGprs<27>(ctx, base);
}

// Gives the block with the commands, or 0 when their file cannot be read.
void SetUpGpu(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.r3 = kGpuBlockSize;
  ctx.lr = 0x82181814;
  __imp__SampleAllocate(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r30 = rlwinm(ctx.r31, 0, 3, 31);  // its physical address
  ctx.r3 = ADDRESS_OF(gpu_path);
  ctx.r4 = ctx.r31;
  ctx.r5 = kGpuRingPlace;
  ctx.lr = 0x82181830;
  __imp__SampleReadFile(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;

  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, relocation_count));
  ctx.ctr = ctx.r11;
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, relocations));
  ctx.r11 = ctx.r11 + ctx.r31;
relocate:
  ctx.r10 = lwz(base, ctx.r11);
  ctx.r9 = lwz(base, ctx.r31 + ctx.r10);
  ctx.r9 = ctx.r9 + ctx.r30;
  stw(base, ctx.r9, ctx.r31 + ctx.r10);
  ctx.r11 = ctx.r11 + 4;
  if (bdnz(ctx)) goto relocate;
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, front_buffer) + 4);
  ctx.r11 = ctx.r11 + ctx.r31;
  stw(base, ctx.r11, ctx.r31 + offsetof(GpuCommands, front_buffer) + 4);

  ctx.lr = 0x82181870;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(GpuCommands, event));
  ctx.r3 = ctx.r30 + kGpuRingPlace;
  ctx.r4 = kGpuRingSizeLog2;
  ctx.lr = 0x82181880;
  __imp__VdInitializeRingBuffer(ctx, base);
  ctx.r3 = ctx.r30 + offsetof(GpuCommands, read_index);
  ctx.r4 = 6;
  ctx.lr = 0x8218188C;
  __imp__VdEnableRingBufferRPtrWriteBack(ctx, base);
  ctx.r3 = kOnGpuInterruptAddress;
  ctx.r4 = ctx.r31;
  ctx.lr = 0x8218189C;
  __imp__VdSetGraphicsInterruptCallback(ctx, base);
  ctx.r3 = ctx.r31;
end:
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<30>(ctx, base);
}

// (block, frame, write index), gives the new write index. The ring has room for four frames, and
// the game is never more than one ahead.
void SubmitFrame(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);
  ctx.r31 = ctx.r5;

  ctx.r11 = rlwinm(ctx.r4, 2, 0, 29);
  ctx.r11 = ctx.r11 + ctx.r3;
  ctx.r11 = lwz(base, ctx.r11 + offsetof(GpuCommands, frames));
  ctx.r11 = ctx.r11 + ctx.r3 - 4;
  ctx.r10 = rlwinm(ctx.r31, 2, 0, 29);
  ctx.r10 = ctx.r10 + ctx.r3;
  ctx.r10 = ctx.r10 + kGpuRingPlace - 4;
  ctx.r9 = kGpuSlotWords;
  ctx.ctr = ctx.r9;
copy:
  ctx.r9 = lwzu(base, ctx.r11, 4);
  stwu(base, ctx.r9, ctx.r10, 4);
  if (bdnz(ctx)) goto copy;

  // The ninth and the tenth argument go on the stack.
  ctx.r11 = ctx.r3 + offsetof(GpuCommands, width);
  stw(base, ctx.r11, ctx.r1 + 84);
  ctx.r11 = ctx.r3 + offsetof(GpuCommands, height);
  stw(base, ctx.r11, ctx.r1 + 92);
  ctx.r4 = ctx.r3 + offsetof(GpuCommands, front_buffer);
  ctx.r3 = ctx.r10 + 4;
  ctx.lr = 0x82181964;
  __imp__VdSwap(ctx, base);

  ctx.r3 = ctx.r31 + 2 * kGpuSlotWords;
  ctx.r3 = ctx.r3 & (kGpuRingWords - 1);
  StoreDevice(ctx.r3, kWritePointerRegister);
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<31>(ctx, base);
}

// (block, place, value) waits from blank to blank until the word there has the value. Gives 0 when
// that does not happen.
void WaitForGpu(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<29>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);
  ctx.r31 = ctx.r3;
  ctx.r30 = ctx.r4;
  ctx.r29 = ctx.r5;
  ctx.r11 = -100'000'000;  // ten seconds from now
  std_(base, ctx.r11, ctx.r1 + 80);

wait:
  ctx.r3 = 1;
  ctx.r4 = ctx.r31 + offsetof(GpuCommands, event);
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = ctx.r1 + 80;
  ctx.lr = 0x82181A40;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.cr0 = cmpw(ctx.xer, ctx.r3, 0);
  ctx.r3 = 0;
  if (!ctx.cr0.eq) goto end;
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, blank_count));
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, kMostBlanks);
  if (ctx.cr0.gt) goto end;
  ctx.r11 = lwz(base, ctx.r31 + ctx.r30);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, ctx.r29);
  if (!ctx.cr0.eq) goto wait;
  ctx.r3 = 1;
end:
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<29>(ctx, base);
}

// (source, block), on the GPU's threads and with interrupts disabled. Source 0 is a vertical blank.
void OnGpuInterrupt(PPCContext& ctx, uint8_t* base) {
  ctx.r11 = rlwinm(ctx.r3, 2, 0, 29);
  ctx.r11 = ctx.r11 + ctx.r4;
  ctx.r10 = lwz(base, ctx.r11 + offsetof(GpuCommands, blank_count));
  ctx.r10 = ctx.r10 + 1;
  stw(base, ctx.r10, ctx.r11 + offsetof(GpuCommands, blank_count));
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) return;

  stw(base, ctx.lr, ctx.r1 - 8);
  stwu(base, ctx.r1, ctx.r1, -96);
  ctx.r3 = lwz(base, ctx.r4 + offsetof(GpuCommands, event));
  ctx.r4 = 0;
  ctx.lr = 0x82181B34;
  __imp__NtSetEvent(ctx, base);
  ctx.r1 = ctx.r1 + 96;
  ctx.lr = lwz(base, ctx.r1 - 8);
}

}  // namespace sample
