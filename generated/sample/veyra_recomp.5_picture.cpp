// A picture that threads draw together, with the vector unit: mirrors at sunset. Each register
// holds one number of four rays, which go through the four quarters of a pixel.
//
// Numbers that stay the same have registers of their own, set by DrawRows:
//   v64-v66  way to the sun           v67-v69  sunlight            v70-v72  zenith
//   v73-v75  horizon                  v76-v78  dark tile           v79-v81  light tile
//   v82-v84  camera                   v85  brightness of the sun   v86  glow of the sky
//   v87  shade                        v88  haze                    v89  gloss of the floor
//   v90  distance after a bounce      v91  one pixel               v92  width of a pixel
//   v120  0                           v121  1/4                    v122  1/2
//   v123  1                           v124  255                    v125  very far
// and r31 is the scene.
#include <orvane/graphics/video_mode.h>

#include <bit>

#include "veyra_recomp.h"

namespace sample {

inline constexpr uint32_t kWorkerCount = 3;  // besides the thread that wants the picture

struct Drawing {
  be_u32 scene;
  be_u32 pixels;
  be_u32 next_row;
  be_u32 workers[kWorkerCount];
};

void ShowPicture(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<29>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -192);
  ctx.r31 = ctx.r1 + 80;

  ctx.r11 = kData;
  ctx.r11 = lwz(base, ctx.r11 + offsetof(Data, scene));
  stw(base, ctx.r11, ctx.r31 + offsetof(Drawing, scene));

  ctx.r3 = ctx.r1 + 112;
  ctx.lr = 0x82180724;
  __imp__VdQueryVideoMode(ctx, base);
  ctx.r11 = lwz(base, ctx.r1 + 112 + offsetof(orvane::graphics::X_VIDEO_MODE, is_widescreen));
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 0);
  if (!ctx.cr0.eq) goto wide;
  ctx.r11 = std::bit_cast<uint32_t>(kNarrowPixelWidth);
  ctx.r10 = lwz(base, ctx.r31 + offsetof(Drawing, scene));
  stw(base, ctx.r11, ctx.r10 + offsetof(Scene, pixel_width));

wide:
  ctx.r3 = 4 * kPictureWidth * kPictureHeight;
  ctx.lr = 0x82180748;
  __imp__SampleAllocate(ctx, base);
  stw(base, ctx.r3, ctx.r31 + offsetof(Drawing, pixels));
  ctx.r11 = 0;
  stw(base, ctx.r11, ctx.r31 + offsetof(Drawing, next_row));

  ctx.r30 = ctx.r31 + offsetof(Drawing, workers) - 4;
  ctx.r29 = kWorkerCount;
start:
  ctx.r3 = kDrawRowsAddress;
  ctx.r4 = ctx.r31;
  ctx.lr = 0x82180770;
  __imp__SampleCreateThread(ctx, base);
  stwu(base, ctx.r3, ctx.r30, 4);
  ctx.r29 = ctx.r29 - 1;
  ctx.cr0 = cmpw(ctx.xer, ctx.r29, 0);
  if (!ctx.cr0.eq) goto start;

  ctx.r3 = ctx.r31;
  ctx.lr = 0x82180788;
  DrawRows(ctx, base);
  ctx.r3 = kWorkerCount;
  ctx.r4 = ctx.r31 + offsetof(Drawing, workers);
  ctx.r5 = 0;  // all of them
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x821807A4;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
  ctx.r30 = ctx.r3;

  ctx.r29 = kWorkerCount;
close:
  ctx.r11 = rlwinm(ctx.r29, 2, 0, 29);
  ctx.r11 = ctx.r11 + ctx.r31;
  ctx.r3 = lwz(base, ctx.r11 + offsetof(Drawing, workers) - 4);
  ctx.lr = 0x821807BC;
  __imp__SampleClose(ctx, base);
  ctx.r29 = ctx.r29 - 1;
  ctx.cr0 = cmpw(ctx.xer, ctx.r29, 0);
  if (!ctx.cr0.eq) goto close;

  ctx.r3 = ADDRESS_OF(drawing);
  ctx.r4 = kWorkerCount + 1;
  ctx.r5 = kPictureWidth;
  ctx.r6 = kPictureHeight;
  ctx.lr = 0x821807DC;
  __imp__SamplePrint(ctx, base);
  ctx.r10 = lwz(base, ctx.r31 + offsetof(Drawing, pixels));
  ctx.r11 = kData;
  stw(base, ctx.r10, ctx.r11 + offsetof(Data, picture));  // for the GPU

  // 1 when the wait gave 0.
  ctx.r11 = cntlzw(ctx.r30);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 192;
  return RestoreGprs<29>(ctx, base);
}

