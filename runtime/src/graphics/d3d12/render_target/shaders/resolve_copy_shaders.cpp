// A thread copies a short run of one row: as many pixels as make one or two elements of the tiled
// destination.
#include <orvane/graphics/pipeline/texture/texture_code.h>
#include <orvane/graphics/registers/edram_geometry.h>

#include <initializer_list>

#include "edram_shaders.h"
#include "resolve_color_code.h"
#include "resolve_surface_code.h"

namespace orvane::graphics::d3d12 {

namespace {

using draw_util::CopyShaderIndex;
using dxbc::Variable;
using xenos::CopySampleSelect;
using enum ColorRenderTargetFormat;

// Matches the 8 by 8 threads of a group; the constructor subtracts it from the group's width to
// get the pixels per thread.
constexpr uint32_t kGroupSideLog2 = 3;
// In a tiled texture, from an element to the next one of its row when the first is an even one.
constexpr uint32_t kNextElementBytes = 32;

Bool IsAnyOf(const UInt& format, std::initializer_list<ColorRenderTargetFormat> formats) {
  uint32_t set = 0;
  for (const ColorRenderTargetFormat member : formats) set |= 1u << static_cast<uint32_t>(member);
  // The set is a constant made at build time, so the test is one shift: for formats 0 and 1 it is
  // 3, and 3 >> 1 has bit 0 set while 3 >> 2 does not. Formats must be below 32.
  return IsBitSet(UInt(set) >> format, 0);
}

Bool IsAtLeast(const UInt& select, CopySampleSelect lowest) {
  // Relies on the order of the enumeration: single samples, then pairs, then all four.
  return select >= static_cast<uint32_t>(lowest);
}

// Writes one copy shader. The constructor declares constants and buffers, and Write emits the
// body: the fast paths move bits and at most exchange red and blue, while CopyFull decodes,
// averages, biases and encodes. Both end in Store, which finds the tiled address and swaps bytes.
class CopyShaderWriter {
 public:
  // Each Add appends a constant, so the order here has to match the layout that the CPU fills.
  // Scaled shaders have no br_resolve_dest_base. A group 32 pixels wide gives x_ = thread << 2,
  // four pixels per thread.
  CopyShaderWriter(CopyShaderIndex index, bool is_scaled)
      : index_(index),
        info_(draw_util::GetCopyShaderInfo(index)),
        constants_(shader_.Constants("push_consts_br", 0)),
        surface_(constants_, is_scaled),
        dest_info_(constants_.Add<uint32_t>("br_resolve_dest_info")),
        dest_coordinates_(constants_.Add<uint32_t>("br_resolve_dest_coordinate_info")),
        dest_base_(is_scaled ? UInt(0) : constants_.Add<uint32_t>("br_resolve_dest_base")),
        dest_(shader_.WritableBuffer<uint32_t>("br_resolve_dest", 0,
                                               1u << (info_.dest_element_size_log2 - 2))),
        x_(shader_.ThreadId().x() << (info_.group_width_log2 - kGroupSideLog2)),
        y_(shader_.ThreadId().y()) {
    shader_.SetThreadGroup(1 << kGroupSideLog2, 1 << kGroupSideLog2, 1);
  }

  std::vector<uint8_t> Write() {
    // Groups are whole, so threads to the right of the rectangle have to stop. Only a thread's
    // first pixel is tested.
    shader_.ReturnIf(x_ >= surface_.width());
    using enum CopyShaderIndex;
    if (index_ == kFast32bpp1x2xMsaa || index_ == kFast32bpp4xMsaa) {
      CopyFast32bpp(index_ == kFast32bpp4xMsaa);
    } else if (index_ == kFast64bpp1x2xMsaa || index_ == kFast64bpp4xMsaa) {
      CopyFast64bpp(index_ == kFast64bpp4xMsaa);
    } else {
      // The full shaders must stay consecutive, ordered by pixel size: the distance from kFull8bpp
      // is the log2 of the bytes, 0 to 4.
      CopyFull(static_cast<uint32_t>(index_) - static_cast<uint32_t>(kFull8bpp));
    }
    return shader_.Finish();
  }

