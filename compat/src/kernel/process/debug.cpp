#include <debugapi.h>
#include <stdio.h>
#include <time.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

namespace {

// Asking costs some microseconds, and every log line asks.
bool IsDebuggerPresentLately() {
  static std::atomic<time_t> asked_at{0};
  static std::atomic<bool> answer{false};
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  if (asked_at.exchange(now.tv_sec) != now.tv_sec) answer = IsDebuggerPresent();
  return answer;
}

}  // namespace

BOOL IsDebuggerPresent() {
  FILE* status = fopen("/proc/self/status", "re");
  if (!status) return FALSE;
  constexpr char kTracer[] = "TracerPid:";
  bool traced = false;
  char line[256];
  while (fgets(line, sizeof line, status)) {
    if (std::strncmp(line, kTracer, sizeof kTracer - 1) != 0) continue;
    traced = std::atoi(line + sizeof kTracer - 1) != 0;
    break;
  }
  fclose(status);
  return traced;
}

// A debugger here shows the error stream; without one nobody listens.
void OutputDebugStringA(LPCSTR text) {
  if (text && IsDebuggerPresentLately()) fputs(text, stderr);
}

void DebugBreak() {
  __asm__ volatile("int3");
}
