/*
 * Checks the register lookup twice: at chosen indexes with known names and types, and over the
 * whole index range for repeated names and totals.
 */
#include <gtest/gtest.h>
#include <orvane/graphics/registers/register_file.h>

#include <set>
#include <string>

namespace orvane::graphics {
namespace {

using enum RegisterValueType;

TEST(RegisterTableTest, KnowsNamesAndTypes) {
  const struct {
    uint32_t index;
    const char* name;
    RegisterValueType type;
  } kCases[] = {
      {0x000B, "BIOS_7_SCRATCH", Dword},
      {0x057C, "CALLBACK_ADDRESS", Dword},
      {0x0A05, "UNKNOWN_0A05", Dword},
      {0x210E, "RB_ALPHA_REF", Float},
      {0x47FF, "SHADER_CONSTANT_511_W", Float},
      {0x4840, "SHADER_CONSTANT_FETCH_10_4", Dword},
      {0x4907, "SHADER_CONSTANT_BOOL_224_255", Dword},
      {0x4927, "SHADER_CONSTANT_LOOP_31", Dword},
      {0x5002, "SHADER_CONSTANT_FLUSH_FETCH_2", Dword},
  };
  for (const auto& row : kCases) {
    const RegisterInfo* const info = RegisterFile::GetRegisterInfo(row.index);
    // Stops here on null, since the next lines read through the pointer.
    ASSERT_NE(info, nullptr) << row.name;
    EXPECT_STREQ(info->name, row.name);
    EXPECT_EQ(info->type, row.type) << row.name;
  }
  // Indexes that must give null. The largest one shows that the lookup checks its range before
  // reading.
  for (const uint32_t index : {0x0003u, 0x0F00u, 0x48C0u, 0x5003u, 0xFFFFFFFFu}) {
    EXPECT_EQ(RegisterFile::GetRegisterInfo(index), nullptr) << index;
  }
}

TEST(RegisterTableTest, HoldsEachRegisterOnce) {
  std::set<std::string> names;
  uint32_t float_count = 0;
  for (uint32_t index = 0; index < RegisterFile::kRegisterCount; ++index) {
    const RegisterInfo* const info = RegisterFile::GetRegisterInfo(index);
    if (!info) continue;
    // The set holds strings, so names are compared by text and not by address.
    EXPECT_TRUE(names.insert(info->name).second) << info->name;
    float_count += info->type == Float;
  }
  EXPECT_EQ(names.size(), 3434u);
  // The float constants give 512 * 4 = 2048; the other 56 are single registers.
  EXPECT_EQ(float_count, 2048u + 56);
}

}  // namespace
}  // namespace orvane::graphics
