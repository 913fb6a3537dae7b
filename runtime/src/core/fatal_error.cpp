/*
 * Ends the process with a last message, which is flushed to stderr before it goes to the log, so
 * that trouble with the log cannot hide it.
 */
#include <orvane/core/fatal_error.h>
#include <orvane/core/log_config.h>
#include <spdlog/logger.h>

#include <cstdio>
#include <cstdlib>

namespace orvane {

void FatalError(const char* message) {
  std::fprintf(stderr, "FATAL ERROR: %s\n", message);
  std::fflush(stderr);
  LogLastLine(message);
  std::abort();
}

void AssertionFailed(const char* file, int line, const char* expression, const char* message) {
  std::fprintf(stderr, "Assertion failed: %s\n  Expression: %s\n  Location: %s:%d\n", message,
               expression, file, line);
  std::fflush(stderr);
  // Longer text is cut to 999 characters for the log; stderr has it whole.
  char text[1000];
  std::snprintf(text, sizeof text, "Assertion failed: %s (%s, %s:%d)", message, expression, file,
                line);
  LogLastLine(text);
  std::abort();
}

void FlushLogAndAbort() {
  if (const auto logger = GetCoreLogger()) logger->flush();
  std::abort();
}

void FlushLogAndExit(int status) {
  if (const auto logger = GetCoreLogger()) logger->flush();
  // Runs no static destructors, hence the flush before it.
  std::quick_exit(status);
}

}  // namespace orvane
