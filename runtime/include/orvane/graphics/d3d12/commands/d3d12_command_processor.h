// The GPU's backend on Direct3D 12. The command processor decodes the guest's packets and calls it
// for draws, resolves, swaps and queries; it owns the caches, lends them its services, and passes
// each request on to the part that records it. Threads are as in both base classes.
#pragma once

#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/d3d12/services/command_services.h>

#include <memory>
#include <mutex>
#include <string>

namespace orvane::graphics::d3d12 {

struct Caches;
class DrawRecorder;
class MemexportReadback;
class OcclusionQueries;
class ResolveReadback;
class Swapper;

class D3D12CommandProcessor : public CommandProcessor, public D3D12CommandServices {
 public:
  static constexpr char kBackendName[] = "Direct3D 12";

  // The system's provider is a D3D12Provider.
  D3D12CommandProcessor(GraphicsSystem* graphics_system, system::KernelState* kernel_state);
  ~D3D12CommandProcessor() override;

  // Such as "Direct3D 12 - ROV 2x2". Any thread.
  std::string GetBackendDescription() const;
  // With an analysis tool attached, that captures the frame instead.
  void RequestFrameTrace(const std::filesystem::path& folder) override;

  void ClearCaches() override;
  void InvalidateGpuMemory() override;
  void InitializeShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                               bool blocking) override;
  void IssueSwap(uint32_t front_buffer_address, uint32_t width, uint32_t height) override;
  void TracePlaybackWroteMemory(uint32_t address, uint32_t length) override;
  void RestoreEdramSnapshot(const void* snapshot) override;

  void PauseOcclusionQuery() override;
  void ResumeOcclusionQuery() override;

  // Without waiting for pipelines that are being created.
  bool CanEndSubmissionImmediately() const;

 protected:
  bool SetupContext() override;
  // Also after a set-up that failed.
  void ShutdownContext() override;

  Shader* LoadShader(ShaderType type, uint32_t guest_address, const uint32_t* microcode,
                     uint32_t dword_count) override;
  bool IssueDraw(xenos::PrimitiveType primitive_type, uint32_t index_count,
                 const DrawIndexBuffer* index_buffer, bool major_mode_explicit) override;
  bool IssueCopy() override;
  void WriteRegister(uint32_t index, uint32_t value) override;
  void WriteRegistersFromMem(uint32_t first_index, const be_u32* values, uint32_t count) override;
  void OnGammaRampTableWritten() override;
  void OnGammaRampPwlWritten() override;
  void OnPrimaryBufferEnd() override;
  bool ExecutePacketType3_EVENT_WRITE_ZPD(RingBuffer* reader, uint32_t packet,
                                          uint32_t count) override;
  void InitializeTrace() override;

  Caches& caches() const { return *caches_; }
  DrawRecorder& draws() const { return *draws_; }

 private:
  void OnSubmissionOpened() override;
  void OnFrameOpened() override;
  void OnFrameClosing() override;
  void OnSubmissionClosing() override;
  void OnFrameClosed() override;
  void OnClearCaches() override;
  void OnSubmissionsCompleted() override;
  void OnDeviceRemoved(HRESULT reason) override;

  // d3d12_command_processor_setup.cpp
  bool CreateCaches();
  void WriteSystemViews();
  void SetBackendDescription(std::string description);

  // All exist from a successful set-up to the shut-down.
  const std::unique_ptr<Caches> caches_;
  std::unique_ptr<DrawRecorder> draws_;
  std::unique_ptr<Swapper> swapper_;
  std::unique_ptr<MemexportReadback> memexport_readback_;
  std::unique_ptr<ResolveReadback> resolve_readback_;
  std::unique_ptr<OcclusionQueries> queries_;

  mutable std::mutex description_mutex_;
  std::string description_ = kBackendName;
};

}  // namespace orvane::graphics::d3d12
