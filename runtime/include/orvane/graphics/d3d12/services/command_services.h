// What everything that records Direct3D 12 work for the guest shares: the one deferred command
// list, the submissions and frames it is sent in, barriers, descriptors and a scratch buffer.
// D3D12CommandProcessor derives from it; the caches know only this part of it. Everything is for
// the "GPU Commands" thread unless it says otherwise.
//
// A submission is one run of the command list; the boundary between two is a full barrier. A frame
// lasts from the first guest command to the swap and may span several submissions. Both count from
// 1. Whatever the GPU uses is tagged with the current index, and is free again when the completed
// index has reached the tag.
#pragma once

#include <fmt/core.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

namespace orvane::ui::d3d12 {
class D3D12Provider;
class D3D12UploadBufferPool;
}  // namespace orvane::ui::d3d12

namespace orvane::graphics {
class DxbcShader;
}

namespace orvane::graphics::d3d12 {

class BindfulHeaps;
class BindlessHeaps;
class CommandListState;
class DeferredCommandList;
class RootSignatures;
class Submissions;

// One descriptor of a shader-visible heap: where it is written, and how it is bound.
struct DescriptorHandles {
  D3D12_CPU_DESCRIPTOR_HANDLE cpu;
  D3D12_GPU_DESCRIPTOR_HANDLE gpu;
};

// The fixed slots at the start of the bindless view heap.
enum class SystemBindlessView : uint32_t {
  // Two tables of {SRV, UAV}: shared memory for reading, and for memory export.
  kSharedMemoryRawSrv,
  kNullRawUav,
  kNullRawSrv,
  kSharedMemoryRawUav,

  kSharedMemoryUint32Srv,
  kSharedMemoryUint64Srv,
  kSharedMemoryUint128Srv,
  kSharedMemoryUint32Uav,
  kSharedMemoryUint64Uav,
  kSharedMemoryUint128Uav,
  kEdramRawSrv,
  kEdramUint32Srv,
  kEdramUint64Srv,
  kEdramUint128Srv,
  kEdramRawUav,
  kEdramUint32Uav,
  kEdramUint64Uav,
  kEdramUint128Uav,
  kGammaRampTableSrv,
  kGammaRampPwlSrv,

  // Shaders count their textures from here.
  kNullTexture2DArray,
  kNullTexture3D,
  kNullTextureCube,

  kCount
};

class D3D12CommandServices {
 public:
  // Frames that may be in flight.
  static constexpr uint32_t kQueueFrames = 3;
  static constexpr uint32_t kNoDescriptor = 0xFFFFFFFF;

  D3D12CommandServices(const D3D12CommandServices&) = delete;
  D3D12CommandServices& operator=(const D3D12CommandServices&) = delete;

  // Any thread.
  ui::d3d12::D3D12Provider& GetD3D12Provider() const { return *provider_; }
  bool bindless_resources_used() const { return bindless_resources_used_; }

  DeferredCommandList& GetDeferredCommandList() { return *deferred_command_list_; }
  // Its memory is requested for the current frame.
  ui::d3d12::D3D12UploadBufferPool& GetConstantBufferPool() { return *constant_buffer_pool_; }

  // Submissions and frames.

  uint64_t GetCurrentSubmission() const;
  uint64_t GetCompletedSubmission() const;
  uint64_t GetCurrentFrame() const { return frame_current_; }
  uint64_t GetCompletedFrame() const { return frame_completed_; }
  bool submission_open() const { return submission_open_; }
  bool frame_open() const { return frame_open_; }

  // Makes sure that a submission is open and, for a guest command, a frame. Opening a frame waits
  // for the one kQueueFrames back. False when the device is removed.
  bool BeginSubmission(bool is_guest_command);
  // Sends the open submission off and, for a swap, closes the frame. After false, for want of a
  // command allocator, both are still open.
  bool EndSubmission(bool is_swap);
  // Waits for that submission (0: for none; the current one: ends it and waits for everything),
  // and recycles what the completed ones have used.
  void CheckSubmissionFence(uint64_t await_submission);
  // True when the GPU has done all that was recorded.
  bool AwaitAllQueueOperationsCompletion();
  // To be called after work has been put on the queue outside the command list.
  void NotifyQueueOperationsDoneDirectly();
  // Keeps the resource until the current submission has completed.
  void QueueForDeletion(ComPtr<ID3D12Resource> resource);
  // The caches are emptied when the frame ends, with the GPU idle.
  virtual void ClearCaches() { cache_clear_requested_ = true; }
  bool cache_clear_requested() const { return cache_clear_requested_; }

  // Barriers wait in a queue until SubmitBarriers records them as one command.

