// What handles stand for: threads, waitable objects, files, mappings, searches. An object lives as
// long as a handle or a running call uses it.
#pragma once

#include <minwindef.h>

#include <memory>

namespace compat {

class KernelObject {
 public:
  virtual ~KernelObject() = default;

  // The last handle is closed; calls that still use the object go on with it.
  virtual void OnHandlesClosed() {}
};

// A new handle to the object: a multiple of 4 that is never 0, INVALID_HANDLE_VALUE or one of the
// pseudo-handles.
HANDLE OpenHandle(std::shared_ptr<KernelObject> object);

// The object, or nothing for a handle that is not open. Pseudo-handles are their users' business.
std::shared_ptr<KernelObject> FindObject(HANDLE handle);

void ReportInvalidHandle();

// The object when it is of that kind; else nothing, with ERROR_INVALID_HANDLE as the last error.
template <typename T>
std::shared_ptr<T> FindObject(HANDLE handle) {
  auto object = std::dynamic_pointer_cast<T>(FindObject(handle));
  if (!object) ReportInvalidHandle();
  return object;
}

}  // namespace compat