 private:
  UInt sample_select() const { return ExtractBits(dest_coordinates_, 28, 3); }
  UInt dest_format() const { return ExtractBits(dest_info_, 7, 6); }
  Bool swaps_red_and_blue() const { return IsBitSet(dest_info_, 24); }

  // The source.

  // The first column and row that have been drawn to. Those before repeat them; there are at most
  // three. Only for scaled shaders.
  UInt first_drawn() const {
    // Half the scale, rounded down, on each axis: 3 gives 1 and 7 gives 3.
    return Select(surface_.duplicates_second_pixel(), surface_.scale() >> 1, 0u);
  }

  // The word of one sample of the pixel at `x` in this thread's row.
  UInt LocateSample(const UInt& x, const UInt& sample, const UInt& words_log2,
                    bool may_be_depth) const {
    // Rows before the first drawn one read that row instead. Columns are left to the callers.
    const UInt y = surface_.is_scaled() ? Max(y_, first_drawn().y()) : y_;
    // Bit 1 of the sample is its column and bit 0 its row. At 4x, pixel (5, 3) and sample 2 give
    // (10 + 1, 6 + 0).
    const UInt position = ((surface_.origin() + Join(x, y)) << surface_.samples_log2()) +
                          ExtractBits(sample, UInt(1, 0), 1);
    return surface_.Locate(position.x() << words_log2, position.y(), may_be_depth);
  }

  // Of the thread's first four pixels, each of which may be a part of a larger variable.
  void FillUndrawnPixels(std::array<Variable<uint32_t>, 4> pixels) {
    if (!surface_.is_scaled()) return;
    const UInt first = first_drawn().x();
    shader_.If(x_ < first, [&] {
      // Goes from pixel 2 down to 0, so that a value is handed on: with 3 undrawn columns, pixel 3
      // reaches 2, then 1, then 0. Upward, pixel 0 would take an undrawn value. Since x_ is a
      // multiple of at least 4, only the thread at 0 gets here.
      for (uint32_t i = 3; i--;) pixels[i] = Select(UInt(i) < first, pixels[i + 1], pixels[i]);
    });
  }

  dxbc::Texture<uint32_t> TypedSource() {
    return shader_.Resource<uint32_t>("br_resolve_edram", dxbc::ResourceDimension::kBuffer, 0,
                                      1u << (info_.source_element_size_log2 - 2));
  }

  // The destination.

  UInt LocateDest(const UInt& x, uint32_t pixel_size_log2) {
    const UInt origin = surface_.Scaled(ExtractBits(dest_coordinates_, UInt(20, 24), 4) *
                                        draw_util::kResolveAlignment);
    const UInt position = origin + Join(x, y_);
    // Pitch and height are stored in units of 32 pixels.
    const UInt size = ExtractBits(dest_coordinates_, UInt(0, 10), 10) << 5;
    const auto tiled = [&](const UInt& guest_x, const UInt& guest_y) {
      return texture_code::TiledOffset(shader_, IsBitSet(dest_info_, 3), guest_x, guest_y,
                                       ExtractBits(dest_info_, 4, 3), size.x(), size.y(),
                                       pixel_size_log2);
    };
    // The tiling works on guest pixels. With a scale, the guest position of the block is tiled
    // first, and the block then turns that offset into the place of the host pixel.
    if (!surface_.is_scaled()) return dest_base_ + tiled(position.x(), position.y());
    const texture_code::ScaledBlock block = texture_code::LocateScaledBlock(
        position.x(), position.y(), surface_.scale(), pixel_size_log2);
    return block.Offset(tiled(block.guest_x, block.guest_y));
  }

