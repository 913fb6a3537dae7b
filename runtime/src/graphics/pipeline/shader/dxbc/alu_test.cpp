// The code that single instructions become. What it computes is compared with the interpreter's
// results elsewhere.
#include "../testing/guest_shader_runner.h"
#include "../testing/microcode_assembler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the instructions read better.
using testing::ElementsAreArray;
using V = AluVectorOpcode;
using S = AluScalarOpcode;

// Behind the guest's r0 to r2 come its position and point outputs, the vector result in r5, in r6
// the scalar result, the program counter, the predicate and the address register, the loop index in
// r7 and scratch space from r11 up.
std::vector<std::string> GetCode(const Instruction& instruction) {
  const Instruction use_r2 = Alu(Vector(V::kAdd, R(0, "x"), R(2), R(2)));
  AssembledShader shader(ShaderType::kVertex, {Exec({instruction}), ExecEnd(), ExecEnd({use_r2})});
  std::vector<std::string> code = VertexShaderRunner(shader, {.interpolator_mask = 0b1000}).code();
  const auto first = std::find(code.begin(), code.end(), "switch r6.y") + 2;
  const auto last = std::find(first, code.end(), "mov r6.y, l(-1)");
  return {first, last};
}

TEST(ShaderArithmetic, Code) {
  const struct {
    int line;
    Instruction instruction;
    std::vector<std::string> code;
  } kCases[] = {
      // Only where a factor can be 0 and the other one anything.
      {__LINE__, Alu(Vector(V::kMul, R(0), R(1), R(1))), {"mul r5, r1, r1", "mov r0, r5"}},
      {__LINE__,
       Alu(Vector(V::kMul, R(0), R(1), R(1, "xywz"))),
       {"mul r5, r1, r1.xywz", "min r11.zw, |r1.zw|, |r1.wz|", "eq r11.zw, r11.zw, l(0.0)",
        "movc r5.zw, r11.zw, l(0), r5.zw", "mov r0, r5"}},
      {__LINE__,
       Alu(Vector(V::kMul, R(0, "x"), R(1), -R(1))),
       {"mul r5.x, r1.x, -r1.x", "min r11.x, |r1.x|, |r1.x|", "eq r11.x, r11.x, l(0.0)",
        "movc r5.x, r11.x, l(0), r5.x", "mov r0.x, r5.x"}},
      {__LINE__,
       Alu(Vector(V::kMax, R(0, "_y"), R(1), R(1))),
       {"mov r5.y, r1.y", "mov r0.y, r5.y"}},
      {__LINE__,
       Alu(Vector(V::kMax, R(0), R(1), R(1, "xywz"))),
       {"ge r5.zw, r1.zw, r1.wz", "movc r5.zw, r5.zw, r1.zw, r1.wz", "mov r5.xy, r1.xy",
        "mov r0, r5"}},
      {__LINE__,
       Alu(Vector(V::kSetGreater, R(0, "xy"), R(1), R(2))),
       {"lt r5.xy, r2.xy, r1.xy", "and r5.xy, r5.xy, l(0x3F800000)", "mov r0.xy, r5.xy"}},
      {__LINE__,
       Alu(Vector(V::kMax4, R(0, "xy"), R(1, "zxzx"))),
       {"max r5.x, r1.x, r1.z", "mov r0.xy, r5.xx"}},
      {__LINE__, Alu(Vector(V::kMax4, R(0, "x"), R(1, "y"))), {"mov r5.x, r1.y", "mov r0.x, r5.x"}},
      {__LINE__,
       Alu(Vector(V::kPredicateGreaterPush, R(0, ""), R(1), R(2))),
       {"eq r5.y, r1.w, l(0.0)", "lt r5.w, l(0.0), r2.w", "and r6.z, r5.y, r5.w"}},
      // No pixel, nothing to kill.
      {__LINE__,
       Alu(Scalar(S::kKillOne, R(0, "x"), R(1, "y"))),
       {"eq r6.x, r1.y, l(1.0)", "and r6.x, r6.x, l(0x3F800000)", "mov r0.x, r6.x"}},
      {__LINE__, Alu(Scalar(S::kMul, R(0, ""), R(1, "x"))), {"mul r6.x, r1.x, r1.x"}},
      {__LINE__, Alu(Scalar(S::kRetainPrevious, R(0, "x"))), {"mov r0.x, r6.x"}},
      {__LINE__, Alu(Vector(V::kMul, R(0, ""), R(1), R(2))), {}},

      // Results. Constants are never clamped.
      {__LINE__,
       Alu(Vector(V::kAdd, Interpolator(3, "x01w"), R(1), R(2)).Saturate()),
       {"add r5.xw, r1.xw, r2.xw", "mov_sat o0.xw, r5.xw", "mov o0.yz, l(0, 1.0)"}},
      {__LINE__, Alu(Vector(V::kFloor, Interpolator(2), R(1))), {"round_ni r5, r1"}},
      {__LINE__,
       Alu(Vector(V::kFloor, PointOutputs("x"), R(1))),
       {"round_ni r5.x, r1.x", "mov r4.x, r5.x", "imax r4.x, cb0[0][8].w, r4.x",
        "imin r4.x, cb0[0][9].w, r4.x"}},
      {__LINE__,
       Alu(Vector(V::kFloor, PointOutputs("_y"), R(1))),
       {"round_ni r5.y, r1.y", "mov r4.y, r5.y"}},
      // Of the constants only those in use are there.
      {__LINE__,
       Alu(Vector(V::kMad, R(0, "x"), Abs(C(70)), Abs(C(5)), Abs(C(1)))),
       {"mul r5.x, |cb1[1][2].x|, |cb1[1][1].x|", "min r11.x, |cb1[1][2].x|, |cb1[1][1].x|",
        "eq r11.x, r11.x, l(0.0)", "movc r5.x, r11.x, l(0), r5.x", "add r5.x, r5.x, |cb1[1][0].x|",
        "mov r0.x, r5.x"}},
      {__LINE__,
       Alu(Vector(V::kFloor, R(0, "x"), C(70).a0())),
       {"round_ni r5.x, cb1[1][r6.w + 70].x", "mov r0.x, r5.x"}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    EXPECT_THAT(GetCode(test.instruction), ElementsAreArray(test.code));
  }
}

}  // namespace
}  // namespace orvane::graphics
