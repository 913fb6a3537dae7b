// For tests: the render target cache over a host that makes nothing, with its own registers.
#pragma once

#include <orvane/graphics/pipeline/render_target/render_target_cache.h>

#include <optional>

#include "graphics/pipeline/shader/testing/analyzed_shader.h"

namespace orvane::graphics {

// One draw as the tests describe it. A color or depth base left empty means that the draw doesn't
// use that target.
struct FakeDraw {
  struct Color {
    uint32_t base;
    ColorRenderTargetFormat format = ColorRenderTargetFormat::k_8_8_8_8;
  };

  uint32_t pitch = 160;
  uint32_t height = 16;
  xenos::MsaaSamples msaa = xenos::MsaaSamples::k1X;
  std::optional<uint32_t> depth_base = {};
  DepthRenderTargetFormat depth_format = DepthRenderTargetFormat::kD24S8;
  std::array<std::optional<Color>, 4> colors = {};
};

// RegisterFile comes first among the bases because they are constructed in that order:
// RenderTargetCache is handed a reference to the registers, which must exist by then.
class FakeCache : private RegisterFile, public RenderTargetCache {
 public:
  FakeCache(memory::Memory& memory, Path path, uint32_t scale = 1)
      : RenderTargetCache(*this, memory, nullptr, scale, scale), path_(path) {}

  bool Draw(const FakeDraw& draw) {
    Set(reg::RB_SURFACE_INFO, static_cast<uint32_t>(draw.msaa) << 16 | draw.pitch);
    // The bottom goes into the high half and the right edge into the low one. This bottom is the
    // one limit that follows the draw; the others are set to 8192.
    Set(reg::PA_SC_WINDOW_SCISSOR_BR, draw.height << 16 | 8192);
    Set(reg::PA_SC_SCREEN_SCISSOR_BR, 8192 << 16 | 8192);
    Set(reg::PA_CL_VTE_CNTL, 0x3F);
    SetFloat(reg::PA_CL_VPORT_YSCALE, 8192);
    Set(reg::RB_DEPTH_INFO,
        static_cast<uint32_t>(draw.depth_format) << 16 | draw.depth_base.value_or(0));
    uint32_t mask = 0;
    for (uint32_t i = 0; i < 4; ++i) {
      // The register of an absent color keeps what an earlier draw put there, so only the mask
      // tells that it is unused.
      if (!draw.colors[i]) continue;
      Set(reg::ColorInfo::kIndices[i],
          static_cast<uint32_t>(draw.colors[i]->format) << 16 | draw.colors[i]->base);
      // Each target has four bits: color 2 adds 0xF << 8, which is 0xF00.
      mask |= 0xF << 4 * i;
    }
    return Update(true, draw.depth_base ? 1 : 0, mask, vertex_shader_);
  }

  Path GetPath() const override { return path_; }
  bool IsGammaRenderTargetAsUnorm16() const override { return false; }

  using RenderTargetCache::ComputeRenderTargetHeight;
  using RenderTargetCache::GetDumpRectangles;
  using RenderTargetCache::last_update_claims;
  using RenderTargetCache::ownership;
  using RenderTargetCache::PrepareHostRenderTargetsResolveClear;

  bool fails_to_create = false;
  int creations = 0;
  int barriers = 0;

 private:
  struct FakeTarget : RenderTarget {
    explicit FakeTarget(RenderTargetKey key) : RenderTarget(key) {}
  };

  uint32_t GetMaxRenderTargetWidth() const override { return 16384; }
  uint32_t GetMaxRenderTargetHeight() const override { return 16384; }
  std::unique_ptr<RenderTarget> CreateRenderTarget(RenderTargetKey key) override {
    // Counted before the outcome is known, so failed attempts count too.
    ++creations;
    return fails_to_create ? nullptr : std::make_unique<FakeTarget>(key);
  }
  bool IsHostDepthEncodingDifferent(DepthRenderTargetFormat format) const override {
    return format == DepthRenderTargetFormat::kD24FS8;
  }
  void FlushEdramBufferWrites() override {
    // There is no host work to wait for, but the base class still has to be told to reset its
    // ownership.
    ++barriers;
    ResetOwnershipAfterEdramBarrier();
  }

  // Set only after the base constructors have run, so nothing there can depend on it.
  const Path path_;
  const AnalyzedShader vertex_shader_{ShaderType::kVertex, {}};
};

}  // namespace orvane::graphics
