// Microcode comes from the game, and from files: whatever it says, it is read within its bounds,
// the analysis and the interpreter come to an end, and the translation is a sound container.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>
#include <orvane/graphics/shader_interpreter.h>
#include <orvane/platform/string_buffer.h>

#include <random>

#include "dxbc/testing/checker.h"
#include "graphics/pipeline/shader/testing/export_recorder.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;

// Something of everything, for mutations to start from.
std::vector<std::vector<uint32_t>> MakePrograms() {
  const Instruction arithmetic =
      Alu(Vector(V::kMad, R(3).aL(), R(1), C(2).a0(), C(7)), Scalar(S::kExp, R(2, "x"), C(7, "w")));
  const Instruction address = Alu(Vector(V::kMaxAddress, R(1, "x"), R(1), R(2)),
                                  Scalar(S::kPredicateInvert, R(4, "___w"), R(1, "y")));
  const Instruction fetch = VertexFetch(R(1), R(0).aL(), 95, {.is_index_rounded = true});
  return {
      Program({Exec({fetch, MiniVertexFetch(R(2, "x_01"), 3, {.format = VertexFormat::k_8_8_8_8}),
                     address.Serialize(), arithmetic}),
               Alloc(AllocKind::kPosition),
               ExecEnd({Alu(Vector(V::kDot4, Position(), R(1), C(0)))})}),
      Program({LoopStart(0, "end"), Label("body"),
               Exec({arithmetic, fetch, address}).IfBool(9, true), LoopStart(1, "inner end", true),
               Label("inner"), Exec({arithmetic}).IfPredicate(true), LoopEnd(1, "inner"),
               Label("inner end"), LoopEnd(0, "body").IfPredicate(false), Label("end"),
               Call("sub").IfBool(1, false), Jump("end").IfPredicate(true), ExecEnd(), Label("sub"),
               Exec({address}), Return()}),
      Program(
          {Alloc(AllocKind::kMemExport, 1),
           Exec({TextureFetch(R(1), R(0), 31), SetTextureState(FetchOpcode::kSetLod, R(1)),
                 Alu(Vector(V::kMad, ExportAddress(), R(0), R(1), C(9))),
                 Alu(Vector(V::kMul, ExportData(4), R(0), R(1)))}),
           Jump("other").IfBool(0, true), Alloc(AllocKind::kInterpolators),
           ExecEnd({Alu(Vector(V::kMax, Interpolator(15, "xy01"), R(1), R(1)))}).IfPredicate(true),
           Label("other"), ExecEnd({Alu(Scalar(S::kKillOne, Interpolator(0, "x"), R(0, "x")))})}),
  };
}

TEST(MicrocodeFuzz, MutatedAndCut) {
  // Nearly every mutation has something to complain about.
  const testing::CapturedLog quiet(log::gpu_category(), LogLevel::kOff);
  // Repeated with --gtest_shuffle, it is other programs each time.
  std::mt19937 random(static_cast<uint32_t>(::testing::UnitTest::GetInstance()->random_seed()));
  const auto below = [&](size_t end) { return static_cast<uint32_t>(random() % end); };
  const auto programs = MakePrograms();
  RegisterFile registers;
  ExportRecorder exports;
  const std::vector<uint8_t> memory(0x10000);
  ShaderInterpreter interpreter(registers, memory, nullptr);
  interpreter.SetExportSink(&exports);
  StringBuffer buffer;
  // With one binding for each texture and without, for render targets and for the embedded
  // framebuffer, with switches and without.
  DxbcShaderTranslator translators[] = {{0, true, true, false, true, 1, 1},
                                        {0x8086, false, false, false, true, 2, 3, true}};

  const int rounds = testing::Rounds(2000, 1000000);
  for (int round = 0; round < rounds; ++round) {
    // Constants are the game's as well.
    if (round % 16 == 0) {
      for (uint32_t i = 0; i < 64; ++i) {
        registers.Set(reg::SHADER_CONSTANT_000_X + below(0x928), random());
      }
      registers.Set(reg::SQ_VS_CONST + below(2), random());
    }
    std::vector<uint32_t> words = programs[below(programs.size())];
    for (uint32_t mutations = below(6); mutations; --mutations) {
      uint32_t& word = words[below(words.size())];
      word = below(4) ? word ^ 1u << below(32) : random();
    }
    if (below(4) == 0) words.resize(below(words.size() + 1));
    // Exactly as large as it says, so that a sanitizer sees every step beyond.
    const std::vector<uint32_t> exact(words.begin(), words.end());

    const auto type = static_cast<ShaderType>(below(2));
    DxbcShader shader(type, round, exact.data(), exact.size());
    shader.AnalyzeUcode(buffer);
    ASSERT_TRUE(shader.is_ucode_analyzed());
    ASSERT_LE(shader.usage().cf_pair_index_bound, exact.size() / 3);
    for (const VertexBinding& binding : shader.usage().vertex_bindings) {
      ASSERT_LT(binding.fetch_constant, kVertexFetchConstantCount);
    }
    uint32_t param_gen;
    ASSERT_LE(shader.GetInterpolatorInputMask(random(), random(), param_gen), 0xFFFFu);

    const uint64_t modification = uint64_t{random()} << 32 | random();
    Shader::Translation& translation = *shader.GetOrCreateTranslation(modification);
    translators[below(2)].TranslateAnalyzedShader(translation);
    ASSERT_LT(translation.translated_binary().size(), 20u << 20);
    // Reading it back takes longer than all the rest.
    if (round % 8 == 0) {
      ASSERT_THAT(dxbc::CheckContainer(translation.translated_binary()), ::testing::IsEmpty())
          << shader.ucode_disassembly();
    }

    exports.Clear();
    interpreter.SetShader(type, exact);
    interpreter.Execute();
  }
}

}  // namespace
}  // namespace orvane::graphics
