// The strict device is late, judges states, and leaves memory dirty.
#include <gmock/gmock.h>
#include <handleapi.h>
#include <synchapi.h>
#include <winbase.h>

#include "test_queue.h"
#include "test_shaders.h"
#include "testing/strict_device.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;  // NOLINT
using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using List = ID3D12GraphicsCommandList;
using Words = std::vector<uint32_t>;

class StrictTest : public ::testing::Test {
 protected:
  // Hands back the fence value that the submission signals, without waiting for it. Both resources
  // have to be of one size, as CopyResource demands.
  uint64_t SubmitCopy(const Resource& destination, const Resource& source) {
    return queue_.Submit([&](List& list) { list.CopyResource(destination.Get(), source.Get()); });
  }

  // Declared before queue_, so it is there when the queue is made and goes after it.
  testing::StrictDevices strict_;
  TestQueue queue_;
  const Resource upload_ = queue_.CreateUpload(Words{1});
  const Resource first_ = queue_.CreateReadback(4);
  const Resource second_ = queue_.CreateReadback(4);
};

TEST_F(StrictTest, AWaitRunsTheQueueUpToItsSignalAndNoFurther) {
  const uint64_t first = SubmitCopy(first_, upload_);
  const uint64_t second = SubmitCopy(second_, upload_);
  EXPECT_EQ(queue_.fence()->GetCompletedValue(), 0u);
  EXPECT_EQ(MappedWords(first_)[0], 0u);
  queue_.Await(first);
  // Waiting again for a value already reached must not move the queue on; otherwise second_ would
  // hold 1 below.
  queue_.Await(first);
  EXPECT_EQ(queue_.fence()->GetCompletedValue(), first);
  EXPECT_EQ(MappedWords(first_)[0], 1u);
  EXPECT_EQ(MappedWords(second_)[0], 0u);

  // Upload memory that is reused too early spoils the result.
  MappedWords(upload_)[0] = 2;
  // Called for its effect: afterwards the fence is expected to stand at the last submission,
  // though nobody waited for it.
  compat::LastPresentedImage();
  EXPECT_EQ(queue_.fence()->GetCompletedValue(), second);
  EXPECT_EQ(MappedWords(second_)[0], 2u);
}

TEST_F(StrictTest, AWaitMayComeBeforeItsSignal) {
  const HANDLE event = CreateEventA(nullptr, TRUE, FALSE, nullptr);
  // 2 is the value of the second submission, and nothing has been submitted yet. The first copy
  // does not bring the signal within reach, so the fence stays at 0. The second does, and as a
  // timeout of 0 merely looks at the event, both copies are expected to have run by then.
  queue_.fence()->SetEventOnCompletion(2, event);
  SubmitCopy(first_, upload_);
  EXPECT_EQ(queue_.fence()->GetCompletedValue(), 0u);
  SubmitCopy(second_, upload_);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
  EXPECT_EQ(MappedWords(second_)[0], 1u);
  CloseHandle(event);
}

TEST_F(StrictTest, AllocatorsHaveToWaitForTheirLists) {
  const uint64_t value = SubmitCopy(first_, upload_);
  queue_.allocator()->SetName(u"early");
  // The arrow resets the allocator, the dot below drops the reference to it. Both come while the
  // list still waits in the queue, so each leaves a report that quotes the name given above.
  EXPECT_EQ(queue_.allocator()->Reset(), E_FAIL);
  queue_.allocator().Reset();
  EXPECT_THAT(compat::TakeDeviceReports(),
              ElementsAre(HasSubstr("\"early\" is reset"), HasSubstr("\"early\" is released")));
  queue_.Await(value);
  // The queue still has to work after losing its allocator. Once this list is done as well, a
  // reset is no longer refused.
  queue_.Await(SubmitCopy(first_, upload_));
  EXPECT_EQ(queue_.allocator()->Reset(), S_OK);
}

TEST_F(StrictTest, MemoryThatNeedNotBeZeroedIsNot) {
  constexpr auto kState = D3D12_RESOURCE_STATE_COPY_DEST;
  const auto last_word = [&](uint64_t size, D3D12_HEAP_FLAGS flags) {
    const Resource buffer = queue_.Create(BufferDescription(size), kState, flags);
    return queue_.Download(buffer, kState).back();
  };
  EXPECT_EQ(last_word(16, D3D12_HEAP_FLAG_NONE), 0u);
  EXPECT_EQ(last_word(32 << 20, D3D12_HEAP_FLAG_CREATE_NOT_ZEROED), 0xCDCDCDCD);
  // The filling is expected to reach up to 32 MiB. The last word of this buffer lies just beyond,
  // so it has to be zero in spite of the flag; the words before it are not looked at.
  EXPECT_EQ(last_word((32 << 20) + 4, D3D12_HEAP_FLAG_CREATE_NOT_ZEROED), 0u);
}

