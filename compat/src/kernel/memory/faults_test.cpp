/*
 * Provokes real faults and checks what handlers are told, what they can change and how the process
 * dies when they decline. Most tests use FaultTest, which owns one page and at most one handler:
 * the test takes access away from the page, touches it, and the handler repairs the cause or moves
 * the instruction pointer before the thread goes on. The death tests let a child process crash and
 * match its message. The last two look at the alternate stacks on which handlers run in created
 * threads.
 */
#include <compat/crash.h>
#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <handleapi.h>
#include <memoryapi.h>
#include <processthreadsapi.h>
#include <pthread.h>
#include <signal.h>
#include <synchapi.h>
#include <sys/mman.h>
#include <unistd.h>
#include <winerror.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

namespace {

constexpr size_t kPage = 4096;

// Handlers are plain functions, so the test's own is kept here while it runs.
std::function<LONG(EXCEPTION_POINTERS*)> on_exception;
LONG CallTest(EXCEPTION_POINTERS* pointers) {
  return on_exception(pointers);
}

// The page starts out readable and writable and filled with 0x5A, so a test can tell whether a
// resumed read really got the page's content.
class FaultTest : public testing::Test {
 protected:
  FaultTest()
      : page_(static_cast<char*>(
            VirtualAlloc(nullptr, kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE))) {
    std::memset(page_, 0x5A, kPage);
  }
  ~FaultTest() override {
    // The handler goes before the page does, and a result of 1 also shows that it was still
    // registered.
    if (registration_) {
      EXPECT_EQ(RemoveVectoredExceptionHandler(registration_), 1u);
    }
    VirtualFree(page_, 0, MEM_RELEASE);
  }

  // Call it once per test, since the destructor removes only the registration kept last. The
  // function is stored first because CallTest may need it as soon as it is registered.
  void Handle(std::function<LONG(EXCEPTION_POINTERS*)> handler) {
    on_exception = std::move(handler);
    registration_ = AddVectoredExceptionHandler(1, CallTest);
  }
  void Protect(DWORD protect) {
    DWORD old;
    ASSERT_TRUE(VirtualProtect(page_, kPage, protect, &old));
  }
  LONG OpenPage(const EXCEPTION_POINTERS* pointers) {
    // Copied, since the record lives in the frame of the signal handler and is gone once the
    // thread continues.
    record_ = *pointers->ExceptionRecord;
    // The faulting instruction runs again after the handler, so without access it would fault
    // forever.
    Protect(PAGE_READWRITE);
    return EXCEPTION_CONTINUE_EXECUTION;
  }

