// The replay of a deferred command list.
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <bit>

#include "deferred_commands.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace deferred;
using List = ID3D12GraphicsCommandList;

constexpr UINT kNarrowTextMetadata = 1;

// Reads the arguments in place, without a copy. Nothing checks the type, so it must be the one
// that the recording side wrote for this command. Alignment holds because arguments start on a
// 64-bit word.
template <typename Record>
const Record& As(const void* arguments) {
  return *static_cast<const Record*>(arguments);
}

// Null when there are none.
template <typename Item, typename Record>
const Item* ItemsBehind(const Record& record, UINT count) {
  // The items start where the record ends, padding included, just as Write laid them out.
  return count ? reinterpret_cast<const Item*>(&record + 1) : nullptr;
}

}  // namespace

// Turns the commands of one replay back into calls. The overloads of Play pick the call by record
// type; where several commands share a record, the caller also passes the list method. It
// remembers from command to command whether there is a pipeline to draw with.
class DeferredCommandList::Player {
 public:
  // The second interface may be null, which only costs the sample positions.
  Player(List& list, ID3D12GraphicsCommandList1* list_1) : list_(list), list_1_(list_1) {}

  void Route(Command command, const void* arguments);

 private:
  void Play(const ClearDepthStencil& clear) {
    list_.ClearDepthStencilView(clear.view, clear.flags, clear.depth, clear.stencil,
                                clear.rect_count, ItemsBehind<D3D12_RECT>(clear, clear.rect_count));
  }
  void Play(const ClearRenderTarget& clear) {
    list_.ClearRenderTargetView(clear.view, clear.color.data(), clear.rect_count,
                                ItemsBehind<D3D12_RECT>(clear, clear.rect_count));
  }
  void Play(const ClearUnorderedAccess& clear) {
    list_.ClearUnorderedAccessViewUint(clear.visible_view, clear.view, clear.resource,
                                       clear.values.data(), clear.rect_count,
                                       ItemsBehind<D3D12_RECT>(clear, clear.rect_count));
  }
  void Play(const CopyBuffer& copy) {
    list_.CopyBufferRegion(copy.destination, copy.destination_offset, copy.source,
                           copy.source_offset, copy.size);
  }
  // The qualified name is needed here and for the two like it below: inside this class the bare
  // name would find the recording method of DeferredCommandList.
  void Play(const deferred::CopyResource& copy) {
    list_.CopyResource(copy.destination, copy.source);
  }
  void Play(const CopyTexture& copy) {
    // The stream holds no offsets or box for this kind, so the whole source goes to the origin.
    list_.CopyTextureRegion(&copy.destination, 0, 0, 0, &copy.source, nullptr);
  }
  void Play(const deferred::CopyTextureRegion& copy) {
    // Null stands for the whole source; the stored box must not be passed without its flag.
    list_.CopyTextureRegion(&copy.destination, copy.x, copy.y, copy.z, &copy.source,
                            copy.has_source_box ? &copy.source_box : nullptr);
  }
  void Play(const deferred::Dispatch& groups) {
    // Without a pipeline there is nothing to run, so the command is dropped. The draws below do
    // the same, while other commands still go through and keep the list's state up to date.
    if (has_pipeline_) list_.Dispatch(groups.x, groups.y, groups.z);
  }
  void Play(const DrawIndexed& draw) {
    if (!has_pipeline_) return;
    list_.DrawIndexedInstanced(draw.index_count, draw.instance_count, draw.start_index,
                               draw.base_vertex, draw.start_instance);
  }
  void Play(const Draw& draw) {
    if (!has_pipeline_) return;
    list_.DrawInstanced(draw.vertex_count, draw.instance_count, draw.start_vertex,
                        draw.start_instance);
  }
  // Beginning and ending a query have the same signature, so one overload serves both.
  void Play(const Query& query, decltype(&List::BeginQuery) method) {
    (list_.*method)(query.heap, query.type, query.index);
  }
  void Play(const ResolveQueries& resolve) {
    list_.ResolveQueryData(resolve.heap, resolve.type, resolve.first, resolve.query_count,
                           resolve.destination, resolve.offset);
  }
  void Play(const Barriers& barriers) {
    list_.ResourceBarrier(barriers.count,
                          ItemsBehind<D3D12_RESOURCE_BARRIER>(barriers, barriers.count));
  }
  void Play(const D3D12_INDEX_BUFFER_VIEW& view) {
    // The recording side stores a null view as a zeroed one, whose format is the unknown one.
    list_.IASetIndexBuffer(view.Format == DXGI_FORMAT_UNKNOWN ? nullptr : &view);
  }
  void Play(const VertexBuffers& buffers) {
    list_.IASetVertexBuffers(buffers.first_slot, buffers.count,
                             ItemsBehind<D3D12_VERTEX_BUFFER_VIEW>(buffers, buffers.count));
  }
  void Play(const RenderTargets& views) {
    // Handles beyond the recorded ones are zero. In one range just the first is filled, although
    // the count may be higher.
    list_.OMSetRenderTargets(views.target_count, views.targets.data(), views.is_one_range,
                             views.has_depth_stencil ? &views.depth_stencil : nullptr);
  }
  // The constants follow the record directly. The method takes an untyped pointer, so no item type
  // is needed.
  void Play(const RootConstants& constants, decltype(&List::SetComputeRoot32BitConstants) method) {
    (list_.*method)(constants.parameter, constants.count, &constants + 1, constants.first);
  }
  // Serves six commands: constant buffer, shader resource and unordered access views, each for
  // compute and graphics.
  void Play(const RootView& view, decltype(&List::SetComputeRootConstantBufferView) method) {
    (list_.*method)(view.parameter, view.address);
  }
  void Play(const RootTable& table, decltype(&List::SetComputeRootDescriptorTable) method) {
    (list_.*method)(table.parameter, table.base);
  }
  // Closes the gaps, as Direct3D wants no null among the heaps it is given. With only a sampler
  // heap, that one lands in slot 0 and the count is 1; with neither, the count is 0.
  void Play(const DescriptorHeaps& given) {
    std::array<ID3D12DescriptorHeap*, 2> heaps{};
    UINT count = 0;
    if (given.view_heap) heaps[count++] = given.view_heap;
    if (given.sampler_heap) heaps[count++] = given.sampler_heap;
    list_.SetDescriptorHeaps(count, heaps.data());
  }
  void Play(const SamplePositions& samples) {
    // The method came with the newer interface. Where that is absent the command is dropped and
    // the rest of the replay goes on.
    if (!list_1_) return;
    const auto* positions = ItemsBehind<D3D12_SAMPLE_POSITION>(
        samples, samples.samples_per_pixel * samples.pixel_count);
    // The interface lacks the const, but only reads them.
    list_1_->SetSamplePositions(samples.samples_per_pixel, samples.pixel_count,
                                const_cast<D3D12_SAMPLE_POSITION*>(positions));
  }
  // The size passed on includes the closing zero: "draw" has a length of 4 and is passed as 5
  // bytes.
  void Play(const Text& text, decltype(&List::SetMarker) method) {
    (list_.*method)(kNarrowTextMetadata, &text + 1, text.length + 1);
  }
  // Takes both ready and pending pipelines. A null one is not passed on, so the list still has the
  // earlier pipeline bound; only the cleared flag keeps later work from running with it.
  void SetPipeline(ID3D12PipelineState* pipeline) {
    has_pipeline_ = pipeline != nullptr;
    if (pipeline) list_.SetPipelineState(pipeline);
  }