// Takes the next row that nobody has taken, until there is none.
void DrawRows(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<27>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -144);
  ctx.r30 = ctx.r3;
  ctx.r31 = lwz(base, ctx.r30 + offsetof(Drawing, scene));

  SetVectorFpMode(ctx);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, sun));
  ctx.v64 = vspltw<0>(ctx.v0);
  ctx.v65 = vspltw<1>(ctx.v0);
  ctx.v66 = vspltw<2>(ctx.v0);
  ctx.v85 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, sunlight));
  ctx.v67 = vspltw<0>(ctx.v0);
  ctx.v68 = vspltw<1>(ctx.v0);
  ctx.v69 = vspltw<2>(ctx.v0);
  ctx.v86 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, zenith));
  ctx.v70 = vspltw<0>(ctx.v0);
  ctx.v71 = vspltw<1>(ctx.v0);
  ctx.v72 = vspltw<2>(ctx.v0);
  ctx.v87 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, horizon));
  ctx.v73 = vspltw<0>(ctx.v0);
  ctx.v74 = vspltw<1>(ctx.v0);
  ctx.v75 = vspltw<2>(ctx.v0);
  ctx.v88 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, dark_tile));
  ctx.v76 = vspltw<0>(ctx.v0);
  ctx.v77 = vspltw<1>(ctx.v0);
  ctx.v78 = vspltw<2>(ctx.v0);
  ctx.v89 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, light_tile));
  ctx.v79 = vspltw<0>(ctx.v0);
  ctx.v80 = vspltw<1>(ctx.v0);
  ctx.v81 = vspltw<2>(ctx.v0);
  ctx.v92 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31 + offsetof(Scene, camera));
  ctx.v82 = vspltw<0>(ctx.v0);
  ctx.v83 = vspltw<1>(ctx.v0);
  ctx.v84 = vspltw<2>(ctx.v0);
  ctx.v90 = vspltw<3>(ctx.v0);
  ctx.v0 = lvx(base, ctx.r31);
  ctx.v91 = vspltw<3>(ctx.v0);
  ctx.v91 = vrefp(ctx.v91);
  ctx.v120 = vspltisw(0);
  ctx.v0 = vspltisw(1);
  ctx.v121 = vcfsx(ctx.v0, 2);
  ctx.v122 = vcfsx(ctx.v0, 1);
  ctx.v123 = vcfsx(ctx.v0, 0);
  ctx.v124 = lvx(base, ADDRESS_OF(brightest));
  ctx.v125 = lvx(base, ADDRESS_OF(very_far));

next_row:
  ctx.r11 = ctx.r30 + offsetof(Drawing, next_row);
