/*
 * Expands the XBOXKRNL_CRYPT_STUBS macro and holds no code of its own.
 */
#include <kernel/export_stubs.h>

XBOXKRNL_CRYPT_STUBS;
