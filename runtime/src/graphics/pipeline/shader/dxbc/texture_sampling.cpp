/*
 * Emits the shader instructions for one filtered texture fetch. Conditions in C++ choose what is
 * emitted, while OpIf and OpSwitch decide when the shader runs. Sample drives the rest: it loads
 * size, signs and coordinates, then level and gradients, then the sampler, samples the unsigned
 * and signed views, and converts the result in place. The steps pass values on in registers whose
 * numbers are members, so a step has to come after those that load what it reads.
 */
#include "texture_fetch.h"

#include <bit>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

void DxbcShaderTranslator::TextureFetch::Sample() {
  LoadSize(axes_);
  signs_temp_ = Push();
  // Constant 5 has the offset 5 % 4 * 8 = 8, so the signs of its components start at bits 8, 10,
  // 12 and 14.
  const uint32_t offset = signs_offset();
  a_.OpUBfe(Dest::R(signs_temp_, components_), Src::L(2),
            Src::L(offset, offset + 2, offset + 4, offset + 6), LoadSigns());
  // Counted after the push of the signs, which ConvertSigns still needs once PopTo has given back
  // the registers pushed from here on.
  const uint32_t temps_to_keep = t_.temps_.system_temp_count_current;

  LoadCoordinates();
  const bool has_computed_lod =
      fetch_.use_computed_lod && (t_.is_pixel_shader() || fetch_.use_register_gradients);
  // For the base map alone lod_temp_ stays unassigned, and SampleViews takes level 0.
  if (fetch_.mip_filter != TextureFilter::kBaseMap) {
    LoadLod();
    if (has_computed_lod) LoadGradients();
  }
  const Src sampler = LoadSampler(fetch_.mip_filter,
                                  has_computed_lod ? fetch_.aniso_filter : AnisoFilter::kDisabled);

  const Dest result = Dest::R(t_.temps_.system_temp_result, components_);
  const Src value = Src::R(t_.temps_.system_temp_result);
  a_.OpMov(result, Src::L(0.0f));
  is_signed_temp_ = Push();
  // Only sign 1 is read from the signed view. The comparison gives all ones or 0, which
  // LoadSignedness can combine with AND and OR, and by which MovC can select.
  a_.OpIEq(Dest::R(is_signed_temp_, components_), Src::R(signs_temp_), Src::L(1));
  texture_temp_ = Push();
  if (fetch_.dimension == TextureDimension::k3D) LoadLayerWeight();
  LoadSignedness();
  ForEachView([&](TextureDimension dimension) {
    const bool is_layer = dimension != fetch_.dimension;
    const Scalar layer(coord_temp_, 2);
    // With linear blending LoadLayerWeight has moved position 2.75 to 2.25 and set the weight to
    // 0.25. Rounding down gives layer 2, and the code below mixes in a quarter of layer 3.
    if (is_layer) a_.OpRoundNi(layer, layer);
    SampleViews(t_.temps_.system_temp_result, dimension, sampler);
    if (!is_layer || !blends_layers_) return;

    const uint32_t next = Push();
    // Borrows a component of the register that the second sample goes to, so it must be tested
    // before SampleViews overwrites it.
    const Scalar is_blended(next, 0);
    a_.OpNe(is_blended, layer_weight(), Src::L(0.0f));
    a_.OpIf(When::kNonZero, is_blended);
    a_.OpAdd(layer, layer, Src::L(1.0f));
    SampleViews(next, dimension, sampler);
    a_.OpAdd(Dest::R(next, components_), Src::R(next), -value);
    a_.OpMad(result, Src::R(next), layer_weight(), value);
    a_.OpEndIf();
    t_.PopSystemTemp();
  });
  PopTo(temps_to_keep);

  // The sign conversions expect values in the range that was sampled, so the scaling by the
  // exponent comes last.
  ConvertSigns();
  ApplyExponentBias();
}

void DxbcShaderTranslator::TextureFetch::LoadLod() {
  lod_temp_ = Push();
  const Scalar lod(lod_temp_, 3);
  const Src unit = Src::L(1.0f / 32);
  // A signed field of 10 bits in steps of 1/32, so from -16 to just under 16: 48 means 1.5.
  a_.OpIBfe(lod, Src::L(10), Src::L(12), LoadFetchConstant(4));
  a_.OpIToF(lod, lod);
  if (fetch_.use_register_lod) {
    a_.OpMad(lod, lod, unit, Scalar(t_.temps_.system_temp_grad_h_lod, 3));
    if (fetch_.lod_bias != 0.0f) a_.OpAdd(lod, lod, Src::L(fetch_.lod_bias));
  } else if (fetch_.lod_bias != 0.0f) {
    a_.OpMad(lod, lod, unit, Src::L(fetch_.lod_bias));
  } else {
    a_.OpMul(lod, lod, unit);
  }
}

