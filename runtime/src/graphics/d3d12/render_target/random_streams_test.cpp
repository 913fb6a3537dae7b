// Random draws, clears and resolves on surfaces that share their tiles, and draws of what has been
// resolved, against the model.
#include <cmath>

#include "graphics/d3d12/render_target/testing/edram_rig.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using enum ColorRenderTargetFormat;
using xenos::MsaaSamples;
using xenos::TextureFormat;

// Every operation is rolled once, recorded for the GPU and applied to the model with the same
// values, and the two memories are compared at the end. The seed alone fixes the rolls, so adding,
// removing or reordering a roll changes what all later ones mean. A stream is meant for one Run,
// as the recorded commands, the story and the expected memory build up in its members.
class RandomStream {
 public:
  // With `layout`, all surfaces have these samples and one word in each, and the model has no
  // scale.
  RandomStream(EdramRig& gpu, uint32_t seed, std::optional<MsaaSamples> layout = {})
      : gpu_(gpu), dice_(seed), layout_(layout), model_(layout ? EdramLayout() : gpu.layout()) {}

  // Clears the tiles, plays rounds until 24 slots are resolved, then resolves the whole range once
  // more, so that differences left in tiles that no slot has shown are found as well.
  void Run() {
    // Everything that is used, as one target.
    const ModelTarget all = {{160, layout_.value_or(MsaaSamples::k1X)}, 2000, k_32_FLOAT};
    // Dividing 160 tiles by the tiles in a row gives the rows, and the tile height turns these
    // into pixels. With two tiles to a row and a tile height of 16 that is 160 / 2 * 16 = 1280.
    const int32_t height =
        160 / GetPitchTiles(160, all.surface.samples) * GetTileHeight(all.surface.samples);
    const cmd::Rectangle everything = {0, 0, 160, height};
    SetTarget(stream_, all).Resolve(kNowhere, {.area = everything, .color_clear = 0});

    // The last 8 of the 32 slots are kept for the final resolve, so slots 0 to 23 are filled here.
    // The slot advances only with a resolve, which about two rounds in three have.
    for (uint32_t slot = 0; slot + 8 < kSlotCount;) {
      ChooseTargets();
      for (uint32_t i = dice_.Below(4); i--;) {
        // DrawTexture records nothing when it returns false, so the plain draw takes its place and
        // the round keeps its number of draws.
        if (dice_.Below(2) || !DrawTexture(slot)) Draw();
      }
      if (dice_.Below(3)) Resolve(slot++);
      if (!dice_.Below(8)) Flush();
      if (!dice_.Below(16)) ClearCaches();
      if (!dice_.Below(6)) PassTime();
    }
    // At 4 bytes a pixel, 160 by 1280 pixels take 819200 bytes, or 6.25 slots of 131072, which
    // fits the 8 that are kept free.
    const cmd::Texture dest = {.width = 160,
                               .height = static_cast<uint32_t>(height),
                               .format = TextureFormat::k_32_FLOAT,
                               .address = expected_.address + (kSlotCount - 8) * kSlotSize};
    SetTarget(stream_, all).Resolve(dest, {.area = everything});
    ResolveInModel(all, {.area = everything}, dest);
    Flush();

    const ResolvedMemory found = gpu_.DownloadResolved(expected_.address, kSlotCount * kSlotSize);
    const size_t at = FindDifference(found.bytes, expected_.bytes);
    // Equal memories give the size as the position. The slot is worked out from the downloaded
    // size rather than from kSlotSize, because with resolution scaling the download is larger than
    // the guest's range.
    ASSERT_EQ(at, found.bytes.size())
        << "slot " << at / (found.bytes.size() / kSlotCount) << ": " << int{found.bytes[at]}
        << " for " << int{expected_.bytes[at]} << " after\n"
        << story_;
    // Streams with a fixed layout also compare what came back to the guest's own memory, at its
    // resolution.
    if (layout_) {
      const std::span<uint8_t> read_back = gpu_.arena().Bytes(guest_.address, guest_.bytes.size());
      ASSERT_TRUE(std::ranges::equal(read_back, guest_.bytes)) << "after\n" << story_;
    }
    EXPECT_EQ(gpu_.backend().failed_draws, 0u);
    // Unused targets get the time to go before they are counted; the bound would otherwise also
    // meet those of the last rounds.
    PassTime();
    EXPECT_LE(gpu_.cache().render_target_count(), 17u);
  }