  // One element, or two.
  void Store(uint32_t pixel_size_log2, std::initializer_list<UInt> elements) {
    using texture_code::SwapWidth;
    // Indexed by the log2 of the pixel's bytes. Pixels of 16 bits are swapped as pairs in 32-bit
    // words, so some byte orders also exchange neighbors.
    constexpr SwapWidth kSwapWidths[] = {SwapWidth::k8, SwapWidth::k32, SwapWidth::k32,
                                         SwapWidth::k64, SwapWidth::k128};
    const UInt endian = ExtractBits(dest_info_, 0, 3);
    const auto store = [&](const UInt& address, const UInt& element) {
      dest_.Store(address >> info_.dest_element_size_log2,
                  texture_code::SwapEndian(shader_, element, endian, kSwapWidths[pixel_size_log2]));
    };
    const UInt first = LocateDest(x_, pixel_size_log2);
    store(first, *elements.begin());
    if (elements.size() == 1) return;
    const uint32_t element_pixels = 1u << (info_.dest_element_size_log2 - pixel_size_log2);
    // Unscaled, the second element is a fixed step away, which saves another tiling computation.
    // This needs x_ to start at an even element. Scaled blocks are arranged differently, so there
    // the address is computed anew.
    store(surface_.is_scaled() ? LocateDest(x_ + element_pixels, pixel_size_log2)
                               : first + kNextElementBytes,
          elements.begin()[1]);
  }

  // Bits as they are.

  std::array<Variable<uint32_t>, 2> LoadFast32bpp(bool is_4x) {
    const dxbc::Texture<uint32_t> edram = TypedSource();
    const UInt sample = sample_select();
    if (!is_4x) {
      // Four words make an element, and the next element holds the next four pixels of the row.
      const UInt element = LocateSample(x_, sample, 0, true) >> 2;
      return {shader_.Var(edram.Load(element)), shader_.Var(edram.Load(element + 1))};
    }
    // An element has both columns of samples of two pixels.
    const auto load_four = [&](const UInt& x) {
      const UInt element = LocateSample(x, sample, 0, true) >> 2;
      const UInt left = edram.Load(element), right = edram.Load(element + 1);
      // Shifting by 2 dropped the sample's column, so bit 1 chooses it here: y and w are the right
      // column of two pixels, x and z the left.
      return shader_.Var(Select(IsBitSet(sample, 1), Join(left("yw"), right("yw")),
                                Join(left("xz"), right("xz"))));
    };
    // Each four pixels are located separately, not assumed to follow each other in the EDRAM.
    return {load_four(x_), load_four(x_ + 4)};
  }

  void CopyFast32bpp(bool is_4x) {
    std::array<Variable<uint32_t>, 2> pixels = LoadFast32bpp(is_4x);
    FillUndrawnPixels({pixels[0].x(), pixels[0].y(), pixels[0].z(), pixels[0].w()});
    const auto swap_if = [&](std::initializer_list<ColorRenderTargetFormat> formats,
                             uint32_t bits) {
      shader_.If(IsAnyOf(surface_.format(), formats), [&] {
        for (Variable<uint32_t>& four : pixels) {
          // The inner insertion puts blue into red's place and the outer one red into blue's, both
          // reading the unchanged value: 0xAABBCCDD becomes 0xAABBCCBB, then 0xAADDCCBB.
          four = InsertBits(InsertBits(four, four >> 2 * bits, 0, bits), four, 2 * bits, bits);
        }
      });
    };
    shader_.If(swaps_red_and_blue(), [&] {
      swap_if({k_8_8_8_8, k_8_8_8_8_GAMMA}, 8);
      swap_if({k_2_10_10_10, k_2_10_10_10_FLOAT, k_2_10_10_10_AS_10_10_10_10,
               k_2_10_10_10_FLOAT_AS_16_16_16_16},
              10);
    });
    Store(2, {pixels[0], pixels[1]});
  }

  void CopyFast64bpp(bool is_4x) {
    const dxbc::Texture<uint32_t> edram = TypedSource();
    // Two words per sample, hence the 1. The shift turns the word's index into that of a source
    // element.
    const UInt element =
        LocateSample(x_, sample_select(), 1, false) >> (info_.source_element_size_log2 - 2);
    const auto load_two = [&](uint32_t pair) {
      if (!is_4x) return shader_.Var(edram.Load(element + pair));
      // At 4x an element is one sample and the pixel's other column lies between, so the four
      // pixels are at elements 0, 2, 4 and 6.
      return shader_.Var(Join(edram.Load(element + 4 * pair), edram.Load(element + 4 * pair + 2)));
    };
    std::array<Variable<uint32_t>, 2> pixels = {load_two(0), load_two(1)};
    FillUndrawnPixels({pixels[0]("xy"), pixels[0]("zw"), pixels[1]("xy"), pixels[1]("zw")});
    shader_.If(
        swaps_red_and_blue() & IsAnyOf(surface_.format(), {k_16_16_16_16, k_16_16_16_16_FLOAT}),
        [&] {
          // Red and blue are the low halves of a pixel's two words, so exchanging those leaves
          // green and alpha in place.
          for (Variable<uint32_t>& two : pixels) two = InsertBits(two, two("yxwz"), 0, 16);
        });
    Store(3, {pixels[0], pixels[1]});
  }

