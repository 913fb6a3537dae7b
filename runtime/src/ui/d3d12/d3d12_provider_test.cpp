#include <gmock/gmock.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>
#include <orvane/ui/renderdoc_api.h>

namespace orvane::ui::d3d12 {
namespace {

TEST(D3D12Provider, ChoosesTheAdapter) {
  // The one adapter here is number 0 and does not call itself software.
  const struct {
    const char* wanted;
    bool is_found;
  } kCases[] = {{"-1", true}, {"-3", true}, {"0", true}, {"1", false}, {"-2", false}};
  for (const auto& test : kCases) {
    ASSERT_TRUE(cvar::SetFlagByName("d3d12_adapter", test.wanted));
    EXPECT_EQ(D3D12Provider().Initialize(), test.is_found) << test.wanted;
  }
  cvar::ResetFlag("d3d12_adapter");
}

}  // namespace
}  // namespace orvane::ui::d3d12