 private:
  // Drawn areas and slot textures are at most this high.
  static constexpr uint32_t kHeight = 32;
  static constexpr uint32_t kTextureSlot = 3;  // Resolves overwrite slot 0.
  static constexpr uint32_t kSlotCount = 32, kSlotSize = 128 << 10;

  // Called between rounds or at the end, never between choosing targets and drawing to them: the
  // new stream knows nothing of the old one's targets, and ChooseTargets sets them again.
  void Flush() {
    gpu_.Run(stream_);
    stream_ = gpu_.NewDrawing();
  }

  // Destroys the targets that own no tile, among others.
  void ClearCaches() {
    // What is recorded so far has to run first, or the caches would be cleared ahead of draws that
    // the story lists before it.
    Flush();
    gpu_.Record([&] {
      gpu_.backend().ClearCaches();
      EXPECT_TRUE(gpu_.backend().EndSubmission(true));
    });
    story_ += "caches cleared\n";
  }

  // The targets before it are old afterwards, and may go.
  void PassTime() {
    Flush();
    for (int frame = 0; frame < 10; ++frame) {
      gpu_.Record([&] { EXPECT_TRUE(gpu_.backend().EndSubmission(true)); });
    }
    story_ += "time passes\n";
  }

  // Depth and two colors, after each other in any order.
  void ChooseTargets() {
    // 104 is no multiple of 80, unlike the other two pitches, so the rounding of a row to whole
    // tiles is tested too.
    surface_ = {dice_.OneOf(std::array{80u, 104u, 160u}),
                layout_.value_or(MsaaSamples{dice_.Below(3)})};
    depth_format_ = DepthRenderTargetFormat{dice_.Below(2)};
    // The tiles of a target with 32 bits a sample. Four tiles to a row and a tile height of 8 give
    // 4 * 32 / 8 = 16.
    const uint32_t tiles =
        GetPitchTiles(surface_.pitch, surface_.samples) * kHeight / GetTileHeight(surface_.samples);
    // The bases lie just below 2048 so that targets run over the end and go on at tile 0. After 16
    // tiles from 2047, the next target starts at 2063 % 2048 = 15.
    uint32_t base = dice_.OneOf(std::array{2036u, 2041u, 2047u});
    for (uint32_t i = 0, first = dice_.Below(3); i < 3; ++i) {
      ModelTarget& target = targets_[(first + i) % 3] = {surface_, base % 2048};
      // The assignment above leaves the color empty, so this rolls at least once for a color
      // target and, with a fixed layout, again until the format has 32 bits. The last target is
      // the depth one and keeps no color, which is how Resolve tells it apart.
      while (&target != &targets_[2] && (!target.color || (layout_ && Is64bpp(*target.color)))) {
        target.color = dice_.Below(2) ? dice_.OneOf(kColorFormats) : k_8_8_8_8;
      }
      // A 64-bit color takes twice the tiles, and the next target has to start behind all of them.
      base += target.color && Is64bpp(*target.color) ? 2 * tiles : tiles;
    }
    SetTarget(SetTarget(stream_, targets_[0]), targets_[2], depth_format_);
    stream_.Set(cmd::ColorTarget{1, targets_[1].base, *targets_[1].color});
    story_ +=
        fmt::format("pitch {} {}x, colors {} at {} and {} at {}, depth {} at {}\n", surface_.pitch,
                    GetSampleCount(surface_.samples), static_cast<int>(*targets_[0].color),
                    targets_[0].base, static_cast<int>(*targets_[1].color), targets_[1].base,
                    static_cast<int>(depth_format_), targets_[2].base);
  }

