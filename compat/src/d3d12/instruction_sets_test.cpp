#include <gtest/gtest.h>

#include <cstdio>
#include <string_view>

namespace compat::d3d12 {
namespace {

// Of an inline function that several files have, the linker keeps any one. So those of the files
// for newer processors need names of their own, or older processors could come to run them.
TEST(InstructionSets, ShareNoFunctions) {
  FILE* const symbols = popen("nm --defined-only --extern-only " VEYRA_AVX_OBJECTS, "re");
  ASSERT_NE(symbols, nullptr);
  int own_count = 0;
  for (char text[4096]; std::fgets(text, sizeof(text), symbols);) {
    const std::string_view line = text;
    if (line.find(" W ") == line.npos) continue;
    const bool is_own = line.find("4avx2") != line.npos || line.find("6avx512") != line.npos;
    EXPECT_TRUE(is_own) << line;
    own_count += is_own;
  }
  EXPECT_EQ(pclose(symbols), 0);
  EXPECT_GT(own_count, 0);
}

}  // namespace
}  // namespace compat::d3d12
