#include <kernel/export_stubs.h>

XAM_VIDEO_STUBS;
