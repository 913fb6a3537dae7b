// The GPU as games use it: a ring of commands, an interrupt routine, and a frame for each blank.
#include <orvane/graphics/video_mode.h>

#include "gpu/gpu_commands.h"
#include "veyra_recomp.h"

namespace sample {

using orvane::graphics::X_VIDEO_MODE;

inline constexpr uint32_t kWritePointerRegister = 0x7FC80714;
inline constexpr uint32_t kMostBlanks = 3600;      // for a frame; then the GPU is given up
inline constexpr uint32_t kMostFrames = 600;       // until all pipelines exist
inline constexpr uint32_t kEstimatedCount = 1000;  // of a query, where the host does not count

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
  // The die turns for a while. Then it holds still, until every draw has left these angles as its
  // mark and the query has counted something.
next_frame:
  ctx.r30 = lwz(base, ctx.r31 + offsetof(GpuCommands, frame_count));
  ctx.r3 = kYawPerFrame;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, kTurningFrameCount);
  if (ctx.cr0.lt) goto draw;
  ctx.r3 = ctx.r31;
  ctx.lr = 0x82181664;
  CountMarks(ctx, base);
  ctx.r28 = ctx.r3;
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, sample_counts));
  ctx.cr0 = cmplw(ctx.xer, ctx.r28, kGpuDrawCount);
  ctx.cr6 = cmplw(ctx.xer, ctx.r11, 0);
  ctx.cr0.eq = ctx.cr0.eq & !ctx.cr6.eq;
  if (ctx.cr0.eq) goto last_frame;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, kMostFrames);
  if (ctx.cr0.eq) goto last_frame;
  ctx.r3 = 0;
draw:
  ctx.r4 = 0;
  ctx.lr = 0x82181684;
  DrawFrame(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;
  goto next_frame;

last_frame:
  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.lr = 0x8218169C;
  DrawFrame(ctx, base);
  // Its swap comes behind its fence.
  ctx.r3 = ctx.r31;
  ctx.r4 = offsetof(GpuCommands, read_index);
  ctx.r5 = lwz(base, ctx.r31 + offsetof(GpuCommands, write_index));
  ctx.lr = 0x821816AC;
  WaitForGpu(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;
  ctx.r11 = mftb();
  ctx.r27 = ctx.r11 - ctx.r27;

  ctx.r3 = ADDRESS_OF(gpu_frames);
  ctx.r4 = lwz(base, ctx.r31 + offsetof(GpuCommands, fence));
  ctx.r5 = lwz(base, ctx.r31 + offsetof(GpuCommands, blank_count));
  ctx.r11 = 50'000;  // ticks in a millisecond
  ctx.r6 = divdu(ctx.r27, ctx.r11);
  ctx.lr = 0x821816DC;
  __imp__SamplePrint(ctx, base);
  ctx.r29 = lwbrx(base, ctx.r31 + offsetof(GpuCommands, sample_counts));
  ctx.r3 = ADDRESS_OF(gpu_results);
  ctx.r4 = ctx.r28;
  ctx.r5 = kGpuDrawCount;
  ctx.r6 = ctx.r29;
  ctx.lr = 0x821816F8;
  __imp__SamplePrint(ctx, base);

  // The player may have turned off both the exports and the counting; nothing else is right.
  ctx.r3 = 0;
  ctx.cr0 = cmplw(ctx.xer, ctx.r28, kGpuDrawCount);
  ctx.cr6 = cmplw(ctx.xer, ctx.r28, 0);
  ctx.cr0.eq = ctx.cr0.eq | ctx.cr6.eq;
  if (!ctx.cr0.eq) goto end;
  ctx.cr0 = cmplw(ctx.xer, ctx.r29, kGaugePixelCount);
  ctx.cr6 = cmplw(ctx.xer, ctx.r29, kEstimatedCount);
  ctx.cr0.eq = ctx.cr0.eq | ctx.cr6.eq;
  if (!ctx.cr0.eq) goto end;
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, interrupt_count));
  ctx.r10 = lwz(base, ctx.r31 + offsetof(GpuCommands, frame_count));
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, ctx.r10);
  if (!ctx.cr0.eq) goto end;
  ctx.lr = 0x82181738;
  __imp__SampleSavePicture(ctx, base);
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
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, mark_stream));
  ctx.r10 = rlwinm(ctx.r30, 30, 2, 31);
  ctx.r11 = ctx.r11 + ctx.r10;
  stw(base, ctx.r11, ctx.r31 + offsetof(GpuCommands, mark_stream));
  ctx.r9 = kData;
  stw(base, ctx.r31, ctx.r9 + offsetof(Data, gpu));
  ctx.r10 = lwz(base, ctx.r9 + offsetof(Data, picture));
  ctx.r10 = rlwinm(ctx.r10, 0, 3, 31);
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, backdrop) + 4);
  ctx.r11 = ctx.r11 | ctx.r10;
  stw(base, ctx.r11, ctx.r31 + offsetof(GpuCommands, backdrop) + 4);

  ctx.lr = 0x821818A0;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(GpuCommands, event));
  ctx.r3 = ctx.r30 + kGpuRingPlace;
  ctx.r4 = kGpuRingSizeLog2;
  ctx.lr = 0x821818B0;
  __imp__VdInitializeRingBuffer(ctx, base);
  ctx.r3 = ctx.r30 + offsetof(GpuCommands, read_index);
  ctx.r4 = 6;
  ctx.lr = 0x821818BC;
  __imp__VdEnableRingBufferRPtrWriteBack(ctx, base);
  ctx.r3 = kOnGpuInterruptAddress;
  ctx.r4 = ctx.r31;
  ctx.lr = 0x821818CC;
  __imp__VdSetGraphicsInterruptCallback(ctx, base);
  ctx.r3 = ctx.r31;
