// The list of exports against what became of it.
#include <gmock/gmock.h>
#include <orvane/core/log.h>
#include <orvane/kernel/export_tables.h>
#include <orvane/kernel/imports.h>
#include <orvane/kernel/kernel_setup.h>
#include <orvane/system/export_registry.h>
#include <orvane/system/kernel_module.h>

#include <cstring>
#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "testing/captured_log.h"
#include "testing/kernel_test.h"

namespace orvane::kernel {
namespace {

using runtime::Export;
using runtime::ExportType;

struct ListedExport {
  std::string library, ordinal, name, kind, file, result;
};
// Read once and then shared. A file that cannot be opened gives an empty list, which the count of
// stubs further down would show.
const std::vector<ListedExport>& ExportList() {
  static const std::vector<ListedExport> list = [] {
    std::vector<ListedExport> rows;
    std::ifstream file(VEYRA_EXPORT_LIST);
    std::string line;
    std::getline(file, line);  // names of the columns
    while (std::getline(file, line)) {
      std::istringstream words(line);
      ListedExport& row = rows.emplace_back();
      // A line may end early: the missing words stay empty, and a stub with an empty result is one
      // that returns nothing.
      words >> row.library >> row.ordinal >> row.name >> row.kind >> row.file >> row.result;
    }
    return rows;
  }();
  return list;
}

TEST(ExportTables, HaveTheLibrariesRows) {
  runtime::ExportResolver resolver;
  for (const Library library : {Library::kXboxkrnl, Library::kXam, Library::kXbdm}) {
    BuildExportTable(library, &resolver);
  }
  // XAM.XEX in capitals must find the table registered as xam.xex, so names of libraries are
  // compared without regard to case.
  const struct {
    int line;
    const char* library;
    uint16_t ordinal;
    const char* name;  // none: no such row
    ExportType type = ExportType::kFunction;
  } kCases[] = {
      {__LINE__, "xboxkrnl.exe", 0x000, nullptr},
      {__LINE__, "xboxkrnl.exe", 0x001, "DbgBreakPoint"},
      {__LINE__, "xboxkrnl.exe", 0x0AD, "KeTimeStampBundle", ExportType::kVariable},
      {__LINE__, "xboxkrnl.exe", 0x382, nullptr},
      {__LINE__, "xboxkrnl.exe", 0x3A3, "XeCryptEccEcdsaVerifySignature"},
      {__LINE__, "XAM.XEX", 0x001, "NetDll_WSAStartup"},
      {__LINE__, "xam.xex", 0x3DB, "g_XuiAutomation", ExportType::kVariable},
      {__LINE__, "xam.xex", 0xB4A, "XamVerifyXSignerSignature"},
      {__LINE__, "xam.xex", 0x1000, nullptr},
      {__LINE__, "xbdm.xex", 0x001, "DmAllocatePool"},
      {__LINE__, "xbdm.xex", 0x0E3, nullptr},
      {__LINE__, "xbdm.xex", 0x175, "DmGetDebuggerConnection"},
  };
  for (const auto& c : kCases) {
    const Export* const row = resolver.GetExportByOrdinal(c.library, c.ordinal);
    // Row and expected name must both be there or both be missing; after this a missing row has
    // nothing more to compare.
    ASSERT_EQ(!row, !c.name) << "line " << c.line;
    if (!row) continue;
    EXPECT_STREQ(row->name, c.name) << "line " << c.line;
    EXPECT_EQ(row->type, c.type) << "line " << c.line;
  }
  EXPECT_EQ(ExportRows(Library::kXboxkrnl).size(), 871u);
  EXPECT_EQ(ExportRows(Library::kXam).size(), 1717u);
  EXPECT_EQ(ExportRows(Library::kXbdm).size(), 255u);
}

TEST(ExportTables, KeepTheirVariablesWhenTheyAreBuiltAgain) {
  constexpr uint16_t kXboxKrnlBaseVersion = 0x157;  // which has no address otherwise
  runtime::ExportResolver resolver;
  BuildExportTable(Library::kXboxkrnl, &resolver);
  // The reference stays good when the table is built again, because the resolver's index points to
  // static rows.
  Export& row = *resolver.GetExportByOrdinal("xboxkrnl.exe", kXboxKrnlBaseVersion);
  EXPECT_EQ(row.flags, 0u);
  EXPECT_EQ(row.variable_address, 0u);
  resolver.SetVariableMapping("xboxkrnl.exe", kXboxKrnlBaseVersion, 0x30001000);
  BuildExportTable(Library::kXboxkrnl, &resolver);
  // Building again must keep both the address and the flag that SetVariableMapping has set.
  EXPECT_EQ(row.flags, Export::kImplemented);
  EXPECT_EQ(row.variable_address, 0x30001000u);
  // The rows outlive this resolver, so the mapping is taken back for the tests that follow.
  row.flags = row.variable_address = 0;
}

TEST(ExportRegistry, HasEveryNameOnce) {
  std::set<std::string_view> names;
  for (const ExportRegistryEntry& entry : ExportRegistry()) {
    EXPECT_NE(entry.function, nullptr) << entry.name;
    // The second member of insert's result is false if the name was there already.
    EXPECT_TRUE(names.insert(entry.name).second) << entry.name;
  }
  for (const ListedExport& row : ExportList()) {
    // Variables are not struck out, so a function registered under a variable's name would remain
    // and fail the test.
    if (row.kind != "variable") names.erase("__imp__" + row.name);
  }
  EXPECT_THAT(names, ::testing::IsEmpty()) << "of no export";
}

TEST(Imports, FindTheBodyWhenThereIsOne) {
  PPCContext ctx{};
  ctx.r3 = 5;
  // Without a body the call comes back with r3 untouched.
  __imp__DumpGetRawDumpInfo(ctx, nullptr);  // has none
  EXPECT_EQ(ctx.r3, 5u);
  // The body is in export_test.cpp and adds one: 5 becomes 6.
  __imp__DumpWriteDump(ctx, nullptr);
  EXPECT_EQ(ctx.r3, 6u);
}

class ExportBindingTest : public testing::KernelTest {
 protected:
  static void SetUpTestSuite() {
    KernelTest::SetUpTestSuite();
    // The modules must be loaded before the tests ask them for thunks. This is done once for the
    // suite.
    DefaultKernelSetup(nullptr, kernel_state());
  }
};

TEST_F(ExportBindingTest, GivesAThunkForEveryBodyAndStub) {
  for (const ListedExport& row : ExportList()) {
    if (row.kind == "variable") continue;
    PPCFunc* const function = FindRegisteredExport("__imp__" + row.name);
    const bool is_bound = row.kind != "none";
    // The list has its ordinals in hexadecimal.
    const auto ordinal = static_cast<uint16_t>(std::stoul(row.ordinal, nullptr, 16));
    const uint32_t thunk =
        kernel_state()->GetKernelModule(row.library)->GetProcAddressByOrdinal(ordinal, 0);
    EXPECT_EQ(thunk != 0, is_bound) << row.name;
    // For an export of kind none the thunk is 0, and looking that up must give the same as the
    // registry does for its name.
    EXPECT_EQ(kernel_->dispatcher().LookupFunction(thunk), function) << row.name;
  }
}

TEST_F(ExportBindingTest, StubsLogTheirNameAndDoNothingElse) {
  testing::CapturedLog log(log::krnl_category());
  std::vector<std::string> lines;
  PPCContext before;
  // Gives neighbouring bytes different values (1, 8, 15 and so on), so a stub that writes to a
  // register is very likely to change the comparison below.
  for (size_t i = 0; i < sizeof before; ++i) reinterpret_cast<uint8_t*>(&before)[i] = i * 7 + 1;
  for (const ListedExport& row : ExportList()) {
    if (row.kind != "stub") continue;
    PPCContext ctx = before;
    FindRegisteredExport("__imp__" + row.name)(ctx, memory().virtual_membase());
    std::string line = "warning: __imp__" + row.name + " STUB";
    if (!row.result.empty()) {
      EXPECT_EQ(ctx.r3, std::stoul(row.result, nullptr, 16)) << row.name;
      // The result has been checked, so r3 is put back and the comparison covers the rest of the
      // context.
      ctx.r3 = before.r3;
      line += fmt::format(" - returning {:#x}", std::stoul(row.result, nullptr, 16));
    }
    EXPECT_EQ(std::memcmp(&ctx, &before, sizeof ctx), 0) << row.name;
    lines.push_back(line);
  }
  EXPECT_EQ(lines.size(), 1573u);
  // Compares the whole log in the order of the calls, so a stub that logs twice or not at all
  // fails here.
  EXPECT_EQ(log.lines(), lines);
}

}  // namespace
}  // namespace orvane::kernel
