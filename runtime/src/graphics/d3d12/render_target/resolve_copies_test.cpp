// Every copy shader against the model, on an EDRAM full of noise.
#include <orvane/dxbc/shader_writer.h>

#include <set>

#include "graphics/d3d12/render_target/testing/edram_rig.h"
#include "graphics/d3d12/services/compute_pass.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using xenos::TextureFormat;

// Since this is a template, the same arithmetic runs here on uint32_t and, with dxbc::UInt, is
// emitted as shader code, so both sides get equal words without an upload. Products wrap modulo
// 2^32, and >> binds tighter than ^.
template <typename Word>
Word Noise(const Word& index) {
  const Word first = index * 0x9E3779B1u;
  const Word second = (first ^ first >> 15u) * 0x85EBCA77u;
  return WithoutNans<Word>(second ^ second >> 13u);
}

// gpu_ performs each copy and model_ repeats it on the CPU. expected_ is carried from copy to
// copy, so a write to a wrong place is noticed when a later extent or the final comparison covers
// it.
class ResolveCopiesTest : public ::testing::TestWithParam<BackendOptions> {
 protected:
  static constexpr uint32_t kWidth = 200, kHeight = 136;

  // Snapshots do not exist with a scale.
  void FillWithNoise() {
    for (uint32_t i = 0; i < model_.words().size(); ++i) model_.words()[i] = Noise(i);
    dxbc::ShaderWriter shader(dxbc::ProgramType::kCompute);
    shader.SetThreadGroup(1024, 1, 1);
    const dxbc::UInt index = shader.ThreadId().x();
    shader.WritableBuffer<uint32_t>("edram", 0).Store(index, Noise(index));
    gpu_.Record([&] {
      ComputePass pass(gpu_.backend());
      ASSERT_TRUE(pass.CreateRootSignature(1, {{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0}}));
      const ComPtr<ID3D12PipelineState> pipeline = pass.CreatePipeline(shader.Finish());
      DescriptorHandles view;
      ASSERT_TRUE(gpu_.backend().RequestOneUseViewDescriptors(1, &view));
      gpu_.cache().CopyEdramTypedUavDescriptor(view.cpu, 2);
      const uint32_t unused = 0;
      // A group writes 1024 words, so the size of the layout has to be a multiple of 1024 for the
      // last words to be filled.
      pass.Dispatch(pipeline.Get(), &unused, {view}, gpu_.layout().size() / 1024, 1);
      // The pass and the pipeline die at the end of this lambda, and D3D12 needs them alive until
      // the GPU has finished with them.
      gpu_.backend().AwaitAllQueueOperationsCompletion();
    });
  }

