// The console's 10 MiB of embedded framebuffer (EDRAM), as far as no host interface is concerned.
// The command processor owns the cache, and everything runs on the "GPU Commands" thread.
//
// With host render targets, every key is a texture of its own. The cache knows which one holds each
// tile's contents, and lists the transfers that are due when another takes a tile over. With pixel
// shader interlock the EDRAM is one buffer that the shaders write; the same records then tell when
// a draw reaches a tile through another key than the draws before it, and so needs a barrier.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/graphics/pipeline/render_target/edram_ownership.h>
#include <orvane/graphics/pipeline/render_target/tile_rectangles.h>
#include <orvane/graphics/util/resolve_info.h>

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

ORVANE_CVAR_DECLARE(bool, snorm16_render_target_full_range);
ORVANE_CVAR_DECLARE(bool, direct_host_resolve);

namespace orvane::graphics {

class DrawExtentEstimator;
class Shader;

// What a shader needs to write one color target of the EDRAM itself.
struct PsiColorFormatInfo {
  // Lowest color, lowest alpha, highest color, highest alpha. NaN: no limit.
  std::array<float, 4> clamp{};
  // The bits of a sample's two words that stay. All 64 when nothing is written.
  std::array<uint32_t, 2> keep_mask{};
};

class RenderTargetCache {
 public:
  enum class Path : uint32_t { kHostRenderTargets, kPixelShaderInterlock };

  // Depth and stencil, then the four color targets.
  static constexpr uint32_t kDepthSlot = 0;
  static constexpr uint32_t kSlotCount = 1 + xenos::kMaxColorRenderTargets;

  // The host's resources of a key.
  class RenderTarget {
   public:
    virtual ~RenderTarget() = default;
    RenderTargetKey key() const { return key_; }

   protected:
    explicit RenderTarget(RenderTargetKey key) : key_(key) {}

   private:
    friend class RenderTargetCache;

    const RenderTargetKey key_;
    uint64_t last_used_frame_ = 0;
  };

  // Tiles whose contents are still in another render target.
  struct Transfer {
    bool operator==(const Transfer&) const = default;

    uint32_t start_tile;
    uint32_t end_tile;
    RenderTarget* source;
    // May have the depth more precisely than the source. Null, or even the destination.
    RenderTarget* host_depth_source;
  };

  // A render target with what it must fetch before it is drawn to. Valid until the next call that
  // claims tiles.
  struct Claim {
    // Keeps the list's memory.
    void Reset() {
      target = nullptr;
      transfers.clear();
    }

    RenderTarget* target = nullptr;
    std::vector<Transfer> transfers;
  };

  // The tiles of an area that one render target holds.
  struct DumpRectangle {
    RenderTarget* render_target;
    TileRows tiles;
  };

  struct BoundRenderTargets {
    uint32_t mask = 0;  // A bit for each slot.
    std::array<uint32_t, kSlotCount> formats{};
  };

  virtual ~RenderTargetCache();

  virtual Path GetPath() const = 0;
  // Destroys the render targets that hold nothing.
  virtual void ClearCache();
  virtual void BeginFrame();
  // After the frame's commands are sent off. When there are many render targets, destroys those
  // that own nothing and have not been drawn to lately.
  void EndFrame();
  size_t render_target_count() const { return render_targets_.size(); }
  // Before every draw, with the values of draw_util. False: the draw must be dropped.
  virtual bool Update(bool is_rasterization_done, uint32_t normalized_depth_control,
                      uint32_t normalized_color_mask, const Shader& vertex_shader);
  // Otherwise gamma targets are kept like k_8_8_8_8, and shaders convert what they write.
  virtual bool IsGammaRenderTargetAsUnorm16() const = 0;

  uint32_t draw_resolution_scale_x() const { return edram_layout_.scale_x; }
  uint32_t draw_resolution_scale_y() const { return edram_layout_.scale_y; }
  bool IsDrawResolutionScaled() const { return edram_layout_.scale_x * edram_layout_.scale_y > 1; }
  const EdramLayout& edram_layout() const { return edram_layout_; }

  // What the last update left bound on the host, which the pipeline must match; it may be more than
  // the draw writes. Nothing with pixel shader interlock.
  BoundRenderTargets GetLastUpdateBoundRenderTargets() const;

  static PsiColorFormatInfo GetPsiColorFormatInfo(ColorRenderTargetFormat format,
                                                  uint32_t write_mask);

 protected:
  using Slots = std::array<RenderTarget*, kSlotCount>;

  // The trace writer may be null.
  RenderTargetCache(const RegisterFile& register_file, memory::Memory& memory,
                    TraceWriter* trace_writer, uint32_t draw_resolution_scale_x,
                    uint32_t draw_resolution_scale_y);