end:
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<30>(ctx, base);
}

// (block). The ring has room for four frames, and the game is never more than one ahead.
void SubmitFrame(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);
  ctx.r31 = ctx.r3;

  ctx.r11 = lwz(base, ctx.r3 + offsetof(GpuCommands, slot));
  ctx.r11 = ctx.r11 + ctx.r3 - 4;
  ctx.r10 = lwz(base, ctx.r3 + offsetof(GpuCommands, write_index));
  ctx.r10 = rlwinm(ctx.r10, 2, 0, 29);
  ctx.r10 = ctx.r10 + ctx.r3;
  ctx.r10 = ctx.r10 + kGpuRingPlace - 4;
  ctx.r9 = kGpuSlotWords;
  ctx.ctr = ctx.r9;
copy:
  ctx.r9 = lwzu(base, ctx.r11, 4);
  stwu(base, ctx.r9, ctx.r10, 4);
  if (bdnz(ctx)) goto copy;
  ctx.r9 = lwz(base, ctx.r3 + offsetof(GpuCommands, frame_count));
  stw(base, ctx.r9, ctx.r10);  // for the fence

  // The ninth and the tenth argument go on the stack.
  ctx.r11 = ctx.r3 + offsetof(GpuCommands, width);
  stw(base, ctx.r11, ctx.r1 + 84);
  ctx.r11 = ctx.r3 + offsetof(GpuCommands, height);
  stw(base, ctx.r11, ctx.r1 + 92);
  ctx.r4 = ctx.r3 + offsetof(GpuCommands, front_buffer);
  ctx.r3 = ctx.r10 + 4;
  ctx.lr = 0x82181964;
  __imp__VdSwap(ctx, base);

  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, write_index));
  ctx.r11 = ctx.r11 + 2 * kGpuSlotWords;
  ctx.r11 = ctx.r11 & (kGpuRingWords - 1);
  stw(base, ctx.r11, ctx.r31 + offsetof(GpuCommands, write_index));
  StoreDevice(ctx.r11, kWritePointerRegister);
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<31>(ctx, base);
}

// (block, place, value) waits from blank to blank until the word there has the value. Gives 0 when
// that does not happen.
void WaitForGpu(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<28>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);
  ctx.r31 = ctx.r3;
  ctx.r30 = ctx.r4;
  ctx.r29 = ctx.r5;
  ctx.r28 = kMostBlanks;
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
  ctx.r28 = ctx.r28 - 1;
  ctx.cr0 = cmplw(ctx.xer, ctx.r28, 0);
  if (ctx.cr0.eq) goto end;
  ctx.r11 = lwz(base, ctx.r31 + ctx.r30);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, ctx.r29);
  if (!ctx.cr0.eq) goto wait;
  ctx.r3 = 1;
