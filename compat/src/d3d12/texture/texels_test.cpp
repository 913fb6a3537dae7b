// All instruction sets and all shortcuts give the same texels, bit for bit, and single ones are
// those that the list of formats describes.
#include "texels.h"

#include <gtest/gtest.h>
#include <wrl/client.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "d3d12/resources/descriptors.h"
#include "d3d12/resources/formats.h"
#include "d3d12/resources/resource.h"

namespace compat::d3d12 {
namespace {

using shader::AvailableInstructionSets;
using shader::InstructionSet;
using shader::kAllLanes;
using shader::kLaneCount;
using shader::LaneMask;
using shader::Lanes;
using shader::LaneValues;

// Comes from the same list as the switch in WithFormat, so a format added there is tested without
// a change here.
constexpr DXGI_FORMAT kFormats[] = {
#define X(name, family, numbers, layout) DXGI_FORMAT_##name,
    COMPAT_TEXEL_FORMATS(X)
#undef X
};

uint32_t Bits(float value) {
  return std::bit_cast<uint32_t>(value);
}

// Always the same bytes, with a view of all of them.
class NoiseTexture {
 public:
  // Neither size is a power of two, so lower levels round down: 50x37, 25x18, 12x9, 6x4.
  static constexpr uint32_t kWidth = 50;
  static constexpr uint32_t kHeight = 37;

  NoiseTexture(DXGI_FORMAT format, D3D12_SRV_DIMENSION dimension, uint16_t depth,
               uint16_t level_count) {
    // Faces of a cube have to be square, and block formats need sides that are multiples of four,
    // which 50 and 37 are not.
    const bool is_square =
        dimension == D3D12_SRV_DIMENSION_TEXTURECUBE || FindFormat(format)->is_block();
    const D3D12_HEAP_PROPERTIES heap = {.Type = D3D12_HEAP_TYPE_DEFAULT};
    const D3D12_RESOURCE_DESC description = {.Dimension = dimension == D3D12_SRV_DIMENSION_TEXTURE3D
                                                              ? D3D12_RESOURCE_DIMENSION_TEXTURE3D
                                                              : D3D12_RESOURCE_DIMENSION_TEXTURE2D,
                                             .Width = is_square ? 32 : kWidth,
                                             .Height = is_square ? 32 : kHeight,
                                             .DepthOrArraySize = depth,
                                             .MipLevels = level_count,
                                             .Format = FindFormat(format)->family,
                                             .SampleDesc = {1, 0}};
    // EXPECT, as the ASSERT macros return from the function and can't be used in a constructor.
    EXPECT_EQ(Resource::Create(&heap, &description, D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                               IID_PPV_ARGS(&texture_)),
              S_OK);
    // No infinities where there are floats.
    const bool has_floats = FindFormat(format)->numbers == Numbers::kFloat;
    // The default seed makes textures of equal shape and format start with equal bytes. The tests
    // of stores and of flat textures compare two of them and rely on it.
    std::mt19937 random;
    for (uint64_t i = 0; i < resource().size(); ++i) {
      // Bit 6 of an odd byte is the top exponent bit of a half (bit 14) or, in the last byte, of a
      // 32-bit float (bit 30). Without it the exponent can't be all ones, which rules out NaN as
      // well and keeps magnitudes below 2.
      resource().data()[i] = static_cast<uint8_t>(random() & (has_floats && i % 2 ? 0xBF : 0xFF));
    }
    D3D12_SHADER_RESOURCE_VIEW_DESC view{};
    view.Format = format;
    view.ViewDimension = dimension;
    view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    // ~0u asks for all levels and all slices. Volumes and cubes read the same union: their
    // structures also begin with the first level and the level count, and the 0 after these is
    // their lowest level of detail.
    view.Texture2DArray = {0, ~0u, 0, ~0u, 0, 0};
    descriptor_ = MakeShaderResourceView(&resource(), &view);
  }

