/*
 * Tests lookups by library name and ordinal, and the mapping of variables, on a resolver with two
 * small tables.
 */
#include <gtest/gtest.h>
#include <orvane/system/export_resolver.h>

namespace orvane::runtime {
namespace {

class ExportResolverTest : public ::testing::Test {
 protected:
  // Each index has a row only at ordinal 7. The second path shows that directories are stripped,
  // and the third registration repeats a name to show that the earlier table is kept.
  ExportResolverTest() {
    kernel_[7] = &kernel_row_;
    library_[7] = &library_row_;
    resolver_.RegisterTable("xboxkrnl.exe", &kernel_);
    resolver_.RegisterTable("br:\\xam.xex", &library_);
    resolver_.RegisterTable("xam.xex", &kernel_);  // too late
  }

  Export kernel_row_ = {7, ExportType::kVariable, "Variable"};
  Export library_row_ = {7, ExportType::kFunction, "Function"};
  ExportIndex kernel_ = ExportIndex(kExportIndexSize);
  ExportIndex library_ = ExportIndex(kExportIndexSize);
  ExportResolver resolver_;
};

TEST_F(ExportResolverTest, FindsRowsByLibraryAndOrdinal) {
  // Names match in either case, with or without an extension, and with extra text behind them. One
  // shorter than the stored name, such as xa, does not. The ordinals that expect null hit an empty
  // slot or lie past the end.
  const struct {
    int line;
    const char* library;
    uint16_t ordinal;
    const Export* row;
  } kCases[] = {
      {__LINE__, "xboxkrnl.exe", 7, &kernel_row_},
      {__LINE__, "XBOXKRNL.EXE", 7, &kernel_row_},
      {__LINE__, "xboxkrnl", 7, &kernel_row_},
      {__LINE__, "XAM.xex", 7, &library_row_},
      {__LINE__, "xamfoo.dll", 7, &library_row_},
      {__LINE__, "xa", 7, nullptr},
      {__LINE__, "", 7, nullptr},
      {__LINE__, "kernel32.dll", 7, nullptr},
      {__LINE__, "\xFF\xFE", 7, nullptr},
      {__LINE__, "xam.xex", 0, nullptr},
      {__LINE__, "xam.xex", 8, nullptr},
      {__LINE__, "xam.xex", 0x1000, nullptr},
      {__LINE__, "xam.xex", 0xFFFF, nullptr},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(resolver_.GetExportByOrdinal(c.library, c.ordinal), c.row) << "line " << c.line;
  }
}

TEST_F(ExportResolverTest, MapsVariables) {
  resolver_.SetVariableMapping("xboxkrnl.exe", 7, 0x82000000);
  resolver_.SetVariableMapping("xboxkrnl.exe", 7, 0x82000010);
  EXPECT_EQ(kernel_row_.flags, 1u);
  EXPECT_EQ(kernel_row_.variable_address, 0x82000010u);
  // Ordinal 8 has no row, so the call must return without touching anything.
  resolver_.SetVariableMapping("xboxkrnl.exe", 8, 0x82000010);
}

}  // namespace
}  // namespace orvane::runtime
