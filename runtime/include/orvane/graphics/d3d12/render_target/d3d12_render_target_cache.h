// The embedded framebuffer on Direct3D 12: it binds what draws write to, and carries out resolves.
// The command processor owns it. Everything runs on the "GPU Commands" thread, but what Initialize
// has decided (the path and the flags) may be read from any.
//
// One buffer has the EDRAM's own layout. With pixel shader interlock draws write it directly; host
// render targets are dumped into it first whenever a resolve or a trace needs to read.
#pragma once

#include <d3d12.h>
#include <orvane/graphics/d3d12/services/render_target_settings.h>
#include <orvane/graphics/pipeline/render_target/render_target_cache.h>

#include <cstdint>
#include <memory>
#include <string>

ORVANE_CVAR_DECLARE(std::string, render_target_path_d3d12);

namespace orvane::graphics::d3d12 {

class D3D12CommandServices;
class D3D12SharedMemory;
class D3D12TextureCache;
class EdramClears;
class EdramSnapshots;
class ResolveCopies;
struct RenderTargetContext;

class D3D12RenderTargetCache final : public RenderTargetCache {
 public:
  D3D12RenderTargetCache(const RegisterFile& register_file, memory::Memory& memory,
                         TraceWriter& trace_writer, uint32_t draw_resolution_scale_x,
                         uint32_t draw_resolution_scale_y, D3D12CommandServices& command_processor);
  ~D3D12RenderTargetCache() override;

  // Chooses the path and makes the buffer and the fixed pipelines. Logs why it failed.
  bool Initialize();
  void Shutdown();

  void BeginSubmission();
  void CompletedSubmissionUpdated();

  Path GetPath() const override { return path_; }
  bool IsGammaRenderTargetAsUnorm16() const override {
    return settings_.gamma_render_target_as_unorm16;
  }
  bool depth_float24_round() const { return settings_.depth_float24_round; }
  bool depth_float24_convert_in_pixel_shader() const {
    return settings_.depth_float24_convert_in_pixel_shader;
  }
  bool msaa_2x_supported() const { return settings_.msaa_2x_supported; }
  const RenderTargetSettings& settings() const { return settings_; }

  // Binds the draw's render targets, or readies the buffer for it; barriers are left in the queue.
  // Transfers use the command list: pipeline, root signature, viewport, scissor, topology, stencil
  // reference and descriptor heap may be others afterwards.
  bool Update(bool is_rasterization_done, uint32_t normalized_depth_control,
              uint32_t normalized_color_mask, const Shader& vertex_shader) override;

  // Before a frame's last submission is sent off.
  void CloseFrame();

  // Copies and clears as the registers say, in the open submission. Tells what was copied, if
  // anything was.
  bool Resolve(const memory::Memory& memory, D3D12SharedMemory& shared_memory,
               D3D12TextureCache& texture_cache, std::optional<draw_util::ResolveInfo>& copied);

  // Views of the buffer. Typed ones have elements of 4, 8 or 16 bytes; other sizes write nothing.
  void CopyEdramRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void CopyEdramRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void CopyEdramTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                   uint32_t element_size_log2) const;
  void CopyEdramTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                   uint32_t element_size_log2) const;

  // Snapshots are the 10 MiB in the EDRAM's layout, and exist only without resolution scaling. When
  // the first returns true, the caller waits for the submission and calls the second, which writes
  // the snapshot into the trace.
  bool InitializeTraceSubmitDownloads();
  void InitializeTraceCompleteDownloads();
  void RestoreEdramSnapshot(const void* snapshot);

  // For tests and diagnosis: a bit for each of the eight kinds of transfer that has been drawn.
  uint32_t drawn_transfer_modes() const;

 private:
  struct HostPath;

  uint32_t GetMaxRenderTargetWidth() const override;
  uint32_t GetMaxRenderTargetHeight() const override;
  std::unique_ptr<RenderTarget> CreateRenderTarget(RenderTargetKey key) override;
  bool IsHostDepthEncodingDifferent(DepthRenderTargetFormat format) const override;
  void FlushEdramBufferWrites() override;

  bool CreateParts();
  bool DumpRenderTargets(const draw_util::TileArea& area);
  bool ClearResolved(const draw_util::ResolveInfo& resolve);

  D3D12CommandServices& command_processor_;
  TraceWriter& trace_writer_;
  Path path_ = Path::kHostRenderTargets;
  RenderTargetSettings settings_;

  std::unique_ptr<RenderTargetContext> context_;
  std::unique_ptr<ResolveCopies> resolve_copies_;
  std::unique_ptr<EdramSnapshots> snapshots_;
  // One of the two, by the path.
  std::unique_ptr<EdramClears> edram_clears_;
  std::unique_ptr<HostPath> host_;
};

}  // namespace orvane::graphics::d3d12
