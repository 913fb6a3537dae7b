// The six pictures of a cube map are filtered as one surface.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using Vector = std::array<double, 3>;

// Compares the device's linear filtering of a cube map with a model on the CPU that works in
// double. Random bytes fill the six faces and are uploaded unchanged, so Cube and the device read
// the same texels. For each pixel the shader and Cube::Sample work out the same direction, one
// from the constants and the other from start and kStep, and the two colours may differ only by a
// small tolerance.
constexpr uint32_t kCanvasSize = 64;
constexpr int kFaceSize = 8;

double Dot(const Vector& a, const Vector& b) {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// Where a face lies on the cube between -1 and 1, and where its picture's right and lower side are.
struct Face {
  Vector normal;
  Vector right;
  Vector down;

  // Two units are the width of the face.
  Vector Point(double x, double y) const {
    Vector point;
    for (int i = 0; i < 3; ++i) point[i] = normal[i] + right[i] * x + down[i] * y;
    return point;
  }
  Vector Center(int x, int y) const {
    // The first center is at -0.875 and the last at 0.875. An x of -1 or 8 is allowed too and
    // gives -1.125 or 1.125, in the plane of the face but beside it, which Neighbour relies on.
    return Point((2 * x + 1.0) / kFaceSize - 1, (2 * y + 1.0) / kFaceSize - 1);
  }
};
// The order is that of the array slices of a cube map, +X, -X, +Y, -Y, +Z, -Z, since the same
// index picks the picture that is uploaded.
const Face kFaces[6] = {
    {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
    {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
    {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}},
};

using Texel = std::array<double, 4>;

struct Cube {
  std::vector<uint8_t> faces[6];

  Texel At(int face, int x, int y) const {
    Texel texel;
    for (int i = 0; i < 4; ++i) texel[i] = faces[face][(y * kFaceSize + x) * 4 + i] / 255.0;
    return texel;
  }

  // Beside a face, the texel of another one that lies nearest.
  Texel Neighbour(int face, int x, int y) const {
    const auto is_inside = [](int number) { return number >= 0 && number < kFaceSize; };
    if (is_inside(x) && is_inside(y)) return At(face, x, y);
    // For face 0 and x = 8 this is (1, y, -1.125). The nearest center is (0.875, y, -1) on face 5,
    // the texel just across the edge.
    const Vector wanted = kFaces[face].Center(x, y);
    double nearest = std::numeric_limits<double>::max();
    Texel found{};
    for (int i = 0; i < 6 * kFaceSize * kFaceSize; ++i) {
      const int other = i / (kFaceSize * kFaceSize);
      const int column = i % kFaceSize;
      const int row = i / kFaceSize % kFaceSize;
      if (other == face) continue;
      Vector way = kFaces[other].Center(column, row);
      for (int j = 0; j < 3; ++j) way[j] -= wanted[j];
      if (Dot(way, way) < nearest) {
        nearest = Dot(way, way);
        found = At(other, column, row);
      }
    }
    return found;
  }

  Texel Sample(const Vector& direction) const {
    int face = 0;
    for (int i = 1; i < 6; ++i) {
      // The face with the largest share of the direction is hit. On a tie the earlier one stays,
      // which gives the same colour because both faces blend the same texels on their common edge.
      if (Dot(direction, kFaces[i].normal) > Dot(direction, kFaces[face].normal)) face = i;
    }
    const double major = Dot(direction, kFaces[face].normal);
    // Dividing by major puts the hit on the face, whatever the direction's length. Texel centers
    // become whole numbers: the left edge is -0.5, the middle 3.5 and the right edge 7.5.
    const double x = (Dot(direction, kFaces[face].right) / major + 1) / 2 * kFaceSize - 0.5;
    const double y = (Dot(direction, kFaces[face].down) / major + 1) / 2 * kFaceSize - 0.5;
    // Rounding down matters for negative places: -0.3 has to give column -1, which a plain cast
    // would turn into 0.
    const int left = static_cast<int>(std::floor(x));
    const int top = static_cast<int>(std::floor(y));
    Texel texels[4];
    int missing = -1;
    for (int i = 0; i < 4; ++i) {
      const int column = left + i % 2;
      const int row = top + i / 2;
      // Beyond two edges at once there is no texel. This holds for at most one of the four, as
      // only one of two columns and one of two rows can lie outside.
      if ((column < 0 || column >= kFaceSize) && (row < 0 || row >= kFaceSize)) {
        missing = i;
      } else {
        texels[i] = Neighbour(face, column, row);
      }
    }
    // Three texels meet at a corner; their mean stands for a fourth.
    if (missing >= 0) {
      for (int j = 0; j < 4; ++j) {
        double sum = 0;
        for (int i = 0; i < 4; ++i) sum += i == missing ? 0 : texels[i][j];
        texels[missing][j] = sum / 3;
      }
    }
    Texel result;
    for (int j = 0; j < 4; ++j) {
      result[j] = std::lerp(std::lerp(texels[0][j], texels[1][j], x - left),
                            std::lerp(texels[2][j], texels[3][j], x - left), y - top);
    }
    return result;
  }
};

// Directions change evenly over the picture.
Shader CubeShader() {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants("constants", 0);
  // Not read here, but it keeps the next constants in their places: the test fills the first four
  // floats with the canvas size and zeros.
  constants.Add<float>("size", 4);
  const Float start = constants.Add<float>("start", 4);
  const Float right = constants.Add<float>("right", 4);
  const Float down = constants.Add<float>("down", 4);
  const Texture<float> texture =
      shader.Resource<float>("texture", dxbc::ResourceDimension::kTextureCube, 0);
  const Sampler sampler = shader.Sampler("sampler", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  const Float direction =
      start("xyz") + right("xyz") * position("xxx") + down("xyz") * position("yyy");
  color = texture.Sample(sampler, direction);
  return shader.Finish();
}

// Eight pictures, each with a corner of the cube in the middle.
TEST(CubeMaps, AreFilteredAcrossEdgesAndCorners) {
  TestDevice device;
  D3D12_RESOURCE_DESC description =
      TextureDescription(kFaceSize, kFaceSize, DXGI_FORMAT_R8G8B8A8_UNORM);
  description.DepthOrArraySize = 6;
  const Resource texture = device.Create(description);
  std::mt19937 random(8);
  Cube cube;
  for (uint32_t i = 0; i < 6; ++i) {
    cube.faces[i].resize(kFaceSize * kFaceSize * 4);
    for (uint8_t& value : cube.faces[i]) value = static_cast<uint8_t>(random());
    device.Upload(texture.Get(), i, cube.faces[i]);
  }
  D3D12_SHADER_RESOURCE_VIEW_DESC view{};
  view.Format = description.Format;
  view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE;
  view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
  view.TextureCube.MipLevels = 1;
  device->CreateShaderResourceView(texture.Get(), &view, device.ShaderView(0));
  device.SetSampler(
      0, SamplerDescription(D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP));

  // Twice as long as the canvas on both sides, so that one triangle covers all pixels.
  const Resource vertices =
      CreateVertices(device, {{0, 0}, {2 * kCanvasSize, 0}, {0, 2 * kCanvasSize}});
  const Shader vertex_shader = VertexShader();
  const Shader pixel_shader = CubeShader();
  for (int corner = 0; corner < 8; ++corner) {
    // The bits choose the signs: corner 5 is (1, -1, 1).
    const Vector middle = {corner & 1 ? 1.0 : -1.0, corner & 2 ? 1.0 : -1.0,
                           corner & 4 ? 1.0 : -1.0};
    // Half a unit to every side, in x and y.
    constexpr float kStep = 1.0f / kCanvasSize;
    const Vector start = {middle[0] - 0.5, middle[1] - 0.5, middle[2]};
    device.SetConstants(Floats({kCanvasSize, kCanvasSize, 0, 0, static_cast<float>(start[0]),
                                static_cast<float>(start[1]), static_cast<float>(start[2]), 0,
                                kStep, 0, 0, 0, 0, kStep, 0, 0}));
    Canvas canvas(device, kCanvasSize, kCanvasSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
    canvas.Draw({.vertex = vertex_shader, .pixel = pixel_shader, .vertex_count = 3});
    const std::vector<uint32_t> pixels = canvas.Pixels();
    int wrong = 0;
    for (uint32_t i = 0; i < kCanvasSize * kCanvasSize; ++i) {
      const double x = i % kCanvasSize + 0.5;
      const double y = i / kCanvasSize + 0.5;
      const Texel expected = cube.Sample({start[0] + x * kStep, start[1] + y * kStep, start[2]});
      for (int j = 0; j < 4; ++j) {
        // Rounding a place to 1/256 moves it by up to 1/512 in x and in y, so a component can be
        // off by about 1/256, which the limit of 1/200 allows.
        const float value = std::bit_cast<float>(pixels[i * 4 + j]);
        // Places between texels are rounded to 1/256 of one.
        if (std::abs(value - expected[j]) > 1.0 / 200 && ++wrong < 4) {
          ADD_FAILURE() << "corner " << corner << " at " << x << ", " << y << " component " << j
                        << ": " << value << " instead of " << expected[j];
        }
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