  Resource& resource() const { return *Resource::From(texture_.Get()); }
  const TextureView& view() const { return std::get<TextureView>(descriptor_); }
  // Of the first level; null beside it.
  uint8_t* TexelAt(uint32_t x, uint32_t y) const {
    // Coordinates below zero have wrapped to huge ones and fail the same comparison. The offset
    // holds for textures of 50 by 37 with unpadded rows: with four bytes a texel, (3, 2) is at (2
    // * 50 + 3) * 4 = 412.
    return x < kWidth && y < kHeight
               ? resource().data() + (y * kWidth + x) * view().format->block_size
               : nullptr;
  }

 private:
  // Keeps alive the memory that the view reads and writes. Members go in reverse order, so the
  // descriptor is destroyed before it.
  Microsoft::WRL::ComPtr<ID3D12Resource> texture_;
  Descriptor descriptor_;
};

// The operands of an access, 0 at first.
struct Operands : shader::TextureAccess {
  // Points the base's operands at the members below, so a test just fills those in. `values`
  // receives what loads and queries find and holds what stores write.
  Operands() {
    lanes = kAllLanes;
    for (int i = 0; i < 4; ++i) coordinates[i] = &places[i];
    for (int i = 0; i < 3; ++i) {
      x_gradients[i] = &across[i];
      y_gradients[i] = &down[i];
    }
    // Level and sample index share one set of lanes; a test that changes one changes both.
    level = sample = &levels;
    texels = &values;
  }
  // A copy's pointers would still lead to the lanes of the original.
  Operands(const Operands&) = delete;

  // Rows of texels, small blocks of them, or anywhere; some beside the texture.
  void SetTexelPlaces(int round, std::mt19937& random) {
    // May wrap below zero: 0 - 4 becomes 0xFFFFFFFC, and adding a lane's offset wraps it back, so
    // a row can start left of the texture and run into it.
    const uint32_t left = random() % NoiseTexture::kWidth - 4;
    const uint32_t top = random() % NoiseTexture::kHeight - 1;
    const uint32_t width = round % 2 ? 16 : 5;
    for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
      // Every third round scatters the lanes over 60 by 40, beyond the right and lower edges,
      // where several may meet on one texel. The others fill rows of 16 or, in even rounds, of 5.
      places[0].words[lane] = round % 3 ? left + lane % width : random() % 60;
      places[1].words[lane] = round % 3 ? top + lane / width : random() % 40;
    }
    lanes = round % 5 ? kAllLanes : LaneMask{random()} << 32 | random();
  }

