// Nearly all of this runs in a signal handler, on a thread that may hold any lock.
#include <compat/crash.h>
#include <compat/thread_control.h>
#include <fmt/format.h>
#include <orvane/core/fatal_error.h>
#include <orvane/system/crash_log.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/thread_state.h>

#include <algorithm>
#include <array>
#include <exception>
#include <optional>
#include <string_view>
#include <utility>

namespace orvane::system {
namespace {

// Written at the end of its life. What does not fit is left out.
class FatalLine {
 public:
  FatalLine() { Append("[FATAL] "); }
  ~FatalLine() { LogLastLine({text_.data(), size_}); }
  FatalLine(const FatalLine&) = delete;
  FatalLine& operator=(const FatalLine&) = delete;

  template <typename... Args>
  void Append(fmt::format_string<Args...> format, Args&&... args) {
    const size_t room = text_.size() - size_;
    size_ += std::min(
        room, fmt::format_to_n(&text_[size_], room, format, std::forward<Args>(args)...).size);
  }

 private:
  std::array<char, 800> text_;
  size_t size_ = 0;
};

// Only a new frame reaches below the guest's stack pointer.
bool IsGuestStackFull(const ThreadState& thread, const EXCEPTION_RECORD& record) {
  constexpr uint32_t kReach = 0x10000;  // the page at the end of a stack
  if (record.ExceptionCode != EXCEPTION_ACCESS_VIOLATION) return false;
  const auto membase = reinterpret_cast<uintptr_t>(thread.memory()->virtual_membase());
  const uintptr_t stack = membase + static_cast<uint32_t>(thread.context()->r1);
  const uintptr_t address = record.ExceptionInformation[1];
  return address < stack && address >= stack - kReach;
}

std::optional<uint32_t> FindGuestFunction(const void* instruction) {
  const KernelState* const kernel_state = KernelState::instance();
  return kernel_state ? kernel_state->function_dispatcher()->FindFunctionAround(instruction)
                      : std::nullopt;
}

void LogWhereTheGameWas(const EXCEPTION_RECORD* record) {
  const ThreadState* const thread = ThreadState::Get();
  if (!thread) return;
  FatalLine line;
  if (record && IsGuestStackFull(*thread, *record)) line.Append("Stack overflow in the game. ");
  line.Append("The game was at ");
  if (const auto function = record ? FindGuestFunction(record->ExceptionAddress) : std::nullopt) {
    line.Append("function=0x{:08X}, ", *function);
  }
  const PPCContext& context = *thread->context();
  line.Append("lr=0x{:08X}, ctr=0x{:08X}, r1=0x{:08X}, r3=0x{:08X}",
              static_cast<uint32_t>(context.lr), static_cast<uint32_t>(context.ctr),
              static_cast<uint32_t>(context.r1), static_cast<uint32_t>(context.r3));
}

// Looking at the game may crash as well, so the first line is written by then.
void OnCrash(std::string_view report, const EXCEPTION_RECORD& record) {
  FatalLine().Append("{}", report);
  LogWhereTheGameWas(&record);
}

std::terminate_handler next_terminate_handler;

void OnTerminate() {
  try {
    if (std::current_exception()) throw;
    FatalLine().Append("The program has crashed: std::terminate was called");
  } catch (const std::exception& error) {
    FatalLine().Append("The program has crashed: nobody caught \"{}\"", error.what());
  } catch (...) {
    compat::LetThreadEndPass();
    FatalLine().Append("The program has crashed: nobody caught an exception");
  }
  LogWhereTheGameWas(nullptr);
  next_terminate_handler();  // which tells the terminal
}

}  // namespace

void LogCrashes() {
  compat::SetCrashReporter(OnCrash);
  if (std::get_terminate() != OnTerminate) next_terminate_handler = std::set_terminate(OnTerminate);
}

}  // namespace orvane::system
