/*
 * Writes small shaders through ShaderWriter and compares what Finish returns, read back as text,
 * with the expected instructions or declarations. The first test runs a table of short bodies,
 * each on a fresh writer; the other three build one whole pixel, compute or geometry shader. Every
 * container also goes through CheckContainer. The expected text names registers, so it depends on
 * the order of declarations and on which values are still alive: turning a temporary into a named
 * value can change it.
 */
#include <orvane/dxbc/shader_writer.h>

#include "dxbc/testing/checker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

namespace orvane::graphics::dxbc {
namespace {

using testing::ElementsAreArray;
using testing::IsEmpty;

// What the expressions of the cases are made of: a float4, a uint3 and an output.
struct Parts {
  // These refer to locals of the loop over the cases, so a body must not keep them past its call.
  ShaderWriter& shader;
  const Float& f;
  const UInt& u;
  Variable<float>& out;
};

TEST(ShaderWriter, Expressions) {
  const struct {
    int line;
    std::function<void(Parts)> body;
    // Without the closing ret, which the loop adds, and without declarations, which
    // ContainerToText leaves out.
    std::vector<std::string> code;
  } kCases[] = {
      // The last operation writes straight to where its value goes.
      {__LINE__, [](Parts p) { p.out = p.f + 1.0f; }, {"add o0, v0, l(1.0)"}},
      {__LINE__,
       [](Parts p) { p.out("xy") = p.f("zw") * p.f.x() - p.f("xy"); },
       {"mul r0.xy, v0.zw, v0.xx", "add o0.xy, r0.xy, -v0.xy"}},
      {__LINE__, [](Parts p) { p.out("w") = p.f.x() / p.f.y(); }, {"div o0.w, v0.x, v0.y"}},
      // Not when the components lie elsewhere, or when the value has other uses.
      {__LINE__,
       [](Parts p) { p.out("zw") = Floor(p.f("xy")); },
       {"round_ni r0.xy, v0.xy", "mov o0.zw, r0.xy"}},
      {__LINE__,
       [](Parts p) {
         const Float sum = p.f + p.f;
         p.out = sum;
       },
       {"add r0, v0, v0", "mov o0, r0"}},
      {__LINE__, [](Parts p) { p.out("zx") = p.f("xy"); }, {"mov o0.xz, v0.yx"}},
      {__LINE__, [](Parts p) { p.out("yzw") = 0.5f; }, {"mov o0.yzw, l(0.5)"}},
      {__LINE__, [](Parts p) { p.out = Saturated(p.f * 2.0f); }, {"mul_sat o0, v0, l(2.0)"}},
      {__LINE__, [](Parts p) { p.out = Saturated(p.f); }, {"mov_sat r0, v0", "mov o0, r0"}},
      // Nor when only a part of the result is wanted, or the result is an index.
      {__LINE__,
       [](Parts p) { p.out.x() = [&] { return (p.f * 10.0f).z(); }(); },
       {"mul r0, v0, l(10.0)", "mov o0.x, r0.z"}},
      {__LINE__,
       [](Parts p) {
         const float kTable[] = {1.0f, 2.0f};
         const Array<float> table = p.shader.Table<float>(kTable);
         // The lambda ends the life of the index and the other temporaries before the assignment.
         // The sum still has to land in r0.x, because it serves as an index, while the constant
         // index of the next line becomes icb[1].
         p.out.x() = [&] { return table[p.u.x() + 1u]; }();
         p.out.y() = table[UInt(0u, 1u).y()];
       },
       {"iadd r0.x, v1.x, l(1)", "mov o0.x, icb[r0.x].x", "mov o0.y, icb[1].x"}},
      {__LINE__,
       [](Parts p) { p.out("xyz") = Join(p.f.x(), -Float(5.0f), Abs(Float(-7.0f))); },
       {"mov r0.x, v0.x", "mov r0.yz, l(-5.0, 7.0)", "mov o0.xyz, r0.xyz"}},
      // Each type has its own instructions.
      {__LINE__,
       [](Parts p) {
         // The name keeps r0 taken until the and. The shift below is a temporary, so its r1 is
         // free again once umad has read it, and the and writes there.
         const UInt mask = ~p.u.z();
         const UInt bits = (p.u.x() >> 3) * p.u.y();
         // An arithmetic shift, as the value is read as signed: it spreads the top bit, so sign is
         // 0 or -1, and Max with -5 changes neither.
         const Int sign = AsInt(bits & mask) >> 31;
         p.out("x") = ToFloat(Max(sign, -5));
       },
       {"not r0.x, v1.z", "ushr r1.x, v1.x, l(3)", "umad r2.x, r1.x, v1.y, l(0)",
        "and r1.x, r2.x, r0.x", "ishr r3.x, r1.x, l(31)", "imax r1.x, r3.x, l(-5)",
        "itof o0.x, r1.x"}},
      {__LINE__,
       [](Parts p) {
         // One udiv gives both results: 17 becomes 1 and 7. The remainder alone, two lines on,
         // sends the quotient to null; it lands in r2 because r0 and r1 still belong to the two
         // names.
         const auto [quotient, remainder] = Divide(p.u("xy"), 10);
         p.out("xy") = ToFloat(quotient + remainder);
         p.out("z") = ToFloat(p.u.z() % 3);
       },
       {"udiv r0.xy, r1.xy, v1.xy, l(10)", "iadd r2.xy, r0.xy, r1.xy", "utof o0.xy, r2.xy",
        "udiv null, r2.x, v1.z, l(3)", "utof o0.z, r2.x"}},
      // The sign of a float is a bit like the others.
      {__LINE__,
       [](Parts p) { p.out("x") = ToFloat(AsUInt(-p.f.x()) | 1); },
       {"mov r0.x, -v0.x", "or r1.x, r0.x, l(1)", "utof o0.x, r1.x"}},
      {__LINE__,
       [](Parts p) { p.out = Select(Any(p.f("xyz") > 0.0f), p.f, 1.0f); },
       {"lt r0.xyz, l(0.0), v0.xyz", "or r1.x, r0.x, r0.y", "or r1.x, r1.x, r0.z",
        "movc o0, r1.xxxx, v0, l(1.0)"}},
      {__LINE__,
       [](Parts p) { p.out = Join(0.0f, p.f("wz"), 1.0f); },
       {"mov r0.yz, v0.wz", "mov r0.xw, l(0, 1.0)", "mov o0, r0"}},
      {__LINE__,
       [](Parts p) { p.out("x") = Dot(p.f("xyz"), p.f("yzw")) + Abs(p.f.x()); },
       {"dp3 r0.x, v0.xyz, v0.yzw", "add o0.x, r0.x, |v0.x|"}},
      // A variable keeps its register through assignments.
      {__LINE__,
       [](Parts p) {
         Variable<uint32_t> i = p.shader.Var(p.u.x());
         p.shader.Loop([&] {
           // Testing before the subtraction covers an input of 0, where i - 1 would wrap around to
           // the largest value. The test uses r1, and the subtraction writes back to r0, the
           // register of i.
           p.shader.BreakIf(i == 0);
           i = i - 1;
         });
         p.out("x") = ToFloat(i);
       },
       {"mov r0.x, v1.x", "loop", "ieq r1.x, r0.x, l(0)", "if_nz r1.x", "break", "endif",
        "iadd r0.x, r0.x, l(-1)", "endloop", "utof o0.x, r0.x"}},
      {__LINE__,
       [](Parts p) {
         const float kTable[] = {1.0f, 2.0f};
         const Array<float> table = p.shader.Table<float>(kTable);
         // An index from an input register is first copied to a temporary, while the literal 1
         // goes into the operand itself.
         p.out("x") = table[p.u.y()] + table[1];
       },
       {"mov r0.x, v1.y", "add o0.x, icb[r0.x].x, icb[1].x"}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // A new writer for each case, so temporaries count from r0 again. The inputs are declared in
    // the order that makes f v0 and u v1.
    ShaderWriter shader(ProgramType::kPixel);
    const Float f = shader.Input<float>({"TEXCOORD", 0});
    const UInt u = shader.Input<uint32_t>({"TEXCOORD", 1, 3});
    Variable<float> out = shader.Output<float>({"SV_Target"});
    test.body({shader, f, u, out});
    const std::vector<uint8_t> container = shader.Finish();
    std::vector<std::string> code = test.code;
    code.push_back("ret");
    EXPECT_THAT(ContainerToText(container), ElementsAreArray(code));
    EXPECT_THAT(CheckContainer(container), IsEmpty());
  }
}

TEST(ShaderWriter, PixelShader) {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants("constants", 0);
  // Never read, yet it keeps its place: it takes x and scale takes yz. The one component left is
  // too few for bias, which starts the second vector and makes the buffer 2 vectors long.
  constants.Add<uint32_t>("unused");
  const Float scale = constants.Add<float>("scale", 2);
  const Float bias = constants.Add<float>("bias", 2);  // Does not fit into the first vector.
  const Texture<float> source = shader.Texture2D<float>("source", 0);
  const Sampler sampler = shader.Sampler("bilinear", 0);
  // Has four components, but the declaration is expected with xyz only, the ones read below.
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  Variable<float> depth = shader.Output<float>({"SV_Depth", 0, 1});

  color("xyz") = source.Sample(sampler, position("xy") * scale + bias)("xyz");
  // The coordinate is widened to four components for ld, with zeros in zw.
  color("w") = source.Load(ToUInt(position("xy")))("w");
  depth = position.z();

  const std::vector<uint8_t> container = shader.Finish();
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  EXPECT_THAT(DeclarationsToText(container),
              ElementsAreArray({"dcl_globalFlags 0x80000", "dcl_constantbuffer cb0[0:0] 2 0",
                                "dcl_sampler s0[0:0] 0", "dcl_resource 3 t0[0:0] 21845 0",
                                "dcl_input_ps_siv linearNoPerspective v0.xyz 1", "dcl_output o0",
                                "dcl_output oDepth", "dcl_temps 3"}));
  EXPECT_THAT(ContainerToText(container),
              ElementsAreArray({"mul r0.xy, v0.xy, cb0[0][0].yz", "add r1.xy, r0.xy, cb0[0][1].xy",
                                "sample_l r2, r1.xyxx, t0[0], s0[0], l(0.0)", "mov o0.xyz, r2.xyz",
                                "ftou r0.xy, v0.xy", "mov r1.xy, r0.xy", "mov r1.zw, l(0)",
                                "ld r2, r1, t0[0]", "mov o0.w, r2.w", "mov oDepth, v0.z", "ret"}));
}

TEST(ShaderWriter, ComputeShader) {
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(8, 4, 1);
  ConstantBuffer constants = shader.Constants("constants", 2);
  const UInt count = constants.Add<uint32_t>("count");
  // Each element takes a vector of its own after the one that holds count, which makes 1 + 4 = 5
  // vectors in the declaration.
  const Array<uint32_t> offsets = constants.AddArray<uint32_t>("offsets", 2, 4);
  const TypedBuffer<uint32_t> target = shader.WritableBuffer<uint32_t>("target", 0, 2);
  const RawBuffer bytes = shader.ReadOnlyBytes("bytes", 0);

  const UInt thread = shader.ThreadId().x();
  shader.ReturnIf(thread >= count);
  // The mask keeps the index within the 4 elements: thread 6 reads element 2.
  const UInt offset = offsets[thread & 3].y();
  // The address is in bytes, four for each thread: thread 6 starts at 24, before the offset is
  // added.
  const UInt word = bytes.Load((thread << 2) + offset);
  target.Store(thread, Join(word, InsertBits(word, thread, 8, 4)));

  const std::vector<uint8_t> container = shader.Finish();
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  EXPECT_THAT(DeclarationsToText(container),
              ElementsAreArray({"dcl_globalFlags 0x80000", "dcl_constantbuffer 1 cb0[2:2] 5 0",
                                "dcl_resource_raw t0[0:0] 0", "dcl_uav_typed 1 u0[0:0] 17476 0",
                                "dcl_input vThreadID.x", "dcl_temps 4", "dcl_thread_group 8 4 1"}));
}

TEST(ShaderWriter, GeometryShader) {
  ShaderWriter shader(ProgramType::kGeometry);
  shader.SetPrimitives(
      {::dxbc::GsInputPrimitive::kTriangle, ::dxbc::PrimitiveTopology::kTriangleStrip, 4});
  // One value for each vertex of the triangle, hence v[3] in the declarations.
  const std::vector<Float> position = shader.VertexInputs<float>({"SV_Position"});
  // Clip and cull distances share a register.
  const std::vector<Float> clip = shader.VertexInputs<float>({"SV_ClipDistance", 0, 2});
  // One component, starting at the third, so it lies in z beside the clip distances in xy.
  const std::vector<Float> cull = shader.VertexInputs<float>({"SV_CullDistance", 0, 1, 2});
  // Never read, so no declaration is expected for it.
  shader.VertexInputs<float>({"BRPSIZE", 0, 1});
  Variable<float> corner = shader.Output<float>({"SV_Position"});
  Variable<float> corner_clip = shader.Output<float>({"SV_ClipDistance", 0, 2});
  shader.ReturnIf(cull[0] < 0.0f);
  // Both outputs are written again before each emit. The three vertices stay below the limit of 4
  // set above.
  for (size_t i = 0; i < 3; ++i) {
    corner = position[i];
    corner_clip = clip[i];
    shader.EmitVertex();
  }
  shader.CutStrip();

  const std::vector<uint8_t> container = shader.Finish();
  EXPECT_THAT(CheckContainer(container), IsEmpty());
  EXPECT_THAT(DeclarationsToText(container),
              ElementsAreArray({"dcl_globalFlags 0x80000", "dcl_input_siv v[3][0] 1",
                                "dcl_input v[3][1].xy", "dcl_input v[3][1].z", "dcl_temps 1",
                                "dcl_inputprimitive 3", "dcl_stream m0", "dcl_outputtopology 5",
                                "dcl_output_siv o0 1", "dcl_output_siv o1.xy 2", "dcl_maxout 4"}));
}

}  // namespace
}  // namespace orvane::graphics::dxbc
