/*
 * Lets a guest thread crash in a child process and reads in the parent what the crash handlers
 * left in the log file. LogOf does both halves, and each test gives it a function that fails in
 * another way: by a bad access, endless recursion, a crash inside the log, a broken thread state
 * or an uncaught exception.
 */
#include <gmock/gmock.h>
#include <orvane/core/log_config.h>
#include <orvane/system/crash_log.h>
#include <spdlog/sinks/base_sink.h>

#include <mutex>
#include <stdexcept>

#include "system/testing/translated_sample.h"
#include "testing/guest_thread_test.h"
#include "testing/temp_folder.h"

namespace orvane::system {
namespace {

using ::testing::ContainsRegex;
using ::testing::HasSubstr;

volatile uintptr_t nowhere = 0x10;  // which the compiler must not see through
void WriteToNothing() {
  *reinterpret_cast<volatile char*>(nowhere) = 1;
}

// Crashes while the log is locked.
class CrashingSink final : public spdlog::sinks::base_sink<std::mutex> {
  // base_sink calls this with its mutex held, so a crash report that waited for this sink would
  // never be written.
  void sink_it_(const spdlog::details::log_msg&) override { WriteToNothing(); }
  void flush_() override {}
};

class CrashLogDeathTest : public testing::GuestThreadTest {
 protected:
  // What is in the log when a guest thread has run the function, and the program with it has ended.
  std::string LogOf(PPCFunc* function, uint32_t context = 0) {
    const auto file = folder_ / "a.log";
    // Runs in the child of EXPECT_DEATH, so logging and crash handlers are set up there and the
    // test's own process keeps its own. The file is what carries the result back.
    const auto run = [&] {
      InitLogging(file.string().c_str(), LogLevel::kInfo);
      LogCrashes();
      const auto thread = Start(function, context);
      HasEnded(*thread);
    };
    EXPECT_DEATH(run(), "");
    return testing::ReadText(file);
  }

  testing::TempFolder folder_;
};

TEST_F(CrashLogDeathTest, TellsWhereTheGameWas) {
  // The first thing the function does is to load the word at r3, so the crash is a read, and r3
  // still holds 0x10 in the report.
  const std::string log = LogOf(translated_sample::SpinWithoutCalls, 0x10);
  EXPECT_THAT(log,
              ContainsRegex("\\[critical\\] \\[core\\] \\[t[0-9]+\\] \\[FATAL\\] The program has "
                            "crashed: a read of address 0x[0-9a-f]+ in thread \"XThread"));
  EXPECT_THAT(log, ContainsRegex("The game was at function=0x[0-9A-F]+, lr=0x[0-9A-F]+, "
                                 "ctr=0x[0-9A-F]+, r1=0x70[0-9A-F]+, r3=0x00000010\n$"));
}

TEST_F(CrashLogDeathTest, CallsEndlessRecursionAStackOverflow) {
  EXPECT_THAT(LogOf(translated_sample::CallItself),
              ContainsRegex("Stack overflow in the game. The game was at function=0x"));
}

TEST_F(CrashLogDeathTest, WaitsForNobody) {
  const std::string log = LogOf([](PPCContext&, uint8_t*) {
    AddSinkToAllLoggers(std::make_shared<CrashingSink>());
    log::Info(log::core_category(), "a line");
  });
  EXPECT_THAT(log, HasSubstr("The program has crashed: a write to address 0x10 "));
}

TEST_F(CrashLogDeathTest, MayCrashAgainOverItsReport) {
  const std::string log = LogOf([](PPCContext&, uint8_t*) {
    // Reading the game's registers through this pointer crashes in turn. The line about the first
    // crash must be in the log by then.
    ThreadState::Bind(reinterpret_cast<ThreadState*>(0x20));
    WriteToNothing();
  });
  EXPECT_THAT(log, HasSubstr("The program has crashed: a write to address 0x10 "));
}

TEST_F(CrashLogDeathTest, NamesTheExceptionThatNobodyCaught) {
  const std::string log =
      LogOf([](PPCContext&, uint8_t*) { throw std::runtime_error("no more widgets"); });
  EXPECT_THAT(log, HasSubstr("The program has crashed: nobody caught \"no more widgets\"\n"));
  // An uncaught exception comes without an exception record, so no function is looked up and lr
  // follows at once.
  EXPECT_THAT(log, HasSubstr("The game was at lr=0x"));
}

}  // namespace
}  // namespace orvane::system
