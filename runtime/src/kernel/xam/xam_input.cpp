#include <kernel/export_stubs.h>

XAM_INPUT_STUBS;