  // One that the format holds exactly, and that no shader changes on its way.
  Rgba RandomColor(ColorRenderTargetFormat format) {
    const uint64_t low = WithoutNans(dice_.Word()), high = WithoutNans(dice_.Word());
    Rgba color = UnpackColor(format, high << 32 | low);
    for (float& channel : color) {
      // Denormals, infinities and NaNs become zero, and so does a negative zero, as std::isnormal
      // is false for zeros. Shader arithmetic may flush denormals, which the model would not
      // follow.
      if (!std::isnormal(channel)) channel = 0.0f;
    }
    return color;
  }

  // Gives the stream, the model's state and its pixel the same format, mask, blend and color for
  // both targets. The color goes to the pixel shader as the constant with the target's index.
  void ChooseColors(PixelOutputState& state, FinishedPixel& pixel) {
    uint32_t masks = 0;
    for (uint32_t slot = 0; slot < 2; ++slot) {
      const ColorRenderTargetFormat format = *targets_[slot].color;
      const uint32_t mask = dice_.Below(2) ? 15 : dice_.Below(16);
      ColorTarget& target = state.targets[slot] = {format, targets_[slot].base, mask};
      cmd::Blend blend = {.slot = slot};
      // The paths round what is drawn to gamma targets differently.
      if (format == k_8_8_8_8_GAMMA) {
        // Zero times the source plus one times the destination leaves the target as it was, so the
        // rounding cannot show.
        target.color = target.alpha = {.source_factor = 0, .destination_factor = 1};
        blend = {slot, xenos::BlendFactor::kZero, xenos::BlendFactor::kOne};
      }
      pixel.colors[slot] = RandomColor(format);
      stream_.Set(blend).SetConstants(ShaderType::kPixel, slot, {*pixel.colors[slot]});
      // Each target has four bits: a full mask for the first and 0x3 for the second make 0x3F.
      masks |= mask << 4 * slot;
    }
    stream_.Set(cmd::ColorMask{masks});
  }

  // Rolls the depth and stencil state for the stream and the model alike. Either test may stay
  // off, and then the model's state keeps its defaults.
  void ChooseTests(PixelOutputState& state, FinishedPixel& pixel) {
    state.depth_base_tile = targets_[2].base;
    state.is_depth_float = depth_format_ == DepthRenderTargetFormat::kD24FS8;
    // Picks a value that the depth format holds, so that both sides compare and store the same
    // one. The float format's range ends at 0xF00000, exponent 15 with no mantissa, which is 1.0;
    // the other one's ends at 16777215 / 16777215, also 1.0.
    pixel.depth = state.is_depth_float ? xenos::Float20e4To32(dice_.Below(0xF00001))
                                       : static_cast<float>(dice_.Below(1 << 24) / 16777215.0);
    cmd::DepthStencil tests;
    if (dice_.Below(3)) {
      state.depth_function = dice_.Below(8);
      tests.depth = xenos::CompareFunction{state.depth_function};
      // Writing is on unless the roll is 0, so in about three of four cases.
      tests.depth_write = state.writes_depth = dice_.Below(4);
    }
    if (dice_.Below(2)) {
      const auto byte = [&] { return static_cast<uint8_t>(dice_.Word()); };
      const auto operation = [&] { return xenos::StencilOp{dice_.Below(8)}; };
      // Braces evaluate their elements from left to right, which keeps the order of these rolls
      // the same with every compiler. The arguments of a function call would not promise that.
      const cmd::StencilFace face = {xenos::CompareFunction{dice_.Below(8)},
                                     operation(),
                                     operation(),
                                     operation(),
                                     byte(),
                                     byte(),
                                     byte()};
      tests.stencil = face;
      state.has_stencil = true;
      state.stencil[0] = {face.reference,
                          face.read_mask,
                          face.write_mask,
                          static_cast<uint32_t>(face.function),
                          static_cast<uint32_t>(face.fail),
                          static_cast<uint32_t>(face.pass),
                          static_cast<uint32_t>(face.depth_fail)};
    }
    state.has_depth_stencil = tests.depth || tests.stencil;
    stream_.Set(tests);
  }

