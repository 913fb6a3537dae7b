#include <kernel/export_stubs.h>

XAM_MSG_STUBS;