  LaneValues places{};
  LaneValues across{};
  LaneValues down{};
  Lanes levels{};
  LaneValues values{};
};

// Some are for buffers only, and depth is seen through formats of its own.
std::vector<const Format*> TextureFormats() {
  std::vector<const Format*> formats;
  for (const DXGI_FORMAT name : kFormats) {
    const Format* const format = FindFormat(name);
    if (FindFormat(format->family) && format->name[0] != 'D') formats.push_back(format);
  }
  // Without this a filter that dropped too much would let the tests pass on an empty list.
  EXPECT_GT(formats.size(), 40u);
  return formats;
}

// Compares each kernel with the plain decoder of the format, one lane at a time. Lanes that were
// not asked for are skipped, as they may hold anything.
TEST(Texels, LoadAsTheirFormatSays) {
  std::mt19937 random(5);
  for (const Format* format : TextureFormats()) {
    const NoiseTexture texture(format->format, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 1, 1);
    for (int round = 0; round < 30; ++round) {
      Operands access;
      access.SetTexelPlaces(round, random);
      for (const InstructionSet set : AvailableInstructionSets()) {
        // Otherwise a kernel that wrote nothing would pass with the results of the one before.
        access.values = {};
        TexelsOf(set).load(texture.view(), access);
        shader::ForEachLane(access.lanes, [&](int lane) {
          // Stays 0 beside the texture, in the fourth component too.
          Components expected{};
          if (const uint8_t* texel =
                  texture.TexelAt(access.places[0].words[lane], access.places[1].words[lane])) {
            format->decode(texel, expected);
          }
          for (int i = 0; i < 4; ++i) {
            ASSERT_EQ(expected[i], access.values[i].words[lane])
                << format->name << " component " << i << " set " << static_cast<int>(set);
          }
        });
      }
    }
  }
}

TEST(Texels, OfBuffersLoadAsTheirFormatSays) {
  constexpr uint32_t kCount = 37;
  Lanes numbers;
  // Runs from -2 to 42, so lanes fall on both sides of the 37 elements: lane 0 gets -2, which
  // wraps to 0xFFFFFFFE, lane 1 gets 5 and lane 6 gets 40.
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) numbers.words[lane] = lane * 7 % 45 - 2;
  for (const Format* format : TextureFormats()) {
    const NoiseTexture memory(format->format, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 1, 1);
    // Begins one texel into the first row, with noise before and after it, so a read past either
    // end would rarely look like the expected 0. Element n is texel 1 + n, and 1 + 36 is still
    // within the row of 50.
    const shader::BufferView view = {memory.TexelAt(1, 0), kCount * format->block_size};
    for (const InstructionSet set : AvailableInstructionSets()) {
      LaneValues found;
      TexelsOf(set).find_buffer_load(format->format)(view, numbers, kAllLanes,
                                                     shader::kAllComponents, found);
      for (int lane = 0; lane < kLaneCount; ++lane) {
        Components expected{};
        if (numbers.words[lane] < kCount)
          format->decode(memory.TexelAt(1 + numbers.words[lane], 0), expected);
        for (int i = 0; i < 4; ++i) ASSERT_EQ(expected[i], found[i].words[lane]) << format->name;
      }
    }
  }
}

// Writes the same values through the plain encoder and through the kernel, to two textures that
// start out equal.
TEST(Texels, AreStoredAsTheirFormatSays) {
  std::mt19937 random(6);
  // Bit patterns, since integer formats get them too: 0x80000000 is both -0.0 and the lowest
  // signed integer. Then come NaN and the infinities, 65520, the first float that becomes infinity
  // as a half, 0.5 / 255, midway between the two lowest steps of eight bits, and the last float
  // below 0.5.
  const uint32_t special[] = {
      0,          0x80000000, Bits(1.0f),     Bits(-1.0f),      0x7FC00000,       0x7F800000,
      0xFF800000, Bits(0.5f), Bits(65520.0f), Bits(0.5f / 255), Bits(0.49999997f)};
  for (const Format* format : TextureFormats()) {
    for (const InstructionSet set : AvailableInstructionSets()) {
      const NoiseTexture texture(format->format, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 1, 1);
      const NoiseTexture expected(format->format, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 1, 1);
      for (int round = 0; round < 30; ++round) {
        Operands access;
        access.SetTexelPlaces(round, random);
        shader::ForEachLane(access.lanes, [&](int lane) {
          Components values;
          for (int i = 0; i < 4; ++i) {
            const uint32_t number = random();
            // A quarter are special. Integers are shifted by 0 to 30 bits, so narrow components
            // get numbers that fit and ones that must be clamped. Floats run from 0 to about 1.43,
            // past the 1 where normalized formats stop.
            values[i] = access.values[i].words[lane] =
                number % 4 == 0        ? special[number / 4 % std::size(special)]
                : format->is_integer() ? number >> (number % 31)
                                       : Bits(static_cast<float>(number) / 3e9f);
          }
          if (uint8_t* texel =
                  expected.TexelAt(access.places[0].words[lane], access.places[1].words[lane])) {
            // Where lanes share a texel the last one visited stays, and the kernel has to agree.
            format->encode(values, texel);
          }
        });
        TexelsOf(set).store(texture.view(), access);
        // Compares the whole memory, so a write to a neighbour or from a lane that is off or
        // outside shows up. Both textures carry their changes on into the next round.
        ASSERT_EQ(std::memcmp(expected.resource().data(), texture.resource().data(),
                              texture.resource().size()),
                  0)
            << format->name << " round " << round << " set " << static_cast<int>(set);
      }
    }
  }
}

