// A tune from an XMA context, which goes on as long as the game does. As games do, it writes the
// context's record and the decoder's registers itself.
#include "veyra_recomp.h"
#include "tune.h"

namespace sample {

inline constexpr uint32_t kContextArrayRegister = 0x7FEA1800;
inline constexpr uint32_t kFirstKickRegister = 0x7FEA1940;
inline constexpr uint32_t kFirstFrames = 4;  // as many as even the silent driver asks for

// On the stack: the client's routine at 80 and its argument at 84.
void ShowSound(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.lr = 0x82184010;
  LoadTune(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  if (ctx.cr0.eq) goto end;
  ctx.lr = 0x82184020;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(Jukebox, first_frames_event));

  ctx.r11 = kPlayFrameAddress;
  stw(base, ctx.r11, ctx.r1 + 80);
  stw(base, ctx.r31, ctx.r1 + 84);
  ctx.r3 = ctx.r1 + 80;
  ctx.r4 = ctx.r31 + offsetof(Jukebox, driver);
  ctx.lr = 0x82184044;
  __imp__XAudioRegisterRenderDriverClient(ctx, base);
  ctx.r30 = ADDRESS_OF(no_sound);
  ctx.cr0 = cmpw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) goto report;

  ctx.r3 = 1;
  ctx.r4 = ctx.r31 + offsetof(Jukebox, first_frames_event);
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x82184070;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.r30 = ADDRESS_OF(sound);
report:
  ctx.r3 = ctx.r30;
  ctx.r4 = lwz(base, ctx.r31 + offsetof(Jukebox, tune.packet_count));
  ctx.lr = 0x82184084;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = 1;
end:
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<30>(ctx, base);
}

// Gives a jukebox whose context is ready to be kicked, or 0.
void LoadTune(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.r3 = sizeof(Jukebox);
  ctx.lr = 0x82184114;
  __imp__SampleAllocate(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r3 = ADDRESS_OF(tune_path);
  ctx.r4 = ctx.r31;
  ctx.r5 = sizeof(TuneFile);
  ctx.lr = 0x8218412C;
  __imp__SampleReadFile(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, sizeof(TuneFile));
  if (!ctx.cr0.eq) goto fail;
  ctx.r3 = ctx.r31 + offsetof(Jukebox, context);
  ctx.lr = 0x8218413C;
  __imp__XMACreateContext(ctx, base);
  ctx.cr0 = cmpw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) goto fail;
  ctx.r30 = lwz(base, ctx.r31 + offsetof(Jukebox, context));

  // An endless loop over valid input, into a ring of two blocks.
  ctx.r11 = lwz(base, ctx.r31 + offsetof(Jukebox, tune.packet_count));
  ctx.r11 = ctx.r11 | 0x009FF000;
  stw(base, ctx.r11, ctx.r30);
  // Mono at 48,000 Hz, two blocks a step, whole frames at the loop.
  ctx.r11 = 0x1820C000;
  stw(base, ctx.r11, ctx.r30 + 4);
  ctx.r11 = lwz(base, ctx.r31 + offsetof(Jukebox, tune.loop_end_offset));
  stw(base, ctx.r11, ctx.r30 + 16);
  ctx.r11 = rlwinm(ctx.r31, 0, 3, 31);  // the physical address
  stw(base, ctx.r11, ctx.r30 + 20);
  ctx.r11 = ctx.r11 + offsetof(Jukebox, ring);
  stw(base, ctx.r11, ctx.r30 + 28);

  // The record's place in the decoder's array gives its register and its bit.
  ctx.r10 = kContextArrayRegister;
  ctx.r10 = lwbrx(base, ctx.r10);
  ctx.r11 = rlwinm(ctx.r30, 0, 3, 31);
  ctx.r11 = ctx.r11 + 0x1000;
  ctx.r11 = ctx.r11 - ctx.r10;
  ctx.r10 = rlwinm(ctx.r11, 23, 11, 29);
  ctx.r10 = ctx.r10 + kFirstKickRegister;
  stw(base, ctx.r10, ctx.r31 + offsetof(Jukebox, kick_register));
  ctx.r11 = rlwinm(ctx.r11, 26, 27, 31);
  ctx.r10 = 1;
  ctx.r10 = slw(ctx.r10, ctx.r11);
  stw(base, ctx.r10, ctx.r31 + offsetof(Jukebox, kick_bit));
  ctx.r3 = ctx.r31;
  goto end;
fail:
  ctx.r3 = 0;
end:
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<30>(ctx, base);
}

// The client's routine: has the ring filled, and submits it on the two front channels.
void PlayFrame(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);
  ctx.r31 = lwz(base, ctx.r3);

  // The ring is valid again.
  ctx.r10 = lwz(base, ctx.r31 + offsetof(Jukebox, context));
  ctx.r11 = lwz(base, ctx.r10 + 4);
  ctx.r11 = ctx.r11 | 0x80000000;
  stw(base, ctx.r11, ctx.r10 + 4);
  ctx.r10 = lwz(base, ctx.r31 + offsetof(Jukebox, kick_register));
  ctx.r11 = lwz(base, ctx.r31 + offsetof(Jukebox, kick_bit));
  stwbrx(base, ctx.r11, ctx.r10);

  SetScalarFpMode(ctx);
  ctx.f13 = lfs(base, ADDRESS_OF(sample_scale));
  ctx.r9 = 0;
convert:
  ctx.r10 = ctx.r31 + ctx.r9;
  ctx.r11 = lha(base, ctx.r10 + offsetof(Jukebox, ring));
  stw(base, ctx.r11, ctx.r1 + 84);
  ctx.r11 = ctx.r11 >> 32;
  stw(base, ctx.r11, ctx.r1 + 80);
  ctx.f0 = lfd(base, ctx.r1 + 80);
  ctx.f0 = fcfid(ctx.f0);
  ctx.f0 = fmuls(ctx.f0, ctx.f13);
  ctx.r10 = ctx.r10 + ctx.r9;
  stfs(base, ctx.f0, ctx.r10 + offsetof(Jukebox, frame.samples[0]));
  stfs(base, ctx.f0, ctx.r10 + offsetof(Jukebox, frame.samples[1]));
  ctx.r9 = ctx.r9 + 2;
  ctx.cr0 = cmplw(ctx.xer, ctx.r9, sizeof(Jukebox::ring));
  if (ctx.cr0.lt) goto convert;

  ctx.r3 = lwz(base, ctx.r31 + offsetof(Jukebox, driver));
  ctx.r4 = ctx.r31 + offsetof(Jukebox, frame);
  ctx.lr = 0x82184278;
  __imp__XAudioSubmitRenderDriverFrame(ctx, base);

  ctx.r11 = lwz(base, ctx.r31 + offsetof(Jukebox, frame_count));
  ctx.r11 = ctx.r11 + 1;
  stw(base, ctx.r11, ctx.r31 + offsetof(Jukebox, frame_count));
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, kFirstFrames);
  if (!ctx.cr0.eq) goto end;
  ctx.r3 = lwz(base, ctx.r31 + offsetof(Jukebox, first_frames_event));
  ctx.r4 = 0;
  ctx.lr = 0x82184298;
  __imp__NtSetEvent(ctx, base);
end:
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
