#include <orvane/platform/mutant.h>

#include "platform/win32_handle.h"

namespace orvane::thread {
namespace {

class Win32Mutant final : public Win32Handle<Mutant> {
 public:
  using Win32Handle::Win32Handle;

  bool Release() override { return ReleaseMutex(handle_); }
};

}  // namespace

std::unique_ptr<Mutant> Mutant::Create(bool initial_owner) {
  return Own<Win32Mutant>(CreateMutexA(nullptr, initial_owner, nullptr),
                          "static orvane::thread::Mutant::Create");
}

}  // namespace orvane::thread