  // In host pixels.
  virtual uint32_t GetMaxRenderTargetWidth() const = 0;
  virtual uint32_t GetMaxRenderTargetHeight() const = 0;
  // Null when it cannot be made; it is not asked for again. The GPU may still be using what is
  // destroyed.
  virtual std::unique_ptr<RenderTarget> CreateRenderTarget(RenderTargetKey key) = 0;
  // Whether the host's depth has values between those of the guest's format.
  virtual bool IsHostDepthEncodingDifferent(DepthRenderTargetFormat format) const = 0;
  // With pixel shader interlock: the next draw must wait for those before it.
  virtual void FlushEdramBufferWrites() {}

  // Nobody owns anything.
  void InitializeEdramOwnership() { ownership_.Reset(); }
  // With pixel shader interlock: no draw has to wait any more for what was drawn so far.
  void ResetOwnershipAfterEdramBarrier() { ownership_.Reset(); }
  // Destroys all render targets.
  void Shutdown();

  const RegisterFile& register_file() const { return register_file_; }
  const EdramOwnership& ownership() const { return ownership_; }

  // In guest pixels, and the same for all targets of a pitch: enough to reach every tile.
  uint32_t ComputeRenderTargetHeight(uint32_t pitch_tiles, xenos::MsaaSamples msaa) const;
  RenderTarget* GetOrCreateRenderTarget(RenderTargetKey key);

  // Results of Update with host render targets. Those that a draw does not use stay bound while
  // they fit, so that changes of the color mask cost nothing.
  const std::array<Claim, kSlotCount>& last_update_claims() const { return last_update_claims_; }
  const Slots& accumulated_render_targets() const { return accumulated_; }

  // Claims the tiles that a resolve clears, without fetching what lies in the returned rectangle.
  // Nothing when there is nothing to clear, or no target to do it in.
  std::optional<TransferRectangle> PrepareHostRenderTargetsResolveClear(
      const draw_util::ResolveInfo& resolve, Claim& depth, Claim& color);

  // Replaces the list. Tiles without an owner are in none of the rectangles.
  void GetDumpRectangles(const draw_util::TileArea& area,
                         std::vector<DumpRectangle>& rectangles) const;

  // Before a frame's commands are sent off. When there are many render targets, one takes over the
  // tiles of all that have not been drawn to lately.
  void GatherOldTiles(Claim& claim);

  // A target of 16 by 128 tiles that owns them all from now on, or null.
  RenderTarget* GetFullEdramSnapshotRenderTarget(ColorRenderTargetFormat format);

 private:
  class DrawTargets;

  static constexpr size_t kManyRenderTargets = 16;

  uint32_t GetColorResourceFormat(ColorRenderTargetFormat format) const;
  RenderTarget* FindRenderTarget(RenderTargetKey key) const;
  // The target of 16 by 128 tiles, or null.
  RenderTarget* GetFullEdramRenderTarget(ColorRenderTargetFormat format);
  // Each has room for nearly the whole EDRAM, so their number tells how much memory they take.
  bool HasManyRenderTargets() const { return render_targets_.size() > kManyRenderTargets; }
  bool IsOld(const RenderTarget& target) const;

  bool CheckSurface(reg::SurfaceInfo surface) const;
  void CollectDrawTargets(RenderTargetKey surface, uint32_t normalized_depth_control,
                          uint32_t normalized_color_mask, DrawTargets& targets) const;
  void MeasureDrawTargets(RenderTargetKey surface, const Shader& vertex_shader,
                          DrawTargets& targets);
  bool ClaimHostRenderTargets(const DrawTargets& targets);
  void ClaimInterlockRanges(const DrawTargets& targets);
  void AccumulateRenderTargets(RenderTargetKey surface);
  void ForgetLastUpdate();

  std::optional<TransferRectangle> GetResolveClearRectangle(
      const draw_util::ResolveInfo& resolve) const;

  // Ranges count from the key's base.
  bool OwnershipChangeNeedsTransfers(RenderTargetKey key, TileRange range) const;
  void TakeEdramOwnership(RenderTargetKey key, TileRange range, std::vector<Transfer>* transfers,
                          const TransferRectangle& cutout = {});

  const RegisterFile& register_file_;
  const EdramLayout edram_layout_;
  const std::unique_ptr<DrawExtentEstimator> draw_extent_estimator_;

  // By their keys' words. Null for those that could not be made.
  std::unordered_map<uint32_t, std::unique_ptr<RenderTarget>> render_targets_;
  uint64_t frame_ = 0;
  EdramOwnership ownership_;

  std::array<Claim, kSlotCount> last_update_claims_;
  Slots accumulated_{};
};

}  // namespace orvane::graphics