TEST_F(StrictTest, AnAddressInAReleasedBufferIsReported) {
  D3D12_ROOT_PARAMETER parameter{};
  parameter.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV;
  const auto signature = queue_.CreateSignature({&parameter, 1});
  Resource constants = queue_.CreateUpload(Words(4));
  // The list records a bare address, which keeps no hold on the buffer. Setting the view is enough
  // for the report; there is no dispatch.
  const uint64_t value = queue_.Submit([&](List& list) {
    list.SetComputeRootSignature(signature.Get());
    list.SetComputeRootConstantBufferView(0, constants->GetGPUVirtualAddress());
  });
  // Comes after the submission and before the wait, so that by the time the list runs its address
  // leads nowhere.
  constants.Reset();
  queue_.Await(value);
  EXPECT_THAT(compat::TakeDeviceReports(), ElementsAre(HasSubstr("outside of all buffers")));
}

TEST_F(StrictTest, AReleasedResourceMeetsTheAddressSanitizer) {
#ifdef __SANITIZE_ADDRESS__
  Resource source = queue_.CreateUpload(Words{1});
  // The copy takes place inside Await, when the source has already been released, and so reads
  // freed memory. EXPECT_DEATH runs this in a process of its own, and the test itself goes on.
  const auto release_early = [&] {
    const uint64_t value = SubmitCopy(first_, source);
    source.Reset();
    queue_.Await(value);
  };
  EXPECT_DEATH(release_early(), "heap-use-after-free");
#else
  GTEST_SKIP() << "needs the address sanitizer";
#endif
}

// One indexed triangle that uses a resource in every way that a draw can.
class StrictDrawTest : public StrictTest {
 protected:
  // Positions in the root signature: CreatePipeline describes the parameters and Draw sets them by
  // these numbers.
  enum Parameter : UINT { kConstants, kVertices, kTexture, kOutput };

  struct Part {
    const char* name;
    D3D12_RESOURCE_DESC description;
    // The state in which the part is created and which Draw needs; a test that changes it has to
    // bring it back.
    D3D12_RESOURCE_STATES state;
    Resource resource = {};
  };

  StrictDrawTest() {
    // Resources come first, as the copies and views below need them. The name set here is the one
    // that reports quote.
    for (Part* part : parts()) {
      part->resource = queue_.Create(part->description, part->state);
      const std::string_view name = part->name;
      part->resource->SetName(std::u16string(name.begin(), name.end()).c_str());
    }
    Fill(vertices_, std::vector<TestVertex>{{0, 0}, {8, 0}, {0, 8}});
    Fill(indices_, Words{0, 1, 2});

    D3D12_SHADER_RESOURCE_VIEW_DESC view{};
    view.Format = texture_.description.Format;
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    view.Texture2D.MipLevels = 1;
    queue_->CreateShaderResourceView(texture_.resource.Get(), &view, Start(views_));
    queue_->CreateRenderTargetView(target_.resource.Get(), nullptr, Start(targets_));
    queue_->CreateDepthStencilView(depth_.resource.Get(), nullptr, Start(depths_));
    CreatePipeline();
  }

  std::array<Part*, 6> parts() {
    return {&vertices_, &indices_, &texture_, &output_, &target_, &depth_};
  }
  static D3D12_CPU_DESCRIPTOR_HANDLE Start(const ComPtr<ID3D12DescriptorHeap>& heap) {
    return heap->GetCPUDescriptorHandleForHeapStart();
  }

  template <typename T>
  void Fill(const Part& part, const std::vector<T>& values) {
    const Resource upload = queue_.CreateUpload(values);
    // The buffer goes to the copy state and back, so it ends where Draw expects it. The upload
    // buffer dies with this call, which leans on Run having finished the copy by then.
    queue_.Run([&](List& list) {
      Transition(list, part.resource, part.state, D3D12_RESOURCE_STATE_COPY_DEST);
      list.CopyResource(part.resource.Get(), upload.Get());
      Transition(list, part.resource, D3D12_RESOURCE_STATE_COPY_DEST, part.state);
    });
  }

