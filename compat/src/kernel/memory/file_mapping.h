// What views show: a file, or memory of no file. Commits belong to the mapping: a page committed
// through one view can be used through the others as well, each with its own access.
#pragma once

#include <winnt.h>

#include <cstdint>
#include <vector>

#include "kernel/handles.h"
#include "region.h"

namespace compat {

class FileMapping : public KernelObject {
 public:
  enum class Pages { kCommitted, kReserved };

  // Takes the descriptor over.
  FileMapping(int descriptor, uint64_t size, DWORD protect, Pages pages);
  ~FileMapping() override;

  int descriptor() const { return descriptor_; }
  uint64_t size() const { return size_; }
  DWORD protect() const { return protect_; }
  // Whether pages are committed one by one, rather than all from the start.
  bool commits_pages() const { return !committed_.empty(); }

  // These are guarded by the lock of the address space.

  // Opens in the new view what is committed already.
  bool AddView(Region* view);
  void RemoveView(Region* view);
  // Commits pages of the view, or changes those that are committed: all of them or none.
  bool Commit(Region* through, size_t first, size_t count, PageState state);

 private:
  // Calls the function with the first page and the number of pages of each run that is (not)
  // committed, until it returns false. Pages are counted from the start of the mapping.
  template <typename Function>
  bool ForEachRun(bool committed, size_t first, size_t end, Function function);

  int descriptor_;
  uint64_t size_;
  DWORD protect_;
  std::vector<uint8_t> committed_;  // one flag per page; empty when all are
  std::vector<Region*> views_;
};

}  // namespace compat