reserve:
  ctx.r29 = lwarx(ctx, base, ctx.r11);
  ctx.r10 = ctx.r29 + 1;
  stwcx(ctx, base, ctx.r10, ctx.r11);
  if (!ctx.cr0.eq) goto reserve;
  ctx.cr0 = cmplw(ctx.xer, ctx.r29, kPictureHeight);
  if (!ctx.cr0.lt) goto end;

  // The scalar unit makes the row's number one with a point.
  std_(base, ctx.r29, ctx.r1 + 80);
  SetScalarFpMode(ctx);
  ctx.f0 = lfd(base, ctx.r1 + 80);
  ctx.f0 = fcfid(ctx.f0);
  ctx.f0 = frsp(ctx.f0);
  stfs(base, ctx.f0, ctx.r1 + 80);
  SetVectorFpMode(ctx);
  ctx.v0 = lvx(base, ctx.r1 + 80);
  ctx.v0 = vspltw<0>(ctx.v0);
  ctx.v1 = lvx(base, ADDRESS_OF(quarter_rows));
  ctx.v0 = vaddfp(ctx.v0, ctx.v1);
  ctx.v1 = lvx(base, ctx.r31);
  ctx.v2 = vspltw<2>(ctx.v1);
  ctx.v0 = vsubfp(ctx.v2, ctx.v0);
  ctx.v61 = vmulfp128(ctx.v0, ctx.v91);  // v61: how far rays rise
  ctx.v1 = vspltw<1>(ctx.v1);
  ctx.v0 = lvx(base, ADDRESS_OF(quarter_columns));
  ctx.v0 = vsubfp(ctx.v0, ctx.v1);
  ctx.v60 = vmulfp128(ctx.v0, ctx.v92);  // v60: how far from the middle

  ctx.r11 = mullw(ctx.r29, 4 * kPictureWidth);
  ctx.r28 = lwz(base, ctx.r30 + offsetof(Drawing, pixels));
  ctx.r28 = ctx.r28 + ctx.r11;
  ctx.r27 = kPictureWidth;
next_pixel:
  ctx.lr = 0x8218096C;
  DrawPixel(ctx, base);
  SetVectorFpMode(ctx);
  ctx.v60 = vaddfp(ctx.v60, ctx.v92);
  ctx.r28 = ctx.r28 + 4;
  ctx.r27 = ctx.r27 - 1;
  ctx.cr0 = cmpw(ctx.xer, ctx.r27, 0);
  if (!ctx.cr0.eq) goto next_pixel;
  goto next_row;
end:
  ctx.r3 = 0;
  ctx.r1 = ctx.r1 + 144;
  return RestoreGprs<27>(ctx, base);
}

// The pixel at r28, for the rays of v60 and v61.
void DrawPixel(PPCContext& ctx, uint8_t* base) {
  stw(base, ctx.lr, ctx.r1 - 8);
  stwu(base, ctx.r1, ctx.r1, -96);
  SetVectorFpMode(ctx);
  ctx.v1 = ctx.v82;
  ctx.v2 = ctx.v83;
  ctx.v3 = ctx.v84;
  ctx.v4 = vmulfp128(ctx.v60, ctx.v91);
  ctx.v5 = ctx.v61;
  ctx.v0 = vmulfp128(ctx.v4, ctx.v4);
  ctx.v0 = vmaddfp(ctx.v5, ctx.v5, ctx.v0);
  ctx.v0 = vaddfp(ctx.v0, ctx.v123);
  ctx.v6 = vrsqrtefp(ctx.v0);
  ctx.v4 = vmulfp128(ctx.v4, ctx.v6);
  ctx.v5 = vmulfp128(ctx.v5, ctx.v6);
  ctx.lr = 0x82180A3C;
  FollowRays(ctx, base);

  // The mean of each channel, then all of them in one register: alpha, red, green, blue.
  SetVectorFpMode(ctx);
  ctx.v31 = vmsum4fp128(ctx.v31, ctx.v121);
  ctx.v32 = vmsum4fp128(ctx.v32, ctx.v121);
  ctx.v33 = vmsum4fp128(ctx.v33, ctx.v121);
  ctx.v0 = vmrghw(ctx.v123, ctx.v32);
  ctx.v1 = vmrghw(ctx.v31, ctx.v33);
  ctx.v0 = vmrghw(ctx.v0, ctx.v1);
  // Screens show the square of what they are given. There is no root of complete darkness.
  ctx.v1 = vspltisw(1);
  ctx.v1 = vcfsx(ctx.v1, 20);
  ctx.v0 = vmaxfp(ctx.v0, ctx.v1);
  ctx.v1 = vrsqrtefp(ctx.v0);
  ctx.v0 = vmulfp128(ctx.v0, ctx.v1);
  ctx.v0 = vminfp(ctx.v0, ctx.v123);
  ctx.v0 = vmaddfp(ctx.v0, ctx.v124, ctx.v122);
  ctx.v0 = vctuxs(ctx.v0, 0);
  ctx.v0 = vpkuwus(ctx.v0, ctx.v0);
  ctx.v0 = vpkuhus(ctx.v0, ctx.v0);
  stvewx(base, ctx.v0, ctx.r28);
  ctx.r1 = ctx.r1 + 96;
  ctx.lr = lwz(base, ctx.r1 - 8);
}

