/*
 * Expands the XAM_USER_STUBS macro and holds no code of its own.
 */
#include <kernel/export_stubs.h>

XAM_USER_STUBS;