  // Converted colors.

  // Byte orders of 32 bits exchange pixels of 16 bits: the guest's, with all their host pixels. So
  // host pixels are loaded from where the store's swap then brings them to the right place.
  UInt SourceColumns(const UInt& columns) const {
    if (!surface_.is_scaled() || index_ != CopyShaderIndex::kFull16bpp) return columns;
    // At scale 3, column 0 becomes 1, which is part 1 of guest pixel 0. Taking guest pixel 1
    // instead gives column 4. The store then moves this value to column 1, where part 1 of the
    // exchanged pixel belongs.
    const auto [pixel, part] = Divide(columns ^ 1, surface_.scale().x());
    const Bool is_exchanged = ExtractBits(dest_info_, 1, 2) == 1;
    return Select(is_exchanged, Mad(pixel ^ 1, surface_.scale().x(), part), columns);
  }

  // The byte addresses of the first sample that is read, for two or four pixels from `x`. All lie
  // in the tile that has the aligned run of four pixels there.
  UInt LocatePixels(const UInt& x, uint32_t count) {
    const UInt select = sample_select();
    // For pairs, the lowest bit of the selection tells which one: an even value starts at sample
    // 0, an odd one at sample 2. All four start at 0.
    const UInt sample = Select(IsAtLeast(select, CopySampleSelect::k01), (select & 1) << 1, select);
    const UInt words_log2 = surface_.sample_words_log2();
    const UInt run = x & ~3u;
    const UInt columns = SourceColumns(x + (count == 2 ? UInt(0, 1) : UInt(0, 1, 2, 3)));
    const UInt drawn = surface_.is_scaled() ? Max(columns, first_drawn().x()) : columns;
    // An exchanged column can lie before the run. The unsigned difference then wraps, and adding
    // it below still gives the right address.
    const UInt words = (drawn - run) << (words_log2 + surface_.samples_log2().x());
    return (LocateSample(run, sample, words_log2, false) + words) << 2;
  }

  // Averaged and biased, but not swapped.
  ChannelsCode LoadColors(const dxbc::RawBuffer& edram, const UInt& x, uint32_t count) {
    const UInt addresses = LocatePixels(x, count);
    const UInt select = sample_select();
    // The log2 of the number of samples: 2 for all four, 1 for a pair, 0 for one. True is all ones
    // in a shader, so it is masked to 1.
    const UInt samples_log2 = Select(IsAtLeast(select, CopySampleSelect::k0123), UInt(2),
                                     AsUInt(IsAtLeast(select, CopySampleSelect::k01)) & 1);

    // Adding to -0 changes no value, not even a zero's sign.
    ChannelsCode sum = MakeChannels(shader_, count, -0.0f);
    Variable<uint32_t> sample = shader_.Var(UInt(0));
    shader_.Loop([&] {
      // Odd samples are one row down, and samples 2 and 3 one column to the right, in agreement
      // with LocateSample.
      const UInt step =
          Mad(sample & 1, surface_.row_words(), sample >> 1 << surface_.sample_words_log2());
      const auto load = [&](uint32_t word) {
        const UInt at = addresses + ((step + word) << 2);
        const UInt two = Join(edram.Load(at.x()), edram.Load(at.y()));
        return count == 2 ? two : Join(two, edram.Load(at.z()), edram.Load(at.w()));
      };
      const ChannelsCode color = DecodeEdramColor(shader_, surface_.format(), count, load);
      for (size_t i = 0; i < sum.size(); ++i) sum[i] += color[i];
      sample += 1;
      // Tested after the body, so one sample is read at least. For four samples the counter stops
      // at 4, as 4 >> 2 is 1.
      shader_.BreakIf(sample >> samples_log2 != 0u);
    });

    // Subtracting the log2 turns the sum into an average within the same multiplication: bias -1
    // with four samples gives 2^-3.
    const dxbc::Int exponent = ExtractBits(AsInt(dest_info_), 16, 6) - AsInt(samples_log2);
    // Builds the power of two from its exponent bits. Exponents lie between -34 and 31, so the
    // factor is a normal float.
    const Float factor = AsFloat((exponent + 127) << 23);
    for (Variable<float>& channel : sum) channel *= factor;
    return sum;
  }