  // Draws one box of constant colors and depth. It relies on the constants shader being loaded,
  // which DrawTexture restores after its own.
  void Draw() {
    PixelOutputState state = model_.StateOf(surface_);
    FinishedPixel pixel;
    ChooseColors(state, pixel);
    ChooseTests(state, pixel);
    const cmd::Rectangle area = dice_.Area(surface_.pitch, kHeight, 1);
    // The scissor ends exactly at the bottom of the box and so cuts nothing off it. It is reset
    // for the commands that follow.
    DrawBox(stream_.Set(cmd::Scissor{{0, 0, 8192, area.bottom}}), area, pixel.depth)
        .Set(cmd::Scissor{});
    model_.Draw(state, area, pixel);
    story_ += "  draw\n";
  }

  // Texel by texel, from the noise or one of the first slots. False for formats that would round.
  bool DrawTexture(uint32_t slot_count) {
    const ColorRenderTargetFormat format = GetStorageFormat(*targets_[0].color);
    if (format != k_8_8_8_8 && format != k_2_10_10_10) return false;
    cmd::Texture texture = noise_texture_;
    const ResolvedMemory* resolved = nullptr;
    // A slot below slot_count has been resolved already in this stream. Streams with a fixed
    // layout stay with the noise.
    if (!layout_ && slot_count && dice_.Below(2)) {
      const uint32_t slot = dice_.Below(slot_count);
      // Pixels of another size are read at the guest's resolution.
      resolved = texel_sizes_[slot] == sizeof(uint32_t) ? &expected_ : &guest_;
      texture.address = expected_.address + slot * kSlotSize;
      // The width is rolled anew, from 1 to 160, so a slot is often read with another pitch than
      // it was resolved with. ReadTexel gets the same description, so the model reads it in the
      // same way.
      texture.width = 1 + dice_.Below(texture.width);
    }
    if (format == k_2_10_10_10) texture.format = TextureFormat::k_2_10_10_10;

    PixelOutputState state = model_.StateOf(surface_);
    // Only the first target is given to the model, to match the color mask 0xF below, which turns
    // off writes to the second.
    state.targets[0] = {format, targets_[0].base};
    FinishedPixel pixel;
    ChooseTests(state, pixel);
    // No wider than the texture, so that coordinates stay within it.
    const cmd::Rectangle area = dice_.Area(std::min(texture.width, surface_.pitch), kHeight, 1);
    std::vector<cmd::Vertex> corners;
    for (const int32_t y : {area.top, area.bottom}) {
      for (const int32_t x : {area.left, area.right}) {
        const auto column = static_cast<float>(x), row = static_cast<float>(y);
        // Dividing by the texture's size puts pixel centers on texel centers: at a width of 160,
        // pixel 10 samples at 10.5 / 160, the middle of texel 10.
        corners.push_back({{column, row, pixel.depth, 1},
                           {column / static_cast<float>(texture.width), row / kHeight, 0, 0}});
      }
    }
    // Draw sets its own blends and mask but not its shader, so the constants shader has to be
    // loaded again here.
    stream_.LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(kTextureSlot))
        .Set(texture, kTextureSlot)
        .Set(cmd::Blend{})
        .Set(cmd::ColorMask{0xF})
        .DrawVertices(corners, xenos::PrimitiveType::kTriangleStrip)
        .LoadShader(ShaderType::kPixel, ConstantsPixelShader());
    const EdramLayout& scale = model_.layout();
    model_.Draw(state, area, pixel, [&](FinishedPixel& at) {
      const EdramLayout read = resolved ? resolved->scale : EdramLayout();
      // The model's pixels are scaled, while the noise and guest_ are not. At a scale of 2, pixel
      // 21 reads texel 21 * 1 / 2 = 10 of these, but 21 * 2 / 2 = 21 of scaled memory.
      const uint32_t x = at.x * read.scale_x / scale.scale_x;
      const uint32_t y = at.y * read.scale_y / scale.scale_y;
      const uint32_t texel =
          resolved ? ReadTexel(texture, *resolved, x, y) : noise_[y * texture.width + x];
      at.colors[0] = UnpackColor(format, texel);
    });
    story_ += fmt::format("  draw texture at {:X}, {} wide\n", texture.address, texture.width);
    return true;
  }

  // Writes the same resolve twice, at the scale of each memory, so that both stay up to date for
  // later reads and the final comparison.
  void ResolveInModel(const ModelTarget& source, const cmd::Copy& copy, const cmd::Texture& dest) {
    model_.Resolve(source, copy, dest, expected_);
    model_.Resolve(source, copy, dest, guest_);
  }

  // Copies one of the three targets to the slot and may clear color, depth or both. The stream
  // does this in one command, and the model in separate steps that have to keep its order.
  void Resolve(uint32_t slot) {
    const uint32_t index = dice_.Below(3);
    const ModelTarget& source = targets_[index];
    // Other formats' words may be NaNs as floats, which only plain copies keep.
    const bool converts = source.color && (GetEqualFormats(*source.color).empty() ||
                                           GetComponentWidths(*source.color)[0] < 16);
    cmd::Texture dest = {.width = surface_.pitch,
                         .height = kHeight,
                         .endian = xenos::Endian{dice_.Below(4)},
                         .address = expected_.address + slot * kSlotSize};
    if (source.color)
      dest.format = dice_.OneOf(converts ? GetResolvableFormats() : GetEqualFormats(*source.color));
    cmd::Copy copy = {.source = source.color ? index : cmd::Copy::kDepth,
                      .area = dice_.Area(surface_.pitch, kHeight, 8),
                      .samples = dice_.Samples(surface_.samples, converts)};
    // Has to come before the clears below, as the copy takes what the tiles held until then.
    ResolveInModel(source, copy, dest);
    // DrawTexture looks here to decide which memory a slot is read from. Depth counts as 4 bytes.
    texel_sizes_[slot] = source.color ? xenos::GetFormatInfo(dest.format).bits_per_pixel / 8 : 4;
    if (dice_.Below(2)) {
      // Half of them are numbers that floats hold.
      const uint32_t mask = dice_.Below(2) ? 0xFFFFFFFF : 0xFFFFFF00;
      copy.color_clear = dice_.Word() & mask;
      copy.color_clear_lo = dice_.Word() & mask;
      // The model clears no color when depth is the source, though the command carries the values.
      // For 64-bit formats color_clear_lo is the upper half of the word.
      if (source.color)
        model_.Clear(source, *copy.area, uint64_t{copy.color_clear_lo} << 32 | *copy.color_clear);
    }
    if (dice_.Below(2)) {
      copy.depth_clear = dice_.Word();
      // The depth target is cleared whichever target was copied.
      model_.Clear(targets_[2], *copy.area, *copy.depth_clear);
    }
    stream_.Resolve(dest, copy);
    story_ += fmt::format("  slot {} from {}, clears {} {}\n", slot, index,
                          copy.color_clear.has_value(), copy.depth_clear.has_value());
  }

  EdramRig& gpu_;
  Dice dice_;
  const std::optional<MsaaSamples> layout_;
  EdramModel model_;
  // Starts as a download of the new range, so bytes that no resolve writes compare equal whatever
  // they hold.
  ResolvedMemory expected_ = gpu_.DownloadResolved(
      gpu_.arena().Allocate(kSlotCount * kSlotSize, 4096), kSlotCount* kSlotSize);
  // What is read back, at the guest's resolution.
  ResolvedMemory guest_ = {expected_.address, {}, std::vector<uint8_t>(kSlotCount* kSlotSize)};
  std::array<uint32_t, kSlotCount> texel_sizes_{};  // Of what was resolved to each slot.
  // Pixels that all differ show each one that is moved.
  const std::vector<uint32_t> noise_ = dice_.Words(160 * kHeight);
  // Members are initialized in the order of their declaration, so this has to stay below noise_
  // and gpu_, and noise_ below dice_.
  const cmd::Texture noise_texture_ =
      gpu_.arena().PutTexture({.width = 160, .height = kHeight}, noise_);
  cmd::Stream stream_ = gpu_.NewDrawing();
  std::string story_;

  cmd::Surface surface_;
  std::array<ModelTarget, 3> targets_;
  DepthRenderTargetFormat depth_format_{};
};

