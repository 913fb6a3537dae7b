/*
 * Checks the estimated rows against numbers worked out by hand and against triangles drawn by a
 * D3D12 device. The fixture puts vertices of four floats into guest memory, and a small assembled
 * shader fetches one by its index and exports its parts, so a test sets y, w, point size and kill
 * directly. Registers keep their values within a test and later expectations build on earlier
 * writes, so the order of the statements matters.
 */
#include <orvane/graphics/util/draw_extent_estimator.h>

#include <orvane/core/cvar.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/primitives/testing/draw_test.h"
#include "testing/d3d12_device/test_shaders.h"

namespace orvane::graphics {
namespace {

using namespace ucode;
using enum xenos::PrimitiveType;

constexpr uint32_t kUnclipped = 1 << 16;
constexpr uint32_t kScaleAndOffsetY = 0b1100;

// The fields are 15 bits wide in two's complement, so -50 becomes 0x7FCE. Bit 31 stays clear.
constexpr uint32_t Pair(int32_t x, int32_t y) {
  return (x & 0x7FFF) | (y & 0x7FFF) << 16;
}

class DrawExtentEstimatorTest : public DrawTest {
 protected:
  // The shader loads these floats into r1 in this order, and the swizzles in Exporting rely on it.
  struct Vertex {
    float y = 0;
    float w = 1;
    float point_size = 0;
    float kill = 0;
  };
  static constexpr uint32_t kVertices = kBlock + 0x10000;

  DrawExtentEstimatorTest() {
    registers_.Set(reg::PA_SC_WINDOW_SCISSOR_BR, Pair(8192, 8192));
    registers_.Set(reg::PA_SC_SCREEN_SCISSOR_BR, Pair(8192, 8192));
    // A limit of 0 would turn every index into vertex 0.
    registers_.Set(reg::VGT_MAX_VTX_INDX, 0xFFFFFF);
    registers_.Set(reg::PA_SU_VTX_CNTL, 1);
    registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0, kVertices | 3);
    registers_.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 1, 0x1000 << 2);
  }

  void SetViewport(float scale, float offset) {
    registers_.Set(reg::PA_CL_VTE_CNTL, kScaleAndOffsetY);
    registers_.SetFloat(reg::PA_CL_VPORT_YSCALE, scale);
    registers_.SetFloat(reg::PA_CL_VPORT_YOFFSET, offset);
  }
  static void SetVertices(const std::vector<Vertex>& vertices) {
    std::ranges::copy(vertices, reinterpret_cast<Vertex*>(Physical(kVertices)));
  }
  // Goes around EstimateMaxY, so the scissor and the flags have no say in the result.
  uint32_t Rows() { return estimator_.EstimateVertexMaxY(shader_); }

  static std::vector<uint32_t> Exporting(const char* position, const char* point_outputs) {
    // From r1, the position gets (y, y, y, w) and the point outputs (size, size, kill, kill). The
    // arguments choose which components are written: "__z" exports kill but no size.
    return Program({Exec({VertexFetch(R(1), R(0, "x"), 0)}), Alloc(AllocKind::kPosition),
                    ExecEnd({Move(Position(position), R(1, "xxxy")),
                             Move(PointOutputs(point_outputs), R(1, "zzww"))})});
  }

  AssembledShader shader_{ShaderType::kVertex, Exporting("xyzw", "__z")};
  DrawExtentEstimator estimator_{registers_, *memory_, &trace_};
};

TEST_F(DrawExtentEstimatorTest, ClippedDrawsEndAtViewportOrScissor) {
  const auto rows = [&] { return estimator_.EstimateMaxY(true, shader_); };
  registers_.Set(reg::PA_SU_VTX_CNTL, 0);
  // Neither scale nor offset is enabled, so the end is 0.5 + 0 + 1 = 1.5, cut to 1.
  EXPECT_EQ(rows(), 1u);
  SetViewport(-100, NAN);
  EXPECT_EQ(rows(), 0u);
  SetViewport(-100, 100.5f);
  EXPECT_EQ(rows(), 201u);
  registers_.Set(reg::PA_SC_WINDOW_OFFSET, Pair(0, -50));
  registers_.Set(reg::PA_SU_SC_MODE_CNTL, 1 << 16);
  // The vertices move by -50 and a half: -49.5 + 100.5 + 100 = 151.
  EXPECT_EQ(rows(), 151u);
  // The offset moves the scissor as well: 150 - 50 = 100, and 40 - 50 = -10, which counts as 0.
  for (const auto& [scissor, expected] : {std::pair(150, 100u), {40, 0}}) {
    registers_.Set(reg::PA_SC_WINDOW_SCISSOR_BR, Pair(8192, scissor));
    EXPECT_EQ(rows(), expected);
  }
  registers_.Set(reg::PA_SC_WINDOW_SCISSOR_TL, 1u << 31);
  EXPECT_EQ(rows(), 40u);
  registers_.Set(reg::PA_SC_SCREEN_SCISSOR_BR, Pair(8192, 30));
  EXPECT_EQ(rows(), 30u);
}

