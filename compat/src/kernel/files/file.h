// An open file or folder. The host keeps its position.
#pragma once

#include <cstdint>
#include <optional>

#include "kernel/handles.h"

namespace compat {

class File : public KernelObject {
 public:
  // Takes the descriptor over.
  File(int descriptor, bool can_read, bool can_write)
      : descriptor_(descriptor), can_read_(can_read), can_write_(can_write) {}
  ~File() override;

  int descriptor() const { return descriptor_; }
  bool can_read() const { return can_read_; }
  bool can_write() const { return can_write_; }
  std::optional<uint64_t> Size() const;

 private:
  int descriptor_;
  bool can_read_;
  bool can_write_;
};

}  // namespace compat
