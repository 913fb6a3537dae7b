// A library of the host, loaded from the program's folder. One thread at a time.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace orvane::system {

class SharedLibrary {
 public:
  SharedLibrary() = default;
  SharedLibrary(SharedLibrary&& other) noexcept
      : handle_(std::exchange(other.handle_, nullptr)),
        translated_code_(std::exchange(other.translated_code_, nullptr)) {}
  SharedLibrary& operator=(SharedLibrary&& other) noexcept {
    if (this != &other) {
      Close();
      handle_ = std::exchange(other.handle_, nullptr);
      translated_code_ = std::exchange(other.translated_code_, nullptr);
    }
    return *this;
  }
  ~SharedLibrary() { Close(); }

  // The name without its extension, or an absolute path without it.
  bool Load(std::string_view name);
  void* GetSymbol(const char* name) const;
  void Close();

 private:
  void* handle_ = nullptr;
  const void* translated_code_ = nullptr;  // where threads may be stopped
};

std::string FormatSystemErrorMessage(uint32_t error_code);

}  // namespace orvane::system
