// What the Windows C library adds to the standard one. On Windows these names come with the
// standard headers.
#pragma once

#include <stdio.h>

#include "minwindef.h"

// How _open opens a file.
inline constexpr int _O_WRONLY = 0x0001;
inline constexpr int _O_APPEND = 0x0008;

// The running program's full path.
int _get_wpgmptr(WCHAR** path);

// Streams by wide path, with 64-bit positions.
FILE* _wfopen(LPCWSTR path, LPCWSTR mode);
int _fseeki64(FILE* stream, int64_t offset, int origin);
int64_t _ftelli64(FILE* stream);
int _fileno(FILE* stream);
// These take no lock and no memory. -1 on failure.
int _open(const char* path, int flags);
int _write(int descriptor, const void* data, unsigned size);
int _close(int descriptor);
// 0 or an errno value.
int _chsize_s(int descriptor, int64_t size);
