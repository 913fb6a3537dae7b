// Recording. The replay is in deferred_command_player.cpp.
#include <orvane/graphics/d3d12/deferred_command_list.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "deferred_commands.h"

namespace orvane::graphics::d3d12 {
namespace {

// Turns a pointer to four values into an array that a record can hold by value. The pointer must
// not be null, as all four are read.
template <typename T>
std::array<T, 4> FourOf(const T* values) {
  return {values[0], values[1], values[2], values[3]};
}

}  // namespace

// The size is only a reservation, rounded down to whole 64-bit words: 100 bytes reserve 12. Zero
// is fine, since WriteCommand grows the stream as needed.
DeferredCommandList::DeferredCommandList(size_t initial_size_bytes) {
  stream_.reserve(initial_size_bytes / sizeof(uint64_t));
}

// Appends one header word and room for the arguments, and returns where the arguments go. The
// pointer holds only until the next write, which may move the stream. A caller may pass a number
// that is no Command; the replay then steps over it.
void* DeferredCommandList::WriteCommand(uint32_t command, size_t argument_size_bytes) {
  // Rounds up so that the next header starts on a word again: 12 bytes take (12 + 7) / 8 = 2
  // words, and 0 bytes take none.
  const size_t words = (argument_size_bytes + sizeof(uint64_t) - 1) / sizeof(uint64_t);
  const size_t start = stream_.size();
  // Growing also zeroes the new words, which WriteText needs for its closing zero.
  stream_.resize(start + 1 + words);
  // The count leaves out the header itself, because the replay has already stepped past that when
  // it adds the count.
  stream_[start] = std::bit_cast<uint64_t>(deferred::Header{command, static_cast<uint32_t>(words)});
  // Taken after the resize, as a pointer from before it could be left dangling.
  return stream_.data() + start + 1;
}

// Stores the record and, right behind it, a copy of the items, so the caller's arrays may go once
// the call returns. Pointers inside a record are copied as mere pointers, without taking a
// reference, so the objects they name must live until the last replay.
template <typename Record, typename Item>
void DeferredCommandList::Write(Command command, const Record& record,
                                std::span<const Item> items) {
  // The items start at the end of the record, which itself starts on a word. A record size that is
  // no multiple of the item's alignment would leave them misaligned for the player, which reads
  // them in place.
  static_assert(sizeof(Record) % alignof(Item) == 0);
  auto* const arguments = static_cast<std::byte*>(
      WriteCommand(static_cast<uint32_t>(command), sizeof(Record) + items.size_bytes()));
  std::memcpy(arguments, &record, sizeof(Record));
  // An empty span may hold a null pointer, which memcpy must not get even for zero bytes.
  if (!items.empty()) std::memcpy(arguments + sizeof(Record), items.data(), items.size_bytes());
}

// Stores the length, the characters and a zero. "draw" needs 4 + 4 + 1 = 9 bytes and so takes two
// words.
void DeferredCommandList::WriteText(Command command, std::string_view text) {
  auto* const record = static_cast<deferred::Text*>(
      WriteCommand(static_cast<uint32_t>(command), sizeof(deferred::Text) + text.size() + 1));
  // Does not count the zero; the player adds it again.
  record->length = static_cast<UINT>(text.size());
  // The view need not end in a zero. The one behind the copy is left from the zeroed words of
  // WriteCommand.
  std::ranges::copy(text, reinterpret_cast<char*>(record + 1));
}

// With a count of zero the rectangles may be null, and the replay passes null too.
void DeferredCommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                D3D12_CLEAR_FLAGS flags, FLOAT depth, UINT8 stencil,
                                                UINT rect_count, const D3D12_RECT* rects) {
  Write(Command::kClearDepthStencilView,
        deferred::ClearDepthStencil{view, flags, depth, stencil, rect_count},
        std::span(rects, rect_count));
}

// Only the handle is kept, not the descriptor behind it. Direct3D reads that descriptor when the
// replay makes the call, so it must stay unchanged until then.
void DeferredCommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                const FLOAT color[4], UINT rect_count,
                                                const D3D12_RECT* rects) {
  Write(Command::kClearRenderTargetView,
        deferred::ClearRenderTarget{view, FourOf(color), rect_count}, std::span(rects, rect_count));
}

// Both handles are needed by the Direct3D call: the GPU one from the bound shader-visible heap and
// the CPU one for the same view. As with the other clears, what they refer to must last until the
// replay.
void DeferredCommandList::ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE visible_view,
                                                       D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                       ID3D12Resource* resource,
                                                       const UINT values[4], UINT rect_count,
                                                       const D3D12_RECT* rects) {
  Write(Command::kClearUnorderedAccessViewUint,
        deferred::ClearUnorderedAccess{visible_view, view, resource, FourOf(values), rect_count},
        std::span(rects, rect_count));
}

