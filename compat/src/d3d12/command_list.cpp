/*
 * Turns the calls on a command list into small functions that run later against a Processor. Each
 * recording method checks or copies what the caller passed and gives a lambda to Record, which
 * appends it to the stream of the current Commands. MakeWork wraps those Commands for the engine,
 * which replays them between BeginList and EndList. The allocator owns the Commands jointly with
 * the list and the queued work, and hands them out again once neither of the two holds them. What
 * a lambda captures must be trivially copyable, so arrays of variable length go through Keep and
 * objects are captured as plain pointers.
 */
#include "command_list.h"

#include <algorithm>
#include <array>

#include "d3d12/resources/copies.h"
#include "report.h"

namespace compat::d3d12 {
namespace {

// Asked while recording, so the report comes at the faulty call and not when the list is run. True
// tells the caller to drop the command.
bool IsMissing(const char* command, const void* object) {
  if (!object) Report("%s: a null pointer", command);
  return !object;
}

// An array parameter is only a pointer, so capturing it would keep the address of the caller's
// floats. The std::array is captured with its values.
std::array<float, 4> FourFloats(const FLOAT values[4]) {
  return {values[0], values[1], values[2], values[3]};
}

}  // namespace

// Only reports. The queued work shares ownership of its Commands and can still be run after this.
CommandAllocator::~CommandAllocator() {
  if (HasQueuedWork()) Report("allocator \"%s\" is released with work queued", name().c_str());
}

// Clears nothing itself: a stream is emptied in Allocate, when its Commands are given out again. A
// list that is merely recording doesn't hinder the reset, as it adds nothing to queued_count.
HRESULT CommandAllocator::Reset() {
  if (!HasQueuedWork()) return S_OK;
  return Refuse(E_FAIL, "allocator \"%s\" is reset with work queued", name().c_str());
}

// Looks at queued_count and not at use_count, because a list that still holds its Commands would
// count as an owner too.
bool CommandAllocator::HasQueuedWork() const {
  return std::ranges::any_of(commands_,
                             [](const auto& commands) { return commands->queued_count > 0; });
}

// Gives out the first Commands that nobody else needs, or adds new ones. The initial_state of used
// ones is left as it was, so the caller has to set it.
std::shared_ptr<CommandAllocator::Commands> CommandAllocator::Allocate() {
  for (const std::shared_ptr<Commands>& commands : commands_) {
    // One owner is the vector itself; a second is a list or queued work. Three lists open at once
    // on one allocator therefore get three different Commands.
    if (commands->queued_count > 0 || commands.use_count() > 1) continue;
    // Clear keeps the memory blocks, so recording a list of similar size again needs few new
    // allocations or none.
    commands->stream.Clear();
    return commands;
  }
  return commands_.emplace_back(std::make_shared<Commands>());
}

// The list starts open. It keeps the Commands but not the allocator.
CommandList::CommandList(CommandAllocator& allocator, PipelineState* initial_state)
    : commands_(allocator.Allocate()) {
  commands_->initial_state = initial_state;
}

// Can be called repeatedly for the same recording. Executed twice in a row, a list has a
// queued_count of 2, which reaches 0 only when both works are gone.
Engine::Work CommandList::MakeWork() const {
  // They count as queued for as long as the work exists, whether it is done or dropped.
  ++commands_->queued_count;
  // Points at the same Commands, but with a deleter that lowers the count instead of freeing
  // anything. Copies of the work share this one pointer, so the count falls once, with the last
  // copy. The captured commands_ keeps the Commands alive until then, even if list and allocator
  // are released.
  const std::shared_ptr<CommandAllocator::Commands> queued(
      commands_.get(), [kept = commands_](auto*) { --kept->queued_count; });
  return [queued](Processor& processor) {
    // Read when the work runs. It can't have changed, since Allocate passes over Commands whose
    // queued_count is above 0.
    processor.BeginList(queued->initial_state);
    queued->stream.Run(processor);
    processor.EndList();
  };
}

// The one way into the stream for commands. The stream copies the lambda byte by byte and never
// destroys it, so a ComPtr or a vector can't be captured. A captured resource, heap or pipeline is
// thus not held, and must stay alive until the list has been carried out.
template <typename Command>
void CommandList::Record(const Command& command) {
  // The recording methods return void, so a late command can only be reported and dropped.
  if (is_closed_) {
    Report("a command for a closed list");
  } else {
    commands_->stream.Add(command);
  }
}

HRESULT CommandList::Close() {
  if (is_closed_) return Refuse(E_FAIL, "Close: the list is closed already");
  is_closed_ = true;
  return S_OK;
}

// A refused reset leaves the list and its recording as they were. With no allocator given, that is
// the reason reported, whether or not the list is closed.
HRESULT CommandList::Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) {
  if (!is_closed_ || !allocator) {
    return Refuse(E_FAIL, "Reset: %s", allocator ? "the list is not closed" : "no allocator");
  }
  // Let go before asking for new ones. Otherwise use_count would still be 2, and Allocate would
  // pass over these Commands even when the same allocator is given and the engine is done with
  // them.
  commands_.reset();
  commands_ = static_cast<CommandAllocator*>(allocator)->Allocate();
  commands_->initial_state = static_cast<PipelineState*>(initial_state);
  is_closed_ = false;
  return S_OK;
}