// What four rays see, through up to five bounces: from v1-v3 in the direction v4-v6, to v31-v33.
void FollowRays(PPCContext& ctx, uint8_t* base) {
  stw(base, ctx.lr, ctx.r1 - 8);
  std_(base, ctx.r30, ctx.r1 - 16);
  stwu(base, ctx.r1, ctx.r1, -112);
  ctx.v31 = ctx.v120;
  ctx.v32 = ctx.v120;
  ctx.v33 = ctx.v120;
  ctx.v34 = ctx.v123;  // v34-v36: how much of what comes now is still seen
  ctx.v35 = ctx.v123;
  ctx.v36 = ctx.v123;
  ctx.r30 = 5;
bounce:
  ctx.lr = 0x82180C30;
  MeetSpheres(ctx, base);
  SetVectorFpMode(ctx);

  // The floor is at height 0.
  ctx.v15 = vrefp(ctx.v5);
  ctx.v15 = vmulfp128(ctx.v2, ctx.v15);
  ctx.v15 = vsubfp(ctx.v120, ctx.v15);
  ctx.v16 = vcmpgtfp(ctx.v15, ctx.v120);
  ctx.v17 = vcmpgtfp(ctx.v7, ctx.v15);
  ctx.v37 = vand(ctx.v16, ctx.v17);  // v37: which rays meet the floor
  ctx.v38 = vcmpgefp(ctx.v7, ctx.v125);
  ctx.v38 = vandc(ctx.v38, ctx.v37);         // v38: which go to the sky
  ctx.v39 = vsel(ctx.v7, ctx.v15, ctx.v37);  // v39: how far they go

  // v40-v42: where they end; v43-v45: what is straight up there
  ctx.v40 = vmaddfp(ctx.v4, ctx.v39, ctx.v1);
  ctx.v41 = vmaddfp(ctx.v5, ctx.v39, ctx.v2);
  ctx.v42 = vmaddfp(ctx.v6, ctx.v39, ctx.v3);
  ctx.v15 = vrefp(ctx.v14);
  ctx.v43 = vsubfp(ctx.v40, ctx.v8);
  ctx.v44 = vsubfp(ctx.v41, ctx.v9);
  ctx.v45 = vsubfp(ctx.v42, ctx.v10);
  ctx.v43 = vmulfp128(ctx.v43, ctx.v15);
  ctx.v44 = vmulfp128(ctx.v44, ctx.v15);
  ctx.v45 = vmulfp128(ctx.v45, ctx.v15);
  ctx.v43 = vandc(ctx.v43, ctx.v37);
  ctx.v44 = vsel(ctx.v44, ctx.v123, ctx.v37);
  ctx.v45 = vandc(ctx.v45, ctx.v37);
  ctx.v43 = vandc(ctx.v43, ctx.v38);  // rays in the sky go on straight ahead
  ctx.v44 = vandc(ctx.v44, ctx.v38);
  ctx.v45 = vandc(ctx.v45, ctx.v38);
  ctx.v46 = ctx.v4;
  ctx.v47 = ctx.v5;
  ctx.v48 = ctx.v6;
  ctx.v49 = ctx.v11;  // v49-v51: what the bounce lets through
  ctx.v50 = ctx.v12;
  ctx.v51 = ctx.v13;

  ctx.cr6 = AllOrNone(ctx.v37);
  if (ctx.cr6.eq) goto sky;
  ctx.lr = 0x82180CC4;
  LookAtFloor(ctx, base);
  SetVectorFpMode(ctx);
  ctx.v15 = vand(ctx.v15, ctx.v37);
  ctx.v16 = vand(ctx.v16, ctx.v37);
  ctx.v17 = vand(ctx.v17, ctx.v37);
  ctx.v31 = vmaddfp(ctx.v15, ctx.v34, ctx.v31);
  ctx.v32 = vmaddfp(ctx.v16, ctx.v35, ctx.v32);
  ctx.v33 = vmaddfp(ctx.v17, ctx.v36, ctx.v33);
  ctx.v49 = vsel(ctx.v49, ctx.v18, ctx.v37);
  ctx.v50 = vsel(ctx.v50, ctx.v18, ctx.v37);
  ctx.v51 = vsel(ctx.v51, ctx.v18, ctx.v37);
sky:
  ctx.cr6 = AllOrNone(ctx.v38);
  if (ctx.cr6.eq) goto reflect;
  ctx.lr = 0x82180CFC;
  LookAtSky(ctx, base);
  SetVectorFpMode(ctx);
  ctx.v15 = vand(ctx.v15, ctx.v38);
  ctx.v16 = vand(ctx.v16, ctx.v38);
  ctx.v17 = vand(ctx.v17, ctx.v38);
  ctx.v31 = vmaddfp(ctx.v15, ctx.v34, ctx.v31);
  ctx.v32 = vmaddfp(ctx.v16, ctx.v35, ctx.v32);
  ctx.v33 = vmaddfp(ctx.v17, ctx.v36, ctx.v33);
  ctx.v49 = vandc(ctx.v49, ctx.v38);
  ctx.v50 = vandc(ctx.v50, ctx.v38);
  ctx.v51 = vandc(ctx.v51, ctx.v38);
reflect:
  SetVectorFpMode(ctx);
  ctx.v34 = vmulfp128(ctx.v34, ctx.v49);
  ctx.v35 = vmulfp128(ctx.v35, ctx.v50);
  ctx.v36 = vmulfp128(ctx.v36, ctx.v51);
  ctx.v15 = vcmpeqfp(ctx.v34, ctx.v120);
  ctx.cr6 = AllOrNone(ctx.v15);
  if (ctx.cr6.lt) goto end;  // everything has ended in the sky

  ctx.v15 = vmulfp128(ctx.v46, ctx.v43);
  ctx.v15 = vmaddfp(ctx.v47, ctx.v44, ctx.v15);
  ctx.v15 = vmaddfp(ctx.v48, ctx.v45, ctx.v15);
  ctx.v15 = vaddfp(ctx.v15, ctx.v15);
  ctx.v4 = vnmsubfp(ctx.v43, ctx.v15, ctx.v46);
  ctx.v5 = vnmsubfp(ctx.v44, ctx.v15, ctx.v47);
  ctx.v6 = vnmsubfp(ctx.v45, ctx.v15, ctx.v48);
  ctx.v1 = vmaddfp(ctx.v43, ctx.v90, ctx.v40);
  ctx.v2 = vmaddfp(ctx.v44, ctx.v90, ctx.v41);
  ctx.v3 = vmaddfp(ctx.v45, ctx.v90, ctx.v42);
  ctx.r30 = ctx.r30 - 1;
  ctx.cr0 = cmpw(ctx.xer, ctx.r30, 0);
  if (!ctx.cr0.eq) goto bounce;
end:
  ctx.r1 = ctx.r1 + 112;
  ctx.r30 = ld(base, ctx.r1 - 16);
  ctx.lr = lwz(base, ctx.r1 - 8);
}

