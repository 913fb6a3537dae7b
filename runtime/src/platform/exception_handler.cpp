#include <orvane/platform/exception_handler.h>
#include <windows.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace orvane {
namespace {

struct Slot {
  ExceptionHandler::Handler handler;
  void* data;
  bool operator==(const Slot&) const = default;
};
Slot slots[ExceptionHandler::kMaxHandlers];  // the used ones come first
PVOID registration = nullptr;

constexpr DWORD kThreadNameException = 0x406D1388;  // only ever meant for a debugger

constexpr DWORD64 CONTEXT::*kIntRegisters[16] = {
    &CONTEXT::Rax, &CONTEXT::Rcx, &CONTEXT::Rdx, &CONTEXT::Rbx, &CONTEXT::Rsp, &CONTEXT::Rbp,
    &CONTEXT::Rsi, &CONTEXT::Rdi, &CONTEXT::R8,  &CONTEXT::R9,  &CONTEXT::R10, &CONTEXT::R11,
    &CONTEXT::R12, &CONTEXT::R13, &CONTEXT::R14, &CONTEXT::R15,
};

HostThreadContext Capture(const CONTEXT& from) {
  HostThreadContext context;
  context.rip = from.Rip;
  context.eflags = from.EFlags;
  for (int i = 0; i < 16; ++i) context.int_registers[i] = from.*kIntRegisters[i];
  static_assert(sizeof context.xmm_registers == sizeof from.Xmm);
  std::memcpy(context.xmm_registers, from.Xmm, sizeof from.Xmm);
  return context;
}

void WriteBack(const HostException& exception, CONTEXT* to) {
  const HostThreadContext& context = *exception.thread_context;
  to->Rip = context.rip;
  to->EFlags = context.eflags;
  for (int i = 0; i < 16; ++i) {
    if (exception.modified_int_registers & 1 << i) to->*kIntRegisters[i] = context.int_registers[i];
    if (exception.modified_xmm_registers & 1 << i) {
      std::memcpy(&to->Xmm[i], &context.xmm_registers[i], sizeof to->Xmm[i]);
    }
  }
}

// False for what no handler is asked about.
bool Describe(const EXCEPTION_RECORD& record, HostException* exception) {
  using Operation = HostException::AccessViolationOperation;
  switch (record.ExceptionCode) {
    case EXCEPTION_ACCESS_VIOLATION:
      exception->code = HostException::Code::kAccessViolation;
      exception->fault_address = record.ExceptionInformation[1];
      exception->access_violation_operation = record.ExceptionInformation[0] == 0 ? Operation::kRead
                                              : record.ExceptionInformation[0] == 1
                                                  ? Operation::kWrite
                                                  : Operation::kUnknown;
      return true;
    case EXCEPTION_ILLEGAL_INSTRUCTION:
      exception->code = HostException::Code::kIllegalInstruction;
      return true;
    default:
      return false;
  }
}

thread_local HostExceptionRecord captured_exception;
thread_local uint32_t fault_state;

}  // namespace

void ExceptionHandler::Install(Handler handler, void* data) {
  if (!registration) registration = AddVectoredExceptionHandler(1, VectoredHandler);
  const auto free = std::ranges::find(slots, Slot{});
  if (free != std::end(slots)) *free = {handler, data};
}

void ExceptionHandler::Uninstall(Handler handler, void* data) {
  const auto found = std::ranges::find(slots, Slot{handler, data});
  if (found == std::end(slots)) return;
  std::copy(found + 1, std::end(slots), found);
  slots[kMaxHandlers - 1] = {};
  if (slots[0] != Slot{}) return;
  RemoveVectoredExceptionHandler(registration);
  registration = nullptr;
}

int32_t ExceptionHandler::VectoredHandler(EXCEPTION_POINTERS* pointers) {
  const EXCEPTION_RECORD& record = *pointers->ExceptionRecord;
  if (record.ExceptionCode == kThreadNameException) return EXCEPTION_CONTINUE_SEARCH;
  HostException exception = {};
  if (!Describe(record, &exception)) return EXCEPTION_CONTINUE_SEARCH;
  HostThreadContext context = Capture(*pointers->ContextRecord);
  exception.thread_context = &context;
  for (const Slot& slot : slots) {
    if (!slot.handler) break;
    if (!slot.handler(&exception, slot.data)) continue;
    WriteBack(exception, pointers->ContextRecord);
    return EXCEPTION_CONTINUE_EXECUTION;
  }
  return EXCEPTION_CONTINUE_SEARCH;
}

HostExceptionRecord* GetThreadExceptionRecord() {
  return &captured_exception;
}

int32_t CaptureHostException(uint32_t code, const EXCEPTION_POINTERS* pointers) {
  switch (code) {
    case EXCEPTION_ACCESS_VIOLATION:
    case EXCEPTION_IN_PAGE_ERROR:
    case EXCEPTION_ILLEGAL_INSTRUCTION:
    case EXCEPTION_FLT_DIVIDE_BY_ZERO:
    case EXCEPTION_INT_DIVIDE_BY_ZERO:
    case EXCEPTION_STACK_OVERFLOW:
      break;
    default:
      return EXCEPTION_CONTINUE_SEARCH;
  }
  captured_exception.code = code;
  if (pointers && pointers->ExceptionRecord) {
    std::copy_n(pointers->ExceptionRecord->ExceptionInformation, 2, captured_exception.information);
  }
  return EXCEPTION_EXECUTE_HANDLER;
}

void RethrowCapturedException() {
  const HostExceptionRecord& record = captured_exception;
  const bool has_address =
      record.code == EXCEPTION_ACCESS_VIOLATION || record.code == EXCEPTION_IN_PAGE_ERROR;
  const ULONG_PTR information[2] = {record.information[0], record.information[1]};
  RaiseException(record.code, EXCEPTION_NONCONTINUABLE, has_address ? 2 : 0,
                 has_address ? information : nullptr);
  std::abort();  // nobody may let it go on
}

uint32_t* GetThreadFaultState() {
  return &fault_state;
}

}  // namespace orvane
