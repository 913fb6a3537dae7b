#include <kernel/export_stubs.h>

XAM_NOTIFY_STUBS;