void DeferredCommandList::CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                                           ID3D12Resource* source, UINT64 source_offset,
                                           UINT64 size) {
  Write(Command::kCopyBufferRegion,
        deferred::CopyBuffer{destination, destination_offset, source, source_offset, size});
}

void DeferredCommandList::CopyResource(ID3D12Resource* destination, ID3D12Resource* source) {
  Write(Command::kCopyResource, deferred::CopyResource{destination, source});
}

// Copies a whole subresource to the origin. Its own command keeps the offsets and the box out of
// the stream; the player fills in zeros and a null box.
void DeferredCommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination,
                                            const D3D12_TEXTURE_COPY_LOCATION* source) {
  // Both locations are copied by value, so neither pointer may be null and both may point to
  // temporaries.
  Write(Command::kCopyTexture, deferred::CopyTexture{*destination, *source});
}

void DeferredCommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x,
                                            UINT y, UINT z,
                                            const D3D12_TEXTURE_COPY_LOCATION* source,
                                            const D3D12_BOX* source_box) {
  // A null box means the whole source, while an empty box would copy nothing. The flag therefore
  // tells the two apart, and the stored box counts only when it is set.
  Write(Command::kCopyTextureRegion,
        deferred::CopyTextureRegion{*destination, x, y, z, *source,
                                    source_box ? *source_box : D3D12_BOX{}, source_box != nullptr});
}

// Recorded whether or not a pipeline is set. Like the draws, it is kept or dropped at the replay,
// since only then is it known whether a pending pipeline has arrived.
void DeferredCommandList::Dispatch(UINT x, UINT y, UINT z) {
  Write(Command::kDispatch, deferred::Dispatch{x, y, z});
}

void DeferredCommandList::DrawIndexedInstanced(UINT index_count, UINT instance_count,
                                               UINT start_index, INT base_vertex,
                                               UINT start_instance) {
  Write(
      Command::kDrawIndexedInstanced,
      deferred::DrawIndexed{index_count, instance_count, start_index, base_vertex, start_instance});
}

void DeferredCommandList::DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                                        UINT start_instance) {
  Write(Command::kDrawInstanced,
        deferred::Draw{vertex_count, instance_count, start_vertex, start_instance});
}

// Shares its record with EndQuery; the command number alone tells them apart.
void DeferredCommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) {
  Write(Command::kBeginQuery, deferred::Query{heap, type, index});
}

void DeferredCommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) {
  Write(Command::kEndQuery, deferred::Query{heap, type, index});
}

void DeferredCommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first,
                                           UINT count, ID3D12Resource* destination, UINT64 offset) {
  Write(Command::kResolveQueryData,
        deferred::ResolveQueries{heap, type, first, count, destination, offset});
}

// The barriers stay together in one command, so they reach Direct3D as a single batch, in the
// order given.
void DeferredCommandList::ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) {
  Write(Command::kResourceBarrier, deferred::Barriers{count}, std::span(barriers, count));
}

// A null view is stored as a zeroed one. Its format is then DXGI_FORMAT_UNKNOWN, which the player
// turns back into null, so a view of that format unbinds the buffer as well.
void DeferredCommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) {
  Write(Command::kIASetIndexBuffer, view ? *view : D3D12_INDEX_BUFFER_VIEW{});
}

// The value is its own record. It still takes a full word, although the enumeration is smaller.
void DeferredCommandList::IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  Write(Command::kIASetPrimitiveTopology, topology);
}

void DeferredCommandList::IASetVertexBuffers(UINT first_slot, UINT count,
                                             const D3D12_VERTEX_BUFFER_VIEW* views) {
  Write(Command::kIASetVertexBuffers, deferred::VertexBuffers{first_slot, count},
        std::span(views, count));
}

// Unlike the Direct3D method, this takes no null for the default factor, as FourOf reads the four
// values.
void DeferredCommandList::OMSetBlendFactor(const FLOAT factor[4]) {
  Write(Command::kOMSetBlendFactor, FourOf(factor));
}

// Keeps the handles in a record of fixed size instead of behind it, with a flag for the optional
// depth-stencil view.
void DeferredCommandList::OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets,
                                             BOOL is_one_range,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  deferred::RenderTargets record{.is_one_range = is_one_range != FALSE,
                                 .has_depth_stencil = depth_stencil != nullptr};
  // Targets past the eighth are dropped, so the count fits both the array and its 8-bit field.
  record.target_count = static_cast<UINT8>(std::min<size_t>(count, record.targets.size()));
  // In one range only the first handle is given and Direct3D works out the others, so reading more
  // could run past the caller's array. Eight targets in one range thus keep a count of 8 but copy
  // one handle; three separate ones copy three.
  std::copy_n(targets, is_one_range ? std::min(count, 1u) : record.target_count,
              record.targets.begin());
  if (depth_stencil) record.depth_stencil = *depth_stencil;
  Write(Command::kOMSetRenderTargets, record);
}

void DeferredCommandList::OMSetStencilRef(UINT reference) {
  Write(Command::kOMSetStencilRef, reference);
}

