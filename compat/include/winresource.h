// Names of resources: texts, or numbers below 65,536 in a pointer's clothes. On Windows they come
// with winuser.h.
#pragma once

#include "minwindef.h"

#define MAKEINTRESOURCEW(number) (reinterpret_cast<LPCWSTR>(static_cast<ULONG_PTR>(number)))
#define IS_INTRESOURCE(name) (reinterpret_cast<ULONG_PTR>(name) <= 0xFFFF)

#define RT_ICON MAKEINTRESOURCEW(3)
#define RT_RCDATA MAKEINTRESOURCEW(10)
#define RT_GROUP_ICON MAKEINTRESOURCEW(14)
