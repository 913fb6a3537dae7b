// Devices that tests have asked to be poorer, to fail or to get lost.
#include <DXProgrammableCapture.h>
#include <dxgi1_3.h>
#include <gmock/gmock.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include "test_queue.h"
#include "test_shaders.h"
#include "testing/strict_device.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;  // NOLINT

// Asks for devices with chosen faults and checks that these show through the usual D3D12 and DXGI
// calls. A StrictDevices object gives the faults to devices created after it, and functions of
// compat bring about events in the middle of a test, such as a failing creation or a lost device.
// What a device offers is asked with CheckFeatureSupport, while its refusals come out of the
// helpers as exceptions.
template <typename Answer>
Answer Ask(TestQueue& queue, D3D12_FEATURE feature) {
  Answer answer{};
  CheckResult(queue->CheckFeatureSupport(feature, &answer, sizeof answer));
  return answer;
}

D3D12_FEATURE_DATA_D3D12_OPTIONS Options(TestQueue& queue) {
  return Ask<D3D12_FEATURE_DATA_D3D12_OPTIONS>(queue, D3D12_FEATURE_D3D12_OPTIONS);
}

ComPtr<ID3D12RootSignature> CreateSignature(TestQueue& queue, UINT view_count) {
  // The second range starts at offset 2, behind the two views of the first. It has to be the last,
  // because ~0u makes it unbounded and nothing can follow that.
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 2, 0, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, view_count, 0, 0, 2}};
  D3D12_ROOT_PARAMETER parameters[2]{};
  parameters[0].ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV;
  // Its type stays 0, which is D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE.
  parameters[1].DescriptorTable = {2, ranges};
  return queue.CreateSignature(parameters);
}

void CreatePipeline(TestQueue& queue, const Shader& pixel) {
  const auto signature = CreateSignature(queue, 8);
  const Shader vertex = VertexShader();
  D3D12_GRAPHICS_PIPELINE_STATE_DESC state{};
  state.pRootSignature = signature.Get();
  state.VS = {vertex.data(), vertex.size()};
  state.PS = {pixel.data(), pixel.size()};
  state.SampleDesc.Count = 1;
  ComPtr<ID3D12PipelineState> pipeline;
  CheckResult(queue->CreateGraphicsPipelineState(&state, IID_PPV_ARGS(&pipeline)));
}

Shader StencilReferenceShader() {
  ShaderWriter shader(ProgramType::kPixel);
  shader.Output<uint32_t>({.name = "SV_StencilRef", .size = 1}) = UInt(1u);
  return shader.Finish();
}

TEST(RequestedFaults, WhatIsDeniedIsRefused) {
  constexpr auto kState = D3D12_RESOURCE_STATE_COPY_DEST;
  // Each case pairs a fault with the query that tells of it and a use that needs what is denied.
  // The last one, for example, allows 2^20 = 1048576 bytes for a resource and asks for one byte
  // more.
  const struct {
    int line;
    compat::DeviceFaults faults;
    std::function<bool(TestQueue&)> is_offered;
    std::function<void(TestQueue&)> use;
  } kCases[] = {
      {__LINE__,
       {.binding_tier_1 = true},
       [](TestQueue& q) { return Options(q).ResourceBindingTier > D3D12_RESOURCE_BINDING_TIER_1; },
       [](TestQueue& q) { CreateSignature(q, ~0u); }},
      {__LINE__,
       {.no_unaligned_block_textures = true},
       [](TestQueue& q) {
         // BC1 has blocks of 4 by 4 texels, so the height of 6 used below ends in the middle of a
         // block.
         return Ask<D3D12_FEATURE_DATA_D3D12_OPTIONS8>(q, D3D12_FEATURE_D3D12_OPTIONS8)
             .UnalignedBlockTexturesSupported;
       },
       [](TestQueue& q) { q.Create(TextureDescription(8, 6, DXGI_FORMAT_BC1_UNORM), kState); }},
      {__LINE__,
       {.no_rasterizer_ordered_views = true},
       [](TestQueue& q) { return Options(q).ROVsSupported; },
       [](TestQueue& q) {
         // These arguments have to give a shader that needs ordered views, or the poor device
         // would take it.
         DxbcShaderTranslator translator(0, false, true, false, true, 1, 1);
         CreatePipeline(q, translator.CreateDepthOnlyPixelShader());
       }},
      {__LINE__,
       {.no_stencil_reference = true},
       [](TestQueue& q) { return Options(q).PSSpecifiedStencilRefSupported; },
       [](TestQueue& q) { CreatePipeline(q, StencilReferenceShader()); }},
      {__LINE__,
       {.address_bits_per_resource = 20},
       [](TestQueue& q) { return Options(q).MaxGPUVirtualAddressBitsPerResource > 20; },
       [](TestQueue& q) { q.Create(BufferDescription((1 << 20) + 1), kState); }},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // Created before strict, so the faults don't reach it. It shows that each use works where
    // nothing is denied.
    TestQueue usual;
    testing::StrictDevices strict(test.faults);
    TestQueue poor;
    EXPECT_TRUE(test.is_offered(usual));
    EXPECT_NO_THROW(test.use(usual));
    EXPECT_FALSE(test.is_offered(poor));
    EXPECT_ANY_THROW(test.use(poor));
    // This is the refusal by poor: neither the queries nor the uses on usual may add a report.
    EXPECT_EQ(compat::TakeDeviceReports().size(), 1u);
  }
}