  void CreatePipeline() {
    const D3D12_DESCRIPTOR_RANGE range = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0};
    D3D12_ROOT_PARAMETER parameters[4]{};
    parameters[kConstants].ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
    parameters[kConstants].Constants = {0, 0, 4};
    parameters[kVertices].ParameterType = D3D12_ROOT_PARAMETER_TYPE_SRV;
    // Register 7, because register 0 of the same kind belongs to the texture's range, and both are
    // visible to every stage.
    parameters[kVertices].Descriptor = {7, 0};
    // The type is not set, as zero already means a descriptor table.
    parameters[kTexture].DescriptorTable = {1, &range};
    parameters[kOutput].ParameterType = D3D12_ROOT_PARAMETER_TYPE_UAV;
    signature_ = queue_.CreateSignature(parameters);

    ShaderWriter writer(ProgramType::kPixel);
    {
      // The shader both writes the output and loads the texture, so that a draw uses the two of
      // them.
      const UInt place = ToUInt(writer.Input<float>({"VALUE"}));
      writer.WritableBytes("output", 0).Store(0u, place.x());
      writer.Output<float>({"SV_Target"}) = writer.Texture2D<float>("texture", 0).Load(place("xy"));
    }
    const Shader pixel = writer.Finish();
    const Shader vertex = VertexShader();
    D3D12_GRAPHICS_PIPELINE_STATE_DESC state{};
    state.pRootSignature = signature_.Get();
    state.VS = {vertex.data(), vertex.size()};
    state.PS = {pixel.data(), pixel.size()};
    state.SampleMask = ~0u;
    state.RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID, .CullMode = D3D12_CULL_MODE_NONE};
    // The test lets everything through; it is on so that the draw uses the depth buffer.
    state.DepthStencilState = {.DepthEnable = TRUE, .DepthFunc = D3D12_COMPARISON_FUNC_ALWAYS};
    state.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
    state.NumRenderTargets = 1;
    state.RTVFormats[0] = target_.description.Format;
    state.DSVFormat = depth_.description.Format;
    state.SampleDesc.Count = 1;
    CheckResult(queue_->CreateGraphicsPipelineState(&state, IID_PPV_ARGS(&pipeline_)));
  }

  // Sets all the state itself, so it does not depend on what the list did before. The last change
  // runs directly ahead of the draw and can therefore replace something already set, as the case
  // with the other heap does.
  void Draw(List& list, const TestQueue::Record& last_change = {}) {
    const D3D12_VIEWPORT viewport = {0, 0, 8, 8, 0, 1};
    const D3D12_RECT scissor = {0, 0, 8, 8};
    const D3D12_CPU_DESCRIPTOR_HANDLE target = Start(targets_), depth = Start(depths_);
    const D3D12_INDEX_BUFFER_VIEW indices = {indices_.resource->GetGPUVirtualAddress(), 12,
                                             DXGI_FORMAT_R32_UINT};
    list.SetPipelineState(pipeline_.Get());
    list.SetDescriptorHeaps(1, views_.GetAddressOf());
    list.SetGraphicsRootSignature(signature_.Get());
    list.SetGraphicsRoot32BitConstants(kConstants, 4, Floats({8, 8}).data(), 0);
    list.SetGraphicsRootShaderResourceView(kVertices, vertices_.resource->GetGPUVirtualAddress());
    list.SetGraphicsRootDescriptorTable(kTexture, views_->GetGPUDescriptorHandleForHeapStart());
    list.SetGraphicsRootUnorderedAccessView(kOutput, output_.resource->GetGPUVirtualAddress());
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.OMSetRenderTargets(1, &target, FALSE, &depth);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    list.IASetIndexBuffer(&indices);
    if (last_change) last_change(list);
    list.DrawIndexedInstanced(3, 1, 0, 0, 0);
  }

  // Taking the reports also clears them, so each call starts afresh. The first one includes what
  // the constructor caused.
  std::vector<std::string> ReportsOf(const TestQueue::Record& record) {
    queue_.Run(record);
    return compat::TakeDeviceReports();
  }

  Part vertices_ = {"vertices", BufferDescription(3 * sizeof(TestVertex)),
                    D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE};
  Part indices_ = {"indices", BufferDescription(12), D3D12_RESOURCE_STATE_INDEX_BUFFER};
  Part texture_ = {"texture", TextureDescription(1, 1, DXGI_FORMAT_R8G8B8A8_UNORM),
                   D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE};
  Part output_ = {"output", BufferDescription(4, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
                  D3D12_RESOURCE_STATE_UNORDERED_ACCESS};
  Part target_ = {
      "target",
      TextureDescription(8, 8, DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET),
      D3D12_RESOURCE_STATE_RENDER_TARGET};
  Part depth_ = {"depth",
                 TextureDescription(8, 8, DXGI_FORMAT_D24_UNORM_S8_UINT,
                                    D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL),
                 D3D12_RESOURCE_STATE_DEPTH_WRITE};
  ComPtr<ID3D12DescriptorHeap> views_ = queue_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  ComPtr<ID3D12DescriptorHeap> targets_ = queue_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV);
  ComPtr<ID3D12DescriptorHeap> depths_ = queue_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV);
  ComPtr<ID3D12RootSignature> signature_;
  ComPtr<ID3D12PipelineState> pipeline_;
};

