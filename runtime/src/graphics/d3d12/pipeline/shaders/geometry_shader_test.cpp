/*
 * Tests the generated shaders at three levels: a checker examines the containers, a plain C++
 * model predicts the emitted vertices, and pipelines of the cache draw a rectangle whose pixels
 * are known. For the model, each lane of the runner gets its own random primitive, and the same
 * vertices go through both sides. Results are compared without a tolerance, which works only
 * because the random values and constants keep the arithmetic exact; new values have to respect
 * that.
 */
#include "geometry_shader.h"

#include <compat/testing/shader_runner.h>
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "dxbc/testing/checker.h"
#include "graphics/d3d12/pipeline/testing/cache_fixture.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using enum GeometryShaderType;
using Vector = std::array<float, 4>;

std::vector<uint8_t> Generate(GeometryShaderKey key) {
  // Not empty, so that appending to the words instead of replacing them would show.
  std::vector<uint32_t> words = {1, 2, 3};
  GenerateGeometryShader(key, words);
  const auto* bytes = reinterpret_cast<const uint8_t*>(words.data());
  return {bytes, bytes + words.size() * sizeof(uint32_t)};
}

template <typename Visit>
void ForEachKey(uint32_t interpolator_count, Visit visit) {
  // A key uses only the low 16 bits. For one interpolator count, 3 types, 7 plane counts and 64
  // settings of the six flags remain, which makes 1344 keys.
  for (uint32_t bits = 0; bits < 1 << 16; ++bits) {
    const auto key = std::bit_cast<GeometryShaderKey>(bits);
    if (key.type != kNone && key.interpolator_count == interpolator_count &&
        key.user_clip_plane_count <= 6) {
      SCOPED_TRACE(::testing::Message() << "key 0x" << std::hex << bits);
      visit(key);
      if (::testing::Test::HasFailure()) return;
    }
  }
}

TEST(GeometryShader, EveryKeyGivesASoundContainer) {
  // A step of 16 tries 0 and 16 interpolators, a step of 1 all 17 counts.
  for (uint32_t count = 0; count <= 16; count += static_cast<uint32_t>(testing::Rounds(16, 1))) {
    ForEachKey(count, [](GeometryShaderKey key) {
      EXPECT_THAT(dxbc::CheckContainer(Generate(key)), ::testing::IsEmpty());
    });
  }
}