// The first sphere on the way of each ray: v7 its distance, v8-v10 centre, v11-v13 tint, v14
// radius. Where there is none the distance is v125.
void MeetSpheres(PPCContext& ctx, uint8_t* base) {
  SetVectorFpMode(ctx);
  ctx.v7 = ctx.v125;
  ctx.v8 = ctx.v120;
  ctx.v9 = ctx.v120;
  ctx.v10 = ctx.v120;
  ctx.v11 = ctx.v120;
  ctx.v12 = ctx.v120;
  ctx.v13 = ctx.v120;
  ctx.v14 = ctx.v123;
  ctx.r11 = ctx.r31 + offsetof(Scene, spheres);
  ctx.r10 = lwz(base, ctx.r31 + offsetof(Scene, sphere_count));
  ctx.ctr = ctx.r10;
next:
  ctx.v0 = lvx(base, ctx.r11);
  ctx.v15 = vspltw<0>(ctx.v0);
  ctx.v16 = vspltw<1>(ctx.v0);
  ctx.v17 = vspltw<2>(ctx.v0);
  ctx.v18 = vspltw<3>(ctx.v0);
  // From the ray's start to the centre, and how much of that is along the ray
  ctx.v19 = vsubfp(ctx.v15, ctx.v1);
  ctx.v20 = vsubfp(ctx.v16, ctx.v2);
  ctx.v21 = vsubfp(ctx.v17, ctx.v3);
  ctx.v22 = vmulfp128(ctx.v19, ctx.v4);
  ctx.v22 = vmaddfp(ctx.v20, ctx.v5, ctx.v22);
  ctx.v22 = vmaddfp(ctx.v21, ctx.v6, ctx.v22);
  ctx.v23 = vmulfp128(ctx.v19, ctx.v19);
  ctx.v23 = vmaddfp(ctx.v20, ctx.v20, ctx.v23);
  ctx.v23 = vmaddfp(ctx.v21, ctx.v21, ctx.v23);
  ctx.v23 = vnmsubfp(ctx.v22, ctx.v22, ctx.v23);  // how far the ray misses the centre, squared
  ctx.v24 = vmulfp128(ctx.v18, ctx.v18);
  ctx.v24 = vsubfp(ctx.v24, ctx.v23);
  // The root of a negative number is NaN, for which no comparison holds.
  ctx.v25 = vrsqrtefp(ctx.v24);
  ctx.v25 = vmulfp128(ctx.v24, ctx.v25);
  ctx.v25 = vsubfp(ctx.v22, ctx.v25);
  ctx.v26 = vcmpgtfp(ctx.v25, ctx.v120);
  ctx.v27 = vcmpgtfp(ctx.v7, ctx.v25);
  ctx.v26 = vand(ctx.v26, ctx.v27);
  ctx.cr6 = AllOrNone(ctx.v26);
  if (ctx.cr6.eq) goto miss;
  ctx.v7 = vsel(ctx.v7, ctx.v25, ctx.v26);
  ctx.v8 = vsel(ctx.v8, ctx.v15, ctx.v26);
  ctx.v9 = vsel(ctx.v9, ctx.v16, ctx.v26);
  ctx.v10 = vsel(ctx.v10, ctx.v17, ctx.v26);
  ctx.v14 = vsel(ctx.v14, ctx.v18, ctx.v26);
  ctx.v0 = lvx(base, ctx.r11 + offsetof(Sphere, tint));
  ctx.v15 = vspltw<0>(ctx.v0);
  ctx.v16 = vspltw<1>(ctx.v0);
  ctx.v17 = vspltw<2>(ctx.v0);
  ctx.v11 = vsel(ctx.v11, ctx.v15, ctx.v26);
  ctx.v12 = vsel(ctx.v12, ctx.v16, ctx.v26);
  ctx.v13 = vsel(ctx.v13, ctx.v17, ctx.v26);
miss:
  ctx.r11 = ctx.r11 + sizeof(Sphere);
  if (bdnz(ctx)) goto next;
}

