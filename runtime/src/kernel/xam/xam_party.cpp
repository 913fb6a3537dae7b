#include <kernel/export_stubs.h>

XAM_PARTY_STUBS;
