/*
 * Keeps a GPU copy of guest physical memory in one buffer of kBufferSize bytes, either reserved,
 * with heaps mapped on demand, or committed whole. Requested ranges arrive at UploadRanges, which
 * copies guest bytes into upload pages and records copies from there into the buffer. The state
 * and the open-writes flag are shared by all users of the buffer, so UseAs has to come before a
 * use and SubmitBarriers before the commands that rely on it. For a trace, data goes the other
 * way: copies to a readback buffer are recorded first and read once the GPU has finished them.
 */
#include <orvane/graphics/d3d12/d3d12_shared_memory.h>

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/system/memory.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <cstring>

ORVANE_CVAR(bool, d3d12_tiled_shared_memory, true, "GPU/D3D12", "Use tiled shared memory on D3D12")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using ui::d3d12::D3D12Provider;

constexpr uint32_t kBufferMegabytes = SharedMemory::kBufferSize >> 20;
// Sparse memory is handed out in units of 4 MiB (1 << 22), so the 512 MB buffer has 128 of them.
constexpr uint32_t kAllocationSizeLog2 = 22;
constexpr uint32_t kUploadPageSize = 2 << 20;

// Views for reading, then for writing. Of each kind, the raw one is followed by the typed ones.
constexpr uint32_t kSmallestElementLog2 = 2;
// The order counts: entry i has elements of 4 << i bytes, and both the element counts and the slot
// lookup are computed from the index.
constexpr DXGI_FORMAT kTypedFormats[] = {DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32G32_UINT,
                                         DXGI_FORMAT_R32G32B32A32_UINT};
constexpr uint32_t kTypedCount = std::size(kTypedFormats);
// With three typed formats the slots are: raw SRV 0, typed SRVs 1 to 3, raw UAV 4, typed UAVs 5 to
// 7, eight in all.
constexpr uint32_t kRawSrv = 0;
constexpr uint32_t kFirstTypedSrv = kRawSrv + 1;
constexpr uint32_t kRawUav = kFirstTypedSrv + kTypedCount;
constexpr uint32_t kFirstTypedUav = kRawUav + 1;
constexpr uint32_t kViewCount = kFirstTypedUav + kTypedCount;

}  // namespace

D3D12SharedMemory::D3D12SharedMemory(D3D12CommandServices& command_processor,
                                     memory::Memory& memory, TraceWriter& trace_writer)
    : SharedMemory(memory), command_processor_(command_processor), trace_writer_(trace_writer) {}

D3D12SharedMemory::~D3D12SharedMemory() = default;

// A failure at either step goes through Shutdown, which releases what was already made, so
// Initialize can be called again later.
bool D3D12SharedMemory::Initialize() {
  InitializeCommon();
  if (!CreateBuffer() || !CreateViews()) {
    Shutdown();
    return false;
  }
  // Upload asks for pieces aligned to memory pages, so an upload page has to hold whole ones. With
  // 4 KiB pages the size stays at 2 MiB; only pages above 2 MiB would raise it.
  upload_buffer_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(
      command_processor_.GetD3D12Provider(), AlignUp(kUploadPageSize, 1u << page_size_log2()));
  return true;
}