// The floor at v40-v42, seen from v39 away: v15-v17 its colour, v18 how much it mirrors.
void LookAtFloor(PPCContext& ctx, uint8_t* base) {
  stw(base, ctx.lr, ctx.r1 - 8);
  stwu(base, ctx.r1, ctx.r1, -96);
  // A sphere on the way to the sun casts a shadow.
  ctx.v1 = ctx.v40;
  ctx.v2 = ctx.v41;
  ctx.v3 = ctx.v42;
  ctx.v4 = ctx.v64;
  ctx.v5 = ctx.v65;
  ctx.v6 = ctx.v66;
  ctx.lr = 0x82181228;
  MeetSpheres(ctx, base);
  SetVectorFpMode(ctx);
  ctx.v19 = vcmpgefp(ctx.v7, ctx.v125);
  ctx.v19 = vsel(ctx.v87, ctx.v123, ctx.v19);

  // Tiles have sides of 1. Half the sum of their numbers ends in .5 for every other one.
  ctx.v20 = vrfim(ctx.v40);
  ctx.v21 = vrfim(ctx.v42);
  ctx.v20 = vaddfp(ctx.v20, ctx.v21);
  ctx.v20 = vmulfp128(ctx.v20, ctx.v122);
  ctx.v21 = vrfim(ctx.v20);
  ctx.v20 = vsubfp(ctx.v20, ctx.v21);
  ctx.v20 = vcmpgtfp(ctx.v20, ctx.v121);
  ctx.v15 = vsel(ctx.v79, ctx.v76, ctx.v20);
  ctx.v16 = vsel(ctx.v80, ctx.v77, ctx.v20);
  ctx.v17 = vsel(ctx.v81, ctx.v78, ctx.v20);
  ctx.v15 = vmulfp128(ctx.v15, ctx.v19);
  ctx.v16 = vmulfp128(ctx.v16, ctx.v19);
  ctx.v17 = vmulfp128(ctx.v17, ctx.v19);

  // Far away everything has the colour of the horizon.
  ctx.v18 = vmulfp128(ctx.v39, ctx.v39);
  ctx.v18 = vmaddfp(ctx.v18, ctx.v88, ctx.v123);
  ctx.v18 = vrefp(ctx.v18);
  ctx.v15 = vsubfp(ctx.v15, ctx.v73);
  ctx.v16 = vsubfp(ctx.v16, ctx.v74);
  ctx.v17 = vsubfp(ctx.v17, ctx.v75);
  ctx.v15 = vmaddfp(ctx.v15, ctx.v18, ctx.v73);
  ctx.v16 = vmaddfp(ctx.v16, ctx.v18, ctx.v74);
  ctx.v17 = vmaddfp(ctx.v17, ctx.v18, ctx.v75);
  ctx.v18 = vmulfp128(ctx.v18, ctx.v89);
  ctx.r1 = ctx.r1 + 96;
  ctx.lr = lwz(base, ctx.r1 - 8);
}

