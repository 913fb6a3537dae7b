/*
 * Holds nothing but the stubs that XAM_MISC_STUBS expands to.
 */
#include <kernel/export_stubs.h>

XAM_MISC_STUBS;
