// Set-up, barriers, descriptors and the state of the command list. The life of submissions and
// frames is in command_services_frames.cpp.
#include <orvane/graphics/d3d12/services/command_services.h>

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/services/bindful_heaps.h"
#include "graphics/d3d12/services/bindless_heaps.h"
#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/root_signatures.h"
#include "graphics/d3d12/services/submissions.h"

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr size_t kConstantPageSize = 2 << 20;
// Growing in large steps keeps slightly larger requests from creating a new buffer each time.
constexpr uint64_t kScratchBufferStep = 16 << 20;
constexpr size_t kMaxMarkerLength = 255;

// The views of 32, 64 and 128 bits follow each other.
SystemBindlessView ByElementSize(SystemBindlessView uint32_view, uint32_t element_size_log2) {
  // Sizes of 4, 8 and 16 bytes have logarithms of 2, 3 and 4 and give steps of 0, 1 and 2. Any
  // other size falls back to the 32-bit view.
  const uint32_t step =
      element_size_log2 == 3 || element_size_log2 == 4 ? element_size_log2 - 2 : 0;
  return SystemBindlessView{static_cast<uint32_t>(uint32_view) + step};
}

}  // namespace

// The list state keeps a reference to the command list, so the list has to be constructed before
// it. ShutdownServices resets the list rather than replacing it, which keeps that reference valid.
D3D12CommandServices::D3D12CommandServices()
    : deferred_command_list_(std::make_unique<DeferredCommandList>()),
      list_state_(std::make_unique<CommandListState>(*deferred_command_list_)),
      submissions_(std::make_unique<Submissions>()) {}

// Defined here because the unique pointers need the complete types to delete them.
D3D12CommandServices::~D3D12CommandServices() = default;

// Comes before SetupBindings, which takes the provider, the choice of bindless and the submissions
// from here. The provider is only pointed to, so it must outlive its use.
bool D3D12CommandServices::SetupSubmissions(ui::d3d12::D3D12Provider& provider, bool bindless) {
  provider_ = &provider;
  bindless_resources_used_ = bindless;
  capture_requested_ = false;
  return submissions_->Initialize(provider.GetDevice(), provider.GetDirectQueue());
}

bool D3D12CommandServices::SetupBindings(bool pixel_shader_interlock) {
  ID3D12Device* const device = provider_->GetDevice();
  constant_buffer_pool_ =
      std::make_unique<ui::d3d12::D3D12UploadBufferPool>(*provider_, kConstantPageSize);
  // Just one of the two kinds of heaps is created, and the other pointer stays null. The bindless
  // heaps keep a reference to the current Submissions object.
  if (bindless_resources_used_) {
    bindless_heaps_ = std::make_unique<BindlessHeaps>(device, *submissions_, *list_state_);
    if (!bindless_heaps_->Initialize()) return false;
  } else {
    bindful_heaps_ = std::make_unique<BindfulHeaps>(device, *this, *list_state_);
  }
  root_signatures_ = std::make_unique<RootSignatures>(*provider_, bindless_resources_used_,
                                                      pixel_shader_interlock);
  return root_signatures_->Initialize();
}

void D3D12CommandServices::ShutdownServices() {
  // The scratch buffer is let go directly, not through QueueForDeletion, so the GPU must have
  // finished with it.
  scratch_ = {};
  barriers_.clear();
  root_signatures_.reset();
  bindful_heaps_.reset();
  bindless_heaps_.reset();
  constant_buffer_pool_.reset();
  deferred_command_list_->Reset();
  // This follows the reset of the bindless heaps, which refer to the object being replaced.
  submissions_ = std::make_unique<Submissions>();
  // Frames count from 1 with 0 completed, so the first frame doesn't pass for a completed one.
  frame_current_ = 1;
  frame_completed_ = 0;
  closed_frame_submissions_ = {};
  frame_open_ = submission_open_ = device_removed_ = cache_clear_requested_ = capturing_ = false;
}

