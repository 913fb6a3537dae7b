// Runs for each sample of the destination: finds the words of the EDRAM that it stands for, finds
// where the source has them, and writes what they mean in the destination's format.
#include "target_code.h"
#include "target_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {

using dxbc::ComponentType;
using dxbc::Dest;
using dxbc::LowComponents;
using dxbc::OperandType;
using dxbc::ReturnType;
using dxbc::Scalar;
using dxbc::Src;
using dxbc::SystemValue;
using xenos::MsaaSamples;

// The three registers. The first holds the place in the EDRAM: the column of words and the row in
// the tile, and the tile from the destination's base.
constexpr uint32_t kPlace = 0, kValue = 1, kWork = 2;
// LocateDest fills these, and later steps read them until LoadWords reuses the register. The
// fourth component holds the row of tiles only while the tile is computed.
constexpr Scalar kColumn(kPlace, 0), kRow(kPlace, 1), kTile(kPlace, 2);
// kValue first holds the texel that LocateSource finds, then what is loaded from it, in the same
// components. Whatever else is needed from that position has to be read before they are
// overwritten.
constexpr Scalar kWord(kValue, 0), kSecondWord(kValue, 1), kScratch(kWork, 0);

// Emits the shader for one key. Bindings and signature go into the interface first, as the code
// emitted afterwards uses the operands that AddBindings got back.
class TransferShaderWriter {
 public:
  TransferShaderWriter(TransferShaderKey key, const RenderTargetSettings& settings)
      : key_(key),
        settings_(settings),
        bindings_(key.bindings(settings)),
        dest_(key.dest()),
        source_(key.source()),
        writes_stencil_(key.output() == TransferOutput::kDepth &&
                        settings.use_stencil_reference_output) {}

  void Write(std::vector<uint32_t>& words) {
    AddBindings();
    AddInputsAndOutputs();
    dxbc::WriteShader(words, interface_, [&](dxbc::Assembler& a) {
      const TargetCode code(a, settings_);
      LocateDest(a, code);
      LocateSource(a, code, source_, address_, kValue, kScratch);
      switch (key_.output()) {
        case TransferOutput::kColor:
          WriteColor(a, code);
          break;
        case TransferOutput::kDepth:
          WriteDepth(a, code);
          break;
        case TransferOutput::kStencilBit:
          TestStencilBit(a, code);
          break;
      }
      a.OpRet();
    });
  }

 private:
  bool Has(TransferBinding binding) const { return bindings_ & binding; }
  bool only_lowest_byte() const { return key_.output() == TransferOutput::kStencilBit; }

  // A stencil bit needs just the component that holds the lowest byte of each word. For 64 bits
  // that is 0b0101 with four components and 0b0011 with two; for 32 bits it is the first alone.
  uint32_t GetColorComponentsRead() const {
    const uint32_t count = GetComponentCount(source_.color_format());
    if (!only_lowest_byte()) return LowComponents(count);
    return source_.is_64bpp() ? 1 | 1 << count / 2 : 1;
  }

  void AddBindings() {
    if (Has(kTransferStencilMask)) {
      stencil_mask_ = AddWordConstant(interface_, "br_transfer_stencil_mask", 0);
    }
    address_ = AddWordConstant(interface_, "br_transfer_address", 1);
    if (Has(kTransferHostDepthAddress)) {
      host_depth_address_ = AddWordConstant(interface_, "br_transfer_host_depth_address", 2);
    }

    const dxbc::ResourceDimension dimension = GetHostDimension(source_.msaa);
    if (Has(kTransferColor)) {
      // The count reaches up to the highest component read, gaps included: a mask of 0b0101 gives
      // 3.
      color_ =
          interface_.AddResource({"br_transfer_color", 0, dimension, GetHostValueType(source_),
                                  static_cast<uint32_t>(std::bit_width(GetColorComponentsRead()))});
    }
    if (Has(kTransferDepth)) {
      depth_ = interface_.AddResource({"br_transfer_depth", 1, dimension, ReturnType::kFloat, 1});
    }
    // Two components, as the stencil is read from the second one.
    if (Has(kTransferStencil)) {
      stencil_ =
          interface_.AddResource({"br_transfer_stencil", 2, dimension, ReturnType::kUInt, 2});
    }
    if (Has(kTransferHostDepth)) {
      const bool is_copy = key_.host_depth_source_is_copy;
      host_depth_ =
          interface_.AddResource({"br_transfer_host_depth", 3,
                                  is_copy ? dxbc::ResourceDimension::kBuffer
                                          : GetHostDimension(key_.host_depth_source_msaa_samples),
                                  is_copy ? ReturnType::kUInt : ReturnType::kFloat, 1});
    }
  }

