// The guest's swap: hands the front buffer to the presenter and ends the frame. For the
// "GPU Commands" thread.
#pragma once

#include "graphics/d3d12/commands/swap/output_passes.h"
#include "graphics/d3d12/commands/swap/swap_capture.h"

namespace orvane::graphics::d3d12 {

// As the packet names the front buffer. A size of 0 stands for all of it.
struct SwapRequest {
  uint32_t address;
  uint32_t width;
  uint32_t height;
};

// How much of the host's texture is shown along one axis: the same share as the packet names of the
// guest's.
uint32_t GetSwapOutputExtent(uint32_t packet_extent, uint32_t guest_extent, uint32_t host_extent);

class Swapper {
 public:
  Swapper(D3D12CommandServices& services, D3D12TextureCache& textures,
          const RegisterFile& registers, const GammaRamps& ramps)
      : services_(services),
        textures_(textures),
        registers_(registers),
        passes_(services, ramps),
        capture_(services) {}
  // Logs why it failed.
  bool Initialize() { return passes_.Initialize(); }

  void RampWritten(GammaRamp ramp) { passes_.RampWritten(ramp); }
  // Without a front buffer the frame stays open.
  void Swap(const SwapRequest& request, CommandProcessor::SwapPostEffect effect,
            ui::Presenter& presenter);

 private:
  void LogDiagnostics(const SwapRequest& request, const SwapTexture& source, uint32_t width,
                      uint32_t height);

  D3D12CommandServices& services_;
  D3D12TextureCache& textures_;
  const RegisterFile& registers_;
  OutputPasses passes_;
  SwapCapture capture_;
  uint64_t traced_swaps_ = 0;
  bool has_warned_of_unscaled_source_ = false;
};

}  // namespace orvane::graphics::d3d12