bool D3D12CommandServices::PushTransitionBarrier(ID3D12Resource* resource,
                                                 D3D12_RESOURCE_STATES old_state,
                                                 D3D12_RESOURCE_STATES new_state,
                                                 UINT subresource) {
  // A transition between equal states is invalid in D3D12. The result tells whether a barrier was
  // queued; it reaches the command list only with SubmitBarriers, which has to come before the
  // commands that rely on it.
  if (old_state == new_state) return false;
  barriers_.push_back(util::TransitionBarrier(resource, old_state, new_state, subresource));
  return true;
}

void D3D12CommandServices::PushAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after) {
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_ALIASING, .Aliasing = {before, after}});
}

void D3D12CommandServices::PushUAVBarrier(ID3D12Resource* resource) {
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV, .UAV = {resource}});
}

void D3D12CommandServices::SubmitBarriers() {
  if (barriers_.empty()) return;
  // The whole queue goes into one call, in the order in which the barriers were pushed.
  deferred_command_list_->ResourceBarrier(static_cast<UINT>(barriers_.size()), barriers_.data());
  barriers_.clear();
}

bool D3D12CommandServices::RequestOneUseViewDescriptors(uint32_t count,
                                                        DescriptorHandles* handles_out) {
  if (count == 0) return true;
  if (bindless_heaps_) return bindless_heaps_->RequestOneUseViews({handles_out, count});
  // Without a previous page nothing written earlier can be kept, so the partial and full counts
  // are the same. The request may bind another heap, after which root tables have to be set again.
  const auto views =
      bindful_heaps_->RequestViewBindfulDescriptors({BindfulHeaps::kNoPage, count, count});
  if (!views) return false;
  for (uint32_t i = 0; i < count; ++i) handles_out[i] = views->run[i];
  return true;
}

// Like the release and the handle lookups below, this needs bindless resources, as the heaps are
// null otherwise.
uint32_t D3D12CommandServices::AllocateBindlessViewDescriptor() {
  return bindless_heaps_->AllocateView();
}

// The index can be given out again by the very next allocation, so the GPU must no longer be
// reading the descriptor.
void D3D12CommandServices::ReleaseBindlessViewDescriptor(uint32_t index) {
  bindless_heaps_->ReleaseView(index);
}

DescriptorHandles D3D12CommandServices::GetBindlessViewHandlePair(uint32_t index) const {
  return bindless_heaps_->views()[index];
}

// System views occupy the start of the view heap, so the value of the enumerator is the index
// itself.
DescriptorHandles D3D12CommandServices::GetSystemBindlessViewHandlePair(
    SystemBindlessView view) const {
  return GetBindlessViewHandlePair(static_cast<uint32_t>(view));
}

DescriptorHandles D3D12CommandServices::GetSharedMemoryUintSrvHandlePair(
    uint32_t element_size_log2) const {
  return GetSystemBindlessViewHandlePair(
      ByElementSize(SystemBindlessView::kSharedMemoryUint32Srv, element_size_log2));
}

DescriptorHandles D3D12CommandServices::GetSharedMemoryUintUavHandlePair(
    uint32_t element_size_log2) const {
  return GetSystemBindlessViewHandlePair(
      ByElementSize(SystemBindlessView::kSharedMemoryUint32Uav, element_size_log2));
}

DescriptorHandles D3D12CommandServices::GetEdramUintSrvHandlePair(
    uint32_t element_size_log2) const {
  return GetSystemBindlessViewHandlePair(
      ByElementSize(SystemBindlessView::kEdramUint32Srv, element_size_log2));
}

DescriptorHandles D3D12CommandServices::GetEdramUintUavHandlePair(
    uint32_t element_size_log2) const {
  return GetSystemBindlessViewHandlePair(
      ByElementSize(SystemBindlessView::kEdramUint32Uav, element_size_log2));
}

ID3D12RootSignature* D3D12CommandServices::GetRootSignature(const DxbcShader* vertex_shader,
                                                            const DxbcShader* pixel_shader,
                                                            bool tessellated) {
  return root_signatures_->Get(vertex_shader, pixel_shader, tessellated);
}

