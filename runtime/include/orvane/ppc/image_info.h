// What a translated game hands to the runtime: where its code and image lie, and which host
// function runs each guest function.
#pragma once

#include <orvane/ppc/context.h>

#include <cstdint>

namespace orvane::system {
class KernelState;
}

struct FuncMapping {
  uint64_t guest_address;  // only the low 32 bits count
  PPCFunc* host_function;  // may be null: then it is not registered
};

struct PPCImageInfo {
  uint32_t code_base = 0;
  uint32_t code_size = 0;
  uint32_t image_base = 0;
  uint32_t image_size = 0;               // the guest function table follows directly
  FuncMapping* func_mappings = nullptr;  // ascending, ended by guest address 0
  bool use_crt_heap = false;             // set up the heap of the game's C run-time library
  void (*post_setup_hook)(orvane::system::KernelState*) = nullptr;  // before the game is loaded
};