void DeferredCommandList::RSSetScissorRects(const D3D12_RECT& rect) {
  Write(Command::kRSSetScissorRects, rect);
}

void DeferredCommandList::RSSetViewports(const D3D12_VIEWPORT& viewport) {
  Write(Command::kRSSetViewports, viewport);
}

// Null is allowed: the replay then drops draws and dispatches until a later command sets a
// pipeline.
void DeferredCommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
  Write(Command::kSetPipelineState, pipeline);
}

// Records the address of the pointer, not its value, so work can be recorded before its pipeline
// exists. The player loads the value when it gets there, so the atomic must outlive the last
// replay. If it still holds null, the draws and dispatches that follow are dropped.
void DeferredCommandList::SetPendingPipelineState(const std::atomic<ID3D12PipelineState*>* place) {
  Write(Command::kSetPendingPipelineState, place);
}

// The array holds the samples of each pixel in turn, so 2 samples for 2 pixels mean 4 positions.
// If either count is zero nothing is read and the pointer may be null.
void DeferredCommandList::SetSamplePositions(UINT samples_per_pixel, UINT pixel_count,
                                             const D3D12_SAMPLE_POSITION* positions) {
  Write(Command::kSetSamplePositions, deferred::SamplePositions{samples_per_pixel, pixel_count},
        std::span(positions, samples_per_pixel * pixel_count));
}

// Either heap may be null. The nulls are kept here and left out by the player.
void DeferredCommandList::SetDescriptorHeaps(ID3D12DescriptorHeap* view_heap,
                                             ID3D12DescriptorHeap* sampler_heap) {
  Write(Command::kSetDescriptorHeaps, deferred::DescriptorHeaps{view_heap, sampler_heap});
}

void DeferredCommandList::SetComputeRootSignature(ID3D12RootSignature* signature) {
  Write(Command::kSetComputeRootSignature, signature);
}

void DeferredCommandList::SetGraphicsRootSignature(ID3D12RootSignature* signature) {
  Write(Command::kSetGraphicsRootSignature, signature);
}

// The last argument is the place of the first constant within the root parameter, not an index
// into the values. A count of 3 with a first of 2 sets constants 2, 3 and 4 from values 0, 1 and
// 2.
void DeferredCommandList::SetComputeRoot32BitConstants(UINT parameter, UINT count,
                                                       const void* values, UINT first) {
  Write(Command::kSetComputeRoot32BitConstants, deferred::RootConstants{parameter, count, first},
        std::span(static_cast<const UINT*>(values), count));
}

void DeferredCommandList::SetGraphicsRoot32BitConstants(UINT parameter, UINT count,
                                                        const void* values, UINT first) {
  Write(Command::kSetGraphicsRoot32BitConstants, deferred::RootConstants{parameter, count, first},
        std::span(static_cast<const UINT*>(values), count));
}

void DeferredCommandList::SetComputeRootDescriptorTable(UINT parameter,
                                                        D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Write(Command::kSetComputeRootDescriptorTable, deferred::RootTable{parameter, base});
}

void DeferredCommandList::SetGraphicsRootDescriptorTable(UINT parameter,
                                                         D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Write(Command::kSetGraphicsRootDescriptorTable, deferred::RootTable{parameter, base});
}

// Only the address is stored. The buffer behind it is not copied and must hold its data until the
// GPU has read it.
void DeferredCommandList::SetComputeRootConstantBufferView(UINT parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetComputeRootConstantBufferView, deferred::RootView{parameter, address});
}

void DeferredCommandList::SetGraphicsRootConstantBufferView(UINT parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetGraphicsRootConstantBufferView, deferred::RootView{parameter, address});
}

void DeferredCommandList::SetComputeRootShaderResourceView(UINT parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetComputeRootShaderResourceView, deferred::RootView{parameter, address});
}

void DeferredCommandList::SetGraphicsRootShaderResourceView(UINT parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetGraphicsRootShaderResourceView, deferred::RootView{parameter, address});
}

void DeferredCommandList::SetComputeRootUnorderedAccessView(UINT parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetComputeRootUnorderedAccessView, deferred::RootView{parameter, address});
}

void DeferredCommandList::SetGraphicsRootUnorderedAccessView(UINT parameter,
                                                             D3D12_GPU_VIRTUAL_ADDRESS address) {
  Write(Command::kSetGraphicsRootUnorderedAccessView, deferred::RootView{parameter, address});
}

// The characters are copied, so the text may be a temporary.
void DeferredCommandList::BeginEvent(std::string_view text) {
  WriteText(Command::kBeginEvent, text);
}

// Takes a single word, the header, with no arguments behind it.
void DeferredCommandList::EndEvent() {
  WriteCommand(static_cast<uint32_t>(Command::kEndEvent), 0);
}

void DeferredCommandList::SetMarker(std::string_view text) {
  WriteText(Command::kSetMarker, text);
}

}  // namespace orvane::graphics::d3d12
