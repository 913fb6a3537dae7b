/*
 * Expands the XAM_UI_STUBS macro and holds no code of its own.
 */
#include <kernel/export_stubs.h>

XAM_UI_STUBS;
