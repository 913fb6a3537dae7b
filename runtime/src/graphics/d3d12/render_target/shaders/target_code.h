// Shader code for host render targets: where the EDRAM's samples lie in them, and the conversions
// between what they hold and the console's words. Registers are temporary ones, by number; scratch
// is the given component and the next.
#pragma once

#include <orvane/dxbc/shader_interface.h>
#include <orvane/graphics/d3d12/services/render_target_settings.h>
#include <orvane/graphics/pipeline/render_target/render_target_key.h>

namespace orvane::graphics::d3d12 {

// Of the views that transfers and dumps use.
dxbc::ReturnType GetHostValueType(RenderTargetKey target);
dxbc::ResourceDimension GetHostDimension(xenos::MsaaSamples msaa);

// A constant buffer of one word. Returns the operand for the code.
dxbc::Src AddWordConstant(dxbc::ShaderInterface& interface, const char* name,
                          uint32_t register_index);

class TargetCode {
 public:
  TargetCode(dxbc::Assembler& assembler, const RenderTargetSettings& settings)
      : a_(assembler), settings_(settings) {}

  // A column and a row of samples in x and y become a texel, with its sample in z and 0 in w.
  void SampleToTexel(xenos::MsaaSamples msaa, uint32_t position) const;
  // The reverse; the sample is given apart.
  void TexelToSample(xenos::MsaaSamples msaa, uint32_t position, const dxbc::Src& sample,
                     dxbc::Scalar scratch) const;
  void Load(const dxbc::Dest& value, xenos::MsaaSamples msaa, uint32_t texel,
            const dxbc::Src& texture) const;
  // Depth has the halves of a tile's rows exchanged. For a column of words in its tile.
  void ExchangeHalves(dxbc::Scalar column, dxbc::Scalar scratch) const;

  // In place, between the host's components and the words in x and y. With `only_lowest_byte`, only
  // the first component of each word is read.
  void PackColor(ColorRenderTargetFormat format, uint32_t value, dxbc::Scalar scratch,
                 bool only_lowest_byte = false) const;
  void UnpackColor(ColorRenderTargetFormat format, uint32_t value, dxbc::Scalar scratch) const;

  // Between the host's float and the guest's 24 bits. Result and source may be the same.
  void EncodeDepth(DepthRenderTargetFormat format, dxbc::Scalar result, dxbc::Scalar source,
                   dxbc::Scalar scratch) const;
  void DecodeDepth(DepthRenderTargetFormat format, dxbc::Scalar result, dxbc::Scalar source,
                   dxbc::Scalar scratch) const;

 private:
  dxbc::Assembler& a_;
  const RenderTargetSettings& settings_;
};

}  // namespace orvane::graphics::d3d12