void CommandList::DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                                UINT start_instance) {
  // The 0 stands where an indexed draw passes its base vertex; a plain draw has only start_vertex.
  const Processor::DrawRange range = {false, vertex_count,  instance_count, start_vertex,
                                      0,     start_instance};
  Record([=](Processor& processor) { processor.Draw(range); });
}

void CommandList::DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                                       INT base_vertex, UINT start_instance) {
  const Processor::DrawRange range = {true,        index_count, instance_count,
                                      start_index, base_vertex, start_instance};
  Record([=](Processor& processor) { processor.Draw(range); });
}

void CommandList::Dispatch(UINT x, UINT y, UINT z) {
  Record([=](Processor& processor) { processor.Dispatch(x, y, z); });
}

void CommandList::CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                                   ID3D12Resource* source, UINT64 source_offset, UINT64 size) {
  if (IsMissing("CopyBufferRegion", destination) || IsMissing("CopyBufferRegion", source)) return;
  // The order is the same in all commands that touch memory themselves: Finish, then the check,
  // then the access. The offsets and the size go on to CopyBuffer unchecked by this method.
  Record([=](Processor& processor) {
    processor.Finish();
    processor.CheckCopy(destination, source);
    CopyBuffer(*Resource::From(destination), destination_offset, *Resource::From(source),
               source_offset, size);
  });
}

void CommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y,
                                    UINT z, const D3D12_TEXTURE_COPY_LOCATION* source,
                                    const D3D12_BOX* box) {
  if (IsMissing("CopyTextureRegion", destination) || IsMissing("CopyTextureRegion", source)) return;
  // The locations and the box belong to the caller and may be gone after the call, so they are
  // copied whole. A missing box needs its own flag, because the zeroed box in its place would look
  // like an empty region.
  struct {
    D3D12_TEXTURE_COPY_LOCATION destination;
    D3D12_TEXTURE_COPY_LOCATION source;
    bool has_box;
    D3D12_BOX box;
  } copy = {*destination, *source, box != nullptr, box ? *box : D3D12_BOX()};
  Record([=](Processor& processor) {
    processor.Finish();
    processor.CheckCopy(copy.destination.pResource, copy.source.pResource);
    // The address of the box is taken only now, from the copy inside the stream. Taken while
    // recording, it would point into the stack frame of this method.
    CopyTexture(copy.destination, x, y, z, copy.source, copy.has_box ? &copy.box : nullptr);
  });
}

void CommandList::CopyResource(ID3D12Resource* destination, ID3D12Resource* source) {
  if (IsMissing("CopyResource", destination) || IsMissing("CopyResource", source)) return;
  Record([=](Processor& processor) {
    processor.Finish();
    processor.CheckCopy(destination, source);
    CopyAll(*Resource::From(destination), *Resource::From(source));
  });
}

