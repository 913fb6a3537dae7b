// Resources of the program: bytes linked into it, found by type and name. The build makes them
// with veyra_resource (cmake/Resources.cmake).
#pragma once

#include <minwindef.h>

namespace compat {

class Resource {
 public:
  // Type and name are texts or numbers, as FindResourceW takes them. Registers itself for good.
  Resource(LPCWSTR type, LPCWSTR name, const void* data, size_t size);
  Resource(const Resource&) = delete;

  bool Is(LPCWSTR type, LPCWSTR name) const;
  const void* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  LPCWSTR type_;
  LPCWSTR name_;
  const void* data_;
  size_t size_;
};

}  // namespace compat