  // Everything but the formats is random.
  void Check(std::optional<ColorRenderTargetFormat> format, TextureFormat dest_format,
             bool is_plain) {
    // Bases from 2000 to 2047 are close to the end of the EDRAM, so larger targets run past it and
    // continue at tile 0.
    const ModelTarget source = {
        {kWidth, xenos::MsaaSamples{dice_.Below(3)}}, 2000 + dice_.Below(48), format};
    const bool is_3d = !dice_.Below(4), fills = dice_.Below(2);
    // Each size of pixels has a place of its own, since memory is arranged by it.
    const uint32_t pixel_size = format ? xenos::GetFormatInfo(dest_format).bits_per_pixel / 8 : 4;
    // With R = kRoom / 32, pixels of s bytes get the range from s * R to 2 * s * R: 1 byte has R
    // to 2R, 2 bytes 2R to 4R, and 16 bytes 16R to 32R, which is the end of the room. The ranges
    // therefore do not overlap.
    const uint32_t room = kRoom / 32 * pixel_size, address = address_ + room;
    const cmd::Texture dest = {.width = kWidth,
                               .height = kHeight,
                               .format = dest_format,
                               .endian = xenos::Endian{static_cast<uint8_t>(dice_.Below(6))},
                               .dimension = is_3d ? TextureDimension::k3D : TextureDimension::k2D,
                               .address = address};
    cmd::Rectangle area = dice_.Area(kWidth, kHeight, 8);
    area.bottom = std::min(area.bottom, area.top + 16);
    // Seven times in eight the bias is from -6 to 1, which keeps many results within the range of
    // the formats. Otherwise it is from -32 to 31, all that the signed field of 6 bits can hold.
    const auto bias =
        static_cast<int32_t>(dice_.Below(8) ? dice_.Below(8) - 6 : dice_.Below(64) - 32);
    // The fast shaders apply no bias, so a plain copy of a color must have none.
    const cmd::Copy copy = {.source = format ? 0 : cmd::Copy::kDepth,
                            .area = area,
                            .samples = dice_.Samples(source.surface.samples, !is_plain),
                            .exponent_bias = is_plain && format ? 0 : bias,
                            .swaps_red_and_blue = dice_.Below(2) == 0,
                            .slice = is_3d ? dice_.Below(8) : 0};
    SCOPED_TRACE(fmt::format(
        "{} at {}x to {}, samples {}, bias {}, swap {}, endian {}, 3D {} slice {}, {},{} to {},{}, "
        "fill {}",
        format ? xenos::GetColorRenderTargetFormatName(static_cast<uint32_t>(*format)) : "depth",
        GetSampleCount(source.surface.samples), xenos::GetFormatInfo(dest_format).name,
        static_cast<int>(copy.samples), copy.exponent_bias, copy.swaps_red_and_blue,
        static_cast<int>(dest.endian), is_3d, copy.slice, area.left, area.top, area.right,
        area.bottom, fills));

    cmd::Stream stream = gpu_.NewDrawing();
    stream.Set(cmd::PixelCenter{.is_at_halves = !fills});
    gpu_.Run(SetTarget(stream, source).Resolve(dest, copy));
    // Derived again from the registers that the stream has left behind, to learn the extent and
    // the shader.
    const draw_util::ResolveInfo info = *draw_util::GetResolveInfo(
        gpu_.registers(), gpu_.memory(), gpu_.processor().trace_writer(), {});
    shaders_.insert(info.GetCopyShader().shader);

    // The model throws when it writes outside of the extent. What lies before and after it is
    // compared when later extents reach it, and at the end.
    ASSERT_LE(info.copy_dest_extent_start + info.copy_dest_extent_length, address + room);
    const uint32_t scale = GetParam().scale_x * GetParam().scale_y;
    const ResolvedMemory found =
        gpu_.DownloadResolved(info.copy_dest_extent_start, info.copy_dest_extent_length);
    // Memory holds scale bytes for each guest byte: at 3x2, guest offset 100 is byte 600.
    const auto first = expected_.bytes.begin() + (found.address - address_) * scale;
    ResolvedMemory extent = {found.address, found.scale, {first, first + std::ssize(found.bytes)}};
    model_.Resolve(source, copy, dest, extent, fills);
    // Stored before the comparison, so that the next copy starts from what the model left.
    std::ranges::copy(extent.bytes, first);
    const size_t at = FindDifference(found.bytes, extent.bytes);
    // The streamed operands are evaluated only on failure, when `at` is a valid index.
    ASSERT_EQ(at, found.bytes.size()) << int{found.bytes[at]} << " for " << int{extent.bytes[at]};
  }

  // Half of it for the largest pixels. Extents of 3D textures end somewhat past the last texel.
  static constexpr uint32_t kRoom = 10 << 20;

  // The initializers below use gpu_ and address_, so the order of these members matters.
  EdramRig gpu_{GetParam()};
  EdramModel model_{gpu_.layout()};
  Dice dice_{GetParam().scale_x};
  const uint32_t address_ = gpu_.arena().Allocate(kRoom, 4096);
  ResolvedMemory expected_ = gpu_.DownloadResolved(address_, kRoom);
  std::set<draw_util::CopyShaderIndex> shaders_;
};

TEST_P(ResolveCopiesTest, EveryFormatToEveryFormat) {
  FillWithNoise();
  for (int round = 0; round < testing::Rounds(1, 20); ++round) {
    for (const ColorRenderTargetFormat format : kColorFormats) {
      for (const TextureFormat dest : GetResolvableFormats()) {
        ASSERT_NO_FATAL_FAILURE(Check(format, dest, false));
      }
      // A format without an equal texture format makes a depth copy instead, for which Check takes
      // 4 bytes per pixel whatever the destination format is.
      for (int i = 0; i < 8; ++i) {
        const std::vector<TextureFormat> equal = GetEqualFormats(format);
        ASSERT_NO_FATAL_FAILURE(equal.empty() ? Check({}, TextureFormat::k_8, true)
                                              : Check(format, dice_.OneOf(equal), true));
      }
    }
  }
  // Fails when the random choices missed a shader, even if all copies were right.
  EXPECT_EQ(shaders_.size(), draw_util::kCopyShaderCount);
  // Also covers the gaps between extents and the first 1/32 of the room, which is no copy's
  // destination.
  EXPECT_EQ(FindDifference(gpu_.DownloadResolved(address_, kRoom).bytes, expected_.bytes),
            expected_.bytes.size());
}

// Unequal scales reveal exchanged axes, and 7 is the most that a scale field of 3 bits can hold.
INSTANTIATE_TEST_SUITE_P(
    Scales, ResolveCopiesTest,
    ::testing::Values(BackendOptions{.interlock = true},
                      BackendOptions{
                          .bindless = false, .interlock = true, .scale_x = 3, .scale_y = 2},
                      BackendOptions{.interlock = true, .scale_x = 7}));

}  // namespace
}  // namespace orvane::graphics::d3d12
