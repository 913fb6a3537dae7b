/*
 * Translates the guest's texture fetch instructions. Those that set gradients or a level keep
 * their operand in temporaries; the others compute into system_temp_result, which then goes to the
 * destination, with zeros for what is not computed. TextureFetch does the work for one
 * instruction, and its steps have an order: the constructor settles axes and offsets, LoadSize
 * also finds out whether the texture is really a 3D one, the coordinates depend on both, and the
 * sampler comes after them because it takes over a component that they use as scratch.
 */
#include "texture_fetch.h"

#include <orvane/core/cvar.h>

ORVANE_CVAR(bool, draw_resolution_scaled_texture_offsets, true, "GPU/Shader",
            "Scale texture offsets with draw resolution");

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::When;

void DxbcShaderTranslator::ProcessTextureFetchInstruction(const TextureFetchRecord& record) {
  DisassembleInstruction(record);
  UpdateInstructionPredication(record.is_predicated, record.predicate_condition);

  const auto keep = [&](const Dest& dest, uint32_t components) {
    bool temp_pushed;
    code_assembler_.OpMov(dest, LoadOperand(record.operands[0], components, temp_pushed));
    if (temp_pushed) PopSystemTemp();
  };
  const auto store = [&](const Src& value) { StoreResult(record.result, value, false); };
  // The destination still gets a defined value, and the translation goes on.
  const auto store_nothing = [&](std::string_view error) {
    EmitTranslationError(error, false);
    store(Src::L(0.0f));
  };
  const uint32_t used_components = record.result.GetUsedResultComponents();
  // What has to be computed, which may be less than used_components; the difference is filled with
  // zeros before the result is stored.
  uint32_t components = record.GetUsedResultComponents();
  // The weight between mip levels reads as 0.
  if (record.opcode == FetchOpcode::kGetWeights) components &= 0b0111;

  // Comes before the check for an empty mask, since these keep an operand and store no result.
  switch (record.opcode) {
    case FetchOpcode::kSetLod:
      return keep(Dest::R(temps_.system_temp_grad_h_lod, "w"), 0b0001);
    case FetchOpcode::kSetGradientsHorizontal:
      return keep(Dest::R(temps_.system_temp_grad_h_lod, "xyz"), 0b0111);
    case FetchOpcode::kSetGradientsVertical:
      return keep(Dest::R(temps_.system_temp_grad_v_vfetch_address, "xyz"), 0b0111);
    default:
      break;
  }
  if (!components) return store(Src::L(0.0f));
  switch (record.opcode) {
    case FetchOpcode::kTextureFetch:
      TextureFetch(*this, record, components).Sample();
      break;
    case FetchOpcode::kGetWeights:
      TextureFetch(*this, record, components).GetWeights();
      break;
    case FetchOpcode::kGetComputedLod:
      // The level follows from how the coordinates differ between neighboring pixels, so it takes
      // a pixel shader and no explicit level or gradients.
      if (!is_pixel_shader() || !record.use_computed_lod || record.use_register_gradients) {
        return store_nothing(
            "getCompTexLOD used with explicit LOD or gradients - contradicts MSDN");
      }
      TextureFetch(*this, record, components).GetComputedLod();
      break;
    case FetchOpcode::kGetGradients:
      if (!is_pixel_shader()) return store_nothing("getGradients used outside of a pixel shader");
      GetTextureGradients(record.operands[0], components);
      break;
    default:
      return store_nothing("getBCF is unimplemented");
  }
  // With all four components used and weights for x, y and z, this is 0b1000.
  if (const uint32_t missing = used_components & ~components) {
    code_assembler_.OpMov(Dest::R(temps_.system_temp_result, missing), Src::L(0.0f));
  }
  store(Src::R(temps_.system_temp_result));
}