// The level becomes the factor by which the gradients are longer.
void DxbcShaderTranslator::TextureFetch::LoadGradients() {
  // From here on has_gradients() is true, which LoadLayerWeight and SampleViews go by.
  grad_v_temp_ = Push();
  const Scalar scale(lod_temp_, 3);
  const uint32_t components = fetch_.dimension == TextureDimension::kCube ? 0b0111 : axes_;
  const struct {
    Dest dest;
    Src value, from_register;
  } gradients[] = {
      {Dest::R(lod_temp_, components), Src::R(lod_temp_), Src::R(t_.temps_.system_temp_grad_h_lod)},
      {Dest::R(grad_v_temp_, components), Src::R(grad_v_temp_),
       Src::R(t_.temps_.system_temp_grad_v_vfetch_address)},
  };
  // Two to the power of the level: level 1 doubles the gradients, which moves the mip level that
  // the host picks up by one. The factor stays in W, which the gradients below leave alone.
  a_.OpExp(scale, scale);
  if (fetch_.use_register_gradients) {
    for (const auto& gradient : gradients) a_.OpMul(gradient.dest, gradient.from_register, scale);
    if (fetch_.unnormalized_coordinates && fetch_.dimension != TextureDimension::kCube) {
      const Src size = Src::R(size_temp_);
      for (const auto& gradient : gradients) {
        a_.OpDiv(gradient.dest(axes_ & 0b0011), gradient.value, size);
      }
      if (fetch_.dimension == TextureDimension::k3D) {
        // Depth is normalized only in a real 3D texture; the layers of a 2D one are addressed by
        // number.
        a_.OpIf(When::kNonZero, is_3d());
        for (const auto& gradient : gradients) {
          a_.OpDiv(gradient.dest(0b0100), gradient.value, size);
        }
        a_.OpEndIf();
      }
    }
  } else {
    const Src coordinates = Src::R(coord_temp_);
    a_.OpDerivRtxCoarse(gradients[0].dest, coordinates);
    a_.OpMul(gradients[0].dest, gradients[0].value, scale);
    a_.OpDerivRtyCoarse(gradients[1].dest, coordinates);
    a_.OpMul(gradients[1].dest, gradients[1].value, scale);
  }
  // A 1D texture is bound as 2D, so the sample reads a y gradient too, and it has to be 0.
  if (fetch_.dimension == TextureDimension::k1D) {
    for (const auto& gradient : gradients) a_.OpMov(gradient.dest(0b0010), Src::L(0.0f));
  }
}

// Layers are not filtered by the host. Where the guest would, the position between the centers of
// two layers is how much the result takes of the second one.
void DxbcShaderTranslator::TextureFetch::LoadLayerWeight() {
  const TextureFilter magnified = fetch_.vol_mag_filter, minified = fetch_.vol_min_filter;
  const bool is_known =
      magnified != TextureFilter::kUseFetchConst && minified != TextureFilter::kUseFetchConst;
  const bool is_magnified_linearly = magnified == TextureFilter::kLinear;
  const bool is_minified_linearly = minified == TextureFilter::kLinear;
  const bool has_one_filter =
      !has_gradients() || (is_known && is_magnified_linearly == is_minified_linearly);
  blends_layers_ =
      !has_one_filter || is_magnified_linearly || magnified == TextureFilter::kUseFetchConst;
  if (!blends_layers_) return;

  const Scalar layer(coord_temp_, 2), is_linear(texture_temp_, 3);
  // Remains for 3D textures and for layers that turn out not to be filtered linearly, so that
  // Sample skips the second layer.
  a_.OpMov(layer_weight(), Src::L(0.0f));
  a_.OpIf(When::kZero, is_3d());
  const auto load_filter = [&](TextureFilter filter, uint32_t bit) {
    if (filter == TextureFilter::kUseFetchConst) {
      a_.OpUBfe(is_linear, Src::L(1), Src::L(bit), LoadFetchConstant(4));
    } else {
      a_.OpMov(is_linear, Src::L(uint32_t{filter == TextureFilter::kLinear}));
    }
  };
  bool is_conditional = true;
  if (has_one_filter) {
    // Past the early return, a magnification filter that is not linear can only be the one from
    // the fetch constant.
    is_conditional = !is_magnified_linearly;
    if (is_conditional) {
      load_filter(magnified, 0);
      a_.OpIf(When::kNonZero, is_linear);
    }
  } else {
    const Scalar is_minified = is_linear;
    // Minified means a step of more than one layer per pixel: a normalized gradient of 0.05 across
    // 32 layers is 1.6.
    a_.OpMax(is_minified, Scalar(lod_temp_, 2).Abs(), Scalar(grad_v_temp_, 2).Abs());
    // The host's coordinates, from which the other gradients come, count layers already.
    if (fetch_.use_register_gradients && !fetch_.unnormalized_coordinates) {
      a_.OpMul(is_minified, is_minified, Scalar(size_temp_, 2));
    }
    a_.OpLt(is_minified, Src::L(1.0f), is_minified);
    if (is_known) {
      // The filters differ here, so exactly one of them is linear, and the layers are blended only
      // in its case.
      a_.OpIf(is_minified_linearly ? When::kNonZero : When::kZero, is_minified);
    } else {
      a_.OpIf(When::kZero, is_minified);
      load_filter(magnified, 0);
      a_.OpElse();
      load_filter(minified, 1);
      a_.OpEndIf();
      a_.OpIf(When::kNonZero, is_linear);
    }
  }
  a_.OpAdd(layer, layer, Src::L(-0.5f));
  a_.OpFrc(layer_weight(), layer);
  if (is_conditional) a_.OpEndIf();
  a_.OpEndIf();
}