using RandomStreamsTest = ::testing::TestWithParam<BackendOptions>;

TEST_P(RandomStreamsTest, ResolveAsInTheModel) {
  for (int seed = 0; seed < testing::Rounds(1, 30) && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    EdramRig gpu(GetParam());
    // The second stream meets the targets and caches that the first one left on the same rig.
    // Round 0 uses seeds 0 and 1, round 1 uses 2 and 3, so none repeats.
    for (uint32_t i = 0; i < 2; ++i) RandomStream(gpu, 2 * seed + i).Run();
  }
}

// The sets mix both paths with bindless on and off, host features turned off by faults, other
// settings, and scales that differ between x and y.
INSTANTIATE_TEST_SUITE_P(
    Paths, RandomStreamsTest,
    ::testing::Values(
        BackendOptions{.interlock = true}, BackendOptions{.bindless = false, .interlock = true},
        BackendOptions{},
        BackendOptions{.bindless = false,
                       .faults = {.no_stencil_reference = true, .no_two_samples = true}},
        BackendOptions{.settings = {{"native_stencil_value_output", "false"},
                                    {"depth_transfer_not_equal_test", "false"},
                                    {"depth_float24_round", "true"}}},
        BackendOptions{
            .bindless = false,
            .settings = {{"native_2x_msaa", "false"}, {"gamma_render_target_as_unorm16", "false"}}},
        BackendOptions{.settings = {{"depth_float24_convert_in_pixel_shader", "true"}}},
        BackendOptions{.scale_y = 3, .faults = {.no_stencil_reference = true}},
        BackendOptions{.interlock = true, .scale_x = 2, .scale_y = 2},
        BackendOptions{.scale_x = 2, .scale_y = 2}, BackendOptions{.scale_x = 4, .scale_y = 4},
        BackendOptions{.bindless = false, .interlock = true, .scale_x = 3, .scale_y = 2},
        BackendOptions{.bindless = false, .scale_x = 3, .scale_y = 2}));

TEST(ScaledStreams, HostPixelsAreTheirGuestPixels) {
  for (const bool interlock : {false, true}) {
    for (const uint32_t scale_x : {2, 3, 4}) {
      const BackendOptions options = {.interlock = interlock, .scale_x = scale_x, .scale_y = 2};
      SCOPED_TRACE(::testing::PrintToString(options));
      EdramRig gpu(options);
      gpu.Configure("readback_resolve", "full");
      for (int seed = 0; seed < testing::Rounds(1, 9); ++seed) {
        // Adding the scale varies the samples even with one round: seed 0 gives 2, 0 and 1 for the
        // scales 2, 3 and 4.
        RandomStream(gpu, seed, MsaaSamples{(seed + scale_x) % 3}).Run();
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