TEST_F(DrawExtentEstimatorTest, RunsTheShaderOnlyWhenAllowed) {
  const struct {
    bool is_tried;
    const char *on_cpu, *with_scissor;
    uint32_t scissor, rows;
  } cases[] = {
      {true, "true", "false", Pair(8192, 8192), 100},
      {false, "true", "true", Pair(8192, 8192), 8192},
      {true, "true", "false", Pair(1280, 720), 720},
      {true, "true", "false", Pair(1280, 8192), 8192},
      {true, "true", "true", Pair(1280, 720), 100},
      {true, "true", "true", Pair(1280, 50), 50},
      {true, "false", "false", Pair(8192, 8192), 8192},
  };
  Set({.count = 1});
  SetVertices({{100}});
  registers_.Set(reg::PA_CL_CLIP_CNTL, kUnclipped);
  for (const auto& test : cases) {
    // The flags outlive a case, so each one sets both. The last leaves them at their defaults.
    cvar::SetFlagByName("execute_unclipped_draw_vs_on_cpu", test.on_cpu);
    cvar::SetFlagByName("execute_unclipped_draw_vs_on_cpu_with_scissor", test.with_scissor);
    registers_.Set(reg::PA_SC_WINDOW_SCISSOR_BR, test.scissor);
    EXPECT_EQ(estimator_.EstimateMaxY(test.is_tried, shader_), test.rows) << &test - cases;
  }
}

TEST_F(DrawExtentEstimatorTest, FindsTheLowestVertexThatIsDrawn) {
  const struct {
    int line;
    Draw draw;
    uint32_t rows;
  } cases[] = {
      {__LINE__, {.count = 0}, 0},
      {__LINE__, {.count = 3}, 30},
      {__LINE__, {.indices = {0, 1}, .endian = 2}, 20},
      {__LINE__, {.indices = {0xFF000001}, .index_size = 4, .endian = 3}, 20},
      {__LINE__, {.indices = {2, 1}, .reset_index = 2}, 20},
      {__LINE__, {.indices = {3}}, 0},
      {__LINE__, {.indices = {4, 5}}, 50},
      {__LINE__, {.indices = {3}, .count = 2}, 10},
      {__LINE__, {.indices = {3, 3, 3}, .base = 0x3FFFFFFE}, 10},
      {__LINE__, {.count = 3, .source = 1}, 8192},
      {__LINE__, {.count = 3, .tessellation_mode = 0}, 8192},
  };
  // Divided by w, the first three are at 10, 20 and 30. The fourth is killed, the fifth isn't
  // despite its -0.0, and the last gives 0 / 0, which doesn't count.
  SetVertices({{10}, {40, 2}, {30}, {.y = 99, .kill = 1}, {.y = 50, .kill = -0.0f}, {0, 0}});
  // The one index before the end of memory.
  *reinterpret_cast<uint16_t*>(Physical(0x1FFFFFFE)) = 0x0300;
  for (const auto& test : cases) {
    Set(test.draw);
    EXPECT_EQ(Rows(), test.rows) << test.line;
  }
  Set({.count = 3});
  registers_.Set(reg::VGT_INDX_OFFSET, 2);
  // Positions 0 to 2 become vertices 2, 3 and 4. With the maximum at 1 they all become vertex 1,
  // at 40 / 2.
  EXPECT_EQ(Rows(), 50u);
  registers_.Set(reg::VGT_MAX_VTX_INDX, 1);
  EXPECT_EQ(Rows(), 20u);

  const AssembledShader without_w(ShaderType::kVertex, Exporting("xyz", "__z"));
  // Without an exported w the division can't be done, so no vertex counts. Once bit 8 says that y
  // is divided already, the 40 of vertex 1 is taken as it is.
  EXPECT_EQ(estimator_.EstimateVertexMaxY(without_w), 0u);
  registers_.Set(reg::PA_CL_VTE_CNTL, 1 << 8);
  EXPECT_EQ(estimator_.EstimateVertexMaxY(without_w), 40u);
  const AssembledShader sampling(ShaderType::kVertex,
                                 {ExecEnd({TextureFetch(R(1), R(0, "xy"), 0)})});
  EXPECT_EQ(estimator_.EstimateVertexMaxY(sampling), 8192u);
}