auto Names(std::string_view name) {
  // Each alone would accept an empty list. With its quotation marks a name matches as a whole.
  return AllOf(Not(IsEmpty()), Each(HasSubstr('"' + std::string(name) + '"')));
}

TEST_F(StrictDrawTest, EveryMissingBarrierIsReportedWithItsResource) {
  EXPECT_THAT(ReportsOf([&](List& list) { Draw(list); }), IsEmpty());
  for (const Part* part : parts()) {
    SCOPED_TRACE(part->name);
    // For the two that shaders read, the state of the other stage.
    const auto wrong = part == &texture_ ? D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE
                                         : D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
    // A draw is judged by the states of its own time.
    EXPECT_THAT(ReportsOf([&](List& list) {
                  // The transition after the draw must not count against it. It leaves the part in
                  // the wrong state, and the next list starts from there: its draw is reported,
                  // and its transition then brings the part back before the loop moves on. So the
                  // two lists cannot change places.
                  Draw(list);
                  Transition(list, part->resource, part->state, wrong);
                }),
                IsEmpty());
    EXPECT_THAT(ReportsOf([&](List& list) {
                  Draw(list);
                  Transition(list, part->resource, wrong, part->state);
                }),
                Names(part->name));
  }
}

TEST_F(StrictDrawTest, OtherCommandsAreJudgedToo) {
  constexpr float kBlack[4] = {};
  constexpr auto kSource = D3D12_RESOURCE_STATE_COPY_SOURCE;
  const auto other_views = queue_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  const D3D12_QUERY_HEAP_DESC description = {D3D12_QUERY_HEAP_TYPE_OCCLUSION, 1, 0};
  ComPtr<ID3D12QueryHeap> queries;
  CheckResult(queue_->CreateQueryHeap(&description, IID_PPV_ARGS(&queries)));
  // Each case expects exactly one report and leaves the resources as Draw needs them. The false
  // transition claims that the target is a copy source, but it ends in the target's own state, so
  // nothing has to be repaired after it.
  const struct {
    int line;
    TestQueue::Record record;
    const char* report;
  } kCases[] = {
      {__LINE__, [&](List& l) { l.CopyResource(output_.resource.Get(), upload_.Get()); },
       "\"output\" is the destination"},
      {__LINE__,
       [&](List& l) { l.CopyBufferRegion(first_.Get(), 0, output_.resource.Get(), 0, 4); },
       "\"output\" is the source"},
      {__LINE__, [&](List& l) { Transition(l, target_.resource, kSource, target_.state); },
       "\"target\" has a transition"},
      {__LINE__,
       [&](List& l) {
         Transition(l, target_.resource, target_.state, kSource);
         l.ClearRenderTargetView(Start(targets_), kBlack, 0, nullptr);
         Transition(l, target_.resource, kSource, target_.state);
       },
       "\"target\" is a render target"},
      {__LINE__,
       [&](List& l) {
         // The table was set from views_, so swapping the heap last leaves its handle outside of
         // the one that is bound.
         Draw(l, [&](List&) { l.SetDescriptorHeaps(1, other_views.GetAddressOf()); });
       },
       "outside of the heaps"},
      {__LINE__, [&](List& l) { l.BeginQuery(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, 0); },
       "query is open"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    EXPECT_THAT(ReportsOf(test.record), ElementsAre(HasSubstr(test.report)));
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
