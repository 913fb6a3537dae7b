/*
 * Expands one macro from the included header, with no logic here.
 */
#include <kernel/export_stubs.h>

XAM_CONTENT_STUBS;