  void AddInputsAndOutputs() {
    interface_.inputs.push_back({.name = "SV_Position",
                                 .system_value = SystemValue::kPosition,
                                 .read_mask = 0b0011,
                                 .interpolation = dxbc::InterpolationMode::kLinearNoPerspective});
    // Reading the sample index makes the host run the shader once for each sample instead of once
    // for each pixel.
    if (dest_.msaa != MsaaSamples::k1X) {
      interface_.inputs.push_back({.name = "SV_SampleIndex",
                                   .system_value = SystemValue::kSampleIndex,
                                   .component_type = ComponentType::kUInt32,
                                   .register_index = 1,
                                   .mask = 0b0001,
                                   .read_mask = 0b0001});
    }
    // Depth and the stencil reference have operands of their own instead of numbered output
    // registers.
    const auto add_special = [&](const char* name, ComponentType type, OperandType special) {
      interface_.outputs.push_back({.name = name,
                                    .component_type = type,
                                    .register_index = dxbc::kNoRegister,
                                    .mask = 0b0001,
                                    .special = special});
    };
    if (key_.output() == TransferOutput::kColor) {
      const bool is_integer = GetHostValueType(dest_) == ReturnType::kUInt;
      interface_.outputs.push_back(
          {.name = "SV_Target",
           .component_type = is_integer ? ComponentType::kUInt32 : ComponentType::kFloat32});
    } else if (key_.output() == TransferOutput::kDepth) {
      add_special("SV_Depth", ComponentType::kFloat32, OperandType::kOutputDepth);
    }
    if (writes_stencil_) {
      add_special("SV_StencilRef", ComponentType::kUInt32, OperandType::kOutputStencilRef);
    }
  }

  // Addresses.

  void LocateDest(dxbc::Assembler& a, const TargetCode& code) const {
    const uint32_t width = settings_.edram.tile_width(), height = settings_.edram.tile_height();
    // Positions lie inside the pixel, such as 12.5, so dropping the fraction gives its number, 12.
    a.OpFToU(Dest::R(kPlace, "xy"), Src::V(0));
    code.TexelToSample(dest_.msaa, kPlace, Src::V(1).x(), kScratch);
    // From here on the column counts words: sample 7 begins at word 14. It is always even for such
    // a destination, which LoadWords relies on.
    if (dest_.is_64bpp()) a.OpIShl(kColumn, kColumn, Src::L(1u));
    // Quotients go to z and w, remainders replace x and y. With tiles of 80 by 16, column 165 and
    // row 20 become tile 2 of tile row 1, with column 5 and row 4 inside it.
    a.OpUDiv(Dest::R(kPlace, "zw"), Dest::R(kPlace, "xy"), Src::R(kPlace, "xyxy"),
             Src::L(width, height, width, height));
    // The lowest 10 bits of the address are the destination's pitch in tiles. With a pitch of 10,
    // the example gives tile 1 * 10 + 2 = 12.
    a.OpUBfe(kScratch, Src::L(10u), Src::L(0u), address_);
    a.OpUMad(kTile, Scalar(kPlace, 3), kScratch, kTile);
  }

  // Leaves the texel of a source in a register, as TargetCode::Load wants it.
  void LocateSource(dxbc::Assembler& a, const TargetCode& code, RenderTargetKey source,
                    const Src& address, uint32_t texel, Scalar scratch) const {
    // Writes only to the texel's register and to scratch, so kPlace stays valid for a second call.
    // Scratch must lie outside that register.
    const Scalar x(texel, 0), tile(texel, 2), tile_y(texel, 3);
    a.OpMov(Dest::R(texel, "xy"), Src::R(kPlace));
    // Color and depth have the halves of a tile the other way round. The column still counts words
    // here, so this comes before the shift for 64 bits.
    if (source.is_depth != dest_.is_depth) code.ExchangeHalves(x, scratch);
    // The upper 12 bits are the distance in tiles between the two bases. It has a sign, since
    // either may come first.
    a.OpIBfe(tile, Src::L(12u), Src::L(20u), address);
    a.OpIAdd(tile, tile, kTile);
    // Wraps around the end of the EDRAM: distance -3 and tile 1 give -2, which becomes 2046 with
    // 2048 tiles. A mask can do this only for a power of two.
    a.OpAnd(tile, tile, Src::L(kEdramTileCount - 1));
    // Bits 10 to 19 are the source's pitch. The division leaves the tile's column in z and its row
    // in w, ready for the product below.
    a.OpUBfe(scratch, Src::L(10u), Src::L(10u), address);
    a.OpUDiv(tile_y, tile, tile, scratch);
    a.OpUMad(Dest::R(texel, "xy"), Src::R(texel, "zw"),
             Src::L(settings_.edram.tile_width(), settings_.edram.tile_height()), Src::R(texel));
    // Two words make one sample, so the lowest bit is dropped here. LoadWords takes it from
    // kColumn to choose the word.
    if (source.is_64bpp()) a.OpUShr(x, x, Src::L(1u));
    code.SampleToTexel(source.msaa, texel);
  }

