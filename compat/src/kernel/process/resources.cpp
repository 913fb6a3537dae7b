/*
 * Keeps one list of all Resource objects, which add themselves when constructed, and serves the
 * Windows resource calls from it. A find hands out the address of the matching object as the
 * handle, loading turns that into the address of its bytes, and locking returns it unchanged.
 * Nothing is copied or counted on the way.
 */
#include "resources.h"

#include <errhandlingapi.h>
#include <libloaderapi.h>
#include <winerror.h>
#include <winresource.h>

#include <string>
#include <vector>

#include "kernel/files/host_path.h"
#include "kernel/text.h"

namespace compat {
namespace {

std::vector<const Resource*>& resources() {
  // Made on first use, since static resources in other source files may register before the
  // statics of this one are set up.
  static auto& instance = *new std::vector<const Resource*>;
  return instance;
}

// "#101" names the number 101.
std::u16string Spell(LPCWSTR name) {
  // A number is passed as a pointer value below 65536 and must not be read as text.
  if (!IS_INTRESOURCE(name)) return name;
  return ToUtf16('#' + std::to_string(reinterpret_cast<ULONG_PTR>(name)));
}

bool IsSame(LPCWSTR a, LPCWSTR b) {
  return CompareNames(Spell(a), Spell(b)) == 0;
}

const Resource* ResourceOf(HRSRC handle) {
  return reinterpret_cast<const Resource*>(handle);
}

}  // namespace

Resource::Resource(LPCWSTR type, LPCWSTR name, const void* data, size_t size)
    : type_(type), name_(name), data_(data), size_(size) {
  resources().push_back(this);
}

bool Resource::Is(LPCWSTR type, LPCWSTR name) const {
  return IsSame(type_, type) && IsSame(name_, name);
}

}  // namespace compat

// Only the program itself has resources, whichever module is asked.
HRSRC FindResourceW(HMODULE, LPCWSTR name, LPCWSTR type) {
  for (const compat::Resource* resource : compat::resources()) {
    if (resource->Is(type, name)) {
      return reinterpret_cast<HRSRC>(const_cast<compat::Resource*>(resource));
    }
  }
  SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
  return nullptr;
}

HGLOBAL LoadResource(HMODULE, HRSRC resource) {
  return resource ? const_cast<void*>(compat::ResourceOf(resource)->data()) : nullptr;
}
LPVOID LockResource(HGLOBAL resource) {
  return resource;
}
DWORD SizeofResource(HMODULE, HRSRC resource) {
  return resource ? static_cast<DWORD>(compat::ResourceOf(resource)->size()) : 0;
}