// The sky in the direction v46-v48: its colour in v15-v17.
void LookAtSky(PPCContext& ctx, uint8_t*) {
  SetVectorFpMode(ctx);
  ctx.v18 = vmaxfp(ctx.v47, ctx.v120);
  ctx.v18 = vsubfp(ctx.v123, ctx.v18);
  ctx.v18 = vmulfp128(ctx.v18, ctx.v18);
  ctx.v18 = vmulfp128(ctx.v18, ctx.v18);
  ctx.v15 = vsubfp(ctx.v73, ctx.v70);
  ctx.v16 = vsubfp(ctx.v74, ctx.v71);
  ctx.v17 = vsubfp(ctx.v75, ctx.v72);
  ctx.v15 = vmaddfp(ctx.v15, ctx.v18, ctx.v70);
  ctx.v16 = vmaddfp(ctx.v16, ctx.v18, ctx.v71);
  ctx.v17 = vmaddfp(ctx.v17, ctx.v18, ctx.v72);

  // High powers of the angle to the sun: the 8th is the glow around it, the 2048th the sun itself.
  ctx.v18 = vmulfp128(ctx.v46, ctx.v64);
  ctx.v18 = vmaddfp(ctx.v47, ctx.v65, ctx.v18);
  ctx.v18 = vmaddfp(ctx.v48, ctx.v66, ctx.v18);
  ctx.v18 = vmaxfp(ctx.v18, ctx.v120);
  ctx.v18 = vminfp(ctx.v18, ctx.v123);  // many bounces make directions a little too long
  ctx.v18 = vmulfp128(ctx.v18, ctx.v18);
  ctx.v18 = vmulfp128(ctx.v18, ctx.v18);
  ctx.v18 = vmulfp128(ctx.v18, ctx.v18);
  ctx.v19 = vmulfp128(ctx.v18, ctx.v86);
  ctx.r11 = 8;
  ctx.ctr = ctx.r11;
square:
  ctx.v18 = vmulfp128(ctx.v18, ctx.v18);
  if (bdnz(ctx)) goto square;
  ctx.v18 = vmaddfp(ctx.v18, ctx.v85, ctx.v19);
  ctx.v15 = vmaddfp(ctx.v67, ctx.v18, ctx.v15);
  ctx.v16 = vmaddfp(ctx.v68, ctx.v18, ctx.v16);
  ctx.v17 = vmaddfp(ctx.v69, ctx.v18, ctx.v17);
}

}  // namespace sample