// The result holds the derivatives of the operand's x along screen x and y, then those of its y.
// Just the operand components needed for that are loaded: a mask of 0b0100 takes y and one
// derivative along x.
void DxbcShaderTranslator::GetTextureGradients(const OperandRecord& operand, uint32_t components) {
  const uint32_t along_x = components & 0b0101, along_y = components & 0b1010;
  bool temp_pushed;
  const Src value = LoadOperand(
      operand, (components & 0b0011 ? 0b01 : 0) | (components & 0b1100 ? 0b10 : 0), temp_pushed);
  if (along_x) {
    code_assembler_.OpDerivRtxCoarse(Dest::R(temps_.system_temp_result, along_x), value("xxyx"));
  }
  if (along_y) {
    code_assembler_.OpDerivRtyCoarse(Dest::R(temps_.system_temp_result, along_y), value("xxxy"));
  }
  if (temp_pushed) PopSystemTemp();
}

DxbcShaderTranslator::TextureFetch::TextureFetch(DxbcShaderTranslator& translator,
                                                 const TextureFetchRecord& fetch,
                                                 uint32_t components)
    : t_(translator),
      a_(translator.code_assembler_),
      temps_before_(translator.temps_.system_temp_count_current),
      fetch_(fetch),
      constant_(fetch.operands[1].index),
      components_(components) {
  switch (fetch.dimension) {
    case TextureDimension::k1D:
      axes_ = 0b0001;
      break;
    case TextureDimension::k2D:
    case TextureDimension::kCube:
      // The third coordinate of a cube is the number of a face, so it is not an axis with a size.
      axes_ = 0b0011;
      break;
    case TextureDimension::k3D:
      axes_ = 0b0111;
      break;
  }
  // On these axes, an offset of one means a texel of the host's enlarged texture, not one of the
  // guest's.
  if (cvars::draw_resolution_scaled_texture_offsets()) scaled_axes_ = axes_ & t_.scaled_axes();

  // An offset moves neighboring pixels alike, so their differences, and with them the level, stay
  // the same.
  if (fetch.opcode == FetchOpcode::kGetComputedLod) return;
  has_offsets_ = true;
  // Coordinates just short of the border between two texels mean the second one.
  constexpr float kRounding = 3.0f / 2048;
  // Texel centers lie at a half and weights count from them: apart from the rounding, 3.75 becomes
  // 3.25 and the weight 0.25.
  const float center = fetch.opcode == FetchOpcode::kGetWeights ? 0.5f : 0.0f;
  offsets_ = {fetch.offset_x + kRounding - center, fetch.offset_y + kRounding - center,
              fetch.offset_z + kRounding - center};
}

// The fetch constant holds each size less one, so a field of 1279 means 1280. Without axes nothing
// is loaded and is_3d() is not set, so a 3D fetch has to ask for at least one axis before that is
// read.
void DxbcShaderTranslator::TextureFetch::LoadSize(uint32_t axes) {
  if (!axes) return;
  size_temp_ = Push();
  const Dest size = Dest::R(size_temp_, axes);
  const Src packed = LoadFetchConstant(2);
  switch (fetch_.dimension) {
    case TextureDimension::k1D:
      a_.OpUBfe(size, Src::L(24), Src::L(0), packed);
      break;
    case TextureDimension::k2D:
    case TextureDimension::kCube:
      a_.OpUBfe(size, Src::L(13, 13), Src::L(0, 13), packed);
      break;
    case TextureDimension::k3D:
      // The instruction looks the same for a 3D texture and a stack of 2D layers, but the constant
      // packs their sizes differently, so the choice is made when the shader runs.
      a_.OpUBfe(is_3d(), Src::L(2), Src::L(9), LoadFetchConstant(5));
      a_.OpIEq(is_3d(), is_3d(), Src::L(TextureDimension::k3D));
      a_.OpIf(When::kNonZero, is_3d());
      a_.OpUBfe(size, Src::L(11, 11, 10), Src::L(0, 11, 22), packed);
      a_.OpElse();
      a_.OpUBfe(size, Src::L(13, 13, 6), Src::L(0, 13, 26), packed);
      a_.OpEndIf();
      break;
  }
  a_.OpIAdd(size, Src::R(size_temp_), Src::L(1));
  a_.OpUToF(size, Src::R(size_temp_));
}