  char* page_;
  PVOID registration_ = nullptr;
  EXCEPTION_RECORD record_ = {};
};

TEST_F(FaultTest, TellsWhatWasDoneWhere) {
  Handle([&](EXCEPTION_POINTERS* pointers) { return OpenPage(pointers); });
  volatile char* const bytes = page_;
  Protect(PAGE_READONLY);
  // An arbitrary value that must survive the signal, although the handler makes system calls in
  // between.
  errno = 1234;
  bytes[5] = 7;
  EXPECT_EQ(errno, 1234);
  EXPECT_EQ(record_.ExceptionCode, EXCEPTION_ACCESS_VIOLATION);
  EXPECT_EQ(record_.ExceptionInformation[0], 1u);
  EXPECT_EQ(record_.ExceptionInformation[1], reinterpret_cast<uintptr_t>(page_ + 5));
  EXPECT_EQ(bytes[5], 7);

  // The write before has left the page open, so it is closed again to provoke a read this time.
  Protect(PAGE_NOACCESS);
  EXPECT_EQ(bytes[6], 0x5A);
  EXPECT_EQ(record_.ExceptionInformation[0], 0u);
  EXPECT_EQ(record_.ExceptionInformation[1], reinterpret_cast<uintptr_t>(page_ + 6));
}

TEST_F(FaultTest, TellsAnExecutionFromARead) {
  Handle([&](EXCEPTION_POINTERS* pointers) {
    record_ = *pointers->ExceptionRecord;
    CONTEXT* context = pointers->ContextRecord;
    // The call has already pushed its return address when fetching the first instruction of the
    // page fails. Taking that address off the stack does what a ret would have done.
    context->Rip = *reinterpret_cast<DWORD64*>(context->Rsp);  // return from the call
    context->Rsp += 8;
    return EXCEPTION_CONTINUE_EXECUTION;
  });
  // The page may be read but not executed, so only the instruction fetch can fault.
  reinterpret_cast<void (*)()>(page_)();
  EXPECT_EQ(record_.ExceptionInformation[0], 8u);
  EXPECT_EQ(record_.ExceptionInformation[1], reinterpret_cast<uintptr_t>(page_));
}

TEST_F(FaultTest, GoesOnWithTheRegistersThatTheHandlerLeaves) {
  Handle([&](EXCEPTION_POINTERS* pointers) {
    CONTEXT* context = pointers->ContextRecord;
    EXPECT_EQ(context->R12, 0x1122334455667788u);
    EXPECT_EQ(context->Xmm[3].Low, 0x1122334455667788u);
    // The page stays closed, so the load can only be passed by stepping over it. The value for R9
    // then comes from the handler and not from memory.
    context->Rip += 3;  // the length of the load below
    context->R9 = 0xABCDEF;
    context->Xmm[3].High = 42;
    return EXCEPTION_CONTINUE_EXECUTION;
  });
  Protect(PAGE_NOACCESS);
  uint64_t general;
  M128A vector;
  asm volatile(
      "movabs $0x1122334455667788, %%r12\n"
      "movq %%r12, %%xmm3\n"
      "mov %2, %%rdi\n"
      ".byte 0x44, 0x8B, 0x0F\n"  // mov (%rdi), %r9d
      "mov %%r9, %0\n"
      "movdqa %%xmm3, %1\n"
      : "=r"(general), "=m"(vector)
      : "r"(page_)
      : "rdi", "r9", "r12", "xmm3", "memory");
  EXPECT_EQ(general, 0xABCDEFu);
  EXPECT_EQ(vector.Low, 0x1122334455667788u);
  // The low half is still what the code put there and the high half is the handler's, so the
  // vector registers went both ways.
  EXPECT_EQ(vector.High, 42);
}

TEST_F(FaultTest, NamesOtherFaults) {
  std::vector<DWORD> codes;
  codes.reserve(2);  // a handler runs inside a signal
  Handle([&](EXCEPTION_POINTERS* pointers) {
    codes.push_back(pointers->ExceptionRecord->ExceptionCode);
    pointers->ContextRecord->Rip += 2;  // both instructions below are that long
    return EXCEPTION_CONTINUE_EXECUTION;
  });
  asm volatile("ud2");
  // The divisor in ecx is cleared first, which makes the second instruction raise the divide
  // error.
  asm volatile("xor %%ecx, %%ecx; xor %%edx, %%edx; .byte 0xF7, 0xF1" ::: "eax", "ecx", "edx");
  EXPECT_EQ(codes,
            (std::vector<DWORD>{EXCEPTION_ILLEGAL_INSTRUCTION, EXCEPTION_INT_DIVIDE_BY_ZERO}));
}

TEST_F(FaultTest, ReportsAPageThatItsFileNoLongerHas) {
  // A new file is empty, so the page mapped below has nothing behind it and touching it raises
  // SIGBUS.
  const int file = memfd_create("", MFD_CLOEXEC);
  char* const view =
      static_cast<char*>(mmap(nullptr, kPage, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
  Handle([&](EXCEPTION_POINTERS* pointers) {
    record_ = *pointers->ExceptionRecord;
    // Growing the file to one page puts something behind the address, and the repeated write
    // succeeds.
    EXPECT_EQ(ftruncate(file, kPage), 0);
    return EXCEPTION_CONTINUE_EXECUTION;
  });
  *static_cast<volatile char*>(view) = 1;
  EXPECT_EQ(record_.ExceptionCode, EXCEPTION_IN_PAGE_ERROR);
  EXPECT_EQ(record_.ExceptionInformation[1], reinterpret_cast<uintptr_t>(view));
  munmap(view, kPage);
  close(file);
}

TEST_F(FaultTest, GuardPagesWarnOnce) {
  int alarms = 0;
  Handle([&](EXCEPTION_POINTERS* pointers) {
    EXPECT_EQ(pointers->ExceptionRecord->ExceptionCode, EXCEPTION_GUARD_PAGE);
    ++alarms;
    return EXCEPTION_CONTINUE_EXECUTION;
  });
  Protect(PAGE_READWRITE | PAGE_GUARD);
  *static_cast<volatile char*>(page_) = 1;
  *static_cast<volatile char*>(page_) = 2;
  // The handler did not touch the protection. The first write set off the guard and lifted it, so
  // its repetition and the second write both went through.
  EXPECT_EQ(alarms, 1);
}

std::vector<int> order;
LONG First(EXCEPTION_POINTERS*) {
  order.push_back(1);
  return EXCEPTION_CONTINUE_SEARCH;
}
LONG Second(EXCEPTION_POINTERS*) {
  order.push_back(2);
  return EXCEPTION_CONTINUE_SEARCH;
}
LONG Last(EXCEPTION_POINTERS* pointers) {
  // Records the second argument of RaiseException instead of a fixed number, which shows that the
  // arguments arrive.
  order.push_back(static_cast<int>(pointers->ExceptionRecord->ExceptionInformation[1]));
  return EXCEPTION_CONTINUE_EXECUTION;
}

TEST(VectoredHandlers, RunInTheirOrderUntilOneClaimsTheException) {
  const PVOID second = AddVectoredExceptionHandler(0, Second);
  const PVOID last = AddVectoredExceptionHandler(0, Last);
  // Added last but put in front: the list goes from second, last to first, second, last, hence 1,
  // 2, 3 below.
  const PVOID first = AddVectoredExceptionHandler(1, First);
  const ULONG_PTR arguments[] = {0, 3};
  RaiseException(0x1234, 0, 2, arguments);
  EXPECT_EQ(order, (std::vector<int>{1, 2, 3}));

  EXPECT_EQ(RemoveVectoredExceptionHandler(second), 1u);
  // The handle is used up, and a second removal must say so rather than hit another handler.
  EXPECT_EQ(RemoveVectoredExceptionHandler(second), 0u);
  order.clear();
  RaiseException(0x1234, 0, 2, arguments);
  EXPECT_EQ(order, (std::vector<int>{1, 3}));
  RemoveVectoredExceptionHandler(first);
  RemoveVectoredExceptionHandler(last);
}

using FaultDeathTest = FaultTest;

TEST_F(FaultDeathTest, UnclaimedExceptionsEndTheProcess) {
  Handle([](EXCEPTION_POINTERS*) { return EXCEPTION_CONTINUE_SEARCH; });
  const auto write = [&](DWORD protect) {
    Protect(protect);
    *static_cast<volatile char*>(page_) = 1;
  };
  EXPECT_DEATH(write(PAGE_READONLY),
               "crashed: a write to address 0x[0-9a-f]+ in thread \"compat_kernel");
  const auto read_with_a_name = [&] {
    // Longer than the 15 characters that the system keeps of a thread's name, so the full text in
    // the message can only come from Thread::CurrentName. The pattern below has dots for the
    // parentheses, which mean something else in a regular expression.
    SetThreadDescription(GetCurrentThread(), u"Loader of textures (F8000028)");
    Protect(PAGE_NOACCESS);
    return *static_cast<volatile char*>(page_);
  };
  EXPECT_DEATH(read_with_a_name(), "a read of .* in thread \"Loader of textures .F8000028.\"");
  EXPECT_DEATH(reinterpret_cast<void (*)()>(page_)(), "an attempt to execute address");
  // The guard is lifted by the time nobody claims the fault, so simply repeating the write would
  // succeed and the child would live on.
  EXPECT_DEATH(write(PAGE_READWRITE | PAGE_GUARD), "");
  EXPECT_DEATH(RaiseException(0xE0000001, 0, 0, nullptr), "");
  // A sent signal has no exception record and no crash line, but it must still end the process.
  EXPECT_DEATH(kill(getpid(), SIGSEGV), "");
}

// Needs much more stack than there is.
int Recurse(int depth) {
  // Each frame is smaller than a page, so the recursion cannot leap over the end of the stack.
  // Using the array after the call keeps it from becoming a loop.
  volatile char frame[1000];
  frame[0] = static_cast<char>(depth);
  return depth == 0 ? 0 : Recurse(depth - 1) + frame[0];
}

TEST_F(FaultDeathTest, NamesAStackThatIsFull) {
  Handle([](EXCEPTION_POINTERS*) { return EXCEPTION_CONTINUE_SEARCH; });
  const auto overflow = [] {
    // With its own stack full, the thread has no room left for the signal handler, so it needs
    // this one.
    static char alternate[65536];
    const stack_t stack{alternate, 0, sizeof alternate};
    sigaltstack(&stack, nullptr);
    Recurse(100'000'000);
  };
  EXPECT_DEATH(overflow(), "crashed: a stack overflow at address 0x");
}

#ifndef __SANITIZE_THREAD__  // which lets no handler see a fault of its own
[[gnu::noipa]] void WriteTo(uintptr_t address) {
  *reinterpret_cast<volatile char*>(address) = 1;
}

TEST_F(FaultDeathTest, TellsTheReporterWhichMayCrashItself) {
  Handle([](EXCEPTION_POINTERS*) { return EXCEPTION_CONTINUE_SEARCH; });
  const auto crash = [&] {
    compat::SetCrashReporter([](std::string_view line, const EXCEPTION_RECORD& record) {
      fprintf(stderr, "reported: %s|%d|", std::string(line).c_str(),
              record.ExceptionCode == EXCEPTION_ACCESS_VIOLATION);
      // A second fault inside the reporter. Its line must appear, but no second "reported:" may
      // come before it.
      WriteTo(0x20);
    });
    WriteTo(0x10);
  };
  EXPECT_DEATH(crash(),
               "reported: The program has crashed: a write to address 0x10 in thread .*\\.\\|1\\|"
               "The program has crashed: a write to address 0x20 in");
}
#endif

TEST_F(FaultTest, HandlersHaveALargeStackOfTheirOwn) {
  Handle([&](EXCEPTION_POINTERS* pointers) {
    volatile char deep[900 * 1024];
    // Touches the whole array of 900 KiB, so a smaller stack would fault here.
    for (size_t i = 0; i < sizeof deep; i += 64) deep[i] = 0;
    stack_t stack;
    sigaltstack(nullptr, &stack);
    // The array begins above the lower end of the alternate stack, so it fits completely.
    EXPECT_GT(const_cast<char*>(deep), static_cast<char*>(stack.ss_sp));
    return OpenPage(pointers);
  });
  Protect(PAGE_READONLY);
  const auto write = [](LPVOID page) -> DWORD {
    *static_cast<volatile char*>(page) = 0x5B;
    return 0;
  };
  const HANDLE thread = CreateThread(nullptr, 0, write, page_, 0, nullptr);
  WaitForSingleObject(thread, INFINITE);
  CloseHandle(thread);
  EXPECT_EQ(page_[0], 0x5B);
}

// A sparse frame may leap far beyond the end.
TEST(SignalStack, HasAsMuchAgainBelowItThatNobodyCanUse) {
  const auto probe = [](LPVOID) -> DWORD {
    stack_t stack;
    sigaltstack(nullptr, &stack);
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    EXPECT_GE(stack.ss_size, 1u << 20);
    // For a stack of 1 MiB this checks the 256 pages below it and stops at the first failure.
    for (size_t below = kPage; below <= stack.ss_size && !testing::Test::HasFailure();
         below += kPage) {
      char* const page = static_cast<char*>(stack.ss_sp) - below;
      unsigned char is_resident;
      // mincore fails for addresses where nothing is mapped, so success means that the range is
      // taken.
      EXPECT_EQ(mincore(page, kPage, &is_resident), 0) << "free for others: " << below;
      // The kernel reads the page on behalf of write and returns an error when it may not, where a
      // direct access would raise a signal. Together with mincore this shows memory that is
      // reserved but closed.
      EXPECT_EQ(write(ends[1], page, 1), -1) << "in use: " << below;
    }
    for (const int end : ends) close(end);
    return 0;
  };
  const HANDLE thread = CreateThread(nullptr, 0, probe, nullptr, 0, nullptr);
  WaitForSingleObject(thread, INFINITE);
  CloseHandle(thread);
}

}  // namespace