  void CopyFull8bpp(const dxbc::RawBuffer& edram) {
    // Only one channel is stored, so the swap comes down to a choice between red and blue. Formats
    // without blue keep red.
    const Bool takes_blue =
        swaps_red_and_blue() &
        !IsAnyOf(surface_.format(), {k_16_16, k_16_16_FLOAT, k_32_FLOAT, k_32_32_FLOAT});
    const auto load_word = [&](const UInt& x) {
      const ChannelsCode color = LoadColors(edram, x, 4);
      const UInt bytes = EncodeUnorm(Select(takes_blue, color[2], color[0]), 8)
                         << UInt(0, 8, 16, 24);
      // Each pixel already sits in its own byte, so two rounds of OR merge four pixels into a
      // word.
      const UInt halves = bytes("xz") | bytes("yw");
      return halves.x() | halves.y();
    };
    const UInt first = load_word(x_);
    Store(0, {Join(first, load_word(x_ + 4))});
  }

  void CopyFull(uint32_t pixel_size_log2) {
    const dxbc::RawBuffer edram = shader_.ReadOnlyBytes("br_resolve_edram", 0);
    if (pixel_size_log2 == 0) return CopyFull8bpp(edram);

    // Pixels of 16 bytes are handled two at a time, each filling an element.
    ChannelsCode color = LoadColors(edram, x_, pixel_size_log2 == 4 ? 2 : 4);
    shader_.If(swaps_red_and_blue(), [&] {
      // Copied because color[0] is a variable: otherwise `red` would read blue after the next
      // line.
      const Float red = Copy(color[0]);
      color[0] = color[2];
      color[2] = red;
    });
    if (pixel_size_log2 == 1) {
      const UInt pixels = Encode16bpp(shader_, dest_format(), color);
      // The first pixel of each pair goes to the low half, giving two words for four pixels.
      Store(1, {InsertBits(pixels("xz"), pixels("yw"), 16, 16)});
    } else if (pixel_size_log2 == 2) {
      Store(2, {Encode32bpp(shader_, dest_format(), color)});
    } else if (pixel_size_log2 == 3) {
      const auto [low, high] = Encode64bpp(shader_, dest_format(), color);
      // Joining gives both low words and then both high ones; the swizzle interleaves them, so
      // that each pixel has its two words side by side.
      Store(3, {Join(low("xy"), high("xy"))("xzyw"), Join(low("zw"), high("zw"))("xzyw")});
    } else {
      Store(4, {AsUInt(Join(color[0].x(), color[1].x(), color[2].x(), color[3].x())),
                AsUInt(Join(color[0].y(), color[1].y(), color[2].y(), color[3].y()))});
    }
  }

  // Members are initialized in this order. info_ has to precede dest_ and x_, and shader_ all that
  // declares or emits something.
  const CopyShaderIndex index_;
  const draw_util::CopyShaderInfo& info_;
  ShaderWriter shader_{dxbc::ProgramType::kCompute};
  // In the order of the constants.
  dxbc::ConstantBuffer constants_;
  const ResolveSurfaceCode surface_;
  const UInt dest_info_;
  const UInt dest_coordinates_;
  const UInt dest_base_;
  const dxbc::TypedBuffer<uint32_t> dest_;
  // The thread's first pixel in the rectangle.
  const UInt x_;
  const UInt y_;
};

}  // namespace

std::vector<uint8_t> BuildResolveCopyShader(CopyShaderIndex index, bool is_scaled) {
  return CopyShaderWriter(index, is_scaled).Write();
}

}  // namespace orvane::graphics::d3d12