void CommandList::IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  Record([=](Processor& processor) { processor.SetTopology(topology); });
}

void CommandList::RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) {
  // Nothing chooses among several.
  const D3D12_VIEWPORT viewport = count ? viewports[0] : D3D12_VIEWPORT();
  Record([=](Processor& processor) { processor.SetViewport(viewport); });
}

// As with viewports, only the first one counts. A count of 0 records an empty rectangle and
// doesn't keep the earlier one.
void CommandList::RSSetScissorRects(UINT count, const D3D12_RECT* rects) {
  const D3D12_RECT rect = count ? rects[0] : D3D12_RECT();
  Record([=](Processor& processor) { processor.SetScissor(rect); });
}

// No factor means 1 for all four channels.
void CommandList::OMSetBlendFactor(const FLOAT factor[4]) {
  constexpr FLOAT kNone[4] = {1, 1, 1, 1};
  const std::array<float, 4> values = FourFloats(factor ? factor : kNone);
  Record([=](Processor& processor) { processor.SetBlendFactor(values); });
}

void CommandList::OMSetStencilRef(UINT reference) {
  Record([=](Processor& processor) {
    // Only the low 8 bits are kept: 0x1FF becomes 0xFF.
    processor.SetStencilReference(static_cast<uint8_t>(reference));
  });
}

void CommandList::SetPipelineState(ID3D12PipelineState* state) {
  auto* const pipeline = static_cast<PipelineState*>(state);
  Record([=](Processor& processor) { processor.SetPipeline(pipeline); });
}

void CommandList::ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) {
  // The copy lies in the blocks of the stream, which don't move when more are added, so the
  // captured span stays valid until the stream is cleared.
  const std::span<const D3D12_RESOURCE_BARRIER> kept = commands_->stream.Keep(barriers, count);
  Record([=](Processor& processor) { processor.PassBarriers(kept); });
}

// Of three heaps, the first two are set and the surplus is reported. A null among those two drops
// the whole command, which leaves the earlier heaps in place.
void CommandList::SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) {
  constexpr UINT kHeapCount = 2;  // One of views, one of samplers.
  std::array<DescriptorHeap*, kHeapCount> kept{};
  if (count > kHeapCount) Report("SetDescriptorHeaps: %u heaps", count);
  count = std::min(count, kHeapCount);
  for (UINT i = 0; i < count; ++i) {
    if (IsMissing("SetDescriptorHeaps", heaps[i])) return;
    kept[i] = static_cast<DescriptorHeap*>(heaps[i]);
  }
  // The span is built when the command runs, over the array stored with it. A span made while
  // recording would refer to the local array.
  Record([=](Processor& processor) { processor.SetHeaps({kept.data(), count}); });
}

void CommandList::RecordSignature(Bind bind, ID3D12RootSignature* signature) {
  const auto* const found = static_cast<RootSignature*>(signature);
  Record([=](Processor& processor) { processor.SetSignature(bind, found); });
}
void CommandList::SetComputeRootSignature(ID3D12RootSignature* signature) {
  RecordSignature(Bind::kCompute, signature);
}
void CommandList::SetGraphicsRootSignature(ID3D12RootSignature* signature) {
  RecordSignature(Bind::kGraphics, signature);
}

void CommandList::RecordTable(Bind bind, UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Record([=](Processor& processor) { processor.SetTable(bind, parameter, base.ptr); });
}
void CommandList::SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  RecordTable(Bind::kCompute, parameter, base);
}
void CommandList::SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  RecordTable(Bind::kGraphics, parameter, base);
}

// The words are copied at the call, so the caller may change them before the list runs. The first
// value replaces the constant at index first of the parameter.
void CommandList::RecordConstants(Bind bind, UINT parameter, UINT count, const void* values,
                                  UINT first) {
  const std::span<const uint32_t> kept =
      commands_->stream.Keep(static_cast<const uint32_t*>(values), count);
  Record([=](Processor& processor) { processor.SetConstants(bind, parameter, first, kept); });
}
void CommandList::SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                               UINT first) {
  RecordConstants(Bind::kCompute, parameter, count, values, first);
}
void CommandList::SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                                UINT first) {
  RecordConstants(Bind::kGraphics, parameter, count, values, first);
}

