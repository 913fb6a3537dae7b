// The scaling of single monitors.
#pragma once

#include "windef.h"

enum MONITOR_DPI_TYPE { MDT_EFFECTIVE_DPI = 0 };

HRESULT GetDpiForMonitor(HMONITOR monitor, MONITOR_DPI_TYPE type, UINT* dpi_x, UINT* dpi_y);