constexpr DXGI_FORMAT kSampledFormats[] = {
    DXGI_FORMAT_R8G8B8A8_UNORM,     DXGI_FORMAT_R8_UNORM,     DXGI_FORMAT_R16_FLOAT,
    DXGI_FORMAT_R16G16B16A16_SNORM, DXGI_FORMAT_B5G6R5_UNORM, DXGI_FORMAT_BC3_UNORM,
    DXGI_FORMAT_R32G32B32A32_FLOAT};

// A random access whose lanes lie on the texels of a row, in one place, near each other, or
// anywhere.
struct Sampling : Operands {
  // The seed fixes everything, but through the order of the draws: one more draw changes all that
  // follow it.
  explicit Sampling(uint32_t seed) {
    std::mt19937 random(seed);
    const auto number = [&](float limit) {
      // From -limit up to just below limit: a draw of 16384 gives -0.5 * limit.
      return (static_cast<float>(random() % 65536) / 32768 - 1) * limit;
    };
    const auto mode = [&] { return static_cast<D3D12_TEXTURE_ADDRESS_MODE>(1 + random() % 5); };
    // 0x15 is there twice and so comes up in two draws of six.
    constexpr uint32_t kFilters[] = {0, 0x15, 0x15, 0x14, 0x04, D3D12_FILTER_ANISOTROPIC};
    sampler =
        MakeSampler({.Filter = static_cast<D3D12_FILTER>(kFilters[random() % std::size(kFilters)]),
                     .AddressU = mode(),
                     .AddressV = mode(),
                     .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                     .MaxAnisotropy = 8,
                     .MaxLOD = 100});
    has_level = random() % 3 == 0;
    if (random() % 2) lanes = LaneMask{random()} << 32 | random();
    // From 1 to 15, so at least one component is asked for.
    if (random() % 2) components = 1 + random() % 15;
    // 0 puts lanes on a row of texels. 1e-12 isn't 0, so it takes the random branch, but it is too
    // small to change the sum, and all lanes share one place.
    constexpr float kSpreads[] = {0, 1e-12f, 1e-3f, 0.03f, 0.15f, 3};
    const float spread = kSpreads[random() % std::size(kSpreads)];
    for (int i = 0; i < 3; ++i) {
      const float size = i ? NoiseTexture::kHeight : NoiseTexture::kWidth;
      // The centre of a texel, up to one texture size to either side of zero: 12.3 of 50 becomes
      // 12.5 / 50 = 0.25.
      const float middle = (std::floor(number(size)) + 0.5f) / size;
      for (int lane = 0; lane < kLaneCount; ++lane) {
        // Lanes go 16 to a row, one texel apart in both directions at the size of the first level.
        const auto step = static_cast<float>(i ? lane / 16 : lane % 16);
        places[i].floats()[lane] = middle + (spread ? number(spread) : step / size);
        // At the widest spread this reaches from -4 to 4, past both ends of the levels 0 to 3.
        levels.floats()[lane] = number(std::min(spread * 10, 4.0f));
        across[i].floats()[lane] = i < 2 ? number(spread / 4) : 0;
        down[i].floats()[lane] = i < 2 ? number(spread / 4) : 0;
      }
    }
  }

  // What was asked for.
  std::vector<uint32_t> Sample(InstructionSet set, const TextureView& view) {
    // Cleared so that nothing is left from another instruction set; the operands stay, so one
    // object can be sampled repeatedly.
    values = {};
    (has_level ? TexelsOf(set).sample_level : TexelsOf(set).sample_gradient)(view, sampler, *this);
    std::vector<uint32_t> words;
    for (int i = 0; i < 4; ++i) {
      // Leaves out components and lanes that weren't asked for, as these may differ. Words rather
      // than floats make equal NaNs match and tell -0 from 0.
      if (components >> i & 1)
        shader::ForEachLane(lanes, [&](int lane) { words.push_back(values[i].words[lane]); });
    }
    return words;
  }

  shader::Sampler sampler;
  bool has_level;
};

