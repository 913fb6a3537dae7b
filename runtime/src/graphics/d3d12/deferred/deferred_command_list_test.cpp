/*
 * Checks that a deferred list, once replayed, makes the same Direct3D calls as calling directly. A
 * RecordingList notes the calls it gets instead of running them, so one can take the direct calls,
 * another the replay, and their notes can be compared. Calls with the same form on both sides go
 * through one shared template; those that differ are written out in pairs. A second test covers
 * the commands that a replay must leave out, and the effect of Reset.
 */
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <gmock/gmock.h>

#include "testing/recording_list.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

// Never followed.
template <typename T>
T* Object(uintptr_t number) {
  // Puts the number into both the low and the high half, so a pointer cut to 32 bits would not
  // compare equal: 2 becomes 0x2000000002.
  return reinterpret_cast<T*>(number << 36 | number);
}
const auto kPipeline = Object<ID3D12PipelineState>(1);
const auto kFirst = Object<ID3D12Resource>(2), kSecond = Object<ID3D12Resource>(3);
const D3D12_TEXTURE_COPY_LOCATION kTo = {.pResource = kFirst, .SubresourceIndex = 4};
const D3D12_TEXTURE_COPY_LOCATION kFrom = {.pResource = kSecond, .PlacedFootprint = {5}};

// The calls that both kinds of list take alike. Their arrays are gone at the replay.
template <typename List>
void RecordCommonCalls(List& list) {
  const std::vector<D3D12_RECT> rects = {{1, 2, 3, 4}, {5, 6, 7, 8}};
  const std::vector<FLOAT> color = {0.1f, 0.2f, 0.3f, 0.4f};
  const std::vector<UINT> words = {11, 12, 13, 14};
  const std::vector<D3D12_CPU_DESCRIPTOR_HANDLE> views = {{21}, {22}, {23}};
  const D3D12_BOX box = {1, 2, 3, 4, 5, 6};
  // The address has bits in both halves, which would show a cut to 32 bits. The large offsets and
  // handles below do the same.
  const D3D12_INDEX_BUFFER_VIEW indices = {0x100000001, 2, DXGI_FORMAT_R16_UINT};
  const D3D12_VERTEX_BUFFER_VIEW vertices[] = {{1, 2, 3}, {4, 5, 6}};
  const D3D12_RESOURCE_BARRIER barriers[] = {
      {.Transition = {kFirst, 1, D3D12_RESOURCE_STATE_COPY_DEST}},
      {.Transition = {kSecond, 2, D3D12_RESOURCE_STATE_COPY_SOURCE}}};
  // Not const, because the Direct3D method takes a plain pointer. The -8 checks that the sign
  // survives.
  D3D12_SAMPLE_POSITION positions[] = {{1, 2}, {3, 4}, {5, 6}, {7, -8}};
  const auto queries = Object<ID3D12QueryHeap>(4);

  list.SetPipelineState(kPipeline);
  // The first pass covers the empty forms with null pointers, the second the filled ones.
  for (const UINT count : {0, 2}) {
    // The replay passes null for an empty array, so the direct call has to as well.
    const D3D12_RECT* const area = count ? rects.data() : nullptr;
    list.ClearDepthStencilView({1}, D3D12_CLEAR_FLAG_STENCIL, 0.5f, 200, count, area);
    list.ClearRenderTargetView({2}, color.data(), count, area);
    list.ClearUnorderedAccessViewUint({3}, {4}, kFirst, words.data(), count, area);
    list.CopyTextureRegion(&kTo, 1, 2, 3, &kFrom, count ? &box : nullptr);
    list.IASetIndexBuffer(count ? &indices : nullptr);
    // Crosses the cases: no targets with a depth-stencil view, then two targets without one.
    list.OMSetRenderTargets(count, views.data(), FALSE, count ? nullptr : &views[2]);
    list.SetSamplePositions(count, 2, count ? positions : nullptr);
  }
  // Eight targets in one range, but only one handle left in the vector. Copying more than the
  // first would read past its end.
  list.OMSetRenderTargets(8, &views[2], TRUE, nullptr);
  list.CopyBufferRegion(kFirst, 0x100000001, kSecond, 0x200000002, 0x300000003);
  list.CopyResource(kFirst, kSecond);
  list.Dispatch(1, 2, 3);
  list.DrawIndexedInstanced(1, 2, 3, -4, 5);
  list.DrawInstanced(1, 2, 3, 4);
  list.BeginQuery(queries, D3D12_QUERY_TYPE_OCCLUSION, 5);
  list.EndQuery(queries, D3D12_QUERY_TYPE_OCCLUSION, 6);
  list.ResolveQueryData(queries, D3D12_QUERY_TYPE_OCCLUSION, 1, 2, kFirst, 3);
  list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  list.IASetVertexBuffers(1, 2, vertices);
  list.OMSetBlendFactor(color.data());
  list.OMSetStencilRef(7);
  list.ResourceBarrier(2, barriers);
  list.SetComputeRootSignature(Object<ID3D12RootSignature>(5));
  list.SetGraphicsRootSignature(Object<ID3D12RootSignature>(6));
  list.SetComputeRoot32BitConstants(1, 3, words.data(), 2);
  list.SetGraphicsRoot32BitConstants(2, 4, words.data(), 1);
  list.SetComputeRootDescriptorTable(1, {0x100000002});
  list.SetGraphicsRootDescriptorTable(3, {4});
  list.SetComputeRootConstantBufferView(1, 0x100000002);
  list.SetGraphicsRootConstantBufferView(3, 4);
  list.SetComputeRootShaderResourceView(5, 6);
  list.SetGraphicsRootShaderResourceView(7, 8);
  list.SetComputeRootUnorderedAccessView(9, 10);
  list.SetGraphicsRootUnorderedAccessView(11, 12);
  list.EndEvent();
}

