/*
 * Builds the two compute shaders that copy between guest pixels and scaled resolve memory. Each
 * thread writes one word of the destination: Gather puts it together from pixels or parts of them,
 * and asks a function from WriteDownscale or WriteUpscale where each lies in the source.
 * ScaledElement holds the layout that both share. Constants and registers must match what the
 * dispatching code binds.
 */
#include "graphics/d3d12/texture/scaled_copy_shaders.h"

#include <orvane/dxbc/shader_writer.h>

namespace orvane::graphics::d3d12 {

namespace {

using namespace dxbc;

// Good for one shader only: the expressions on UInt record instructions, and Finish ends the
// program.
class ScaledCopyShader {
 public:
  ScaledCopyShader() {
    shader_.SetThreadGroup(32, 32, 1);
    shader_.ReturnIf(word_index_ >= word_count_);
  }

  std::vector<uint8_t> WriteDownscale() {
    const UInt sample = Select(take_middle_ != 0, scale_ >> 1, UInt(0, 0));
    destination_.Store(address_, Gather([&](const UInt& part) {
                         const UInt byte = in_element_ + part;
                         // With 4-byte pixels at 3x2 and the middle taken, byte 8 is pixel 2, so
                         // host pixel 2 * 3 + 1 = 7, at byte 28: column 1, byte 12. In row 1 that
                         // is address 48 + 12 = 60.
                         const UInt host_pixel = Mad(byte >> pixel_log2_, scale_.x(), sample.x());
                         const auto [column, host_byte] =
                             Divide((host_pixel << pixel_log2_) + InPixel(byte), element_size_);
                         return ScaledElement(column, sample.y()) + host_byte;
                       }));
    return shader_.Finish();
  }

  std::vector<uint8_t> WriteUpscale() {
    // The group's Y is the number of the host element: 3 at 3x2 is column 1, row 1. The source
    // depends on the column alone, so rows repeat each other.
    const auto [column, row] = Divide(shader_.ThreadGroupId().y(), scale_.y());
    const UInt first_byte = Mad(column, element_size_, in_element_);
    destination_.Store(ScaledElement(column, row) + in_element_, Gather([&](const UInt& part) {
                         const UInt byte = first_byte + part;
                         const UInt pixel = Divide(byte >> pixel_log2_, scale_.x()).first;
                         return element_ + (pixel << pixel_log2_) + InPixel(byte);
                       }));
    return shader_.Finish();
  }

 private:
  UInt InPixel(const UInt& byte) const { return byte & (pixel_size_ - 1); }
  // The address of one of the elements that this one becomes.
  UInt ScaledElement(const UInt& column, const UInt& row) const {
    return Mad(Mad(column, scale_.y(), row), element_size_, element_ * (scale_.x() * scale_.y()));
  }

  // A word, from pixels or parts of one. The function says where the part that begins at this byte
  // of the word comes from.
  template <typename Locate>
  UInt Gather(Locate locate) {
    const UInt part_size = Min(pixel_size_, UInt(4));
    // Shifted down from all ones, as this also works for 32 bits, where the shift is 0; for 8 bits
    // it gives 0xFF.
    const UInt part_mask = UInt(0xFFFFFFFF) >> (32 - (part_size << 3));
    Variable<uint32_t> word = shader_.Var(UInt(0));
    Variable<uint32_t> part = shader_.Var(UInt(0));
    shader_.Loop([&] {
      const UInt from = locate(part);
      // Only aligned words are loaded: for a 2-byte part at 6, the word at 4 is shifted right by
      // 16.
      word |= (source_.Load(from & ~3u) >> ((from & 3) << 3) & part_mask) << (part << 3);
      part += part_size;
      shader_.BreakIf(part >= 4);
    });
    return word;
  }

  // Has to stay the first member, as those below are initialized from it.
  ShaderWriter shader_{ProgramType::kCompute};
  ConstantBuffer constants_ = shader_.Constants("push_consts_br", 0);
  const UInt scale_ = constants_.Add<uint32_t>("br_scaled_copy_scale", 2);
  const UInt pixel_log2_ = constants_.Add<uint32_t>("br_scaled_copy_pixel_size_log2");
  const UInt word_count_ = constants_.Add<uint32_t>("br_scaled_copy_word_count");
  const UInt take_middle_ = constants_.Add<uint32_t>("br_scaled_copy_take_middle");
  const RawBuffer source_ = shader_.ReadOnlyBytes("br_scaled_copy_source", 0);
  const RawBuffer destination_ = shader_.WritableBytes("br_scaled_copy_dest", 0);

  const UInt thread_ = shader_.ThreadIdInGroup();
  const UInt word_index_ =
      Mad(shader_.ThreadGroupId().x(), kScaledCopyGroupWords, Mad(thread_.y(), 32, thread_.x()));
  const UInt pixel_size_ = UInt(1) << pixel_log2_;
  const UInt element_size_ = Select(pixel_log2_ == 0, UInt(8), UInt(16));
  const UInt address_ = word_index_ << 2;
  const UInt in_element_ = address_ & (element_size_ - 1);
  const UInt element_ = address_ - in_element_;
};

}  // namespace

std::vector<uint8_t> WriteDownscaleShader() {
  return ScaledCopyShader().WriteDownscale();
}

std::vector<uint8_t> WriteUpscaleShader() {
  return ScaledCopyShader().WriteUpscale();
}

}  // namespace orvane::graphics::d3d12
