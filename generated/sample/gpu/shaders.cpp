/*
 * Assembles the shaders of the frame from short lists of instructions. A vertex shader is a chain
 * of steps that work on the point in register kPoint and the value in kValue; VertexShader then
 * adds the common ending, which exports the angles to the draw's mark before the position and the
 * value. Steps share registers: Turn overwrites 3 to 5, so what must outlast it has to lie
 * elsewhere, as the ring's angle does in 6.
 */
#include "gpu/shaders.h"

#include <string>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace sample {
namespace {

using namespace orvane::graphics;         // NOLINT: the file is about it
using namespace orvane::graphics::ucode;  // NOLINT
using enum AluVectorOpcode;

using Code = std::vector<Instruction>;

// What the steps of a vertex shader work on.
constexpr uint32_t kPoint = 1, kValue = 2;

Code operator+(Code first, const Code& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// As a destination.
Register Only(uint32_t index, char component) {
  // The mask keeps a component in its own place: 'z' gives "__z".
  return R(index, std::string(std::string_view("xyzw").find(component), '_') + component);
}

Code FetchVertex() {
  constexpr uint32_t kStride = sizeof(cmd::Vertex) / 4;
  return {
      VertexFetch(R(kPoint), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = kStride}),
      VertexFetch(R(kValue), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = kStride, .offset = 4})};
}

// Turns the point in the plane of two axes, from the second towards the first.
Code Turn(const char* first, const char* second, const Register& angle) {
  // All products are taken before the point changes, since each sum needs both old components. By
  // a quarter turn, first = 0 and second = 1 become 1 and 0.
  return {Alu(Scalar(AluScalarOpcode::kSin, R(3, "x"), angle)),
          Alu(Scalar(AluScalarOpcode::kCos, R(3, "_y"), angle)),
          Alu(Vector(kMul, R(4), R(kPoint), R(3, "y"))),
          Alu(Vector(kMul, R(5), R(kPoint), R(3, "x"))),
          Alu(Vector(kAdd, Only(kPoint, *first), R(4, first), R(5, second))),
          Alu(Vector(kAdd, Only(kPoint, *second), R(4, second), -R(5, first)))};
}

// From the die's space to the screen.
Code TurnAndProject() {
  Code code = Turn("x", "z", C(kAngles, "x")) + Turn("y", "z", C(kAngles, "y"));
  // The rows gather in register 4, as each needs the whole point that kPoint still holds.
  for (uint32_t row = 0; row < 4; ++row) {
    code.push_back(Alu(Vector(kDot4, Only(4, "xyzw"[row]), R(kPoint), C(kProjection + row))));
  }
  return code + Code{Move(R(kPoint), R(4))};
}

cmd::Words VertexShader(const Code& steps) {
  // Register 3 is loaded after the steps because Turn overwrites it. The address is number * (0,
  // 1, 0, 0) + kMarkStream, so draw 3 writes to index 3.
  return Program({
      Exec(steps + Code{Move(R(3), C(kMarkNumber))}),
      Alloc(AllocKind::kMemExport),
      Exec({Alu(Vector(kMad, ExportAddress(), R(3, "x"), C(kMarkStep), C(kMarkStream))),
            Move(ExportData(0), C(kAngles))}),
      Alloc(AllocKind::kPosition),
      Exec({Move(Position(), R(kPoint))}),
      Alloc(AllocKind::kInterpolators),
      ExecEnd({Move(Interpolator(0), R(kValue))}),
  });
}

cmd::Words PixelShader(const Code& steps, const Instruction& output) {
  return Program({Exec(steps), Alloc(AllocKind::kInterpolators), ExecEnd({output})});
}

}  // namespace

cmd::Words FlatShader() {
  return VertexShader(FetchVertex());
}

cmd::Words SpinningShader() {
  return VertexShader(FetchVertex() + Turn("x", "y", C(kAngles, "x")));
}

cmd::Words DieShader() {
  return VertexShader(FetchVertex() + TurnAndProject());
}

// Register 0 has the number of the patch, how far along it the vertex lies, and how far across.
cmd::Words RingShader() {
  // The angle is (patch + way along) * kRingShape.x: halfway along patch 1 of four, 1.5 * 90 = 135
  // degrees. The "xxxy" of kMarkStep serves as the point (0, 0, 0, 1).
  const Code on_x_axis = {
      Alu(Vector(kAdd, R(6, "x"), R(0, "x"), R(0, "y"))),
      Alu(Vector(kMul, R(6, "x"), R(6, "x"), C(kRingShape, "x"))),
      Move(R(kPoint), C(kMarkStep, "xxxy")),
      Alu(Vector(kMad, R(kPoint, "x"), R(0, "z"), C(kRingShape, "y"), C(kRingShape, "z"))),
      Alu(Vector(kMad, R(kValue), R(0, "z"), C(kRingColorChange), C(kRingInnerColor)))};
  return VertexShader(on_x_axis + Turn("x", "z", R(6, "x")) + TurnAndProject());
}

cmd::Words ShadedTextureShader() {
  return PixelShader({TextureFetch(R(1), R(0, "xy"), kTextureSlot)},
                     Alu(Vector(kMul, Color(0), R(1), R(0, "z"))));
}

// The square of 1 - (distance from the centre / radius)^2.
cmd::Words FireflyShader() {
  // The radius is half a side. At a distance of 0.25, 1 - 4 * 0.0625 = 0.75, squared 0.5625.
  // Saturating must come before the square, or the -1 of a corner would turn into full brightness.
  return PixelShader(
      {Alu(Vector(kAdd, R(1), Abs(R(1, "zw")), C(kFireflyShape, "x"))),
       Alu(Vector(kDot2Add, R(1), R(1, "xy"), R(1, "xy"), C(kFireflyShape, "w"))),
       Alu(Vector(kMad, R(1), R(1), C(kFireflyShape, "y"), C(kFireflyShape, "z")).Saturate()),
       Alu(Vector(kMul, R(1), R(1), R(1)))},
      Alu(Vector(kMul, Color(0), R(0), R(1))));
}

}  // namespace sample