// Serves constant buffers, shader resources and unordered access alike. The command doesn't say
// which of them was meant, only the parameter and the address.
void CommandList::RecordAddress(Bind bind, UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
  Record([=](Processor& processor) { processor.SetAddress(bind, parameter, address); });
}
void CommandList::SetComputeRootConstantBufferView(UINT parameter,
                                                   D3D12_GPU_VIRTUAL_ADDRESS address) {
  RecordAddress(Bind::kCompute, parameter, address);
}
void CommandList::SetGraphicsRootConstantBufferView(UINT parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  RecordAddress(Bind::kGraphics, parameter, address);
}
void CommandList::SetComputeRootShaderResourceView(UINT parameter,
                                                   D3D12_GPU_VIRTUAL_ADDRESS address) {
  RecordAddress(Bind::kCompute, parameter, address);
}
void CommandList::SetGraphicsRootShaderResourceView(UINT parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  RecordAddress(Bind::kGraphics, parameter, address);
}
void CommandList::SetComputeRootUnorderedAccessView(UINT parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  RecordAddress(Bind::kCompute, parameter, address);
}
void CommandList::SetGraphicsRootUnorderedAccessView(UINT parameter,
                                                     D3D12_GPU_VIRTUAL_ADDRESS address) {
  RecordAddress(Bind::kGraphics, parameter, address);
}

// No view is recorded as a zeroed one, with address 0 and size 0, which replaces the earlier
// buffer.
void CommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) {
  const D3D12_INDEX_BUFFER_VIEW kept = view ? *view : D3D12_INDEX_BUFFER_VIEW();
  Record([=](Processor& processor) { processor.SetIndexBuffer(kept); });
}

void CommandList::IASetVertexBuffers(UINT first_slot, UINT count,
                                     const D3D12_VERTEX_BUFFER_VIEW* views) {
  // One command for each slot: first_slot 2 and count 3 set slots 2, 3 and 4. Without views each
  // of these slots gets a zeroed view.
  for (UINT i = 0; i < count; ++i) {
    const D3D12_VERTEX_BUFFER_VIEW view = views ? views[i] : D3D12_VERTEX_BUFFER_VIEW();
    Record([=](Processor& processor) { processor.SetVertexBuffer(first_slot + i, view); });
  }
}

void CommandList::OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets,
                                     BOOL is_one_range,
                                     const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  constexpr UINT kMost = D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT;
  if (count > kMost) Report("OMSetRenderTargets: %u targets", count);
  // The descriptors may be overwritten before the list is carried out.
  std::array<TargetView, kMost> views;
  count = std::min(count, kMost);
  // Without an array the command is still recorded, with no color targets but with the depth
  // target if there is one.
  if (count && IsMissing("OMSetRenderTargets", targets)) count = 0;
  for (UINT i = 0; i < count; ++i) {
    // A CPU handle is the address of a Descriptor. For one range only targets[0] is read, and
    // target 2 lies 2 * sizeof(Descriptor) bytes behind it; otherwise each target has its own
    // handle.
    views[i] = ReadTarget(is_one_range
                              ? D3D12_CPU_DESCRIPTOR_HANDLE{targets[0].ptr + i * sizeof(Descriptor)}
                              : targets[i]);
  }
  const TargetView depth_view = depth_stencil ? ReadTarget(*depth_stencil) : TargetView();
  Record([=](Processor& processor) {
    processor.SetTargets(std::span(views).first(count), depth_view);
  });
}

void CommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags,
                                        FLOAT depth, UINT8 stencil, UINT count,
                                        const D3D12_RECT* rects) {
  // The descriptor is read at the call and may be overwritten afterwards. The contents of the
  // texture are touched only when the list runs.
  const TargetView target = ReadTarget(view);
  const std::span<const D3D12_RECT> kept = commands_->stream.Keep(rects, count);
  Record([=](Processor& processor) {
    processor.Finish();
    processor.Check(target.texture, kDepthTarget);
    ClearDepthStencil(target, flags, depth, stencil, kept);
  });
}

void CommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT color[4],
                                        UINT count, const D3D12_RECT* rects) {
  const TargetView target = ReadTarget(view);
  const std::array<float, 4> values = FourFloats(color);
  const std::span<const D3D12_RECT> kept = commands_->stream.Keep(rects, count);
  Record([=](Processor& processor) {
    processor.Finish();
    processor.Check(target.texture, kColorTarget);
    ClearColor(target, values.data(), kept);
  });
}

void CommandList::ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE,
                                               D3D12_CPU_DESCRIPTOR_HANDLE view,
                                               ID3D12Resource* resource, const UINT values[4],
                                               UINT count, const D3D12_RECT* rects) {
  if (!view.ptr) {
    Report("ClearUnorderedAccessViewUint: no descriptor");
    return;
  }
  // What is cleared comes from this copy of the descriptor. The resource serves only for the
  // check, and the GPU handle isn't used.
  const Descriptor descriptor = *reinterpret_cast<const Descriptor*>(view.ptr);
  const std::array<uint32_t, 4> words = {values[0], values[1], values[2], values[3]};
  const std::span<const D3D12_RECT> kept = commands_->stream.Keep(rects, count);
  Record([=](Processor& processor) {
    processor.Finish();
    processor.Check(Resource::From(resource), kUnorderedAccess);
    ClearView(descriptor, words.data(), kept);
  });
}

// The type isn't needed yet: ResolveQueryData decides between a count and a yes or no.
void CommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE, UINT index) {
  if (IsMissing("BeginQuery", heap)) return;
  auto* const queries = static_cast<QueryHeap*>(heap);
  Record([=](Processor& processor) { processor.BeginQuery(*queries, index); });
}

// Passes none of its arguments on, so the processor ends the query it was given by BeginQuery.
void CommandList::EndQuery(ID3D12QueryHeap*, D3D12_QUERY_TYPE, UINT) {
  Record([](Processor& processor) { processor.EndQuery(); });
}

void CommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first,
                                   UINT count, ID3D12Resource* destination, UINT64 offset) {
  if (IsMissing("ResolveQueryData", heap) || IsMissing("ResolveQueryData", destination)) return;
  auto* const queries = static_cast<QueryHeap*>(heap);
  Record([=](Processor& processor) {
    processor.Finish();
    const Resource& buffer = *Resource::From(destination);
    processor.Check(&buffer, kCopyDestination);
    const size_t available = queries->counters().size();
    const uint64_t size = uint64_t{count} * sizeof(uint64_t);
    // Compares by subtraction, since first + count could wrap around in 32 bits; the test before
    // each subtraction keeps it from going below zero. In a buffer of 1024 bytes, 3 results take
    // 24 bytes and fit at offset 1000, but not at 1001.
    if (first > available || count > available - first || !buffer.is_buffer() ||
        offset > buffer.size() || size > buffer.size() - offset) {
      Report("ResolveQueryData: queries %u + %u of %zu", first, count, available);
      return;
    }
    for (UINT i = 0; i < count; ++i) {
      uint64_t samples = queries->counters()[first + i].load(std::memory_order_relaxed);
      // A binary query wants 1 or 0, so 57 samples become 1.
      if (type == D3D12_QUERY_TYPE_BINARY_OCCLUSION) samples = samples != 0;
      // Copied as bytes, so the offset needn't be a multiple of 8.
      std::memcpy(buffer.data() + offset + i * sizeof samples, &samples, sizeof samples);
    }
  });
}

// Only graphics debuggers read these.
void CommandList::SetMarker(UINT, const void*, UINT) {}
void CommandList::BeginEvent(UINT, const void*, UINT) {}
void CommandList::EndEvent() {}

}  // namespace compat::d3d12
