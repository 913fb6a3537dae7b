#include <kernel/export_stubs.h>

XAM_LOCALE_STUBS;
