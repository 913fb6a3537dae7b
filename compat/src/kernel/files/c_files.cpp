// Streams of the C library by wide path and with 64-bit positions.
#include <crt.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "host_path.h"
#include "kernel/text.h"

FILE* _wfopen(LPCWSTR path, LPCWSTR mode) {
  using namespace compat;
  FILE* const stream = fopen(HostPath(path).c_str(), ToUtf8(mode).c_str());
  struct stat status;
  if (!stream || fstat(fileno(stream), &status) != 0 || !S_ISDIR(status.st_mode)) return stream;
  fclose(stream);  // the host opens folders for reading, and then no read succeeds
  errno = EACCES;
  return nullptr;
}

int _fseeki64(FILE* stream, int64_t offset, int origin) {
  return fseeko(stream, offset, origin);
}
int64_t _ftelli64(FILE* stream) {
  return ftello(stream);
}

int _fileno(FILE* stream) {
  return fileno(stream);
}
int _open(const char* path, int flags) {
  return open(path, O_CLOEXEC | (flags & _O_WRONLY ? O_WRONLY : O_RDONLY) |
                        (flags & _O_APPEND ? O_APPEND : 0));
}
int _write(int descriptor, const void* data, unsigned size) {
  return static_cast<int>(write(descriptor, data, size));
}
int _close(int descriptor) {
  return close(descriptor);
}
int _chsize_s(int descriptor, int64_t size) {
  return ftruncate(descriptor, size) == 0 ? 0 : errno;
}
