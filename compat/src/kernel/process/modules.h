// The system modules that this layer itself provides. An area registers its own before main:
//
//   const compat::BuiltInModule winmm("winmm.dll", {{"timeBeginPeriod", &timeBeginPeriod}});
//
// LoadLibraryW and GetModuleHandleW then find it under that name, GetProcAddress what it exports.
#pragma once

#include <minwindef.h>

#include <initializer_list>
#include <vector>

namespace compat {

struct ModuleExport {
  template <typename Result, typename... Arguments>
  ModuleExport(const char* name, Result (*function)(Arguments...), WORD ordinal = 0)
      : name(name), address(reinterpret_cast<FARPROC>(function)), ordinal(ordinal) {}

  const char* name;  // null when it has an ordinal only
  FARPROC address;
  WORD ordinal;
};

class BuiltInModule {
 public:
  BuiltInModule(const char* name, std::initializer_list<ModuleExport> exports);
  BuiltInModule(const BuiltInModule&) = delete;

  const char* name() const { return name_; }
  FARPROC Find(LPCSTR name_or_ordinal) const;

 private:
  const char* name_;
  std::vector<ModuleExport> exports_;
};

}  // namespace compat