// Each fetch constant has a bit: constant 5 tests bit 5. The conditional stays open for the caller
// to end, while scratch is free again once it has been tested.
void DxbcShaderTranslator::TextureFetch::BeginIfResolutionScaled(Scalar scratch) {
  a_.OpAnd(scratch, t_.LoadSystemConstant(SystemConstant::br_textures_resolution_scaled),
           Src::L(1u << constant_));
  a_.OpIf(When::kNonZero, scratch);
}

// Four constants share a component and sixteen a vector: constant 22 is in y of vector 1.
Src DxbcShaderTranslator::TextureFetch::LoadSigns() const {
  return t_.LoadSystemConstant(SystemConstant::br_texture_swizzled_signs, constant_ / 16)
      .Select(constant_ / 4 % 4);
}

// How far the position is from the centers of the texels before it.
void DxbcShaderTranslator::TextureFetch::GetWeights() {
  const bool is_normalized = !fetch_.unnormalized_coordinates;
  // Coordinates that are not normalized count texels already and need no size.
  if (is_normalized) LoadSize(components_);
  const Dest result = Dest::R(t_.temps_.system_temp_result, components_);
  const Src value = Src::R(t_.temps_.system_temp_result);
  bool temp_pushed;
  Src position = t_.LoadOperand(fetch_.operands[0], components_, temp_pushed);

  if (const uint32_t scaled = scaled_axes_ & components_) {
    // On a scaled texture, the weights lie between the host's texels: at a scale of 2, a width of
    // 256 counts as 512.
    const Src scale = Src::L(static_cast<float>(t_.draw_resolution_scale_x_),
                             static_cast<float>(t_.draw_resolution_scale_y_));
    if (!is_normalized) {
      // The scale applies under a condition, so the position needs a register that holds it
      // whether or not that branch runs.
      a_.OpMov(result, position);
      position = value;
    }
    // The w component is free as scratch: the weights leave it out, and
    // ProcessTextureFetchInstruction sets it to zero afterwards if it is used.
    BeginIfResolutionScaled({t_.temps_.system_temp_result, 3});
    if (is_normalized) {
      a_.OpMul(Dest::R(size_temp_, scaled), Src::R(size_temp_), scale);
    } else {
      a_.OpMul(result(scaled), value, scale);
    }
    a_.OpEndIf();
  }
  if (is_normalized) {
    a_.OpMad(result, position, Src::R(size_temp_), offsets());
  } else {
    a_.OpAdd(result, position, offsets());
  }
  a_.OpFrc(result, value);
}

void DxbcShaderTranslator::TextureFetch::GetComputedLod() {
  // Normalized coordinates need just the size along z, which turns the third one into a layer.
  // Asking for it also sets is_3d().
  LoadSize(fetch_.unnormalized_coordinates ? axes_ : axes_ & 0b0100);
  LoadCoordinates();
  const Src sampler = LoadSampler(TextureFilter::kLinear, fetch_.aniso_filter);
  // The signed view only if it holds all components.
  const Scalar view(Push(), 0);
  constexpr uint32_t kAllSigned = 0b01010101;
  a_.OpUBfe(view, Src::L(8), Src::L(signs_offset()), LoadSigns());
  // Nonzero now selects the unsigned view, which a texture with mixed signs gets too.
  a_.OpINe(view, view, Src::L(kAllSigned));
  ForEachView([&](TextureDimension dimension) {
    const uint32_t unsigned_view = t_.FindOrAddTextureSrvBinding(constant_, dimension, false);
    const uint32_t signed_view = t_.FindOrAddTextureSrvBinding(constant_, dimension, true);
    // The second component has not been clamped to the levels that there are.
    const auto query = [&](uint32_t binding) {
      a_.OpLOD(Dest::R(t_.temps_.system_temp_result, "x"), Src::R(coord_temp_), 3,
               t_.GetTextureOperand(binding, view)("yyyy"), sampler);
    };
    if (t_.bindless_resources_used_) {
      const auto descriptor = [&](uint32_t binding) {
        return t_.LoadDescriptorIndex(
            t_.views_.texture_srv_bindings[binding].bindless_descriptor_index);
      };
      // The flag is replaced by the index of the chosen descriptor, so one query serves both
      // views.
      a_.OpMovC(view, view, descriptor(unsigned_view), descriptor(signed_view));
      query(unsigned_view);
    } else {
      // Without descriptor indices the two views are separate bindings, so the choice has to be a
      // branch.
      a_.OpIf(When::kNonZero, view);
      query(unsigned_view);
      a_.OpElse();
      query(signed_view);
      a_.OpEndIf();
    }
  });
}

