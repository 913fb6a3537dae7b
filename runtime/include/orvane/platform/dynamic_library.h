// A library of the host, found by the system's own search and held as long as this lives. One
// thread at a time.
#pragma once

#include <string>

namespace orvane {

class DynamicLibrary {
 public:
  DynamicLibrary() = default;
  ~DynamicLibrary() { Close(); }
  DynamicLibrary(const DynamicLibrary&) = delete;
  DynamicLibrary& operator=(const DynamicLibrary&) = delete;

  // Closes what it held before.
  bool Load(const std::u16string& path);
  void Close();
  explicit operator bool() const { return handle_ != nullptr; }

  // Null when there is no such symbol, or no library.
  template <typename Pointer = void*>
  Pointer GetSymbol(const char* name) const {
    return reinterpret_cast<Pointer>(FindSymbol(name));
  }

 private:
  void* FindSymbol(const char* name) const;

  void* handle_ = nullptr;
};

}  // namespace orvane
