/*
 * Keeps a table of names shared by the whole process, where an atom is an index into the table
 * plus 0xC000. Adding a known name only raises its count. An entry whose count falls to 0 stays in
 * place, so the other atoms keep their meaning, and its slot can be reused. One lock guards all of
 * it.
 */
#include <errhandlingapi.h>
#include <winbase.h>
#include <winerror.h>

#include <mutex>
#include <string>
#include <vector>

#include "kernel/files/host_path.h"

namespace {

constexpr size_t kFirstAtom = 0xC000;
constexpr size_t kMostAtoms = 0x4000;

struct Entry {
  std::u16string name;
  unsigned references;
};

std::mutex lock;
std::vector<Entry>& entries() {
  static auto& instance = *new std::vector<Entry>;
  return instance;
}

}  // namespace

ATOM GlobalAddAtomW(LPCWSTR name) {
  std::lock_guard guard(lock);
  auto& all = entries();
  size_t place = all.size();
  for (size_t i = 0; i < all.size(); ++i) {
    if (all[i].references == 0) {
      // The search goes on after a free slot, since the name may still stand further back.
      place = i;
    } else if (compat::CompareNames(all[i].name, name) == 0) {
      ++all[i].references;
      return static_cast<ATOM>(kFirstAtom + i);
    }
  }
  if (place == kMostAtoms) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return 0;
  }
  if (place == all.size()) all.emplace_back();
  all[place] = {name, 1};
  return static_cast<ATOM>(kFirstAtom + place);
}

// Returns 0 for success.
ATOM GlobalDeleteAtom(ATOM atom) {
  std::lock_guard guard(lock);
  // An atom below 0xC000 wraps round to a huge index and fails the range check below.
  const size_t place = atom - kFirstAtom;
  if (place >= entries().size() || entries()[place].references == 0) {
    SetLastError(ERROR_INVALID_HANDLE);
    return atom;
  }
  --entries()[place].references;
  return 0;
}
