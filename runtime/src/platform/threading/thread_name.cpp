/*
 * Gives a thread a name that debuggers and other tools can show. The name goes to
 * SetThreadDescription where the system has it and, while a debugger is attached, also out as an
 * exception whose arguments carry it. Neither route depends on the other.
 */
#include <orvane/platform/thread.h>
#include <windows.h>

#include <string>

namespace orvane::thread {
namespace {

constexpr DWORD kThreadNameException = 0x406D1388;

// What a debugger reads out of the exception's arguments.
struct ThreadNameRecord {
  DWORD type = 0x1000;
  const char* name;
  DWORD thread_id;
  DWORD flags = 0;
};
// RaiseException takes the record as an array of pointer-sized arguments: type with its padding,
// name, then thread_id and flags together. On a 64-bit target that is 8 + 8 + 8 bytes, the three
// arguments passed below.
static_assert(sizeof(ThreadNameRecord) == 3 * sizeof(ULONG_PTR));

void AnnounceToDebugger(HANDLE thread, const std::string& name) {
  const ThreadNameRecord record{.name = name.c_str(), .thread_id = GetThreadId(thread)};
  // For debuggers that pass it on: nobody else is to see it.
  const PVOID guard = AddVectoredExceptionHandler(0, [](EXCEPTION_POINTERS* exception) -> LONG {
    return exception->ExceptionRecord->ExceptionCode == kThreadNameException
               ? EXCEPTION_CONTINUE_EXECUTION
               : EXCEPTION_CONTINUE_SEARCH;
  });
  // Flags of 0 make the exception continuable, so that execution can resume here and go on to
  // remove the handler.
  RaiseException(kThreadNameException, 0, 3, reinterpret_cast<const ULONG_PTR*>(&record));
  RemoveVectoredExceptionHandler(guard);
}

std::u16string ToUtf16(std::string_view text) {
  const int size = static_cast<int>(text.size());
  // MultiByteToWideChar treats a size of 0 as an error.
  if (size == 0) return {};
  // Without a buffer the call only measures: the two bytes of "é" give a length of 1.
  const int length = MultiByteToWideChar(CP_UTF8, 0, text.data(), size, nullptr, 0);
  std::u16string wide(static_cast<size_t>(length), u'\0');
  MultiByteToWideChar(CP_UTF8, 0, text.data(), size, wide.data(), length);
  return wide;
}

}  // namespace

void SetThreadName(void* native_handle, std::string_view name) {
  using Function = HRESULT (*)(HANDLE thread, LPCWSTR description);
  const auto set_description = reinterpret_cast<Function>(
      GetProcAddress(GetModuleHandleW(u"kernel32.dll"), "SetThreadDescription"));
  // Looked up at run time, so a system without the function just skips this step. The temporary
  // string lives until the call returns.
  if (set_description) set_description(native_handle, ToUtf16(name).c_str());
  if (IsDebuggerPresent()) AnnounceToDebugger(native_handle, std::string(name));
}

void SetCurrentThreadName(std::string_view name) {
  SetThreadName(GetCurrentThread(), name);
}

}  // namespace orvane::thread
