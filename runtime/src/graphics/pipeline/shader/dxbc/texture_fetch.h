// One texture fetch while it is translated: its steps share what they know of it and a few
// registers. Components and axes are masks, x lowest.
#pragma once

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include <array>
#include <cstdint>

namespace orvane::graphics {

class DxbcShaderTranslator::TextureFetch {
 public:
  TextureFetch(DxbcShaderTranslator& translator, const TextureFetchRecord& fetch,
               uint32_t components);
  // Gives the registers back.
  ~TextureFetch() { PopTo(temps_before_); }
  TextureFetch(const TextureFetch&) = delete;
  TextureFetch& operator=(const TextureFetch&) = delete;

  // Each leaves its result in system_temp_result.
  void GetWeights();
  void GetComputedLod();
  void Sample();

 private:
  // fetch_texture.cpp
  void LoadSize(uint32_t axes);
  void LoadCoordinates();
  void LoadTexelCoordinates(const Src& operand);
  void LoadNormalizedCoordinates(const Src& operand);
  void LoadCubeDirection(const Src& face);
  Src LoadSampler(TextureFilter mip_filter, AnisoFilter aniso_filter);
  // Textures that are stored at the resolution of drawing have smaller texels.
  void BeginIfResolutionScaled(Scalar scratch);
  Src LoadFetchConstant(uint32_t word) const { return t_.LoadFetchConstant(6 * constant_ + word); }
  // Of four fetch constants, 8 bits each: how the components are signed, 2 bits each.
  Src LoadSigns() const;
  uint32_t signs_offset() const { return constant_ % 4 * 8; }
  Src offsets() const { return Src::L(offsets_[0], offsets_[1], offsets_[2]); }

  // texture_sampling.cpp
  void LoadLod();
  void LoadGradients();
  void LoadLayerWeight();
  void LoadSignedness();
  void SampleViews(uint32_t result_temp, TextureDimension dimension, const Src& sampler);
  void ConvertSigns();
  void ApplyExponentBias();
  bool has_gradients() const { return grad_v_temp_ != kUnassigned; }

  // What a 3D fetch finds may be the layers of a 2D texture. The function gets the dimension.
  template <typename Function>
  void ForEachView(Function&& function) {
    if (fetch_.dimension != TextureDimension::k3D) {
      function(fetch_.dimension);
      return;
    }
    a_.OpIf(dxbc::When::kNonZero, is_3d());
    function(TextureDimension::k3D);
    a_.OpElse();
    function(TextureDimension::k2D);
    a_.OpEndIf();
  }

  uint32_t Push() { return t_.PushSystemTemp(); }
  void PopTo(uint32_t count) { t_.PopSystemTemp(t_.temps_.system_temp_count_current - count); }
  Scalar is_3d() const { return {size_temp_, 3}; }
  Scalar is_all_signed() const { return {texture_temp_, 0}; }
  Scalar is_any_signed() const { return {texture_temp_, 1}; }
  Scalar layer_weight() const { return {texture_temp_, 2}; }

  DxbcShaderTranslator& t_;
  dxbc::Assembler& a_;
  const uint32_t temps_before_;
  const TextureFetchRecord& fetch_;
  const uint32_t constant_;
  const uint32_t components_;  // Of the result.
  uint32_t axes_ = 0;          // Those that are measured in texels: not the faces of a cube.
  uint32_t scaled_axes_ = 0;   // Those on which textures may be stored at a higher resolution.
  bool has_offsets_ = false;
  std::array<float, 3> offsets_{};

  uint32_t size_temp_ = kUnassigned;   // W: whether the texture is 3D.
  uint32_t coord_temp_ = kUnassigned;  // W: scratch space, then the sampler's descriptor index.
  // Of a sample.
  uint32_t signs_temp_ = kUnassigned;
  uint32_t is_signed_temp_ = kUnassigned;
  uint32_t lod_temp_ = kUnassigned;     // W: the level. With gradients, the horizontal one.
  uint32_t grad_v_temp_ = kUnassigned;  // The vertical one.
  // X and y: whether all components are signed, and whether any are. Z: how much of the next layer
  // the result gets. W: scratch space, then the view's descriptor index.
  uint32_t texture_temp_ = kUnassigned;
  bool blends_layers_ = false;
};

}  // namespace orvane::graphics
