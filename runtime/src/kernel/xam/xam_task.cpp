#include <kernel/export_stubs.h>

XAM_TASK_STUBS;
