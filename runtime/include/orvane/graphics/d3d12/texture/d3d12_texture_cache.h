// The texture cache on Direct3D 12: resources and the compute work that fills them, their views and
// samplers, and the memory that scaled resolves are written to. The command processor owns it and
// calls it on the GPU's own thread, in an open submission.
//
// For a draw, RequestTextures comes first. It may dispatch, which changes the pipeline, and leaves
// barriers in the queue. The functions for descriptors, which record nothing, come after it.
//
// For a scaled resolve: EnsureScaledResolveMemoryCommitted, FillUnresolvedPages,
// SelectScaledResolveWindow, WriteScaledResolveWindowUav, TransitionCurrentScaledResolveRange, the
// dispatch, MarkScaledResolveWindowWritten, MarkResolvedRange.
#pragma once

#include <d3d12.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/graphics/pipeline/texture/texture_cache.h>

#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace orvane::ui::d3d12 {
class D3D12Provider;
}

namespace orvane::graphics::d3d12 {

class D3D12CommandServices;
class D3D12SharedMemory;
class ScaledCopies;
class ScaledResolveMemory;
class TextureDescriptors;
class TextureLoader;

class D3D12TextureCache final : public TextureCache {
 public:
  class D3D12Texture;

  // All that decides which view a shader's texture binding gets, in either binding mode.
  struct TextureSrvKey {
    bool operator==(const TextureSrvKey&) const = default;

    TextureKey key{};
    uint32_t host_swizzle = kSwizzleAllZero;
    uint8_t signs = 0;
    // One key may stand for several textures in turn: scaled and not, evicted and made again.
    uint64_t unsigned_serial = 0;
    uint64_t signed_serial = 0;
  };

  // All that decides a host sampler.
  struct SamplerParameters {
    uint32_t value() const { return std::bit_cast<uint32_t>(*this); }
    bool operator==(const SamplerParameters& other) const { return value() == other.value(); }

    xenos::ClampMode clamp_x : 3;
    xenos::ClampMode clamp_y : 3;
    xenos::ClampMode clamp_z : 3;
    uint32_t border_color : 2;
    bool mag_linear : 1;
    bool min_linear : 1;
    bool mip_linear : 1;
    AnisoFilter aniso_filter : 3;
    uint32_t min_level : 4;
    bool mip_base_map : 1;  // Only the lowest level is sampled.
    uint32_t unused : 10;
  };

  struct SwapTexture {
    // In the non-pixel-shader-resource state after the next SubmitBarriers. Its description has
    // the size on the host.
    ID3D12Resource* resource;
    D3D12_SHADER_RESOURCE_VIEW_DESC view;
    xenos::TextureFormat format;
    uint32_t width;  // As the guest knows it.
    uint32_t height;
  };

  // Null, with the reason in the log, when it cannot be initialized.
  static std::unique_ptr<D3D12TextureCache> Create(const RegisterFile& register_file,
                                                   D3D12SharedMemory& shared_memory,
                                                   uint32_t scale_x, uint32_t scale_y,
                                                   D3D12CommandServices& command_processor,
                                                   bool bindless);
  ~D3D12TextureCache() override;

  // False when the scale had to be lowered.
  static bool ClampDrawResolutionScaleToMaxSupported(uint32_t& scale_x, uint32_t& scale_y,
                                                     const ui::d3d12::D3D12Provider& provider);

  void ClearCache() override;
  void BeginSubmission(uint64_t submission) override;
  void BeginFrame() override;
  // Logs the formats that the frame has used and the host does not have; true when there were any.
  bool EndFrame();

  // Also queues the barriers that let all shaders read the textures.
  void RequestTextures(uint32_t used_mask) override;

  // Views. A binding that has no fitting texture gets a null view of its dimension.

  // `keys` has an element for each binding.
  bool AreTextureSrvKeysUpToDate(const TextureSrvKey* keys,
                                 std::span<const HostTextureBinding> bindings) const;
  void WriteTextureSrvKeys(TextureSrvKey* keys, std::span<const HostTextureBinding> bindings) const;
  // Without bindless resources.
  void WriteTextureSrvDescriptor(const HostTextureBinding& binding,
                                 D3D12_CPU_DESCRIPTOR_HANDLE handle);
  // With them: the index from the start of the view heap.
  uint32_t GetTextureBindlessSrvIndex(const HostTextureBinding& binding);
  // How many views the textures hold.
  uint32_t texture_descriptor_count() const;