end:
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<28>(ctx, base);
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

// (steps of yaw, steps of pitch) turns the die and shows it. Gives 0 when the GPU does not answer.
void DrawFrame(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);
  ctx.r11 = kData;
  ctx.r31 = lwz(base, ctx.r11 + offsetof(Data, gpu));

  SetScalarFpMode(ctx);
  ctx.f13 = lfs(base, ctx.r31 + offsetof(GpuCommands, radians_per_step));
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, pitch));
  ctx.r11 = extsh(ctx.r11 + ctx.r4);
  stw(base, ctx.r11, ctx.r31 + offsetof(GpuCommands, pitch));
  std_(base, ctx.r11, ctx.r1 + 80);
  ctx.f0 = fcfid(lfd(base, ctx.r1 + 80));
  ctx.f0 = fmuls(ctx.f0, ctx.f13);
  stfs(base, ctx.f0, ctx.r31 + offsetof(GpuCommands, angles) + 4);
  ctx.r11 = lwz(base, ctx.r31 + offsetof(GpuCommands, yaw));
  ctx.r11 = extsh(ctx.r11 + ctx.r3);
  stw(base, ctx.r11, ctx.r31 + offsetof(GpuCommands, yaw));
  std_(base, ctx.r11, ctx.r1 + 80);
  ctx.f0 = fcfid(lfd(base, ctx.r1 + 80));
  ctx.f0 = fmuls(ctx.f0, ctx.f13);
  stfs(base, ctx.f0, ctx.r31 + offsetof(GpuCommands, angles));

  // The gauge's texture, from its last cell to its first.
  ctx.r11 = rlwinm(ctx.r11, 22, 26, 31);  // the last one that is lit
  ctx.r10 = kGaugeCellCount;
  ctx.r9 = ctx.r31 + kGpuGaugePlace + 4 * kGaugeCellCount;
  ctx.r8 = kGaugeOff;
cell:
  ctx.r10 = ctx.r10 - 1;
  ctx.cr0 = cmplw(ctx.xer, ctx.r10, ctx.r11);
  if (ctx.cr0.gt) goto store;
  ctx.r8 = kGaugeOn;
store:
  stwu(base, ctx.r8, ctx.r9, -4);
  ctx.cr0 = cmplw(ctx.xer, ctx.r10, 0);
  if (!ctx.cr0.eq) goto cell;

  ctx.r30 = lwz(base, ctx.r31 + offsetof(GpuCommands, frame_count));
  ctx.r30 = ctx.r30 + 1;
  stw(base, ctx.r30, ctx.r31 + offsetof(GpuCommands, frame_count));
  ctx.r3 = ctx.r31;
  ctx.lr = 0x82181CA8;
  SubmitFrame(ctx, base);
  ctx.r3 = ctx.r31;
  ctx.r4 = offsetof(GpuCommands, fence);
  ctx.r5 = ctx.r30;
  ctx.lr = 0x82181CB8;
  WaitForGpu(ctx, base);
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<30>(ctx, base);
}

// (block), gives how many marks hold the angles as they are now.
void CountMarks(PPCContext& ctx, uint8_t* base) {
  ctx.r11 = ld(base, ctx.r3 + offsetof(GpuCommands, angles));
  ctx.r10 = ctx.r3 + kGpuMarksPlace;
  ctx.r9 = kGpuDrawCount;
  ctx.ctr = ctx.r9;
  ctx.r3 = 0;
mark:
  ctx.r9 = ld(base, ctx.r10);
  ctx.cr0 = cmpld(ctx.xer, ctx.r9, ctx.r11);
  if (!ctx.cr0.eq) goto next;
  ctx.r3 = ctx.r3 + 1;
next:
  ctx.r10 = ctx.r10 + 16;
  if (bdnz(ctx)) goto mark;
}

}  // namespace sample