  // False, and no barrier, when the states are equal.
  bool PushTransitionBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES old_state,
                             D3D12_RESOURCE_STATES new_state,
                             UINT subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES);
  void PushAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after);
  void PushUAVBarrier(ID3D12Resource* resource);
  void SubmitBarriers();

  // Descriptors.

  // `count` descriptors, not necessarily adjacent, that last until the current submission has
  // completed. Without bindless resources this may change the bound heap: request all that one
  // draw or dispatch needs at once, before binding any.
  bool RequestOneUseViewDescriptors(uint32_t count, DescriptorHandles* handles_out);

  // The rest only with bindless resources. An index into the view heap, or kNoDescriptor.
  uint32_t AllocateBindlessViewDescriptor();
  // It is handed out again at once, so the GPU must be done with it.
  void ReleaseBindlessViewDescriptor(uint32_t index);
  DescriptorHandles GetBindlessViewHandlePair(uint32_t index) const;
  DescriptorHandles GetSystemBindlessViewHandlePair(SystemBindlessView view) const;
  // Elements of 4, 8 or 16 bytes.
  DescriptorHandles GetSharedMemoryUintSrvHandlePair(uint32_t element_size_log2) const;
  DescriptorHandles GetSharedMemoryUintUavHandlePair(uint32_t element_size_log2) const;
  DescriptorHandles GetEdramUintSrvHandlePair(uint32_t element_size_log2) const;
  DescriptorHandles GetEdramUintUavHandlePair(uint32_t element_size_log2) const;

  // The root signature of a guest draw, or null; any thread. Pass null for a shader that is absent
  // or still being translated: it counts as having no textures.
  ID3D12RootSignature* GetRootSignature(const DxbcShader* vertex_shader,
                                        const DxbcShader* pixel_shader, bool tessellated);

  // A buffer of at least that size that allows unordered access, in that state after the next
  // SubmitBarriers; null when there is none, no submission is open, or it has not been released.
  ID3D12Resource* RequestScratchGPUBuffer(uint32_t size, D3D12_RESOURCE_STATES state);
  // `new_state` is the one that the caller has left it in.
  void ReleaseScratchGPUBuffer(ID3D12Resource* buffer, D3D12_RESOURCE_STATES new_state);

  // State of the command list. Only changes are recorded, so it must be set through these.

  void SetViewport(const D3D12_VIEWPORT& viewport);
  void SetScissorRect(const D3D12_RECT& rect);
  void SetStencilReference(uint32_t reference);
  void SetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology);
  // A graphics or compute pipeline that is not the pipeline cache's.
  void SetExternalPipeline(ID3D12PipelineState* pipeline);
  void SetExternalGraphicsRootSignature(ID3D12RootSignature* root_signature);

  // Between these two, samples do not count for the guest's occlusion query. For draws that are the
  // backend's own.
  virtual void PauseOcclusionQuery() {}
  virtual void ResumeOcclusionQuery() {}

  // Debug markers; nothing is formatted unless they are enabled.

  template <typename... Args>
  void PushDebugEvent(fmt::format_string<Args...> format, Args&&... args) {
    if (gpu_debug_markers_enabled_) RecordMarker(true, format, fmt::make_format_args(args...));
  }
  void PopDebugEvent();
  template <typename... Args>
  void SetDebugMarker(fmt::format_string<Args...> format, Args&&... args) {
    if (gpu_debug_markers_enabled_) RecordMarker(false, format, fmt::make_format_args(args...));
  }

  // For guest draws.
  CommandListState& list_state() { return *list_state_; }
  // Only those of the binding model in use exist.
  BindlessHeaps& bindless_heaps() const { return *bindless_heaps_; }
  BindfulHeaps& bindful_heaps() const { return *bindful_heaps_; }

 protected:
  D3D12CommandServices();
  virtual ~D3D12CommandServices();

  // Set-up comes in two steps, since root signatures depend on the render target path. Each logs
  // why it failed.
  bool SetupSubmissions(ui::d3d12::D3D12Provider& provider, bool bindless);
  bool SetupBindings(bool pixel_shader_interlock);
  // Back to the constructed state from any other. The GPU must be idle.
  void ShutdownServices();

  void SetDebugMarkersEnabled(bool enabled) { gpu_debug_markers_enabled_ = enabled; }
  // The attached analysis tool is to capture the next frame; any thread.
  void RequestCapture() { capture_requested_ = true; }

  // In the order in which they come.
  virtual void OnSubmissionOpened() {}
  virtual void OnFrameOpened() {}
  virtual void OnFrameClosing() {}
  virtual void OnSubmissionClosing() {}
  virtual void OnFrameClosed() {}
  virtual void OnClearCaches() {}
  virtual void OnSubmissionsCompleted() {}
  virtual void OnDeviceRemoved(HRESULT) {}

 private:
  struct ScratchBuffer {
    ComPtr<ID3D12Resource> resource;
    uint64_t size = 0;
    D3D12_RESOURCE_STATES state = D3D12_RESOURCE_STATE_COMMON;
    bool in_use = false;
  };

  bool CheckDevice();
  void AwaitFrameSlot();
  void OpenSubmission();
  void OpenFrame();
  void CloseFrame();
  void ClearCachesNow();
  void RecordMarker(bool begins_event, fmt::string_view format, fmt::format_args args);

  ui::d3d12::D3D12Provider* provider_ = nullptr;
  bool bindless_resources_used_ = false;
  bool gpu_debug_markers_enabled_ = false;

  std::unique_ptr<DeferredCommandList> deferred_command_list_;
  std::unique_ptr<CommandListState> list_state_;
  std::unique_ptr<Submissions> submissions_;
  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> constant_buffer_pool_;
  std::unique_ptr<BindlessHeaps> bindless_heaps_;
  std::unique_ptr<BindfulHeaps> bindful_heaps_;
  std::unique_ptr<RootSignatures> root_signatures_;
  std::vector<D3D12_RESOURCE_BARRIER> barriers_;
  ScratchBuffer scratch_;

  uint64_t frame_current_ = 1;
  uint64_t frame_completed_ = 0;
  // The last submission of each frame, at its index modulo kQueueFrames.
  std::array<uint64_t, kQueueFrames> closed_frame_submissions_{};
  bool frame_open_ = false;
  bool submission_open_ = false;
  bool device_removed_ = false;
  bool cache_clear_requested_ = false;
  std::atomic<bool> capture_requested_ = false;
  bool capturing_ = false;
};

}  // namespace orvane::graphics::d3d12