bool D3D12SharedMemory::CreateBuffer() {
  const D3D12Provider& provider = command_processor_.GetD3D12Provider();
  const D3D12_RESOURCE_DESC description =
      util::DescribeBuffer(kBufferSize, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  // Both ways of creating the buffer take this as the initial state, and UseAs makes its first
  // transition from it, so the two must agree. The flag is cleared because an earlier buffer may
  // have left it set.
  buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  uav_writes_commit_needed_ = false;

  if (cvars::d3d12_tiled_shared_memory() &&
      provider.GetTiledResourcesTier() != D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED &&
      !provider.GetGraphicsAnalysis()) {
    // A reserved resource is only a range of addresses. Memory comes later, from
    // AllocateSparseHostGpuMemoryRange.
    if (FAILED(provider.GetDevice()->CreateReservedResource(&description, buffer_state_, nullptr,
                                                            IID_PPV_ARGS(&buffer_)))) {
      log::Error(log::gpu_category(), "Shared memory: Failed to create the {} MB tiled buffer",
                 kBufferMegabytes);
      return false;
    }
    // Only the tiled path does this. The committed buffer has all its memory from the start and
    // needs no tile heaps.
    InitializeSparseHostGpuMemory(kAllocationSizeLog2);
  } else {
    log::Info(log::gpu_category(),
              "Direct3D 12 tiled resources are not used for shared memory emulation - video memory "
              "usage may increase significantly because a full {} MB buffer will be created",
              kBufferMegabytes);
    if (provider.GetGraphicsAnalysis()) {
      log::Info(log::gpu_category(),
                "This is caused by PIX being attached, which doesn't support tiled resources yet.");
    }
    buffer_ =
        util::CreateResource(provider, util::kDefaultHeapProperties, description, buffer_state_);
    if (!buffer_) {
      log::Error(log::gpu_category(), "Shared memory: Failed to create the {} MB buffer",
                 kBufferMegabytes);
      return false;
    }
  }
  buffer_gpu_address_ = buffer_->GetGPUVirtualAddress();
  return true;
}

bool D3D12SharedMemory::CreateViews() {
  ID3D12Device* const device = command_processor_.GetD3D12Provider().GetDevice();
  view_heap_ =
      util::CreateDescriptorHeap(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewCount);
  if (!view_heap_) {
    log::Error(log::gpu_category(),
               "Shared memory: Failed to create the descriptor heap for buffer views");
    return false;
  }
  view_heap_start_ = view_heap_->GetCPUDescriptorHandleForHeapStart();
  util::CreateBufferRawSRV(device, GetView(kRawSrv), GetBuffer(), kBufferSize);
  util::CreateBufferRawUAV(device, GetView(kRawUav), GetBuffer(), kBufferSize);
  for (uint32_t i = 0; i < kTypedCount; ++i) {
    // Typed views are measured in elements, not bytes: 512 MB gives 2^27 elements of 4 bytes, 2^26
    // of 8 and 2^25 of 16.
    const uint32_t elements = kBufferSize >> (kSmallestElementLog2 + i);
    util::CreateBufferTypedSRV(device, GetView(kFirstTypedSrv + i), GetBuffer(), kTypedFormats[i],
                               elements);
    util::CreateBufferTypedUAV(device, GetView(kFirstTypedUav + i), GetBuffer(), kTypedFormats[i],
                               elements);
  }
  return true;
}

// Releasing these objects doesn't wait for the GPU, so submissions that use them must have
// completed before the call.
void D3D12SharedMemory::Shutdown() {
  ResetTraceDownload();
  upload_buffer_pool_.reset();
  view_heap_.Reset();
  buffer_.Reset();
  // The heaps go after the buffer whose tiles are mapped to them.
  tile_heaps_.clear();
  ShutdownCommon();
}

void D3D12SharedMemory::ClearCache() {
  SharedMemory::ClearCache();
  upload_buffer_pool_->ClearCache();
}

void D3D12SharedMemory::CompletedSubmissionUpdated() {
  // Upload tags its requests with the submission current at that time. Pages whose submission has
  // completed are no longer read by the GPU and can be filled again.
  upload_buffer_pool_->Reclaim(command_processor_.GetCompletedSubmission());
}

// States and views.

void D3D12SharedMemory::UseAs(D3D12_RESOURCE_STATES state) {
  // The flag is cleared in both cases, since a transition out of the UAV state also orders the
  // writes before it. A UAV barrier is needed only when the buffer stays in the same state with
  // writes open. The barriers are merely queued here; SubmitBarriers records them.
  const bool has_open_writes = std::exchange(uav_writes_commit_needed_, false);
  if (state != buffer_state_) {
    command_processor_.PushTransitionBarrier(GetBuffer(), std::exchange(buffer_state_, state),
                                             state);
  } else if (has_open_writes) {
    command_processor_.PushUAVBarrier(GetBuffer());
  }
}

void D3D12SharedMemory::MarkUAVWritesCommitNeeded() {
  // Outside the UAV state there can be no such writes, so the call then leaves the flag false.
  uav_writes_commit_needed_ = buffer_state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12SharedMemory::GetView(uint32_t slot) const {
  return command_processor_.GetD3D12Provider().OffsetViewDescriptor(view_heap_start_, slot);
}

void D3D12SharedMemory::CopyView(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t slot) const {
  command_processor_.GetD3D12Provider().GetDevice()->CopyDescriptorsSimple(
      1, handle, GetView(slot), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

void D3D12SharedMemory::CopyRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  CopyView(handle, kRawSrv);
}

void D3D12SharedMemory::CopyRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  CopyView(handle, kRawUav);
}

void D3D12SharedMemory::CopyTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                               uint32_t element_size_bytes_log2) const {
  // A size below 4 bytes wraps to a huge unsigned number and fails the check, as does one above 16
  // bytes; the destination descriptor is then left as it was. For 8 bytes, log2 is 3, the index 1
  // and the slot 2.
  const uint32_t typed = element_size_bytes_log2 - kSmallestElementLog2;
  if (typed < kTypedCount) CopyView(handle, kFirstTypedSrv + typed);
}

void D3D12SharedMemory::CopyTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                               uint32_t element_size_bytes_log2) const {
  // Same index as for reading, but counted from the UAVs: 8 bytes leads to slot 6.
  const uint32_t typed = element_size_bytes_log2 - kSmallestElementLog2;
  if (typed < kTypedCount) CopyView(handle, kFirstTypedUav + typed);
}

// Memory and uploads.

bool D3D12SharedMemory::AllocateSparseHostGpuMemoryRange(uint32_t offset_allocations,
                                                         uint32_t length_allocations) {
  // Offset and length count 4 MiB units. A failure leaves nothing mapped or stored, so the same
  // range can be requested again.
  if (length_allocations == 0) return true;
  const D3D12Provider& provider = command_processor_.GetD3D12Provider();
  const uint32_t size = length_allocations << kAllocationSizeLog2;
  const ComPtr<ID3D12Heap> heap = util::CreateTileHeap(provider, size);
  if (!heap) {
    log::Error(log::gpu_category(), "Shared memory: Failed to create a tile heap");
    return false;
  }
  // A mapping doesn't keep its heap alive, so the heap is held here until Shutdown.
  tile_heaps_.push_back(heap);
  util::MapTileHeap(provider, GetBuffer(), offset_allocations << kAllocationSizeLog2, heap.Get(),
                    size);
  // Tile mappings are changed on the queue itself, not through the command list, so the services
  // have to be told of work that belongs to no submission.
  command_processor_.NotifyQueueOperationsDoneDirectly();
  return true;
}

