#include <gtest/gtest.h>
#include <orvane/platform/exception_handler.h>
#include <orvane/platform/host_memory.h>
#include <windows.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <string>

namespace orvane {
namespace {

using Operation = HostException::AccessViolationOperation;
using Function = std::function<bool(HostException*)>;

bool Call(HostException* exception, void* function) {
  return (*static_cast<Function*>(function))(exception);
}

class ExceptionHandlerTest : public testing::Test {
 protected:
  ExceptionHandlerTest()
      : page_(static_cast<uint8_t*>(memory::AllocFixed(nullptr, 4096,
                                                       memory::AllocationType::kReserveCommit,
                                                       memory::PageAccess::kReadWrite))) {}
  ~ExceptionHandlerTest() override {
    ExceptionHandler::Uninstall(Call, &handler_);
    memory::DeallocFixed(page_, 0, memory::DeallocationType::kRelease);
  }
  void Handle(Function function) {
    handler_ = std::move(function);
    ExceptionHandler::Install(Call, &handler_);
  }
  void Protect(memory::PageAccess access) { ASSERT_TRUE(memory::Protect(page_, 4096, access)); }

  Function handler_;
  uint8_t* page_;
};

TEST_F(ExceptionHandlerTest, TellsAddressAndOperation) {
  HostException seen = {};
  Handle([&](HostException* exception) {
    seen = *exception;
    return memory::Protect(page_, 4096, memory::PageAccess::kReadWrite);
  });
  Protect(memory::PageAccess::kReadOnly);
  static_cast<volatile uint8_t*>(page_)[9] = 1;
  std::atomic_signal_fence(std::memory_order_seq_cst);  // the compiler knows of no handler
  EXPECT_EQ(seen.code, HostException::Code::kAccessViolation);
  EXPECT_EQ(seen.fault_address, reinterpret_cast<uint64_t>(page_ + 9));
  EXPECT_EQ(seen.access_violation_operation, Operation::kWrite);

  Protect(memory::PageAccess::kNoAccess);
  EXPECT_EQ(static_cast<volatile uint8_t*>(page_)[9], 1);
  std::atomic_signal_fence(std::memory_order_seq_cst);
  EXPECT_EQ(seen.access_violation_operation, Operation::kRead);

  Handle([&](HostException* exception) {  // the first one is asked first
    ADD_FAILURE() << exception->fault_address;
    return false;
  });
  ExceptionHandler::Uninstall(Call, &handler_);
}

TEST_F(ExceptionHandlerTest, WritesBackOnlyTheRegistersThatAreMarked) {
  Handle([](HostException* exception) {
    HostThreadContext* context = exception->thread_context;
    context->rip += 2;  // the length of the load below
    context->int_registers[0] = 0xABCDEF;
    context->int_registers[3] = 1;  // rbx keeps what it has
    context->xmm_registers[2].high = 7;
    context->xmm_registers[3].high = 7;
    exception->modified_int_registers = 1 << 0;
    exception->modified_xmm_registers = 1 << 3;
    return true;
  });
  Protect(memory::PageAccess::kNoAccess);
  uint64_t rax, rbx;
  HostThreadContext::Vector xmm2, xmm3;
  asm volatile(
      "mov $55, %%ebx\n"
      "pxor %%xmm2, %%xmm2\n"
      "pxor %%xmm3, %%xmm3\n"
      ".byte 0x8B, 0x07\n"  // mov (%rdi), %eax
      "movdqa %%xmm2, %2\n"
      "movdqa %%xmm3, %3\n"
      : "=&a"(rax), "=&b"(rbx), "=m"(xmm2), "=m"(xmm3)
      : "D"(page_)
      : "xmm2", "xmm3", "memory");
  EXPECT_EQ(rax, 0xABCDEFu);
  EXPECT_EQ(rbx, 55u);
  EXPECT_EQ(xmm2.high, 0u);
  EXPECT_EQ(xmm3.high, 7u);
}

TEST_F(ExceptionHandlerTest, OffersOnlyTheFaultsThatHandlersKnow) {
  int offered = 0;
  HostException seen = {};
  Handle([&](HostException* exception) {
    seen = *exception;
    ++offered;
    return true;
  });
  const PVOID rest = AddVectoredExceptionHandler(
      0, [](EXCEPTION_POINTERS*) -> LONG { return EXCEPTION_CONTINUE_EXECUTION; });
  const ULONG_PTR execution[] = {8, 0x1234};
  RaiseException(EXCEPTION_INT_DIVIDE_BY_ZERO, 0, 0, nullptr);
  RaiseException(0x80000003, 0, 0, nullptr);  // a breakpoint
  RaiseException(0x406D1388, 0, 0, nullptr);
  EXPECT_EQ(offered, 0);
  RaiseException(EXCEPTION_ACCESS_VIOLATION, 0, 2, execution);
  EXPECT_EQ(seen.access_violation_operation, Operation::kUnknown);
  RaiseException(EXCEPTION_ILLEGAL_INSTRUCTION, 0, 0, nullptr);
  EXPECT_EQ(seen.code, HostException::Code::kIllegalInstruction);
  EXPECT_EQ(seen.fault_address, 0u);
  EXPECT_EQ(offered, 2);
  RemoveVectoredExceptionHandler(rest);
}

TEST(ExceptionHandler, AsksUpToEightHandlersInOrder) {
  std::string asked;
  struct Entry {
    std::string* asked;
    char name;
    bool claims;
  };
  Entry entries[9];
  const ExceptionHandler::Handler handler = [](HostException*, void* data) {
    const auto* entry = static_cast<const Entry*>(data);
    *entry->asked += entry->name;
    return entry->claims;
  };
  const auto raise = [&] {
    asked.clear();
    RaiseException(EXCEPTION_ILLEGAL_INSTRUCTION, 0, 0, nullptr);
    return asked;
  };
  for (int i = 0; i < 9; ++i) {
    entries[i] = {&asked, static_cast<char>('0' + i), i >= 7};
    ExceptionHandler::Install(handler, &entries[i]);
  }
  EXPECT_EQ(raise(), "01234567");
  ExceptionHandler::Uninstall(handler, &entries[8]);  // was never taken in
  ExceptionHandler::Uninstall(handler, &entries[2]);
  EXPECT_EQ(raise(), "0134567");
  ExceptionHandler::Install(handler, &entries[2]);
  entries[7].claims = false;
  entries[2].claims = true;
  EXPECT_EQ(raise(), "01345672");
  for (int i = 0; i < 8; ++i) ExceptionHandler::Uninstall(handler, &entries[i]);
  EXPECT_DEATH(raise(), "") << "nobody is left to claim it";
}

TEST(CapturedException, TakesProcessorFaultsOnly) {
  HostExceptionRecord* const record = GetThreadExceptionRecord();
  *record = {};
  EXCEPTION_RECORD fault = {};
  fault.ExceptionInformation[0] = 1;
  fault.ExceptionInformation[1] = 0x1234;
  const EXCEPTION_POINTERS pointers = {&fault, nullptr};
  EXPECT_EQ(CaptureHostException(0xE06D7363, &pointers), EXCEPTION_CONTINUE_SEARCH);
  EXPECT_EQ(record->code, 0u);
  EXPECT_EQ(CaptureHostException(0xC0000006, &pointers), EXCEPTION_EXECUTE_HANDLER);
  EXPECT_EQ(CaptureHostException(0xC0000005, nullptr), EXCEPTION_EXECUTE_HANDLER);
  EXPECT_EQ(record->code, 0xC0000005u);
  EXPECT_EQ(record->information[1], 0x1234u) << "without pointers the words stay";

  const auto rethrow = [] {
    AddVectoredExceptionHandler(1, [](EXCEPTION_POINTERS* again) -> LONG {
      const EXCEPTION_RECORD& raised = *again->ExceptionRecord;
      const bool as_captured = raised.ExceptionCode == 0xC0000005 && raised.NumberParameters == 2 &&
                               raised.ExceptionInformation[1] == 0x1234 &&
                               raised.ExceptionFlags == EXCEPTION_NONCONTINUABLE;
      _exit(as_captured ? 42 : 43);
    });
    RethrowCapturedException();
  };
  EXPECT_EXIT(rethrow(), testing::ExitedWithCode(42), "");
}

}  // namespace
}  // namespace orvane
