// Faults of the host processor that are part of normal operation: guest code reaches devices and
// watched pages with plain loads and stores. Installed handlers are offered such a fault on the
// thread that it happened on, may change its registers and let it go on.
#pragma once

#include <cstdint>

struct EXCEPTION_POINTERS;

namespace orvane {

struct HostThreadContext {
  struct alignas(16) Vector {
    uint64_t low;
    uint64_t high;
  };

  uint64_t rip;
  uint32_t eflags;
  // rax, rcx, rdx, rbx, rsp, rbp, rsi, rdi, r8 to r15: the processor's own numbers.
  uint64_t int_registers[16];
  Vector xmm_registers[16];
};

struct HostException {
  enum class Code : uint32_t { kAccessViolation = 1, kIllegalInstruction = 2 };
  enum class AccessViolationOperation : uint32_t { kUnknown, kRead, kWrite };

  Code code;
  HostThreadContext* thread_context;
  // A register that a handler changes is written back only when its bit is set; rip and eflags
  // always are.
  uint16_t modified_int_registers;
  uint16_t modified_xmm_registers;
  uint64_t fault_address;
  AccessViolationOperation access_violation_operation;
};

class ExceptionHandler {
 public:
  // True when the fault is dealt with and the thread may go on.
  using Handler = bool (*)(HostException* exception, void* data);
  static constexpr int kMaxHandlers = 8;

  // Handlers are asked in the order of their installation; one too many is dropped. Only while no
  // guest code runs: faults read the list without a lock.
  static void Install(Handler handler, void* data);
  static void Uninstall(Handler handler, void* data);

  static int32_t VectoredHandler(EXCEPTION_POINTERS* pointers);
};

// The last exception that CaptureHostException took on the calling thread.
struct HostExceptionRecord {
  uint32_t code;
  uint64_t information[2];
};
HostExceptionRecord* GetThreadExceptionRecord();

// The filter of a guarded call: takes processor faults, leaves everything else to search on. The
// pointers may be null.
int32_t CaptureHostException(uint32_t code, const EXCEPTION_POINTERS* pointers);
[[noreturn]] void RethrowCapturedException();

// A word of the calling thread. A guest thread starts with 0.
uint32_t* GetThreadFaultState();

}  // namespace orvane
