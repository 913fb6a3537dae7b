/*
 * Expands the XAM_NET_STUBS macro and holds no code of its own.
 */
#include <kernel/export_stubs.h>

XAM_NET_STUBS;
