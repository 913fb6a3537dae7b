/*
 * Checks how a D3D12 provider picks its adapter, copes with a host that has no debugging aids, and
 * reports what the device supports. The first two tests pass settings in through cvars, which
 * outlive a provider, so they are set before it is made and reset at the end. The last one puts a
 * strict device with chosen abilities in place and reads them back through the getters.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/renderdoc_api.h>

#include "testing/captured_log.h"
#include "testing/strict_device.h"

namespace orvane::ui::d3d12 {
namespace {

using orvane::testing::CapturedLog;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

TEST(D3D12Provider, ChoosesTheAdapter) {
  // The one adapter here is number 0 and does not call itself software.
  const struct {
    const char* wanted;
    bool is_found;
  } kCases[] = {{"-1", true}, {"-3", true}, {"0", true}, {"1", false}, {"-2", false}};
  for (const auto& test : kCases) {
    ASSERT_TRUE(cvar::SetFlagByName("d3d12_adapter", test.wanted));
    // A fresh provider for each case keeps an earlier choice of adapter from carrying over.
    EXPECT_EQ(D3D12Provider().Initialize(), test.is_found) << test.wanted;
  }
  cvar::ResetFlag("d3d12_adapter");
}

TEST(D3D12Provider, GoesOnWithoutWhatTheHostLacks) {
  cvar::SetFlagByName("d3d12_debug", "true");
  cvar::SetFlagByName("d3d12_break_on_error", "true");
  cvar::SetFlagByName("d3d12_queue_priority", "2");
  // The capture has to exist before Create, during which the three warnings are logged.
  // ElementsAre wants exactly these in this order, so one more captured line fails the test.
  const CapturedLog log(log::core_category(), LogLevel::kWarn);
  const auto provider = D3D12Provider::Create();
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("debug layer"), HasSubstr("DRED"),
                                       HasSubstr("falling back to high priority")));
  EXPECT_NE(provider->GetD3DDisassemble(), nullptr);
  EXPECT_EQ(provider->GetDxcompilerCreateInstance(), nullptr);
  EXPECT_EQ(RenderDocAPI::CreateIfConnected(), nullptr);
  cvar::ResetAllFlags();
}

TEST(D3D12Provider, KnowsWhatTheDeviceCanDo) {
  for (const bool is_poor : {false, true}) {
    const orvane::testing::StrictDevices strict({.binding_tier_1 = is_poor,
                                                 .no_tiled_resources = is_poor,
                                                 .no_rasterizer_ordered_views = is_poor,
                                                 .vendor_id = 0x8086,
                                                 .has_graphics_analysis = is_poor});
    const auto provider = D3D12Provider::Create();
    EXPECT_EQ(provider->GetResourceBindingTier() == D3D12_RESOURCE_BINDING_TIER_1, is_poor);
    EXPECT_EQ(provider->GetTiledResourcesTier() == 0, is_poor);
    // NE on two bools asks for opposites: the poor device must report false, the other true.
    EXPECT_NE(provider->AreRasterizerOrderedViewsSupported(), is_poor);
    EXPECT_EQ(provider->GetGraphicsAnalysis() != nullptr, is_poor);
    EXPECT_EQ(provider->GetAdapterVendorID(), 0x8086u);
  }
}

}  // namespace
}  // namespace orvane::ui::d3d12