TEST_F(DrawExtentEstimatorTest, CountsPixelCentersSamplesAndPointSizes) {
  Set({.count = 1});
  SetVertices({{.y = 1, .point_size = 30}});
  SetViewport(360, 360);
  EXPECT_EQ(Rows(), 720u);
  registers_.Set(reg::PA_SU_VTX_CNTL, 0);
  EXPECT_EQ(Rows(), 720u);
  registers_.Set(reg::RB_SURFACE_INFO, 2 << 16);
  // The edge is at 720.5, exactly on the center of row 720, which counts only with several
  // samples.
  EXPECT_EQ(Rows(), 721u);

  Set({.type = kPointList, .count = 1});
  registers_.Set(reg::PA_SU_POINT_SIZE, 4 * 16);
  // A height of 64 eighths is a diameter of 8, so the radius moves the edge down by 4.
  EXPECT_EQ(Rows(), 725u);
  const AssembledShader sized(ShaderType::kVertex, Exporting("xyzw", "x"));
  for (const auto& [least, most, rows] :
       {std::array<uint32_t, 3>{0, 100, 736}, {0, 20, 731}, {40, 100, 741}}) {
    // The diameter of 30 is kept, cut to 20 or raised to 40, for a radius of 15, 10 or 20.
    registers_.Set(reg::PA_SU_POINT_MINMAX, least * 8 | most * 8 << 16);
    EXPECT_EQ(estimator_.EstimateVertexMaxY(sized), rows);
  }
}

TEST_F(DrawExtentEstimatorTest, IsNeverBelowWhatTheDeviceDraws) {
  constexpr uint32_t kSize = 64;
  d3d12::TestDevice device(1);
  const d3d12::Shader vertex_shader = d3d12::VertexShader(), pixel_shader = d3d12::ColorShader();
  device.SetConstants(d3d12::Floats({kSize, kSize}));
  std::mt19937 random(1);
  int exact = 0;
  Set({.type = kTriangleList, .count = 3});
  for (int round = 0; round < 400; ++round) {
    const bool centers_at_halves = round % 2;
    // Many end on or just beside the middle of a row, with an edge along it.
    const auto place = [&] {
      // Odd multiples of 1/512 lie between two 256ths and so put the rounding to the test.
      return static_cast<float>(random() % 110) / 2 +
             static_cast<float>(int(random() % 5) - 2) / 512;
    };
    const float first = place(), ys[] = {first, round % 3 ? first : place(), place()};
    std::vector<d3d12::TestVertex> corners;
    for (const float y : ys) {
      // D3D12 has its pixel centers at halves, so the half pixel that the estimator adds for
      // centers at integers is added here by hand.
      corners.push_back({.x = corners.size() * 30.0f,
                         .y = y + (centers_at_halves ? 0 : 0.5f),
                         .value = {1, 1, 1, 1}});
    }
    const d3d12::Resource buffer = d3d12::CreateVertices(device, corners);
    d3d12::Canvas canvas(device, kSize, kSize);
    canvas.Draw({.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3});
    std::vector<uint32_t> pixels = canvas.Pixels();
    while (!pixels.empty() && pixels.back() != 0xFFFFFFFF) pixels.pop_back();
    const size_t drawn_rows = (pixels.size() + kSize - 1) / kSize;

    SetVertices({{ys[0]}, {ys[1]}, {ys[2]}});
    registers_.Set(reg::PA_SU_VTX_CNTL, centers_at_halves);
    ASSERT_GE(Rows(), drawn_rows) << ys[0] << ", " << ys[1] << ", " << ys[2];
    exact += Rows() == drawn_rows;
  }
  // Estimates that are too high pass the check above, so this makes sure that many are exact.
  EXPECT_GT(exact, 100);
}

}  // namespace
}  // namespace orvane::graphics