  // Words.

  // Replaces a texel's position by its one or two words. A plane that is not bound counts as 0.
  void LoadSample(dxbc::Assembler& a, const TargetCode& code, uint32_t texel) const {
    if (Has(kTransferColor)) {
      code.Load(Dest::R(texel, GetColorComponentsRead()), source_.msaa, texel, color_);
      code.PackColor(source_.color_format(), texel, kScratch, only_lowest_byte());
      return;
    }
    const Scalar word(texel, 0), stencil(kWork, 3);
    if (!Has(kTransferDepth)) return code.Load(word, source_.msaa, texel, stencil_.y());
    // The stencil comes first because loading the depth replaces the position. It waits in w, out
    // of the way of kScratch, which the encoding uses.
    if (Has(kTransferStencil)) code.Load(stencil, source_.msaa, texel, stencil_.y());
    code.Load(word, source_.msaa, texel, depth_);
    code.EncodeDepth(source_.depth_format(), word, word, kScratch);
    // Depth goes above the stencil: 0x123456 and 0x7F make 0x1234567F.
    a.OpBfi(word, Src::L(24u), Src::L(8u), word, Has(kTransferStencil) ? Src(stencil) : Src::L(0u));
  }

  // Those of the destination's sample, in kValue.
  void LoadWords(dxbc::Assembler& a, const TargetCode& code) const {
    const bool needs_neighbour = dest_.is_64bpp() && !source_.is_64bpp();
    if (needs_neighbour) {
      // The place is not needed any more.
      const bool is_same_pixel = source_.msaa == MsaaSamples::k4X;
      // The second word's position has to be derived before the first load replaces it in kValue.
      // With 4X it is the next sample of the same pixel, otherwise the texel to the right.
      a.OpIAdd(Dest::R(kPlace), Src::R(kValue),
               is_same_pixel ? Src::L(0u, 0, 1, 0) : Src::L(1u, 0, 0, 0));
    }
    LoadSample(a, code, kValue);
    if (needs_neighbour) {
      LoadSample(a, code, kPlace);
      a.OpMov(kSecondWord, Scalar(kPlace, 0));
    } else if (source_.is_64bpp() && !dest_.is_64bpp()) {
      // An odd column stands for the upper word. kColumn is still intact, as only the branch above
      // reuses its register.
      a.OpAnd(kScratch, kColumn, Src::L(1u));
      a.OpMovC(kWord, kScratch, kSecondWord, kWord);
    }
  }

  // Outputs. Within one format the host's value is copied, which may be the more precise one.

  bool is_same_format() const {
    return source_.is_depth == dest_.is_depth && source_.resource_format == dest_.resource_format;
  }

  void WriteColor(dxbc::Assembler& a, const TargetCode& code) const {
    // For two components this is 0b0011, and the last line sets the others to 0, so that no part
    // of the output stays unwritten.
    const uint32_t present = LowComponents(GetComponentCount(dest_.color_format()));
    if (is_same_format()) {
      code.Load(Dest::R(kValue, present), source_.msaa, kValue, color_);
    } else {
      LoadWords(a, code);
      code.UnpackColor(dest_.color_format(), kValue, kScratch);
    }
    a.OpMov(Dest::O(0, present), Src::R(kValue));
    if (present != 0b1111) a.OpMov(Dest::O(0, 0b1111 & ~present), Src::L(0u));
  }