ID3D12Resource* D3D12CommandServices::RequestScratchGPUBuffer(uint32_t size,
                                                              D3D12_RESOURCE_STATES state) {
  // There is a single scratch buffer, so a second user gets null until the first has released it,
  // as does anyone outside a submission.
  if (!submission_open_ || size == 0 || scratch_.in_use) return nullptr;
  if (scratch_.size >= size) {
    // The barrier is only queued, and the caller must submit it before using the buffer. A newly
    // created buffer starts in the requested state and needs none.
    PushTransitionBarrier(scratch_.resource.Get(), scratch_.state, state);
  } else {
    // A request for 20 MB makes a buffer of 32 MB. The sum is done in 64 bits because rounding up
    // a size just under 4 GB would wrap to 0 in 32.
    const uint64_t new_size = AlignUp(uint64_t{size}, kScratchBufferStep);
    ComPtr<ID3D12Resource> buffer = util::CreateResource(
        *provider_, util::kDefaultHeapProperties,
        util::DescribeBuffer(new_size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS), state);
    // After a failure the old buffer stays, with its size and state, and isn't marked as in use,
    // so a smaller request can still succeed.
    if (!buffer) {
      log::Error(log::gpu_category(), "Failed to create a {} MB scratch GPU buffer",
                 new_size >> 20);
      return nullptr;
    }
    // Commands recorded earlier may still use the old buffer, so it can't be destroyed here. On
    // the first request the old pointer is null.
    QueueForDeletion(std::exchange(scratch_.resource, std::move(buffer)));
    scratch_.size = new_size;
  }
  scratch_.state = state;
  scratch_.in_use = true;
  return scratch_.resource.Get();
}

void D3D12CommandServices::ReleaseScratchGPUBuffer(ID3D12Resource* buffer,
                                                   D3D12_RESOURCE_STATES new_state) {
  scratch_.in_use = false;
  // The new state is the one in which the caller's commands leave the buffer. No barrier is
  // recorded for it; it is where the next request's transition starts. A buffer that isn't the
  // current one leaves the known state alone.
  if (buffer == scratch_.resource.Get()) scratch_.state = new_state;
}

void D3D12CommandServices::SetViewport(const D3D12_VIEWPORT& viewport) {
  list_state_->SetViewport(viewport);
}

void D3D12CommandServices::SetScissorRect(const D3D12_RECT& rect) {
  list_state_->SetScissorRect(rect);
}

void D3D12CommandServices::SetStencilReference(uint32_t reference) {
  list_state_->SetStencilReference(reference);
}

void D3D12CommandServices::SetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  list_state_->SetPrimitiveTopology(topology);
}

void D3D12CommandServices::SetExternalPipeline(ID3D12PipelineState* pipeline) {
  list_state_->SetPipeline(pipeline);
}

void D3D12CommandServices::SetExternalGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  list_state_->SetGraphicsRootSignature(root_signature);
  // The list state forgets root parameters by itself only when the signature changes. Here the
  // caller may set them on the command list directly, so they are forgotten even if the signature
  // was already bound.
  list_state_->ForgetRootParameters();
}

void D3D12CommandServices::PopDebugEvent() {
  // An event has to end under the same setting with which it began, or the begins and ends no
  // longer match.
  if (gpu_debug_markers_enabled_) deferred_command_list_->EndEvent();
}

void D3D12CommandServices::RecordMarker(bool begins_event, fmt::string_view format,
                                        fmt::format_args args) {
  char buffer[kMaxMarkerLength];
  // At most 255 characters are written, and `out` points behind the last of them, so a text of 300
  // is cut to 255. There is no terminating zero; the view carries the length.
  const std::string_view text(buffer, fmt::vformat_to_n(buffer, sizeof buffer, format, args).out);
  if (begins_event) {
    deferred_command_list_->BeginEvent(text);
  } else {
    deferred_command_list_->SetMarker(text);
  }
}

}  // namespace orvane::graphics::d3d12
