#include <kernel/export_stubs.h>

XBOXKRNL_AUDIO_STUBS;
