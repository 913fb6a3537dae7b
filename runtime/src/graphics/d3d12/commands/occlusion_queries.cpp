/*
 * Turns the guest's begin and end packets into host occlusion queries and writes the sum back into
 * the guest's record. A guest query is a list of host queries: Pause closes the last one, Resume
 * opens another, and the end adds them all up. Results reach a mapped readback buffer, which is
 * read only after the queue has been waited for. A packet that breaks the pairing drops the active
 * query and turns the whole mechanism off.
 */
#include "graphics/d3d12/commands/occlusion_queries.h"

#include <orvane/core/log.h>
#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/flags.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <cstring>

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

OcclusionQueries::OcclusionQueries(D3D12CommandServices& services, uint32_t scale_area)
    : services_(services), scale_area_(scale_area) {
  // The returned text completes the "Failed to" of the warning.
  const char* const failed_step = InitializeOcclusionQueryResources();
  occlusion_queries_available_ = !failed_step;
  if (occlusion_queries_available_) return;
  log::Warn(log::gpu_category(), "D3D12CommandProcessor: Failed to {}, using fake sample counts",
            failed_step);
  occlusion_query_readback_buffer_.Reset();
  occlusion_query_heap_.Reset();
}

const char* OcclusionQueries::InitializeOcclusionQueryResources() {
  const ui::d3d12::D3D12Provider& provider = services_.GetD3D12Provider();
  const D3D12_QUERY_HEAP_DESC heap = {D3D12_QUERY_HEAP_TYPE_OCCLUSION, kQueryCount, 0};
  if (FAILED(provider.GetDevice()->CreateQueryHeap(&heap, IID_PPV_ARGS(&occlusion_query_heap_)))) {
    return "create occlusion query heap";
  }
  // One 64-bit result for each query, 65536 bytes in all. The sizeof does not read through
  // results_, which is still null here.
  const D3D12_RANGE all = {0, kQueryCount * sizeof *results_};
  occlusion_query_readback_buffer_ =
      util::CreateResource(provider, util::kReadbackHeapProperties, util::DescribeBuffer(all.End),
                           D3D12_RESOURCE_STATE_COPY_DEST);
  if (!occlusion_query_readback_buffer_) return "allocate occlusion query readback buffer";
  void* mapping = nullptr;
  if (FAILED(occlusion_query_readback_buffer_->Map(0, &all, &mapping)))
    return "map occlusion query readback buffer";
  results_ = static_cast<const uint64_t*>(mapping);
  return nullptr;
}

bool OcclusionQueries::HandleRecord(uint32_t address, uint8_t* record) {
  if (!cvars::occlusion_query_enable() || !occlusion_queries_available_) return false;
  GuestSampleCounts counts;
  std::memcpy(&counts, record, sizeof counts);
  // An end must name the record that its begin named. Anything else falls through to the bottom,
  // where queries are turned off.
  const bool is_active_here = active_ && active_->address == address;

  if (!counts.is_query_end() && !active_) return BeginGuestOcclusionQuery(address);
  if (counts.is_query_end() && is_active_here) {
    const std::optional<uint32_t> passed = EndGuestOcclusionQuery();
    // A failed wait costs only this count. Queries stay available, and the active one is already
    // gone.
    if (!passed) return false;
    // The fields that are not named are reset as well, so nothing the guest wrote to mark the end
    // stays behind.
    counts = {.total_a = *passed, .zpass_a = *passed};
    std::memcpy(record, &counts, sizeof counts);
    return true;
  }
  // Ends for this record have returned above, so this is a second begin.
  if (is_active_here) {
    log::Warn(log::gpu_category(),
              "D3D12CommandProcessor: Occlusion query begin issued while another query is active");
  }
  DisableGuestOcclusionQueries();
  return false;
}

void OcclusionQueries::Pause() {
  if (!active_) return;
  services_.GetDeferredCommandList().EndQuery(occlusion_query_heap_.Get(),
                                              D3D12_QUERY_TYPE_OCCLUSION, active_->parts.back());
}

void OcclusionQueries::Resume() {
  if (active_) BeginPart();
}

void OcclusionQueries::EndSubmission() {
  // Must come before the reset, as it takes the open host query from active_.
  Pause();
  active_.reset();
}

bool OcclusionQueries::BeginGuestOcclusionQuery(uint32_t address) {
  // The query is recorded into the command list, so a submission has to be open first.
  if (!services_.BeginSubmission(true)) return false;
  active_ = {address, {}};
  BeginPart();
  return true;
}

void OcclusionQueries::BeginPart() {
  // Indices go round, 8191 being followed by 0. Reuse is harmless to earlier guest queries, as
  // each has been read by the time its end returns.
  const uint32_t index =
      std::exchange(occlusion_query_next_index_, (occlusion_query_next_index_ + 1) % kQueryCount);
  active_->parts.push_back(index);
  services_.GetDeferredCommandList().BeginQuery(occlusion_query_heap_.Get(),
                                                D3D12_QUERY_TYPE_OCCLUSION, index);
}

// An active query means that its submission is still open.
std::optional<uint32_t> OcclusionQueries::EndGuestOcclusionQuery() {
  // A copy, because EndSubmission resets active_.
  const std::vector<uint32_t> parts = active_->parts;
  EndSubmission();
  // Parts are resolved one by one, each to the place of its own index (part 3 at byte 24), since
  // they need not be adjacent once the indices have wrapped.
  for (const uint32_t part : parts) {
    services_.GetDeferredCommandList().ResolveQueryData(
        occlusion_query_heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION, part, 1,
        occlusion_query_readback_buffer_.Get(), part * sizeof *results_);
  }
  if (!services_.AwaitAllQueueOperationsCompletion()) return std::nullopt;
  uint64_t host_samples = 0;
  for (const uint32_t part : parts) host_samples += results_[part];
  // Rounds to the nearest. With an area of 4, 841 host samples give 843 / 4 = 210, and 842 give
  // 844 / 4 = 211.
  const uint64_t guest_samples = (host_samples + scale_area_ / 2) / scale_area_;
  return static_cast<uint32_t>(std::min<uint64_t>(guest_samples, UINT32_MAX));
}

void OcclusionQueries::DisableGuestOcclusionQueries() {
  occlusion_queries_available_ = false;
  if (!active_) return;
  // The host query has to be closed while its command list is still open.
  EndSubmission();
  services_.EndSubmission(false);
}

}  // namespace orvane::graphics::d3d12
