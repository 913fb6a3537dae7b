// What outlives the game: a save with a thumbnail, and a setting of the player's profile. The game
// reads what its last run has left; when that is not all there, it writes it.
#include "veyra_recomp.h"

namespace sample {

// Locals begin at 96, behind the place of a ninth argument.
struct Reading {
  be_u32 size;
  be_u32 enumerator;
  be_u32 score;
  uint8_t save[sizeof(PlayerData::save)];
  uint8_t thumbnail[80];
  uint8_t settings[1048];  // the one record begins at 8, the address of its value lies at 44
};
struct Writing {
  be_u32 overlapped[7];  // the event is the fourth word
  uint8_t setting[40];
};
#define LOCAL(Record, member) (ctx.r1 + 96 + offsetof(Record, member))

void ShowSave(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.lr = 0x82185410;
  ReadSave(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;
  ctx.lr = 0x8218541C;
  WriteSave(ctx, base);
end:
  ctx.r11 = cntlzw(ctx.r3);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<31>(ctx, base);
}

// 0 when everything is as it was written.
void ReadSave(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -1600);

  // The first save on any device
  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.r5 = 1;
  ctx.r6 = 0;
  ctx.r7 = 1;
  ctx.r8 = LOCAL(Reading, size);
  ctx.r9 = LOCAL(Reading, enumerator);
  ctx.lr = 0x8218552C;
  __imp__XamContentCreateEnumerator(ctx, base);
  ctx.r3 = lwz(base, LOCAL(Reading, enumerator));
  ctx.r5 = LOCAL(Reading, save);
  ctx.r6 = lwz(base, LOCAL(Reading, size));
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x82185544;
  __imp__XamEnumerate(ctx, base);
  ctx.r31 = ctx.r3;  // gathers what went wrong
  ctx.r3 = lwz(base, LOCAL(Reading, enumerator));
  ctx.lr = 0x82185550;
  __imp__SampleClose(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  if (!ctx.cr0.eq) goto end;

  ctx.r3 = 0;
  ctx.r4 = ADDRESS_OF(player.root_name);
  ctx.r5 = LOCAL(Reading, save);
  ctx.r6 = 3;  // open what exists
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.r9 = 0;
  ctx.lr = 0x8218557C;
  __imp__XamContentCreate(ctx, base);
  ctx.r3 = ADDRESS_OF(player.score_path);
  ctx.r4 = LOCAL(Reading, score);
  ctx.r5 = 4;
  ctx.lr = 0x82185590;
  __imp__SampleReadFile(ctx, base);
  ctx.r31 = ctx.r3 ^ 4;
  ctx.r3 = ADDRESS_OF(player.root_name);
  ctx.r4 = 0;
  ctx.lr = 0x821855A4;
  __imp__XamContentClose(ctx, base);

  ctx.r11 = sizeof(Reading::thumbnail);
  stw(base, ctx.r11, LOCAL(Reading, size));
  ctx.r3 = 0;
  ctx.r4 = LOCAL(Reading, save);
  ctx.r5 = LOCAL(Reading, thumbnail);
  ctx.r6 = LOCAL(Reading, size);
  ctx.r7 = 0;
  ctx.lr = 0x821855C4;
  __imp__XamContentGetThumbnail(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r9 = ADDRESS_OF(player.thumbnail);
  ctx.r30 = sizeof(PlayerData::thumbnail);
compare:
  ctx.r30 = ctx.r30 - 1;
  ctx.r10 = lbz(base, ctx.r9 + ctx.r30);
  ctx.r11 = lbz(base, LOCAL(Reading, thumbnail) + ctx.r30);
  ctx.r11 = ctx.r11 ^ ctx.r10;
  ctx.r31 = ctx.r31 | ctx.r11;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, 0);
  if (!ctx.cr0.eq) goto compare;

  ctx.r11 = sizeof(Reading::settings);
  stw(base, ctx.r11, LOCAL(Reading, size));
  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.r5 = 0;
  ctx.r6 = 0;
  ctx.r7 = 1;
  ctx.r8 = ADDRESS_OF(player.setting_id);
  ctx.r9 = LOCAL(Reading, size);
  ctx.r10 = LOCAL(Reading, settings);
  stw(base, ctx.r3, ctx.r1 + 84);
  ctx.lr = 0x82185624;
  __imp__XamUserReadProfileSettings(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r11 = lwz(base, LOCAL(Reading, settings) + 40);  // the value's size
  ctx.r11 = ctx.r11 ^ 4;
  ctx.r31 = ctx.r31 | ctx.r11;
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  if (!ctx.cr0.eq) goto end;

  ctx.r3 = ADDRESS_OF(player.found);
  ctx.r4 = LOCAL(Reading, save) + offsetof(decltype(PlayerData::save), file_name);
  ctx.r5 = lwz(base, LOCAL(Reading, score));
  ctx.r11 = lwz(base, LOCAL(Reading, settings) + 44);
  ctx.r6 = lwz(base, ctx.r11);
  ctx.lr = 0x82185658;
  __imp__SamplePrint(ctx, base);
end:
  ctx.r3 = ctx.r31;
  ctx.r1 = ctx.r1 + 1600;
  return RestoreGprs<30>(ctx, base);
}

// 0 when it worked.
void WriteSave(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -208);

  ctx.r11 = 0;
  ctx.r30 = sizeof(Writing);
clear:
  ctx.r30 = ctx.r30 - 4;
  stw(base, ctx.r11, LOCAL(Writing, overlapped) + ctx.r30);
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, 0);
  if (!ctx.cr0.eq) goto clear;

  // The package is made in the background, and an event tells when.
  ctx.lr = 0x82185728;
  __imp__SampleCreateEvent(ctx, base);
  ctx.r30 = ctx.r3;
  stw(base, ctx.r30, LOCAL(Writing, overlapped) + 12);
  ctx.r3 = 0;
  ctx.r4 = ADDRESS_OF(player.root_name);
  ctx.r5 = ADDRESS_OF(player.save);
  ctx.r6 = 2;  // in the place of an old one
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.r11 = LOCAL(Writing, overlapped);
  stw(base, ctx.r11, ctx.r1 + 84);
  ctx.lr = 0x8218575C;
  __imp__XamContentCreateEx(ctx, base);
  ctx.r3 = LOCAL(Writing, overlapped);
  ctx.r4 = 0;
  ctx.r5 = 1;
  ctx.lr = 0x8218576C;
  __imp__XamGetOverlappedResult(ctx, base);
  ctx.r31 = ctx.r3;  // gathers what went wrong
  ctx.r3 = ctx.r30;
  ctx.lr = 0x82185778;
  __imp__SampleClose(ctx, base);

  ctx.r3 = ADDRESS_OF(player.score_path);
  ctx.r4 = ADDRESS_OF(player.score);
  ctx.r5 = 4;
  ctx.lr = 0x82185790;
  __imp__SampleWriteFile(ctx, base);
  ctx.r11 = ctx.r3 ^ 4;
  ctx.r31 = ctx.r31 | ctx.r11;
  ctx.r3 = ADDRESS_OF(player.root_name);
  ctx.r4 = 0;
  ctx.lr = 0x821857A8;
  __imp__XamContentClose(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;

  ctx.r3 = 0;
  ctx.r4 = ADDRESS_OF(player.save);
  ctx.r5 = ADDRESS_OF(player.thumbnail);
  ctx.r6 = sizeof(PlayerData::thumbnail);
  ctx.r7 = 0;
  ctx.lr = 0x821857CC;
  __imp__XamContentSetThumbnail(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;

  ctx.r11 = kSettingId;
  stw(base, ctx.r11, LOCAL(Writing, setting) + 16);
  ctx.r11 = 6;  // binary
  stb(base, ctx.r11, LOCAL(Writing, setting) + 24);
  ctx.r11 = 4;
  stw(base, ctx.r11, LOCAL(Writing, setting) + 32);
  ctx.r11 = ADDRESS_OF(player.volume);
  stw(base, ctx.r11, LOCAL(Writing, setting) + 36);
  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.r5 = 1;
  ctx.r6 = LOCAL(Writing, setting);
  ctx.r7 = 0;
  ctx.lr = 0x82185810;
  __imp__XamUserWriteProfileSettings(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, 0);
  if (!ctx.cr0.eq) goto end;

  ctx.r3 = ADDRESS_OF(player.written);
  ctx.r4 = ADDRESS_OF(player.save.file_name);
  ctx.lr = 0x82185830;
  __imp__SamplePrint(ctx, base);
end:
  ctx.r3 = ctx.r31;
  ctx.r1 = ctx.r1 + 208;
  return RestoreGprs<30>(ctx, base);
}

}  // namespace sample