Src DxbcShaderTranslator::TextureFetch::LoadSampler(TextureFilter mip_filter,
                                                    AnisoFilter aniso_filter) {
  const uint32_t binding = t_.FindOrAddSamplerBinding(constant_, fetch_.mag_filter,
                                                      fetch_.min_filter, mip_filter, aniso_filter);
  // The index overwrites what LoadCoordinates left in w, so it has to be loaded after the
  // coordinates, and w must stay as it is until the sampler is used.
  const Scalar descriptor_index(coord_temp_, 3);
  if (t_.bindless_resources_used_) {
    a_.OpMov(descriptor_index,
             t_.LoadDescriptorIndex(t_.views_.sampler_bindings[binding].bindless_descriptor_index));
  }
  return t_.GetSamplerOperand(binding, descriptor_index);
}

// Coordinates as the host takes them: all normalized, but layers counted.

void DxbcShaderTranslator::TextureFetch::LoadCoordinates() {
  coord_temp_ = Push();
  const uint32_t components = fetch_.dimension == TextureDimension::kCube ? 0b0111 : axes_;
  bool temp_pushed;
  const Src operand = t_.LoadOperand(fetch_.operands[0], components, temp_pushed);
  if (fetch_.unnormalized_coordinates) {
    LoadTexelCoordinates(operand);
  } else {
    LoadNormalizedCoordinates(operand);
  }
  if (fetch_.dimension == TextureDimension::kCube) {
    LoadCubeDirection(operand.z());
  } else if (const uint32_t missing = ~axes_ & 0b0111) {
    // A z of 0 is the first layer. With a single axis, y is 0 too.
    a_.OpMov(Dest::R(coord_temp_, missing), Src::L(0.0f));
  }
  if (temp_pushed) t_.PopSystemTemp();
}

void DxbcShaderTranslator::TextureFetch::LoadTexelCoordinates(const Src& operand) {
  const Dest coordinates = Dest::R(coord_temp_, axes_);
  const Src value = Src::R(coord_temp_), size = Src::R(size_temp_);
  const Scalar z(coord_temp_, 2);
  const bool may_be_3d = fetch_.dimension == TextureDimension::k3D;
  if (!has_offsets_) {
    a_.OpDiv(coordinates, operand, size);
    // Layers stay counted, so the quotient is kept just for a real 3D texture.
    if (may_be_3d) a_.OpMovC(z, is_3d(), z, operand.z());
    return;
  }

  if (scaled_axes_) {
    BeginIfResolutionScaled({coord_temp_, 3});
    // The operand counts the guest's texels. At a scale of 2, a host texel is half of one, so an
    // offset of 1 adds 0.5.
    a_.OpAdd(coordinates(scaled_axes_), operand,
             Src::L(offsets_[0] / static_cast<float>(t_.draw_resolution_scale_x_),
                    offsets_[1] / static_cast<float>(t_.draw_resolution_scale_y_)));
    a_.OpElse();
    a_.OpAdd(coordinates(scaled_axes_), operand, offsets());
    a_.OpEndIf();
  }
  if (const uint32_t others = axes_ & ~scaled_axes_) {
    a_.OpAdd(coordinates(others), operand, offsets());
  }
  a_.OpDiv(coordinates(axes_ & 0b0011), value, size);
  if (may_be_3d) {
    // In a stack, z is the number of a layer and is not divided.
    a_.OpIf(When::kNonZero, is_3d());
    a_.OpDiv(z, z, size.z());
    a_.OpEndIf();
  }
}

