/*
 * Calls ppc_trap with different trap types and register contents and compares the lines that end
 * up in the log. Strings come from guest memory, so the cases include addresses that cannot be
 * read.
 */
#include <gmock/gmock.h>
#include <orvane/core/log.h>
#include <orvane/ppc/runtime_calls.h>

#include <cstring>

#include "testing/captured_log.h"
#include "testing/guest_code_test.h"

namespace orvane::runtime {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using TrapTest = testing::GuestCodeTest;

TEST_F(TrapTest, WritesALine) {
  const uint32_t text = memory_->SystemAlloc(0x1000, 0x1000);
  std::memcpy(memory_->TranslateVirtual(text), "Hello world", 11);
  // Type 26 has stray bits above both arguments: the address is cut to 32 bits and the length to
  // 16, so 0x10005 becomes 5. A length of 0 touches no memory, which is why address 0 then gives
  // an empty string and not the line about an unreadable one.
  const struct {
    int line;
    uint16_t type;
    uint64_t r3;
    uint64_t r4;
    const char* message;
  } kCases[] = {
      {__LINE__, 0, 0, 0, "warning: tw/td trap hit (type 0)"},
      {__LINE__, 22, 0, 0, "warning: tw/td trap hit (type 22)"},
      {__LINE__, 20, text, 5, "debug: (service trap) Hello"},
      {__LINE__, 26, 0xFFFFFFFF'00000000 | text, 0x10005, "debug: (service trap) Hello"},
      {__LINE__, 20, 0, 5, "debug: (service trap) unreadable string at 00000000"},
      {__LINE__, 20, 0x40000000, 0xFFFF, "debug: (service trap) unreadable string at 40000000"},
      {__LINE__, 20, 0, 0, "debug: (service trap) "},
      {__LINE__, 25, 0, 0, nullptr},
      {__LINE__, 7, 0, 0, "warning: Unknown trap type 7"},
  };
  for (const auto& c : kCases) {
    testing::CapturedLog log(log::cpu_category());
    PPCContext& ctx = thread_.context();
    ctx.r3 = c.r3;
    ctx.r4 = c.r4;
    ppc_trap(ctx, base(), c.type);
    if (c.message) {
      EXPECT_THAT(log.lines(), ElementsAre(c.message)) << "line " << c.line;
    } else {
      EXPECT_THAT(log.lines(), IsEmpty()) << "line " << c.line;
    }
    // Guest code carries on behind the trap, so its registers must come back unchanged.
    EXPECT_EQ(ctx.r3, c.r3) << "line " << c.line;
    EXPECT_EQ(ctx.r4, c.r4) << "line " << c.line;
  }
  memory_->SystemFree(text);
}

}  // namespace
}  // namespace orvane::runtime