void DxbcShaderTranslator::TextureFetch::LoadSignedness() {
  const Scalar all = is_all_signed(), any = is_any_signed();
  const auto first = static_cast<uint32_t>(std::countr_zero(components_));
  // Relies on components_ not being 0, as first would then be 32. For 0b1010 both flags start from
  // y, and only w is combined into them.
  a_.OpMov(Dest::R(texture_temp_, "xy"), Scalar(is_signed_temp_, first));
  for (uint32_t i = first + 1; i < 4; ++i) {
    if (!(components_ >> i & 1)) continue;
    a_.OpAnd(all, all, Scalar(is_signed_temp_, i));
    a_.OpOr(any, any, Scalar(is_signed_temp_, i));
  }
}

// A texture has a view for its unsigned components and one for its signed ones. Usually one of them
// is enough.
void DxbcShaderTranslator::TextureFetch::SampleViews(uint32_t result_temp,
                                                     TextureDimension dimension,
                                                     const Src& sampler) {
  const Dest result = Dest::R(result_temp, components_);
  const auto sample = [&](const Dest& dest, bool is_signed) {
    const uint32_t binding = t_.FindOrAddTextureSrvBinding(constant_, dimension, is_signed);
    const Scalar descriptor_index(texture_temp_, 3);
    if (t_.bindless_resources_used_) {
      a_.OpMov(descriptor_index,
               t_.LoadDescriptorIndex(
                   t_.views_.texture_srv_bindings[binding].bindless_descriptor_index));
    }
    const Src view = t_.GetTextureOperand(binding, descriptor_index);
    const Src coordinates = Src::R(coord_temp_);
    if (has_gradients()) {
      const bool has_depth =
          dimension == TextureDimension::k3D || dimension == TextureDimension::kCube;
      a_.OpSampleD(dest, coordinates, 3, view, sampler, Src::R(lod_temp_), Src::R(grad_v_temp_),
                   has_depth ? 3 : 2);
    } else {
      a_.OpSampleL(dest, coordinates, 3, view, sampler,
                   lod_temp_ == kUnassigned ? Src::L(0.0f) : Scalar(lod_temp_, 3));
    }
  };
  a_.OpIf(When::kZero, is_all_signed());
  sample(result, false);
  a_.OpEndIf();
  a_.OpIf(When::kNonZero, is_any_signed());
  const uint32_t from_signed = Push();
  sample(Dest::R(from_signed, components_), true);
  // If only x is signed, both views are sampled: x comes from this one, and the others stay as the
  // unsigned view gave them.
  a_.OpMovC(result, Src::R(is_signed_temp_), Src::R(from_signed), Src::R(result_temp));
  t_.PopSystemTemp();
  a_.OpEndIf();
}

void DxbcShaderTranslator::TextureFetch::ConvertSigns() {
  enum Sign : uint32_t { kBiased = 2, kGamma = 3 };
  for (uint32_t i = 0; i < 4; ++i) {
    if (!(components_ >> i & 1)) continue;
    const Scalar value(t_.temps_.system_temp_result, i);
    // Signs 0 and 1 have no case and leave the value as sampled. kBiased maps the range 0 to 1
    // onto -1 to 1, so 0.75 becomes 0.5.
    a_.OpSwitch(Scalar(signs_temp_, i));
    a_.OpCase(Src::L(kBiased));
    a_.OpMad(value, value, Src::L(2.0f), Src::L(-1.0f));
    a_.OpBreak();
    a_.OpCase(Src::L(kGamma));
    const uint32_t temp = Push();
    PWLGammaToLinear(a_, value, value, false, {temp, 0}, {temp, 1});
    t_.PopSystemTemp();
    a_.OpBreak();
    a_.OpEndSwitch();
  }
}

void DxbcShaderTranslator::TextureFetch::ApplyExponentBias() {
  const Scalar scale(Push(), 0);
  // Six signed bits hold -32 to 31, too little to overflow the exponent of a float. A bias of 3
  // turns 1.0 into 8.0, and -1 turns it into 0.5.
  a_.OpIBfe(scale, Src::L(6), Src::L(13), LoadFetchConstant(3));
  // Added to the exponent of 1.
  a_.OpIMad(scale, scale, Src::L(1 << 23), Src::L(std::bit_cast<int32_t>(1.0f)));
  a_.OpMul(Dest::R(t_.temps_.system_temp_result, components_), Src::R(t_.temps_.system_temp_result),
           scale);
  t_.PopSystemTemp();
}

}  // namespace orvane::graphics