TEST(Sampling, IsTheSameOnEveryProcessor) {
  for (const DXGI_FORMAT format : kSampledFormats) {
    for (const auto dimension : {D3D12_SRV_DIMENSION_TEXTURE2DARRAY, D3D12_SRV_DIMENSION_TEXTURE3D,
                                 D3D12_SRV_DIMENSION_TEXTURECUBE}) {
      // Six is the number of faces of a cube; the other kinds get six slices.
      const NoiseTexture texture(format, dimension, 6, 4);
      for (uint32_t seed = 0; seed < 100; ++seed) {
        Sampling sampling(seed);
        const std::vector<uint32_t> expected =
            sampling.Sample(InstructionSet::kSse41, texture.view());
        for (const InstructionSet set : AvailableInstructionSets()) {
          ASSERT_EQ(sampling.Sample(set, texture.view()), expected)
              << FormatName(format) << " dimension " << dimension << " seed " << seed << " set "
              << static_cast<int>(set);
        }
      }
    }
  }
}

// A pixel that is eight texels long and one wide.
TEST(Sampling, TellsTheLevelOfItsProbes) {
  const NoiseTexture texture(DXGI_FORMAT_R8_UNORM, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 1, 4);
  // The long side covers 8 texels, which is level log2(8) = 3 for a single probe. Two probes cover
  // 4 each, level 2, and of the 16 allowed 8 are enough to cover one each, level 0. The first case
  // allows 8 but its filter is not anisotropic, so it stays at 3.
  const struct {
    int line;
    D3D12_FILTER filter;
    UINT most_probes;
    float level;
  } cases[] = {{__LINE__, D3D12_FILTER_MIN_MAG_MIP_LINEAR, 8, 3},
               {__LINE__, D3D12_FILTER_ANISOTROPIC, 1, 3},
               {__LINE__, D3D12_FILTER_ANISOTROPIC, 2, 2},
               {__LINE__, D3D12_FILTER_ANISOTROPIC, 16, 0}};
  for (const auto& c : cases) {
    const shader::Sampler sampler = MakeSampler({.Filter = c.filter,
                                                 .AddressU = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
                                                 .AddressV = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
                                                 .AddressW = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
                                                 .MaxAnisotropy = c.most_probes,
                                                 .MaxLOD = 100});
    Operands access;
    for (int lane = 0; lane < kLaneCount; ++lane) {
      // Gradients are in texture sizes, so 8 texels are 8 / 50 across and one is 1 / 37 down.
      access.across[0].floats()[lane] = 8.0f / NoiseTexture::kWidth;
      access.down[1].floats()[lane] = 1.0f / NoiseTexture::kHeight;
    }
    BestTexels().query_level(texture.view(), sampler, access);
    EXPECT_NEAR(access.values[0].floats()[0], c.level, 1e-3) << "line " << c.line;
    EXPECT_NEAR(access.values[1].floats()[0], c.level, 1e-3) << "line " << c.line;
  }
}

// Volumes take none of the shortcuts.
TEST(Sampling, OfFlatTexturesIsThatOfVolumesOneTexelDeep) {
  for (const DXGI_FORMAT format : kSampledFormats) {
    for (const uint16_t level_count : {1, 4}) {
      const NoiseTexture flat(format, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 1, level_count);
      const NoiseTexture volume(format, D3D12_SRV_DIMENSION_TEXTURE3D, 1, level_count);
      for (uint32_t seed = 0; seed < 300; ++seed) {
        Sampling sampling(seed);
        for (const InstructionSet set : AvailableInstructionSets()) {
          // Both calls use the same operands, and the textures hold the same bytes, so a
          // difference comes from the path taken through the kernel.
          ASSERT_EQ(sampling.Sample(set, flat.view()), sampling.Sample(set, volume.view()))
              << FormatName(format) << " levels " << level_count << " seed " << seed << " set "
              << static_cast<int>(set);
        }
      }
    }
  }
}

}  // namespace
}  // namespace compat::d3d12