TEST(RequestedFaults, OneCreationFails) {
  testing::StrictDevices strict;
  TestQueue queue;
  // Counts from here on: the first readback is number 1 and the heap number 2. The fault is then
  // used up, so the third creation works.
  compat::FailDeviceCreation(2);
  EXPECT_NO_THROW(queue.CreateReadback(4));
  EXPECT_ANY_THROW(queue.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV));
  EXPECT_NO_THROW(queue.CreateReadback(4));
  EXPECT_TRUE(compat::FailDeviceCreation(5));
  EXPECT_FALSE(compat::FailDeviceCreation(0));
}

TEST(RequestedFaults, ALostDeviceDropsItsWorkAndTellsWhy) {
  testing::StrictDevices strict;
  TestQueue queue;
  const Resource upload = queue.CreateUpload(std::vector<uint32_t>{1});
  const Resource readback = queue.CreateReadback(4);
  ComPtr<ID3D12DeviceRemovedExtendedData> data;
  // A device that still works has no such data; the same query succeeds further down, after the
  // loss.
  EXPECT_EQ(queue->QueryInterface(IID_PPV_ARGS(&data)), E_NOINTERFACE);
  queue.Submit([&](auto& list) { list.CopyResource(readback.Get(), upload.Get()); });
  // Of the operations 3, 4 and 9, the one at index 2 is the last reached, so the breadcrumbs read
  // below have to end at 9.
  compat::RemoveDevices({DXGI_ERROR_DEVICE_HUNG, {3, 4, 9}, 2, 0x1234});

  // Returns although the copy is dropped, because the fences of a removed device go to UINT64_MAX,
  // past the value waited for.
  queue.Await(100);
  EXPECT_EQ(MappedWords(readback)[0], 0u);
  EXPECT_EQ(queue.fence()->GetCompletedValue(), UINT64_MAX);
  EXPECT_EQ(queue->GetDeviceRemovedReason(), DXGI_ERROR_DEVICE_HUNG);
  EXPECT_ANY_THROW(queue.CreateReadback(4));
  ASSERT_EQ(queue->QueryInterface(IID_PPV_ARGS(&data)), S_OK);
  D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT breadcrumbs;
  D3D12_DRED_PAGE_FAULT_OUTPUT page_fault;
  ASSERT_EQ(data->GetAutoBreadcrumbsOutput(&breadcrumbs), S_OK);
  ASSERT_EQ(data->GetPageFaultAllocationOutput(&page_fault), S_OK);
  const D3D12_AUTO_BREADCRUMB_NODE& node = *breadcrumbs.pHeadAutoBreadcrumbNode;
  EXPECT_EQ(node.BreadcrumbCount, 3u);
  EXPECT_EQ(node.pCommandHistory[*node.pLastBreadcrumbValue], 9);
  EXPECT_EQ(page_fault.PageFaultVA, 0x1234u);
  // The loss doesn't reach a device created after it.
  EXPECT_EQ(TestQueue()->GetDeviceRemovedReason(), S_OK);
}

TEST(RequestedFaults, AVendorAndAGraphicsDebugger) {
  testing::StrictDevices strict({.vendor_id = 0x8086, .has_graphics_analysis = true});
  ComPtr<IDXGIFactory2> factory;
  ComPtr<IDXGIAdapter1> adapter;
  DXGI_ADAPTER_DESC description;
  CheckResult(CreateDXGIFactory2(0, IID_PPV_ARGS(&factory)));
  CheckResult(factory->EnumAdapters1(0, &adapter));
  CheckResult(adapter->GetDesc(&description));
  EXPECT_EQ(description.VendorId, 0x8086u);

  ComPtr<IDXGraphicsAnalysis> analysis;
  // DXGI gives out this interface only under a graphics debugger, whose presence
  // has_graphics_analysis feigns.
  ASSERT_EQ(DXGIGetDebugInterface1(0, IID_PPV_ARGS(&analysis)), S_OK);
  analysis->BeginCapture();
  analysis->EndCapture();
  // A begin without its end makes the two counts differ, so mixing them up would show.
  analysis->BeginCapture();
  EXPECT_EQ(compat::GraphicsAnalysisCaptures().begun, 2);
  EXPECT_EQ(compat::GraphicsAnalysisCaptures().ended, 1);
}

}  // namespace
}  // namespace orvane::graphics::d3d12