  SamplerParameters GetSamplerParameters(const HostSamplerBinding& binding) const;
  void WriteSampler(SamplerParameters parameters, D3D12_CPU_DESCRIPTOR_HANDLE handle) const;

  // The front buffer that fetch constant 0 describes, loaded.
  std::optional<SwapTexture> RequestSwapTexture();

  // Scaled resolve memory, seen through overlapping buffers of 2 GiB, the windows. Only with a
  // scale. Ranges are given in physical addresses; lengths are rounded up to the alignment.

  bool EnsureScaledResolveMemoryCommitted(uint32_t start, uint32_t length,
                                          uint32_t alignment_log2 = 0) override;
  // Before the range is read, or partly resolved to: where it does not hold pixels of that size
  // yet, it gets what shared memory has, with each pixel repeated. Changes the current range.
  bool FillUnresolvedPages(uint32_t start, uint32_t length, uint32_t pixel_size_log2);
  // Copies what was resolved to the range, at the guest's resolution, to the start of a buffer that
  // is a copy's destination. Changes the current range.
  bool DownloadResolve(uint32_t start, uint32_t length, uint32_t pixel_size_log2,
                       ID3D12Resource* destination);
  // Makes the range the current one. False when no single window holds it.
  bool SelectScaledResolveWindow(uint32_t start, uint32_t length, uint32_t alignment_log2 = 0);
  void TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATES state);
  // Typed views of the current range, of unsigned elements of 1 to 16 bytes.
  void WriteScaledResolveWindowSrv(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                   uint32_t element_size_log2) const;
  void WriteScaledResolveWindowUav(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                   uint32_t element_size_log2) const;
  // After recording shaders that write the current range: the next ones wait for them.
  void MarkScaledResolveWindowWritten();

 private:
  friend ScaledResolveMemory& ScaledMemoryOf(D3D12TextureCache& cache);  // for tests

  // Descriptor indices, of views with the texture's own dimension.
  struct BindingViews {
    std::optional<uint32_t> unsigned_view;
    std::optional<uint32_t> signed_view;
  };
  // What a frame needed of a format and the host lacks.
  struct UnsupportedUse {
    bool resource = false;
    bool unsigned_view = false;
    bool signed_view = false;
  };

  D3D12TextureCache(const RegisterFile& register_file, D3D12SharedMemory& shared_memory,
                    uint32_t scale_x, uint32_t scale_y, D3D12CommandServices& command_processor,
                    bool bindless);
  bool Initialize();

  bool IsSignedVersionSeparateForFormat(TextureKey key) const override;
  bool IsLoadShaderAvailable(TextureKey key) const override;
  uint32_t GetHostFormatSwizzle(TextureKey key) const override;
  uint32_t GetMaxHostTextureWidthHeight(TextureDimension dimension) const override;
  uint32_t GetMaxHostTextureDepthOrArraySize(TextureDimension dimension) const override;
  std::unique_ptr<Texture> CreateTexture(TextureKey key) override;
  bool LoadTextureData(Texture& texture, bool load_base, bool load_mips) override;
  void OnTextureBindingsChanged(uint32_t changed_mask) override;

  // Null when the binding has nothing for views of that signedness.
  D3D12Texture* GetViewedTexture(const FetchBinding& binding, bool is_signed) const;
  TextureSrvKey GetTextureSrvKey(const HostTextureBinding& binding) const;
  std::optional<uint32_t> FindView(const HostTextureBinding& binding);
  std::optional<uint32_t> FindOrCreateTextureDescriptor(D3D12Texture& texture,
                                                        TextureDimension dimension, bool is_signed,
                                                        uint32_t host_swizzle);

  D3D12CommandServices& command_processor_;
  const bool unaligned_block_textures_;
  std::unique_ptr<ScaledResolveMemory> scaled_memory_;
  std::unique_ptr<ScaledCopies> scaled_copies_;
  std::unique_ptr<TextureLoader> loader_;
  std::unique_ptr<TextureDescriptors> descriptors_;
  std::array<BindingViews, xenos::kTextureFetchConstantCount> binding_views_;
  std::array<UnsupportedUse, 64> unsupported_formats_;
};

}  // namespace orvane::graphics::d3d12