// The initial size of zero makes the stream grow while recording, so this also covers records that
// get moved.
TEST(DeferredCommandListTest, EveryKindArrivesAsIfCalledDirectly) {
  DeferredCommandList deferred(0);
  RecordingList direct, replayed;
  RecordCommonCalls(deferred);
  RecordCommonCalls(direct);

  // From here on the two sides differ in form, and each direct call spells out what the player
  // must make of the shorter deferred one.
  deferred.CopyTextureRegion(&kTo, &kFrom);
  direct.CopyTextureRegion(&kTo, 0, 0, 0, &kFrom, nullptr);
  const D3D12_RECT rect = {1, 2, 3, 4};
  deferred.RSSetScissorRects(rect);
  direct.RSSetScissorRects(1, &rect);
  const D3D12_VIEWPORT viewport = {1, 2, 3, 4, 5, 6};
  deferred.RSSetViewports(viewport);
  direct.RSSetViewports(1, &viewport);
  ID3D12DescriptorHeap* const heaps[] = {Object<ID3D12DescriptorHeap>(7),
                                         Object<ID3D12DescriptorHeap>(8)};
  deferred.SetDescriptorHeaps(heaps[0], heaps[1]);
  direct.SetDescriptorHeaps(2, heaps);
  // Without a view heap the sampler heap has to move to the front, with a count of one.
  deferred.SetDescriptorHeaps(nullptr, heaps[1]);
  direct.SetDescriptorHeaps(1, heaps + 1);
  deferred.SetDescriptorHeaps(nullptr, nullptr);
  direct.SetDescriptorHeaps(0, heaps);
  // The view stops before the "n" and has no zero of its own. The expected size of 5 is four
  // characters and the added zero.
  deferred.BeginEvent(std::string_view("drawn", 4));
  direct.BeginEvent(1, "draw", 5);
  deferred.SetMarker("");
  direct.SetMarker(1, "", 1);
  std::atomic<ID3D12PipelineState*> pending = nullptr;
  // Still null while recording. The next line fills it before Execute, so the pipeline arrives
  // only if the player loads it during the replay.
  deferred.SetPendingPipelineState(&pending);
  direct.SetPipelineState(pending = Object<ID3D12PipelineState>(9));

  // The same object serves as both interfaces; without the second, the sample positions would be
  // missing.
  deferred.Execute(&replayed, &replayed);
  EXPECT_THAT(replayed.calls, ::testing::ElementsAreArray(direct.calls));
}

TEST(DeferredCommandListTest, DropsWhatCannotRun) {
  DeferredCommandList deferred;
  const auto work = [&] {
    deferred.DrawInstanced(1, 1, 0, 0);
    deferred.DrawIndexedInstanced(1, 1, 0, 0, 0);
    deferred.Dispatch(1, 1, 1);
  };
  const std::atomic<ID3D12PipelineState*> pending = nullptr;
  // No pipeline has been set yet, so none of the three may arrive.
  work();
  deferred.SetPipelineState(kPipeline);
  // Stays null, and so must cancel the pipeline set just before it.
  deferred.SetPendingPipelineState(&pending);
  work();
  deferred.SetPipelineState(kPipeline);
  // Dropped because Execute gets no second interface below.
  deferred.SetSamplePositions(0, 0, nullptr);
  // The kinds run from 0 to 40, so 41 is the first unused number. The dispatch behind it arrives
  // only if the player skips exactly its three argument words.
  deferred.WriteCommand(41, 3 * sizeof(uint64_t));
  deferred.Dispatch(1, 1, 1);
  deferred.SetPipelineState(nullptr);
  work();

  RecordingList list;
  deferred.Execute(&list, nullptr);
  // Takes the calls out of the list, so that it is empty for the replay after Reset.
  EXPECT_THAT(std::exchange(list.calls, {}),
              ElementsAre(StartsWith("SetPipelineState"), StartsWith("SetPipelineState"),
                          StartsWith("Dispatch")));
  deferred.Reset();
  deferred.Execute(&list, nullptr);
  EXPECT_THAT(list.calls, IsEmpty());
}

}  // namespace
}  // namespace orvane::graphics::d3d12
