/*
 * Gives memory to parts of a scaled address space and chooses the buffer through which a range is
 * seen. A caller commits a range, which creates the windows over it and provides the heaps it
 * lacks, then selects it, and only then changes its state, writes views or marks it written. Those
 * last steps act on the range selected last. BeginSubmission drops it, so each submission has to
 * select anew. The owners tell Select where the window over a GiB changes and a barrier is due.
 */
#include "graphics/d3d12/texture/scaled_resolve_memory.h"

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/shared_memory/shared_memory.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <span>
#include <utility>

namespace orvane::graphics::d3d12 {

namespace {

namespace util = ui::d3d12::util;

constexpr uint64_t kGiB = 1 << 30;
// Twice the distance between two starts, so neighbours overlap by half.
constexpr uint64_t kWindowSize = 2 * kGiB;
constexpr uint64_t kHeapSize = 16 << 20;

bool IsInsideMemory(uint32_t start, uint32_t length) {
  // In 64 bits, as a sum in 32 could wrap around and pass the test.
  return uint64_t{start} + length <= SharedMemory::kBufferSize;
}

}  // namespace

DXGI_FORMAT GetUintElementFormat(uint32_t element_size_log2) {
  constexpr DXGI_FORMAT kFormats[] = {DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R16_UINT,
                                      DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32G32_UINT,
                                      DXGI_FORMAT_R32G32B32A32_UINT};
  return element_size_log2 < std::size(kFormats) ? kFormats[element_size_log2]
                                                 : DXGI_FORMAT_UNKNOWN;
}

// A size of 4.5 GiB makes 4 windows, the last of them 1.5 GiB long, and 5 owners. The vector of
// windows must not grow later, as owners_ and current_window_ point into it.
ScaledResolveMemory::ScaledResolveMemory(D3D12CommandServices& command_processor,
                                         uint32_t scale_area, ScaledResolvePages& pages)
    : command_processor_(command_processor),
      scale_area_(scale_area),
      size_(uint64_t{SharedMemory::kBufferSize} * scale_area),
      pages_(pages),
      heaps_(size_ / kHeapSize),
      windows_(std::max<uint64_t>((size_ - 1) / kGiB, 1)),
      owners_(DivideRoundingUp(size_, kGiB)) {
  for (size_t i = 0; i < windows_.size(); ++i) windows_[i].start = i * kGiB;
}

void ScaledResolveMemory::BeginSubmission() {
  for (ScaledResolveBuffer& window : windows_) window.uav_barrier_pending = false;
  std::ranges::fill(owners_, nullptr);
  current_window_ = nullptr;
}

ScaledResolveMemory::ScaledRange ScaledResolveMemory::Scale(uint32_t start, uint32_t length,
                                                            uint32_t alignment_log2) const {
  const uint64_t scaled_start = uint64_t{start} * scale_area_;
  // The length is rounded before it is scaled: in elements of 16 bytes, 10 bytes become 16, and
  // then 64 at an area of 4. Rounding may reach past the end of the memory, so the result is cut
  // there.
  const uint64_t scaled_length =
      AlignUp(uint64_t{length}, uint64_t{1} << alignment_log2) * scale_area_;
  return {scaled_start, std::min(scaled_length, size_ - scaled_start)};
}

uint32_t ScaledResolveMemory::LastWindowAt(uint64_t address) const {
  return static_cast<uint32_t>(std::min<uint64_t>(address / kGiB, windows_.size() - 1));
}

// A window also holds the GiB after the one it begins with. With 4 windows, 2.5 GiB lies in
// windows 1 and 2, but 4.25 GiB, beyond the last start plus one, only in window 3.
uint32_t ScaledResolveMemory::FirstWindowAt(uint64_t address) const {
  return address < kGiB ? 0 : LastWindowAt(address - kGiB);
}

bool ScaledResolveMemory::Commit(uint32_t start, uint32_t length, uint32_t alignment_log2) {
  // An empty range has no last byte: last() would lie before its start.
  if (length == 0) return true;
  if (!IsInsideMemory(start, length)) return false;
  const ScaledRange range = Scale(start, length, alignment_log2);
  // Every window over a heap exists before the heap, which is mapped only once.
  for (uint32_t i = FirstWindowAt(range.start); i <= LastWindowAt(range.last()); ++i) {
    if (!windows_[i].resource && !CreateWindowBuffer(windows_[i])) return false;
  }
  // None of them may move while the others are provided.
  const auto first = static_cast<uint32_t>(range.start / kHeapSize);
  const auto last = static_cast<uint32_t>(range.last() / kHeapSize);
  for (uint32_t i = first; i <= last; ++i) {
    // TakeFreeHeap passes over heaps with the open submission's number. Those that already have
    // memory are marked too, so a later Commit in this submission can't take them away.
    heaps_[i].last_submission = command_processor_.GetCurrentSubmission();
  }
  for (uint32_t i = first; i <= last; ++i) {
    if (!heaps_[i].memory && !ProvideHeap(i)) return false;
  }
  return true;
}

bool ScaledResolveMemory::CreateWindowBuffer(ScaledResolveBuffer& window) {
  // A reserved resource is only a range of addresses, and ProvideHeap maps memory into it. The
  // last window ends where the scaled memory does, so it may be shorter.
  const D3D12_RESOURCE_DESC description = util::DescribeBuffer(
      std::min(kWindowSize, size_ - window.start), D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  if (FAILED(command_processor_.GetD3D12Provider().GetDevice()->CreateReservedResource(
          &description, window.state, nullptr, IID_PPV_ARGS(&window.resource)))) {
    log::Error(log::gpu_category(),
               "D3D12TextureCache: Failed to create a 2 GB tiled buffer for draw resolution "
               "scaling");
    return false;
  }
  return true;
}

// The queue changes mappings after all that was sent to it before, so only the open submission may
// not have used the heap.
ComPtr<ID3D12Heap> ScaledResolveMemory::TakeFreeHeap() {
  for (uint64_t i = 0; i < heaps_.size(); ++i) {
    if (!heaps_[i].memory ||
        heaps_[i].last_submission == command_processor_.GetCurrentSubmission()) {
      continue;
    }
    // Rounded outwards, so that a guest byte whose copy is split between two heaps counts for
    // both. At an area of 9, heap 1 stands for guest bytes 1864135 to 3728270.
    const auto start = static_cast<uint32_t>(i * kHeapSize / scale_area_);
    const auto end =
        static_cast<uint32_t>(DivideRoundingUp((i + 1) * kHeapSize, uint64_t{scale_area_}));
    const SharedMemory::Range range = {start, end - start};
    if (pages_.HasResolve(range)) continue;
    pages_.Forget(range);
    return std::exchange(heaps_[i].memory, nullptr);
  }
  return nullptr;
}

bool ScaledResolveMemory::ProvideHeap(uint32_t index) {
  // What most games resolve to in a frame, at any scale.
  constexpr uint64_t kUnsharedGuestMemory = 64 << 20;
  const ui::d3d12::D3D12Provider& provider = command_processor_.GetD3D12Provider();
  ComPtr<ID3D12Heap>& heap = heaps_[index].memory;
  // At an area of 4, heaps are reused once there are 16 of them. This is no hard limit: if none is
  // free, one more is created.
  if (heap_count() * kHeapSize >= kUnsharedGuestMemory * scale_area_) heap = TakeFreeHeap();
  if (!heap) heap = util::CreateTileHeap(provider, kHeapSize);
  if (!heap) {
    log::Error(log::gpu_category(),
               "D3D12TextureCache: Failed to create a scaled resolve tile heap");
    return false;
  }
  const uint64_t address = index * kHeapSize;
  // Each window over the address gets the same heap at its own offset. Heap 64 begins at 1 GiB,
  // which is the middle of window 0 and the start of window 1.
  for (uint32_t i = FirstWindowAt(address); i <= LastWindowAt(address); ++i) {
    util::MapTileHeap(provider, windows_[i].resource.Get(), address - windows_[i].start, heap.Get(),
                      kHeapSize);
  }
  command_processor_.NotifyQueueOperationsDoneDirectly();
  return true;
}

uint32_t ScaledResolveMemory::heap_count() const {
  return static_cast<uint32_t>(
      std::ranges::count_if(heaps_, [](const Heap& heap) { return bool{heap.memory}; }));
}

bool ScaledResolveMemory::Select(uint32_t start, uint32_t length, uint32_t alignment_log2) {
  if (length == 0 || !IsInsideMemory(start, length)) return false;
  const ScaledRange range = Scale(start, length, alignment_log2);
  // The first window that reaches the range's end, and the last that begins no later than its
  // start. A range from 0.5 to 2.25 GiB gets windows 1 and 0, which are out of order, so neither
  // holds it whole.
  ScaledResolveBuffer* const earlier = &windows_[FirstWindowAt(range.last())];
  ScaledResolveBuffer* const later = &windows_[LastWindowAt(range.start)];
  if (earlier > later) return false;

  // Of two, the one that needs fewer barriers.
  const std::span owners(&owners_[range.start / kGiB], &owners_[range.last() / kGiB] + 1);
  // A GiB that this submission has not used yet has no owner and counts for neither. A tie goes to
  // the later window.
  ScaledResolveBuffer* const chosen =
      std::ranges::count(owners, earlier) > std::ranges::count(owners, later) ? earlier : later;
  if (!chosen->resource) return false;
  for (ScaledResolveBuffer*& owner : owners) {
    if (owner && owner != chosen) {
      command_processor_.PushAliasingBarrier(owner->resource.Get(), chosen->resource.Get());
      owner->uav_barrier_pending = false;
    }
    owner = chosen;
  }
  current_window_ = chosen;
  current_range_ = range;
  return true;
}

ScaledResolveMemory::Selection ScaledResolveMemory::current_range() const {
  if (!current_window_) return {};
  return {.window = current_window_->resource.Get(),
          .offset = current_range_.start - current_window_->start,
          .length = current_range_.length};
}

void ScaledResolveMemory::Transition(D3D12_RESOURCE_STATES state) {
  ScaledResolveBuffer& window = *current_window_;
  // A transition waits for the writes too.
  if (std::exchange(window.uav_barrier_pending, false) && state == window.state) {
    command_processor_.PushUAVBarrier(window.resource.Get());
  }
  command_processor_.PushTransitionBarrier(window.resource.Get(),
                                           std::exchange(window.state, state), state);
}

// Only writes by unordered access set the flag, as a UAV barrier is what orders two such uses
// without a change of state.
void ScaledResolveMemory::MarkWritten() {
  current_window_->uav_barrier_pending =
      current_window_->state == D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
}

void ScaledResolveMemory::WriteSrv(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                   uint32_t element_size_log2) const {
  // Typed views count in elements: at a log2 of 4, 64 bytes are 4 elements. The shifts drop what
  // is below one element, so the selection has to be aligned to that size.
  const auto [window, offset, length] = current_range();
  util::CreateBufferTypedSRV(command_processor_.GetD3D12Provider().GetDevice(), handle, window,
                             GetUintElementFormat(element_size_log2),
                             static_cast<uint32_t>(length >> element_size_log2),
                             offset >> element_size_log2);
}

void ScaledResolveMemory::WriteUav(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                   uint32_t element_size_log2) const {
  const auto [window, offset, length] = current_range();
  util::CreateBufferTypedUAV(command_processor_.GetD3D12Provider().GetDevice(), handle, window,
                             GetUintElementFormat(element_size_log2),
                             static_cast<uint32_t>(length >> element_size_log2),
                             offset >> element_size_log2);
}

}  // namespace orvane::graphics::d3d12