TEST(GeometryShader, TheKeyTakesItsBitsFromBothModifications) {
  const auto key =
      MakeGeometryShaderKey(kRectangleList, VertexShaderModification::FromBits(0x9FED'8103),
                            PixelShaderModification::FromBits(uint64_t{1} << 37));
  // 0x2D holds 5 planes in its low three bits, then cull set, kill distance clear and point size
  // set. 1 << 13 stands for the sprite coordinates, and 2 << 14 sets corner clip without corner
  // cull.
  EXPECT_EQ(key.bits(), 2u | 4 << 2 | 0x2D << 7 | 1 << 13 | 2 << 14);
}

struct Vertex {
  bool operator==(const Vertex&) const = default;

  Vector value{};  // the interpolator
  Vector position{};
  std::array<float, 8> planes{};
  float kill = 0;
  float size = 0;
  std::array<float, 2> sprite{};
};

// What should be emitted, written for one primitive at a time.
class Model {
 public:
  Model(GeometryShaderKey key, const SystemConstants& constants) : key_(key), c_(constants) {}

  std::vector<Vertex> Expand(const std::vector<Vertex>& in) const {
    const auto all = [&](auto holds) { return std::ranges::all_of(in, holds); };
    for (const Vertex& vertex : in) {
      if (std::ranges::any_of(vertex.position, [](float x) { return std::isnan(x); })) return {};
    }
    if (key_.has_vertex_kill_distance && all([](const Vertex& v) { return v.kill < 0; })) return {};
    const std::vector<Vertex> out = key_.type == kPointList ? Sprite(in[0])
                                    : key_.type == kQuadList
                                        ? std::vector{in[0], in[1], in[3], in[2]}
                                        : Rectangle(in);
    // The corners of a sprite carry the distances of its centre unless the key asks for their own.
    // If Sprite returned nothing, all_of holds for the empty list, and the result is empty either
    // way.
    const std::vector<Vertex>& judged = key_.type == kPointList ? out : in;
    for (uint32_t i = 0; key_.user_clip_plane_cull && i < key_.user_clip_plane_count; ++i) {
      if (std::ranges::all_of(judged, [&](const Vertex& v) { return v.planes[i] < 0; })) return {};
    }
    return out;
  }

 private:
  std::vector<Vertex> Sprite(const Vertex& centre) const {
    std::array<float, 2> diameter = c_.br_point_constant_diameter;
    if (key_.has_point_size && centre.size >= 0) diameter = {centre.size, centre.size};
    // Written as a negation so that a NaN would be dropped as well.
    if (!(diameter[0] > 0 && diameter[1] > 0)) return {};
    const float w = centre.position[3];
    std::vector<Vertex> out(4, centre);
    for (size_t i = 0; i < 4; ++i) {
      Vertex& corner = out[i];
      corner.sprite = {i & 1 ? 1.0f : 0.0f, i & 2 ? 1.0f : 0.0f};
      corner.position[0] +=
          (i & 1 ? w : -w) * diameter[0] * c_.br_point_screen_diameter_to_ndc_radius[0];
      corner.position[1] +=
          (i & 2 ? -w : w) * diameter[1] * c_.br_point_screen_diameter_to_ndc_radius[1];
      // Clipping by corners needs only point_corner_clip, culling by corners needs both flags.
      // Otherwise the distances copied from the centre stay.
      if (!key_.point_corner_clip || (key_.user_clip_plane_cull && !key_.point_corner_cull))
        continue;
      for (size_t plane = 0; plane < 6; ++plane) {
        // Planes apply to guest coordinates, so each host coordinate loses offset * w and is
        // divided by the scale. This reads the moved corner and has to follow the two steps above.
        corner.planes[plane] = c_.br_user_clip_planes[plane][3] * w;
        for (size_t axis = 0; axis < 3; ++axis) {
          corner.planes[plane] += c_.br_user_clip_planes[plane][axis] *
                                  (corner.position[axis] - c_.br_ndc_offset[axis] * w) /
                                  c_.br_ndc_scale[axis];
        }
      }
    }
    return out;
  }

  static std::vector<Vertex> Rectangle(const std::vector<Vertex>& in) {
    const auto length = [&](size_t from, size_t to) {
      const float x = in[from].position[0] - in[to].position[0];
      const float y = in[from].position[1] - in[to].position[1];
      return x * x + y * y;
    };
    const float d0 = length(1, 2), d1 = length(0, 2), d2 = length(0, 1);
    // Strict like the shader, so that ties agree: lengths 4, 4, 2 choose vertex 1, and three equal
    // ones vertex 2.
    const size_t first = d1 < d0 && d2 < d0 ? 0 : d2 < d1 ? 1 : 2;
    const Vertex &a = in[first], &b = in[(first + 1) % 3], &c = in[(first + 2) % 3];
    Vertex d;
    for (size_t i = 0; i < 4; ++i) {
      d.value[i] = b.value[i] + c.value[i] - a.value[i];
      d.position[i] = b.position[i] + c.position[i] - a.position[i];
    }
    for (size_t i = 0; i < 6; ++i) d.planes[i] = b.planes[i] + c.planes[i] - a.planes[i];
    return {a, b, c, d};
  }

  const GeometryShaderKey key_;
  // Only a reference, so the constants have to outlive the model.
  const SystemConstants& c_;
};

// Small multiples of a half, with which all arithmetic is exact and ties are frequent.
class Numbers {
 public:
  // By default Pick(9) gives 0 to 8, and the result runs from -2 to 2. The upper end is 2 for any
  // lowest value.
  float Next(int lowest = -4) { return static_cast<float>(lowest + Pick(5 - lowest)) / 2; }
  int Pick(int count) { return static_cast<int>(random_() % static_cast<uint32_t>(count)); }
  template <typename Array>
  void Fill(Array& values, int lowest = -4) {
    for (float& value : values) value = Next(lowest);
  }

  Vertex NextVertex() {
    // Kill distances run from -4 to 2 and are negative in 8 of 13 cases, so whole primitives get
    // killed often enough. One size in 16 is NaN.
    Vertex vertex{.kill = Next(-8), .size = Pick(16) ? Next(-2) : NAN};
    Fill(vertex.value);
    Fill(vertex.position);
    Fill(vertex.planes, -2);
    if (!Pick(24)) vertex.position[static_cast<size_t>(Pick(4))] = NAN;
    return vertex;
  }

  SystemConstants NextConstants() {
    SystemConstants constants;
    for (auto& plane : constants.br_user_clip_planes) Fill(plane);
    Fill(constants.br_ndc_offset);
    // Starts at zero, a diameter that has to drop the sprite.
    Fill(constants.br_point_constant_diameter, 0);
    // Powers of two keep the divisions exact, and the negative one covers a flipped axis.
    constants.br_ndc_scale = {2, -0.5f, 4};
    constants.br_point_screen_diameter_to_ndc_radius = {0.5f, 2};
    return constants;
  }

 private:
  // The fixed seed repeats the same cases in each run.
  std::mt19937 random_{1};
};

void SetVertex(compat::ShaderRunner& runner, GeometryShaderKey key, int lane, uint32_t index,
               const Vertex& vertex) {
  using Register = compat::ShaderRunner::Register;
  runner.SetInput(lane, "TEXCOORD", 1, std::bit_cast<Register>(vertex.value), index);
  runner.SetInput(lane, "SV_Position", 0, std::bit_cast<Register>(vertex.position), index);
  runner.SetInput(lane, "BRPSIZE", 0, {std::bit_cast<uint32_t>(vertex.size)}, index);
  // After two interpolators and the position.
  for (uint32_t i = 0; i < uint32_t{key.user_clip_plane_count} + key.has_vertex_kill_distance;
       ++i) {
    *runner.Input(::dxbc::OperandType::kInput, 3 + i / 4, i % 4, lane, index) =
        std::bit_cast<uint32_t>(i < key.user_clip_plane_count ? vertex.planes[i] : vertex.kill);
  }
}

void ExpectEmitted(const compat::ShaderRunner& runner, GeometryShaderKey key, int lane,
                   const std::vector<Vertex>& expected) {
  // A dropped primitive has an empty list and must emit nothing. The assertion also keeps the loop
  // from asking for vertices that were not emitted.
  ASSERT_EQ(runner.EmittedVertexCount(lane), expected.size());
  for (uint32_t i = 0; i < expected.size(); ++i) {
    const auto output = [&](const char* name, uint32_t index) {
      return std::bit_cast<Vector>(runner.EmittedOutput(lane, i, name, index));
    };
    EXPECT_EQ(output("TEXCOORD", 1), expected[i].value);
    EXPECT_EQ(output("SV_Position", 0), expected[i].position);
    for (uint32_t axis = 0; key.has_point_coordinates && axis < 2; ++axis) {
      EXPECT_EQ(output("BRSPRITETEXCOORD", 0)[axis], expected[i].sprite[axis]);
    }
    for (uint32_t p = 0; !key.user_clip_plane_cull && p < key.user_clip_plane_count; ++p) {
      EXPECT_EQ(output("SV_ClipDistance", p / 4)[p % 4], expected[i].planes[p]);
    }
  }
}

TEST(GeometryShader, TheVerticesEqualTheModelInEveryMode) {
  constexpr int kLanes = compat::ShaderRunner::kLaneCount;
  Numbers numbers;
  int kept = 0, dropped = 0;
  ForEachKey(2, [&](GeometryShaderKey key) {
    compat::ShaderRunner runner(Generate(key));
    ASSERT_EQ(runner.error(), "");
    const SystemConstants constants = numbers.NextConstants();
    runner.SetConstants(0, {&constants.br_flags, sizeof constants / sizeof(uint32_t)});
    std::vector<Vertex> expected[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) {
      std::vector<Vertex> in(key.type == kPointList ? 1 : key.type == kQuadList ? 4 : 3);
      for (uint32_t i = 0; i < in.size(); ++i) {
        SetVertex(runner, key, lane, i, in[i] = numbers.NextVertex());
      }
      expected[lane] = Model(key, constants).Expand(in);
      ++(expected[lane].empty() ? dropped : kept);
    }
    runner.Run((1u << kLanes) - 1);
    for (int lane = 0; lane < kLanes; ++lane) ExpectEmitted(runner, key, lane, expected[lane]);
  });
  // Both outcomes have to be frequent, or the comparison could pass with little but empty lists.
  EXPECT_GT(kept, 5000);
  EXPECT_GT(dropped, 5000);
}

// Between translated shaders, in pipelines of the cache.
TEST(GeometryShader, EachTypeDrawsItsRectangleAndIsClipped) {
  using xenos::PrimitiveType;
  const struct {
    PrimitiveType primitive;
    CacheFixture::DrawCall call;
  } kCases[] = {
      {PrimitiveType::kPointList, {D3D_PRIMITIVE_TOPOLOGY_POINTLIST, {5}}},
      {PrimitiveType::kRectangleList, {D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST, {0, 1, 2}}},
      {PrimitiveType::kQuadList, {D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ, {0, 1, 2, 3}}},
  };
  CacheFixture f;
  // Four corners in a circle. The rectangle list uses the first three, with the right angle at 1,
  // so its fourth vertex has to come out as (-0.5, -0.25), the same as constant 3.
  f.float_constants[0] = {-0.5f, 0.25f, 0, 1};
  f.float_constants[1] = {0.5f, 0.25f, 0, 1};
  f.float_constants[2] = {0.5f, -0.25f, 0, 1};
  f.float_constants[3] = {-0.5f, -0.25f, 0, 1};
  f.float_constants[5] = {0, 0, 0, 1};
  // Radii of 32 / 64 = 0.5 and 16 / 64 = 0.25 around the origin give the point the same rectangle.
  f.system_constants.br_point_constant_diameter = {32, 16};
  f.system_constants.br_point_screen_diameter_to_ndc_radius = {1.0f / 64, 1.0f / 64};
  f.system_constants.br_user_clip_planes[0] = {-1, 0, 0, 0.25f};
  for (const auto& test : kCases) {
    for (const uint32_t planes : {0u, 1u}) {
      SCOPED_TRACE(static_cast<int>(test.primitive));
      f.registers.Set(reg::ClipControl{.user_planes = planes, .point_clip_mode = 2});
      const Pipeline* pipeline = f.cache->ConfigurePipeline(
          f.Request(TestVertexShader(), TestPixelShader(), test.primitive));
      ASSERT_TRUE(pipeline && pipeline->state);
      std::vector<uint32_t> expected(f.kSize * f.kSize);
      // On 64 pixels, x from -0.5 to 0.5 covers columns 16 to 48. The plane keeps 0.25 - x >= 0,
      // which ends at column 40 and leaves 24 of the 32.
      for (uint32_t y = 24; y < 40; ++y)
        std::fill_n(&expected[y * f.kSize + 16], planes ? 24 : 32, ~0u);
      EXPECT_TRUE(f.Draw(pipeline->state, test.call) == expected);
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
