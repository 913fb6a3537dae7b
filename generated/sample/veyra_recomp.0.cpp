// The sample game in the form of translated code. So far it only begins and ends.
#include <orvane/ppc/image_info.h>

static void sub_82180000(PPCContext& ctx, uint8_t*) {
  ctx.r3 = 0;
}

FuncMapping func_mappings[] = {{0x82180000, &sub_82180000}, {}};
