/*
 * Wraps one dynamically loaded Windows library per object, with handle_ null while the object is
 * empty. Load fills it, GetSymbol reads from it and Close empties it again, after which Load may
 * be called anew. A library can also publish the bounds of its code, which stay registered with
 * compat while it is loaded.
 */
#include <compat/thread_control.h>
#include <orvane/core/log.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/shared_library.h>
#include <windows.h>

#include <filesystem>

namespace orvane::system {

bool SharedLibrary::Load(std::string_view name) {
  if (handle_) {
    log::Error(log::sys_category(), "SharedLibrary::Load called over a live handle");
    return false;
  }
  // The system would search for anything but an absolute path.
  const std::string file =
      (filesystem::GetExecutableFolder() / (std::string(name) + ".dll")).string();
  handle_ = LoadLibraryA(file.c_str());
  if (!handle_) {
    log::Error(log::sys_category(), "Failed to load shared library '{}': {}", file,
               FormatSystemErrorMessage(GetLastError()));
    return false;
  }
  // The symbol is optional, and a library without it still loads. Its first two entries are
  // registered, and the first is kept as the key for Close.
  if (auto* const code = static_cast<const char* const*>(GetSymbol("OrvaneModule_Code"))) {
    translated_code_ = code[0];
    compat::RegisterStoppableCode(code[0], code[1]);
  }
  return true;
}

void* SharedLibrary::GetSymbol(const char* name) const {
  return handle_ ? reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(handle_), name))
                 : nullptr;
}

void SharedLibrary::Close() {
  if (!handle_) return;
  // Deregistration comes before FreeLibrary, while the code is still mapped.
  if (translated_code_) compat::UnregisterStoppableCode(std::exchange(translated_code_, nullptr));
  if (!FreeLibrary(static_cast<HMODULE>(std::exchange(handle_, nullptr)))) {
    log::Error(log::sys_category(), "FreeLibrary failed: {}",
               FormatSystemErrorMessage(GetLastError()));
  }
}

std::string FormatSystemErrorMessage(uint32_t error_code) {
  char* buffer = nullptr;
  // With ALLOCATE_BUFFER the system stores a new buffer's address through this argument, hence the
  // cast.
  const DWORD length = FormatMessageA(
      FORMAT_MESSAGE_ALLOCATE_BUFFER | FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS,
      nullptr, error_code, 0, reinterpret_cast<LPSTR>(&buffer), 0, nullptr);
  std::string text(buffer ? std::string_view(buffer, length) : std::string_view());
  LocalFree(buffer);
  // System texts end in a line break. If nothing else is left, npos + 1 wraps to 0 and the whole
  // text is erased.
  text.erase(text.find_last_not_of("\r\n ") + 1);
  return text.empty() ? fmt::format("error {}", error_code)
                      : fmt::format("{} (error {})", text, error_code);
}

}  // namespace orvane::system
