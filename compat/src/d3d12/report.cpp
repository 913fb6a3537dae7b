/*
 * Formats messages, records them and passes new ones on. Report and Refuse both go through Give,
 * which notes the text under one lock, then stops if the same text was given before. New text goes
 * to stderr or the debugger, and to the dump. LastDeviceMessage and TakeDeviceReports read the
 * same shared state, in which repeats also count.
 */
#include "report.h"

#include <compat/device.h>
#include <debugapi.h>

#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <unordered_set>
#include <utility>

#include "dump.h"
#include "settings.h"

namespace compat {
namespace d3d12 {
namespace {

struct Messages {
  std::mutex lock;
  std::unordered_set<std::string> given;
  std::string last;
  std::vector<std::string> untaken;
};

Messages& messages() {
  // Never deleted, so reports made while static objects are being destroyed still find it.
  static Messages& instance = *new Messages;
  return instance;
}

void Give(const char* format, va_list arguments) {
  char text[1024];
  // Longer text is cut to 1023 characters; messages that differ only after that count as the same.
  std::vsnprintf(text, sizeof text, format, arguments);
  {
    constexpr size_t kMostRemembered = 10'000;
    constexpr size_t kMostUntaken = 1'000;
    std::lock_guard guard(messages().lock);
    messages().last = text;
    // Stored before the check for repeats. Once 1,000 wait, further ones are not queued until
    // TakeDeviceReports empties the list.
    if (messages().untaken.size() < kMostUntaken) messages().untaken.push_back(text);
    // Forgetting everything bounds the memory; the price is that old messages may be put out once
    // more.
    if (messages().given.size() >= kMostRemembered) messages().given.clear();
    if (!messages().given.insert(text).second) return;
  }
  const std::string line = "Direct3D 12: " + std::string(text) + "\n";
  // Whoever makes the whole program strict is waiting for these, with or without a debugger.
  if (IsProgramStrict()) {
    std::fputs(line.c_str(), stderr);
  } else {
    OutputDebugStringA(line.c_str());
  }
  DumpMessage(line);
}

}  // namespace

void Report(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Give(format, arguments);
  va_end(arguments);
}

HRESULT Refuse(HRESULT result, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Give(format, arguments);
  va_end(arguments);
  return result;
}

}  // namespace d3d12

std::string LastDeviceMessage() {
  std::lock_guard guard(d3d12::messages().lock);
  return d3d12::messages().last;
}

std::vector<std::string> TakeDeviceReports() {
  std::lock_guard guard(d3d12::messages().lock);
  return std::exchange(d3d12::messages().untaken, {});
}

}  // namespace compat
