#include <orvane/platform/dynamic_library.h>
#include <windows.h>

#include <utility>

namespace orvane {

bool DynamicLibrary::Load(const std::u16string& path) {
  Close();
  handle_ = LoadLibraryW(path.c_str());
  return handle_ != nullptr;
}

void DynamicLibrary::Close() {
  if (handle_) FreeLibrary(static_cast<HMODULE>(std::exchange(handle_, nullptr)));
}

void* DynamicLibrary::FindSymbol(const char* name) const {
  if (!handle_) return nullptr;
  return reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(handle_), name));
}

}  // namespace orvane
