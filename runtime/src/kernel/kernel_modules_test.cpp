// The console's libraries as games find them.
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/kernel/export_tables.h>
#include <orvane/kernel/kernel_setup.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/kernel/xbdm/xbdm_module.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_module.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_rtl.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/thread.h>
#include <orvane/system/export_registry.h>
#include <orvane/system/kernel_state.h>

#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "testing/captured_log.h"
#include "testing/guest_thread_test.h"

ORVANE_CVAR_DECLARE(std::string, cl);

namespace orvane::kernel {
namespace {

using ::testing::ElementsAre;

class KernelModulesTest : public testing::GuestThreadTest {
 protected:
  // The modules are loaded once and shared by the cases below, so a case must undo what would
  // disturb the others.
  static void SetUpTestSuite() {
    GuestThreadTest::SetUpTestSuite();
    DefaultKernelSetup(nullptr, kernel_state());
  }

  // Copies the variable's bytes as they are at the moment of the call, in the guest's big-endian
  // order. The copy does not follow later changes.
  static std::vector<uint8_t> Variable(uint16_t ordinal, size_t size) {
    const auto module = kernel_state()->GetKernelModule("xboxkrnl.exe");
    const uint32_t address = module->GetProcAddressByOrdinal(ordinal, 0);
    EXPECT_NE(address, 0u);
    const uint8_t* const bytes = memory().TranslateVirtual(address);
    return {bytes, bytes + size};
  }
};

TEST_F(KernelModulesTest, AreFoundByName) {
  const struct {
    const char* file;
    const char* name;
    const char* path;
  } kModules[] = {{"xboxkrnl.exe", "xboxkrnl", "br:\\xboxkrnl.exe"},
                  {"XAM.xex", "xam", "br:\\xam.xex"},
                  {"xbdm.xex", "xbdm", "br:\\xbdm.xex"}};
  // The name loses its extension, and XAM.xex is found although the module's own path is in small
  // letters. With user_only set the same modules must not turn up.
  for (const auto& c : kModules) {
    const auto module = kernel_state()->GetModule(c.file);
    ASSERT_TRUE(module) << c.file;
    EXPECT_EQ(module->name(), c.name);
    EXPECT_EQ(module->path(), c.path);
    EXPECT_TRUE(module->is_host_object());
    EXPECT_FALSE(kernel_state()->GetModule(c.file, /*user_only=*/true));
  }
}

TEST_F(KernelModulesTest, HaveTheirVariables) {
  const struct {
    int line;
    uint16_t ordinal;
    std::vector<uint8_t> content;
  } kCases[] = {
      {__LINE__, 0x059, {0, 0, 0, 0}},  // monitors
      {__LINE__, 0x266, {0, 0, 0, 0}},
      {__LINE__, 0x156, {0, 0, 0, 0x20, 6, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},  // hardware
      {__LINE__, 0x00C, {0xFF, 0xFF, 0xFF, 0xFF}},                             // region
      {__LINE__, 0x158, {0, 2, 0xFF, 0xFF, 0xFF, 0xFF, 0x80, 0}},              // version
      {__LINE__, 0x1BE, {0, 0, 0, 0}},                                         // video
      {__LINE__, 0x1BF, {0, 0, 0, 0}},
      {__LINE__, 0x1C0, {0, 0, 1, 0xF4}},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Variable(c.ordinal, c.content.size()), c.content) << "line " << c.line;
  }
  std::string command_line = "\"default.xex\"";
  // Pads with zeros to 1024 bytes, so the comparison also covers the terminator and the unused
  // rest of the buffer.
  command_line.resize(1024);
  EXPECT_EQ(Variable(0x1AE, 1024), std::vector<uint8_t>(command_line.begin(), command_line.end()));

  const auto calibration_lock = Variable(0x1C1, 28);
  EXPECT_EQ(calibration_lock[0], 1);
  // The count is kept in units of 256, rounded up: 10,000 / 256 is a little over 39, which makes
  // 40.
  EXPECT_EQ(calibration_lock[1], 40);  // 10,000 spins
  // The lock count of a critical section that nobody holds is -1.
  EXPECT_EQ(LoadBigEndian<int32_t>(&calibration_lock[16]), -1);
}

TEST_F(KernelModulesTest, ShowTheKernelsOwnRecords) {
  const struct {
    uint16_t ordinal;
    uint32_t offset;
    const char* tag;
  } kTypes[] = {{0x01B, 0x000, "Thrd"}, {0x00E, 0x01C, "Evnt"}, {0x012, 0x038, "Muta"},
                {0x017, 0x054, "Sema"}, {0x01C, 0x070, "Timr"}, {0x036, 0x08C, "IoCp"},
                {0x03A, 0x0A8, "IoDv"}, {0x03E, 0x0C4, "IoFl"}, {0x106, 0x0E0, "ObDr"},
                {0x112, 0x0FC, "ObSl"}};
  const auto module = kernel_state()->GetKernelModule("xboxkrnl");
  // The records follow one another at steps of 28 bytes (0x1C), each with its tag in the last
  // four, from byte 24. The exported address must point into the kernel's globals themselves, not
  // to a copy.
  for (const auto& type : kTypes) {
    EXPECT_EQ(module->GetProcAddressByOrdinal(type.ordinal, 0),
              kernel_state()->guest_globals_address() + type.offset);
    EXPECT_EQ(std::memcmp(&Variable(type.ordinal, 28)[24], type.tag, 4), 0) << type.tag;
  }
  EXPECT_EQ(module->GetProcAddressByOrdinal(0x2DB, 0),
            kernel_state()->guest_globals_address() + 0x254);
}

TEST_F(KernelModulesTest, CountMilliseconds) {
  // Reads the big-endian counter at byte 16 afresh with each call.
  const auto ticks = [] { return LoadBigEndian<uint32_t>(&Variable(0x0AD, 24)[16]); };
  const uint32_t start = ticks();
  // Ends the wait after 20 seconds if the counter stands still, so that the test fails instead of
  // hanging.
  const uint64_t patience = Clock::QueryHostUptimeMillis() + 20'000;
  while (ticks() < start + 5 && Clock::QueryHostUptimeMillis() < patience) thread::Sleep(1000);
  EXPECT_GE(ticks(), start + 5);
  // The counter may lag behind the guest's clock but must not run ahead of it.
  EXPECT_LE(ticks(), Clock::GuestUptimeMillis());
  EXPECT_EQ(Variable(0x0AD, 16), std::vector<uint8_t>(16));
}

TEST_F(KernelModulesTest, GiveEachCallingModuleItsThunks) {
  constexpr uint16_t kNtSetEvent = 0x0F6;
  constexpr uint32_t kOtherImage = 0x84000000;
  constexpr uint32_t kOtherCode = 0x84010000;
  // Makes a second image known, so that there are two callers whose thunks can be told apart.
  ASSERT_TRUE(kernel_->dispatcher().InitializeFunctionTable(kOtherCode, 0x1000, kOtherImage,
                                                            0x20000, false));
  const auto module = kernel_state()->GetKernelModule("xboxkrnl.exe");
  const uint32_t thunk =
      module->GetProcAddressByOrdinal(kNtSetEvent, testing::SmallGame::kCodeBase);
  EXPECT_EQ(kernel_->dispatcher().LookupFunction(thunk), FindRegisteredExport("__imp__NtSetEvent"));
  EXPECT_EQ(kernel_->dispatcher().FindModuleCodeBase(thunk), testing::SmallGame::kCodeBase);
  // Another address inside the same image counts as the same caller and gets the same thunk.
  EXPECT_EQ(module->GetProcAddressByOrdinal(kNtSetEvent, testing::SmallGame::kCodeBase + 0x800),
            thunk);
  const uint32_t other = module->GetProcAddressByOrdinal(kNtSetEvent, kOtherCode);
  EXPECT_EQ(kernel_->dispatcher().FindModuleCodeBase(other), kOtherCode);

  // The end of the range is not part of it: evicting from other - 4 up to other leaves the thunk
  // at other in the cache.
  module->EvictThunkCacheRange(other - 4, other);
  EXPECT_EQ(module->GetProcAddressByOrdinal(kNtSetEvent, kOtherCode), other);
  module->EvictThunkCacheRange(other, other + 4);
  // Once evicted, the thunk is made anew in the next slot, 4 bytes on. The other caller's thunk is
  // not touched.
  EXPECT_EQ(module->GetProcAddressByOrdinal(kNtSetEvent, kOtherCode), other + 4);
  EXPECT_EQ(module->GetProcAddressByOrdinal(kNtSetEvent, testing::SmallGame::kCodeBase), thunk);
}

TEST_F(KernelModulesTest, SayWhatTheyDoNotHave) {
  testing::CapturedLog log(log::sys_category(), LogLevel::kWarn);
  // No export of this library has a thunk here, so each of its 255 rows gives address 0 and one
  // warning.
  for (const runtime::Export& row : ExportRows(Library::kXbdm)) {
    EXPECT_EQ(kernel_state()->GetKernelModule("xbdm")->GetProcAddressByOrdinal(row.ordinal, 0), 0u);
  }
  EXPECT_EQ(log.lines().size(), 255u);
  EXPECT_EQ(log.lines().front(),
            "warning: GetProcAddressByOrdinal: function DmAllocatePool (0001) in xbdm - no native "
            "implementation");
  // This ordinal has no row at all, which also gives 0.
  EXPECT_EQ(kernel_state()->GetKernelModule("xbdm")->GetProcAddressByOrdinal(0x0E3, 0), 0u);
  EXPECT_EQ(kernel_state()->GetKernelModule("xam")->GetProcAddressByName("XamAlloc"), 0u);
  EXPECT_EQ(log.lines().back(), "error: KernelModule::GetProcAddressByName not implemented");
}

TEST_F(KernelModulesTest, AnswerGamesThatLookForExports) {
  const uint32_t module = kernel_state()->GetKernelModule("xboxkrnl")->guest_module_record();
  uint32_t result = 0;
  // Refers to the guest word itself, so it shows what the latest call has stored there.
  const be_u32& found = *AllocateGuest<be_u32>(&result);
  const auto call = [&](uint32_t handle, uint32_t ordinal) {
    PPCContext context{};
    context.r3 = handle;
    context.r4 = ordinal;
    context.r5 = result;
    FindRegisteredExport("__imp__XexGetProcedureAddress")(context, memory().virtual_membase());
    return static_cast<uint32_t>(context.r3);
  };
  EXPECT_EQ(call(module, 0x0F6), X_STATUS_SUCCESS);
  EXPECT_EQ(kernel_->dispatcher().LookupFunction(found), FindRegisteredExport("__imp__NtSetEvent"));
  // Values that are no module: null, small and wild addresses, and last a readable address that
  // holds no module record.
  for (const uint32_t no_module : {0u, 8u, 0x7F000000u, 0xFFFFFFFFu, result}) {
    EXPECT_EQ(call(no_module, 0x0F6), X_STATUS_INVALID_HANDLE) << no_module;
  }
  testing::CapturedLog log(log::krnl_category());
  EXPECT_EQ(call(module, 0), 0xC0000263u);
  // A failed search must clear the address that the earlier success left in the same word.
  EXPECT_EQ(found, 0u);
  EXPECT_THAT(log.lines(), ElementsAre("warning: ERROR: XexGetProcedureAddress ordinal 0 (0x0) in "
                                       "'xboxkrnl' not found!"));
  // The value is too large for an ordinal and is therefore taken as the address of a name.
  EXPECT_EQ(call(module, 0xFFFFFFFF), 0xC0000263u) << "a name that cannot be read";
}

TEST_F(KernelModulesTest, KnowThatADialogIsOpen) {
  EXPECT_FALSE(xam::brXamIsUIActive());
  ++xam::active_dialog_count;
  EXPECT_TRUE(xam::brXamIsUIActive());
  // The counter is shared by the whole process, so it is brought back to where it was.
  --xam::active_dialog_count;
  EXPECT_FALSE(xam::brXamIsUIActive());
}

TEST(KernelCommandLineTest, EndsWithTheUsersPart) {
  const struct {
    int line;
    size_t length;  // of the whole
    // Zero bytes expected after the text. With 1023 characters the terminator just fits into 1024
    // bytes; with 1024 it does not, and another 1024 zero bytes must follow.
    size_t zeros;
  } kCases[] = {{__LINE__, 20, 1004}, {__LINE__, 1023, 1}, {__LINE__, 1024, 1024}};
  const std::string file = "\"default.xex\" ";
  for (const auto& c : kCases) {
    // The file's part with quotes and space takes 14 characters, so a whole length of 20 leaves 6
    // for the user's part.
    const std::string more(c.length - file.size(), 'x');
    cvar::SetFlagByName("cl", more);
    // A kernel of its own, because the command line is laid down during setup. The flag must be
    // set before that and can be reset right after it.
    testing::TestKernel kernel;
    DefaultKernelSetup(nullptr, &kernel.state());
    cvar::ResetFlag("cl");
    const uint32_t address =
        kernel.state().GetKernelModule("xboxkrnl")->GetProcAddressByOrdinal(0x1AE, 0);
    const std::string expected = file + more + std::string(c.zeros, '\0');
    EXPECT_EQ(
        std::memcmp(kernel.memory().TranslateVirtual(address), expected.data(), expected.size()), 0)
        << "line " << c.line;
  }
}

TEST(KernelMonitorsTest, HaveTheirDataBehindTheVariable) {
  for (const char* const flag : {"kernel_debug_monitor", "kernel_cert_monitor"}) {
    // Set before the setup, which decides whether the variables get data. Without the flags they
    // are zero, as KernelModulesTest expects.
    cvar::SetFlagByName(flag, "true");
  }
  testing::TestKernel kernel;
  DefaultKernelSetup(nullptr, &kernel.state());
  for (const char* const flag : {"kernel_debug_monitor", "kernel_cert_monitor"}) {
    cvar::ResetFlag(flag);
  }
  for (const uint16_t ordinal : {0x059, 0x266}) {
    const uint32_t address =
        kernel.state().GetKernelModule("xboxkrnl")->GetProcAddressByOrdinal(ordinal, 0);
    const be_u32* const words = kernel.memory().TranslateVirtual<be_u32>(address);
    // The variable holds the address of its data, which begins in the very next word.
    EXPECT_EQ(words[0], address + 4) << ordinal;
    EXPECT_EQ(words[1], 0u) << ordinal;
  }
}

// A unit is 256 spins, rounded up and limited to 255 units: 257 makes 2, and 65281 would make 256
// but stays at 255. For 0xFFFFFFFF, adding 255 in 32 bits before dividing would wrap and give 0.
TEST(CriticalSectionTest, TakesItsSpinCountInUnits) {
  const struct {
    int line;
    uint32_t spin_count;
    uint8_t units;
  } kCases[] = {{__LINE__, 0, 0},           {__LINE__, 1, 1},       {__LINE__, 256, 1},
                {__LINE__, 257, 2},         {__LINE__, 65280, 255}, {__LINE__, 65281, 255},
                {__LINE__, 0xFFFFFFFF, 255}};
  for (const auto& c : kCases) {
    std::array<uint8_t, 28> record;
    // Bytes that still hold 0xCC afterwards were not written: 2, 3 and 8 to 15.
    record.fill(0xCC);
    brRtlInitializeCriticalSectionAndSpinCount(
        reinterpret_cast<xboxkrnl::X_RTL_CRITICAL_SECTION*>(record.data()), 0x30001000,
        c.spin_count);
    EXPECT_THAT(record,
                ElementsAre(1, c.units, 0xCC, 0xCC, 0, 0, 0, 0, 0xCC, 0xCC, 0xCC, 0xCC, 0xCC, 0xCC,
                            0xCC, 0xCC, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0))
        << "line " << c.line;
  }
}

}  // namespace
}  // namespace orvane::kernel
