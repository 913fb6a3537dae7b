/*
 * Gives out module handles for three kinds of module: the built-in ones, library files loaded with
 * dlopen, and the program itself. A handle is the address of the object that describes the module,
 * and is found again by comparing addresses. A name with a slash or backslash leads to a file; a
 * bare name is looked up among the built-in modules only. One lock guards both lists, but it is
 * not held while dlopen or dlclose runs, since a library's own code may call back into these
 * functions.
 */
#include "modules.h"
#include "kernel/result.h"

#include <crt.h>
#include <dlfcn.h>
#include <errhandlingapi.h>
#include <libloaderapi.h>
#include <limits.h>
#include <strings.h>
#include <unistd.h>
#include <winerror.h>

#include <algorithm>
#include <cstring>
#include <list>
#include <mutex>
#include <string>

#include "kernel/files/host_path.h"
#include "kernel/text.h"

namespace compat {
namespace {

// A library file. Loading it again gives the same one with one more reference.
struct LoadedFile {
  // What dlopen returned. It is the same for the same file, so it identifies the entry.
  void* library;
  std::string path;
  // Each one stands for one dlopen that still needs its dlclose.
  unsigned references;
};

struct Modules {
  std::mutex lock;
  std::vector<const BuiltInModule*> built_in;
  // A list, because its entries stay where they are when others come or go.
  std::list<LoadedFile> files;  // an entry's address is its handle
};

// Created on first use, because built-in modules register from constructors that run before main,
// in no fixed order between source files. It is never destroyed, so it can still be used during
// exit.
Modules& modules() {
  static Modules& instance = *new Modules;
  return instance;
}

// The program itself; its address is its handle.
const char program = 0;

HMODULE HandleOf(const void* module) {
  return reinterpret_cast<HMODULE>(const_cast<void*>(module));
}

// Both look-ups need the lock held.
const BuiltInModule* FindBuiltIn(HMODULE handle) {
  const auto& all = modules().built_in;
  const auto found = std::ranges::find(all, handle, HandleOf);
  return found != all.end() ? *found : nullptr;
}
LoadedFile* FindFile(HMODULE handle) {
  for (LoadedFile& file : modules().files) {
    if (HandleOf(&file) == handle) return &file;
  }
  return nullptr;
}

// System modules may be named without their ending.
HMODULE FindSystemModule(std::string_view name) {
  std::string wanted(name);
  // "winmm" becomes "winmm.dll", while "libc.so.6" has a dot and stays as it is.
  if (wanted.find('.') == std::string::npos) wanted += ".dll";
  std::lock_guard guard(modules().lock);
  for (const BuiltInModule* module : modules().built_in) {
    if (strcasecmp(module->name(), wanted.c_str()) == 0) return HandleOf(module);
  }
  return nullptr;
}

// "folder\name.dll" is folder/name.so here.
std::string LibraryPath(std::string path) {
  const size_t name = path.find_last_of("/\\") + 1;
  // Only a dot in the file's name counts, not one in a folder: "mods/v1.2/core" becomes
  // "mods/v1.2/core.so". An ending other than .dll is kept. Without any separator, find_last_of
  // gives npos, and adding 1 makes that 0.
  const size_t dot = path.find('.', name) == std::string::npos ? path.size() : path.rfind('.');
  if (dot == path.size() || strcasecmp(path.c_str() + dot, ".dll") == 0) {
    path.replace(dot, std::string::npos, ".so");
  }
  return HostPath(ToUtf16(path));
}

HMODULE LoadFile(const std::string& path) {
  // Outside the lock: the library's own start-up code may load others.
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) return nullptr;
  std::lock_guard guard(modules().lock);
  auto& files = modules().files;
  // Compares the library, not the path, so two spellings of one file share an entry and a handle.
  auto file = std::ranges::find(files, library, &LoadedFile::library);
  // Starts at 0, as the next line counts this load for new and old entries alike.
  if (file == files.end()) file = files.insert(file, {library, path, 0});
  ++file->references;
  return HandleOf(&*file);
}

HMODULE Load(const std::string& name) {
  const bool is_path = name.find_first_of("/\\") != std::string::npos;
  const HMODULE module = is_path ? LoadFile(LibraryPath(name)) : FindSystemModule(name);
  if (!module) SetLastError(ERROR_MOD_NOT_FOUND);
  return module;
}

const std::u16string& ProgramPath() {
  static const std::u16string& path = *new std::u16string([] {
    char link[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", link, sizeof link);
    // readlink writes no terminating zero, so the length it returns is needed here.
    return length > 0 ? ToUtf16({link, static_cast<size_t>(length)}) : std::u16string();
  }());
  return path;
}

}  // namespace

// Stores the object's own address and there is no way to unregister, so the object must live as
// long as the process does.
BuiltInModule::BuiltInModule(const char* name, std::initializer_list<ModuleExport> exports)
    : name_(name), exports_(exports) {
  std::lock_guard guard(modules().lock);
  modules().built_in.push_back(this);
}

// A value up to 0xFFFF is an ordinal and not a pointer. Ordinal 0 finds nothing, because it marks
// exports that have none. Names must match in case, unlike module names.
FARPROC BuiltInModule::Find(LPCSTR name_or_ordinal) const {
  const auto ordinal = reinterpret_cast<uintptr_t>(name_or_ordinal);
  for (const ModuleExport& entry : exports_) {
    const bool found = ordinal <= 0xFFFF
                           ? ordinal != 0 && entry.ordinal == ordinal
                           : entry.name && std::strcmp(entry.name, name_or_ordinal) == 0;
    if (found) return entry.address;
  }
  return nullptr;
}

}  // namespace compat