bool D3D12SharedMemory::UploadRanges(std::span<const BitRun> upload_page_ranges) {
  if (upload_page_ranges.empty()) return true;
  // One transition serves all the ranges. It has to be recorded before the first copy.
  UseAs(D3D12_RESOURCE_STATE_COPY_DEST);
  command_processor_.SubmitBarriers();
  for (const BitRun pages : upload_page_ranges) {
    // Pieces copied before a failure stay valid, because Upload marks them one by one.
    if (!Upload(RangeOf(pages))) return false;
  }
  return true;
}

bool D3D12SharedMemory::Upload(Range range) {
  trace_writer_.WriteMemoryRead(range.start, range.length);
  while (range.length != 0) {
    // The pool may return less than asked for, hence the loop. For 1000 pages of 4 KiB, a fresh 2
    // MiB upload page takes 512 and the next the other 488.
    const auto piece = upload_buffer_pool_->RequestPartial(
        command_processor_.GetCurrentSubmission(), range.length, size_t{1} << page_size_log2());
    if (!piece) {
      log::Error(log::gpu_category(), "Shared memory: Failed to get an upload buffer");
      return false;
    }
    const auto size = static_cast<uint32_t>(piece.size);
    // Marked before the bytes are read: a guest write that arrives during the copy can then
    // invalidate the page again. Marking afterwards would hide that write and leave old data in
    // the buffer.
    MakeRangeValid(range.start, size, false);
    std::memcpy(piece.data, memory().TranslatePhysical(memory::PhysicalAddress{range.start}), size);
    command_processor_.GetDeferredCommandList().CopyBufferRegion(GetBuffer(), range.start,
                                                                 piece.buffer, piece.offset, size);
    range = {range.start + size, range.length - size};
  }
  return true;
}

// Traces.

bool D3D12SharedMemory::InitializeTraceSubmitDownloads() {
  // Returns true only if copies were recorded; the caller then has to wait for the GPU and call
  // InitializeTraceCompleteDownloads.
  ResetTraceDownload();
  PrepareForTraceDownload();
  uint32_t size = 0;
  // Ranges are packed without gaps: two pages and one page of 4 KiB need 12 KiB and start at
  // offsets 0 and 8192.
  for (const Range& range : trace_download_ranges()) size += range.length;
  // What was resolved elsewhere comes here for it.
  if (size == 0 || !RequestRanges(trace_download_ranges())) return false;

  // D3D12 requires resources in a readback heap to be created in COPY_DEST and to stay there.
  trace_download_buffer_ =
      util::CreateResource(command_processor_.GetD3D12Provider(), util::kReadbackHeapProperties,
                           util::DescribeBuffer(size), D3D12_RESOURCE_STATE_COPY_DEST);
  if (!trace_download_buffer_) {
    log::Error(log::gpu_category(),
               "Shared memory: Failed to create a {} KB GPU-written memory download buffer for "
               "frame tracing",
               size >> 10);
    ResetTraceDownload();
    return false;
  }
  // Has to follow RequestRanges, whose uploads put the buffer into COPY_DEST.
  UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
  command_processor_.SubmitBarriers();
  uint32_t offset = 0;
  for (const Range& range : trace_download_ranges()) {
    command_processor_.GetDeferredCommandList().CopyBufferRegion(
        trace_download_buffer_.Get(), offset, GetBuffer(), range.start, range.length);
    offset += range.length;
  }
  return true;
}

void D3D12SharedMemory::InitializeTraceCompleteDownloads() {
  if (!trace_download_buffer_) return;
  void* mapping = nullptr;
  if (SUCCEEDED(trace_download_buffer_->Map(0, nullptr, &mapping))) {
    const auto* data = static_cast<const uint8_t*>(mapping);
    // Walks the same ranges in the same order as the recording did, as offsets are not stored
    // anywhere.
    for (const Range& range : trace_download_ranges()) {
      trace_writer_.WriteMemoryRead(range.start, range.length, data);
      data += range.length;
    }
    // An empty range tells D3D12 that the CPU changed nothing in the mapping.
    const D3D12_RANGE nothing_written = {};
    trace_download_buffer_->Unmap(0, &nothing_written);
  } else {
    log::Error(log::gpu_category(),
               "Shared memory: Failed to map the GPU-written memory download buffer for frame "
               "tracing");
  }
  ResetTraceDownload();
}

void D3D12SharedMemory::ResetTraceDownload() {
  // The buffer can be interpreted only with its ranges, so both are dropped together.
  trace_download_buffer_.Reset();
  ReleaseTraceDownloadRanges();
}

}  // namespace orvane::graphics::d3d12
