// So that every translated game links, whatever it imports.
#include <orvane/kernel/export_stub.h>
#include <orvane/kernel/imports.h>

#include <kernel/missing_exports.inc>