HMODULE LoadLibraryA(LPCSTR name) {
  return compat::Load(name);
}
HMODULE LoadLibraryW(LPCWSTR name) {
  return compat::Load(compat::ToUtf8(name));
}

BOOL FreeLibrary(HMODULE module) {
  using namespace compat;
  void* library = nullptr;
  {
    std::lock_guard guard(modules().lock);
    // Built-in modules and the program are not counted and stay loaded, so freeing them succeeds
    // without effect.
    if (FindBuiltIn(module) || module == HandleOf(&program)) return TRUE;
    LoadedFile* file = FindFile(module);
    if (!file) return compat::Report(ERROR_MOD_NOT_FOUND);
    library = file->library;
    if (--file->references == 0) {
      modules().files.remove_if([&](const LoadedFile& other) { return &other == file; });
    }
  }
  // Runs for each successful call, not only for the last reference, because each load called
  // dlopen once. The library was noted above, as the entry may be gone by now.
  dlclose(library);
  return TRUE;
}

FARPROC GetProcAddress(HMODULE module, LPCSTR name) {
  using namespace compat;
  FARPROC address = nullptr;
  {
    std::lock_guard guard(modules().lock);
    if (const BuiltInModule* built_in = FindBuiltIn(module)) {
      address = built_in->Find(name);
    } else if (const LoadedFile* file = FindFile(module);
               file && reinterpret_cast<uintptr_t>(name) > 0xFFFF) {
      // Files are searched by name only; an ordinal ends in ERROR_PROC_NOT_FOUND.
      address = reinterpret_cast<FARPROC>(dlsym(file->library, name));
    }
  }
  if (!address) SetLastError(ERROR_PROC_NOT_FOUND);
  return address;
}

HMODULE GetModuleHandleW(LPCWSTR name) {
  using namespace compat;
  if (!name) return HandleOf(&program);
  // Finds built-in modules only, not files that were loaded by path.
  const HMODULE module = FindSystemModule(ToUtf8(name));
  if (!module) SetLastError(ERROR_MOD_NOT_FOUND);
  return module;
}

DWORD GetModuleFileNameW(HMODULE module, LPWSTR path, DWORD size) {
  using namespace compat;
  std::u16string found;
  if (!module || module == HandleOf(&program)) {
    found = ProgramPath();
  } else {
    std::lock_guard guard(modules().lock);
    if (const LoadedFile* file = FindFile(module)) found = ToUtf16(file->path);
  }
  // Also the case for built-in modules, which have no file.
  if (found.empty()) {
    SetLastError(ERROR_MOD_NOT_FOUND);
    return 0;
  }
  if (size == 0) {
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return 0;
  }
  // Leaves room for the zero. With a size of 5, a longer path gives 4 units and a zero, and the
  // call returns 5.
  const size_t length = found.copy(path, size - 1);
  path[length] = 0;
  if (length == found.size()) return static_cast<DWORD>(length);
  SetLastError(ERROR_INSUFFICIENT_BUFFER);  // the path was cut
  return size;
}

// The text belongs to the process and must not be freed.
int _get_wpgmptr(WCHAR** path) {
  *path = const_cast<WCHAR*>(compat::ProgramPath().c_str());
  return 0;
}
