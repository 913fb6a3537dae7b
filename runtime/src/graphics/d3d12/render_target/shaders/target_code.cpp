/*
 * Emits instructions that find EDRAM samples in host textures and convert their values to and from
 * guest words. To read, SampleToTexel prepares the register that Load takes as its address, and
 * PackColor or EncodeDepth then makes the guest's bits of the value. UnpackColor and DecodeDepth
 * go the other way, and TexelToSample turns a host position back into a column and row of samples.
 * The conversions work in temporary registers and overwrite their scratch components.
 */
#include "target_code.h"

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics::d3d12 {

namespace {

using dxbc::Dest;
using dxbc::Saturate;
using dxbc::Scalar;
using dxbc::Src;
using xenos::MsaaSamples;
using Conversions = DxbcShaderTranslator;
using enum ColorRenderTargetFormat;

// The shift needs widths below 32. Widths of 10, 10, 10 and 2 give 1023, 1023, 1023 and 3.
Src GetLargestCodes(const ComponentWidths& widths) {
  const auto largest = [&](size_t i) { return static_cast<float>((1u << widths[i]) - 1); };
  return Src::L(largest(0), largest(1), largest(2), largest(3));
}

}  // namespace

dxbc::ReturnType GetHostValueType(RenderTargetKey target) {
  return !target.is_depth && IsTransferredAsIntegers(target.color_format())
             ? dxbc::ReturnType::kUInt
             : dxbc::ReturnType::kFloat;
}

dxbc::ResourceDimension GetHostDimension(MsaaSamples msaa) {
  return msaa == MsaaSamples::k1X ? dxbc::ResourceDimension::kTexture2D
                                  : dxbc::ResourceDimension::kTexture2DMs;
}

Src AddWordConstant(dxbc::ShaderInterface& interface, const char* name, uint32_t register_index) {
  // Taken before the new buffer is added, so that it is that buffer's index.
  const auto id = static_cast<uint32_t>(interface.buffers.size());
  const uint32_t word = interface.FindOrAddType(dxbc::DescribeType(dxbc::VariableType::kUInt, 1));
  interface.buffers.push_back({name, id, register_index, sizeof(uint32_t), {{name, 0, 4, word}}});
  return Src::CB(id, register_index, 0).x();
}

// The host's four samples are numbered row by row. Of its two, the first is the lower one.

void TargetCode::SampleToTexel(MsaaSamples msaa, uint32_t position) const {
  const Scalar x(position, 0), y(position, 1), sample(position, 2);
  // Load reads w as the mip level of a texture without multisampling, so it must be 0.
  a_.OpMov(Dest::R(position, "zw"), Src::L(0u));
  if (msaa == MsaaSamples::k1X) return;
  a_.OpAnd(sample, msaa == MsaaSamples::k4X ? x : y, Src::L(1u));
  if (msaa == MsaaSamples::k4X) {
    // Column 5 and row 3 give sample 1 + 2 = 3, and the shift at the end gives texel (2, 1).
    a_.OpBfi(sample, Src::L(1u), Src::L(1u), y, sample);
  } else {
    const bool is_native = settings_.msaa_2x_supported;
    a_.OpMovC(sample, sample, Src::L(is_native ? 0u : 3u), Src::L(is_native ? 1u : 0u));
  }
  // This drops the low bits that select the sample, so it has to come last. Rows are halved in
  // both remaining cases.
  a_.OpUShr(Dest::R(position, "xy"), Src::R(position), Src::L(GetSampleColumnsLog2(msaa), 1));
}

void TargetCode::TexelToSample(MsaaSamples msaa, uint32_t position, const Src& sample,
                               Scalar scratch) const {
  if (msaa == MsaaSamples::k1X) return;
  const Scalar x(position, 0), y(position, 1);
  if (msaa == MsaaSamples::k4X) {
    a_.OpAnd(scratch, sample, Src::L(1u));
    // The column is finished here because the row reuses the scratch.
    a_.OpUMad(x, x, Src::L(2u), scratch);
  }
  if (msaa == MsaaSamples::k2X && settings_.msaa_2x_supported) {
    a_.OpXor(scratch, sample, Src::L(1u));
  } else {
    // This also suits two samples kept as 0 and 3 of four: they give rows 0 and 1.
    a_.OpUShr(scratch, sample, Src::L(1u));
  }
  a_.OpUMad(y, y, Src::L(2u), scratch);
}

void TargetCode::Load(const Dest& value, MsaaSamples msaa, uint32_t texel,
                      const Src& texture) const {
  if (msaa == MsaaSamples::k1X) {
    a_.OpLd(value, Src::R(texel), 4, texture);
  } else {
    a_.OpLdMS(value, Src::R(texel), 2, texture, Scalar(texel, 2));
  }
}

void TargetCode::ExchangeHalves(Scalar column, Scalar scratch) const {
  const auto half = static_cast<int32_t>(settings_.edram.tile_width() / 2);
  a_.OpULt(scratch, column, Src::L(half));
  // With a half of 40, column 3 becomes 43 and column 43 becomes 3, so the same code serves both
  // directions.
  a_.OpMovC(scratch, scratch, Src::L(half), Src::L(-half));
  a_.OpIAdd(column, column, scratch);
}

void TargetCode::PackColor(ColorRenderTargetFormat format, uint32_t value, Scalar scratch,
                           bool only_lowest_byte) const {
  const ComponentWidths widths = GetComponentWidths(format);
  const Src components = Src::R(value);
  // Components of 32 bits are whole words already.
  if (widths[0] == 32) return;
  if (widths[0] == 16) {
    // These components are integers, not fractions. The first word takes x and y, the second z and
    // w.
    const Dest words = Dest::R(value, Is64bpp(format) ? 0b11 : 0b01);
    if (!only_lowest_byte) {
      a_.OpBfi(words, Src::L(16u), Src::L(16u), components("yw"), components("xz"));
    } else if (Is64bpp(format)) {
      // The second word begins with z, which moves to y. With a single word, x is already in
      // place.
      a_.OpMov(words, components("xz"));
    }
    return;
  }

  const uint32_t count = only_lowest_byte ? 1 : 4;
  uint32_t unorms = dxbc::LowComponents(count);
  for (uint32_t i = 0; i < std::min(count, 3u); ++i) {
    const Scalar channel(value, i);
    if (format == k_8_8_8_8_GAMMA) {
      a_.OpAdd(channel, channel, Src::L(xenos::kLinearToGammaMargin), Saturate::kYes);
      Conversions::LinearToPWLGamma(a_, channel, channel, scratch, scratch.Next());
    } else if (GetStorageFormat(format) == k_2_10_10_10_FLOAT) {
      Conversions::UnclampedFloat32To7e3(a_, channel, channel, scratch);
      // The conversion yields a finished code, which the scaling below must not touch. Gamma only
      // changes the fraction, so it is still scaled.
      unorms &= ~(1u << i);
    }
  }
  if (unorms) {
    const Dest codes = Dest::R(value, unorms);
    // That alpha is a float on the host.
    if (unorms == 0b1000) a_.OpMov(codes, components, Saturate::kYes);
    // The added half makes the truncation that follows round to nearest: with 2 bits, 0.4 becomes
    // 1.7 and then 1.
    a_.OpMad(codes, components, GetLargestCodes(widths), Src::L(0.5f));
    a_.OpFToU(codes, components);
  }
  const Scalar word(value, 0);
  // The first code already sits in x, at the bottom of the word. Offsets are multiples of the
  // first width, so the first three must be equal: widths of 10 give 10, 20 and 30.
  for (uint32_t i = 1; i < count; ++i) {
    a_.OpBfi(word, Src::L(widths[i]), Src::L(i * widths[0]), Scalar(value, i), word);
  }
}

void TargetCode::UnpackColor(ColorRenderTargetFormat format, uint32_t value, Scalar scratch) const {
  const ComponentWidths widths = GetComponentWidths(format);
  const Dest all = Dest::R(value);
  const Src components = Src::R(value);
  if (widths[0] == 32) return;
  if (widths[0] == 16) {
    // The fields stay integers, as PackColor expects them.
    a_.OpUBfe(Dest::R(value, dxbc::LowComponents(GetComponentCount(format))), Src::L(16u),
              Src::L(0u, 16, 0, 16), components("xxyy"));
    return;
  }

  // One instruction cuts all the fields out of x, since it overwrites x with the first.
  a_.OpUBfe(all, Src::L(widths[0], widths[1], widths[2], widths[3]),
            Src::L(0u, widths[0], 2 * widths[0], 3 * widths[0]), components.x());
  const bool is_float = GetStorageFormat(format) == k_2_10_10_10_FLOAT;
  // Float channels must remain codes for their own conversion below, so only alpha becomes a
  // fraction here.
  const Dest unorms = is_float ? all("w") : all;
  a_.OpUToF(unorms, components);
  // Dividing by the largest code makes that code exactly 1.
  a_.OpDiv(unorms, components, GetLargestCodes(widths));
  for (uint32_t i = 0; i < 3; ++i) {
    const Scalar channel(value, i);
    if (is_float) {
      Conversions::Float7e3To32(a_, channel, channel, 0, scratch, scratch.Next());
    } else if (format == k_8_8_8_8_GAMMA) {
      Conversions::PWLGammaToLinear(a_, channel, channel, true, scratch, scratch.Next());
    }
  }
}

// The host's float targets hold half the guest's depth, whose range is 0 to 2.

void TargetCode::EncodeDepth(DepthRenderTargetFormat format, Scalar result, Scalar source,
                             Scalar scratch) const {
  if (format == DepthRenderTargetFormat::kD24FS8) {
    // What pixel shaders have converted is exact already.
    const bool rounds =
        settings_.depth_float24_round && !settings_.depth_float24_convert_in_pixel_shader;
    Conversions::PreClampedDepthTo20e4(a_, result, source, scratch, rounds, true);
    return;
  }
  // Nothing is clamped, so the source must lie within 0 to 1 to fit 24 bits. A source of 1 gives
  // 0xFFFFFF.
  a_.OpMul(result, source, Src::L(float{0xFFFFFF}));
  a_.OpRoundNe(result, result);
  a_.OpFToU(result, result);
}

void TargetCode::DecodeDepth(DepthRenderTargetFormat format, Scalar result, Scalar source,
                             Scalar scratch) const {
  if (format == DepthRenderTargetFormat::kD24FS8) {
    Conversions::Depth20e4To32(a_, result, source, 0, scratch, scratch.Next(), true);
    return;
  }
  // Without a division, which would round: the upper half moves up by one, and so reaches 1.
  a_.OpUShr(scratch, source, Src::L(23u));
  // 0xFFFFFF becomes 0x1000000, which scales to exactly 1, while 0x7FFFFF stays as it is. No sum
  // exceeds 2 to the power of 24, so the conversion to float is exact. The source must have no
  // bits above its 24.
  a_.OpIAdd(result, source, scratch);
  a_.OpUToF(result, result);
  a_.OpMul(result, result, Src::L(0x1p-24f));
}

}  // namespace orvane::graphics::d3d12