  void WriteDepth(dxbc::Assembler& a, const TargetCode& code) const {
    const Dest stencil_output = Dest::Of(OperandType::kOutputStencilRef);
    const Scalar depth = kSecondWord;
    if (is_same_format()) {
      if (writes_stencil_) {
        // Has to precede the depth, whose load goes into y of kValue and destroys the position.
        code.Load(kScratch, source_.msaa, kValue, stencil_.y());
        a.OpMov(stencil_output, kScratch);
      }
      code.Load(depth, source_.msaa, kValue, depth_.x());
    } else {
      LoadWords(a, code);
      // The stencil is taken before the shift drops it. What the shift leaves are the 24 bits that
      // PreferHostDepth compares.
      if (writes_stencil_) a.OpAnd(stencil_output, kWord, Src::L(0xFFu));
      a.OpUShr(kWord, kWord, Src::L(8u));
      code.DecodeDepth(dest_.depth_format(), depth, kWord, kScratch);
      if (Has(kTransferHostDepth)) PreferHostDepth(a, code, kWord, depth);
    }
    a.OpMov(Dest::Of(OperandType::kOutputDepth), depth);
  }

  // The guest's depth is less precise than the host's. If the host's, encoded again, gives exactly
  // guest_depth, both stand for the same value and the host's is taken; otherwise the decoded one
  // stays.
  void PreferHostDepth(dxbc::Assembler& a, const TargetCode& code, Scalar guest_depth,
                       Scalar depth) const {
    const Scalar host_depth(kWork, 0), encoded(kWork, 1), scratch(kValue, 2);
    if (key_.host_depth_source_is_copy) {
      // The copy is ordered tile by tile from the destination's base, so it needs no address
      // constant. With tiles of 80 by 16, tile 2, row 3 and column 5 are element (2 * 16 + 3) * 80
      // + 5 = 2805.
      a.OpUMad(scratch, kTile, Src::L(settings_.edram.tile_height()), kRow);
      a.OpUMad(scratch, scratch, Src::L(settings_.edram.tile_width()), kColumn);
      a.OpLd(host_depth, scratch, 1, host_depth_);
    } else {
      // Differs from the destination only in its samples and address, so no halves are exchanged.
      // Scratch is the third component of kValue because the first two still hold guest_depth and
      // depth.
      RenderTargetKey source = dest_;
      source.msaa = key_.host_depth_source_msaa_samples;
      LocateSource(a, code, source, host_depth_address_, kWork, scratch);
      code.Load(host_depth, source.msaa, kWork, host_depth_);
    }
    code.EncodeDepth(dest_.depth_format(), encoded, host_depth, scratch);
    a.OpIEq(scratch, encoded, guest_depth);
    a.OpMovC(depth, scratch, host_depth, depth);
  }

  void TestStencilBit(dxbc::Assembler& a, const TargetCode& code) const {
    LoadWords(a, code);
    // With a mask of 0x10, a word ending in 0x34 gives 0x10 and the sample stays; 0x24 gives 0 and
    // it is discarded. There is no other output.
    a.OpAnd(kWord, kWord, stencil_mask_);
    a.OpDiscard(dxbc::When::kZero, kWord);
  }

  const TransferShaderKey key_;
  // A reference, so the settings have to outlive the writer.
  const RenderTargetSettings& settings_;
  const uint32_t bindings_;
  const RenderTargetKey dest_;
  const RenderTargetKey source_;
  const bool writes_stencil_;

  // The three temporaries are kPlace, kValue and kWork; a further register needs a higher count.
  dxbc::ShaderInterface interface_ = {.type = dxbc::ProgramType::kPixel, .temp_count = 3};
  Src stencil_mask_, address_, host_depth_address_;
  Src color_, depth_, stencil_, host_depth_;
};

}  // namespace

RenderTargetKey TransferShaderKey::dest() const {
  return RenderTargetKey{.msaa = dest_msaa_samples}.At(0, output() != TransferOutput::kColor,
                                                       dest_resource_format);
}

RenderTargetKey TransferShaderKey::source() const {
  // The source is color if the key binds color. Default settings are passed, so this binding must
  // not depend on them.
  const bool is_depth = !(bindings({}) & kTransferColor);
  return RenderTargetKey{.msaa = source_msaa_samples}.At(0, is_depth, source_resource_format);
}

void BuildTransferShader(TransferShaderKey key, const RenderTargetSettings& settings,
                         std::vector<uint32_t>& words) {
  TransferShaderWriter(key, settings).Write(words);
}

}  // namespace orvane::graphics::d3d12
