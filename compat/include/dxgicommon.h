/*
 * Holds two small value structures for sampling and for ratios.
 */
#pragma once

#include "minwindef.h"

struct DXGI_SAMPLE_DESC {
  UINT Count;
  UINT Quality;
};

struct DXGI_RATIONAL {
  UINT Numerator;
  UINT Denominator;
};