void DxbcShaderTranslator::TextureFetch::LoadNormalizedCoordinates(const Src& operand) {
  const Dest coordinates = Dest::R(coord_temp_, axes_);
  const Src value = Src::R(coord_temp_), size = Src::R(size_temp_);
  const Scalar z(coord_temp_, 2);
  const bool may_be_3d = fetch_.dimension == TextureDimension::k3D;
  if (!has_offsets_) {
    a_.OpMov(coordinates(axes_ & 0b0011), operand);
    if (may_be_3d) {
      a_.OpMul(z, operand.z(), size.z());
      // In a stack of 8 layers 0.5 becomes 4, while a 3D texture keeps 0.5.
      a_.OpMovC(z, is_3d(), operand.z(), z);
    }
    return;
  }

  // The offsets become fractions of the size first, so that the normalized operand can be added to
  // them below.
  a_.OpDiv(coordinates, offsets(), size);
  if (scaled_axes_) {
    BeginIfResolutionScaled({coord_temp_, 3});
    a_.OpMad(coordinates(scaled_axes_), value,
             Src::L(1.0f / static_cast<float>(t_.draw_resolution_scale_x_),
                    1.0f / static_cast<float>(t_.draw_resolution_scale_y_)),
             operand);
    a_.OpElse();
    a_.OpAdd(coordinates(scaled_axes_), operand, value);
    a_.OpEndIf();
  }
  if (const uint32_t others = axes_ & ~scaled_axes_) {
    a_.OpAdd(coordinates(others), operand, value);
  }
  if (may_be_3d) {
    a_.OpIf(When::kZero, is_3d());
    // For a stack, this replaces the normalized z from above with a layer, to which the offset is
    // added undivided.
    a_.OpMad(z, operand.z(), size.z(), Src::L(offsets_[2]));
    a_.OpEndIf();
  }
}

// The guest has chosen the face itself; on it, coordinates go from 1 to 2.
void DxbcShaderTranslator::TextureFetch::LoadCubeDirection(const Src& face) {
  const Scalar x(coord_temp_, 0), y(coord_temp_, 1), z(coord_temp_, 2);
  // Takes 1 to 2 into -1 to 1, so the middle of the face, 1.5, becomes 0.
  a_.OpMad(Dest::R(coord_temp_, "xy"), Src::R(coord_temp_), Src::L(2.0f), Src::L(-3.0f));
  if (has_offsets_ && fetch_.offset_z != 0.0f) {
    a_.OpAdd(z, face, Src::L(fetch_.offset_z));
    a_.OpFToU(z, z);
  } else {
    a_.OpFToU(z, face);
  }
  // The last face is 5, which also keeps the axis below from exceeding 2.
  a_.OpUMin(z, z, Src::L(5));
  const Scalar axis = z, is_negative(coord_temp_, 3);
  // Face 5, 0b101, splits into axis 2 and a negative sign; even faces are the positive ones.
  a_.OpUBfe(Dest::R(coord_temp_, "zw"), Src::L(0, 0, 2, 1), Src::L(0, 0, 1, 0), z);
  // Ends the case, so it has to be the last step: it overwrites a coordinate that the lines before
  // it may still read.
  const auto set_axis = [&](Scalar coordinate) {
    a_.OpMovC(coordinate, is_negative, Src::L(-1.0f), Src::L(1.0f));
    a_.OpBreak();
  };
  a_.OpSwitch(axis);
  a_.OpCase(Src::L(0));
  a_.OpMov(y, -y);
  // Reads x before set_axis replaces it: face 0 at (0.5, 0.25) gives (1, -0.25, -0.5).
  a_.OpMovC(z, is_negative, x, -x);
  set_axis(x);
  a_.OpCase(Src::L(1));
  a_.OpMovC(z, is_negative, -y, y);
  set_axis(y);
  a_.OpDefault();
  // Axis 2 is what remains: face 5 at (0.5, 1) gives (-0.5, -1, -1).
  a_.OpMovC(x, is_negative, -x, x);
  a_.OpMov(y, -y);
  set_axis(z);
  a_.OpEndSwitch();
}

}  // namespace orvane::graphics
