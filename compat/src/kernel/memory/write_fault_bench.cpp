// The first write to a protected page: through a registered handler that opens it, and through a
// bare signal handler that does nothing but mprotect. The first may take 1.3 times as long.
#include <benchmark/benchmark.h>
#include <errhandlingapi.h>
#include <memoryapi.h>
#include <signal.h>
#include <sys/mman.h>

#include <cstdint>

namespace {

constexpr size_t kPage = 4096;
constexpr size_t kPages = 131072;  // as many as the largest views of guest memory have

void* PageOf(uintptr_t address) {
  return reinterpret_cast<void*>(address & ~(kPage - 1));
}

LONG OpenPage(EXCEPTION_POINTERS* pointers) {
  const EXCEPTION_RECORD& record = *pointers->ExceptionRecord;
  void* const page = PageOf(record.ExceptionInformation[1]);
  MEMORY_BASIC_INFORMATION information;  // guest memory asks first whether it is still closed
  VirtualQuery(page, &information, sizeof information);
  DWORD old;
  const bool opened =
      information.Protect == PAGE_READONLY && VirtualProtect(page, kPage, PAGE_READWRITE, &old);
  return opened ? EXCEPTION_CONTINUE_EXECUTION : EXCEPTION_CONTINUE_SEARCH;
}

void BM_WriteFaultThroughHandler(benchmark::State& state) {
  auto* const memory = static_cast<volatile char*>(
      VirtualAlloc(nullptr, kPages * kPage, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
  volatile char* const page = memory + kPages / 2 * kPage;
  *page = 1;
  const PVOID handler = AddVectoredExceptionHandler(1, OpenPage);
  for (auto _ : state) {
    DWORD old;
    VirtualProtect(const_cast<char*>(page), kPage, PAGE_READONLY, &old);
    *page = 2;
  }
  RemoveVectoredExceptionHandler(handler);
  VirtualFree(const_cast<char*>(memory), 0, MEM_RELEASE);
}

void OnSignal(int, siginfo_t* info, void*) {
  mprotect(PageOf(reinterpret_cast<uintptr_t>(info->si_addr)), kPage, PROT_READ | PROT_WRITE);
}

void BM_WriteFaultBare(benchmark::State& state) {
  auto* const memory = static_cast<volatile char*>(
      mmap(nullptr, kPages * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  volatile char* const page = memory + kPages / 2 * kPage;
  *page = 1;
  struct sigaction action = {}, earlier;
  action.sa_sigaction = OnSignal;
  action.sa_flags = SA_SIGINFO | SA_NODEFER;
  sigaction(SIGSEGV, &action, &earlier);
  for (auto _ : state) {
    mprotect(const_cast<char*>(page), kPage, PROT_READ);
    *page = 2;
  }
  sigaction(SIGSEGV, &earlier, nullptr);
  munmap(const_cast<char*>(memory), kPages * kPage);
}

BENCHMARK(BM_WriteFaultBare);
BENCHMARK(BM_WriteFaultThroughHandler);

}  // namespace
