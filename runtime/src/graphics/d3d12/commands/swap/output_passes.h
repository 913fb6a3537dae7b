// Turns the game's front buffer into the presenter's image: through the gamma ramp and, if wanted,
// FXAA. For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/ui/d3d12/d3d12_presenter.h>

#include "graphics/d3d12/commands/swap/swap_shaders.h"
#include "graphics/d3d12/services/compute_pass.h"

namespace orvane::graphics::d3d12 {

using SwapTexture = D3D12TextureCache::SwapTexture;

class OutputPasses {
 public:
  using RefreshContext = ui::d3d12::D3D12Presenter::D3D12GuestOutputRefreshContext;

  OutputPasses(D3D12CommandServices& services, const GammaRamps& ramps)
      : services_(services), ramps_(ramps), gamma_pass_(services), fxaa_pass_(services) {}
  // Logs why it failed.
  bool Initialize();

  void RampWritten(GammaRamp ramp) { is_uploaded_[static_cast<size_t>(ramp)] = false; }
  // At most once in a frame. Fills the whole output from the source's upper left corner.
  bool Record(const SwapTexture& source, CommandProcessor::SwapPostEffect effect,
              RefreshContext& output);

 private:
  bool CreateRampBuffers();
  bool CreateGammaPipelines();
  bool CreateFxaaPipelines();
  void WriteGammaRampSRV(GammaRamp ramp, D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void UploadRamp(GammaRamp ramp);
  void UseRampBufferAs(D3D12_RESOURCE_STATES state);
  bool RequestFxaaSource(uint32_t width, uint32_t height);
  void WriteOutputView(ID3D12Resource* texture, DescriptorHandles view) const;

  D3D12CommandServices& services_;
  const GammaRamps& ramps_;

  ComPtr<ID3D12Resource> gamma_ramp_buffer_;
  D3D12_RESOURCE_STATES gamma_ramp_buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  ComPtr<ID3D12Resource> gamma_ramp_upload_buffer_;  // With room for each frame in flight.
  uint8_t* gamma_ramp_upload_mapping_ = nullptr;
  bool is_uploaded_[2] = {};

  ComputePass gamma_pass_;
  ComPtr<ID3D12PipelineState> gamma_pipelines_[2][2];  // By ramp, then without and with luma.
  ComputePass fxaa_pass_;
  ComPtr<ID3D12PipelineState> fxaa_pipeline_;
  ComPtr<ID3D12PipelineState> fxaa_extreme_pipeline_;
  ComPtr<ID3D12Resource> fxaa_source_texture_;
};

}  // namespace orvane::graphics::d3d12