  List& list_;
  ID3D12GraphicsCommandList1* const list_1_;
  // Starts out false for each replay, whatever the list has bound already. A recording must
  // therefore set its own pipeline before its first draw or dispatch.
  bool has_pipeline_ = false;
};

// Matches each command with the record type it was written with; a wrong pair would misread the
// stream without an error. There is no default case, so an unknown number does nothing and Execute
// moves on to the next command.
void DeferredCommandList::Player::Route(Command command, const void* arguments) {
  switch (command) {
    case Command::kClearDepthStencilView:
      return Play(As<ClearDepthStencil>(arguments));
    case Command::kClearRenderTargetView:
      return Play(As<ClearRenderTarget>(arguments));
    case Command::kClearUnorderedAccessViewUint:
      return Play(As<ClearUnorderedAccess>(arguments));
    case Command::kCopyBufferRegion:
      return Play(As<CopyBuffer>(arguments));
    case Command::kCopyResource:
      return Play(As<deferred::CopyResource>(arguments));
    case Command::kCopyTexture:
      return Play(As<CopyTexture>(arguments));
    case Command::kCopyTextureRegion:
      return Play(As<deferred::CopyTextureRegion>(arguments));
    case Command::kDispatch:
      return Play(As<deferred::Dispatch>(arguments));
    case Command::kDrawIndexedInstanced:
      return Play(As<DrawIndexed>(arguments));
    case Command::kDrawInstanced:
      return Play(As<Draw>(arguments));
    case Command::kResolveQueryData:
      return Play(As<ResolveQueries>(arguments));
    case Command::kResourceBarrier:
      return Play(As<Barriers>(arguments));
    case Command::kIASetVertexBuffers:
      return Play(As<VertexBuffers>(arguments));
    case Command::kOMSetRenderTargets:
      return Play(As<RenderTargets>(arguments));
    case Command::kSetDescriptorHeaps:
      return Play(As<DescriptorHeaps>(arguments));
    case Command::kSetSamplePositions:
      return Play(As<SamplePositions>(arguments));
    // Query is shared by two commands, so the method has to be named. The root constants, tables
    // and views below work the same way.
    case Command::kBeginQuery:
      return Play(As<Query>(arguments), &List::BeginQuery);
    case Command::kEndQuery:
      return Play(As<Query>(arguments), &List::EndQuery);
    case Command::kIASetIndexBuffer:
      return Play(As<D3D12_INDEX_BUFFER_VIEW>(arguments));
    case Command::kIASetPrimitiveTopology:
      return list_.IASetPrimitiveTopology(As<D3D12_PRIMITIVE_TOPOLOGY>(arguments));
    case Command::kOMSetBlendFactor:
      // The four factors lie in a row, so the address of the first is the array that Direct3D
      // expects.
      return list_.OMSetBlendFactor(&As<FLOAT>(arguments));
    case Command::kOMSetStencilRef:
      return list_.OMSetStencilRef(As<UINT>(arguments));
    case Command::kRSSetScissorRects:
      // The record is the rectangle itself, passed as an array of one. The viewport goes the same
      // way.
      return list_.RSSetScissorRects(1, &As<D3D12_RECT>(arguments));
    case Command::kRSSetViewports:
      return list_.RSSetViewports(1, &As<D3D12_VIEWPORT>(arguments));
    case Command::kSetComputeRootSignature:
      return list_.SetComputeRootSignature(As<ID3D12RootSignature*>(arguments));
    case Command::kSetComputeRoot32BitConstants:
      return Play(As<RootConstants>(arguments), &List::SetComputeRoot32BitConstants);
    case Command::kSetComputeRootDescriptorTable:
      return Play(As<RootTable>(arguments), &List::SetComputeRootDescriptorTable);
    case Command::kSetComputeRootConstantBufferView:
      return Play(As<RootView>(arguments), &List::SetComputeRootConstantBufferView);
    case Command::kSetComputeRootShaderResourceView:
      return Play(As<RootView>(arguments), &List::SetComputeRootShaderResourceView);
    case Command::kSetComputeRootUnorderedAccessView:
      return Play(As<RootView>(arguments), &List::SetComputeRootUnorderedAccessView);
    case Command::kSetGraphicsRootSignature:
      return list_.SetGraphicsRootSignature(As<ID3D12RootSignature*>(arguments));
    case Command::kSetGraphicsRoot32BitConstants:
      return Play(As<RootConstants>(arguments), &List::SetGraphicsRoot32BitConstants);
    case Command::kSetGraphicsRootDescriptorTable:
      return Play(As<RootTable>(arguments), &List::SetGraphicsRootDescriptorTable);
    case Command::kSetGraphicsRootConstantBufferView:
      return Play(As<RootView>(arguments), &List::SetGraphicsRootConstantBufferView);
    case Command::kSetGraphicsRootShaderResourceView:
      return Play(As<RootView>(arguments), &List::SetGraphicsRootShaderResourceView);
    case Command::kSetGraphicsRootUnorderedAccessView:
      return Play(As<RootView>(arguments), &List::SetGraphicsRootUnorderedAccessView);
    case Command::kSetPipelineState:
      return SetPipeline(As<ID3D12PipelineState*>(arguments));
    case Command::kSetPendingPipelineState:
      // The stream holds the address of the atomic, which is read only now. With acquire, a thread
      // that stored the pointer with release has its earlier writes to the pipeline seen here too.
      return SetPipeline(
          As<const std::atomic<ID3D12PipelineState*>*>(arguments)->load(std::memory_order_acquire));
    case Command::kBeginEvent:
      return Play(As<Text>(arguments), &List::BeginEvent);
    case Command::kEndEvent:
      // Must not look at the arguments: there are none, and if this is the last command the
      // pointer is at the end of the stream.
      return list_.EndEvent();
    case Command::kSetMarker:
      return Play(As<Text>(arguments), &List::SetMarker);
  }
}

// Walks the stream from header to header and hands each command to a player. The stream is not
// changed, so it can be replayed again until it is reset. The first list must not be null; the
// second may be.
void DeferredCommandList::Execute(ID3D12GraphicsCommandList* command_list,
                                  ID3D12GraphicsCommandList1* command_list_1) const {
  Player player(*command_list, command_list_1);
  // No step in the loop head, as each command has its own length. A dispatch of 12 bytes has its
  // header in word 0 and its arguments in words 1 and 2, so the next header is word 3.
  for (size_t word = 0; word < stream_.size();) {
    const auto header = std::bit_cast<Header>(stream_[word++]);
    player.Route(static_cast<Command>(header.command), stream_.data() + word);
    // Uses the recorded length, not the kind, so commands that were dropped or are unknown are
    // skipped correctly too.
    word += header.argument_words;
  }
}

}  // namespace orvane::graphics::d3d12
